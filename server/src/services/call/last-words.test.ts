/*
 * Plays calls against a mock agent and checks what becomes of the person's last words once the
 * voice is gone: which messages the chat holds, and which orders the agent has finished. `calling`
 * starts the server, opens the call and hands out helpers that share its `done` list. A test then
 * speaks or types, waits for a chosen moment, ends the call and reads the chat, mostly through
 * `afterwards`. Two delays, the recognition and the agent's pause before its tool, open the gaps
 * in which a call can end, so the order of speaking, waiting and hanging up decides which case is
 * tested.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { MESSAGE_MAX } from '@norv/shared/limits';
import { expect, it, vi } from 'vitest';
import { deferred } from '#base/async/deferred.ts';
import { whenIdle } from '#engine/chats/queue.ts';
import type { MockScript } from '#runtime/mock/script.ts';
import { restoreCalls } from './draft.ts';
import { type CallTestOptions, callServer } from './testing.ts';

/**
 * Order and goodbye in one utterance. If the thanks made the whole count as a farewell,
 * `LastWords` would send nothing.
 */
const ORDER = 'Leg die Rechnung von Müller an, danke, tschüss!';

/** Calls an agent that needs half a second to its first tool. The recognition takes 80 ms. */
async function calling({
  query = '',
  busy,
  fails = () => false,
  ...options
}: CallTestOptions & { query?: string; busy?: Promise<void>; fails?: () => boolean } = {}) {
  // Gets the last prompt line of a run that has passed its tool without being stopped, so an order
  // carried out twice would stand here twice.
  const done: string[] = [];
  const script: MockScript = async ({ input, norv, say }) => {
    // Fails ahead of any text or tool call, so nothing has been done for the question yet.
    if (fails()) throw new Error('kaputt');
    say('Mach ich. ');
    // Leaves the answer without a tool call for half a second. Tests that wait for `hasBegun` hang
    // up or interrupt in this gap.
    await sleep(500);
    const answer = await norv('recall', { question: 'Müller' });
    if (!answer.includes('gestoppt')) done.push(input.prompt.split('\n').at(-1) ?? '');
    return 'Sie ist angelegt.';
  };
  // The options are spread last, so a test's own script replaces this one, and `done` then stays
  // empty.
  const server = await callServer({ script, ...options });
  const { engine, chat, speech } = server;
  speech.transcriptMs = 80;
  // Occupies the chat's queue before the call starts, so the agent cannot take up words until
  // `busy` resolves.
  if (busy) engine.enqueue(chat.id, () => busy);
  const phone = server.call(query);
  // Without a query the agent greets first, and this turn must end before the person talks.
  // Answers to the person therefore count from turn 1.
  await phone.next(query ? 'ready' : 'turn-end');
  const messages = () =>
    engine.store.messages(chat.id).map(({ author, text, card }) => {
      // A card shows its type in place of the author. The length of the call varies, so it is cut
      // out: `Anruf · 0:01` becomes `call: Anruf`.
      return `${card?.type ?? author}: ${text.replace(/ · \d:\d\d/, '')}`;
    });
  // Wants exactly one run, so it suits only the first words that reach the agent.
  const hasBegun = () => expect.poll(() => server.runtime.runs.length).toBe(1);
  /** Waits until the call is over and all work is done, and returns the chat. */
  const afterwards = async () => {
    // The order of these waits matters: an idle queue proves nothing while a call may still put
    // its last words into it.
    await phone.closed;
    await expect.poll(() => engine.runningCalls.size).toBe(0);
    await whenIdle(engine);
    return messages();
  };
  return { ...server, phone, done, messages, hasBegun, afterwards };
}

type Calling = Awaited<ReturnType<typeof calling>>;

const hangUp = ({ phone }: Calling) => phone.send({ type: 'hang-up' });
const closeTab = ({ phone }: Calling) => phone.closeTab();
/**
 * Does not wait, so spoken words are still in their 80 ms of recognition when the call ends.
 */
const atOnce = () => {};
const hasBegun = (setup: Calling) => setup.hasBegun();
const isAnswered = ({ phone }: Calling) => phone.next('turn-end', ({ turn }) => turn === 1);

