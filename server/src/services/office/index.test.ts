/*
 * Runs office jobs through real child processes and checks admission, queueing, aborting and the
 * sentence returned for each kind of failure. Most tests replace the worker with a fake whose
 * behaviour is named in the job's Markdown, while the last two use the real one. Every test gets
 * its own `Office` and a list of the warnings logged meanwhile. After a test, the jobs are stopped
 * and the load must fall back to zero before the next one starts.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ATTACHMENT_MAX } from '@norv/shared/limits';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { childCount, Slots } from '#base/child-run/index.ts';
import { markdownToDocx } from './docx/index.ts';
import { Office, type OfficeOptions } from './index.ts';
import type { OfficeFailure, OfficeJob } from './job.ts';

const fake = (name: string) => ({ entry: new URL(`../../../../test/fakes/${name}`, import.meta.url) });
const META = { title: 'Titel', author: 'Ada' };
/**
 * Long enough that no time limit ends a job by accident. Tests of the limits override one of them
 * with 20 ms.
 */
const PATIENT = { startMs: 50_000, timeoutMs: 50_000 };
const IDLE = { active: 0, waiting: 0, owners: 0 };
const ABORTED = { ok: false, reason: 'aborted', error: 'Abgebrochen — die Datei wurde nicht erstellt.' };
/**
 * The matcher lets `toEqual` compare the whole result while only a part of the sentence is fixed.
 */
const NO_ROOM = { ok: false, reason: 'queue', error: expect.stringContaining('zu viele Dateien') };
const UNREADABLE = 'Datei nicht erstellt (Antwort unlesbar).';

let office: Office;
let logged: string[];
beforeEach(() => {
  office = new Office();
  logged = [];
  // Keeps expected warnings out of the test output and makes them countable.
  vi.spyOn(console, 'warn').mockImplementation((line) => logged.push(line));
});
afterEach(async () => {
  office.stopOffice();
  // A stopped job's process takes a moment to end and holds its slot until then, hence the
  // polling. The mocks are restored last, so warnings from this phase are still caught.
  await expect.poll(() => office.officeLoad()).toEqual(IDLE);
  vi.restoreAllMocks();
});

/** Starts a job with a fake child. `markdown` names the behaviour in `test/fakes/child.mjs`. */
function play(markdown: string, options: OfficeOptions = {}) {
  // `options` is spread last, so a test can replace the child or the time limits.
  return office.runOffice(
    { kind: 'docx', markdown, ...META },
    { ...PATIENT, child: fake('child.mjs'), ...options },
  );
}

// Nine jobs meet two slots and six waiting places, so the ninth is refused at once.
it('completes eight of nine runs, two at a time and in order', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'norv-office-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const finished: number[] = [];
  // The callback runs up to its first `await` synchronously, so all nine jobs are submitted in
  // index order before the first check below.
  const jobs = Array.from({ length: 9 }, async (_, index) => {
    const result = await play(`file-after ${join(folder, `${index}`)}`, {
      owner: `r${index}`,
      agent: `a${index}`,
    });
    if (result.ok) finished.push(index);
    // The child of a finished job may still be ending here. No other child may have taken its slot yet.
    expect(childCount('Office')).toBeLessThanOrEqual(2);
    return result;
  });
  expect(childCount('Office')).toBe(2);
  expect(office.officeLoad()).toEqual({ active: 2, waiting: 6, owners: 8 });
  expect(await jobs[8]).toEqual(NO_ROOM);

  // The first job keeps its slot throughout, so all others pass through the second one.
  for (const index of [7, 6, 5, 4, 3, 2, 1]) writeFileSync(join(folder, `${index}`), '');
  // The files were created from 7 down to 1, so finishing in the order 1 to 7 shows that the queue
  // decides and not the files. Job 0 gets its file only now and must come last.
  await jobs[7];
  writeFileSync(join(folder, '0'), '');
  await Promise.all(jobs);
  expect(finished).toEqual([1, 2, 3, 4, 5, 6, 7, 0]);
});

it('admits one job per run and two per agent, including waiting ones', async () => {
  const stop = new AbortController();
  const hang = (owner: string, agent: string) => play('hang', { owner, agent, signal: stop.signal });
  // The first two take the slots and the third waits. Ada then has two jobs, one running and one
  // waiting.
  const held = [hang('r1', 'ada'), hang('r2', 'ben'), hang('r3', 'ada')];
  // The agent `cem` has no job yet, so this refusal comes from the run `r3` alone. The next one is
  // the reverse: a new run, but a third job for `ada`.
  expect(await hang('r3', 'cem')).toMatchObject({
    reason: 'busy',
    error: expect.stringContaining('Auftrag'),
  });
  expect(await hang('r4', 'ada')).toMatchObject({
    reason: 'busy',
    error: expect.stringContaining('2 Dateien'),
  });
  // Without owner and agent neither limit applies, so the job waits for a slot and gives up after
  // 10 ms with the same answer as for a full queue.
  expect(await play('file x', { waitMs: 10 })).toEqual(NO_ROOM);
  expect(office.officeLoad()).toEqual({ active: 2, waiting: 1, owners: 3 });

  stop.abort();
  expect(await Promise.all(held)).toEqual([ABORTED, ABORTED, ABORTED]);
  // Runs and agents are free as soon as they have their results, but the slots only when the processes have ended.
  expect(office.officeLoad()).toEqual({ active: 2, waiting: 0, owners: 0 });
  // The signal is already aborted. Getting `ABORTED` instead of `busy` proves that the run and the
  // agent were freed, and the next job succeeds once a slot is free.
  expect(await hang('r1', 'ada')).toEqual(ABORTED);
  expect(await play('file x', { owner: 'r1', agent: 'ada' })).toMatchObject({ ok: true });
});

