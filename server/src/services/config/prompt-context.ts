import { join } from 'node:path';
import { isOwner, isUserId, type Principal } from '@norv/shared/people';
import type { Agent } from '@norv/shared/records/agent';
import { readText } from '#db/text-files.ts';
import type { PromptContext } from '#prompts/context.ts';
import type { Configuration } from './index.ts';
import { type MemoryPlace, readMemory } from './memory-files.ts';
import { withoutComments } from './templates.ts';

/** Where it stands whether the owner still has to divide the memory from the time when they were alone. */
export const MEMORY_SPLIT_KEY = 'memory:split';

/** What every run for a person or round is told. */
export type SharedContext = Required<
  Pick<PromptContext, 'norvInstructions' | 'norvMemory' | 'personMemory' | 'groupMemory'>
>;

/** Nobody's own memory reaches a round, or the runs of anybody else. */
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

/** Until it is divided, the shared memory is what the workforce knows about its owner. */
export function seesSharedMemory({ engine: { store } }: Configuration, principal: Principal): boolean {
  if (store.readHeartbeat(MEMORY_SPLIT_KEY)?.value !== 'pending') return true;
  if (isUserId(principal)) return isOwner(principal);
  return isOwner(store.chatOwner(principal)) && !store.sharedRound(principal);
}
