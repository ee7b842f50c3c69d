/** Whole tasks on a running daemon, played by the stand-in for the Claude command line. */

import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ServerEvent, ServerEventOf } from '@norv/shared/events';
import type { CardType } from '@norv/shared/records/cards';
import type { TaskStatus } from '@norv/shared/records/task';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { delegateStep, ownToolStep, pauseAt, toolStep } from '../fakes/steps.ts';
import { hire } from './requests.ts';
import { startDaemon, type TestDaemon, WITH_COMMAND_LINE } from './start.ts';

let daemon: TestDaemon;
let scratch: string;
/**
 * The tests share one daemon, and an order names its worker, so the counter gives each agent a
 * name of its own: Ada 1 and Ada 2 for the first task, Ada 3 and Ada 4 for the second.
 */
let agents = 0;

beforeAll(async () => {
  scratch = await mkdtemp(join(tmpdir(), 'norv-task-tools-'));
  // These are the two files that `logged` reads: `starts` has the working folder, input and
  // arguments of a run, and `tools` has the name and output of a call. They collect the entries of
  // the whole test file.
  const logs = { FAKE_LOG: join(scratch, 'starts'), FAKE_TOOL_LOG: join(scratch, 'tools') };
  daemon = await startDaemon({
    env: { ...WITH_COMMAND_LINE, ...logs, FAKE_HOME: join(scratch, 'sessions') },
  });
});
afterAll(() => rm(scratch, { recursive: true, force: true, maxRetries: 10 }));

test('a task plans, asks, writes a file and delivers it', async () => {
  // The mixed line ends, the umlaut and the euro sign would each show a conversion on the way from
  // the tool to the download. For the same reason the bytes are compared below, not the text.
  const content = 'Hotel;Preis\r\nZum Löwen;99 €\n';
  const { task, card, status } = await startTask(
    ownToolStep('set_plan', { steps: ['Fragen', 'Schreiben'] }),
    ownToolStep('ask_question', { question: 'Welche Stadt?', options: ['Wien', 'Graz'] }),
    toolStep('Write', { file_path: 'outputs/hotels.csv', content }),
    ownToolStep('report_result', { title: 'Hotels', content: 'Anbei.', files: ['outputs/hotels.csv'] }),
  );
  const question = await card('question');
  await daemon.api('POST', `/api/messages/${question.id}/answer`, { answer: 'Wien' });
  const result = await card('result');
  expect((await status('done')).plan).toMatchObject([{ text: 'Fragen' }, { text: 'Schreiben' }]);

  expect(answersOf('ask_question')).toEqual(['Der Nutzer antwortet: Wien']);
  expect(result.card).toMatchObject({ files: [{ path: 'outputs/hotels.csv' }] });
  const file = await fetch(`${daemon.url}/api/tasks/${task.id}/file?name=outputs%2Fhotels.csv`);
  expect(Buffer.from(await file.arrayBuffer())).toEqual(Buffer.from(content));
});

test('a document that is made twice under one name is one file', async () => {
  const { task, worker, status } = await startTask(
    ownToolStep('create_document', { name: 'Bericht.DOCX', markdown: '# Alt' }),
    ownToolStep('create_document', { name: 'Bericht.DOCX', markdown: '# Neu' }),
    ownToolStep('report_result', { title: 'Bericht', content: 'Anbei.' }),
  );
  // The calls are counted in the log first, so that the loop below really checks two answers and
  // doesn't pass on an empty list.
  await expect.poll(() => answersOf('create_document')).toHaveLength(2);
  await status('done');
  for (const answer of answersOf('create_document')) expect(answer).toMatch(/^Gespeichert als outputs/);
  const outputs = join(daemon.dataDir, 'work', worker.id, 'tasks', task.id, 'outputs');
  // The ending comes out in lower case, and the second call uses the name of the first, so the
  // folder has one entry.
  expect(readdirSync(outputs)).toEqual(['Bericht.docx']);
});

