/** Whole tasks that operate their person's own computer, on a running daemon with a connected helper. */

import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { pauseAt, toolStep } from '../fakes/steps.ts';
import { startMacTask, startOnMac } from './own-mac.ts';

test('a task gets level and app by card, clicks, and asks again before it sends', async () => {
  const { daemon, helper, results } = await startOnMac();
  helper.stopBefore({ title: 'Drückt „Senden“ in Mail', effect: 'communicate' });
  // The call brings its own _allowedApps and _confirmed. The checks below show that neither gets
  // through: the helper sees only "Mail", the app approved by card, and no confirmation in the
  // first call.
  const click = { app: 'Mail', id: 'e7', _allowedApps: ['*'], _confirmed: 'guessed' };
  const task = await startMacTask(
    daemon,
    { computerUse: 'see' },
    toolStep('mcp__computer_use__click', click),
  );
  // The elements are awaited from left to right, so each card is approved before the next is
  // expected, and the titles are in the order of asking: level, app, sending.
  const titles = [await task.approve(), await task.approve(), await task.approve()].map(({ title }) => title);
  expect(titles).toEqual([
    'Ada braucht Stufe „Bedienen“ auf deinem Rechner',
    'Ada möchte die App „Mail“ bedienen',
    'Drückt „Senden“ in Mail',
  ]);
  await vi.waitFor(() => expect(results()).toEqual(['erledigt']));
  const [first, second] = helper.calls;
  expect(first?.args).toMatchObject({ id: 'e7', _agent: 'Ada', _allowedApps: ['Mail'] });
  expect(first?.args._agentAvatar).toMatch(/^data:image\/webp/);
  expect(first?.args).not.toHaveProperty('_confirmed');
  // The helper stopped the first call, and the approved third card leads to a second one. Its
  // confirmation has 36 characters of hex digits and hyphens, which "guessed" can't match.
  expect(second?.args._confirmed).toMatch(/^[0-9a-f-]{36}$/);
  await vi.waitFor(() => expect(helper.controls.at(-1)).toMatch(/^end run_/));
  // Two calls reached the helper, but the run ends its control once. The wait above comes first
  // because the end may arrive after the result.
  expect(helper.controls.filter((control) => control.startsWith('end'))).toHaveLength(1);
});

test('a task waits for a locked computer, and a level that was switched off meanwhile keeps it from the helper', async () => {
  const { daemon, helper, results, scratch, setLocked, status } = await startOnMac();
  await setLocked(true);
  const pause = pauseAt(join(scratch, 'hold'));
  const shell = '#tool mcp__computer_use__shell {"command":"ls","cwd":"~/Norv"}';
  const access = { computerUse: 'full', computerUseDirs: ['~/Norv'], computerUseAutonomy: 'independent' };
  const task = await startMacTask(daemon, access, shell, pause.step, shell);
  const waits = `wartet auf deinen Rechner: ${(await status()).device} ist gesperrt`;
  await task.step(waits);
  helper.state({ locked: false });
  await vi.waitFor(() => expect(results()).toEqual(['erledigt']), 1000);

  // The computer has to be locked again before the pause is released, or the second shell step
  // would go straight to the helper.
  await setLocked(true);
  pause.release();
  await task.step(waits);
  // The level is taken away while the step still waits, and only then is the computer unlocked.
  // The step must therefore check the level again after its wait: it is refused, and the helper's
  // count stays at one call.
  await daemon.api('PATCH', `/api/agents/${task.agent.id}`, { computerUse: 'off' });
  helper.state({ locked: false });
  const refused = 'Nicht freigegeben: Stufe „Voll“ auf deinem Rechner.';
  await vi.waitFor(() => expect(results()).toEqual(['erledigt', refused]));
  expect(helper.calls).toHaveLength(1);
});
