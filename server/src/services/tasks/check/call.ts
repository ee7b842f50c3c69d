/** Classifies a tool call of a task by the policy, the person's rules and the task's level, and records its steps. */

import type { Agent } from '@norv/shared/records/agent';
import type { StepDecision } from '@norv/shared/records/task';
import type { ApprovalRow } from '#db/store/approvals.ts';
import type { Engine } from '#engine/index.ts';
import { absoluteBrowserFilename } from '#services/approval/policy/browser.ts';
import { classify } from '#services/approval/policy/classify.ts';
import type { Decision } from '#services/approval/policy/decide.ts';
import {
  effectiveRule,
  filterScopes,
  firstDecision,
  type Rules,
} from '#services/approval/policy/gate-order.ts';
import { grantFor } from '#services/approval/policy/grants.ts';
import type { Classification, GrantOffer } from '#services/approval/policy/record.ts';
import type { Trust } from '#services/approval/policy/targets.ts';
import { displayText, fieldsOf, firstText } from '#services/approval/policy/text.ts';
import type { AskedCall } from '#services/approval/same-call.ts';
import { pageObstacle } from '#services/computers/browser-tools/obstacle.ts';
import { MAC_FOLDER_PATH } from '#services/computers/mac-folders.ts';
import { STOPPED } from '../cards/texts.ts';
import { unqueueDecision } from '../prompts.ts';
import type { RunContext, TasksEngine } from '../state.ts';
import { addStep } from '../status.ts';
import type { CheckPreset, CheckResult } from '../types.ts';
import { takeUnreadWords } from '../words.ts';
import { isAccessKey } from './access.ts';
import { levelFor } from './levels.ts';

/**
 * One version of a call with its classification. A call can have two: the agent's own, and the one that a person
 * approved.
 */
export interface Action {
  run: RunContext;
  tool: string;
  input: unknown;
  preset: CheckPreset | undefined;
  classification: Classification;
}

export interface Call extends Action {
  agent: Agent;
  rules: Rules;
  /** The person's trust rules that cover the call. */
  trust: Trust | null;
  /** The decision by rules and level, before approvals and grants are considered. */
  decision: Decision;
  /** The grant that an approval card would offer for later calls. */
  grant: GrantOffer;
  /** The task comes from an external run, a call or a hand-back. */
  isForeign: boolean;
}

/** The part of a grant's key that marks scripts for one app. */
const SCRIPT_GRANT = 'automation|app:';

export const SKILL_CHANGED = 'Skills mit eigenen Rechten gibt es in Norvd nicht.';

export function judge(
  engine: TasksEngine,
  run: RunContext,
  agent: Agent,
  tool: string,
  asked: unknown,
  preset: CheckPreset | undefined,
): Call {
  // Use an absolute path, so that the check, the card and the browser refer to the same file.
  const input = absoluteBrowserFilename(tool, asked, run.runDir);
  const classification = preset?.classification ?? classifyInRun(engine, run, tool, input);
  const { ask, trust } = engine.approvalRules.verdict(
    engine.store.taskOwner(run.taskId),
    agent.id,
    tool,
    input,
    classification,
  );
  const rules: Rules = {
    askRule: classification.blocked === undefined ? ask : null,
    toolRule: run.external && preset?.rule === 'allow' ? 'default' : preset?.rule,
  };
  const level = levelFor(engine, agent, run.taskId, run.external);
  const isForeign = level.capped;

  const offer = grantFor(tool, input, classification);
  const isOnceOnly = effectiveRule(rules) === 'ask' || (isForeign && offer.key.includes(SCRIPT_GRANT));
  // Permissions for later tasks don't count at L0, where each effect needs a card. Access to the Mac is a setting.
  const isLasting = !run.external && (level.level !== 'L0' || isAccessKey(offer.key));
  const grant: GrantOffer = isOnceOnly
    ? { ...offer, scopes: ['once'] }
    : filterScopes(offer, (scope) => scope !== 'always' || isLasting);
  const decision = firstDecision(classification, rules, level);
  return { run, tool, input, preset, classification, agent, rules, trust, decision, grant, isForeign };
}

