/**
 * The approval check of task runs. A tool call is allowed, refused, or waits for a card.
 *
 * The first checks need no classification: a reserved tool name, a run that has to end, open supplements and the
 * availability of the browser. Then the call is classified (`call.ts`) and passes `STEPS`, of which the first result
 * counts. If there is none, the person is asked with a card (`card.ts`).
 *
 * Guarantees:
 * - An approval is used at most once, because it is marked as consumed before the call is allowed (`approved.ts`).
 * - Level, rules, grants and markers are read again for every call, and only by key or index.
 * - Cards and steps are worded from the masked input.
 *
 * Keep in mind:
 * - The check shares its rules with the chats' check through `services/approval/policy/gate-order.ts`.
 */

import type { ToolRule } from '@norv/shared/records/apps';
import { StorageError, skipDuringOutage } from '#db/outage.ts';
import { BROWSER_PREFIX } from '#runtime/browser-mcp.ts';
import {
  effectiveRule,
  isTooLarge,
  isTooLongForCard,
  TOO_LARGE,
  TOO_LONG_TO_ASK,
} from '#services/approval/policy/gate-order.ts';
import type { PlannedFile } from '#services/approval/policy/planned-files.ts';
import type { Classification } from '#services/approval/policy/record.ts';
import { canBeTrusted, trustLabel } from '#services/approval/policy/targets.ts';
import { namesAccount } from '#services/approval/same-call.ts';
import { OTHER_ACCOUNT } from '#services/apps/oauth/errors.ts';
import { browserObstacle } from '#services/computers/browser-tools/obstacle.ts';
import { askForScreen } from '../cards/kept-screen.ts';
import { CANCELLED, GONE, PAUSE, STOPPED } from '../cards/texts.ts';
import { afterPause, canContinue, suspendRun } from '../cards/waits.ts';
import { skillUntouchedOnNode } from '../files.ts';
import type { RunContext, TasksEngine } from '../state.ts';
import { addStep, agentStepTool, mustTask, NORVD_STEP_TOOLS } from '../status.ts';
import { unreadNews } from '../supplements/news.ts';
import type { CheckPreset, CheckResult, GatewayResult } from '../types.ts';
import { sentenceForTask } from '../words.ts';
import { earlierApproval } from './approved.ts';
import {
  addCallStep,
  type Call,
  deny,
  denyBlocked,
  judge,
  otherPage,
  SKILL_CHANGED,
  skillName,
} from './call.ts';
import { askPerson } from './card.ts';

type Step = (engine: TasksEngine, call: Call) => CheckResult | null;

const STEPS: readonly Step[] = [blocked, earlierApproval, rememberedGrant, trustRule, allowedByLevel];

export async function check(
  engine: TasksEngine,
  run: RunContext,
  tool: string,
  input: unknown,
  signal: AbortSignal,
  preset?: CheckPreset,
): Promise<CheckResult> {
  try {
    if (NORVD_STEP_TOOLS.has(tool)) return denyReservedName(engine, run, tool);
    if (run.paused) return deny(afterPause(engine, run));
    if (isTooLarge(input)) return deny(TOO_LARGE);
    const refusal =
      interruption(engine, run, tool, signal) ??
      (tool.startsWith(BROWSER_PREFIX) ? await browserRefusal(engine, run, tool, signal) : null);
    if (refusal) return refusal;

    const agent = engine.store.agent(run.agentId);
    if (!agent) return deny(GONE);
    const call = judge(engine, run, agent, tool, input, preset);
    if (tool.startsWith(BROWSER_PREFIX) && call.classification.blocked === undefined) {
      const page = await otherPage(engine, call, signal);
      if (page) return deny(page);
    }
    if (
      tool === 'Skill' &&
      run.containerShell &&
      !(await skillUntouchedOnNode(engine, run, skillName(input)))
    ) {
      return denyBlocked(engine, call, SKILL_CHANGED);
    }
    const sentence =
      run.news.mayActOutside(tool, call.classification.effect) && sentenceForTask(engine, run.taskId);
    if (sentence) {
      await sentence;
      const late = canContinue(engine, run) ? interruption(engine, run, tool, signal) : deny(CANCELLED);
      if (late) return late;
    }
    // Permissions are for the account that was signed in before the call's details were read and the sentence ended.
    if (!namesAccount(engine, { ...call.classification, tool })) return deny(OTHER_ACCOUNT);
    for (const step of STEPS) {
      const result = step(engine, call);
      if (result) return result;
    }
    if (isTooLongForCard(call.input)) return deny(TOO_LONG_TO_ASK);
    return await askPerson(engine, call, signal);
  } catch (error) {
    if (error instanceof StorageError) return deny(error.message);
    throw error;
  }
}

/** `check` for a call through the app gateway. */
export async function checkGateway(
  engine: TasksEngine,
  run: RunContext,
  tool: string,
  input: unknown,
  classification: Classification,
  rule: ToolRule,
  signal: AbortSignal,
  { files }: { files?: PlannedFile[] } = {},
): Promise<GatewayResult> {
  const result = await check(engine, run, tool, input, signal, { classification, rule, files });
  return result.behavior === 'allow'
    ? { allowed: true, input: result.updatedInput ?? input, files: result.files }
    : { allowed: false, message: result.message };
}

