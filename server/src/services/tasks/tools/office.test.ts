/*
 * Runs the office tools on a real task bench, with the writers and the renderer replaced by spies.
 * `writing` starts a run, builds the tools for it and returns `call`, which runs a handler by its
 * tool's name. Because a faked job returns its own input as the file, a test can read from disk
 * what the tool handed to the writer. The tests then compare the answer to the agent, the files in
 * the run's outputs and the project's results, and the calls of the spies.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, it, vi } from 'vitest';
import { MAX_TOOL_DESCRIPTION } from '#base/mcp/index.ts';
import type { Execution } from '#runtime/adapter.ts';
import { type TaskSetUp, taskBench } from './testing.ts';

/**
 * The size tests fill strings with "x", which is one byte in UTF-8, so a length in characters is
 * also the size in bytes.
 */
const MIB = 1024 * 1024;

/**
 * A running task whose office jobs return their input as JSON instead of a real file. `call` runs any of the four
 * tools.
 */
async function writing(setUp?: TaskSetUp) {
  const bench = await taskBench(setUp);
  const { engine } = bench;
  const jobs = vi.spyOn(engine.office, 'runOffice');
  // Each job succeeds until a test sets another result on `jobs`.
  jobs.mockImplementation(async (job) => ({ ok: true, data: Buffer.from(JSON.stringify(job)) }));
  const { taskId, runDir } = await bench.begin();
  // The context exists just while the run is active, so this must come after `begin`.
  const context = engine.tasks.state.active.get(taskId)?.context;
  if (!context) throw new Error('The run is not active');
  const project = engine.projects.context(bench.project?.id, OWNER_ID);
  const tools = engine.tasks.officeTools(context, 'Ada', project);
  // An unknown tool name gives undefined instead of an error, which then fails the expectation on
  // the answer. The signal belongs to a fresh controller and is not aborted.
  const call = (name: string, args: Record<string, unknown>) =>
    tools.find((tool) => tool.name === name)?.handler(args, { signal: new AbortController().signal });
  return { ...bench, taskId, runDir, context, jobs, tools, call };
}

it('stores one file per name, with its last version, and a copy in the project', async () => {
  const { call, runDir, projectDir, taskId, steps, tools } = await writing({ place: 'project' });
  expect(await call('create_document', { name: 'Bericht.md', markdown: 'alt', title: 'Titel' })).toBe(
    'Gespeichert als outputs/Bericht.docx und unter results/Bericht.docx. Der Nutzer sieht sie nach dem Lauf als Karte mit Vorschau — nicht zusätzlich mit show zeigen.',
  );
  // The input holds a backslash and an "n", as agents sometimes send them, and the stored job
  // below has a real line break. The name loses its spaces and its extension in any case, so it
  // meets the file of the first call.
  expect(await call('create_document', { name: ' Bericht.DOCX ', markdown: '# A\\nneu' })).toContain(
    'results/Bericht.docx, anstelle der bisherigen Datei dieses Namens. War die für jemand anderen,',
  );
  for (const folder of [join(runDir, 'outputs'), join(projectDir, 'results')]) {
    expect(readdirSync(folder)).toEqual(['Bericht.docx']);
    // The title is "Bericht" and not "Titel", because the second call gave none and nothing is
    // carried over from the first.
    expect(JSON.parse(readFileSync(join(folder, 'Bericht.docx'), 'utf8'))).toEqual({
      kind: 'docx',
      markdown: '# A\nneu',
      title: 'Bericht',
      author: 'Ada',
    });
  }
  expect(steps(taskId).at(-1)).toBe('Word-Datei erstellt: Bericht.docx');
  for (const { description } of tools) expect(description.length).toBeLessThan(MAX_TOOL_DESCRIPTION);
});

it("tells the agent that a file is not in the person's own folder", async () => {
  const { engine, context, project, runDir } = await writing({ place: 'project' });
  const inData = engine.projects.context(project?.id, OWNER_ID);
  if (!inData) throw new Error('The task has no project');
  // A changed copy, so the bench's own project keeps its location. The tools must be built again
  // with it, because those from `writing` hold the first project.
  const own = { ...inData, project: { ...inData.project, location: 'external' as const } };
  const tool = engine.tasks.officeTools(context, 'Ada', own).find(({ name }) => name === 'create_document');
  const answer = await tool?.handler(
    { name: 'Angebot', markdown: 'a' },
    { signal: new AbortController().signal },
  );
  expect(answer).toContain(`Sie liegt in ${join(runDir, 'outputs')}, nicht im Ordner des Nutzers`);
});

// A leading "outputs/" or "./" is a folder and is dropped, while a slash within the name becomes a
// hyphen: "outputs/Rechnung 18/2027" ends as "Rechnung 18-2027.docx".
it('two invoices of one year do not replace each other', async () => {
  const { call, runDir } = await writing();
  for (const name of ['Rechnung 17/2027', 'outputs/Rechnung 18/2027', './Rechnung 19/2027', './Angebot']) {
    await call('create_document', { name, markdown: name });
  }
  const files = ['Angebot.docx', 'Rechnung 17-2027.docx', 'Rechnung 18-2027.docx', 'Rechnung 19-2027.docx'];
  expect(readdirSync(join(runDir, 'outputs'))).toEqual(files);
});

