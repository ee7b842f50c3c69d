/*
 * Exercises the cards on which an agent waits for a person, from the tool call that opens one to
 * the outcome, which goes either back to the waiting call or into the prompt of a new run. Tests
 * that need a blocked call start it without awaiting it, act on its card and only then await the
 * result, because awaiting it earlier would block the test. The prompts of new runs gather in
 * `queued`, so an empty list shows that no run was started. Failing decisions are tested together
 * with the state they must leave behind: an open card, a registered wait and no grant.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Preview } from '@norv/shared/records/approval';
import type { CardOf } from '@norv/shared/records/cards';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, test, vi } from 'vitest';
import { sha256Hex } from '#base/sha256.ts';
import { testRound } from '#db/store/testing.ts';
import type { PlannedFile } from '#services/approval/policy/planned-files.ts';
import { upload } from '#services/files/attachments/testing.ts';
import { checkGateway } from '../check/index.ts';
import { agentWithTasks, MAIL, SEND } from '../check/testing.ts';
import { addTaskMessage } from '../create.ts';
import { signInStep } from './after-sign-in.ts';
import { answerQuestion } from './decide.ts';
import { PAUSE } from './texts.ts';

/**
 * Nothing keeps the controller, so this signal never aborts. A wait that uses it has to end in
 * some other way, such as a decision or a cancelled task.
 */
const signal = new AbortController().signal;
/**
 * The line break in the question is deliberate: prompts have to show it on one line, as „Welches
 * Hotel?“.
 */
const question = (taskId: string): CardOf<'question'> => ({
  type: 'question',
  taskId,
  question: 'Welches\nHotel?',
  options: [],
  freeText: true,
  status: 'open',
});

test('an answer goes to the waiting call or to one new run, and a second answer is refused', async () => {
  const { engine, tasks, task, queued } = agentWithTasks();
  const { id, run, post } = task();
  const [awaited, late] = [post(question(id)), post(question(id))];
  // The wait is registered before the promise is returned, so the answer below finds it although
  // nothing has been awaited yet. The card in `late` gets no wait, and its answer therefore has to
  // become a prompt.
  const outcome = tasks.humanWait(run, awaited.id, signal);
  // A blank answer is refused before the card changes, so the next line can still answer the same
  // card. That answer is trimmed from ' A ' to 'A'.
  expect(() => answerQuestion(engine, awaited.id, ' ')).toThrow('Leere Antwort');
  expect(answerQuestion(engine, awaited.id, ' A ').card).toMatchObject({ status: 'answered', answer: 'A' });
  expect(await outcome).toEqual({ kind: 'answer', text: 'A' });
  expect(() => answerQuestion(engine, awaited.id, 'B')).toThrow('schon beantwortet');
  answerQuestion(engine, late.id, 'B');
  // One entry for two accepted answers: 'A' went to the waiting call and must not start a run as
  // well.
  expect(queued).toEqual(['Antwort auf deine Rückfrage „Welches Hotel?“: B']);
});

test('the decision of an app request goes to all waiting calls, or else to an unfinished task', async () => {
  const { tasks, task, queued } = agentWithTasks();
  const { id, run } = task();
  const stop = new AbortController();
  // Three waits share one card, and the middle one has its own signal. Ending it must remove only
  // its own resolver and leave the other two in the set.
  const outcomes = [signal, stop.signal, signal].map((own) => tasks.humanWait(run, 'msg_1', own));
  stop.abort();
  const granted = { ok: true, text: 'Notion ist frei.' };
  expect(tasks.cardDecided('msg_1', id, granted)).toBe(true);
  expect((await Promise.all(outcomes)).map(({ kind }) => kind)).toEqual(['answer', 'aborted', 'answer']);
  expect(queued).toEqual([]);

  // The first decision has removed the resolvers, so this one finds no waiting call and queues a
  // prompt. Once the task is done, the same call returns false and queues nothing, which leaves
  // one prompt in total.
  expect(tasks.cardDecided('msg_1', id, granted)).toBe(true);
  tasks.setStatus(id, 'done');
  expect(tasks.cardDecided('msg_1', id, granted)).toBe(false);
  expect(queued).toEqual(['Notion ist frei. Mach mit dem Auftrag weiter.']);
});

