/** Decides each tool call of a chat turn: allows it, refuses it, or waits until a person decides on a card. */

import { isBroadDomain } from '@norv/shared/approvals/broad-domains';
import { EFFECT_LABEL, HARD_EFFECTS } from '@norv/shared/approvals/effects';
import type { Agent } from '@norv/shared/records/agent';
import type { ToolRule } from '@norv/shared/records/apps';
import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { grantKeyFor } from '#db/grant-keys.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { BROWSER_PREFIX } from '#runtime/browser-mcp.ts';
import { changeCard } from '#services/announce.ts';
import { changedInput, changeOfCard } from '#services/approval/changed-input.ts';
import { distinctTitle, indistinctCards, type NewCard } from '#services/approval/distinct-title.ts';
import { absoluteBrowserFilename } from '#services/approval/policy/browser.ts';
import { classify } from '#services/approval/policy/classify.ts';
import {
  type ApprovedVersion,
  effectiveRule,
  filterScopes,
  firstDecision,
  isTooLarge,
  isTooLongForCard,
  type Rules,
  TOO_LARGE,
  TOO_LONG_TO_ASK,
  versionToRun,
} from '#services/approval/policy/gate-order.ts';
import { grantFor } from '#services/approval/policy/grants.ts';
import { approvalFilesKey, type PlannedFile } from '#services/approval/policy/planned-files.ts';
import type { Classification, GrantOffer } from '#services/approval/policy/record.ts';
import { RISK_LEAK, riskLine } from '#services/approval/policy/risk-line.ts';
import {
  type ActionTargets,
  canBeTrusted,
  type Trust,
  trustLabel,
} from '#services/approval/policy/targets.ts';
import { fieldsOf } from '#services/approval/policy/text.ts';
import {
  type AskedCall,
  type FoundApproval,
  findApproval,
  findOpenCard,
  isAskedAnew,
  namesAccount,
} from '#services/approval/same-call.ts';
import type { ChangeNote } from '#services/approval/unread-news.ts';
import { heldByWords, openSentence, saidAfter, unreadWords } from '#services/approval/unread-words.ts';
import { showUnused } from '#services/approval/unused.ts';
import { OTHER_ACCOUNT } from '#services/apps/oauth/errors.ts';
import { browserObstacle, pageObstacle } from '#services/computers/browser-tools/obstacle.ts';
import type { ControlWait } from '#services/computers/manager/types.ts';
import { Attachments } from '#services/files/attachments/index.ts';
import { askForScreen } from '#services/tasks/cards/kept-screen.ts';
import {
  GONE,
  isRejectedByPerson,
  NO_CARD_YET,
  notApprovedResult,
  STOPPED,
} from '#services/tasks/cards/texts.ts';
import type { CardOutcome } from '#services/tasks/types.ts';
import {
  type ChatGate,
  type ChatToolsEngine,
  chatPerson,
  classContext,
  noteTool,
  PAUSE,
  pause,
  refresh,
  TAKEOVER_PAUSE,
} from './gate.ts';
import { forgetDecision, pauseText, replacedText, tellNextTurn } from './late.ts';
import { fetchesWeb, sendsOut } from './network.ts';

export type ChatCheck =
  | {
      behavior: 'allow';
      /** The input to run the tool with. It may differ from the call's own input. */
      updatedInput: unknown;
      /** The files that the person approved together with the call. */
      files?: PlannedFile[] | null;
    }
  /** `message` is for the agent. `rejected` means that the person has decided against the call. */
  | { behavior: 'deny'; message: string; rejected?: boolean };

/** The results of a caller that has already classified the call. */
export interface Preset {
  classification: Classification;
  /** The person's setting for this tool of the app. */
  rule: ToolRule;
  /** The files that the call would send. */
  files?: PlannedFile[];
}

/** A call together with everything that the decision depends on. */
interface Call {
  agent: Agent;
  tool: string;
  input: unknown;
  preset: Preset | undefined;
  classification: Classification;
  /** The chat's person, whose rules and permissions apply. */
  person: string;
  rules: Rules;
  /** The person's trust rules, if they cover all targets of the call. */
  trust: Trust | null;
  /** The call could send out files from the person's Mac, and only the trust rules allow it without a card. */
  leakAllowedByTrust: boolean;
  targets: ActionTargets;
}

