/**
 * Facts: dated statements about people, decisions and work.
 *
 * A fact is never edited. A correction is a new fact that supersedes the old one, so a statement's history stays as a
 * chain (`chain.ts`). Each fact has one chunk in the archive, written in the same transaction. Every change is
 * announced, and written to the facts file (`file.ts`) a moment later.
 */

import type { FactEnd } from '@norv/shared/api/memory';
import { errorText } from '@norv/shared/errors';
import type { Agent } from '@norv/shared/records/agent';
import { ENTERED_BY_PERSON, MEMORY_ENTRY_KINDS, type MemoryEntry } from '@norv/shared/records/memory';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { IMPORT_SOURCE_REF, isUserId, OWNER_ID } from '@norv/shared/team/people';
import { canRead, readersOf } from '@norv/shared/team/readers';
import { ofAgent } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { statement, valueStatement } from '#db/statements.ts';
import { id as newId } from '#db/store/core.ts';
import { hasFact, isSameFact, type MemoryEdit, type MemoryPlace } from '#services/config/memory-files.ts';
import { heading } from '../archive/heading.ts';
import type { Archive } from '../archive/index.ts';
import type { MemoryEngine, NewFact } from '../types.ts';
import { chainOf, mustFact, unlink } from './chain.ts';
import { cleanFactText, cleanImportance } from './clean.ts';
import { exportFacts, importFacts, isFileOutdated, markFileOutdated } from './file.ts';
import {
  equalElsewhere,
  type FactFile,
  factsAt,
  filesWithLine,
  longerNote,
  placeOf,
  type Sentence,
} from './lines.ts';
import { markPromoted } from './promotion.ts';
import { insertFact, readFact, type StoredFact, selectFacts, storedOwner } from './rows.ts';

const EXPORT_DELAY_MS = 1500;

export class Facts {
  readonly #engine: MemoryEngine;
  readonly #archive: Archive;
  readonly #root: string;
  #exportTimer: NodeJS.Timeout | null = null;

  constructor(engine: MemoryEngine, archive: Archive, root: string) {
    this.#engine = engine;
    this.#archive = archive;
    this.#root = root;
  }

  /**
   * Restores the facts of a lost database from the facts file. `withoutChunk` names them afterwards. A file that lacks
   * the last changes is written anew instead: it may hold facts that a person has deleted.
   */
  restore(): void {
    if (isFileOutdated(this.#engine)) this.#exportSoon();
    else importFacts(this.#engine, this.#root);
  }

  /** The ids of the facts that have no chunk. The map has to be complete. */
  withoutChunk(): string[] {
    const { store, workspaceId } = this.#engine;
    const indexed = new Set<string>();
    for (const { sourceType, sourceId } of this.#archive.map.all()) {
      if (sourceType === 'memory_entry') indexed.add(sourceId);
    }
    const sql = 'SELECT id FROM memory_entries WHERE workspace_id = ?';
    return valueStatement<string>(store.db, sql)
      .all(workspaceId)
      .filter((id) => !indexed.has(id));
  }

  /** Writes the fact's chunk, in place of an earlier one. */
  index(factId: string): void {
    const { store } = this.#engine;
    const fact = readFact(store, factId);
    if (!fact) return;
    const { agentId, projectId, chatId, kind, text, validFrom: time } = fact;
    const isRound = store.isRound(chatId);
    this.#archive.write({
      sourceType: 'memory_entry',
      sourceId: factId,
      agentId,
      projectId,
      chatId,
      heading: heading(this.#engine, {
        kind,
        agentId: fact.scope === 'agent' ? agentId : null,
        projectId,
        chat: isRound && chatId ? store.chat(chatId) : null,
        time,
        maskFor: store.maskUser({ chatId }),
      }),
      text,
      time,
      priority: 2,
    });
  }

  /**
   * Whether a person may see the facts of this owner. People see shared facts, their own, and those of their rounds.
   */
  isVisible(owner: string | null, userId: string): boolean {
    if (owner !== null && !isUserId(owner)) return this.#engine.store.canSee(owner, userId);
    return canRead(readersOf({ type: 'memory', person: owner }), userId);
  }

