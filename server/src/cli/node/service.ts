/**
 * Manages the background service that runs the node: a launchd agent on a Mac, and a systemd unit under root on Linux.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { run } from '#base/processes/run-program.ts';
import { ROOT_DIR } from '#base/root.ts';
import { isRoot, thisMachine } from '#services/installation/machine.ts';
import { allowContainers, disallowContainers } from '../firewall.ts';
import { launchAgentFile, loadLaunchAgent, unloadLaunchAgent } from '../launchd.ts';
import { CliError, info, ok, warn } from '../output.ts';
import { SYSTEMD_DIR } from '../places.ts';
import { ensureAcl } from '../programs.ts';
import { launchdNodePlist, NODE_LABEL } from '../templates/launchd.ts';
import { systemdNode } from '../templates/systemd.ts';
import { nodeDir } from './pairing.ts';
import { mcpPort } from './run.ts';

const UNIT = 'norvd-node';
const UNIT_FILE = join(SYSTEMD_DIR, `${UNIT}.service`);
/** Environment variables of `node run` that are copied from the person's environment to the service. */
const SETTINGS = ['NORV_NODE_MCP_PORT', 'NORV_NODE_HELPER_PORT', 'NORV_NODE_IMAGE'] as const;
/** If a node can't start, it ends within this time. */
const START_MS = 2000;

/** Installs and restarts the service, so that it uses the new pairing. */
export async function installNodeService(): Promise<void> {
  const { platform, home } = thisMachine();
  const folder = nodeDir();
  const env: Record<string, string> = { NORV_NODE_DIR: folder };
  for (const name of SETTINGS) {
    const value = process.env[name];
    if (value) env[name] = value;
  }
  if (platform === 'darwin') {
    const file = launchAgentFile(NODE_LABEL);
    mkdirSync(dirname(file), { recursive: true });
    const logFile = join(folder, 'node.log');
    writeFileSync(file, launchdNodePlist({ norvdBin: ownCommand(), home, env, logFile }));
    await unloadLaunchAgent(NODE_LABEL);
    await loadLaunchAgent(NODE_LABEL);
    return ok('Knoten-Dienst läuft (launchd, auch wenn das Fenster zu ist)');
  }
  if (!isRoot()) {
    return info('Dienst nicht eingerichtet — im Vordergrund starten mit: norvd node run');
  }

  const problem = await ensureAcl();
  if (problem) warn(problem);
  await closeFirewall();
  writeFileSync(UNIT_FILE, systemdNode(ownCommand(), env));
  await allowContainers(mcpPort());
  await run('systemctl', ['daemon-reload']);
  await run('systemctl', ['enable', UNIT]);
  await run('systemctl', ['restart', UNIT]);
  await wait(START_MS);
  if ((await run('systemctl', ['is-active', UNIT])).code === 0) ok('Knoten-Dienst läuft (systemd)');
  else warn(`Knoten-Dienst läuft nicht. Warum, zeigt: journalctl -u ${UNIT}`);
}

/** Restarts the service, if there is one. Until then, it runs the release with which it was started. */
export async function restartNodeService(): Promise<void> {
  if (thisMachine().platform === 'darwin') {
    if (!existsSync(launchAgentFile(NODE_LABEL))) return;
    await unloadLaunchAgent(NODE_LABEL);
    await loadLaunchAgent(NODE_LABEL);
  } else {
    if (!existsSync(UNIT_FILE)) return;
    const { code, err } = await run('systemctl', ['try-restart', UNIT]);
    if (code !== 0) throw new CliError(`systemctl try-restart ${UNIT}: ${err.trim()}`);
  }
  ok('Knoten-Dienst neu gestartet');
}

/** Removes the service. If only root may do that, throws and changes nothing. */
export async function removeNodeService(): Promise<void> {
  if (thisMachine().platform === 'darwin') {
    await unloadLaunchAgent(NODE_LABEL);
    return rmSync(launchAgentFile(NODE_LABEL), { force: true });
  }
  if (!existsSync(UNIT_FILE)) return;
  if (!isRoot()) throw new CliError('Mit sudo ausführen.');
  await run('systemctl', ['disable', '--now', UNIT]);
  await closeFirewall();
  rmSync(UNIT_FILE, { force: true });
  await run('systemctl', ['daemon-reload']);
}

/**
 * The path of the command for the service. In a release, it leads through the link to the active package, so it stays
 * valid after updates. A checkout has its own command, which is given by its full path.
 */
function ownCommand(): string {
  const active = join(dirname(ROOT_DIR), 'package/bin/norvd');
  return basename(ROOT_DIR).startsWith('package-') && existsSync(active)
    ? active
    : join(ROOT_DIR, 'bin/norvd');
}

/** Removes the firewall rule of the installed service. */
async function closeFirewall(): Promise<void> {
  if (!existsSync(UNIT_FILE)) return;
  const port = /NORV_NODE_MCP_PORT=(\d+)/.exec(readFileSync(UNIT_FILE, 'utf8'))?.[1] ?? 4318;
  await disallowContainers(port);
}
