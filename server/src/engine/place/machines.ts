/**
 * Answers whether a person's machine is there, for everything that needs it (runs, project folders and texts), and
 * whether a run has to wait for the machine with its files.
 */

import { existsSync } from 'node:fs';
import type { Agent } from '@norv/shared/records/agent';
import { stateFile } from '#services/node/hub/sync/state.ts';
import { UNKNOWN_MACHINE } from '#services/node/last-machines.ts';
import { lentMachines, runsComputers } from '#services/node/lent-machines.ts';
import type { Engine } from '../index.ts';
import { nodeOwns } from './ownership.ts';
import { usesMainRuntime } from './work.ts';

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
 * The id of the machine for which the agent's next run has to wait, because its files are there. Null if it can start.
 * `last` is the machine of the last run on the same work.
 */
export function awaitedMachine(
  engine: Pick<Engine, 'computer' | 'runtime' | 'store'>,
  { location, harness }: Pick<Agent, 'location' | 'harness'>,
  key: string,
  last: string | null,
): string | null {
  const { computer } = engine;
  if (!computer || location === 'server') return null;
  const isKnown = last !== null && nodeOwns(engine, last, key);
  const canBeAny = location === 'mac' || last === UNKNOWN_MACHINE;
  if (!isKnown && !canBeAny) return null;
  const machine = isKnown ? last : (computer.neededNode(key, last) ?? lentMachine(engine, key));
  if (machine === null) return null;
  const node = computer.node(machine);
  if (!node || !runsComputers(node)) return machine;
  // Claude's runs stay on the server while the program on the machine is too old for them.
  if (!node.hello.modelCalls && usesMainRuntime(engine, harness)) return null;
  // Another run or a person may be using the agent's computer elsewhere.
  return computer.nextNode(key, machine)?.deviceId === machine ? null : machine;
}

/**
 * The machine of the key's person that runs agents' computers, connected or not. Null if there is none, or none any
 * more: then nothing can wait for it, and the agents work on the server.
 */
function lentMachine(engine: Pick<Engine, 'store'>, key: string): string | null {
  return lentMachinesFor(engine, key)[0] ?? null;
}

/** The names of the person's machines on which the key's agent has worked, and that cannot be reached now. */
export function unreachableMachines(
  engine: Pick<Engine, 'computer' | 'config' | 'daemonOptions' | 'projects' | 'store'>,
  key: string,
): string[] {
  const { computer, config, daemonOptions, projects } = engine;
  const isLeft = (id: string) => {
    const node = computer?.node(id);
    const hasWorked = existsSync(stateFile(daemonOptions.dataDir, id, config.keyWorkDir(key)));
    return hasWorked && !(node && runsComputers(node));
  };
  return lentMachinesFor(engine, key)
    .filter(isLeft)
    .map((id) => projects.deviceName(id));
}

function lentMachinesFor(engine: Pick<Engine, 'store'>, key: string): string[] {
  return lentMachines(engine.store).filter((id) => nodeOwns(engine, id, key));
}
