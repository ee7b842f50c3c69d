import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AccessNeed, ComputerUseSettings } from '@norv/shared/computer-use/settings';
import { expect, onTestFinished, vi } from 'vitest';
import type { RegisterInfo } from '#base/mcp/index.ts';
import type { McpResult, McpToolDef } from '#base/mcp/tool.ts';
import type { Classification } from '#services/approval/policy/record.ts';
import type { AccessAnswer, CheckResult } from '#services/tasks/types.ts';
import { startHelper } from '../../../../test/fakes/helper.ts';
import { computerUseMcp } from './index.ts';
import { LocalDevice } from './local-device.ts';
import type { ComputerUseRun } from './run.ts';

/** Creates a Mac without a helper, and the path of the token file for one. */
export async function testDevice() {
  const folder = mkdtempSync(join(tmpdir(), 'norv-mac-'));
  const tokenFile = join(folder, 'helper.json');
  const device = new LocalDevice({ name: 'Annas MacBook', tokenFile, log: () => {} });
  onTestFinished(() => {
    device.close();
    rmSync(folder, { recursive: true, force: true });
  });
  await vi.waitFor(() => expect(existsSync(tokenFile)).toBe(true));
  return { device, tokenFile };
}

/** Creates a Mac with a connected helper. */
export async function testMac(hello?: Parameters<typeof startHelper>[1]) {
  const { device, tokenFile } = await testDevice();
  const helper = await startHelper(tokenFile, hello);
  await vi.waitFor(() => expect(device.hello.capabilities.helper.running).toBe(true));
  return { device, tokenFile, helper };
}

export interface AskedCard {
  tool: string;
  input: unknown;
  card?: Classification;
}

/** Creates the server of one run on a Mac with a helper. Tests decide the cards by replacing `request` and `check`. */
export async function serverScene(
  settings: Partial<ComputerUseSettings> = {},
  given: Partial<ComputerUseRun> & { hello?: Parameters<typeof startHelper>[1] } = {},
) {
  const { hello, ...runValues } = given;
  const mac = await testMac(hello);
  const scene = {
    ...mac,
    settings: {
      level: 'full',
      apps: ['Mail'],
      dirs: ['~/Norv'],
      autonomy: 'careful',
      ...settings,
    } as ComputerUseSettings,
    /** The access cards so far, as "<tool>: <kind> <value>". */
    needs: [] as string[],
    checks: [] as AskedCard[],
    notices: [] as string[],
    /** The task's states so far: the reason for each wait, and null when the task continued. */
    states: [] as (string | null)[],
    request: async (_need: AccessNeed): Promise<AccessAnswer> => true,
    check: async ({ input }: AskedCard): Promise<CheckResult> => ({ behavior: 'allow', updatedInput: input }),
  };
  const run: ComputerUseRun = {
    agentName: 'Mia',
    runId: 'run_1',
    level: scene.settings.level,
    waitMs: 60_000,
    settings: () => scene.settings,
    request(need, tool) {
      scene.needs.push(`${tool}: ${need.kind} ${need.value}`);
      return scene.request(need);
    },
    check(tool, input, _signal, card) {
      const asked = { tool, input, ...(card && { card }) };
      scene.checks.push(asked);
      return scene.check(asked);
    },
    waiting: (text) => void scene.states.push(text),
    notice: (text) => void scene.notices.push(text),
    ...runValues,
  };

  const offered: { tools: McpToolDef[]; info: RegisterInfo } = { tools: [], info: {} };
  const stop = new AbortController();
  const server = computerUseMcp(
    {
      register(tools, info = {}) {
        Object.assign(offered, { tools, info });
        return { token: 'token', signOut: () => stop.abort() };
      },
    },
    mac.device,
    run,
  );
  return Object.assign(scene, {
    server,
    offered,
    /** Calls a tool as an agent does. Returns the result's text and whether it is an error. */
    async call(tool: string, args: Record<string, unknown> = {}): Promise<[text: string, isError: boolean]> {
      const definition = offered.tools.find(({ name }) => name === tool);
      if (!definition) throw new Error(`No tool ${tool}`);
      // The endpoint also gives each call its own signal.
      const result = await definition.handler(args, { signal: AbortSignal.any([stop.signal]) });
      const { content, isError = false }: McpResult =
        typeof result === 'string' ? { content: [{ type: 'text', text: result }] } : result;
      return [content.map(({ text }) => text).join('\n'), isError];
    },
  });
}
