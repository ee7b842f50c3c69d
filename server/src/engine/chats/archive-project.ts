import type { ArchivedProject } from '@norv/shared/api/projects';
import type { Engine } from '../index.ts';

/**
 * Archives a project and the projects below it. Their chats and tasks remain usable, but no longer belong to a project.
 */
export async function archiveProject(
  engine: Pick<Engine, 'store' | 'emit' | 'live' | 'projects' | 'mirror' | 'tasks' | 'waiting'>,
  projectId: string,
): Promise<ArchivedProject> {
  const { store, live, projects, mirror, tasks, waiting } = engine;
  const deviceId = store.project(projectId)?.deviceId;
  if (deviceId) await mirror.beforeArchive(projectId);
  const archived = await projects.archive(projectId);
  if (deviceId) {
    mirror.projectArchived(projectId);
    mirror.refreshWatch(deviceId);
  }
  for (const chat of store.chatsInProject(archived.projectIds, null)) {
    engine.emit({ type: 'chat.updated', chat });
  }
  // Only people start work for its pages from now on.
  const isHere = (artifactId: string) =>
    archived.projectIds.includes(store.artifact(artifactId)?.projectId ?? '');
  waiting.drop(waiting.of({ cause: 'trigger' }).filter(({ ref }) => isHere(ref)));
  live.pendingFirings.dropAll(isHere);
  // The device's connection starts only tasks of projects that are not archived.
  for (const { id, projectId: folderOf } of store.waitingTasks('folder')) {
    if (!folderOf || !archived.projectIds.includes(folderOf)) continue;
    const text = 'Das Projekt ist archiviert. Leg mit dem Auftrag ohne seinen Ordner los.';
    tasks.start(id, text, { onlyIfWaitingFor: 'folder' });
  }
  return archived;
}
