/*
 * Checks the Grok adapter by starting runs and comparing their events, the recorded process starts
 * and the files left in the run folder. Prompt lines such as #say, #tool and #fail steer what the
 * process does, while tests that need an exact output pass shell lines to testGrok instead. Tests
 * that need a session the process knows first finish one run and pass the sessionRef of its end to
 * the next. The last group calls buildArgs and grokConfig directly, without a process.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { describe, expect, it, vi } from 'vitest';
import { startMcpEndpoint } from '../../../../test/fakes/services/mcp-endpoint.ts';
import type { Execution, RunInput } from '../adapter.ts';
import { hostPlace } from '../host-place.ts';
import { PriceList } from '../prices.ts';
import { endOf, eventsOf, sessionsOf, testGrok, waitForEvent } from '../testing.ts';
import { buildArgs, GrokCliAdapter, grokConfig } from './cli.ts';

/**
 * Content planted outside the run folder. If it changes, the adapter has written through a link.
 */
const MARK = 'gehört dem Rechner';

describe('a run', () => {
  it('uses the tools of its MCP servers, answers, and resumes its session', async () => {
    const { adapter, input, starts, at } = testGrok();
    const norv = await startMcpEndpoint({ create_task: () => 'ok' });
    const tools = { builtin: ['Write'], norvMcpUrl: norv.url };
    const prompt = `Leg es an
#say Moment.
#tool mcp__norv__create_task {"title":"Größe"}
#tool Write {"file_path":"a.txt","content":"a"}
#say Erledigt.`;
    const events = await eventsOf(adapter.start(input(prompt, { tools })));
    await norv.close();
    expect(norv.calls).toEqual([{ name: 'create_task', args: { title: 'Größe' } }]);
    const [sessionRef] = sessionsOf(events);
    // Without a session to resume, buildArgs ends with -s and the generated id, so the last
    // argument must be the id that was announced in the session event.
    expect(sessionRef).toBe(`grok:${starts()[0]!.args.at(-1)}`);
    // The slice cuts off the session event and the end. The MCP call has no toolStart because its
    // name is known only once its input is, whereas Write is reported at once. The blank line
    // before the second text is part of the delta, so the joined deltas equal the final text.
    expect(events.slice(1, -1)).toEqual([
      { type: 'ready' },
      { type: 'text', delta: 'Moment.' },
      { type: 'tool', name: 'mcp__norv__create_task', input: { title: 'Größe' } },
      { type: 'toolStart', name: 'Write' },
      { type: 'tool', name: 'Write', input: { file_path: 'a.txt', content: 'a' } },
      { type: 'text', delta: '\n\nErledigt.' },
    ]);
    expect(endOf(events)).toMatchObject({
      type: 'done',
      text: 'Moment.\n\nErledigt.',
      sessionRef,
      usage: { tokensIn: 100, tokensOut: 20, model: 'sonnet', usd: 0.0006, estimated: true },
    });
    // The run removes its files before it pushes its end, so they must be gone as soon as the
    // events have been read. The folder itself stays.
    expect(readdirSync(at('run', '.grok'))).toEqual([]);

    const next = await eventsOf(adapter.start(input('Und?', { sessionRef })));
    expect(endOf(next)).toMatchObject({ text: 'Du schreibst „Und?“, davor „Leg es an“.', sessionRef });
    // A resumed run announces no session, since the caller already has its reference.
    expect(sessionsOf(next)).toEqual([]);
  });

  it('returns the price that Grok reports, and a result that matches a schema', async () => {
    // The input tokens include those read from the cache, so 10 + 5 gives tokensIn 15. A reported
    // price above zero is taken over as it is, hence usd 0.5 and estimated false.
    const result = {
      ...{ type: 'result', subtype: 'success', result: 'ja', structured_output: { a: 1 } },
      ...{ total_cost_usd: 0.5, modelUsage: { 'grok-5': {} } },
      usage: { input_tokens: 10, cache_read_input_tokens: 5, output_tokens: 2 },
    };
    const { adapter, input } = testGrok([`echo '${JSON.stringify(result)}'`]);
    expect(endOf(await eventsOf(adapter.start(input(''))))).toMatchObject({
      text: 'ja',
      structured: { a: 1 },
      usage: { tokensIn: 15, usd: 0.5, model: 'grok-5', estimated: false, cacheRead: 5 },
    });
  });

  // The message keeps the whole text, while the kind of the limit is just the matched phrase
  // without its final full stop.
  it.each<[string, string, object]>([
    [
      'an exhausted quota',
      'quota',
      {
        message: 'You hit your weekly limit. Purchase credits to continue.',
        limit: { resetAt: null, kind: 'You hit your weekly limit' },
      },
    ],
    ['a crash', 'crash', { message: 'Segmentation fault' }],
  ])('ends once with %s, and is not repeated in a new session', async (_case, kind, end) => {
    const { adapter, input, starts } = testGrok();
    const { sessionRef } = endOf(await eventsOf(adapter.start(input('Hallo'))));
    const events = await eventsOf(adapter.start(input(`#say Moment.\n#fail ${kind}`, { sessionRef })));
    expect(endOf(events)).toMatchObject({ type: 'error', ...end });
    // One process for the first run and one for the failed one. A third would mean that the
    // message was repeated although the model had already answered with text.
    expect(starts()).toHaveLength(2);
  });

  it('ends if the CLI waits for a sign-in with a browser', async () => {
    const { adapter, input } = testGrok();
    // The adapter cancels the waiting process itself, not through the run's cancel, so the end is
    // a login error and not marked as aborted.
    expect(endOf(await eventsOf(adapter.start(input('#fail login'))))).toEqual({
      type: 'error',
      message:
        'Grok ist nicht angemeldet: Grok verlangt eine Anmeldung (Browser-Login). — im Profil unter KI-Programm anmelden.',
    });
  });

  it('can be cancelled, and removes its files', async () => {
    const { adapter, input, at } = testGrok();
    const run = adapter.start(input('#wait 60000'));
    // From here on a process exists, so cancel stops that process and the end follows from its
    // close event. Cancelling earlier would end the run directly, as the queue test below shows.
    await waitForEvent(run, 'ready');
    // The configuration and the prompt file.
    expect(readdirSync(at('run', '.grok'))).toHaveLength(2);
    run.cancel();
    expect(endOf(await eventsOf(run))).toEqual({ type: 'error', message: 'abgebrochen', aborted: true });
    expect(readdirSync(at('run', '.grok'))).toEqual([]);
  });

  it('does not start without a computer or without a CLI', async () => {
    const { adapter, input, at } = testGrok();
    // Neither a path of the CLI nor an execution is given, so there is no program to start and the
    // run fails at once.
    const options = { prices: new PriceList(), mountRoots: () => [at()] };
    expect(endOf(await eventsOf(new GrokCliAdapter(options).start(input(''))))).toEqual({
      type: 'error',
      message: 'Grok läuft nur im Computer des Agenten, und der ist gerade nicht erreichbar.',
    });
    const missing = new GrokCliAdapter({ ...options, bin: '/nirgends/grok' });
    expect(endOf(await eventsOf(missing.start(input(''))))).toEqual({
      type: 'error',
      message: expect.stringMatching(/^Grok-CLI konnte nicht gestartet werden: .* nicht installiert\./),
    });
    // The instructions are passed as one process argument, unlike the prompt, which goes through a
    // file. Each of these characters takes two bytes in UTF-8, which makes about 2 MB.
    const tooLong = input('', { system: 'ä'.repeat(1_000_000) });
    expect(endOf(await eventsOf(adapter.start(tooLong)))).toMatchObject({
      message: expect.stringContaining('zu lang für einen Start'),
    });
  });
});

