/**
 * The files in `cache/preview/`: finished previews, remembered failures, and the marks by which the next daemon sees
 * that a build took the last one down.
 */
import { mkdirSync, readFileSync, rmSync, type Stats, writeFileSync } from 'node:fs';
import { readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import type { AttachmentPreview } from '@norv/shared/records/files';
import { plainObject } from '#base/child-run/index.ts';
import { HttpError } from '#base/http-error.ts';
import { attempt } from '#db/attempt.ts';
import { guardFileWrite, toStorageError } from '#db/outage.ts';

/**
 * Increase this number when the form of previews changes, when more files become readable, or when a crash of a
 * reader is fixed. Files with another number are ignored.
 */
const FORMAT = 28;

export class PreviewCache {
  readonly #folder: string;
  /** The attachments that this process is building previews of. */
  readonly #marked = new Set<string>();

  constructor(dataDir: string) {
    this.#folder = join(dataDir, 'cache', 'preview');
  }

  /** Identifies one state of an attachment's file, because a changed file needs a new preview. */
  key(attachmentId: string, { size, mtimeMs }: Stats): string {
    return `${attachmentId}-${size}-${Math.round(mtimeMs)}-v${FORMAT}`;
  }

  /** Returns the cached preview, throws the remembered failure, or returns undefined if there is neither. */
  async read(key: string, now: number): Promise<AttachmentPreview | undefined> {
    const preview = await readJson(this.#path(`${key}.json`));
    if (preview) return preview as unknown as AttachmentPreview;
    const failure = await readJson(this.#path(`${key}.error.json`));
    if (!failure) return undefined;
    const { status, error, until = Number.POSITIVE_INFINITY } = failure;
    const isValid = typeof status === 'number' && status >= 400 && status <= 599 && typeof error === 'string';
    if (isValid && typeof until === 'number' && until > now) throw new HttpError(status, error);
    return undefined;
  }

  async savePreview(key: string, preview: AttachmentPreview): Promise<void> {
    try {
      await writeFile(this.#path(`${key}.json`), JSON.stringify(preview));
    } catch (error) {
      throw toStorageError(error) ?? error;
    }
  }

  /**
   * Stores a failure. Without `until`, it is kept permanently. If the disk is full, the next request simply tries
   * again.
   */
  async saveFailure(key: string, { status, message }: HttpError, until?: number): Promise<void> {
    const failure = JSON.stringify({ status, error: message, until });
    await writeFile(this.#path(`${key}.error.json`), failure).catch(() => {});
  }

  /** The number of builds of the attachment during which the daemon itself crashed. Running builds do not count. */
  countCrashes(attachmentId: string): number {
    return this.#marked.has(attachmentId) ? 0 : this.#readMark(attachmentId);
  }

  /** Call this before a build starts. The mark stays behind only if the daemon crashes or is killed. */
  markBuild(attachmentId: string): void {
    const count = this.#readMark(attachmentId) + 1;
    this.#marked.add(attachmentId);
    guardFileWrite(() => {
      mkdirSync(this.#folder, { recursive: true });
      writeFileSync(this.#markPath(attachmentId), String(count));
    });
  }

  unmarkBuild(attachmentId: string): void {
    this.#marked.delete(attachmentId);
    attempt('Vorschau', () => rmSync(this.#markPath(attachmentId), { force: true }));
  }

  unmarkAll(): void {
    for (const attachmentId of [...this.#marked]) this.unmarkBuild(attachmentId);
  }

  /** Deletes all files about attachments for which `exists` returns false. */
  async prune(exists: (attachmentId: string) => Promise<boolean>): Promise<void> {
    for (const name of await readdir(this.#folder).catch(() => [])) {
      const [attachmentId = ''] = name.split('-', 1);
      if (!(await exists(attachmentId))) await rm(this.#path(name), { force: true });
    }
  }

  #readMark(attachmentId: string): number {
    try {
      const count = Number(readFileSync(this.#markPath(attachmentId), 'utf8'));
      return Number.isInteger(count) && count > 0 ? count : 1;
    } catch (error) {
      return errorCode(error) === 'ENOENT' ? 0 : 1;
    }
  }

  #markPath(attachmentId: string): string {
    return this.#path(`${attachmentId}-v${FORMAT}.pending`);
  }

  #path(name: string): string {
    return join(this.#folder, name);
  }
}

async function readJson(path: string): Promise<Record<string, unknown> | undefined> {
  try {
    const content: unknown = JSON.parse(await readFile(path, 'utf8'));
    return plainObject(content) ? content : undefined;
  } catch {
    return undefined;
  }
}
