/*
 * Checks which newer version of a file `withNewer` names when that file is about to be sent. Each
 * test builds a fresh engine and store through `scene`, fills them with dated messages, files,
 * tasks and project results, and then asks about a planned file with the text "alt" of 10:00. Rows
 * are inserted first and dated afterwards, so the clock times in a scenario count, not the order
 * of its calls. The answer is computed anew on each call, which lets a test add one fact between
 * two questions and see what it changes.
 */
import { mkdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { NewerFile } from '@norv/shared/records/approval';
import type { Card } from '@norv/shared/records/cards';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import { sha256Hex } from '#base/sha256.ts';
import { statement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { testAgent, testProject, testRound, testTask } from '#db/store/testing.ts';
import { testEngine } from '#engine/testing.ts';
import { markCopy } from '#services/approval/handed-over.ts';
import { approvalFilesKey, type PlannedFile } from '#services/approval/policy/planned-files.ts';
import { withNewer } from './newer-files.ts';
import { upload } from './testing.ts';

const NAME = 'Angebot.txt';
/**
 * `nr` becomes the last digit of the milliseconds: at('10:05', 1) is 10:05:00.001. It must stay
 * below 10, as two digits would make a fraction of four.
 */
const at = (clock: string, nr = 0) => `2031-01-07T${clock}:00.00${nr}Z`;

/** Ben is about to send the version "alt" of 10:00. Clara is a colleague in another chat of the owner. */
function scene() {
  const { engine } = testEngine();
  const { store, attachments } = engine;
  const [ben, clara] = ['Ben', 'Clara'].map((name) => testAgent(store, { name }));
  // The check also narrows both types, which matters because the helpers below use `typeof ben`
  // for their parameters.
  if (!ben || !clara) throw new Error('No agents');
  // The name of a table cannot be a bound parameter in SQL, so it is put into the text, and the
  // union type limits it to these three tables.
  const setTime = (table: 'messages' | 'attachments' | 'tasks', id: string, clock: string, nr?: number) =>
    statement(store.db, `UPDATE ${table} SET created = ? WHERE id = ?`).run(at(clock, nr), id);

  // Returns the id of the message, so that a test can tie the words to a task later.
  const say = (chatId: string, clock: string, text: string) => {
    const { id } = store.addMessage({ chatId, author: 'human', text });
    setTime('messages', id, clock);
    return id;
  };
  const file = async (
    author: 'human' | 'agent',
    { chat, agent }: typeof ben,
    clock: string,
    texts: string | string[],
    { taskId = undefined as string | undefined, name = NAME } = {},
  ) => {
    // A message of a person carries the agent's id, too: it names whose chat this is, while
    // `author` tells who wrote.
    const { id } = store.addMessage({ chatId: chat.id, author, agentId: agent.id, text: '', taskId });
    setTime('messages', id, clock);
    // Several texts become several attachments of one message, all under the same name. Their
    // times differ by a millisecond: ['alt', 'neu'] at 10:05 gives 10:05:00.000 and 10:05:00.001,
    // so their order is fixed.
    for (const [nr, text] of [texts].flat().entries()) {
      const attachment = await upload(engine, chat.id, name, text);
      attachments.bind([attachment], id);
      setTime('attachments', attachment.id, clock, nr);
    }
    // `markCopy` needs this id to record from which chats the files of the message came.
    return id;
  };
  const task = ({ agent, chat }: typeof ben, clock: string, title = 'Auftrag') => {
    const id = testTask(store, agent.id, chat.id);
    setTime('tasks', id, clock);
    // The title stands for the words of the order. The default "Auftrag" therefore appears in the
    // expected origin „Auftrag“ of a task's file.
    statement(store.db, 'UPDATE tasks SET title = ? WHERE id = ?').run(title, id);
    return id;
  };
  /** The agent answers the message of the time `asked` in a second attempt, or is woken. */
  const run = ({ agent, chat }: typeof ben, asked: string, clock: string, { isWoken = false } = {}) => {
    const queuedMs = Date.parse(at(asked));
    const values = { agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'claude-cli' } as const;
    const id = store.startRun({ ...values, queuedMs });
    // The run is queued at `asked` but starts at `clock`. Words that arrive between the two were
    // not what the agent was working on.
    statement(store.db, 'UPDATE runs SET start = ? WHERE id = ?').run(at(clock), id);
    // A woken run gets no answer here, so nothing ties it to words of a person.
    if (isWoken) return;
    const answer = store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, runId: id });
    // The answer stands one millisecond behind the question, not at the time of the run. With
    // 10:05 and 10:10 it is dated 10:05:00.001 and so comes before words of 10:06.
    setTime('messages', answer.id, asked, 1);
  };
  // Size and hash follow from the text, so planned('neu') describes the same content as an
  // uploaded "neu", whatever the names are. The type stays text/plain even if the name ends in
  // ".pdf".
  const planned = (text = 'alt', name = NAME): PlannedFile => ({
    ...{ field: 'attachments', value: name, path: `/${name}`, name, mime: 'text/plain' },
    ...{ size: Buffer.byteLength(text), sha256: sha256Hex(text), modified: at('10:00') },
  });
  // Asks for the first planned file only. By default the mail goes from Ben's chat to somebody at
  // Egli. Passing `undefined` for an argument keeps its default, which the tests use to change
  // only the recipient or only the files.
  const newer = (chatId = ben.chat.id, files = [planned()], to = 'bo@egli.example'): NewerFile | undefined =>
    withNewer(engine, { chatId, taskId: null }, files, { to: [to] })[0]?.newer;
  return { engine, store, ben, clara, say, file, task, run, planned, newer };
}

