/*
 * Checks how task files are opened, attached, handed to apps and written when paths are hostile or
 * awkward: links, hidden names, folders outside the run and oversized files. The tests put real
 * files on disk, then call the engine's task methods or the functions of `files.ts` and compare
 * the returned values or German error texts. Two small helpers write and read files, and a third
 * sets up a stored task for the tests that need no live run. Disk state matters within a test,
 * since later assertions reuse files, links and node copies set up earlier.
 */
import { createHash } from 'node:crypto';
import {
  closeSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, it, vi } from 'vitest';
import { testAgent, testRound, testTask } from '#db/store/testing.ts';
import type { Engine } from '#engine/index.ts';
import { testEngine } from '#engine/testing.ts';
import { UnreadNews } from '#services/approval/unread-news.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { openTaskFile, skillUntouchedOnNode } from './files.ts';
import { taskBench } from './tools/testing.ts';

const MIB = 1024 * 1024;

/**
 * A number as `content` gives the size in bytes: the file is created empty and then extended, so
 * large files need no buffer in memory.
 */
function put(path: string, content: string | number = 'Inhalt'): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, typeof content === 'string' ? content : '');
  if (typeof content === 'number') truncateSync(path, content);
}

/**
 * The descriptor belongs to the caller of `openTaskFile`, so it is closed here. If opening throws,
 * there is none to close.
 */
function read(engine: Engine, taskId: string, name: string, viewer = OWNER_ID): string {
  const { fd } = openTaskFile(engine, taskId, name, viewer);
  const content = readFileSync(fd, 'utf8');
  closeSync(fd);
  return content;
}

/** A stored task of the owner with its folders. */
function storedTask() {
  const { engine } = testEngine();
  const { agent, chat } = testAgent(engine.store);
  const taskId = testTask(engine.store, agent.id, chat.id);
  const runDir = engine.tasks.folder(agent.id, taskId);
  // Work folder and run folder are the same here, as for a task outside a project.
  return { engine, runDir, run: { agentId: agent.id, taskId, workDir: runDir, runDir, external: false } };
}

it('does not follow a link that replaces the output folder, neither for reading nor for writing', async () => {
  const { engine, agent, begin } = await taskBench();
  const { tasks } = engine;
  // The conversion succeeds, so the error expected from `create_document` can only come from
  // saving into the linked folder.
  vi.spyOn(engine.office, 'runOffice').mockResolvedValue({ ok: true, data: Buffer.from('docx') });
  const { run, taskId, runDir } = await begin();
  const host = join(engine.daemonOptions.dataDir, 'marked');
  put(join(host, 'geheim.png'));
  // The real folder has to go first, because a link cannot be created under a name that exists.
  rmSync(join(runDir, 'outputs'), { recursive: true });
  symlinkSync(host, join(runDir, 'outputs'));
  const files = { agentId: agent.id, taskId, workDir: runDir, runDir, external: false };

  expect(await run.call('create_document', { name: 'a', markdown: 'a' })).toBe(
    'Fehler: a.docx konnte nicht in outputs/ gespeichert werden.',
  );
  // The missing subfolders would have to be created through the link, so this covers making
  // folders as well as writing the file.
  expect(tasks.writeIn(agent.id, join(runDir, 'outputs/neu/tief'), 'a', 'a', 'test')).toBe(false);
  await run.call('report_result', { title: 'a', content: 'a', files: ['outputs/geheim.png'] });
  // Reporting the result still creates the card, but the file behind the link is left off it.
  expect(engine.store.resultCard(taskId)?.files).toEqual([]);
  expect(() => read(engine, taskId, 'outputs/geheim.png')).toThrow('Die Datei liegt nicht mehr dort.');
  expect(tasks.attachmentFiles(files, ['outputs/geheim.png'])).toEqual({
    error: expect.stringMatching(/^Anhang outputs\/geheim\.png: /),
  });
  expect(tasks.urlFile(files, 'outputs/geheim.png')).toEqual({
    error: expect.stringContaining('Als Datei geht nur, was in deinem Auftragsordner liegt'),
  });
  // Only the file put there at the start remains, so none of the writes above got through the
  // link.
  expect(readdirSync(host)).toEqual(['geheim.png']);
});

