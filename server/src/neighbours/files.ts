import type { FileListing } from '@norv/shared/records/files';
import { missing, notFound } from './missing.ts';

/** The files of projects and agents, as a person may see them. */
export interface Files {
  /** The empty path is the top level. */
  list(path: string, userId: string): FileListing;
  /** The caller closes the descriptor. */
  openFile(path: string, userId: string): { path: string; fd: number };
  /** Each path by itself; `error` says what could not go, and why. */
  delete(
    paths: string[],
    userId: string,
  ): { deleted: string[]; error: { path: string; reason: string; status: number }[] };
}

export const noFiles = (): Files => ({
  list: (path) => (path ? notFound('Nicht gefunden') : { path: '', breadcrumbs: [], entries: [] }),
  openFile: () => notFound('Nicht gefunden'),
  delete: () => missing('Dateien'),
});
