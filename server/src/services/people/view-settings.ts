import type { ViewSettings } from '@norv/shared/records/settings';
import { HttpError } from '#base/http-error.ts';
import type { Store } from '#db/store/index.ts';
import { readPersonal, writePersonal } from './personal-settings.ts';

const KEY = 'view:settings';

/** People work in their chats, where tasks stand as cards: the areas of their own are for who wants them. */
export function readViewSettings(store: Store, person: string): ViewSettings {
  const { tasks, costs } = readPersonal(store, KEY, person);
  return { tasks: tasks === true, costs: costs !== false };
}

/** Changes what the body carries. */
export function updateViewSettings(
  store: Store,
  person: string,
  body: { tasks?: unknown; costs?: unknown },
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
