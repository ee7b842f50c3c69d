/*
 * Runs `helperRun` through a real test engine whose three runtimes are scripted, and checks which
 * harness gets the job, what is stored and what is left on disk. Each test builds its own engine
 * with `workforce`, queues event lists in the runtimes or marks harnesses as exhausted, and then
 * starts a job. What happened is read from three places: the returned result, the inputs that the
 * runtimes recorded, and the `runs` and `costs` tables. Answers and exhausted marks have to be set
 * before the job starts, because the choice of the harness and the scripted answer are both taken
 * during the call.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Harness } from '@norv/shared/records/agent';
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { toStorageError } from '#db/outage.ts';
import { statement } from '#db/statements.ts';
import { testAgent, testRound } from '#db/store/testing.ts';
import { testEngine } from '#engine/testing.ts';
import {
  abortedEnd,
  type RunAttachment,
  type RunEnd,
  type RunEvent,
  type RunInput,
  type RuntimeAdapter,
} from '#runtime/adapter.ts';
import { EventQueue } from '#runtime/event-queue.ts';
import { computersFinding, SIGNED_IN } from '../../../../../test/fakes/logins.ts';
import type { HelperRunInput } from './helper-run.ts';

beforeEach(() => {
  // Some tests make steps fail on purpose, and the code under test reports certain failures with
  // `console.warn`.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

afterEach(() => {
  // Also takes back the spies that single tests put on the store and the computer.
  vi.restoreAllMocks();
});

const usage = { tokensIn: 10, tokensOut: 5, usd: 0.01, model: 'x' };
const done: RunEnd = { type: 'done', text: 'ok', usage, sessionRef: null };
/**
 * `resetAt: null` is a quota error without a known end, which still has to mark the harness as
 * exhausted.
 */
const limit: RunEnd = {
  type: 'error',
  message: 'usage limit',
  usage,
  limit: { resetAt: null, kind: 'weekly' },
};

/** A runtime that answers each run with the next entry of `answers`, and afterwards always with success. */
class Scripted implements RuntimeAdapter {
  /**
   * The inputs in the order of the starts. The list is never cleared, so a test with two jobs sees
   * both.
   */
  readonly runs: RunInput[] = [];
  /**
   * Each entry is the complete event stream of one run. An empty entry is a run that ends without
   * a result; it is not replaced by the default, because `??` only replaces a missing entry.
   */
  readonly answers: RunEvent[][] = [];
  /** Called during each run. */
  during: (input: RunInput) => void = () => {};

  constructor(
    readonly name: RuntimeAdapter['name'],
    readonly attachments?: { image: boolean; pdf: boolean },
  ) {}

  async check() {
    return { ready: true };
  }

  start(input: RunInput) {
    this.runs.push(input);
    // Called synchronously while the folder of the run still exists. If an `expect` in this hook
    // fails, it throws out of `start`, and `helperRun` turns that into an `error` end. Tests that
    // use the hook therefore also have to check that the end is `done`.
    this.during(input);
    const events = new EventQueue();
    for (const event of this.answers.shift() ?? [done]) events.push(event);
    // All events are queued and the queue is closed before the caller sees it, so reading the run
    // comes to an end without timers.
    events.close();
    return { events, cancel: () => {} };
  }
}

async function workforce() {
  // The attachment abilities differ on purpose: Claude reads images and PDFs, Codex only images,
  // and Grok declares nothing, which `promptFor` treats as neither.
  const runtimes: Record<Harness, Scripted> = {
    claude: new Scripted('claude-cli', { image: true, pdf: true }),
    codex: new Scripted('codex-cli', { image: true, pdf: false }),
    grok: new Scripted('grok-cli'),
  };
  // Claude has to be the engine's main `runtime`, because `helperPlace` compares with it to decide
  // between this machine and a container.
  const { engine } = testEngine({
    runtime: runtimes.claude,
    with: {
      computer: computersFinding(...SIGNED_IN),
      moreRuntimes: { codex: runtimes.codex, grok: runtimes.grok },
    },
  });
  await engine.harness.status(true);
  const { store, harnessOrder, daemonOptions } = engine;
  const chatId = store.norvChat(null, OWNER_ID)?.id ?? '';
  return {
    engine,
    runtimes,
    chatId,
    folders: join(daemonOptions.dataDir, 'helper-runs'),
    exhaust: (harness: Harness) => harnessOrder.markExhausted(harness, { resetAt: null, kind: 'weekly' }),
    // The defaults are a small job in the owner's chat. `input` is spread last, so `run({ chatId:
    // null })` really removes the chat.
    run: (input: Partial<HelperRunInput> = {}) =>
      harnessOrder.helperRun({
        chatId,
        kind: 'short',
        prompt: 'Frage',
        system: 'Knapp.',
        tier: 'small',
        ...input,
      }),
    // Counting the costs for each run shows a missing booking as 0 and a double one as 2. The
    // order by `rowid` is the order in which the runs were started.
    rows: () =>
      statement<{ runtime: string; status: string; error: string | null; costs: number }>(
        store.db,
        `SELECT runtime, status, error, (SELECT count(*) FROM costs WHERE run_id = runs.id) AS costs
         FROM runs ORDER BY rowid`,
      ).all(),
  };
}

