import { domainOf } from '@norv/shared/approvals/approval-rules';
import { isRecipientRole, mailRole } from '@norv/shared/approvals/mail-arguments';
import type { CeoApprovalEffect } from '@norv/shared/records/approval';
import type { TrustSuggestionCard } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { CEO_ID, isCeo } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { berlinDay } from '#base/time/berlin-time.ts';
import type { ApprovalRow } from '#db/store/approvals.ts';
import type { Engine } from '#engine/index.ts';
import { inputRecipients } from '../policy/mail-recipients.ts';
import { fieldsOf } from '../policy/text.ts';
import { ceoMayDecideIn } from './cover.ts';
import { addCeoGrant, isCeoEffect, readCeoApprovals } from './index.ts';

export type CeoApprovalsEngine = Pick<
  Engine,
  | 'chatExcerpt'
  | 'config'
  | 'emit'
  | 'emitMessage'
  | 'harnessOrder'
  | 'missions'
  | 'norvRemaining'
  | 'now'
  | 'store'
  | 'tasks'
>;

const TRUST_MIN_APPROVALS = 5;
const DAY_MS = 24 * 60 * 60_000;
const WINDOW_MS = 14 * DAY_MS;
const DISMISS_MS = 30 * DAY_MS;

/** A kind of call: the same effect on the same target by the same agent. */
type Pattern = Pick<TrustSuggestionCard, 'agentId' | 'effect' | 'target'>;

const WHAT: Readonly<Record<CeoApprovalEffect, string>> = {
  communicate: 'Mails an',
  publish: 'Veröffentlichungen mit',
  'modify-external': 'Änderungen mit',
};

/**
 * Offers a person to let the CEO decide what they always approve themselves. The CEO gets this power only if the person
 * accepts, and only for this agent and target.
 */
export class CeoTrust {
  readonly #engine: CeoApprovalsEngine;

  constructor(engine: CeoApprovalsEngine) {
    this.#engine = engine;
  }

  /** Call after a person's approval. Posts the offer if they approve such calls often. Never throws. */
  afterHumanApproval(approvalId: string, userId: string): void {
    try {
      this.#suggest(approvalId, userId);
    } catch (error) {
      console.warn('[norvd] CEO-Vorschlag', error);
    }
  }

  decide(messageId: string, decision: 'accept' | 'dismiss', userId: string): Message {
    const engine = this.#engine;
    const { store } = engine;
    const message = store.message(messageId);
    const card = message?.card;
    if (card?.type !== 'trust-suggestion' || store.chatOwner(message?.chatId ?? null) !== userId) {
      throw new HttpError(404, 'Kein Vorschlag gefunden');
    }
    if (card.status !== 'open') throw new HttpError(409, 'Vorschlag wurde schon entschieden');

    const { effect, target, agentId } = card;
    const status = decision === 'accept' ? 'accepted' : 'dismissed';
    const decided = store.transaction(() => {
      if (status === 'accepted') addCeoGrant(store, userId, { effect, target, agentId });
      else store.writeSetting(dismissedKey(userId, card), engine.now().toISOString());
      store.audit('human', `approvals.ceo.trust_${status}`, messageId, { userId, effect, target, agentId });
      return store.updateMessage(messageId, { card: { ...card, status } });
    });
    if (!decided) throw new HttpError(404, 'Kein Vorschlag gefunden');
    if (status === 'accepted') {
      engine.emit({ type: 'ceoApprovals.updated', ceoApprovals: readCeoApprovals(store, userId), userId });
    }
    engine.emit({ type: 'message.updated', message: decided });
    return decided;
  }

