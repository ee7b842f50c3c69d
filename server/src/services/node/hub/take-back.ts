/**
 * Deletes on a machine what the hub has sent it, once the machine no longer works for the hub: its pairing was revoked,
 * its person was removed, or the person disconnects it.
 *
 * The last sync of a folder has stored which of its files both sides have (`sync/state.ts`). Only those are deleted, and
 * only if they are unchanged, so nothing disappears that exists on the machine alone.
 */

import { readdirSync, renameSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { OWNER_ID } from '@norv/shared/team/people';
import type { Engine } from '#engine/index.ts';
import { computerKey, roundComputerKey } from '#services/computers/keys.ts';
import { moveLastMachines } from '../last-machines.ts';
import { CLOSE_ENDED } from '../messages.ts';
import type { NodeConnection } from './connection.ts';
import { fetchLeftFiles, moveLeftRuns } from './run-files.ts';
import { removeFromNode } from './sync/index.ts';
import { stateFile } from './sync/state.ts';

type TakeBackEngine = Pick<Engine, 'config' | 'daemonOptions' | 'devices' | 'projects' | 'store'>;

/** A machine that refuses is asked again after this time. */
const RETRY_MS = 10 * 60_000;
const refusedAt = new Map<string, number>();

/** Whether a machine whose pairing has ended should connect once more, to be cleaned up. */
export function mustTakeBack(engine: TakeBackEngine, deviceId: string): boolean {
  const isRefused = Math.abs(Date.now() - (refusedAt.get(deviceId) ?? 0)) < RETRY_MS;
  return !isRefused && sentFolders(engine, deviceId).length > 0;
}

/**
 * Deletes the files and closes the connection. What agents have written there last is fetched before, but not from a
 * machine that was revoked: it may no longer change anything here. A machine that leaves by itself is revoked at the
 * end, so that nothing waits for its return.
 */
export async function takeBack(
  engine: TakeBackEngine,
  node: NodeConnection,
  isRevoked: boolean,
): Promise<void> {
  const { name } = node.hello;
  try {
    if (!isRevoked) await fetchLeftFiles(engine, node);
    for (const folder of sentFolders(engine, node.deviceId)) await removeFromNode(node, folder);
    if (engine.devices.device(node.deviceId)) engine.devices.revoked(node.deviceId);
    console.log(`[norvd] ${name} gehört nicht mehr dazu und hat gelöscht, was von hier kam`);
    node.close(CLOSE_ENDED, 'Die Kopplung ist beendet.');
  } catch (error) {
    refusedAt.set(node.deviceId, Date.now());
    console.warn(`[norvd] Dateien auf ${name} nicht gelöscht: ${errorText(error)}`);
    node.close();
  }
}

/**
 * Call when a machine was paired again under another device id. It still has the files of the earlier pairing, and those
 * that changed there since must not be overwritten.
 */
export function machineReplaced(engine: TakeBackEngine, formerId: string, deviceId: string): void {
  const { daemonOptions, store } = engine;
  for (const folder of sentFolders(engine, formerId)) {
    const [from, to] = [formerId, deviceId].map((id) => stateFile(daemonOptions.dataDir, id, folder));
    if (from && to) renameSync(from, to);
  }
  moveLeftRuns(store, formerId, deviceId);
  moveLastMachines(store, formerId, deviceId);
}

/** The folders of which the machine has files. */
function sentFolders(engine: TakeBackEngine, deviceId: string): string[] {
  const { config, daemonOptions, devices, projects, store } = engine;
  const person = devices.device(deviceId)?.userId || OWNER_ID;
  const fileOf = (folder: string) => stateFile(daemonOptions.dataDir, deviceId, folder);
  const known = new Set(filesIn(dirname(fileOf(''))));
  if (known.size === 0) return [];
  const { agentIds, roundIds } = store.computerOwners();
  // Up to version 0.40, rounds had computers on people's machines, too.
  const keys = agentIds.flatMap((agentId) => [
    computerKey(agentId, person),
    ...roundIds.map((roundId) => roundComputerKey(agentId, roundId)),
  ]);
  return [projects.root, ...keys.map((key) => config.keyWorkDir(key))].filter((folder) =>
    known.has(basename(fileOf(folder))),
  );
}

function filesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