describe('a job without an agent', () => {
  it('waits for the computers before it chooses a harness', async () => {
    const { engine, run, exhaust } = await workforce();
    exhaust('claude');
    const computer = computersFinding(...SIGNED_IN);
    computer.available = false;
    // `setImmediate` gets `resolve` as its callback, so the computer becomes available one turn of
    // the event loop later. If `helperRun` didn't await `ready` first, it would find Claude
    // exhausted and Codex unavailable, and return no harness.
    computer.ready = new Promise(setImmediate).then(() => {
      computer.available = true;
    });
    engine.computer = computer;
    expect(await run()).toMatchObject({ harness: 'codex', skipped: null });
  });

  it('is put off if only a node has Docker', async () => {
    const { engine, run, exhaust, runtimes } = await workforce();
    exhaust('claude');
    // Codex is signed in and not exhausted here; only the missing local Docker keeps it from a job
    // that has no agent.
    engine.computer = Object.assign(computersFinding(...SIGNED_IN), { hasLocalDocker: false });
    expect(await run()).toMatchObject({ harness: null, skipped: expect.stringContaining('Claude-Limit') });
    expect(runtimes.codex.runs).toEqual([]);
    // An agent's own computer may run on that node.
    expect(engine.harnessOrder.available('codex')).toBe(true);
  });

  it('runs on Claude on this machine, and stores its run and costs', async () => {
    const { engine, runtimes, run, rows } = await workforce();
    const jsonSchema = { type: 'object' };
    expect(await run({ tier: 'default', jsonSchema, maxBudgetUsd: 0.05 })).toMatchObject({
      end: done,
      harness: 'claude',
      skipped: null,
    });
    // `toEqual` on the whole input also proves that there is no `execution`, so Claude runs
    // outside a container.
    expect(runtimes.claude.runs).toEqual([
      {
        prompt: 'Frage',
        system: 'Knapp.',
        model: 'sonnet',
        cwd: join(engine.daemonOptions.dataDir, 'norv'),
        jsonSchema,
        maxBudgetUsd: 0.05,
      },
    ]);
    // Without a chat no run is stored, which is why the table below still has one row after two
    // jobs.
    expect(await run({ chatId: null })).toMatchObject({ end: done, runId: null });
    expect(rows()).toEqual([{ runtime: 'claude-cli', status: 'done', error: null, costs: 1 }]);
  });

  it('goes to the vendor that reads the chat anyway, and to another one only if that can’t run', async () => {
    const { engine, run, exhaust } = await workforce();
    const { store } = engine;
    const { agent, chat } = testAgent(store, { harness: 'codex' });
    // The round has a Codex and a Grok agent. `harnessOfChat` takes the first harness of the order
    // claude, codex, grok that one of the members uses, which is Codex.
    const round = testRound(store, OWNER_ID, [], [agent.id, testAgent(store, { harness: 'grok' }).agent.id]);
    expect(await run({ chatId: chat.id })).toMatchObject({ end: done, harness: 'codex' });
    expect(await run({ chatId: round })).toMatchObject({ end: done, harness: 'codex' });
    exhaust('codex');
    expect(await run({ chatId: chat.id })).toMatchObject({ end: done, harness: 'claude' });
  });

  it('runs on Codex in its own folder, which is removed afterwards', async () => {
    const { runtimes, run, exhaust, folders } = await workforce();
    exhaust('claude');
    let seen: string[] = [];
    runtimes.codex.during = ({ cwd }) => {
      seen = readdirSync(folders).map((name) => join(folders, name));
      // The hook sees exactly one folder below `helper-runs`, and it is the working directory of
      // the run.
      expect(seen).toEqual([cwd]);
      // Leaves a file behind, so that the removal has to cope with a folder that isn't empty.
      writeFileSync(join(cwd, 'session'), '');
    };
    expect(await run()).toMatchObject({ end: done, harness: 'codex' });
    expect(runtimes.codex.runs).toMatchObject([
      { model: 'gpt-6-luna', execution: { location: 'container' } },
    ]);
    expect(seen[0]).toMatch(/[0-9a-f]{12}$/);
    // Only the folder of the run is gone; the root stays for the next one.
    expect(readdirSync(folders)).toEqual([]);
  });

  it('never sends other people’s content to a harness that uses the owner’s login', async () => {
    const { engine, runtimes, run, exhaust } = await workforce();
    exhaust('claude');
    const waits = {
      end: null,
      runId: null,
      harness: null,
      skipped: expect.stringMatching(/^Claude-Limit, nächster Versuch .+; Codex .+; Grok /),
    };
    expect(await run({ forOwner: false })).toEqual(waits);
    // Here `forOwner` isn't given. It follows from `forUser`, and has to give the same result as
    // the explicit `false` above.
    expect(await run({ chatId: null, forUser: 'usr_member' })).toEqual(waits);
    let again: Promise<unknown> | null = null;
    engine.harnessOrder.later('topic:x', () => {
      again = run({ forOwner: false });
    });
    engine.harnessOrder.clear('claude');
    // `again` is read right after `clear`, so the waiting job must have been started before
    // `clear` returned; otherwise this would await null.
    expect(await again).toMatchObject({ end: done, harness: 'claude' });
    expect([...runtimes.codex.runs, ...runtimes.grok.runs]).toEqual([]);
  });
});

