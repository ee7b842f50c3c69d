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
  /** The person whose vault values are masked in the quoted titles, as `store.maskUser` returns it. */
  maskFor: string;
}

/** Returns the heading of a chunk: the agent, the origin and the day. */
export function heading({ store }: Pick<MemoryEngine, 'store'>, parts: HeadingParts): string {
  const { agentId, projectId, kind, time, maskFor } = parts;
  const project = projectId && store.projectName(projectId);
  return [
    kind && KIND_TEXT[kind],
    agentId && store.agent(agentId)?.name,
    project && `Projekt „${project}“`,
    placeOf(parts, (title, max) => shorten(store.mask(title, maskFor), max)),
    formatDateDe(time),
  ]
    .filter(Boolean)
    .join(' · ');
}

/** Removes the quoted title of a chat, a round, a task or an artifact from a heading. */
export function withoutTitle(heading: string): string {
  return heading.replace(/(?:^| · )(?:Chat|Runde|Auftrag|Artefakt) „.*“/, '');
}

/** `quote` masks a title before it shortens it, because a part of a vault value can't be recognised any more. */
function placeOf(
  { task, artifact, chat }: HeadingParts,
  quote: (title: string, max: number) => string,
): string | null {
  if (task !== undefined) return `Auftrag „${quote(task, 60)}“`;
  if (artifact !== undefined) return `Artefakt „${quote(artifact, 60)}“`;
  if (chat?.type === 'group') return `Runde „${quote(chat.title, 40)}“`;
  return chat?.topic ? `Chat „${quote(chat.topic, 40)}“` : null;
}
