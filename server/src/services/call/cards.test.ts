/*
 * Runs whole calls against a test server, with a scripted agent and a simulated phone, and checks
 * how approval cards are decided and when a report to the person counts as heard. The tests open
 * cards or hand in reports on the engine's side, then speak, click, pause or hang up on the
 * phone's side. They check the messages that the phone received, the card's status in the store
 * and the prompts that the agent got. Turns are numbered through the call, and questions about
 * cards take numbers too, so many waits name a turn. Several tests depend on playback time, which
 * `msPerCharacter` stretches.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Effect } from '@norv/shared/records/approval';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, it, onTestFinished, vi } from 'vitest';
import { deferred } from '#base/async/deferred.ts';
import type { CallWakeResult } from '#engine/types.ts';
import { createCommitment } from '#engine/wake/commitments.ts';
import type { MockScript } from '#runtime/mock/script.ts';
import { type CallTestOptions, callServer } from './testing.ts';

/** Starts a call, waits for the end of the greeting, and returns helpers that open cards in its chat. */
async function talking({
  open = [],
  isAwaited = false,
  query = '',
  ...options
}: CallTestOptions & { open?: [string, Effect][]; isAwaited?: boolean; query?: string } = {}) {
  const server = await callServer(options);
  const { engine, agent, chat } = server;
  const { store } = engine;
  // Puts an open card into the chat as the engine would, and tells a running call about it through
  // the emitted message.
  const openCard = (title: string, effect: Effect) => {
    // With `taskId` null here and on the card below, the card belongs to the chat. Unless a run is
    // waiting for it, a yes is therefore answered with "nach dem Anruf".
    const call = {
      runId: null,
      taskId: null,
      chatId: chat.id,
      agentId: agent.id,
      tool: 'x',
      input: {},
      effect,
    };
    // The message needs the approval's id and the approval needs the message's id, so the link
    // back is set in a second step.
    const approvalId = store.createApproval(call);
    const message = store.addMessage({
      ...{ chatId: chat.id, author: 'agent', agentId: agent.id },
      card: {
        ...{ type: 'approval', approvalId, taskId: null, title, effect, tool: 'x', input: {} },
        ...{ preview: { kind: 'text', text: '' }, reason: '', status: 'open' },
      },
    });
    store.setApprovalMessage(approvalId, message.id);
    // Emitted last, when approval and message already point to each other, because a card is
    // decided by its message id.
    engine.emitMessage(message, false);
    return message.id;
  };
  // These cards exist before the call starts, so the call shows them but does not ask about them.
  const cards = open.map(([title, effect]) => openCard(title, effect));
  const { signal } = new AbortController();
  // Nothing keeps the controller of this signal, so the wait cannot be aborted from a test.
  if (isAwaited) for (const id of cards) engine.enqueue(chat.id, () => engine.tasks.awaitCard(id, signal));
  const phone = server.call(query);
  // With a query, the helper waits just for `ready` and not for the end of a first turn.
  await phone.next(query ? 'ready' : 'turn-end');
  await sleep(30);
  // Reads the store afresh at every use, so it can be polled.
  const status = (id: string) => {
    const card = store.message(id)?.card;
    return card?.type === 'approval' ? card.status : null;
  };
  // Null if no card was asked about yet, and also if the latest `asked` message took the question
  // back.
  const asked = () => phone.all('asked').at(-1)?.messageId ?? null;
  // The check of the role keeps out the person's own words, which arrive as `text` too.
  const announced = (start: string) =>
    phone.next('text', ({ role, text }) => role === 'agent' && text.startsWith(start));
  return { ...server, phone, openCard, cards, status, asked, announced };
}

