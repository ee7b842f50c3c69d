/** Readable names for entries. A title is given only if the person sees the chat that it comes from. */

import { workParts } from '#services/config/layout.ts';
import { ARTIFACT_ID, ATTACHMENT_ID, splitKeyFolder, TASK_ID, taskInPath, type Viewer } from './viewer.ts';

/**
 * Applies only to paths of a single name, so a folder called `work` inside a project gets no label
 * from here.
 */
const ROOT_LABELS = new Map([
  ['projects', 'Projekte'],
  ['work', 'Agenten'],
  ['members', 'Menschen'],
  ['rounds', 'Runden'],
  ['outside', 'Von außen'],
]);

const AGENT_FOLDER_LABELS = new Map([
  ['tasks', 'Aufträge'],
  ['attachments', 'Anhänge'],
  ['artifacts', 'Artefakte'],
  ['chat', 'Chat'],
]);

/**
 * Tests fixed positions near the roots first, then the form of the last name. Null means no
 * readable name is known or the person may not see its chat, and breadcrumbs then show the name on
 * disk.
 */
export function label(viewer: Viewer, rel: string): string | null {
  const { store } = viewer.engine;
  const names = rel.split('/');
  const [root] = names;
  const name = names.at(-1) ?? '';
  if (names.length === 1) return ROOT_LABELS.get(name) ?? null;
  if (names.length === 2 && root === 'outside') return keyFolderLabel(viewer, name);
  if (names.length === 3 && root === 'outside') return name === 'tasks' ? 'Aufträge' : null;
  if (names.length === 2 && root === 'members') return 'Agenten';
  if (names.length === 2 && root === 'rounds') return chatTitle(viewer, name);

  const work = workParts(rel);
  if (work?.agentId && work.rest.length === 0) return store.agent(work.agentId)?.name ?? null;
  if (work?.agentId && work.rest.length === 1) return AGENT_FOLDER_LABELS.get(name) ?? null;
  if (work?.rest[0] === 'chat' && name.startsWith('chat_')) return chatTitle(viewer, name);
  // Only the last name is tested, so a file inside a run folder does not repeat the task's title.
  if (TASK_ID.test(name)) return viewer.task(name)?.title ?? null;
  if (ARTIFACT_ID.test(name)) {
    const artifact = store.artifact(name);
    return artifact && viewer.seesChat(artifact.chatId) ? artifact.title : null;
  }
  if (ATTACHMENT_ID.test(name)) {
    const attachment = store.attachment(name);
    return attachment && viewer.seesChat(attachment.chatId) ? attachment.name : null;
  }
  // `below` is empty only for a project's own folder: with a project at `a/b`, `projects/a/b` gets
  // its name and `projects/a/b/notes` gets null.
  const project = viewer.projectToPath(rel);
  return project?.below.length === 0 ? (store.project(project.place.id)?.name ?? null) : null;
}

/**
 * Unlike the title, the status also appears on entries deeper in the run folder, because the task
 * id may stand anywhere in the path.
 */
export function taskHint(viewer: Viewer, rel: string): string | null {
  const found = taskInPath(viewer, rel);
  return found && `Auftrag · ${found.task.status}`;
}

function keyFolderLabel(viewer: Viewer, keyFolder: string): string | null {
  const { agentId, roundId } = splitKeyFolder(keyFolder);
  const agent = viewer.engine.store.agent(agentId);
  if (!agent) return null;
  // Stays empty for a folder without a round and for a round that the person may not see, which
  // leaves the agent's name alone.
  const title = roundId && chatTitle(viewer, roundId);
  return title ? `${agent.name} · ${title}` : agent.name;
}

function chatTitle(viewer: Viewer, chatId: string): string | null {
  // The empty object turns a hidden chat into null.
  const { type, topic, title } = (viewer.seesChat(chatId) && viewer.engine.store.chat(chatId)) || {};
  // People have named their rounds. The topic of a round is its first message.
  return (type === 'group' ? title : (topic ?? title)) ?? null;
}