  #suggest(approvalId: string, userId: string): void {
    const engine = this.#engine;
    const { store } = engine;
    const approval = store.approval(approvalId);
    const pattern = approval?.status === 'approved' ? patternOf(approval) : null;
    if (!pattern || !store.agent(CEO_ID) || store.archived(CEO_ID)) return;
    const agent = store.agent(pattern.agentId);
    // The CEO never decides the approvals of incognito agents, of observers, or its own.
    if (agent?.incognito || agent?.level === 'L0' || isCeo(pattern.agentId)) return;
    const chat = store.norvChat(CEO_ID, userId);
    if (!chat || chat.archived) return;
    const today = `trust:suggested:${userId}:${berlinDay(engine.now())}`;
    if (store.readSetting(today) || this.#decided(userId, pattern) || this.#isOpen(userId, pattern)) return;
    const count = this.#approvalsInARow(userId, pattern);
    if (count < TRUST_MIN_APPROVALS) return;

    const text = `Du hast die letzten ${count} ${WHAT[pattern.effect]} ${pattern.target} für ${agent?.name ?? 'Norvd'} freigegeben.`;
    const message = store.transaction(() => {
      const card: TrustSuggestionCard = { type: 'trust-suggestion', ...pattern, text, status: 'open' };
      const posted = store.addMessage({ chatId: chat.id, author: 'agent', agentId: CEO_ID, card });
      store.writeSetting(openKey(userId, pattern), posted.id);
      store.writeSetting(today, '1');
      return posted;
    });
    engine.emitMessage(message, true);
  }

  /** Whether no offer is needed: the CEO may already decide such calls, or the person dismissed an offer recently. */
  #decided(userId: string, pattern: Pattern): boolean {
    const { store, now } = this.#engine;
    const { effects, grants } = readCeoApprovals(store, userId);
    const { effect, target, agentId } = pattern;
    const granted = grants.some(
      (grant) =>
        grant.effect === effect && grant.target === target && (!grant.agentId || grant.agentId === agentId),
    );
    const dismissed = Date.parse(store.readSetting(dismissedKey(userId, pattern))?.value ?? '');
    return effects.includes(effect) || granted || now().getTime() - dismissed < DISMISS_MS;
  }

  #isOpen(userId: string, pattern: Pattern): boolean {
    const { store } = this.#engine;
    const card = store.message(store.readSetting(openKey(userId, pattern))?.value ?? '')?.card;
    return card?.type === 'trust-suggestion' && card.status === 'open';
  }

  /** How often the person has approved such calls since they last rejected one, where the CEO could have done it. */
  #approvalsInARow(userId: string, pattern: Pattern): number {
    const { store, now } = this.#engine;
    const since = new Date(now().getTime() - WINDOW_MS).toISOString();
    const key = patternKey(pattern);
    const decisions = store.humanApprovals(userId, since).filter((row) => {
      const other = row.agentId === pattern.agentId && row.effect === pattern.effect ? patternOf(row) : null;
      return other !== null && patternKey(other) === key;
    });
    const refused = decisions.findIndex(({ status }) => status === 'rejected');
    const approved = refused < 0 ? decisions : decisions.slice(0, refused);
    return approved.filter(({ taskId }) => taskId !== null && ceoMayDecideIn(store, taskId)).length;
  }
}

/** The pattern of a call. Null if it has none, such as a mail to several domains or without a recipient. */
function patternOf({
  agentId,
  effect,
  tool,
  input,
}: Pick<ApprovalRow, 'agentId' | 'effect' | 'tool' | 'input'>): Pattern | null {
  if (!agentId || !isCeoEffect(effect)) return null;
  // Invitations to appointments and the like are messages, too, but the CEO may only decide mails by their recipients.
  const isMail = Object.keys(fieldsOf(input)).some((name) => isRecipientRole(mailRole(name)));
  if (effect === 'communicate' && !isMail) return null;
  const targets =
    effect === 'communicate' ? new Set(inputRecipients(input).map(domainOf)) : new Set([tool.toLowerCase()]);
  const [target] = targets;
  return target && targets.size === 1 ? { agentId, effect, target } : null;
}

function patternKey({ agentId, effect, target }: Pattern): string {
  return `${agentId}|${effect}|${target}`;
}

const openKey = (userId: string, pattern: Pattern) => `trust:open:${userId}:${patternKey(pattern)}`;
const dismissedKey = (userId: string, pattern: Pattern) => `trust:dismissed:${userId}:${patternKey(pattern)}`;