type Scene = ReturnType<typeof scene>;

// Each row has a title, the steps that fill the scene, and the fields that the newer file must
// have. `undefined` means that no newer file may be named.
test.each<[string, (scene: Scene) => unknown, Partial<NewerFile> | undefined]>([
  [
    'a colleague has corrected the file that was handed over to them',
    async ({ engine, ben, clara, say, file }) => {
      await file('agent', ben, '10:00', 'alt');
      // The message of 10:05 is in Clara's chat, and the list names the chat the file came from.
      // This link leads from Ben's file to Clara's correction of 10:12.
      markCopy(engine, await file('human', clara, '10:05', 'alt'), [ben.chat.id]);
      say(clara.chat.id, '10:10', 'Jetzt mit Skonto');
      await file('agent', clara, '10:12', 'neu');
    },
    { created: at('10:12'), by: 'Clara', origin: 'erstellt auf die Worte „Jetzt mit Skonto“' },
  ],
  [
    'both versions were handed over together',
    async ({ engine, ben, clara, say, file }) => {
      await file('agent', clara, '10:00', 'alt');
      say(clara.chat.id, '10:02', 'Jetzt mit Skonto');
      await file('agent', clara, '10:04', 'neu');
      // Ben's copies are dated 10:05, but the expected time is 10:04, when Clara made the newer
      // one. A copy must not count as a version of its own.
      markCopy(engine, await file('human', ben, '10:05', ['alt', 'neu']), [clara.chat.id]);
    },
    { created: at('10:04'), by: 'Clara', origin: 'erstellt auf die Worte „Jetzt mit Skonto“' },
  ],
  [
    'the person has sent a newer one, and the agent has shown the old one once more',
    async ({ ben, file }) => {
      await file('agent', ben, '10:00', 'alt');
      await file('human', ben, '10:05', 'neu');
      // The agent showing "alt" again does not make it current, because the newer file came from
      // the person. In the next case the person sends "alt" again, and that settles it.
      await file('agent', ben, '10:10', 'alt');
    },
    { created: at('10:05'), userId: OWNER_ID },
  ],
  [
    'the person has gone back to the old one',
    async ({ ben, file }) => {
      await file('human', ben, '10:05', 'neu');
      await file('human', ben, '10:10', 'alt');
    },
    undefined,
  ],
  [
    'a colleague has corrected it, and the order for somebody else that waited behind it comes next',
    async ({ ben, clara, say, file, run }) => {
      await file('agent', clara, '09:50', 'alt');
      say(clara.chat.id, '10:05', 'Jetzt mit Skonto');
      say(clara.chat.id, '10:06', 'Und danach ein Angebot für Köln');
      // Clara starts at 10:10, when the order for Köln of 10:06 is already there. Her answer
      // belongs to the words of 10:05, so these must be named as the origin, not the last words
      // before the file.
      run(clara, '10:05', '10:10');
      await file('agent', clara, '10:12', 'neu');
      await file('human', ben, '10:00', 'alt');
    },
    { created: at('10:12'), by: 'Clara', origin: 'erstellt auf die Worte „Jetzt mit Skonto“' },
  ],
  [
    'a task has corrected it',
    async ({ ben, file, task }) => file('agent', ben, '10:09', 'neu', { taskId: task(ben, '10:05') }),
    { created: at('10:09'), by: 'Ben', origin: 'aus dem Auftrag „Auftrag“' },
  ],
  [
    'a task has corrected the draft that the agent has changed, too',
    async ({ ben, file, task }) => {
      // "Entwurf" only tells versions apart, so this draft has the same words as "Angebot.txt".
      // The task of 09:55 could start from it, and its result counts although the order is older
      // than the file of 10:00.
      await file('human', ben, '09:00', 'Entwurf', { name: 'Angebot Entwurf.txt' });
      await file('agent', ben, '10:09', 'neu', { taskId: task(ben, '09:55') });
    },
    { created: at('10:09') },
  ],
  [
    'a task that was given before has made one for another customer from the same template',
    async ({ ben, file, task }) => {
      // "Vorlage" is a real word of the name, unlike "Entwurf" above. The task was given before
      // 10:00 and worked from a template, so its file is no correction of "alt".
      await file('human', ben, '09:50', 'Vorlage', { name: 'Vorlage Angebot.docx' });
      await file('agent', ben, '10:09', 'Köln', { taskId: task(ben, '09:55') });
    },
    undefined,
  ],
  [
    'the agent has made one for each customer on the same words',
    async ({ ben, say, file }) => {
      await file('human', ben, '09:50', 'Vorlage');
      // Both files follow the same words of 09:55, and nobody asked for a change between 10:00 and
      // 10:01. The later one is thus a second result, not a correction.
      say(ben.chat.id, '09:55', 'Mach Angebote für Egli und Köln');
      await file('agent', ben, '10:00', 'alt');
      await file('agent', ben, '10:01', 'Köln');
    },
    undefined,
  ],
  [
    'a colleague has corrected the result of a task that was given from here',
    async ({ store, ben, clara, say, file, task }) => {
      const taskId = task(clara, '09:50');
      // This message in Ben's chat carries the id of Clara's task. It is the link between the two
      // chats, as the file itself is only posted in Clara's.
      store.addMessage({ chatId: ben.chat.id, author: 'agent', agentId: ben.agent.id, text: '', taskId });
      await file('agent', clara, '10:00', 'alt', { taskId });
      say(clara.chat.id, '10:10', 'Jetzt mit Skonto');
      await file('agent', clara, '10:12', 'neu');
    },
    { created: at('10:12'), by: 'Clara', origin: 'erstellt auf die Worte „Jetzt mit Skonto“' },
  ],
  [
    'both have changed the file since it was handed over',
    async ({ ben, clara, file }) => {
      // "alt" is in neither chat here, and nothing is marked as a copy. What connects the chats is
      // the draft with the same content that both have had.
      await file('human', ben, '09:00', 'Entwurf');
      await file('human', clara, '09:05', 'Entwurf');
      await file('agent', clara, '10:12', 'neu');
    },
    { created: at('10:12'), by: 'Clara' },
  ],
  [
    'the agent has shown the draft once more',
    async ({ ben, say, file }) => {
      await file('human', ben, '09:00', 'Entwurf');
      say(ben.chat.id, '10:11', 'Wie war der Entwurf?');
      // The message is newer than 10:00, but its content was already there at 09:00, so it is an
      // old text that is shown again.
      await file('agent', ben, '10:12', 'Entwurf');
    },
    undefined,
  ],
  [
    'a file in another chat only shares the name',
    async ({ clara, say, file }) => {
      say(clara.chat.id, '10:10', 'Ein Angebot für Egli');
      await file('agent', clara, '10:12', 'Egli');
    },
    undefined,
  ],
  [
    'the other chat is about the same project',
    async ({ store, ben, clara, file }) => {
      const project = testProject(store, 'prj_1');
      // The project alone connects the chats: no content is shared and no copy is marked. Without
      // it this would be the case above, where only the name is the same.
      for (const { chat } of [ben, clara])
        statement(store.db, 'UPDATE chats SET project_id = ? WHERE id = ?').run(project, chat.id);
      await file('human', clara, '10:12', 'neu');
    },
    { created: at('10:12') },
  ],
  [
    'an older version was handed over later',
    async ({ engine, ben, clara, file }) => {
      await file('agent', clara, '09:00', 'Entwurf');
      // The copy arrives at 10:05, after "alt", but Clara made the draft at 09:00. The time at
      // which it was made decides.
      markCopy(engine, await file('human', ben, '10:05', 'Entwurf'), [clara.chat.id]);
    },
    undefined,
  ],
  [
    'two files of one message have the same name',
    async ({ ben, file }) => file('human', ben, '10:05', ['alt', 'für jemand anderen']),
    undefined,
  ],
])('%s', async (_, prepare, expected) => {
  const test = scene();
  await prepare(test);
  const newer = test.newer();
  // `expected &&` keeps `undefined` as it is, so such a row demands that there is no newer file at
  // all. The other rows compare only the fields they list.
  expect(newer).toEqual(expected && expect.objectContaining(expected));
});

