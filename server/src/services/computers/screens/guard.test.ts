/*
 * Runs `guardCdp` against a computer in use whose docker call is mocked, so each test picks the
 * probe's answer. The table checks the verdict for both keys and, through the number of probes,
 * which answers are stored.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { holdComputer } from '../manager/idle.ts';
import { readyManager } from '../manager/testing.ts';
import { guardCdp, UNCHECKED_CDP, UNGUARDED_CDP } from './guard.ts';

const OWNER = 'ada';
const MEMBER = 'ada.usr_kurt';

afterEach(() => vi.restoreAllMocks());

/** Starts a computer that a run uses. `output` is the result of each probe. */
async function setUp(key: string, output: () => string) {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { manager } = await readyManager();
  await manager.ensure(key);
  holdComputer(manager, key);
  const state = manager.runtime(key);
  // Mocked only after `ensure`, so docker calls made during the start are not counted.
  const probe = vi.spyOn(manager, 'docker').mockImplementation(async () => `${output()}\n`);
  const guard = () =>
    guardCdp(manager, key, state).then(
      () => 'passes',
      (error) => error.message,
    );
  return { manager, state, probe, guard };
}

// Two probes mean that nothing was stored: `none` is kept as `silent` for the owner only, so the
// member's third call probes again.
test.each([
  [MEMBER, 'guarded', 'passes', 1],
  [MEMBER, 'open', UNGUARDED_CDP, 1],
  [MEMBER, 'none', 'passes', 2],
  [MEMBER, 'unknown', UNCHECKED_CDP, 2],
  [MEMBER, '', 'passes', 2],
  [OWNER, 'open', 'passes', 1],
  [OWNER, 'none', 'passes', 1],
  [OWNER, 'unknown', 'passes', 2],
])('%s with the answer "%s": %s, after %i probes', async (key, output, result, probes) => {
  const { manager, probe, guard } = await setUp(key, () => output);
  // The first two calls share a probe.
  expect([...(await Promise.all([guard(), guard()])), await guard()]).toEqual([result, result, result]);
  expect(probe).toHaveBeenCalledTimes(probes);
  // A refusal must not stop a computer that a run still uses.
  expect([manager.info(key).status, manager.endings.size]).toEqual(['running', 0]);
});

test('the answer of a container that was replaced meanwhile is not stored', async () => {
  const { state, guard } = await setUp(MEMBER, () => {
    // The port changes while the probe runs, so `probeCdp` returns `stale` before it stores
    // `guarded`.
    state.cdpPort = 1;
    return 'guarded';
  });
  await guard();
  expect(state.cdpGuard).toBeUndefined();
});