describe('a lost session', () => {
  const contextWithoutSession = 'Bisher: eins';

  // The last value is the number of processes. Grok's own reference is first tried with -r, and a
  // second process follows when that one asks for a login. A reference of another harness is never
  // tried, so one process is enough.
  it.each([
    ['for which Grok would wait for a login', 'grok:weg', 2],
    ['of another harness', 'codex:t1', 1],
  ])('%s is replaced by a new one with the conversation so far', async (_case, sessionRef, processes) => {
    const { adapter, input, starts } = testGrok();
    const events = await eventsOf(adapter.start(input('zwei', { sessionRef, contextWithoutSession })));
    expect(starts()).toHaveLength(processes);
    expect(endOf(events)).toMatchObject({
      type: 'done',
      text: 'Du schreibst „zwei“, davor „Bisher: eins“.',
      sessionRef: sessionsOf(events)[0],
    });
    // The failed attempt to resume announces nothing; just the new session is reported.
    expect(sessionsOf(events)).toHaveLength(1);
  });

  // Text from the model counts as work. After it, a repeat could do the same things twice, so the
  // error is reported instead of starting a new session.
  it.each([
    ['before any work', '#fail session', 1],
    ['after work', '#say Moment.\n#fail session', 0],
  ])('is recognised by the result %s', async (_case, steps, retries) => {
    const { adapter, input, starts } = testGrok();
    const { sessionRef } = endOf(await eventsOf(adapter.start(input('Hallo'))));
    const end = endOf(await eventsOf(adapter.start(input(steps, { sessionRef }))));
    expect(end.type).toBe(retries ? 'done' : 'error');
    expect(starts()).toHaveLength(2 + retries);
  });
});

