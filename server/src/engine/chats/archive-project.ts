import type { ArchivedProject } from '@norv/shared/api/projects';
import { OWNER_ID } from '@norv/shared/team/people';
import { attempt } from '#db/attempt.ts';
import { userLabel } from '#services/people/profile.ts';
import type { Engine } from '../index.ts';
import {
  lossesByPerson,
  partingFromProjects,
  tellOfLosses,
  unreadByPerson,
  withoutSecrets,
} from './losses.ts';

/**
 * Archives a project and the projects below it. Their chats and tasks remain usable, but no longer belong to a project.
 * `by` has asked for it. All other people with chats there read in their conversation with the CEO who it was, which of
 * their routines rest, and the messages that they have not read.
 */
export async function archiveProject(
  engine: Pick<
    Engine,
    | 'store'
    | 'emit'
    | 'emitMessage'
    | 'live'
    | 'memory'
    | 'projects'
    | 'push'
    | 'mirror'
    | 'now'
    | 'starting'
    | 'tasks'
    | 'waiting'
  >,
  projectId: string,
  by = OWNER_ID,
): Promise<ArchivedProject> {
  const { store, projects, mirror, tasks, waiting } = engine;
  const deviceId = store.project(projectId)?.deviceId;
  if (deviceId) await mirror.beforeArchive(projectId);
  const name = store.project(projectId)?.name;
  const archived = await projects.archive(projectId);
  if (deviceId) {
    mirror.projectArchived(projectId);
    mirror.refreshWatch(deviceId);
  }
  const chats = store.chatsInProject(archived.projectIds, null);
  for (const chat of chats) engine.emit({ type: 'chat.updated', chat });
  const { ends, pauses } = partingFromProjects(engine, archived.projectIds);
  waiting.drop(ends.waiting);
  attempt('Verlorenes melden', () => {
    const what = `${userLabel(store, by)} hat das Projekt „${name}“ archiviert.`;
    // Rounds with unread messages stay in the lists of chats, so people still find them there.
    const hidden = chats.filter(({ type }) => type === 'direct').map(({ id }) => id);
    const unread = unreadByPerson(engine, hidden);
    const lost = lossesByPerson(engine, withoutSecrets(engine, pauses));
    const ended = lossesByPerson(engine, withoutSecrets(engine, ends));
    const people = chats.flatMap(({ userId = OWNER_ID }) => (ended.has(userId) ? [] : userId));
    tellOfLosses(engine, what, by, { lost, unread, people, isForAWhile: true });
    tellOfLosses(engine, what, by, { lost: ended });
  });
  // The device's connection starts only tasks of projects that are not archived.
  for (const { id, projectId: folderOf } of store.waitingTasks('folder')) {
    if (!folderOf || !archived.projectIds.includes(folderOf)) continue;
    const text = 'Das Projekt ist archiviert. Leg mit dem Auftrag ohne seinen Ordner los.';
    tasks.start(id, text, { onlyIfWaitingFor: 'folder' });
  }
  return archived;
}
