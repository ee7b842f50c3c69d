/**
 * Lines of memory files that say the same as a fact. Prompts contain these files, so a fact and its lines end together.
 */

import type { MemoryEntry } from '@norv/shared/records/memory';
import { agentOwner } from '@norv/shared/team/agent-owner';
import { isUserId } from '@norv/shared/team/people';
import {
  hasFact,
  isSameFact,
  longerLine,
  type MemoryPlace,
  withFact,
} from '#services/config/memory-files.ts';
import type { MemoryEngine } from '../types.ts';
import { selectFacts } from './rows.ts';

/** A memory file that may have a line with a fact. */
export interface FactFile {
  /** The scope with which cards name this file. */
  scope: 'person' | 'agent' | 'norv' | 'project';
  text: string;
  /** Throws `HttpError` if the file can't be changed. */
  check(): void;
  /** Replaces the line that says the same as the fact, or removes it if `next` is null. */
  replace(fact: string, next: string | null): void;
}

/**
 * The files that may have a line with the fact: that of its agent, and that of its person or round, or the shared one.
 * Agents' files belong to whoever manages the agent, so other people's facts don't change them. Lessons have no lines.
 */
function filesOf(engine: MemoryEngine, fact: MemoryEntry): FactFile[] {
  const { store } = engine;
  const { userId: owner = null, agentId, projectId, scope, kind } = fact;
  if (kind === 'lesson') return [];
  const files: FactFile[] = [];
  if (owner !== null) files.push(fileAt(engine, { scope: 'person', agent: null, userId: owner }));
  else if (scope === 'norv') files.push(fileAt(engine, { scope: 'norv', agent: null }));
  else if (scope === 'project' && projectId && store.projectArchived(projectId) === null) {
    files.push(projectFile(engine, projectId));
  }
  // An archived agent has no folder any more.
  const agent = agentId && !store.archived(agentId) ? store.agent(agentId) : null;
  if (agent && (owner === null || agentOwner(agent) === owner)) {
    files.push(fileAt(engine, { scope: 'agent', agent }));
  }
  return files;
}

/** The files of the fact that have a line with exactly this sentence. */
export function filesWithLine(engine: MemoryEngine, fact: MemoryEntry): FactFile[] {
  return filesOf(engine, fact).filter(({ text }) => hasFact(text, fact.text));
}

/**
 * The fact as the page shows it. A fact that was proposed for a memory file isn't there if the person has refused it or
 * has deleted the line since.
 */
export function withFileState(engine: MemoryEngine, fact: MemoryEntry): MemoryEntry {
  return { ...fact, inMemoryFile: Boolean(fact.promoted) && filesWithLine(engine, fact).length > 0 };
}

/** A longer line of a memory file that still contains the fact. */
export function longerNote(engine: MemoryEngine, fact: MemoryEntry): string | null {
  for (const { text } of filesOf(engine, fact)) {
    const line = longerLine(text, fact.text);
    if (line) return line;
  }
  return null;
}

/** The memory file in which people would look for the fact first. */
export function placeOf(
  { store }: MemoryEngine,
  { userId = null, scope, agentId }: MemoryEntry,
): MemoryPlace {
  if (userId !== null) return { scope: 'person', agent: null, userId };
  const agent = scope === 'agent' && agentId ? store.agent(agentId) : null;
  return agent ? { scope: 'agent', agent } : { scope: 'norv', agent: null };
}

/** The facts of which a line in this memory file may speak: the valid ones, or those that ended without a successor. */
export function factsAt(
  { store, workspaceId }: MemoryEngine,
  place: MemoryPlace,
  which: 'valid' | 'ended' = 'valid',
): MemoryEntry[] {
  const state = { valid: 'valid_until IS NULL', ended: 'valid_until IS NOT NULL AND replaced_by IS NULL' };
  const chosen = `WHERE workspace_id = ? AND ${state[which]} AND kind <> 'lesson'`;
  const { scope, agent, userId } = place;
  if (scope === 'norv') {
    return selectFacts(store, `${chosen} AND user_id IS NULL AND scope = 'norv'`, workspaceId);
  }
  if (scope === 'agent') {
    if (!agent) return [];
    const owned = `${chosen} AND agent_id = ? AND (user_id = ? OR (user_id IS NULL AND scope = 'agent'))`;
    return selectFacts(store, owned, workspaceId, agent.id, agentOwner(agent));
  }
  return selectFacts(store, `${chosen} AND user_id = ?`, workspaceId, userId ?? '');
}

function fileAt({ config }: MemoryEngine, place: MemoryPlace): FactFile {
  const { scope, agent, userId } = place;
  return {
    scope: scope === 'group' ? 'person' : scope,
    text: config.memory(scope, agent, userId),
    check: () => config.assertMemoryEditable(place),
    replace(fact, next) {
      const who = scope === 'agent' ? agent?.name : 'Gemeinsames Gedächtnis';
      config.replaceFact(place, fact, next, `${who} ${next === null ? 'vergisst' : 'berichtigt'}: ${fact}`);
    },
  };
}

function projectFile({ projects }: MemoryEngine, projectId: string): FactFile {
  return {
    scope: 'project',
    text: projects.memory(projectId),
    check: () => {},
    replace(fact, next) {
      const text = withFact(projects.memory(projectId), fact, next);
      if (text !== null) projects.writeFile(projectId, 'MEMORY.md', text);
    },
  };
}

/** The text of a fact, and the memory that holds it. */
export type Sentence = Pick<MemoryEntry, 'userId' | 'scope' | 'agentId' | 'kind' | 'text'>;

/**
 * The valid facts in other memories that say the same, and about which the same person decides: a person's own memory and
 * the memories of the agents that they manage. A sentence that is wrong or forgotten would otherwise stay in an agent's
 * prompt. Shared knowledge, projects and rounds are corrected for themselves.
 */
export function equalElsewhere(engine: MemoryEngine, fact: Sentence): MemoryEntry[] {
  const { store, workspaceId } = engine;
  const person = deciderOf(engine, fact);
  if (person === null || fact.kind === 'lesson') return [];
  const here = placeKey(fact);
  return selectFacts(
    store,
    `WHERE workspace_id = ? AND valid_until IS NULL AND kind <> 'lesson'
       AND (user_id = ? OR (user_id IS NULL AND scope = 'agent'))`,
    workspaceId,
    person,
  ).filter(
    (other) =>
      placeKey(other) !== here && isSameFact(other.text, fact.text) && deciderOf(engine, other) === person,
  );
}

/** The person who decides about a fact of theirs or of an agent. Null for all others. */
function deciderOf({ store }: MemoryEngine, { userId = null, scope, agentId }: Sentence): string | null {
  if (userId !== null) return isUserId(userId) ? userId : null;
  const agent = scope === 'agent' && agentId ? store.agent(agentId) : null;
  return agent && agentOwner(agent);
}

function placeKey({ userId = null, scope, agentId }: Sentence): string {
  return `${userId ?? ''} ${scope === 'agent' ? agentId : ''}`;
}
