/*
 * Runs the Claude adapter from start to final event, against a fake CLI or a short shell script
 * that `testClaude` sets up. Prompts steer the fake with lines such as `#wait`, `#fail`, `#say`
 * and `#tool`, and `starts()` records the arguments, environment, files and input of each launch.
 * The tests therefore check both sides: the events a caller sees, and how often and with what the
 * CLI was started. Some replace the execution's `start` or properties of the adapter to reach
 * cases that the fake alone can't produce.
 */
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { hasPrograms } from '../../../../test/programs.ts';
import type { Execution, RunAttachment, RunInput } from '../adapter.ts';
import { hostPlace } from '../host-place.ts';
import { endOf, eventsOf, testClaude, waitForEvent } from '../testing.ts';

// Restores the clock that the cancellation tests fake and the `console.warn` that the vault tests
// silence, also when a test fails halfway.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const INIT = `echo '{"type":"system","subtype":"init"}'`;
const NORV = 'http://127.0.0.1:4317/mcp/GEHEIM';

describe('a run', () => {
  it('streams its answer, and reports the costs of the session', async () => {
    const { adapter, input } = testClaude();
    // Some programs treat U+2028 as a line end.
    const events = await eventsOf(adapter.start(input('Größe\u2028und Maß')));
    const text = 'Du schreibst „Größe\u2028und Maß“.';
    // The session comes first, so a caller knows the reference before any text arrives. The same
    // reference must return in the final event and lets the next run continue the conversation.
    const session = events[0]!.type === 'session' ? events[0]!.sessionRef : '';
    expect(events.map((event) => (event.type === 'text' ? event.delta : '')).join('')).toBe(text);
    expect(events.filter(({ type }) => type === 'cost')).toHaveLength(2);
    expect(endOf(events)).toMatchObject({
      type: 'done',
      text,
      sessionRef: session,
      usage: { tokensIn: 100, tokensOut: 20, usdCumulative: true, firstCall: { input: 100 } },
    });

    const next = await eventsOf(adapter.start(input('Weiter', { sessionRef: session })));
    expect(endOf(next)).toMatchObject({ text: `Du schreibst „Weiter“, davor „Größe\u2028und Maß“.` });
  });

  it.runIf(hasPrograms('ps'))('hides its tokens from other processes, and removes its files', async () => {
    const { adapter, input, starts, secrets } = testClaude();
    // The process list contains all processes of the machine, so a fixed word could occur by chance.
    const token = randomUUID();
    // The token is part of the MCP server's URL, so it belongs to the configuration that must
    // reach the CLI through a file.
    const tools = { builtin: [], norvMcpUrl: NORV + token };
    const run = adapter.start(input('#wait 60000', { tools }));
    // Without this wait, `ps` could run before the CLI does, and the token would be missing from
    // the list for the wrong reason.
    await waitForEvent(run, 'ready');
    const processes = execFileSync('ps', ['-eww', '-o', 'args'], { encoding: 'utf8', maxBuffer: Infinity });
    // Proves that the list shows this CLI with its arguments uncut. Otherwise the next check would
    // pass on a list that lacks the process.
    expect(processes).toContain(starts()[0]!.args.at(-1));
    expect(processes).not.toContain(token);
    expect(Object.values(starts()[0]!.files)).toEqual([expect.stringContaining(token)]);
    expect(secrets()).toHaveLength(1);
    run.cancel();
    expect(endOf(await eventsOf(run))).toMatchObject({
      type: 'error',
      aborted: true,
      usage: { tokensIn: 100 },
    });
    // Polls, because the final event doesn't promise that the file is already gone.
    await expect.poll(secrets).toEqual([]);

    // "ä" takes two bytes in UTF-8, so a million of them are 2,000,000 bytes, or 1953 KB. A limit
    // that counted characters would report about half of that.
    const tooLong = input('', { tools, system: 'ä'.repeat(1_000_000) });
    // The refusal is thrown by `start` itself and not sent as an event, and it must leave no
    // secret file behind.
    expect(() => adapter.start(tooLong)).toThrow(/mit 1953 KB zu lang .* Kürze seine Stellenbeschreibung/);
    expect(secrets()).toEqual([]);
  });

  // The quota case must also name the limit that was hit, and the budget case must still report
  // its usage. Code 139 is 128 plus signal 11, a segmentation fault, and the last words on stderr
  // become part of the message.
  it.each([
    ['quota', { message: 'You have reached your usage limit', limit: { kind: 'five_hour' } }],
    ['budget', { message: expect.stringContaining('maximum budget'), usage: { tokensIn: 100 } }],
    ['crash', { message: 'CLI beendet (Code 139) ohne Ergebnis. Segmentation fault' }],
  ])('ends with an error when the CLI fails with: %s', async (kind, end) => {
    const { adapter, input } = testClaude();
    expect(endOf(await eventsOf(adapter.start(input(`#fail ${kind}`))))).toMatchObject({
      type: 'error',
      ...end,
    });
  });

  it('ends once when the CLI is missing', async () => {
    const { adapter, input } = testClaude({ bin: '/nirgends/claude' });
    expect((await adapter.check()).ready).toBe(false);
    expect(endOf(await eventsOf(adapter.start(input('Hallo'))))).toMatchObject({
      message: expect.stringMatching(/^CLI konnte nicht gestartet werden: .* nicht installiert\./),
    });
  });

  // An ignored signal stays ignored across `exec`, so the first script's `sleep` survives the
  // interrupt as well. In the second, the background process inherits the output pipes and keeps
  // them open after the CLI itself is gone, so waiting for them to close would delay the end.
  it.each([
    ['ignores the interrupt', ["trap '' INT", INIT, 'exec sleep 60']],
    ['leaves something running that holds its output', ['(trap "" INT; exec sleep 5) &', INIT, 'wait']],
  ])('ends when it is cancelled, even if the CLI %s', async (_case, script) => {
    const { adapter, input } = testClaude({ script });
    // Only `setTimeout` is faked, so that the real process and its streams go on working while the
    // grace period is skipped.
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    const run = adapter.start(input(''));
    await waitForEvent(run, 'ready');
    run.cancel();
    // `cancel` must have set its timer by now, since only timers that exist already are moved
    // forward.
    vi.advanceTimersByTime(3000);
    expect(endOf(await eventsOf(run))).toMatchObject({ aborted: true });
  });
});

