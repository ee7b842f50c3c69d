/**
 * Divides the memory of an installation that one person used alone. What the shared memory file and the facts said was
 * knowledge about the owner. The owner marks the lines and facts that hold for everybody, and the rest becomes the
 * owner's own. Until then the shared file is hidden from all others (`services/config/prompt-context.ts`).
 */

import type { MemorySplitItem } from '@norv/shared/records/memory';
import { OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { sha256Hex } from '#base/sha256.ts';
import { statement, valueStatement } from '#db/statements.ts';
import type { Engine } from '#engine/index.ts';
import { cleanFact } from '#services/config/memory-files.ts';
import { MEMORY_SPLIT_KEY } from '#services/config/prompt-context.ts';
import { withoutComments } from '#services/config/templates.ts';

type SplitEngine = Pick<Engine, 'store' | 'config' | 'memory' | 'emit'>;

const FACTS_MAX = 500;

/** Decides once whether there is something to split. */
export function initMemorySplit({ store, config }: SplitEngine): void {
  if (store.readSetting(MEMORY_SPLIT_KEY)) return;
  const isUsed = sharedLines(config.memory('norv', null)).length > 0 || factsUnderReview(store).length > 0;
  store.writeSetting(MEMORY_SPLIT_KEY, isUsed ? 'pending' : 'done');
}

export function memorySplitPending({ store }: Pick<Engine, 'store'>): boolean {
  return store.readSetting(MEMORY_SPLIT_KEY)?.value === 'pending';
}

export function assertSplitPending(engine: Pick<Engine, 'store'>): void {
  if (!memorySplitPending(engine)) throw new HttpError(409, 'Das Gedächtnis ist schon aufgeteilt.');
}

/** The lines of the shared file in their order, and then the facts that nobody has decided about, newest first. */
export function memorySplitItems(engine: SplitEngine): { pending: boolean; items: MemorySplitItem[] } {
  const { store, config } = engine;
  const lines = sharedLines(config.memory('norv', null)).map(
    ({ id, text }): MemorySplitItem => ({ id, text, source: 'line' }),
  );
  const facts = statement<{ id: string; text: string; agent: string | null }>(
    store.db,
    `SELECT f.id, f.text, a.name AS agent
     FROM memory_entries f LEFT JOIN agents a ON f.scope = 'agent' AND a.id = f.agent_id
     WHERE f.review = 1 AND f.valid_until IS NULL ORDER BY f.valid_from DESC, f.rowid DESC LIMIT ${FACTS_MAX}`,
  ).all();
  return {
    pending: memorySplitPending(engine),
    items: [...lines, ...facts.map((fact): MemorySplitItem => ({ ...fact, source: 'fact' }))],
  };
}

/**
 * Makes the marked lines and facts shared knowledge, and all others the owner's own. After a refusal the split is
 * still pending, and a repetition adds no line twice. Refuses a marked line that is no longer in the file.
 */
export function applyMemorySplit(
  engine: SplitEngine,
  shared: readonly string[],
): { shared: number; private: number } {
  const { store, config, memory } = engine;
  const keep = new Set(shared);
  const file = config.memory('norv', null);
  const lines = sharedLines(file);
  const known = new Set(lines.map(({ id }) => id));
  if (shared.some((id) => id.startsWith(LINE) && !known.has(id))) {
    throw new HttpError(409, 'Das Gedächtnis wurde inzwischen geändert — sieh es dir neu an.');
  }
  const kept = lines.filter(({ id }) => keep.has(id));
  const own = lines.filter(({ id }) => !keep.has(id));

  for (const { text } of own) config.remember('person', null, text, 'human', '', OWNER_ID);
  if (own.length > 0) {
    const text = leadingComment(file) + kept.map(({ text }) => `- ${text}`).join('\n');
    config.writeNorvFile('MEMORY.md', text, 'human', { keepsFacts: true });
  }

  return store.transaction(() => {
    const sharedFacts = factsUnderReview(store).filter((id) => keep.has(id));
    memory.setFactOwner(sharedFacts, null);
    statement(store.db, 'UPDATE memory_entries SET review = 0 WHERE review = 1').run();
    store.writeSetting(MEMORY_SPLIT_KEY, 'done');
    const counts = {
      sharedLines: kept.length,
      privateLines: own.length,
      sharedFacts: sharedFacts.length,
    };
    store.audit('human', 'memory.split', null, counts);
    store.afterCommit(() => engine.emit({ type: 'users.updated' }));
    return { shared: kept.length + sharedFacts.length, private: own.length };
  });
}

const LINE = 'line:';

/**
 * The lines of a memory file without comments and list marks. The ids come from the texts, so that a choice never
 * applies to another line if the file has changed meanwhile. Equal lines are numbered.
 */
function sharedLines(file: string): { id: string; text: string }[] {
  const seen = new Map<string, number>();
  return withoutComments(file)
    .split('\n')
    .map((line) => line.replace(/^\s*[-*]\s+/, '').trim())
    .filter((line) => cleanFact(line) !== '')
    .map((text) => {
      const number = seen.get(text) ?? 0;
      seen.set(text, number + 1);
      return { id: `${LINE}${sha256Hex(text).slice(0, 16)}:${number}`, text };
    });
}

/** The comment at the top of the file that explains it, with the space around it. */
function leadingComment(text: string): string {
  const start = text.search(/\S/);
  if (start < 0 || !text.startsWith('<!--', start)) return '';
  const end = text.indexOf('-->', start + 4);
  if (end < 0) return '';
  const comment = text.slice(0, text.length - text.slice(end + 3).trimStart().length);
  return comment.endsWith('\n') ? comment : `${comment}\n`;
}

function factsUnderReview(store: Engine['store']): string[] {
  return valueStatement<string>(store.db, 'SELECT id FROM memory_entries WHERE review = 1').all();
}