it("opens a round's files for all its people, but files from before the round only for the owner", () => {
  const { engine } = testEngine();
  const { store, daemonOptions } = engine;
  const { agent } = testAgent(store);
  const member = store.addUser('Mia');
  const chatId = testRound(store, OWNER_ID, [member], [agent.id]);
  const taskId = testTask(store, agent.id, chatId);
  put(join(daemonOptions.dataDir, 'rounds', chatId, agent.id, 'tasks', taskId, 'runde.txt'), 'Runde');
  put(join(daemonOptions.dataDir, 'rounds', chatId, agent.id, 'tasks', 'x.pdf'));
  // This is the owner's private area, which is searched only if the viewer owns the round.
  put(join(daemonOptions.dataDir, 'work', agent.id, 'tasks', taskId, 'privat.txt'), 'privat');

  expect(read(engine, taskId, 'runde.txt', member)).toBe('Runde');
  expect(read(engine, taskId, 'privat.txt')).toBe('privat');
  // `../x.pdf` exists just above the task's folder, the empty name and `.` mean the folder itself,
  // and the last name has a NUL byte. They must end in the same 404 as a missing file.
  for (const name of ['privat.txt', '../x.pdf', '', '.', 'a\0b']) {
    expect(() => read(engine, taskId, name, member)).toThrow('Die Datei liegt nicht mehr dort.');
  }
  expect(() => read(engine, 'tsk_unknown', 'a')).toThrow('Auftrag nicht gefunden');
});

it('reads mail attachments within the limits, and no hidden file', () => {
  const { engine, run, runDir } = storedTask();
  put(join(runDir, 'outputs/a.pdf'), 'PDF');
  put(join(runDir, '.claude/x'));
  // One such file fits the limit. Named twice it counts twice, 26 MiB in total, and is refused.
  put(join(runDir, 'gross.zip'), 13 * MIB);
  // The path `offen/x` has no hidden part, so the check by name lets it pass. Opening it with its
  // own folder as the root is what refuses the link.
  symlinkSync(join(runDir, '.claude'), join(runDir, 'offen'));
  const attach = (...paths: string[]) => engine.tasks.attachmentFiles(run, paths);

  utimesSync(join(runDir, 'outputs/a.pdf'), 0, 0);
  expect(attach('outputs/a.pdf')).toMatchObject({
    files: [
      {
        name: 'a.pdf',
        mime: 'application/pdf',
        data: 'UERG',
        source: { modified: '1970-01-01T00:00:00.000Z' },
      },
    ],
  });
  // Eleven missing files give the error about the number, because that is checked before a file is
  // looked up.
  const cases: [string[], string][] = [
    [Array(11).fill('fehlt'), 'Höchstens 10 Anhänge pro Mail.'],
    [['gross.zip', 'gross.zip'], 'Die Anhänge sind zusammen größer als 25,0 MB.'],
    [['.claude/x'], 'Anhang .claude/x: versteckte Dateien'],
    [['offen/x'], 'Anhang offen/x: nicht gefunden'],
    [['outputs'], 'Anhang outputs: nicht gefunden, keine normale Datei oder größer als 25,0 MB.'],
    [['/etc/passwd'], 'Anhang /etc/passwd: Nur im eigenen Arbeitsordner'],
  ];
  for (const [paths, error] of cases)
    expect(attach(...paths)).toEqual({ error: expect.stringContaining(error) });
});

