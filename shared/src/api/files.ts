import type { FileListing } from '../records/files.ts';

/** The file browser. */
export interface FileRoutes {
  /** Lists a folder. Without a path, this is the top level. */
  'GET /api/files': { query: { path?: string }; answer: FileListing };
  /** Deletes each path on its own and permanently. */
  'POST /api/files/delete': { body: { paths: string[] }; answer: DeletedFiles };
}

export interface DeletedFiles {
  deleted: string[];
  /** The paths that were not deleted, each with the German reason. */
  error: { path: string; reason: string; status: number }[];
  /** The deleted paths whose last state is not in their project's git history, because the disk is full. */
  withoutHistory?: string[];
}