describe('a lost session', () => {
  const contextWithoutSession = 'Bisher: eins';

  // "weg" is a reference that the CLI doesn't know, so the first launch fails and a second begins
  // a new session. The prefix in "codex:t1" shows that it belongs to another harness, so one
  // launch is enough. Both runs must answer with the earlier conversation from
  // `contextWithoutSession`.
  it.each([
    ['is replaced by one that knows the conversation', 'weg', 2],
    ['of another harness is never asked for', 'codex:t1', 1],
  ])('%s', async (_case, sessionRef, sessions) => {
    const { adapter, input, starts } = testClaude();
    const events = await eventsOf(adapter.start(input('zwei', { sessionRef, contextWithoutSession })));
    const told = events.flatMap((event) => (event.type === 'session' ? [event.sessionRef] : []));
    expect(told).toHaveLength(sessions);
    expect(starts()).toHaveLength(sessions);
    // The final reference has to be the last one announced. With the lost one, the next run would
    // fail to resume again.
    expect(endOf(events)).toMatchObject({
      type: 'done',
      text: 'Du schreibst „zwei“, davor „Bisher: eins“.',
      sessionRef: told.at(-1),
    });
  });

  it('ends the run when the second attempt cannot start', async () => {
    const { adapter, input } = testClaude();
    const place = hostPlace();
    // The first call ignores the given program and runs the fake CLI with Node, so that the
    // session is really found missing. Later calls fall through to the implementation that throws.
    const start = vi
      .fn(place.start)
      .mockImplementationOnce((_bin, args, options) =>
        place.start(
          process.execPath,
          [`${import.meta.dirname}/../../../../test/fakes/claude.mjs`, ...args],
          options,
        ),
      );
    start.mockImplementation(() => {
      throw new Error('kein Platz');
    });
    const run = adapter.start(input('Hallo', { sessionRef: 'weg', execution: { ...place, start } }));
    expect(endOf(await eventsOf(run))).toEqual({
      type: 'error',
      message: 'CLI konnte nicht gestartet werden: kein Platz',
    });
    // Two calls show that the error comes from the second attempt, when the run's handle has long
    // been returned and a throw would no longer reach the caller.
    expect(start).toHaveBeenCalledTimes(2);
  });
});