// An order that names another customer leads to a new document, not to a newer version. Other
// words behind "für" must not be taken for a customer: a day, the windows, regular customers or
// the colleague Clara.
test.each([
  ['Angebot für Ott. Vorlage ist das Angebot für Egli', false],
  ['Jetzt noch eins für Frau Ott, bitte', false],
  ['Angebot für die Firma Ott GmbH: 1 Tür', false],
  ['Ein Angebot für Herrn Dr. Ott', false],
  ['Angebot für Familie Egli mit Skonto', true],
  ['Das Angebot für Dr. Egli braucht eine Tür', true],
  ['Mach das Angebot für Montag mit Skonto', true],
  ['Ins Angebot für Eglis muss noch eine Tür', true],
  ['Das Angebot für Bo Egli braucht eine Tür', true],
  ['Angebot für die Fenster überarbeiten', true],
  ['Rabatt für Stammkunden einrechnen', true],
  ['Mach das Angebot für Clara fertig, mit Skonto', true],
  ['Neues Angebot mit 4 Fenstern', true],
])('after an offer for Egli, the order "%s" leads to a newer version: %s', async (words, isNewer) => {
  const { ben, say, file, task, newer } = scene();
  await file('agent', ben, '10:00', 'alt', { taskId: task(ben, '09:50', 'Angebot für Egli: 3 Fenster') });
  await file('agent', ben, '10:09', 'neu', { taskId: task(ben, '10:05', words) });
  expect(Boolean(newer())).toBe(isNewer);
  // With a recipient at Ott, every row has to yield a newer file, even those refused for Egli.
  expect(newer(ben.chat.id, undefined, 'jo@ott.example'), 'the mail goes to Ott').toBeDefined();
  // The same words now come as a message in the chat instead of the title of a task, and the
  // verdict has to be the same.
  say(ben.chat.id, '10:10', words);
  await file('agent', ben, '10:12', 'im Chat');
  expect(Boolean(newer())).toBe(isNewer);
});

