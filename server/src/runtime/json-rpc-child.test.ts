/*
 * Holds conversations between `jsonRpcChild` and a real shell process whose script plays the CLI.
 * `talk` starts the script and records its notifications, while requests from the script go to a
 * handler that a test may replace. Scripts block on `read` until a message arrives, which fixes
 * the order of both sides without delays.
 */
import { once } from 'node:events';
import type { Fields } from '@norv/shared/json';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { hostPlace } from './host-place.ts';
import { jsonRpcChild, type RpcReply, rpcError } from './json-rpc-child.ts';

afterEach(() => {
  vi.useRealTimers();
});

/** Starts a process that runs these lines of a shell script. `read -r line` reads one message. */
function talk(
  script: string[],
  onRequest: (method: string, params: Fields) => RpcReply = () => ({ result: 1 }),
) {
  const child = hostPlace().start('/bin/sh', ['-c', script.join('\n')], { cwd: '/', env: {} });
  const notes: [string, Fields][] = [];
  const onGone = vi.fn();
  const onNote = (method: string, params: Fields) => void notes.push([method, params]);
  return { child, notes, onGone, rpc: jsonRpcChild(child, { label: 'Codex', onNote, onRequest, onGone }) };
}

const read = 'read -r line';
/**
 * A string is echoed unchanged, so that a script can send invalid JSON. A message must not contain
 * a single quote, because that would end the shell's quoting.
 */
const say = (message: unknown) => `echo '${typeof message === 'string' ? message : JSON.stringify(message)}'`;

describe('a conversation in JSON-RPC', () => {
  it('matches answers by id in any order, and ignores invalid messages', async () => {
    // The script reads both requests, then answers id 2 before id 1. Pending requests are kept
    // under numbers, so the text '1' does not match 1, and 9 was never sent.
    const { rpc, notes } = talk([
      ...[read, read],
      ...[
        say('kaputt'),
        say(''),
        say('[]'),
        say({ id: '1', result: 'fremd' }),
        say({ id: 9, result: 'fremd' }),
      ],
      ...[
        say({ id: 2, error: { code: 5, message: 'nein' } }),
        say({ id: null, method: 'news', params: { a: 1 } }),
      ],
      say({ id: 1, result: 'ja' }),
      // The process sends each message back. Those with an id arrive as requests, and the others as notifications.
      'while read -r line; do echo "$line"; done',
    ]);
    // Not awaited yet, because the script answers only after it has read the second request.
    const first = rpc.request('eins', { a: 1 });
    const second = await rpc.request('zwei', {});
    expect(rpcError(second)).toBe('nein');
    expect(await first).toEqual({ result: 'ja' });
    // Comes back with an id and a method, so it goes to `onRequest` and must not appear in
    // `notes`.
    rpc.notify('drei', {}, true);
    rpc.notify('vier', {});
    await rpc.close();
    expect(notes).toEqual([
      ['news', { a: 1 }],
      ['vier', {}],
    ]);
  });

  it('answers every request, even if its handler throws', async () => {
    // The script copies each reply to stderr, where the test can read it. The id 0 checks that
    // only a missing or null id marks a notification.
    const { child, rpc } = talk(
      [
        say({ id: 0, method: 'darf ich', params: { was: 'lesen' } }),
        `${read}; echo "$line" >&2`,
        say({ id: 'x', method: 'platzt' }),
        `${read}; echo "$line" >&2`,
      ],
      (method, params) => {
        if (method === 'platzt') throw new Error('geplatzt');
        return { result: params };
      },
    );
    let said = '';
    child.stderr.on('data', (piece) => {
      said += piece;
    });
    await once(child.stderr, 'end');
    expect(said.trim().split('\n')).toEqual([
      '{"jsonrpc":"2.0","id":0,"result":{"was":"lesen"}}',
      '{"jsonrpc":"2.0","id":"x","error":{"code":-32603,"message":"geplatzt"}}',
    ]);
    await rpc.close();
  });

  // The first reason keeps the last three of the four stderr lines. A killed process has a signal
  // instead of a code, and this one wrote nothing, so its reason stops after the bracket.
  it.each([
    [
      'ends',
      ['printf "eins\\nzwei\\ndrei\\nvier\\n" >&2', 'exit 3'],
      'Codex beendet (Code 3). zwei drei vier',
    ],
    ['is killed', ['kill -9 $$'], 'Codex beendet (Signal SIGKILL).'],
  ])('completes all pending requests when the process %s', async (_case, script, reason) => {
    const { rpc, onGone } = talk([read, read, ...script]);
    const answers = await Promise.all([rpc.request('eins', {}), rpc.request('zwei', {})]);
    expect(answers.map(rpcError)).toEqual([reason, reason]);
    expect(onGone).toHaveBeenCalledWith(reason);
    expect(rpc.open).toBe(false);
    expect(rpcError(await rpc.request('drei', {}))).toBe('Codex: Sitzung beendet');
    await rpc.close();
  });

  it('reports why the process could not be started', async () => {
    // `spawn` does not throw for a missing program but emits `error` later. By then the request is
    // pending, and it is completed with the reason.
    const child = hostPlace().start('/nirgends/codex', [], { cwd: '/', env: {} });
    const onGone = vi.fn();
    const handlers = { onNote: () => {}, onRequest: () => ({ result: null }), onGone };
    const rpc = jsonRpcChild(child, { label: 'Codex', ...handlers });
    const reason = expect.stringMatching(/^Codex-CLI konnte nicht gestartet werden: .* nicht installiert\./);
    expect(rpcError(await rpc.request('eins', {}))).toEqual(reason);
    expect(onGone).toHaveBeenCalledWith(reason);
    await rpc.close();
  });

  it('sends nothing after it was closed, and kills a process that does not end', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    let heard = () => {};
    const asked = new Promise<void>((resolve) => {
      heard = resolve;
    });
    // The loop ends when `close` ends stdin. The request sent after that still reaches the
    // handler, but its reply is dropped. `exec` replaces the shell by `sleep`, so that the SIGINT
    // from `cancel` reaches `sleep` itself.
    const { child, rpc } = talk(
      ['while read -r line; do :; done', say({ id: 1, method: 'noch was' }), 'exec sleep 60'],
      () => {
        heard();
        return { result: 1 };
      },
    );
    const closed = Promise.all([rpc.close(), rpc.close()]);
    await asked;
    expect(child.exitCode).toBeNull();
    // Fires the timer of `close`, which calls `cancel`. SIGKILL would follow only 3000 ms later,
    // so SIGINT has to be enough here.
    vi.advanceTimersByTime(2000);
    await closed;
  });
});
