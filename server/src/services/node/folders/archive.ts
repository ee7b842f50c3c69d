import { spawn } from 'node:child_process';
import { mkdir } from 'node:fs/promises';
import { tarCreateFlags } from '#base/files/system-tar.ts';
import { childEnv } from '#base/processes/child-env.ts';

/** Packs the listed files into a gzip-compressed tar archive. The archive of an empty list is empty. */
export function pack(root: string, files: readonly string[]): Promise<Buffer> {
  return packTo('-', root, files);
}

/** Like `pack`, but writes the archive to a file, which must lie outside `root`. */
export async function packTo(archive: string, root: string, files: readonly string[]): Promise<Buffer> {
  if (files.length === 0) return Buffer.alloc(0);
  // Names end with NUL and begin with "./", because tar would read a name like "-C.." as an option.
  const names = files.map((file) => `./${file}\0`).join('');
  const flags = await tarCreateFlags();
  return await tar(root, [...flags, '--no-recursion', '--null', '-czf', archive, '-T', '-'], names);
}

/**
 * Extracts an archive into a new folder that only the caller uses. Ignores the owners and rights stored in the archive.
 */
export async function unpack(folder: string, archive: Uint8Array): Promise<void> {
  await mkdir(folder, { recursive: true });
  if (archive.length === 0) return;
  await tar(folder, ['--no-same-owner', '--no-same-permissions', '-xzf', '-'], archive);
}

/** Runs tar in a folder and returns its standard output. */
function tar(folder: string, args: readonly string[], input: string | Uint8Array): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const output: Buffer[] = [];
    let complaint = '';
    const child = spawn('tar', args, {
      cwd: folder,
      // Prevents macOS' tar from adding a "._" file for each file.
      env: { ...childEnv(), COPYFILE_DISABLE: '1' },
    });
    child.stdout.on('data', (chunk: Buffer) => output.push(chunk));
    child.stderr.on('data', (chunk: Buffer) => {
      if (complaint.length < MAX_COMPLAINT) complaint += chunk;
    });
    child.on('error', reject);
    child.on('close', (code) => {
      if (code === 0) resolve(Buffer.concat(output));
      else reject(new Error(`tar: ${complaint.trim().slice(0, MAX_COMPLAINT)}`));
    });
    // Tar may exit before it has read all input. Its exit code tells whether it failed.
    child.stdin.on('error', () => {});
    child.stdin.end(input);
  });
}

const MAX_COMPLAINT = 2_000;
