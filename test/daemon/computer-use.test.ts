/** Whole tasks that operate their person's own computer, on a running daemon with a connected helper. */

import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { ComputerUseStatus } from '@norv/shared/computer-use/settings';
import type { ServerEvent, ServerEventOf } from '@norv/shared/events';
import type { Agent } from '@norv/shared/records/agent';
import type { GrantScope } from '@norv/shared/records/approval';
import type { CardOf } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startHelper } from '../fakes/helper.ts';
import { startDaemon, type TestDaemon, WITH_COMMAND_LINE } from './start.ts';

const ON_A_MAC = {
  ...WITH_COMMAND_LINE,
  NODE_OPTIONS: `--import ${pathToFileURL(join(import.meta.dirname, '../fakes/macos.mjs')).href}`,
  NORV_BROWSER_WRITES: 'on',
};

async function startOnMac() {
  const scratch = await mkdtemp(join(tmpdir(), 'norv-own-mac-'));
  onTestFinished(() => rm(scratch, { recursive: true, force: true }));
  const toolLog = join(scratch, 'tools');
  const daemon = await startDaemon({ env: { ...ON_A_MAC, FAKE_TOOL_LOG: toolLog } });
  const helper = await startHelper(join(daemon.dataDir, 'helper.json'));
  await vi.waitFor(async () => {
    const { body } = await daemon.api<ComputerUseStatus>('GET', '/api/computer-use/status');
    expect(body.capabilities?.helper.running).toBe(true);
  });
  const results = () =>
    (existsSync(toolLog) ? readFileSync(toolLog, 'utf8').split('\n') : [])
      .filter(Boolean)
      .map((line) => JSON.parse(line))
      .filter(({ name }) => name.startsWith('mcp__computer_use__'))
      .map(({ output }) => output);
  return { daemon, helper, results, scratch };
}

/** Starts a task of an agent that may see the computer. */
async function startTask(daemon: TestDaemon, computerUse: object, ...steps: string[]) {
  const hire = async (name: string) => {
    const values = { name, role: 'Hilft im Büro', level: 'L1' };
    return (await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', values)).body;
  };
  const { chat } = await hire('Ben');
  const { agent } = await hire('Ada');
  expect((await daemon.api('PATCH', `/api/agents/${agent.id}`, computerUse)).status).toBe(200);
  const socket = await daemon.socket();
  onTestFinished(() => socket.close());
  // biome-ignore lint/suspicious/noThenProperty: the tool's argument has this name
  const order = { agent: 'Ada', title: 'Post', brief: steps.join('\n'), then: 'Ich sage Bescheid.' };
  const text = `#tool mcp__norv__ask_colleague ${JSON.stringify(order)}`;
  await daemon.api('POST', `/api/chats/${chat.id}/messages`, { text });
  return {
    agent,
    /** Waits until the task shows this step. */
    step: (wanted: string) =>
      socket.next((event: ServerEvent) => event.type === 'task.updated' && event.task.step === wanted),
    /** Approves the next card and returns it. */
    async approve(scope?: GrantScope): Promise<CardOf<'approval'>> {
      const { message } = await socket.next<ServerEventOf<'message.new'>>(
        (event: ServerEvent) => event.type === 'message.new' && event.message.card?.type === 'approval',
      );
      const { status } = await daemon.api('POST', `/api/messages/${message.id}/approve`, { scope });
      expect(status).toBe(200);
      return message.card as CardOf<'approval'>;
    },
  };
}

test('a task gets level and app by card, clicks, and asks again before it sends', async () => {
  const { daemon, helper, results } = await startOnMac();
  helper.stopBefore({ title: 'Drückt „Senden“ in Mail', effect: 'communicate' });
  const click = { app: 'Mail', id: 'e7', _allowedApps: ['*'], _confirmed: 'guessed' };
  const task = await startTask(
    daemon,
    { computerUse: 'see' },
    `#tool mcp__computer_use__click ${JSON.stringify(click)}`,
  );
  const titles = [await task.approve(), await task.approve(), await task.approve()].map(({ title }) => title);
  expect(titles).toEqual([
    'Ada braucht Stufe „Bedienen“ auf deinem Rechner',
    'Ada möchte die App „Mail“ bedienen',
    'Drückt „Senden“ in Mail',
  ]);
  await vi.waitFor(() => expect(results()).toEqual(['erledigt']));
  const [first, second] = helper.calls;
  expect(first?.args).toMatchObject({ id: 'e7', _agent: 'Ada', _allowedApps: ['Mail'] });
  expect(first?.args._agentAvatar).toMatch(/^data:image\/webp/);
  expect(first?.args).not.toHaveProperty('_confirmed');
  expect(second?.args._confirmed).toMatch(/^[0-9a-f-]{36}$/);
  await vi.waitFor(() => expect(helper.controls.at(-1)).toMatch(/^end run_/));
  expect(helper.controls.filter((control) => control.startsWith('end'))).toHaveLength(1);
});

test('a task waits for a locked computer, and a level that was switched off meanwhile keeps it from the helper', async () => {
  const { daemon, helper, results, scratch } = await startOnMac();
  const setLocked = async (locked: boolean) => {
    helper.state({ locked });
    await vi.waitFor(async () => {
      const { body } = await daemon.api<ComputerUseStatus>('GET', '/api/computer-use/status');
      expect(body.capabilities?.locked).toBe(locked);
    });
  };
  await setLocked(true);
  const hold = join(scratch, 'hold');
  writeFileSync(hold, '');
  const shell = '#tool mcp__computer_use__shell {"command":"ls","cwd":"~/Norv"}';
  const access = { computerUse: 'full', computerUseDirs: ['~/Norv'], computerUseAutonomy: 'independent' };
  const task = await startTask(daemon, access, shell, `#while ${hold}`, shell);
  const { body } = await daemon.api<ComputerUseStatus>('GET', '/api/computer-use/status');
  const waits = `wartet auf deinen Rechner: ${body.device} ist gesperrt`;
  await task.step(waits);
  helper.state({ locked: false });
  await vi.waitFor(() => expect(results()).toEqual(['erledigt']), 1000);

  await setLocked(true);
  rmSync(hold);
  await task.step(waits);
  await daemon.api('PATCH', `/api/agents/${task.agent.id}`, { computerUse: 'off' });
  helper.state({ locked: false });
  const refused = 'Nicht freigegeben: Stufe „Voll“ auf deinem Rechner.';
  await vi.waitFor(() => expect(results()).toEqual(['erledigt', refused]));
  expect(helper.calls).toHaveLength(1);
});
