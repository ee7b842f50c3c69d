import { helperOutdated, helperOutdatedText } from '@norv/shared/computer-use/capabilities';
import type { ComputerUseDevice } from './device.ts';
import type { ComputerUseRun } from './run.ts';

/** The longest time until the next check. Usually the device reports a change earlier, but an event may get lost. */
const SLICE_MS = 5000;

type Obstacle = { kind: 'offline' | 'helper' | 'outdated' } | { kind: 'waits'; text: string };

/**
 * Waits while the computer is locked or paused, and shows the reason as the task's state. Returns null when the
 * computer can be used, or otherwise the error for the agent.
 */
export async function waitForDevice(
  machine: { readonly device: ComputerUseDevice },
  run: Pick<ComputerUseRun, 'waiting' | 'waitMs'>,
  signal: AbortSignal,
): Promise<string | null> {
  let obstacle = obstacleOf(machine.device);
  if (!obstacle) return null;
  if (obstacle.kind !== 'waits') return refusal(machine.device, obstacle);

  const deadline = Date.now() + run.waitMs;
  let shown = '';
  // A machine that is offline may come back, so wait for it. An outdated helper will not be replaced by itself.
  while (obstacle && obstacle.kind !== 'outdated' && !signal.aborted && Date.now() < deadline) {
    if (obstacle.kind === 'waits' && obstacle.text !== shown) {
      shown = obstacle.text;
      run.waiting(shown);
    }
    await change(machine.device, signal, Math.min(SLICE_MS, deadline - Date.now()));
    obstacle = obstacleOf(machine.device);
  }
  if (shown) run.waiting(null);
  if (signal.aborted) return 'Lauf wurde gestoppt.';
  return obstacle && refusal(machine.device, obstacle);
}

function obstacleOf({ closed, hello }: ComputerUseDevice): Obstacle | null {
  const { helper, locked, paused, pausedReason } = hello.capabilities;
  if (closed) return { kind: 'offline' };
  if (!helper.running) return { kind: 'helper' };
  if (helperOutdated(hello.capabilities)) return { kind: 'outdated' };
  if (locked) return { kind: 'waits', text: `wartet auf deinen Rechner: ${hello.name} ist gesperrt` };
  if (!paused) return null;
  const reason = pausedReason ? ` (${pausedReason})` : '';
  return {
    kind: 'waits',
    text: `wartet auf deinen Rechner: pausiert${reason} — weiter in Norvd (Profil oder Chat)`,
  };
}

function refusal({ hello: { name } }: ComputerUseDevice, { kind }: Obstacle): string {
  switch (kind) {
    case 'offline':
      return `${name} ist nicht mehr verbunden.`;
    case 'helper':
      return `Der Norvd-Helfer läuft auf ${name} gerade nicht.`;
    case 'outdated':
      return helperOutdatedText(name);
    case 'waits':
      return `${name} ist weiter gesperrt oder pausiert. Frag nach, ob du weitermachen sollst.`;
  }
}

/** Resolves when the device reports a change, the run is stopped, or the time is over. */
function change(device: ComputerUseDevice, signal: AbortSignal, ms: number): Promise<void> {
  return new Promise((resolve) => {
    const done = () => {
      clearTimeout(timer);
      device.off('capabilities', done);
      device.off('closed', done);
      signal.removeEventListener('abort', done);
      resolve();
    };
    const timer = setTimeout(done, ms);
    device.on('capabilities', done);
    device.on('closed', done);
    signal.addEventListener('abort', done);
  });
}