// The agent's answer ends in a question of its own while a card is already open, so the first
// "Nein." has two possible targets. It must reach the agent, because the last words heard were not
// about the card.
it('takes a "Nein" as an answer to the agent until the agent has asked about a card', async () => {
  const { phone, openCard, status, asked, announced, runtime } = await talking({
    script: async () => 'Hier ist sie. Soll ich noch etwas heraussuchen?',
    msPerCharacter: 10,
  });
  phone.say('Such die Rechnung.');
  // The card has to open while the answer is playing: its 47 characters last about 470 ms at 10 ms
  // each.
  await phone.next('sound', ({ turn }) => turn === 1);
  const mail = openCard('Mail senden', 'communicate');
  expect(await phone.next('approval')).toMatchObject({ messageId: mail, byVoice: false });
  await phone.next('turn-end', ({ turn }) => turn === 1);
  phone.say('Nein.');
  await phone.next('turn-end', ({ turn }) => turn === 2);
  // The bare word at the end of the prompt shows that it was passed on as an ordinary utterance.
  expect(runtime.runs.at(-1)?.prompt).toMatch(/\n\nNein\.$/);
  expect([status(mail), asked()]).toEqual(['open', null]);

  await announced('Ich brauche dein Okay: Mail senden. Bestätige das bitte auf der Karte.');
  await phone.next('asked', ({ messageId }) => messageId === mail);
  // A mail has `byVoice: false`, so this yes is refused and the card stays open.
  phone.say('Ja.');
  await announced('Das hat Wirkung nach außen.');
  await phone.next('turn-end', ({ turn }) => turn === 5);
  expect(status(mail)).toBe('open');
  // The refusal was announced with the card's id, so a plain no can still decide it. Its text does
  // not contain the title, which makes the required length 0, and a rejection needs no click.
  phone.say('Nein danke.');
  await announced('Okay, lass ich.');
  expect([status(mail), asked()]).toEqual(['rejected', null]);
  // Just the request and the first "Nein." started a run. The call handled the later "Ja." and
  // "Nein danke." by itself.
  expect(runtime.runs).toHaveLength(2);
});

it('asks about new cards in turn', async () => {
  const { phone, openCard, status, announced, engine } = await talking();
  const [first, second] = [openCard('Kalender lesen', 'read'), openCard('Mails lesen', 'read')];
  await announced('Ich brauche kurz dein Okay: Kalender lesen. Ja oder nein?');
  await phone.next('turn-end', ({ turn }) => turn === 1);
  // The second card must stay silent for as long as the first one is undecided, so the test gives
  // it a full second to break that rule.
  await sleep(1000);
  expect(phone.all('text').some(({ text }) => text.includes('Mails lesen'))).toBe(false);
  // The click removes the first card from the open ones, which lets the call ask about the next.
  phone.send({ type: 'approval', messageId: first, approve: true });
  await announced('Ich brauche kurz dein Okay: Mails lesen.');
  // Before this message, the title has not been heard in full and a yes would go to the agent.
  await phone.next('asked', ({ messageId }) => messageId === second);
  phone.say('Ja, danke, tschüss!');
  await expect.poll(() => [first, second].map(status)).toEqual(['approved', 'approved']);
  // The pattern matches `call.approval` but not `call.rejection`.
  const log = engine.store.db
    .prepare("SELECT action, json_extract(data, '$.via') AS via FROM audit WHERE action LIKE 'call.app%'")
    .all();
  expect(log).toEqual([
    { action: 'call.approval', via: 'click' },
    { action: 'call.approval', via: 'voice' },
  ]);
  // A decision made in the call is not reported to the call as news.
  expect(phone.all('state').map(({ state }) => state)).not.toContain('done');
});

it.each(['', '?mode=quick-call'])(
  'leaves a card open that waited before the call, whatever the first word is (%s)',
  async (query) => {
    const { phone, cards, status, runtime } = await talking({ query, open: [['Miete überweisen', 'money']] });
    // There is no work that this word could end, so it is treated as something said to the agent.
    phone.say('Stopp.');
    await phone.next('turn-end', ({ turn }) => turn === 1);
    // Not even an `asked` message may have been sent, since the card was never queued for a
    // question.
    expect([cards.map(status), phone.all('asked')]).toEqual([['open'], []]);
    expect(runtime.runs.at(-1)?.prompt).toMatch(/\n\nStopp\.$/);
  },
);

it('answers while a mail of the chat waits for its approval, and sends the mail after the call', async () => {
  const { phone, cards, status, announced } = await talking({
    open: [['Mail an Weber senden', 'communicate']],
    isAwaited: true,
  });
  phone.say('Was steht heute an?');
  await phone.next('turn-end', ({ turn }) => turn === 1);
  expect(cards.map(status)).toEqual(['open']);
  // A click gets no spoken reply while the answer is played.
  await sleep(200);
  // The wait for this card was queued before the call, yet the expected words are those for a card
  // that no run is waiting for at the time of the click.
  phone.send({ type: 'approval', messageId: cards[0] ?? '', approve: true });
  await announced('Alles klar, mach ich nach dem Anruf.');
});

