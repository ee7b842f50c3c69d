/**
 * Finds what a person has decided, or can still decide, about a call that an agent makes again. The checks of tasks and
 * of chats both use it, so that a request has one card and an approval allows exactly its own action.
 */

import { type Fields, isRecord } from '@norv/shared/json';
import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { ApprovalRow } from '#db/store/approvals.ts';
import type { Engine } from '#engine/index.ts';
import { BROWSER_PREFIX } from '#runtime/browser-mcp.ts';
import { ANNOUNCE_TOOL } from '#services/tasks/browser-answers.ts';
import { isAccessKey } from '#services/tasks/check/access.ts';
import type { PlannedFile } from './policy/planned-files.ts';
import { displayText, fieldsOf, stable } from './policy/text.ts';

type ApprovalsEngine = Pick<Engine, 'store' | 'tasks' | 'now' | 'waiting' | 'apps'>;

/** Where the call is made: in a task, or by an agent in a chat. */
export type CallPlace = { taskId: string } | { chatId: string; agentId: string };

export interface AskedCall {
  tool: string;
  /** The input as the store keeps it, without secrets and link signatures. */
  stored: unknown;
  /** The files that the call would send. */
  files: readonly PlannedFile[] | undefined;
}

export interface FoundApproval {
  approval: ApprovalRow;
  /** The call is the approved version itself, so its own input can run. Otherwise the approved version replaces it. */
  isApprovedVersion: boolean;
}

/** How long an approved action can be made up for. The money that was due then may have been paid by hand since. */
export function approvalMaxAgeMs(isPayment: boolean): number {
  return (isPayment ? 1 : 3) * 24 * 60 * 60_000;
}

/**
 * The arguments of a browser call that contain an element's number, each with the argument that describes the element.
 */
const TARGETS = { target: 'element', startTarget: 'startElement', endTarget: 'endElement' };
const FORM_FIELD_TARGETS = { target: 'name' };

/** Returns an unused approval that covers the call. The caller has to mark it as used. */
export function findApproval(
  engine: ApprovalsEngine,
  place: CallPlace,
  call: AskedCall,
): FoundApproval | null {
  const candidates = approvalsAt(engine, place, call.tool, 'approved').filter(
    (row) =>
      isInTime(engine, place, row) && hasSameFiles(engine, row, call) && !isOutdated(engine, row, call),
  );
  const approved = candidates.find((row) => isSameAction(call, approvedVersion(engine, place, row)));
  if (approved) return { approval: approved, isApprovedVersion: true };
  const edited = candidates.find(({ input }) => isSameRequest(call, input));
  return edited ? { approval: edited, isApprovedVersion: false } : null;
}

/**
 * Whether the approval is for this call, but for an account that is no longer signed in, of an old payment, or of a file
 * that somebody has corrected since. The person is asked anew, and must not have allowed the action twice.
 */
export function isAskedAnew(
  engine: ApprovalsEngine,
  place: CallPlace,
  call: AskedCall,
  row: ApprovalRow,
): boolean {
  const card = row.messageId ? engine.store.message(row.messageId)?.card : null;
  if (card?.type !== 'approval') return false;
  if (namesAccount(engine, card) && !isOldPayment(engine, row) && !isOutdated(engine, row, call))
    return false;
  return isSameRequest(call, row.input) || isSameAction(call, approvedVersion(engine, place, row));
}

function approvedVersion(
  { store }: ApprovalsEngine,
  place: CallPlace,
  { input, inputChanged }: ApprovalRow,
): unknown {
  if (inputChanged === null) return input;
  // A person's edits are stored as typed, so they may contain values that the call's stored input lacks.
  const maskFor = store.maskUser('taskId' in place ? { taskId: place.taskId } : { chatId: place.chatId });
  return store.maskedValue(inputChanged, maskFor);
}

/** Returns the open card that asks for the same call, unless another call is waiting for it. */
export function findOpenCard(
  engine: ApprovalsEngine,
  place: CallPlace,
  call: AskedCall,
): { message: Message; card: CardOf<'approval'> } | null {
  const { store, tasks } = engine;
  for (const row of approvalsAt(engine, place, call.tool, 'open')) {
    if (!row.messageId || tasks.cards.isAwaited(row.messageId)) continue;
    // An announcement in other words may be about another purchase, and nobody would read it on a card seen before.
    if (!isSameAction(call, row.input) || !hasSameFiles(engine, row, call)) continue;
    const message = store.message(row.messageId);
    const card = message?.card;
    if (!message || card?.type !== 'approval' || card.status !== 'open' || isAccessKey(card.grant?.key))
      continue;
    return { message, card };
  }
  return null;
}

