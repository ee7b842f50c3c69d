import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fields, parseJson } from '@norv/shared/json';
import { writeNewFile } from '#base/files/durable-file.ts';
import type { EnvEntries } from '#services/installation/env-file.ts';
import {
  ensureServe,
  serveWarning,
  signInEnd,
  tailscale,
  tailscaleSelf,
} from '#services/installation/tailscale.ts';
import { catchInterruption } from '../interruption.ts';
import { CliError } from '../output.ts';
import { commandExists } from '../programs.ts';
import { say, wait } from './dialog.ts';
import { runInstallScript } from './install-script.ts';

const INSTALL_SCRIPT = 'https://tailscale.com/install.sh';
const STATUS_MS = 10_000;
const SIGN_IN_MS = 2 * 60_000;

/** Installs Tailscale and signs this server in, if necessary. */
export async function setupTailscale(key: string | undefined): Promise<void> {
  if (!process.env.NORV_TAILSCALE_BIN && !(await commandExists('tailscale'))) {
    await wait('Installiere Tailscale', () => runInstallScript(INSTALL_SCRIPT), {
      done: 'Tailscale installiert',
      failed: 'Tailscale-Installation fehlgeschlagen',
    });
  }
  const status = await tailscale(['status', '--json'], STATUS_MS);
  if (status?.code !== 0 || fields(parseJson(status.out)).BackendState !== 'Running') {
    if (!key) {
      throw new CliError(
        'Tailscale ist nicht angemeldet. tailscale up ausführen oder --tailscale-key tskey-auth-… mitgeben.',
      );
    }
    await signIn(key);
  }
  say.ok('Tailscale verbunden');
  const end = await signInEnd();
  if (end) say.warn(end.advice);
}

/**
 * Signs in with a key. The key is passed in a private file, because everybody on this machine can read a program's
 * arguments.
 */
async function signIn(key: string): Promise<void> {
  // Without this, Ctrl-C would leave the key behind.
  const interruption = catchInterruption();
  const { signal } = interruption;
  const folder = mkdtempSync(join(tmpdir(), 'norv-setup-'));
  try {
    const file = join(folder, 'key');
    writeNewFile(file, key);
    const result = await tailscale(['up', `--authkey=file:${file}`, '--hostname=norv'], SIGN_IN_MS, signal);
    if (signal.aborted) throw new CliError('Tailscale-Anmeldung abgebrochen.');
    if (result?.code === 0) return;
    const said = (result?.err.trim() || result?.out.trim() || 'keine Antwort').replaceAll(key, '…');
    throw new CliError(`Tailscale-Anmeldung fehlgeschlagen: ${said}`);
  } finally {
    rmSync(folder, { recursive: true, force: true });
    interruption.release();
  }
}

/** This server's name in the Tailscale network. */
export async function tailscaleName(): Promise<string> {
  const name = (await tailscaleSelf())?.dns;
  if (!name) throw new CliError('Tailscale-Name nicht lesbar (tailscale status).');
  return name;
}

/** Forwards requests for the server's name to the daemon and the relay. If that fails, prints what to do by hand. */
export async function setupServe(entries: EnvEntries): Promise<void> {
  const result = await ensureServe(entries);
  if (!result.ok) return void say.warn(serveWarning(result));
  const { changed } = result;
  say.ok(
    changed.length > 0
      ? `Tailscale-Weiterleitung eingerichtet: ${changed.join(', ')}`
      : 'Tailscale-Weiterleitung steht',
  );
}
