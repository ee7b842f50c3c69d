import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { makeTempFolder } from '#base/files/temp-folder.ts';

/**
 * A placeholder in the arguments for the secret file's path. It contains a NUL character, with which no process can be
 * started, so a place that forgets to replace it fails instead of starting without the file.
 */
export const SECRET_FILE_ARG = '\0norv-secret-file';

export function withSecretPath(args: string[], path: string | null): string[] {
  return path === null ? args : args.map((arg) => (arg === SECRET_FILE_ARG ? path : arg));
}

export interface SecretFile {
  path: string;
  /** Deletes the file. Never throws, and may be called several times. */
  remove(): void;
}

/** Writes the secret file of a process on the host, in a temporary folder of its own. */
export function hostSecretFile(content: string): SecretFile {
  const folder = makeTempFolder('run');
  const path = join(folder, 'secret.json');
  let removed = false;
  const remove = () => {
    if (removed) return;
    removed = true;
    try {
      rmSync(folder, { recursive: true, force: true });
    } catch {
      // The process has ended, so no caller could handle the error.
    }
  };
  try {
    writeFileSync(path, content, { mode: 0o600, flag: 'wx' });
  } catch (error) {
    remove();
    throw error;
  }
  return { path, remove };
}