/** Applies the policy's classification, and two additional rules for runs with a shell. */
export function classifyInRun(
  engine: TasksEngine,
  run: RunContext,
  tool: string,
  input: unknown,
): Classification {
  const { tasks } = engine;
  const classification = classify(tool, input, tasks.classContext(run.agentId, run.taskId));
  if (!run.containerShell || classification.blocked !== undefined) return classification;
  const fields = fieldsOf(input);
  // With a shell, the agent could change a skill file so that it grants tools or runs hooks.
  if (tool === 'Skill' && !tasks.skillUntouched(run, skillName(input))) {
    return { ...classification, blocked: SKILL_CHANGED };
  }
  if (
    tool === 'Bash' &&
    MAC_FOLDER_PATH.test(displayText(fields.command)) &&
    engine.macFoldersFor(run.computerKey).length
  ) {
    const alwaysAsk =
      'Der Befehl liest deine Mac-Ordner — im Auftrag nur nach deinem Klick, im Chat sind sie frei lesbar';
    return { ...classification, grant: undefined, alwaysAsk, onceOnly: true };
  }
  return classification;
}

export function skillName(input: unknown): string {
  return firstText(fieldsOf(input), 'skill', 'command', 'name');
}

/** Why a browser call can't run on the page that it would meet now; null if it can. */
export async function otherPage(
  engine: TasksEngine,
  { run, tool, input }: Pick<Action, 'run' | 'tool' | 'input'>,
  signal: AbortSignal,
): Promise<string | null> {
  const obstacle = await pageObstacle(engine, { key: run.computerKey, runId: run.runId, tool, input });
  return signal.aborted ? STOPPED : obstacle;
}

/** Returns the input in the form in which the store keeps it: without secrets and link signatures. */
function storedInput({ store }: Pick<Engine, 'store'>, { run, input }: Action): unknown {
  return store.maskedValue(input ?? {}, store.maskUser({ taskId: run.taskId }));
}

/** Describes the call for the search for an earlier card or approval. */
export function askedCall(engine: Pick<Engine, 'store'>, call: Action): AskedCall {
  return { tool: call.tool, stored: storedInput(engine, call), files: call.preset?.files };
}

/**
 * Returns title and preview of the action. They are made from the masked input, because cutting could leave a part of a
 * secret that the masking would not recognise.
 */
export function wording(engine: TasksEngine, action: Action): Pick<Classification, 'title' | 'preview'> {
  const { run, tool, input, preset, classification } = action;
  if (preset) return classification;
  const stored = storedInput(engine, action);
  if (JSON.stringify(stored) === JSON.stringify(input)) return classification;
  return classify(tool, stored, engine.tasks.classContext(run.agentId, run.taskId));
}

/** Writes the action's title, followed by `suffix`, to the task's timeline. */
export function addCallStep(
  engine: TasksEngine,
  action: Action,
  suffix: string,
  decision: StepDecision,
): void {
  const { run, tool, input, classification } = action;
  addStep(engine, run, tool, classification.effect, wording(engine, action).title + suffix, decision, input);
}

export function denyBlocked(engine: TasksEngine, action: Action, reason: string): CheckResult {
  const { run, tool } = action;
  addCallStep(engine, action, ` — gesperrt: ${reason}`, 'blocked');
  engine.store.audit(run.agentId, 'action.blocked', run.taskId, { tool, reason });
  return deny(`Nicht erlaubt: ${reason}`);
}

/** Refuses an action with what the person has said outside of the task, if its agent does not know that yet. */
export function heldByWords(
  engine: TasksEngine,
  { run, tool }: Call,
  approval: ApprovalRow | null | undefined,
): CheckResult | null {
  const message = takeUnreadWords(engine, run, approval);
  if (!message) return null;
  // The refusal says that the agent may call again. Another run about the decision would urge the agent to.
  if (approval) unqueueDecision(engine.store, run.taskId, approval.messageId);
  const step = 'Nicht ausgeführt — der Nutzer hat inzwischen noch etwas gesagt';
  addStep(engine, run, tool, 'internal', step, 'auto');
  return { behavior: 'deny', message, instead: true };
}

export function deny(message: string): CheckResult {
  return { behavior: 'deny', message };
}
