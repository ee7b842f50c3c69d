/**
 * Removes the containers and volumes that an earlier pairing left in this machine's docker.
 *
 * The guard relies on containers mounting only certain folders of one data folder. Containers that were created for an
 * earlier data folder may mount others, and could replace a part of the path to a mounted folder with a link.
 */

import { fields, parseJson } from '@norv/shared/json';
import { cut } from '@norv/shared/text';
import {
  MOUNTS_FORMAT,
  mirrorReach,
  mirrorRoot,
  mountSources,
  NORV_NAME,
  VOLUME_FORMAT,
  volumeBindDevice,
} from '../guard/index.ts';
import { type NodeDocker, REMOVE_MS } from './docker.ts';
import type { Log } from './log.ts';

const LABELS_FORMAT = '{{json .Config.Labels}}';

/** Returns the folder that a volume mounts, or null for an ordinary volume. */
type VolumeFolder = (volume: string) => Promise<string | null>;

/** Thrown if docker does not answer, or if its answer is incomplete. */
class Unverifiable extends Error {}

interface Search {
  docker: NodeDocker;
  /** The node's mirror folder. */
  mirror: string;
  log: Log;
  isStopped(): boolean;
}

/**
 * Removes the system's containers that can reach the mirror folder, and its volumes that mount a folder. Containers of
 * other programs are kept, because a hub cannot have created them. Returns false if the check was incomplete.
 */
export async function removeMirrorContainers(search: Search): Promise<boolean> {
  const { docker, mirror, isStopped } = search;
  const ask = async (...args: string[]): Promise<string | null> => {
    if (isStopped()) throw new Unverifiable();
    const answer = await docker.ask(args);
    if (answer.state === 'failed' || isStopped()) throw new Unverifiable();
    return answer.state === 'ok' ? answer.out : null;
  };
  const lines = async (...args: string[]) =>
    ((await ask(...args)) ?? '').split('\n').flatMap((line) => line.trim() || []);

  const folders = new Map<string, string | null>();
  const folderOf: VolumeFolder = async (volume) => {
    const known = folders.get(volume);
    if (known !== undefined) return known;
    const options = await ask('volume', 'inspect', '--format', VOLUME_FORMAT, volume);
    const folder = options === null ? null : volumeBindDevice(options);
    if (folder === undefined) throw new Unverifiable();
    folders.set(volume, folder);
    return folder;
  };

  try {
    const containers = await lines('ps', '-a', '--format', '{{.ID}} {{.Names}}');
    mirrorRoot(mirror);
    const reaches = mirrorReach(mirror);
    for (const line of containers) {
      const [id = '', name = ''] = line.split(' ');
      const facts = await ask('inspect', '--format', `${MOUNTS_FORMAT}\t${LABELS_FORMAT}`, id);
      if (facts !== null) await judge(search, { id, name, facts }, folderOf, reaches);
    }
    for (const volume of await lines('volume', 'ls', '--format', '{{.Name}}')) {
      if (NORV_NAME.test(volume)) await removeIfFolder(search, volume, await folderOf(volume));
    }
    return true;
  } catch {
    return false;
  }
}

async function judge(
  { docker, log }: Search,
  { id, name, facts }: { id: string; name: string; facts: string },
  folderOf: VolumeFolder,
  reaches: (folder: string) => boolean,
): Promise<void> {
  const [mounts = '', labels] = facts.split('\t');
  const sources = mountSources(mounts);
  const isOurs = NORV_NAME.test(name) || Object.keys(fields(parseJson(labels))).some(isNorvLabel);
  if (!isOurs) {
    if (sources?.binds.some(reaches)) {
      log(`${cut(name, 200)} reicht an den Spiegel heran, gehört aber nicht zu Norvd — bleibt`);
    }
    return;
  }
  if (!sources) throw new Unverifiable();
  let isReaching = sources.binds.some(reaches);
  for (const volume of sources.volumes) {
    const folder = await folderOf(volume);
    // A system volume must never mount a folder, wherever that folder is.
    if (folder !== null && (NORV_NAME.test(volume) || reaches(folder))) isReaching = true;
  }
  if (!isReaching) return;
  await remove(docker, ['rm', '-f', id]);
  log(
    `${cut(name, 200)} reichte an den Spiegel heran und stammt von vor dem neuen Datenordner — entfernt (Volumes bleiben)`,
  );
}

async function removeIfFolder({ docker, log }: Search, volume: string, folder: string | null): Promise<void> {
  if (folder === null) return;
  await remove(docker, ['volume', 'rm', volume]);
  log(
    `Volume ${volume} hängte einen Ordner ein (${cut(folder, 200)}) und stammt von vor dem Update — entfernt (der Ordner bleibt)`,
  );
}

async function remove(docker: NodeDocker, args: string[]): Promise<void> {
  if ((await docker.ask(args, REMOVE_MS)).state === 'failed') throw new Unverifiable();
}

function isNorvLabel(name: string): boolean {
  return name.startsWith('norv.');
}
