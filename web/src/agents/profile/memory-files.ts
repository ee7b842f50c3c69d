import { addToSection } from '@norv/shared/memory-sections';
import { api } from '../../client/api/index.ts';
import { RequestError } from '../../client/http.ts';
import { addFact } from './texts/facts.ts';

/** A memory file that the profile shows: the agent's own, that of the person, or the one that all agents share. */
export interface MemoryFile {
  read(): Promise<string>;
  /** Answers 412 when the file no longer has the text `read`. */
  write(text: string, read: string): Promise<unknown>;
  /** The text with one more fact in its usual place. */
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
  // This file has sections, and a new fact belongs to the general one.
  add: (text, fact) => addToSection(text, fact, null),
};

const MAX_TRIES = 5;
const CHANGED_MEANWHILE = 412;

/**
 * Applies a change to the newest text of a file and resolves to the result. Agents' cards and other windows write to the
 * same file: if one of them comes in between, the change is made again on the text that they left.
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
