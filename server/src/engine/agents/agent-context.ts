/** The parts of an agent's prompt that depend on its person, and its settings for that person's own computer. */

import type { Agent } from '@norv/shared/records/agent';
import { isOwner, isUserId } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import type { PromptContext } from '#prompts/context.ts';
import { type ComputerUsePatch, checkComputerUse } from '#services/config/agent-schema.ts';
import { userName } from '#services/people/profile.ts';
import type { Engine } from '../index.ts';

export function promptContext(engine: Engine, agent: Agent, principal: string): PromptContext {
  const context = {
    ...engine.config.promptContext(agent, principal),
    hasOtherPeople: engine.store.hasMembers(),
    taskBrowser: engine.computer?.available === true && agent.computer !== 'none',
  };
  // In a round, the round's own instructions say who is speaking.
  return isUserId(principal)
    ? { ...context, owner: userName(engine.store, principal) }
    : { ...context, owner: null, roundPeople: engine.groups.humanNames(principal) };
}

/** Stores the owner's values in the agent's file, and everybody else's only in the database. */
export function setComputerUse(
  engine: Engine,
  agentId: string,
  userId: string,
  patch: ComputerUsePatch,
  message?: string,
): Agent {
  const { store, config } = engine;
  if (isOwner(userId)) return config.change(agentId, patch, 'human', message).agent;
  const agent = store.archived(agentId) ? null : store.agent(agentId);
  if (!agent) throw new HttpError(404, 'Agent nicht gefunden');
  const settings = checkComputerUse(patch);
  store.setComputerUse(agentId, userId, settings);
  store.audit('human', 'agent.computer_use', agentId, { userId, ...settings, ...(message && { message }) });
  const changed = store.agent(agentId) ?? agent;
  // The event filter replaces these settings by each recipient's own values.
  engine.emit({ type: 'agent.updated', agent: changed });
  return store.agentFor(changed, userId);
}