it('says that an action approved on its card follows after the call, and tells the agent', async () => {
  const { phone, cards, engine, announced, runtime } = await talking({
    open: [['Miete überweisen', 'money']],
  });
  const by = { kind: 'human', userId: OWNER_ID } as const;
  // Decided through the engine and not by the phone, so the call learns of it from the card's
  // event. It then leaves a notice for the quiet moment.
  engine.tasks.decideApproval(cards[0] ?? '', { decision: 'approve' }, by);
  await announced('Alles klar, mach ich nach dem Anruf.');
  await phone.next('turn-end', ({ turn }) => turn === 1);
  phone.say('Ist die Miete raus?');
  await phone.next('turn-end', ({ turn }) => turn === 2);
  // The next prompt has to carry the decision, or the agent could not answer the question about
  // the rent.
  expect(runtime.runs.at(-1)?.prompt).toContain('führst es gleich nach dem Anruf aus: Miete überweisen.');
  // The state `done` would claim that the action has already happened.
  expect(phone.all('state').map(({ state }) => state)).not.toContain('done');
});

it.each([
  ['a word that is over before the client pauses its playback', false],
  ['a word for which the client pauses its playback', true],
])('takes %s as an answer to the agent until the title of the card was played', async (_what, isPaused) => {
  // At 40 ms per character, the question plays long enough to be interrupted before its title is
  // over.
  const { phone, openCard, status, asked, announced, runtime } = await talking({ msPerCharacter: 40 });
  const card = openCard('Datei überschreiben: kunden.csv', 'internal');
  // Says a word early in the question. With a pause, the client's report "Ich brauche" is what
  // counts as heard. Without one, the sound played so far counts: about 300 ms, or some seven
  // characters. Neither reaches the title.
  const answer = async (word: string) => {
    phone.begin();
    if (isPaused) phone.send({ type: 'paused', heard: 'Ich brauche' });
    await sleep(100);
    phone.end(word, { durationMs: 400 });
  };
  // The question takes turn 1 and "Ja." turn 2. The card is then asked about again in turn 3,
  // "Nein." takes turn 4, and turn 5 asks once more.
  for (const [turn, word] of [
    [2, 'Ja.'],
    [4, 'Nein.'],
  ] as const) {
    await phone.next('sound', (sound) => sound.turn === turn - 1);
    await sleep(200);
    await answer(word);
    await phone.next('turn-end', (end) => end.turn === turn);
    expect(runtime.runs.at(-1)?.prompt).toContain(`\n\n${word}`);
    // The early word neither decides the card nor leaves it marked as asked about.
    expect([status(card), asked()]).toEqual(['open', null]);
  }
  await announced('Ich brauche kurz dein Okay: Datei');
  // Measured from the first sound of the third question, because the two earlier ones were cut
  // off.
  const startedAt = (await phone.next('sound', ({ turn }) => turn === 5)).atMs;
  const { atMs } = await phone.next('asked', ({ messageId }) => messageId === card);
  // The title ends after 56 characters.
  expect(atMs - startedAt).toBeGreaterThan(2200);
  // The same short word as before, but now after the title, so it decides the card.
  phone.begin();
  phone.end('Ja.', { durationMs: 400 });
  await announced('Alles klar, mach ich nach dem Anruf.');
  expect(status(card)).toBe('approved');
});

it('decides the card that was asked about when the yes is recognised only after hang-up', async () => {
  const { phone, openCard, status, engine, chat, speech } = await talking();
  // Delays the transcript, so that the hang-up below arrives before the yes is recognised.
  speech.transcriptMs = 100;
  const card = openCard('Notiz ändern', 'internal');
  await phone.next('asked', ({ messageId }) => messageId === card);
  phone.say('Ja.');
  phone.send({ type: 'hang-up' });
  // Shows each message as the type of its card, or as its author if it has none.
  const messages = () => engine.store.messages(chat.id).map(({ author, card }) => card?.type ?? author);
  await expect.poll(() => status(card)).toBe('approved');
  // The agent carries out what was approved below the call.
  expect(messages().slice(0, 2)).toEqual(['approval', 'call']);
  // The yes was used up by the card and must not turn up in the chat as a message of the person.
  expect(messages()).not.toContain('human');
});