  chain(factId: string, userId?: string): MemoryEntry[] {
    const chain = chainOf(this.#engine.store, factId);
    return userId === undefined ? chain : chain.filter((fact) => this.isVisible(fact.userId ?? null, userId));
  }

  create(given: NewFact): MemoryEntry {
    const { store } = this.#engine;
    const { viewer, agentId = null, replaces = null } = given;
    if (viewer && agentId && !store.seesAgent(agentId, viewer)) {
      throw new HttpError(404, 'Agent nicht gefunden');
    }
    const fact = this.#checked(given);
    const equal = replaces ? null : this.#equalFact(fact);
    if (equal) return equal;

    const byPerson =
      fact.sourceType === ENTERED_BY_PERSON && (!fact.sourceRef || fact.sourceRef === IMPORT_SOURCE_REF);
    return store.transaction(() => {
      insertFact(this.#engine, fact);
      if (replaces) this.#supersede(replaces, fact.id);
      this.index(fact.id);
      store.audit(
        byPerson ? 'human' : 'norv',
        replaces ? 'memory.fact_superseded' : 'memory.fact_new',
        fact.id,
        { text: fact.text, replaces },
      );
      this.changed();
      return mustFact(store, fact.id);
    });
  }

  /**
   * Ends a fact, and with a correction puts a new one in its place. The same happens to the facts and to the lines of
   * memory files that say the same to the same person. A correction also replaces lines with earlier versions.
   */
  markWrong(factId: string, correction?: string): FactEnd & { old: MemoryEntry; added: MemoryEntry | null } {
    const { store } = this.#engine;
    const fact = mustFact(store, factId);
    if (fact.validUntil) throw new HttpError(409, 'Dieser Fakt ist schon abgelöst.');
    const text = correction?.trim();
    const others = equalElsewhere(this.#engine, fact);
    // First check the files, and change them last: without its line the fact would end without a successor.
    const lines = [...(text ? this.#versionsBefore(factId) : []), fact, ...others].flatMap((said) =>
      filesWithLine(this.#engine, said).map((file) => ({ file, said: said.text })),
    );
    for (const { file } of lines) file.check();
    const added = store.transaction(() => {
      const successor = text ? this.#correct(fact, text) : null;
      if (!successor) {
        this.#supersede(factId, null);
        store.audit('human', 'memory.marked_wrong', factId, { text: fact.text });
      }
      for (const other of others) {
        if (text) this.#correct(other, text);
        else this.#supersede(other.id, null);
      }
      for (const { id } of this.#equalHere(fact)) {
        if (id !== successor?.id) this.#supersede(id, successor?.id ?? null);
      }
      this.changed();
      return successor;
    });
    for (const { file, said } of lines) file.replace(said, added?.text ?? null);
    for (const equal of [fact, ...others]) this.#engine.settings.withdrawFact(equal);
    return {
      old: mustFact(store, factId),
      added,
      ...this.#leftOver(fact, text ? 'Berichtigt' : 'Vergessen'),
    };
  }

  /** Replaces the fact by the corrected text, in the same memory. */
  #correct({ id, scope, agentId, projectId, kind, importance }: MemoryEntry, text: string): MemoryEntry {
    const userId = storedOwner(this.#engine.store, id);
    const values = { scope, agentId, projectId, kind, importance, userId };
    return this.create({ ...values, text, sourceType: ENTERED_BY_PERSON, replaces: id });
  }

  /**
   * Call when facts have left a memory file. Ends the equal ones here, and their lines in other files if a person has
   * taken them back. An edit of a whole file may have moved a line, or removed it because another file has it.
   */
  endRemoved(place: MemoryPlace, removed: readonly string[], { isTakenBack = true } = {}): MemoryEntry[] {
    const ended = equalFacts(factsAt(this.#engine, place), removed);
    this.#endAll(ended);
    if (!isTakenBack) return ended;
    for (const fact of ended) {
      for (const file of filesWithLine(this.#engine, fact)) file.replace(fact.text, null);
    }
    return ended;
  }

  /**
   * Ends a sentence that a person has taken back in one memory in their other ones, with its lines. Copies that a person
   * has accepted since the time `proposed` stay.
   */
  endElsewhere({ scope, agent, userId = null }: MemoryPlace, text: string, proposed: Timestamp): void {
    const isAgents = scope === 'agent';
    const sentence: Sentence = {
      userId: isAgents ? null : userId,
      scope: isAgents ? 'agent' : 'norv',
      agentId: isAgents ? (agent?.id ?? null) : null,
      kind: 'fact',
      text,
    };
    for (const fact of equalElsewhere(this.#engine, sentence)) {
      if (fact.sourceType === 'remember' && fact.created > proposed) continue;
      this.endRemoved(placeOf(this.#engine, fact), [text]);
    }
  }

  /**
   * Call when another program has changed a memory file. Ends the facts whose last line is gone: a line in another file
   * may have been moved there. Facts whose line has come back hold again, such as after a file was restored.
   */
  followEdit(place: MemoryPlace, { removed, added }: MemoryEdit): void {
    const engine = this.#engine;
    const valid = factsAt(engine, place);
    this.#endAll(equalFacts(valid, removed).filter((fact) => filesWithLine(engine, fact).length === 0));

    const ended = factsAt(engine, place, 'ended');
    const returned = added
      .filter((line) => equalFacts(valid, [line]).length === 0)
      .flatMap((line) => equalFacts(ended, [line]).slice(-1));
    if (returned.length === 0) return;
    engine.store.transaction(() => {
      for (const { id } of returned) this.#setValidity(id, null, null);
      this.changed();
    });
  }

  #endAll(facts: readonly MemoryEntry[]): void {
    if (facts.length === 0) return;
    this.#engine.store.transaction(() => {
      for (const { id } of facts) this.#supersede(id, null);
      this.changed();
    });
    for (const fact of facts) this.#engine.settings.withdrawFact(fact);
  }

  /**
   * Puts a text that a person has accepted in place of the lines of an earlier fact. Returns whether there was such a
   * line.
   */
  acceptCorrection(factId: string, text: string): boolean {
    const { store } = this.#engine;
    const before = readFact(store, factId);
    if (!before) return false;
    const newest = chainOf(store, factId).at(-1);
    const files = filesWithLine(this.#engine, before);
    for (const file of files) file.check();
    if (newest && !newest.validUntil && !isSameFact(newest.text, text)) this.markWrong(newest.id, text);
    for (const file of files) file.replace(before.text, text);
    return files.length > 0;
  }

  /** The earlier versions of a fact that still have a line in a memory file, newest first. */
  outdatedLines(factId: string): { fact: MemoryEntry; scope: FactFile['scope'] }[] {
    return this.#versionsBefore(factId)
      .reverse()
      .flatMap((fact) => filesWithLine(this.#engine, fact).map(({ scope }) => ({ fact, scope })));
  }

  /**
   * The earlier versions of a fact, oldest first. Those of a private agent that was opened for everybody since are left
   * out, because others now read their lines.
   */
  #versionsBefore(factId: string): MemoryEntry[] {
    const chain = chainOf(this.#engine.store, factId);
    const index = chain.findIndex(({ id }) => id === factId);
    return chain.slice(0, index).filter(({ userId }) => userId === chain[index]?.userId);
  }

  /** Deletes a lesson. If it was valid, the one that it had superseded holds again and is returned. */
  undoLesson(factId: string): MemoryEntry | null {
    const { store } = this.#engine;
    const lesson = readFact(store, factId);
    if (!lesson) return null;
    return store.transaction(() => {
      const previous = valueStatement<string>(
        store.db,
        "SELECT id FROM memory_entries WHERE replaced_by = ? AND kind = 'lesson' ORDER BY rowid LIMIT 1",
      );
      // Restore the earlier lesson only if the deleted one was still valid. Otherwise a newer lesson applies, and the
      // two would contradict each other.
      const restored = lesson.validUntil === null ? (previous.get(factId) ?? null) : null;
      if (restored) this.#setValidity(restored, null, null);
      this.#delete(lesson);
      store.audit('human', 'memory.lesson_undone', factId, { text: lesson.text, restored });
      this.changed();
      return restored ? readFact(store, restored) : null;
    });
  }

  /**
   * Deletes a fact, and the lines of memory files that say the same. Unless it was already replaced, its copies and all
   * earlier versions go with it.
   */
  forget(factId: string): FactEnd & { ok: true } {
    const { store } = this.#engine;
    const fact = mustFact(store, factId);
    const others = fact.validUntil ? [] : equalElsewhere(this.#engine, fact);
    const files = fact.validUntil
      ? []
      : [fact, ...others].flatMap((equal) => filesWithLine(this.#engine, equal));
    for (const file of files) file.check();
    store.transaction(() => {
      if (fact.validUntil) this.#delete(fact);
      else for (const equal of [fact, ...this.#equalHere(fact), ...others]) this.#deleteVersions(equal);
      store.audit('human', 'memory.forgotten', factId, {});
      this.changed();
    });
    for (const file of files) file.replace(fact.text, null);
    for (const equal of [fact, ...others]) this.#engine.settings.withdrawFact(equal);
    return { ok: true, ...this.#leftOver(fact, 'Vergessen') };
  }

  /**
   * Changes the owner of facts; null makes them shared knowledge. Facts from before the memory was split then count as
   * decided.
   */
  setOwner(factIds: readonly string[], owner: string | null): void {
    const { store } = this.#engine;
    store.transaction(() => {
      const change = statement(store.db, 'UPDATE memory_entries SET user_id = ?, review = 0 WHERE id = ?');
      for (const id of factIds) {
        change.run(owner, id);
        this.#changeChunks(id, { userId: owner });
      }
      this.changed();
    });
  }

  /**
   * Call before a private agent is opened for everybody. Its person keeps the facts that its memory file no longer has:
   * they may have removed a line so that nobody else reads it.
   */
  keepFormer(agent: Agent): void {
    const { store, config } = this.#engine;
    const person = store.privateTo(agent.id);
    if (person === null) return;
    const file = config.memory('agent', agent);
    const ofAgent = "WHERE scope = 'agent' AND agent_id = ? AND user_id = ? AND kind <> 'lesson'";
    const former = selectFacts(store, ofAgent, agent.id, person).filter(({ text }) => !hasFact(file, text));
    const ids = former.map(({ id }) => id);
    if (ids.length > 0) this.setOwner(ids, person);
  }

  /** Writes the fact into the memory file of the people or the agent for whom it holds. */
  toMemoryFile(factId: string): { commit: string | null } {
    const { store } = this.#engine;
    const fact = mustFact(store, factId);
    const commit = this.#writeToFile(fact);
    store.transaction(() => {
      statement(store.db, 'UPDATE memory_entries SET promoted = ? WHERE id = ?').run(this.#now(), factId);
      store.audit('human', 'memory.in_memory', factId, { text: fact.text });
      this.changed({ facts: false });
    });
    return { commit };
  }

  /** Call when a person has accepted a fact for a memory file. Stores it as a fact that is not proposed again. */
  fromRemember(
    scope: 'agent' | 'norv',
    agent: Agent | null,
    text: string,
    messageId: string,
    owner: string | null,
  ): void {
    try {
      const { id } = this.create({
        scope,
        agentId: agent?.id ?? null,
        kind: 'fact',
        text,
        importance: 4,
        sourceType: 'remember',
        sourceRef: messageId,
        userId: owner,
      });
      markPromoted(this.#engine, id);
    } catch (error) {
      console.warn('[norvd] Gedächtnis: merken', errorText(error));
    }
  }

  /** Announces a change after its commit, and writes the facts file soon. Call it in the transaction of the change. */
  changed({ facts = true } = {}): void {
    if (facts) markFileOutdated(this.#engine);
    this.#engine.store.afterCommit(() => {
      this.#engine.emit({ type: 'memory.updated' });
      if (facts) this.#exportSoon();
    });
  }

  export(): string | null {
    clearTimeout(this.#exportTimer ?? undefined);
    this.#exportTimer = null;
    return exportFacts(this.#engine, this.#root);
  }

  /** Writes the facts file now if its timer is still running. */
  stop(): void {
    if (this.#exportTimer) this.export();
  }

  #exportSoon(): void {
    clearTimeout(this.#exportTimer ?? undefined);
    this.#exportTimer = setTimeout(() => this.export(), EXPORT_DELAY_MS).unref();
  }

  #now(): string {
    return this.#engine.now().toISOString();
  }

  #checked(given: NewFact): StoredFact {
    const { kind, agentId = null, projectId = null, sourceType, sourceRef = null, chatId = null } = given;
    const text = cleanFactText(given.text);
    if (!text) throw new HttpError(400, 'Leerer Fakt');
    if (!MEMORY_ENTRY_KINDS.includes(kind)) throw new HttpError(400, 'Unbekannte Art');
    const scope = given.scope === 'project' && !projectId ? 'norv' : given.scope;
    const time = this.#now();
    return {
      id: newId('fct'),
      scope,
      agentId,
      projectId: scope === 'norv' ? null : projectId,
      kind,
      text,
      importance: cleanImportance(given.importance),
      sourceType,
      sourceRef,
      chatId,
      validFrom: given.validFrom ?? time,
      validUntil: null,
      replacedBy: null,
      promoted: null,
      userId: given.userId ?? null,
      review: false,
      created: time,
    };
  }

  /**
   * Finds a valid fact with the same text. Facts of an agent are compared only with those of the same agent, and
   * lessons only with lessons.
   */
  #equalFact({ text, scope, projectId, userId, agentId, kind }: StoredFact): MemoryEntry | null {
    const { store, workspaceId } = this.#engine;
    const id = valueStatement<string>(
      store.db,
      `SELECT id FROM memory_entries
       WHERE workspace_id = @workspaceId AND valid_until IS NULL AND lower(text) = lower(@text) AND scope = @scope
         AND project_id IS @projectId AND user_id IS @userId AND (scope <> 'agent' OR agent_id IS @agentId)
         AND (kind = 'lesson') = (@kind = 'lesson')
       ORDER BY rowid LIMIT 1`,
    ).get({ workspaceId, text, scope, projectId, userId: userId ?? null, agentId, kind });
    return id === undefined ? null : readFact(store, id);
  }

  /** The other facts of the same people that say the same. */
  #equalHere(fact: MemoryEntry): MemoryEntry[] {
    if (fact.kind === 'lesson') return [];
    const facts = factsAt(this.#engine, placeOf(this.#engine, fact));
    return facts.filter(({ id, text }) => id !== fact.id && isSameFact(text, fact.text));
  }

  #leftOver(fact: MemoryEntry, done: string): FactEnd {
    const line = longerNote(this.#engine, fact);
    if (line) return { note: `${done}. Eine längere Notiz enthält es noch: „${line}“` };
    if (fact.kind === 'lesson') return {};
    const { store, config } = this.#engine;
    const isShared = hasFact(config.memory('norv', null), fact.text);
    if (isShared) return { note: `${done}. Im gemeinsamen Wissen steht der Satz noch.` };
    // Only the owner takes back shared knowledge.
    const isOwners = !fact.userId && fact.scope === 'norv';
    if (isOwners && hasFact(config.memory('person', null, OWNER_ID), fact.text)) {
      return { note: `${done}. In deinem Gedächtnis steht der Satz noch.` };
    }
    // Members can't change the memory of a shared agent.
    const agent = fact.agentId && !store.archived(fact.agentId) ? store.agent(fact.agentId) : null;
    const isAgents =
      agent && store.privateTo(agent.id) === null && hasFact(config.memory('agent', agent), fact.text);
    return isAgents ? { note: `${done}. Im Gedächtnis ${ofAgent(agent.name)} steht der Satz noch.` } : {};
  }

  #supersede(factId: string, successor: string | null): void {
    if (readFact(this.#engine.store, factId)?.validUntil !== null) return;
    this.#setValidity(factId, this.#now(), successor);
  }

  #setValidity(factId: string, until: string | null, replacedBy: string | null): void {
    const sql = 'UPDATE memory_entries SET valid_until = ?, replaced_by = ? WHERE id = ?';
    statement(this.#engine.store.db, sql).run(until, replacedBy, factId);
    this.#changeChunks(factId, { valid: until === null });
  }

  /** Deletes a fact with all that it superseded, except for facts of other people. */
  #deleteVersions(fact: MemoryEntry): void {
    const before = selectFacts(this.#engine.store, 'WHERE replaced_by = ?', fact.id);
    this.#delete(fact);
    for (const earlier of before) if (earlier.userId === fact.userId) this.#deleteVersions(earlier);
  }

  #delete(fact: MemoryEntry): void {
    unlink(this.#engine.store, fact);
    this.#archive.removeSource('memory_entry', fact.id);
  }

  #changeChunks(factId: string, change: { valid?: boolean; userId?: string | null }): void {
    const { store } = this.#engine;
    const sql = "SELECT id FROM chunks WHERE source_type = 'memory_entry' AND source_id = ?";
    const chunkIds = valueStatement<string>(store.db, sql).all(factId);
    store.afterCommit(() => {
      for (const id of chunkIds) this.#archive.map.changeFact(id, change);
    });
  }

  #writeToFile({ userId = null, scope, projectId, agentId, text }: MemoryEntry): string | null {
    const { store, config, projects } = this.#engine;
    if (userId !== null) return config.remember('person', null, text, 'human', '', userId).commit;
    if (scope === 'project' && projectId) {
      projects.addToMemory(projectId, text);
      return null;
    }
    const agent = agentId ? store.agent(agentId) : null;
    const ofAgent = scope === 'agent' && agent !== null;
    const name = ofAgent ? agent.name : 'Gemeinsames Gedächtnis';
    const message = `${name} merkt sich: ${text} (aus dem Gedächtnis)`;
    return config.remember(ofAgent ? 'agent' : 'norv', agent, text, 'human', message).commit;
  }
}

function equalFacts(facts: readonly MemoryEntry[], lines: readonly string[]): MemoryEntry[] {
  return facts.filter(({ text }) => lines.some((line) => isSameFact(line, text)));
}
