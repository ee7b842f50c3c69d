import { setTimeout as sleep } from 'node:timers/promises';
import { expect, it, vi } from 'vitest';
import type { MockScript } from '#runtime/mock/script.ts';
import { textOut } from './gate.ts';
import type { CallSession } from './index.ts';
import { callServer } from './testing.ts';
import { newTurn } from './turn.ts';

/**
 * Its three sentences have 23, 27 and 29 characters. At 40 ms per character they sound for 920,
 * 1080 and 1160 ms, about 3.2 s together, which leaves time to speak over them.
 */
const LONG = 'Das ist der erste Satz. Hier kommt der zweite Satz. Zum Schluss folgt der dritte.';
const answerWith =
  (text: string): MockScript =>
  async () =>
    text;

/** Starts a call and waits for the end of the greeting. */
async function talking(options: Parameters<typeof callServer>[0]) {
  const server = await callServer(options);
  const phone = server.call();
  await phone.next('turn-end');
  // `turn-end` says that the greeting was sent, not that it was played. At the default of 1 ms per
  // character its sound is over within these 30 ms, but at 40 ms it plays on for about 0.7 s.
  await sleep(30);
  // Reading the record ends the call, because the card is looked up through the message that `end`
  // names. Call it once, after everything else that needs the line.
  const transcript = async () => {
    phone.send({ type: 'hang-up' });
    const { messageId } = await phone.next('end');
    const card = server.engine.store.message(messageId ?? '')?.card;
    if (card?.type !== 'call') throw new Error('No record of the call');
    const lines = card.transcript.map(({ role, text, interrupted }) => {
      return `${role === 'human' ? '>' : '<'} ${text}${interrupted ? ' [-]' : ''}`;
    });
    return { lines, interruptions: card.interruptions };
  };
  return { ...server, phone, transcript };
}

it('waits when the person only pauses, and answers all their words together', async () => {
  const { phone, runtime, transcript } = await talking({
    thinkPauseMs: 1200,
    script: answerWith('Mach ich.'),
  });
  phone.say('Such die Rechnung raus.');
  // 800 ms is shorter than the think pause of 1200 ms, so the first answer is still held back when
  // the person goes on.
  await sleep(800);
  phone.begin();
  await sleep(100);
  const ended = phone.end('Und schick sie mir.');
  const sound = await phone.next('sound', ({ turn }) => turn > 0);
  // The pause has to count anew from the end of the second utterance. Counted from the first one,
  // the sound would come about 300 ms after `ended`.
  expect(sound.atMs - ended).toBeGreaterThan(1190);
  expect(sound.atMs - ended).toBeLessThan(1400);
  // The first words had already opened turn 1, which gives way to turn 2 without having made a
  // sound.
  expect(sound.turn).toBe(2);
  expect(runtime.runs.at(-1)?.prompt).toMatch(/\n\nSuch die Rechnung raus\. Und schick sie mir\.$/);
  await phone.next('turn-end', ({ turn }) => turn === 2);
  expect(await transcript()).toMatchObject({
    lines: ['> Such die Rechnung raus.', '> Und schick sie mir.', '< Mach ich.'],
    interruptions: 0,
  });
});

it('stops when the person talks over the agent, and keeps what was heard', async () => {
  const { phone, runtime, transcript } = await talking({ script: answerWith(LONG), msPerCharacter: 40 });
  phone.say('Erzähl mal.');
  await phone.next('sound', ({ turn, sentence }) => turn === 1 && sentence === 2);
  phone.begin();
  // The client's estimate ends inside "zweite". `atWordBoundary` sees that a letter follows and
  // cuts back to the last space, so prompt and record both end with "der".
  phone.send({ type: 'paused', heard: 'Das ist der erste Satz. Hier kommt der zwei' });
  expect(await phone.next('cancel')).toMatchObject({ turn: 1 });
  phone.end('Stopp, das reicht mir schon.', { durationMs: 1500 });
  // Hanging up before the answer is complete would count as an interruption too.
  await phone.next('turn-end', ({ turn }) => turn === 2);
  expect(runtime.runs.at(-1)?.prompt).toContain(
    '[unterbrochen nach: „Das ist der erste Satz. Hier kommt der“',
  );
  const { lines, interruptions } = await transcript();
  // The script gives the same long text to every turn, so a fourth line with the second answer
  // follows these three.
  expect(lines.slice(0, 3)).toEqual([
    '> Erzähl mal.',
    '< Das ist der erste Satz. Hier kommt der [-]',
    '> Stopp, das reicht mir schon.',
  ]);
  expect(interruptions).toBe(1);
});

