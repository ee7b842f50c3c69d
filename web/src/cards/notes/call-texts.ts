/*
 * Turns a message from a call into a short text and, for settings and approvals, the state of the
 * decision. The type of the card selects the wording, and types without a case of their own fall
 * back to the message text or a general summary.
 */
import { cardSummary } from '@norv/shared/messages/needs-you';
import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import { decidedCardMark } from '../../client/rules/decisions.ts';

export interface CallEntry {
  text: string;
  /** The state of the decision, if the card asks for one. */
  state?: string;
}

/**
 * Kinds may be absent here; `callEntry` then names the setting by its scope.
 */
const SETTING_KINDS: { [K in CardOf<'setting'>['kind']]?: string } = {
  remember: 'Gemerkt',
  forget: 'Vergessen',
  move: 'Verschieben',
  merge: 'Zusammenführen',
  rule: 'Regel',
};

const WAITING = 'wartet auf dich';

/**
 * Unlike the kinds, this record has to be complete: a new status without a label fails the type
 * check.
 */
const SETTING_STATES: Record<CardOf<'setting'>['status'], string> = {
  open: WAITING,
  applied: 'übernommen',
  rejected: 'abgelehnt',
  outdated: 'veraltet',
};

/** Describes a message that arrived during a call in one line. Undefined for a message without a card. */
export function callEntry(
  message: Message,
  tasks: readonly Task[],
  wording: (withTasks: string, without: string) => string,
): CallEntry | undefined {
  const { card, text } = message;
  switch (card?.type) {
    case undefined:
      return undefined;
    case 'setting': {
      // A kind without an entry and with the scope 'project' gives 'Projekt', with another scope
      // 'Einstellung'.
      const kind = SETTING_KINDS[card.kind] ?? (card.scope === 'project' ? 'Projekt' : 'Einstellung');
      return { text: `${kind}: ${card.fact ?? card.title}`, state: SETTING_STATES[card.status] };
    }
    case 'artifact':
      return { text: `Artefakt: ${card.title}` };
    case 'task': {
      // The task may not be in the list, in which case the line just says that one was created.
      const title = tasks.find(({ id }) => id === card.taskId)?.title ?? 'angelegt';
      return { text: `${wording('Auftrag', 'Hintergrundarbeit')}: ${title}` };
    }
    case 'commitment':
      return { text: `Zusage: ${card.text}` };
    case 'approval':
      return {
        text: `Freigabe: ${card.title}`,
        state: card.status === 'open' ? WAITING : decidedCardMark(card).label,
      };
    case 'routine':
      return { text: `Routine: ${card.title}` };
    default:
      // `||` also replaces an empty text, so the line is not blank for a card sent without words.
      return { text: text || cardSummary(message) };
  }
}
