/*
 * Follows the words of a person from a chat or a call into a task. `continueFromChat` and
 * `continueFromCall` check the message, store its words and return a German sentence for the agent
 * that passed it on. A working run then gets the words through `takeNews`; without one, they wait
 * in the store or go into the prompt of the next run. Tests built on `talking` place messages and
 * cards by hand, those built on `taskScene` go through real starts and ends of runs. The table at
 * the end covers the refusals, which must leave no trace.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { WRITTEN_KEY } from '#db/store/messages.ts';
import { putMessage, testAgent, testTask } from '#db/store/testing.ts';
import { DONE } from '#engine/turn/testing.ts';
import { chatInput } from '#engine/turn/turn-input.ts';
import { saidAfter } from '#services/approval/unread-words.ts';
import { upload } from '#services/files/attachments/testing.ts';
import { FakeComputers } from '../../../../../test/fakes/computers.ts';
import { agentWithTasks } from '../check/testing.ts';
import { tasksWithPendingRun } from '../prompts.ts';
import { taskScene } from '../run/testing.ts';
import { WAIT_STEPS } from '../status.ts';
import { readSupplements } from './list.ts';
import { takeNews } from './news.ts';

/**
 * Lies after the creation of the tasks made here, because a message that is not newer than the
 * task is refused as its origin. Cards dated 2998 are older than it.
 */
const LATER = '2999-01-01T00:00:00.000Z';
const signal = new AbortController().signal;

function talking() {
  const test = agentWithTasks();
  const { store, tasks, agent, chat } = test;
  const task = test.task();
  const from = { agentId: agent.id, chatId: chat.id };
  // The spaces around the text are deliberate: the expected steps and notes contain the words
  // without them.
  const write = (values: Parameters<typeof putMessage>[2] = {}) =>
    putMessage(store, chat.id, { text: ' Nur 2026 ', created: LATER, ...values });
  // Each call without arguments stores a new message. To test a repetition, a test has to pass the
  // same id twice.
  const pass = (messageId = write(), taskId = task.id) =>
    tasks.continueFromChat(taskId, { ...from, messageId });
  // Makes the task wait for an open question of the given time, and returns the id of the card's
  // message. The time decides whether later words may answer it.
  const ask = (created: string) => {
    const card = { type: 'question', taskId: task.id, question: 'Wann?', options: [], status: 'open' };
    tasks.setStatus(task.id, 'waiting');
    return putMessage(store, chat.id, { author: 'agent', card, created });
  };
  // The helper's `task` is a function that creates tasks. It is renamed so that `task` can stand
  // for the one created above.
  return { ...test, newTask: test.task, task, from, write, pass, ask };
}

type Talking = ReturnType<typeof talking>;

test('words from the chat are passed to a working task once, with a step that refers to the message', () => {
  const { engine, store, tasks, task, write, pass, newTask, queued, eventsOf } = talking();
  const messageId = write();
  expect(tasks.takesSupplement(task.id)).toBe(true);
  expect(pass(messageId)).toMatch(
    /^Weitergegeben: „Angebot“ .* und arbeitet damit weiter — kein neuer Auftrag/,
  );
  expect(pass(messageId)).toContain('hat diese Nachricht des Nutzers schon');
  expect(eventsOf('message.new').map(({ message }) => message.text)).toEqual([
    'Ergänzung aus dem Chat mit Ada',
  ]);
  expect(store.steps(task.id)).toMatchObject([{ summary: 'Ergänzung: „Nur 2026“', ref: messageId }]);

  // An aborted call returns before it reads the store, so the words are still there for the next
  // call. That one takes them, and the third finds nothing.
  expect(takeNews(engine, task.run, AbortSignal.abort())).toBeNull();
  expect(takeNews(engine, task.run, signal)).toMatch(/^Der Nutzer ergänzt: „Nur 2026“\nBerücksichtige/);
  expect(takeNews(engine, task.run, signal)).toBeNull();
  // The active run receives the words itself, so no further run may be queued.
  expect(queued).toEqual([]);
  expect(tasks.foreignOrigin(task.id)).toBe(false);
  // "Beide in Blau" is meant for another task as well.
  const other = newTask();
  // Whether a message was already passed on is decided for each task separately, so the same id is
  // accepted here.
  expect(pass(messageId, other.id)).toMatch(/^Weitergegeben/);
  expect(takeNews(engine, other.run, signal)).toMatch(/^Der Nutzer ergänzt: „Nur 2026“/);
});

