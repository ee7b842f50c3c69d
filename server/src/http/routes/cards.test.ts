/*
 * Covers the life of cards and messages over HTTP: approvals, project proposals, reactions, the
 * inbox, stored permissions and the approval log. Most tests put a card into the store as an agent
 * would, then let several people act on it and compare the answers with what was stored, sent to
 * sockets or exported. Mia and Tom are people besides the owner, which is how the tests tell apart
 * what belongs to whom. Some tests replace a method of the engine to control timing or to avoid
 * real folders.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { ServerEventOf } from '@norv/shared/events';
import type { Card, CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { ApprovalLogPage } from '@norv/shared/records/rules';
import { expect, test } from 'vitest';
import { sha256Hex } from '#base/sha256.ts';
import { berlinDay, preciseClockText } from '#base/time/berlin-time.ts';
import type { Store } from '#db/store/index.ts';
import { testAgent, testProject, testRound, testTask } from '#db/store/testing.ts';
import { approvalFilesKey } from '#services/approval/policy/planned-files.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';

/**
 * Serves both as the tool of the approvals and as a key of a stored permission.
 */
const TOOL = 'mcp__apps__notion__create_page';

/** Posts an approval card of the agent. */
function ask(
  store: Store,
  chatId: string,
  agentId: string,
  values: Partial<CardOf<'approval'>> = {},
): Message {
  // Shared by the approval record and its card, so that the two can't disagree.
  const approval = { tool: TOOL, input: { title: 'Plan' }, effect: 'modify-external', taskId: null } as const;
  // The record comes first because the card has to carry its ID. The message doesn't exist yet, so
  // the link back to it follows below.
  const approvalId = store.createApproval({ ...approval, runId: null, agentId, chatId });
  const message = store.addMessage({
    chatId,
    author: 'agent',
    agentId,
    card: {
      type: 'approval',
      ...approval,
      approvalId,
      title: 'Seite anlegen',
      preview: { kind: 'text', text: '' },
      reason: '',
      status: 'open',
      ...values,
    },
  });
  // Completes the link in the other direction, from the approval to the message that shows it.
  store.setApprovalMessage(approvalId, message.id);
  return message;
}

test('only the first of two decisions on a card counts, and every open page shows it', async () => {
  const { engine, owner, machine } = await startWithPeople();
  const { agent, chat } = testAgent(engine.store);
  const { id } = ask(engine.store, chat.id, agent.id);
  const decisions: unknown[] = [];
  // Waits like an agent would, and starts before the decisions. Each time the wait ends with a
  // decision, it is recorded, so the length of the list shows how many got through.
  void engine.tasks.awaitCard(id, new AbortController().signal).then((decision) => decisions.push(decision));
  // Both sockets are open before the decisions, or they could miss the event.
  const sockets = [await owner.socket(), await machine.socket()];

  // The requests run at the same time, so either may win. The assertions therefore name no winner
  // and only require one 200 and one 409.
  const answers = await Promise.all([
    owner.api('POST', `/api/messages/${id}/approve`, { input: { title: 'Neuer Plan' } }),
    machine.api('POST', `/api/messages/${id}/reject`, { rationale: 'lieber nicht' }),
  ]);
  expect(answers.map(({ status }) => status).sort()).toEqual([200, 409]);
  const decided = answers.find(({ status }) => status === 200)?.body;
  expect(decisions).toHaveLength(1);
  for (const socket of sockets) {
    const event = await socket.next<ServerEventOf<'message.updated'> & { type: string }>(
      ({ type }) => type === 'message.updated',
    );
    // Both pages must show the same message that the winner got as the answer, including the page
    // of the person who lost.
    expect(event.message).toEqual(decided);
  }
});

