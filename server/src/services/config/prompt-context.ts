import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import { isOwner, isUserId, type Principal } from '@norv/shared/team/people';
import { readText } from '#db/text-files.ts';
import type { PromptContext } from '#prompts/context.ts';
import type { Configuration } from './index.ts';
import { type MemoryPlace, readMemory } from './memory-files.ts';
import { withoutComments } from './templates.ts';

/**
 * The setting is "pending" while the owner has yet to split the shared memory, which dates from before there were
 * members.
 */
export const MEMORY_SPLIT_KEY = 'memory:split';

/** The instructions and memory that every run for a person or round gets. */
export type SharedContext = Required<
  Pick<PromptContext, 'norvInstructions' | 'norvMemory' | 'personMemory' | 'groupMemory'>
>;

export function norvContext(config: Configuration, principal: Principal): SharedContext {
  const isPerson = isUserId(principal);
  const read = (place: MemoryPlace) => withoutComments(readMemory(config, place));
  return {
    norvInstructions: withoutComments(readText(join(config.root, 'NORV.md'))),
    norvMemory: seesSharedMemory(config, principal) ? read({ scope: 'norv', agent: null }) : '',
    personMemory: isPerson ? read({ scope: 'person', agent: null, userId: principal }) : '',
    groupMemory: isPerson ? '' : read({ scope: 'group', agent: null, userId: principal }),
  };
}

export function promptContext(config: Configuration, agent: Agent, principal: Principal): PromptContext {
  const memory = withoutComments(readMemory(config, { scope: 'agent', agent }));
  return { ...norvContext(config, principal), memory };
}

/**
 * Whether a run may see the shared memory. Until it is split, it holds the owner's personal facts, so only the
 * owner's runs see it.
 */
export function seesSharedMemory({ engine: { store } }: Configuration, principal: Principal): boolean {
  if (store.readSetting(MEMORY_SPLIT_KEY)?.value !== 'pending') return true;
  if (isUserId(principal)) return isOwner(principal);
  return isOwner(store.chatOwner(principal)) && !store.sharedRound(principal);
}