export async function check(
  engine: ChatToolsEngine,
  gate: ChatGate,
  tool: string,
  asked: unknown,
  signal: AbortSignal,
  preset?: Preset,
): Promise<ChatCheck> {
  if (signal.aborted) return deny(STOPPED);
  if (isTooLarge(asked)) return deny(TOO_LARGE);
  refresh(gate);
  const isBrowser = tool.startsWith(BROWSER_PREFIX);
  if (gate.paused && isBrowser) return deny(PAUSE);
  const obstacle = isBrowser && (await chatBrowserObstacle(engine, gate, signal));
  if (obstacle) return deny(obstacle);
  // The turn may have been stopped while the browser was starting.
  if (signal.aborted) return deny(STOPPED);
  const agent = engine.store.agent(gate.agentId);
  if (!agent) return deny(GONE);

  const call = judge(engine, gate, agent, tool, asked, preset);
  const isAllowed = call.classification.blocked === undefined;
  const page = isBrowser && isAllowed && (await otherPage(engine, gate, call, signal));
  if (page) return deny(page);
  const actsOutside = gate.news.mayActOutside(tool, call.classification.effect);
  const sentence = actsOutside && openSentence(engine, gate.reader.chats);
  if (sentence) {
    await sentence;
    if (signal.aborted) return deny(STOPPED);
  }
  // Permissions are for the account that was signed in before the call's details were read and the sentence ended.
  if (!namesAccount(engine, { ...call.classification, tool })) return deny(OTHER_ACCOUNT);
  const { input, trust } = call;
  const wanted = askedCall(engine, gate, call);
  const found = findApproval(engine, gate, wanted);
  // A card that is still open does not hold up actions that the person has approved on other cards.
  if (gate.paused && !found) {
    const text = pauseText(engine, gate.chatId);
    return deny(findOpenCard(engine, gate, wanted) ? text : `${text} ${NO_CARD_YET}`);
  }
  const decision = firstDecision(call.classification, call.rules, agent);
  if (decision.kind === 'block') {
    engine.store.audit(agent.id, 'action.blocked', gate.chatId, { tool, reason: decision.reason });
    return blocked(decision.reason);
  }
  if (actsOutside) {
    const words = heldByWords(engine, gate.reader, gate.news, found?.approval);
    if (words) return deny(words);
  }
  if (found) return runApprovedBefore(engine, gate, call, found, signal);
  endOldApprovals(engine, gate, wanted);

  if (decision.kind === 'allow') {
    if (trust && call.leakAllowedByTrust) logTrust(engine, gate, call, trust);
    return allow(gate, tool, input);
  }

  const grant = offer(call);
  if (!call.rules.mayLeakMacFiles && grant.scopes.includes('always')) {
    if (engine.store.hasGrant(agent.id, grantKeyFor(call.person, grant.key))) return allow(gate, tool, input);
    if (trust) {
      logTrust(engine, gate, call, trust);
      return allow(gate, tool, input);
    }
  }
  if (isTooLongForCard(input)) return deny(TOO_LONG_TO_ASK);
  return askPerson(engine, gate, call, grant, decision.reason, signal);
}

/** Why the agent can't use its browser now; null if it can. Waits while a person controls the screen. */
async function chatBrowserObstacle(
  engine: ChatToolsEngine,
  gate: ChatGate,
  signal: AbortSignal,
): Promise<string | null> {
  if (!gate.browser || !engine.computer) return null;
  const call = { key: gate.key, runId: gate.turn ?? '', signal };
  return browserObstacle(engine, call, async () => {
    const control = await waitForScreen(engine, gate, signal);
    return { ok: null, timeout: TAKEOVER_PAUSE, aborted: STOPPED }[control];
  });
}

/** Why a browser call can't run on the page that it would meet now; null if it can. */
async function otherPage(
  engine: ChatToolsEngine,
  gate: ChatGate,
  { tool, input }: Call,
  signal: AbortSignal,
): Promise<string | null> {
  const obstacle = await pageObstacle(engine, { key: gate.key, runId: gate.turn ?? '', tool, input });
  return signal.aborted ? STOPPED : obstacle;
}

/** Waits until the person hands the screen back. After the time limit, a card asks for it and the turn has to end. */
export async function waitForScreen(
  engine: ChatToolsEngine,
  gate: ChatGate,
  signal: AbortSignal,
): Promise<ControlWait> {
  const { computer, daemonOptions } = engine;
  const { key, chatId, agentId } = gate;
  const control = (await computer?.waitOnControl(key, signal, daemonOptions.waitMs)) ?? 'ok';
  if (control === 'timeout') {
    pause(gate);
    skipDuringOutage(() => askForScreen(engine, key, { agentId, chatId, taskId: null }));
  }
  return control;
}

