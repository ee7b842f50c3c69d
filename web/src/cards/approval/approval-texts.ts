import type { CardOf } from '@norv/shared/records/cards';
import { outcomeMark } from '../../client/rules/decisions.ts';
import { approvalTargetText } from '../../widgets/records/approvals.ts';
import type { StatusInfo } from '../../widgets/records/status.tsx';

export interface Decider {
  /** The name of the person who decided, if several people could have. */
  name: string | undefined;
  /**
   * Returns the first or second text, depending on whether this person's interface shows tasks ("Auftrag") or not
   * ("Hintergrundarbeit").
   */
  wording: (withTasks: string, without: string) => string;
}

/** The badge with the outcome of an approval, or null while it is open. */
export function approvalBadge(card: CardOf<'approval'>, { name, wording }: Decider): StatusInfo | null {
  const byCeo = card.decidedBy?.kind === 'ceo';
  switch (card.status) {
    case 'open':
      return null;
    case 'expired':
      return { label: 'verfallen', tone: 'neutral' };
    case 'rejected':
      if (card.instead) return { label: 'stattdessen geschrieben', tone: 'neutral' };
      if (byCeo) return { label: 'vom CEO abgelehnt', tone: 'blocked' };
      return { label: name ? `abgelehnt von ${name}` : 'abgelehnt', tone: 'blocked' };
    case 'approved':
      return outcomeMark(card) ?? { label: approvedLabel(), tone: 'done' };
  }

  function approvedLabel(): string {
    if (byCeo) return 'vom CEO freigegeben';
    if (name) return `freigegeben von ${name}`;
    if (card.changed) return 'geändert freigegeben';
    if (card.scope === 'always') return 'immer erlaubt';
    if (card.scope === 'task') {
      return wording('für diesen Auftrag erlaubt', 'für diese Hintergrundarbeit erlaubt');
    }
    return 'freigegeben';
  }
}

/**
 * The outcome of an approved action as a sentence. If it is unknown, the sentence says where the person can check it.
 * Null if the card has no outcome, because the agent tells the person.
 */
export function outcomeText({ outcome, app, preview }: CardOf<'approval'>): string | null {
  switch (outcome) {
    case undefined:
      return null;
    case 'done':
      return 'Ausgeführt.';
    case 'failed':
      return 'Die Antwort war eine Fehlermeldung.';
    case 'skipped':
      return 'Nicht ausgeführt.';
    case 'unknown': {
      const places = [app && `in ${app.name}`, preview.kind === 'mail' && 'bei den gesendeten Mails'];
      const place = places.filter(Boolean).join(' ') || 'selbst';
      return `Ob das ausgeführt wurde, ist nicht bekannt: Es kam keine Antwort. Sieh ${place} nach, bevor du es noch einmal erlaubst.`;
    }
  }
}

/** The text after the title of a folded card: the target of the action and the reason that was given. */
export function foldedDetails(card: CardOf<'approval'>): string {
  const target = approvalTargetText(card.preview);
  return (target && !card.title.includes(target) ? ` · ${target}` : '') + decisionReason(card);
}

function decisionReason({ status, instead, rationale, decidedBy }: CardOf<'approval'>): string {
  if (status === 'rejected') {
    if (instead) return ` · stattdessen: „${instead}“`;
    return rationale ? ` · „${rationale}“` : '';
  }
  return status === 'approved' && decidedBy?.kind === 'ceo' ? ` · CEO: „${decidedBy.reason}“` : '';
}
