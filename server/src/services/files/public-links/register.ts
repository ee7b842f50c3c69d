/**
 * The register of uploaded objects, and the number of links per task. An object is registered before its upload
 * begins, so that it is deleted even if the daemon stops meanwhile. All functions read the stored register again.
 */

import { isRecord, parseJson } from '@norv/shared/json';
import type { Timestamp } from '@norv/shared/records/timestamp';
import type { Engine } from '#engine/index.ts';

export interface PendingLink {
  /** The object's key in the bucket. */
  key: string;
  /** Identifies the configuration with which the object was uploaded. */
  fingerprint: string;
  /** The SHA-256 of the address's signature. Missing for test objects, whose address is never handed out. */
  sigHash?: string;
  /** The time from which the object is due for deletion. */
  expires: Timestamp;
  taskId: string | null;
  created: Timestamp;
  /** The number of failed deletions. */
  attempts: number;
  nextTry?: Timestamp | null;
  lastError?: string | null;
}

type RegisterEngine = Pick<Engine, 'store'>;

const PENDING_KEY = 'public-links:pending';

export function readPendingLinks({ store }: RegisterEngine): PendingLink[] {
  return parsePending(store.readSetting(PENDING_KEY)?.value);
}

/**
 * The signature hashes of the register. A text may have thousands of signatures that are all looked up here, so the
 * register is parsed again only after a change.
 */
export class SignatureHashes {
  #stored: string | null | undefined;
  #hashes: ReadonlySet<string | undefined> = new Set();

  read({ store }: RegisterEngine): ReadonlySet<string | undefined> {
    const stored = store.readSetting(PENDING_KEY)?.value;
    if (stored !== this.#stored) {
      this.#hashes = new Set(parsePending(stored).map(({ sigHash }) => sigHash));
      this.#stored = stored;
    }
    return this.#hashes;
  }
}

export function findPending(engine: RegisterEngine, key: string): PendingLink | undefined {
  return readPendingLinks(engine).find((link) => link.key === key);
}

export function addPending(engine: RegisterEngine, link: PendingLink): void {
  writePending(engine, [...readPendingLinks(engine), link]);
}

export function removePending(engine: RegisterEngine, ...keys: string[]): void {
  writePending(
    engine,
    readPendingLinks(engine).filter(({ key }) => !keys.includes(key)),
  );
}

export function updatePending(engine: RegisterEngine, key: string, change: Partial<PendingLink>): void {
  writePending(
    engine,
    readPendingLinks(engine).map((link) => (link.key === key ? { ...link, ...change } : link)),
  );
}

/** The number of links that the task has created, including expired ones. */
export function linkCount({ store }: RegisterEngine, taskId: string): number {
  return Math.max(0, Number(store.readSetting(taskCountKey(taskId))?.value) || 0);
}

export function changeLinkCount(engine: RegisterEngine, taskId: string, by: 1 | -1): void {
  const count = Math.max(0, linkCount(engine, taskId) + by);
  engine.store.writeSetting(taskCountKey(taskId), String(count));
}

function writePending({ store }: RegisterEngine, links: PendingLink[]): void {
  store.writeSetting(PENDING_KEY, links.length > 0 ? JSON.stringify(links) : null);
}

function parsePending(stored: string | null | undefined): PendingLink[] {
  const links = parseJson(stored);
  return Array.isArray(links) ? links.filter(isPendingLink) : [];
}

function isPendingLink(value: unknown): value is PendingLink {
  return isRecord(value) && typeof value.key === 'string' && typeof value.fingerprint === 'string';
}

function taskCountKey(taskId: string): string {
  return `public-links:task:${taskId}`;
}
