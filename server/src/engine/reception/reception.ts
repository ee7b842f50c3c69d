/**
 * The reception, which answers in a person's main chat while there is no CEO, and the creation of agents from
 * proposals (`onboarding.ts`). The reception keeps no session, so every run is given the recent messages again.
 *
 * A request passes the cost limit check, runs as a helper run, and ends as a reply with an optional card. Except
 * during onboarding, an agent is created only when a person accepts its card, and each card can be accepted only
 * once.
 */

import type { AgentWithChat } from '@norv/shared/api/agents';
import { errorText } from '@norv/shared/errors';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import { RECEPTION_NAME } from '@norv/shared/team/reception';
import { escapeRegExp } from '@norv/shared/text';
import { messageTimeText } from '#base/time/berlin-time.ts';
import { CONCIERGE_SCHEMA, conciergeSystem } from '#prompts/index.ts';
import { indented } from '#prompts/result-block.ts';
import { sections } from '#prompts/text.ts';
import { abortedEnd } from '#runtime/adapter.ts';
import { tellPeople } from '#services/announce.ts';
import { endInOurWords } from '#services/budget/texts.ts';
import { parseConcierge } from '#services/ceo/proposals.ts';
import { Attachments } from '#services/files/attachments/index.ts';
import type { HelperRunInput, HelperRunResult } from '#services/harness/order/helper-run.ts';
import { userLabel, userName } from '#services/people/profile.ts';
import type { Engine } from '../index.ts';
import { isChatGone } from '../turn/checks.ts';
import { endOnceStored } from '../turn/ending.ts';
import { removeStarting } from '../turn/turn.ts';
import { finishAnswer, NO_RESULT } from '../turn/turn-end.ts';
import type { ActiveTurn, ReceptionOptions, StartingTurn } from '../types.ts';
import { acceptProposal } from './onboarding.ts';
import { type Occasion, replyTo } from './reception-answer.ts';
import { receptionPrompt } from './reception-prompt.ts';

const MAX_BUDGET_USD = 3;
/** The maximum number of agents that the prompt shows with their whole job description. */
const FOCUS_MAX = 6;
const EXCERPT_MESSAGES = 16;
const LINE_MAX = 1500;

/**
 * Runs a turn of the reception, which answers in a main chat without an agent. Returns the agent that it created during
 * onboarding, otherwise null.
 */
export async function runConcierge(
  engine: Engine,
  chat: Chat,
  request: string,
  options: ReceptionOptions = {},
): Promise<AgentWithChat | null> {
  const { store } = engine;
  if (isChatGone(engine, chat)) return null;
  const left = engine.norvRemaining();
  if (left <= 0) {
    const text = engine.norvLimitNote(chat.id);
    tellPeople(engine, chat.id, text, { isAnswer: true });
    options.onError?.(text);
    return null;
  }

  const bubble = openBubble(engine, chat, options);
  const shown = { agentId: null, bubble: { messageId: bubble.id, chatId: chat.id } };
  let run: HelperRunResult = { end: null, runId: null, harness: null, skipped: null };
  try {
    const { input, focus } = inputOf(engine, chat, request, options);
    const maxBudgetUsd = Math.min(MAX_BUDGET_USD, engine.maxBudgetUsd(left) ?? MAX_BUDGET_USD);
    run = await runModel(engine, chat, bubble.id, options.messageId, { ...input, maxBudgetUsd });
    run = { ...run, end: endInOurWords(store, chat.id, run.end) };
    const { runId, end } = run;
    if (end?.type !== 'done' || !runId) throw new Error(failureOf(run));

    const answer = parseConcierge(end.structured ?? end.text);
    const { text, card } = replyTo(
      engine,
      { chat, request, focus, kind: kindOf(options), messageId: options.messageId },
      answer,
    );
    await endOnceStored(engine, { ...shown, runId }, () => {
      if (card) store.updateMessage(bubble.id, { card });
      finishAnswer(engine, runId, null, bubble.id, '', end, text);
    });
  } catch (error) {
    const message = errorText(error);
    await endOnceStored(engine, { ...shown, runId: run.runId }, () =>
      showFailure(engine, bubble.id, run, message),
    );
    options.onError?.(message, run.end?.type === 'error' ? run.end.fault : undefined);
    return null;
  }
  if (!options.createAuto) return null;
  return acceptProposal(engine, bubble.id, {}, personOf(engine, chat));
}

function openBubble(engine: Engine, { id: chatId }: Chat, options: ReceptionOptions): Message {
  const { store } = engine;
  const { responseId, onAnswerOpened } = options;
  const { reused, bubble } = store.transaction(() => {
    const reused = responseId ? store.updateMessage(responseId, { text: '', status: 'streaming' }) : null;
    const bubble = reused ?? store.addMessage({ chatId, author: 'system', status: 'streaming' });
    onAnswerOpened?.(bubble.id);
    return { reused, bubble };
  });
  if (reused) engine.emit({ type: 'message.updated', message: reused });
  else engine.emitMessage(bubble, true);
  return bubble;
}

function kindOf({ createAuto, forwarded }: ReceptionOptions): Occasion['kind'] {
  return createAuto || forwarded ? 'one-agent' : 'typed';
}

function personOf({ store }: Engine, { id }: Chat): string {
  return store.chatOwner(id) ?? OWNER_ID;
}