it("commits each version of a result for its author, also a person's before it is replaced", async () => {
  const { call, projectDir, engine, project, taskId } = await writing({ place: 'project' });
  const file = join(projectDir, 'results/Angebot.docx');
  const committed: [author: string, text: string | undefined][] = [];
  // Reads the file at the moment of each commit, so the list shows which version was on disk then.
  // If the edit by hand were overwritten before its commit, the second entry would hold "zwei".
  const commit = vi.spyOn(engine.projects, 'commit').mockImplementation(async (_project, author) => {
    committed.push([author, /eins|zwei|von Hand/.exec(readFileSync(file, 'utf8'))?.[0]]);
    return null;
  });
  await call('create_document', { name: 'Angebot', markdown: 'eins' });
  writeFileSync(file, 'von Hand');
  await call('create_document', { name: 'Angebot', markdown: 'zwei' });
  expect(committed).toEqual([
    ['Ada', 'eins'],
    ['editor', 'von Hand'],
    ['Ada', 'zwei'],
  ]);
  const files = ['results/Angebot.docx'];
  const message = 'results/Angebot.docx: Stand vor der neuen Fassung';
  expect(commit.mock.calls[1]).toEqual([project?.id, 'editor', message, files]);
  expect(commit.mock.lastCall).toEqual([project?.id, 'Ada', `Ada · ${taskId}\n\nAuftrag ${taskId}`, files]);
});

it('writes nothing into the project of an external task', async () => {
  // An empty `slides` array passes `jsonInput`, which refuses just null and undefined. The full
  // stop right after the file name proves that the answer mentions no copy in results/.
  const { call, projectDir } = await writing({ place: 'project', flags: { external: true } });
  expect(await call('create_presentation', { name: 'Q4', slides: [] })).toMatch(
    /^\S+ als outputs\/Q4\.pptx\. /,
  );
  expect(existsSync(join(projectDir, 'results'))).toBe(false);
});

it('refuses wrong input before a job starts, and passes on the error of a job', async () => {
  const { call, jobs } = await writing();
  // The cases also fix the order of the checks: a document reports its text before its name, a
  // spreadsheet its name before its sheets. "ä" takes two bytes, so a quarter MiB plus one of them
  // is 512 KB plus 2 bytes. The slides need no extra character, because the JSON around the string
  // adds four bytes.
  const cases: [string, Record<string, unknown>, string][] = [
    ['create_document', { markdown: ' ' }, 'markdown ist leer.'],
    ['create_document', { markdown: 'ä'.repeat(MIB / 4 + 1) }, 'Das Markdown ist zu groß (max. 512 KB)'],
    ['create_document', { markdown: 'a', name: '.docx' }, 'name fehlt.'],
    ['create_document', { markdown: 'a', name: '~$a' }, 'name ist kein gültiger Dateiname.'],
    ['create_spreadsheet', { name: '/a/' }, 'name ist kein gültiger Dateiname.'],
    ['create_spreadsheet', { name: 'a', sheets: null }, 'sheets fehlt'],
    [
      'create_spreadsheet',
      { name: 'a', sheets: 'x'.repeat(4 * MIB + 1) },
      'Die Tabelle ist zu groß (4,0 MB,',
    ],
    ['create_presentation', { name: 'a' }, 'slides fehlt'],
    [
      'create_presentation',
      { name: 'a', slides: ['x'.repeat(2 * MIB)] },
      'Die Präsentation ist zu groß (2,0',
    ],
    ['create_pdf', { name: 'a' }, 'html ist leer.'],
    ['create_pdf', { html: 'x'.repeat(2 * MIB + 1) }, 'Das HTML ist zu groß (max. 2,0 MB)'],
    ['create_pdf', { html: 'a' }, 'name fehlt.'],
    ['create_pdf', { html: 'a', name: 'a' }, 'PDFs gehen nur, wenn du in deinem Computer arbeitest.'],
  ];
  for (const [tool, args, refusal] of cases) expect(await call(tool, args)).toContain(`Fehler: ${refusal}`);
  expect(jobs).not.toHaveBeenCalled();

  jobs.mockResolvedValue({ ok: false, reason: 'invalid', error: 'sheets ist kein gültiges JSON.' });
  // Exactly 4 MiB is still allowed, so this input reaches the job although it is not JSON.
  const sheets = 'x'.repeat(4 * MIB);
  expect(await call('create_spreadsheet', { name: 'a', sheets })).toBe(
    'Fehler: sheets ist kein gültiges JSON.',
  );
});

it.each([false, true])("lets the renderer read only the run's folders (external: %s)", async (external) => {
  const { engine, call, context, runDir, projectDir } = await writing({
    place: 'project',
    flags: { external },
  });
  // `createPdf` refuses without an execution. Setting it after the tools were built works because
  // they hold this same context object and read the field at each call.
  context.execution = { location: 'container' } as Execution;
  const render = vi.spyOn(engine.office, 'renderPdf');
  render.mockResolvedValue({ ok: true, pdf: Buffer.from('%PDF'), warnings: ['logo.png fehlt'] });
  expect(await call('create_pdf', { name: 'Angebot.html', html: '<p>a' })).toMatch(
    /outputs\/Angebot\.pdf.*\nHinweise beim Rendern \(z\. B\. Bild nicht geladen\):\n- logo\.png fehlt$/,
  );
  // The fourth argument is the list of readable folders, without duplicates. The external run gets
  // its own folder and the project, but not the shared work folder.
  expect(render.mock.lastCall?.[3]).toEqual(
    external ? [runDir, projectDir] : [projectDir, runDir, join(engine.daemonOptions.dataDir, 'work')],
  );
});
