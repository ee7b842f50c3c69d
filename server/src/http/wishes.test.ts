/*
 * Sends wishes to a test daemon, mostly over its HTTP routes, and checks what the first attempt,
 * its repeats and late arrivals each do. A wish here is a mark with an id, a deadline and an age
 * that is spread into the request body. Sending the same object twice plays a repeat, while a new
 * call of the `wish` helper plays a new decision. Time is simulated by shifting `until`, `age` or
 * the start of a post, so no test waits for hours. Each test starts an engine of its own, and only
 * the id counter is shared.
 */
import type { AgentProposal } from '@norv/shared/records/agent';
import type { Card, CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { WishMark } from '@norv/shared/wishes';
import { expect, test, vi } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { testAgent, testRound, testTask } from '#db/store/testing.ts';
import { whenIdle } from '#engine/chats/queue.ts';
import { testEngine } from '#engine/testing.ts';
import { heldRuntime } from '#engine/turn/testing.ts';
import { saveLivePage } from '#services/live/testing.ts';
import { startWithPeople } from '../../../test/fakes/people.ts';
import { Wishes } from './wishes.ts';

const HOUR = 3_600_000;

let ids = 0;
/**
 * Each call takes the next id, so a result must be kept in a variable to be repeated. By default
 * the attempt has five seconds left and was wanted just now. `more` is spread last and replaces
 * these values.
 */
const wish = (more: Partial<WishMark> = {}): { wish: WishMark } => ({
  wish: { id: `wish-${++ids}`, until: Date.now() + 5000, age: 0, ...more },
});

test('a repeated decision gets the first answer, and one that was held up changes nothing', async () => {
  const { engine, owner } = await startWithPeople();
  const { chat } = testAgent(engine.store);
  const card: CardOf<'question'> = {
    type: 'question',
    taskId: null,
    question: 'Wann?',
    options: [],
    freeText: true,
    status: 'open',
  };
  // Each call stores another open question, so one test can decide several cards independently.
  const add = () => engine.store.addMessage({ chatId: chat.id, author: 'agent', text: '', card });
  const answer = ({ id }: Message, body: object) =>
    owner.api<{ now?: number; error?: string }>('POST', `/api/messages/${id}/answer`, body);

  const question = add();
  // `wish()` is called once here, so both requests below carry the same id, and the second is
  // answered from the stored message.
  const monday = { answer: 'Montag', ...wish() };
  const { status, body } = await answer(question, monday);
  expect(status).toBe(200);
  expect(await answer(question, monday)).toMatchObject({ status, body });
  // The same words under a new id are a new decision. The card is no longer open, so the route
  // refuses it with 409.
  expect((await answer(question, { answer: 'Montag', ...wish() })).status).toBe(409);

  const other = add();
  // The deadline passed a millisecond ago, so the attempt is refused before its handler runs. The
  // answer carries the daemon's time as `now`, and the card has to stay open.
  const late = await answer(other, { answer: 'Montag', ...wish({ until: Date.now() - 1 }) });
  expect([late.status, typeof late.body.now]).toEqual([412, 'number']);
  expect(engine.store.message(other.id)?.card).toMatchObject({ status: 'open' });

  // Who has decided on another device meanwhile must not read that they have to decide again.
  const old = () => wish({ until: 0, age: 3 * HOUR });
  // With a deadline of 0 this would get 412 on an open card. On a decided one the deadline isn't
  // checked, and the route's 409 tells the person that there is nothing left to decide.
  expect((await answer(question, { answer: 'Dienstag', ...old() })).status).toBe(409);
  expect(engine.store.message(question.id)?.card).toMatchObject({ answer: 'Montag' });
  const approved = { type: 'approval', taskId: null, approvalId: 'apr_1', status: 'approved' } as Card;
  const mail = engine.store.addMessage({ chatId: chat.id, author: 'agent', text: '', card: approved });
  expect((await owner.api('POST', `/api/messages/${mail.id}/approve`, old())).status).toBe(409);
});

// Runs each kind of wish twice with one id. The second attempt must bring the same body as the
// first and must not do the work again.
test('a repeated wish finds what its first attempt has made', async () => {
  const { engine, owner, mia } = await startWithPeople();
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  const proposal = (name: string): AgentProposal => ({
    name,
    role: 'Büro',
    description: 'Hilft im Büro',
    level: 'L1',
    monthlyBudgetEur: 0,
    firstMessage: '',
  });
  // Stores a card in the agent's chat and returns the path of its message, to which the loop's
  // routes add their last part.
  const cardPath = (card: Card) =>
    `/api/messages/${store.addMessage({ chatId: chat.id, author: 'system', text: '', card }).id}`;
  const departments = [{ key: 'new:1', name: 'Labor', parentId: null }];
  const proposals = [proposal('Bea')];
  const hiring = cardPath({ type: 'agent-proposal', proposal: proposal('Ada'), status: 'open' });
  const team = cardPath({ type: 'team-proposal', proposals, departments, status: 'open' });
  const promise = store.createCommitment({
    ...{ workspaceId: engine.workspaceId, agentId: agent.id, chatId: chat.id, text: 'Steuer' },
    ...{ trigger: 'time', due: new Date().toISOString() },
  });
  const round = testRound(store, owner.id, [], [agent.id]);
  store.updateCycle(store.createCycle(round, null), { status: 'waiting' });
  // The sender picks the id of the new round. The path of this route holds no record id under
  // which an earlier wish could be looked up, so a repeat is recognised by this one.
  const newRound = { id: 'chat_0123456789abcdef', memberIds: [agent.id, testAgent(store).agent.id] };
  const stop = { text: '/stopp', messageId: 'msg_0123456789abcdef' };
  const actions = { refund: { instruction: 'Erstatte', confirm: true } };
  const page = await saveLivePage(engine, { datasets: { orders: {} }, actions });
  for (const [path, values] of [
    [`${hiring}/accept`, {}],
    [`${team}/accept-team`, {}],
    [`/api/commitments/${promise.id}/cancel`, {}],
    [`/api/groups/${round}/dismiss`, {}],
    ['/api/groups', newRound],
    [`/api/artifacts/${page.id}/actions/refund`, { args: 7, version: 1, confirmed: true }],
    [`/api/chats/${chat.id}/messages`, stop],
  ] as const) {
    const body = { ...values, ...wish() };
    const first = await owner.api('POST', path, body);
    // The path is compared along with the status so that a failure names the route.
    expect([path, first.status]).toEqual([path, 200]);
    // After hours, the page only asks whether the wish has arrived.
    const late = { ...body, wish: { ...body.wish, until: 0, age: 3 * HOUR } };
    // These two routes have no stored answer in `Wishes` and run again, which an expired deadline
    // would prevent. They keep the first deadline and only get the age of three hours.
    if (/(messages|groups)$/.test(path)) late.wish.until = body.wish.until;
    expect(await owner.api('POST', path, late)).toMatchObject({ status: 200, body: first.body });
  }
  // The stop was sent twice, but its reply stands in the chat once.
  expect(store.messages(chat.id).filter(({ text }) => text === 'Es läuft gerade nichts.')).toHaveLength(1);
  // The id of a round belongs to whoever created it: another person who sends the same one gets
  // 409 instead of the round.
  expect((await mia.api('POST', '/api/groups', newRound)).status).toBe(409);
});

test('a decision from before a stop does not continue the work', async () => {
  const { engine, owner } = await startWithPeople();
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  const taskId = testTask(store, agent.id, chat.id, { status: 'waiting' });
  // Replaces the start of tasks with nothing, so that the test can count the calls without any
  // work running.
  const start = vi.spyOn(engine.tasks, 'start').mockImplementation(() => {});
  const ask = (task: string | null) => {
    const card: CardOf<'question'> = {
      type: 'question',
      taskId: task,
      question: 'Wann?',
      options: [],
      freeText: true,
      status: 'open',
    };
    return `/api/messages/${store.addMessage({ chatId: chat.id, author: 'agent', text: '', card }).id}/answer`;
  };
  const [inChat, inTask] = [ask(null), ask(taskId)];
  const say = `/api/tasks/${taskId}/message`;
  await owner.api('POST', `/api/chats/${chat.id}/stop`, wish());
  await owner.api('POST', `/api/tasks/${taskId}/pause`, wish());
  const overtaken = { status: 409, body: { error: expect.stringContaining('Das kam zu spät an') } };
  // The stop and the pause were wanted just now, these words an hour earlier. The newer wish wins,
  // although the older one arrives last.
  for (const path of [inChat, inTask, say]) {
    const words = { answer: 'Montag', text: 'Montag' };
    expect(await owner.api('POST', path, { ...words, ...wish({ age: HOUR }) })).toMatchObject(overtaken);
  }
  expect(start).not.toHaveBeenCalled();
  // This answer is newer than the pause, so it counts. It also shows that the refused attempt
  // above left the card open.
  expect((await owner.api('POST', inTask, { answer: 'Montag', ...wish() })).status).toBe(200);
  expect(start).toHaveBeenCalledOnce();
  await owner.api('POST', `/api/tasks/${taskId}/cancel`, wish());
  expect(await owner.api('POST', say, { text: 'Montag', ...wish({ age: HOUR }) })).toMatchObject(overtaken);
});

// Calls `Wishes` directly, without a server. The handler's 502 would look to the page like a
// missing answer and be repeated, so it has to come out as 424 with its message unchanged.
test('a failure of the daemon itself is an answer, and nothing is repeated', async () => {
  const fail = () => {
    throw new HttpError(502, 'MacBook antwortet nicht');
  };
  const { engine } = testEngine();
  const request = { path: '/api/missions', id: undefined, user: 'usr_owner', body: wish() };
  const answer = new Wishes(engine).answer(request, fail);
  await expect(answer).rejects.toMatchObject({ status: 424, message: 'MacBook antwortet nicht' });
});

test('a stop that arrives late spares the answers that began meanwhile', async () => {
  const { runtime, runs } = heldRuntime();
  const { engine, owner, clock } = await startWithPeople({ runtime });
  // The age of a stop counts from the real time.
  clock.now = new Date();
  const { chat } = testAgent(engine.store);
  const say = (text: string, more: object) =>
    owner.api<{ text: string; error: string }>('POST', `/api/chats/${chat.id}/messages`, { text, ...more });
  await say('Los', wish());
  await expect.poll(() => runs.length).toBe(1);

  const stop = async (age: number) =>
    (await owner.api<{ stopped: boolean }>('POST', `/api/chats/${chat.id}/stop`, wish({ age }))).body.stopped;
  // The run began seconds ago, but this stop was wanted an hour ago, so it can't have meant that
  // run. Typed as `/stopp`, it is treated the same way.
  expect(await stop(HOUR)).toBe(false);
  expect((await say('/stopp', wish({ age: HOUR }))).body.text).toBe('Es läuft gerade nichts.');
  expect(await stop(0)).toBe(true);
  await whenIdle(engine);

  // A message that is an hour late is still accepted, but the prompt tells the agent its age:
  // 3,600,000 ms are 60 minutes. At three hours, as below, it is refused.
  await say('Ruf in zehn Minuten an', wish({ age: HOUR }));
  await expect.poll(() => runs.length).toBe(2);
  expect(runs[1]?.input.prompt).toContain('also 60 Minuten alt');

  const old = await say('Bestell zehn Stühle', wish({ age: 3 * HOUR }));
  expect([old.status, old.body.error]).toEqual([409, expect.stringContaining('zu lange weg')]);
});

test('a late stop ends the post that it meant, and a colleague who wrote meanwhile gets an answer', async () => {
  const { runtime, runs } = heldRuntime();
  const { engine, owner, mia, clock } = await startWithPeople({ runtime });
  clock.now = new Date();
  const { agent } = testAgent(engine.store);
  const round = testRound(engine.store, owner.id, [mia.id], [agent.id]);
  const say = ({ api }: typeof owner, text: string) =>
    api('POST', `/api/chats/${round}/messages`, { text: `@${agent.name} ${text}` });
  await say(owner, 'Schreib allen Kunden');
  await expect.poll(() => runs.length).toBe(1);
  const post = engine.starting.get(round);
  // Moves the start of the owner's post two hours back. A stop from three hours ago then precedes
  // it and gets 409, while one from an hour ago follows it and ends it.
  if (post) post.begun -= 2 * HOUR;
  await say(mia, 'Hast du Samstag Zeit?');

  const stop = (age: number) => owner.api('POST', `/api/chats/${round}/stop`, wish({ age }));
  expect((await stop(3 * HOUR)).status).toBe(409);
  expect(await stop(HOUR)).toMatchObject({ status: 200, body: { stopped: true } });
  // The second run is the answer to Mia, whose post began after the stop was wanted and therefore
  // survived it.
  await expect.poll(() => runs.length).toBe(2);
  expect(runs[1]?.input.prompt).toContain('Hast du Samstag Zeit?');
  // The same stop now finds only Mia's post, which is newer than the stop. The one with age 0 then
  // ends that too, so that the engine can become idle.
  expect((await stop(HOUR)).status).toBe(409);
  await stop(0);
  await whenIdle(engine);
});
