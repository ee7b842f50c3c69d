import type { ArchivedProject } from '@norv/shared/api/projects';
import { OWNER_ID } from '@norv/shared/team/people';
import { attempt } from '#db/attempt.ts';
import type { Engine } from '../index.ts';
import { endingWith, lossesByPerson, NOTHING, tellOfLosses } from './losses.ts';

/**
 * Archives a project and the projects below it. Their chats and tasks remain usable, but no longer belong to a project.
 * People other than `by`, who has asked for it, read in their conversation with the CEO which of their routines rest.
 */
export async function archiveProject(
  engine: Pick<
    Engine,
    'store' | 'emit' | 'emitMessage' | 'live' | 'projects' | 'push' | 'mirror' | 'tasks' | 'waiting'
  >,
  projectId: string,
  by = OWNER_ID,
): Promise<ArchivedProject> {
  const { store, live, projects, mirror, tasks, waiting } = engine;
  const deviceId = store.project(projectId)?.deviceId;
  if (deviceId) await mirror.beforeArchive(projectId);
  const name = store.project(projectId)?.name;
  const archived = await projects.archive(projectId);
  if (deviceId) {
    mirror.projectArchived(projectId);
    mirror.refreshWatch(deviceId);
  }
  for (const chat of store.chatsInProject(archived.projectIds, null)) {
    engine.emit({ type: 'chat.updated', chat });
  }
  tellOfRestingRoutines(engine, `Das Projekt „${name}“ wurde archiviert.`, archived.projectIds, by);
  // Only people start work for its pages from now on.
  const isHere = (artifactId: string) =>
    archived.projectIds.includes(store.artifact(artifactId)?.projectId ?? '');
  const orders = waiting.of({ cause: 'trigger' }).filter(({ ref }) => isHere(ref));
  const lost = lossesByPerson(engine, { ...NOTHING, waiting: orders });
  waiting.drop(orders);
  // The question before the click doesn't know of them, so everybody is told.
  attempt('Verlorenes melden', () =>
    tellOfLosses(engine, `Das Projekt „${name}“ wurde archiviert.`, '', { lost }),
  );
  live.pendingFirings.dropAll(isHere);
  // The device's connection starts only tasks of projects that are not archived.
  for (const { id, projectId: folderOf } of store.waitingTasks('folder')) {
    if (!folderOf || !archived.projectIds.includes(folderOf)) continue;
    const text = 'Das Projekt ist archiviert. Leg mit dem Auftrag ohne seinen Ordner los.';
    tasks.start(id, text, { onlyIfWaitingFor: 'folder' });
  }
  return archived;
}

function tellOfRestingRoutines(
  engine: Pick<Engine, 'store' | 'emitMessage' | 'push' | 'waiting'>,
  what: string,
  projectIds: readonly string[],
  by: string,
): void {
  const chatIds = engine.store.chatsInProject(projectIds, null).map(({ id }) => id);
  // Promises are kept in the agent's main chat.
  const { routines } = endingWith(engine, { chatIds });
  const lost = lossesByPerson(engine, { ...NOTHING, routines });
  attempt('Ruhende Routinen melden', () => tellOfLosses(engine, what, by, { lost, isForAWhile: true }));
}
