/** Carries out a planned move of a task. Everything up to the commits happens without waiting. */

import type { CardOf } from '@norv/shared/records/cards';
import type { TaskMoveFile } from '@norv/shared/records/task';
import { HttpError } from '#base/http-error.ts';
import { inParent } from '#base/safe-fs/entries.ts';
import { closing, folderAccess } from '#base/safe-fs/handles.ts';
import { readAll, realPath } from '#base/safe-fs/index.ts';
import { valueStatement } from '#db/statements.ts';
import type { CardChange } from '#db/store/projects.ts';
import { emitTask } from '#services/tasks/status.ts';
import type { Projects } from '../index.ts';
import { MOVE_COPY_MAX, type TaskMovePlan } from '../types.ts';
import { cardPath, fold, pathOf } from './entries.ts';
import { type Names, StagedMove } from './staged-move.ts';

/**
 * Files are staged first, then the store reassigns the task inside `move.commit`, then memory and
 * clients learn of it, and last both projects get their commits. `stored` runs directly after the
 * store update, within the same callback. The returned commit is the target project's and may be
 * null.
 */
export async function moveTask(
  projects: Projects,
  { taskId, fromId, toId, files }: TaskMovePlan,
  author: string,
  stored?: () => void,
): Promise<{ commit: string | null }> {
  const { engine } = projects;
  const { store } = engine;
  const task = store.task(taskId);
  if (!task) throw new HttpError(404, 'Auftrag nicht gefunden');
  const source = projects.mustProject(fromId);
  const target = projects.mustProject(toId);
  // The plan's file paths are relative to their project. A project at `a/b` with the file `x/y.md`
  // gives the entry `['a', 'b', 'x', 'y.md']`.
  const [from, to] = [source.path.split('/'), target.path.split('/')];

  const cards = StagedMove.run(projects, 'task', taskId, target.name, (move) => {
    for (const file of files) {
      const [old, arrival] = [from.concat(file.from.split('/')), to.concat(file.to.split('/'))];
      const what = `„${file.from}“`;
      if (file.copy) {
        const content = read(projects, old);
        // An empty file yields an empty buffer, which is truthy, so it is still copied. Only null
        // from `read` ends the move here.
        if (!content) return move.refuse(`${what} ließ sich nicht ohne Verknüpfung lesen`);
        move.create(
          arrival,
          content,
          `„${file.to}“ ließ sich in „${target.name}“ nicht ohne Verknüpfung anlegen`,
        );
      } else {
        move.move(old, arrival, 'file', what);
      }
    }
    // The cards are looked up by the source project, so this has to run before the store assigns
    // the task to the target.
    const changes = renamedCards(projects, taskId, fromId, files);
    return move.commit(() => {
      store.moveTaskToProject(taskId, toId, changes);
      stored?.();
      return changes;
    });
  });

  engine.memory.moveTask(taskId, toId);
  emitTask(engine, taskId);
  // The messages are read from the store again, so this must follow the commit, or clients would
  // get the old paths.
  emitCards(projects, cards);
  const sql = 'SELECT id FROM artifacts WHERE task_id = ?';
  emitArtifacts(projects, valueStatement<string>(store.db, sql).all(taskId));
  for (const id of [fromId, toId]) engine.emitProject(id);

  // Copied files stay in the source, so its commit names only the moved ones. With `a.md` moved
  // and `b.md` copied, the source commits `a.md` and the target commits both.
  const moved = files.filter(({ copy }) => !copy).map((file) => file.from);
  const arrived = files.map((file) => file.to);
  // All agents can read the repositories, so the page adds the title for those who may see it.
  const note = `\n\nAuftrag ${taskId}`;
  const [, commit] = await Promise.all([
    projects.commit(fromId, author, `„${taskId}“ nach „${target.name}“ verschoben${note}`, moved),
    projects.commit(toId, author, `„${taskId}“ aus „${source.name}“ übernommen${note}`, arrived),
  ]);
  return { commit };
}

/**
 * Returns the card with the paths that `newPath` returns, or null if none changes. A file name on the card that equals
 * the old path changes as well.
 */
export function withNewPaths(
  card: CardOf<'result'>,
  newPath: (path: Names) => string | null,
): CardOf<'result'> | null {
  let isChanged = false;
  const files = card.files.map((file) => {
    const path = cardPath(pathOf(file));
    const next = path && newPath(path);
    // An unchanged path returns the same file object and leaves `isChanged` alone, so a card
    // without a real change is not stored or announced.
    if (!next || next === file.path) return file;
    isChanged = true;
    return { ...file, path: next, ...(file.name === file.path && { name: next }) };
  });
  return isChanged ? { ...card, files } : null;
}

export function emitCards({ engine }: Projects, cards: readonly CardChange[]): void {
  for (const { messageId } of cards) {
    const message = engine.store.message(messageId);
    if (message) engine.emit({ type: 'message.updated', message });
  }
}

/** Announces artifacts after a move, except for deleted ones, which no client shows. */
export function emitArtifacts({ engine }: Projects, ids: readonly string[]): void {
  for (const id of ids) {
    const artifact = engine.store.artifactDeleted(id) ? null : engine.store.artifact(id);
    if (artifact) engine.emit({ type: 'artifact.updated', artifact });
  }
}

function renamedCards(
  { engine: { store } }: Projects,
  taskId: string,
  projectId: string,
  files: readonly TaskMoveFile[],
): CardChange[] {
  // Keys pass through the same `fold` as the lookup below, and both must stay alike for a card's
  // path to match. A file that goes from `a.md` to `a.md` is left out, while `a.md` to `a-2.md`
  // gets an entry.
  const renamed = new Map(
    files.filter(({ from, to }) => from !== to).map(({ from, to }) => [fold(from.split('/')), to]),
  );
  if (renamed.size === 0) return [];
  return store.resultCardsInProjects([projectId]).flatMap(({ messageId, taskId: owner }) => {
    // The query covers the whole project, so cards of other tasks are dropped before their message
    // is loaded.
    const card = owner === taskId ? store.message(messageId)?.card : null;
    if (card?.type !== 'result') return [];
    const changed = withNewPaths(card, (path) => renamed.get(fold(path)) ?? null);
    return changed ? [{ messageId, card: changed }] : [];
  });
}

/** Reads a regular file without following links. Null for anything else, and for a file that is too large to copy. */
function read({ root }: Projects, entry: Names): Buffer | null {
  try {
    // Type and size are checked before `open` is called, so neither a folder nor an oversized file
    // is opened.
    const content = inParent(realPath(root), entry, false, folderAccess, (folder, name) =>
      folder.entry(name, ({ status, open }) =>
        status.isFile() && status.size <= MOVE_COPY_MAX
          ? closing(open(), (file) => readAll(file, Number(status.size)))
          : null,
      ),
    );
    return content ?? null;
  } catch {
    // A missing file and a failed read both end as null, which `moveTask` turns into a refusal.
    return null;
  }
}