test('a file that goes out with the same mail is no newer version, nor is a second photo of the phone', async () => {
  const { ben, file, planned, newer } = scene();
  await file('human', ben, '10:05', 'neu');
  // The person sends both versions on purpose, so the card must not warn of the one by pointing to
  // the other.
  expect(newer(ben.chat.id, [planned(), planned('neu')])).toBeUndefined();
  // Without `modified` there is no time to compare with. The same file gets a newer one with it
  // and none without it.
  const { modified, ...fromOldCard } = planned();
  expect([newer(), newer(ben.chat.id, [fromOldCard])]).toEqual([expect.anything(), undefined]);
  // Two photos called "image.jpg" look like an old and a new version by name and time. The name is
  // so common that it proves nothing.
  await file('human', ben, '10:00', 'Foto 1', { name: 'image.jpg' });
  await file('human', ben, '10:05', 'Foto 2', { name: 'image.jpg' });
  expect(newer(ben.chat.id, [planned('Foto 1', 'image.jpg')])).toBeUndefined();
});

test('a copy that somebody has got lacks what its task has changed since', async () => {
  const { ben, file, task, planned, newer } = scene();
  const taskId = task(ben, '09:50');
  await file('agent', ben, '10:00', ['alt', 'Köln'], { taskId });
  await file('agent', ben, '10:05', 'Köln', { taskId });
  // Only the path differs from the default planned file: this one lies among the attachments of
  // another task.
  const copy = { ...planned(), path: `/tasks/tsk_2/attachments/${NAME}` };
  expect(newer(ben.chat.id, [copy]), 'another file of the task, which was shown once more').toBeUndefined();
  await file('agent', ben, '10:10', 'neu', { taskId });
  // The correction of 10:10 comes from the same task without new words. It is reported for the
  // copy, whose holder could not get the change, but not for the file at its own path.
  expect([newer(), newer(ben.chat.id, [copy])]).toEqual([undefined, expect.anything()]);
});

test('an agent has made its old version once more, because the person wanted it back', async () => {
  const { engine, ben, clara, say, file, planned, newer } = scene();
  await file('agent', ben, '10:00', 'alt');
  markCopy(engine, await file('human', clara, '10:01', 'alt'), [ben.chat.id]);
  say(ben.chat.id, '10:05', 'Jetzt mit Rabatt');
  await file('agent', ben, '10:06', 'neu');
  expect(newer()).toMatchObject({ created: at('10:06') });
  // The file was written again at 10:10, after "neu" of 10:06, but the chat has no message with it
  // yet. Its own time has to be enough.
  const again = { ...planned(), modified: at('10:10') };
  expect(newer(ben.chat.id, [again]), 'it is sent before the chat shows it').toBeUndefined();
  // Now the chat shows "alt" after "neu", which settles it even for a planned file of 10:00. Here
  // the agent takes back its own version, whereas a newer file of the person would still stand.
  await file('agent', ben, '10:11', 'alt');
  expect(newer()).toBeUndefined();
  say(clara.chat.id, '10:07', 'Jetzt mit Skonto');
  // Clara's file of 10:08 is older than the one written at 10:10, and still it is named. The later
  // time only outranks what Ben's agent has made itself.
  await file('agent', clara, '10:08', 'neu von Clara');
  expect(newer(ben.chat.id, [again]), 'the agent does not know of it').toMatchObject({ by: 'Clara' });
});

test('a task has saved a correction under another name', async () => {
  const { store, ben, say, file, task, newer } = scene();
  const taskId = task(ben, '09:50');
  await file('agent', ben, '10:00', 'alt', { taskId });
  // "Anlage" is no word that tells versions apart, and no words of the person lie between the two
  // files, so this is an attachment to the offer.
  await file('agent', ben, '10:01', 'Anlage', { taskId, name: 'Angebot Anlage.txt' });
  expect(newer(), 'made together').toBeUndefined();
  const words = say(ben.chat.id, '10:05', 'Noch 3 % Skonto');
  // `say` gives the message no task, so the link is set here. The words of 10:05 then stand
  // between the two results of the task and make the second one a correction.
  statement(store.db, 'UPDATE messages SET task_id = ? WHERE id = ?').run(taskId, words);
  await file('agent', ben, '10:09', 'neu', { taskId, name: 'Angebot-v2.txt' });
  expect(newer()).toMatchObject({ name: 'Angebot-v2.txt' });
});

