/** Answers whether a person's machine is there, for everything that needs it: runs, project folders and texts. */

import { lentMachines } from '#services/node/lent-machines.ts';
import type { Engine } from '../index.ts';
import { nodeOwns } from './ownership.ts';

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

/**
 * The machine of the key's person that runs agents' computers, connected or not. Null if there is none, or none any
 * more: then nothing can wait for it, and the agents work on the server.
 */
export function lentMachine(engine: Pick<Engine, 'store'>, key: string): string | null {
  return lentMachines(engine.store).find((id) => nodeOwns(engine, id, key)) ?? null;
}