test('a mail does not go out with the old version of a file that the person has just corrected on a laptop', async () => {
  const { engine, owner } = await startWithPeople();
  const { agent, chat } = testAgent(engine.store);
  const { id, card } = ask(engine.store, chat.id, agent.id);
  const anchor = engine.daemonOptions.dataDir;
  const path = join(anchor, 'angebot.txt');
  // These five characters match the size and the hash stored below, so at first the file is
  // exactly the one that the card showed.
  writeFileSync(path, '2.000');
  const file = { field: 'attachments', value: path, path, anchor, name: 'angebot.txt', size: 5 };
  const { approvalId } = card as CardOf<'approval'>;
  const files = [{ ...file, mime: 'text/plain', sha256: sha256Hex('2.000') }];
  // Stores the planned files under the key of this approval, which is where the approval looks for
  // them.
  engine.store.writeSetting(approvalFilesKey(approvalId), JSON.stringify(files));
  // Twice as long as the 50 ms that the wish below allows, so the first attempt runs out of time
  // while it waits for the files.
  let waitMs = 100;
  // Stands in for fetching the latest files from other computers. Only the second attempt, with no
  // wait, brings the corrected text.
  engine.mirror.beforeSending = async (paths) => {
    await wait(waitMs);
    if (waitMs === 0) for (const path of paths) writeFileSync(path, '2.500');
  };
  // The person can change their mind once the time of an attempt is over.
  const wish = { id: 'wsh_1', until: Date.now() + 50, age: 0 };
  // The time is checked after the wait, so this ends with 412 and decides nothing. The card stays
  // open for the second attempt.
  expect((await owner.api('POST', `/api/messages/${id}/approve`, { wish })).status).toBe(412);
  waitMs = 0;
  // The file now holds '2.500' and no longer matches the stored hash of '2.000'. The person
  // approved something else, so the mail is refused.
  expect(await owner.api('POST', `/api/messages/${id}/approve`, {})).toMatchObject({
    status: 409,
    body: { error: expect.stringContaining('So geht sie nicht raus.') },
  });
});

test('only the owner can make a folder of their own Mac a project', async () => {
  const { engine, owner, mia } = await startWithPeople();
  const created: object[] = [];
  // Records only the two values that matter here and returns a stored project, so that the
  // decision can finish without touching a real folder.
  engine.projects.create = ({ parentId, macFolder }) => {
    created.push({ parentId, macFolder });
    return engine.store.project(testProject(engine.store, `prj_${created.length}`))!;
  };
  const { agent } = testAgent(engine.store);
  // By default the proposal has no parent, which is the case in which its folder would become the
  // project.
  const propose = (chatId: string, macFolder: string | null, parentId: string | null = null) => {
    const card: Card = {
      type: 'project-proposal',
      agentId: agent.id,
      name: 'Fotos',
      goal: '',
      parentId,
      lead: null,
      members: [],
      briefing: '',
      kickoff: '',
      rationale: '',
      macFolder,
      status: 'open',
    };
    return engine.store.addMessage({ chatId, author: 'agent', agentId: agent.id, card }).id;
  };
  const mias = engine.store.newChat(agent.id, null, mia.id).id;
  const decide = async (person: typeof mia, id: string, body: object) =>
    (await person.api('POST', `/api/messages/${id}/project`, body)).status;

  // Used for several decisions in a row, which works because a refused decision leaves the card
  // open.
  const folder = propose(mias, '~/Pictures');
  expect(await decide(mia, folder, { decision: 'create' })).toBe(403);
  // An empty parent is no parent, so it doesn't get around the rule for the owner.
  expect(await decide(mia, folder, { parentId: '' })).toBe(403);
  // The card itself names a parent, which would make it harmless, but the decision removes that
  // parent. The rule has to look at the result of both.
  expect(await decide(mia, propose(mias, '~/Pictures', 'prj_0'), { parentId: null })).toBe(403);
  // The kickoff is sent in the person's name, so it never loses its end.
  expect(await decide(mia, propose(mias, null), { kickoff: 'x'.repeat(2001) })).toBe(400);
  // None of the four refusals may have created a project on the way.
  expect(created).toEqual([]);

  // Rejecting uses no folder, so Mia may do it.
  expect(await decide(mia, propose(mias, '~/Pictures'), { decision: 'reject' })).toBe(200);
  // With a parent the folder of the card is not used, so this is allowed to her, and macFolder
  // arrives as null below.
  expect(await decide(mia, folder, { parentId: 'prj_0' })).toBe(200);
  expect(await decide(mia, propose(mias, null), {})).toBe(200);
  expect(created).toEqual([
    { parentId: 'prj_0', macFolder: null },
    { parentId: null, macFolder: null },
  ]);
  // The owner may, but a project's folder has to lie deeper.
  const { id: olgas } = engine.store.newChat(agent.id, null, owner.id);
  // 400, not 403: the owner passes the check of the person and fails only at the place of the
  // folder.
  expect(await decide(owner, propose(olgas, '~/Pictures'), {})).toBe(400);
});