test('of files for different customers that were handed over together, none is a newer version', async () => {
  const { engine, ben, clara, say, file, planned, newer } = scene();
  say(clara.chat.id, '09:55', 'Mach Angebote für Egli und Köln');
  await file('agent', clara, '10:00', 'alt');
  await file('agent', clara, '10:01', 'Köln');
  // Handing both over together proves nothing by itself. In the earlier case with two copies,
  // words at 10:02 lay between the files; here the only words come before both.
  markCopy(engine, await file('human', ben, '10:05', ['alt', 'Köln']), [clara.chat.id]);
  expect(newer(ben.chat.id, [{ ...planned(), path: `/attachments/att_1/${NAME}` }])).toBeUndefined();
});

test.each([
  ['Angebot-2.txt', true],
  ['angebot_neu.docx', true],
  ['Angebot Egli final.txt', true],
  ['Preise.txt', false],
])('a colleague has saved the corrected file as %s: %s', async (name, isNamed) => {
  const { ben, clara, file, newer } = scene();
  // Ben's chat has no message with "alt". The same content in Clara's chat is what ties the
  // planned file to it.
  await file('human', clara, '10:00', 'alt');
  await file('agent', clara, '10:12', 'neu', { name });
  expect(newer()?.name).toBe(isNamed ? name : undefined);
  await file('agent', ben, '10:15', 'Preise', { name });
  // Asked again after Ben's own chat has got a file of that name at 10:15. "Preise.txt" shares no
  // word with "Angebot.txt" and must be refused here, too, while another extension or the
  // customer's name does no harm.
  expect(newer()?.name, 'in the same chat').toBe(isNamed ? name : undefined);
});

test('a price list for everybody is no older version of the one for a single customer', async () => {
  const { store, ben, file, planned, newer } = scene();
  const list = planned('alt', 'Preisliste.pdf');
  await file('agent', ben, '10:12', 'neu', { name: 'Preisliste Ott.pdf' });
  expect(newer(ben.chat.id, [list]), 'nothing tells that it is for everybody').toBeDefined();
  // Once a card offers the plain list to Köln, it has more than one customer. The list for Ott is
  // then no successor of it, except in a mail to Ott.
  asksToSend(store, ben.agent.id, list);
  expect(newer(ben.chat.id, [list])).toBeUndefined();
  expect(newer(ben.chat.id, [list], 'jo@ott.example')).toBeDefined();
  await file('agent', ben, '10:15', 'neuer', { name: 'Preisliste neu.pdf' });
  // "neu" adds no real word, so this list stays a newer version of the general one even though it
  // has several recipients.
  expect(newer(ben.chat.id, [list])).toMatchObject({ name: 'Preisliste neu.pdf' });
});

test('the report that a routine has made this week is no answer to the last words before it', async () => {
  const { ben, say, file, run, newer } = scene();
  run(ben, '09:55', '09:55', { isWoken: true });
  await file('agent', ben, '10:00', 'alt');
  say(ben.chat.id, '10:01', 'Danke');
  run(ben, '10:05', '10:05', { isWoken: true });
  await file('agent', ben, '10:12', 'neu');
  // The whole object is compared, without an `origin`. Were the file taken for an answer to
  // „Danke“ of 10:01, that field would appear and the test would fail.
  expect(newer()).toEqual({ name: NAME, created: at('10:12'), by: 'Ben', attachmentId: expect.anything() });
});

test('a file that is called after a customer was corrected in a chat that has never had it', async () => {
  const { store, ben, clara, say, file, planned, newer } = scene();
  say(clara.chat.id, '10:05', 'Egli bekommt nur 8 Stunden, mach das Angebot neu');
  // The two chats share no content, copy, task or project. Only the name connects them, which is
  // enough because it says more than the kind of the document.
  await file('agent', clara, '10:12', 'neu', { name: 'Angebot Egli.pdf' });
  const old = planned('alt', 'Angebot Egli.pdf');
  expect(newer(ben.chat.id, [old])).toMatchObject({ created: at('10:12'), by: 'Clara' });
  // The recipient's address does not contain "Egli". The name of the file still has to suffice.
  expect(newer(ben.chat.id, [old], 'schaden@versicherung.example')).toMatchObject({ by: 'Clara' });
  await file('agent', clara, '10:15', 'Köln');
  expect(newer(), 'its name names nobody').toBeUndefined();
  // A card that sends this content to Köln shows that it belongs to somebody else, which outweighs
  // the equal name.
  asksToSend(store, clara.agent.id, planned('neu', 'Angebot Egli.pdf'));
  expect(newer(ben.chat.id, [old]), 'it is for another Egli').toBeUndefined();
  // This name has two words like "Angebot Egli", but every scan may be called so. Two of them in
  // different chats must stay unrelated.
  const scan = { name: 'Gescanntes Dokument.pdf' };
  await file('human', ben, '10:00', 'Ott', scan);
  await file('human', clara, '10:12', 'Ulm', scan);
  expect(newer(ben.chat.id, [planned('Ott', scan.name)]), 'scans have one name').toBeUndefined();
});

