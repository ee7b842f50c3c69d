import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import { addToSection, MEMORY_FILE_MAX } from '@norv/shared/team/memory-sections';
import { isUserId } from '@norv/shared/team/people';
import { singleLine, trimTrailing } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { assertUtf8, readText, unixLines, withLineEnd, writeText } from '#db/text-files.ts';
import { announceMemory } from './commits.ts';
import type { Configuration } from './index.ts';

/*
 * The memory files, with one fact per line. Agents cannot write them: a person confirms each added or removed fact on
 * a card.
 */

/**
 * Whose memory it is: that of the whole workforce, of one agent, of one person or of one round. The scope `person`
 * with the chat id of a round means the round's memory.
 */
export type MemoryFileScope = 'norv' | 'agent' | 'person' | 'group';

/** Identifies a memory file. `agent` is needed for the scope `agent`, and `userId` for `person` and `group`. */
export interface MemoryPlace {
  scope: MemoryFileScope;
  agent: Agent | null;
  userId?: string | null;
}

/** Adds a fact. `written` is false if the memory already has it. */
export function remember(
  config: Configuration,
  place: MemoryPlace,
  fact: string,
  by: { author: string; message: string },
  section?: string | null,
): { written: boolean; commit: string | null } {
  const line = cleanFact(fact);
  if (!line) throw new HttpError(400, 'Leerer Eintrag');
  assertMemoryEditable(config, place);
  const text = readMemory(config, place);
  const lines = text.split('\n');
  const isThere = findFact(text, line).some((number) => isSameFact(lines[number] ?? '', line));
  if (isThere) return { written: false, commit: null };

  const isSectioned = place.scope === 'person' && isUserId(place.userId);
  const before = text.trimEnd();
  const next = isSectioned ? addToSection(text, line, section) : `${before}${before && '\n'}- ${line}\n`;
  // `writePersonMemory` checks the length for people and rounds.
  if (place.scope === 'norv' || place.scope === 'agent') assertMemoryFits(next);
  return { written: true, commit: write(config, place, next, by) };
}

/**
 * Removes the only line that matches the fact. If no line or several lines match, nothing changes and `ok` is false.
 */
export function forget(
  config: Configuration,
  place: MemoryPlace,
  fact: string,
  by: { author: string; message: string },
): { ok: boolean; commit: string | null } {
  assertMemoryEditable(config, place);
  const text = readMemory(config, place);
  const [line, ...others] = findFact(text, fact);
  if (line === undefined || others.length > 0) return { ok: false, commit: null };
  return { ok: true, commit: write(config, place, text.split('\n').toSpliced(line, 1).join('\n'), by) };
}

/**
 * Returns the numbers of the matching lines, counted from 0: the lines that equal the fact, or else those that
 * contain it.
 */
export function findFact(text: string, fact: string): number[] {
  const wanted = comparable(fact);
  if (!wanted) return [];
  // The hint at the top of a file is no fact. Matching an unclosed comment too keeps the search linear.
  const facts = text.replace(/<!--[\s\S]*?(-->|$)/g, (comment, end) =>
    end ? comment.replace(/./g, '') : comment,
  );
  const lines = facts.split('\n').flatMap((line, number) => {
    const isFact = LIST_MARK.test(line) || /^\s*(?!#|<!--)\S/.test(line);
    return isFact ? [{ number, says: comparable(line) }] : [];
  });
  const exact = lines.filter(({ says }) => says === wanted);
  return (exact.length > 0 ? exact : lines.filter(({ says }) => says.includes(wanted))).map(
    ({ number }) => number,
  );
}

/** Refuses a text that is too long for an agent's memory. */
export function assertMemoryFits(text: string): void {
  if (text.length > MEMORY_FILE_MAX) {
    throw new HttpError(400, `Gedächtnis zu lang (${text.length} Zeichen, max. ${MEMORY_FILE_MAX}).`);
  }
}

/** Whether two facts differ only in case, spacing, list mark or final punctuation. `forget` cannot tell such apart. */
export function isSameFact(one: string, other: string): boolean {
  return comparable(one) === comparable(other);
}

/** Throws `HttpError` 409 if the memory file is not valid UTF-8. */
export function assertMemoryEditable(config: Configuration, place: MemoryPlace): void {
  assertUtf8(memoryPath(config, place));
}

export function readMemory(config: Configuration, place: MemoryPlace): string {
  return readText(memoryPath(config, place));
}

/** Replaces the whole memory of a person or round. These files are not versioned. */
export function writePersonMemory(config: Configuration, userId: string, text: string): void {
  const normalized = unixLines(text);
  if (normalized.length > MEMORY_FILE_MAX) throw new HttpError(400, 'Gedächtnis zu lang.');
  const path = memoryPath(config, { scope: 'person', agent: null, userId });
  assertUtf8(path);
  writeText(path, withLineEnd(normalized));
  announceMemory(config);
}

const LIST_MARK = /^\s*[-*]\s+/;

/** Normalises a fact, so that case, spacing, list mark and final punctuation do not matter in comparisons. */
function comparable(line: string): string {
  return trimTrailing(singleLine(line.replace(LIST_MARK, '')).toLowerCase(), '.!');
}

/**
 * Returns the fact as one line without a list mark. An opening comment mark is broken up, because it would hide the
 * facts below it.
 */
export function cleanFact(fact: string): string {
  return singleLine(fact)
    .replace(/^[-*](?: |$)/, '')
    .replaceAll('<!--', '<! --');
}

function write(
  config: Configuration,
  place: MemoryPlace,
  text: string,
  { author, message }: { author: string; message: string },
): string | null {
  if (place.scope === 'person' || place.scope === 'group') {
    writePersonMemory(config, place.userId ?? '', text);
    return null;
  }
  writeText(memoryPath(config, place), text);
  return config.commit(author, message, place.scope === 'agent' ? place.agent?.id : null);
}

function memoryPath(config: Configuration, { scope, agent, userId }: MemoryPlace): string {
  if (scope === 'norv') return join(config.root, 'MEMORY.md');
  if (scope === 'agent') {
    if (!agent) throw new HttpError(404, 'Agent nicht gefunden');
    return join(config.agentFolder(agent), 'MEMORY.md');
  }
  const id = userId ?? '';
  if (/^chat_[A-Za-z0-9_-]+$/.test(id)) return join(config.root, 'groups', id, 'MEMORY.md');
  if (scope === 'group') throw new HttpError(400, 'Runde fehlt');
  if (!/^usr_[A-Za-z0-9_-]+$/.test(id)) throw new HttpError(400, 'Mensch fehlt');
  return join(config.root, 'people', id, 'MEMORY.md');
}
