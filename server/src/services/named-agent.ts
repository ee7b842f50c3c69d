/** Finds the agents that a model names. Two agents may have the same name, and nobody may guess which one is meant. */

import type { Agent } from '@norv/shared/records/agent';
import { joinNames, truncate } from '@norv/shared/text';
import { inertLine } from '#prompts/result-block.ts';
import { asText, normalizedName } from './text.ts';

type Named = Pick<Agent, 'id' | 'name' | 'role'>;

const ROLE_MAX = 60;
const COUNTS = ['', '', 'zwei', 'drei', 'vier'];

/** Returns the agent with this id, or else the only one with this name. */
export function namedAgent<T extends Pick<Named, 'id' | 'name'>>(
  agents: readonly T[],
  reference: unknown,
): T | undefined {
  const found = matching(agents, reference);
  return found.length === 1 ? found[0] : undefined;
}

/** The refusal if several agents have this name, otherwise null. */
export function sameNameRefusal(agents: readonly Named[], reference: unknown): string | null {
  const found = matching(agents, reference);
  if (found.length < 2) return null;
  const list = found.map(withId);
  return `Es gibt ${COUNTS[found.length] ?? found.length}: ${joinNames(list)}. Ruf erneut mit der id auf.`;
}

/** The agent's name, together with its role and id if another one of the agents has the same name. */
export function distinctName(agent: Named, agents: readonly Named[]): string {
  return matching(agents, agent.name).length > 1 ? withId(agent) : agent.name;
}

function withId({ id, name, role }: Named): string {
  return `${inertLine(name)} (${truncate(inertLine(role), ROLE_MAX)}, id ${id})`;
}

function matching<T extends Pick<Named, 'id' | 'name'>>(agents: readonly T[], reference: unknown): T[] {
  const wanted = normalizedName(asText(reference).trim().replace(/^@/, ''));
  const byId = agents.filter(({ id }) => id.toLowerCase() === wanted);
  return byId.length > 0 ? byId : agents.filter(({ name }) => normalizedName(name) === wanted);
}