// `wait` picks the moment at which `end` ends the call. Both get the whole setup, so the table can
// name plain functions.
it.each<[when: string, wait: (setup: Calling) => unknown, end: (setup: Calling) => void, isTyped?: boolean]>([
  ['while they are recognised', atOnce, hangUp],
  ['while they are recognised, and the tab is closed', atOnce, closeTab],
  ['once the agent has begun', hasBegun, hangUp],
  ['once the agent has begun, and the tab is closed', hasBegun, closeTab],
  ['after the answer', isAnswered, hangUp],
  ['as soon as they are typed', atOnce, hangUp, true],
  ['once the agent has read what was typed', hasBegun, hangUp, true],
])('carries out the last words once, if the call ends %s', async (_when, wait, end, isTyped = false) => {
  const setup = await calling({ query: isTyped ? '?mode=quick-call' : '' });
  const { phone, done, afterwards, engine } = setup;
  if (isTyped) phone.send({ type: 'input', text: ORDER });
  else phone.say(ORDER);
  await wait(setup);
  end(setup);
  const chat = (await afterwards()).join('\n');
  expect(done).toEqual([ORDER]);
  // Splitting gives two parts if the order occurs exactly once. It may stand in the transcript of
  // the call or in a message of its own, but not in both.
  expect(chat.split(ORDER)).toHaveLength(2);
  expect(chat).toMatch(/tschüss![\s\S]*Sie ist angelegt\.$/);
  expect(chat).not.toContain('unterbrochen');
  // The costs of an answer that goes on are shown there, and not once more on the call.
  const isInCall = engine.store.db.prepare('SELECT count(*) FROM call_runs').pluck().get();
  // Compares the function itself, so the one case that waits for the whole answer expects a row,
  // and the others expect none.
  expect(isInCall).toBe(wait === isAnswered ? 1 : 0);
});

it('carries out after the call what could not begin during the call', async () => {
  let isBroken = true;
  const { engine, phone, done, afterwards } = await calling({ fails: () => isBroken });
  // The first words meet an obstacle, the second ones a script that throws. Both turns end without
  // an answer, by different ways, and both texts must be kept.
  const obstacle = vi.spyOn(engine, 'runObstacle').mockReturnValue('Claude-Limit bis 14:10.');
  phone.say('Such die Rechnung von Müller raus.');
  await phone.next('turn-end', ({ turn }) => turn === 1);
  obstacle.mockRestore();
  phone.say('Und leg sie an.');
  await phone.next('turn-end', ({ turn }) => turn === 2);
  // Must come before the hang-up, because the message with the kept words starts a new run that
  // would fail, too.
  isBroken = false;
  phone.send({ type: 'hang-up' });
  const chat = await afterwards();
  expect(done).toEqual(['Such die Rechnung von Müller raus. Und leg sie an.']);
  // The call is at index 0, and the two utterances follow as one message, joined by a space.
  expect(chat[1]).toBe(`human: ${done[0]}`);
});

it('does not repeat an order that failed after the agent had begun', async () => {
  const { phone, runtime, afterwards } = await calling({
    // Unlike the `fails` option, this script throws after a tool call. The tool may have had an
    // effect, so a second run could do the work twice.
    script: async ({ norv }) => {
      await norv('recall', { question: 'Müller' });
      throw new Error('kaputt');
    },
  });
  phone.say(ORDER);
  await phone.next('turn-end', ({ turn }) => turn === 1);
  phone.send({ type: 'hang-up' });
  // The failure stands in the transcript of the call, and no message with the order follows it.
  // The `s` flag lets the dot match line breaks.
  expect(await afterwards()).toEqual([expect.stringMatching(/^call: .*kaputt/s)]);
  expect(runtime.runs).toHaveLength(1);
});

it('shows an answer that goes on while it is written, and the stop button ends it', async () => {
  const { phone, engine, chat, done, messages, hasBegun } = await calling();
  phone.say(ORDER);
  await hasBegun();
  phone.send({ type: 'hang-up' });
  await phone.closed;
  // Read without `afterwards`, which would wait until the answer is complete. The call is stored
  // first, and the answer is below it, still empty.
  expect(messages()).toEqual([`call: Anruf\nNutzer: ${ORDER}`, 'agent: ']);
  expect(engine.store.messages(chat.id).at(-1)?.status).toBe('streaming');
  expect(engine.stop(chat.id)).toBe(true);
  await whenIdle(engine);
  expect(engine.store.messages(chat.id).at(-1)?.status).toBe('cancelled');
  expect(done).toEqual([]);
});

