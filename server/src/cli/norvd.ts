/**
 * The program `norvd`. Each process runs one command: it finds the installation on this machine, parses the options,
 * checks the command's requirements, and loads the command's file. Commands are defined in `HANDLERS` below, and their
 * help texts in `help.ts`.
 *
 * Keep in mind:
 * - Add a command as a row of `HANDLERS` with a dynamic import, because `norvd version` must load nothing else. The row
 *   also names all options and words that the command reads. Others cause a warning.
 * - Expected failures are `CliError`s.
 * - Talk to the daemon only through `Api`, because `fetch` sends headers by which the daemon takes the tool for a
 *   browser.
 * - Write `norv.env` only with `writeEnv`, and change a running stack through `bringUpStack` (`stack.ts`): Compose
 *   leaves a container running when its profile is switched off.
 * - Pass texts from devices and programs through `foreign` before printing them.
 * - On a hidden server, a Caddy route must match the address as it came, because Caddy's path matcher is more tolerant
 *   than the daemon.
 */

import { errorCode, errorText } from '@norv/shared/errors';
import { VERSION } from '@norv/shared/version';
import { HttpError } from '#base/http-error.ts';
import { migrateProcessEnv } from '#services/installation/legacy-env.ts';
import { applyEnv, findInstallation, type Installation } from '#services/installation/record.ts';
import { type Accepted, findIgnored } from './accepted.ts';
import { type Args, flag, legacyInvocation, parse, str } from './args.ts';
import { migrateInstallation } from './legacy/index.ts';
import { CliError, error, gray, print, printText, warnAside } from './output.ts';
import { requireEntries, requireRoot } from './rights.ts';
import type { ServiceAction } from './service.ts';

interface Handler extends Accepted {
  /** Whether the command requires root on Linux, and on a Mac the user to whom the installation belongs. */
  root?: true;
  /** Whether the command also works if this user may not read the environment file. */
  withoutEntries?: true;
  /**
   * Refuses a call with a part that the command doesn't read, and ends the message with this text. Without it, there is
   * only a warning.
   */
  refusal?: string;
  run(installation: Installation, args: Args): unknown;
}

const HANDLERS: Record<string, Handler> = {
  version: { withoutEntries: true, options: ['version'], run: () => print(VERSION) },
  '--version': { withoutEntries: true, run: () => print(VERSION) },
  help: { withoutEntries: true, words: '<command>', run: printHelp },
  run: { withoutEntries: true, run: runDaemon },
  'relay-guard': { run: async (found) => (await import('./relay-guard.ts')).relayGuard(found) },

  // `setup` determines itself what is already installed and whether it needs root. The install script passes all of its
  // options on.
  setup: {
    withoutEntries: true,
    options: [
      ...['yes', 'server', 'local', 'node', 'relay-only', 'server-url', 'version', 'channel', 'data-dir'],
      ...['domain', 'tailscale-key', 'visibility', 'relay', 'data-home', 'without', 'norvd-pub'],
      ...['setup-code', 'claude-token', 'auto-update', 'auto-update=on'],
    ],
    run: async (_found, args) => (await import('./setup/index.ts')).setupCommand(args),
  },
  pair: { run: async (found) => (await import('./pair.ts')).printInvitation(found) },
  devices: {
    words: 'approve|deny|remove <id>',
    run: async (found, args) => (await import('./devices.ts')).devices(found, args),
  },
  // Only changing the visibility needs root.
  visibility: {
    options: ['open', 'close', 'relay', 'guard'],
    words: '<level>',
    run: async (found, args) => (await import('./visibility.ts')).visibilityCommand(found, args),
  },
  relay: { run: async (found) => (await import('./relay.ts')).relay(found) },
  node: {
    withoutEntries: true,
    options: ['name', 'address'],
    words: 'connect|run|roots|disconnect|status <invitation-or-action> <folder>',
    run: async (_found, args) => (await import('./node/index.ts')).nodeCommand(args),
  },

  status: {
    options: ['json'],
    run: async (found, args) => (await import('./status.ts')).status(found, args),
  },
  start: service('start'),
  stop: service('stop'),
  restart: service('restart'),
  logs: {
    options: ['follow', 'all'],
    run: async (found, args) =>
      (await import('./logs.ts')).logs(found, { follow: flag(args, 'follow'), all: flag(args, 'all') }),
  },
  doctor: {
    options: ['share', 'json'],
    run: async (found, args) => (await import('./doctor/index.ts')).doctor(found, args),
  },
  update: {
    root: true,
    options: ['version', 'channel', 'auto'],
    run: async (found, args) => (await import('./update/index.ts')).updateCommand(found, args),
  },
  // Used only by a running update, which makes the new release write its stack files. Not listed in the help.
  'refresh-stack': {
    root: true,
    run: async (found) => (await import('./legacy/stack-files.ts')).refreshStack(found),
  },

  backup: {
    root: true,
    options: ['auto', 'key'],
    run: async (found, args) => (await import('./backup/index.ts')).backupCommand(found, args),
  },
  restore: { ...restore(), options: ['no-start'], words: '<file>' },
  import: {
    ...restore(),
    options: ['no-start', 'allow'],
    words: (args) => (flag(args, 'allow') ? '' : '<file>'),
  },
  export: {
    root: true,
    words: '<file>',
    run: async (found, args) => (await import('./backup/index.ts')).exportCommand(found, args),
  },
  move: {
    root: true,
    options: ['to', 'port'],
    words: (args) => (str(args, 'to') === undefined ? '<target>' : ''),
    run: async (found, args) => (await import('./backup/index.ts')).moveCommand(found, args),
  },
  home: { run: async (found) => (await import('./home.ts')).home(found) },
  uninstall: {
    root: true,
    options: ['yes', 'keep-data'],
    refusal: 'Es wurde nichts entfernt. Daten behalten: norvd uninstall --keep-data',
    run: async (found, args) => (await import('./uninstall.ts')).uninstallCommand(found, args),
  },
};