describe('a harness that runs out of quota', () => {
  it('is replaced by the next one, and each run is stored', async () => {
    const { engine, runtimes, run, rows } = await workforce();
    runtimes.claude.answers.push([limit]);
    const onRun = vi.fn();
    expect(await run({ onRun, settle: 'caller' })).toMatchObject({ end: done, harness: 'codex' });
    expect(onRun.mock.calls.map(([{ runtime }]) => runtime.name)).toEqual(['claude-cli', 'codex-cli']);
    expect(engine.harnessOrder.exhaustedUntil('claude')).not.toBeNull();
    // With `settle: 'caller'`, the caller ends the last run.
    expect(rows()).toEqual([
      { runtime: 'claude-cli', status: 'error', error: 'usage limit', costs: 1 },
      { runtime: 'codex-cli', status: 'running', error: null, costs: 0 },
    ]);
  });

  it('is marked, but not replaced if the model has already done something', async () => {
    const { engine, runtimes, run } = await workforce();
    // The tool call makes the attempt `active`. A second harness would repeat what the tool has
    // already done, so the limit is returned as the end of the job.
    runtimes.claude.answers.push([{ type: 'tool', name: 'Read', input: {} }, limit]);
    expect(await run()).toMatchObject({ end: limit, harness: 'claude', skipped: null });
    expect(engine.harnessOrder.exhaustedUntil('claude')).not.toBeNull();
  });

  it('gives the reasons when no other one is left, and leaves the last run to the caller', async () => {
    const { runtimes, run, rows } = await workforce();
    // The three limits use up the three tries. After Grok no harness is left, so its run isn't
    // replaced and stays `running` for the caller, and the next pass of the loop only adds the
    // reasons.
    for (const runtime of Object.values(runtimes)) runtime.answers.push([limit]);
    expect(await run({ settle: 'caller' })).toMatchObject({
      end: limit,
      harness: 'grok',
      skipped: expect.stringMatching(/^Claude-Limit, .+; Codex-Limit, .+; Grok-Limit, /),
    });
    expect(rows().map(({ status }) => status)).toEqual(['error', 'error', 'running']);
  });
});

describe('a job that fails', () => {
  // The last number is the count of bookings: the first error carries `usage` and is booked, the
  // other two cases book nothing.
  it.each<[string, RunEvent[], string, string | null, number]>([
    ['with an error', [{ type: 'error', message: 'kaputt', usage }], 'error', 'kaputt', 1],
    ['because it was cancelled', [abortedEnd()], 'cancelled', 'abgebrochen', 0],
    ['without a word', [], 'error', 'Lauf ohne Ergebnis beendet', 0],
  ])('%s closes its run', async (_case, events, status, error, costs) => {
    const { runtimes, run, rows } = await workforce();
    runtimes.claude.answers.push(events);
    await run();
    expect(rows()).toEqual([{ runtime: 'claude-cli', status, error, costs }]);
  });

  it('or succeeds while the disk is full closes its run as soon as there is space, and books it once', async () => {
    const { engine, run, rows } = await workforce();
    const full = toStorageError(Object.assign(new Error('full'), { code: 'SQLITE_FULL' }));
    // Only the first call fails. The retry reaches the real `endRun`, and a single booking in the
    // row shows that the failed attempt didn't add costs of its own.
    vi.spyOn(engine.store, 'endRun').mockImplementationOnce(() => {
      throw full;
    });
    expect(await run()).toMatchObject({ end: done });
    expect(rows()).toEqual([{ runtime: 'claude-cli', status: 'done', error: null, costs: 1 }]);
  });

  it('before its start leaves neither a run nor a folder', async () => {
    const { engine, runtimes, run, rows, exhaust, folders } = await workforce();
    exhaust('claude');
    const broken = () => {
      throw new Error('kaputt');
    };
    // The prompt is built after the folder was created but before the run is stored. The error
    // isn't a limit, so no other harness is tried.
    expect(await run({ prompt: broken })).toMatchObject({
      end: { type: 'error', message: 'kaputt' },
      harness: 'codex',
    });
    // Now `helperPlace` itself fails, before it has returned a place that `runOn` could free, so
    // it has to remove the new folder on its own.
    vi.spyOn(engine.computer ?? expect.fail(), 'oneTimeExecution').mockImplementation(broken);
    expect(await run()).toMatchObject({ end: { type: 'error', message: 'kaputt' }, runId: null });
    expect([rows(), runtimes.codex.runs, readdirSync(folders)]).toEqual([[], [], []]);
  });
});

