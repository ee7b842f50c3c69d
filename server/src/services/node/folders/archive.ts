import { spawn } from 'node:child_process';
import { mkdir } from 'node:fs/promises';
import { childEnv } from '#base/child-env.ts';
import { tarCreateFlags } from '#base/system-tar.ts';

/** A gzip-compressed tar archive of the listed files; empty for an empty list. */
export function pack(root: string, files: readonly string[]): Promise<Buffer> {
  return packTo('-', root, files);
}

/** Like `pack`, but writes the archive to a file, which must lie outside `root`. */
export async function packTo(archive: string, root: string, files: readonly string[]): Promise<Buffer> {
  if (files.length === 0) return Buffer.alloc(0);
  // Names are ended by NUL and begin with "./": tar would read a name like "-C.." as an option.
  const names = files.map((file) => `./${file}\0`).join('');
  const flags = await tarCreateFlags();
  return await tar(root, [...flags, '--no-recursion', '--null', '-czf', archive, '-T', '-'], names);
}

/** Extracts an archive into a fresh folder of the caller's own, without the owners and rights stored in it. */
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
      // Keeps the tar of macOS from adding a "._" file to each file.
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
    // Tar may end before it has read everything; its exit code decides.
    child.stdin.on('error', () => {});
    child.stdin.end(input);
  });
}

const MAX_COMPLAINT = 2_000;