it.each([
  ['before their yes is recognised', false],
  ['while the agent says so', true],
])('says in the chat that a mail still needs a click if the person hangs up %s', async (_when, isTold) => {
  // The refusal has 61 characters and so plays for about 1.2 seconds, which leaves time to hang up
  // during it.
  const { phone, openCard, status, announced, engine, chat, speech } = await talking({ msPerCharacter: 20 });
  speech.transcriptMs = 100;
  const card = openCard('Mail an Weber senden', 'communicate');
  await phone.next('asked', ({ messageId }) => messageId === card);
  phone.say('Ja.');
  // If the person hangs up first, the yes is judged after the end of the call. Otherwise the
  // refusal is cut off while it is being spoken. Both must leave the same notice.
  if (isTold) await announced('Das hat Wirkung nach außen.');
  phone.send({ type: 'hang-up' });
  const notices = () => engine.store.chat(chat.id)?.notices?.map(({ text }) => text) ?? [];
  await expect
    .poll(notices)
    .toEqual([
      'Noch nicht entschieden: „Mail an Weber senden“. Das hat Wirkung nach außen. Bestätige es bitte auf der Karte.',
    ]);
  expect(status(card)).toBe('open');
});

it('gives a click no spoken reply while the agent speaks', async () => {
  const { phone, openCard, status } = await talking({
    script: async () => 'Das ist der erste Satz. Hier kommt der zweite Satz.',
    msPerCharacter: 20,
  });
  phone.say('Erzähl mal.');
  await phone.next('sound', ({ turn }) => turn === 1);
  const mail = openCard('Mail senden', 'communicate');
  // A click may approve a mail, unlike a spoken yes, so this succeeds while the 51 characters of
  // the answer are still playing for about a second.
  phone.send({ type: 'approval', messageId: mail, approve: true });
  await expect.poll(() => status(mail)).toBe('approved');
  await phone.next('turn-end', ({ turn }) => turn === 1);
  await sleep(100);
  // Neither a reply to the click nor a question about the decided card may follow as a turn of its
  // own.
  expect(phone.all('text').filter(({ role, turn }) => role === 'agent' && turn > 1)).toEqual([]);
});

/**
 * Tells a report from an ordinary utterance by the `<in_call>` tag in the prompt. The answer
 * "STILL" makes the report end without a spoken word.
 */
const answerSlowly: MockScript = async ({ input }) => {
  if (!input.prompt.includes('<in_call>')) return 'Gern.';
  return input.prompt.includes('nichts Neues') ? 'STILL' : 'Übrigens, die Rechnung ist da.';
};

it('speaks reports when the call is quiet, and counts them once they are heard', async () => {
  const { phone, engine, chat, speech } = await talking({ script: answerSlowly });
  // Hands a report to the running call and resolves with what became of it. If no call is
  // registered for the chat, the promise stays pending.
  const wake = (text: string) =>
    new Promise<CallWakeResult>((resolve) => engine.callWakeCalls.get(chat.id)?.(text, resolve));
  // The person has begun to talk, so the call is not quiet and the report has to wait.
  phone.begin();
  const waiting = wake('Die Rechnung ist da.');
  await sleep(900);
  expect(phone.all('state').some(({ state }) => state === 'working')).toBe(false);
  // The begun utterance is dropped without words, which makes the call quiet again and lets the
  // report through.
  phone.send({ type: 'speech-discard' });
  expect(await waiting).toEqual({ kind: 'said' });
  await phone.next('sound', ({ turn }) => turn === 1);
  await phone.next('turn-end', ({ turn }) => turn === 1);

  expect(await wake('Es gibt nichts Neues.')).toEqual({ kind: 'silent' });
  await phone.next('turn-end', ({ turn }) => turn === 2);
  expect(phone.received.some((message) => message.type === 'sentence' && message.turn === 2)).toBe(false);

  // The person hangs up before the first sound. The call is stored all the same, since a report was heard.
  speech.stalled.add('speech');
  // With speech stalled, the sentence goes out as text but no sound follows. The report therefore
  // does not count as heard.
  const unheard = wake('Die Rechnung ist da.');
  await phone.next('sentence', ({ turn }) => turn === 3);
  phone.send({ type: 'hang-up' });
  expect(await unheard).toEqual({ kind: 'returned' });
  const { messageId } = await phone.next('end');
  // The end of the pattern is fixed, so neither the silent report nor the unheard one may appear
  // in the stored call.
  expect(engine.store.message(messageId ?? '')?.text).toMatch(
    /^Anruf · 0:0\d\nAda: Übrigens, die Rechnung ist da\.$/,
  );
});

