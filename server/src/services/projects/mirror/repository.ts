/**
 * Copies the device's `.git` into the mirror, so that agents can read the history and the current branch. Nothing that
 * they do there goes back, and no credentials come along. What they have put aside stays for a while (`agent-refs.ts`).
 */

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { Slices } from '#base/async/slices.ts';
import { grantTree } from '#base/files/container-access.ts';
import { git } from '#base/git/run.ts';
import { REBASE } from '#base/git/unfinished.ts';
import {
  foldName,
  mkdirSafely,
  moveIntoSafely,
  readDirSafely,
  removeSafely,
  rmdirSafely,
  statusOf,
  unlinkSafely,
} from '#base/safe-fs/index.ts';
import { chunks, type ManifestEntry, sameEntry, TRANSFER_MAX_BYTES } from '#services/node/folders/index.ts';
import { safeRel } from '#services/node/project-folders/mirror-files.ts';
import { stripUserInformation } from '#services/node/project-folders/remote.ts';
import type { FolderRequests } from '#services/node/project-folders/types.ts';
import { isAgentsWork, keepAgentRefs } from './agent-refs.ts';
import { isPlainFile, unpackStaged } from './transfer.ts';

const GIT_DIR = '.git';

/** Git recognises no repository without these folders, and empty ones are in no manifest. */
const NEEDED_FOLDERS = [['objects'], ['refs', 'heads'], ['refs', 'tags']];

/** With one of these folders, even an empty one, git believes that a rebase or a cherry-pick is still open. */
const OPERATION_FOLDERS = [...REBASE, 'sequencer'];

interface Places {
  node: FolderRequests;
  /** The project's folder on the device. */
  folder: string;
  mirror: string;
  staging: string;
}

export interface PulledRepository {
  /** Whether the mirror has everything that the device's repository has. */
  isComplete: boolean;
  /** The refs under which an agent's stashes and branches were kept. */
  setAside: string[];
}

/** Updates the mirror's repository from the device's. After a failure the remaining files are still updated. */
export async function pullRepository({ node, folder, mirror, staging }: Places): Promise<PulledRepository> {
  const listed = await node.gitManifest(folder);
  const slices = new Slices();
  const remote = new Map<string, ManifestEntry>();
  for (const path in listed) {
    const entry = listed[path];
    if (entry && safeRel(path)) remote.set(path, entry);
    await slices.pause();
  }
  if (remote.size === 0) return { isComplete: true, setAside: [] };

  const local = await listRepository(mirror);
  const setAside = await keepAgentRefs(mirror, remote, local);
  const inGit = (path: string) => [GIT_DIR, ...path.split('/')];
  let isComplete = true;
  // Remove wrong entries before adding new files, because a link may exist where a folder of theirs belongs.
  for (const [path, entry] of local) {
    const isWrong = entry === null || (!remote.has(path) && !isAgentsWork(path, entry));
    if (isWrong && !unlinkSafely(mirror, inGit(path))) isComplete = false;
    await slices.pause();
  }
  for (const name of OPERATION_FOLDERS) rmdirSafely(mirror, inGit(name));

  const wanted: string[] = [];
  for (const [path, entry] of remote) {
    await slices.pause();
    if (path.endsWith('.lock') || sameEntry(entry, local.get(path) ?? undefined)) continue;
    if (entry[0] > TRANSFER_MAX_BYTES) isComplete = false;
    else wanted.push(path);
  }
  for (const chunk of chunks(wanted, (path) => remote.get(path)?.[0] ?? 0)) {
    const archive = await node.gitPack(folder, chunk);
    await unpackStaged(staging, 'g-', archive, async (staged) => {
      const files = chunk.filter((path) => isPlainFile(staged, path));
      for (const path of files) await removeCredentials(join(staged, path), path);
      await grantTree(staged);
      for (const path of files) {
        const move = () => moveIntoSafely(join(staged, path), mirror, inGit(path));
        // If the move fails, remove what is in the way, such as a folder that an agent created, and try once more.
        if (!move() && !(removeSafely(mirror, inGit(path)) && move())) isComplete = false;
        await slices.pause();
      }
    });
  }
  for (const names of NEEDED_FOLDERS) {
    if (!mkdirSafely(mirror, [GIT_DIR, ...names])) isComplete = false;
  }
  return { isComplete, setAside };
}

/**
 * Keeps the agents' stashes and branches while the device is away. Returns their refs. Whatever has changed in the
 * mirror's repository since its last update is the agents'.
 */
export async function setAsideSince(mirror: string, lastUpdate: string): Promise<string[]> {
  const local = await listRepository(mirror);
  const isOld = (entry: ManifestEntry | null) => entry !== null && entry[1] * 1000 < Date.parse(lastUpdate);
  const updated = new Map([...local].filter(([, entry]) => isOld(entry)));
  return await keepAgentRefs(mirror, updated, local);
}

