/*
 * Drives warm sessions through whole turns and compares their events, the arguments of the started
 * processes and what is left in the run folder. Called without arguments, `testGrok` provides a
 * fake that obeys the `#` lines in a prompt. Given a list of shell commands, it uses them as the
 * process, which allows answers that break the protocol. Turns of one session share its process,
 * so the order of the prompts matters within a test.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { startMcpEndpoint } from '../../../../test/fakes/services/mcp-endpoint.ts';
import { endOf, eventsOf, talk, testGrok, waitForEvent } from '../testing.ts';
import { acpServers } from './warm.ts';

// Restores the real timers even if the test that fakes `setTimeout` fails halfway, since later
// tests wait for real processes.
afterEach(() => {
  vi.useRealTimers();
});

it('answers several messages in one process, which survives a cancelled answer', async () => {
  const { adapter, input, starts, at } = testGrok();
  const norv = await startMcpEndpoint({ create_task: () => 'ok' });
  const session = adapter.warm(input('', { tools: { builtin: [], norvMcpUrl: norv.url }, effort: 'high' }))!;
  expect(session).toMatchObject({ open: true, fresh: true });
  const first = await talk(
    session,
    'eins\n#tokens 1200 50\n#say Gut.\n#tool mcp__norv__create_task {"a":1}\n#say Da.',
  );
  await norv.close();
  expect(norv.calls).toEqual([{ name: 'create_task', args: { a: 1 } }]);
  // The reference is generated, so it is read from the first event and then expected again in the
  // `done` event. The default only satisfies the type checker when the array might be empty.
  const [{ sessionRef } = { sessionRef: '' }] = first as { sessionRef: string }[];
  expect(first).toEqual([
    { type: 'session', sessionRef: expect.stringMatching(/^grok:/) },
    { type: 'ready' },
    { type: 'text', delta: 'Gut.' },
    { type: 'tool', name: 'mcp__norv__create_task', input: { a: 1 } },
    { type: 'text', delta: '\n\nDa.' },
    {
      type: 'done',
      text: 'Gut.\n\nDa.',
      usage: expect.objectContaining({ tokensIn: 1200, tokensOut: 50, model: 'sonnet', estimated: true }),
      sessionRef,
    },
  ]);

  // The long wait keeps this turn running, so that "drei" arrives while the session is busy and is
  // rejected without disturbing it.
  const stopped = session.turn('zwei\n#say Moment.\n#wait 60000');
  await waitForEvent(stopped, 'text');
  expect(await talk(session, 'drei')).toEqual([{ type: 'error', message: 'Es läuft schon ein Turn' }]);
  stopped.cancel();
  // Grok reports the tokens of each answer separately, so those of the cancelled one must be taken from its own end.
  expect(endOf(await eventsOf(stopped))).toMatchObject({ aborted: true, usage: { tokensIn: 100 } });
  // The answer names "zwei" as the previous message: the cancelled prompt stays in the
  // conversation, and the rejected "drei" never reached the process.
  expect(endOf(await talk(session, 'vier'))).toMatchObject({ text: 'Du schreibst „vier“, davor „zwei“.' });

  // One entry exists as long as the session is open, and closing it must leave the folder empty. A
  // turn after that yields an error event instead of throwing.
  expect(readdirSync(at('run', '.grok'))).toHaveLength(1);
  await session.close();
  expect(readdirSync(at('run', '.grok'))).toEqual([]);
  expect(await talk(session, 'fünf')).toEqual([{ type: 'error', message: 'Die Sitzung ist beendet' }]);
  expect(starts()).toHaveLength(1);
  const [{ args, files }] = starts() as [ReturnType<typeof starts>[0]];
  expect(args).toEqual([
    ...['agent', '--no-leader', '--always-approve', '--agent-profile', expect.any(String)],
    ...['--reasoning-effort', 'high', 'stdio'],
  ]);
  // The `tools:` line is expected here because this session was started with an empty `builtin`
  // list.
  expect(Object.values(files)[0]).toMatch(
    /^---\nname: norv\ndescription: Agent in Norvd\ntools: read_file, grep, list_dir\ndisallowedTools: Agent, .*\n---\nDu bist Ada\.\n\nTechnischer Hinweis: .*\n$/,
  );

  // A second process resumes the first one's session, so it still knows "vier". With a built-in
  // tool allowed, its profile must have no `tools:` line, which the last assertion checks.
  const next = adapter.warm(input('', { sessionRef, tools: { builtin: ['Bash'] } }))!;
  expect(next.fresh).toBe(false);
  expect(endOf(await talk(next, 'sechs'))).toMatchObject({
    text: 'Du schreibst „sechs“, davor „vier“.',
    sessionRef,
  });
  await next.close();
  expect(Object.values(starts()[1]!.files)[0]).not.toContain('\ntools:');
});

// The fake doesn't know the session `weg`, so a new one is created and the context goes in front
// of the first prompt. The third message shows that this happens only once: before "drei" stands
// "zwei", not the context. `fresh` is false because a reference was given, although the session
// turns out to be lost.
it('sends the conversation so far to the replacement of a lost session', async () => {
  const { adapter, input } = testGrok();
  const session = adapter.warm(input('', { sessionRef: 'grok:weg', contextWithoutSession: 'Bisher: eins' }))!;
  expect(session.fresh).toBe(false);
  expect(endOf(await talk(session, 'zwei'))).toMatchObject({
    text: 'Du schreibst „zwei“, davor „Bisher: eins“.',
  });
  expect(endOf(await talk(session, 'drei'))).toMatchObject({ text: 'Du schreibst „drei“, davor „zwei“.' });
  await session.close();
});

// Each row names a failure that the fake produces and the end event it must become. In the quota
// row, the text about buying credits differs from the known phrase, so the kind comes from the
// weekly limit alone.
it.each<[string, object]>([
  [
    'quota',
    {
      message: 'You hit your weekly limit. Purchase credits to continue.',
      limit: { resetAt: null, kind: 'You hit your weekly limit' },
    },
  ],
  ['login', { message: 'Grok ist nicht angemeldet: Not signed in — im Profil unter KI-Programm anmelden.' }],
  ['crash', { message: 'Grok beendet (Code 139). Segmentation fault' }],
])('ends a turn that fails with: %s', async (kind, end) => {
  const { adapter, input } = testGrok();
  const session = adapter.warm(input(''))!;
  expect(endOf(await talk(session, `#fail ${kind}`))).toEqual({ type: 'error', ...end });
  await session.close();
});

// A file in place of the run folder makes it impossible to create `.grok` in it. Then `warm` must
// return null before it starts a process.
it('starts no process without its instructions', () => {
  const { adapter, input, at, starts } = testGrok();
  writeFileSync(at('run'), 'kein Ordner');
  expect(adapter.warm(input(''))).toBeNull();
  expect(starts()).toEqual([]);
});

describe("a process that doesn't follow the protocol", () => {
  // Builds a shell command that consumes one request line, whatever it says, and then prints a
  // fixed result under the given id.
  const answer = (id: number, result: object) => `read -r line; echo '${JSON.stringify({ id, result })}'`;
  // Builds a shell command that prints a notification without waiting for input.
  const update = (sessionUpdate: string, more: object = {}, method = 'session/update') =>
    `echo '${JSON.stringify({ method, params: { update: { sessionUpdate, ...more } } })}'`;
  const text = (text: unknown, type = 'text') => ({ content: { type, text } });
  // Answers the three requests of the connection in their order: `initialize`, `session/new` and
  // `session/set_model`. The last `read` consumes the prompt, which therefore has id 4. A test
  // that changes the number of requests must change these ids too.
  const STARTED = [answer(1, {}), answer(2, { sessionId: 's1' }), answer(3, {}), 'read -r line'];

  it('is still understood', async () => {
    const options = [
      { optionId: 'nie', kind: 'reject_once' },
      { optionId: 'ja', kind: 'allow_once' },
    ];
    // Sends a request from the process to the daemon, waits for one line of reply and appends it
    // to a file in the run folder. Because the script blocks until the reply comes, the replies
    // are stored in the order of the requests.
    const ask = (id: string, method: string, options: object[]) =>
      `echo '${JSON.stringify({ id, method, params: { options } })}'; read -r line; echo "$line" >>answers`;
    const { adapter, input, at } = testGrok([
      ...STARTED,
      ask('a', 'session/request_permission', options),
      ask('b', 'session/request_permission', options.slice(0, 1)),
      ask('c', 'session/request_permission', []),
      ask('d', 'fs/read_text_file', []),
      update('agent_thought_chunk'),
      update('agent_thought_chunk'),
      update('agent_message_chunk', text('Bild', 'image')),
      update('agent_message_chunk', text('eins'), '_x.example/session_notification'),
      update('agent_message_chunk', text({ toString: 1 })),
      update('tool_call_delta_chunk', { name: 'grep' }),
      update('tool_call', { title: 'grep' }),
      update('agent_message_chunk', text('zwei')),
      `echo '{"id":4,"result":{"stopReason":"cancelled"}}'`,
    ]);
    const session = adapter.warm(input(''))!;
    // The first two events, `session` and `ready`, are cut off. Two thoughts in a row give one
    // `thinking` event, and the image and the text that is no string give none. The text after the
    // tool call starts with a blank line.
    expect((await talk(session, 'Hallo')).slice(2)).toEqual([
      { type: 'thinking' },
      { type: 'text', delta: 'eins' },
      { type: 'toolStart', name: 'Grep' },
      { type: 'tool', name: 'Grep', input: {} },
      { type: 'text', delta: '\n\nzwei' },
      expect.objectContaining({ type: 'error', aborted: true }),
    ]);
    await session.close();
    // The permission requests cover three cases: `allow_once` wins although it is offered second,
    // a lone rejection is selected for want of anything else, and an empty list is answered as
    // cancelled. Reading files is not supported and gets an error.
    const answers = readFileSync(at('run', 'answers'), 'utf8').trim().split('\n');
    expect(answers.map((line) => JSON.parse(line))).toMatchObject([
      { id: 'a', result: { outcome: { outcome: 'selected', optionId: 'ja' } } },
      { id: 'b', result: { outcome: { outcome: 'selected', optionId: 'nie' } } },
      { id: 'c', result: { outcome: { outcome: 'cancelled' } } },
      { id: 'd', error: { code: -32601, message: 'Von Norvd nicht unterstützt' } },
    ]);
  });

  it('is killed three seconds after it ignored an interrupt, and its file is removed', async () => {
    // An ignored signal stays ignored across `exec`, so `sleep` doesn't react to the interrupt
    // either.
    const { adapter, input, at } = testGrok([
      'trap "" INT',
      ...STARTED,
      update('agent_thought_chunk'),
      'exec sleep 60',
    ]);
    // Only `setTimeout` is faked. The output of the real process still arrives by itself, while
    // the waiting times are skipped by hand.
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    const session = adapter.warm(input(''))!;
    const turn = session.turn('Hallo');
    await waitForEvent(turn, 'thinking');
    turn.cancel();
    vi.advanceTimersByTime(3000);
    vi.advanceTimersByTime(3000);
    expect(endOf(await eventsOf(turn))).toEqual({ type: 'error', message: 'abgebrochen', aborted: true });
    expect(session.open).toBe(false);
    await session.close();
    expect(existsSync(at('run', '.grok')) && readdirSync(at('run', '.grok'))).toEqual([]);
  });

  it('reports an unknown model', async () => {
    // The process accepts the session but refuses the third request, which sets the model. The
    // turn then consists of the error alone, without `session` and `ready`.
    const refused = { id: 3, error: { message: 'unknown' } };
    const script = [
      answer(1, {}),
      answer(2, { sessionId: 's1' }),
      `read -r line; echo '${JSON.stringify(refused)}'`,
    ];
    const { adapter, input } = testGrok([...script, 'read -r line']);
    const session = adapter.warm(input(''))!;
    expect(await talk(session, 'Hallo')).toEqual([
      { type: 'error', message: 'Grok: Modell sonnet — unknown' },
    ]);
    await session.close();
  });
});

// The limit of 659,001 ms comes out as 660,000 ms: `acpServers` receives seconds and multiplies
// them by 1000, so the norv server gets no less than was asked for. The extra server has its own
// limit of 180 seconds.
it('sets the time limit of each MCP server', () => {
  const { input } = testGrok();
  const servers = acpServers(
    input('', {
      tools: {
        builtin: [],
        norvMcpUrl: 'http://norv',
        toolTimeoutMs: 659_001,
        extraMcp: { browser: { type: 'http', url: 'http://browser' } },
      },
    }),
  );
  const server = (name: string, timeout: number) => ({
    ...{ type: 'http', name, url: `http://${name}`, headers: [] },
    _meta: { startup_timeout_ms: 30_000, tool_timeout_ms: timeout },
  });
  expect(servers).toEqual([server('browser', 180_000), server('norv', 660_000)]);
});