test('a resumed session is told of changed instructions once', async () => {
  // Each of the three runs only says something and reports no result, which leaves the task
  // blocked. Each resume then plays the steps after the next `#next`.
  const { task, worker, status } = await startTask('#say eins', '#next', '#say zwei', '#next', '#say drei');
  await status('blocked');
  await daemon.api('PATCH', `/api/agents/${worker.id}`, { description: 'Du buchst nur Pensionen.' });
  for (const _run of ['second', 'third']) {
    await daemon.api('POST', `/api/tasks/${task.id}/resume`);
    await status('blocked');
  }
  const starts = logged<{ cwd: string; stdin: string; args: string[] }>('starts');
  // The log also has runs from the chat that gave the order. The working folder of a run in this
  // task ends with the task's id.
  const prompts = starts.filter(({ cwd }) => cwd.endsWith(task.id));
  expect(prompts.map(({ stdin }) => stdin.includes('<norv_update>'))).toEqual([false, true, false]);
  // The new instructions are in the arguments from the second run on, while the notice in the
  // input comes once. The notice doesn't repeat the instructions themselves.
  expect(prompts.map(({ args }) => args.join().includes('nur Pensionen'))).toEqual([false, true, true]);
  expect(prompts[1]?.stdin).not.toContain('nur Pensionen');
});

test('after a pause, a harness that ignores the interrupt can call no tool', async () => {
  const pause = pauseAt(join(scratch, 'hold'));
  const { task, socket, status } = await startTask(
    '#deaf',
    ownToolStep('report_step', { text: 'Gleich' }),
    pause.step,
    ownToolStep('remember', { fact: 'Zu spät', scope: 'agent', rationale: 'nach dem Anhalten' }),
  );
  await socket.next((event: ServerEvent) => event.type === 'task.updated' && event.task.step === 'Gleich');
  // The pause is requested while the harness is held at its step, and the hold is released
  // afterwards. In the other order, `remember` could be called while the run still counts as
  // active.
  await daemon.api('POST', `/api/tasks/${task.id}/pause`);
  pause.release();
  await status('paused');
  // On a busy machine the harness may be killed before it gets to its call.
  expect(answersOf('remember').filter((answer) => answer !== 'Lauf unbekannt oder beendet')).toEqual([]);
  // The messages are searched as text, so a setting is found however deep it is nested in an
  // event.
  expect(JSON.stringify(socket.messages)).not.toContain('"type":"setting"');
});

/** An agent in a chat with tools creates no task for itself, so it asks a colleague. */
async function startTask(...steps: string[]) {
  const { chat } = await hire(daemon, `Ada ${++agents}`);
  const { agent: worker } = await hire(daemon, `Ada ${++agents}`);
  // The socket is opened before the order is sent, so that it can receive the events from the
  // task's first change on.
  const socket = await daemon.socket();
  onTestFinished(() => socket.close());
  const order = delegateStep(worker.name, 'Hotels', steps.join('\n'));
  await daemon.api('POST', `/api/chats/${chat.id}/messages`, { text: order });

  // The worker's id is compared because other tests have tasks on the same daemon. Each call to
  // `startTask` hires a new worker, so the id stands for one task.
  const status = async (wanted: TaskStatus) => {
    const event = await socket.next<ServerEventOf<'task.updated'>>(
      (event: ServerEvent) =>
        event.type === 'task.updated' && event.task.agentId === worker.id && event.task.status === wanted,
    );
    return event.task;
  };
  const card = async (type: CardType) => {
    const event = await socket.next<ServerEventOf<'message.new'>>(
      (event: ServerEvent) => event.type === 'message.new' && event.message.card?.type === type,
    );
    return event.message;
  };
  return { task: await status('running'), worker, socket, status, card };
}

/**
 * Takes the short name of a tool and adds the prefix under which the log has it. The log isn't
 * split by test, so exact counts hold only while one test in this file uses that tool.
 */
function answersOf(tool: string): string[] {
  return logged<{ name: string; output: string }>('tools')
    .filter(({ name }) => name === `mcp__norv__${tool}`)
    .map(({ output }) => output);
}

/**
 * A file that doesn't exist yet counts as empty, so a poll can begin before the first entry. The
 * line break at the end leaves an empty piece, which must be dropped before the JSON is read.
 */
function logged<T>(file: string): T[] {
  const path = join(scratch, file);
  const lines = existsSync(path) ? readFileSync(path, 'utf8').split('\n') : [];
  return lines.filter(Boolean).map((line) => JSON.parse(line));
}
