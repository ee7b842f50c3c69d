import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { ComputerUseStatus } from '@norv/shared/computer-use/settings';
import type { ServerEvent, ServerEventOf } from '@norv/shared/events';
import type { GrantScope } from '@norv/shared/records/approval';
import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { expect, onTestFinished, vi } from 'vitest';
import { startHelper } from '../fakes/helper.ts';
import { delegateStep } from '../fakes/steps.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { hire } from './requests.ts';
import { startDaemon, type TestDaemon, WITH_COMMAND_LINE } from './start.ts';

const ON_A_MAC = {
  ...WITH_COMMAND_LINE,
  NODE_OPTIONS: `--import ${pathToFileURL(join(import.meta.dirname, '../fakes/macos.mjs')).href}`,
  NORV_BROWSER_WRITES: 'on',
};

/** A daemon that runs on its owner's Mac, with a connected helper. */
export async function startOnMac(env: Record<string, string> = {}) {
  const scratch = scratchFolder('norv-own-mac-');
  const toolLog = join(scratch, 'tools');
  const daemon = await startDaemon({ env: { ...ON_A_MAC, FAKE_TOOL_LOG: toolLog, ...env } });
  const helper = await startHelper(join(daemon.dataDir, 'helper.json'));
  const status = async () => (await daemon.api<ComputerUseStatus>('GET', '/api/computer-use/status')).body;
  await vi.waitFor(async () => expect((await status()).capabilities?.helper.running).toBe(true));
  return {
    daemon,
    helper,
    scratch,
    status,
    async setLocked(locked: boolean): Promise<void> {
      helper.state({ locked });
      await vi.waitFor(async () => expect((await status()).capabilities?.locked).toBe(locked));
    },
    /** Returns the answers that agents got from the tools for the computer. */
    results(): string[] {
      const lines = existsSync(toolLog) ? readFileSync(toolLog, 'utf8').split('\n') : [];
      return lines
        .filter(Boolean)
        .map((line) => JSON.parse(line))
        .flatMap(({ name, output }) => (name.startsWith('mcp__computer_use__') ? [output] : []));
    },
  };
}

/** Starts a task of the agent Ada with these steps. `computerUse` sets how she may use the computer. */
export async function startMacTask(daemon: TestDaemon, computerUse: object, ...steps: string[]) {
  const { chat } = await hire(daemon, 'Ben');
  const { agent, chat: taskChat } = await hire(daemon, 'Ada');
  expect((await daemon.api('PATCH', `/api/agents/${agent.id}`, computerUse)).status).toBe(200);
  const socket = await daemon.socket();
  onTestFinished(() => socket.close());
  const text = delegateStep('Ada', 'Post', steps.join('\n'));
  await daemon.api('POST', `/api/chats/${chat.id}/messages`, { text });

  const nextCard = async (): Promise<Message> => {
    const { message } = await socket.next<ServerEventOf<'message.new'>>(
      (event: ServerEvent) => event.type === 'message.new' && event.message.card?.type === 'approval',
    );
    return message;
  };
  return {
    agent,
    chat: taskChat,
    nextCard,
    /** Waits until the task shows this step. */
    step: (wanted: string) =>
      socket.next((event: ServerEvent) => event.type === 'task.updated' && event.task.step === wanted),
    /** Approves the next card and returns it. */
    async approve(scope?: GrantScope): Promise<CardOf<'approval'>> {
      const message = await nextCard();
      expect((await daemon.api('POST', `/api/messages/${message.id}/approve`, { scope })).status).toBe(200);
      return message.card as CardOf<'approval'>;
    },
  };
}
