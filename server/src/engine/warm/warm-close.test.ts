/*
 * Tests closing against a bare engine of two maps, with sessions that end only when a test settles
 * them. `close` and `release` write to a log, whose order the tests compare.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import type { ChatWarm } from '../types.ts';
import { closeAllWarm, closeWarm, closeWarmForAgent } from './warm-close.ts';

/** Creates chats with warm processes that end when the test says so. */
function warmChats(...agents: string[]) {
  const engine = { warmChats: new Map<string, ChatWarm>(), closingWarm: new Map<string, Promise<void>>() };
  const log: string[] = [];
  const gone = new Map<string, { resolve(): void; reject(error: Error): void }>();
  for (const agentId of agents) {
    const session = {
      close: () =>
        new Promise<void>((resolve, reject) => {
          // A promise's executor runs at once, so the log already has this entry when `closeWarm`
          // returns.
          log.push(`close ${agentId}`);
          gone.set(agentId, { resolve, reject });
        }),
    };
    const release = () => void log.push(`release ${agentId}`);
    const warm = { agentId, session, timer: null, release } as unknown as ChatWarm;
    engine.warmChats.set(`chat_${agentId}`, warm);
  }
  return { engine, log, gone };
}

describe('closing the process of a chat', () => {
  afterEach(() => void vi.useRealTimers());

  it('happens once, and all callers wait for its end', async () => {
    const { engine, log, gone } = warmChats('a');
    const settled: number[] = [];
    // The first call moves the process from `warmChats` to `closingWarm`. The second finds it
    // there and gets the same promise, so the session is closed once.
    const waiting = [1, 2].map((n) => closeWarm(engine, 'chat_a').then(() => settled.push(n)));
    expect(engine.warmChats.size).toBe(0);
    // With nothing to close, this resolves at once. Awaiting it lets pending callbacks run, so the
    // empty `settled` shows that both callers are still waiting.
    await closeWarm(engine, 'chat_none');
    expect({ settled, log }).toEqual({ settled: [], log: ['close a'] });

    gone.get('a')?.resolve();
    await Promise.all(waiting);
    expect(log).toEqual(['close a', 'release a']);
    expect(engine.closingWarm.size).toBe(0);
  });

  it('takes five seconds at most, and releases the resources even if it fails', async () => {
    vi.useFakeTimers();
    const error = vi.spyOn(console, 'error').mockImplementation(() => {});
    const { engine, log, gone } = warmChats('stubborn', 'failing');
    const ends = Promise.all(['chat_stubborn', 'chat_failing'].map((chat) => closeWarm(engine, chat)));
    gone.get('failing')?.reject(new Error('kill'));
    await vi.advanceTimersByTimeAsync(4999);
    expect(log.slice(2)).toEqual(['release failing']);
    await vi.advanceTimersByTimeAsync(1);
    await ends;
    expect(log.slice(2)).toEqual(['release failing', 'release stubborn']);
    // The timeout resolves instead of rejecting, so only the failing session is logged as an
    // error.
    expect(error).toHaveBeenCalledOnce();
    error.mockRestore();
  });

  it('can include all processes of one agent, or all processes', () => {
    const { engine, log } = warmChats('a', 'b', 'c');
    void closeWarmForAgent(engine, 'b');
    expect(log).toEqual(['close b']);
    closeAllWarm(engine);
    // `b` has already left `warmChats`, so closing all processes doesn't close it again.
    expect(log).toEqual(['close b', 'close a', 'close c']);
  });
});
