/**
 * Previews of attached archives and Word, Excel and PowerPoint files, which browsers cannot show themselves, and the
 * texts of saved mails for agents.
 *
 * A request looks at the file's size and time, then into the cache, and otherwise takes one of two slots and builds the
 * preview in a fresh child (`worker.ts`). The daemon never reads an attachment. Requests for the same state of a file
 * share one result. Failures are remembered like previews, as long as `outcome.ts` says. An attachment whose builds
 * have twice ended with the daemon itself is not tried again.
 *
 * Keep in mind:
 * - The readers unpack archives with `zip.ts`, which stops at a given limit, and scan XML with `xml.ts`, whose
 *   functions take linear time.
 * - The converter for Word files gets its parts through the same reader, never the archive itself.
 * - Previews and failures are stored in `cache/preview/` for each state of a file. A clean-up every six hours deletes
 *   those of files that no longer exist.
 * - Raise `FORMAT` in `cache.ts` when previews change their form or a refused file becomes readable, because the old
 *   entries would stay valid.
 */

import { closeSync, fstatSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { sizeText } from '@norv/shared/format';
import { ATTACHMENT_MAX } from '@norv/shared/limits';
import type { AttachmentPreview } from '@norv/shared/records/files';
import { type ChildTarget, childEntry, runChild, Slots, stopChildren } from '#base/child-run/index.ts';
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';
import { PreviewCache } from './cache.ts';
import { type PreviewJob, previewKind, TEXT_TIMEOUT_MS } from './job.ts';
import { NO_PREVIEW, PreviewError, previewOf } from './outcome.ts';
import { previewText } from './text.ts';

export const PREVIEW_ENTRY = childEntry(import.meta.url, 'worker.ts', 'preview-worker.cjs');

/** Measured from the start of the child, including the time that it needs to load. */
const PREVIEW_TIMEOUT_MS = 10_000;
const PREVIEW_HEAP_MB = 512;
const PREVIEWS_MAX = 2;
/** Do not give up after a single crash, which may have been a power failure. */
const ABORTS_MAX = 2;
const TIMEOUT_REMEMBER_MS = 3_600_000;

export class Previews {
  readonly #engine: Pick<Engine, 'attachments' | 'config' | 'daemonOptions' | 'now' | 'store'>;
  readonly #cache: PreviewCache;
  readonly #slots = new Slots(PREVIEWS_MAX);
  /** The requests that are being answered, by the state of their file. */
  readonly #requests = new Map<string, Promise<AttachmentPreview>>();

  constructor(engine: Pick<Engine, 'attachments' | 'config' | 'daemonOptions' | 'now' | 'store'>) {
    this.#engine = engine;
    this.#cache = new PreviewCache(engine.daemonOptions.dataDir);
  }

  /**
   * Throws an `HttpError` with the reason when there is no preview. A larger `timeoutMs` also tries a file again whose
   * preview took too long before.
   */
  async get(attachmentId: string, timeoutMs = PREVIEW_TIMEOUT_MS): Promise<AttachmentPreview> {
    const { path, attachment, fd } = this.#engine.attachments.openFile(attachmentId);
    let key: string;
    try {
      if (!previewKind(attachment.name)) throw new HttpError(415, NO_PREVIEW);
      const status = fstatSync(fd);
      if (status.size > ATTACHMENT_MAX) {
        throw new HttpError(413, `Zu groß für eine Vorschau (${sizeText(status.size)})`);
      }
      key = this.#cache.key(attachmentId, status);
    } finally {
      closeSync(fd);
    }

    // There must be no `await` between this check and storing the request, or two requests would build the same
    // preview.
    let request = this.#requests.get(key);
    if (!request) {
      const anchor = this.#engine.config.workAnchor(path)?.folder ?? null;
      const job = { name: attachment.name, source: { path, anchor } };
      request = this.#answer(key, attachmentId, job, timeoutMs).finally(() => this.#requests.delete(key));
      this.#requests.set(key, request);
    }
    return request;
  }

  /**
   * Returns the text of a file of an agent's folders for the agent. The caller has read the file itself, because an agent
   * could replace it by a link between the check of its place and the start of the child.
   */
  async text(name: string, content: Uint8Array): Promise<string> {
    if (!this.#slots.tryTake()) await this.#slots.wait();
    try {
      return previewText(await runPreviewWorker({ name, source: content }, undefined, TEXT_TIMEOUT_MS));
    } finally {
      this.#slots.release();
    }
  }

  /** Deletes the cached previews of attachments that were deleted, because they contain the files' text. */
  cleanUp(): Promise<void> {
    const { store } = this.#engine;
    return this.#cache.prune(async (attachmentId) => {
      const path = store.attachmentPath(attachmentId);
      if (path === null) return false;
      return stat(path).then(
        () => true,
        () => false,
      );
    });
  }

  /**
   * Kills the running children synchronously and removes the marks of their builds, so that a shutdown does not count
   * as a crash.
   */
  stop(): void {
    stopChildren('Vorschau');
    this.#cache.unmarkAll();
  }

  async #answer(
    key: string,
    attachmentId: string,
    job: PreviewJob,
    timeoutMs: number,
  ): Promise<AttachmentPreview> {
    const cached = await this.#cache.read(key, this.#engine.now().getTime()).catch((error) => {
      const mayWorkNow = timeoutMs > PREVIEW_TIMEOUT_MS && error instanceof HttpError && error.status === 504;
      if (mayWorkNow) return null;
      throw error;
    });
    if (cached) return cached;
    if (this.#cache.countCrashes(attachmentId) >= ABORTS_MAX) {
      throw new HttpError(422, 'Vorschau zuletzt abgebrochen.');
    }
    if (!this.#slots.tryTake()) await this.#slots.wait();
    try {
      // Mark the build only now: while it waits for a slot, it cannot crash the daemon.
      this.#cache.markBuild(attachmentId);
      const preview = await runPreviewWorker(job, undefined, timeoutMs);
      await this.#cache.savePreview(key, preview);
      return preview;
    } catch (error) {
      // Remember only failures that concern the file, and not others such as a full disk.
      if (error instanceof PreviewError) await this.#remember(key, error);
      throw error;
    } finally {
      this.#cache.unmarkBuild(attachmentId);
      this.#slots.release();
    }
  }

  async #remember(key: string, error: PreviewError): Promise<void> {
    if (error.remember === 'never') return;
    const until = error.remember === 'hour' ? this.#engine.now().getTime() + TIMEOUT_REMEMBER_MS : undefined;
    await this.#cache.saveFailure(key, error, until);
  }
}

/** Builds one preview in a child, or throws a `PreviewError`. */
export async function runPreviewWorker(
  job: PreviewJob,
  child?: ChildTarget,
  timeoutMs = PREVIEW_TIMEOUT_MS,
): Promise<AttachmentPreview> {
  const { done } = runChild({
    label: 'Vorschau',
    entry: child?.entry ?? PREVIEW_ENTRY,
    execPath: child?.execPath,
    input: job,
    heapMb: PREVIEW_HEAP_MB,
    timeoutMs,
  });
  return previewOf(await done);
}
