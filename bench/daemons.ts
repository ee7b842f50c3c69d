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

/** What is kept from one run to the next. Packages are found from here. */
export const CACHE = fileURLToPath(new URL('../node_modules/.cache/norv-bench', import.meta.url));

const scratch = new Set<string>();
process.on('exit', removeScratch);

/** The daemon as `npm start` builds it. `args` are options for Node. */
export function startBuilt({ args = [], ...options }: StartOptions = {}): Promise<TestDaemon> {
  return startDaemon({ ...options, args: [...args, 'server/dist/main.mjs'] });
}

/** The floor, started like the daemon. */
export async function startBare({ args = [], ...options }: StartOptions = {}): Promise<TestDaemon> {
  bareScript ??= await compileBare();
  return startDaemon({ ...options, args: [...args, bareScript] });
}

/** A new phone of this person. */
export async function deviceOf(daemon: TestDaemon, userId: string): Promise<TestDevice> {
  const { body } = await daemon.api<PairingCode>('POST', `/api/users/${userId}/pairing-code`);
  return daemon.pair(body);
}

/** An empty folder that goes when its figure is measured. */
export function scratchFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'norv-bench-'));
  scratch.add(folder);
  return folder;
}

export async function clearAway(): Promise<void> {
  await stopDaemons();
  removeScratch();
}

function removeScratch(): void {
  for (const folder of scratch) rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
  scratch.clear();
}

let bareScript: string | undefined;

/** As plain JavaScript: a loader for TypeScript would raise the floor. */
async function compileBare(): Promise<string> {
  const { transformWithOxc } = await import('vite');
  const source = fileURLToPath(new URL('bare.ts', import.meta.url));
  const { code } = await transformWithOxc(readFileSync(source, 'utf8'), source);
  const script = join(CACHE, 'bare.mjs');
  mkdirSync(CACHE, { recursive: true });
  // Another run may be starting it just now.
  writeFileSync(`${script}.${process.pid}`, code);
  renameSync(`${script}.${process.pid}`, script);
  return script;
}
