/**
 * The files area: people browse, open and delete the work folders and the project folders in the data folder.
 *
 * Each request checks first whether the person may see the path (`viewer.ts`), then the path itself (`path.ts`), and
 * then the visibility again with the names as they are on disk. Nothing is cached between requests.
 *
 * Guarantees:
 * - A person, including the owner, sees only the folders of their own chats. The answer for another person's path is
 *   the same as for a missing one.
 * - Containers can replace any folder by a link at any time. Files are therefore opened through `base/safe-fs`,
 *   folders are read between two checks that they have not moved, and entries are deleted by way of the trash.
 * - A project's git history has the last state of what is deleted there (`history.ts`).
 * - The run folder of an unfinished task cannot be deleted, nor can a folder that contains one (`protect.ts`).
 *
 * Keep in mind:
 * - `Viewer` decides whose a path is and caches for one request only.
 * - Listings and scans pause through `base/async/slices.ts`, and deleting is synchronous.
 */

import { closeSync } from 'node:fs';
import { resolve } from 'node:path';
import type { DeletedFiles } from '@norv/shared/api/files';
import type { FileListing } from '@norv/shared/records/files';
import { HttpError } from '#base/http-error.ts';
import { openedRelative, openFileInside } from '#base/safe-fs/index.ts';
import { list } from './list.ts';
import { notFound } from './path.ts';
import { Protection } from './protect.ts';
import { deletePaths } from './remove.ts';
import { type FilesEngine, Viewer } from './viewer.ts';

export { DELETED_PATHS_MAX } from './remove.ts';

const DELETE_CHECK_MAX = 20_000;

export class Files {
  /** The most entries that are examined for other people's content before a folder is deleted. */
  deleteCheckMax = DELETE_CHECK_MAX;
  readonly #engine: FilesEngine;
  readonly #dataDir: string;

  constructor(engine: FilesEngine) {
    this.#engine = engine;
    this.#dataDir = resolve(engine.daemonOptions.dataDir);
  }

  /** Lists a folder. The empty path is the top level. */
  list(rel: string, person: string): Promise<FileListing> {
    return list(this.#viewer(person), rel);
  }

  /** Opens a regular file. The caller reads only through the descriptor, and closes it. */
  openFile(rel: string, person: string): { path: string; fd: number } {
    const viewer = this.#viewer(person);
    const found = viewer.locate(rel);
    const fd = openFileInside(found.abs, this.#dataDir, this.#dataDir);
    if (fd === null) throw new HttpError(400, 'Keine Datei');
    // The path may have been swapped for a link since the checks, which could lead even to the database.
    if (openedRelative(fd, found.abs, this.#dataDir) === found.rel) return { path: found.abs, fd };
    closeSync(fd);
    throw notFound();
  }

  /** The German reason why the person may not delete the entry, or null. */
  protected(rel: string, person: string): string | null {
    return new Protection(this.#viewer(person)).reason(rel);
  }

  /**
   * Deletes each path on its own and permanently. Projects keep the last state in their history, so an entry that git
   * cannot store stays.
   */
  delete(paths: readonly string[], person: string): Promise<DeletedFiles> {
    return deletePaths(() => this.#viewer(person), paths, this.deleteCheckMax);
  }

  #viewer(person: string): Viewer {
    return new Viewer(this.#engine, this.#dataDir, person);
  }
}
