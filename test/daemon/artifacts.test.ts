/** Results of tasks that become pages, on the built daemon. */

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Artifact } from '@norv/shared/records/artifact';
import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { Step } from '@norv/shared/records/task';
import { expect, test } from 'vitest';
import { put } from '../../server/src/services/files/media/testing.ts';
import { delegateStep, pauseAt } from '../fakes/steps.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { childrenOf, isRunning } from './child-processes.ts';
import { hire } from './requests.ts';
import { startDaemon, WITH_COMMAND_LINE } from './start.ts';

/**
 * 10,000 openings of emphasis followed by 10,000 endings make 60,000 characters that nest very
 * deeply.
 */
const TOO_COMPLEX = '*a '.repeat(10_000) + ' a*'.repeat(10_000);

test('the report of a task becomes a page, which people rename and delete', async () => {
  const { daemon, deliver } = await startScene();
  const { cards } = await deliver('# Größe\n\n| a |\n|---|\n| 1 |');
  await expect.poll(cards).toMatchObject([{ title: 'Bericht', version: 1, kind: 'html' }]);
  // The address is built once from the card and stays valid for reading, renaming and deleting.
  const address = `/api/artifacts/${(await cards())[0]?.artifactId}`;
  const page = await daemon.api<string>('GET', `${address}/raw`);
  expect(page.body).toContain('<h1>Größe</h1>\n<div class="table-container">\n<table>');
  expect(page.headers.get('content-security-policy')).toMatch(/^sandbox /);

  // The card in the task follows the page: it shows the new title, and after the deletion it stays
  // with a mark. The page itself then answers 410 and not 404, so it counts as gone and not as
  // unknown.
  expect((await daemon.api<Artifact>('PATCH', address, { title: 'Neu' })).body.title).toBe('Neu');
  expect(await cards()).toMatchObject([{ title: 'Neu' }]);
  await daemon.api('DELETE', address);
  expect(await cards()).toMatchObject([{ title: 'Neu', deleted: true }]);
  expect((await daemon.api('GET', `${address}/raw`)).status).toBe(410);
  expect(daemon.complaints()).toBe('');
});

test('a report that is too complex is quoted, and the daemon answers all the while', async () => {
  const { daemon, deliver } = await startScene();
  const { cards, notices } = await deliver(TOO_COMPLEX);
  let slowestMs = 0;
  const begun = performance.now();
  // Every round asks for the cards and then times one health request, until the page is there. The
  // slowest of these requests is what counts.
  while ((await cards()).length === 0) {
    const asked = performance.now();
    expect((await daemon.api('GET', '/api/health')).status).toBe(200);
    slowestMs = Math.max(slowestMs, performance.now() - asked);
    await sleep(50);
  }
  const tookMs = performance.now() - begun;
  // The conversion must take long enough for the comparison to mean something. If it took 6
  // seconds, no health request could have needed 2 seconds or more.
  expect(tookMs).toBeGreaterThan(5000);
  // A conversion in the daemon itself would hold up a request for most of this time, however busy the machine is.
  expect(slowestMs).toBeLessThan(tookMs / 3);
  const page = await daemon.api<string>('GET', `/api/artifacts/${(await cards())[0]?.artifactId}/raw`);
  // The page holds the Markdown text itself in a `pre` block, because the conversion was given up.
  expect(page.body).toContain('<pre>*a *a ');
  expect(await notices()).toEqual([
    '„bericht.md“ ist als Seite mit dem Markdown-Text gespeichert, nicht gestaltet: das Markdown ist zu aufwendig zum Umwandeln.',
  ]);

  // The daemon remembers that the report is too complex, so a second delivery starts no child process.
  const again = await deliver(TOO_COMPLEX);
  // The limit is 5 seconds, and the first attempt took longer than that, so a second full attempt
  // would not make it in time.
  await expect
    .poll(again.notices, { timeout: 5000 })
    .toEqual([expect.stringContaining('die bestehende Fassung bleibt')]);
  // The existing version stays, so the second task gets no page card of its own.
  expect(await again.cards()).toEqual([]);
});

test.runIf(process.platform === 'linux')('a conversion ends with the daemon', async () => {
  const { daemon, deliver } = await startScene();
  await deliver(TOO_COMPLEX);
  // Gives `undefined` until the child process exists, so the test can poll for it and ends the
  // daemon only while a conversion is running.
  const worker = () => childrenOf(daemon, 'markdown-worker')[0];
  await expect.poll(worker).toBeDefined();
  const child = worker() ?? '';
  await daemon.kill('SIGTERM');
  await expect.poll(() => isRunning(child, 'markdown-worker'), { timeout: 5000 }).toBe(false);
});

/** A daemon with two agents. One asks the other for reports. */
async function startScene() {
  const scratch = scratchFolder('norv-artifacts-');
  const daemon = await startDaemon({ env: { ...WITH_COMMAND_LINE, FAKE_HOME: join(scratch, 'home') } });
  // Ben's chat takes the orders, and Paula's id leads to the folder in which her tasks work.
  const { chat } = await hire(daemon, 'Ben');
  const { agent } = await hire(daemon, 'Paula');
  const taskIds = async () =>
    (await daemon.api<{ id: string }[]>('GET', '/api/tasks')).body.map(({ id }) => id);

  /** Has Paula finish a task whose result is `bericht.md` with this text. */
  const deliver = async (markdown: string) => {
    // The new task is found as the one whose id was not there before, so deliveries must not
    // overlap.
    const before = new Set(await taskIds());
    // The brief starts with a pause because the report names a file that the test itself has to
    // write. Without it, Paula could report before the file exists.
    const pause = pauseAt(join(scratch, 'pause'));
    const result = { title: 'Bericht', content: 'Anbei.', files: ['bericht.md'] };
    const brief = `${pause.step}\n#tool mcp__norv__report_result ${JSON.stringify(result)}`;
    const text = delegateStep('Paula', 'Post', brief);
    await daemon.api('POST', `/api/chats/${chat.id}/messages`, { text });
    const newTask = async () => (await taskIds()).find((id) => !before.has(id));
    await expect.poll(newTask).toBeDefined();
    const taskId = await newTask();
    const folder = join(daemon.dataDir, 'work', agent.id, 'tasks', taskId ?? '');
    // The folder is expected to appear by itself once the task runs. The test waits for it, writes
    // the file and only then releases the pause.
    await expect.poll(() => existsSync(folder)).toBe(true);
    put(join(folder, 'bericht.md'), markdown);
    pause.release();

    // Reads the task anew at each call, so `cards` and `notices` can be polled until the page is
    // ready.
    const task = async () =>
      (await daemon.api<{ messages: Message[]; steps: Step[] }>('GET', `/api/tasks/${taskId}`)).body;
    return {
      cards: async () =>
        (await task()).messages.flatMap(({ card }): CardOf<'artifact'>[] =>
          card?.type === 'artifact' ? [card] : [],
        ),
      // What happened to a page is told in the task's steps, under the tool name `artifact`.
      notices: async () =>
        (await task()).steps.filter(({ tool }) => tool === 'artifact').map(({ summary }) => summary),
    };
  };
  return { daemon, deliver };
}
