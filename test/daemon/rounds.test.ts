/** Rounds of people and agents on a running daemon. */

import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Connection } from '@norv/shared/records/apps';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { AppState } from '@norv/shared/records/state';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startToolServer } from '../fakes/services/tool-server.ts';
import { ownToolStep, pauseAt, toolStep } from '../fakes/steps.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { Installation, invite, promiseStep } from './installation.ts';
import { hire, ok } from './requests.ts';
import { type Caller, startDaemon, type TestDaemon, WITH_COMMAND_LINE } from './start.ts';

const PATIENCE = { timeout: 40_000, interval: 30 };

async function startWithRound() {
  const scratch = scratchFolder('norv-rounds-');
  const toolLog = join(scratch, 'tools');
  const env = { ...WITH_COMMAND_LINE, FAKE_HOME: join(scratch, 'sessions'), FAKE_TOOL_LOG: toolLog };
  const daemon = await startDaemon({ env, dataDir: join(scratch, 'data') });
  const [{ agent: paula }, { agent: emil }] = [await hire(daemon, 'Paula'), await hire(daemon, 'Emil')];
  return {
    daemon,
    env,
    scratch,
    paula,
    emil,
    start: async (values: object = {}) =>
      (await daemon.api<Chat>('POST', '/api/groups', { memberIds: [paula.id, emil.id], ...values })).body.id,
    /** The logged tool calls of the agents, with their outputs. */
    outputs: (): { name: string; output: string }[] =>
      existsSync(toolLog)
        ? readFileSync(toolLog, 'utf8')
            .split('\n')
            .filter(Boolean)
            .map((line) => JSON.parse(line))
        : [],
  };
}

/** One person's view of a round, and their actions in it. */
function inRound({ api }: Caller, chatId: string) {
  const path = `/api/chats/${chatId}/messages`;
  const messages = async () => (await api<Message[]>('GET', path)).body;
  return {
    messages,
    say: async (text: string) => expect((await api('POST', path, { text })).status).toBe(200),
    message: (fits: (message: Message) => boolean) =>
      vi.waitUntil(async () => (await messages()).findLast(fits), PATIENCE),
    state: async () =>
      (await api<{ chats: Chat[] }>('GET', '/api/state')).body.chats.find(({ id }) => id === chatId)?.group,
  };
}

test('after a kill in a post a conversation answers the next message, and a work round asks to go on', async () => {
  const { daemon, env, scratch, paula, start } = await startWithRound();
  const pause = pauseAt(join(scratch, 'bremse'));
  const talk = await start();
  const work = await start({ mode: 'work', goal: 'Umziehen', leadId: paula.id });
  for (const chatId of [talk, work]) {
    const round = inRound(daemon, chatId);
    await round.say(`@Paula los\n---\n#say Erstens\n${pause.step}\n#say Zweitens`);
    await round.message(({ author, text }) => author === 'agent' && text.includes('Erstens'));
  }
  await daemon.kill('SIGKILL');
  pause.release();

  const again = await startDaemon({ env, dataDir: daemon.dataDir });
  const [talking, working] = [inRound(again, talk), inRound(again, work)];
  expect([(await talking.state())?.status, (await working.state())?.status]).toEqual(['idle', 'paused']);
  await talking.say('@Emil bist du da?\n---\n#say Bin da.');
  await talking.message(({ text, status }) => text === 'Bin da.' && status === 'done');

  const card = (await working.messages()).find((message) => message.card?.type === 'group-paused')?.card;
  expect(card).toMatchObject({ reason: 'restart', status: 'open' });
  expect((await again.api('POST', `/api/groups/${work}/resume`, {})).status).toBe(200);
  await working.message(({ agentId, status }) => agentId === paula.id && status === 'done');
  await working.say('/stopp');
  expect(again.complaints()).not.toMatch(/\[norvd\] Runde/);
});