it('ends the answer that goes on when the person says "Halt" at the end', async () => {
  const { phone, done, hasBegun, afterwards } = await calling();
  phone.say(ORDER);
  await hasBegun();
  // Sent right before the hang-up, so it is recognised only after the voice has ended, when the
  // first answer already goes on in the chat.
  phone.say('Halt, stopp!', { durationMs: 400 });
  phone.send({ type: 'hang-up' });
  expect((await afterwards()).slice(0, 3)).toEqual([
    `call: Anruf\nNutzer: ${ORDER}`,
    expect.stringMatching(/^agent: /),
    'human: Halt, stopp!',
  ]);
  // The order is missing because its run was stopped. The "Halt" itself is sent as a message, and
  // the agent finishes its reply to that.
  expect(done).toEqual(['Halt, stopp!']);
});

// The last column is the number of runs. A farewell still in recognition starts none. One that the
// agent has begun to answer has its run stopped, since no tool was called, and leaves no line of
// the agent.
it.each([
  ['was not recognised yet', atOnce, 0],
  ['the agent has begun to answer', hasBegun, 1],
])('leaves only the call after a farewell that %s', async (_when, wait, runs) => {
  const setup = await calling();
  setup.phone.say('Danke, Ada, tschüss!');
  await wait(setup);
  hangUp(setup);
  expect(await setup.afterwards()).toEqual(['call: Anruf\nNutzer: Danke, Ada, tschüss!']);
  expect(setup.runtime.runs).toHaveLength(runs);
});

it.each(['Super, danke, tschüss!', 'Bis Freitag, danke!', 'Okay.'])(
  'sends last words that may be a reply to the agent: %s',
  async (words) => {
    // The last sentence makes sending depend on the person's reply, so even "Okay." or a thank-you
    // can be a yes and must reach the agent.
    const setup = await calling({ script: async () => 'Sie ist fertig. Passt sie so, schicke ich sie ab.' });
    setup.phone.say('Leg die Rechnung an.');
    await isAnswered(setup);
    setup.phone.say(words, { durationMs: 900 });
    hangUp(setup);
    expect(await setup.afterwards()).toContain(`human: ${words}`);
  },
);

it('goes on with an order after a farewell that follows it', async () => {
  const { phone, done, afterwards } = await calling();
  phone.say('Leg die Rechnung von Müller an.');
  await phone.next('text', ({ role }) => role === 'human');
  phone.say('Danke, tschüss!');
  // Both utterances are recognised before the hang-up, so the farewell is a turn of the call here
  // and not part of the last words.
  await phone.next('text', ({ text }) => text === 'Danke, tschüss!');
  phone.send({ type: 'hang-up' });
  expect((await afterwards()).at(-1)).toBe('agent: Mach ich. Sie ist angelegt.');
  expect(done).toEqual(['Leg die Rechnung von Müller an.']);
});

it('takes back words after Esc, except those that the agent has begun to answer', async () => {
  const { phone, done, hasBegun, afterwards } = await calling({ query: '?mode=quick-call' });
  phone.say('Leg die Rechnung an.');
  await hasBegun();
  // Still being recognised when `takeBack` arrives, so it is dropped, while the answer to the
  // first order goes on in the chat.
  phone.say('Und schick sie ab.');
  phone.send({ type: 'hang-up', takeBack: true });
  expect((await afterwards()).at(-1)).toBe('agent: Mach ich. Sie ist angelegt.');
  expect(done).toEqual(['Leg die Rechnung an.']);
});

it('carries out after Esc what was typed while the agent was busy, without the words that it has heard', async () => {
  const busy = deferred<void>();
  const { phone, done, afterwards } = await calling({ query: '?mode=quick-call', busy: busy.promise });
  phone.send({ type: 'input', text: ORDER });
  phone.say('Und dann noch eine.');
  // One spoken sentence is now recognised and the next one will not be. Taking back drops both and
  // keeps the typed order, since `endVoice` reduces the unheard words to the typed ones.
  await phone.next('text', ({ text }) => text === 'Und dann noch eine.');
  phone.say('Und schick sie ab.');
  phone.send({ type: 'hang-up', takeBack: true });
  await phone.closed;
  // Released after the end of the call, so the order can reach the agent only as a message.
  busy.resolve();
  expect(await afterwards()).toContain(`human: ${ORDER}`);
  expect(done).toEqual([ORDER]);
});