/**
 * Returns an empty repository with which git applies the ignore rules of the mirror's files. Needed for a device folder
 * whose `.git` is only a file that refers to a repository elsewhere, because that repository is not mirrored.
 */
export function rulesRepository(home: string): string {
  const folder = join(home, 'rules.git');
  if (!statusOf(join(folder, 'HEAD'))) {
    for (const name of ['objects', 'refs']) mkdirSync(join(folder, name), { recursive: true });
    writeFileSync(join(folder, 'HEAD'), 'ref: refs/heads/main\n');
  }
  return folder;
}

/**
 * Removes each `.gitignore` in the mirror that is neither a file nor a folder. Git waits forever for the text of a pipe.
 * Returns the paths.
 */
export async function removeBlockedRules(mirror: string): Promise<string[]> {
  const removed: string[] = [];
  const slices = new Slices();
  const folders: string[][] = [[]];
  for (let folder = folders.pop(); folder; folder = folders.pop()) {
    for (const { name, kind } of readDirSafely(mirror, folder) ?? []) {
      const names = [...folder, name];
      if (kind === 'dir') {
        if (name !== GIT_DIR) folders.push(names);
      } else if (kind !== 'file' && foldName(name) === '.gitignore' && unlinkSafely(mirror, names)) {
        removed.push(names.join('/'));
      }
    }
    await slices.pause();
  }
  return removed;
}

/**
 * Lists the entries of the mirror's `.git`. The value is null for links and other special files, which only an agent
 * can have created.
 */
async function listRepository(mirror: string): Promise<Map<string, ManifestEntry | null>> {
  const found = new Map<string, ManifestEntry | null>();
  if (statusOf(join(mirror, GIT_DIR))?.isDirectory() === false) unlinkSafely(mirror, [GIT_DIR]);
  const slices = new Slices();
  const folders: string[][] = [[]];
  for (let folder = folders.pop(); folder; folder = folders.pop()) {
    for (const entry of readDirSafely(mirror, [GIT_DIR, ...folder]) ?? []) {
      const names = [...folder, entry.name];
      if (entry.kind === 'dir') folders.push(names);
      else
        found.set(
          names.join('/'),
          entry.kind === 'file' ? [entry.size, Math.floor(entry.mtimeMs / 1000)] : null,
        );
    }
    await slices.pause();
  }
  return found;
}

/**
 * Removes user names, passwords and tokens from a fetched file of `.git`. A changed file differs from the device's, so it
 * is fetched again by every sync.
 */
async function removeCredentials(file: string, path: string): Promise<void> {
  const isLog = /(^|\/)logs\//.test(path) || basename(path) === 'FETCH_HEAD';
  const isConfig = /^config(\.worktree)?$/.test(basename(path));
  if (!isLog && !isConfig) return;
  // Read one character per byte, so that all other bytes stay unchanged.
  const text = readFileSync(file, 'latin1');
  const cleaned = isLog ? stripUserInformation(text) : await cleanConfig(file, text);
  if (cleaned !== text) writeFileSync(file, cleaned, 'latin1');
}

async function cleanConfig(file: string, text: string): Promise<string> {
  // A branch may be called "config", and a file without a section has no settings.
  if (!text.includes('[') || !/@|extraheader|credential/i.test(text)) return text;
  let listed: string;
  try {
    const args = ['config', '--file', file, '--null', '--list'];
    listed = await git({ folder: dirname(file) }, { args, encoding: 'latin1' });
  } catch {
    // Git cannot read this file either, so nothing is lost by emptying it.
    return '';
  }
  const settings = listed.split('\0').filter(Boolean);
  const kept = settings.filter((setting) => !isCredential(setting)).map(stripUserInformation);
  const isClean = kept.join('\0') === settings.join('\0') && stripUserInformation(text) === text;
  // Write the whole file again, because comments may contain credentials as well.
  return isClean ? text : kept.map(settingText).join('');
}

function isCredential(setting: string): boolean {
  const [key = ''] = setting.split('\n', 1);
  return key.startsWith('credential.') || key.endsWith('.extraheader');
}

/**
 * Converts one setting from the form in which git lists it (`section.subsection.name`, a line break and the value) to
 * that of the file.
 */
function settingText(setting: string): string {
  const end = setting.indexOf('\n');
  const key = end < 0 ? setting : setting.slice(0, end);
  const [first, last] = [key.indexOf('.'), key.lastIndexOf('.')];
  const subsection = first === last ? '' : ` "${escaped(key.slice(first + 1, last))}"`;
  const value = end < 0 ? '' : ` = "${escaped(setting.slice(end + 1))}"`;
  return `[${key.slice(0, first)}${subsection}]\n\t${key.slice(last + 1)}${value}\n`;
}

function escaped(text: string): string {
  return text.replace(/[\\"]/g, '\\$&').replaceAll('\n', '\\n').replaceAll('\t', '\\t');
}
