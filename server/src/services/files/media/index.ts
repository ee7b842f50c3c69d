/**
 * Shows what agents make as attachments of their messages. There are four ways in: media in an app's result, the tool
 * `show`, the files of a task's result, and the output folder after a task's run.
 *
 * Each way first writes the files into the agent's attachment folder (`place.ts`), and then stores message and records
 * in one transaction.
 *
 * Guarantees:
 * - The same content appears once per name and task, or once per name and chat outside tasks, until the daemon
 *   restarts. It appears again once the newest card of its name has another content, and when `show` is asked for it
 *   after a person's next message. A content counts as shown only when its record is stored.
 * - A file that an agent makes from an app's medium, such as a picture with a better name, appears only once, too.
 * - No message is created without an attachment or a note.
 * - Files are opened through `base/safe-fs`, and never shown from the run folder of somebody else's task.
 *
 * Keep in mind:
 * - The snapshot of `outputs` stays in the database until its change is posted, so the files from before a restart are
 *   still shown: by the resumed run, or by `recoverOutputs` at the start if the task does not resume.
 * - On Linux `base/safe-fs` follows a link that stays inside the given root: ask `openedRelative` where a file really
 *   lies before it reaches anybody.
 */

import type { Attachment } from '@norv/shared/records/message';
import type { McpResult, McpToolDef } from '#base/mcp/tool.ts';
import type { GuardedFetch } from '#base/net-guard/fetch.ts';
import { copyAndDescribe, findMedia, withNote } from './app-result.ts';
import { outputsBefore, postOutputs, tasksWithUnpostedOutputs, unpostedOutputs } from './outputs.ts';
import { changedOutputs, type OutputsChange, type OutputsSnapshot } from './outputs-scan.ts';
import { type BatchOptions, MediaBatch, ShownContent } from './place.ts';
import { type Posted, postBatch } from './post.ts';
import { readShownFile, resultFiles } from './read.ts';
import { type ReadLocation, readTool } from './read-tool.ts';
import { type ShowLocation, showTool } from './show-tool.ts';
import {
  type MediaEngine,
  type MediaLocation,
  type MediaRun,
  type Medium,
  mimeFromName,
  type NamedFile,
} from './types.ts';

export class Media {
  readonly #engine: MediaEngine;
  readonly #shown = new ShownContent();
  /** The tasks whose files from before the restart are being posted. These promises never reject. */
  readonly #recoveries = new Map<string, Promise<void>>();

  constructor(engine: MediaEngine) {
    this.#engine = engine;
  }

  /** Posts the media as one new message, and says which of them were left out. */
  post(location: MediaLocation, media: readonly Medium[], text = '', options: BatchOptions = {}): Posted {
    const batch = new MediaBatch(this.#engine, this.#shown, location, options);
    for (const medium of media) batch.add(medium);
    return postBatch(this.#engine, location, batch, text);
  }

  /**
   * Posts the media of an app's result, and returns the result with a note in their place. Without media, returns
   * `result` itself. `source` is the app's visible name.
   */
  async fromAppResult(
    result: McpResult,
    location: MediaLocation,
    source: string,
    fetch: GuardedFetch = globalThis.fetch,
    run?: MediaRun,
  ): Promise<McpResult> {
    if (result.isError || !Array.isArray(result.content)) return result;
    const found = await findMedia(result.content, source, fetch, this.#engine.now());
    if (found.length === 0) return result;
    const posted = this.post(location, found, '', { isFromApp: true });
    return withNote(result, found, copyAndDescribe(this.#engine, location, posted, run));
  }

  /** Posts the files at these absolute paths, and skips those that cannot be read or may not be shown. */
  showFiles(location: MediaLocation, paths: readonly string[], text = ''): Posted {
    const files = paths.map((path) => readShownFile(this.#engine, location, path));
    return this.post(location, files.filter((file) => 'data' in file).map(withType), text);
  }

  /** The tool `show`. */
  tool(agentId: string, where: Omit<ShowLocation, 'agentId'>): McpToolDef {
    const location = { ...where, agentId };
    return showTool(
      this.#engine,
      location,
      () => new MediaBatch(this.#engine, this.#shown, location, { showsAgain: true }),
    );
  }

  /** The tool `read_document`, for the files that `tool` could show, and for those of colleagues. */
  readTool(agentId: string, where: Omit<ReadLocation, 'agentId'>): McpToolDef {
    return readTool(this.#engine, { ...where, agentId });
  }

  /** Reads the first ten files of a result that can be shown. Each is an absolute path inside its `folder`. */
  resultFiles(location: MediaLocation, files: readonly { folder: string; path: string }[]): NamedFile[] {
    return resultFiles(this.#engine, location, files);
  }

  /** Attaches files to a stored message, unless they were shown before. Emits no event. */
  toMessage(location: MediaLocation, messageId: string, files: readonly NamedFile[]): Attachment[] {
    const batch = this.#newBatch(location);
    for (const file of files) batch.add(withType(file));
    try {
      return batch.bind(messageId);
    } catch (error) {
      batch.discard();
      throw error;
    }
  }

  /**
   * Records the state of the output folder. Call before a task's run. The snapshot survives a restart, and is kept
   * until `outputs` has posted the changed files.
   */
  async snapshotOutputs(taskId: string, dir: string, anchor: string): Promise<OutputsSnapshot> {
    await this.#recoveries.get(taskId);
    return outputsBefore(this.#engine, taskId, dir, anchor);
  }

  /** The files that are new or changed since the snapshot, except those at the absolute paths in `skip`. */
  changedOutputs(
    dir: string,
    anchor: string,
    before: OutputsSnapshot,
    skip?: ReadonlySet<string>,
  ): Promise<OutputsChange> {
    return changedOutputs(dir, anchor, before, skip);
  }

  /**
   * Attaches the changed files to the message, or to a new one if the id is null. Call this also without any changed
   * files, because it deletes the snapshot. While the task waits and will go on by itself, it does nothing.
   */
  outputs(
    location: MediaLocation,
    messageId: string | null,
    dir: string,
    anchor: string,
    change: OutputsChange,
  ): Promise<Attachment[]> {
    return postOutputs(this.#engine, this.#newBatch(location), { location, messageId, dir, anchor, change });
  }

  /**
   * Posts the files of runs that had ended when the daemon stopped or their laptop was closed, one task after another.
   * Call at start-up and when such files have arrived, after the interrupted tasks are queued: their files are posted
   * when their next run ends.
   */
  recoverOutputs(): Promise<void> {
    let last = Promise.resolve();
    for (const taskId of tasksWithUnpostedOutputs(this.#engine)) {
      // Several machines may connect just after the start.
      if (this.#recoveries.has(taskId)) continue;
      last = last
        .then(async () => {
          const job = await unpostedOutputs(this.#engine, taskId);
          if (job) await postOutputs(this.#engine, this.#newBatch(job.location), job);
        })
        .catch((error) => console.warn('[norvd] Ausgabeordner', error))
        .finally(() => this.#recoveries.delete(taskId));
      this.#recoveries.set(taskId, last);
    }
    return last;
  }

  #newBatch(location: MediaLocation): MediaBatch {
    return new MediaBatch(this.#engine, this.#shown, location);
  }
}

function withType(file: NamedFile): Medium {
  return { ...file, mime: mimeFromName(file.name) };
}
