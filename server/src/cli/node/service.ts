/** The background service that runs the node: an agent of launchd on a Mac, a unit of systemd under root on Linux. */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { ROOT_DIR } from '#base/root.ts';
import { isRoot, thisMachine } from '#services/installation/machine.ts';
import { run } from '#services/installation/run-program.ts';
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
/** Settings of `node run` that the service takes over from the person who connects the machine. */
const SETTINGS = ['NORV_NODE_MCP_PORT', 'NORV_NODE_HELPER_PORT', 'NORV_NODE_IMAGE'] as const;
/** A node that cannot start has ended by then. */
const START_MS = 2000;

/** Starts the service anew, so that it takes over a new pairing. */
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

/** Throws, and changes nothing, when only root may remove the service. */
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
 * Through the link to the active release package: services keep this path over updates. A checkout has its own command,
 * and no service searches a path for it.
 */
function ownCommand(): string {
  const active = join(dirname(ROOT_DIR), 'package/bin/norvd');
  return basename(ROOT_DIR).startsWith('package-') && existsSync(active)
    ? active
    : join(ROOT_DIR, 'bin/norvd');
}

/** Takes back the rule for the service that is installed. */
async function closeFirewall(): Promise<void> {
  if (!existsSync(UNIT_FILE)) return;
  const port = /NORV_NODE_MCP_PORT=(\d+)/.exec(readFileSync(UNIT_FILE, 'utf8'))?.[1] ?? 4318;
  await disallowContainers(port);
}
