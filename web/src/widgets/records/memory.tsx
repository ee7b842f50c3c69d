import type { MemoryEntryKind } from '@norv/shared/records/memory';
import { BookOpenIcon, FileTextIcon, ListChecksIcon, MessageCircleIcon } from '../../ui/icons.ts';

export const MEMORY_TYPE_LABELS: Record<MemoryEntryKind, string> = {
  fact: 'Fakt',
  preference: 'Vorliebe',
  decision: 'Entscheidung',
  event: 'Ereignis',
  commitment: 'Zusage',
  person: 'Person',
  lesson: 'Gelernt',
};

/** The states of an embedding model of the memory index. */
export const MEMORY_INDEX_STATES = {
  active: 'aktiv',
  building: 'wird aufgebaut',
  old: 'alt (7 Tage Rückweg)',
} as const;

/** The icon for the origin of a recalled memory. */
export function MemorySourceIcon({ type }: { type: string }) {
  const Glyph = SOURCES[type] ?? MessageCircleIcon;
  return <Glyph aria-hidden className="size-3.5 text-text-3" />;
}

const SOURCES: Partial<Record<string, typeof MessageCircleIcon>> = {
  memory_entry: BookOpenIcon,
  task: ListChecksIcon,
  artifact: FileTextIcon,
};
