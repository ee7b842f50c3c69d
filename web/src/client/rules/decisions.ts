import {
  INSTEAD_OF,
  type InsteadCard,
  type InsteadType,
  replaceableType,
} from '@norv/shared/messages/replaceable-cards';
import type { ActionOutcome } from '@norv/shared/records/approval';
import type { CardOf, CardType } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { MissionView } from '@norv/shared/records/mission';
import type { Step } from '@norv/shared/records/task';

/** A short label for the outcome of a step or card, with the tone of the chip that shows it. */
export interface Mark {
  label: string;
  tone: 'done' | 'blocked' | 'neutral' | 'waiting';
}

/** The placeholder of a task's message field while a decision is open that a message would replace. */
export function insteadPlaceholder(messages: readonly Message[], taskId: string): string | undefined {
  for (const { card } of messages) {
    if (replaceableType(card) && card.taskId === taskId && card.status === 'open') {
      return `Statt der ${INSTEAD_OF[card.type]} etwas anderes sagen …`;
    }
  }
  return undefined;
}

/** Returns the first message that asked for a decision in a task, whether it was decided or not. */
export function taskDecisionMessage(messages: readonly Message[], taskId: string): Message | undefined {
  // New sign-in cards have no task id, but older ones may have one.
  return messages.find(
    ({ card }) =>
      (replaceableType(card) || card?.type === 'sign-in') && 'taskId' in card && card.taskId === taskId,
  );
}

/** The label of a button that opens a pending decision. */
export function decisionActionLabel(cardType: CardType): string {
  if (cardType === 'question') return 'Antworten';
  return cardType === 'approval' ? 'Entscheiden' : 'Ansehen';
}

const OUTCOME_MARKS: Record<ActionOutcome, Mark> = {
  done: { label: 'ausgeführt', tone: 'done' },
  failed: { label: 'Fehler gemeldet', tone: 'blocked' },
  skipped: { label: 'nicht ausgeführt', tone: 'neutral' },
  unknown: { label: 'Ausgang unbekannt', tone: 'waiting' },
};

/** The badge with the outcome of an approved action. Null if the card has none, because the agent tells the person. */
export function outcomeMark({ outcome }: CardOf<'approval'>): Mark | null {
  return outcome ? OUTCOME_MARKS[outcome] : null;
}

/** The outcome of a card that is no longer open. */
export function decidedCardMark(card: InsteadCard): Mark {
  if (card.status === 'expired') return { label: 'verfallen', tone: 'neutral' };
  if (card.instead) return { label: 'stattdessen geschrieben', tone: 'neutral' };
  if (card.status === 'rejected') {
    return { label: 'abgelehnt', tone: card.type === 'approval' ? 'blocked' : 'neutral' };
  }
  if (card.type === 'approval') return outcomeMark(card) ?? { label: 'freigegeben', tone: 'done' };
  return { label: card.type === 'takeover' ? 'zurückgegeben' : 'freigeschaltet', tone: 'done' };
}

export interface StepMark {
  summary: string;
  mark?: Mark;
}

const DECIDED_MARKS = {
  approved: { label: 'freigegeben', tone: 'done' },
  rejected: { label: 'abgelehnt', tone: 'blocked' },
  blocked: { label: 'gesperrt', tone: 'blocked' },
} as const satisfies Record<string, Mark>;

/**
 * Returns the summary and mark of each step, by step id. Steps don't contain the id of the card that they wait for, so
 * cards are matched by their content and time. For a waiting step without a card, `taskWaiting` tells whether it still
 * waits.
 */
export function stepDecisionMarks(
  steps: readonly Step[],
  messages: readonly Message[],
  taskWaiting: boolean,
): Map<string, StepMark> {
  const cards = matchCards(steps, messages);
  return new Map(
    steps.map((step): [string, StepMark] => {
      const { id, summary, decision } = step;
      if (decision === 'auto') return [id, { summary }];
      if (decision !== 'waiting') return [id, { summary, mark: DECIDED_MARKS[decision] }];
      const card = cards.get(id);
      if (card ? card.status === 'open' : taskWaiting) {
        const label = INSTEAD_OF[card?.type ?? expectedCard(step)];
        return [id, { summary, mark: { label, tone: 'waiting' } }];
      }
      const settled = withoutWaiting(summary);
      return [id, card ? { summary: settled, mark: decidedCardMark(card) } : { summary: settled }];
    }),
  );
}

/** Matches each waiting step with the newest fitting card that was created before it. A card is used only once. */
function matchCards(steps: readonly Step[], messages: readonly Message[]): Map<string, InsteadCard> {
  const free = new Set(messages);
  const matched = new Map<string, InsteadCard>();
  for (const step of steps) {
    if (step.decision !== 'waiting') continue;
    let newest: { message: Message; card: InsteadCard } | undefined;
    for (const message of free) {
      const { card } = message;
      if (!replaceableType(card) || !fits(step, card) || message.created > step.created) continue;
      if (!newest || message.created > newest.message.created) newest = { message, card };
    }
    if (!newest) continue;
    free.delete(newest.message);
    matched.set(step.id, newest.card);
  }
  return matched;
}

function fits(step: Step, card: InsteadCard): boolean {
  if (card.type !== expectedCard(step) || card.taskId !== step.taskId) return false;
  return card.type !== 'approval' || step.summary.startsWith(`${card.title} — `);
}

function expectedCard({ tool }: Step): InsteadType {
  if (tool === 'takeover') return 'takeover';
  return tool === 'request_app' ? 'app-request' : 'approval';
}

function withoutWaiting(summary: string): string {
  const end = summary.lastIndexOf(' — wartet auf ');
  return end > 0 ? summary.slice(0, end) : summary;
}

/** Whether the mission is running or waiting for a person. */
export function isMissionOpen({ status }: Pick<MissionView, 'status'>): boolean {
  return status === 'running' || status === 'waiting';
}

/** An open card of a mission, to be shown at its plan step. */
export interface MissionMarker {
  word: string;
  messageId: string;
  taskId?: string;
  stepId?: string;
}

const CHECK_WORDS: Record<CardOf<'mission-check'>['kind'], string> = {
  checkpoint: 'Weiter so?',
  stuck: 'Rückfrage',
  budget: 'Kostengrenze',
  deadline: 'Frist',
};

const TASK_WORDS: Record<InsteadType, string> = {
  approval: 'Freigabe',
  question: 'Rückfrage',
  takeover: 'Bildschirm',
  'app-request': 'App-Zugang',
};

export function missionMarkers(mission: MissionView, messages: readonly Message[]): MissionMarker[] {
  const stepOfTask = new Map<string, string>();
  for (const { id, taskId, status } of mission.steps) {
    if (taskId && status !== 'dropped') stepOfTask.set(taskId, id);
  }
  return messages.flatMap(({ id: messageId, card }): MissionMarker[] => {
    if (card?.type === 'mission-check') {
      if (card.status !== 'open' || card.missionId !== mission.id) return [];
      return [{ word: CHECK_WORDS[card.kind], messageId, ...(card.stepId && { stepId: card.stepId }) }];
    }
    if (!replaceableType(card) || card.status !== 'open' || !card.taskId) return [];
    const stepId = stepOfTask.get(card.taskId);
    return stepId ? [{ word: TASK_WORDS[card.type], messageId, taskId: card.taskId, stepId }] : [];
  });
}
