import type { CardOf } from '@norv/shared/records/cards';
import { DEFAULT_MEMORY_SECTION } from '@norv/shared/team/memory-sections';
import { ofAgent, theAgent } from '@norv/shared/text';
import {
  FolderIcon,
  FolderOpenIcon,
  GraduationCapIcon,
  type Icon,
  LayersIcon,
  PencilIcon,
  ShieldCheckIcon,
  SlidersHorizontalIcon,
} from '../../ui/icons.ts';
import type { StatusInfo } from '../../widgets/records/status.tsx';

export type SettingCardRecord = CardOf<'setting'>;

/** The memory in which a fact is stored: that of the person or round, the shared one, or the agent's own. */
export type MemoryTarget = 'person' | 'norv' | 'agent';

/** The chat in which a card is shown, and the person who sees it. */
export interface SettingPlace {
  agentName: string;
  inRound: boolean;
  isOwner: boolean;
  wording: (withTasks: string, without: string) => string;
}

export function settingHeading(
  { kind, scope, lesson }: SettingCardRecord,
  { wording }: SettingPlace,
): { icon: Icon; text: string } {
  if (kind === 'rule') return { icon: ShieldCheckIcon, text: 'Regel vorschlagen' };
  if (lesson) {
    return { icon: GraduationCapIcon, text: wording('Aus dem Auftrag gelernt', 'Aus der Arbeit gelernt') };
  }
  if (kind === 'move') {
    return { icon: FolderOpenIcon, text: wording('Auftrag verschieben', 'Hintergrundarbeit verschieben') };
  }
  if (kind === 'merge') return { icon: LayersIcon, text: 'Projekte zusammenführen' };
  if (scope === 'project') return { icon: FolderIcon, text: 'Projekt ändern' };
  if (kind === 'change') return { icon: PencilIcon, text: 'Vorschlag · ändern' };
  const verb = kind === 'remember' ? 'merken' : 'vergessen';
  return { icon: SlidersHorizontalIcon, text: `Vorschlag · ${verb}` };
}

export function settingBadge({ status, changed }: SettingCardRecord): StatusInfo | null {
  switch (status) {
    case 'open':
      return null;
    case 'applied':
      return { label: changed ? 'mit Änderung übernommen' : 'übernommen', tone: 'done' };
    case 'rejected':
      return { label: 'abgelehnt', tone: 'neutral' };
    case 'outdated':
      return { label: 'veraltet', tone: 'blocked' };
  }
}

/** Explains what accepting an open lesson does. */
export function lessonNote({ agentName, inRound }: SettingPlace): string {
  return inRound
    ? `${theAgent(agentName, 'start')} achtet in dieser Runde künftig darauf — alle Menschen der Runde sehen es.`
    : `${theAgent(agentName, 'start')} achtet in deinen Aufträgen künftig darauf — nur für dich.`;
}

/** Says where a forgotten fact is still found. Most facts come from chats, which agents also search. */
export const STAYS_IN_CHATS =
  'In Chats und Aufträgen, in denen der Satz steht, finden ihn deine Agenten weiter.';

/** Says who still reads a line that was deleted from a memory file. */
export const STAYS_IN_HISTORY =
  'Stand der Satz in einer Gedächtnis-Datei, bleibt er in deren Verlauf. Den eines Agenten lesen alle, die mit ihm arbeiten.';

/** The memory from which a fact is deleted. */
function memoryOf({ scope }: SettingCardRecord, agentName: string, inRound: boolean): string {
  if (scope === 'person') return inRound ? 'Gedächtnis dieser Runde' : 'Dein Gedächtnis (nur für dich)';
  return scope === 'norv' ? 'Gemeinsames Wissen (alle)' : `Gedächtnis ${ofAgent(agentName)}`;
}

/** Says in which memory a fact is or would be stored, or from which it is deleted. */
export function memoryStatus(card: SettingCardRecord, { agentName, inRound }: SettingPlace): string {
  const { kind, scope, status, section = DEFAULT_MEMORY_SECTION } = card;
  const applied = status === 'applied';
  const forPerson = inRound ? 'für diese Runde' : 'nur für dich';
  if (card.lesson)
    return `${applied ? 'Gelernt' : 'Möchte lernen'} — ${forPerson}, nur ${theAgent(agentName)}`;
  if (kind === 'forget') {
    const stays = scope === 'person' ? STAYS_IN_CHATS : `${STAYS_IN_HISTORY} ${STAYS_IN_CHATS}`;
    return `${memoryOf(card, agentName, inRound)}. ${stays}`;
  }
  const word = applied ? 'Gemerkt' : 'Vorgeschlagen';
  if (scope === 'person') return `${word} ${forPerson}${inRound ? '' : ` (${section})`}`;
  return scope === 'norv'
    ? `${word} für alle`
    : `${word} im Gedächtnis ${ofAgent(agentName)}, für alle Chats`;
}

/** The memories in which a fact can be stored, with an explanation of each. */
export const TARGETS: Record<
  MemoryTarget,
  { label: (place: SettingPlace) => string; text: (place: SettingPlace) => string }
> = {
  person: {
    label: ({ inRound }) => (inRound ? 'Für diese Runde' : 'Nur für mich'),
    text: ({ inRound }) =>
      inRound
        ? 'Die Agenten wissen es in dieser Runde — alle Menschen der Runde sehen es.'
        : 'Alle Agenten wissen es — aber nur in deinen Chats.',
  },
  norv: {
    label: ({ isOwner }) => (isOwner ? 'Für alle' : 'Für alle vorschlagen'),
    text: ({ isOwner, inRound }) => {
      if (isOwner) return 'Gemeinsames Wissen: gilt für alle Menschen im Team.';
      return `Gilt sofort für ${inRound ? 'diese Runde' : 'dich'}. Der Besitzer liest den Satz und entscheidet, ob er für alle gilt.`;
    },
  },
  agent: {
    label: ({ agentName }) => `${theAgent(agentName, 'start')} merkt es sich, in allen Chats`,
    text: ({ agentName }) =>
      `Steht im Gedächtnis ${ofAgent(agentName)} und gilt für alle, die mit ${theAgent(agentName, 'dative')} schreiben.`,
  },
};
