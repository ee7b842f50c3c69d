/** Whether a turn may run, and on what. Whoever waits for a turn that may not is told why. */

import type { Chat } from '@norv/shared/records/chat';
import { untilStored } from '#db/outage.ts';
import { EXTERNAL_BUDGET_HELD, EXTERNAL_HARNESS_STOP, NORV_LIMIT_REASON } from '#services/budget/texts.ts';
import type { Engine } from '../index.ts';
import type { ExternalRun, RunAgentOptions, StartingTurn } from '../types.ts';
import { begin, runAgentWithin } from './run.ts';
import { type ReadyTurn, takeOut } from './turn.ts';

/** A turn with its repetitions on other harnesses. Fails when it could not be started, after that was reported. */
export async function runAgent(
  engine: Engine,
  chat: Chat,
  prompt: string,
  options: RunAgentOptions,
): Promise<void> {
  const share = ownShare(engine, chat, options);
  const mark: StartingTurn = { agentId: agentIdOf(chat, options), cancelled: false };
  engine.starting.set(chat.id, mark);
  try {
    let attempt: RunAgentOptions | null = options;
    while (attempt) {
      const wish: RunAgentOptions = attempt;
      // What was accepted gets its answer, also when that has to wait for the disk.
      const turn = await untilStored(() => {
        const ready = check(engine, chat, prompt, wish, mark, share);
        return ready && begin(engine, ready);
      });
      if (!turn) {
        takeOut(engine, { chat, mark });
        if (attempt.retry) afterAttempt(engine, chat, mark.agentId);
      }
      attempt = turn && (await runAgentWithin(engine, turn));
    }
  } finally {
    takeOut(engine, { chat, mark });
    // Also when it never came to reserving: others are not woken before this turn gives up its own.
    if (share) engine.externalBudget.release(share);
  }
}

/** In a round it is whoever's turn it is. */
function agentIdOf(chat: Chat, { group }: RunAgentOptions): string | null {
  return group?.agentId ?? chat.agentId;
}

/** What strangers caused, with the tasks that came of it so far. */
function externalRun(engine: Engine, { external, wakeCall }: RunAgentOptions): ExternalRun | null {
  return external ?? (engine.externalWake(wakeCall) ? { tasks: 0 } : null);
}

/** The key under which a turn reserves its part of the cost limit itself; null where others did, or nobody has to. */
function ownShare(engine: Engine, chat: Chat, options: RunAgentOptions): string | null {
  const own = options.group && !options.externalHold && externalRun(engine, options);
  return own ? `round:${chat.id}` : null;
}

/** Null when the turn ends here. Nothing in it waits, so that what it found still holds when the run begins. */
function check(
  engine: Engine,
  chat: Chat,
  prompt: string,
  options: RunAgentOptions,
  mark: StartingTurn,
  share: string | null,
): ReadyTurn | null {
  const { store } = engine;
  const { call, wakeCall } = options;
  const refuse = (refusal: Refusal) => {
    takeOut(engine, { chat, mark });
    tellRefusal(engine, chat, options, refusal);
    return null;
  };

  if (call?.cancelled) {
    call.onEnd({ text: '', end: null });
    return null;
  }
  if (nobodyIsThere(engine, chat)) return refuse({ text: CHAT_GONE, quiet: true });
  const agentId = agentIdOf(chat, options);
  const stored = agentId && !store.archived(agentId) ? store.agent(agentId) : null;
  if (!stored) return refuse({ text: AGENT_GONE, quiet: true });
  if (wakeCall?.kind === 'commitment' && store.commitment(wakeCall.commitmentId)?.status !== 'open') {
    engine.woken.delete(wakeCall.commitmentId);
    return null;
  }

  const forOwner = engine.forOwner(chat.id);
  const agent = engine.harnessOrder.effective(stored, forOwner);
  const obstacle = engine.runObstacle(stored, forOwner);
  if (obstacle) return refuse({ text: obstacle, inRound: `${agent.name}: ${obstacle}` });

  const left = engine.norvRemaining();
  if (left <= 0) return refuse({ text: engine.norvLimitNote(chat.id), reason: NORV_LIMIT_REASON });

  const runtime = engine.runtimeFor(agent);
  const external = externalRun(engine, options);
  if (external && !engine.checksApprovals(agent)) {
    if (wakeCall?.kind === 'artifact') engine.externalHarnessNote(chat.id);
    return refuse({ text: EXTERNAL_HARNESS_STOP, inRound: `${agent.name}: ${EXTERNAL_HARNESS_STOP}` });
  }
  const key = options.externalHold ?? share;
  const rest = key ? engine.externalBudget.reserve(key) : left;
  if (rest === null) return refuse({ text: EXTERNAL_BUDGET_HELD });

  return { chat, prompt, options, stored, agent, forOwner, runtime, external, rest, mark };
}

const CHAT_GONE = 'Diesen Chat gibt es nicht mehr.';
const AGENT_GONE = 'Diesen Agenten gibt es nicht mehr.';

/** The chat was deleted while the turn waited, or its person was removed. A round goes on with the others. */
export function nobodyIsThere({ store }: Pick<Engine, 'store'>, { id }: Pick<Chat, 'id'>): boolean {
  const person = store.chatOwner(id);
  if (person === null || store.chatDeleted(id)) return true;
  return !store.isRound(id) && !store.user(person);
}

interface Refusal {
  /** For the people in the chat, and for the ear in a call. */
  text: string;
  /** For a round, whose agents are several; `text` when missing. */
  inRound?: string;
  /** For what woke the agent: everybody may read it. `text` when missing. */
  reason?: string;
  /** There is nobody left to tell in the chat. */
  quiet?: boolean;
}

function tellRefusal(
  engine: Engine,
  chat: Chat,
  { call, group, wakeCall, retry, onOutcome }: RunAgentOptions,
  { text, inRound = text, reason = text, quiet = false }: Refusal,
): void {
  const { store } = engine;
  const bubble = retry?.responseId ?? null;
  if (bubble) endBubble(engine, bubble, group ? inRound : text);

  if (call) {
    call.onObstacle(text);
  } else if (group) {
    group.onEnd({ messageId: bubble, text: '', passed: null, ok: false, error: inRound });
  } else if (wakeCall) {
    if (wakeCall.kind === 'commitment') {
      if (quiet) engine.woken.delete(wakeCall.commitmentId);
      else engine.finishCommitment(wakeCall.commitmentId, 'expired', reason);
    }
    onOutcome?.({ kind: quiet ? 'error' : 'blocked', reason });
  } else if (!bubble && !quiet) {
    engine.emitMessage(store.addMessage({ chatId: chat.id, author: 'system', text }), true);
  }
}

/** The attempt before had a bubble, which nobody else would end any more. */
function endBubble(engine: Engine, messageId: string, text: string): void {
  const message = engine.store.updateMessage(messageId, { text, status: 'error' });
  if (message) engine.emit({ type: 'message.updated', message });
}

/** The attempt before has shown its agent at work. */
function afterAttempt(engine: Engine, { id }: Chat, agentId: string | null): void {
  const chat = engine.store.chat(id);
  if (chat) engine.emit({ type: 'chat.updated', chat });
  if (agentId) engine.updateAgentStatus(agentId);
}
