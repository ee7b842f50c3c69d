/*
 * Checks how a computer key becomes folders, and how a path leads back to the agent whose work it
 * holds. The functions only join, split and check strings, so `/data` need not exist. Outside
 * computers are the special case in both directions.
 */
import { describe, expect, it, test } from 'vitest';
import { keyReadRoot, keyWorkDir, privateDir, workAnchor, workParts } from './layout.ts';

test.each([
  ['agt_a', 'work/agt_a', 'work'],
  ['agt_a.usr_b', 'members/usr_b/agt_a', 'members/usr_b'],
  ['agt_a.round:chat_c', 'rounds/chat_c/agt_a', 'rounds/chat_c'],
  ['agt_a.outside', 'outside/agt_a', 'outside/agt_a'],
  ['agt_a.usr_b.outside', 'outside/agt_a.usr_b', 'outside/agt_a.usr_b'],
  ['agt_a.round:chat_c.outside', 'outside/agt_a.round-chat_c', 'outside/agt_a.round-chat_c'],
])('%s works in %s and reads %s', (key, work, read) => {
  expect(keyWorkDir('/data', key)).toBe(`/data/${work}`);
  expect(keyReadRoot('/data', key)).toBe(`/data/${read}`);
});

// The person or round is checked before the agent, so a key in which both are invalid would be
// reported for the former.
test.each([
  ['agt_a.usr_b/..', 'Menschen-ID'],
  ['agt_a.xyz', 'Menschen-ID'],
  ['agt_a.', 'Menschen-ID'],
  ['agt a', 'Agenten-ID'],
  ['agt/a', 'Agenten-ID'],
  ['agt_a.round:../../x', 'Runden-ID'],
  ['agt_a.usr_b/...outside', 'Menschen-ID'],
])('%j is refused', (key, what) => {
  expect(() => keyWorkDir('/data', key)).toThrow(`Ungültige ${what}`);
  // `privateDir` builds the work folder first just for its checks, so it refuses the same keys.
  expect(() => privateDir('/data', key)).toThrow(`Ungültige ${what}`);
});

describe('the anchor', () => {
  it.each([
    ['members/usr_b/agt_a/tasks/t1/x.txt', 'members/usr_b/agt_a'],
    ['rounds/chat_c/agt_a', 'rounds/chat_c/agt_a'],
    ['work/agt_a/../agt_a/x', 'work/agt_a'],
    // Containers mount only the run folders inside `outside`, so they cannot replace `outside` itself.
    ['outside/agt_a.usr_b/tasks/t1', 'outside'],
  ])('of %s is %s', (path, folder) => {
    expect(workAnchor('/data', `/data/${path}`)).toEqual({ folder: `/data/${folder}`, agentId: 'agt_a' });
  });

  // `members/usr_b` has a holder but no agent, and `../work/agt_a` resolves to `/work/agt_a`,
  // outside the root.
  it.each(['members/usr_b', 'work', 'outside', 'agents/ada/AGENT.md', '../work/agt_a', ''])(
    'does not exist for %j',
    (path) => expect(workAnchor('/data', `/data/${path}`)).toBeNull(),
  );
});

test('a path is split into its parts, as far as it has them', () => {
  const missing = { holder: null, agentId: null, rest: [] };
  expect(workParts('work')).toEqual({ ...missing, area: 'work' });
  expect(workParts('members/usr_b')).toEqual({ ...missing, area: 'members', holder: 'usr_b' });
  // The double and the trailing slash give empty segments, which are dropped.
  expect(workParts('rounds/chat_c/agt_a//tasks/')).toEqual({
    area: 'rounds',
    holder: 'chat_c',
    agentId: 'agt_a',
    rest: ['tasks'],
  });
});
