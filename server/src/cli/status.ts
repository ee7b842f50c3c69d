/*
 * Answers the status command with labelled rows or, if the `json` flag is set, with one JSON
 * object. A relay server is judged by its Compose services. Every other kind of installation is
 * judged by asking the daemon's API, with the last update and restore looked up through the data
 * folder. Both paths set the same exit code when something isn't running, so a script can tell
 * without parsing the text.
 */
import type { NostrStatus } from '@norv/shared/records/pairing';
import type { TaskStatus } from '@norv/shared/records/task';
import { API_VERSION, VERSION, versionGap } from '@norv/shared/version';
import { lastImport } from '#services/installation/import/index.ts';
import { domainOf, type Installation, type InstallKind } from '#services/installation/record.ts';
import { recordedUpdate } from '#services/installation/update-hint.ts';
import { Api } from './api.ts';
import { type Args, flag } from './args.ts';
import { bold, gray, green, print, red, safeLine, yellow } from './output.ts';
import { missingServices, requiredServices } from './stack.ts';

const KIND_LABELS: Record<InstallKind, string> = {
  source: 'ohne Installation (Quellcode)',
  server: 'Server',
  relay: 'Relay-Server',
  mac: 'Mac',
  'local-linux': 'lokal unter Linux/WSL',
};

const NOT_RUNNING = 3;
/** How long the status mentions a failed restore. */
const DAY_MS = 24 * 60 * 60_000;
const LABEL_WIDTH = 13;

type Row = [label: string, value: string];

/**
 * The check that the daemon runs comes first, because the requests after it expect an answer.
 */
export async function status(installation: Installation, args: Args): Promise<void> {
  if (installation.kind === 'relay') return relayServerStatus(installation, args);
  const api = new Api(installation);
  if (!(await api.isRunning())) {
    print(`${red('●')} norvd läuft nicht ${gray(`(${api.base})`)} — norvd start`);
    // Setting the code instead of exiting at once lets pending output be written.
    process.exitCode = NOT_RUNNING;
    return;
  }
  // Only the version is indispensable: if that request fails, the whole command rejects. The other
  // three fall back to null or an empty list, and their rows are then left out or show 0.
  const [running, nostr, devices, state] = await Promise.all([
    api.get('/api/version'),
    api.get('/api/nostr').catch(() => null),
    api.get('/api/devices').catch(() => []),
    api.get('/api/state', { compact: true }).catch(() => null),
  ]);
  if (flag(args, 'json')) {
    // This count includes revoked devices, while the row for people counts only those not revoked.
    print(JSON.stringify({ version: running, nostr, devices: devices.length }, null, 2));
    return;
  }

  // Counts the tasks in one of the given states, and gives 0 if the state couldn't be loaded.
  const tasks = (...states: TaskStatus[]) =>
    state?.tasks.filter((task) => states.includes(task.status)).length ?? 0;
  const server = running.mode === 'server';
  const gap = versionGap({ api: API_VERSION }, { api: running.api });
  const domain = domainOf(installation.env);
  const update = (await recordedUpdate(installation.dataDir))?.available;
  const restored = lastImport(installation.dataDir);
  // A failure 23 hours old is still shown, one 24 hours old is not. An unreadable date gives NaN,
  // which makes the comparison false and hides the row.
  const restoreFailed = restored?.error && Date.now() - Date.parse(restored.at) < DAY_MS;
  const paired = devices.filter(({ revoked }) => !revoked).length;
  printRows(`norvd ${running.version}`, installation, [
    ['Modus', `${running.mode}${server ? ` · Sichtbarkeit ${running.visibility}` : ''}`],
    ...optional(
      gap && [
        'Schnittstelle',
        yellow(`API ${running.api}, dieser Befehl spricht API ${API_VERSION} — norvd update`),
      ],
    ),
    ...optional(domain && ['Adresse', `https://${domain}`]),
    ['Datenheimat', `${dataHome(installation)} · ${installation.dataDir}`],
    ['Führung', 'hier (keine weiteren Knoten)'],
    ...optional(nostr && ['Relay', relayText(nostr)]),
    [
      'Geräte',
      `${paired} gekoppelt${nostr && nostr.state !== 'off' ? ` · ${nostr.devicesOnline} online` : ''}`,
    ],
    ['Agenten', String(state?.agents.length ?? 0)],
    ['Aufträge', `${tasks('running')} laufen · ${tasks('waiting', 'blocked')} warten`],
    // After a power cut during a restore, the machine starts the daemon by itself, and nobody has seen the result.
    ...optional(restoreFailed && ['Einspielen', yellow(safeLine(restored.error ?? ''))]),
    ...optional(update && ['Update', yellow(`${safeLine(update)} verfügbar — norvd update`)]),
  ]);
}

/** Where the data folder is: "dieser Server" or "dieser Rechner". */
export function dataHome({ kind }: Installation): string {
  return kind === 'server' ? 'dieser Server' : 'dieser Rechner';
}

/** Prints the status of a server that has only the relay. It runs no daemon, so its services determine the status. */
async function relayServerStatus(installation: Installation, args: Args): Promise<void> {
  // If the services can't be determined, all required ones count as missing. An empty list is
  // kept, because it means that everything runs.
  const missing = (await missingServices(installation)) ?? requiredServices(installation);
  if (missing.length > 0) process.exitCode = NOT_RUNNING;
  if (flag(args, 'json')) {
    print(JSON.stringify({ version: { version: VERSION }, missing }, null, 2));
  } else if (missing.length > 0) {
    print(`${red('●')} Relay-Server läuft nicht ${gray(`(${missing.join(', ')})`)} — norvd start`);
  } else {
    const { NORV_DOMAIN: domain } = installation.env;
    printRows(`norvd ${VERSION}`, installation, [
      ['Dienste', requiredServices(installation).join(', ')],
      ...optional(domain && ['Adresse', `wss://${domain}/relay`]),
    ]);
  }
}

function printRows(title: string, { kind }: Installation, rows: Row[]): void {
  print(`${green('●')} ${bold(title)} ${gray(`· ${KIND_LABELS[kind]}`)}`);
  // The label is padded before it is coloured, because colour codes would count towards its width.
  for (const [label, value] of rows) print(`  ${gray(label.padEnd(LABEL_WIDTH))}${value}`);
}

/**
 * Lets callers write `value && [label, value]` and spread the result: a falsy value, including an
 * empty string, adds no row.
 */
function optional(row: Row | false | null | '' | undefined): Row[] {
  return row ? [row] : [];
}

function relayText({ state, relayPublic, relayLocal }: NostrStatus): string {
  const shown = state === 'connected' ? green('verbunden') : yellow(state);
  return `${shown} · ${relayPublic || relayLocal || '—'}`;
}