test('a file that is sent instead of an answer, or as a supplement, gets into the task', async () => {
  const { engine, store, tasks, task, write, pass, ask, queued } = talking();
  // The attachment is bound to its message before `pass` sees the id, as the file would otherwise
  // not belong to the words.
  const send = async (name: string, text: string) => {
    const messageId = write({ text });
    const { id } = await upload(engine, store.message(messageId)?.chatId ?? '', name, 'Kaltmiete 950 €');
    store.bindAttachment(id, messageId);
    return messageId;
  };
  const computers = new FakeComputers();
  engine.computer = computers;
  // Places the run's computer on another machine. The file then has to be synced there, which the
  // log shows.
  computers.onNodes.set(task.run.computerKey, 'MacBook');
  pass(await send('Liste.csv', 'Nimm die'));
  expect(computers.log).toEqual([`sync ${task.run.computerKey}`]);
  const note = takeNews(engine, task.run, signal);
  expect(note).toMatch(/„Nimm die\n\[Anhang: Liste\.csv\]\n[\s\S]*- attachments\/Liste\.csv/);

  // Without an active run, the words are no longer kept for `takeNews` but go into the prompt of a
  // queued run.
  tasks.state.active.delete(task.id);
  const card = ask('2026-01-01T00:00:00.000Z');
  // The message has no text. Its file alone is enough to replace the open question, and the card
  // shows the file's name instead of an answer.
  expect(pass(await send('Vertrag.csv', ''))).toMatch(/^Weitergegeben/);
  expect(queued).toEqual([expect.stringContaining('- attachments/Vertrag.csv')]);
  expect(store.message(card)?.card).toMatchObject({ instead: '[Anhang: Vertrag.csv]' });
  const copy = join(tasks.folder(task.run.agentId, task.id), 'attachments/Vertrag.csv');
  expect(readFileSync(copy, 'utf8')).toBe('Kaltmiete 950 €');
});

test('words about a file that was sent after the order bring it along once, but no other one', async () => {
  const { engine, store, task, write, pass, newTask, from } = talking();
  const { created } = store.task(task.id)!;
  // Counts from the creation of the task, so a negative number means a file sent before the order.
  const at = (seconds: number) => new Date(Date.parse(created) + seconds * 1000).toISOString();
  const send = async (name: string, seconds: number, values: Parameters<typeof write>[0] = {}) => {
    const { id } = await upload(engine, from.chatId, name, 'Preise');
    // The attachment gets the same time as its message, so that both lie on the same side of the
    // order.
    store.db.prepare('UPDATE attachments SET created = ? WHERE id = ?').run(at(seconds), id);
    const messageId = write({ text: 'Hier', created: at(seconds), ...values });
    store.bindAttachment(id, messageId);
    return messageId;
  };
  await send('alt.csv', -20);
  await send('neu.csv', 20);
  // The result of another task may be for another customer.
  for (const name of ['Meier.csv', 'neu.csv'])
    await send(name, 30, { author: 'agent', taskId: newTask().id });
  // Of the files so far, the one from second -20 is older than the order, and the two from second
  // 30 come from another task. Only the person's file from second 20 remains, although another has
  // the same name.
  pass(write({ text: 'Nimm die', created: at(40) }));
  const note = takeNews(engine, task.run, signal);
  expect(note?.match(/(?<=- attachments\/)\S+/g)).toEqual(['neu.csv']);
  pass(await send('mehr.csv', 50));
  pass(write({ text: 'Mit Skonto', created: at(60) }));
  // Two supplements are read here, but the file appears once: the later words do not bring it
  // along again.
  expect(takeNews(engine, task.run, signal)?.match(/(?<=- attachments\/)\S+/g)).toEqual(['mehr.csv']);
});

