/**
 * Approval cards of the chat during a call: they are shown at once, asked about when the call is quiet, and decided by
 * a word or a click.
 *
 * A plain yes or no decides a card only if the agent's last words were the question about that card, and the person has
 * heard its title. Everywhere else it answers the agent, because somebody on the phone may not see the screen.
 */

import { isAppOnlyApproval } from '@norv/shared/approvals/app-only';
import { CALL_RATIONALE } from '@norv/shared/call/protocol';
import { errorText } from '@norv/shared/errors';
import type { Message } from '@norv/shared/records/message';
import { retryUntilStored } from '#db/outage.ts';
import { tellPeople } from '../announce.ts';
import { heardOf } from './barge-in.ts';
import type { CallSession } from './index.ts';
import { approvalByVoice } from './rules.ts';
import { announce } from './speech.ts';
import { spokenText } from './turn.ts';
import { flashDone } from './wake-ups.ts';

const IN_APP = 'Das bestätigst du bitte in der App auf der Karte — dort steht, was es heißt.';
const AFTER_CALL = 'Alles klar, mach ich nach dem Anruf.';
const NEEDS_CLICK = 'Das hat Wirkung nach außen. Bestätige es bitte auf der Karte.';

export interface OpenApproval {
  title: string;
  byVoice: boolean;
  appOnly: boolean;
}

/**
 * Shows an open card in the call. With `isAsked`, the agent will also ask about it; cards that were open before the
 * call are only shown.
 */
export function reportApproval(call: CallSession, { id: messageId, card }: Message, isAsked: boolean): void {
  if (card?.type !== 'approval' || card.status !== 'open' || call.openApprovals.has(messageId)) return;
  const { title } = card;
  const appOnly = isAppOnlyApproval(card);
  const byVoice = !appOnly && approvalByVoice(card.effect);
  call.openApprovals.set(messageId, { title, byVoice, appOnly });
  call.send({ type: 'approval', messageId, title, byVoice, ...(appOnly && { appOnly }) });
  if (!call.isTurnRunning()) call.setState('waiting');
  if (isAsked) call.unasked.push(messageId);
}

/**
 * Asks about the next waiting card, unless the person has not decided the last one that the agent asked about. The card
 * goes on waiting until its title was heard.
 */
export function askNextCard(call: CallSession): void {
  if (!call.isQuiet() || cardAskedAbout(call) !== null) return;
  call.unasked = call.unasked.filter((messageId) => call.openApprovals.has(messageId));
  const [next] = call.unasked;
  const approval = next && call.openApprovals.get(next);
  if (approval) announce(call, question(approval), { askedCard: next });
}

/** The approval card that a plain yes or no would decide now: the last words that were heard had its title. */
export function cardAskedAbout(call: CallSession): string | null {
  const { lastHeard: turn, openApprovals } = call;
  const approval = turn?.askedCard && openApprovals.get(turn.askedCard);
  if (!approval) return null;
  const spoken = spokenText(turn);
  // A reply to a decision does not repeat the title.
  const titleAt = spoken.indexOf(approval.title);
  const titleEnd = titleAt < 0 ? 0 : titleAt + approval.title.length;
  return heardOf(call, turn).length >= titleEnd ? turn.askedCard : null;
}

function question({ title, byVoice, appOnly }: OpenApproval): string {
  if (appOnly) return `Ich brauche dein Okay: ${title}. ${IN_APP}`;
  if (byVoice) return `Ich brauche kurz dein Okay: ${title}. Ja oder nein?`;
  return `Ich brauche dein Okay: ${title}. Bestätige das bitte auf der Karte.`;
}

