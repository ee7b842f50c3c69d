/** What is known of a person, in sections. Every writer and the settings page read the file the same way. */

/** How much accepted facts may fill of one memory, in characters. */
export const MEMORY_MAX = 4_000;

/** One section of a person's file: a file from before there were sections fits whole into the last one. */
export const MEMORY_SECTION_MAX = MEMORY_MAX;

/** A person's whole file. */
export const MEMORY_FILE_MAX = 2 * MEMORY_MAX;

/** In the order of the file. */
export const MEMORY_SECTIONS = ['Vorlieben', 'Kontakte', 'Laufende Themen', 'Sonstiges'] as const;
export type MemorySection = (typeof MEMORY_SECTIONS)[number];

export const DEFAULT_MEMORY_SECTION: MemorySection = 'Sonstiges';

export interface SplitMemory {
  /** The comment at the beginning with a blank line behind it; empty when there is none. */
  head: string;
  sections: Record<MemorySection, string>;
}

export function isMemorySection(value: unknown): value is MemorySection {
  return MEMORY_SECTIONS.some((section) => section === value);
}

/** Lines that stand under no known heading belong to the last section. */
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

/** The text of the file; empty sections are left out. */
export function joinMemory({ head, sections }: SplitMemory): string {
  const parts = MEMORY_SECTIONS.flatMap((name) => {
    const text = sections[name].trim();
    return text ? [`## ${name}\n${text}`] : [];
  });
  return head + (parts.length > 0 ? `${parts.join('\n\n')}\n` : '');
}

/** The text with one more fact in a section; an unknown section is the last one. */
export function addToSection(text: string, fact: string, section: unknown): string {
  const split = splitMemory(text);
  const name = isMemorySection(section) ? section : DEFAULT_MEMORY_SECTION;
  const before = split.sections[name];
  split.sections[name] = `${before}${before && '\n'}- ${fact}`;
  return joinMemory(split);
}

/** A text that somebody edits: as it was read, as it was typed, and as others have left it in the file meanwhile. */
export interface EditedMemory<T> {
  read: T;
  typed: T;
  now: T;
}

/**
 * Joins a person's edits with what others changed in the file meanwhile. A section that the person left alone takes its
 * new text. In an edited one, lines that are new in the file are kept, and lines that left the file stay out. Check the
 * limits of the result again: it may be longer than what was typed.
 */
export function mergeMemory({ read, typed, now }: EditedMemory<SplitMemory>): SplitMemory {
  return {
    head: now.head,
    sections: eachSection((name) =>
      mergeMemoryText({ read: read.sections[name], typed: typed.sections[name], now: now.sections[name] }),
    ),
  };
}

/** The same for one section, or for a memory file that has none. */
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
    // A new line keeps its place behind the line before it, if that is still there.
    const before = index > 0 ? lineKey(current[index - 1] ?? '') : null;
    const place = merged.findLastIndex((other) => lineKey(other) === before);
    merged.splice(place < 0 ? merged.length : place + 1, 0, line);
  }
  return merged.join('\n');
}

function lineKey(line: string): string {
  return line.trim();
}

/** How many characters of a section are in use. */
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
