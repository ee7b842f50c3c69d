/** Which chunks a search may find. */

import type { MemoryArea } from '@norv/shared/records/memory';
import { isUserId } from '@norv/shared/team/people';
import { memoize } from '#base/async/memoize.ts';
import type { ChunkFilter, ChunkMeta, FactMeta, MemoryEngine, MemoryScope } from './types.ts';

/**
 * Returns a test for the chunks of one search. Make a new one for each search: it asks the store only once per chat,
 * and so doesn't notice later changes.
 */
export function chunkFilter(
  { store }: Pick<MemoryEngine, 'store'>,
  options: ChunkFilter,
): (chunk: ChunkMeta) => boolean {
  const { scope, withOld = false, area = 'all', from, until, agentId, projectId, kind } = options;
  const viewer = options.userId ?? scope?.userId ?? null;
  const projectIds = new Set(scope ? scope.projectIds : projectId ? [projectId] : []);

  const inContext = memoize((chatId: string) => viewer !== null && store.inContext(chatId || null, viewer));
  /** The facts of a round are visible to its people. The facts of a person are visible only to that person. */
  const ownsFact = memoize((owner: string) => {
    if (owner === viewer) return true;
    return viewer !== null && isUserId(viewer) && !isUserId(owner) && store.canSee(owner, viewer);
  });
  /** The person of a private agent. The record of a chunk doesn't have it, because it can change at any time. */
  const agentPerson = memoize((agentId: string) => store.privateTo(agentId));
  const wasMember = roundMembership({ store }, scope);

  const isVisible = ({ fact, sourceType, agentId, chatId }: ChunkMeta): boolean => {
    // The fact of this chunk has been deleted.
    if (!fact && sourceType === 'memory_entry') return false;
    if (fact && !fact.valid && !withOld) return false;
    if (viewer === null) return true;
    if (!fact) return inContext(chatId ?? '');
    const owner = fact.userId ?? (fact.scope === 'agent' && agentId ? agentPerson(agentId) : null);
    return owner === null || ownsFact(owner);
  };

  const isWanted = (chunk: ChunkMeta): boolean => {
    if (area === 'project' ? !isIn(projectIds, chunk.projectId) : !isOfArea(area, chunk)) return false;
    if ((from && chunk.time < from) || (until && chunk.time > until)) return false;
    if (agentId && chunk.agentId !== agentId) return false;
    if (projectId && chunk.projectId !== projectId) return false;
    return !kind || chunk.fact?.kind === kind;
  };

  const isInScope = (chunk: ChunkMeta): boolean => {
    if (!scope) return true;
    if (chunk.fact) return isFactInScope(chunk, chunk.fact, scope, projectIds);
    if (chunk.sourceType !== 'message') return true;
    return chunk.agentId === scope.agentId || isIn(projectIds, chunk.projectId) || wasMember(chunk);
  };

  return (chunk) => isVisible(chunk) && isWanted(chunk) && isInScope(chunk);
}

/** Whether the scope's agent belonged to the chunk's round when the chunk was written. */
function roundMembership(
  { store }: Pick<MemoryEngine, 'store'>,
  scope: MemoryScope | undefined,
): (chunk: ChunkMeta) => boolean {
  const membership = memoize((chatId: string) =>
    scope && store.isRound(chatId) ? store.groupMembership(chatId, scope.agentId) : null,
  );
  return ({ chatId, time }) => {
    const member = chatId === null ? null : membership(chatId);
    return member !== null && (member.removed === null || time <= member.removed);
  };
}

/** A lesson is found only by the agent that learned it. */
function isFactInScope(
  { agentId, projectId }: ChunkMeta,
  { kind, scope }: FactMeta,
  searcher: MemoryScope,
  projectIds: ReadonlySet<string>,
): boolean {
  if (kind === 'lesson') return agentId === searcher.agentId;
  return scope !== 'project' || isIn(projectIds, projectId);
}

const AREA_SOURCE = {
  facts: 'memory_entry',
  chats: 'message',
  tasks: 'task',
  artifacts: 'artifact',
} as const;

function isOfArea(area: Exclude<MemoryArea, 'project'>, { sourceType }: ChunkMeta): boolean {
  return area === 'all' || sourceType === AREA_SOURCE[area];
}

function isIn(ids: ReadonlySet<string>, id: string | null): boolean {
  return id !== null && ids.has(id);
}
