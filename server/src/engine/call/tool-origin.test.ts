/*
 * Checks which turn a tool call is credited to when it overlaps turns, arrives before its
 * announcement or never gets one. One helper wraps three tools around a single origin and hands
 * back functions that call them and build announcements, plus the collected log. The tests drive
 * that shared origin through turns in sequence, so later expectations rest on the state left by
 * earlier steps.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, it, vi } from 'vitest';
import type { RunEvent } from '#runtime/adapter.ts';
import { CallToolOrigin } from './tool-origin.ts';

/** Creates tools that return the person's words. All but `plain` first ask whether the daemon started the turn. */
function call(strict: boolean) {
  const log: string[] = [];
  const origin = new CallToolOrigin<string>((line) => log.push(line));
  origin.strict = strict;
  const tool = (name: string, asks: boolean) => ({
    name,
    description: '',
    inputSchema: {},
    handler: async () => {
      if (asks && origin.locked()) return 'wake-up';
      // This pause makes the words be read after an `await`, so the answer is right only if the
      // origin survives asynchronous steps.
      await sleep(5);
      return origin.utteranceOfCall() ?? 'nobody';
    },
  });
  const tools = origin.wrap([tool('continue_task', true), tool('other', true), tool('plain', false)], {
    announced: { continue_task: 'task_id' },
  });
  const ask = (name: string, toolUseId?: string, task?: string) =>
    tools
      .find((candidate) => candidate.name === name)!
      .handler(task ? { task_id: task } : {}, {
        ...(toolUseId && { toolUseId }),
        signal: new AbortController().signal,
      });
  const announce = (name: string, id?: string, task?: string): RunEvent => ({
    type: 'tool',
    name: `mcp__norv__${name}`,
    input: { task_id: task },
    ...(id && { id }),
  });
  return { origin, ask, announce, log };
}

it('with ids, a call belongs to the turn that announced it', async () => {
  const { origin, ask, announce, log } = call(true);
  origin.turnStarted(false, 'drei');
  origin.event(announce('other', 'a'));
  origin.turnEnded();
  origin.turnStarted(false, 'vier');
  // `b` is not announced yet, so this call waits. Its announcement after 50 ms falls within the
  // 250 ms limit and settles it as `vier`, while `a` still yields `drei` although that turn has
  // ended.
  const late = ask('other', 'b');
  const both = Promise.all([ask('other', 'a'), late]);
  setTimeout(() => origin.event(announce('other', 'b')), 50);
  expect(await both).toEqual(['drei', 'vier']);
  expect(await ask('other')).toContain('keiner Äußerung');
  expect(await ask('other', 'never')).toContain('keiner Äußerung');
  // `plain` never calls `locked`, so nothing throws: the unassigned call runs, finds no words and
  // logs nothing.
  expect(await ask('plain', 'never')).toBe('nobody');

  origin.turnStarted(true);
  origin.event(announce('other', 'c'));
  origin.turnStarted(false, 'fünf');
  expect(await ask('other', 'c')).toBe('wake-up');
  expect(log.map((line) => /(keine toolUseId|nie angekündigt|aus einer Meldung)/.exec(line)?.[0])).toEqual([
    'keine toolUseId',
    'nie angekündigt',
    'aus einer Meldung',
  ]);
});

it('without ids, a call belongs to the running turn once the model has answered', async () => {
  const { origin, ask, announce, log } = call(false);
  expect(origin.locked()).toBe(true);
  expect(await ask('other')).toContain('keiner Äußerung');
  origin.turnStarted(false, 'eins');
  origin.event({ type: 'thinking', turnStart: true });
  // Has to wait, because a thinking event with `turnStart` does not count as output.
  const early = ask('other');
  await sleep(20);
  origin.event({ type: 'text', delta: 'Ja' });
  expect(await early).toBe('eins');
  expect(origin.locked()).toBe(false);

  origin.event(announce('continue_task', undefined, 'X'));
  expect(await ask('continue_task', undefined, 'X')).toBe('eins');
  // The call above used up the only announcement for `X`, so this one waits out the 250 ms and is
  // refused.
  expect(await ask('continue_task', undefined, 'X')).toContain('keiner Äußerung');
  expect(await ask('continue_task')).toContain('keiner Äußerung');
  origin.turnStarted(true);
  expect(await ask('other')).toBe('wake-up');
  expect(log.filter((line) => line.includes('nicht angekündigt'))).toHaveLength(2);
});

it('tracks asynchronous work only while a call runs', async () => {
  const disabled = vi.spyOn(AsyncLocalStorage.prototype, 'disable');
  const { origin, ask } = call(false);
  origin.turnStarted(false, 'eins');
  origin.event({ type: 'text', delta: 'Ja' });
  await Promise.all([ask('other'), ask('other')]);
  // The calls overlap, so the running count goes 1, 2, 1, 0 and the storage is disabled only at 0.
  // Disabling it earlier could drop the origin of the other call.
  expect(disabled).toHaveBeenCalledTimes(1);
});