describe('attachments', () => {
  /** Creates the work folder of another agent, with a link to a file outside it that no run may read. */
  function workFolder() {
    const root = mkdtempSync(join(tmpdir(), 'norv-work-'));
    onTestFinished(() => rmSync(root, { recursive: true, force: true }));
    const anchor = join(root, 'work');
    mkdirSync(anchor);
    writeFileSync(join(root, 'secret.png'), 'geheim');
    writeFileSync(join(anchor, 'a.png'), 'Bild');
    symlinkSync(join(root, 'secret.png'), join(anchor, 'b.png'));
    // Only builds the record and creates no file: `c.pdf` doesn't exist on disk, which is fine as
    // long as nobody opens it.
    return (name: string, values: Partial<RunAttachment> = {}): RunAttachment => {
      const path = join(anchor, name);
      return { id: `att_${name[0]}`, path, anchor, name, mime: 'image/png', kind: 'image', ...values };
    };
  }

  it('are passed on if the model can read them, and copied into the folder of its container', async () => {
    const { runtimes, run, exhaust } = await workforce();
    const file = workFolder();
    const attachments = [file('a.png'), file('b.png'), file('c.pdf', { kind: 'file' })];
    const prompt = vi.fn(() => ({ prompt: 'Schau', attachments }));
    await run({ prompt });
    // Claude needs no copies, so it gets all three records with their original paths.
    expect(runtimes.claude.runs[0]?.attachments).toEqual(attachments);

    exhaust('claude');
    let content = '';
    // Of the three, `c.pdf` is dropped because Codex reads no PDFs, and `b.png` because the link
    // leads out of its anchor. Only `a.png` is copied, and its path and anchor now point into the
    // folder of the run.
    runtimes.codex.during = ({ cwd, attachments: [first] = [] }) => {
      expect(first).toEqual({
        ...attachments[0],
        path: join(cwd, '.norv-attachments/att_a-a.png'),
        anchor: cwd,
      });
      // The copy has to be read during the run, since its folder is removed afterwards.
      content = readFileSync(first?.path ?? '', 'utf8');
      expect(readdirSync(join(cwd, '.norv-attachments'))).toEqual(['att_a-a.png']);
    };
    expect(await run({ prompt })).toMatchObject({ end: done });
    expect(content).toBe('Bild');
    expect(runtimes.codex.runs[0]?.attachments).toHaveLength(1);
    // The prompt is built anew for each run with the abilities of the harness that was chosen.
    expect(prompt.mock.calls).toEqual([[{ image: true, pdf: true }], [{ image: true, pdf: false }]]);
  });
});

describe('folders of a killed daemon', () => {
  it('are removed at the next start, without following links', () => {
    const dataDir = mkdtempSync(join(tmpdir(), 'norv-killed-'));
    onTestFinished(() => rmSync(dataDir, { recursive: true, force: true }));
    const marked = join(dataDir, 'marked');
    const runFolder = join(dataDir, 'helper-runs', '0123456789ab');
    for (const folder of [marked, join(runFolder, 'deep')]) mkdirSync(folder, { recursive: true });
    writeFileSync(join(marked, 'file'), '');
    // A removal that followed this link would empty `marked`, which lies outside the folder of the
    // run.
    symlinkSync(marked, join(runFolder, 'deep', 'link'));
    // Creating an engine on the same data folder stands for the next start of the daemon.
    testEngine({ daemonOptions: { dataDir } });
    expect(existsSync(join(dataDir, 'helper-runs'))).toBe(false);
    expect(readdirSync(join(dataDir, '.trash'))).toEqual([]);
    expect(readdirSync(marked)).toEqual(['file']);

    // This time `helper-runs` itself is a link. `removeLeftovers` uses `lstat`, sees no directory
    // and leaves it alone, so listing it still shows the content of `marked`.
    symlinkSync(marked, join(dataDir, 'helper-runs'));
    testEngine({ daemonOptions: { dataDir } });
    expect(readdirSync(join(dataDir, 'helper-runs'))).toEqual(['file']);
  });
});