function judge(
  engine: ChatToolsEngine,
  gate: ChatGate,
  agent: Agent,
  tool: string,
  asked: unknown,
  preset: Preset | undefined,
): Call {
  // Make the file name absolute, so that this check, the card and the browser server mean the same file.
  const input = absoluteBrowserFilename(tool, asked, gate.folder);
  noteTool(gate, input);
  const classification = preset?.classification ?? classify(tool, input, classContext(engine, gate, agent));
  const person = chatPerson(engine, gate.chatId);
  const verdict = engine.approvalRules.verdict(person, agent.id, tool, input, classification);
  const askRule = classification.blocked === undefined ? verdict.ask : null;
  // Lasting permissions don't count at L0, where each effect needs a card.
  const isTrusting = !askRule && preset?.rule !== 'ask' && agent.level !== 'L0';
  const trust = isTrusting && canBeTrusted(classification) ? verdict.trust : null;
  const leaks = gate.downloads && sendsOut(tool, input);
  return {
    agent,
    tool,
    input,
    preset,
    classification,
    person,
    rules: { askRule, toolRule: preset?.rule, mayLeakMacFiles: leaks && !trust },
    trust,
    leakAllowedByTrust: leaks && trust !== null,
    targets: verdict.targets,
  };
}

/** Runs a repeated call that a person approved after the end of its turn. Each approval is used only once. */
function runApprovedBefore(
  engine: ChatToolsEngine,
  gate: ChatGate,
  call: Call,
  { approval, isApprovedVersion }: FoundApproval,
  signal: AbortSignal,
): ChatCheck {
  useApproval(engine, gate, approval.id, approval.messageId);
  const version = isApprovedVersion
    ? { input: call.input, changed: false }
    : { input: approval.inputChanged ?? approval.input, changed: true };
  return runApproved(engine, gate, call, approval.id, version, signal);
}

/**
 * Ends approvals of the same action that no longer count, because the person is asked anew. After another sign-in with
 * a former account, the action would be carried out twice, and people would read that an old payment was not made.
 */
function endOldApprovals(engine: ChatToolsEngine, gate: ChatGate, asked: AskedCall): void {
  const { chatId, agentId } = gate;
  for (const approval of engine.store.chatApprovals(chatId, agentId, asked.tool, 'approved')) {
    if (!isAskedAnew(engine, gate, asked, approval)) continue;
    useApproval(engine, gate, approval.id, approval.messageId);
    if (approval.messageId) showUnused(engine, approval.messageId);
  }
}

/**
 * Marks the approval as used. The call shows that the agent knows of it, so no turn has to tell it. Returns false if
 * another call has used it.
 */
function useApproval(
  engine: ChatToolsEngine,
  { chatId }: ChatGate,
  approvalId: string,
  messageId: string | null,
): boolean {
  const { store } = engine;
  return store.transaction(() => {
    if (messageId) forgetDecision(engine, { id: messageId, chatId });
    return store.approvalConsumed(approvalId);
  });
}

function askedCall(engine: ChatToolsEngine, gate: ChatGate, { tool, input, preset }: Call): AskedCall {
  return { tool, stored: storedInput(engine, gate, input), files: preset?.files };
}

/** The input as the store keeps it, without secrets and link signatures. */
function storedInput({ store }: ChatToolsEngine, { chatId }: ChatGate, input: unknown): unknown {
  return store.maskedValue(input ?? {}, store.maskUser({ chatId }));
}

/** Runs an approved call. Call after the approval was marked as consumed. */
function runApproved(
  engine: ChatToolsEngine,
  gate: ChatGate,
  { agent, tool, input, preset, classification }: Call,
  approvalId: string,
  approved: ApprovedVersion,
  signal: AbortSignal,
): ChatCheck {
  const version = versionToRun({ tool, input, runDir: gate.folder }, approved);
  // Classify again: the person may have edited the input, and the agent's permissions may have changed.
  const now = preset
    ? classification
    : classify(tool, version, classContext(engine, gate, engine.store.agent(agent.id)));
  if (now.blocked !== undefined) return blocked(now.blocked);
  if (approved.changed) tellChange(engine, gate, input, version, approvalId);
  engine.tasks.actionBegun(approvalId, gate.news, signal);
  return allow(gate, tool, version, engine.tasks.approvalFiles(approvalId));
}

