/**
 * The outcome of approved actions.
 *
 * Usually the agent gets the answer and tells the person, and the card only shows errors. If the run ends before that,
 * the card shows what became of the action, and the agent reads it with its next prompt if it has not got the answer.
 * For this, each action has a mark with its outcome until the end of the run. A start of the daemon that finds a mark
 * without an outcome reports it as unknown. Nothing repeats an action.
 */

import { reachesOutside } from '@norv/shared/approvals/effects';
import { type ActionOutcome, OUTCOMES } from '@norv/shared/records/approval';
import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { skipDuringOutage } from '#db/outage.ts';
import type { ApprovalRow } from '#db/store/approvals.ts';
import type { Engine } from '#engine/index.ts';
import { inertLine } from '#prompts/result-block.ts';
import { approvedVersion, changesOf } from '#services/approval/changed-input.ts';
import type { UnreadNews } from '#services/approval/unread-news.ts';
import { setOutcome } from '#services/approval/unused.ts';
import { titleForAgent } from '#services/web-logins/tool.ts';
import { ANNOUNCE_TOOL } from '../browser-answers.ts';
import { addWaitingPrompt, removeWaitingPrompts } from '../prompts.ts';
import { approvedInput } from './texts.ts';

type OutcomeEngine = Pick<Engine, 'store' | 'emit' | 'chatRun' | 'memory'>;

const RUNNING_KEY = 'approval:running:';

/** `stop` aborts when the run is stopped. */
export function actionBegun(
  engine: OutcomeEngine,
  approvalId: string,
  news: UnreadNews,
  stop: AbortSignal | undefined,
): void {
  const { store } = engine;
  const approval = store.approval(approvalId);
  if (!approval || !reachesOutside(approval.effect)) return;
  const mark = (outcome: ActionOutcome | null) =>
    skipDuringOutage(() => store.writeSetting(RUNNING_KEY + approvalId, outcome));
  mark(null);
  news.begun({
    isAnnounced: approval.tool === ANNOUNCE_TOOL,
    stop,
    onAnswer(outcome) {
      mark(outcome);
      // The agent may repeat the call at once, and its next card must not name this one as a payment that was made.
      if (outcome !== 'done') skipDuringOutage(() => showOutcome(engine, approval, outcome, true));
    },
    // The answer can take minutes. Meanwhile the person looks at the card, and the next run can begin.
    onRunEnd: () => skipDuringOutage(() => showOutcome(engine, approval, 'unknown', false)),
    onGivenBack: (when) => skipDuringOutage(() => actionGivenBack(engine, approval, when)),
    // During an outage the mark stays, and the next start shows the outcome.
    onEnd: (outcome, isTold) => skipDuringOutage(() => actionEnded(engine, approval, outcome, isTold)),
  });
}

/**
 * Makes the approval valid again, because its action was certainly not carried out. In a chat, the queue tells the agent
 * after the sign-in. A task is continued by `continueAfterSignIn`.
 */
function actionGivenBack(engine: OutcomeEngine, approval: ApprovalRow, when: 'now' | 'after-sign-in'): void {
  const { store, chatRun } = engine;
  const message = cardOf(engine, approval);
  store.transaction(() => {
    store.deleteSetting(RUNNING_KEY + approval.id);
    store.returnApproval(approval.id);
    if (message && approval.taskId === null) {
      chatRun.givenBack(message, approvedInput(approval.tool, approvedVersion(engine, approval)), when);
    }
  });
}

/** Call at the start of the daemon, before any run. */
export function reportInterruptedActions(engine: OutcomeEngine): void {
  const { store } = engine;
  for (const key of store.heartbeatKeys(RUNNING_KEY)) {
    const approval = store.approval(key.slice(RUNNING_KEY.length));
    const known = OUTCOMES.find((outcome) => outcome === store.readSetting(key)?.value);
    if (approval) actionEnded(engine, approval, known ?? 'unknown', known !== undefined);
  }
}

/** `outcome` is null if the agent can tell it. */
function actionEnded(
  engine: OutcomeEngine,
  approval: ApprovalRow,
  outcome: ActionOutcome | null,
  isTold: boolean,
): void {
  const { store } = engine;
  store.transaction(() => {
    store.deleteSetting(RUNNING_KEY + approval.id);
    if (outcome) showOutcome(engine, approval, outcome, isTold);
  });
}

/** Shows the outcome on the card. Unless the agent was told, its next run learns of it. Replaces an earlier outcome. */
function showOutcome(
  engine: OutcomeEngine,
  approval: ApprovalRow,
  outcome: ActionOutcome,
  isTold: boolean,
): void {
  const { store, chatRun } = engine;
  const { taskId } = approval;
  const message = cardOf(engine, approval);
  if (!message) return;
  setOutcome(engine, message.id, message.card, outcome);
  if (isTold) return;
  const title = inertLine(titleForAgent(message.card));
  // The answer of the call would have told the agent what the person had changed.
  const changes = changesOf(engine, approval);
  const text = (known: ActionOutcome) =>
    `Zur freigegebenen Aktion „${title}“: ${OUTCOME_TEXT[known]}${changes ? `\n${changes}` : ''}`;
  if (taskId === null) {
    chatRun.tellOutcome(message, outcome, text(outcome));
  } else if (store.task(taskId)?.status !== 'cancelled') {
    const prompt = { from: 'norv', card: message.id } as const;
    removeWaitingPrompts(store, taskId, [{ ...prompt, text: text('unknown') }]);
    addWaitingPrompt(store, taskId, { ...prompt, text: text(outcome) });
  }
}

function cardOf(
  { store }: OutcomeEngine,
  { messageId }: ApprovalRow,
): (Message & { card: CardOf<'approval'> }) | null {
  const message = messageId ? store.message(messageId) : null;
  return message?.card?.type === 'approval' ? { ...message, card: message.card } : null;
}

const OUTCOME_TEXT: Readonly<Record<ActionOutcome, string>> = {
  done: 'Sie wurde noch ausgeführt, obwohl dein Lauf gestoppt wurde. Wiederhole sie nicht.',
  failed: 'Die Antwort war eine Fehlermeldung.',
  skipped: 'Sie wurde nicht ausgeführt, weil dein Lauf vorher gestoppt wurde.',
  unknown:
    'Dein Lauf endete, bevor die Antwort kam. Ob sie ausgeführt wurde, ist nicht bekannt. Sieh nach, bevor du sie wiederholst. Kannst du das nicht, frag den Nutzer.',
};
