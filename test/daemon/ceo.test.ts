/*
 * Runs the daemon against a data folder that is older than its CEO, and then against a team that
 * the CEO proposes. The first test fills the database through the store before any daemon runs,
 * then follows the owner and a paired member through a start, a hand-off and a restart. The second
 * sends a proposal into a chat, accepts its card and reads the resulting files, then compares the
 * prompts of two later turns.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Chat } from '@norv/shared/records/chat';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { AppState } from '@norv/shared/records/state';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { openDb } from '../../server/src/db/open.ts';
import { Store } from '../../server/src/db/store/index.ts';
import { putMessage, testAgent } from '../../server/src/db/store/testing.ts';
import { ownToolStep } from '../fakes/steps.ts';
import { answered, expectAnswer, Installation, messagesOf, script } from './installation.ts';
import { ok } from './requests.ts';

test('a data folder without a CEO gets one that has the old messages and that a member can reach', async () => {
  const installation = new Installation();
  // The store opens its database here before a daemon has run on this installation, so the test
  // makes the folder first.
  mkdirSync(installation.dataDir);
  const store = new Store(openDb(installation.database));
  store.bootstrap();
  const member = store.addUser('Mia');
  const { agent } = testAgent(store, { name: 'Ada' });
  const withAda = store.chatForAgent(agent.id, member)!;
  const reception = store.norvChat(null, OWNER_ID)!;
  putMessage(store, reception.id, { author: 'human', text: 'Von früher' });
  store.db.close();

  const daemon = await installation.start();
  const { agents, chats } = await ok<AppState>(daemon, 'GET', '/api/state');
  expect(agents.map(({ name }) => name).sort()).toEqual(['Ada', 'CEO']);
  // An array in toMatchObject must also have the same length, so the CEO has exactly one chat
  // here, and it is the reception chat from before the start.
  expect(chats.filter(({ agentId }) => agentId === CEO_ID)).toMatchObject([{ id: reception.id }]);
  // Kept whole for the comparison after the member's hand-off, which must not add or change a
  // message in the owner's chat.
  const owners = await messagesOf(daemon, reception.id);
  expect(owners[0]).toMatchObject({ text: 'Von früher' });

  const code = await ok<PairingCode>(daemon, 'POST', `/api/users/${member}/pairing-code`, {});
  const mia = await daemon.pair({ secret: code.secret });
  const handOff = '#tool mcp__norv__hand_off {"to":"Norvd","reason":"Nicht mein Fach"}';
  await ok(
    mia,
    'POST',
    `/api/chats/${withAda.id}/messages`,
    script('Wer macht Steuern?', handOff, '#say Gut'),
  );
  // Asked with Mia's own connection, so this is the chat that her state lists. The hand-off from
  // Ada's chat has to be answered there.
  const hers = (await ok<AppState>(mia, 'GET', '/api/state')).chats.find(({ type }) => type === 'norv');
  await answered(mia, hers?.id ?? '', 'Gut');
  expect(await messagesOf(daemon, reception.id)).toEqual(owners);

  const log = () =>
    execFileSync('git', ['log', '--format=%an: %s'], { cwd: installation.dataDir, encoding: 'utf8' });
  await daemon.kill();
  const before = log();
  // The newest commit comes first in the log, and the pattern has no m flag, so the CEO's creation
  // must be the last commit even after the pairing and the messages. The second start must then
  // leave the log as it is, without creating a CEO again.
  expect(before).toMatch(/^Norvd: CEO angelegt\n/);
  await installation.start();
  expect(log()).toBe(before);
});

test("an accepted team has its departments and leads, and the CEO's prompt lists them", async () => {
  const installation = new Installation();
  const FAKE_LOG = join(installation.root, 'starts');
  const daemon = await installation.start({ env: { FAKE_LOG } });
  const chat = await ok<Chat>(daemon, 'POST', '/api/ceo/chats');
  // The key "b" only links agents to a department within the proposal. The files below use an id
  // that follows the name instead, so "Büro" becomes "buero".
  const team = {
    agents: [
      { name: 'Ada', role: 'Leitet', department: 'b', leads: true },
      { name: 'Ben', role: 'Bucht', department: 'b' },
    ],
    departments: [{ key: 'b', name: 'Büro' }],
  };
  await expectAnswer(daemon, chat.id, 'Vorschlag', ownToolStep('propose_agents', team));
  const card = (await messagesOf(daemon, chat.id)).find((message) => message.card);
  await ok(daemon, 'POST', `/api/messages/${card?.id}/accept-team`, {});

  const read = (path: string) => readFileSync(join(installation.dataDir, path), 'utf8');
  expect(read('departments.yaml')).toMatch(/- id: buero\n {2}name: Büro\n {2}symbol: folder\n {2}lead: agt_/);
  for (const slug of ['ada', 'ben']) expect(read(`agents/${slug}/AGENT.md`)).toContain('department: buero');

  const hashes: string[] = [];
  for (const words of ['Eins', 'Zwei']) {
    await expectAnswer(daemon, chat.id, words);
    await installation.expectAtRest();
    hashes.push(...installation.column('SELECT system_hash FROM chats WHERE id = ?', chat.id));
  }
  // Comparing the second entry with hashes[0] demands the same system prompt in both turns. The
  // pattern excludes an empty first hash, and the array's length fixes one row for each turn.
  expect(hashes).toEqual([expect.stringMatching(/\w+/), hashes[0]]);
  const lastTurn = readFileSync(FAKE_LOG, 'utf8')
    .split('\n')
    .findLast((line) => line.includes('Abteilungen (id: Name):'));
  // The doubled backslash stands for a literal backslash and an n: the log keeps a prompt's line
  // breaks escaped, so the whole list is found within one line.
  expect(lastTurn).toContain('Abteilungen (id: Name):\\n- buero: Büro (Leitung: Ada)');
});