it('marks a sentence that a lost line has cut off, and says when the last words were not understood', async () => {
  const lost = await calling();
  // The utterance begins but does not end, so closing the line cuts it off. The marker is added
  // because these words are no farewell.
  lost.phone.begin();
  lost.speech.transcripts.push('Schick die Mail an');
  await sleep(30);
  lost.phone.close();
  expect((await lost.afterwards())[0]).toBe('human: Schick die Mail an … [hier brach die Verbindung ab]');

  // The failure shows either after the hang-up or already during the call, when the client gets an
  // error. The chat must get the same single message both times.
  for (const isKnown of [false, true]) {
    const unclear = await calling({ thinkPauseMs: 5000 });
    unclear.speech.refusesFrom = { realtime: 0, transcription: 0 };
    // Wait for the end of the greeting, since what is heard over the agent's voice may be its echo.
    await sleep(50);
    unclear.phone.say('Schick die Mail ab.');
    // The agent would say it once the call is quiet.
    if (isKnown) await unclear.phone.next('error');
    unclear.phone.send({ type: 'hang-up' });
    expect(await unclear.afterwards()).toEqual([
      expect.stringMatching(/^system: Was du zuletzt gesagt hast, ließ sich nicht verstehen: ./),
    ]);
  }
});

it('does not take a noise at the end for words when the recognition transcribes files', async () => {
  const { phone, speech, afterwards } = await calling();
  speech.refusesFrom = { realtime: 0 };
  await sleep(50);
  phone.say('');
  phone.send({ type: 'hang-up' });
  expect(await afterwards()).toEqual([]);
  // Proves that the noise was sent to recognition. The chat stays empty because the text was
  // empty, not because nothing was transcribed.
  expect(speech.recordings).toHaveLength(1);
});

it('says that words on a lost line did not arrive, unless the person has called again', async () => {
  const { phone, call, afterwards } = await calling();
  phone.loseLine();
  const next = call();
  await next.next('turn-end');
  phone.close();
  next.close();
  // Two calls have ended, yet the chat gets one message. `afterwards` covers the second call
  // through `runningCalls`, since `phone` is the first one.
  expect(await afterwards()).toEqual([
    expect.stringMatching(/^system: Die Verbindung brach .* kam es nicht an/),
  ]);
});

it('says after a restart that the last words were lost, if they were still being recognised', async () => {
  const { phone, engine, speech, messages, afterwards } = await calling();
  // Lets the recognition outlast the call, so its words still count as waiting when `restoreCalls`
  // plays the next start.
  speech.transcriptMs = 500;
  phone.say(ORDER);
  phone.send({ type: 'hang-up' });
  await phone.closed;
  restoreCalls(engine);
  const lost = expect.stringMatching(/^system: Was du zuletzt gesagt hast, .* beendet\./);
  expect(messages()).toEqual([lost]);
  await afterwards();
  restoreCalls(engine);
  // The recognition goes on in this process and may add more messages, hence the filter. The
  // second start must report nothing, because the first one has deleted the stored key.
  expect(messages().filter((text) => text.startsWith('system'))).toEqual([lost]);
});

it('sends all that was typed while the agent was busy as one message, and takes the next call after it', async () => {
  const busy = deferred<void>();
  const { phone, call, done, afterwards } = await calling({ query: '?mode=quick-call', busy: busy.promise });
  // Sixty texts of 4000 characters each: two digits, a space and 3997 times "x". Together they
  // exceed `MESSAGE_MAX`, so the message is cut to exactly that length.
  for (let i = 10; i < 70; i++) phone.send({ type: 'input', text: `${i} ${'x'.repeat(3997)}` });
  phone.send({ type: 'hang-up' });
  await phone.closed;
  const next = call();
  await next.next('turn-end');
  // The next call is already open when the queue is released. Its card must still come after the
  // answer to the first call's message.
  busy.resolve();
  next.say('Noch da?');
  await next.next('turn-end', ({ turn }) => turn === 1);
  next.send({ type: 'hang-up' });
  await next.closed;
  expect((await afterwards()).map((text) => [text.slice(0, 14), text.length])).toEqual([
    ['call: Zuruf\nNu', expect.any(Number)],
    ['human: 10 xxxx', MESSAGE_MAX + 'human: '.length],
    ['agent: Mach ic', expect.any(Number)],
    ['call: Anruf\nNu', expect.any(Number)],
  ]);
  expect(done).toHaveLength(2);
});
