/** Finds out for whom a run, a computer or a device works. Results are not cached, because ownership can change. */

import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import { type ComputerUseDevice, sortedByUse } from '#services/computer-use/device.ts';
import { computerKey, insideKey, keyRound, keyUser, roundComputerKey } from '#services/computers/keys.ts';
import { NORV_ONLY } from '#services/vault/redact.ts';
import type { Engine } from '../index.ts';

/** The part of the engine that most functions of this file need. */
type WithStore = Pick<Engine, 'store'>;

/** Whether any agent has a shell in a container. */
export function containerShellArmed(engine: Pick<Engine, 'store' | 'computer' | 'claudeLocation'>): boolean {
  if (process.env.NORV_BROWSER_WRITES === 'on' || !engine.computer?.available) return false;
  // Codex and Grok always have a shell, because they run only in containers. Claude has one if it runs there too.
  if (engine.store.hasAgents('claude')) return true;
  return engine.store.hasAgents() && engine.claudeLocation().location === 'container';
}

/** The person's own computers with a running helper. Agents operate the first one. */
export function computerUseDevices(
  engine: Pick<Engine, 'store' | 'computer' | 'localDevice'>,
  userId: string,
): ComputerUseDevice[] {
  // Only the owner may use the Mac that the daemon runs on.
  const local = isOwner(userId) ? engine.localDevice : null;
  const remote = engine.computer?.computerUseDevices((deviceId) => ownsDevice(engine, deviceId, userId));
  return sortedByUse([...(local?.hello.capabilities.helper.running ? [local] : []), ...(remote ?? [])]);
}

export function ownsDevice({ store }: WithStore, deviceId: string, userId: string): boolean {
  return store.deviceUser(deviceId) === userId;
}

export function nodeOwns(engine: WithStore, deviceId: string, key: string): boolean {
  // A shared round's work must not depend on one person's machine, nor lie there.
  return keyRound(key) === null && ownsDevice(engine, deviceId, keyHuman(engine, key));
}

export function keyHuman({ store }: WithStore, key: string): string {
  const round = keyRound(key);
  return round === null ? keyUser(insideKey(key)) : (store.chatOwner(round) ?? OWNER_ID);
}

/** In a shared round no person's own values are masked, because the masks would reveal which texts match them. */
export function maskUserFor({ store }: WithStore, chatId: string): string {
  return store.sharedRound(chatId) ? NORV_ONLY : (store.chatOwner(chatId) ?? NORV_ONLY);
}

export function computerKeyFor(
  { store }: WithStore,
  agentId: string,
  chatId: string | null,
  userId: string,
): string {
  return chatId !== null && store.sharedRound(chatId)
    ? roundComputerKey(agentId, chatId)
    : computerKey(agentId, userId);
}

export function forOwner({ store }: WithStore, chatId: string | null, userId?: string | null): boolean {
  const chatOwner = store.chatOwner(chatId);
  if (chatId !== null && (chatOwner === null || store.sharedRound(chatId))) return false;
  return isOwner(userId ?? chatOwner ?? OWNER_ID);
}
