import { thousands } from '@norv/shared/format';
import {
  joinMemory,
  MEMORY_FILE_MAX,
  MEMORY_SECTION_MAX,
  MEMORY_SECTIONS,
  type MemorySection,
  mergeMemory,
  type SplitMemory,
} from '@norv/shared/team/memory-sections';

/** An edited section: the text from which the person started, and the current one. */
interface SectionEdit {
  read: string;
  typed: string;
}

export type NoteEdits = Partial<Record<MemorySection, SectionEdit>>;

/** The file with the person's edits, as the editor shows it. */
export function withEdits(file: SplitMemory, edits: NoteEdits): SplitMemory {
  return pick(file, edits, 'typed');
}

/** Merges the person's edits into a file that others may have changed meanwhile. */
export function mergeEdits(file: SplitMemory, edits: NoteEdits): SplitMemory {
  return mergeMemory({ read: pick(file, edits, 'read'), typed: withEdits(file, edits), now: file });
}

function pick(file: SplitMemory, edits: NoteEdits, side: keyof SectionEdit): SplitMemory {
  const sections = { ...file.sections };
  for (const name of MEMORY_SECTIONS) sections[name] = edits[name]?.[side] ?? sections[name];
  return { head: file.head, sections };
}

export const SECTION_TOO_LONG = 'Zu voll — verschieb etwas in einen anderen Abschnitt oder kürze.';
export const FILE_TOO_LONG = `Die Notizen sind insgesamt zu lang (höchstens ${thousands(MEMORY_FILE_MAX)} Zeichen) — kürze etwas.`;

/** The reason why these notes can't be saved, or null. A section that is already too long may stay unchanged. */
export function notesProblem(notes: SplitMemory, stored: SplitMemory): string | null {
  if (joinMemory(notes).length > MEMORY_FILE_MAX) return FILE_TOO_LONG;
  const full = MEMORY_SECTIONS.find(
    (name) =>
      notes.sections[name].length > MEMORY_SECTION_MAX && notes.sections[name] !== stored.sections[name],
  );
  return full ? `„${full}“: ${SECTION_TOO_LONG}` : null;
}
