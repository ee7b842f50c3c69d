import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { RuntimeProcess } from '../../server/src/runtime/adapter.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { FakeComputers, localContainer } from './computers.ts';

const CLI = fileURLToPath(new URL('./device-login.mjs', import.meta.url));

/** Computers whose check of Codex and Grok prints these lines. */
export function computersFinding(...lines: string[]): FakeComputers {
  const computers = Object.assign(new FakeComputers(), { image: true });
  computers.oneTime = async () =>
    localContainer().start('printf', ['%s\\n', ...lines], { cwd: '/', env: {} });
  return computers;
}

/** The output of the check when both command lines are installed and signed in. */
export const SIGNED_IN = [
  'CODEX_VERSION=codex-cli 1.2.3',
  'CODEX_LOGIN=1',
  'GROK_VERSION=1.2.3',
  'GROK_LOGIN=1',
];

/** Computers whose one-time containers hold the command lines of Codex and Grok, and share their logins. */
export function containersWithClis() {
  const home = scratchFolder('norv-logins-');
  const bin = join(home, 'bin');
  mkdirSync(bin);
  for (const name of ['codex', 'grok']) symlinkSync(CLI, join(bin, name));

  const computers = Object.assign(new FakeComputers(), { image: true });
  /** Every container that was started, in order. */
  const started: { command: string[]; process: RuntimeProcess }[] = [];
  computers.oneTime = async (command) => {
    const [program = '', ...args] = command;
    const env = { HOME: home, PATH: `${bin}:${dirname(process.execPath)}:/usr/bin:/bin` };
    const child = localContainer().start(program, args, { cwd: home, env });
    started.push({ command, process: child });
    return child;
  };
  return {
    computers,
    started,
    /** Confirms the waiting sign-in, as a person does by entering its code. */
    confirm: () => writeFileSync(join(home, 'confirmed'), ''),
  };
}