test('cancelling a task expires its cards and ends the waiting call', async () => {
  const { engine, store, tasks, task } = agentWithTasks();
  const { id, check, card, post } = task();
  const result = check(SEND, MAIL);
  const { approvalId } = (await card()).card;
  const asked = post(question(id));
  tasks.cancel(id);
  expect(await result).toEqual({ behavior: 'deny', message: 'Auftrag wurde abgebrochen. Beende den Lauf.' });
  expect(store.approval(approvalId)?.status).toBe('expired');
  // The question had no waiting call, yet cancelling expires it too. The error differs from the
  // 'schon beantwortet' of a card that was answered.
  expect(() => answerQuestion(engine, asked.id, 'A')).toThrow('Rückfrage ist verfallen');
});

test.each(['done', 'cancelled'] as const)(
  'the card of an approval that a %s task has not used says so',
  async (status) => {
    const { store, tasks, task, chat } = agentWithTasks();
    const { id, check, decideLate } = task();
    await decideLate(SEND, MAIL);
    await decideLate(SEND, { ...MAIL, subject: 'Rechnung' });
    // Uses up the first approval, whose input is the same. The one with the subject 'Rechnung'
    // stays unused, so only its card gets the outcome 'skipped' when the task ends.
    expect(await check(SEND, MAIL)).toMatchObject({ behavior: 'allow' });
    tasks.setStatus(id, status);
    const cards = store.messages(chat.id).map(({ card }) => card);
    expect(cards).toMatchObject([{ status: 'approved' }, { status: 'approved', outcome: 'skipped' }]);
    // `toMatchObject` ignores additional properties, so the absence of an outcome on the used
    // approval needs its own check.
    expect(cards[0]).not.toHaveProperty('outcome');
  },
);

test('a decision that cannot be stored grants nothing and ends no wait', async () => {
  const { store, tasks, task, decide, queued } = agentWithTasks();
  const { id, check, card } = task();
  void check(SEND, MAIL);
  const message = await card();
  // Fails only the first update of a message. The approval must still be open afterwards, so no
  // part of the decision may survive the error.
  vi.spyOn(store, 'updateMessage').mockImplementationOnce(() => {
    throw new Error('disk');
  });
  expect(() => decide(message, { scope: 'task' })).toThrow('disk');
  expect(store.approval(message.card.approvalId)?.status).toBe('open');
  // The wait must outlive the failed decision. If it were taken first, the call would lose its way
  // to an outcome while the card is still open.
  expect([tasks.state.taskGrants.has(id), tasks.cards.isAwaited(message.id), queued]).toEqual([
    false,
    true,
    [],
  ]);
});

test('"always" for the shell makes a careful agent independent and stores no grant', async () => {
  const { engine, store, task, decide, agent } = agentWithTasks({
    computerUse: { level: 'full', dirs: ['~/Norv'] },
  });
  // The mock records the change of the agent and returns it unchanged, so the assertions concern
  // only what the decision asks for.
  const setComputerUse = vi.spyOn(engine, 'setComputerUse').mockReturnValue(agent);
  const { check, card } = task();
  void check('mcp__computer_use__shell', { cwd: '~/Norv', command: 'ls' });
  decide(await card(), { scope: 'always' });
  expect(setComputerUse.mock.calls).toEqual([
    [agent.id, OWNER_ID, { computerUseAutonomy: 'independent' }, expect.stringContaining('künftig selbst')],
  ]);
  // For the shell, 'always' is kept as the agent's autonomy. A stored grant would be a second
  // source for the same permission.
  expect(store.grants(agent.id)).toEqual([]);
});

/**
 * Both types are taken from the parameters of `checkGateway`, so the helper below follows its
 * signature.
 */
type Engine = Parameters<typeof checkGateway>[0];
type TaskRun = Parameters<typeof checkGateway>[1];

const OFFER = { to: 'bo@weber.example', subject: 'Angebot', body: 'Hallo' };

/** Calls the mail tool with a file, which opens a card. Resolves when the card is decided. */
function askToSend(engine: Engine, run: TaskRun, file: PlannedFile) {
  // The preview carries only the name and size. The hash, against which a later change is noticed,
  // travels in the planned file.
  const files = [{ name: file.name, size: file.size }];
  const preview: Preview = { kind: 'mail', to: [OFFER.to], subject: OFFER.subject, text: OFFER.body, files };
  return checkGateway(
    engine,
    run,
    'mcp__apps__gmail__gmail_send',
    { ...OFFER, attachments: [file.value] },
    { effect: 'communicate', title: 'Mail senden', preview },
    'default',
    signal,
    { files: [file] },
  );
}

