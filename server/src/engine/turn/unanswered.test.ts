/*
 * Checks which earlier messages the input of a turn repeats because the agent has not answered
 * them, and how that input tells the age of a message that comes late. The tests create such
 * messages in three ways: they store them directly without a turn, let a cost limit refuse them,
 * or add an entry for a waiting turn. The next turn then runs, and its prompt is read from the
 * recorded runs. Two clocks matter: messages are stamped with the system time, while `clock.now`
 * is the engine's present, so a test makes a message old by moving one against the other.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { updateBudgetSettings } from '#services/budget/settings.ts';
import { upload } from '#services/files/attachments/testing.ts';
import { whenIdle } from '../chats/queue.ts';
import { createCommitment } from '../wake/commitments.ts';
import { DONE, heldRuntime, scripted, talkingChat } from './testing.ts';

/**
 * Part of the sentence above the messages that were left without an answer. Tests that expect no
 * such block check that it is missing.
 */
const HEADING = /nie geantwortet/;
/**
 * Matches the time before a listed message, such as 'Fr., 31.01.31, 23:57: '. `String.raw` keeps
 * the backslashes for the `new RegExp` calls that insert it.
 */
const TIME = String.raw`\w\w\., \d\d\.\d\d\.\d\d, \d\d:\d\d: `;

it('a message that got no turn is in the next input, and only there', async () => {
  // The run costs 1 dollar, which is more than the limit set below and less than the one after it.
  const runtime = scripted([{ ...DONE, text: 'Ja.', usage: { ...DONE.usage, usd: 1 } }]);
  const { engine, chat, ask } = await talkingChat({ runtime });
  const { store } = engine;
  // A function, because the list of runs grows with each turn.
  const lastInput = () => runtime.runs.at(-1)?.prompt ?? '';
  await ask('Hallo');
  // A kill leaves a message like this one: it is stored, but its place in the queue is gone.
  store.addMessage({ chatId: chat.id, author: 'human', text: 'Wie viele Belege waren es?' });
  // The first run has already used up this limit, so the next message is stored but gets no run.
  updateBudgetSettings(store, { monthlyEur: 0.5 });
  await ask('Denk an die Rechnungen');
  expect(runtime.runs).toHaveLength(1);

  updateBudgetSettings(store, { monthlyEur: 10 });
  await ask('Mach weiter');
  // The two messages come in separate groups: one has lost its place, the other was refused and
  // has waited. The new message is last, and the `$` makes sure that nothing follows it.
  expect(lastInput()).toMatch(
    new RegExp(
      `kein Auftrag: .*\\n- ${TIME}Wie viele Belege waren es\\?\\n\\nDiese Nachrichten haben gewartet.* geben nur die neue Nachricht weiter.*\\n- ${TIME}Denk an die Rechnungen\\n\\nDie neue Nachricht:\\nMach weiter$`,
    ),
  );
  await ask('Danke');
  // The turn before has told both messages, so telling them again would make the agent act on them
  // twice.
  expect(lastInput()).not.toMatch(HEADING);
});

it('a message whose answer was cut off halfway counts as answered', async () => {
  const runtime = scripted([DONE]);
  const { engine, chat, ask } = await talkingChat({ runtime });
  engine.store.addMessage({ chatId: chat.id, author: 'human', text: 'Schick die Rechnung ab' });
  // A cancelled answer still shows that the agent had read the order. Listing that order again
  // could lead to a second invoice.
  engine.store.addMessage({ chatId: chat.id, author: 'agent', text: 'Ich schicke', status: 'cancelled' });
  engine.store.addMessage({ chatId: chat.id, author: 'human', text: 'Und die zweite?' });
  await ask('Mach weiter');
  // The list item follows directly on the end of the introduction, so 'Und die zweite?' must be
  // the first entry, and the order before it is left out.
  expect(runtime.runs.at(-1)?.prompt).toMatch(
    new RegExp(`will\\.\\n- ${TIME}Und die zweite\\?\\n\\nDie neue Nachricht:\\nMach weiter$`),
  );
});

