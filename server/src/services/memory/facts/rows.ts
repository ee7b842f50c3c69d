/** Reads and writes the table of facts. */

import { FACTS_PER_ANSWER } from '@norv/shared/api/memory';
import type { MemoryEntry } from '@norv/shared/records/memory';
import { type SqlParams, statement, valueStatement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import type { FactFilter, MemoryEngine } from '../types.ts';

/**
 * The table of facts, in which `user_id` says who may read a fact today. A stored fact names only its memory: that of a
 * person or round (`user_id`), or else the one that `scope` names. Only its person reads the memory of a private agent,
 * so this person is the `user_id` of the facts in that memory here.
 */
const FACTS = `(
  SELECT rowid, id, workspace_id, scope, agent_id, project_id, kind, text, importance, source_type, source_ref, chat_id,
    valid_from, valid_until, replaced_by, retrievals, last_retrieved, promoted, review, created,
    coalesce(user_id, (
      SELECT owner_user_id FROM agents WHERE m.scope = 'agent' AND id = m.agent_id AND visibility = 'private'
    )) AS user_id
  FROM memory_entries m
) f`;

const SELECT = `SELECT id, scope, agent_id AS agentId, project_id AS projectId, kind, text, importance,
  source_type AS sourceType, source_ref AS sourceRef, chat_id AS chatId, valid_from AS validFrom,
  valid_until AS validUntil, replaced_by AS replacedBy, retrievals, last_retrieved AS lastRetrieved, promoted,
  user_id AS userId, review, created
  FROM ${FACTS}`;

type FactRow = Omit<MemoryEntry, 'review'> & { review: number };

export function readFact(store: Store, factId: string): MemoryEntry | null {
  return selectFacts(store, 'WHERE id = ?', factId)[0] ?? null;
}

/** The person or round whose own memory has the fact. Null for facts of an agent or project, and for shared facts. */
export function storedOwner({ db }: Store, factId: string): string | null {
  return (
    valueStatement<string | null>(db, 'SELECT user_id FROM memory_entries WHERE id = ?').get(factId) ?? null
  );
}

export function selectFacts(store: Store, conditions: string, ...params: SqlParams): MemoryEntry[] {
  return statement<FactRow>(store.db, `${SELECT} ${conditions}`)
    .all(...params)
    .map((row) => ({ ...row, review: row.review === 1 }));
}

/** Returns the facts that pass the filter, newest first. */
export function listFacts({ store, workspaceId }: MemoryEngine, filter: FactFilter): MemoryEntry[] {
  const {
    agentId,
    userId,
    owner,
    projectId,
    kind,
    scope,
    withOld = false,
    limit = FACTS_PER_ANSWER,
  } = filter;
  if (agentId && userId && !store.seesAgent(agentId, userId)) return [];
  const conditions = [
    'workspace_id = @workspaceId',
    !withOld && 'valid_until IS NULL',
    owner !== undefined && 'user_id = @owner',
    userId !== undefined && SEEN_BY_PERSON,
    agentId && 'agent_id = @agentId',
    projectId && 'project_id = @projectId',
    kind && 'kind = @kind',
    scope && 'scope = @scope',
  ].filter(Boolean);
  return selectFacts(
    store,
    `WHERE ${conditions.join(' AND ')} ORDER BY valid_from DESC, f.rowid DESC LIMIT ${limit}`,
    {
      workspaceId,
      ...(owner !== undefined && { owner }),
      ...(userId !== undefined && { userId }),
      ...(agentId && { agentId }),
      ...(projectId && { projectId }),
      ...(kind && { kind }),
      ...(scope && { scope }),
    },
  );
}

/** Shared facts, the person's own, and those of the rounds that they own or take part in. */
const SEEN_BY_PERSON = `(user_id IS NULL OR user_id = @userId
  OR user_id IN (SELECT id FROM chats WHERE type = 'group' AND user_id = @userId)
  OR user_id IN (SELECT chat_id FROM group_people WHERE user_id = @userId AND removed IS NULL))`;

/** The number of valid facts that a person can see, created at or after the given time. */
export function countFacts({ store, workspaceId }: MemoryEngine, userId: string, since = ''): number {
  return (
    valueStatement<number>(
      store.db,
      `SELECT count(*) FROM ${FACTS}
       WHERE workspace_id = @workspaceId AND valid_until IS NULL AND created >= @since AND ${SEEN_BY_PERSON}`,
    ).get({ workspaceId, since, userId }) ?? 0
  );
}

/** Everything that the facts file keeps. How often a fact was used is not part of it. */
export type StoredFact = Omit<MemoryEntry, 'retrievals' | 'lastRetrieved' | 'inMemoryFile'>;

/** Inserts a fact. Returns false if one with this id already exists. */
export function insertFact({ store, workspaceId }: MemoryEngine, fact: StoredFact): boolean {
  const { changes } = statement(
    store.db,
    `INSERT INTO memory_entries (id, workspace_id, scope, agent_id, project_id, kind, text, importance, source_type,
       source_ref, chat_id, valid_from, valid_until, replaced_by, promoted, user_id, review, created)
     VALUES (@id, @workspaceId, @scope, @agentId, @projectId, @kind, @text, @importance, @sourceType,
       @sourceRef, @chatId, @validFrom, @validUntil, @replacedBy, @promoted, @userId, @review, @created)
     ON CONFLICT (id) DO NOTHING`,
  ).run({ ...fact, workspaceId, userId: fact.userId ?? null, review: fact.review ? 1 : 0 });
  return changes > 0;
}
