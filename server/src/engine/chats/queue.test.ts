/*
 * Checks the order of jobs in the chat queues, how failures in jobs and listeners are contained,
 * and when `whenIdle` resolves. Jobs enter through `engine.enqueue`, which returns no promise, so
 * the queue tests await `whenIdle` before they look at the result. The event tests need no
 * waiting, because `emit` calls its listeners synchronously.
 */
import { describe, expect, it, vi } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import { testEngine } from '../testing.ts';
import { whenIdle } from './queue.ts';

describe('the queue', () => {
  it('runs the jobs of one chat in order, and those of different chats in parallel', async () => {
    const { engine } = testEngine();
    const log: string[] = [];
    let open = () => {};
    // Job `b1` opens the gate that `a1` waits for. If both chats shared one queue, `b1` would
    // never run and the test would hang.
    const gate = new Promise<void>((resolve) => (open = resolve));
    engine.enqueue('a', async () => {
      log.push('a1 begins');
      await gate;
      log.push('a1 ends');
    });
    engine.enqueue('a', () => log.push('a2'));
    engine.enqueue('b', () => {
      log.push('b1');
      open();
    });
    await whenIdle(engine);
    expect(log).toEqual(['a1 begins', 'b1', 'a1 ends', 'a2']);
    expect(engine.queues.size).toBe(0);
  });

  it('continues after a failed job and logs the failure once', async () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    const { engine } = testEngine();
    const error = new Error('kaputt');
    const ran = vi.fn();
    engine.enqueue('a', () => {
      throw error;
    });
    engine.enqueue('a', ran);
    await whenIdle(engine);
    expect(ran).toHaveBeenCalledOnce();
    expect(log.mock.calls).toEqual([['[norvd] Lauf fehlgeschlagen', error]]);
    log.mockRestore();
  });

  it("waits for the turns that the end of a mission's step has started", async () => {
    const { engine } = testEngine();
    const ran = vi.fn();
    let pending = true;
    // `whenIdle` reads `busy` before it awaits `idle`. The first round therefore sees true, and a
    // second round follows, which covers the job queued in between.
    engine.missions.busy = () => pending;
    engine.missions.idle = async () => {
      if (pending) engine.enqueue('a', ran);
      pending = false;
    };
    await whenIdle(engine);
    expect(ran).toHaveBeenCalledOnce();
  });
});

describe('events', () => {
  it('reach every listener even if one throws', () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    const { engine } = testEngine();
    const before = engine.events.current;
    const heard: unknown[] = [];
    engine.bus.on('event', () => {
      throw new Error('kaputt');
    });
    engine.bus.on('event', ({ type }) => heard.push(type));
    const off = engine.bus.on('numbered', ({ seq }) => heard.push(seq));
    engine.emit({ type: 'users.updated' });
    off();
    engine.emit({ type: 'users.updated' });
    // After `off`, the second event reaches just the `event` listeners, so no second number is
    // heard.
    expect(heard).toEqual(['users.updated', before + 1, 'users.updated']);
    expect(log).toHaveBeenCalledTimes(2);
    log.mockRestore();
  });

  it('about archived agents are dropped without a number', () => {
    const { engine, events } = testEngine();
    const before = engine.events.current;
    const { agent, chat } = testAgent(engine.store);
    engine.store.archiveAgent(agent.id);
    engine.emit({ type: 'agent.updated', agent });
    engine.emit({ type: 'chat.updated', chat });
    expect(events).toEqual([]);
    // A dropped event uses up no number, so the sequence gets no gap.
    expect(engine.events.current).toBe(before);
  });
});
