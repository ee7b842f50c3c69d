/**
 * Reads and writes the memory about a person, which has sections. All writers of the file and the settings page share
 * this code.
 */

/** The maximum size of the accepted facts in one memory, in characters. */
export const MEMORY_MAX = 4_000;

/**
 * The maximum size of one section of a person's file. A file from before sections were introduced fits completely into
 * the last one.
 */
export const MEMORY_SECTION_MAX = MEMORY_MAX;

/** The maximum size of a person's whole file. */
export const MEMORY_FILE_MAX = 2 * MEMORY_MAX;

/** The sections, in the order of the file. */
export const MEMORY_SECTIONS = ['Vorlieben', 'Kontakte', 'Laufende Themen', 'Sonstiges'] as const;
export type MemorySection = (typeof MEMORY_SECTIONS)[number];

export const DEFAULT_MEMORY_SECTION: MemorySection = 'Sonstiges';

export interface SplitMemory {
  /** The comment at the beginning and the blank line after it, or an empty string. */
  head: string;
  sections: Record<MemorySection, string>;
}

export function isMemorySection(value: unknown): value is MemorySection {
  return MEMORY_SECTIONS.some((section) => section === value);
}

/** Splits the text into its sections. Lines without a known heading belong to the last section. */
export function splitMemory(text: string): SplitMemory {
  const normalized = text.replaceAll('\r\n', '\n');
  const [comment = ''] = /^\s*<!--[\s\S]*?-->[^\S\n]*\n?/.exec(normalized) ?? [];

  const lines = eachSection((): string[] => []);
  let current = DEFAULT_MEMORY_SECTION;
  for (const line of normalized.slice(comment.length).split('\n')) {
    const [, title] = /^##\s+(\S.*)$/.exec(line) ?? [];
    const section = title?.trim();
    if (isMemorySection(section)) current = section;
    else lines[current].push(line);
  }

  return {
    head: comment && `${comment.trim()}\n\n`,
    sections: eachSection((name) => lines[name].join('\n').trim()),
  };
}

/** Returns the text of the file, without empty sections. */
export function joinMemory({ head, sections }: SplitMemory): string {
  const parts = MEMORY_SECTIONS.flatMap((name) => {
    const text = sections[name].trim();
    return text ? [`## ${name}\n${text}`] : [];
  });
  return head + (parts.length > 0 ? `${parts.join('\n\n')}\n` : '');
}

/** Returns the text with a further fact in a section. An unknown section means the last one. */
export function addToSection(text: string, fact: string, section: unknown): string {
  const split = splitMemory(text);
  const name = isMemorySection(section) ? section : DEFAULT_MEMORY_SECTION;
  const before = split.sections[name];
  split.sections[name] = `${before}${before && '\n'}- ${fact}`;
  return joinMemory(split);
}

/**
 * The three versions of a text that is being edited: as it was read, as the person has typed it, and as others have
 * changed the file since.
 */
export interface EditedMemory<T> {
  read: T;
  typed: T;
  now: T;
}

/**
 * Merges a person's edits with changes that others have made to the file since. A section that the person hasn't edited
 * takes its new text. In an edited section, lines that are new in the file are kept, and lines that were removed from
 * it stay removed. Check the size limits of the result again, because it may be longer than the typed text.
 */
export function mergeMemory({ read, typed, now }: EditedMemory<SplitMemory>): SplitMemory {
  return {
    head: now.head,
    sections: eachSection((name) =>
      mergeMemoryText({ read: read.sections[name], typed: typed.sections[name], now: now.sections[name] }),
    ),
  };
}

/** Merges the edits of one section, or of a memory file without sections. */
export function mergeMemoryText({ read, typed, now }: EditedMemory<string>): string {
  if (read === now) return typed;
  if (read.trim() === typed.trim()) return now;
  const known = new Set(read.split('\n').map(lineKey));
  const current = now.split('\n').filter((line) => lineKey(line));
  const present = new Set(current.map(lineKey));

  const merged = typed.split('\n').filter((line) => {
    const key = lineKey(line);
    return !key || !known.has(key) || present.has(key);
  });
  const typedKeys = new Set(merged.map(lineKey));
  for (const [index, line] of current.entries()) {
    if (known.has(lineKey(line)) || typedKeys.has(lineKey(line))) continue;
    // A new line stays after the line before it, if that still exists.
    const before = index > 0 ? lineKey(current[index - 1] ?? '') : null;
    const place = merged.findLastIndex((other) => lineKey(other) === before);
    merged.splice(place < 0 ? merged.length : place + 1, 0, line);
  }
  return merged.join('\n');
}

function lineKey(line: string): string {
  return line.trim();
}

/** Returns the number of used characters of a section. */
export function sectionUsed(text: string, section: unknown): number {
  return splitMemory(text).sections[isMemorySection(section) ? section : DEFAULT_MEMORY_SECTION].length;
}

function eachSection<T>(value: (name: MemorySection) => T): Record<MemorySection, T> {
  return {
    Vorlieben: value('Vorlieben'),
    Kontakte: value('Kontakte'),
    'Laufende Themen': value('Laufende Themen'),
    Sonstiges: value('Sonstiges'),
  };
}