test('a mail whose attachment has changed cannot be approved, unless the person takes the file off', async () => {
  const { engine, task, decide } = agentWithTasks();
  // Replaces the lookup of the files in an edited input. The empty list fits the input without
  // attachments that is approved below.
  engine.apps.plannedFiles = () => ({ files: [] });
  const folder = engine.daemonOptions.dataDir;
  const path = join(folder, 'angebot.txt');
  // Both '2.000 EU' and '9.000 EU' have 8 bytes. The size therefore cannot reveal the change, and
  // only the hash can.
  const size = 8;
  writeFileSync(path, '2.000 EU');
  const file: PlannedFile = {
    ...{ field: 'attachments', value: 'outputs/angebot.txt', path, anchor: folder, name: 'angebot.txt' },
    ...{ mime: 'text/plain', size, sha256: sha256Hex('2.000 EU') },
  };
  const { run, card } = task();
  const result = askToSend(engine, run, file);
  const message = await card();
  writeFileSync(path, '9.000 EU');
  // The refusal must leave the card open, because the next line decides the same card with the
  // attachment taken off.
  expect(() => decide(message)).toThrow('So geht sie nicht raus.');
  decide(message, { input: { ...OFFER, attachments: [] } });
  expect(await result).toMatchObject({ allowed: true, files: [] });
});

test('a mail whose attachment got a newer version while the card waited has to be approved once more', async () => {
  const { engine, store, agent, chat, task, decide } = agentWithTasks();
  const folder = engine.daemonOptions.dataDir;
  const path = join(folder, 'angebot.txt');
  writeFileSync(path, 'alt');
  const file: PlannedFile = {
    ...{ field: 'attachments', value: 'outputs/angebot.txt', path, anchor: folder, name: 'angebot.txt' },
    ...{ mime: 'text/plain', size: 3, sha256: sha256Hex('alt'), modified: '2026-01-07T10:00:00.000Z' },
  };
  const { run, card } = task();
  const result = askToSend(engine, run, file);
  const message = await card();
  // The new file is called 'angebot neu.txt', not 'angebot.txt', and still has to count as a newer
  // version of it.
  const newer = await upload(engine, chat.id, 'angebot neu.txt', 'neu');
  const answer = store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id });
  // Binds the upload to a message of the agent, whose name the card then gives as the source of
  // the newer file.
  engine.attachments.bind([newer], answer.id);
  // The refused decision still changes the card: it stays open, but its title and preview now
  // mention the newer file. The person can then decide with that knowledge.
  expect(() => decide(message)).toThrow('Inzwischen gibt es eine neuere Datei „angebot neu.txt“.');
  expect(store.message(message.id)?.card).toMatchObject({
    status: 'open',
    title: 'mit älterer Datei · Mail senden',
    preview: { files: [{ newer: { attachmentId: newer.id, by: agent.name } }] },
  });
  // The same decision passes the second time, and what goes out is the file from the card, with
  // the hash of 'alt', not the newer one.
  decide(message);
  expect(await result).toMatchObject({ allowed: true, files: [{ sha256: file.sha256 }] });

  // A new call gets a new card, and the warning starts over: agreeing to the older file on the
  // first card does not carry over.
  const other = askToSend(engine, run, file);
  const later = await card();
  expect(() => decide(later)).toThrow('Inzwischen');
  engine.tasks.decideApproval(
    later.id,
    { decision: 'reject', rationale: 'Nimm die neue' },
    { kind: 'human', userId: OWNER_ID },
  );
  // The rejection has to give the agent the path of the newer file along with the person's reason,
  // so that it can act on 'Nimm die neue'.
  const place = store.attachmentPath(newer.id);
  expect(await other).toMatchObject({ message: expect.stringMatching(`Nimm die neue .*${place}`) });
});

test('only who can sign in to an app again is asked for it', async () => {
  const { engine, store, agent, tasks, task } = agentWithTasks();
  const mia = store.addUser('Mia');
  const { id, run, card } = task({ chatId: store.newChat(agent.id, null, mia).id });
  const tool = 'mcp__apps__post__send';
  const call = { effect: 'communicate', title: 'Mail', preview: { kind: 'text', text: '' } } as const;
  void checkGateway(engine, run, tool, {}, call, 'default', signal, { files: [] });
  const message = await card();
  // With `userId` null, the sign-in falls to the owner. Both approvals below fail, but for
  // different reasons: Mia cannot sign in there, while the owner can and has to do it first.
  const lacking = vi.spyOn(engine.apps, 'lacksSignIn').mockReturnValue({ name: 'Post', userId: null });
  const approve = (userId: string) =>
    tasks.decideApproval(message.id, { decision: 'approve' }, { kind: 'human', userId });
  expect(() => approve(mia)).toThrow('Nur der Besitzer kann sich dort neu anmelden.');
  expect(() => approve(OWNER_ID)).toThrow('Melde dich');

  // Writes the approval straight to the store, because `tasks.decideApproval` refuses it while the
  // sign-in is lacking.
  store.decideApproval(message.card.approvalId, 'approved');
  expect(signInStep(engine, id)).toBe('wartet auf den Besitzer: Post neu anmelden');
  // Now the sign-in is Mia's, and the task is in her chat, so the step addresses her directly.
  lacking.mockReturnValue({ name: 'Post', userId: mia });
  expect(signInStep(engine, id)).toBe('wartet auf dich: Post neu anmelden');
});