test('a second reaction with the same emoji removes the first', async () => {
  const { engine, owner, mia } = await startWithPeople();
  const { store } = engine;
  const round = testRound(store, owner.id, [mia.id]);
  const { id } = store.addMessage({ chatId: round, author: 'human', text: 'Hallo' });
  // Reacts to the first message unless another one is given.
  const react = (person: typeof mia, emoji: string, message = id) =>
    person.api<Message>('POST', `/api/messages/${message}/reactions`, { emoji });

  // The spaces are trimmed. This emoji consists of two code points, the hand and the skin tone,
  // and still counts as one.
  expect((await react(mia, ' 👍🏽 ')).body.reactions).toEqual({ '👍🏽': [mia.id] });
  // People are listed in the order in which they reacted.
  expect((await react(owner, '👍🏽')).body.reactions).toEqual({ '👍🏽': [mia.id, owner.id] });
  await react(mia, '👍🏽');
  // When the last person takes their reaction back, the whole field disappears and no empty object
  // is left.
  expect((await react(owner, '👍🏽')).body).not.toHaveProperty('reactions');
  for (const text of ['ab', '👍👍', '']) {
    expect(await react(mia, text)).toMatchObject({ status: 400, body: { error: 'Nur ein Emoji' } });
  }

  // Fills the message with the 20 different emoji from U+1F600 to U+1F613, which is exactly the
  // maximum.
  for (let i = 0; i < 20; i++) await react(mia, String.fromCodePoint(0x1f600 + i));
  // The rocket would be the 21st kind, while the next emoji is U+1F600, which is already there.
  // Joining an existing reaction stays possible at the limit.
  expect((await react(owner, '🚀')).status).toBe(400);
  expect((await react(owner, '😀')).status).toBe(200);

  // A message that is still being written takes no reactions yet.
  const growing = store.addMessage({ chatId: round, author: 'agent', status: 'streaming' });
  expect((await react(mia, '👍', growing.id)).status).toBe(409);
});

test('the inbox contains only the cards that wait for this person', async () => {
  const { engine, owner, mia, tom } = await startWithPeople();
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  const round = testRound(store, owner.id, [mia.id, tom.id], [agent.id]);
  // The task was requested by Mia, which decides for whom a card of this task is meant, although
  // all three people are in the round.
  const taskId = testTask(store, agent.id, round, { requestedBy: mia.id });
  const own = ask(store, chat.id, agent.id);
  const mias = ask(store, round, agent.id, { taskId });
  const inbox = async (person: typeof mia) =>
    (await person.api<Message[]>('GET', '/api/needs-you')).body.map(({ id }) => id);
  expect(await inbox(owner)).toEqual([own.id]);
  expect(await inbox(mia)).toEqual([mias.id]);
  // Tom is a member of the round and could see the card there, but it doesn't wait for him.
  expect(await inbox(tom)).toEqual([]);
});

test('people can see and withdraw only shared permissions and their own', async () => {
  const { engine, owner, mia, tom } = await startWithPeople();
  const { store } = engine;
  const { agent } = testAgent(store);
  // A key that begins with a person's ID belongs to that person alone.
  const miasKey = `@${mia.id}|${TOOL}`;
  for (const key of ['Bash|cwd:/x', TOOL, miasKey]) store.addGrant(agent.id, key, 'Darf das');
  const path = `/api/agents/${agent.id}/grants`;
  const keys = async (person: typeof mia) =>
    (await person.api<{ key: string }[]>('GET', path)).body.map(({ key }) => key);

  // The tool key without a person counts as the owner's, because Mia doesn't get it below. The
  // Bash key is shared by everybody.
  expect(await keys(owner)).toEqual(['Bash|cwd:/x', TOOL]);
  expect(await keys(mia)).toEqual(['Bash|cwd:/x', miasKey]);
  expect((await mia.api('GET', '/api/rules/overview')).body).toMatchObject({
    grants: [
      { key: 'Bash|cwd:/x', agentName: 'Ada', shared: true },
      { key: miasKey, shared: false },
    ],
    owner: false,
  });
  // Tom gets 404 for both keys, the same as for a permission that doesn't exist. Even the owner
  // can't withdraw Mia's below.
  for (const key of [TOOL, miasKey]) expect((await tom.api('DELETE', path, { key })).status).toBe(404);
  expect((await owner.api('DELETE', path, { key: miasKey })).status).toBe(404);
  expect((await mia.api('DELETE', path, { key: miasKey })).body).toEqual({ ok: true });
  expect(await keys(mia)).toEqual(['Bash|cwd:/x']);
});

