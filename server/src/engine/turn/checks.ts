/** Checks whether a turn may run and on which harness. Reports refusals to the requester. */

import type { Chat } from '@norv/shared/records/chat';
import { trimTrailing } from '@norv/shared/text';
import { tellPeople } from '#services/announce.ts';
import { EXTERNAL_BUDGET_HELD, EXTERNAL_HARNESS_STOP, NORV_LIMIT_REASON } from '#services/budget/texts.ts';
import type { Engine } from '../index.ts';
import type { ExternalRun, RunAgentOptions, StartingTurn } from '../types.ts';
import { externalHarnessNote, externalWake } from './costs.ts';
import { type ReadyTurn, removeStarting } from './turn.ts';

/** In a round, the agent is the current speaker; otherwise it is the chat's agent. */
export function agentIdOf(chat: Chat, { group }: RunAgentOptions): string | null {
  return group?.agentId ?? chat.agentId;
}

/** The marker of an externally triggered run, or null for any other run. */
export function externalRun(engine: Engine, { external, wakeCall }: RunAgentOptions): ExternalRun | null {
  if (external || !externalWake(engine, wakeCall)) return external ?? null;
  return { tasks: 0, orders: wakeCall?.kind === 'artifact' ? wakeCall.orders : 1 };
}

/** Returns the turn if it may run, otherwise null. Synchronous, so that the result still holds when the run begins. */
export function checkTurn(
  engine: Engine,
  chat: Chat,
  prompt: string,
  options: RunAgentOptions,
  mark: StartingTurn,
  reservationKey: string | null,
): ReadyTurn | null {
  const { store } = engine;
  const { call, wakeCall } = options;
  const refuse = (refusal: Refusal) => {
    removeStarting(engine, { chat, mark });
    reportRefusal(engine, chat, options, refusal);
    return null;
  };

  if (call?.cancelled) {
    call.onEnd({ text: '', end: null });
    return null;
  }
  if (isChatGone(engine, chat)) return refuse({ text: CHAT_GONE, quiet: true });
  const agentId = agentIdOf(chat, options);
  const found = agentId && !store.archived(agentId) ? store.agent(agentId) : null;
  if (!found) return refuse({ text: AGENT_GONE, quiet: true });
  if (wakeCall?.kind === 'commitment' && store.commitment(wakeCall.commitmentId)?.status !== 'open') {
    options.onEnd?.({ kind: 'none' });
    return null;
  }

  const { storedAgent, agent, forOwner } = engine.chatAgent(found, chat.id);
  const obstacle = engine.runObstacle(storedAgent, forOwner);
  const isTyped = Boolean(options.messageId) && !call && !options.group;
  if (obstacle) {
    const text = isTyped && !options.retry ? `${trimTrailing(obstacle, '.')}. ${ASK_AGAIN}` : obstacle;
    return refuse({ text, roundText: `${agent.name}: ${obstacle}`, reason: obstacle });
  }
  const noFolder = engine.projectFolderMissing(store.chatProject(chat.id));
  if (noFolder) return refuse({ text: noFolder });

  const monthLeftEur = engine.norvRemaining();
  if (monthLeftEur <= 0) {
    const note = engine.norvLimitNote(chat.id);
    const text = isTyped ? `${note} ${WAITS_FOR_LIMIT}` : note;
    return refuse({ text, reason: NORV_LIMIT_REASON, isWait: isTyped });
  }

  const runtime = engine.runtimeFor(agent);
  const external = externalRun(engine, options);
  if (external && !engine.checksApprovals(agent)) {
    if (wakeCall?.kind === 'artifact') externalHarnessNote(engine, chat.id);
    return refuse({ text: EXTERNAL_HARNESS_STOP, roundText: `${agent.name}: ${EXTERNAL_HARNESS_STOP}` });
  }
  const key = options.externalHold ?? reservationKey;
  const budgetLeftEur = key ? engine.externalBudget.reserve(key) : monthLeftEur;
  if (budgetLeftEur === null) return refuse({ text: EXTERNAL_BUDGET_HELD });

  return { chat, prompt, options, storedAgent, agent, forOwner, runtime, external, budgetLeftEur, mark };
}

const WAITS_FOR_LIMIT = 'Deine Nachricht wartet so lange, höchstens einen Tag. „/stopp“ nimmt sie zurück.';
/** Reminders and messages at the cost limit wait, so people would expect it of this message, too. */
const ASK_AGAIN = 'Deine Nachricht wartet nicht darauf, schreib sie dann noch einmal.';
const CHAT_GONE = 'Diesen Chat gibt es nicht mehr.';
const AGENT_GONE = 'Diesen Agenten gibt es nicht mehr.';

/** Whether the chat was deleted or its owner removed while the turn waited. A round survives its owner's removal. */
export function isChatGone({ store }: Pick<Engine, 'store'>, { id }: Pick<Chat, 'id'>): boolean {
  const person = store.chatOwner(id);
  if (person === null || store.chatDeleted(id)) return true;
  return !store.isRound(id) && !store.user(person);
}

interface Refusal {
  /** The text shown in the chat or spoken in a call. */
  text: string;
  /** The text for a round, which names the agent. Defaults to `text`. */
  roundText?: string;
  /** The reason reported for a wake-up; must be safe for anybody to read. Defaults to `text`. */
  reason?: string;
  /** Post no message, because the chat or the agent no longer exists. */
  quiet?: boolean;
  /** The person's message waits, and is answered later. */
  isWait?: boolean;
}

function reportRefusal(
  engine: Engine,
  chat: Chat,
  { call, group, wakeCall, cards, retry, onEnd }: RunAgentOptions,
  { text, roundText = text, reason = text, quiet = false, isWait = false }: Refusal,
): void {
  const { store } = engine;
  const bubble = retry?.responseId ?? null;
  store.transaction(() => {
    if (bubble) failBubble(engine, bubble, group ? roundText : text);
    else if (!call && !group && !wakeCall && !cards && !quiet) {
      tellPeople(engine, chat.id, text, { isAnswer: true, isWait });
    }
    onEnd?.({ kind: quiet ? 'error' : 'blocked', reason });
  });
  if (call) call.onObstacle(text);
  else group?.onEnd({ messageId: bubble, text: '', passed: null, ok: false, error: roundText });
}

/** Marks the previous attempt's bubble as failed when the retry is refused; nothing else would close it. */
function failBubble(engine: Engine, messageId: string, text: string): void {
  const { store } = engine;
  const message = store.updateMessage(messageId, { text, status: 'error' });
  if (message) store.afterCommit(() => engine.emit({ type: 'message.updated', message }));
}
