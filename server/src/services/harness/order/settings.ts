import { DEFAULT_HARNESS_ORDER, type HarnessOrderSettings } from '@norv/shared/harness';
import { HARNESS_IDS, type Harness } from '@norv/shared/records/agent';
import { HttpError } from '#base/http-error.ts';
import type { Unchecked } from '#base/unchecked.ts';
import type { Store } from '#db/store/index.ts';
import { storedObject } from './stored.ts';

const KEY = 'harness:order';

/** Codex and Grok each have only the owner's login, which runs for other people must not use. */
export const OWNER_ONLY_HARNESSES: readonly Harness[] = ['codex', 'grok'];

/**
 * Reads the harness order of the workforce. Invalid or missing entries are corrected, so the order always has every
 * harness.
 */
export function readHarnessOrder(store: Store): HarnessOrderSettings {
  const stored = storedObject(store, KEY);
  const order = distinct([...known(stored.get('order')), ...DEFAULT_HARNESS_ORDER]);
  const disabled = distinct(known(stored.get('disabled')));
  // At least one harness has to stay enabled.
  return { order, disabled: allOf(disabled) ? disabled.filter((harness) => harness !== order[0]) : disabled };
}

/** Stores the fields that the body contains. If one is invalid, throws `HttpError` 400 and stores nothing. */
export function updateHarnessOrder(
  store: Store,
  body: Unchecked<HarnessOrderSettings>,
): HarnessOrderSettings {
  const settings = readHarnessOrder(store);
  if (body.order !== undefined) {
    const order = known(body.order);
    if (!Array.isArray(body.order) || body.order.length !== HARNESS_IDS.length || !allOf(distinct(order))) {
      throw new HttpError(400, 'order muss claude, codex und grok je einmal enthalten');
    }
    settings.order = order;
  }
  if (body.disabled !== undefined) {
    const disabled = known(body.disabled);
    if (!Array.isArray(body.disabled) || disabled.length !== body.disabled.length) {
      throw new HttpError(400, 'disabled darf nur claude, codex und grok enthalten');
    }
    settings.disabled = distinct(disabled);
  }
  if (allOf(settings.disabled))
    throw new HttpError(400, 'Mindestens ein KI-Programm muss eingeschaltet bleiben.');
  store.transaction(() => {
    store.writeSetting(KEY, JSON.stringify(settings));
    store.audit('human', 'harness.order', null, settings);
  });
  return settings;
}

function known(list: unknown): Harness[] {
  if (!Array.isArray(list)) return [];
  return list.flatMap((entry) => HARNESS_IDS.find((harness) => harness === entry) ?? []);
}

const distinct = (list: Harness[]): Harness[] => [...new Set(list)];

const allOf = (distinctList: Harness[]): boolean => distinctList.length === HARNESS_IDS.length;
