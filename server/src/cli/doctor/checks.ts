import { existsSync, statfsSync } from 'node:fs';
import { totalmem } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Health } from '@norv/shared/api/system';
import { DOCS_URL, PRODUCT_URL } from '@norv/shared/installation/publisher';
import { isRecord, parseJson } from '@norv/shared/json';
import type { RuntimeStatus } from '@norv/shared/records/state';
import { counted } from '@norv/shared/text';
import { VERSION } from '@norv/shared/version';
import { run } from '#base/processes/run-program.ts';
import { berlin } from '#base/time/berlin-time.ts';
import { MAX_DRIFT_MS } from '#db/sync/clock.ts';
import {
  BACKUP_OVERDUE_MS,
  backupsDir,
  describeHiddenBackups,
  listBackups,
  readFailure,
} from '#services/installation/backups.ts';
import { isStack } from '#services/installation/record.ts';
import { checkServe, serveCommands, signInEnd } from '#services/installation/tailscale.ts';
import { describeWrongKey } from '../backup/master-key-check.ts';
import { offSiteFailure } from '../backup/off-site.ts';
import { exchange } from '../http.ts';
import { BACKED_UP_MARKER } from '../master-key.ts';
import { safeLine } from '../output.ts';
import { dockerBin } from '../programs.ts';
import { otherFolderWarning } from '../service.ts';
import { missingServices } from '../stack.ts';
import { checkDomain } from './domain.ts';
import { type Check, type Finding, finding, type Severity } from './examination.ts';

const DAY_MS = 86_400_000;
const STALE_DEVICE_MS = 60 * DAY_MS;
const RELAY_POLL_MS = 2000;
/** Only a server has a timer from its setup. */
const NIGHTLY_AT_HOME = `Wie dieser Rechner jede Nacht eines macht: ${DOCS_URL}/guides/backup`;

const checkDocker: Check = async (examination) => {
  const { code, out } = await run(dockerBin(), ['version', '--format', '{{.Server.Version}}'], {
    timeout: 10_000,
  });
  examination.dockerAnswers = code === 0;
  return code === 0
    ? finding('D101', 'ok', `Docker ${out.trim()}`)
    : finding('D101', 'error', 'Docker nicht erreichbar');
};

const checkStack: Check = async ({ installation, dockerAnswers }) => {
  if (!isStack(installation.kind) || !dockerAnswers) return [];
  const missing = await missingServices(installation);
  if (missing?.length === 0) return finding('D102', 'ok', 'Compose-Stack läuft');
  const which = missing ? missing.join(', ') : 'docker compose antwortet nicht';
  return finding('D102', 'error', `Dienste laufen nicht: ${which}`);
};

/** Checks the daemon. A server that has only the relay has none. */
const checkDaemon: Check = async (examination) => {
  const { installation, api } = examination;
  if (installation.kind === 'relay') return [];
  const answer = await exchange(`${api.base}/api/health`, { timeoutMs: 3000 }).catch(() => null);
  const health = parseJson(answer?.body);
  if (!isRecord(health)) return finding('D201', 'error', `norvd antwortet nicht unter ${api.base}`);
  examination.health = health as Partial<Health>;
  const version = safeLine(String(health.version));
  return [
    ...finding('D201', 'ok', `norvd ${version} antwortet`),
    ...(version === VERSION
      ? []
      : finding('D203', 'warning', `CLI ${VERSION}, norvd ${version} — norvd update`)),
  ];
};

const checkRuntime: Check = async ({ installation, api, isServer, health }) => {
  const runtime = health?.runtime;
  if (!runtime) return [];
  const setup = await api.get('/api/setup/claude').catch(() => null);
  const findings = runtimeFinding(runtime, setup, isServer);
  if (setup?.tokenSet && installation.env.CLAUDE_CODE_OAUTH_TOKEN) {
    const restart = `${isServer ? 'sudo ' : ''}norvd restart`;
    findings.push({
      code: 'D301',
      level: 'warning',
      text: `CLAUDE_CODE_OAUTH_TOKEN steht noch in norv.env — Norvd nimmt das Token aus dem Tresor. Zeile entfernen und ${restart}`,
    });
  }
  return findings;
};