test('a file that was corrected in another chat has already gone to the recipient', async () => {
  const { store, ben, clara, file, planned, newer } = scene();
  await file('agent', clara, '10:12', 'neu');
  expect(newer()).toBeUndefined();
  // "Angebot.txt" names nobody and did not count before. The card for the same recipient now
  // supplies the link, and it holds for that recipient only.
  asksToSend(store, clara.agent.id, planned('neu'), 'bo@egli.example');
  expect(newer()).toMatchObject({ created: at('10:12'), by: 'Clara' });
  expect(newer(ben.chat.id, [planned()], 'jo@ott.example')).toBeUndefined();
});

test('a file with a number was corrected in a chat that has never had it', async () => {
  const { store, ben, clara, file, planned, newer } = scene();
  // Only the first name has a number of its own: "011" has three digits and stands beside
  // "Rechnung". In "Bericht 2027-01" there is just a year and a month, and "Scan 001" has a number
  // but no word for such a document.
  for (const name of ['Rechnung 2027-011.xlsx', 'Bericht 2027-01.xlsx', 'Scan 001.pdf']) {
    const id = await file('human', clara, '10:12', 'neu', { name });
    // All three messages get the same words, so a difference between the results can only come
    // from the names.
    store.updateMessage(id, { text: 'Hier, die korrigierte Rechnung für die Buchhaltung' });
  }
  expect(newer(ben.chat.id, [planned('alt', 'Rechnung 2027-011.xlsx')])).toMatchObject({ userId: OWNER_ID });
  expect(newer(ben.chat.id, [planned('alt', 'Bericht 2027-01.xlsx')]), 'a month').toBeUndefined();
  await file('human', ben, '10:00', 'alt', { name: 'Scan 001.pdf' });
  expect(newer(ben.chat.id, [planned('alt', 'Scan 001.pdf')]), 'scanners count anew').toBeUndefined();
});

test('what a colleague has made while it was incognito reaches no other agent', async () => {
  const { engine, store, clara, file, planned, newer } = scene();
  const old = [planned('alt', 'Angebot Egli.pdf')];
  await file('agent', clara, '10:12', 'neu', { name: 'Angebot Egli.pdf' });
  expect(newer(undefined, old)).toBeDefined();
  store.setAgentIncognito(clara.agent.id, true);
  expect(newer(undefined, old)).toBeUndefined();
  store.setAgentIncognito(clara.agent.id, false);
  // The clock is set before incognito ends, so the end falls at 10:20 and the file of 10:12 lies
  // within that time. It has to stay hidden after the switch is off again.
  vi.spyOn(engine, 'now').mockReturnValue(new Date(at('10:20')));
  engine.memory.incognitoEnded(clara.agent.id);
  expect(newer(undefined, old)).toBeUndefined();
});

/** Posts a card that asks to send the file, by default to another customer. */
function asksToSend(store: Store, agentId: string, file: PlannedFile, to = 'Jo <jo@koeln.example>') {
  const input = { to };
  const call = { runId: null, taskId: null, agentId, tool: 'mcp__apps__post__send_mail', input } as const;
  const id = store.createApproval({ ...call, effect: 'communicate' });
  // The recipient is in the input of the approval, while the files are kept in a setting under its
  // id. The approval must therefore exist first, and both are needed to tell which content goes to
  // whom.
  store.writeSetting(approvalFilesKey(id), JSON.stringify([file]));
}

test("another customer's file of the same name is no newer version", async () => {
  const { store, ben, file, planned, newer } = scene();
  await file('human', ben, '10:05', 'Köln');
  expect(newer()).toBeDefined();
  asksToSend(store, ben.agent.id, planned('Köln'));
  expect(newer()).toBeUndefined();
  // For Köln itself, the same file is a newer version. The card only rules it out for other
  // recipients.
  expect(newer(ben.chat.id, [planned()], 'jo@koeln.example')).toBeDefined();
});

test('a card names no file that its readers cannot open, and none of an agent that works incognito', async () => {
  const { engine, store, ben, clara, file, planned, newer } = scene();
  const mia = store.addUser('Mia');
  const round = testRound(store, OWNER_ID, [mia], [ben.agent.id]);
  const mias = store.newChat(ben.agent.id, null, mia).id;
  await file('human', clara, '10:00', 'alt');
  await file('human', clara, '10:05', 'neu');
  expect(newer()).toMatchObject({ created: at('10:05') });
  // Mia takes part in the first chat and owns the second. Both files are in the owner's chat with
  // Clara, so neither card may name them.
  expect([newer(round), newer(mias)]).toEqual([undefined, undefined]);
  // Spreading `ben` with another chat id posts the file in the shared chat itself, where all its
  // readers can open it.
  await file('human', { ...ben, chat: { ...ben.chat, id: round } }, '10:05', 'neu');
  const [sent] = withNewer(engine, { chatId: round, taskId: null }, [planned()], {});
  expect([sent?.newer, sent?.newerPath], 'no agent reads the folder').toEqual([expect.anything(), undefined]);
  store.setAgentIncognito(clara.agent.id, true);
  expect(newer()).toBeUndefined();
});