it('tells the agent which orders a stop has ended, because the person may mean only one', async () => {
  const { phone, runtime } = await talking({
    script: async ({ input, say, norv }) => {
      say('Ich beginne gleich. Das dauert ein wenig. ');
      await norv('recall', { question: 'Müller' });
      // Only the run for the first order ends its prompt like this. The delay keeps that order
      // unfinished while the second one and the stop arrive.
      if (input.prompt.endsWith('Eine Rechnung, bitte.')) await sleep(5000);
      return 'Gut.';
    },
  });
  phone.say('Eine Rechnung, bitte.');
  await phone.next('sound', ({ turn }) => turn === 1);
  phone.say('Und zehn Stühle.');
  // The second order has to be recorded as words of its own before the stop, since `stoppedMarker`
  // names the orders only if there is more than one.
  await phone.next('text', ({ text }) => text === 'Und zehn Stühle.');
  phone.say('Stopp!');
  await phone.next('turn-end', ({ turn }) => turn === 3);
  expect(runtime.runs.at(-1)?.prompt).toContain(
    'Es ging um „Eine Rechnung, bitte.“ und „Und zehn Stühle.“. Meint er nur eines davon, tust du das andere.',
  );
});

it('sends an answer whose think pause ends in the same moment', async () => {
  const turn = newTurn({ nr: 1, kind: 'answer', holdUntil: 100.5 });
  const send = vi.fn();
  const call = { turn, send, utterance: null, openTranscripts: 0, ended: false } as unknown as CallSession;
  // The first reading gives 100, half a millisecond before the hold ends, and later ones give 101,
  // just after it. `newTurn` reads the clock as well, so the turn is created before this line and
  // does not use up the 100.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(101).mockReturnValueOnce(100);
  try {
    textOut(call, turn, { type: 'text', role: 'agent', turn: 1, text: 'Gut.', final: true });
    // Timers still run on real time, as only `performance.now()` is replaced.
    await sleep(20);
    expect(send).toHaveBeenCalledOnce();
  } finally {
    // Without this, a failed expectation would leave the clock standing at 101 for the tests that
    // follow.
    clock.mockRestore();
  }
});

it('goes on after an "okay", whose end comes 800 ms after the pause', async () => {
  const { phone } = await talking({ script: answerWith(LONG), msPerCharacter: 40 });
  phone.say('Erzähl mal.');
  await phone.next('turn-end', ({ turn }) => turn === 1);
  phone.begin();
  await sleep(300);
  phone.send({ type: 'paused', heard: 'Das ist' });
  await sleep(800);
  phone.end('Okay.', { durationMs: 650 });
  await phone.next('continue');
  await phone.next('nod');
  // An acknowledgement begins no turn, so an empty partial text has to remove it from the subtitles.
  await phone.next('partial', ({ text }) => text === '');
  expect(phone.all('cancel')).toEqual([]);
  // The one text is "Erzähl mal."; the "okay" must not become a line of the person.
  expect(phone.all('text').filter(({ role }) => role === 'human')).toHaveLength(1);
});

it('takes an "okay" over the end of its last question as the answer', async () => {
  const { phone, runtime } = await talking({
    script: answerWith('Sie ist da. Soll ich sie heute noch an die Buchhaltung in Hannover weitergeben?'),
    msPerCharacter: 40,
  });
  phone.say('Gibt es etwas Neues?');
  await phone.next('sound', ({ turn }) => turn === 1);
  // The greeting takes 0.7 s of the sound, and the answer the next 3.2 s.
  await sleep(3000);
  // About 3 s into the sound, the question has less than a second left to play. The same word that
  // only earns a nod in the middle of an answer is a reply here.
  phone.say('Okay.', { durationMs: 300 });
  // No message of the call marks the start of a run, so the prompt is polled until the new one is
  // there.
  await expect.poll(() => runtime.runs.at(-1)?.prompt).toMatch(/\n\nOkay\.$/);
});