describe("the vault's token is refused", () => {
  const withVault = () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const claude = testClaude();
    // Makes the adapter pass this token to the CLI. An `undefined` in `tokens` then stands for a
    // launch that relied on the CLI's own login.
    claude.adapter.hostLogin = () => ({ CLAUDE_CODE_OAUTH_TOKEN: 'alt' });
    return claude;
  };
  const tokens = ({ starts }: ReturnType<typeof testClaude>) =>
    starts().map(({ env }) => env.CLAUDE_CODE_OAUTH_TOKEN);

  it("and the CLI's own login answers, in the same session if there is one", async () => {
    const claude = withVault();
    const { adapter, input, logIn, starts } = claude;
    logIn();
    const events = await eventsOf(adapter.start(input('eins\n#fail login\n#say Da.')));
    const end = endOf(events);
    expect(end).toMatchObject({ type: 'done', text: 'Da.' });
    // The refused launch and its replacement each announce a session here. The resumed run below
    // keeps its session, so it announces only one.
    expect(events.filter(({ type }) => type === 'session')).toHaveLength(2);
    const { sessionRef } = end;
    const resumed = await eventsOf(adapter.start(input('zwei\n#fail login\n#say Hier.', { sessionRef })));
    expect(endOf(resumed)).toMatchObject({ text: 'Hier.', sessionRef });
    expect(resumed.filter(({ type }) => type === 'session')).toHaveLength(1);
    // Each run tries the vault's token first, even after it was refused in the run before, and
    // falls back once.
    expect(tokens(claude)).toEqual(['alt', undefined, 'alt', undefined]);
    // The fourth launch is the second run's fallback, which must resume the same session.
    expect(starts()[3]!.args).toContain(sessionRef);
  });

  const tools = { builtin: ['Bash'], builtinAllowed: ['Bash'], norvMcpUrl: NORV };
  // The last value says whether the CLI has its own login. It is true in all cases but the first,
  // so that only the named reason can prevent the fallback. After a tool call or some text, a
  // second attempt could repeat an action or an answer.
  it.each<[string, string, Partial<RunInput>, boolean]>([
    ['there is no other login', '', {}, false],
    ['a tool has run', '#tool Bash {"command":"true"}\n', { tools }, true],
    ['something was said', '#say Moment.\n', {}, true],
    ['just this token is tested', '', { noLoginFallback: true }, true],
  ])('and the error is shown when %s', async (_case, before, more, loggedIn) => {
    const claude = withVault();
    if (loggedIn) claude.logIn();
    const events = await eventsOf(claude.adapter.start(claude.input(`${before}#fail login`, more)));
    expect(endOf(events)).toMatchObject({ type: 'error', message: expect.stringContaining('401') });
    expect(tokens(claude)).toEqual(['alt']);
  });
});

// The script prints its result and then stays alive for a minute, so the result and the end of the
// process are clearly apart.
it('reports a result only after the process has ended if the place returns files only then', async () => {
  const result = '{"type":"result","subtype":"success","result":"fertig","session_id":"s"}';
  const { adapter, input } = testClaude({ script: [`echo '${result}'`, 'echo fertig >&2', 'exec sleep 60'] });
  const place = hostPlace();
  let written = Promise.resolve();
  const execution: Execution = {
    ...place,
    completionAfterEnd: true,
    start(...start) {
      const cli = place.start(...start);
      // The script writes to stderr only after its result, so the first chunk there means that the
      // result has been written.
      written = new Promise((resolve) => cli.stderr.once('data', () => resolve()));
      return cli;
    },
  };
  const run = adapter.start(input('', { execution }));
  const ended = vi.fn();
  const events = eventsOf(run).finally(ended);
  await written;
  expect(ended).not.toHaveBeenCalled();
  // Ends the sleeping process. The run still counts as done and not as aborted, because its result
  // came before the cancellation.
  run.cancel();
  expect(endOf(await events)).toMatchObject({ type: 'done', text: 'fertig' });
  // A warm process stays alive between turns, so a place that hands over files only at the end
  // can't offer one.
  expect(adapter.warm(input('', { execution }))).toBeNull();
});

