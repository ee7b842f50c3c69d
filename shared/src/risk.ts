import { isAppOnlyApproval } from './app-only-approval.ts';
import { HARD_EFFECTS } from './effects.ts';
import type { CardOf } from './records/cards.ts';

/** On the card for a call that could carry files of the person's Mac into the net. */
export const RISK_LEAK = 'Könnte Inhalte aus deinen Mac-Ordnern ins Netz schicken.';
/** On the card for operating an app with the person's own mouse and keyboard. */
export const RISK_VISIBLE = 'Bedient die App ohne die üblichen Schutzregeln.';
/** Begins the risk line of an app's call that sends a local file. */
export const RISK_FILE = 'Schickt eine lokale Datei an den Dienst.';

/**
 * Whether a card asks for access to the person's own computer, instead of for a call. Its text explains the
 * consequences and has to be read whole, and its input is nothing to edit.
 */
export function asksForAccess(card: Pick<CardOf<'approval'>, 'confirmLabel' | 'grant'>): boolean {
  return (
    isAppOnlyApproval({ type: 'approval', grant: card.grant }) ||
    Boolean(card.confirmLabel) ||
    (card.grant?.key.startsWith('access|') ?? false)
  );
}

/** Whether an open card shows its details at once, because its wording matters more than brevity. */
export function detailsOpenByDefault(
  card: Pick<CardOf<'approval'>, 'effect' | 'risk' | 'confirmLabel' | 'grant' | 'app'>,
): boolean {
  return (
    HARD_EFFECTS.includes(card.effect) ||
    asksForAccess(card) ||
    card.risk === RISK_LEAK ||
    // The title of an app's call may name only the tool, so the input alone shows what would be sent.
    card.app !== undefined
  );
}
