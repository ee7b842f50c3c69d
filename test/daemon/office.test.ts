import { cpSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { describe, expect, onTestFinished, test } from 'vitest';
import { ownToolStep } from '../fakes/steps.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { childrenOf, isRunning, readIfThere } from './child-processes.ts';
import { startDaemon, WITH_COMMAND_LINE } from './start.ts';

const BUILD = dirname(process.env.TEST_DAEMON ?? '');
const DOCUMENT = { name: 'Brief', markdown: '# Hallo' };
const TOO_COMPLEX = { name: 'Schwer', markdown: '*a '.repeat(10_000) + ' a*'.repeat(10_000) };

/** Starts a daemon with an agent that calls tools on request. */
async function startWithAgent(args?: string[]) {
  const scratch = scratchFolder('norv-office-');
  const toolLog = join(scratch, 'tools');
  const daemon = await startDaemon({ args, env: { ...WITH_COMMAND_LINE, FAKE_TOOL_LOG: toolLog } });
  const values = { name: 'Ada', role: 'Schreibt' };
  const { agent, chat } = (await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', values))
    .body;
  return {
    daemon,
    outputs: join(daemon.dataDir, 'work', agent.id, 'chat', 'outputs'),
    async call(tools: Record<string, object>) {
      const steps = Object.entries(tools).map(([name, input]) => ownToolStep(name, input));
      const text = ['Los', '---', ...steps].join('\n');
      expect((await daemon.api('POST', `/api/chats/${chat.id}/messages`, { text })).status).toBeLessThan(300);
    },
    answers: (): string[] =>
      readIfThere(toolLog)
        .split('\n')
        .slice(0, -1)
        .map((line) => JSON.parse(line).output),
    workers: () => childrenOf(daemon, 'office-worker'),
  };
}

/**
 * Starts a document that is too complex, and returns its child process's id once that has been computing for a while.
 */
async function startHeavyJob({ call, workers }: Awaited<ReturnType<typeof startWithAgent>>): Promise<string> {
  await call({ create_document: TOO_COMPLEX });
  const userTicks = () => Number(readIfThere(`/proc/${workers()[0]}/stat`).split(' ')[13] ?? 0);
  await expect.poll(userTicks).toBeGreaterThan(70);
  return workers()[0] ?? '';
}

test('an agent makes all three kinds of file in a chat, and reads why a wrong one is refused', async () => {
  const { daemon, call, answers, outputs, workers } = await startWithAgent();
  await call({
    create_document: DOCUMENT,
    create_spreadsheet: { name: 'Zahlen', sheets: [{ rows: [[1, 2]] }] },
    create_presentation: { name: 'Vortrag', slides: [{ title: 'Start' }] },
  });
  await call({ create_presentation: { name: 'Leer', slides: [] } });
  await expect.poll(answers).toHaveLength(4);
  for (const [index, file] of ['Brief.docx', 'Zahlen.xlsx', 'Vortrag.pptx'].entries()) {
    expect(answers()[index]).toContain(`Gespeichert als ${join(outputs, file)}`);
    expect(readFileSync(join(outputs, file), 'latin1')).toMatch(/^PK/);
  }
  expect(answers()[3]).toMatch(/^Fehler: .*Folie/);
  expect(existsSync(join(outputs, 'Leer.pptx'))).toBe(false);
  await expect.poll(workers).toEqual([]);
  expect(daemon.complaints()).toBe('');
});

describe.runIf(process.platform === 'linux')('a document that is too complex', () => {
  test('runs in a confined child, which ends at its time limit while the daemon answers', async () => {
    const bench = await startWithAgent(['--enable-source-maps', join(BUILD, 'main.mjs')]);
    const pid = await startHeavyJob(bench);
    const proc = (name: string) => readFileSync(`/proc/${pid}/${name}`, 'utf8');
    expect(proc('environ')).not.toMatch(/(^|\0)(HOME=|NORV_|CLAUDE_|FAKE_)/);
    expect(proc('cmdline')).not.toContain('--enable-source-maps');
    expect(proc('limits')).toMatch(/Max core file size +0 +0 /);
    expect(proc('limits')).toMatch(/Max cpu time +60 +65 /);
    expect(proc('oom_score_adj')).toBe('1000\n');
    expect((await bench.daemon.api('GET', '/api/health')).status).toBe(200);
    expect(bench.answers()).toEqual([]);

    await expect
      .poll(bench.answers)
      .toEqual([expect.stringMatching(/^Fehler: Das Dokument ist zu aufwendig/)]);
    await expect.poll(bench.workers).toEqual([]);
  });

  test.each(['SIGKILL', 'SIGTERM'] as const)('leaves no child when the daemon gets %s', async (signal) => {
    const bench = await startWithAgent();
    const pid = await startHeavyJob(bench);
    // A stopped child has no working watchdog, so only the shutdown can end it.
    if (signal === 'SIGTERM') process.kill(Number(pid), 'SIGSTOP');
    await bench.daemon.kill(signal);
    await expect.poll(() => isRunning(pid, 'office-worker'), { timeout: 5000 }).toBe(false);
  });
});

test('without its worker the daemon starts, warns once, and answers a job with a sentence', async () => {
  const copy = mkdtempSync(`${BUILD}-`);
  onTestFinished(() => rmSync(copy, { recursive: true, force: true }));
  cpSync(BUILD, copy, { recursive: true, filter: (path) => !path.includes('office-worker') });
  const { daemon, call, answers } = await startWithAgent([join(copy, 'main.mjs')]);
  await call({ create_document: DOCUMENT });
  await expect.poll(answers).toEqual(['Fehler: Datei nicht erstellt: Code 1']);
  await expect
    .poll(() => daemon.complaints().trim().split('\n'))
    .toEqual([
      expect.stringContaining(`Kindprozess-Einstieg fehlt: ${join(copy, 'office-worker.cjs')} — `),
      expect.stringMatching(/Office: Kindprozess beendet .*Cannot find module/),
    ]);
});

test('the daemon contains no writer or converter, and no worker contains the engine or the store', () => {
  const sourcesOf = (bundle: string): string[] =>
    JSON.parse(readFileSync(join(BUILD, `${bundle}.map`), 'utf8')).sources;
  const isWriter = (path: string) =>
    /office\/(docx|xlsx|pptx)\/(?!limits\.ts)|\/(micromark|mdast)/.test(path);
  const isConverter = (path: string) => /\/(mammoth|sanitize-html)\//.test(path);
  expect(sourcesOf('daemon.cjs').filter((path) => isWriter(path) || isConverter(path))).toEqual([]);
  expect(sourcesOf('preview-worker.cjs').some(isConverter)).toBe(true);
  expect(sourcesOf('office-worker.cjs').some(isWriter)).toBe(true);

  const workers = readdirSync(BUILD).filter((name) => name.endsWith('-worker.cjs'));
  const isDaemonCode = (path: string) => /server\/src\/(engine|db|http|runtime|start)\//.test(path);
  expect(workers.flatMap(sourcesOf).filter(isDaemonCode)).toEqual([]);
});