it('reads the file that a URL field names, and leaves no descriptor open', () => {
  const { engine, run, runDir } = storedTask();
  for (const name of [
    'outputs/bild.png',
    'outputs/notes.txt',
    '.browser/a.png',
    '../fremd.png',
    'eins.png',
  ]) {
    put(join(runDir, name));
  }
  put(join(runDir, 'film.mp4'), 11 * MIB);
  // Both names now have a link count of 2, so `zwei.png` is refused although it lies in the run
  // folder.
  linkSync(join(runDir, 'eins.png'), join(runDir, 'zwei.png'));
  // Listing the folder opens a descriptor itself. That happens in both counts, so the comparison
  // at the end stays exact.
  const descriptors = readdirSync('/proc/self/fd').length;

  const sha256 = createHash('sha256').update('Inhalt').digest('hex');
  expect(engine.tasks.urlFile(run, ' outputs/bild.png ')).toEqual({
    file: {
      ...{ path: join(runDir, 'outputs/bild.png'), name: 'bild.png', mime: 'image/png', size: 6, sha256 },
      modified: expect.any(String),
    },
    data: Buffer.from('Inhalt'),
  });
  const refused = 'Als Datei geht nur';
  // Null means that the value is not treated as a file. `example.com` gets null because its ending
  // is no medium, while `fehlt.png` is refused even without a slash.
  const cases: [value: string, error: string | null, external?: boolean][] = [
    ['https://example.com/a.png', null],
    ['example.com', null],
    // The app would take the name for an address, and a mail would go out without its photo.
    ['fehlt.png', refused],
    ['outputs/fehlt.png', refused],
    ['outputs/notes.txt', refused],
    ['.browser/a.png', refused],
    ['../fremd.png', refused],
    ['./zwei.png', refused],
    [`file://${runDir}/outputs/bild.png`, refused],
    ['film.mp4', 'ist größer als 10 MB'],
    ['outputs/bild.png', 'Aus einem Lauf von außen gehen keine Dateien an Apps.', true],
    ['film.mp4', null, true],
  ];
  for (const [value, error, external = false] of cases) {
    const answer = engine.tasks.urlFile({ ...run, external }, value);
    // A null `error` stays null through `&&`. The second argument of `expect` names the failing
    // value.
    expect(answer, value).toEqual(error && { error: expect.stringContaining(error) });
  }
  expect(readdirSync('/proc/self/fd')).toHaveLength(descriptors);
});

it('accepts a skill file only in the safe form in which the daemon writes it', async () => {
  const { engine, run, runDir } = storedTask();
  const safe = '---\nname: a\n---\nText';
  // `a/b` and `..` would lead to these safe files if they were joined to the path, so their
  // refusal below must come from the check of the name.
  for (const name of ['skills/report', 'skills/a/b', '.'])
    put(join(runDir, '.norv-skills', name, 'SKILL.md'), safe);
  put(join(runDir, '.norv-skills/skills/hooked/SKILL.md'), '---\nname: a\nhooks: x\n---\nText');
  const context = {
    ...run,
    runId: '',
    computerKey: '',
    readOnly: [],
    written: new Set<string>(),
    news: new UnreadNews(),
    execution: null,
    paused: false,
    result: false,
  };
  const names = ['report', 'norv:report', '/norv:report', 'hooked', 'a/b', '..', 'fehlt'];
  // The first three names lead to the same file, because the prefix `norv:`, with or without a
  // slash, is removed.
  expect(names.filter((name) => engine.tasks.skillUntouched(context, name))).toEqual(names.slice(0, 3));

  // A harness on a node reads the node's copy, which an agent may have changed.
  const computer = new FakeComputers();
  Object.assign(engine, { computer });
  // The key is not on a node yet, so the answer is true without reading a copy.
  expect(await skillUntouchedOnNode(engine, context, 'report')).toBe(true);
  computer.onNodes.set(context.computerKey, 'MacBook');
  const copy = join(runDir, '.norv-skills/skills/report/SKILL.md');
  for (const [content, isSafe] of [
    [safe, true],
    ['---\nname: a\nallowed-tools: Bash\n---\nText', false],
  ] as const) {
    // The file on this machine stays safe throughout, so a false answer shows that the node's copy
    // was read.
    computer.nodeFiles.set(copy, Buffer.from(content));
    expect(await skillUntouchedOnNode(engine, context, 'report')).toBe(isSafe);
  }
  // A missing copy on the node counts as unsafe, with no fallback to the file on this machine.
  computer.nodeFiles.clear();
  expect(await skillUntouchedOnNode(engine, context, 'report')).toBe(false);
});