// An agent message after the person's words is not enough to count as their answer. The status
// does not settle it either, since the report is `done` like a normal answer.
it.each([
  ['an error', { text: 'Fehler: Start gescheitert', status: 'error' }],
  ['a report', { text: 'Der Auftrag ist fertig.', status: 'done' }],
] as const)(
  'a message that is followed by %s instead of its answer is in the next input',
  async (_, next) => {
    const runtime = scripted([DONE]);
    const { engine, chat, ask } = await talkingChat({ runtime });
    await ask('Hallo');
    engine.store.addMessage({ chatId: chat.id, author: 'human', text: 'Schick die Rechnung ab' });
    engine.store.addMessage({ chatId: chat.id, author: 'agent', ...next });
    await ask('Mach weiter');
    expect(runtime.runs.at(-1)?.prompt).toMatch(
      new RegExp(`will\\.\\n- ${TIME}Schick die Rechnung ab\\n\\nDie neue Nachricht:\\nMach weiter$`),
    );
  },
);

it('what a person wrote after an approval is in the input that tells it, also days later', async () => {
  const runtime = scripted([DONE]);
  const { engine, agent, chat, ask, clock } = await talkingChat({ runtime });
  const { store } = engine;
  clock.now = new Date();
  await ask('Hallo');
  const values = { cause: 'card', ref: 'msg_1', agentId: agent.id, chatId: chat.id } as const;
  // The approval is entered before the person writes 'Halt!', so these words are newer than the
  // decision and may take it back.
  const entry = store.addWaitingTurn({ ...values, created: clock.now.toISOString() });
  const say = (text: string) => store.addMessage({ chatId: chat.id, author: 'human', text }).id;
  say('Halt!');
  // Fifteen more messages and 60 hours lie between the objection and the turn. Neither may push
  // 'Halt!' out of the input, as the agent would then send the mail against the person's word.
  const others = Array.from({ length: 15 }, (_, nr) => say(`Etwas anderes ${nr}`));
  const lastMessageId = others.at(-1) ?? '';
  clock.now = new Date(clock.now.getTime() + 60 * 60 * 60_000);
  const cards = { keys: [], entries: [entry], lastMessageId };
  await engine.runAgent(chat, 'Freigegeben: Mail an Huber', { cards });
  // The approval comes first and the later words follow in order, beginning with the oldest.
  expect(runtime.runs.at(-1)?.prompt).toMatch(
    /\n\nFreigegeben: Mail an Huber\n\n.*\n- .*: Halt!\n- .*: Etwas anderes 0\n/,
  );
});

it('a change that waited for the cost limit also holds for an approved action', async () => {
  const runtime = scripted([DONE]);
  const { engine, agent, chat, ask } = await talkingChat({ runtime });
  await ask('Hallo');
  const message = { chatId: chat.id, author: 'human', text: 'Doch lieber 850 €' } as const;
  const { id: ref, created } = engine.store.addMessage(message);
  // The entry gives the message a turn that is still to come. The approved payment runs before
  // that turn, so its input has to bring the new amount along.
  engine.store.addWaitingTurn({ cause: 'message', ref, agentId: agent.id, chatId: chat.id, created });
  const cards = { keys: [], entries: [], lastMessageId: ref };
  await engine.runAgent(chat, 'Freigegeben: Zahlung an Huber', { cards });
  expect(runtime.runs.at(-1)?.prompt).toMatch(
    /Freigegeben: Zahlung an Huber\n\n.*haben gewartet.* gilt das auch für eine freigegebene\..*\n- .*: Doch lieber 850 €/,
  );
});