test('a changed app call keeps the approved hash of an unchanged file, and adds that of a new file', async () => {
  const { engine, task, decide } = agentWithTasks();
  const file = (field: string, value: string, sha256: string): PlannedFile => {
    return { field, value, path: `/${value}`, name: value, mime: 'image/png', size: 1, sha256 };
  };
  const shown = [file('image', 'a.png', 'shown'), file('mask', 'b.png', 'shown')];
  // What the lookup finds after the edit: 'a.png' has other content than on the card, and 'c.png'
  // takes the place of 'b.png'.
  engine.apps.plannedFiles = () => ({
    files: [file('image', 'a.png', 'swapped'), file('mask', 'c.png', 'new')],
  });
  const { run, card } = task();
  const result = checkGateway(
    engine,
    run,
    'mcp__apps__bilder__edit',
    { image: 'a.png', mask: 'b.png' },
    { effect: 'publish', title: 'Bild ändern', preview: { kind: 'fields', fields: [] } },
    'default',
    signal,
    { files: shown },
  );
  const input = { image: 'a.png', mask: 'c.png' };
  const decided = decide(await card(), { input });
  // The field `image` still has the value 'a.png', so its hash stays 'shown', the content the
  // person approved. Taking 'swapped' would let unseen content through. The mask has a new value
  // and thus gets the hash 'new'.
  expect(await result).toEqual({ allowed: true, input, files: [shown[0], file('mask', 'c.png', 'new')] });
  expect(JSON.stringify(decided.card)).toMatch(/Datei → image.*Datei → mask","value":"c\.png/);
});

test('the title of a moved appointment has the time to which the person has changed it', async () => {
  const { engine, task, decide } = agentWithTasks();
  const { run, card } = task();
  const input = { event_id: 'x7', start: '2031-01-17T15:00:00+01:00' };
  // Only the new time varies. The earlier time, 10:00, has to survive when the title is rebuilt.
  const title = (time: string) =>
    `Beratung · Fr., 17.01.31, ${time} · bisher Fr., 17.01.31, 10:00 — Kalender: Termin ändern`;
  void checkGateway(
    engine,
    run,
    'mcp__apps__kalender__calendar_update_event',
    input,
    { effect: 'modify-external', title: title('15:00'), preview: { kind: 'fields', fields: [] } },
    'ask',
    signal,
    { files: [] },
  );
  // Moves the start from 15:00 to 16:00. A title left at 15:00 would record an appointment that
  // nobody approved.
  const decided = decide(await card(), { input: { ...input, start: '2031-01-17T16:00:00+01:00' } });
  expect(decided.card).toMatchObject({ title: title('16:00') });
});

