import { valueStatement } from '../statements.ts';
import type { Store } from './index.ts';

/** Documents and pages with their versions. */
export const artifacts = {
  /** Null also for no artifact. */
  artifactChat(this: Store, artifact: string | null): string | null {
    const sql = 'SELECT chat_id FROM artifacts WHERE id = ?';
    return valueStatement<string | null>(this.db, sql).get(artifact) ?? null;
  },

  /** Deleted ones too: their people have to hear that they are gone. */
  seesArtifact(this: Store, artifact: string | null, person: string): boolean {
    return this.canSee(this.artifactChat(artifact), person);
  },
};
