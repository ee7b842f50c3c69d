/** Checks whether a person has delegated an approval to the CEO. */

import { domainOf } from '@norv/shared/approvals/approval-rules';
import type { CeoGrant, Effect } from '@norv/shared/records/approval';
import type { CardOf } from '@norv/shared/records/cards';
import { isCeo } from '@norv/shared/team/people';
import type { Store } from '#db/store/index.ts';
import { taskChain, taskOrigin } from '#services/tasks/markers.ts';
import { address, inputRecipients, recipientsIn } from '../policy/mail-recipients.ts';
import { readCeoApprovals } from './settings.ts';

type ApprovalCard = CardOf<'approval'>;

/** Whether the person has delegated this card of this agent to the CEO. */
export function ceoCovers(store: Store, person: string, card: ApprovalCard, agentId: string | null): boolean {
  const { effects, grants } = readCeoApprovals(store, person);
  return (
    effects.some((effect) => effect === card.effect) || grants.some((grant) => covers(grant, card, agentId))
  );
}

/** Whether the person has delegated anything with this effect. If not, the card needs no closer look. */
export function ceoMayHandle(store: Store, person: string, effect: Effect): boolean {
  const { effects, grants } = readCeoApprovals(store, person);
  return [...effects, ...grants.map((grant) => grant.effect)].some((known) => known === effect);
}

/** Whether the task goes back to a person's own words, outside of rounds. The CEO decides no cards of other work. */
export function ceoMayDecideIn(store: Store, taskId: string): boolean {
  // A request that was handed on may have words that an agent added.
  if (taskChain(store, taskId).length > 0) return false;
  const task = store.task(taskId);
  if (!task || store.isRound(task.chatId)) return false;
  return !task.delegatedBy || (isCeo(task.delegatedBy) && taskOrigin(store, taskId) !== null);
}

function covers(grant: CeoGrant, card: ApprovalCard, agentId: string | null): boolean {
  if (grant.effect !== card.effect || (grant.agentId && grant.agentId !== agentId)) return false;
  if (grant.effect !== 'communicate') return card.tool.toLowerCase() === grant.target;
  const recipients = mailRecipients(card);
  // The domain must match exactly, because a subdomain may belong to other people.
  return (
    card.preview.kind === 'mail' &&
    recipients.length > 0 &&
    recipients.every((recipient) => domainOf(recipient) === grant.target)
  );
}

/**
 * Everybody who would receive a mail: the recipients on the card, and every other address in the call's input. An entry
 * without an address is kept as it is, so that it counts as an unknown recipient.
 */
export function mailRecipients({ preview, input }: Pick<ApprovalCard, 'preview' | 'input'>): string[] {
  const shown = preview.kind === 'mail' ? [preview.to, preview.cc ?? [], preview.bcc ?? []].flat() : [];
  const named = shown.flatMap((entry) => {
    const found = recipientsIn(entry);
    return found.length > 0 ? found : [address(entry)];
  });
  return [...new Set([...named, ...inputRecipients(input)])].filter((recipient) => recipient !== '');
}
