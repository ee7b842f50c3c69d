/** The name of the computer image, and building or pulling it. */

import { createHash, type Hash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { truncate } from '@norv/shared/text';
import type { ComputerManager } from './index.ts';
import { removeOldImages } from './old-images.ts';

const PREPARE_MS = 20 * 60_000;
const RETRY_MS = 5 * 60_000;

/** A hash over the names and contents of the folder's files, or "dev" if the folder cannot be read. */
export function imageHash(folder: string): string {
  const hash = createHash('sha256');
  try {
    hashFolder(hash, folder);
  } catch {
    return 'dev';
  }
  return hash.digest('hex').slice(0, 12);
}

export function imagePresent(manager: ComputerManager): Promise<boolean> {
  return manager.docker(['image', 'inspect', manager.image]).then(
    () => true,
    () => false,
  );
}

/**
 * Builds or pulls the image if it is missing. All callers share one preparation. After a failure, the next call tries
 * again, and so does the manager after some minutes.
 */
export function ensureImage(manager: ComputerManager): Promise<void> {
  manager.building ??= prepare(manager)
    .then(() => void removeOldImages(manager))
    .catch((error) => {
      manager.building = undefined;
      const reason = truncate(errorText(error), 200);
      manager.setAvailable(false, `Computer-Image konnte nicht gebaut werden: ${reason}`);
      manager.retryLater(RETRY_MS);
      throw error;
    });
  return manager.building;
}

async function prepare(manager: ComputerManager): Promise<void> {
  const { cfg, image, target } = manager;
  if (!(await imagePresent(manager))) {
    manager.lacksImage = true;
    // After a failure, runs don't wait for the next attempt, because it may take long and fail, too.
    manager.setAvailable(manager.available, 'Computer wird eingerichtet (einmalig, ein paar Minuten)…');
    const prebuilt = cfg.image || !target.local;
    await manager.docker(prebuilt ? ['pull', image] : ['build', '-t', image, cfg.imageDir], PREPARE_MS);
  }
  manager.lacksImage = false;
  // Mark computers as available even if the image already existed, because a person may have supplied it after a
  // failed build.
  manager.setAvailable(true, null);
}

function hashFolder(hash: Hash, folder: string): void {
  const entries = readdirSync(folder, { withFileTypes: true });
  // The locale is fixed, so that the hash does not depend on the daemon's environment.
  for (const entry of entries.sort((a, b) => a.name.localeCompare(b.name, 'en'))) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) hashFolder(hash, path);
    else hash.update(entry.name).update(readFileSync(path));
  }
}
