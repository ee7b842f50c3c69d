import type { CardOf } from '../records/cards.ts';
import { isAppOnlyApproval } from './app-only.ts';
import { HARD_EFFECTS } from './effects.ts';

/** Shown on the card of a call that could send files of the person's Mac to the internet. */
export const RISK_LEAK = 'Könnte Inhalte aus deinen Mac-Ordnern ins Netz schicken.';
/** Shown on the card for operating an app with the person's own mouse and keyboard. */
export const RISK_VISIBLE = 'Bedient die App ohne die üblichen Schutzregeln.';
/** The beginning of the risk text for an app's call that sends a local file. */
export const RISK_FILE = 'Schickt eine lokale Datei an den Dienst.';

/**
 * Whether a card asks for access to the person's own computer and not for a single call. The person has to read its
 * whole text, which explains the consequences, and can't edit its input.
 */
export function asksForAccess(card: Pick<CardOf<'approval'>, 'confirmLabel' | 'grant'>): boolean {
  return (
    isAppOnlyApproval({ type: 'approval', grant: card.grant }) ||
    Boolean(card.confirmLabel) ||
    (card.grant?.key.startsWith('access|') ?? false)
  );
}

/** Whether the details of an open card are visible by default, because their exact wording matters. */
export function detailsOpenByDefault(
  card: Pick<CardOf<'approval'>, 'effect' | 'risk' | 'confirmLabel' | 'grant' | 'app'>,
): boolean {
  return (
    HARD_EFFECTS.includes(card.effect) ||
    asksForAccess(card) ||
    card.risk === RISK_LEAK ||
    // The title of an app's call may contain only the name of the tool. What would be sent is only visible in the
    // input.
    card.app !== undefined
  );
}
