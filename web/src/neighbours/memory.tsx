import type { RecalledMemory } from '@norv/shared/records/memory';

/** The memories that went into an answer, under it. As long as nothing is remembered, there are none to show. */
export function RecalledMemories(_: { list: readonly RecalledMemory[] }): null {
  return null;
}

/** Takes over what other assistants know about the person. There is no place for it yet. */
export const openMemoryImport: (() => void) | null = null;