// The input for the model

function inputOf(
  engine: Engine,
  chat: Chat,
  request: string,
  { messageId, attachments = [], createAuto }: ReceptionOptions,
): { input: HelperRunInput; focus: string[] } {
  const { store, config, departments } = engine;
  const person = personOf(engine, chat);
  const history = messageId ? excerptBefore(engine, chat.id, messageId) : '';
  const agents = store.agentsFor(store.principalOf(chat.id));
  const focus = agentsNamedIn(`${request}\n${history}`, agents);
  const asked = createAuto ? sections(FIRST_AGENT, `Was der Agent tun soll: ${request}`) : request;
  const input: HelperRunInput = {
    chatId: chat.id,
    kind: 'norv',
    // Use the better model, because the reception writes job descriptions that agents keep for a long time.
    tier: 'default',
    prompt: receptionPrompt(engine, asked, history, attachments),
    system: conciergeSystem(
      agents,
      userName(store, person),
      departments.all(),
      config.norvContext(person),
      focus,
    ),
    jsonSchema: CONCIERGE_SCHEMA,
    settle: 'caller',
  };
  return { input, focus };
}

const FIRST_AGENT =
  'Der Nutzer richtet gerade seinen ersten Agenten ein. Schlage auf jeden Fall einen Agenten vor.';

/** The agents whose names occur in the text as whole words. */
function agentsNamedIn(text: string, agents: readonly Agent[]): string[] {
  const isNamed = ({ name }: Agent) => {
    const word = `(?<![\\p{L}\\p{N}])${escapeRegExp(name)}(?![\\p{L}\\p{N}])`;
    return name !== '' && new RegExp(word, 'iu').test(text);
  };
  return agents
    .filter(isNamed)
    .slice(0, FOCUS_MAX)
    .map(({ id }) => id);
}

/** The last messages of a main chat before the given one, as text. */
function excerptBefore({ store }: Pick<Engine, 'store'>, chatId: string, messageId: string): string {
  const newest = store.messages(chatId, 60, true);
  const at = newest.findIndex(({ id }) => id === messageId);
  const person = userLabel(store, store.chatOwner(chatId));
  return (at < 0 ? newest : newest.slice(0, at))
    .map((message) => ({ ...message, text: Attachments.shortText(message) }))
    .filter(({ text }) => text !== '')
    .slice(-EXCERPT_MESSAGES)
    .map(({ author, created, text }) => {
      const speaker = author === 'human' ? person : RECEPTION_NAME;
      return `[${messageTimeText(new Date(created))}] ${speaker}: ${indented(text, LINE_MAX)}`;
    })
    .join('\n');
}

// The run

/** Runs the model. `/stop` can cancel the run at any time, even before its process has started. */
async function runModel(
  engine: Engine,
  chat: Chat,
  bubbleId: string,
  messageId: string | undefined,
  input: HelperRunInput,
): Promise<HelperRunResult> {
  const { store, starting, active, harnessOrder } = engine;
  const mark: StartingTurn = {
    agentId: null,
    messageId,
    begun: Date.now(),
    stop: new AbortController(),
  };
  const { signal } = mark.stop;
  // Onboarding runs outside the chat's queue, so a turn of this chat may be starting or running at the same time.
  if (!starting.has(chat.id)) starting.set(chat.id, mark);
  const other = active.get(chat.id);
  let own: ActiveTurn | undefined;
  try {
    const run = await harnessOrder.helperRun({
      ...input,
      onRun: ({ runId, cancel }) => {
        if (!runId) return;
        store.updateMessage(bubbleId, { runId });
        own = {
          runId,
          cancel: () => {
            mark.stop.abort();
            cancel();
            other?.cancel();
          },
        };
        active.set(chat.id, own);
        if (signal.aborted) cancel();
      },
    });
    // The run may have finished just before the stop took effect. Discard its answer, but keep its costs.
    if (signal.aborted && run.end) return { ...run, end: abortedEnd({ usage: run.end.usage }) };
    return run;
  } finally {
    removeStarting(engine, { chat, mark });
    if (own && active.get(chat.id) === own) {
      active.delete(chat.id);
      if (other && store.runStatus(other.runId) === 'running') active.set(chat.id, other);
    }
    // While `starting` had the entry, the chat's agent counted as busy.
    if (chat.agentId) engine.updateAgentStatus(chat.agentId);
  }
}

function failureOf({ end, skipped }: HelperRunResult): string {
  if (skipped) return `Gerade kann kein KI-Programm arbeiten: ${skipped}.`;
  return end?.type === 'error' ? end.message : NO_RESULT;
}

function showFailure(engine: Engine, bubbleId: string, { runId, end }: HelperRunResult, why: string): void {
  const { store } = engine;
  if (runId) {
    const failed = end?.type === 'error' ? end : { type: 'error' as const, usage: end?.usage };
    finishAnswer(engine, runId, null, bubbleId, '', { ...failed, message: why });
    return;
  }
  const message = store.updateMessage(bubbleId, { text: `Fehler: ${why}`, status: 'error' });
  if (message) engine.emit({ type: 'message.updated', message });
  const chat = message && store.chat(message.chatId);
  if (chat) engine.emit({ type: 'chat.updated', chat });
}