it.each([
  ['at once', false],
  ['after they have talked over it', true],
])(
  'a report on which the agent still works comes again if the person hangs up %s',
  async (_when, isTalkedOver) => {
    // Holds the agent's run open until the end of the test, so the person hangs up while the work
    // is unfinished.
    const isDone = deferred<void>();
    const { phone, engine, chat } = await talking({
      script: async ({ norv }) => {
        // During a tool call, the voice fills the pause with a sentence.
        await norv('commit', {});
        await isDone.promise;
        return 'Sie ist raus.';
      },
    });
    const report = new Promise<CallWakeResult>((resolve) => {
      engine.callWakeCalls.get(chat.id)?.('Schick die Rechnung.', resolve);
    });
    await phone.next('sound', ({ turn }) => turn === 1);
    if (isTalkedOver) {
      // Talking over the filler sentence ends the voice but not the run, so the report is still
      // unsettled afterwards.
      phone.send({ type: 'interrupt', heard: 'Moment' });
      await phone.next('cancel');
    }
    phone.send({ type: 'hang-up' });
    expect(await report).toEqual({ kind: 'returned' });
    // Lets the held script finish once the outcome is known.
    isDone.resolve();
  },
);

it.each([
  ['the person hangs up', false],
  ['the daemon ends', true],
])('a report comes again if %s while it is being played', async (_when, isShutdown) => {
  const { phone, engine, chat } = await talking({ script: answerSlowly, msPerCharacter: 50 });
  // Collected in a list, so that a second outcome for the same report would show up too.
  const outcomes: CallWakeResult[] = [];
  engine.callWakeCalls.get(chat.id)?.('Die Rechnung ist da.', (outcome) => outcomes.push(outcome));
  // Synthesis is faster than playback, so the daemon has sent everything by now.
  await phone.next('turn-end', ({ turn }) => turn === 1);
  // Stands for the shutdown of the daemon. The outcome is checked right afterwards without
  // waiting, so hanging up must settle the report synchronously.
  if (isShutdown) for (const call of engine.runningCalls) call.hangUp('lost');
  else {
    phone.send({ type: 'hang-up' });
    await phone.next('end');
  }
  expect(outcomes).toEqual([{ kind: 'returned' }]);
});

it.each(['Danke, tschüss!', 'Okay, danke, tschüss!'])(
  'a report comes again if the person says "%s" over its first words and then hangs up',
  async (words) => {
    const { phone, engine, chat } = await talking({ script: answerSlowly, msPerCharacter: 50 });
    const report = new Promise<CallWakeResult>((resolve) => {
      engine.callWakeCalls.get(chat.id)?.('Die Rechnung ist da.', resolve);
    });
    await phone.next('turn-end', ({ turn }) => turn === 1);
    phone.begin();
    // Just the first 9 of the report's 30 characters count as played.
    phone.send({ type: 'paused', heard: 'Übrigens,' });
    phone.end(words);
    // Waits until the goodbye is recognised, so that the hang-up follows the words and does not
    // overtake them.
    await phone.next('text', ({ text }) => text === words);
    phone.send({ type: 'hang-up' });
    expect(await report).toEqual({ kind: 'returned' });
  },
);

it('a report that is cut off with the talk key counts once the next answer is heard, and not before', async () => {
  const { phone, engine, chat } = await talking({ script: answerSlowly, msPerCharacter: 50 });
  // Starts a report, cuts it off after its first word and checks that it stays undecided for 400
  // ms. It returns the list, which later outcomes still go into.
  const cutOff = async (turn: number) => {
    const outcomes: CallWakeResult[] = [];
    engine.callWakeCalls.get(chat.id)?.('Die Rechnung ist da.', (outcome) => outcomes.push(outcome));
    await phone.next('turn-end', (end) => end.turn === turn);
    phone.send({ type: 'interrupt', heard: 'Übrigens,' });
    await sleep(400);
    expect(outcomes).toEqual([]);
    return outcomes;
  };
  const repeated = await cutOff(1);
  // The answer to this question is turn 2, and hearing it settles the report. The next report is
  // therefore turn 3.
  phone.say('Was ist da?');
  await expect.poll(() => repeated).toEqual([{ kind: 'said' }]);
  const missed = await cutOff(3);
  phone.send({ type: 'hang-up' });
  await expect.poll(() => missed).toEqual([{ kind: 'returned' }]);
});