test('a newer file in the project is named with its place there', async () => {
  const { engine, store, ben, file, planned, newer } = scene();
  const project = testProject(store, 'prj_1');
  statement(store.db, 'UPDATE chats SET project_id = ? WHERE id = ?').run(project, ben.chat.id);
  const write = (text: string, clock: string) => writeResult(engine, text, clock);
  // The three writes go to the same path, each replacing the last. The first has a later time but
  // the same content, the second other content but an earlier time. Only the third differs in both
  // and is reported.
  write('alt', '10:05');
  expect(newer()).toBeUndefined();
  write('neu', '09:55');
  expect(newer()).toBeUndefined();
  write('neu', '10:05');
  expect(newer()).toEqual({
    name: NAME,
    created: at('10:05'),
    origin: `im Projekt unter results/${NAME}`,
    projectId: 'prj_1',
    path: `results/${NAME}`,
  });
  await file('human', ben, '10:06', 'neu');
  // The person who sent it and the place in the project are joined in one result, since both have
  // the same content.
  expect(newer(), 'it was also sent').toMatchObject({ userId: OWNER_ID, path: `results/${NAME}` });
  asksToSend(store, ben.agent.id, planned('neu'));
  // A card that offers this content to Köln rules it out for Egli, although it lies in the
  // project.
  expect(newer()).toBeUndefined();
  writeResult(engine, 'von Hand', '10:07', 'angebot_final.txt');
  expect(newer()).toMatchObject({ name: 'angebot_final.txt', path: 'results/angebot_final.txt' });
});

test('a newer file of the same name goes before even newer ones with more words in their names', async () => {
  const { engine, store, ben, file, newer } = scene();
  const project = testProject(store, 'prj_1');
  statement(store.db, 'UPDATE chats SET project_id = ? WHERE id = ?').run(project, ben.chat.id);
  for (const name of ['Kalkulation', 'Egli', 'Vogt', 'Huber', 'Lang', 'Berg']) {
    writeResult(engine, name, '10:30', `Angebot ${name}.txt`);
  }
  // Each name adds a word to "Angebot", and files that merely lie in the folder are not enough for
  // a guess. A file sent in the chat with such a name is, as the next step shows.
  expect(newer(), 'the task itself may have just saved them').toBeUndefined();
  await file('human', ben, '10:20', 'mit Skonto', { name: 'Angebot Skonto.txt' });
  expect(newer()).toMatchObject({ created: at('10:20') });
  writeResult(engine, 'neu', '10:05');
  // The same name at 10:05 goes before "Angebot Skonto.txt" of 10:20. Time decides only between
  // files whose names fit equally well, as between 10:05 and 10:07 below.
  expect(newer()).toMatchObject({ created: at('10:05'), path: `results/${NAME}` });
  await file('human', ben, '10:07', 'neuer');
  expect(newer()).toMatchObject({ name: NAME, created: at('10:07') });
});

test('the PDF of the old version does not hide the newer file', async () => {
  const { engine, store, ben, file, newer } = scene();
  const project = testProject(store, 'prj_1');
  statement(store.db, 'UPDATE chats SET project_id = ? WHERE id = ?').run(project, ben.chat.id);
  await file('agent', ben, '10:12', 'alt als PDF', { name: 'Angebot.pdf' });
  expect(newer()).toMatchObject({ name: 'Angebot.pdf' });
  writeResult(engine, 'neu', '10:05');
  // "Angebot.pdf" has the same words and a later time, 10:12, but another extension. It may have
  // been made from the old text, so the text file of 10:05 goes first.
  expect(newer()).toMatchObject({ path: `results/${NAME}` });
  await file('human', ben, '10:07', 'neuer');
  expect(newer()).toMatchObject({ name: NAME, created: at('10:07') });
});

test('the project of a file is also asked if the file is sent from a chat outside it', async () => {
  const { engine, store, ben, clara, file, planned } = scene();
  const project = testProject(store, 'prj_1');
  statement(store.db, 'UPDATE chats SET project_id = ? WHERE id = ?').run(project, clara.chat.id);
  await file('agent', clara, '10:00', 'alt');
  writeResult(engine, 'neu', '10:05');
  const folder = engine.tasks.folder(clara.agent.id, 'tsk_1');
  // The path leads into the folder of Clara's task. Ben's chat is in no project, so the project
  // has to be found from the file.
  const copy = { ...planned(), path: join(folder, 'outputs', NAME) };
  const files = withNewer(engine, { chatId: ben.chat.id, taskId: null }, [copy], {});
  expect(files[0]?.newer).toMatchObject({
    created: at('10:05'),
    projectId: 'prj_1',
    path: `results/${NAME}`,
  });
  const workDir = engine.tasks.folder(ben.agent.id, 'tsk_2');
  // The files already carry their newer version for the card, so the project check must not report
  // it a second time.
  expect(engine.tasks.newerInProject(workDir, files), 'the person decides on the card').toBeNull();
});

