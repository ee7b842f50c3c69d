import { isUserId } from '@norv/shared/people';
import type { Agent } from '@norv/shared/records/agent';
import { userName } from '../owner-profile.ts';
import type { PromptContext } from '../prompts/context.ts';
import type { Engine } from './index.ts';

/** What the data folder gives the agent's prompt, with the names of those it talks with. */
export function promptContext(engine: Engine, agent: Agent, principal: string): PromptContext {
  const context = engine.config.promptContext(agent, principal);
  // Who of them speaks stands in the round's own instructions.
  return isUserId(principal)
    ? { ...context, owner: userName(engine.store, principal) }
    : { ...context, owner: null, roundPeople: engine.groups.humanNames(principal) };
}
