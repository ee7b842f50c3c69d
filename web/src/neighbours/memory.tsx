/** Takes over what other assistants know about the person. There is no place for it yet. */
export const openMemoryImport: (() => void) | null = null;