function runtimeFinding(
  { name, ready, hint }: Health['runtime'],
  setup: RuntimeStatus | null,
  isServer: boolean,
): Finding[] {
  if (!ready) {
    return finding('D301', 'warning', `Runtime ${name} nicht bereit${hint ? `: ${safeLine(hint)}` : ''}`);
  }
  if (setup?.claudeLoginMissing) {
    return finding(
      'D301',
      isServer ? 'error' : 'warning',
      'Claude ist nicht angemeldet — Norvd kann keine Agenten anlegen. Nachholen: sudo norvd setup (Schritt „Claude verbinden“, auch mit --claude-token) oder in der App: Einstellungen › Modelle & Anmeldung › Claude',
    );
  }
  return finding('D301', 'ok', `Runtime ${name} bereit${setup?.tokenSet ? ' · Claude-Token im Tresor' : ''}`);
}

const checkTailscale: Check = async ({ installation, isServer }) => {
  const { env } = installation;
  if (!isServer || env.NORV_TAILSCALE !== 'on') return [];
  const { error, missing } = await checkServe(env);
  if (error !== null) {
    return finding('D206', 'warning', `Tailscale-Weiterleitung nicht prüfbar (${safeLine(error)})`);
  }
  if (missing.length === 0) {
    const end = await signInEnd();
    return end
      ? finding('D206', 'warning', end.advice)
      : finding('D206', 'ok', 'Tailscale-Weiterleitung für norvd und /relay steht');
  }
  const routes = missing.map(({ path, current, target }) =>
    current ? `${path} zeigt auf ${current} statt ${target}` : `${path} fehlt (soll ${target})`,
  );
  const repair = `sudo norvd update — oder von Hand: ${serveCommands(env).join(' && ')}`;
  return finding('D206', 'error', `Tailscale-Weiterleitung ${routes.join(', ')} · Reparatur: ${repair}`);
};

const checkBinding: Check = ({ installation, isServer, visibility }) => {
  const host = installation.env.NORV_HOST ?? '';
  if (!isServer || visibility === 'open' || !['0.0.0.0', '::', '[::]'].includes(host)) return [];
  return finding('D208', 'error', `norvd lauscht auf ${host}, obwohl die Sichtbarkeit „${visibility}“ ist`);
};

const checkDisk: Check = ({ installation }) => {
  try {
    const { dataDir } = installation;
    const { bavail, bsize } = statfsSync(existsSync(dataDir) ? dataDir : '/');
    const free = (bavail * bsize) / 1e9;
    const level: Severity = free < 5 ? 'error' : free < 15 ? 'warning' : 'ok';
    return finding('D401', level, `${Math.round(free)} GB frei`);
  } catch {
    return [];
  }
};

const checkMemory: Check = ({ isServer }) => {
  if (!isServer) return [];
  const size = totalmem() / 2 ** 30;
  const text = `${size.toFixed(1)} GB RAM`;
  return size < 3.5
    ? finding('D403', 'warning', `${text} — empfohlen sind 8 GB`)
    : finding('D403', 'ok', text);
};

const checkClock: Check = async () => {
  const asked = Date.now();
  const answer = await exchange(PRODUCT_URL, { method: 'HEAD', timeoutMs: 4000 }).catch(() => null);
  const told = Date.parse(answer?.headers.date ?? '');
  if (Number.isNaN(told)) return [];
  const middle = (asked + Date.now()) / 2;
  // The header contains no fractions of a second.
  const driftMs = Math.abs(told + 500 - middle);
  return driftMs > MAX_DRIFT_MS
    ? finding('D402', 'warning', `Uhr weicht ${(driftMs / 1000).toFixed(1)} s ab (NTP prüfen)`)
    : finding('D402', 'ok', 'Uhr synchron');
};

const checkMasterKey: Check = ({ installation, health }) => {
  const { dataDir } = installation;
  const problem = describeWrongKey(installation);
  if (problem) return finding('D501', 'error', problem);
  if (!existsSync(join(dataDir, 'master.key'))) {
    return health ? finding('D501', 'ok', 'Master-Key aus der Umgebung') : [];
  }
  return existsSync(join(dataDir, BACKED_UP_MARKER))
    ? finding('D501', 'ok', 'Master-Key vorhanden und gesichert')
    : finding('D501', 'warning', 'Master-Key noch nicht gesichert — norvd backup --key zeigt ihn');
};

