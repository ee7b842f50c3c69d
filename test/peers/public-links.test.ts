/** Public links on a running daemon, with a real S3 server as the owner's bucket. */
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { PublicLinksStatus, PublicLinksTestResult } from '@norv/shared/public-links';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import { startDaemon, stopDaemons, type TestDaemon, WITH_COMMAND_LINE } from '../daemon/start.ts';
import { startBucket } from '../fakes/services/bucket.ts';
import { delegateStep, ownToolStep, pauseAt } from '../fakes/steps.ts';
import { hasPrograms } from '../programs.ts';
import { hasS3Server, type S3Server, startS3Server } from './s3-server.ts';

/**
 * Shared by all waiting steps: they look again every 50 milliseconds and give up after a minute.
 */
const PATIENCE = { timeout: 60_000, interval: 50 };
/**
 * `latin1` turns each character into one byte. In UTF-8, `\x89` would become two bytes and the
 * file would no longer start with the PNG signature.
 */
const PNG = Buffer.from('\x89PNG\r\n\x1a\nBild', 'latin1');

describe.runIf(hasS3Server() && hasPrograms('curl'))('with a real S3 server', () => {
  let s3: S3Server;
  beforeAll(async () => {
    s3 = await startS3Server();
  });
  // If the start failed, `s3` is not set, and the optional call keeps a second error from covering
  // the first.
  afterAll(() => s3?.close());

  test('the test names what is wrong, and leaves no object', async () => {
    const daemon = await startDaemon();
    // Each change is laid over the correct settings again, so the faults do not add up and each
    // message has a single cause.
    const tested = async (change: object) => {
      const saved = await daemon.api('PUT', '/api/public-links', { ...s3.settings, ...change });
      expect(saved.status).toBe(200);
      return (await daemon.api<PublicLinksTestResult>('POST', '/api/public-links/test')).body;
    };
    const wrong = [{ secret: 'falsches-secret' }, { region: 'eu-central-1' }, { bucket: 'fehlt' }];
    const messages: string[] = [];
    for (const change of wrong) messages.push((await tested(change)).message);
    expect(messages).toEqual([
      expect.stringContaining('Signatur passt nicht'),
      expect.stringContaining('Region prüfen'),
      expect.stringContaining('Den Bucket gibt es nicht'),
    ]);
    expect(new Set(messages).size).toBe(3);
    // The last test of the settings has failed at this point, and public links must not be
    // switched on in that state. After the successful test below, the same request passes.
    expect((await daemon.api('PUT', '/api/public-links/enabled', { enabled: true })).status).toBe(409);

    expect(await tested({})).toMatchObject({ ok: true, status: { tested: true, active: 0 } });
    expect((await daemon.api('PUT', '/api/public-links/enabled', { enabled: true })).status).toBe(200);
    expect(await s3.keys()).toEqual([]);
  });

  test('a link serves the approved bytes, and its signature is stored nowhere', async () => {
    const scene = await linkScene(s3.settings);
    const { daemon } = scene;
    // Holds the task between writing the file and asking for the link, which gives the test time
    // to put other bytes into the file.
    const pause = pauseAt(join(scene.scratch, 'hold'));
    const { card, approve } = await scene.startTask(
      `#tool Write {"file_path":"Grüße (1).png","content":""}`,
      pause.step,
      ownToolStep('public_link', { path: 'Grüße (1).png' }),
      '#tool mcp__claude_ai_Mail__send {"to":"ada@example.com","body":"{url}"}',
      '#say Hier ist er: {url} Bis dann.',
      ownToolStep('report_result', { title: 'Verlinkt', content: 'Unter {url} liegt das Bild.' }),
    );
    // `find` gives an empty list until the task has written the file, so the first element is
    // undefined and the wait goes on.
    const file = await vi.waitUntil(() => find(daemon.dataDir, 'Grüße (1).png')[0], PATIENCE);
    writeFileSync(file, PNG);
    pause.release();
    // The card must name the file, the start of its hash and the place of the object, which is the
    // bucket followed by the prefix.
    const { card: linkCard, id, taskId } = await card('publish');
    expect(JSON.stringify(linkCard)).toMatch(/Grüße \(1\)\.png.*SHA-256 [0-9a-f]{32}….*norvd\/norvd\/tmp\//);
    // Changes the file after the card was shown and before it is approved. The download below must
    // still give the PNG, so the upload may not read the file anew.
    writeFileSync(file, 'überschrieben');
    await approve(id);
    await approve((await card('communicate')).id);
    await scene.done(taskId);

    const { url } = scene.answer('public_link');
    // The mail step contained `{url}`, and what was sent must be exactly the link from the tool's
    // answer.
    expect(scene.log('sent')).toMatchObject([{ input: { body: url } }]);
    // `-i` prints the headers before the body, and `latin1` keeps every byte as one character, so
    // the body can be compared as text. The PNG has no double line break, so the split leaves it
    // whole.
    const curl = (address: string) => execFileSync('curl', ['-si', address], { encoding: 'latin1' });
    const answer = curl(url);
    expect(answer.split('\r\n\r\n')[1]).toBe(PNG.toString('latin1'));
    expect(answer).toMatch(/^content-type: image\/png/im);
    expect(answer).toContain("filename*=UTF-8''Gr%C3%BC%C3%9Fe%20(1).png");
    // The content type is part of what is signed. Dropping one letter from it in the address makes
    // the server refuse the link.
    expect(curl(url.replace('image%2Fpng', 'image%2Fpn'))).toMatch(/^HTTP\/1.1 403/);

    const signature = new URL(url).searchParams.get('X-Amz-Signature') ?? '';
    // Makes sure that the search below looks for a real signature.
    expect(signature).toMatch(/^[0-9a-f]{64}$/);
    const databases = readdirSync(daemon.dataDir).filter((name) => name.startsWith('norv.db'));
    // SQLite keeps recent writes in the `-wal` file until they move to the main file, so searching
    // `norv.db` alone could miss a stored signature.
    expect(databases).toContain('norv.db-wal');
    const stored = databases.map((name) => readFileSync(join(daemon.dataDir, name), 'latin1'));
    expect([...stored, daemon.log()].filter((text) => text.includes(signature))).toEqual([]);

    expect(await s3.keys()).toHaveLength(1);
    await daemon.api('POST', '/api/public-links/purge');
    expect(await s3.keys()).toEqual([]);
  });
});

// Uses the bucket from the fakes, which can hold an upload, and therefore runs without the S3
// server.
test('an object can be deleted after the daemon was killed during its upload', async () => {
  const bucket = await startBucket();
  onTestFinished(() => bucket.close());
  const scene = await linkScene(bucket.settings);
  // The order matters: the hold must be in place before the approval starts the upload. The daemon
  // is killed once the upload has arrived, and only then may the bucket finish it. The object thus
  // exists although the daemon never got an answer.
  const upload = bucket.holdUpload();
  const { card, approve } = await scene.startTask(
    '#tool Write {"file_path":"a.pdf","content":"%PDF-1"}',
    ownToolStep('public_link', { path: 'a.pdf' }),
  );
  await approve((await card('publish')).id);
  await upload.arrived;
  await scene.daemon.kill('SIGKILL');
  upload.release();
  expect(bucket.objects.size).toBe(1);

  // The new daemon has only the old data folder and the bucket to go by when it cleans up.
  const daemon = await startDaemon({ env: scene.env, dataDir: scene.daemon.dataDir });
  const { body } = await daemon.api<PublicLinksStatus>('POST', '/api/public-links/purge');
  expect([body.active, bucket.objects.size]).toEqual([0, 0]);
});

/** A daemon with public links switched on, whose tasks are played by the stand-in for the Claude command line. */
async function linkScene(settings: object) {
  const scratch = await scratchFolder();
  const env = {
    ...WITH_COMMAND_LINE,
    FAKE_HOME: join(scratch, 'sessions'),
    FAKE_TOOL_LOG: join(scratch, 'tools'),
    FAKE_CONNECTOR_LOG: join(scratch, 'sent'),
  };
  const daemon = await startDaemon({ env, dataDir: await scratchFolder() });
  // Saving, testing and switching on must happen in this order, because switching on is refused
  // after a failed test.
  await daemon.api('PUT', '/api/public-links', settings);
  await daemon.api('POST', '/api/public-links/test');
  const enabled = await daemon.api('PUT', '/api/public-links/enabled', { enabled: true });
  expect(enabled.body).toMatchObject({ enabled: true, tested: true });

  // Reads a file with one JSON value per line. It throws if nothing has been logged yet, so call
  // it only after the step in question has run.
  const log = (file: string) =>
    readFileSync(join(scratch, file), 'utf8')
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line));
  return {
    ...{ daemon, env, log, scratch },
    // Finds the first call whose tool name ends with `tool`, so a prefix does not matter. The
    // logged output is itself JSON text and needs a second parse.
    answer: (tool: string): { url: string } =>
      JSON.parse(log('tools').find(({ name }) => name.endsWith(tool)).output),
    startTask: (...steps: string[]) => startTask(daemon, steps),
    done: (taskId: string) =>
      vi.waitFor(async () => {
        const { task } = (await daemon.api<{ task: Task }>('GET', `/api/tasks/${taskId}`)).body;
        expect(task.status).toBe('done');
      }, PATIENCE),
  };
}