// The error text doesn't look like a lost session, so nothing is repeated. The reference is
// instead reported with the prefix "ended:", because later turns in this session would fail in the
// same way.
it('gives up a session that keeps what the vendor has refused', async () => {
  const refusal = { type: 'result', is_error: true, errors: ['API error: 400 Bad Request'] };
  const { adapter, input } = testGrok([`echo '${JSON.stringify(refusal)}'`]);
  const events = await eventsOf(adapter.start(input('Hallo', { sessionRef: 'grok:s1' })));
  expect(endOf(events)).toMatchObject({ type: 'error', isRefused: true });
  expect(sessionsOf(events)).toEqual(['ended:grok:s1']);
});

describe('two runs of one folder that start at the same moment', () => {
  it('use their own tools, even after the first has ended', async () => {
    const { adapter, input, at } = testGrok();
    let finish = () => {};
    // The executor runs synchronously, so finish is the real function before anything can call it.
    // Until then the second run's tool call stays open and keeps that run alive while the first
    // one ends.
    const finished = new Promise<string>((resolve) => {
      finish = () => resolve('ok');
    });
    const first = await startMcpEndpoint({ note: () => 'ok' });
    const second = await startMcpEndpoint({ note: () => finished });
    const start = (name: string, norvMcpUrl: string) => {
      const call = `#tool mcp__norv__note {"from":"${name}"}`;
      return eventsOf(adapter.start(input(`${call}\n${call}`, { tools: { builtin: [], norvMcpUrl } })));
    };
    const one = start('eins', first.url);
    const two = start('zwei', second.url);
    expect(endOf(await one).type).toBe('done');
    // The file now belongs to the second run. The first run's clean-up must not take it away.
    expect(existsSync(at('run', '.grok', 'config.toml'))).toBe(true);
    finish();
    expect(endOf(await two).type).toBe('done');
    // Two calls per run show that neither switched to the other's server, even after the folder's
    // configuration was replaced.
    expect(first.calls.map(({ args }) => args.from)).toEqual(['eins', 'eins']);
    expect(second.calls.map(({ args }) => args.from)).toEqual(['zwei', 'zwei']);
    expect(readdirSync(at('run', '.grok'))).toEqual([]);
    await Promise.all([first.close(), second.close()]);
  });

  it('start one after the other, without waiting for a cancelled one', async () => {
    // This process prints nothing, so it is unknown whether it has read its configuration.
    const { adapter, input, at } = testGrok(['echo x >>starts; exec sleep 60']);
    const [first, second, third] = ['eins', 'zwei', 'drei'].map((prompt) => adapter.start(input(prompt)));
    await expect.poll(() => existsSync(at('run', 'starts'))).toBe(true);
    second!.cancel();
    // A run that still queues has no process, so cancel ends it immediately. It has announced no
    // session either, because that happens after the wait.
    expect(await eventsOf(second!)).toEqual([{ type: 'error', message: 'abgebrochen', aborted: true }]);
    expect(readFileSync(at('run', 'starts'), 'utf8')).toBe('x\n');
    first!.cancel();
    expect(endOf(await eventsOf(first!))).toMatchObject({ aborted: true });
    // The second line comes from the third run: the cancelled one gave up its place without
    // starting a process.
    await expect.poll(() => readFileSync(at('run', 'starts'), 'utf8')).toBe('x\nx\n');
    third!.cancel();
    expect(endOf(await eventsOf(third!))).toMatchObject({ aborted: true });
  });
});

