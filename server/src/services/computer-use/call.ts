/**
 * One call of a computer-use tool.
 *
 * The steps run in a fixed order, and the first one that returns a result ends the call. The order protects the
 * person: a script is checked before any card is shown, access is granted before the approval, and arguments that the
 * person has edited on a card are checked again. Settings and capabilities may change during every card and every
 * wait, so each step reads them again.
 */

import { normalizeAppleScript } from '@norv/shared/applescript/normal-form';
import { accessNeed, invalidDir } from '@norv/shared/computer-use/access';
import { hasFeature, helperOutdated, helperOutdatedText } from '@norv/shared/computer-use/capabilities';
import type { HelperApproval } from '@norv/shared/computer-use/helper-result';
import type { AccessNeed } from '@norv/shared/computer-use/settings';
import { computerUseTool, NO_BACKGROUND_TOOLS } from '@norv/shared/computer-use/tools';
import { type Fields, fields } from '@norv/shared/json';
import type { McpResult } from '#base/mcp/tool.ts';
import {
  COMPUTER_USE_PREFIX,
  isScriptTooLong,
  SCRIPT_TOO_LONG,
} from '#services/approval/policy/computer-use.ts';
import type { Classification } from '#services/approval/policy/record.ts';
import { followUpCard, targetClassification } from './cards.ts';
import { failedAnswer, type HelperAnswer } from './device.ts';
import type { HelperRun } from './helper-run.ts';
import { needText } from './need-text.ts';
import { appleScriptAccess, appleScriptProblem, type ScriptAccess } from './script-check.ts';
import { waitForDevice } from './wait.ts';

/** The largest number of access cards per call. A script can use several apps. */
const MAX_ACCESS_CARDS = 6;

/** The longest app name and folder, in characters. A Mac has no longer ones, and cards and the log would repeat them. */
const TARGET_MAX = 1000;

/** Longer than the helper's own limit of 120 s for commands, scripts and waiting until the person pauses. */
const LONG_CALL_MS = 150_000;
const SHORT_CALL_MS = 60_000;

const TARGET_CHANGED =
  'Das Ziel hat sich geändert, seit du es freigegeben hast. Schau nach und versuch es noch einmal.';

interface ToolCall {
  readonly helperRun: HelperRun;
  /** The tool's name without the server's prefix. */
  readonly tool: string;
  readonly signal: AbortSignal;
  /** The current arguments: normalised, and including the person's edits. */
  input: Fields;
  /** The data with which the helper draws the agent's figure. Repetitions of the call use the same. */
  mascot?: Fields;
}

/** The result that ends a call. A plain text is a success. */
type End = string | McpResult;

const STEPS: readonly ((call: ToolCall) => End | null | Promise<End | null>)[] = [
  refuseWrongType,
  refuseLongTarget,
  normalizeScript,
  requestAccess,
  checkScriptAccess,
  askApproval,
  awaitDevice,
];

export async function runToolCall(
  helperRun: HelperRun,
  tool: string,
  args: Fields,
  signal: AbortSignal,
): Promise<End> {
  const call: ToolCall = { helperRun, tool, signal, input: withoutServerArguments(args) };
  for (const step of STEPS) {
    const end = await step(call);
    if (end !== null) return end;
  }
  return operate(call);
}

/**
 * Refuses a list or an object in place of a text: the checks of scripts and commands read only texts, while the helper
 * might run anything. Numbers that a model sends as a text are left alone.
 */
function refuseWrongType({ tool, input }: ToolCall): End | null {
  const { inputSchema, background, session } = computerUseTool(tool) ?? {};
  const schemas = {
    ...session?.properties,
    ...background?.inputSchema?.properties,
    ...inputSchema?.properties,
  };
  const wrong = Object.entries(input).find(
    ([name, value]) => schemas[name]?.type === 'string' && value != null && typeof value !== 'string',
  );
  return wrong ? refuse(`„${wrong[0]}“ muss ein Text sein.`) : null;
}

function refuseLongTarget({ input }: ToolCall): End | null {
  const isLong = [input.app, input.cwd].some((name) => typeof name === 'string' && name.length > TARGET_MAX);
  return isLong ? refuse('Der Name der App oder des Ordners ist zu lang.') : null;
}

/** Normalises a script. Cards show and the helper runs exactly this form. */
function normalizeScript(call: ToolCall): End | null {
  const { applescript } = call.input;
  if (call.tool !== 'automation' || typeof applescript !== 'string') return null;
  if (isScriptTooLong(applescript)) return refuse(SCRIPT_TOO_LONG);
  const normalized = normalizeAppleScript(applescript);
  call.input = { ...call.input, applescript: normalized };
  const problem = appleScriptProblem(normalized, call.helperRun.background);
  return problem === null ? null : refuse(problem);
}

/** Asks for each missing level, app or folder in turn. Later steps refuse the call if something is still missing. */
async function requestAccess(call: ToolCall): Promise<End | null> {
  for (let cards = 0; cards < MAX_ACCESS_CARDS; cards++) {
    const missing = missingAccess(call);
    if (!missing) return null;
    if (missing.error !== undefined) return refuse(missing.error);
    const { need } = missing;
    const reason = need.kind === 'dir' ? invalidDir(need.value) : null;
    if (reason !== null) return refuse(`${need.value}: ${reason}`);
    const end = await requestOneAccess(call, need, ' Frag nicht noch einmal, mach ohne weiter.');
    if (end !== null) return end;
  }
  return null;
}

