/** What an agent learns of the person it works for, and what it may do on that person's own computer. */

import { isOwner, isUserId } from '@norv/shared/people';
import type { Agent } from '@norv/shared/records/agent';
import { HttpError } from '#base/http-error.ts';
import type { PromptContext } from '#prompts/context.ts';
import { type ComputerUsePatch, checkComputerUse } from '#services/config/agent-schema.ts';
import { userName } from '#services/people/profile.ts';
import type { Engine } from '../index.ts';

/** What the data folder gives the agent's prompt, with the names of those it talks with. */
export function promptContext(engine: Engine, agent: Agent, principal: string): PromptContext {
  const context = engine.config.promptContext(agent, principal);
  // Who of them speaks stands in the round's own instructions.
  return isUserId(principal)
    ? { ...context, owner: userName(engine.store, principal) }
    : { ...context, owner: null, roundPeople: engine.groups.humanNames(principal) };
}

/** The owner's values stand in the agent's file, those of everybody else only in the database. */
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
  // Each person's pages get the agent with their own values.
  engine.emit({ type: 'agent.updated', agent });
  return store.agentFor(agent, userId);
}