it('tells the agent what it has done for a promise that it keeps again, because nobody has heard it', async () => {
  const hasActed = deferred<void>();
  const { phone, engine, agent, chat, runtime } = await talking({
    script: async ({ input, norv }) => {
      // The tool is used just in the run during the call. The pause after it leaves time to hang
      // up before the result is spoken.
      if (input.prompt.includes('<in_call>')) {
        await norv('commit', {});
        hasActed.resolve();
        await sleep(500);
      }
      return 'Sie ist raus.';
    },
  });
  const wish = { what: 'Die Rechnung schicken', when: new Date().toISOString() };
  const { commitment } = createCommitment(engine, agent, chat, wish, 'agent');
  engine.fulfillCommitment(commitment?.id ?? '');
  await hasActed.promise;
  phone.send({ type: 'hang-up' });
  await phone.closed;
  // The second run is the repetition after the call.
  await expect.poll(() => runtime.runs.length).toBe(2);
  // The new prompt must name the tool already used and warn against doing the work twice. The
  // promise itself may stand some lines further down.
  expect(runtime.runs[1]?.prompt).toMatch(
    /Werkzeuge: commit\).* tu es nicht doppelt[\s\S]*Die Rechnung schicken/,
  );
});

it('ends when its client is gone, and the reports that the client missed come again', async () => {
  // Timeouts stay real, so the short sleeps still work while intervals and the clock are moved by
  // hand.
  vi.useFakeTimers({ toFake: ['setInterval', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const { phone, engine, chat } = await talking({ script: answerSlowly });
  const wake = (text: string) =>
    new Promise<CallWakeResult>((resolve) => engine.callWakeCalls.get(chat.id)?.(text, resolve));
  // Moves the clock second by second, with a real pause of 10 ms after each, so that messages and
  // promises get their turn in between.
  const pass = async (seconds: number) => {
    for (let i = 0; i < seconds; i++) {
      vi.advanceTimersByTime(1000);
      await sleep(10);
    }
  };
  const spoken = wake('Die Rechnung ist da.');
  // Not awaited, because the clock has to run on while the next line waits for the sentence.
  void pass(5);
  await phone.next('sentence', ({ turn }) => turn === 1);
  phone.loseLine();
  // Handed in after the line is lost but before the call has noticed, so it must come back as
  // well.
  const missed = wake('Die Rechnung ist bezahlt.');
  await pass(20);
  expect(engine.runningCalls.size).toBe(1);
  await pass(15);
  expect(engine.runningCalls.size).toBe(0);
  expect(await Promise.all([spoken, missed])).toEqual([{ kind: 'returned' }, { kind: 'returned' }]);
});

it.each([true, false])(
  'passes on only the words that a tool call stems from (ids: %s)',
  async (toolUseIds) => {
    // Lets the first tool call wait until the second utterance has reached the agent.
    const nextUtterance = deferred<void>();
    const answers: Promise<string>[] = [];
    const { phone, engine, chat, runtime } = await talking({
      toolUseIds,
      script: async ({ input, norv }) => {
        const isReport = input.prompt.includes('<in_call>');
        const isFirst = input.prompt.endsWith('Mach es blau.');
        if (isReport) answers.push(norv('continue_task', { task_id: 'tsk_1' }));
        // With ids, the harness sends this tool call only during the turn of the next utterance.
        const after = toolUseIds ? { after: nextUtterance.promise } : {};
        // This call stems from the first utterance, even if it arrives during the second turn.
        if (isFirst) answers.push(norv('continue_task', { task_id: 'tsk_1' }, after));
        if (input.prompt.endsWith('Und wie spät ist es?')) nextUtterance.resolve();
        // With ids, the first run must not wait for its own tool call. That call is released in
        // turn 2, and the test does not speak again before turn 1 has ended, so both would wait
        // forever.
        if (!toolUseIds || !isFirst) await Promise.all(answers);
        return 'Gern.';
      },
    });
    const passedOn: string[] = [];
    // Replaces the real hand-over, so no task `tsk_1` has to exist, and records which words came
    // with each call.
    vi.spyOn(engine.tasks, 'continueFromCall').mockImplementation((_taskId, { utterance }) => {
      passedOn.push(utterance.question);
      return 'Weitergegeben.';
    });
    phone.say('Mach es blau.');
    await phone.next('turn-end', ({ turn }) => turn === 1);
    phone.say('Und wie spät ist es?');
    await phone.next('turn-end', ({ turn }) => turn === 2);
    expect(passedOn).toEqual(['Mach es blau.']);

    engine.callWakeCalls.get(chat.id)?.('Die Rechnung ist da.', () => {});
    await phone.next('turn-end', ({ turn }) => turn === 3);
    // The second entry is the tool call made during the report. No words of the person stand
    // behind a report, so the call is refused and nothing more is passed on.
    expect(await answers[1]).toContain('nicht vom Nutzer');
    expect(passedOn).toHaveLength(1);
    expect(runtime.warmStarted).toBe(1);
  },
);
