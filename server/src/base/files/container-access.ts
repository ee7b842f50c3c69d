/**
 * Gives the containers' user write access to mounted folders, through POSIX ACLs.
 *
 * On Linux the daemon usually runs as another user than the agents in their containers, who could then write nowhere.
 * A default entry on each root makes everything that is created below it inherit the access. No grant ever fails its
 * caller: problems go to the log.
 */

import { execFile, spawn, spawnSync } from 'node:child_process';
import { closeSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { resolve, sep } from 'node:path';
import { errorCode, errorText } from '@norv/shared/errors';
import { cut } from '@norv/shared/text';
import { childEnv } from '../processes/child-env.ts';
import { anchoredCopy, openDirSafely, openFileSafely } from '../safe-fs/index.ts';

/** The user as which agents work inside their containers. */
export const CONTAINER_UID = 1000;

type Log = (line: string) => void;

const PASS_LIMITS = { timeout: 10 * 60_000, maxBuffer: 1024 * 1024 };
/** The number of files per setfacl call. Each file is an open descriptor in the setfacl process. */
const HANDLES_PER_CALL = 200;

const FILES_NOT_GRANTED = 'Schreibrechte für vom Mac geholte Dateien nicht gesetzt: ';

/**
 * The running or completed setfacl pass of each root folder. A pass is not repeated before the next start, even if it
 * failed.
 */
const granted = new Map<string, Promise<void>>();
let missingTool = false;

/** Whether the containers' user needs grants. On a Mac, the container runtime reconciles file owners itself. */
export function needsContainerAccess(
  platform: NodeJS.Platform = process.platform,
  uid = process.getuid?.(),
): boolean {
  return platform === 'linux' && uid !== undefined && uid !== CONTAINER_UID;
}

/** The mode for files with run tokens. With 0600 the ACL mask would be empty and shut out the containers' user. */
export function privateFileMode(): number {
  return needsContainerAccess() ? 0o660 : 0o600;
}

/** `-P` keeps setfacl from following links, which an agent could point anywhere. */
export function setfaclArgs(folders: string[], uid = CONTAINER_UID): string[] {
  return ['-R', '-P', '-m', folderAcl(uid), '--', ...folders];
}

/** Grants folders recursively and creates missing ones. A folder in a known root only waits for that root's pass. */
export async function grantContainerAccess(folders: string[], log: Log = warn): Promise<void> {
  if (!canGrant()) return;
  const passes: Promise<void>[] = [];
  const fresh: string[] = [];
  for (const folder of new Set(folders.map((given) => resolve(given)))) {
    const known = [...granted].find(([root]) => folder === root || folder.startsWith(root + sep));
    if (known) passes.push(known[1]);
    else fresh.push(folder);
  }
  if (fresh.length > 0) {
    const pass = runSetfacl(fresh, log);
    for (const folder of fresh) granted.set(folder, pass);
    passes.push(pass);
  }
  await Promise.all(passes);
}

/** Grants a tree that is about to be moved into a root. A move keeps the old ACLs, so call this first. */
export async function grantTree(folder: string, log: Log = warn): Promise<void> {
  if (canGrant()) await runSetfacl([resolve(folder)], log);
}

/** Like `grantTree`, but blocks the event loop. For callers that must not yield between a copy and its move. */
export function grantTreeSync(folder: string, log: Log = warn): void {
  if (!canGrant()) return;
  try {
    const { error, status, stderr } = spawnSync('setfacl', setfaclArgs([resolve(folder)]), {
      ...PASS_LIMITS,
      env: childEnv(),
      encoding: 'utf8',
      stdio: ['ignore', 'ignore', 'pipe'],
    });
    if (error || status !== 0) reportPass(error ?? `setfacl: Exit ${status}`, stderr ?? '', log);
  } catch (error) {
    reportPass(error, '', log);
  }
}

/**
 * Grants single files below `root`, and the folders on their way. An agent may be writing there at the same time,
 * so setfacl gets open handles instead of paths. Anything that is not a regular file is skipped.
 */
export async function grantFiles(root: string, rels: Iterable<string>, log: Log = warn): Promise<void> {
  if (!anchoredCopy) return;
  try {
    for (const [folder, names] of filesByFolder(rels)) {
      if (!canGrant()) return;
      await grantInFolder(root, folder, [...names], log);
    }
  } catch (error) {
    log(FILES_NOT_GRANTED + errorText(error));
  }
}

async function runSetfacl(folders: string[], log: Log): Promise<void> {
  await Promise.allSettled(folders.map((folder) => mkdir(folder, { recursive: true })));
  await new Promise<void>((done) => {
    execFile('setfacl', setfaclArgs(folders), { ...PASS_LIMITS, env: childEnv() }, (error, _, stderr) => {
      if (error) reportPass(error, stderr, log);
      done();
    });
  }).catch((error) => reportPass(error, '', log));
}

/** The file names by their folder, with every folder on the way. Parents come before their children. */
function filesByFolder(rels: Iterable<string>): Map<string, Set<string>> {
  const folders = new Map<string, Set<string>>();
  for (const rel of rels) {
    const parts = rel.split('/').filter((part) => part !== '');
    if (parts.includes('.') || parts.includes('..')) continue;
    for (const [depth, name] of parts.entries()) {
      const folder = parts.slice(0, depth).join('/');
      const names = folders.get(folder) ?? new Set();
      folders.set(folder, names);
      if (depth === parts.length - 1) names.add(name);
    }
  }
  return folders;
}

async function grantInFolder(root: string, folder: string, names: string[], log: Log): Promise<void> {
  let handle: number;
  try {
    handle = openDirSafely(root, folder === '' ? [] : folder.split('/'));
  } catch {
    // The folder has vanished, or there is a link in its path.
    return;
  }
  try {
    if (folder !== '') await setfaclOnHandles(folderAcl(CONTAINER_UID), [handle], log);
    // Files are opened per call, so that a large folder cannot use up the daemon's descriptors.
    for (let from = 0; from < names.length; from += HANDLES_PER_CALL) {
      const files = names
        .slice(from, from + HANDLES_PER_CALL)
        .map((name) => openFileSafely(handle, name))
        .filter((file) => file !== null);
      await setfaclOnHandles(`u:${CONTAINER_UID}:rwX`, files, log);
      for (const file of files) closeSync(file);
    }
  } finally {
    closeSync(handle);
  }
}

/** Runs without `-P`: setfacl has to follow the descriptor's link, which leads to exactly the opened object. */
async function setfaclOnHandles(acl: string, handles: number[], log: Log): Promise<void> {
  if (handles.length === 0) return;
  const paths = handles.map((_, index) => `/proc/self/fd/${index + 3}`);
  let stderr = '';
  try {
    const exitCode = await new Promise((done, fail) => {
      const child = spawn('setfacl', ['-m', acl, '--', ...paths], {
        env: childEnv(),
        stdio: ['ignore', 'ignore', 'pipe', ...handles],
      });
      child.on('error', fail).on('close', done);
      child.stderr?.on('data', (chunk) => {
        stderr += chunk;
      });
    });
    if (exitCode === 0) return;
    log(`Schreibrechte für vom Mac geholte Dateien unvollständig: ${lastLines(stderr, 1)}`);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') toolMissing(log);
    else log(FILES_NOT_GRANTED + errorText(error));
  }
}

function reportPass(error: unknown, stderr: string, log: Log): void {
  if (errorCode(error) === 'ENOENT') {
    toolMissing(log);
    return;
  }
  const reason = lastLines(stderr.trim() || errorText(error), 2);
  log(`Schreibrechte für den Agent-Container unvollständig: ${reason}`);
}

function toolMissing(log: Log): void {
  if (missingTool) return;
  missingTool = true;
  log(
    'setfacl fehlt (Paket „acl“) — Agenten können in ihren Arbeitsordnern nicht schreiben. Abhilfe: apt-get install acl, norvd neu starten.',
  );
}

function canGrant(): boolean {
  return needsContainerAccess() && !missingTool;
}

/** The ACL of a folder: one entry for what exists, and a default entry that everything created later inherits. */
function folderAcl(uid: number): string {
  return `u:${uid}:rwX,d:u:${uid}:rwX`;
}

function lastLines(text: string, count: number): string {
  return cut(text.trim().split('\n').slice(-count).join(' '), 300);
}

function warn(line: string): void {
  console.warn(`[norvd] ${line}`);
}