test('a round with other people reaches only shared apps, and the one who asked decides about a call', async () => {
  const server = await startToolServer({ tools: [{ name: 'send_note', run: () => 'Gesendet' }] });
  onTestFinished(() => server.close());
  const { daemon, paula, start, outputs } = await startWithRound();
  const invite = async (name: string) => {
    const { body } = await daemon.api<{ user: { id: string }; code: { secret: string } }>(
      'POST',
      '/api/users',
      { name },
    );
    return { id: body.user.id, ...(await daemon.pair(body.code)) };
  };
  const [mia, tom] = [await invite('Mia'), await invite('Tom')];
  const connection = (
    await daemon.api<Connection>('POST', '/api/apps/connections', { name: 'Notiz', url: server.url })
  ).body;
  const path = `/api/apps/connections/${connection.id}`;
  await daemon.api('POST', `${path}/check`);
  await daemon.api('PUT', `/api/agents/${paula.id}/apps/${connection.id}`, { scope: 'all' });
  const chatId = await start({ peopleIds: [mia.id, tom.id] });
  const round = inRound(mia, chatId);

  /** Mia has Paula make a task that calls these tools. */
  const order = async (...calls: string[]) => {
    const before = outputs().length;
    const description = ['Los', ...calls.map((call) => `#tool ${call}`)].join('\n');
    const task = JSON.stringify({ title: 'Notiz', description });
    await round.say(`@Paula schick das\n---\n#tool mcp__norv__create_task ${task}\n#say Mache ich.`);
    return () => vi.waitUntil(() => outputs()[before + calls.length], PATIENCE);
  };
  const refused = await order('mcp__apps__notiz__send_note {}');
  expect(await refused()).toMatchObject({ output: expect.stringContaining('No such tool available') });

  await daemon.api('PUT', `${path}/shared`, { shared: true });
  const sent = await order('mcp__apps__notiz__send_note {}');
  const card = await round.message((message) => message.card?.type === 'approval');
  const approve = (who: Caller) => who.api('POST', `/api/messages/${card.id}/approve`, {});
  expect((await approve(tom)).status).toBe(403);
  expect((await approve(mia)).status).toBe(200);
  expect(await sent()).toMatchObject({ output: 'Gesendet' });
  expect(server.calls).toHaveLength(1);
});

