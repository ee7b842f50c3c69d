/** Tasks of a running daemon that the stand-in for the Claude command line plays. */

import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TaskDetails } from '@norv/shared/api/tasks';
import type { Agent } from '@norv/shared/records/agent';
import type { CardOf, CardType } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import { vi } from 'vitest';
import { delegateStep, pauseAt } from '../fakes/steps.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { startDaemon, type TestDaemon, WITH_COMMAND_LINE } from './start.ts';

export const PATIENCE = { timeout: 40_000, interval: 25 };

/** Reads a task until it fits, and its open cards. */
export function follow(daemon: TestDaemon, id: string) {
  const until = (fits: (details: TaskDetails) => boolean) =>
    vi.waitFor(async () => {
      const { body } = await daemon.api<TaskDetails>('GET', `/api/tasks/${id}`);
      if (!fits(body))
        throw new Error(`The task is ${body.task.status}: ${body.task.step ?? body.task.hint}`);
      return body;
    }, PATIENCE);
  const card = async <T extends CardType>(type: T) => {
    const isOpen = ({ card }: Message) => card?.type === type && 'status' in card && card.status === 'open';
    const { messages } = await until(({ messages }) => messages.some(isOpen));
    return messages.find(isOpen) as Message & { card: CardOf<T> };
  };
  return { id, until, card };
}

export async function onlyTask(daemon: TestDaemon) {
  const { id } = await vi.waitFor(async () => {
    const [task] = (await daemon.api<Task[]>('GET', '/api/tasks')).body;
    if (!task) throw new Error('No task yet');
    return task;
  }, PATIENCE);
  return follow(daemon, id);
}

export async function hire(daemon: TestDaemon, name: string, settings: object = {}) {
  const values = { name, role: 'Erledigt die Post', level: 'L1' };
  const hired = (await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', values)).body;
  await daemon.api('PATCH', `/api/agents/${hired.agent.id}`, settings);
  return hired;
}

/** A daemon whose agents are played by the stand-in for the Claude command line. */
export async function withStandIn(more: Record<string, string> = {}) {
  const scratch = scratchFolder('norv-task-approvals-');
  const env = {
    ...WITH_COMMAND_LINE,
    FAKE_HOME: join(scratch, 'sessions'),
    FAKE_LOG: join(scratch, 'starts'),
    FAKE_TOOL_LOG: join(scratch, 'tools'),
    FAKE_CONNECTOR_LOG: join(scratch, 'sent'),
    ...more,
  };
  const daemon = await startDaemon({ env, dataDir: scratchFolder('norv-task-approvals-') });
  const log = <T>(file: string): T[] => {
    const lines = existsSync(join(scratch, file))
      ? readFileSync(join(scratch, file), 'utf8').split('\n')
      : [];
    // The last line is empty, or the command line is still writing it.
    return lines.slice(0, -1).map((line) => JSON.parse(line));
  };
  return {
    daemon,
    env,
    log,
    /** Returns the outputs of the task's tools, or of one of them. */
    answers: (tool = '') =>
      log<{ name: string; output: string }>('tools')
        .filter(({ name }) => name.endsWith(tool) && !name.endsWith('ask_colleague'))
        .map(({ output }) => output),
    /** The prompts of the task's runs. */
    prompts: () =>
      log<{ cwd: string; stdin: string }>('starts').flatMap(({ cwd, stdin }) =>
        cwd.includes('tsk_') ? stdin : [],
      ),
    pause: (name: string) => pauseAt(join(scratch, `pause-${name}`)),
    /** An agent in a chat with tools creates no task for itself, so it asks a colleague. */
    async startTask(...steps: string[]) {
      const { chat } = await hire(daemon, 'Ben');
      await hire(daemon, 'Paula', { connectors: ['Mail'] });
      const order = delegateStep('Paula', 'Post', steps.join('\n'));
      await daemon.api('POST', `/api/chats/${chat.id}/messages`, { text: order });
      return onlyTask(daemon);
    },
  };
}