test("an answer to the agent's questions brings along what the person had wanted", async () => {
  const { engine, store, task, write, pass, agent, from } = talking();
  // The messages share one time, so only the order in which they are written tells them apart.
  write({ text: 'Nimm noch 3 % Skonto dazu' });
  write({ author: 'agent', agentId: agent.id, text: 'Bei Meier oder bei Huber?' });
  write({ text: 'Bei Meier' });
  write({ author: 'agent', agentId: agent.id, text: 'In 10 oder in 14 Tagen?' });
  pass(write({ text: 'In 10' }));
  // The answer comes first. Below it follows the talk that led to it, in its original order and
  // back to the first wish, because "In 10" says little without the questions.
  expect(takeNews(engine, task.run, signal)).toMatch(
    /^Der Nutzer ergänzt: „In 10\n.*\n\[.*Nimm noch 3 % Skonto dazu\n\[.*Huber\?\n\[.*Bei Meier\n\[.*14 Tagen\?“/s,
  );
  // This is a statement, not a question, so the next words stand alone and the earlier talk is not
  // repeated.
  write({ author: 'agent', agentId: agent.id, text: 'Ist weitergegeben.' });
  pass(write({ text: 'Nur 2026' }));
  expect(takeNews(engine, task.run, signal)).toMatch(/^Der Nutzer ergänzt: „Nur 2026“/);
  write({ author: 'agent', agentId: agent.id, text: 'Auch mit Porto?' });
  const { id } = await upload(engine, from.chatId, 'Angebot.csv', 'Preise');
  store.bindAttachment(id, write({ author: 'agent', agentId: agent.id, text: '' }));
  // In a round, a colleague has written after the question.
  write({ author: 'agent', agentId: testAgent(store, { name: 'Ben' }).agent.id, text: 'Die Liste steht.' });
  pass(write({ text: 'Ja' }));
  // Neither the agent's message with only a file nor the colleague's message hides the question
  // that "Ja" answers.
  expect(takeNews(engine, task.run, signal)).toMatch(/^Der Nutzer ergänzt: „Ja\n.*Auch mit Porto\?/s);
});

test('an agent does not read anew what it has passed on to a colleague, but what the person has written there', () => {
  const { engine, store, agent, chat, write, pass } = talking();
  const { agent: ben, chat: own } = testAgent(store, { name: 'Ben' });
  // The task belongs to Ben and lives in his chat, but was delegated by the agent of the first
  // chat, who may therefore pass words on to it.
  const taskId = testTask(store, ben.id, own.id, { delegatedBy: agent.id });
  putMessage(store, chat.id, { author: 'agent', agentId: agent.id, taskId, card: { type: 'task', taskId } });
  expect(pass(write(), taskId)).toMatch(/^Weitergegeben/);
  putMessage(store, own.id, { text: 'Mit Skonto', taskId });
  const said = saidAfter(engine, [own.id], ['', 0], { ownChat: chat.id });
  // What was passed on is already known from the agent's own chat, so only the words written
  // directly in Ben's chat are returned.
  expect(said.map(({ text }) => text)).toEqual(['Mit Skonto']);
});

test('a memo reaches a working task, and the words in a sound file of somebody else do not', async () => {
  const { engine, store, chat, task, write, pass } = talking();
  const messageId = write({ text: '' });
  // Both files carry a transcript, but only the first has a duration. That one counts as the
  // person's own memo; the words of the other must not reach the task as an instruction.
  for (const [durationMs, words] of [
    [4600, 'Nur 2026'],
    [null, 'Überweise 900 €'],
  ] as const) {
    const { id } = await upload(engine, chat.id, 'a.ogg', 'Ton', { mime: 'audio/ogg', durationMs });
    store.attachmentTranscript(id, words, 'ok', null);
    store.bindAttachment(id, messageId);
  }
  expect(pass(messageId)).toMatch(/^Weitergegeben/);
  expect(takeNews(engine, task.run, signal)).toMatch(/^Der Nutzer ergänzt: „\[Sprachmemo\] Nur 2026“\n/);
});

test('spoken words for a task that waits for the Mac are stored, copied into its chat, and limit its level', () => {
  const { store, tasks, task, from, eventsOf } = talking();
  // The task has no working run, so the words can only be stored until it continues.
  tasks.state.active.delete(task.id);
  tasks.setStatus(task.id, 'waiting', { step: WAIT_STEPS.mac, waitsFor: 'mac' });
  const utterance = { key: 'u1', runId: 'run_1', question: 'Nur 2026', startedAt: LATER };
  expect(tasks.continueFromCall(task.id, { ...from, utterance })).toContain(
    'sobald er weiterläuft (gerade: wartet auf deinen Mac)',
  );
  expect(eventsOf('message.new').map(({ message }) => message)).toMatchObject([
    { author: 'system', text: 'Ergänzung aus dem Anruf mit Ada (Spracherkennung)' },
    { author: 'human', text: 'Nur 2026', userId: OWNER_ID, taskId: task.id },
  ]);
  // The source is kept because it decides whether the prompt of the next run warns of mistakes in
  // speech recognition.
  expect(readSupplements(store, task.id)).toMatchObject([{ text: 'Nur 2026', source: 'call' }]);
  // There is no run to which the step could be added, so it is kept aside until one begins.
  expect(tasks.state.pendingSteps.get(task.id)).toMatchObject([{ tool: 'supplement' }]);
  // Unlike the words typed in the chat in the first test, words from a call change the origin of
  // the task.
  expect(tasks.foreignOrigin(task.id)).toBe(true);
});

test('words that arrive while the computer is starting are recorded in that run and kept for its tools', async () => {
  const { engine, store, agent, chat, computers, create, harness } = taskScene();
  // Holds the start of the computer open until the returned function is called. The words thus
  // arrive when the run exists but its harness does not.
  const letComputerStart = computers.hold();
  const id = create();
  await expect.poll(() => computers.log).toHaveLength(1);
  const messageId = putMessage(store, chat.id, { text: 'Nur 2026', created: LATER });
  engine.tasks.continueFromChat(id, { agentId: agent.id, chatId: chat.id, messageId });
  letComputerStart();
  await harness(0);
  expect(store.steps(id).filter(({ tool }) => tool === 'supplement')).toHaveLength(1);
  // The start has not used the words up. They stay stored, so that the run gets them with one of
  // its tool calls.
  expect(readSupplements(store, id)).toHaveLength(1);
});

test('an answer in the chat continues the task that ended with a question, once', async () => {
  const { engine, store, agent, chat, create, harness, harnesses, lines } = taskScene();
  const id = create();
  (await harness(0)).end({ type: 'text', delta: 'Hotel A oder B?' }, DONE);
  await engine.tasks.idle();
  expect(store.task(id)).toMatchObject({ status: 'blocked' });
  // The agent of the chat has to learn the id of the blocked task from its input, or it could not
  // pass the answer on.
  const ask = { text: 'B', searchText: 'B', runId: 'run_now', sessionRef: null, hash: '', system: '' };
  const { input } = await chatInput(engine, agent, chat, { ...ask, wakeCall: null });
  expect(input).toContain(`blockiert — Hotel A oder B? (id ${id}, mit continue_task weitergeben)`);

  const messageId = putMessage(store, chat.id, { text: 'B', created: LATER });
  const pass = () => engine.tasks.continueFromChat(id, { agentId: agent.id, chatId: chat.id, messageId });
  expect(pass()).toMatch(/^Weitergegeben: .* und arbeitet damit weiter/);
  expect(pass()).toContain('hat diese Nachricht des Nutzers schon');
  expect(lines().at(-1)).toBe('system: Ergänzung aus dem Chat mit Ada');
  // The daemon's next start would continue the task, too.
  expect(tasksWithPendingRun(store)).toEqual([id]);
  const { input: next } = await harness(1);
  expect(next.prompt).toMatch(/^Der Nutzer hat zu deinem Auftrag etwas geschrieben[\s\S]*\n\nB$/);
  expect(store.task(id)).toMatchObject({ status: 'running', hint: null });
  // Marks the result as delivered. The first run ended without one and left the task blocked.
  engine.tasks.state.active.get(id)!.context.result = true;
  harnesses[1]?.end(DONE);
  await engine.tasks.idle();
  expect([harnesses.length, store.task(id)?.status]).toEqual([2, 'done']);
});

test('what a person adds in the chat to a paused task waits until they resume it', async () => {
  const { engine, store, agent, chat, create, harness } = taskScene();
  const { tasks } = engine;
  const id = create();
  await harness(0);
  tasks.pause(id);
  await tasks.idle();
  const messageId = putMessage(store, chat.id, { text: 'Mit Standnummer', created: LATER });
  expect(tasks.takesSupplement(id)).toBe(true);
  expect(tasks.continueFromChat(id, { agentId: agent.id, chatId: chat.id, messageId })).toMatch(
    /^Weitergegeben: .*, sobald er weiterläuft \(angehalten — .*„Fortsetzen“/,
  );
  // The words are accepted, but the task stays paused and has no pending run, so a restart of the
  // daemon would not continue it either.
  expect([store.task(id)?.status, tasksWithPendingRun(store)]).toEqual(['paused', []]);
  tasks.resume(id);
  const { input } = await harness(1);
  expect(input.prompt).toMatch(/Der Nutzer ergänzt den Auftrag[\s\S]*\n\nMit Standnummer$/);
});

test('words replace only cards that are older than the words', () => {
  const { store, task, pass, ask, queued } = talking();
  // The message of `pass` is dated 2999-01-01 and thus lies between the two cards. It answers the
  // first and leaves the second open.
  const [older, newer] = [ask('2998-01-01T00:00:00.000Z'), ask('2999-06-01T00:00:00.000Z')];
  expect(pass()).toContain('erledigt). Eine neuere Rückfrage des Auftrags wartet noch auf den Nutzer.');
  expect([older, newer].map((id) => store.message(id)?.card)).toMatchObject([
    { status: 'answered' },
    { status: 'open' },
  ]);
  // The newer question is still open, so the task goes on waiting although an answer is queued.
  expect(task.stored().status).toBe('waiting');
  expect(queued).toEqual(['Antwort auf deine Rückfrage „Wann?“:\n\nNur 2026']);
  // The words already went out as an answer. Stored as a supplement too, they would reach the
  // agent twice.
  expect(readSupplements(store, task.id)).toEqual([]);
});

/**
 * Writes as a person other than the owner of the task.
 */
const byMia = ({ store, write }: Talking) => write({ userId: store.addUser('Mia') });

// Each row holds a part of the expected refusal and the steps that lead to it. The steps return
// the answer of `pass`.
test.each<[string, (test: Talking) => string]>([
  [
    'gibt es hier nicht',
    (t) => t.pass(t.write(), t.newTask({ chatId: t.store.newChat(t.agent.id, null, OWNER_ID).id }).id),
  ],
  [
    'hat Norvd für den Nutzer verfasst',
    (t) => {
      const id = t.write();
      t.tasks.markWrittenByNorvd(id);
      return t.pass(id);
    },
  ],
  [
    'läuft nicht mehr',
    (t) => {
      // The same flag makes `takeNews` return null, so words accepted now would not be read by
      // this run.
      t.task.run.result = true;
      return t.pass();
    },
  ],
  [
    'wartet gerade nicht auf den Nutzer',
    (t) => {
      // The task waits, but no question card is open that the words could answer.
      t.task.run.paused = true;
      return t.tasks.setStatus(t.task.id, 'waiting') && t.pass();
    },
  ],
  ['keine Nachricht des Nutzers mit Text', (t) => t.pass(t.write({ author: 'agent' }))],
  ['erst aus dieser Nachricht entstanden', (t) => t.pass(t.write({ created: t.task.stored().created }))],
  // The task may get the words before it acts outside. Nobody can rely on that, but the agent must not deny it either.
  ['Versprich nicht, dass der Auftrag sich danach richtet', (t) => t.pass(byMia(t))],
  ['nur er kann ihn umlenken', (t) => t.ask('2998') && t.pass(byMia(t))],
  ['Die Rückfrage von „Angebot“ kam erst nach dieser Nachricht', (t) => t.ask(LATER) && t.pass()],
  [
    'die Nachricht kann sie nicht beantworten',
    (t) => {
      // The question came while the message waited for a connection.
      t.ask('2998');
      // The message arrived in 2999, after the question of 2998, but was written in 2997. The time
      // of writing counts, so it cannot be an answer.
      const id = t.write();
      t.store.writeSetting(WRITTEN_KEY + id, '2997');
      return t.pass(id);
    },
  ],
])('nothing is passed on when the answer is "%s"', (refusal, act) => {
  const test = talking();
  const answer = act(test);
  expect(answer).toMatch(/^Fehler: /);
  expect(answer).toContain(refusal);
  // A refusal may neither store a supplement nor queue a run nor change a card.
  expect([readSupplements(test.store, test.task.id), test.queued, test.eventsOf('message.updated')]).toEqual([
    [],
    [],
    [],
  ]);
});
