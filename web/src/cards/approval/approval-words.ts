/*
 * Turns a decided approval into short German texts: a badge for its status and the details behind
 * the title of a folded card. Both read the card alone, apart from the decider's name and the
 * choice of wording, which the caller passes in.
 */
import type { CardOf } from '@norv/shared/records/cards';
import { approvalTargetText } from '../../widgets/approvals.ts';
import type { StatusInfo } from '../../widgets/status.tsx';

export interface Decider {
  /** Who decided, where several people could have. */
  name: string | undefined;
  /** Chooses between "Auftrag" and "Hintergrundarbeit". */
  wording: (withTasks: string, without: string) => string;
}

/** What became of an approval. */
export function approvalBadge(card: CardOf<'approval'>, { name, wording }: Decider): StatusInfo | null {
  const byCeo = card.decidedBy?.kind === 'ceo';
  switch (card.status) {
    case 'open':
      return null;
    case 'expired':
      return { label: 'verfallen', tone: 'neutral' };
    case 'rejected':
      // A text written instead comes first, so such a card gets the neutral tone although its
      // status is "rejected".
      if (card.instead) return { label: 'stattdessen geschrieben', tone: 'neutral' };
      if (byCeo) return { label: 'vom CEO abgelehnt', tone: 'blocked' };
      return { label: name ? `abgelehnt von ${name}` : 'abgelehnt', tone: 'blocked' };
    case 'approved':
      return { label: approvedLabel(), tone: 'done' };
  }

  // The first match wins. A changed action with the scope "always" and no name gives "geändert
  // freigegeben", and the scope isn't mentioned.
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

/** What stands behind the title when the card is folded: whom it concerned, and what was said about it. */
export function foldedDetails(card: CardOf<'approval'>): string {
  const target = approvalTargetText(card.preview);
  return (target && !card.title.includes(target) ? ` · ${target}` : '') + saying(card);
}

function saying({ status, instead, rationale, decidedBy }: CardOf<'approval'>): string {
  if (status === 'rejected') {
    if (instead) return ` · stattdessen: „${instead}“`;
    return rationale ? ` · „${rationale}“` : '';
  }
  return status === 'approved' && decidedBy?.kind === 'ceo' ? ` · CEO: „${decidedBy.reason}“` : '';
}
