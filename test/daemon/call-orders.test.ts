/** Whether an agent carries out an order if the person says something else in the call before it is done. */

import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Losses } from '@norv/shared/api/chats';
import type { Agent } from '@norv/shared/records/agent';
import type { Connection } from '@norv/shared/records/apps';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest';
import { type FakeSpeech, startSpeech } from '../fakes/services/speech.ts';
import { startToolServer } from '../fakes/services/tool-server.ts';
import { delegateStep, ownToolStep, pauseAt, toolStep } from '../fakes/steps.ts';
import { openCall } from './call.ts';
import { type HiredAgent, hire, ok } from './requests.ts';
import { startDaemon, type TestDaemon, WITH_COMMAND_LINE } from './start.ts';

/**
 * All tests of this file share one daemon, one speech service and Emil. Checks must therefore look
 * for their own agent, chat or title, since the state also holds what earlier tests left behind.
 */
let daemon: TestDaemon;
let speech: FakeSpeech;
let home: string;
let emil: HiredAgent;

beforeAll(async () => {
  speech = await startSpeech();
  home = await mkdtemp(join(tmpdir(), 'norv-call-'));
  const env = { ...WITH_COMMAND_LINE, NORV_OPENAI_URL: speech.url, FAKE_HOME: home };
  daemon = await startDaemon({ env });
  await daemon.api('PUT', '/api/speech/key', { key: `sk-${'test'.repeat(6)}` });
  emil = await hire(daemon, 'Emil');
});
afterAll(async () => {
  speech.close();
  // With `maxRetries`, `rm` tries again after errors such as EBUSY or ENOTEMPTY instead of failing
  // at once.
  await rm(home, { recursive: true, force: true, maxRetries: 10 });
});

const makePage = (title: string) => ownToolStep('artifact', { title, content: `<p>${title}</p>` });

/**
 * Hires a new agent for each call and waits until its first turn has ended, so that the next
 * utterance opens turn 1. The pause is named after the agent's id, so releasing it in one test
 * doesn't let the agent of another go on.
 */
