/** What a person's setting covers. */

import { domainOf } from '@norv/shared/approval-rules';
import type { CeoGrant, Effect } from '@norv/shared/records/approval';
import type { CardOf } from '@norv/shared/records/cards';
import type { Store } from '#db/store/index.ts';
import { address, inputRecipients, recipientsIn } from '../policy/mail-recipients.ts';
import { readCeoApprovals } from './settings.ts';

type ApprovalCard = CardOf<'approval'>;

/** Whether the person left this card of this agent to the CEO. */
export function ceoCovers(store: Store, person: string, card: ApprovalCard, agentId: string | null): boolean {
  const { effects, grants } = readCeoApprovals(store, person);
  return (
    effects.some((effect) => effect === card.effect) || grants.some((grant) => covers(grant, card, agentId))
  );
}

/** Whether the person left anything of this kind to the CEO, so that it is worth a look. */
export function ceoMayHandle(store: Store, person: string, effect: Effect): boolean {
  const { effects, grants } = readCeoApprovals(store, person);
  return [...effects, ...grants.map((grant) => grant.effect)].some((known) => known === effect);
}

function covers(grant: CeoGrant, card: ApprovalCard, agentId: string | null): boolean {
  if (grant.effect !== card.effect || (grant.agentId && grant.agentId !== agentId)) return false;
  if (grant.effect !== 'communicate') return card.tool.toLowerCase() === grant.target;
  const recipients = mailRecipients(card);
  // A subdomain is another domain: others may have addresses there.
  return (
    card.preview.kind === 'mail' &&
    recipients.length > 0 &&
    recipients.every((recipient) => domainOf(recipient) === grant.target)
  );
}

/**
 * Whoever would receive a mail: as the card shows it, and whatever else in the call looks like an address. An entry
 * without an address stays as it is, as a recipient that nobody knows.
 */
export function mailRecipients({ preview, input }: Pick<ApprovalCard, 'preview' | 'input'>): string[] {
  const shown = preview.kind === 'mail' ? [preview.to, preview.cc ?? [], preview.bcc ?? []].flat() : [];
  const named = shown.flatMap((entry) => {
    const found = recipientsIn(entry);
    return found.length > 0 ? found : [address(entry)];
  });
  return [...new Set([...named, ...inputRecipients(input)])].filter((recipient) => recipient !== '');
}