test("an agent has copied the file from a project, for which it was made in somebody else's chat", async () => {
  const { engine, store, ben, file, newer } = scene();
  const project = testProject(store, 'prj_1');
  const mias = store.newChat(ben.agent.id, null, store.addUser('Mia'));
  statement(store.db, 'UPDATE chats SET project_id = ? WHERE id = ?').run(project, mias.id);
  await file('agent', { ...ben, chat: mias }, '10:00', 'alt');
  await file('agent', { ...ben, chat: mias }, '10:05', 'neu');
  writeResult(engine, 'neu', '10:05');
  // "alt" is known only from Mia's chat, whose project leads to the results. The owner's card
  // names the place in the project rather than a message in her chat.
  expect(newer()).toMatchObject({ created: at('10:05'), path: `results/${NAME}` });
});

test('a person has changed the file of a project on their own computer, and somebody else has in the project', async () => {
  const { engine, store, ben, clara, file, newer } = scene();
  const project = testProject(store, 'prj_1');
  statement(store.db, 'UPDATE chats SET project_id = ? WHERE id = ?').run(project, clara.chat.id);
  await file('agent', clara, '08:00', 'Entwurf');
  await file('human', ben, '10:00', 'alt');
  writeResult(engine, 'neu', '10:05');
  expect(newer(), 'the chat has had no file of the project').toBeUndefined();
  // The draft ties Ben's chat to the project, because Clara's chat there had the same content at
  // 08:00. "alt" itself was changed outside and is unknown to the project.
  await file('human', ben, '09:00', 'Entwurf');
  expect(newer()).toMatchObject({ created: at('10:05'), path: `results/${NAME}` });
});

test("a person has changed a result in the project's folder on their own computer", async () => {
  const { engine, store, ben, clara, file, task, newer } = scene();
  const project = testProject(store, 'prj_1', {
    location: 'external',
    deviceId: 'dev_1',
    path: '/home/o/Kunde',
  });
  // Without a WHERE clause, this puts all chats into the project, Ben's and Clara's alike.
  statement(store.db, 'UPDATE chats SET project_id = ?').run(project);
  const taskId = task(clara, '09:00');
  statement(store.db, 'UPDATE tasks SET project_id = ? WHERE id = ?').run(project, taskId);
  const report = (...paths: string[]) => {
    // The card lists where the task saved its results. A file in a subfolder can be matched
    // through this list, not only one at the top.
    const files = paths.map((path) => ({ name: path, path }));
    const card: Card = { type: 'result', taskId, title: '', content: '', files, links: [], status: 'new' };
    store.addMessage({
      chatId: clara.chat.id,
      author: 'agent',
      agentId: clara.agent.id,
      taskId,
      text: '',
      card,
    });
  };
  const folder = join(engine.projects.deviceRoot, project, 'mirror');
  const write = (path: string, clock: string) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), 'neu');
    // Writing gives the file the current time, so the scenario's time has to be set afterwards.
    // The first date is the access time, the second the time of change.
    utimesSync(join(folder, path), new Date(), new Date(at(clock)));
  };
  await file('agent', ben, '10:00', 'alt');
  for (const saved of [NAME, `Ott/${NAME}`]) {
    write(saved, '10:03');
    expect(newer(), 'somebody has saved it from the chat').toMatchObject({ path: saved });
    // Each place is tried alone: if the first file stayed, the second round would find two.
    rmSync(join(folder, saved));
  }
  report(NAME, `Lieferung/${NAME}`);
  write(`Lieferung/${NAME}`, '09:55');
  // The task reported two places, but only this file exists, and 09:55 is before 10:00.
  expect(newer(), 'it is older').toBeUndefined();
  write(`Lieferung/${NAME}`, '10:05');
  expect(newer()).toMatchObject({ projectId: project, path: `Lieferung/${NAME}` });
  write('Lieferung/angebot_neu.txt', '10:07');
  expect(newer()).toMatchObject({ path: 'Lieferung/angebot_neu.txt' });
  write(NAME, '10:05');
  // Both reported places now have a file of this name at 10:05. Nothing tells which one belongs to
  // this mail, so none is named, not even the variant of 10:07.
  expect(newer(), 'two customers may have files of that name').toBeUndefined();
});

/** Writes the file among the results of the project. */
function writeResult(engine: Scene['engine'], text: string, clock: string, name = NAME) {
  // The folder is fixed to prj_1, so a test must create its project with this id. A second call
  // with the same name replaces both text and time.
  const path = join(engine.projects.root, 'prj_1/results', name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
  utimesSync(path, new Date(), new Date(at(clock)));
}