export function decideCard(
  call: CallSession,
  messageId: string,
  approve: boolean,
  via: 'voice' | 'click',
): void {
  const approval = call.openApprovals.get(messageId);
  if (!approval) return;
  // Speech recognition may have misheard the yes, so most effects need a click.
  const needsClick = via === 'voice' && !approval.byVoice;
  if (approve && (approval.appOnly || needsClick)) {
    const reason = approval.appOnly ? IN_APP : NEEDS_CLICK;
    if (call.ended) tellLater(call, messageId, reason);
    else reply(call, reason, via, messageId);
    return;
  }

  const { engine, person } = call;
  const isLater = startsAfterCall(call, messageId);
  // Remove the card before deciding it: the event about the decision would otherwise be taken for one made elsewhere.
  const before = [...call.openApprovals];
  call.openApprovals.delete(messageId);
  try {
    engine.tasks.decideApproval(
      messageId,
      { decision: approve ? 'approve' : 'reject', rationale: CALL_RATIONALE[via] },
      { kind: 'human', userId: person },
    );
  } catch (error) {
    if (isStillOpen(call, messageId)) call.openApprovals = new Map(before);
    call.updateAsked();
    call.send({ type: 'error', message: errorText(error) });
    if (call.ended) tellLater(call, messageId, errorText(error));
    if (!call.isTurnRunning()) call.showIdleState();
    return;
  }
  call.audit(person, approve ? 'call.approval' : 'call.rejection', messageId, { via });
  call.updateAsked();
  const done = isLater ? AFTER_CALL : 'Alles klar, mach ich.';
  reply(call, approve ? done : 'Okay, lass ich.', via);
}

/** Reports a decision that was made on the card itself, in the call or elsewhere. */
export function decidedOnCard(call: CallSession, { id, card }: Message): void {
  if (!call.openApprovals.delete(id)) return;
  call.updateAsked();
  const isApproved = card?.type === 'approval' && card.status === 'approved';
  if (isApproved && startsAfterCall(call, id)) {
    call.notices.set(AFTER_CALL, null);
    if (!call.isTurnRunning()) call.showIdleState();
  } else flashDone(call);
}

/**
 * Whether an approved action has to wait for the end of the call: it belongs to the chat and not to a task, and the
 * turn that asked for it has ended.
 */
function startsAfterCall({ engine }: CallSession, messageId: string): boolean {
  const card = engine.store.message(messageId)?.card;
  return card?.type === 'approval' && card.taskId === null && !engine.tasks.cards.isAwaited(messageId);
}

/**
 * A click gets no spoken reply while the agent speaks: the client would drop the rest of the answer. After the call,
 * nobody would hear one.
 */
function reply(call: CallSession, text: string, via: 'voice' | 'click', askedCard?: string): void {
  if (call.ended) return;
  if (via === 'voice' || !call.isSpeaking()) announce(call, text, { askedCard });
  else if (askedCard) call.send({ type: 'hint', message: text });
}

/**
 * Returns the card whose yes did not count while the person is still being told so; null at all other times. Call before
 * the voice ends.
 */
export function refusedCard(call: CallSession): { messageId: string; reason: string } | null {
  const { turn } = call;
  if (!turn?.askedCard || !call.isSpeaking()) return null;
  const reason = [IN_APP, NEEDS_CLICK].find((text) => text === spokenText(turn));
  return reason === undefined ? null : { messageId: turn.askedCard, reason };
}

/** Says in the chat that a decision did not count, because the person has hung up before they heard it. */
export function tellOpen({ engine, chat }: CallSession, messageId: string, reason: string): void {
  const card = engine.store.message(messageId)?.card;
  if (card?.type !== 'approval' || card.status !== 'open') return;
  tellPeople(engine, chat.id, `Noch nicht entschieden: „${card.title}“. ${reason}`);
}

function tellLater(call: CallSession, messageId: string, reason: string): void {
  call.enqueue(() => retryUntilStored(() => tellOpen(call, messageId, reason)));
}

function isStillOpen({ engine }: CallSession, messageId: string): boolean {
  const card = engine.store.message(messageId)?.card;
  return card?.type === 'approval' && card.status === 'open';
}