test('who has left a round gets nothing from the apps of the person who stays', async () => {
  const server = await startToolServer({ tools: [{ name: 'read_mails', run: () => 'Vertraulich' }] });
  onTestFinished(() => server.close());
  const scratch = scratchFolder('norv-left-');
  const read = toolStep('mcp__apps__post__read_mails', {});
  const env = { ...WITH_COMMAND_LINE, FAKE_HOME: join(scratch, 'sessions') };
  const daemon = await startDaemon({ env, dataDir: join(scratch, 'data') });
  const { agent: paula } = await hire(daemon, 'Paula', { level: 'L3' });
  const { agent: emil } = await hire(daemon, 'Emil');
  const values = { name: 'Post', url: server.url };
  const { id: connection } = await ok<Connection>(daemon, 'POST', '/api/apps/connections', values);
  await ok(daemon, 'POST', `/api/apps/connections/${connection}/check`);
  await ok(daemon, 'PUT', `/api/agents/${paula.id}/apps/${connection}`, { scope: 'all' });

  const pause = pauseAt(join(scratch, 'bremse'));
  const order = (description: string) => ownToolStep('create_task', { title: 'Mails', description });
  // After a restart, the task carries on after `#next`.
  const slow = order(`Los\n${pause.step}\n${read}\n#next\n${read}`);
  const invite = async (name: string) => {
    const { user, code } = await ok<{ user: { id: string }; code: { secret: string } }>(
      ...([daemon, 'POST', '/api/users', { name }] as const),
    );
    return { id: user.id, ...(await daemon.pair(code)) };
  };
  const ways: [string, string, (person: Caller & { id: string }, round: string) => Promise<unknown>][] = [
    ['Mia', slow, (mia, round) => ok(mia, 'DELETE', `/api/groups/${round}/people/${mia.id}`)],
    ['Tom', slow, (tom, round) => ok(daemon, 'DELETE', `/api/groups/${round}/people/${tom.id}`)],
    ['Jan', slow, (jan) => ok(daemon, 'DELETE', `/api/users/${jan.id}`)],
    // Eva is taken out while Paula still answers, before there is a task.
    [
      'Eva',
      `${pause.step}\n${order(`Los\n${read}`)}`,
      (eva, round) => ok(daemon, 'DELETE', `/api/groups/${round}/people/${eva.id}`),
    ],
  ];
  const rounds = await Promise.all(
    ways.map(async ([name, steps, leave]) => {
      const person = await invite(name);
      const { id } = await ok<Chat>(daemon, 'POST', '/api/groups', {
        ...{ title: `Mit ${name}`, memberIds: [paula.id, emil.id], peopleIds: [person.id] },
      });
      const view = inRound(person, id);
      await view.say(`@Paula schick mir die neuesten Mails\n---\n#say Mache ich.\n${steps}`);
      await view.message(({ text }) => text.includes('Mache ich'));
      if (steps === slow) await view.message(({ card }) => card?.type === 'task');
      return { id, person, leave };
    }),
  );
  const tasks = async (caller: TestDaemon) =>
    (await ok<AppState>(caller, 'GET', '/api/state')).tasks.map(({ status }) => status);
  await expect
    .poll(async () => (await tasks(daemon)).filter((status) => status === 'running').length, PATIENCE)
    .toBe(3);
  await Promise.all(rounds.map(({ id, person, leave }) => leave(person, id)));
  pause.release();
  await daemon.kill('SIGKILL');

  const again = await startDaemon({ env, dataDir: daemon.dataDir });
  const [first] = rounds;
  // Olga herself still gets her mails there.
  const view = inRound(again, first!.id);
  await view.say(`@Paula und mir auch\n---\n${order(`Los\n${read}\n#say Fertig`)}`);
  await vi.waitUntil(() => server.calls.length > 0, PATIENCE);
  await vi.waitUntil(async () => !(await tasks(again)).includes('running'), PATIENCE);
  expect(server.calls).toHaveLength(1);
  expect((await tasks(again)).filter((status) => status === 'cancelled')).toHaveLength(3);
  for (const { id } of rounds) {
    const texts = (await inRound(again, id).messages()).map(({ text, card }) =>
      card?.type === 'group-note' ? card.text : text,
    );
    expect(texts).toContainEqual(
      expect.stringMatching(/(nicht mehr im Team|nicht mehr in der Runde|hat die Runde verlassen)\. /),
    );
  }
});

test('what a reminder has started ends with the round of the person who asked for it', async () => {
  const server = await startToolServer({ tools: [{ name: 'read_mails', run: () => 'Vertraulich' }] });
  onTestFinished(() => server.close());
  const installation = new Installation();
  const pause = installation.pause('bremse');
  const read = toolStep('mcp__apps__post__read_mails', {});
  const task = ownToolStep('create_task', { title: 'Mails', description: `Los\n${pause.step}\n${read}` });
  const scenes = join(installation.root, 'scenes.json');
  const again = promiseStep('Mails morgen', installation.now(86_400_000));
  writeFileSync(
    scenes,
    JSON.stringify([
      { system: 'Paula', prompt: 'Mails für Mia', runs: [[task, again, '#say Ich sehe nach.']] },
    ]),
  );
  const daemon = await installation.start({ env: { FAKE_SCENES: scenes } });
  const { agent: paula } = await hire(daemon, 'Paula', { level: 'L3' });
  const { agent: emil } = await hire(daemon, 'Emil');
  const { id: connection } = await ok<Connection>(daemon, 'POST', '/api/apps/connections', {
    ...{ name: 'Post', url: server.url },
  });
  await ok(daemon, 'POST', `/api/apps/connections/${connection}/check`);
  await ok(daemon, 'PUT', `/api/agents/${paula.id}/apps/${connection}`, { scope: 'all' });
  const mia = (await invite(daemon, 'Mia')).at(daemon);
  const [miaId = ''] = installation.column("SELECT id FROM users WHERE name = 'Mia'");
  const { id: round } = await ok<Chat>(daemon, 'POST', '/api/groups', {
    ...{ title: 'Umzug', memberIds: [paula.id, emil.id], peopleIds: [miaId] },
  });
  const [hers, olgas] = [inRound(mia, round), inRound(daemon, round)];
  const soon = promiseStep('Mails für Mia', installation.now(5000));
  await hers.say(`@Paula denk an meine Mails\n---\n${soon}\n#say Mache ich.`);
  await hers.message(({ text }) => text === 'Mache ich.');
  await olgas.say('@Emil bist du da?\n---\n#say Bin da.');
  await hers.message(({ text }) => text === 'Ich sehe nach.');
  const states = () =>
    installation.column(
      "SELECT status FROM tasks UNION ALL SELECT status FROM commitments WHERE text = 'Mails morgen'",
    );
  await expect.poll(states, PATIENCE).toEqual(['running', 'open']);
  await ok(mia, 'DELETE', `/api/groups/${round}/people/${miaId}`);
  pause.release();
  expect(states()).toEqual(['cancelled', 'cancelled']);
  await installation.expectAtRest();
  expect(server.calls).toEqual([]);
});
