/** Answers whether a person's machine is there, for everything that needs it: runs, project folders and texts. */

import type { Engine } from '../index.ts';

/**
 * - `there`: connected now.
 * - `away`: asleep, switched off or without a line. Work that needs the machine waits, and goes on by itself.
 * - `gone`: revoked, or its person was removed. It never comes back under this id, so nothing may wait for it, and no
 *   text may promise its return.
 */
export type MachineState = 'there' | 'away' | 'gone';

export function machineState(
  { computer, store }: Pick<Engine, 'computer' | 'store'>,
  deviceId: string,
): MachineState {
  const node = computer?.node(deviceId);
  if (node && !node.closed) return 'there';
  return store.deviceUser(deviceId) === null ? 'gone' : 'away';
}
