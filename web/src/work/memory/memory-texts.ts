import { thousands } from '@norv/shared/format';
import { plainText } from '@norv/shared/messages/plain-text';
import type { MemoryEntry, MemoryHit, MemoryStatus } from '@norv/shared/records/memory';
import { readableDescription } from '@norv/shared/tasks';
import { isUserId } from '@norv/shared/team/people';
import { counted, ofAgent } from '@norv/shared/text';
import { STAYS_IN_CHATS, STAYS_IN_HISTORY } from '../../cards/setting/setting-texts.ts';
import type { MemoryFilter } from './memory-filters.tsx';

/** A status text such as "12 Fakten · 3.400 Stücke · heute 2 neu gemerkt". */
export function statusText(status: MemoryStatus | undefined): string {
  if (!status) return 'Was deine Agenten über Chats, Aufträge und Artefakte hinweg wissen';
  const { facts, chunks, factsToday } = status;
  return [
    counted(facts, 'Fakt', 'Fakten'),
    chunks === 1 ? '1 Stück' : `${thousands(chunks)} Stücke`,
    factsToday > 0 && `heute ${factsToday} neu gemerkt`,
  ]
    .filter(Boolean)
    .join(' · ');
}

interface EmptyText {
  title: string;
  text: string;
}

/** The texts for an empty list of facts. With a filter, there may be others. */
export function noFactsText({ agentId, kind, from }: MemoryFilter): EmptyText {
  if (agentId || kind || from) return { title: 'Nichts gefunden', text: 'Kein Fakt passt zu diesem Filter.' };
  return {
    title: 'Noch keine Fakten',
    text: 'Nach Gesprächen hält Norvd fest, was dauerhaft wichtig ist — Vorlieben, Entscheidungen, Ergebnisse. Suchen kannst du oben schon jetzt in allen Chats, Aufträgen und Artefakten.',
  };
}

/** The texts for a search without results. */
export function noHitsText({ area, agentId, kind, from }: MemoryFilter): EmptyText {
  const isFiltered = area !== 'all' || agentId || kind || from;
  return {
    title: 'Nichts gefunden',
    text: isFiltered
      ? 'Nichts passt zu Suche und Filter. Ohne Filter findest du vielleicht mehr.'
      : 'Weder in Fakten noch in Chats, Aufträgen oder Artefakten. Von Dateien kennt die Suche höchstens die Namen, von Live-Seiten nicht die Einträge. Mails, die du freigegeben hast, stehen unter Einstellungen › Protokoll.',
  };
}

/** The names of what a fact refers to, as far as the page knows them. */
export interface FactNames {
  agent?: string | undefined;
  project?: string | undefined;
  round?: string | null | undefined;
}

/** Says where a fact holds and who reads it. Without a person or a round as its owner, that is everybody. */
export function scopeText(
  { scope, userId }: Pick<MemoryEntry, 'scope' | 'userId'>,
  { agent, project = '', round }: FactNames,
): string {
  const inProject = scope === 'project' && `Projekt ${project}`.trim();
  if (!userId) {
    return inProject || (scope === 'agent' && agent ? `Gedächtnis ${ofAgent(agent)}, für alle` : 'Gemeinsam');
  }
  const readers = isUserId(userId) ? 'nur für dich' : round ? `für die Runde „${round}“` : 'für eine Runde';
  return [inProject || (scope === 'agent' && `nur ${agent ?? 'Agent'}`), readers].filter(Boolean).join(' · ');
}

/**
 * The question before a fact is deleted. The memory files of agents and the shared one are versioned, and whoever sees an
 * agent can read its history. The data folder also versions the file from which lost facts return.
 */
export function forgetText({
  text,
  scope,
  userId,
  promoted,
}: Pick<MemoryEntry, 'text' | 'scope' | 'userId' | 'promoted'>): string {
  const isVersioned = promoted !== null && (scope === 'agent' || !userId);
  const shown = isVersioned ? ` ${STAYS_IN_HISTORY}` : '';
  return `„${text}“ wird gelöscht.${shown} ${STAYS_IN_CHATS} In Backups und im Git-Verlauf des Datenordners bleibt er auch. Die öffnet nur, wer den Rechner verwaltet.`;
}

/**
 * Returns the text of a hit for people: without Markdown and, for a task, without the notes for its agent and the folders
 * of its files. The archive keeps the whole text, because deleted pieces are recognised by its hash.
 */
export function hitText({ sourceType, text }: Pick<MemoryHit, 'sourceType' | 'text'>): string {
  if (sourceType !== 'task') return plainText(text);
  const readable = readableDescription(text).replace(/\n{3,}/g, '\n\n');
  return plainText(readable.replace(/^Dateien: .*$/m, withFileNames));
}

function withFileNames(line: string): string {
  const paths = line.slice('Dateien: '.length).split(', ');
  return `Dateien: ${paths.map((path) => path.slice(path.lastIndexOf('/') + 1)).join(', ')}`;
}