/** An agent in a chat with tools creates no task for itself, so it asks a colleague. */
async function startTask(daemon: TestDaemon, steps: string[]) {
  const hire = async (name: string, settings: object) => {
    const values = { name, role: 'Hilft', level: 'L1' };
    const { body } = await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', values);
    await daemon.api('PATCH', `/api/agents/${body.agent.id}`, settings);
    return body.chat.id;
  };
  // Ben gets the message and passes the steps on to Paula as one order. Her connector is what the
  // mail step needs.
  const chatId = await hire('Ben', {});
  await hire('Paula', { connectors: ['Mail'] });
  const order = delegateStep('Paula', 'Bild', steps.join('\n'));
  await daemon.api('POST', `/api/chats/${chatId}/messages`, { text: order });
  return {
    /** The open approval card for an action with this effect. */
    card: (effect: string) =>
      vi.waitFor(async () => {
        // Looks at the first task only, so a scene should run a single task. As long as there is
        // no task or no matching card, the callback throws and `waitFor` tries again.
        const [task] = (await daemon.api<Task[]>('GET', '/api/tasks')).body;
        const { messages } = (await daemon.api<{ messages: Message[] }>('GET', `/api/tasks/${task?.id}`))
          .body;
        // Cards that were already decided are skipped because only open ones count.
        const found = messages.find(
          ({ card }) => card?.type === 'approval' && card.status === 'open' && card.effect === effect,
        );
        // When the time is up, this message is what the failed test shows, so it carries the state
        // of the task.
        if (!found || !task) throw new Error(`No card yet: ${task?.status} ${task?.step}`);
        return { id: found.id, card: found.card, taskId: task.id };
      }, PATIENCE),
    approve: (id: string) => daemon.api('POST', `/api/messages/${id}/approve`, {}),
  };
}

/**
 * Must be called while a test runs, since `onTestFinished` needs a current test. It would not work
 * in `beforeAll`.
 */
async function scratchFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'norv-public-links-'));
  onTestFinished(async () => {
    // Running agents would write into the folder again.
    await stopDaemons();
    await rm(folder, { recursive: true, force: true, maxRetries: 10 });
  });
  return folder;
}

/**
 * Searches all levels below the folder and compares only the end of each path, so a longer name
 * with the same ending matches too.
 */
function find(folder: string, name: string): string[] {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((path) => path.endsWith(name))
    .map((path) => join(folder, path));
}