test('the approval log names who decided, in pages or as a CSV file without formulas', async () => {
  const { engine, owner, mia } = await startWithPeople();
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  const log = async (person: typeof mia, query = '') =>
    (await person.api<ApprovalLogPage>('GET', `/api/approvals/log${query}`)).body;

  // The title contains all that is difficult in a CSV file: a leading equals sign, the separator
  // and quotes.
  const { id } = ask(store, chat.id, agent.id, { title: '=1+1; "x"' });
  await owner.api('POST', `/api/messages/${id}/reject`, { rationale: 'erste\nzweite' });
  const mias = store.newChat(agent.id, null, mia.id).id;
  await mia.api('POST', `/api/messages/${ask(store, mias, agent.id).id}/approve`, {});
  const values = { runId: null, taskId: null, agentId: agent.id, tool: 'WebFetch', input: {} } as const;
  // The third entry is decided by a rule, not by a person, so its label names the target of the
  // rule.
  store.logRuleApproval({ ...values, effect: 'read', chatId: chat.id, ruleId: 'rul_1', targets: 'firma.de' });

  // The newest entry comes first. The owner sees that Mia decided, but full is false for her
  // entry, while her own log below has it as true.
  expect(await log(owner)).toMatchObject({
    rows: [
      { decidedByLabel: 'Regel: firma.de', full: true },
      { decidedByLabel: 'Mia', full: false, agentName: 'Ada' },
      { decidedByLabel: 'Besitzer', title: '=1+1; "x"' },
    ],
    total: 3,
    offset: 0,
    limit: 50,
  });
  expect((await log(mia)).rows).toMatchObject([{ decidedByLabel: 'Mia', full: true }]);
  // Values out of range are corrected, not refused: 500 becomes the maximum of 200, and -3 becomes
  // 0.
  expect(await log(owner, '?limit=500&offset=-3&status=rejected')).toMatchObject({
    total: 1,
    offset: 0,
    limit: 200,
  });
  // With the newest row first, the first date is the end and the third is the start. Taking both
  // from the rows keeps the test correct if midnight in Berlin falls between the entries.
  const [to, , from] = (await log(owner)).rows.map(({ created }) => berlinDay(new Date(created)));
  // The total counts all matches, not just the single row of this page.
  expect((await log(owner, `?from=${from}&to=${to}&limit=1`)).total).toBe(3);
  expect((await log(owner, '?to=2024-05-01')).total).toBe(0);
  expect(await log(owner, '?status=open')).toEqual({ error: 'status: approved, rejected oder expired' });

  const file = await fetch(`${engine.daemonOptions.selfUrl}/api/approvals/log?format=csv&limit=1`);
  expect(file.headers.get('content-disposition')).toBe('attachment; filename="freigaben-protokoll.csv"');
  // Decoded by hand, because text() of a response would drop the byte order mark that the next
  // assertion needs.
  const text = Buffer.from(await file.arrayBuffer()).toString();
  expect(text.startsWith('\uFEFFErstellt;Entschieden;Norvd;')).toBe(true);
  // The apostrophe keeps a spreadsheet from calculating the title. Quotes are doubled, and the
  // line break of the rationale stays inside its quoted field.
  expect(text).toContain(
    `;"'=1+1; ""x""";"Extern ändern";abgelehnt;Besitzer;"erste\nzweite";;${chat.id}\r\n`,
  );
  // People read these times in a spreadsheet, which knows no time zones.
  const created = new Date((await log(owner)).rows[0]?.created ?? '');
  expect(text).toContain(`\r\n${berlinDay(created)} ${preciseClockText(created)};`);
  // The header, three rows and the empty rest after the last line break. The rationale contains
  // only \n and splits nothing, and limit=1 has no effect on the file, or there would be only
  // three parts.
  expect(text.split('\r\n')).toHaveLength(5);
});
