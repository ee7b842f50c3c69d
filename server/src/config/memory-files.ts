/**
 * Which memory: that of the whole workforce, of one agent, of one person or of one round. A person's scope with a
 * round's chat id is the round's.
 */
export type MemoryFileScope = 'norv' | 'agent' | 'person' | 'group';

/** What every run for a person or round is told; a missing file is the empty text. */
export interface SharedContext {
  norvInstructions: string;
  norvMemory: string;
  personMemory: string;
  groupMemory: string;
}
