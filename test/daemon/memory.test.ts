/** The long-term memory of a running daemon. */

import { appendFileSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { MemoryEntry, MemoryHit } from '@norv/shared/records/memory';
import type { Message } from '@norv/shared/records/message';
import { expect, test, vi } from 'vitest';
import { openDb } from '../../server/src/db/open.ts';
import { id } from '../../server/src/db/store/core.ts';
import { readText } from '../../server/src/db/text-files.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { type Caller, startDaemon } from './start.ts';

const PATIENCE = { timeout: 40_000, interval: 30 };

async function find({ api }: Caller, question: string): Promise<string[]> {
  const { body } = await api<MemoryHit[]>('GET', `/api/memory/search?q=${encodeURIComponent(question)}`);
  return body.map(({ heading, text }) => `${heading}: ${text}`);
}

async function say({ api }: Caller, chatId: string, text: string): Promise<void> {
  const path = `/api/chats/${chatId}/messages`;
  const { body } = await api<Message>('POST', path, { text });
  await vi.waitUntil(async () => {
    const messages = (await api<Message[]>('GET', path)).body;
    // Finds the question in the chat, so that only replies after it count. An earlier answer of
    // the agent would otherwise end the wait too soon.
    const asked = messages.findIndex((message) => message.id === body.id || message.text === text);
    return messages.slice(asked + 1).some(({ author, status }) => author === 'agent' && status === 'done');
  }, PATIENCE);
}

test('each person finds only memories that they may see, and nobody finds deleted ones', async () => {
  const dataDir = scratchFolder('norv-memory-');
  const daemon = await startDaemon({ dataDir });
  const { agent } = (
    await daemon.api<{ agent: Agent }>('POST', '/api/agents', { name: 'Ada', role: 'Hilft', level: 'L1' })
  ).body;
  const invitation = (
    await daemon.api<{ code: { secret: string }; user: { id: string } }>('POST', '/api/users', {
      name: 'Mia',
    })
  ).body;
  const mia = await daemon.pair(invitation.code);
  // Looks up the direct chat with Ada in the state that the caller gets, so the owner and Mia each
  // find their own.
  const chatWith = async (caller: Caller) =>
    (await caller.api<{ chats: Chat[] }>('GET', '/api/state')).body.chats.find(
      ({ type, agentId }) => type === 'direct' && agentId === agent.id,
    )!.id;
  const [ownChat, miasChat] = [await chatWith(daemon), await chatWith(mia)];
  const round = (
    await daemon.api<Chat>('POST', '/api/groups', { memberIds: [agent.id], peopleIds: [invitation.user.id] })
  ).body.id;
  // All texts share the word „Zahnarzttermin“ and differ in one phrase that tells their origin, so
  // a single search shows whose memories a person can reach.
  await say(daemon, ownChat, 'Der Zahnarzttermin der Besitzerin steht im Kalender');
  await say(mia, miasChat, 'Der Zahnarzttermin von Mia steht im Kalender');
  await say(mia, round, '@Ada Der Zahnarzttermin der Runde steht im Kalender');
  // Both save the same text. As each of them has one fact afterwards, the two are kept apart and
  // not merged or shared.
  for (const caller of [daemon, mia])
    await caller.api('POST', '/api/memory/facts', { text: 'Zahnarzttermin am Montag' });

  const words = async (caller: Caller) => {
    const found = (await find(caller, 'Zahnarzttermin')).join('\n');
    // Returns the phrases in the fixed sequence of this list, so the ranking of the hits does not
    // matter to the comparisons.
    return ['Besitzerin', 'von Mia', 'der Runde', 'am Montag'].filter((word) => found.includes(word));
  };
  // The search may lag behind the messages, so the test polls until the owner finds everything.
  // The later checks do not poll: what a person may no longer see has to be gone with the answer
  // to the request.
  await expect.poll(() => words(daemon), PATIENCE).toEqual(['Besitzerin', 'der Runde', 'am Montag']);
  expect(await words(mia)).toEqual(['von Mia', 'der Runde', 'am Montag']);
  for (const caller of [daemon, mia]) {
    expect((await caller.api<MemoryEntry[]>('GET', '/api/memory/facts')).body).toHaveLength(1);
  }

  await daemon.api('DELETE', `/api/groups/${round}/people/${invitation.user.id}`);
  expect(await words(mia)).toEqual(['von Mia', 'am Montag']);
  expect((await mia.api('DELETE', `/api/chats/${miasChat}`)).status).toBe(200);
  expect(await words(mia)).toEqual(['am Montag']);
  // The setting concerns the agent, so the owner loses the hits from the direct chat and from the
  // round together. The fact belongs to no chat and stays.
  expect((await daemon.api('PATCH', `/api/agents/${agent.id}`, { incognito: true })).status).toBe(200);
  expect(await words(daemon)).toEqual(['am Montag']);
  await daemon.kill('SIGKILL');
  // A start after a kill may not bring the hidden or deleted memories back into the search.
  expect(await words(await startDaemon({ dataDir }))).toEqual(['am Montag']);
});

test('facts outlive a lost database', async () => {
  const dataDir = scratchFolder('norv-memory-');
  const daemon = await startDaemon({ dataDir });
  const add = async (text: string) =>
    (await daemon.api<MemoryEntry>('POST', '/api/memory/facts', { text })).body.id;
  const old = await add('Das Büro ist in Köln.');
  // The correction does not delete the old fact. Both stay linked, which the chain at the end
  // relies on.
  await daemon.api('POST', `/api/memory/facts/${old}/mark-wrong`, { text: 'Das Büro ist in Bonn.' });
  await add('Das Büro hat einen Garten.');
  expect(await daemon.kill()).toBe(0);

  renameSync(join(dataDir, 'norv.db'), join(dataDir, 'verloren.db'));
  // These files belong to the database that was just moved away and may not lie beside a new one.
  // `force` accepts that they are missing, as after a proper end.
  for (const end of ['-wal', '-shm']) rmSync(join(dataDir, `norv.db${end}`), { force: true });
  const file = join(dataDir, 'memory', 'facts.jsonl');
  const [line = ''] = readFileSync(file, 'utf8').split('\n');
  // Adds two damaged entries: a JSON object that breaks off, and a copy of the first fact with a
  // word in place of a date. The next start has to pass over both and still read the lines before
  // them.
  appendFileSync(
    file,
    `{"id":\n${JSON.stringify({ ...JSON.parse(line), id: 'fct_x', validFrom: 'gestern' })}\n`,
  );

  const next = await startDaemon({ dataDir });
  // The search returns the current facts only: the office in Bonn and the garden, but not the
  // replaced one in Köln.
  expect((await find(next, 'Büro')).sort()).toEqual([
    expect.stringContaining('Das Büro hat einen Garten.'),
    expect.stringContaining('Das Büro ist in Bonn.'),
  ]);
  const { body } = await next.api<{ chain: MemoryEntry[] }>('GET', `/api/memory/facts/${old}`);
  expect(body.chain.map(({ text }) => text)).toEqual(['Das Büro ist in Köln.', 'Das Büro ist in Bonn.']);
  // Three entries, namely Köln, Bonn and the garden. A fourth would be the damaged copy `fct_x`.
  expect((await next.api<MemoryEntry[]>('GET', '/api/memory/facts?old=1')).body).toHaveLength(3);
});

test('a deleted fact does not come back after a kill', async () => {
  const dataDir = scratchFolder('norv-memory-');
  const file = join(dataDir, 'memory', 'facts.jsonl');
  const first = await startDaemon({ dataDir });
  const { id: factId } = (
    await first.api<MemoryEntry>('POST', '/api/memory/facts', { text: 'Ida hat Schulden.' })
  ).body;
  // The fact has to be in the file before it is deleted. Otherwise the test would pass without
  // there being anything that could come back.
  await expect.poll(() => readText(file), PATIENCE).toContain('Schulden');
  expect((await first.api('DELETE', `/api/memory/facts/${factId}`)).status).toBe(200);
  // Follows directly on the answer to the deletion, so whatever that answer promised must already
  // be stored.
  await first.kill('SIGKILL');

  const second = await startDaemon({ dataDir });
  expect((await second.api('GET', '/api/memory/facts?old=1')).body).toEqual([]);
  await expect.poll(() => readText(file), PATIENCE).toBe('');
});

test('the archive can be rebuilt while the daemon answers, also across a kill', async () => {
  const dataDir = scratchFolder('norv-memory-');
  const first = await startDaemon({ dataDir });
  const { agent } = (
    await first.api<{ agent: Agent }>('POST', '/api/agents', { name: 'Ada', role: 'Hilft', level: 'L1' })
  ).body;
  const { chats } = (await first.api<{ chats: Chat[] }>('GET', '/api/state')).body;
  const chat = chats.find(({ agentId }) => agentId === agent.id)!;
  // Ends the daemon so that the test can write to the database by itself. The messages then get in
  // without passing through a running daemon.
  await first.kill();
  const db = openDb(join(dataDir, 'norv.db'));
  const insert = db.prepare(
    "INSERT INTO messages (id, chat_id, author, agent_id, text, status, created) VALUES (?, ?, 'agent', ?, ?, 'done', ?)",
  );
  // One transaction for all 2000 rows, which saves a commit per row. `transaction` only returns a
  // function, and the empty brackets at the end run it.
  db.transaction(() => {
    for (let number = 0; number < 2000; number++) {
      const text =
        `Beleg b${number} ist geprüft und abgelegt, zwei weitere fehlen noch bis zum Monatsende. `.repeat(3);
      // The times lie one second apart: number 0 is at midnight UTC and number 1999 is 33 minutes
      // and 19 seconds later.
      insert.run(
        id('msg'),
        chat.id,
        agent.id,
        text,
        new Date(Date.UTC(2026, 0, 1) + number * 1000).toISOString(),
      );
    }
  })();
  db.close();

  const daemon = await startDaemon({ dataDir });
  // Not awaited, because the test searches during the rebuild. The kill may cut the connection,
  // and without the `catch` that would be an unhandled rejection.
  const rebuilding = daemon.api('POST', '/api/memory/rebuild', {}).catch(() => null);
  // A hit for an early message shows that the rebuild has begun, so the kill can fall into the
  // middle of it.
  await expect.poll(async () => (await find(daemon, 'b100')).length, PATIENCE).toBeGreaterThan(0);
  await daemon.kill('SIGKILL');
  await rebuilding;

  // Nobody asks for the rebuild again. The new daemon has to finish it by itself, as its log then
  // tells.
  const next = await startDaemon({ dataDir });
  const started = performance.now();
  let slowest = 0;
  // Keeps the longest time that a simple request had to wait. It runs before each look at the log,
  // so there is at least one measurement.
  const measure = async () => {
    const begun = performance.now();
    await next.api('GET', '/api/health');
    slowest = Math.max(slowest, performance.now() - begun);
  };
  await vi.waitUntil(async () => {
    await measure();
    return next.log().includes('rückwirkend ins Archiv übernommen');
  }, PATIENCE);
  const rebuilt = performance.now() - started;
  // The message with the highest number comes last in time, so finding it shows that the rebuild
  // reached the end.
  expect((await find(next, 'b1999'))[0]).toContain('b1999');
  // On a busy machine both times grow. A rebuild in one go would hold up an answer for nearly all of it.
  expect(slowest).toBeLessThan(rebuilt / 5);
});
