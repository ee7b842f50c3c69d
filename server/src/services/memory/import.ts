import type { MemoryImportFact, MemoryImportResult } from '@norv/shared/records/memory';
import { missing } from '#neighbours/missing.ts';
import type { Memory } from './index.ts';
import type { MemoryEngine } from './types.ts';

/** Takes over what another assistant knew about a person. */
export class MemoryImport {
  constructor(_engine: MemoryEngine, _memory: Memory) {}

  /** Finds facts in a pasted text, and stores nothing. */
  async extract(_text: unknown, _userId: string): Promise<{ facts: MemoryImportFact[]; fromModel: boolean }> {
    return missing('Gedächtnis-Importe');
  }

  /** Stores the facts that the person ticked. */
  apply(_facts: unknown, _userId: string): MemoryImportResult {
    return missing('Gedächtnis-Importe');
  }
}
