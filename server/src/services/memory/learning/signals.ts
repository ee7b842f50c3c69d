/** Collects what people said about a finished task, and what its check found. */

import { CALL_RATIONALE } from '@norv/shared/call/protocol';
import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import { contentWords, shorten } from '../text.ts';
import type { LearningEngine } from '../types.ts';

export interface Signals {
  /** One line per signal. Without any there is nothing to learn. */
  lines: string[];
  /** A person wrote into the task after its result. */
  humanCorrected: boolean;
}

const RECENT_MESSAGES = 200;
/** The standard reasons of decisions in a call. They only say that the person decided in a call, not why. */
const NO_REASONS: readonly string[] = Object.values(CALL_RATIONALE);

/** `next` is the person's next message in the chat after the result. */
export function signals({ store }: LearningEngine, task: Task, next: Message | null): Signals {
  const lines: string[] = [];
  const { check } = task;
  if (check?.result === 'revised' || check?.result === 'returned') {
    lines.push(`Prüfung vor der Abgabe fand: ${check.note || '(ohne Text)'}`);
  }

  const own = store.messagesForTask(task.id);
  const resultTime = own.find(({ card }) => card?.type === 'result')?.created;
  let humanCorrected = false;
  for (const message of own) {
    const isAfterResult = resultTime !== undefined && message.created > resultTime;
    const isWritten = message.author === 'human' && !message.card && message.text.trim() !== '';
    if (isWritten && isAfterResult) humanCorrected = true;
    const line = isWritten ? writtenLine(message.text, isAfterResult) : cardLine(message.card);
    if (line) lines.push(line);
  }

  if (task.chatId) {
    for (const { card, created } of store.messages(task.chatId, RECENT_MESSAGES, true)) {
      const line = card?.type === 'setting' && created >= task.created && rememberLine(card);
      if (line) lines.push(line);
    }
  }
  if (next && contentWords(next.text).length > 0) {
    lines.push(`Nächste Nachricht des Nutzers nach dem Ergebnis: „${shorten(next.text, 800)}“`);
  }
  return { lines, humanCorrected };
}

function writtenLine(text: string, isAfterResult: boolean): string {
  const label = isAfterResult
    ? 'Nachricht des Nutzers im Auftrag nach dem Ergebnis'
    : 'Nachtrag des Nutzers im Auftrag';
  return `${label}: „${shorten(text, 600)}“`;
}

function cardLine(card: Message['card']): string | null {
  if (card?.type === 'question' && card.status === 'answered' && card.answer) {
    return `Rückfrage des Agenten: „${shorten(card.question, 300)}“ — Antwort des Nutzers: „${shorten(card.answer, 400)}“`;
  }
  // Ignore decisions of the CEO, because they say nothing about the person's wishes.
  if (card?.type !== 'approval' || card.decidedBy?.kind === 'ceo') return null;
  const title = shorten(card.title, 200);
  const reason = card.rationale?.trim();
  if (card.status === 'rejected' && reason && !NO_REASONS.includes(reason)) {
    return `Nutzer hat abgelehnt: ${title} — Grund: „${shorten(reason, 400)}“`;
  }
  return card.status === 'approved' && card.changed ? `Nutzer hat vor der Freigabe geändert: ${title}` : null;
}

/** Returns the signal of a card whose fact the person edited or rejected. Cards with a lesson give no signal. */
function rememberLine({ kind, lesson, title, fact = '', status, changed }: CardOf<'setting'>): string | null {
  if (kind !== 'remember' || lesson) return null;
  const colon = title.indexOf(': ');
  const proposed = shorten(colon < 0 ? fact : title.slice(colon + 2), 300);
  if (status === 'applied' && changed) {
    return `Nutzer hat eine Merken-Karte geändert: vorgeschlagen „${proposed}“ → gemerkt „${shorten(fact, 300)}“`;
  }
  return status === 'rejected' ? `Nutzer hat eine Merken-Karte abgelehnt: „${proposed}“` : null;
}
