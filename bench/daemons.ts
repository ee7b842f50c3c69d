import { mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { PairingCode } from '@norv/shared/records/pairing';
import {
  type StartOptions,
  startDaemon,
  stopDaemons,
  type TestDaemon,
  type TestDevice,
} from '../test/daemon/start.ts';

/**
 * The folder for data that is kept between runs. It lies below `node_modules`, so that scripts in it can import the
 * packages.
 */
export const CACHE = fileURLToPath(new URL('../node_modules/.cache/norv-bench', import.meta.url));

const scratch = new Set<string>();
process.on('exit', removeScratch);

/** Starts the daemon as `npm start` builds it. `args` are options for Node. */
export function startBuilt({ args = [], ...options }: StartOptions = {}): Promise<TestDaemon> {
  return startDaemon({ ...options, args: [...args, 'server/dist/main.mjs'] });
}

/** Starts the baseline server of `baseline.ts` in the same way as the daemon. */
export async function startBaseline({ args = [], ...options }: StartOptions = {}): Promise<TestDaemon> {
  baselineScript ??= await compileBaseline();
  return startDaemon({ ...options, args: [...args, baselineScript] });
}

/** Pairs a new phone for this person. */
export async function deviceOf(daemon: TestDaemon, userId: string): Promise<TestDevice> {
  const { body } = await daemon.api<PairingCode>('POST', `/api/users/${userId}/pairing-code`);
  return daemon.pair(body);
}

/** Creates an empty folder, which is removed once the benchmark has been measured. */
export function scratchFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'norv-bench-'));
  scratch.add(folder);
  return folder;
}

export async function cleanUp(): Promise<void> {
  await stopDaemons();
  removeScratch();
}

function removeScratch(): void {
  for (const folder of scratch) rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
  scratch.clear();
}

let baselineScript: string | undefined;

/** Compiles `baseline.ts` to plain JavaScript, because a loader for TypeScript would slow down the baseline. */
async function compileBaseline(): Promise<string> {
  const { transformWithOxc } = await import('vite');
  const source = fileURLToPath(new URL('baseline.ts', import.meta.url));
  const { code } = await transformWithOxc(readFileSync(source, 'utf8'), source);
  const script = join(CACHE, 'baseline.mjs');
  mkdirSync(CACHE, { recursive: true });
  // Write to a temporary name first, because another run may be starting this script at the moment.
  writeFileSync(`${script}.${process.pid}`, code);
  renameSync(`${script}.${process.pid}`, script);
  return script;
}