it('answers an unfinished sentence after a cough', async () => {
  const { phone, transcript } = await talking({});
  phone.say('Such die Rechnung raus und');
  await phone.next('partial', ({ text }) => text.endsWith('und'));
  phone.begin();
  phone.send({ type: 'speech-discard' });
  // The recognised text is empty and adds no words, yet turn 1 still has to come, with the words
  // from before the cough.
  phone.say('');
  await phone.next('turn-end', ({ turn }) => turn === 1);
  expect((await transcript()).lines[0]).toBe('> Such die Rechnung raus und');
});

it('speaks each sentence once and in order when the voice fails and its substitute takes a while', async () => {
  const { phone, speech, engine, transcript } = await talking({
    script: async (run) => {
      run.say('Das ist der erste Satz. Hier kommt der zweite Satz. ');
      return 'Zum Schluss folgt der dritte.';
    },
  });
  // Bound before the spy replaces the method; otherwise the mock would call itself.
  const fallbackFor = engine.voices.fallbackFor.bind(engine.voices);
  vi.spyOn(engine.voices, 'fallbackFor').mockImplementation(async (agent, current) => {
    // During this second the turn has no voice, so the remaining sentences have to wait in order.
    await sleep(1000);
    speech.refusesFrom = {};
    return (await fallbackFor(agent, current)) ?? { ...current, providerId: 'ersatz' };
  });
  // The greeting and the first sentence are spoken.
  speech.refusesFrom = { speech: 3 };
  phone.say('Erzähl mal.');
  await phone.next('turn-end', ({ turn }) => turn === 1);
  // `sentence-end` carries only a number, so the text comes from the `sentence` message with the
  // same one. A sentence spoken twice would show up twice here.
  const heard = phone
    .all('sentence-end')
    .filter(({ turn }) => turn === 1)
    .map(
      ({ sentence }) =>
        phone.all('sentence').find((other) => other.turn === 1 && other.sentence === sentence)?.text,
    );
  expect(heard).toEqual(LONG.match(/[^.]+\./g)?.map((text) => text.trim()));
  expect(phone.all('hint')).toHaveLength(1);
  expect((await transcript()).lines).toEqual(['> Erzähl mal.', `< ${LONG}`]);
});

it.each([
  ['fails', 'Das hat nicht geklappt: Mock-Fehler: kaputt'],
  ['cannot begin', 'Die Kostengrenze ist erreicht.'],
])('says why an answer %s, and keeps the reason in the record', async (how, reason) => {
  const { engine, phone, transcript } = await talking({
    script: async () => {
      throw new Error('kaputt');
    },
  });
  // The script would throw here too, so a run that began despite the obstacle would give the other
  // reason and fail the test.
  if (how === 'cannot begin') vi.spyOn(engine, 'runObstacle').mockReturnValue(reason);
  phone.say('Such die Rechnung raus.');
  await phone.next('turn-end', ({ turn }) => turn === 1);
  expect(
    phone
      .all('sentence')
      .filter(({ turn }) => turn === 1)
      .map(({ text }) => text),
  ).toEqual([reason]);
  expect((await transcript()).lines).toEqual(['> Such die Rechnung raus.', `< ${reason}`]);
});

it('says that words were not understood, and that the person has to hold a button while speaking', async () => {
  const { phone, speech } = await talking({});
  const says = (text: RegExp) => phone.next('sentence', (sentence) => text.test(sentence.text));
  // Both ways of recognition refuse from the first request on, so no second one can rescue the
  // words. The voice still works and can say so.
  speech.refusesFrom = { realtime: 0, transcription: 0 };
  phone.say('Schick die Mail ab.');
  await says(/^Einen Satz von dir habe ich nicht verstanden/);
  phone.send({ type: 'echo' });
  await says(/^Ich höre mich selbst über deine Lautsprecher/);
});

it('lets the client speak when no provider is connected', async () => {
  const server = await callServer({ withoutSpeech: true });
  const phone = server.call('?mode=quick-call');
  const { voice, hint } = await phone.next('ready');
  expect([voice, hint]).toEqual([null, expect.stringContaining('Browserstimme')]);
  // A full call greets at once, and `browser: true` hands that sentence to the client to speak.
  // Recognition has no such substitute, so the person's words end in an error.
  const greeted = server.call();
  expect(await greeted.next('sentence')).toMatchObject({ turn: 0, browser: true });
  greeted.say('Hallo?');
  expect((await greeted.next('error')).message).toContain('Kein OpenAI-Key für die Spracherkennung');
  expect(greeted.all('sound')).toEqual([]);
});