/** Tells the agent what the person has changed on the card, with the answer of a call or in the next turn. */
function tellChange(
  engine: ChatToolsEngine,
  gate: ChatGate,
  asked: unknown,
  approved: unknown,
  approvalId: string,
): void {
  const note = changedInput(storedInput(engine, gate, asked), storedInput(engine, gate, approved));
  const messageId = engine.store.approval(approvalId)?.messageId;
  if (!note || !messageId) return;
  gate.news.changed(note, () => storedNote(engine, gate, messageId, changeOfCard(engine, messageId, note)));
}

/** Stores a note about a card for the next turn, in case no answer of this one can tell it. */
function storedNote(engine: ChatToolsEngine, { chatId }: ChatGate, id: string, text: string): ChangeNote {
  tellNextTurn(engine, id, text);
  return { text, onTold: () => forgetDecision(engine, { id, chatId }) };
}

/** The permission that the card offers to remember. The scope `task` is left out, because a chat has no task. */
function offer({ agent, tool, input, classification, rules, targets }: Call): GrantOffer {
  const asks = effectiveRule(rules) === 'ask' || agent.level === 'L0';
  const [host] = targets.targets;
  const oneHost = targets.kind === 'host' && !targets.unreadable && targets.targets.length === 1;
  const free =
    !classification.alwaysAsk && !classification.onceOnly && !HARD_EFFECTS.includes(classification.effect);
  if (rules.mayLeakMacFiles && !asks && free && oneHost && host && !isBroadDomain(host)) {
    return {
      key: `trust|${host}`,
      label: `${host} vertrauen — dann gehen auch Mails an ${host} ohne Nachfrage`,
      scopes: ['once', 'always'],
    };
  }
  const onlyOnce = rules.mayLeakMacFiles || asks;
  return filterScopes(
    grantFor(tool, input, classification),
    (scope) => scope === 'once' || (scope === 'always' && !onlyOnce),
  );
}

async function askPerson(
  engine: ChatToolsEngine,
  gate: ChatGate,
  call: Call,
  grant: GrantOffer,
  reason: string,
  signal: AbortSignal,
): Promise<ChatCheck> {
  const { approvalId, message, decided } = postCard(engine, gate, call, grant, reason, signal);
  const outcome = await decided;
  switch (outcome.kind) {
    case 'timeout':
      pause(gate);
      return deny(pauseText(engine, gate.chatId));
    case 'aborted':
      engine.tasks.expired(message);
      return deny(STOPPED);
    case 'approved': {
      const isBrowser = call.tool.startsWith(BROWSER_PREFIX);
      const obstacle = isBrowser && (await otherPage(engine, gate, call, signal));
      if (obstacle) return deny(obstacle);
      // New words in this chat end the wait, but the person may also have corrected the request where they gave it.
      const approval = engine.store.approval(approvalId);
      const isCorrected = unreadWords(engine, gate.reader, approval).length > 0;
      const words = isCorrected && heldByWords(engine, gate.reader, gate.news, approval);
      if (words) {
        // The agent can still repeat the call, and needs no turn that tells it of the approval.
        engine.waiting.told(engine.waiting.of({ cause: 'card', ref: message.id, chatId: gate.chatId }));
        return deny(words);
      }
      // An equal call may have used the approval before this one continued.
      return useApproval(engine, gate, approvalId, message.id)
        ? runApproved(engine, gate, call, approvalId, outcome, signal)
        : askPerson(engine, gate, call, grant, reason, signal);
    }
    case 'instead':
      return deny(notApprovedResult(outcome));
    case 'rejected':
    case 'answer':
      return { ...deny(notApprovedResult(outcome)), rejected: isRejectedByPerson(outcome) };
  }
}

/**
 * Stores the approval and its card in one transaction. The wait is registered before the events are emitted, because a
 * person may decide at once. If an equal call has left its card open, the new call takes over that card.
 */
