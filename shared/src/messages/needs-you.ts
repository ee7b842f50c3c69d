/**
 * The rules for cards and rounds that wait for a person. The inbox, push notifications and the CEO's overview share them,
 * so that all name the same ones.
 */

import type { CardType } from '../records/cards.ts';
import type { Chat } from '../records/chat.ts';
import type { Message } from '../records/message.ts';
import { OWNER_ID } from '../team/people.ts';
import { cut } from '../text.ts';

/** Whether a message contains a card that still needs a person. */
export function isOpenCard({ card }: Message): boolean {
  if (!card || card.type === 'commitment' || !('status' in card)) return false;
  return card.status === 'open' || card.status === 'new';
}

export type CardBucket = 'decide' | 'proposal' | 'result';

const BUCKETS: { [T in CardType]?: Exclude<CardBucket, 'result'> } = {
  approval: 'decide',
  question: 'decide',
  takeover: 'decide',
  'app-request': 'decide',
  'sign-in': 'decide',
  'group-paused': 'decide',
  'mission-check': 'decide',
  'round-result': 'decide',
  'agent-proposal': 'proposal',
  'team-proposal': 'proposal',
  setting: 'proposal',
  routine: 'proposal',
  'project-proposal': 'proposal',
  'round-proposal': 'proposal',
  'skill-proposal': 'proposal',
  'trust-suggestion': 'proposal',
  mission: 'proposal',
};

export function cardBucket({ card }: Message): CardBucket {
  return (card && BUCKETS[card.type]) ?? 'result';
}

/** Whether the inbox shows a message. It shows results only while the person has the tasks view switched on. */
export function showInNeedsYou(message: Message, tasksView: boolean): boolean {
  return tasksView || cardBucket(message) !== 'result';
}

/** Whether a round waits for an answer of the person. It waits for its owner if it asks nobody by name (`people`). */
export function roundWaitsFor(
  { group, userId = OWNER_ID }: Chat,
  person: string,
  people: readonly string[] = group?.waitingFor ?? [],
): boolean {
  if (group?.status !== 'waiting') return false;
  return people.length > 0 ? people.includes(person) : userId === person;
}

/**
 * The notification category of an approval card with its own label for the confirm button, by that label. The phone app
 * defines the buttons of each category.
 */
export const CONFIRM_LABEL_CATEGORY: ReadonlyMap<string, string> = new Map([['Ist da', 'approval-here']]);

const SUMMARY_LENGTH = 120;

/** Returns a one-line summary of a card, for lists. */
export function cardSummary({ card, text }: Message): string {
  if (!card) return cut(text, SUMMARY_LENGTH);
  switch (card.type) {
    case 'approval':
    case 'setting':
    case 'result':
    case 'artifact':
      return card.title;
    case 'question':
      return card.question;
    case 'takeover':
      return `Am Bildschirm: ${card.reason}`;
    case 'app-request':
      return `Möchte ${card.service} benutzen`;
    case 'sign-in':
      return `${card.name}: neu anmelden`;
    case 'agent-proposal':
      return `Neuer Agent: ${card.proposal.name}`;
    case 'team-proposal':
      return `Neues Team: ${teamSize(card.proposals.length, card.departments.length)}`;
    case 'routine':
      return `Routine: ${card.title}`;
    case 'project-proposal':
      return `${card.parentId ? 'Unterprojekt' : 'Projekt'}: ${card.name}`;
    case 'round-proposal':
      return `Runde: ${card.title}`;
    case 'skill-proposal': {
      const names = card.items.map(({ name }) => name).join(', ');
      if (card.items.every(({ source }) => source === 'draft')) return `Eigener Skill: ${names}`;
      return `${card.change ? 'Skills ändern' : 'Skills einrichten'}: ${names}`;
    }
    case 'lesson':
      return `Gelernt: ${card.text}`;
    case 'trust-suggestion':
    case 'group-paused':
      return card.text;
    case 'mission':
      return `${card.status === 'open' ? 'Plan' : 'Vorhaben'}: ${card.mission.goal}`;
    case 'mission-check':
      return `${card.title} · ${card.goal}`;
    case 'round-result':
      return `Arbeitsrunde abgeschlossen: ${card.goal}`;
    default:
      return cut(text.replace(/\s+/g, ' '), SUMMARY_LENGTH) || 'Neu';
  }
}

function teamSize(agents: number, departments: number): string {
  const parts = [];
  if (agents > 0) parts.push(agents === 1 ? '1 Agent' : `${agents} Agenten`);
  if (departments > 0 || agents === 0) {
    parts.push(departments === 1 ? '1 Abteilung' : `${departments} Abteilungen`);
  }
  return parts.join(', ');
}
