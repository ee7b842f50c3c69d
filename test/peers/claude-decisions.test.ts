/** Tests of messages and decisions that come while the real Claude command line works, in a chat and in a task. */

import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Effect } from '@norv/shared/records/approval';
import type { Connection, Tool } from '@norv/shared/records/apps';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import { describe, expect, test } from 'vitest';
import { type HiredAgent, hire, ok } from '../daemon/requests.ts';
import type { ModelReply } from '../fakes/services/model.ts';
import { hasSandbox, startSandbox } from './sandbox.ts';

type Reply = ModelReply | (() => Promise<ModelReply>);

const APP_SERVER = '/mnt/repo/node_modules/@modelcontextprotocol/server-filesystem/dist/index.js';
const HALT = 'Halt, nichts anlegen!';
/** An action outside Norvd, of which the test can see whether it ran. */
const create = (name: string) => ({
  name: 'mcp__apps__ablage__create_directory',
  input: { path: `/mnt/home/ablage/${name}` },
});
const own = (name: string, input: object) => ({ name: `mcp__norv__${name}`, input });

/** A daemon with an app whose folder `created` lists. `play` sets the replies of an agent's model. */
async function withApp(env: Record<string, string> = {}) {
  const sandbox = await startSandbox();
  await sandbox.call('write', { path: '/mnt/home/ablage/.keep', content: '' });
  const daemon = await sandbox.startDaemon(env);
  const command = { command: '/mnt/node', args: [APP_SERVER, '/mnt/home/ablage'], env: [] };
  const app = await ok<Connection>(daemon, 'POST', '/api/apps/connections', { name: 'Ablage', command });
  await ok(daemon, 'POST', `/api/apps/connections/${app.id}/check`);

  const replies = new Map<string, Reply[]>();
  /** The last message of each request, which has the answers of the tool calls. */
  const read: string[] = [];
  sandbox.script = async ({ body }) => {
    const system = JSON.stringify(body.system);
    const name = [...replies.keys()].find((agent) => system.includes(`Du bist ${agent}`));
    const reply = JSON.stringify(body.tools ?? []).includes('ablage') && name && replies.get(name)?.shift();
    if (!reply) return { text: 'Gern.' };
    read.push(JSON.stringify(body.messages));
    return typeof reply === 'function' ? reply() : reply;
  };
  return {
    daemon,
    read,
    created: () => readdirSync(join(sandbox.home, 'ablage')).filter((name) => name !== '.keep'),
    play: (name: string, ...list: Reply[]) => replies.set(name, list),
    async hire(name: string, level: 'L1' | 'L3'): Promise<HiredAgent> {
      const hired = await hire(daemon, name, { level });
      await ok(daemon, 'PUT', `/api/agents/${hired.agent.id}/apps/${app.id}`, { scope: 'all' });
      return hired;
    },
    /** Sets the effect of the tool that creates folders, so that an autopilot needs no card for it. */
    async setEffect(effect: Effect): Promise<void> {
      const { tools } = await ok<{ tools: Tool[] }>(daemon, 'GET', `/api/apps/connections/${app.id}`);
      const tool = tools.find(({ name }) => name === 'create_directory');
      await ok(daemon, 'PATCH', `/api/apps/tools/${tool?.id}`, { effect });
    },
    messages: ({ chat }: HiredAgent) => ok<Message[]>(daemon, 'GET', `/api/chats/${chat.id}/messages`),
    say: ({ chat }: HiredAgent, text: string) =>
      ok(daemon, 'POST', `/api/chats/${chat.id}/messages`, { text }),
  };
}

