/** The parts of what the workforce knows about a person, in the order in which their notes have them. */
export const MEMORY_SECTIONS = ['Vorlieben', 'Kontakte', 'Laufende Themen', 'Sonstiges'] as const;
export type MemorySection = (typeof MEMORY_SECTIONS)[number];

/** Where a fact goes that names no section. */
export const DEFAULT_MEMORY_SECTION: MemorySection = 'Sonstiges';

export function isMemorySection(value: unknown): value is MemorySection {
  return MEMORY_SECTIONS.some((section) => section === value);
}
