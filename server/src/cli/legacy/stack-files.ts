/** Regenerates a server's stack files and nightly systemd units from their templates. */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { run } from '#base/processes/run-program.ts';
import { type Installation, isStack } from '#services/installation/record.ts';
import { info } from '../output.ts';
import { commandFile, isWritable, replaceText, SYSTEMD_DIR } from '../places.ts';
import { dockerBin } from '../programs.ts';
import { caddyfile, stackValues } from '../templates/caddy.ts';
import { composeRelayYml, composeYml } from '../templates/compose.ts';
import { systemdUnits } from '../templates/systemd.ts';
import type { Log } from './index.ts';

interface Options {
  /** Also writes files that contain no legacy names. Used by updates. */
  force: boolean;
  log: Log;
}

const COMPOSE_MARKERS = [
  'caddy-daten',
  'NORV_MODUS',
  "profiles: ['gedaechtnis']",
  'relay-waechter',
  'REDIS_PASSWORT',
  'NORV_RELAY_DB_PASSWORT',
];

/** The volumes with Caddy's certificates and configuration: the legacy name and the current one. */
const VOLUMES = [
  ['norv_caddy-daten', 'norv_caddy-data'],
  ['norv_caddy-konfig', 'norv_caddy-config'],
] as const;

const INSPECT_MS = 20_000;
const COPY_MS = 5 * 60_000;

/** Regenerates all files from the templates of this version. Doesn't change the running stack. */
export async function refreshStack(installation: Installation): Promise<void> {
  const options = { force: true, log: info };
  await regenerateStackFiles(installation, options);
  await regenerateTimers(installation, options);
}

/**
 * Regenerates the stack files. Returns false if they have to keep their legacy names for now. Doesn't change the
 * running stack.
 */
export async function regenerateStackFiles(
  installation: Installation,
  { force, log }: Options,
): Promise<boolean> {
  const { kind, base, env } = installation;
  const composeFile = join(base, 'compose.yml');
  if (!isStack(kind) || !existsSync(composeFile) || !isWritable(composeFile)) return true;
  const present = readFileSync(composeFile, 'utf8');
  const isLegacy = COMPOSE_MARKERS.some((marker) => present.includes(marker));
  if (!isLegacy && !force) return true;
  if (present.includes('caddy-daten') && !(await copyVolumes(log))) return false;

  // Write the compose file last: as long as it contains legacy names, an interrupted migration is repeated.
  const caddyFile = join(base, 'Caddyfile');
  if (kind === 'server' && existsSync(caddyFile)) {
    const isCurrent = !readFileSync(caddyFile, 'utf8').includes('/datei/');
    if (force || !isCurrent) replaceText(caddyFile, caddyfile(stackValues(env)));
  }
  const wanted = kind === 'relay' ? composeRelayYml() : composeYml();
  if (present !== wanted) replaceText(composeFile, wanted);
  if (isLegacy) {
    log(
      'compose.yml und Caddyfile mit englischen Namen neu geschrieben — gilt ab dem nächsten Neustart des Stacks (norvd restart)',
    );
  }
  return true;
}

export async function regenerateTimers({ kind }: Installation, { force, log }: Options): Promise<void> {
  const backupUnit = join(SYSTEMD_DIR, 'norv-backup.service');
  if (!isStack(kind) || !existsSync(backupUnit) || !isWritable(backupUnit)) return;
  if (!force && !readFileSync(backupUnit, 'utf8').includes('--automatisch')) return;
  // Write the file that is checked above last, so that an interrupted migration is repeated.
  for (const [name, text] of Object.entries(systemdUnits(commandFile(kind))).reverse()) {
    replaceText(join(SYSTEMD_DIR, name), text);
  }
  await run('systemctl', ['daemon-reload']);
  log('systemd-Timer für Backup und Update neu geschrieben (--auto)');
}

/** Copies the volumes to their current names. Returns false if the stack has to keep the old ones for now. */
async function copyVolumes(log: Log): Promise<boolean> {
  for (const [legacy, current] of VOLUMES) {
    const docker = (args: readonly string[], timeout = INSPECT_MS) => run(dockerBin(), args, { timeout });
    const failed = (said: string) => {
      const reason = said.trim().split('\n').at(-1);
      log(
        `Docker-Volume ${legacy} → ${current} ließ sich nicht kopieren (${reason}) — compose.yml bleibt vorerst, nächster Versuch beim nächsten norvd-Befehl`,
      );
      return false;
    };
    const old = await docker(['volume', 'inspect', legacy]);
    if (old.code !== 0) {
      if (/no such volume/i.test(old.err)) continue;
      // If Docker doesn't answer, the old volume with the certificates may still exist.
      return failed(old.err || 'Docker antwortet nicht');
    }
    if ((await docker(['volume', 'inspect', current])).code === 0) continue;

    // Without these labels, Compose treats a volume as foreign and keeps it when the stack is removed.
    const labels = ['project=norv', `volume=${current.replace('norv_', '')}`];
    const options = labels.flatMap((label) => ['--label', `com.docker.compose.${label}`]);
    const created = await docker(['volume', 'create', ...options, current]);
    if (created.code !== 0) return failed(created.err);
    const mounts = ['-v', `${legacy}:/from:ro`, '-v', `${current}:/to`];
    const copy = ['--entrypoint', 'cp', 'caddy:2', '-a', '/from/.', '/to/'];
    const copied = await docker(['run', '--rm', ...mounts, ...copy], COPY_MS);
    if (copied.code !== 0) {
      await docker(['volume', 'rm', current]);
      return failed(copied.err);
    }
    log(
      `Docker-Volume ${legacy} nach ${current} kopiert (das alte bleibt liegen, löschen mit: docker volume rm ${legacy})`,
    );
  }
  return true;
}
