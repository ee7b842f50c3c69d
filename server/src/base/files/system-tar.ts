import { execFile } from 'node:child_process';
import { childEnv } from '../processes/child-env.ts';

export type TarVariant = 'bsd' | 'gnu';

const VERSION_MS = 5_000;
/** Options that exclude attributes, access lists, Mac metadata and records of sparse files from an archive. */
const BSD_CREATE_FLAGS = [
  '--no-xattrs',
  '--no-acls',
  '--no-fflags',
  '--no-mac-metadata',
  '--no-read-sparse',
] as const;

/**
 * GNU tar takes two files with the same inode number for one, even if the first was deleted before the second was
 * created. Without this option, the second would get the content of the first.
 */
const GNU_CREATE_FLAGS = ['--hard-dereference'] as const;

let variant: Promise<TarVariant> | undefined;

/** Determines which `tar` this machine has, and caches the answer. If `tar` does not answer, GNU tar is assumed. */
export function systemTarVariant(): Promise<TarVariant> {
  variant ??= new Promise((resolve) => {
    execFile('tar', ['--version'], { timeout: VERSION_MS, env: childEnv() }, (error, output) =>
      resolve(!error && output.includes('bsdtar') ? 'bsd' : 'gnu'),
    );
  });
  return variant;
}

/** Additional arguments for creating an archive that contains only plain files, each with its own content. */
export async function tarCreateFlags(): Promise<readonly string[]> {
  return (await systemTarVariant()) === 'bsd' ? BSD_CREATE_FLAGS : GNU_CREATE_FLAGS;
}
