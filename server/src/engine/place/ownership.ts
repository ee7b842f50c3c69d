/** For whom runs, computers and devices count. Read anew at each question, since all of it may change. */

import { isOwner, OWNER_ID } from '@norv/shared/people';
import { type ComputerUseDevice, currentDevice } from '#services/computer-use/device.ts';
import { computerKey, insideKey, keyRound, keyUser, roundComputerKey } from '#services/computers/keys.ts';
import { NORV_ONLY } from '#services/vault/redact.ts';
import type { Engine } from '../index.ts';

/** What most of this file needs. */
type WithStore = Pick<Engine, 'store'>;

export function computerUseArmed({ store }: WithStore): boolean {
  return store.ownerComputerUseArmed() || store.memberComputerUseArmed();
}

export function containerShellArmed(engine: Pick<Engine, 'store' | 'computer' | 'claudeLocation'>): boolean {
  if (process.env.NORV_BROWSER_WRITES === 'on' || !engine.computer?.available) return false;
  // Codex and Grok always have a shell in their container, Claude has one whenever it runs there.
  if (engine.store.hasAgents('claude')) return true;
  return engine.store.hasAgents() && engine.claudeLocation().location === 'container';
}

export function computerUseDevice(
  engine: Pick<Engine, 'store' | 'computer' | 'localDevice'>,
  userId: string,
): ComputerUseDevice | null {
  // The daemon's own Mac is the owner's alone.
  const local = isOwner(userId) ? engine.localDevice : null;
  return currentDevice(
    local,
    () => engine.computer?.computerUseDevice((deviceId) => ownsDevice(engine, deviceId, userId)) ?? null,
  );
}

export function ownsDevice({ store }: WithStore, deviceId: string, userId: string): boolean {
  return store.deviceUser(deviceId) === userId;
}

export function nodeOwns(engine: WithStore, deviceId: string, key: string): boolean {
  return ownsDevice(engine, deviceId, keyHuman(engine, key));
}

/** A round's computer counts for the round's owner, a throwaway one for whom it stands beside. */
export function keyHuman({ store }: WithStore, key: string): string {
  const round = keyRound(key);
  return round === null ? keyUser(insideKey(key)) : (store.chatOwner(round) ?? OWNER_ID);
}

/** Where several people read along, nobody's own values are masked: that would tell whether they were met. */
export function maskUserFor({ store }: WithStore, chatId: string): string {
  return store.sharedRound(chatId) ? NORV_ONLY : (store.chatOwner(chatId) ?? NORV_ONLY);
}

/** In a shared round it is the round's own computer, whoever the run is for. */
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

/** An unknown chat is never taken for the owner's. */
export function forOwner({ store }: WithStore, chatId: string | null, userId?: string | null): boolean {
  const chatOwner = store.chatOwner(chatId);
  if (chatId !== null && (chatOwner === null || store.sharedRound(chatId))) return false;
  return isOwner(userId ?? chatOwner ?? OWNER_ID);
}
