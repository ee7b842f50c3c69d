/** Runs the approved version of a call exactly once. */

import { type Fields, isRecord } from '@norv/shared/json';
import { editLosesSecret } from '#base/masking.ts';
import { hasRedactedSignature } from '#db/store/core.ts';
import { BROWSER_PREFIX } from '#runtime/browser-mcp.ts';
import { versionToRun } from '#services/approval/policy/gate-order.ts';
import { displayText, fieldsOf, stable } from '#services/approval/policy/text.ts';
import type { TasksEngine } from '../state.ts';
import type { CheckResult } from '../types.ts';
import { type Action, addCallStep, type Call, classifyInRun, denyBlocked, storedInput } from './call.ts';

const BROKEN_SIGNATURE = 'Signatur geschwärzt — Link in dieser Fassung ungültig';

/**
 * The arguments of a browser call that contain an element's number, each with the argument that describes the element.
 */
const TARGETS = { target: 'element', startTarget: 'startElement', endTarget: 'endElement' };
const FORM_FIELD_TARGETS = { target: 'name' };

/**
 * Looks for an approval that was given after its call had stopped waiting. The next call of the same tool then runs the
 * approved version.
 */
export function earlierApproval(engine: TasksEngine, call: Call): CheckResult | null {
  const { store } = engine;
  const { run, tool, input, preset } = call;
  const approval = preset?.fresh ? null : store.openUpfrontApproval(run.taskId, tool);
  if (!approval) return null;
  store.approvalConsumed(approval.id);

  const changed = approval.inputChanged !== null;
  const approved = { input: changed ? approval.inputChanged : approval.input, changed };
  const isSameCall = isSameAction(tool, storedInput(engine, call), approval.input);
  // The approved version is stored with masked secrets, which must not be written to a file or a path. Judge the new
  // call by itself instead.
  if (!isSameCall && editLosesSecret(tool, approval.input, approved.input)) return null;

  const action = withInput(
    engine,
    call,
    versionToRun({ tool, input, runDir: run.runDir }, approved, isSameCall),
  );
  // A preset describes the new call, but the step has to name the approved version, which runs.
  const card = preset && approval.messageId ? store.message(approval.messageId)?.card : null;
  const classification =
    card?.type === 'approval' ? { ...action.classification, title: card.title } : action.classification;
  return runApproved(engine, { ...action, classification }, approval.id, { addStep: true });
}

/**
 * Returns the action with another input. A preset classification is kept, because only the caller could make a new one.
 */
export function withInput(
  engine: TasksEngine,
  { run, tool, preset, classification }: Action,
  input: unknown,
): Action {
  return {
    run,
    tool,
    input,
    preset,
    classification: preset ? classification : classifyInRun(engine, run, tool, input),
  };
}

/**
 * Allows the approved version. Call after the approval was marked as consumed. Refuses the version if it is blocked by
 * now.
 */
export function runApproved(
  engine: TasksEngine,
  action: Action,
  approvalId: string,
  { addStep }: { addStep: boolean },
): CheckResult {
  if (action.classification.blocked !== undefined)
    return denyBlocked(engine, action, action.classification.blocked);
  if (hasRedactedSignature(JSON.stringify(action.input) ?? '')) {
    addCallStep(engine, action, ` (freigegeben; ${BROKEN_SIGNATURE})`, 'approved');
  } else if (addStep) {
    addCallStep(engine, action, ' (freigegeben)', 'approved');
  }
  const files = engine.tasks.approvalFiles(approvalId);
  return { behavior: 'allow', updatedInput: action.input, ...(files && { files }), approved: true };
}

/**
 * Whether two calls do the same. Element numbers are valid only for one snapshot of the page, so the elements are
 * compared by their descriptions.
 */
function isSameAction(tool: string, asked: unknown, approved: unknown): boolean {
  const comparable = (input: unknown) =>
    stable(tool.startsWith(BROWSER_PREFIX) ? withoutNumbers(input) : input);
  if (stable(asked) === stable(approved)) return true;
  return comparable(asked) === comparable(approved) && describesAllElements(approved);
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
