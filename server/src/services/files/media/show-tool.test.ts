/*
 * Runs the show tool through its handler and compares the German answer with the messages that
 * really appear in the chat. Some tests also call `showFiles`, `resultFiles` or `fromAppResult` of
 * the same media service, to reach cases that the tool's own path lookup would hide. Each test
 * builds its own scene with real files on disk, because what counts as already seen depends on the
 * earlier calls in that scene. The cases cover repeated files, refusals, failed storing, files of
 * tasks named in a chat, and the borders between two people and around links.
 */
import { readdirSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { testTask } from '#db/store/testing.ts';
import { inviteUser } from '#engine/agents/people.ts';
import { hostileFolder } from '../../../../../test/fakes/hostile-folder.ts';
import { MIB, mediaScene, put } from './testing.ts';

/**
 * `files` is unknown so that tests can pass a single string as well as a list, as an agent might.
 */
const caller = (tool: McpToolDef) => (files: unknown, text?: string) =>
  tool.handler({ files, text }, { signal: new AbortController().signal });

/**
 * Adds a `show` whose relative paths start in the run folder. The scene's own `inTask` location
 * stays in the result, and tests rename it when they take it out.
 */
function inTask() {
  const scene = mediaScene();
  const { media, agent, runDir } = scene;
  return { ...scene, show: caller(media.tool(agent.id, { ...scene.inTask, folder: runDir, runDir })) };
}

test('a file is shown once per task, also within one call, and again in another task', async () => {
  const { show, runDir, posted, media, store, inTask: location, eventsOf } = inTask();
  const names = ['Januar.png', 'Februar.png'];
  // Both files have the same content, so the test also shows that equal bytes under two names give
  // two cards within one call.
  const paths = names.map((name) => put(join(runDir, name), 'leer'));
  // The third entry repeats the first and is left out of the answer silently. The caption is
  // posted without its outer spaces.
  expect(await show([...names, 'Januar.png'], ' Bitte sehr ')).toBe(
    'Der Nutzer sieht jetzt im Chat: Januar.png, Februar.png. Beschreib sie nicht noch einmal ausführlich.',
  );
  expect(await show('Januar.png')).toBe('1 Datei hatte der Nutzer schon gesehen — nicht erneut gezeigt.');
  expect(posted()).toEqual([{ text: 'Bitte sehr', files: names }]);
  expect(eventsOf('message.new')).toMatchObject([{ message: { attachments: [{ kind: 'image' }, {}] } }]);

  // Only the task changes, while agent and chat stay the same, and both files are attached again.
  const taskId = testTask(store, location.agentId, location.chatId);
  expect(media.showFiles({ ...location, taskId }, paths).attachments).toHaveLength(2);
});

test('the newest card of a name has the newest content, and a person can see a file again', async () => {
  const { media, agent, inChat, workDir, posted, store } = mediaScene();
  const path = join(workDir, 'chat/angebot.xlsx');
  const show = caller(media.tool(agent.id, { ...inChat, folder: join(workDir, 'chat') }));
  const save = (content: string, taskId: string | null = null) =>
    media.showFiles({ ...inChat, taskId }, [put(path, content)]).seen.length;
  const task = testTask(store, agent.id, inChat.chatId);
  // The change to 130 comes from a task, whose card stands in the same chat.
  expect([save('100'), save('120'), save('100'), save('100'), save('130', task), save('100')]).toEqual([
    ...[0, 0, 0, 1, 0, 0],
  ]);
  // Six saves less the one that was already seen.
  expect(posted()).toHaveLength(5);

  expect(await show('angebot.xlsx')).toContain('schon gesehen');
  store.addMessage({ chatId: inChat.chatId, author: 'human', text: 'Zeig sie mir noch mal' });
  // A new message from the person does not make `showFiles` repeat an unchanged file. Only the
  // tool does that, and only once per message, as the next two calls show.
  expect(save('100')).toBe(1);
  expect(await show('angebot.xlsx')).toContain('Der Nutzer sieht jetzt im Chat: angebot.xlsx.');
  expect(await show('angebot.xlsx')).toContain('schon gesehen');

  // The app's picture comes without a file name. A file with the same bytes still counts as seen.
  const picture = { type: 'image', data: Buffer.from('ein Bild').toString('base64') };
  await media.fromAppResult({ content: [picture] }, inChat, 'Bilder');
  put(join(workDir, 'chat/sonne.png'), 'ein Bild');
  expect(await show('sonne.png')).toContain('schon gesehen');
});

test('each entry that cannot be shown is named', async () => {
  const { show, runDir, posted } = inTask();
  symlinkSync(join(hostileFolder().host, 'a'), join(runDir, 'link.txt'));
  put(join(runDir, 'leer.txt'), '');
  // One MiB above the limit. The file is sparse, so it hardly takes up space on disk.
  put(join(runDir, 'film.mp4'), 26 * MIB);
  expect(await show([''])).toBe('Keine Datei angegeben.');
  // Entries are counted before any file is looked up, so repeated and missing names count too.
  expect(await show(Array(11).fill('a'))).toBe('Höchstens 10 Dateien auf einmal.');
  // The errors follow the order of the entries. `outputs` exists, but is a folder, and only
  // regular files are found. `/etc/passwd` is no link inside the agent's folders, so it is simply
  // not found.
  const errors = [
    '„link.txt“ ist eine Verknüpfung nach außerhalb deiner Ordner — so etwas zeigt Norvd nicht',
    '„/etc/passwd“ nicht gefunden (Pfad relativ zum Arbeitsordner)',
    '„outputs“ nicht gefunden (Pfad relativ zum Arbeitsordner)',
    '„leer.txt“ ist leer',
    '„film.mp4“ ist zu groß (26,0 MB, max. 25,0 MB)',
  ];
  expect(await show(['link.txt', '/etc/passwd', 'outputs', 'leer.txt', 'film.mp4'])).toBe(
    `Nichts gezeigt: ${errors.join('; ')}.`,
  );
  expect(posted()).toEqual([]);
});

test.each(['file', 'record'])(
  'a file whose %s could not be stored is shown by the next call',
  async (what) => {
    const { show, runDir, workDir, posted, store } = inTask();
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    put(join(runDir, 'a.txt'));
    // A plain file in the place of the `attachments` folder makes storing fail until it is
    // removed.
    if (what === 'file') put(join(workDir, 'attachments'));
    else {
      // Fails once only, so the second call can succeed without restoring the mock.
      vi.spyOn(store, 'audit').mockImplementationOnce(() => {
        throw new Error('voll');
      });
    }
    expect(await show('a.txt')).toBe('Nicht gezeigt: „a.txt“ ließ sich nicht ablegen.');
    expect(posted()).toEqual([]);
    if (what === 'file') rmSync(join(workDir, 'attachments'));
    expect(await show('a.txt')).toMatch(/^Der Nutzer sieht jetzt/);
    // One file after two attempts: the failed one left no extra copy behind.
    expect(readdirSync(join(workDir, 'attachments'))).toHaveLength(1);
  },
);

test("a chat finds a file by its task's id, and an external task only its run folder", async () => {
  const { media, agent, inChat, inTask: task, add, path, runDir, workDir } = inTask();
  add('p');
  put(path('p/bild.png'));
  const taskFile = (id: string, name: string) =>
    id === task.taskId ? { folder: path('p'), path: path('p', name) } : null;
  // This location has no `folder`, which is why the refusal below names the format with a task id.
  const show = caller(media.tool(agent.id, { ...inChat, taskFile }));
  expect(await show([`${task.taskId}/bild.png`, 'tsk_1/bild.png'])).toMatch(
    /^Der Nutzer sieht jetzt im Chat: bild\.png\. .* „tsk_1\/bild\.png“ nicht gefunden \(Format <task_id>\/<path>\)\.$/,
  );
  // With `workRoot` set to the run folder, even another file of the same agent lies outside the
  // allowed roots.
  const external = caller(media.tool(agent.id, { ...task, folder: runDir, runDir, workRoot: runDir }));
  expect(await external(put(join(workDir, 'chat/privat.txt')))).toContain('nicht gefunden');
});

test.each(['task', 'chat'])(
  "a member's %s cannot show a file of the owner's task in a shared project",
  async (kind) => {
    const { engine, store, media, agent, inTask: owners, add, path, posted } = inTask();
    add('p');
    const folder = path('p');
    const member = inviteUser(engine, 'Mia');
    const chatId = store.chatForAgent(agent.id, member)?.id ?? '';
    const taskId = kind === 'task' ? testTask(store, agent.id, chatId, { requestedBy: member }) : null;
    const location = { agentId: agent.id, chatId, taskId };
    const foreign = `.norv/tasks/${owners.taskId}`;
    put(join(folder, foreign, 'gehalt.pdf'));
    // An empty file would normally be reported as empty. Here it must look missing, or the answer
    // would reveal that it exists.
    put(join(folder, foreign, 'leer.pdf'), '');
    put(join(folder, 'offen.pdf'));
    // The link stays inside the project, so the root check lets it pass. The refusal has to come
    // from the place where the file was really opened.
    symlinkSync(foreign, join(folder, 'link'));

    const names = [`${foreign}/gehalt.pdf`, 'link/gehalt.pdf', `${foreign}/leer.pdf`];
    const show = caller(media.tool(agent.id, { ...location, folder, roots: [folder] }));
    for (const name of names) {
      expect(await show(name)).toBe(
        `Nichts gezeigt: „${name}“ nicht gefunden (Pfad relativ zum Arbeitsordner).`,
      );
    }
    const paths = [...names, 'offen.pdf'].map((name) => join(folder, name));
    const files = paths.map((file) => ({ folder, path: file }));
    expect(media.resultFiles(location, files)).toMatchObject([{ name: 'offen.pdf' }]);
    media.showFiles(location, paths);
    expect(posted(chatId)).toEqual([{ text: '', files: ['offen.pdf'] }]);
    // The owner gets two of the three files: the direct one and the one behind the link, which
    // `resultFiles` may follow. The empty one is dropped.
    expect(media.resultFiles(owners, files.slice(0, -1))).toHaveLength(2);
  },
);

test('a link that is swapped in after the path was resolved is not followed, even inside the work folder', () => {
  const { media, inTask: location, runDir, workDir } = inTask();
  put(join(workDir, 'chat/privat.txt'));
  symlinkSync(join(workDir, 'chat'), join(runDir, 'bilder'));
  // The direct call skips `resolveMediaPath`, so the link is still in the path, just as after a
  // swap. Its target belongs to the same agent, so only the ban on links can refuse it.
  expect(media.showFiles(location, [join(runDir, 'bilder/privat.txt')]).attachments).toEqual([]);
});
