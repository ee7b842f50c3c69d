/*
 * Checks what the read tool answers when an agent asks for an office file by path. Each test
 * builds its own scene, puts real workbooks or broken files on disk and calls the handler directly
 * with a fresh abort signal. The first covers the agent's own folders, while the other two pass
 * the engine's real lookup as `colleaguesFile`. Refusals are expected as answer texts, not as
 * thrown errors.
 */
import { renameSync, symlinkSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { putMessage, testAgent } from '#db/store/testing.ts';
import { spreadsheetToXlsx } from '#services/office/xlsx/index.ts';
import { hostileFolder } from '../../../../../test/fakes/hostile-folder.ts';
import { mediaScene, put } from './testing.ts';

test('an agent reads an Excel file of its project in parts, and nothing outside of its folders', async () => {
  const { media, agent, inChat, workDir, posted, path } = mediaScene();
  const folder = join(workDir, 'chat');
  const colleaguesFile = () => expect.fail('no file of a colleague');
  const { handler } = media.readTool(agent.id, { ...inChat, folder, roots: [path('p')], colleaguesFile });
  const read = (file: unknown, part?: unknown) =>
    handler({ file, part }, { signal: new AbortController().signal });

  // 900 rows of about 77 characters make roughly 70,000 characters, which is enough for the answer
  // to be split in two.
  const rows = Array.from({ length: 900 }, (_, index) => [`Kunde ${index + 1}`, 'x'.repeat(60)]);
  const list = put(join(path('p'), 'results/Kunden.xlsx'), Buffer.from(spreadsheetToXlsx([{ rows }])));
  expect(await read(list)).toMatch(/^\(Teil 1 von 2\)\n## Tabellenblatt .*\n1: Kunde 1 \| x/);
  // A program of the agent could put a link to a file of others in the place of a file that was already checked.
  const second = read(list, 2);
  // The swap happens after the call but before its await, so the read is already under way. `q` is
  // not among the roots, and the answer must still hold the rows of the first workbook.
  renameSync(put(join(path('q'), 'Gehalt.xlsx'), 'geheim'), list);
  expect(await second).toMatch(/^\(Teil 2 von 2\)\n\d+: Kunde \d+ \| x{60}\n(?:.*\n)*900: Kunde 900 \| x+$/);

  put(join(folder, 'leer.docx'), 'kein Word');
  put(join(folder, '2014.doc'));
  symlinkSync(join(hostileFolder().host, 'a'), join(folder, 'link.docx'));
  const answers = await Promise.all(
    ['leer.docx', '2014.doc', 'link.docx', '/etc/passwd', null].map((file) => read(file)),
  );
  // `Promise.all` keeps the order of the inputs. A path outside the folders gets the same answer
  // as no path at all, so it does not reveal whether that file exists.
  expect(answers).toEqual([
    expect.stringMatching(/^Fehler: „leer.docx“ nicht gelesen — ./),
    expect.stringMatching(/^Fehler: „2014.doc“ liest du mit .* bitte den Nutzer um die Datei als \.docx /),
    expect.stringContaining('ist eine Verknüpfung nach außerhalb'),
    expect.stringContaining('nicht gefunden'),
    expect.stringContaining('nicht gefunden'),
  ]);
  expect(posted()).toEqual([]);
});

test("an agent reads a colleague's Excel file for the same person, but no hidden one and none for others", async () => {
  const { media, agent, engine, store, inTask, runDir } = mediaScene();
  const ben = testAgent(store, { name: 'Ben' }).agent.id;
  const run = { ...inTask, workDir: runDir, runDir };
  const colleaguesFile = (file: string) => engine.tasks.attachmentFiles(run, [file]);
  const { handler } = media.readTool(agent.id, { ...inTask, folder: runDir, runDir, colleaguesFile });
  const prices = Buffer.from(spreadsheetToXlsx([{ rows: [['Kabel', 19.9]] }]));
  // The same workbook goes to each place, so only the folder can decide the outcome.
  const read = (...parts: string[]) =>
    handler(
      { file: put(join(engine.config.root, ...parts, 'Preise.xlsx'), prices) },
      { signal: new AbortController().signal },
    );
  expect(await read('work', ben, 'tasks/tsk_1/outputs')).toMatch(/Kabel \| 19,9$/);
  expect(await read('work', ben, '.geheim')).toContain('darfst es nicht lesen');
  expect(await read('members/usr_mia', ben, 'tasks/tsk_2')).toContain('darfst es nicht lesen');
});

test("whoever reads what a colleague's task has made learns where the version is that was corrected in a chat", async () => {
  const { media, agent, engine, store, inTask, runDir } = mediaScene();
  const { agent: ben, chat } = testAgent(store, { name: 'Ben' });
  const show = (clock: string, price: number) => {
    vi.setSystemTime(`2020-01-07T${clock}:00Z`);
    putMessage(store, chat.id, { text: `Kabel kostet ${price}` });
    const data = Buffer.from(spreadsheetToXlsx([{ rows: [['Kabel', price]] }]));
    media.post({ agentId: ben.id, chatId: chat.id, taskId: null }, [{ name: 'Preise.xlsx', mime: '', data }]);
    return data;
  };
  // Only `Date` is faked, so real timers keep running for asynchronous work.
  vi.useFakeTimers({ toFake: ['Date'] });
  // Arguments are evaluated first, so the clock already stands at 10:00 when the file is written.
  const file = put(
    join(engine.config.root, 'work', ben.id, 'tasks/tsk_1/outputs/Preise.xlsx'),
    show('10:00', 19.9),
  );
  // The file system stamps files with the real time, which would make this one newer than the
  // 11:00 card. `new Date()` gives the faked 10:00.
  utimesSync(file, new Date(), new Date());
  show('11:00', 21.5);
  vi.useRealTimers();

  const run = { ...inTask, workDir: runDir, runDir };
  const colleaguesFile = (path: string) => engine.tasks.attachmentFiles(run, [path]);
  const { handler } = media.readTool(agent.id, { ...inTask, folder: runDir, runDir, colleaguesFile });
  const answer = await handler({ file }, { signal: new AbortController().signal });
  // The old price must come first, so the hint follows the requested content and does not replace
  // it. The captured path must then be readable through the same handler.
  const [, newer = ''] =
    /Kabel \| 19,9\n\n\(Es gibt eine neuere Datei .+ von Ben, .+, (\/.+)\)$/.exec(String(answer)) ?? [];
  expect(await handler({ file: newer }, { signal: new AbortController().signal })).toMatch(/Kabel \| 21,5$/);
});
