/*
 * Requests previews from a running daemon and observes, through /proc, the child processes that
 * read the files, which is why the tests run on Linux alone. Each test starts its own daemon with
 * one agent and chat, uploads files to that chat and asks for their previews. watchWorkers samples
 * the children while requests run, and startBuild keeps one child busy so that a test can kill it
 * or the daemon. What must outlive a process, such as a remembered failure or the mark of an
 * unfinished preview, is checked in the data folder or by starting another daemon on it.
 */
import { readdirSync, readFileSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import type { Chat } from '@norv/shared/records/chat';
import type { AttachmentPreview } from '@norv/shared/records/files';
import type { Attachment } from '@norv/shared/records/message';
import { describe, expect, test } from 'vitest';
import { markdownToDocx } from '../../server/src/services/office/docx/index.ts';
import { zipFiles } from '../../server/src/services/office/ooxml/zip.ts';
import { childrenOf, readIfThere } from './child-processes.ts';
import { startDaemon, type TestDaemon } from './start.ts';

/** Creates a document with so many paragraphs that a child would need more than its 10 seconds. */
function slowDocument(): Buffer {
  const namespace = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';
  // Each paragraph has 34 characters, so the markup comes to about 13.6 million, while the
  // repeated text packs into a small upload.
  const paragraphs = '<w:p><w:r><w:t>a</w:t></w:r></w:p>'.repeat(400_000);
  const markup = `<w:document xmlns:w="${namespace}"><w:body>${paragraphs}</w:body></w:document>`;
  return zipFiles([{ name: 'word/document.xml', data: Buffer.from(markup) }]);
}

async function startWithChat() {
  const daemon = await startDaemon();
  const { body } = await daemon.api<{ chat: Chat }>('POST', '/api/agents', { name: 'Ada', role: 'Rechnet' });
  return { daemon, chat: body.chat };
}

/**
 * Sends the file as raw bytes with its name in a header, and returns the attachment's id. A
 * refused upload fails the test here, not later in the preview.
 */
async function upload({ url }: TestDaemon, { id }: Chat, name: string, data: Uint8Array): Promise<string> {
  const response = await fetch(`${url}/api/chats/${id}/attachments`, {
    method: 'POST',
    headers: { 'x-filename': name },
    body: Buffer.from(data),
  });
  expect(response.status).toBe(200);
  return ((await response.json()) as Attachment).id;
}

async function preview(daemon: TestDaemon, id: string) {
  const { status, body } = await daemon.api<AttachmentPreview & { error?: string }>(
    'GET',
    `/api/attachments/${id}/preview`,
  );
  // A failure becomes one string of status and message, such as "422 Kein ZIP (Verzeichnis
  // fehlt)", so tests can compare it like any other result.
  return status === 200 ? body : `${status} ${body.error}`;
}

const workers = (daemon: TestDaemon) => childrenOf(daemon, 'preview-worker');

/**
 * Watches the preview children while `work` runs. Returns how many there were, how many ran at once, and the most
 * memory that one used.
 */
async function watchWorkers<T>(daemon: TestDaemon, work: Promise<T>) {
  // One child shows up in many samples, so its process id goes into a set and counts once.
  const pids = new Set<string>();
  let atOnce = 0;
  let megabytes = 0;
  const timer = setInterval(() => {
    const running = workers(daemon);
    atOnce = Math.max(atOnce, running.length);
    for (const pid of running) {
      pids.add(pid);
      // VmHWM is the highest resident memory of the process so far, kept by the kernel, so a
      // sample needn't hit the peak itself. Without a match the sample counts as 0. The value is
      // in kB: 409,600 kB gives 400.
      const peak = /VmHWM:\s+(\d+) kB/.exec(readIfThere(`/proc/${pid}/status`))?.[1];
      megabytes = Math.max(megabytes, Number(peak ?? 0) / 1024);
    }
  }, 5);
  // The timer also stops when the work fails; otherwise it would go on sampling during later
  // tests.
  const result = await work.finally(() => clearInterval(timer));
  return { result, count: pids.size, atOnce, megabytes };
}

/** Requests a preview that takes long, and returns the child's process id. The request may never be answered. */
async function startBuild(
  daemon: TestDaemon,
  id: string,
): Promise<{ pid: number; answer: Promise<unknown> }> {
  // The rejection is caught right here, because killing the daemon cuts the request while nobody
  // waits for it, and an unhandled rejection would fail the run.
  const answer = preview(daemon, id).catch(() => 'cut');
  // This waits for exactly one child, so no other preview of the same daemon may be running.
  await expect.poll(() => workers(daemon), { interval: 20 }).toHaveLength(1);
  return { pid: Number(workers(daemon)[0]), answer };
}

describe.runIf(process.platform === 'linux')('previews', () => {
  test('requests for one file share a child, and a failure is remembered until the file changes', async () => {
    const { daemon, chat } = await startWithChat();
    const id = await upload(daemon, chat, 'Liste.xlsx', Buffer.from('kein Archiv'));
    const requests = (count: number) => Promise.all(Array.from({ length: count }, () => preview(daemon, id)));
    const refusal = '422 Kein ZIP (Verzeichnis fehlt)';
    expect(await watchWorkers(daemon, requests(10))).toMatchObject({
      result: Array(10).fill(refusal),
      count: 1,
    });
    // The failure is remembered, so the same answer comes without a child.
    expect(await watchWorkers(daemon, requests(1))).toMatchObject({ result: [refusal], count: 0 });
    // Only the times of the file change, to one second after the epoch, and its content stays.
    // That is enough for the daemon to read it again.
    utimesSync(join(daemon.dataDir, 'work', chat.agentId ?? '', 'attachments', id, 'Liste.xlsx'), 1, 1);
    expect(await watchWorkers(daemon, requests(1))).toMatchObject({ result: [refusal], count: 1 });
    expect(daemon.complaints()).toBe('');
  });

  test('at most two files are read at a time, and a preview that was made before starts no child', async () => {
    const { daemon, chat } = await startWithChat();
    const letter = markdownToDocx('# Angebot\n\nGern.', { title: 'Angebot', author: 'Ada' });
    // The five uploads have the same content but separate ids, and each gets a child of its own.
    const ids = await Promise.all(
      Array.from({ length: 5 }, (_, n) => upload(daemon, chat, `Brief${n}.docx`, letter)),
    );
    const all = () => Promise.all(ids.map((id) => preview(daemon, id)));
    const expected = Array(5).fill({
      kind: 'docx',
      html: '<h1>Angebot</h1><p>Gern.</p>',
      imagesOmitted: 0,
    });
    // The value must be exactly 2, so this also fails if the files are read one after another.
    expect(await watchWorkers(daemon, all())).toMatchObject({ result: expected, count: 5, atOnce: 2 });
    expect(await watchWorkers(daemon, all())).toMatchObject({ result: expected, count: 0 });
  });

  test('a file is not previewed again after the daemon crashed twice during its preview; a shutdown does not count', async () => {
    const first = await startWithChat();
    const { dataDir } = first.daemon;
    const slow = slowDocument();
    const id = await upload(first.daemon, first.chat, 'Chronik.docx', slow);
    const other = await upload(first.daemon, first.chat, 'Anhang.docx', slow);
    await startBuild(first.daemon, id);
    // SIGKILL leaves the daemon no chance to clean up, so the mark of the unfinished preview stays
    // on disk for the next daemon to find.
    await first.daemon.kill('SIGKILL');

    const second = await startDaemon({ dataDir });
    await startBuild(second, id);
    await second.kill('SIGKILL');

    const third = await startDaemon({ dataDir });
    expect(await preview(third, id)).toBe('422 Vorschau zuletzt abgebrochen.');
    // The refusal belongs to one file: another with the same content still gets a child.
    await startBuild(third, other);
    const marks = () =>
      readdirSync(join(dataDir, 'cache/preview')).filter((name) => name.endsWith('.pending'));
    // One mark is left from the two crashes, and the other belongs to the preview that is running
    // now.
    expect(marks()).toHaveLength(2);
    await third.kill('SIGTERM');
    // An orderly shutdown takes back the mark of the running preview, so it won't count as a
    // crash. The mark of the refused file stays.
    expect(marks()).toEqual([expect.stringMatching(`^${id}-v\\d+\\.pending$`)]);
  });

  test('when another program ends the preview process, the failure is remembered for an hour', async () => {
    const { daemon, chat } = await startWithChat();
    const { pid, answer } = await startBuild(
      daemon,
      await upload(daemon, chat, 'Chronik.docx', slowDocument()),
    );
    // Wait until the child is working on the file. If it ended earlier, that would say nothing about the file.
    await expect.poll(() => Number(readIfThere(`/proc/${pid}/stat`).split(' ')[13])).toBeGreaterThan(70);
    process.kill(pid, 'SIGTERM');
    expect(await answer).toBe('422 Vorschau abgebrochen (SIGTERM).');
    const folder = join(daemon.dataDir, 'cache/preview');
    const [file = ''] = readdirSync(folder);
    const { until } = JSON.parse(readFileSync(join(folder, file), 'utf8'));
    // `until` is a time in milliseconds. It must lie an hour ahead, give or take a minute for the
    // time the test itself takes.
    expect(Math.abs(until - Date.now() - 3_600_000)).toBeLessThan(60_000);
  });

  test('a zip bomb is refused with little memory, whatever size its directory states, while a chat goes on', async () => {
    // Create the zip bomb before the daemon starts. Packing blocks this process for seconds, and the daemon would
    // close an idle connection meanwhile.
    const bomb = zipFiles([
      { name: 'a', data: Buffer.from('a') },
      { name: 'word/document.xml', data: Buffer.alloc(600 * 2 ** 20, ' ') },
    ]);
    const { daemon, chat } = await startWithChat();
    const miscounted = Buffer.from(bomb);
    // The record that ends an archive without a comment has 22 bytes, and its total number of
    // entries starts at byte 10, hence 12 from the end. The directory now states one entry,
    // although there are two.
    miscounted.writeUInt16LE(1, bomb.length - 12);
    const answers = ['413 word/document.xml: entpackt zu groß', '422 Das Word-Dokument ist nicht lesbar.'];
    for (const [index, data] of [bomb, miscounted].entries()) {
      const request = preview(daemon, await upload(daemon, chat, 'Plan.docx', data));
      const watched = watchWorkers(daemon, request);
      // The preview isn't awaited yet, so this message has to be answered while the daemon deals
      // with the archive.
      const sent = await daemon.api('POST', `/api/chats/${chat.id}/messages`, { text: 'Hallo' });
      expect(sent.status).toBe(200);
      const { result, megabytes } = await watched;
      expect(result).toBe(answers[index]);
      // The document alone unpacks to 600 MiB, so a child that held all of it would exceed this
      // limit.
      expect(megabytes).toBeLessThan(400);
    }
  });
});
