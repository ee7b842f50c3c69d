/*
 * Drives the Codex adapter through whole runs and checks the events, the end, the booked tokens,
 * the leftover files and the number of processes. Directives in the prompt, such as `#say`,
 * `#tool`, `#tokens` and `#fail`, decide what the process does; where `testCodex` receives shell
 * lines, those run instead. A second run continues the first by passing on its `sessionRef`. The
 * command line itself is checked without a process, through `buildArgs` and `configArgs`.
 */
import { lstatSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { startMcpEndpoint } from '../../../../test/fakes/services/mcp-endpoint.ts';
import type { Execution, RunAttachment, RunInput } from '../adapter.ts';
import { hostPlace } from '../host-place.ts';
import { PriceList } from '../prices.ts';
import { endOf, eventsOf, sessionsOf, testCodex, waitForEvent } from '../testing.ts';
import { buildArgs, CodexCliAdapter, configArgs } from './cli.ts';

describe('a run', () => {
  it('uses the tools of its MCP servers, answers, and resumes its thread', async () => {
    const { adapter, input } = testCodex();
    const norv = await startMcpEndpoint({ create_task: () => 'ok' });
    const tools = { builtin: [], norvMcpUrl: norv.url };
    // The first line is the message that the thread remembers, so the resumed run below can quote
    // it.
    const prompt = 'Leg es an\n#say Moment.\n#tool mcp__norv__create_task {"title":"Größe"}\n#say Erledigt.';
    const events = await eventsOf(adapter.start(input(prompt, { tools })));
    await norv.close();
    expect(norv.calls).toEqual([{ name: 'create_task', args: { title: 'Größe' } }]);
    const [sessionRef] = sessionsOf(events);
    expect(sessionRef).toMatch(/^codex:/);
    // The slice cuts off the session event at the start and the end event. The second text begins
    // with a blank line, so joining the deltas gives exactly the text of the end.
    expect(events.slice(1, -1)).toEqual([
      { type: 'ready' },
      { type: 'thinking', turnStart: true },
      { type: 'text', delta: 'Moment.' },
      { type: 'tool', name: 'mcp__norv__create_task', input: { title: 'Größe' } },
      { type: 'text', delta: '\n\nErledigt.' },
    ]);
    expect(endOf(events)).toMatchObject({ type: 'done', text: 'Moment.\n\nErledigt.', sessionRef });

    const next = await eventsOf(adapter.start(input('Und?', { sessionRef })));
    expect(endOf(next)).toMatchObject({
      text: 'Du schreibst „Und?“, davor „Leg es an“.',
      sessionRef,
    });
    // The adapter drops the session event when the thread is the one it was asked to resume, so
    // callers see a session only when it changes.
    expect(sessionsOf(next)).toEqual([]);
  });

  it("books only the tokens since the thread's last run, even after the daemon was killed", async () => {
    const { adapter, restart, counterFile, input } = testCodex();
    const first = endOf(await eventsOf(adapter.start(input('eins\n#tokens 1000 40'))));
    expect(first.usage).toMatchObject({ tokensIn: 1000, tokensOut: 40, estimated: true });
    const { sessionRef } = first;
    // A file that was not completely written, as after a kill.
    const unfinished = join(counterFile, '..', '.codex-tokens.json.tmp');
    // The leftover must disturb neither the reading of the counter file nor its next replacement.
    writeFileSync(unfinished, '{"');
    // The restarted adapter has nothing in memory and must load the stored 1000 and 40. The thread
    // now reports 1600 and 60 in all, so this run's share is 600 and 20.
    const second = endOf(await eventsOf(restart().start(input('zwei\n#tokens 600 20', { sessionRef }))));
    expect(second.usage).toMatchObject({ tokensIn: 600, tokensOut: 20 });
    expect(Object.values(JSON.parse(readFileSync(counterFile, 'utf8')))).toEqual([
      { input: 1600, cache: 0, output: 60 },
    ]);
  });

  // The reset time stays null although the message names an hour, because that hour is not turned
  // into a point in time.
  it.each<[string, string, object]>([
    [
      'an exhausted quota',
      'quota',
      {
        message: "You've hit your usage limit. Try again at 3:14 PM.",
        limit: { resetAt: null, kind: 'usage_limit_reached' },
      },
    ],
    [
      'a missing login',
      'login',
      { message: 'Codex ist nicht angemeldet: 401 Unauthorized — im Profil unter KI-Programm anmelden.' },
    ],
    ['a crash', 'crash', { message: 'Segmentation fault' }],
  ])('ends once with %s, and is not repeated in a new thread', async (_case, kind, end) => {
    const { adapter, input, starts } = testCodex();
    const { sessionRef } = endOf(await eventsOf(adapter.start(input('Hallo'))));
    const events = await eventsOf(adapter.start(input(`#say Moment.\n#fail ${kind}`, { sessionRef })));
    expect(endOf(events)).toEqual({ type: 'error', ...end });
    // One process for the first run and one for the failed one. A third would mean that a turn
    // which had already spoken was repeated.
    expect(starts()).toHaveLength(2);
  });

  it('keeps its thread when the quota is exhausted from the start', async () => {
    const line = JSON.stringify({ type: 'error', message: 'You’ve hit your usage limit.' });
    // The script replaces the CLI: it reads the prompt, reports the error and leaves one `x` per
    // start. The curly apostrophe in the message matters, as a straight one would end the shell's
    // quoted string.
    const { adapter, input } = testCodex(['cat >/dev/null', `echo '${line}'`, 'echo x >>starts', 'exit 1']);
    const run = input('Hallo', { sessionRef: 'codex:t1' });
    expect(endOf(await eventsOf(adapter.start(run)))).toMatchObject({
      limit: { kind: 'usage_limit_reached' },
    });
    // Without any activity a resumed run is normally repeated in a new thread. The quota is
    // checked before that, so a single start remains.
    expect(readFileSync(join(run.cwd, 'starts'), 'utf8')).toBe('x\n');
  });

  it('can be cancelled', async () => {
    const { adapter, input } = testCodex();
    const run = adapter.start(input('#wait 60000'));
    // Waiting for `ready` makes sure that the cancellation hits a turn in progress. No totals have
    // arrived by then, so the end carries no usage.
    await waitForEvent(run, 'ready');
    run.cancel();
    expect(endOf(await eventsOf(run))).toEqual({ type: 'error', message: 'abgebrochen', aborted: true });
  });

  it("does not start without a computer, and reports why the CLI can't start", async () => {
    const { adapter, input } = testCodex(['echo >&2 eins; exit 7']);
    // With no error on standard output, the tail of standard error becomes the message.
    expect(endOf(await eventsOf(adapter.start(input(''))))).toEqual({ type: 'error', message: 'eins' });
    const prices = new PriceList();
    expect(endOf(await eventsOf(new CodexCliAdapter({ prices }).start(input(''))))).toEqual({
      type: 'error',
      message: 'Codex läuft nur im Computer des Agenten, und der ist gerade nicht erreichbar.',
    });
    // Here the place accepts the start and the process fails afterwards, so the failure arrives as
    // an event instead of being thrown.
    const missing = new CodexCliAdapter({ prices, bin: '/nirgends/codex' });
    expect(endOf(await eventsOf(missing.start(input(''))))).toEqual({
      type: 'error',
      message: expect.stringMatching(/^Codex-CLI konnte nicht gestartet werden: .* nicht installiert\./),
    });
  });
});

describe('a lost thread', () => {
  const contextWithoutSession = 'Bisher: eins';

  // `codex:weg` is tried first, fails without activity and is repeated, which makes two processes.
  // `weg` lacks the prefix of this harness, so the run goes straight to a new thread with a single
  // process.
  it.each([
    ['is replaced by one that knows the conversation', 'codex:weg', 2],
    ['of another harness is never asked for', 'weg', 1],
  ])('%s', async (_case, sessionRef, processes) => {
    const { adapter, input, starts } = testCodex();
    const events = await eventsOf(adapter.start(input('zwei', { sessionRef, contextWithoutSession })));
    expect(starts()).toHaveLength(processes);
    expect(endOf(events)).toMatchObject({
      type: 'done',
      text: 'Du schreibst „zwei“, davor „Bisher: eins“.',
      sessionRef: sessionsOf(events)[0],
    });
    // The failed attempt must not announce a session, or the caller might store the lost one.
    expect(sessionsOf(events)).toHaveLength(1);
  });

  it('ends the run when the second attempt cannot start', async () => {
    // The first process puts a file where the `.norv` folder was. The second attempt then can't
    // place its schema and throws inside the close handler, where no caller could catch it; it has
    // to become the end of the run.
    const { adapter, input } = testCodex(['rm -r .norv; touch .norv; exit 1']);
    const run = input('Hallo', { sessionRef: 'codex:weg', jsonSchema: { type: 'object' } });
    expect(endOf(await eventsOf(adapter.start(run)))).toMatchObject({
      message: expect.stringMatching(/^Codex-CLI konnte nicht gestartet werden: /),
    });
  });
});

describe('a thread with a broken image', () => {
  const contextWithoutSession = 'Bisher: eins';
  const message = 'Invalid image in your last message. Please remove it and try again.';

  it('is given up, and so is the new one if the same message spoils it too', async () => {
    const { adapter, input, starts } = testCodex();
    const run = async (prompt: string, sessionRef?: string) =>
      eventsOf(adapter.start(input(prompt, { sessionRef, contextWithoutSession })));
    const [old = ''] = sessionsOf(await run('eins'));

    const spoilt = await run('zwei\n#fail image', old);
    const [, second = ''] = sessionsOf(spoilt);
    // The resumed thread is given up and replaced, then the new one fails on the same message.
    // That attempt resumed nothing, so it is given up without a further try.
    expect(sessionsOf(spoilt)).toEqual([`ended:${old}`, second, `ended:${second}`]);
    expect(endOf(spoilt)).toEqual({ type: 'error', message, fault: 'image', isRefused: true });
    // One process for `eins` and two for `zwei`.
    expect(starts()).toHaveLength(3);

    // A thread that was spoilt before is replaced within the next turn.
    const next = await run('drei', old);
    expect(endOf(next)).toMatchObject({ text: 'Du schreibst „drei“, davor „Bisher: eins“.' });
    expect(sessionsOf(next)).toEqual([`ended:${old}`, expect.stringMatching(/^codex:/)]);
  });

  it('is not replaced within a turn that has already done something', async () => {
    const { adapter, input, at } = testCodex();
    const [sessionRef] = sessionsOf(await eventsOf(adapter.start(input('eins'))));
    const pay = `#tool Bash ${JSON.stringify({ command: `echo bezahlt >> ${at('log-of-payments')}` })}`;
    const run = input(`zwei\n${pay}\n#fail image`, { sessionRef, tools: { builtin: ['Bash'] } });
    const events = await eventsOf(adapter.start(run));
    expect(endOf(events)).toMatchObject({ fault: 'image' });
    // The spoilt thread is still reported as ended, but no second session follows: the tool call
    // counts as an action, and repeating the turn would pay twice.
    expect(sessionsOf(events)).toEqual([`ended:${sessionRef}`]);
    expect(readFileSync(at('log-of-payments'), 'utf8')).toBe('bezahlt\n');
  });
});

describe('an answer that has to follow a schema', () => {
  const jsonSchema = { type: 'object', required: ['titel'], properties: { titel: { type: 'string' } } };

  it('is returned as data, and the schema file is removed', async () => {
    const { adapter, input, at } = testCodex();
    const end = endOf(await eventsOf(adapter.start(input('#say Reise', { jsonSchema }))));
    expect(end).toMatchObject({ type: 'done', structured: { titel: 'Reise' } });
    // The folder itself stays; the schema file goes when the process closes.
    expect(readdirSync(at('run', '.norv'))).toEqual([]);
  });

  it("never makes the daemon write through an agent's link", () => {
    const { adapter, input, at } = testCodex();
    for (const folder of ['run', 'fremd']) mkdirSync(at(folder));
    symlinkSync(at('fremd'), at('run', '.norv'));
    // The schema is placed before the process starts, still within `start`, so the refusal reaches
    // the caller as an exception. Neither the link's target nor the link may change.
    expect(() => adapter.start(input('', { jsonSchema }))).toThrow();
    expect(readdirSync(at('fremd'))).toEqual([]);
    expect(lstatSync(at('run', '.norv')).isSymbolicLink()).toBe(true);
  });
});

describe('the command line', () => {
  // `norv` appears twice on purpose: the run's own URL must win over the extra server of the same
  // name. `lokal` has no URL and must be left out. The timeout of 720,500 ms has to be rounded up
  // to 721 seconds.
  const tools = {
    builtin: ['Bash', 'WebSearch'],
    norvMcpUrl: 'http://norv/neu',
    appsMcpUrl: 'http://apps',
    toolTimeoutMs: 720_500,
    extraMcp: {
      norv: { type: 'http', url: 'http://norv/alt' },
      browser: { type: 'http', url: 'http://browser' },
      lokal: { type: 'stdio', command: 'lokal', args: [] },
    },
  } satisfies RunInput['tools'];
  // Quotes, a line break, half a surrogate pair and a control character test the TOML quoting; the
  // lone surrogate can only become U+FFFD.
  const base = { system: 'Du bist "Ada".\n\ud800\x7f🙂', model: 'gpt-6-luna', cwd: '/work/ada' };
  const server = (name: string, url: string, seconds: number) =>
    `mcp_servers.${name}={url="${url}",startup_timeout_sec=30,tool_timeout_sec=${seconds},default_tools_approval_mode="approve"}`;

  it("gives a task's run all tools that it may use", () => {
    const file = (name: string, kind: RunAttachment['kind']) =>
      ({ path: `/work/${name}`, kind }) as RunAttachment;
    const attachments = [file('a.png', 'image'), file('b.pdf', 'file'), file('c.png', 'image')];
    const args = buildArgs(
      { ...base, tools, effort: 'high', attachments },
      { resume: 't1', schemaFile: '/work/ada/s.json' },
    );
    // The PDF is missing because only images have a flag. `resume` and its thread follow all
    // options, and the final `-` makes the CLI read the prompt from standard input.
    expect(args).toEqual([
      ...['exec', '--json', '--skip-git-repo-check', '-m', 'gpt-6-luna', '-C', '/work/ada'],
      '--dangerously-bypass-approvals-and-sandbox',
      ...['-c', 'developer_instructions="Du bist \\"Ada\\".\\n\ufffd\\u007f🙂"'],
      ...['-c', 'web_search="live"', '-c', 'model_reasoning_effort="high"'],
      ...['-c', server('norv', 'http://norv/neu', 721)],
      ...['-c', server('browser', 'http://browser', 180)],
      ...['-c', server('apps', 'http://apps', 721)],
      ...['--output-schema', '/work/ada/s.json', '--image=/work/a.png', '--image=/work/c.png'],
      ...['resume', 't1', '-'],
    ]);
  });

  it('gives a chat only reading access', () => {
    const args = buildArgs({ ...base, tools: { builtin: [] } }, { resume: null, schemaFile: null });
    // The first seven arguments are the fixed ones, from `exec` to the folder. Without built-in
    // tools the sandbox option comes next.
    expect(args.slice(7, 9)).toEqual(['--sandbox', 'read-only']);
    expect(args.slice(-3)).toEqual(['-c', 'web_search="disabled"', '-']);
    // Without a timeout of its own, the run allows this server 600 seconds per call.
    expect(configArgs({ ...base, tools: { ...tools, toolTimeoutMs: undefined } })).toContain(
      server('norv', 'http://norv/neu', 600),
    );
  });
});

it('is started by its name in a container', async () => {
  const { adapter, input } = testCodex();
  const start = vi.fn<Execution['start']>((_bin, _args, options) =>
    hostPlace().start('/bin/sh', ['-c', 'exit 1'], options),
  );
  const execution: Execution = { location: 'container', start };
  await eventsOf(adapter.start(input('', { execution })));
  // No path from the host may leak in: the container gets the bare name and an empty environment.
  expect(start).toHaveBeenCalledWith('codex', expect.any(Array), { cwd: input('').cwd, env: {} });
  // A place that hands over files only after the end can't keep a process waiting.
  expect(adapter.warm(input('', { execution: { ...execution, completionAfterEnd: true } }))).toBeNull();
});

it('says on a node that a sign-in with a code is not valid there', async () => {
  const { adapter, input } = testCodex();
  const execution: Execution = {
    location: 'container',
    completionAfterEnd: true,
    // The error comes from standard error, and `completionAfterEnd` selects the advice that names
    // an API key.
    start: (_bin, _args, options) =>
      hostPlace().start('/bin/sh', ['-c', 'echo Not logged in >&2; exit 1'], options),
  };
  const end = endOf(await eventsOf(adapter.start(input('', { execution }))));
  expect(end).toMatchObject({ message: expect.stringMatching(/^Codex ist nicht angemeldet: .+ API-Key/) });
});