const checkRelay: Check = async ({ api, isServer, health, relayWaitMs }) => {
  if (!health) return [];
  const ask = () => api.get('/api/nostr').catch(() => null);
  let nostr = await ask();
  const limit = Date.now() + relayWaitMs;
  while (nostr?.active && nostr.state !== 'connected' && Date.now() < limit) {
    await wait(RELAY_POLL_MS);
    nostr = (await ask()) ?? nostr;
  }
  if (!nostr) return [];
  const { active, state, hint, relayPublic, relayLocal } = nostr;
  if (active && state === 'connected') {
    return finding('D503', 'ok', `Relay verbunden (${relayPublic || relayLocal})`);
  }
  const reason = hint ? ` — ${safeLine(hint)}` : '';
  return finding('D503', isServer ? 'error' : 'warning', `Relay: ${state}${reason}`);
};

const checkBackup: Check = async ({ installation, isServer }) => {
  const { dataDir } = installation;
  const otherFolder = await otherFolderWarning(installation);
  const hidden = otherFolder ?? describeHiddenBackups(dataDir);
  if (hidden) return finding('D601', 'warning', hidden);
  const latest = listBackups(backupsDir(dataDir))[0];
  const problem = readFailure(dataDir, 'backup-failure.json');
  const noRoom = `reicht der Platz nicht (${backupsDir(dataDir)})`;
  const reason = problem && (problem.noRoom ? noRoom : `scheitert es: ${problem.reason}`);
  if (!latest) {
    if (reason) return finding('D601', 'warning', `noch kein Backup, denn seit dem ersten Versuch ${reason}`);
    if (isServer) return finding('D601', 'warning', 'noch kein Backup (norvd backup)');
    return existsSync(join(dataDir, 'norv.db'))
      ? finding('D601', 'warning', `noch kein Backup. ${NIGHTLY_AT_HOME}`)
      : finding('D601', 'ok', 'keine Daten, die ein Backup brauchen');
  }
  const ageMs = Date.now() - latest.time;
  const hours = ageMs / 3_600_000;
  const text = `letztes Backup vor ${hours < 1 ? 'weniger als 1 h' : `${Math.round(hours)} h`}`;
  if (reason) return finding('D601', 'warning', `${text}, seitdem ${reason}`);
  const failure = offSiteFailure(installation);
  if (failure) {
    const { day, month } = berlin(new Date(failure.since));
    return finding(
      'D601',
      'warning',
      `${text}, aber seit ${day}.${month}. keines außer Haus: ${failure.reason}`,
    );
  }
  if (ageMs <= BACKUP_OVERDUE_MS) {
    const leftOut = readFailure(dataDir, 'left-out.json');
    return leftOut
      ? finding('D601', 'warning', `${text}, aber ohne ${leftOut.reason}`)
      : finding('D601', 'ok', text);
  }
  return finding('D601', 'warning', isServer ? text : `${text}. ${NIGHTLY_AT_HOME}`);
};

const checkDevices: Check = async ({ api, health }) => {
  if (!health) return [];
  const devices = await api.get('/api/devices').catch(() => []);
  const paired = devices.filter(({ revoked }) => !revoked);
  const stale = paired.filter(
    ({ lastSeen, created }) => Date.now() - Date.parse(lastSeen ?? created) > STALE_DEVICE_MS,
  );
  if (stale.length === 0) {
    const text = paired.length > 0 ? counted(paired.length, 'Gerät', 'Geräte') : 'Kein Gerät';
    return finding('D701', 'ok', `${text} gekoppelt`);
  }
  const names = stale.map(({ name }) => safeLine(name)).join(', ');
  return finding(
    'D701',
    'warning',
    `${counted(stale.length, 'Gerät', 'Geräte')} seit 60 Tagen ohne Kontakt: ${names}`,
  );
};

const checkFirewall: Check = async ({ isServer }) => {
  if (!isServer) return [];
  const { code, out } = await run('ufw', ['status'], { timeout: 5000 });
  if (code !== 0) return [];
  return out.includes('Status: active')
    ? finding('D801', 'ok', 'Firewall (ufw) aktiv')
    : finding('D801', 'warning', 'Firewall (ufw) ist aus');
};

/** All checks in the order in which they run and are reported. */
export const CHECKS: readonly Check[] = [
  checkDocker,
  checkStack,
  checkDaemon,
  checkRuntime,
  checkDomain,
  checkTailscale,
  checkBinding,
  checkDisk,
  checkMemory,
  checkClock,
  checkMasterKey,
  checkRelay,
  checkBackup,
  checkDevices,
  checkFirewall,
];
