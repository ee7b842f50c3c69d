/**
 * Moves the browser profile and the files of older installations into the current volumes. Both moves use only
 * docker commands, so that they work on nodes too. If a move fails, the computer keeps running in the old way.
 */

import { errorText } from '@norv/shared/errors';
import { truncate } from '@norv/shared/text';
import { sha256Hex } from '#base/sha256.ts';
import { instancePrefix } from '../instance.ts';
import { clean, desktopVolume, downloadsVolume, legacyVolumeName, ownerKey, volumeName } from '../keys.ts';
import { DOCKER_MS, killContainer } from './docker.ts';
import type { ComputerManager } from './index.ts';
import { DESKTOP_PATH, DOWNLOADS_PATH } from './run-args.ts';

const COPY_MS = 5 * 60_000;

/** A profile that is in use but has no marker only gets the marker. An interrupted copy is deleted and repeated. */
const PROFILE_MOVE_SCRIPT = [
  'set -e',
  'if [ -e /to/.norv-migrated ]; then exit 0; fi',
  'if [ ! -e /to/.norv-migrating ] && [ -n "$(ls -A /to)" ]; then touch /to/.norv-migrated; exit 0; fi',
  'touch /to/.norv-migrating',
  'find /to -mindepth 1 -maxdepth 1 ! -name .norv-migrating -exec rm -rf {} +',
  'cp -a /from/. /to/',
  'touch /to/.norv-migrated',
  'rm -f /to/.norv-migrating',
].join('; ');

const FILE_MOVE_SCRIPT = [
  'set -e',
  `if [ -d ${DOWNLOADS_PATH} ]; then cp -a ${DOWNLOADS_PATH}/. /to/Downloads/; fi`,
  `if [ -d ${DESKTOP_PATH} ]; then cp -a ${DESKTOP_PATH}/. /to/Schreibtisch/; fi`,
  'chown -R norv:norv /to/Downloads /to/Schreibtisch',
].join('; ');

/**
 * Copies a legacy profile volume into the current one, before a container is created. If the copy fails, the key
 * stays in `legacyProfile` and mounts the legacy volume. Throws only if Docker does not say whether there is one.
 */
export async function migrateProfileVolume(manager: ComputerManager, key: string): Promise<void> {
  const { instance, target } = manager;
  manager.legacyProfile.delete(key);
  if (manager.profileMigrated.has(key)) return;

  const from = legacyVolumeName(key, instance);
  const to = volumeName(key, instance);
  if (await hasLegacyVolume(manager, from)) {
    const name = `norv-${instancePrefix(instance)}profile-migration-${clean(key)}`;
    await killContainer(target, name, DOCKER_MS);
    try {
      await runAsRoot(manager, name, manager.image, [`${from}:/from:ro`, `${to}:/to`], PROFILE_MOVE_SCRIPT);
    } catch (error) {
      // After a time-out, the copy may still be running.
      await killContainer(target, name, DOCKER_MS);
      console.warn(
        `[computer] Browser-Profil ${from} ließ sich nicht nach ${to} kopieren (${reasonOf(error)}) — läuft vorerst mit dem alten Volume`,
      );
      manager.legacyProfile.add(key);
      return;
    }
  }
  manager.profileMigrated.add(key);
}

/**
 * Copies downloads and desktop out of an old container's own file system. Returns whether the container may be
 * removed.
 */
export async function migrateFiles(
  manager: ComputerManager,
  key: string,
  container: string,
): Promise<boolean> {
  const { instance, target } = manager;
  const destinations = await manager
    .docker(['inspect', '--format', '{{range .Mounts}}{{.Destination}}\n{{end}}', container])
    .catch(() => null);
  // A container whose mounts are unknown may hold the owner's logins. Only the owner may keep using such a container.
  if (destinations === null) return !ownerKey(key);
  if (destinations.split('\n').includes(DOWNLOADS_PATH)) return true;

  // Use a hash of the key, because docker allows fewer characters in image names than in container names.
  const hash = sha256Hex(`${instance}/${key}`).slice(0, 12);
  const name = `norv-files-migration-${hash}`;
  const snapshot = `${name}:latest`;
  const volumes = [
    `${downloadsVolume(key, instance)}:/to/Downloads`,
    `${desktopVolume(key, instance)}:/to/Schreibtisch`,
  ];
  await killContainer(target, name, DOCKER_MS);
  try {
    await manager.docker(['commit', container, snapshot], COPY_MS);
    await runAsRoot(manager, name, snapshot, volumes, FILE_MOVE_SCRIPT);
    return true;
  } catch (error) {
    await killContainer(target, name, DOCKER_MS);
    console.warn(
      `[computer] Downloads/Schreibtisch von ${container} ließen sich nicht umziehen (${reasonOf(error)}) — alter Container läuft vorerst weiter`,
    );
    return false;
  } finally {
    await manager.docker(['rmi', '-f', snapshot], 60_000).catch(() => {});
  }
}

/**
 * Whether the legacy volume exists. Throws if that is unclear: a new empty profile would later count as used, and the
 * old logins would never be copied.
 */
async function hasLegacyVolume(manager: ComputerManager, volume: string): Promise<boolean> {
  try {
    await manager.docker(['volume', 'inspect', volume]);
    return true;
  } catch (error) {
    if (/no such volume/i.test(errorText(error))) return false;
    throw new Error(
      'Docker antwortet nicht (Browser-Profil ließ sich nicht prüfen) — gleich noch einmal versuchen',
    );
  }
}

function runAsRoot(
  manager: ComputerManager,
  name: string,
  image: string,
  volumes: string[],
  script: string,
): Promise<string> {
  const mounts = volumes.flatMap((volume) => ['-v', volume]);
  return manager.docker(
    ['run', '--rm', '--name', name, '--user', 'root', ...mounts, '--entrypoint', 'sh', image, '-c', script],
    COPY_MS,
  );
}

function reasonOf(error: unknown): string {
  return truncate(errorText(error), 200);
}
