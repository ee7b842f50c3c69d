/**
 * Builds the `docker run` command of a computer. The same settings must always give the same arguments, because a
 * hash of them shows whether a container is outdated.
 */

import { createHash } from 'node:crypto';
import { cut } from '@norv/shared/text';
import { hostGatewayArgs } from '../host-gateway.ts';
import { INSTANCE_LABEL } from '../instance.ts';
import {
  containerName,
  desktopVolume,
  downloadsVolume,
  harnessVolume,
  isOutsideKey,
  legacyVolumeName,
  loginVolumes,
  ownerKey,
  volumeName,
} from '../keys.ts';
import { downloadsFolder } from '../visible-folders.ts';
import type { ComputerManager } from './index.ts';
import { bindMounts, partsLabel } from './mounts.ts';
import type { AgentIdentity } from './types.ts';

/** The variable that holds a container's secret. */
export const VNC_SECRET_ENV = 'NORV_VNC_SECRET';

/** The container ports of the live view and of the browser's remote control. */
export const VNC_PORT = 6080;
export const CDP_PORT = 9223;

export const KEY_LABEL = 'norv.agent';
export const CONFIG_LABEL = 'norv.config';

/** The folder in which older images save downloads. Newer ones move them to `downloadsFolder` at each start. */
export const DOWNLOADS_PATH = '/home/norv/Downloads';
export const DESKTOP_PATH = '/home/norv/Schreibtisch';

const THEME_TEXT_MAX = 60;

/** The complete command. The secret's variable has no value here: docker takes it from its own environment. */
export function runCommand(manager: ComputerManager, key: string, args: string[]): string[] {
  const labels = [
    `${KEY_LABEL}=${key}`,
    `${CONFIG_LABEL}=${configHash(manager.image, args)}`,
    `${INSTANCE_LABEL}=${manager.instance}`,
  ];
  return [
    ...['run', '-d', '-e', VNC_SECRET_ENV, '--name', containerName(key, manager.instance)],
    ...labels.flatMap((label) => ['--label', label]),
    ...args,
    manager.image,
  ];
}

/** The arguments that define the key's computer: all except name, labels, secret and image. */
export function runArgs(manager: ComputerManager, key: string): string[] {
  const { cfg, instance } = manager;
  const parts = partsLabel(manager, key);
  const downloads = downloadsFolder(manager, key);
  const profile = manager.legacyProfile.has(key) ? legacyVolumeName : volumeName;
  const volumes = [
    `${profile(key, instance)}:/home/norv/profile`,
    `${harnessVolume(key, 'claude', instance)}:/home/norv/.claude`,
    `${downloadsVolume(key, instance)}:${DOWNLOADS_PATH}`,
    `${desktopVolume(key, instance)}:${DESKTOP_PATH}`,
  ];
  return [
    ...[VNC_PORT, CDP_PORT].flatMap((port) => ['-p', `127.0.0.1::${port}`]),
    ...volumes.flatMap((volume) => ['-v', volume]),
    ...(ownerKey(key) ? loginVolumes(instance) : []),
    ...bindMounts(manager, key).flatMap((mount) => ['-v', mount]),
    ...(parts ? ['--label', parts] : []),
    ...(downloads ? ['-e', `NORV_DOWNLOADS=${downloads}`] : []),
    ...hostGatewayArgs(cfg.hostGateway),
    ...identityEnv(cfg.identity?.(key) ?? null),
    ...['--shm-size=1g', '--memory=2g', '--cpus=2', '--restart=no'],
    ...(cfg.extraArgs ?? []),
    // The browser has no sandbox, and most renderer exploits need its script compiler. The flag comes last, so that
    // the extra arguments cannot undo it.
    ...(isOutsideKey(key) ? ['-e', 'CHROMIUM_FLAGS=--js-flags=--jitless'] : []),
  ];
}

/** The hash in a container's `norv.config` label. A container with another hash is outdated. */
export function configHash(image: string, args: string[]): string {
  return createHash('sha256').update(image).update(JSON.stringify(args)).digest('hex').slice(0, 12);
}

/** The configuration hash that a container of the key would get now. */
export function currentHash(manager: ComputerManager, key: string): string {
  return configHash(manager.image, runArgs(manager, key));
}

/** The variables from which the image builds the desktop theme. */
export function identityEnv(identity: AgentIdentity | null): string[] {
  if (!identity) return [];
  const role = themeText(identity.role ?? '');
  const color = identity.color?.toLowerCase() ?? '';
  return [
    ...['-e', `NORV_AGENT_NAME=${themeText(identity.name)}`],
    ...(role ? ['-e', `NORV_AGENT_ROLE=${role}`] : []),
    ...(/^#[0-9a-f]{6}$/.test(color) ? ['-e', `NORV_AGENT_COLOR=${color}`] : []),
  ];
}

/** Removes control characters, which would break the wallpaper, and NUL, which no argument can contain. */
function themeText(text: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are the characters to remove
  return cut(text.replace(/[\x00-\x1f\x7f]+/g, ' ').trim(), THEME_TEXT_MAX);
}
