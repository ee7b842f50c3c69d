import { DEFAULT_HARNESS_ORDER, type HarnessOrderSettings } from '@norv/shared/harness';
import { HARNESS_IDS, type Harness } from '@norv/shared/records/agent';
import { HttpError } from '#base/http-error.ts';
import type { Store } from '#db/store/index.ts';
import { storedObject } from './stored.ts';

const KEY = 'harness:order';

/** Codex and Grok have one login, the owner's: nobody else's runs may use it. */
export const OWNER_ONLY_HARNESSES: readonly Harness[] = ['codex', 'grok'];

/** The order of the whole workforce. It is always complete, whatever was stored. */
export function readHarnessOrder(store: Store): HarnessOrderSettings {
  const stored = storedObject(store, KEY);
  const order = distinct([...known(stored.get('order')), ...DEFAULT_HARNESS_ORDER]);
  const disabled = distinct(known(stored.get('disabled')));
  // Somebody has to be able to answer.
  return { order, disabled: allOf(disabled) ? disabled.filter((harness) => harness !== order[0]) : disabled };
}

/** Takes over the fields that were sent, or refuses them all. */
export function updateHarnessOrder(
  store: Store,
  body: { order?: unknown; disabled?: unknown },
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
    throw new HttpError(400, 'Mindestens ein Harness muss eingeschaltet bleiben.');
  store.transaction(() => {
    store.writeHeartbeat(KEY, JSON.stringify(settings));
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
