/*
 * Plays whole runs against the output folder and checks which messages, cards, events and files
 * come of them. A run takes a snapshot, does its work, scans for changes and hands these to
 * `Media.outputs`, in this order, since a file written before the snapshot counts as old. The
 * snapshot and the messages belong to the engine, not to `Media`, so a second `Media` on the same
 * engine plays a daemon that has restarted.
 */
import { randomBytes } from 'node:crypto';
import { readdirSync, readFileSync, rmSync, symlinkSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import type { PushService } from '#services/devices/push/index.ts';
import { hostileFolder } from '../../../../../test/fakes/hostile-folder.ts';
import { Media } from './index.ts';
import { MIB, mediaScene, put } from './testing.ts';

function outputsScene() {
  const scene = mediaScene();
  const { engine, store, inTask, workDir } = scene;
  const dir = join(scene.runDir, 'outputs');
  const pushed = vi.fn<PushService['files']>();
  // Only `files` exists on this push service, so a call of another of its methods would throw.
  engine.push = { files: pushed } as Partial<PushService> as PushService;
  return {
    ...scene,
    dir,
    pushed,
    // Writes below the output folder and returns the absolute path. A number as content is a size
    // in bytes. Tests that also need the imported `put`, which takes a full path, rename this one
    // to `putOutput`.
    put: (name: string, content?: string | Buffer | number) => put(join(dir, name), content),
    /** Simulates a run that executes `work` and ends with a message, if there is a closing text. */
    async run(work: () => void, closingText?: string, media = scene.media) {
      const before = await media.snapshotOutputs(inTask.taskId, dir, workDir);
      work();
      // An empty closing text still stores a message, to which the files are attached. Only
      // `undefined` leads to the id null, and then `outputs` has to create a message itself.
      const last =
        closingText === undefined
          ? null
          : store.addMessage({ ...inTask, author: 'agent', text: closingText });
      await media.outputs(
        inTask,
        last?.id ?? null,
        dir,
        workDir,
        await media.changedOutputs(dir, workDir, before),
      );
    },
  };
}

/**
 * Two digits keep the alphabetical order equal to the numeric one up to 99, so that `names(20)`
 * are exactly the first 20 of `names(25)` after sorting.
 */
const names = (count: number) => Array.from({ length: count }, (_, n) => `${String(n).padStart(2, '0')}.txt`);

test('the change holds only new and changed regular files with content', async () => {
  const { media, inTask, dir, workDir, put } = outputsScene();
  for (const name of ['gleich.txt', 'anders.txt']) put(name, name);
  // At 26 MiB these are above the limit for reading, so their fingerprint consists of size and
  // time instead of a hash.
  for (const name of ['alt.mp4', 'berührt.mp4']) put(name, 26 * MIB);
  const before = await media.snapshotOutputs(inTask.taskId, dir, workDir);

  for (const name of ['~$a.docx', '.DS_Store', 'a/node_modules/b', '.git/c', 'd.conflict-mac']) put(name);
  put('leer.txt', '');
  // Written again with the same content: the hash is equal, so the newer time does not make it a
  // change.
  put('gleich.txt', 'gleich.txt');
  const { host } = hostileFolder();
  // A directory entry for a link is neither a folder nor a file, so the scan passes over both
  // links.
  symlinkSync(host, join(dir, 'ordner'));
  symlinkSync(join(host, 'a'), join(dir, 'datei'));
  // Only the time changes, which is enough for a file that is not hashed. `alt.mp4` keeps size and
  // time, and stays out.
  utimesSync(join(dir, 'berührt.mp4'), 1, 1);
  // The copy has the content of `gleich.txt`, but the comparison goes by path, so a new path is a
  // change.
  const files = [put('anders.txt', 'neu'), put('tief/kopie.txt', 'gleich.txt')];
  expect(await media.changedOutputs(dir, workDir, before, new Set([put('seite.html')]))).toEqual({
    files,
    rest: [],
    tooLarge: [join(dir, 'berührt.mp4')],
  });
});

test('a scan stops at 2,000 files', async () => {
  const { media, inTask, dir, workDir, put } = outputsScene();
  // The files are empty and still count here, because empty ones are left out only when changes
  // are collected, not in the snapshot.
  for (const name of names(2010)) put(name, '');
  expect((await media.snapshotOutputs(inTask.taskId, dir, workDir)).size).toBe(2000);
});

test('a file that a person has corrected and given back is not shown below the correction', async () => {
  const { run, put: putOutput, posted, runDir } = outputsScene();
  // Sets the time relative to now, so the order of the files does not depend on how fast the test
  // writes them.
  const at = (path: string, seconds: number) => {
    const time = Date.now() / 1000 + seconds;
    utimesSync(path, time, time);
  };
  await run(() => {
    // The returned `Rechnung Klein-2.docx` is 10 seconds newer than the output `Rechnung
    // Klein.docx`, which is therefore held back. The returned `Angebot Klein.docx` is 5 seconds
    // older than its output, so that output is shown. `Storno` makes a different name, not a
    // numbered version.
    at(put(join(runDir, 'attachments', 'Rechnung Klein-2.docx')), 20);
    at(put(join(runDir, 'attachments', 'Angebot Klein.docx')), 5);
    at(putOutput('Rechnung Klein.docx'), 10);
    at(putOutput('Angebot Klein.docx'), 10);
    at(putOutput('Rechnung Klein Storno.docx'), 10);
  }, 'Beides ist raus.');
  expect(posted()).toEqual([
    { text: 'Beides ist raus.', files: ['Angebot Klein.docx', 'Rechnung Klein Storno.docx'] },
  ]);
});

test('nothing behind a link in place of the folder is attached', async () => {
  const { run, dir, posted } = outputsScene();
  const { host } = hostileFolder();
  // The folder is swapped after the snapshot, so it is the second scan that has to notice the
  // link. It then reports no files at all.
  await run(() => {
    rmSync(dir, { recursive: true });
    symlinkSync(host, dir);
  });
  expect(posted()).toEqual([]);
});

// The last column says how many stored messages are updated. Without a closing text there is none
// to update, so one new message appears and no push for files is sent. An empty text gives way to
// the remark about the archive, while a real one stays.
test.each([
  [undefined, '+5 weitere als ZIP', 0],
  ['', '+5 weitere als ZIP', 1],
  ['Fertig.', 'Fertig.', 1],
])('25 files after the closing text %j give 20 cards and an archive', async (closingText, text, updates) => {
  const { run, put, posted, pushed, eventsOf } = outputsScene();
  await run(() => names(25).map((name) => put(name)), closingText);
  expect(posted()).toEqual([{ text, files: [...names(20), 'outputs-5-weitere.zip'] }]);
  // Both lists are joined and matched against a single element, so one event in total is allowed:
  // 20 cards and the archive arrive together.
  expect([...eventsOf('message.new'), ...eventsOf('message.updated')]).toMatchObject([
    { type: updates ? 'message.updated' : 'message.new', message: { text, attachments: { length: 21 } } },
  ]);
  expect(pushed).toHaveBeenCalledTimes(updates);
});

// 21 + 22 + 23 + 24 + 25 are 115 MiB, though none of the files alone is above 25 MiB. Twice 13 MiB
// of random bytes hardly shrink, so the archive stays near 26 MiB. The functions delay the
// allocation until the row runs.
test.each([
  ['more than 100 MiB', [21, 22, 23, 24, 25].map((size) => () => size * MIB)],
  ['an archive above 25 MiB', [13, 13].map((size) => () => randomBytes(size * MIB))],
])('a large file and a rest of %s are named in a message of their own', async (_name, rest) => {
  const { run, put, posted } = outputsScene();
  await run(() => {
    for (const name of names(20)) put(name);
    // `rest/` sorts after the names that begin with digits, so these files fall behind the first
    // 20.
    for (const [index, content] of rest.entries()) put(`rest/${index}`, content());
    put('film/lang.mp4', 40 * MIB);
  }, 'Das Video hängt an.');
  expect(posted()).toEqual([
    { text: 'Das Video hängt an.', files: names(20) },
    {
      text: `+${rest.length} weitere, zu groß für den Chat — im Bereich Dateien · zu groß für den Chat (max. 25,0 MB): film/lang.mp4`,
      files: [],
    },
  ]);
});

test('a backslash in a file name creates no folder in the archive', async () => {
  const { run, put, workDir } = outputsScene();
  // The odd name sorts last of 21 files and so is the one that goes into the archive.
  await run(() => [...names(20), 'z\\..\\..\\start.bat'].map((name) => put(name)));
  const stored = readdirSync(join(workDir, 'attachments'), { recursive: true, encoding: 'utf8' });
  const archive = join(workDir, 'attachments', stored.find((path) => path.endsWith('.zip')) ?? '');
  // A ZIP file holds its entry names uncompressed, so they can be searched for in the raw bytes.
  // Latin-1 maps each byte to one character.
  expect(readFileSync(archive, 'latin1')).toContain('z-..-..-start.bat');
});

test('a file that cannot be stored is named', async () => {
  const { run, put: putOutput, posted, workDir } = outputsScene();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // This is the imported `put`: it places a file where the attachment folder belongs, so storing
  // `a.txt` fails.
  put(join(workDir, 'attachments'));
  await run(() => putOutput('a.txt'), 'Anbei.');
  expect(posted().map(({ text }) => text)).toEqual(['Anbei.', 'ließ sich nicht ablegen: a.txt']);
});

test('files that the task has already shown create no empty message', async () => {
  const { run, put, posted } = outputsScene();
  await run(() => put('a.txt', 'Inhalt'));
  // The new path makes this a change for the scan, but name and content are those of the card
  // already shown. Nothing is left to attach, and no message is created.
  await run(() => put('fertig/a.txt', 'Inhalt'));
  expect(posted()).toEqual([{ text: '', files: ['a.txt'] }]);
});

test('the snapshot survives a restart until its files are posted', async () => {
  const { engine, media, inTask, dir, workDir, run, put, posted } = outputsScene();
  put('alt.txt');
  await media.snapshotOutputs(inTask.taskId, dir, workDir);
  put('Bericht.docx');
  // The new `Media` must go on from the stored snapshot. A fresh one would already contain
  // `Bericht.docx`, and the file would never be shown.
  await run(() => {}, undefined, new Media(engine));
  // By now the files are posted and the old snapshot is gone, so this run starts from the current
  // state and finds no change.
  await run(() => {}, undefined, new Media(engine));
  expect(posted()).toEqual([{ text: '', files: ['Bericht.docx'] }]);
});

test.each(['pause', 'cancel'] as const)(
  'a file that grows while its task is cut off again and again appears once, after a %s',
  async (end) => {
    const { engine, store, inTask, run, put, posted } = outputsScene();
    for (const lines of ['eins', 'eins zwei']) {
      await run(() => {
        put('Angebot.txt', lines);
        // A task that waits for the laptop will go on by itself, so neither the end of the run nor
        // the recovery below posts its half-finished file.
        store.updateTask(inTask.taskId, { status: 'waiting', waitsFor: 'mac' });
      });
      await new Media(engine).recoverOutputs();
    }
    expect(posted()).toEqual([]);
    engine.tasks[end](inTask.taskId);
    // Neither call above waits for the posting, so the check is repeated until the card appears.
    await expect.poll(posted).toEqual([{ text: '', files: ['Angebot.txt'] }]);
  },
);

test('a person sees the files of a task that the cost limit of its mission has paused', async () => {
  const { store, inTask, run, put, posted } = outputsScene();
  await run(() => {
    put('Angebot.txt');
    // Unlike a waiting task, a paused one does not go on by itself, so its files are posted at the
    // end of this run.
    store.updateTask(inTask.taskId, { status: 'paused', waitsFor: 'mission' });
  });
  expect(posted()).toEqual([{ text: '', files: ['Angebot.txt'] }]);
});

test('files from before a restart appear once, also if a new run starts while they are posted', async () => {
  const { engine, media, inTask, dir, workDir, run, put, posted } = outputsScene();
  await media.snapshotOutputs(inTask.taskId, dir, workDir);
  put('Bericht.docx');
  // Above the limit for one file, so it never becomes a card.
  put('Film.mp4', 40 * MIB);
  const restarted = new Media(engine);
  // A laptop connects just after the start.
  const recoveries = [restarted.recoverOutputs(), restarted.recoverOutputs()];
  // The second recovery skips the task because the first has already registered it. The run waits
  // in `snapshotOutputs` for that recovery, so `neu.txt` is written only after `Bericht.docx` is
  // posted, and gets a message of its own.
  await Promise.all([...recoveries, run(() => put('neu.txt'), undefined, restarted)]);
  await new Media(engine).recoverOutputs();
  expect(posted().map(({ files }) => files)).toEqual([['Bericht.docx'], ['neu.txt']]);
});

test('a chat that is deleted while the files are written gets neither message nor file', async () => {
  const { media, store, inTask, dir, workDir, put, posted, events, pushed } = outputsScene();
  // Deliberately not awaited, so that the chat is deleted while the posting is still under way.
  const posting = media.outputs(inTask, null, dir, workDir, {
    files: [put('a.txt')],
    rest: [],
    tooLarge: [],
  });
  store.deleteChat(inTask.chatId);
  expect(await posting).toEqual([]);
  expect([posted(), events, pushed.mock.calls, readdirSync(join(workDir, 'attachments'))]).toEqual([
    [],
    [],
    [],
    [],
  ]);
});

test('a search finds the files that an agent has made by their names, also after a rebuild', async () => {
  const { engine, media, inChat, run, put } = outputsScene();
  // One file comes through `post` without a text and the other through a run with one, so both
  // ways into the search index are covered.
  media.post(inChat, [{ name: 'Preisliste Husum.xlsx', mime: 'application/zip', data: Buffer.from('a') }]);
  await run(() => put('Lageplan Westerland.pdf'), 'Fertig.');
  const found = async () => {
    const hits = await engine.memory.search('Husum Westerland', { userId: OWNER_ID, mode: 'keyword' });
    return hits.map(({ text }) => text).sort();
  };
  const texts = [
    expect.stringContaining('[Anhang: Preisliste Husum.xlsx]'),
    expect.stringMatching(/Fertig\.\s+\[Anhang: Lageplan Westerland\.pdf\]/),
  ];
  // Other hits are allowed, as only these two have to be among them.
  expect(await found()).toEqual(expect.arrayContaining(texts));
  await engine.memory.rebuild();
  expect(await found()).toEqual(expect.arrayContaining(texts));
});