it('stops the running jobs, and passes on a slot whose job is aborted just after getting it', async () => {
  const stop = new AbortController();
  // Taken before the spy is installed, or the mock would call itself. It needs `this`, hence
  // `release.call(this)` and a `function` below.
  const { release } = Slots.prototype;
  vi.spyOn(Slots.prototype, 'release').mockImplementation(function (this: Slots) {
    release.call(this);
    stop.abort();
  });
  // The first two run and the others wait. Stopping the running ones releases a slot to the third
  // job, whose signal is aborted in the same moment. The fourth can only succeed if that slot is
  // passed on.
  const jobs = [play('hang'), play('hang'), play('hang', { signal: stop.signal }), play('file x')];
  office.stopOffice();
  expect(await Promise.all(jobs)).toEqual([ABORTED, ABORTED, ABORTED, { ok: true, data: Buffer.from('x') }]);
});

// Columns: the behaviour of the fake, the reason, a part of the sentence, the number of warnings
// logged, and options. The row with `ATTACHMENT_MAX + 1` is a single byte over the limit.
it.each<[string, OfficeFailure, string, logLines: number, OfficeOptions?]>([
  ['hang', 'timeout', 'Das Dokument ist zu aufwendig', 0, { timeoutMs: 20 }],
  ['signal SIGABRT', 'memory', 'Das Dokument ist zu aufwendig', 1],
  ['signal SIGKILL', 'memory', 'Das Dokument ist zu aufwendig', 1],
  ['exit 3', 'failed', 'Datei nicht erstellt (Schreiber beendet: Code 3).', 1],
  [
    'never ready',
    'failed',
    'der Schreiber startet nicht',
    0,
    { startMs: 20, child: fake('child-never-ready.mjs') },
  ],
  ['no entry', 'failed', 'Datei nicht erstellt: Code 1', 1, { child: fake('fehlt.cjs') }],
  ['no process', 'failed', 'Datei nicht erstellt: ', 0, { child: { execPath: '\0' } }],
  ['garbage', 'failed', UNREADABLE, 1],
  [`file-of-size ${ATTACHMENT_MAX + 1}`, 'failed', UNREADABLE, 1],
  ['file-and-error', 'failed', UNREADABLE, 1],
  ['json []', 'failed', UNREADABLE, 1],
  ['json {"data":[1]}', 'failed', UNREADABLE, 1],
  ['json {"error":1}', 'failed', UNREADABLE, 1],
  ['json {"error":"x","invalid":1}', 'failed', UNREADABLE, 1],
  ['json {"error":""}', 'failed', 'Datei nicht erstellt.', 0],
])(
  'answers %j with a sentence, and the next job works',
  async (behaviour, reason, error, logLines, options) => {
    expect(await play(behaviour, options)).toEqual({
      ok: false,
      reason,
      error: expect.stringContaining(error),
    });
    // Uses the normal fake again without the row's options, to show that the failure left no slot
    // blocked. It runs before the count, so a warning from this job would be noticed too.
    expect(await play('file x')).toMatchObject({ ok: true });
    expect(logged).toHaveLength(logLines);
  },
);

it('the real worker writes the same bytes as the writer itself, also for 2,000 nested quotes', async () => {
  const write = (markdown: string) => office.runOffice({ kind: 'docx', markdown, ...META }, PATIENT);
  // The umlaut and the `ß` would reveal an encoding error on the way to the child. The nested text
  // has only about 4,000 characters, but its depth strains recursive code.
  const [plain, nested] = await Promise.all([write('# Größe'), write(`${'> '.repeat(2000)}tief`)]);
  expect(plain).toEqual({ ok: true, data: Buffer.from(markdownToDocx('# Größe', META)) });
  expect(nested.ok).toBe(true);
});

it("returns the writers' own messages for wrong input, and adds a prefix to all other errors", async () => {
  // No file fits into 10 bytes, so the first two writers refuse with their own sentence. The
  // `null` gets past the types and causes an unplanned error, which must carry the prefix and at
  // least one more character.
  const jobs: OfficeJob[] = [
    { kind: 'xlsx', sheets: '[{"rows":[[1]]}]', maxBytes: 10, today: '', ...META },
    { kind: 'pptx', slides: '[{"title":"A"}]', maxBytes: 10, ...META },
    { kind: 'docx', markdown: null as never, ...META },
  ];
  expect(await Promise.all(jobs.map((job) => office.runOffice(job, PATIENT)))).toMatchObject([
    { reason: 'invalid', error: expect.stringMatching(/^Die Excel-Datei wäre zu groß/) },
    { reason: 'invalid', error: expect.stringMatching(/^Die PowerPoint-Datei wäre zu groß/) },
    { reason: 'failed', error: expect.stringMatching(/^Datei nicht erstellt: ./) },
  ]);
});
