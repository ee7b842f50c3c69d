/**
 * Stores V8's compiled code of the daemon's script beside it: `node tools/compile-daemon.mjs SCRIPT`.
 *
 * V8 compiles a function when it is first called. So this starts the daemon on an empty data folder, and stores the
 * code of all functions that the start has used. The daemon's own starts then compile next to nothing.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { setFlagsFromString } from 'node:v8';
import { Script } from 'node:vm';
import { reservePort } from './port.mjs';

const script = resolve(process.argv[2] ?? 'server/dist/daemon.cjs');
const home = mkdtempSync(join(tmpdir(), 'norv-build-'));
process.on('exit', () => rmSync(home, { recursive: true, force: true, maxRetries: 3 }));
const dataDir = join(home, 'data');

/** Files of an agent and a project, so that the start also uses the code that reads them. */
const FILES = {
  'agents/ada/AGENT.md': '---\nname: Ada\nrole: Rechnet\nmodel: sonnet\n---\n\nRechnet.\n',
  'projects/plan/PROJECT.md': '---\nname: Plan\ngoal: Rechnen\n---\n\nRechnen.\n',
};
for (const [name, text] of Object.entries(FILES)) {
  mkdirSync(dirname(join(dataDir, name)), { recursive: true });
  writeFileSync(join(dataDir, name), text);
}

// The daemon must get no settings and no logins of the person who builds it, and reach nothing outside.
const KEPT = ['PATH', 'TMPDIR', 'LANG', 'TZ'];
for (const name of Object.keys(process.env)) if (!KEPT.includes(name)) delete process.env[name];
const { port } = await reservePort();
Object.assign(process.env, {
  HOME: home,
  NORV_ROOT: fileURLToPath(new URL('..', import.meta.url)),
  NORV_DATA_DIR: dataDir,
  NORV_HOST: '127.0.0.1',
  NORV_PORT: String(port),
  // On a Mac, a local daemon would ask for the key chain.
  NORV_MODE: 'server',
  NORV_RUNTIME: 'mock',
  NORV_COMPUTER: 'off',
  NORV_NOSTR: 'off',
  NORV_PUSH: 'off',
  NORV_HEARTBEAT: 'off',
  NORV_TAILSCALE_BIN: 'false',
});

// V8 would otherwise discard the code of functions that have not run for a while.
setFlagsFromString('--no-flush-bytecode');
const program = new Script(readFileSync(script, 'latin1'), { filename: script });
program.runInThisContext()(createRequire(script), script);
while (!(await fetch(`http://127.0.0.1:${port}/api/health`).catch(() => null))?.ok) await wait(10);

// V8 accepts stored code only under the flags with which it was stored. These are the two that differ from its
// defaults by now; the daemon itself sets the second one at the end of its start.
setFlagsFromString('--flush-bytecode');
setFlagsFromString('--heap-growing-percent=0');
writeFileSync(`${script}.compiled`, program.createCachedData());
process.kill(process.pid, 'SIGTERM');