async function main(argv: readonly string[]): Promise<void> {
  const note = (line: string) => process.stderr.write(`${gray(`· ${line}`)}\n`);
  migrateProcessEnv(process.env, note);
  const installation = findInstallation();
  // Migrate before parsing the options, because timers of older versions still use legacy ones.
  await migrateInstallation(installation, note);
  const args = parse(legacyInvocation(argv));
  const name = args.pos[0] ?? (flag(args, 'version') ? 'version' : 'help');
  if (flag(args, 'help')) return printHelp();

  const handler = Object.hasOwn(HANDLERS, name) ? HANDLERS[name] : undefined;
  if (!handler) throw new CliError(`Unbekannter Befehl „${name}“. norvd help zeigt alle.`);
  reportIgnored(name, args, handler);
  if (handler.root) requireRoot(installation);
  if (!handler.withoutEntries) requireEntries(installation);
  await handler.run(installation, args);
}

/** Names the parts of the call that the command doesn't read. Throws if they may change what the person meant. */
function reportIgnored(name: string, args: Args, handler: Handler): void {
  const { unread, repeated } = findIgnored(args, handler);
  if (handler.refusal && unread.length > 0) {
    throw new CliError(`„${unread.join('“, „')}“ kennt norvd ${name} nicht. ${handler.refusal}`);
  }
  for (const part of unread) warnAside(`norvd ${name} beachtet „${part}“ nicht.`);
  for (const sentence of repeated) warnAside(sentence);
}

function service(action: ServiceAction): Handler {
  return {
    root: true,
    run: async (found) => (await import('./service.ts')).serviceCommand(found, action),
  };
}

function restore(): Handler {
  return {
    root: true,
    run: async (found, args) => (await import('./backup/index.ts')).restoreCommand(found, args),
  };
}

async function printHelp(): Promise<void> {
  const { helpText } = await import('./help.ts');
  printText(helpText(), 6);
}

/** Runs the daemon in this process. Its modules read the environment while they load, so set all variables first. */
async function runDaemon(installation: Installation): Promise<void> {
  applyEnv(installation);
  // Without this variable, the daemon would use its default data folder, which is not that of a server.
  if (installation.kind !== 'source') process.env.NORV_DATA_DIR ||= installation.dataDir;
  await import(new URL('./main.mjs', import.meta.url).href);
}

function fail(failure: unknown): void {
  if (failure instanceof CliError || failure instanceof HttpError) error(failure.message);
  else if (errorCode(failure) === 'ENOSPC') {
    error('Die Platte ist voll. Schaff Platz, und versuch es noch einmal.');
  } else error((failure instanceof Error && failure.stack) || errorText(failure));
  process.exitCode = failure instanceof CliError ? failure.exitCode : 1;
  if (failure instanceof CliError && failure.code) void printHelpLink(failure.code);
}

async function printHelpLink(code: NonNullable<CliError['code']>): Promise<void> {
  const { helpLink } = await import('#services/installation/help-codes.ts');
  process.stderr.write(`${gray(`  Hilfe: ${helpLink(code)}`)}\n`);
}

// Ignore a closed output. Otherwise a reader that exits early, such as `head`, or a closed terminal would end a command
// before it is done.
for (const stream of [process.stdout, process.stderr]) {
  stream.on('error', (failure: NodeJS.ErrnoException) => {
    if (failure.code !== 'EPIPE' && failure.code !== 'EIO') throw failure;
  });
}

main(process.argv.slice(2)).catch(fail);