it('a promise that was called off on a weekend without the agent is kept with these words in mind', async () => {
  const runtime = scripted([DONE]);
  const { engine, agent, chat, ask, clock } = await talkingChat({ runtime });
  clock.now = new Date();
  await ask('Hallo');
  const say = (text: string) => engine.store.addMessage({ chatId: chat.id, author: 'human', text });
  say('Keine Mahnung an Huber!');
  // Both messages are unanswered, but this one also gets an entry for a turn of its own. The
  // prompt therefore lists the first as never answered and this one as about to be answered.
  const { id: ref, created } = say('Auch nicht an Maier!');
  engine.store.addWaitingTurn({ cause: 'message', ref, agentId: agent.id, chatId: chat.id, created });
  // Moves the engine 63 hours ahead, so the words are days old when the promise falls due.
  clock.now = new Date(clock.now.getTime() + 63 * 60 * 60_000);
  // The due time is counted from the engine's clock, not from the system time, which is 63 hours
  // behind.
  const when = new Date(engine.now().getTime() + 60_000).toISOString();
  const { commitment } = createCommitment(engine, agent, chat, { what: 'Mahnungen', when }, 'agent');
  const wakeCall = { kind: 'commitment', commitmentId: commitment?.id ?? '' } as const;
  await engine.runAgent(chat, '<wake_up>Mahnungen schicken</wake_up>', { wakeCall });
  // Both groups stand before the wake-up text, so the agent reads the objections before it reads
  // the order to send the reminders.
  expect(runtime.runs.at(-1)?.prompt).toMatch(
    /nie geantwortet.*\n- .*Keine Mahnung an Huber!\n\n.*gleich danach.*\n- .*Auch nicht an Maier!\n\n<wake_up>/,
  );
  // The session knows the first words now. The others still get a turn of their own.
  await engine.runAgent(chat, '<wake_up>Kasse zählen</wake_up>', { wakeCall });
  expect(runtime.runs.at(-1)?.prompt).not.toMatch(HEADING);
  expect(runtime.runs.at(-1)?.prompt).toMatch(/gleich danach.*\n- .*Auch nicht an Maier!\n\n<wake_up>/);
});

it('messages that wait for their turn are answered one by one', async () => {
  const { runtime, run } = heldRuntime();
  const { engine, chat } = await talkingChat({ runtime });
  for (const text of ['Eins', 'Zwei', 'Drei']) engine.sendMessage(chat.id, text);
  // While the first run is held, the other two messages are stored and unanswered, yet they still
  // have their places in the queue. Listing them would get them answered twice.
  for (const index of [0, 1, 2]) {
    const { input, answer } = await run(index);
    expect(input.prompt).not.toMatch(HEADING);
    answer();
  }
  await whenIdle(engine);
});

it('the files of a refused message come with the next one', async () => {
  const runtime = scripted([DONE]);
  const { engine, chat, ask } = await talkingChat({ runtime });
  const contract = await upload(engine, chat.id, 'vertrag.txt', 'Frist: 14 Tage');
  // With nothing left to spend, the message is refused. The mock is restored before the next
  // question, or that one would get no run either.
  const remaining = vi.spyOn(engine, 'norvRemaining').mockReturnValue(0);
  engine.sendMessage(chat.id, 'Welche Frist steht im Vertrag?', [contract.id]);
  await whenIdle(engine);
  remaining.mockRestore();
  await ask('Und jetzt?');
  // The refused message has started no run, so the first recorded prompt belongs to the second
  // question.
  expect(runtime.runs).toHaveLength(1);
  // The list names the attachment at its message, and the content of the file follows after the
  // new message.
  expect(runtime.runs[0]?.prompt).toMatch(
    /\[Anhang: vertrag\.txt\][\s\S]*Die neue Nachricht:\nUnd jetzt\?[\s\S]*Frist: 14 Tage/,
  );
});

it('photos with the same name and a repeated order stay in the order in which they were sent', async () => {
  const runtime = scripted([DONE]);
  const { engine, chat, ask } = await talkingChat({ runtime });
  const remaining = vi.spyOn(engine, 'norvRemaining').mockReturnValue(0);
  // An empty text stands for a photo without words. Both photos have the same name, so nothing but
  // their messages tells them apart.
  for (const text of ['', '', 'Buch sie', 'Noch nicht', 'Buch sie']) {
    const photo = text ? null : await upload(engine, chat.id, 'image.jpg', 'x', { mime: 'image/jpeg' });
    engine.sendMessage(chat.id, text, photo ? [photo.id] : []);
  }
  await whenIdle(engine);
  remaining.mockRestore();
  await ask('Und?');
  // Drops the part of the prompt up to the closing `now` tag, so that the list is searched in the
  // rest.
  const [, prompt = ''] = runtime.runs[0]?.prompt.split('</now>') ?? [];
  // The three `\S+` skip weekday, date and time. 'Buch sie' is listed once, at its later place:
  // after 'Noch nicht' it is the valid order, and at its first place it would seem to be
  // withdrawn. The photos are not merged, although their entries read the same.
  expect([...prompt.matchAll(/^- \S+ \S+ \S+ (.*)/gm)].map(([, text]) => text)).toEqual([
    '[Anhang: image.jpg]',
    '[Anhang: image.jpg]',
    'Noch nicht',
    'Buch sie',
  ]);
  expect(prompt.match(/<file name="image.jpg"/g)).toHaveLength(2);
});

