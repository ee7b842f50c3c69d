import { execFile } from 'node:child_process';
import { mkdtemp, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { childEnv } from '#base/processes/child-env.ts';

const SMALL = 512;
const LARGE = 1024;
const PROBE = 'ulimit -f 1; head -c 1000 /dev/zero > "$1"';

let measured: Promise<number> | undefined;

/** The unit of `ulimit -f` in `/bin/sh`, in bytes: POSIX shells count 512, some others 1,024. Measured once. */
export function ulimitBlockBytes(): Promise<number> {
  measured ??= measure();
  return measured;
}

async function measure(): Promise<number> {
  let folder: string | undefined;
  try {
    folder = await mkdtemp(join(tmpdir(), 'norv-ulimit-'));
    const file = join(folder, 'probe');
    // With units of 512 bytes the write fails.
    await promisify(execFile)('/bin/sh', ['-c', PROBE, 'sh', file], {
      env: childEnv(),
      timeout: 10_000,
    }).catch(() => {});
    return (await stat(file)).size >= 1000 ? LARGE : SMALL;
  } catch {
    return SMALL;
  } finally {
    if (folder) await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}