describe.runIf(hasSandbox())('with the real Claude command line', () => {
  test('the words of a person hold back all actions that the model requested before it read them', async () => {
    const { daemon, read, created, play, messages, say, ...scene } = await withApp();
    await scene.setEffect('modify-external');
    const ada = await scene.hire('Ada', 'L3');
    await scene.hire('Ben', 'L3');

    // biome-ignore lint/suspicious/noThenProperty: the tool's argument has this name
    const order = { agent: 'Ben', title: 'Ordner', brief: 'Leg Ordner an', then: 'Ich sage Bescheid.' };
    const inChat = async () => {
      await say(ada, HALT);
      return { tool: create('a'), moreTools: [create('b'), create('c')] };
    };
    play('Ada', inChat, { tool: create('d'), moreTools: [own('ask_colleague', order)] });
    const task = async () => (await ok<Task[]>(daemon, 'GET', '/api/tasks'))[0];
    const inTask = async () => {
      await ok(daemon, 'POST', `/api/tasks/${(await task())?.id}/message`, { text: HALT });
      const result = own('report_result', { title: 'Alles angelegt', content: 'Fertig.' });
      return { tool: own('set_plan', { steps: ['Anlegen'] }), moreTools: [create('e'), create('f'), result] };
    };
    play(
      'Ben',
      inTask,
      { tool: create('g') },
      { tool: own('report_result', { title: 'Nur g', content: 'g.' }) },
    );
    await say(ada, 'Leg Ordner an');

    await expect.poll(task).toMatchObject({ status: 'done' });
    expect(created()).toEqual(['d', 'g']);
    expect(read.filter((request) => request.includes(HALT)).length).toBeGreaterThan(2);
    expect(JSON.stringify(await ok(daemon, 'GET', `/api/tasks/${(await task())?.id}`))).not.toContain(
      'Alles angelegt',
    );
  });

  test('an action that was approved after the turn runs once, as it was approved', async () => {
    const { daemon, read, created, play, messages, say, ...scene } = await withApp({
      NORV_WAIT_MIN: '0.001',
    });
    const ada = await scene.hire('Ada', 'L1');
    play('Ada', { tool: create('a') }, { text: 'Ich warte.' }, { tool: create('a') }, { text: 'Angelegt.' });
    await say(ada, 'Leg a an');
    const cards = async () => (await messages(ada)).filter(({ card }) => card?.type === 'approval');
    const texts = async () => (await messages(ada)).map(({ text }) => text);
    await expect.poll(texts).toContain('Ich warte.');
    expect(created()).toEqual([]);
    const [card] = await cards();
    await ok(daemon, 'POST', `/api/messages/${card?.id}/approve`, {});
    await expect.poll(texts).toContain('Angelegt.');
    expect([created(), await cards()]).toMatchObject([['a'], [{ card: { status: 'approved' } }]]);
    expect(read[2]).toContain('/mnt/home/ablage/a');
    expect(read[2]).toContain('Freigegeben: ');
  });

  test('a card that waits long does not make the model give up the actions that it requested with it', async () => {
    const { daemon, read, created, play, say, ...scene } = await withApp({
      NORV_WAIT_MIN: '0.001',
    });
    const ada = await scene.hire('Ada', 'L1');
    await scene.hire('Ben', 'L1');
    // biome-ignore lint/suspicious/noThenProperty: the tool's argument has this name
    const order = { agent: 'Ben', title: 'Ordner', brief: 'Leg a und b an', then: 'Ich sage Bescheid.' };
    const both = { tool: create('a'), moreTools: [create('b')] };
    play('Ada', { tool: own('ask_colleague', order) });
    play('Ben', both, { text: 'Ich warte.' }, both);
    await say(ada, 'Leg a und b an');
    const cards = async () => {
      const waiting = await ok<Message[]>(daemon, 'GET', '/api/needs-you');
      return waiting.filter(({ card }) => card?.type === 'approval');
    };
    await expect.poll(() => read.at(-1)).toContain('noch keine Karte');
    const [first] = await cards();
    await ok(daemon, 'POST', `/api/messages/${first?.id}/approve`, {});
    await expect.poll(async () => JSON.stringify(await cards())).toContain('/mnt/home/ablage/b');
    expect(created()).toEqual(['a']);
    expect(read.join()).not.toContain("doesn't want to proceed");
  });
});
