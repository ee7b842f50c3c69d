/**
 * Lets agents operate a person's own computer through the native helper that runs there.
 *
 * Each task run registers its own MCP server (`computerUseMcp`). Each call of its tools goes through the steps in
 * `call.ts`: access cards for missing rights, the task's approval check, the wait for an unlocked computer, and cards
 * that the helper requests. The daemon's own Mac is a `LocalDevice`, which reaches its helper through the bridge in
 * `helper/`. Every other computer is a connected node. Both implement `ComputerUseDevice`.
 *
 * Keep in mind:
 * - The order of the steps is the protection, and every step reads settings and capabilities afresh, because both may
 *   change while a card is open or the computer is locked; only background operation holds for the whole run.
 * - Arguments that begin with `_` belong to the server.
 * - `engine.computerUseDevice(person)` is the only way to the device of a run, and `sortedByUse` chooses it.
 * - On other systems than macOS the daemon has no device of its own, so tests connect `test/fakes/helper.ts` to a
 *   `LocalDevice` (`testMac()` in `testing.ts`), and `startOnMac()` in `test/daemon/own-mac.ts` starts a whole daemon
 *   that takes itself for a Mac's.
 * - A run that starts right after the daemon waits up to 10 s for the helper of the own Mac; it does not wait for
 *   nodes.
 */

import { helperOutdated } from '@norv/shared/computer-use/capabilities';
import { COMPUTER_USE_MCP, toolsForLevel } from '@norv/shared/computer-use/tools';
import { type McpEndpoint, WAITS_FOR_PEOPLE } from '#base/mcp/index.ts';
import { runToolCall } from './call.ts';
import type { ComputerUseDevice } from './device.ts';
import { HelperRun } from './helper-run.ts';
import { instructions } from './instructions.ts';
import type { ComputerUseRun } from './run.ts';

/**
 * Registers the server of one run. Returns null if the agent may not use the computer, or if its helper is too old or
 * offers no tools. Call `signOut` when the run ends.
 */
export function computerUseMcp(
  mcp: Pick<McpEndpoint, 'register'>,
  device: ComputerUseDevice,
  run: ComputerUseRun,
): { token: string; signOut(): void } | null {
  const { name, capabilities } = device.hello;
  if (run.level === 'off' || helperOutdated(capabilities)) return null;
  // Offer all tools, whatever the agent's level. A call above the level creates an access card, while a missing tool
  // would not.
  const tools = toolsForLevel('full', { available: capabilities.tools, features: capabilities.features });
  if (tools.length === 0) return null;

  const helperRun = new HelperRun(device, run);
  const { background } = helperRun;
  const registration = mcp.register(
    tools.map((tool) => ({
      name: tool.name,
      description: tool.description,
      inputSchema: tool.inputSchema,
      handler: (args, { signal }) => runToolCall(helperRun, tool.name, args, signal),
    })),
    {
      name: COMPUTER_USE_MCP,
      userId: run.userId,
      progress: run.progress ?? WAITS_FOR_PEOPLE,
      instructions: instructions({
        device: name,
        platform: capabilities.platform,
        background,
        tools,
        settings: run.settings(),
      }),
    },
  );
  return {
    token: registration.token,
    signOut() {
      registration.signOut();
      helperRun.end();
    },
  };
}
