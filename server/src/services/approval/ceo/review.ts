import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { TaskStatus } from '@norv/shared/records/task';
import { CEO_ID } from '@norv/shared/team/people';
import { cut } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { berlinDay } from '#base/time/berlin-time.ts';
import { inertLine } from '#prompts/result-block.ts';
import { changeCard } from '#services/announce.ts';
import { announceTaskNews } from '#services/ceo/task-news.ts';
import { answerOf } from '#services/harness/order/helper-run.ts';
import { LOGIN_TOOL } from '#services/web-logins/tool.ts';
import { displayText } from '../policy/text.ts';
import type { CeoApprovalsEngine } from './ceo-trust.ts';
import { ceoCovers, ceoMayDecideIn } from './cover.ts';
import { hardRule } from './hard-rule.ts';
import { CEO_APPROVAL_SCHEMA, REVIEW_SYSTEM, type Reviewed, reviewPrompt } from './review-prompt.ts';

const CEO_APPROVALS_PER_TASK = 3;
const CEO_APPROVALS_PER_DAY = 20;
/** The maximum length of an input that is reviewed. The model must see all of it, so the person decides longer ones. */
const INPUT_MAX = 6000;
const MAX_BUDGET_USD = 0.3;
const REASON_MAX = 400;
const NOTE_MAX = 500;

const NOT_DECIDED = 'Nicht vom CEO entschieden:';

/** A task with one of these statuses is not reviewed, because the decision would start it again. */
const ENDED: readonly TaskStatus[] = ['done', 'cancelled', 'blocked', 'paused'];

interface Review extends Reviewed {
  messageId: string;
  approvalId: string;
}

interface Answer {
  decision: 'approve' | 'reject' | 'ask';
  reason: string;
}

/** Lets the CEO decide a task's approval card, at most once. If it does not decide, the card stays with the person. */
export async function reviewApproval(engine: CeoApprovalsEngine, messageId: string): Promise<void> {
  const review = begin(engine, messageId);
  if (!review) return;
  const answer = await ask(engine, review);
  if (!answer) return note(engine, messageId, `${NOT_DECIDED} Die Prüfung lief nicht durch.`);
  if (!stillOpen(engine, review)) return;

  const { decision, reason } = answer;
  if (decision === 'approve' && engine.tasks.hasUnreadWords(review.task.id)) {
    return note(engine, messageId, `${NOT_DECIDED} Du hast inzwischen geschrieben — entscheide du.`);
  }
  const rule = decision === 'approve' ? hardRule(engine, review.card, review.task.id) : null;
  if (rule) {
    const opinion = reason && ` Einschätzung des CEO: ${reason}`;
    note(engine, messageId, `Bleibt bei dir: ${rule}${opinion}`);
  } else if (decision === 'ask') {
    note(engine, messageId, `Empfehlung des CEO: ${reason || 'unsicher — entscheide du.'}`);
  } else {
    decide(engine, messageId, decision, reason);
  }
}

/**
 * Checks whether the card may be reviewed, and counts the review. Must remain synchronous, so that several cards of one
 * run can't exceed a limit together. The limits count reviews, not decisions.
 */
function begin(engine: CeoApprovalsEngine, messageId: string): Review | null {
  const { store } = engine;
  const card = openCard(store.message(messageId));
  // Only a person may allow the use of a stored login.
  if (!card || card.tool === LOGIN_TOOL || card.tool.endsWith(`__${LOGIN_TOOL}`)) return null;
  const approval = store.approval(card.approvalId);
  if (!approval?.taskId) return null;

  const { taskId, agentId } = approval;
  const news = () => {
    announceTaskNews(engine, taskId, 'approval', messageId);
    return null;
  };
  const undecided = (why: string) => {
    note(engine, messageId, `${NOT_DECIDED} ${why}`);
    return null;
  };

  const mark = `approval:ceo:${approval.id}`;
  if (store.readSetting(mark)) return news();
  store.writeSetting(mark, '1');
  const task = store.task(taskId);
  if (!task?.chatId) return news();
  const person = store.taskOwner(taskId);
  const agent = agentId ? store.agent(agentId) : null;
  if (!ceoCovers(store, person, card, agentId)) return news();

  if (agent?.incognito) return undecided('Dieser Agent arbeitet inkognito — das bleibt bei dir.');
  if (!ceoMayDecideIn(store, taskId)) {
    return undecided('Dieser Auftrag geht auf keinen Satz von dir zurück.');
  }
  const ofTask = counter(engine, `approval:ceo-count:${taskId}`);
  if (ofTask.count >= CEO_APPROVALS_PER_TASK) {
    return undecided(
      `Er hat in diesem Auftrag schon ${CEO_APPROVALS_PER_TASK}-mal geprüft — ab hier entscheidest du.`,
    );
  }
  const ofDay = counter(engine, `approval:ceo-day:${person}:${berlinDay(engine.now())}`);
  if (ofDay.count >= CEO_APPROVALS_PER_DAY) {
    return undecided(
      `Er hat heute schon ${CEO_APPROVALS_PER_DAY} Freigaben für dich geprüft — ab hier entscheidest du.`,
    );
  }
  if (engine.norvRemaining() <= 0) return undecided('Die Kostengrenze ist erreicht.');
  ofTask.raise();
  const input = JSON.stringify(approval.input);
  if (input.length > INPUT_MAX) return undecided('zu umfangreich für eine sichere Prüfung.');
  ofDay.raise();
  return { messageId, approvalId: approval.id, card, agent, task, chatId: task.chatId, person, input };
}