function approvalsAt(
  engine: ApprovalsEngine,
  place: CallPlace,
  tool: string,
  status: 'open' | 'approved',
): ApprovalRow[] {
  const { store } = engine;
  const rows =
    'taskId' in place
      ? store.taskApprovals(place.taskId, tool, status)
      : store.chatApprovals(place.chatId, place.agentId, tool, status);
  return rows.filter(({ messageId }) => {
    const card = messageId ? store.message(messageId)?.card : null;
    return card?.type !== 'approval' || namesAccount(engine, card);
  });
}

/**
 * The approvals of a task end with the task or after three days, and one in a chat is valid as long as it has its entry
 * in the queue. A payment ends after a day, even if the machine has slept in the middle of the turn that was told of it.
 */
export function isInTime(engine: ApprovalsEngine, place: CallPlace, approval: ApprovalRow): boolean {
  if (isOldPayment(engine, approval)) return false;
  if ('taskId' in place) return !isOlder(engine, approval, approvalMaxAgeMs(false));
  const entry = { cause: 'card', ref: approval.messageId ?? '', chatId: place.chatId } as const;
  return engine.waiting.of(entry).length > 0;
}

function isOldPayment(engine: ApprovalsEngine, approval: ApprovalRow): boolean {
  return approval.effect === 'money' && isOlder(engine, approval, approvalMaxAgeMs(true));
}

function isOlder({ now }: ApprovalsEngine, { decided }: ApprovalRow, ageMs: number): boolean {
  return Date.parse(decided ?? '') <= now().getTime() - ageMs;
}

/**
 * Whether the card, or what is known of a call, names the account with which the call would run now. Cards of earlier
 * releases have it only in their title.
 */
export function namesAccount(
  { apps }: Pick<Engine, 'apps'>,
  { tool, title, app }: Pick<CardOf<'approval'>, 'tool' | 'title' | 'app'>,
): boolean {
  const account = apps.accountOf(tool);
  if (account === undefined) return true;
  return app?.account === undefined ? account === null || title.includes(account) : app.account === account;
}

/** Whether the files that the approval covers have the same contents as those of the call. */
export function hasSameFiles(
  { tasks }: Pick<Engine, 'tasks'>,
  { id }: Pick<ApprovalRow, 'id'>,
  { files = [] }: Partial<Pick<AskedCall, 'files'>>,
): boolean {
  if (files.length === 0) return true;
  const bound = tasks.approvalFiles(id) ?? [];
  return files.every(({ field, value, sha256 }) => {
    const same = bound.find((file) => file.field === field && file.value === value);
    return !same || same.sha256 === sha256;
  });
}

/** Whether a file of the call has got a newer version that the approved card did not name. */
function isOutdated(
  { tasks }: Pick<Engine, 'tasks'>,
  { id }: Pick<ApprovalRow, 'id'>,
  { files = [] }: AskedCall,
): boolean {
  const bound = tasks.approvalFiles(id) ?? [];
  return files.some(
    ({ field, value, newer }) =>
      newer && bound.some((file) => file.field === field && file.value === value && !file.newer),
  );
}

/** Whether the agent asks for the same. It words an announcement anew each time, and is told the approved wording. */
function isSameRequest(call: AskedCall, approved: unknown): boolean {
  return call.tool === ANNOUNCE_TOOL || isSameAction(call, approved);
}

/**
 * Whether two calls do the same. Element numbers are valid only for one snapshot of the page, so the elements are
 * compared by their descriptions.
 */
function isSameAction({ tool, stored }: AskedCall, approved: unknown): boolean {
  const comparable = (input: unknown) => stable(comparableInput(tool, input));
  if (stable(stored) === stable(approved)) return true;
  if (comparable(stored) !== comparable(approved)) return false;
  return !tool.startsWith(BROWSER_PREFIX) || describesAllElements(approved);
}

function comparableInput(tool: string, input: unknown): unknown {
  if (tool.startsWith(BROWSER_PREFIX)) return withoutNumbers(input);
  // The agent describes the same command in other words each time.
  return tool === 'Bash' ? { ...fieldsOf(input), description: undefined } : input;
}

function withoutNumbers(input: unknown): Fields {
  const blank = (part: Fields, targets: object): Fields =>
    Object.fromEntries(
      Object.entries(part).map(([name, value]) => [name, Object.hasOwn(targets, name) ? null : value]),
    );
  const call = blank(fieldsOf(input), TARGETS);
  if (!Array.isArray(call.fields)) return call;
  return {
    ...call,
    fields: call.fields.map((field) => (isRecord(field) ? blank(field, FORM_FIELD_TARGETS) : field)),
  };
}

function describesAllElements(input: unknown): boolean {
  const isDescribed = (part: Fields, targets: Record<string, string>) =>
    Object.entries(targets).every(
      ([target, text]) => part[target] === undefined || displayText(part[text]).trim() !== '',
    );
  const call = fieldsOf(input);
  const formFields = Array.isArray(call.fields) ? call.fields.map(fieldsOf) : [];
  return isDescribed(call, TARGETS) && formFields.every((field) => isDescribed(field, FORM_FIELD_TARGETS));
}
