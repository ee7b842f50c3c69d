import { join } from 'node:path';
import { parseTexts } from '@norv/shared/json';
import type { Agent } from '@norv/shared/records/agent';
import { addToSection, MEMORY_FILE_MAX } from '@norv/shared/team/memory-sections';
import { isUserId } from '@norv/shared/team/people';
import { singleLine, trimTrailing } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { attempt } from '#db/attempt.ts';
import { assertUtf8, readText, unixLines, withLineEnd, writeText } from '#db/text-files.ts';
import { announceMemory, commitChange } from './commits.ts';
import { namesIn, statusOf } from './folders.ts';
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

/** The facts that another program has removed from a memory file, and those that it has added. */
export interface MemoryEdit {
  removed: readonly string[];
  added: readonly string[];
}

/** The keys under which the facts of each memory file are stored as the last look at the settled file found them. */
const KNOWN_FACTS = 'memory-file:';
/**
 * An edit by another program counts once this many looks in a row have found the same file, which takes a minute. Until
 * then, the file may be half saved. The clock would not tell, because it jumps when the machine has slept.
 */
const SETTLED_LOOKS = 12;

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
  assertMemoryFits(next);
  return { written: true, commit: write(config, place, next, by) };
}

/**
 * Replaces the line that says the same as the fact, or removes it if `next` is null. Lines that only contain the fact
 * stay. `ok` is false if there is no such line. A full memory takes the correction as well.
 */
export function replaceFact(
  config: Configuration,
  place: MemoryPlace,
  fact: string,
  next: string | null,
  by: { author: string; message: string },
): { ok: boolean; commit: string | null } {
  assertMemoryEditable(config, place);
  const text = withFact(readMemory(config, place), fact, next);
  if (text === null) return { ok: false, commit: null };
  return { ok: true, commit: write(config, place, text, by, { isTakenBack: true }) };
}

/** The text with `next` in place of the line that says the same as the fact; null if there is no such line. */
export function withFact(text: string, fact: string, next: string | null): string | null {
  const [first, ...others] = sameLines(text, fact);
  if (first === undefined) return null;
  const line = next === null ? '' : cleanFact(next);
  const isKnown = line === '' || sameLines(text, line).some((number) => number !== first);
  return text
    .split('\n')
    .flatMap((old, number) => {
      if (number === first) return isKnown ? [] : [`- ${line}`];
      return others.includes(number) ? [] : [old];
    })
    .join('\n');
}

/** The numbers of the lines that say the same as the fact, counted from 0. */
function sameLines(text: string, fact: string): number[] {
  const lines = text.split('\n');
  return findFact(text, fact).filter((number) => isSameFact(lines[number] ?? '', fact));
}

/** Whether a line of the text says the same as the fact. */
export function hasFact(text: string, fact: string): boolean {
  return sameLines(text, fact).length > 0;
}

/** A longer line of the text that contains the fact, without its list mark. */
export function longerLine(text: string, fact: string): string | null {
  const lines = text.split('\n');
  const [first] = findFact(text, fact);
  const line = first === undefined ? '' : (lines[first] ?? '');
  return line && !isSameFact(line, fact) ? line.replace(LIST_MARK, '').trim() : null;
}

/**
 * Notes what a memory file says. Call the returned function after a change was written and committed: it reports the
 * facts that are gone, so that the long-term memory ends them as well. With `keepsFacts`, it reports none. Pass
 * `isTakenBack` if a person has taken back one sentence, which then leaves their other memory files, too.
 */
export function watchFacts(
  config: Configuration,
  place: MemoryPlace,
): (options?: { keepsFacts?: boolean; isTakenBack?: boolean }) => void {
  const before = readMemory(config, place);
  return ({ keepsFacts = false, isTakenBack = false } = {}) => {
    const removed = without(factsOf(before), factsOf(readMemory(config, place)));
    if (removed.length > 0 && !keepsFacts) {
      attempt('Gedächtnis abgleichen', () => config.onFactsRemoved(place, removed, { isTakenBack }));
    }
    // Other programs may have removed facts shortly before, which `noticeEdits` still has to find. A file that was lost
    // and begins anew has lost none.
    const known = knownFacts(config, place);
    if (known) storeKnownFacts(config, place, before.trim() === '' ? [] : without(known, removed));
  };
}

/**
 * Reports the facts that other programs have removed from memory files or put back, also while the daemon was stopped.
 * Call every five seconds.
 */
export function noticeEdits(config: Configuration): void {
  for (const place of places(config)) {
    const path = memoryPath(config, place);
    const status = statusOf(path);
    const version = status ? `${status.mtimeMs}:${status.size}` : '';
    const last = config.memoryVersions.get(path);
    const looks = last?.version === version ? last.looks + 1 : 0;
    config.memoryVersions.set(path, { version, looks });
    if (looks === SETTLED_LOOKS && isReadable(config, place)) reportEdit(config, place, status !== undefined);
  }
}

function reportEdit(config: Configuration, place: MemoryPlace, exists: boolean): void {
  const text = readMemory(config, place);
  const [known, facts] = [knownFacts(config, place), factsOf(text)];
  if (known) {
    const [removed, added] = [without(known, facts), without(facts, known)];
    // Programs leave an empty file behind when the disk is full.
    const isLost = !exists || (text.trim() === '' && removed.length > 1);
    if (!isLost && removed.length + added.length > 0) config.onMemoryEdited(place, { removed, added });
  }
  storeKnownFacts(config, place, facts);
}

