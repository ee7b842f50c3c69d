/**
 * Computer keys, and the names that are derived from them.
 *
 * An agent has one computer per person, one per shared round, and throwaway ones for external runs. Callers first
 * build the computer key here and then derive container, volume and folder names from it, so that two people's
 * computers never share a browser profile, a screen or a work folder.
 */

import type { Computer } from '@norv/shared/records/computer';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import type { ReadScope } from '#prompts/read-scope.ts';
import { DEFAULT_INSTANCE, instancePrefix } from './instance.ts';

/** The suffix in the key of a throwaway computer. Ids contain no dot, so no other key can end like this. */
const OUTSIDE_SUFFIX = '.outside';

/** The folder in the data folder with the run folders of external runs. */
export const OUTSIDE_DIR = 'outside';

/** The label of containers for helper runs. */
export const HELPER_LABEL = 'norv.helper=1';

/** The volumes with the logins of Codex and Grok. All agents of an instance share them. */
const LOGIN_VOLUMES = { codex: 'norv-codex-login', grok: 'norv-grok-login' } as const;

const ROUND_PREFIX = 'round:';

/** The key of a person's computer of an agent. */
export function computerKey(agentId: string, userId: string): string {
  // An id with a dot would give the key of another person's computer.
  if (agentId.includes('.')) throw new Error('Ungültige Agenten-ID');
  return isOwner(userId) ? agentId : `${agentId}.${userId}`;
}

/** The key of an agent's computer in a round with other people. */
export function roundComputerKey(agentId: string, chatId: string): string {
  return computerKey(agentId, ROUND_PREFIX + chatId);
}

export function isOutsideKey(key: string): boolean {
  return key.endsWith(OUTSIDE_SUFFIX);
}

/** The key of the throwaway computer that belongs to this one. */
export function outsideComputerKey(key: string): string {
  return isOutsideKey(key) ? key : key + OUTSIDE_SUFFIX;
}

/** The key of the computer to which a throwaway one belongs. */
export function insideKey(key: string): string {
  return isOutsideKey(key) ? key.slice(0, -OUTSIDE_SUFFIX.length) : key;
}

export function keyAgent(key: string): string {
  const dot = key.indexOf('.');
  return dot < 0 ? key : key.slice(0, dot);
}

/** The holder of a computer: a person's id or a round, with the suffix for throwaway computers. */
export function keyUser(key: string): string {
  const dot = key.indexOf('.');
  return dot < 0 ? OWNER_ID : key.slice(dot + 1);
}

export function isRoundKey(key: string): boolean {
  return keyUser(key).startsWith(ROUND_PREFIX);
}

/** The chat id of the round to which the computer belongs, also for throwaway ones; null for a person's computer. */
export function keyRound(key: string): string | null {
  const user = keyUser(insideKey(key));
  return user.startsWith(ROUND_PREFIX) ? user.slice(ROUND_PREFIX.length) : null;
}

/** Whether this is one of the owner's computers. Throwaway ones do not count. */
export function ownerKey(key: string): boolean {
  return isOwner(keyUser(key));
}

/** The key as a folder name, without colons, because docker separates the parts of a mount with them. */
export function keyFolder(key: string): string {
  return key.replaceAll(':', '-');
}

/** The key of a computer from its state record. */
export function infoKey(computer: Pick<Computer, 'agentId' | 'userId'>): string {
  const { agentId, userId } = computer;
  return userId && !isOwner(userId) ? `${agentId}.${userId}` : agentId;
}

/** Determines which colleagues' work folders a run on this computer may read. */
export function readScope(key: string): ReadScope {
  if (isOutsideKey(key)) return 'outside';
  if (isRoundKey(key)) return 'round';
  return ownerKey(key) ? 'norv' : 'member';
}

/** The key with only those characters that docker allows in names. */
export function clean(key: string): string {
  return key.replace(/[^A-Za-z0-9_.-]/g, '');
}

export function containerName(key: string, instance = DEFAULT_INSTANCE): string {
  return `norv-${instancePrefix(instance)}${clean(key)}`;
}

/** The volume with the browser profile. */
export function volumeName(key: string, instance = DEFAULT_INSTANCE): string {
  return harnessVolume(key, 'profile', instance);
}

/** The volume in which older versions kept the browser profile. */
export function legacyVolumeName(key: string, instance = DEFAULT_INSTANCE): string {
  return harnessVolume(key, 'profil', instance);
}

export function downloadsVolume(key: string, instance = DEFAULT_INSTANCE): string {
  return harnessVolume(key, 'downloads', instance);
}

export function desktopVolume(key: string, instance = DEFAULT_INSTANCE): string {
  return harnessVolume(key, 'desktop', instance);
}

/**
 * The name of a volume that belongs to one computer. Among the harnesses, only Claude has one, for its home folder.
 */
export function harnessVolume(key: string, harness: string, instance = DEFAULT_INSTANCE): string {
  return `norv-${instancePrefix(instance)}${harness}-${clean(key)}`;
}

function loginVolume(harness: keyof typeof LOGIN_VOLUMES, instance = DEFAULT_INSTANCE): string {
  return LOGIN_VOLUMES[harness].replace('norv-', `norv-${instancePrefix(instance)}`);
}

/**
 * The arguments that mount both login volumes. Use them only for the owner's own computers and one-time containers.
 */
export function loginVolumes(instance = DEFAULT_INSTANCE): string[] {
  return [
    '-v',
    `${loginVolume('codex', instance)}:/home/norv/.codex`,
    '-v',
    `${loginVolume('grok', instance)}:/home/norv/.grok`,
  ];
}

/** The volumes that are deleted together with a computer that nobody can use again. */
export function keyVolumes(key: string, instance = DEFAULT_INSTANCE): string[] {
  return [
    volumeName(key, instance),
    harnessVolume(key, 'claude', instance),
    downloadsVolume(key, instance),
    desktopVolume(key, instance),
  ];
}

/** The key of the computer to which a volume belongs. Null for all other volumes. */
export function volumeKey(volume: string, instance = DEFAULT_INSTANCE): string | null {
  const cleanKey = /agt_\w+(?:\..+)?$/.exec(volume)?.[0];
  const key = cleanKey?.replace(`.${clean(ROUND_PREFIX)}chat_`, `.${ROUND_PREFIX}chat_`);
  return key !== undefined && keyVolumes(key, instance).includes(volume) ? key : null;
}
