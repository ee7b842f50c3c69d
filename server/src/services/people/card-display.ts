import { fields } from '@norv/shared/json';
import { DEFAULT_CARD_DENSITY, isCardDensity } from '@norv/shared/messages/card-display';
import { CARD_DENSITIES, type CardDensity, type CardDisplay } from '@norv/shared/records/settings';
import { HttpError } from '#base/http-error.ts';
import type { Store } from '#db/store/index.ts';
import { readPersonal, writePersonal } from './personal-settings.ts';

const KEY = 'ui:card-display';
const LEVELS = CARD_DENSITIES.join(', ');

/** The density in which a person sees finished cards, for all agents and for single ones. */
export function readCardDisplay(store: Store, person: string): CardDisplay {
  const stored = readPersonal(store, KEY, person);
  const agents = fields(stored.agents);
  return {
    default: isCardDensity(stored.default) ? stored.default : DEFAULT_CARD_DENSITY,
    agents: Object.fromEntries(
      Object.entries(agents).filter((entry): entry is [string, CardDensity] => isCardDensity(entry[1])),
    ),
  };
}

/**
 * Stores the fields that the body contains. A density of null removes an agent's own setting, so that the general one
 * applies.
 */
export function updateCardDisplay(
  store: Store,
  person: string,
  body: { default?: unknown; agentId?: unknown; density?: unknown },
): CardDisplay {
  const display = readCardDisplay(store, person);
  if (body.default !== undefined) {
    if (!isCardDensity(body.default)) throw new HttpError(400, `default muss ${LEVELS} sein`);
    display.default = body.default;
  }
  if (body.agentId !== undefined) {
    const agent = typeof body.agentId === 'string' ? body.agentId : null;
    if (!agent || !store.seesAgent(agent, person)) throw new HttpError(404, 'Agent nicht gefunden');
    if (body.density === null) delete display.agents[agent];
    else if (isCardDensity(body.density)) display.agents[agent] = body.density;
    else throw new HttpError(400, `density muss ${LEVELS} oder null sein`);
  }
  writePersonal(store, KEY, person, display);
  return display;
}
