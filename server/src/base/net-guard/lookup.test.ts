/*
 * Checks how resolved addresses decide whether a target is allowed: in a connection's own lookup,
 * for URLs that another program fetches, and for tools that need addresses to pin. Resolvers
 * passed in by the tests replace DNS, so each result follows from the addresses listed here. The
 * remaining tests cover refusals wrapped in other errors and the counting of simultaneous jobs per
 * member.
 */
import { describe, expect, it, vi } from 'vitest';
import { deferred } from '../async/deferred.ts';
import { BlockedTarget, isBlocked } from './blocked.ts';
import { blockedUrl, guardedLookupWith, publicTarget } from './lookup.ts';
import { MemberSlots } from './member-slots.ts';
import { resolvesTo } from './testing.ts';

describe('names in a connection', () => {
  // Collects the callback's arguments in an array and resolves even on an error, so that a test
  // can compare error, address and family together.
  const ask = (all: boolean, ...addresses: string[]) =>
    new Promise((resolve) => {
      guardedLookupWith(resolvesTo(...addresses))('tools.example', { all }, (...answer) => resolve(answer));
    });

  it('returns all addresses or only the first, as the connection requests', async () => {
    const [first, second] = ['198.51.100.7', '2606:4700::1111'];
    expect(await ask(false, first!, second!)).toEqual([null, first, 4]);
    expect(await ask(true, first!, second!)).toEqual([
      null,
      [
        { address: first, family: 4 },
        { address: second, family: 6 },
      ],
    ]);
    // The resolver reports no error here, only an empty list. The lookup itself has to turn that
    // into ENOTFOUND.
    expect(await ask(true)).toEqual([expect.objectContaining({ code: 'ENOTFOUND' }), '']);
  });
});

describe('targets that others fetch', () => {
  it('looks each name up once per review', async () => {
    const memo = new Map<string, Promise<boolean>>();
    const resolver = vi.fn(resolvesTo('198.51.100.7', 'fd00::1'));
    const answers = [
      'https://a.example/1',
      'https://a.example/2',
      'http://127.0.0.1/',
      'http://8.8.8.8/',
    ].map((url) => blockedUrl(url, memo, resolver));
    // One private address, fd00::1, is enough to block a.example. The two IP literals are decided
    // without the resolver, and the second URL finds the first one's pending promise in the memo,
    // which leaves a single lookup.
    expect(await Promise.all(answers)).toEqual([true, true, true, false]);
    expect(resolver).toHaveBeenCalledTimes(1);
    expect(await blockedUrl('https://nirgends.example/', memo, resolvesTo())).toBe(false);
  });

  // Duplicate addresses collapse into one, and the host keeps its trailing dot. A literal loses
  // its brackets and needs no pin, because there is no name to look up again.
  it.each([
    ['https://git.example./a.git', ['8.8.8.8', '8.8.8.8'], 443, 'git.example.', ['8.8.8.8'], true],
    ['http://git.example:3000/', ['8.8.8.8'], 3000, 'git.example', ['8.8.8.8'], true],
    ['http://[2606:4700::1111]/', [], 80, '2606:4700::1111', ['2606:4700::1111'], false],
  ])('%s is public', async (url, found, port, host, addresses, pin) => {
    expect(await publicTarget(url, async () => found)).toEqual({ kind: 'ok', host, port, addresses, pin });
  });

  it('distinguishes blocked names from unknown ones', async () => {
    const at = (...found: string[]) => publicTarget('https://git.example/', async () => found);
    expect(await at('8.8.8.8', '10.0.0.1')).toEqual({ kind: 'blocked' });
    expect(await at()).toEqual({ kind: 'unresolved', host: 'git.example' });
    const failing = publicTarget('https://git.example/', () => Promise.reject(new Error('SERVFAIL')));
    expect(await failing).toEqual({ kind: 'unresolved', host: 'git.example' });
  });
});

it('recognises its own errors, even as the cause of others', () => {
  const blocked = new BlockedTarget('nein');
  expect(isBlocked(blocked)).toBe(true);
  expect(isBlocked(new TypeError('fetch failed', { cause: blocked }))).toBe(true);
  expect(isBlocked(Object.assign(new Error(), { code: 'ECONNREFUSED' }))).toBe(false);
});

it("limits the simultaneous fetches of each member, but not the owner's", async () => {
  const slots = new MemberSlots(2);
  const first = deferred<string>();
  const failing = deferred<never>();
  // Each call takes its slot before its first await, so both slots are in use as soon as this line
  // is done.
  const running = [slots.run('usr_mia', () => first.promise), slots.run('usr_mia', () => failing.promise)];
  const job = vi.fn(async () => 'da');

  await expect(slots.run('usr_mia', job)).rejects.toMatchObject({
    status: 429,
    message: 'Zu viele gleichzeitige Abrufe (höchstens 2) — bitte kurz warten.',
  });
  expect(job).not.toHaveBeenCalled();
  expect(await slots.run('usr_tom', job)).toBe('da');
  expect(await slots.run(null, job)).toBe('da');

  // A failed job gives its slot back too: the count falls from 2 to 1, and the next job may run
  // while the first is still waiting.
  failing.reject(new Error('weg'));
  await expect(running[1]).rejects.toThrow('weg');
  expect(await slots.run('usr_mia', job)).toBe('da');
  first.resolve('fertig');
  await running[0];
  expect(slots.running('usr_mia')).toBe(0);
});