it('sends the attachments of a message to the model, but no link that an agent put in their place', async () => {
  const { adapter, input, at, starts } = testClaude();
  const work = at('work');
  mkdirSync(work);
  writeFileSync(at('fremd.pdf'), 'fremd');
  writeFileSync(at('work', 'bild.png'), 'bild');
  symlinkSync(at('fremd.pdf'), at('work', 'link.pdf'));
  // Opening a FIFO for reading normally blocks until somebody writes to it, so an attempt to read
  // this one could hang the daemon.
  execFileSync('mkfifo', [at('work', 'fifo.pdf')]);
  writeFileSync(at('work', 'notiz.txt'), 'notiz');
  // `anchor` is the folder that the file belongs to. With null, the path lies outside the work
  // folder and is given directly.
  const file = (name: string, mime: string, anchor: string | null = work): RunAttachment => ({
    ...{ id: name, name, mime, anchor },
    path: anchor ? at('work', name) : at(name),
    kind: mime.startsWith('image/') ? 'image' : 'file',
  });
  const attachments = [
    file('bild.png', 'image/png'),
    file('link.pdf', 'application/pdf'),
    file('fifo.pdf', 'application/pdf'),
    file('fehlt.pdf', 'application/pdf'),
    file('notiz.txt', 'text/plain'),
    file('fremd.pdf', 'application/pdf', null),
  ];
  expect(endOf(await eventsOf(adapter.start(input('Schau', { attachments }))))).toMatchObject({
    type: 'done',
  });
  const source = (media_type: string, text: string) => ({
    ...{ type: 'base64', media_type },
    data: Buffer.from(text).toString('base64'),
  });
  // Only two of six attachments arrive, in their order and before the text. `fremd.pdf` is sent
  // when it is attached itself, but not through the link in the work folder. The missing file and
  // the FIFO are dropped without failing the run, and plain text has no content block.
  expect(JSON.parse(starts()[0]!.stdin).message.content).toEqual([
    { type: 'image', source: source('image/png', 'bild') },
    { type: 'document', source: source('application/pdf', 'fremd'), title: 'fremd.pdf' },
    { type: 'text', text: 'Schau' },
  ]);
});

it.each(['cwd', 'extraFolders'])(
  'starts nowhere when an agent has put a link in place of its %s',
  (field) => {
    const { adapter, input, at, starts } = testClaude();
    // Makes the work folder a root, so that the link lies inside an allowed folder and only its
    // target leads out of it.
    adapter.mountRoots = () => [at('work')];
    mkdirSync(at('work'));
    symlinkSync('/', at('work', 'chat'));
    const folder = at('work', 'chat');
    const more = field === 'cwd' ? { cwd: folder } : { extraFolders: [folder] };
    // `start` must throw before it launches anything, since a CLI started there would have the
    // whole file system as its folder.
    expect(() => adapter.start(input('Hallo', more))).toThrow('liegt eine Verknüpfung');
    expect(starts()).toEqual([]);
  },
);

it("starts the CLI without variables that weaken its limits, and without the vault's key", async () => {
  const loose = ['CLAUDECODE', 'CCR_X', 'CLAUDE_CODE_ENTRYPOINT', 'PLAYWRIGHT_MCP_CAPS', 'ANTHROPIC_API_KEY'];
  // `CLAUDE_CODE_MAX` is the counterexample: it has to survive, so variables can't simply be
  // removed by the prefix `CLAUDE_CODE_`.
  for (const name of [...loose, 'NORV_SECRETS_MASTER_KEY', 'CLAUDE_CODE_MAX']) vi.stubEnv(name, 'x');
  const { adapter, input, starts } = testClaude();
  await eventsOf(adapter.start(input('', { tools: { builtin: [], toolTimeoutMs: 9000 } })));
  const { env } = starts()[0]!;
  expect([...loose, 'NORV_SECRETS_MASTER_KEY'].filter((name) => name in env)).toEqual([]);
  // The time limit of 9000 milliseconds arrives as text through `runEnv`, beside the variables
  // inherited from the daemon.
  expect(env).toMatchObject({ CLAUDE_CODE_MAX: 'x', MCP_TOOL_TIMEOUT: '9000' });
});