/**
 * Waits until the person hands the screen back. Returns null if the run may continue, else the answer for the agent. An
 * external task does not wait.
 */
export async function waitForScreen(
  engine: TasksEngine,
  run: RunContext,
  signal: AbortSignal,
): Promise<string | null> {
  const { computer, tasks, daemonOptions } = engine;
  if (!computer) return null;
  skipDuringOutage(() => {
    tasks.setStatus(run.taskId, 'waiting', { step: 'wartet: du steuerst gerade den Bildschirm' });
    engine.updateAgentStatus(run.agentId);
  });
  const control = run.external
    ? 'timeout'
    : await computer.waitOnControl(run.computerKey, signal, daemonOptions.waitMs);
  if (control === 'timeout') {
    suspendRun(run);
    const { agentId, taskId } = run;
    const { chatId } = mustTask(engine, taskId);
    skipDuringOutage(() => askForScreen(engine, run.computerKey, { agentId, chatId, taskId }));
    return PAUSE;
  }
  if (control === 'aborted') return STOPPED;
  return canContinue(engine, run) ? null : CANCELLED;
}

function denyReservedName(engine: TasksEngine, run: RunContext, name: string): CheckResult {
  const { store } = engine;
  const tool = agentStepTool(name);
  store.audit(run.agentId, 'action.blocked', run.taskId, { tool, reason: 'reserved' });
  addStep(engine, run, tool, 'internal', 'Werkzeugname, den Norvd selbst verwendet — gesperrt', 'blocked');
  return deny('Nicht erlaubt: Diesen Werkzeugnamen verwendet Norvd selbst — so ein Werkzeug gibt es nicht.');
}

/** Refuses a call that was aborted, or that may be obsolete because the person has added something to the task. */
function interruption(
  engine: TasksEngine,
  run: RunContext,
  tool: string,
  signal: AbortSignal,
): CheckResult | null {
  if (signal.aborted) return deny(STOPPED);
  const note = unreadNews(engine, run, signal, tool);
  if (!note) return null;
  addStep(engine, run, tool, 'internal', 'Nicht ausgeführt — der Nutzer hat den Auftrag ergänzt', 'auto');
  const message = `${note}\nDiese Aktion lief deshalb nicht — prüf sie mit der Ergänzung und ruf sie erneut auf, wenn sie noch passt.`;
  return { behavior: 'deny', message, instead: true };
}

async function browserRefusal(
  engine: TasksEngine,
  run: RunContext,
  tool: string,
  signal: AbortSignal,
): Promise<CheckResult | null> {
  const call = { key: run.computerKey, runId: run.runId, signal };
  const obstacle = await browserObstacle(engine, call, () => waitForScreen(engine, run, signal));
  if (obstacle) return deny(obstacle);
  // Check again: during the wait, another call may have timed out, or the person may have stopped or supplemented the
  // task.
  return run.paused ? deny(PAUSE) : interruption(engine, run, tool, signal);
}

function blocked(engine: TasksEngine, call: Call): CheckResult | null {
  return call.decision.kind === 'block' ? denyBlocked(engine, call, call.decision.reason) : null;
}

function rememberedGrant(engine: TasksEngine, call: Call): CheckResult | null {
  const { store, tasks } = engine;
  const { run, agent, grant } = call;
  if (call.decision.kind !== 'ask' || !grant.scopes.includes('task')) return null;
  if (tasks.state.taskGrants.get(run.taskId)?.has(grant.key)) {
    return allowApproved(engine, call, 'für diesen Auftrag erlaubt');
  }
  const isAlwaysAllowed =
    grant.scopes.includes('always') && store.hasGrant(agent.id, tasks.grantKey(run.taskId, grant.key));
  return isAlwaysAllowed ? allowApproved(engine, call, 'immer erlaubt') : null;
}

function trustRule(engine: TasksEngine, call: Call): CheckResult | null {
  const { run, tool, input, classification, trust } = call;
  if (call.decision.kind !== 'ask' || !trust || effectiveRule(call.rules) === 'ask') return null;
  if (!canBeTrusted(classification) || call.isForeign || !call.grant.scopes.includes('always')) return null;
  const { runId, taskId, agentId } = run;
  const targets = trustLabel(trust);
  const ruleId = trust.rules[0]?.id ?? '';
  engine.store.logRuleApproval({
    runId,
    taskId,
    agentId,
    tool,
    input,
    effect: classification.effect,
    ruleId,
    targets,
  });
  return allowApproved(engine, call, `Regel: ${targets}`);
}

function allowedByLevel(engine: TasksEngine, call: Call): CheckResult | null {
  if (call.decision.kind !== 'allow') return null;
  // Reading calls and commands are recorded from the harness's events.
  if (call.classification.effect !== 'read' && call.tool !== 'Bash') addCallStep(engine, call, '', 'auto');
  return { behavior: 'allow', updatedInput: call.input };
}

function allowApproved(engine: TasksEngine, call: Call, why: string): CheckResult {
  addCallStep(engine, call, ` (${why})`, 'approved');
  return { behavior: 'allow', updatedInput: call.input, approved: true };
}