describe('the files of a run', () => {
  // Prepares a foreign folder whose config.toml has the same name as the adapter's own file, so
  // that writing through a link would overwrite it.
  function marked() {
    const test = testGrok();
    const { at } = test;
    for (const folder of ['run', 'fremd']) mkdirSync(at(folder));
    for (const name of ['config.toml', 'notiz']) writeFileSync(at('fremd', name), MARK);
    const unchanged = () => {
      expect(readdirSync(at('fremd'))).toEqual(['config.toml', 'notiz']);
      expect(readFileSync(at('fremd', 'config.toml'), 'utf8')).toBe(MARK);
    };
    return { ...test, unchanged };
  }

  it('replace links that the agent has created, without changing their targets', async () => {
    const { adapter, input, at, unchanged } = marked();
    const run = async () => endOf(await eventsOf(adapter.start(input('Hallo'))));
    // Three obstacles follow in turn: the folder is a link, the file in it is a link, and the
    // folder is a plain file. Each is replaced, and the run still succeeds.
    symlinkSync(at('fremd'), at('run', '.grok'));
    expect((await run()).type).toBe('done');
    unchanged();
    expect(lstatSync(at('run', '.grok')).isDirectory()).toBe(true);
    symlinkSync(at('fremd', 'config.toml'), at('run', '.grok', 'config.toml'));
    expect((await run()).type).toBe('done');
    unchanged();
    rmSync(at('run', '.grok'), { recursive: true });
    writeFileSync(at('run', '.grok'), 'kein Ordner');
    expect((await run()).type).toBe('done');
  });

  it('are not written outside the mounted folders', async () => {
    const { adapter, input, at, starts, unchanged } = marked();
    const failed = async (cwd = at('run')) => {
      const events = await eventsOf(adapter.start(input('Hallo', { cwd })));
      // Files are written before the session is announced, so a failure there leaves the end as
      // the single event.
      expect(events).toHaveLength(1);
      expect(readdirSync(at('run', '.grok'))).toEqual(['config.toml', 'skills']);
      return endOf(events);
    };
    // A folder in the place of config.toml can't be replaced by the file. Both entries must
    // survive the failed run, and no prompt file may be left beside them.
    for (const name of ['config.toml', 'skills']) mkdirSync(at('run', '.grok', name), { recursive: true });
    expect(await failed()).toEqual({
      type: 'error',
      message: 'Grok: Konfiguration nicht geschrieben (config.toml lässt sich in .grok nicht sicher anlegen)',
    });
    expect(await failed('/nirgends/run')).toEqual({
      type: 'error',
      message:
        'Grok: Konfiguration nicht geschrieben (der Laufordner liegt in keinem eingehängten Ordner — norvd schreibt dort nichts)',
    });
    symlinkSync(at('fremd'), at('run', 'link'));
    expect((await failed(at('run', 'link'))).type).toBe('error');
    unchanged();
    expect(starts()).toEqual([]);
  });

  it("are in the computer's private folder, if it has one", async () => {
    const { adapter, input, at } = testGrok();
    let seen = {};
    const place = hostPlace();
    const execution: Execution = {
      location: 'container',
      privateDir: at('privat'),
      mountRoots: [at('run'), at()],
      // The files exist only while the run lasts, so they are inspected at the moment of the
      // start. If config.toml were no link, readlinkSync would throw and the run would end as not
      // started.
      start: (bin, args, options) => {
        const config = at('run', '.grok', 'config.toml');
        const link = readlinkSync(config);
        seen = {
          bin,
          env: options.env,
          config: readFileSync(config, 'utf8'),
          others: statSync(config).mode & 0o007,
          link,
          prompt: args[1],
          inRun: readdirSync(at('run', '.grok')),
        };
        return place.start('/bin/sh', ['-c', 'exit 3'], options);
      },
    };
    const tools = { builtin: [], norvMcpUrl: 'http://norv/GEHEIM' };
    const end = endOf(await eventsOf(adapter.start(input('Hallo', { execution, tools }))));
    expect(end).toMatchObject({ message: 'Grok-CLI beendet (Code 3) ohne Ergebnis.' });
    expect(seen).toEqual({
      bin: 'grok',
      env: { GROK_DISABLE_AUTOUPDATER: '1' },
      config: expect.stringContaining('http://norv/GEHEIM'),
      others: 0,
      link: expect.stringMatching(/\/privat\/grok-[\da-f]{12}\.toml$/),
      prompt: expect.stringMatching(/\/privat\/prompt-[\da-f]{8}\.md$/),
      inRun: ['config.toml'],
    });
    expect(readdirSync(at('privat'))).toEqual([]);
    expect(readdirSync(at('run', '.grok'))).toEqual([]);
  });
});

