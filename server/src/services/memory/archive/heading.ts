import type { Chat } from '@norv/shared/records/chat';
import type { MemoryEntryKind } from '@norv/shared/records/memory';
import { formatDateDe, shorten } from '../text.ts';
import type { MemoryEngine } from '../types.ts';

/** The German word of each kind of fact, for headings and memory lines. */
export const KIND_TEXT: Record<MemoryEntryKind, string> = {
  fact: 'Fakt',
  preference: 'Vorliebe',
  decision: 'Entscheidung',
  event: 'Ereignis',
  commitment: 'Zusage',
  person: 'Person',
  lesson: 'Gelernt',
};

export interface HeadingParts {
  agentId?: string | null;
  projectId?: string | null;
  chat?: Pick<Chat, 'type' | 'title' | 'topic'> | null;
  /** The titles of the task and the artifact from which the chunk comes. */
  task?: string;
  artifact?: string;
  kind?: MemoryEntryKind;
  time: string;
}

/** Returns the heading of a chunk: the agent, the origin and the day. */
export function heading({ store }: Pick<MemoryEngine, 'store'>, parts: HeadingParts): string {
  const { agentId, projectId, kind, time } = parts;
  const project = projectId && store.projectName(projectId);
  return [
    kind && KIND_TEXT[kind],
    agentId && store.agent(agentId)?.name,
    project && `Projekt „${project}“`,
    placeOf(parts),
    formatDateDe(time),
  ]
    .filter(Boolean)
    .join(' · ');
}

function placeOf({ task, artifact, chat }: HeadingParts): string | null {
  if (task !== undefined) return `Auftrag „${shorten(task, 60)}“`;
  if (artifact !== undefined) return `Artefakt „${shorten(artifact, 60)}“`;
  if (chat?.type === 'group') return `Runde „${shorten(chat.title, 40)}“`;
  return chat?.topic ? `Chat „${shorten(chat.topic, 40)}“` : null;
}
