/** Agents of launchd, which run services on a Mac. The daemon has one, and so has the node. */
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { thisMachine } from '#services/installation/machine.ts';
import { run } from '#services/installation/run-program.ts';
import { CliError } from './output.ts';

const UNLOAD_MS = 30_000;
const POLL_MS = 200;

export function launchAgentFile(label: string): string {
  return join(thisMachine().home, 'Library/LaunchAgents', `${label}.plist`);
}

/** Loads the agent, which also starts it. One that is loaded already stays as it is. */
export async function loadLaunchAgent(label: string): Promise<void> {
  const { code, err } = await run('launchctl', ['bootstrap', domain(), launchAgentFile(label)]);
  if (code !== 0 && !(await isLoaded(label))) throw new CliError(`launchctl: ${err.trim()}`);
}

/**
 * Ends the agent and waits until it is gone: `bootout` returns earlier, and until then nothing can be loaded under the
 * same label. Does nothing when it isn't loaded.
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