function openCard(message: Message | null): CardOf<'approval'> | null {
  const card = message?.card;
  return card?.type === 'approval' && card.status === 'open' ? card : null;
}

function counter({ store }: CeoApprovalsEngine, key: string): { count: number; raise(): void } {
  const count = Number(store.readSetting(key)?.value) || 0;
  return { count, raise: () => store.writeSetting(key, String(count + 1)) };
}

/** Asks the model. Returns null if it gives no valid answer. */
async function ask(engine: CeoApprovalsEngine, review: Review): Promise<Answer | null> {
  const run = engine.harnessOrder.helperRun({
    chatId: review.chatId,
    kind: 'short',
    tier: 'default',
    system: REVIEW_SYSTEM,
    prompt: reviewPrompt(engine, review),
    jsonSchema: CEO_APPROVAL_SCHEMA,
    maxBudgetUsd: MAX_BUDGET_USD,
  });
  const result = await run.catch((error) => {
    console.warn('[norvd] CEO-Freigabe', error);
    return null;
  });
  const answer = answerOf(result);
  if (!answer) return null;
  const { decision, reason } = answer;
  return {
    decision: decision === 'approve' || decision === 'reject' ? decision : 'ask',
    reason: cut(inertLine(displayText(reason)), REASON_MAX),
  };
}

/** Whether the CEO may still decide the card. Person, agent or settings may have changed during the model run. */
function stillOpen(
  engine: CeoApprovalsEngine,
  { messageId, approvalId, task, person, input }: Review,
): boolean {
  const { store } = engine;
  const card = openCard(store.message(messageId));
  if (!card) return false;
  const approval = store.approval(approvalId);
  const agent = approval?.agentId ? store.agent(approval.agentId) : null;
  if (agent?.incognito) return false;

  const taskNow = store.task(task.id);
  const unchanged = JSON.stringify(approval?.input ?? {}) === input;
  const goesOn = taskNow !== null && !ENDED.includes(taskNow.status);
  // At L0 the person decides each card.
  const covered = agent?.level !== 'L0' && ceoCovers(store, person, card, approval?.agentId ?? null);
  const ceoThere = store.agent(CEO_ID) !== null && store.archived(CEO_ID) === null;
  if (unchanged && goesOn && covered && ceoThere) return true;
  announceTaskNews(engine, task.id, 'approval', messageId);
  return false;
}

/** Applies the decision in the same way as a person's click. */
function decide(
  engine: CeoApprovalsEngine,
  messageId: string,
  decision: 'approve' | 'reject',
  rationale: string,
): void {
  const reason = rationale || (decision === 'approve' ? 'passt zum Auftrag' : 'passt nicht zum Auftrag');
  try {
    engine.tasks.decideApproval(
      messageId,
      { decision, rationale, scope: 'once' },
      { kind: 'ceo', agentId: CEO_ID, reason },
    );
  } catch (error) {
    if (!(error instanceof HttpError && (error.status === 409 || error.status === 404))) throw error;
    // A decision that the person has made in the meantime stands. An open card waits for them, for example to sign in.
    note(engine, messageId, `${NOT_DECIDED} ${error.message}`);
  }
}

/** Writes on an open card why it waits for the person, and reports it in their conversation with the CEO. */
function note(engine: CeoApprovalsEngine, messageId: string, text: string): void {
  const card = openCard(engine.store.message(messageId));
  if (!card) return;
  changeCard(engine, messageId, { ...card, ceoNote: cut(text, NOTE_MAX) });
  if (card.taskId) announceTaskNews(engine, card.taskId, 'approval', messageId);
}