function missingAccess({ helperRun, tool, input }: ToolCall): ScriptAccess | null {
  const settings = helperRun.run.settings();
  const need = accessNeed(tool, input, settings);
  if (need) return { need };
  return tool === 'automation' ? appleScriptAccess(input, settings.apps, helperRun.background) : null;
}

function checkScriptAccess({ helperRun, tool, input }: ToolCall): End | null {
  if (tool !== 'automation') return null;
  const access = appleScriptAccess(input, helperRun.run.settings().apps, helperRun.background);
  if (!access) return null;
  return refuse(access.error ?? notReleased(access.need));
}

/**
 * Runs the task's approval check. A person may edit the arguments on the card, so the edited ones are checked like
 * those of the agent.
 */
async function askApproval(call: ToolCall, card?: Classification): Promise<End | null> {
  const { helperRun, tool, signal } = call;
  const name = COMPUTER_USE_PREFIX + tool;
  const result = await helperRun.whileAsking(() => helperRun.run.check(name, call.input, signal, card));
  if (result.behavior === 'deny') return refuse(result.message || 'Abgelehnt.');
  call.input = withoutServerArguments(fields(result.updatedInput ?? call.input));
  return refuseWrongType(call) ?? normalizeScript(call) ?? checkScriptAccess(call);
}

async function awaitDevice({ helperRun, signal }: ToolCall): Promise<End | null> {
  const obstacle = await waitForDevice(helperRun, helperRun.run, signal);
  return obstacle === null ? null : refuse(obstacle);
}

/**
 * Calls the helper until the action is done. The helper stops and asks if an app or folder is missing, and before
 * actions with an effect on others.
 */
async function operate(call: ToolCall): Promise<End> {
  const { helperRun } = call;
  const { device, run } = helperRun;
  let answer = await callHelper(call);
  if (answer.request) {
    const end = await requestOneAccess(call, answer.request);
    if (end !== null) return end;
    answer = await callHelper(call);
  }

  const confirmed: HelperApproval[] = [];
  while (answer.approval) {
    const { approval, foreground } = answer;
    if (foreground) run.notice?.(foreground);
    if (confirmed.length > 0 && !followUpCard(confirmed, approval)) return refuse(TARGET_CHANGED);
    const inSessions = hasFeature(device.hello.capabilities, 'session');
    const end = await askApproval(call, targetClassification(approval, inSessions));
    if (end !== null) return end;
    confirmed.push(approval);
    answer = await callHelper(call, approval.nonce);
  }

  if (answer.foreground) run.notice?.(answer.foreground);
  if (answer.avatarMissing) helperRun.imageMissing();
  return { content: answer.content, isError: answer.isError };
}

/**
 * Calls the helper, unless it has been replaced by an outdated one or the agent's level was lowered during a card or
 * a wait. `nonce` comes from the approval request that the person has confirmed.
 */
async function callHelper(call: ToolCall, nonce?: string): Promise<HelperAnswer> {
  const { helperRun, tool, input, signal } = call;
  const { device, run, background } = helperRun;
  const { name, capabilities } = device.hello;
  if (helperOutdated(capabilities)) return failedAnswer(helperOutdatedText(name));
  const settings = run.settings();
  // Called without arguments, this checks only the level.
  const need = accessNeed(tool, {}, settings);
  if (need) return failedAnswer(notReleased(need));

  call.mascot ??= helperRun.mascotArguments();
  const args = {
    ...input,
    ...call.mascot,
    _agent: run.agentName,
    ...(run.agentColor && { _agentColor: run.agentColor }),
    _allowedApps: settings.apps,
    _allowedDirs: settings.dirs,
    _autonomy: settings.autonomy,
    ...(background && backgroundArguments(helperRun, tool)),
    ...(nonce !== undefined && { _confirmed: nonce }),
  };
  const isLong = tool === 'shell' || tool === 'automation' || (background && tool !== 'clipboard');
  return device.helperCall(tool, args, signal, isLong ? LONG_CALL_MS : SHORT_CALL_MS);
}

function backgroundArguments({ device, run }: HelperRun, tool: string): Fields {
  if (tool === 'automation') return { _keepFront: true };
  if (NO_BACKGROUND_TOOLS.has(tool)) return {};
  const { capabilities } = device.hello;
  const cards = [
    ...(hasFeature(capabilities, 'relaunch') ? ['relaunch'] : []),
    ...(hasFeature(capabilities, 'visible') ? ['visible'] : []),
    ...(hasFeature(capabilities, 'session') ? ['space', 'session'] : []),
  ];
  return {
    _mode: 'background',
    ...(run.runId && { _run: run.runId }),
    ...(cards.length > 0 && { _cards: cards }),
  };
}

/** Asks for one access. Returns null if the person has granted it. */
async function requestOneAccess(
  { helperRun, tool, signal }: ToolCall,
  need: AccessNeed,
  advice = '',
): Promise<End | null> {
  const answer = await helperRun.whileAsking(() => helperRun.run.request(need, tool, signal));
  if (answer === true) return null;
  if (answer === false) return refuse(notReleased(need) + advice);
  return `${notReleased(need)} ${answer.instead}`;
}

function notReleased(need: AccessNeed): string {
  return `Nicht freigegeben: ${needText(need)}.`;
}

/** Removes arguments that only the server may set. Their names begin with "_". */
function withoutServerArguments(args: Fields): Fields {
  return Object.fromEntries(Object.entries(args).filter(([name]) => !name.startsWith('_')));
}

function refuse(text: string): McpResult {
  return { content: [{ type: 'text', text }], isError: true };
}
