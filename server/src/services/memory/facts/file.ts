/**
 * The facts file `memory/facts.jsonl`, with one JSON object per line for each fact, including superseded ones. The
 * facts are restored from it when the database is lost. People may edit it, so every line is checked before it is
 * stored.
 */

import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { fields, parseJson } from '@norv/shared/json';
import {
  MEMORY_ENTRY_KINDS,
  MEMORY_ENTRY_SCOPES,
  MEMORY_ENTRY_SOURCES,
  type MemoryEntry,
} from '@norv/shared/records/memory';
import { parseIsoTime } from '#base/time/iso-time.ts';
import { valueStatement } from '#db/statements.ts';
import { readText, writeText } from '#db/text-files.ts';
import { commitAll } from '#services/config/commits.ts';
import type { MemoryEngine } from '../types.ts';
import { cleanFactText } from './clean.ts';
import { insertFact, type StoredFact, selectFacts } from './rows.ts';

const FILE = 'facts.jsonl';

/** Exists while the facts file lacks changes of the database. */
const OUTDATED_KEY = 'memory:facts-file-outdated';

/** Longer ids and references are invalid. */
const ID_MAX = 200;

export function markFileOutdated({ store, now }: MemoryEngine): void {
  store.writeSetting(OUTDATED_KEY, now().toISOString());
}

export function isFileOutdated({ store }: MemoryEngine): boolean {
  return store.readSetting(OUTDATED_KEY) !== null;
}

/** Writes and commits the file. Returns the commit, or null when there was nothing to commit or it failed. */
export function exportFacts(engine: MemoryEngine, root: string): string | null {
  const { store, workspaceId, config } = engine;
  try {
    const facts = selectFacts(store, 'WHERE workspace_id = ? ORDER BY created, f.rowid', workspaceId);
    const text = facts.map((fact) => `${JSON.stringify(toLine(fact))}\n`).join('');
    const path = join(root, FILE);
    const isChanged = readText(path) !== text;
    if (isChanged) writeText(path, text);
    store.deleteSetting(OUTDATED_KEY);
    if (!isChanged) return null;
    const valid = facts.filter(({ validUntil }) => validUntil === null).length;
    return commitAll(config, 'norv', `Gedächtnis: ${valid} Fakten`, [`memory/${FILE}`]);
  } catch (error) {
    console.warn('[norvd] Gedächtnis: Export', errorText(error));
    return null;
  }
}

/** Restores the facts of a database that has none. Their chunks have to be written afterwards. */
export function importFacts(engine: MemoryEngine, root: string): void {
  const { store, workspaceId } = engine;
  const any = valueStatement(store.db, 'SELECT 1 FROM memory_entries WHERE workspace_id = ? LIMIT 1');
  if (any.get(workspaceId) !== undefined) return;
  const facts = readText(join(root, FILE))
    .split('\n')
    .map((line) => readLine(parseJson(line)))
    .filter((fact) => fact !== null);
  if (facts.length === 0) return;
  const restored = store.transaction(() => facts.filter((fact) => insertFact(engine, fact)).length);
  console.log(`[norvd] Gedächtnis: ${restored} Fakten aus ${FILE} wiederhergestellt`);
}

/** The order of the fields is that of the file. */
function toLine(fact: MemoryEntry): StoredFact {
  const { id, scope, agentId, projectId, kind, text, importance, sourceType, sourceRef, chatId } = fact;
  const { validFrom, validUntil, replacedBy, promoted, created, userId = null, review = false } = fact;
  return {
    id,
    scope,
    agentId,
    projectId,
    kind,
    text,
    importance,
    sourceType,
    sourceRef,
    chatId,
    validFrom,
    validUntil,
    replacedBy,
    promoted,
    created,
    userId,
    review,
  };
}

/**
 * Reads one line of the file; null if it is not a fact. Lines of older files name no owner, so their facts are shared.
 */
function readLine(line: unknown): StoredFact | null {
  const given = fields(line);
  const known = <T extends string>(values: readonly T[], name: string) =>
    values.find((value) => value === given[name]);
  const optional = (name: string, read: (value: unknown) => string | null) => {
    const value = given[name] ?? null;
    return value === null ? null : (read(value) ?? undefined);
  };

  const checked = {
    id: idOf(given.id) ?? undefined,
    scope: known(MEMORY_ENTRY_SCOPES, 'scope'),
    agentId: optional('agentId', idOf),
    projectId: optional('projectId', idOf),
    kind: known(MEMORY_ENTRY_KINDS, 'kind'),
    text: (typeof given.text === 'string' && cleanFactText(given.text)) || undefined,
    importance: importanceOf(given.importance),
    sourceType: known(MEMORY_ENTRY_SOURCES, 'sourceType'),
    sourceRef: optional('sourceRef', idOf),
    chatId: optional('chatId', idOf),
    validFrom: timeOf(given.validFrom) ?? undefined,
    validUntil: optional('validUntil', timeOf),
    replacedBy: optional('replacedBy', idOf),
    promoted: optional('promoted', timeOf),
    created: timeOf(given.created) ?? undefined,
    userId: optional('userId', idOf),
    review: given.review === true,
  };
  return hasAllValues(checked) ? checked : null;
}

function hasAllValues<T extends object>(
  values: T,
): values is { [Key in keyof T]: Exclude<T[Key], undefined> } {
  return Object.values(values).every((value) => value !== undefined);
}

function idOf(value: unknown): string | null {
  return typeof value === 'string' && value !== '' && value.length <= ID_MAX ? value : null;
}

function timeOf(value: unknown): string | null {
  return typeof value === 'string' ? (parseIsoTime(value)?.toISOString() ?? null) : null;
}

function importanceOf(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isInteger(value) && value >= 1 && value <= 5 ? value : undefined;
}
