/**
 * Deletes uploaded objects. Only registered objects are deleted, and the bucket is never listed, because it may hold
 * other data.
 */

import type { Engine } from '#engine/index.ts';
import { findPending, type PendingLink, readPendingLinks, removePending, updatePending } from './register.ts';
import { remove } from './s3/calls.ts';
import { s3ErrorText } from './s3/errors.ts';
import { fingerprintOf, resolveTarget, type StoredSettings } from './settings.ts';
import type { Uploads } from './uploads.ts';

export interface DeleteContext {
  engine: Pick<Engine, 'store' | 'vault' | 'now'>;
  uploads: Uploads;
}

const RETRY_MIN_MS = 60_000;
const RETRY_MAX_MS = 60 * 60_000;

/**
 * Deletes the matching objects of this configuration one after another, and returns their number. A failure is stored
 * in the object's entry, and the others are still deleted.
 */
export async function deleteWhere(
  { engine, uploads }: DeleteContext,
  { config }: Pick<StoredSettings, 'config'>,
  matches: (link: PendingLink) => boolean,
): Promise<number> {
  const fingerprint = fingerprintOf(engine, config);
  const links = readPendingLinks(engine).filter((link) => link.fingerprint === fingerprint && matches(link));
  // Do not decrypt the secret if there is nothing to delete.
  const target = links.length > 0 ? resolveTarget(engine, config) : null;
  if (!target) return 0;

  for (const { key } of links) uploads.doom(key);
  let deleted = 0;
  for (const { key } of links) {
    await uploads.ended(key);
    // The upload or another deletion may have removed the object meanwhile.
    if (!findPending(engine, key)) continue;
    try {
      await remove(target, key);
    } catch (error) {
      noteFailure(engine, key, s3ErrorText(error));
      continue;
    }
    removePending(engine, key);
    deleted += 1;
  }
  if (deleted > 0) engine.store.audit('norv', 'public_link.deleted', null, { count: deleted });
  return deleted;
}

function noteFailure(engine: DeleteContext['engine'], key: string, lastError: string): void {
  const attempts = (findPending(engine, key)?.attempts ?? 0) + 1;
  const nextTry = new Date(engine.now().getTime() + backoff(attempts)).toISOString();
  updatePending(engine, key, { attempts, lastError, nextTry });
  console.warn(`[norvd] Öffentlicher Link ${key} nicht gelöscht (Versuch ${attempts}): ${lastError}`);
}

/** The wait after the given number of failed attempts: one minute, then twice as long each time, at most an hour. */
export function backoff(attempts: number): number {
  return Math.min(RETRY_MIN_MS * 2 ** (attempts - 1), RETRY_MAX_MS);
}