it('a message that waited for more than five minutes comes with its age', async () => {
  const runtime = scripted([DONE]);
  const { engine, chat, ask, clock } = await talkingChat({ runtime });
  clock.now = new Date();
  await ask('Hallo');
  // The message is stamped with the real time while the engine is 40 minutes ahead, so it looks as
  // if it had waited that long.
  clock.now = new Date(Date.now() + 40 * 60_000);
  await ask('Schick die Rechnung ab');
  expect(runtime.runs.map(({ prompt }) => /also .* alt\. Ist sie überholt/.exec(prompt)?.[0])).toEqual([
    undefined,
    'also 40 Minuten alt. Ist sie überholt',
  ]);
  // Two questions and two answers: the age is part of the input and adds no message to the chat.
  expect(engine.store.messages(chat.id)).toHaveLength(4);
});

it('a message that reached the chat after newer words comes with its age', async () => {
  const runtime = scripted([DONE]);
  const { engine, chat, ask, clock } = await talkingChat({ runtime });
  clock.now = new Date();
  const fromPhone = async (text: string, ageMs: number) => {
    engine.sendMessage(chat.id, text, undefined, { ageMs });
    await whenIdle(engine);
  };
  // `ageMs` tells how long ago the message was written. Four and three minutes are below the limit
  // of five, and the two arrive in the order of writing, so neither gets an age.
  await fromPhone('Bestell zehn Karabiner', 240_000);
  await fromPhone('Und ein Seil', 180_000);
  await ask('Doch kein Seil');
  // Written 145 seconds ago, but it arrives after 'Doch kein Seil', which is newer. The age is
  // told although it is far below five minutes, and is rounded down to 2.
  await fromPhone('In Rot', 145_000);
  expect(runtime.runs.map(({ prompt }) => /also .* alt\. Ist sie überholt/.exec(prompt)?.[0])).toEqual([
    undefined,
    undefined,
    undefined,
    'also 2 Minuten alt. Ist sie überholt',
  ]);
});

it('a "Ja" that was written before the agent had asked its question comes with that', async () => {
  onTestFinished(() => void vi.useRealTimers());
  const { runtime, runs, run } = heldRuntime();
  const { engine, chat } = await talkingChat({ runtime });
  // Sets the date without faking the timers, so the held runs and `whenIdle` work as usual.
  const setSeconds = (seconds: number) => vi.setSystemTime(new Date(2031, 0, 31, 10, 0, seconds));
  setSeconds(0);
  engine.sendMessage(chat.id, 'Wie lange dauert die Prüfung?');
  const first = await run(0);
  setSeconds(5);
  // Sent at second 5, while the first answer is finished at second 10. The 'Ja' cannot refer to
  // the question in that answer.
  engine.sendMessage(chat.id, 'Ja, plan sie ein');
  setSeconds(10);
  first.answer('Einen halben Tag. Soll ich eine Firma suchen?');
  (await run(1)).answer();
  await whenIdle(engine);
  setSeconds(20);
  engine.sendMessage(chat.id, 'Danke');
  (await run(2)).answer();
  await whenIdle(engine);
  // The hint belongs to the second run alone. 'Danke' was written at second 20, after both
  // answers, and needs none.
  expect(runs.map(({ input }) => input.prompt.includes('noch nicht fertig'))).toEqual([false, true, false]);
});

it('a message from before midnight comes with its own day, even if it waited for two minutes only', async () => {
  onTestFinished(() => void vi.useRealTimers());
  const runtime = scripted([DONE]);
  const { ask, clock } = await talkingChat({ runtime });
  // This is 23:57 in the time that the prompt shows, three minutes before midnight.
  const written = new Date('2031-01-31T22:57:00Z');
  vi.setSystemTime(written);
  // After two minutes it is 23:59 on the same day, and no age is told. After four it is 00:01, and
  // 'morgen' would mean the wrong day without the date, although the wait is shorter than five
  // minutes.
  for (const minutes of [2, 4]) {
    clock.now = new Date(written.getTime() + minutes * 60_000);
    await ask('Erinner mich morgen um neun an den Zahnarzt');
  }
  expect(runtime.runs.map(({ prompt }) => /vom .* alt/.exec(prompt)?.[0])).toEqual([
    undefined,
    'vom 31.01.31, 23:57, also 4 Minuten alt',
  ]);
});
