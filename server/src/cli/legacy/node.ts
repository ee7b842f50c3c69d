/** Migrates the folder and the service of a machine that is lent to a server. */
import { spawn } from 'node:child_process';
import { existsSync, readFileSync, renameSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { isRecord, parseJson } from '@norv/shared/json';
import { replaceFile } from '#base/files/durable-file.ts';
import { childEnv } from '#base/processes/child-env.ts';
import { run } from '#base/processes/run-program.ts';
import { thisMachine } from '#services/installation/machine.ts';
import { isWritable, replaceText } from '../places.ts';
import type { Log } from './index.ts';

export const LEGACY_NODE_DIR = '.norv-knoten';
const NODE_DIR = '.norv-node';
const LEGACY_LABEL = 'io.ostrel.norvd-knoten';
const LABEL = 'io.ostrel.norvd-node';
const LEGACY_UNIT = 'norvd-knoten';
const UNIT = 'norvd-node';

/** Renames the folder in the last step, so that an interrupted migration continues in the old one. */
export function migrateNodeDir(home: string, log: Log): void {
  const [legacy, current] = [join(home, LEGACY_NODE_DIR), join(home, NODE_DIR)];
  if (!existsSync(legacy) || existsSync(current) || !isWritable(legacy)) return;
  const file = (name: string) => join(legacy, name);
  if (existsSync(file('knoten.json'))) {
    if (!existsSync(file('node.json'))) writeNodeConfig(file('knoten.json'), file('node.json'));
    renameSync(file('knoten.json'), file('.knoten.json.migrated'));
  }
  for (const [from, to] of [
    ['knoten.log', 'node.log'],
    ['spiegel', 'mirror'],
  ] as const) {
    if (existsSync(file(from)) && !existsSync(file(to))) renameSync(file(from), file(to));
  }
  renameSync(legacy, current);
  log(`Knoten-Ordner ${legacy} → ${current}`);
}

function writeNodeConfig(from: string, to: string): void {
  let text = readFileSync(from, 'utf8');
  const old = parseJson(text);
  if (isRecord(old)) {
    const { adresse: address, weg, token, sk, geraetId: deviceId, name } = old;
    const route = weg === 'nostr' ? 'nostr' : 'direct';
    const config = { address, route, token, sk, deviceId, name };
    text = JSON.stringify(config, null, 2);
  }
  replaceFile(to, `${to}.new`, text);
}

/**
 * Renames the service. This code may run inside the old service, and stopping it would interrupt the migration.
 * Therefore, another process replaces the service.
 */
export async function migrateNodeService(home: string, systemdDir: string, log: Log): Promise<void> {
  const agents = join(home, 'Library/LaunchAgents');
  const legacyAgent = join(agents, `${LEGACY_LABEL}.plist`);
  if (thisMachine().platform === 'darwin' && existsSync(legacyAgent)) {
    const agent = join(agents, `${LABEL}.plist`);
    const text = readFileSync(legacyAgent, 'utf8')
      .replaceAll(LEGACY_LABEL, LABEL)
      .replaceAll(`${home}/${LEGACY_NODE_DIR}/knoten.log`, `${home}/${NODE_DIR}/node.log`);
    replaceText(agent, withCurrentCommand(text));
    setAside(legacyAgent);
    const script = `sleep 1; launchctl bootout "$1/$2"
      for second in $(seq 30); do launchctl print "$1/$2" || break; sleep 1; done
      launchctl bootstrap "$1" "$3"`;
    const args = [`gui/${thisMachine().uid}`, LEGACY_LABEL, agent];
    spawn('sh', ['-c', script, 'sh', ...args], { detached: true, stdio: 'ignore', env: childEnv() })
      .on('error', () => {})
      .unref();
    log(`Knoten-Dienst heißt jetzt ${LABEL}`);
  }

  const legacyUnit = join(systemdDir, `${LEGACY_UNIT}.service`);
  if (existsSync(legacyUnit) && isWritable(legacyUnit)) {
    const text = readFileSync(legacyUnit, 'utf8')
      .replaceAll('NORV_KNOTEN_DIR=', 'NORV_NODE_DIR=')
      .replaceAll(LEGACY_NODE_DIR, NODE_DIR);
    replaceText(join(systemdDir, `${UNIT}.service`), withCurrentCommand(text));
    const aside = setAside(legacyUnit);
    // `systemctl disable` may refuse a unit without a file, so delete the link that starts it at boot by hand.
    const script = `systemctl stop ${LEGACY_UNIT}; rm -f "$1"/*.wants/${LEGACY_UNIT}.service
      systemctl daemon-reload; systemctl enable --now ${UNIT}`;
    const unit = ['--collect', `--unit=${UNIT}-migration`];
    const { code, err } = await run('systemd-run', [...unit, 'sh', '-c', script, 'sh', systemdDir]);
    if (code !== 0) {
      renameSync(aside, legacyUnit);
      throw new Error(`systemd-run: ${err.trim()}`);
    }
    log(`Knoten-Dienst heißt jetzt ${UNIT}`);
  }
}

function setAside(file: string): string {
  const aside = join(dirname(file), `.${basename(file)}.migrated`);
  renameSync(file, aside);
  return aside;
}

/**
 * Replaces the old package link in the service's command. That link still points to the release of its time, which the
 * service would otherwise continue to use.
 */
function withCurrentCommand(text: string): string {
  return text.replace(/([^<>="\n]*)\/paket\/bin\/norvd/g, (command, base: string) =>
    existsSync(`${base}/package/bin/norvd`) ? `${base}/package/bin/norvd` : command,
  );
}
