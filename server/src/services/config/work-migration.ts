import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { basename, join, relative, sep } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { isOwner } from '@norv/shared/team/people';
import { grantTreeSync } from '#base/files/container-access.ts';
import {
  copyTreeSafely,
  type MoveCallbacks,
  moveInside,
  realPath,
  removeSafely,
  statusOf,
} from '#base/safe-fs/index.ts';
import { names } from '#base/safe-fs/open.ts';
import type { Engine } from '#engine/index.ts';
import { keyUser } from '#services/computers/keys.ts';
import { SYNC_DIR } from '#services/node/folders/index.ts';
import { namesIn } from './folders.ts';
import { workParts } from './layout.ts';

/*
 * Moves the work for members and rounds out of the owner's area, where older versions stored it, into their own
 * areas. Runs at every start. The existing folders and the stored paths show what has been moved, so an interrupted
 * run simply continues at the next start.
 */

type WithWork = Pick<Engine, 'store' | 'config' | 'workKey'>;

/** Moves everything in the owner's area that belongs to members or rounds. Returns each move as "old → new". */
export function moveMemberWork(
  engine: WithWork,
  log = (message: string) => console.log(`[norvd] ${message}`),
): string[] {
  const { store, config } = engine;
  const moves: string[] = [];
  const each = (what: string, move: () => void) => {
    try {
      move();
    } catch (error) {
      log(`Läufe je Mensch: ${what} übersprungen (${errorText(error)})`);
    }
  };
  const arrives = (from: string, to: string) => {
    const outcome = arrive(engine, from, to, log);
    if (outcome === 'moved') moves.push(`${from} → ${to}`);
    return outcome !== 'stays';
  };
  /** Returns the new path of a stored file if its folder has been moved, now or earlier. Null otherwise. */
  const follow = (path: string, area: string, key: (agentId: string) => string): string | null => {
    const entry = legacyEntry(engine, path);
    const target = entry?.area === area ? targetOf(engine, key(entry.agentId), area, entry.id) : null;
    return entry && target && arrives(entry.folder, target) ? join(target, ...entry.rest) : null;
  };

  // Start from the folders: nearly all tasks of others have been moved long ago.
  const taskFolders = namesIn(join(config.root, 'work')).flatMap((agentId) =>
    namesIn(join(config.workDir(agentId), 'tasks')),
  );
  const tasks = taskFolders.length > 0 ? store.tasksBeyondOwner(taskFolders) : [];
  for (const { id, agentId, chatId } of tasks) {
    each(`Auftrag ${id}`, () => {
      const from = join(config.workDir(agentId), 'tasks', id);
      if (!statusOf(from)) return;
      const target = targetOf(engine, engine.workKey(agentId, chatId, id), 'tasks', id);
      if (target) arrives(from, target);
    });
  }

  const stock = join(config.root, 'work') + sep;
  store.transaction(() => {
    for (const { id, chatId, path } of store.attachmentsUnder(stock)) {
      each(`Anhang ${id}`, () => {
        const moved = follow(path, 'attachments', (agentId) => engine.workKey(agentId, chatId));
        if (moved) store.setAttachmentPath(id, moved);
      });
    }
    for (const { artifactId, version, path, chatId, taskId } of store.artifactVersionsBeyondOwner(stock)) {
      each(`Artefakt ${artifactId} v${version}`, () => {
        const moved = follow(path, 'artifacts', (agentId) => engine.workKey(agentId, chatId, taskId));
        if (moved) store.setArtifactVersionPath(artifactId, version, moved);
      });
    }
  });

  if (moves.length > 0) {
    log(
      `Läufe je Mensch: ${moves.length} Ordner von Mitgliedern und Runden in ihren eigenen Bereich umgezogen`,
    );
  }
  return moves;
}

/** Moves a folder between two work folders. Returns false if it is no real folder, or like `moveEntry`. */
export function moveWorkFolder(
  engine: Pick<Engine, 'store' | 'config'>,
  from: string,
  to: string,
  callbacks: MoveCallbacks = {},
): boolean {
  const fromAnchor = engine.config.workAnchor(from)?.folder;
  const toAnchor = engine.config.workAnchor(to)?.folder;
  if (!fromAnchor || !toAnchor || !statusOf(from)?.isDirectory()) return false;
  return moveEntry(engine, { path: from, anchor: fromAnchor }, { path: to, anchor: toAnchor }, callbacks);
}