async function calling() {
  const values = { name: 'Ada', role: 'Rechnet' };
  const { agent, chat } = (await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', values))
    .body;
  const phone = openCall(daemon.url, agent.id, speech);
  onTestFinished(() => phone.close());
  await phone.next('turn-end');
  return { agent, chat, phone, ...pauseAt(join(home, agent.id)) };
}

/** Calls an agent that has begun with an order. `goOn` lets it finish. */
async function ordering() {
  // `step` holds the order between its first words and the page. Until `goOn` is called there is
  // no page and no closing sentence, so whatever a test says before that falls into an unfinished
  // order.
  const { agent, chat, phone, step, release: goOn } = await calling();
  const said = '#say Ich beginne gleich. Das dauert ein wenig.';
  phone.say(
    ['Rechnung, bitte.', '---', said, step, makePage('Rechnung'), '#say Fertig, 300 Euro.'].join('\n'),
  );
  // Waits for sound and not just for text, because the tests go on to talk over a voice that can
  // already be heard.
  await phone.next('sound', ({ turn }) => turn === 1);

  /** Says something over the agent's voice that is longer than a mere "Mhm". */
  const talkOver = async (words: string) => {
    // Plays the client's part in an interruption: speech starts, the playback pauses and reports
    // what was heard so far, and the utterance ends later. Waiting for the transcribed text makes
    // sure that the daemon knows the words before the test continues.
    phone.begin();
    phone.send({ type: 'paused', heard: 'Ich beginne gleich.' });
    await sleep(800);
    phone.end(words, { durationMs: 1200 });
    await phone.next('text', ({ role, text }) => role === 'human' && text === words);
  };
  const messages = async () => (await daemon.api<Message[]>('GET', `/api/chats/${chat.id}/messages`)).body;
  // Both conditions must hold: the agent sleeps, and no message of the chat is still being
  // written. Otherwise the pages and texts could be read too early.
  const isDone = async () => {
    const { status } = (await daemon.api<Agent>('GET', `/api/agents/${agent.id}`)).body;
    return status === 'sleeping' && (await messages()).every((message) => message.status !== 'streaming');
  };
  /** Hangs up, and returns the titles of the pages that the agent has made, and all texts of the chat. */
  const hangUp = async () => {
    // The order is released only after the socket has closed, so the rest of it runs without a
    // call. Some tests have called `goOn` before, so a second release must do no harm.
    phone.send({ type: 'hang-up' });
    await phone.closed;
    goOn();
    await expect.poll(isDone, { timeout: 40_000 }).toBe(true);
    const stored = await messages();
    // Messages without a page yield an empty array, which `flatMap` drops. Only the titles remain,
    // in the order of the chat.
    const pages = stored.flatMap(({ card }) => (card?.type === 'artifact' ? card.title : []));
    const text = stored.map((message) => message.text).join('\n');
    // The transcript also has the person's words, which contain the steps of the scripted model.
    return { pages, text: text.replace(/^#.*\n/gm, '') };
  };
  return { phone, talkOver, goOn, hangUp };
}

// The first two rows say goodbye without calling anything off, and the order still runs to its
// end. In the third the same goodbye follows a "Stopp", and neither the page nor the closing
// sentence may appear.
it.each([
  ['Perfekt, danke, tschüss!', true],
  ['Jo, dann hau ich mal ab.', true],
  ['Stopp, tschüss!', false],
])('ends an order only if its last words call it off: %s', async (words, isCarriedOut) => {
  const { talkOver, hangUp } = await ordering();
  await talkOver(words);
  const { pages, text } = await hangUp();
  expect(pages).toEqual(isCarriedOut ? ['Rechnung'] : []);
  // The transcript quotes the script, which has this sentence too. The check works only because
  // `hangUp` has removed the lines that begin with a hash sign.
  expect(text.includes('Fertig, 300 Euro.')).toBe(isCarriedOut);
});

it('lets a second order wait for the first, says so, and keeps both answers whole', async () => {
  const { phone, talkOver, goOn, hangUp } = await ordering();
  // These words carry a script of their own, so they are an order and not a mere remark.
  // `talkOver` compares the whole string, script included, with the text that comes back.
  await talkOver(`Und Stühle.\n---\n${makePage('Stühle')}\n#say Bestellt.`);
  // The sentence stands in neither script, so it comes from the daemon. It has to arrive while the
  // first order is still held, which is why `goOn` follows only afterwards.
  await phone.next('sentence', ({ text }) => text === 'Einen Moment, ich bin gleich bei dir.');
  goOn();
  await phone.next('turn-end', ({ turn }) => turn === 2);
  const { pages, text } = await hangUp();
  expect(pages).toEqual(['Rechnung', 'Stühle']);
  // The interruption is marked after the part that was heard, and the rest of the first answer
  // follows in the same line. The second answer must not end up in between.
  expect(text).toContain('Ada: Ich beginne gleich. [unterbrochen] Das dauert ein wenig. Fertig, 300 Euro.');
  expect(text).toMatch(/Ada: Einen Moment, .* Bestellt\.$/m);
});

it('tells how an order has ended whose answer the person has silenced', async () => {
  const { phone, goOn, hangUp } = await ordering();
  // Interrupting silences the voice but doesn't call off the order: the page must still be there
  // at the end.
  phone.send({ type: 'interrupt', heard: 'Ich beginne gleich.' });
  phone.say('Danke!');
  await phone.next('text', ({ text }) => text === 'Danke!');
  goOn();
  // Any later turn will do, since the test doesn't depend on which one brings the news.
  await phone.next('sound', ({ turn }) => turn > 1);
  expect((await hangUp()).pages).toEqual(['Rechnung']);
});

it('names an order that goes on after the call in the question before its chat is deleted', async () => {
  // This test never releases the pause. The order is thus still running when the losses are
  // requested, and it counts as one answer that deleting the chat would end.
  const { chat, phone, step } = await calling();
  phone.say(`Rechnung, bitte.\n---\n#say Ich beginne gleich. Das dauert ein wenig.\n${step}`);
  await phone.next('sound', ({ turn }) => turn === 1);
  phone.say('Danke, tschüss!');
  phone.send({ type: 'hang-up' });
  await phone.closed;
  const { ends } = await ok<Losses>(daemon, 'GET', `/api/chats/${chat.id}/losses`);
  const names = [expect.stringContaining('Rechnung, bitte.')];
  expect(ends).toEqual([{ kind: 'answer', count: 1, names }]);
});

// The first column serves as the test's name and as the title of the task. The titles must differ,
// because both rows look for their task in the state of the same daemon.
it.each([
  ['started', (title: string, step: string) => ownToolStep('create_task', { title, description: step })],
  ['given to a colleague', (title: string, step: string) => delegateStep('Emil', title, step)],
])('ends the task that the agent has just %s when the last words are "Stopp"', async (title, orderTask) => {
  // Here the pause sits inside the task and not in the call. The agent's turn can end while the
  // task stays unfinished, which the check for `finished: null` confirms before the "Stopp".
  const { phone, step } = await calling();
  phone.say(`Rechnung, bitte.\n---\n${orderTask(title, step)}\n#say Ich melde mich.`);
  await phone.next('turn-end', ({ turn }) => turn === 1);
  const task = async () => {
    const { tasks } = (await daemon.api<{ tasks: Task[] }>('GET', '/api/state')).body;
    return tasks.find((one) => one.title === title);
  };
  expect(await task()).toMatchObject({ finished: null });
  phone.say('Stopp, tschüss!');
  phone.send({ type: 'hang-up' });
  await expect.poll(task).toMatchObject({ status: 'cancelled', hint: 'Im Anruf gestoppt.' });
});

it('ends the answer of a colleague to whom the agent has handed the order over', async () => {
  const { phone, step } = await calling();
  const handOff = ownToolStep('hand_off', { to: 'Emil', reason: 'Er schreibt Rechnungen.' });
  // Emil gets the same words, and can't hand them over to himself.
  phone.say(`Rechnung, bitte.\n---\n${handOff}\n#say Ich beginne.\n${step}`);
  // Reads Emil's chat and not that of the agent on the phone. Emil serves several tests, so only
  // his newest answer counts.
  const answer = async () => {
    const messages = await ok<Message[]>(daemon, 'GET', `/api/chats/${emil.chat.id}/messages`);
    return messages.findLast(({ author }) => author === 'agent');
  };
  // Waits until Emil has spoken and stands at the pause. A "Stopp" before that could come before
  // there is an answer to end.
  await expect.poll(answer).toMatchObject({ status: 'streaming', text: 'Ich beginne.' });
  phone.say('Stopp, tschüss!');
  phone.send({ type: 'hang-up' });
  await expect.poll(answer).toMatchObject({ status: 'cancelled' });
});

it('leaves a card from before the call to a click, and answers meanwhile', async () => {
  const server = await startToolServer({ tools: [{ name: 'send_mail', run: () => 'Gesendet' }] });
  onTestFinished(() => server.close());
  // Doesn't use `calling`, because the approval card has to exist before the phone call starts.
  const { agent, chat } = await hire(daemon, 'Ida', { level: 'L1' });
  const values = { name: 'Post', url: server.url };
  const { id } = await ok<Connection>(daemon, 'POST', '/api/apps/connections', values);
  // The app is connected, checked and then given to the agent with all its tools. The tool's name
  // in the script contains the name of the connection in lower case.
  await ok(daemon, 'POST', `/api/apps/connections/${id}/check`);
  await ok(daemon, 'PUT', `/api/agents/${agent.id}/apps/${id}`, { scope: 'all' });
  const path = `/api/chats/${chat.id}/messages`;
  await ok(daemon, 'POST', path, {
    text: `Mail, bitte.\n---\n${toolStep('mcp__apps__post__send_mail', {})}`,
  });
  const messages = () => ok<Message[]>(daemon, 'GET', path);
  const findCard = async () => (await messages()).find(({ card }) => card?.type === 'approval');
  await expect.poll(findCard).toMatchObject({ card: { status: 'open' } });

  const phone = openCall(daemon.url, agent.id, speech);
  await phone.next('turn-end');
  phone.say('Stopp!');
  // The agent answers the words as an ordinary message, although its chat still has an open card.
  // That card must then be unchanged after the call.
  await phone.next('sentence', ({ text }) => text === 'Du schreibst „Stopp!“.');
  phone.send({ type: 'hang-up' });
  await phone.closed;
  const card = await findCard();
  expect(card).toMatchObject({ card: { status: 'open' } });
  await ok(daemon, 'POST', `/api/messages/${card?.id}/approve`, {});
  // The agent hears of the click and of what was said in the call. It has not sent the mail, so that needs a new click.
  const told = /Freigegeben: Post: send_mail\. Die Aktion lief noch nicht .*, davor „Stopp!“/;
  const texts = async () => (await messages()).map(({ text }) => text);
  await expect.poll(texts).toContainEqual(expect.stringMatching(told));
  await expect.poll(texts).toContainEqual(expect.stringMatching(/^Freigegeben, aber nicht so ausgeführt/));
  // Neither the call nor the click on the old card has run the tool.
  expect(server.calls).toEqual([]);
});