// The person's words must reach the agent once. Depending on the run, they come as the result of a
// waiting call or in the prompt of a new run.
describe('a message instead of a decision', () => {
  test('closes both cards of an active run, and only the newer call returns the words', async () => {
    const { engine, store, tasks, task, queued } = agentWithTasks();
    const { id, check, stored, steps } = task();
    const results = [check(SEND, MAIL), check(SEND, { ...MAIL, subject: 'Zwei' })];
    // Read without an await in between, so both calls must have opened their cards synchronously.
    const cards = store.openCardsForTask(id);
    expect(tasks.waitingOn(id)).toEqual({ kind: 'Freigabe', text: expect.stringContaining('ada@firma.de') });
    addTaskMessage(engine, id, 'Ruf lieber an', OWNER_ID);
    expect(stored()).toMatchObject({ status: 'running', step: 'macht mit deiner Nachricht weiter' });

    // The results are in the order of the calls. The older call only learns that the instruction
    // is in another result, so the agent does not read it twice.
    expect(await Promise.all(results)).toEqual([
      { behavior: 'deny', instead: true, message: expect.stringContaining('eines anderen Werkzeugaufrufs') },
      { behavior: 'deny', instead: true, message: expect.stringContaining('„Ruf lieber an“') },
    ]);
    expect(cards.map((message) => store.message(message.id)?.card)).toMatchObject([
      { status: 'rejected', instead: 'Ruf lieber an' },
      { status: 'rejected', instead: 'Ruf lieber an' },
    ]);
    expect(store.taskApprovals(id, SEND, 'approved')).toEqual([]);
    expect(steps().at(-1)).toBe('Neue Anweisung statt Freigabe: „Ruf lieber an“');
    expect(queued).toEqual([]);
  });

  test('leaves a card open whose decision is on its way, and its agent reads the words first', async () => {
    const { engine, store, task, decide, queued } = agentWithTasks();
    const { id, check, card } = task();
    const result = check(SEND, MAIL);
    const asked = await card();
    // `deciding` names the cards whose decision is on its way. Closing such a card would make that
    // decision fail.
    addTaskMessage(engine, id, 'Halt!', OWNER_ID, { deciding: [asked.id] });
    // The call ends as if its wait had run out. The later decision then finds no waiting call and
    // queues its own prompt, behind 'Halt!'.
    expect(await result).toEqual({ behavior: 'deny', message: PAUSE });
    expect(store.message(asked.id)?.card).toMatchObject({ status: 'open' });
    decide(asked);
    expect(queued).toEqual(['Halt!', expect.stringContaining('freigegeben')]);
  });

  test('starts one new run if the active run was told to pause', async () => {
    const { engine, store, tasks, task, queued, agent } = agentWithTasks();
    const { id, run, check, post, card } = task();
    const result = check(SEND, MAIL);
    const { title } = (await card()).card;
    const asked = post(question(id));
    post({ type: 'takeover', taskId: id, agentId: agent.id, reason: 'Login', status: 'open' });
    // Puts the run in the state that `suspendRun` leaves. It is about to end, so the words have to
    // wait for the next run.
    run.paused = true;
    const text = 'x'.repeat(500);
    // 199 characters and the ellipsis make 200, the value of `INSTEAD_MAX`. The answer and the
    // prompt keep all 500 characters.
    const short = `${'x'.repeat(199)}…`;
    addTaskMessage(engine, id, text, OWNER_ID);

    expect(await result).toMatchObject({ message: expect.stringContaining('mit der Fortsetzung') });
    expect(store.message(asked.id)?.card).toMatchObject({ status: 'answered', answer: text, instead: short });
    // The step names the newest card first, while the prompt below lists the oldest first, because
    // `insteadPrompt` reverses the order.
    expect(tasks.state.pendingSteps.get(id)).toEqual([
      { tool: 'instead', text: `Neue Anweisung statt Übernahme, Rückfrage, Freigabe: „${short}“` },
    ]);
    // One prompt covers all three cards. Since they are not all questions, its heading says
    // 'stattdessen geschrieben' instead of 'antwortet'.
    expect(queued.map((prompt) => prompt.split('\n'))).toEqual([
      [
        expect.stringContaining(`Deine Bitte um Freigabe („${title.slice(0, 8)}`),
        'Deine Rückfrage „Welches Hotel?“ beantwortet der Nutzer mit dieser Nachricht.',
        expect.stringMatching(
          /^Deine Bitte um Übernahme \(„Login“\) ist hinfällig\. .*bitte danach noch einmal darum/,
        ),
        '',
        'Der Nutzer hat stattdessen geschrieben:',
        '',
        text,
      ],
    ]);
  });

  test("answers the question of a paused task only if the task's requester wrote it", () => {
    const { engine, store, tasks, task, queued, agent } = agentWithTasks();
    const mia = store.addUser('Mia');
    const { id, post, stored } = task({ chatId: testRound(store, OWNER_ID, [mia], [agent.id]) });
    post(question(id));
    // Without its entry among the active runs, the task has no run that could take the message, so
    // both messages are queued as prompts.
    tasks.state.active.delete(id);
    tasks.pause(id);
    addTaskMessage(engine, id, 'Hotel A', mia);
    // Mia is in the chat but did not request the task. Her words are passed on as they are, and
    // the question stays open for the owner.
    expect(tasks.hasOpenCards(id)).toBe(true);
    addTaskMessage(engine, id, 'Hotel B', OWNER_ID);
    expect(stored().status).toBe('running');
    // For a single replaced question, the prompt is the answer heading, an empty line and the
    // text, without the list of replaced cards.
    expect(queued).toEqual(['Hotel A', 'Antwort auf deine Rückfrage „Welches Hotel?“:\n\nHotel B']);
  });
});