/** A path with the folder above it that no container can replace. */
export interface AnchoredPath {
  path: string;
  anchor: string;
}

/**
 * Moves an entry to an unused place, also to another disk. Returns false if the entry could not be moved, or if
 * something else arrived because a container swapped it meanwhile.
 */
export function moveEntry(
  { store, config }: Pick<Engine, 'store' | 'config'>,
  from: AnchoredPath,
  to: AnchoredPath,
  callbacks: MoveCallbacks = {},
): boolean {
  const result = moveInside(from.path, to.path, from.anchor, to.anchor, config.trashDir(), callbacks);
  if (result.status === 'swapped') {
    store.audit('norv', 'work.move_swapped', from.path, { to: to.path, kept: result.kept });
    console.warn(
      `[norvd] Läufe je Mensch: beim Umzug ${from.path} → ${to.path} kam etwas anderes an (Ordner getauscht) — liegt jetzt in ${result.kept}`,
    );
  }
  if (result.status === 'lost') {
    store.audit('norv', 'work.move_lost', from.path, { to: to.path });
    console.warn(
      `[norvd] Läufe je Mensch: ${from.path} ist beim Umzug nach ${to.path} nicht dort angekommen (Weg getauscht) — bitte prüfen`,
    );
  }
  const isOtherDisk = result.status === 'refused' && result.reason === 'device';
  return result.status === 'moved' || (isOtherDisk && moveToOtherDisk(config, from, to));
}

/**
 * Copies the entry, and removes it once the whole copy is in its place. A kill in between leaves both, and never a part
 * of one alone.
 */
function moveToOtherDisk(config: Engine['config'], from: AnchoredPath, to: AnchoredPath): boolean {
  const parts = names(relative(from.anchor, from.path));
  const name = basename(from.path);
  const isOther = (path: string) => path !== name && !path.startsWith(`${name}/`);
  const parent = join(config.root, SYNC_DIR);
  mkdirSync(parent, { recursive: true, mode: 0o700 });
  const staging = mkdtempSync(join(parent, 'm-'));
  try {
    const dest = join(staging, 'copy');
    copyTreeSafely(realPath(from.anchor), parts.slice(0, -1), isOther, { dest, exact: true });
    grantTreeSync(dest);
    const copy = join(dest, name);
    if (moveInside(copy, to.path, staging, to.anchor, config.trashDir()).status !== 'moved') return false;
  } finally {
    rmSync(staging, { recursive: true, force: true });
  }
  removeSafely(realPath(from.anchor), parts);
  return true;
}

/** `there` means that the folder had been moved before. */
function arrive(
  engine: WithWork,
  from: string,
  to: string,
  log: (message: string) => void,
): 'moved' | 'there' | 'stays' {
  if (statusOf(to)) {
    if (!statusOf(from)) return 'there';
    log(`Läufe je Mensch: ${from} und ${to} gibt es beide — ${from} bleibt, bitte von Hand zusammenführen`);
    return 'stays';
  }
  if (!statusOf(from)) return 'stays';
  if (moveWorkFolder(engine, from, to)) return 'moved';
  log(
    `Läufe je Mensch: ${from} ließ sich nicht nach ${to} umziehen (Verknüpfung auf dem Weg?) — bleibt, wo er ist`,
  );
  return 'stays';
}

/** The new place of a folder; null if it belongs to the owner and stays. */
function targetOf({ config }: WithWork, key: string, area: string, id: string): string | null {
  return isOwner(keyUser(key)) ? null : join(config.keyWorkDir(key), area, id);
}

/** Splits a stored path of the form `work/<agent>/<area>/<id>/…`. */
function legacyEntry({ config }: WithWork, path: string) {
  const parts = workParts(relative(config.root, path).split(sep).join('/'));
  const [area, id, ...rest] = parts?.rest ?? [];
  if (parts?.area !== 'work' || !parts.agentId || !area || !id) return null;
  return { agentId: parts.agentId, area, id, rest, folder: join(config.workDir(parts.agentId), area, id) };
}
