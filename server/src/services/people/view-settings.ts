import type { ViewSettings } from '@norv/shared/records/settings';
import { HttpError } from '#base/http-error.ts';
import type { Unchecked } from '#base/unchecked.ts';
import type { Store } from '#db/store/index.ts';
import { readPersonal, writePersonal } from './personal-settings.ts';

const KEY = 'view:settings';

/**
 * Which optional areas a person sees. The tasks area is hidden by default, because tasks also appear as cards in the
 * chats. Costs are shown by default.
 */
export function readViewSettings(store: Store, person: string): ViewSettings {
  const { tasks, costs } = readPersonal(store, KEY, person);
  return { tasks: tasks === true, costs: costs !== false };
}

/** Stores the fields that the body contains. */
export function updateViewSettings(
  store: Store,
  person: string,
  body: Unchecked<ViewSettings>,
): ViewSettings {
  const view = readViewSettings(store, person);
  for (const field of ['tasks', 'costs'] as const) {
    const value = body[field];
    if (value === undefined) continue;
    if (typeof value !== 'boolean') throw new HttpError(400, `${field} muss true oder false sein`);
    view[field] = value;
  }
  store.transaction(() => {
    writePersonal(store, KEY, person, view);
    store.audit('human', 'view.settings', null, view);
  });
  return view;
}
