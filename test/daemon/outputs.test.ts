/** The files of tasks on their way into the chat and through the files area, on a running daemon. */

import { execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { FileListing } from '@norv/shared/records/files';
import type { Message } from '@norv/shared/records/message';
import type { Task, TaskStatus } from '@norv/shared/records/task';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { put } from '../../server/src/services/files/media/testing.ts';
import { delegateStep, ownToolStep, pauseAt } from '../fakes/steps.ts';
import { hasPrograms } from '../programs.ts';
import { hire } from './requests.ts';
import { startDaemon, WITH_COMMAND_LINE } from './start.ts';

const PATIENCE = { timeout: 90_000, interval: 50 };
const MB = 1_000_000;
const DOCUMENT = ownToolStep('create_document', { name: 'Bericht', markdown: '# Zahlen' });
const RESULT = ownToolStep('report_result', { title: 'Fertig', content: 'Erledigt.' });

describe.runIf(hasPrograms('unzip'))('a cancelled task', () => {
  test('shows 20 of its 25 files as cards, and the rest in an archive', async () => {
    const scene = await startScene();
    const task = await scene.startTask(scene.pause.step);
    for (let n = 10; n < 35; n++) put(join(task.outputs, `Größe ${n}.txt`));
    await scene.api('POST', `/api/tasks/${task.id}/cancel`);
    await expect.poll(task.fileNames, PATIENCE).toHaveLength(21);

    const archive = (await task.messages()).flatMap(({ attachments = [] }) => attachments).at(-1);
    expect(archive?.name).toBe('outputs-5-weitere.zip');
    const response = await fetch(`${scene.daemon().url}/api/attachments/${archive?.id}`);
    const saved = put(join(scene.scratch, 'rest.zip'), Buffer.from(await response.arrayBuffer()));
    expect(execFileSync('unzip', ['-t', saved], { encoding: 'utf8' }).match(/3\d\.txt +OK/g)).toHaveLength(5);
  });
});

test('the same office document gives one card, in two runs of a task and in two turns of a chat', async () => {
  const scene = await startScene();
  const task = await scene.startTask(DOCUMENT, '#say Eins', '#next', DOCUMENT, '#say Zwei', '#next', RESULT);
  // The third run starts only after the second one's files are handled.
  for (const [run, status] of (['blocked', 'blocked', 'done'] as const).entries()) {
    if (run > 0) await scene.api('POST', `/api/tasks/${task.id}/resume`);
    await vi.waitUntil(() => scene.taskStarts() > run, PATIENCE);
    await task.status(status);
  }
  expect(scene.answers('create_document')).toEqual(Array(2).fill(expect.stringMatching(/^Gespeichert/)));
  expect(await task.fileNames()).toEqual(['Bericht.docx']);
  expect((await task.messages()).filter(({ text, card }) => !text && !card)).toEqual([]);

  const { chat } = await hire(scene.daemon(), 'Carla');
  const all = [
    DOCUMENT,
    ownToolStep('create_spreadsheet', { name: 'Zahlen', sheets: [{ rows: [[1, 2]] }] }),
    ownToolStep('create_presentation', { name: 'Vortrag', slides: [{ title: 'Start' }] }),
  ];
  for (const _turn of [1, 2])
    await scene.api('POST', `/api/chats/${chat.id}/messages`, { text: all.join('\n') });
  await expect.poll(() => scene.answers('create_presentation'), PATIENCE).toHaveLength(2);
  expect(scene.answers('create_presentation')[1]).toContain('genau diese Fassung schon gesehen');
  expect(fileNames(await scene.messages(chat.id))).toEqual(['Bericht.docx', 'Zahlen.xlsx', 'Vortrag.pptx']);
});

test.runIf(process.platform === 'linux')(
  'large files are named, and the daemon does not load them',
  async () => {
    const scene = await startScene();
    const task = await scene.startTask(scene.pause.step, '#say Das Video hängt an.');
    put(join(task.outputs, 'video.mp4'), 40 * MB);
    for (let n = 100; n < 400; n++) {
      const path = put(join(task.outputs, `${n}.bin`), 3 * MB);
      writeFileSync(path, String(n), { flag: 'r+' });
    }
    const bytes = (field: string) => {
      const status = readFileSync(`/proc/${scene.daemon().process.pid}/status`, 'utf8');
      return Number(new RegExp(`${field}:\\s+(\\d+)`).exec(status)?.[1]) * 1024;
    };
    const before = bytes('VmRSS');
    scene.pause.release();
    await expect.poll(task.fileNames, PATIENCE).toHaveLength(20);
    expect((await task.messages()).filter(({ author }) => author === 'agent').slice(-2)).toMatchObject([
      { text: 'Das Video hängt an.', attachments: { length: 20 } },
      {
        text: '+280 weitere, zu groß für den Chat — im Bereich Dateien · zu groß für den Chat (max. 25,0 MB): video.mp4',
      },
    ]);
    expect(bytes('VmHWM') - before).toBeLessThan(200 * MB);
  },
);

test('a file that was written before a kill is shown when the resumed task ends', async () => {
  const scene = await startScene();
  const task = await scene.startTask(scene.pause.step, RESULT, '#next', RESULT);
  put(join(task.outputs, 'Bericht.docx'));
  await scene.restart();
  scene.pause.release();
  await task.status('done');
  await expect.poll(task.fileNames, PATIENCE).toEqual(['Bericht.docx']);
});

test('the files of a task that had ended when the daemon was killed are shown after the restart', async () => {
  const scene = await startScene();
  // The harness ignores the cancellation, so the daemon dies before it has looked at the folder.
  const task = await scene.startTask('#deaf', ownToolStep('show', {}), scene.pause.step);
  await expect.poll(() => scene.answers('show'), PATIENCE).toHaveLength(1);
  put(join(task.outputs, 'Bericht.docx'));
  await scene.api('POST', `/api/tasks/${task.id}/cancel`);
  await scene.restart();
  scene.pause.release();
  await expect.poll(task.fileNames, PATIENCE).toEqual(['Bericht.docx']);
});

test("a task's folder is hidden from a member, and can be deleted only when the task has ended", async () => {
  const scene = await startScene();
  const task = await scene.startTask(scene.pause.step, RESULT, '#next', RESULT);
  put(join(task.outputs, 'a.txt'), 'Grüße');
  const folder = `work/${task.agentId}/tasks`;
  const file = `${folder}/${task.id}/outputs/a.txt`;
  const listing = await scene.api<FileListing>('GET', `/api/files?path=${folder}`);
  expect(listing.body.entries).toMatchObject([{ label: 'Post', hint: 'Auftrag läuft noch' }]);
  expect(await (await fetch(`${scene.daemon().url}/api/files/file?path=${file}`)).text()).toBe('Grüße');

  const invited = await scene.api<{ code: { secret: string } }>('POST', '/api/users', { name: 'Mia' });
  const mia = await scene.daemon().pair(invited.body.code);
  for (const path of [`${folder}/${task.id}`, file, 'projects/fehlt']) {
    const missing = { status: 404, body: { error: 'Nicht gefunden' } };
    expect(await mia.api('GET', `/api/files?path=${path}`)).toMatchObject(missing);
    expect(await mia.api('GET', `/api/files/file?path=${path}`)).toMatchObject(missing);
    expect((await mia.api('POST', '/api/files/delete', { paths: [path] })).body).toEqual({
      deleted: [],
      error: [{ path, reason: 'Nicht gefunden', status: 404 }],
    });
  }

  const remove = async () => (await scene.api('POST', '/api/files/delete', { paths: [folder] })).body;
  await scene.api('POST', `/api/tasks/${task.id}/pause`);
  await task.status('paused');
  expect(await remove()).toMatchObject({ error: [{ status: 403, reason: 'Auftrag läuft noch' }] });
  scene.pause.release();
  await scene.api('POST', `/api/tasks/${task.id}/resume`);
  await task.status('done');
  expect(await remove()).toEqual({ deleted: [folder], error: [] });
  expect(existsSync(task.outputs)).toBe(false);
});

/** A daemon whose tasks are played by the stand-in for the Claude command line. */
async function startScene() {
  const scratch = mkdtempSync(join(tmpdir(), 'norv-outputs-'));
  const at = (name: string) => join(scratch, name);
  const env = {
    ...WITH_COMMAND_LINE,
    FAKE_HOME: at('home'),
    FAKE_LOG: at('starts'),
    FAKE_TOOL_LOG: at('tools'),
  };
  const start = () => startDaemon({ env, dataDir: at('data') });
  let daemon = await start();
  onTestFinished(async () => {
    await daemon.kill();
    rmSync(scratch, { recursive: true, force: true, maxRetries: 5 });
  });
  const api: typeof daemon.api = (...args) => daemon.api(...args);
  const log = <T>(name: string): T[] =>
    (existsSync(at(name)) ? readFileSync(at(name), 'utf8') : '')
      .split('\n')
      .slice(0, -1)
      .map((line) => JSON.parse(line));
  const taskStarts = () => log<{ cwd: string }>('starts').filter(({ cwd }) => cwd.includes('tsk_')).length;
  const messages = async (chatId: string | null) =>
    (await api<Message[]>('GET', `/api/chats/${chatId}/messages`)).body;
  const firstTask = async () => (await api<Task[]>('GET', '/api/tasks')).body[0];

  return {
    scratch,
    api,
    messages,
    taskStarts,
    daemon: () => daemon,
    pause: pauseAt(at('pause')),
    answers: (tool: string) =>
      log<{ name: string; output: string }>('tools').flatMap(({ name, output }) =>
        name.endsWith(tool) ? output : [],
      ),
    async restart() {
      await daemon.kill('SIGKILL');
      daemon = await start();
    },
    /**
     * Resolves once the task's harness runs. An agent with tools creates no task for itself, so it asks a colleague.
     */
    async startTask(...steps: string[]) {
      const { chat } = await hire(daemon, 'Ben');
      const { agent } = await hire(daemon, 'Paula');
      const order = delegateStep('Paula', 'Post', steps.join('\n'));
      await api('POST', `/api/chats/${chat.id}/messages`, { text: order });
      const { id, chatId } = await vi.waitUntil(firstTask, PATIENCE);
      await vi.waitUntil(taskStarts, PATIENCE);
      const ownMessages = async () => (await messages(chatId)).filter(({ taskId }) => taskId === id);
      return {
        id,
        agentId: agent.id,
        outputs: join(daemon.dataDir, 'work', agent.id, 'tasks', id, 'outputs'),
        messages: ownMessages,
        fileNames: async () => fileNames(await ownMessages()),
        status: (wanted: TaskStatus) =>
          expect.poll(async () => (await firstTask())?.status, PATIENCE).toBe(wanted),
      };
    },
  };
}

function fileNames(messages: Message[]): string[] {
  return messages.flatMap(({ attachments = [] }) => attachments.map(({ name }) => name));
}
