import { addToSection } from '@norv/shared/team/memory-sections';
import { api } from './api/index.ts';
import { RequestError } from './http.ts';
import { addFact } from './rules/facts.ts';

/** Access to a memory file: that of the agent, that of the person, or the shared one of all agents. */
export interface MemoryFile {
  read(): Promise<string>;
  /** Replaces the text. Rejects with status 412 if the file's text is no longer `read`. */
  write(text: string, read: string): Promise<unknown>;
  /** Returns the text with one more fact, added at the suitable position. */
  add(text: string, fact: string): string;
}

export function agentMemory(agentId: string): MemoryFile {
  return {
    read: async () => (await api.files(agentId)).memory,
    write: (text, read) => api.writeFile(agentId, 'MEMORY.md', text, read),
    add: addFact,
  };
}

export function sharedMemory(agentId: string): MemoryFile {
  return {
    read: async () => (await api.files(agentId)).norvMemory,
    write: (text, read) => api.writeNorvFile('MEMORY.md', text, read),
    add: addFact,
  };
}

export const ownMemory: MemoryFile = {
  read: async () => (await api.myMemory()).text,
  write: (text, read) => api.saveMyMemory(text, read),
  // This file has sections. New facts are added to the general one.
  add: (text, fact) => addToSection(text, fact, null),
};

const MAX_TRIES = 5;
const CHANGED_MEANWHILE = 412;

/**
 * Applies a change to the latest text of a file, and resolves to the new text. Agents' cards and other windows also
 * write to the file: if one of them has changed it meanwhile, the change is applied again to their version.
 */
export async function changeMemory(
  file: Pick<MemoryFile, 'read' | 'write'>,
  change: (text: string) => string,
): Promise<string> {
  for (let attempt = 1; ; attempt += 1) {
    const text = await file.read();
    const next = change(text);
    if (next === text) return text;
    try {
      await file.write(next, text);
      return next;
    } catch (error) {
      const isOvertaken = error instanceof RequestError && error.status === CHANGED_MEANWHILE;
      if (!isOvertaken || attempt === MAX_TRIES) throw error;
    }
  }
}
