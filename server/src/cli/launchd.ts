/** Manages launchd agents, which run services on a Mac: one for the daemon and one for the node. */
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { run } from '#base/processes/run-program.ts';
import { thisMachine } from '#services/installation/machine.ts';
import { CliError } from './output.ts';

const UNLOAD_MS = 30_000;
const POLL_MS = 200;

export function launchAgentFile(label: string): string {
  return join(thisMachine().home, 'Library/LaunchAgents', `${label}.plist`);
}

/** Loads and starts a launchd agent. One that is already loaded stays unchanged. */
export async function loadLaunchAgent(label: string): Promise<void> {
  const { code, err } = await run('launchctl', ['bootstrap', domain(), launchAgentFile(label)]);
  if (code !== 0 && !(await isLoaded(label))) throw new CliError(`launchctl: ${err.trim()}`);
}

/**
 * Stops the agent and waits until it is unloaded. `bootout` returns earlier, and until then no agent with the same
 * label can be loaded. Does nothing if the agent isn't loaded.
 */
export async function unloadLaunchAgent(label: string): Promise<void> {
  await run('launchctl', ['bootout', `${domain()}/${label}`]);
  for (const limit = Date.now() + UNLOAD_MS; await isLoaded(label); await wait(POLL_MS)) {
    if (Date.now() > limit) throw new CliError(`launchctl: ${label} endet nicht.`);
  }
}

async function isLoaded(label: string): Promise<boolean> {
  return (await run('launchctl', ['print', `${domain()}/${label}`])).code === 0;
}

function domain(): string {
  return `gui/${thisMachine().uid}`;
}