/** False also for a file in another encoding, whose lines would all seem to be new. */
function isReadable(config: Configuration, place: MemoryPlace): boolean {
  try {
    assertMemoryEditable(config, place);
    return true;
  } catch {
    return false;
  }
}

function places({ root, engine }: Configuration): MemoryPlace[] {
  const people = namesIn(join(root, 'people')).filter((name) => PERSON_ID.test(name));
  const rounds = namesIn(join(root, 'groups')).filter((name) => ROUND_ID.test(name));
  return [
    { scope: 'norv', agent: null },
    ...engine.store.agents().map((agent) => ({ scope: 'agent', agent }) as const),
    ...[...people, ...rounds].map((userId) => ({ scope: 'person', agent: null, userId }) as const),
  ];
}

/** Null if Norvd has not seen the file yet. */
function knownFacts({ engine }: Configuration, place: MemoryPlace): string[] | null {
  const stored = engine.store.readSetting(knownFactsKey(place));
  return stored && parseTexts(stored.value);
}

function storeKnownFacts(config: Configuration, place: MemoryPlace, facts: readonly string[]): void {
  const { store } = config.engine;
  const [key, value] = [knownFactsKey(place), JSON.stringify(facts)];
  if (store.readSetting(key)?.value !== value) store.writeSetting(key, value);
}

function knownFactsKey({ agent, userId, scope }: MemoryPlace): string {
  return KNOWN_FACTS + (scope === 'norv' ? scope : scope === 'agent' ? agent?.id : userId);
}

/** The facts that do not say the same as one of the others. */
function without(facts: readonly string[], others: readonly string[]): string[] {
  const left = new Set(others.map(comparable));
  return facts.filter((fact) => !left.has(comparable(fact)));
}

/**
 * Returns the numbers of the matching lines, counted from 0: the lines that equal the fact, or else those that
 * contain it.
 */
export function findFact(text: string, fact: string): number[] {
  const wanted = comparable(fact);
  if (!wanted) return [];
  const lines = factLines(text).map(({ number, line }) => ({ number, says: comparable(line) }));
  const exact = lines.filter(({ says }) => says === wanted);
  return (exact.length > 0 ? exact : lines.filter(({ says }) => says.includes(wanted))).map(
    ({ number }) => number,
  );
}

/** The lines of a memory file that are facts, with their numbers. */
function factLines(text: string): { number: number; line: string }[] {
  // The hint at the top of a file is no fact. Matching an unclosed comment too keeps the search linear.
  const facts = text.replace(/<!--[\s\S]*?(-->|$)/g, (comment, end) =>
    end ? comment.replace(/./g, '') : comment,
  );
  return facts.split('\n').flatMap((line, number) => {
    const isFact = LIST_MARK.test(line) || /^\s*(?!#|<!--)\S/.test(line);
    return isFact ? [{ number, line }] : [];
  });
}

function factsOf(text: string): string[] {
  return factLines(text).flatMap(({ line }) =>
    comparable(line) ? [line.replace(LIST_MARK, '').trim()] : [],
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

export function assertMemoryEditable(config: Configuration, place: MemoryPlace): void {
  assertUtf8(memoryPath(config, place));
}

export function readMemory(config: Configuration, place: MemoryPlace): string {
  return readText(memoryPath(config, place));
}

export function writePersonMemory(config: Configuration, userId: string, text: string): void {
  const normalized = unixLines(text);
  if (normalized.length > MEMORY_FILE_MAX) throw new HttpError(400, 'Gedächtnis zu lang.');
  const place: MemoryPlace = { scope: 'person', agent: null, userId };
  assertMemoryEditable(config, place);
  write(config, place, normalized, { author: 'human', message: '' });
}

const LIST_MARK = /^\s*[-*]\s+/;
const PERSON_ID = /^usr_[A-Za-z0-9_-]+$/;
const ROUND_ID = /^chat_[A-Za-z0-9_-]+$/;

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
  { isTakenBack = false } = {},
): string | null {
  const reportChanges = watchFacts(config, place);
  let commit: string | null = null;
  if (place.scope === 'person' || place.scope === 'group') {
    writeText(memoryPath(config, place), withLineEnd(unixLines(text)));
    announceMemory(config);
  } else {
    writeText(memoryPath(config, place), text);
    commit = commitChange(config, author, message, place.scope === 'agent' ? place.agent?.id : null);
  }
  reportChanges({ isTakenBack });
  return commit;
}

function memoryPath(config: Configuration, { scope, agent, userId }: MemoryPlace): string {
  if (scope === 'norv') return join(config.root, 'MEMORY.md');
  if (scope === 'agent') {
    if (!agent) throw new HttpError(404, 'Agent nicht gefunden');
    return join(config.agentFolder(agent), 'MEMORY.md');
  }
  const id = userId ?? '';
  if (ROUND_ID.test(id)) return join(config.root, 'groups', id, 'MEMORY.md');
  if (scope === 'group') throw new HttpError(400, 'Runde fehlt');
  if (!PERSON_ID.test(id)) throw new HttpError(400, 'Mensch fehlt');
  return join(config.root, 'people', id, 'MEMORY.md');
}