function postCard(
  engine: ChatToolsEngine,
  gate: ChatGate,
  call: Call,
  grant: GrantOffer,
  reason: string,
  signal: AbortSignal,
): { approvalId: string; message: Message; decided: Promise<CardOutcome> } {
  const { agent, tool, input, preset, classification, rules } = call;
  const { store } = engine;
  const { chatId } = gate;
  // Word the card from the masked input: a title cuts texts, and the store cannot recognise a part of a value.
  const { title: ownTitle, preview } = preset
    ? classification
    : classify(tool, storedInput(engine, gate, input), classContext(engine, gate, agent));
  const leak = rules.mayLeakMacFiles ? { leak: true, web: gate.web } : {};
  const asked = askedCall(engine, gate, call);
  const open = findOpenCard(engine, gate, asked);
  return store.transaction(() => {
    const described = { ...asked, title: ownTitle, preview, messageId: open?.message.id };
    replaceOlderVersions(engine, gate, described);
    const title = distinctTitle(engine, chatId, described, classification.about);
    const { effect } = classification;
    const values = { runId: gate.turn, taskId: null, tool, input, effect, chatId };
    const approvalId = open?.card.approvalId ?? store.createApproval({ ...values, agentId: agent.id });
    if (open) store.renewApproval(approvalId, values);
    if (preset?.files) store.writeSetting(approvalFilesKey(approvalId), JSON.stringify(preset.files));
    const card: CardOf<'approval'> = {
      type: 'approval',
      approvalId,
      taskId: null,
      effect,
      title,
      tool,
      input: fieldsOf(input),
      preview,
      reason,
      risk: rules.mayLeakMacFiles ? RISK_LEAK : riskLine(tool, classification),
      status: 'open',
      grant,
      ...(classification.app && { app: classification.app }),
      ...(classification.confirmLabel && { confirmLabel: classification.confirmLabel }),
    };
    const message = open
      ? changeCard(engine, open.message.id, { ...open.card, ...card })
      : store.addMessage({ chatId, author: 'agent', agentId: agent.id, card });
    if (!open) {
      store.setApprovalMessage(approvalId, message.id);
      store.afterCommit(() => engine.emitMessage(message, true));
    }
    const data = { tool, effect: EFFECT_LABEL[effect], chat: chatId, ...leak };
    store.audit(agent.id, 'approval.asked', approvalId, data);
    return { approvalId, message, decided: engine.tasks.awaitCard(message.id, signal) };
  });
}

/**
 * Closes the agent's older cards that people could not tell from the one of this call, if they have written something
 * in the chat since. After "Nimm 900 €", the card for 950 € would look like the new one.
 */
function replaceOlderVersions(engine: ChatToolsEngine, gate: ChatGate, call: NewCard): void {
  const { store, tasks } = engine;
  const { chatId, agentId } = gate;
  for (const { id, card, agentId: asker } of indistinctCards(engine, chatId, call)) {
    if (card.taskId !== null || asker !== agentId || tasks.cards.isAwaited(id)) continue;
    const place = store.placeOf(id);
    const said = place && saidAfter(engine, [chatId], place).at(-1);
    if (!said) continue;
    tasks.replaceChatCard(id, Attachments.shortText(said), {
      user: said.userId ?? chatPerson(engine, chatId),
      source: said.id ? 'chat' : 'call',
      ...(said.id && { messageId: said.id }),
    });
    // The person may have wanted both, such as two mails to one customer. No later turn may come to make up for it.
    const note = storedNote(engine, gate, id, replacedText(card));
    store.afterCommit(() => gate.news.tellNext(note));
  }
}

/** Logs that a trust rule allowed a call that would otherwise have needed a card. */
function logTrust(
  { store }: ChatToolsEngine,
  { turn, chatId }: ChatGate,
  { agent, tool, input, classification }: Call,
  trust: Trust,
): void {
  store.logRuleApproval({
    runId: turn,
    taskId: null,
    agentId: agent.id,
    tool,
    input,
    effect: classification.effect,
    chatId,
    ruleId: trust.rules[0]?.id ?? '',
    targets: trustLabel(trust),
  });
}

function allow(gate: ChatGate, tool: string, input: unknown, files?: PlannedFile[] | null): ChatCheck {
  if (fetchesWeb(tool, input)) gate.web = true;
  return { behavior: 'allow', updatedInput: input, ...(files && { files }) };
}

function deny(message: string): Extract<ChatCheck, { behavior: 'deny' }> {
  return { behavior: 'deny', message };
}

function blocked(reason: string): ChatCheck {
  return deny(`Nicht erlaubt: ${reason}`);
}