it('reports a result only after the process has ended if the place returns files only then', async () => {
  const result = '{"type":"result","subtype":"success","result":"fertig"}';
  // The line on standard error is printed after the result and tells the test that the result is
  // out, while sleep keeps the process running.
  const { adapter, input, at } = testGrok([`echo '${result}'`, 'echo fertig >&2', 'exec sleep 60']);
  const place = hostPlace({ mountRoots: [at()] });
  let written = Promise.resolve();
  const execution: Execution = {
    ...place,
    completionAfterEnd: true,
    start(...start) {
      const cli = place.start(...start);
      written = new Promise((resolve) => cli.stderr.once('data', () => resolve()));
      return cli;
    },
  };
  const run = adapter.start(input('', { execution }));
  const ended = vi.fn();
  const events = eventsOf(run).finally(ended);
  // The adapter writes the files and starts the process without waiting in between, so once both
  // files are seen, written is the promise made in start.
  await expect.poll(() => readdirSync(at('run', '.grok'))).toHaveLength(2);
  await written;
  expect(ended).not.toHaveBeenCalled();
  run.cancel();
  // The held result takes precedence over the cancellation, so the run ends as done and not as
  // aborted.
  expect(endOf(await events)).toMatchObject({ type: 'done', text: 'fertig' });
  // Such a place can't keep a process waiting for the next message, so there is no warm session.
  expect(adapter.warm(input('', { execution }))).toBeNull();
});

describe('the command line', () => {
  const base = { system: 'Du bist\0 Ada.', model: 'grok-5', cwd: '/work/ada' };
  const files = { promptFile: '/p.md', newSessionId: 'neu', resume: null };

  it("gives a task's run all tools that it may use", () => {
    // With built-in tools there is no --tools list, and with WebSearch among them no
    // --disable-web-search. Both options would otherwise appear before the effort.
    const tools = { builtin: ['Bash', 'WebSearch'] };
    const jsonSchema = { type: 'object' };
    // When a session is resumed, -r takes the place of -s and the new id is not used.
    const args = buildArgs({ ...base, tools, effort: 'low', jsonSchema }, { ...files, resume: 's1' });
    expect(args).toEqual([
      ...['--prompt-file', '/p.md'],
      ...['--output-format', 'streaming-messages-json', '--include-partial-messages'],
      ...['--always-approve', '--trust', '--no-auto-update', '-m', 'grok-5', '--cwd', '/work/ada'],
      ...['--rules', expect.stringMatching(/^Du bist Ada\.\n\nTechnischer Hinweis: /)],
      ...['--disallowed-tools', expect.stringMatching(/^Agent,spawn_subagent,/)],
      ...['--reasoning-effort', 'low', '--json-schema', '{"type":"object"}', '-r', 's1'],
    ]);
  });

  it('gives a chat only reading access', () => {
    expect(buildArgs(base, files).slice(-5)).toEqual([
      ...['--tools', 'read_file,grep,list_dir', '--disable-web-search'],
      ...['-s', 'neu'],
    ]);
  });

  it('gets the MCP servers from a file', () => {
    const tools: RunInput['tools'] = {
      builtin: [],
      norvMcpUrl: 'http://norv/"a"',
      toolTimeoutMs: 659_001,
      extraMcp: { browser: { type: 'http', url: 'http://browser' } },
    };
    // Quotes in a URL are escaped, as they would otherwise end the TOML string early.
    expect(grokConfig({ tools })).toBe(`# Von Norvd für diesen Lauf geschrieben — wird danach gelöscht.

[mcp_servers.browser]
url = "http://browser"
enabled = true
startup_timeout_sec = 30
tool_timeout_sec = 180

[mcp_servers.norv]
url = "http://norv/\\"a\\""
enabled = true
startup_timeout_sec = 30
tool_timeout_sec = 660
`);
  });
});
