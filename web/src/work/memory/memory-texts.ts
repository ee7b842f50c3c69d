import { thousands } from '@norv/shared/format';
import { plainText } from '@norv/shared/messages/plain-text';
import type { MemoryHit, MemoryStatus } from '@norv/shared/records/memory';
import { counted } from '../../widgets/format.ts';

/** A status text such as "12 Fakten · 3.400 Stücke · heute 2 neu gemerkt". */
export function statusText(status: MemoryStatus | undefined): string {
  if (!status) return 'Was deine Norvds über Chats, Aufträge und Artefakte hinweg wissen';
  const { facts, chunks, factsToday } = status;
  return [
    counted(facts, 'Fakt', 'Fakten'),
    chunks === 1 ? '1 Stück' : `${thousands(chunks)} Stücke`,
    factsToday > 0 && `heute ${factsToday} neu gemerkt`,
  ]
    .filter(Boolean)
    .join(' · ');
}

/**
 * Returns the text of a hit for people: without Markdown, and with the names of a task's files instead of their paths,
 * which lead into the task's folder.
 */
export function hitText({ sourceType, text }: Pick<MemoryHit, 'sourceType' | 'text'>): string {
  const readable = sourceType === 'task' ? text.replace(/^Dateien: .*$/m, withFileNames) : text;
  return plainText(readable);
}

function withFileNames(line: string): string {
  const paths = line.slice('Dateien: '.length).split(', ');
  return `Dateien: ${paths.map((path) => path.slice(path.lastIndexOf('/') + 1)).join(', ')}`;
}
