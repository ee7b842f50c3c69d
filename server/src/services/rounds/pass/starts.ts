/** The events that start a pass or add to the running one: a topic, a person's message, a finished task, a wake-up. */

import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import { OWNER_ID } from '@norv/shared/team/people';
import { truncate } from '@norv/shared/text';
import { inertLine } from '#prompts/result-block.ts';
import { handedOn, joinFlags } from '#services/tasks/markers.ts';
import { emitChat, emitState, postNote } from '../announce.ts';
import { mentionedHumans } from '../mentions.ts';
import { agentName, humans, roundAgents } from '../people.ts';
import type { GroupPostResult, RoundsEngine, RoundWakeOptions } from '../types.ts';
import { revive } from './controls.ts';
import { leadOrFallback, nobodyNote } from './decide.ts';
import { type Moderation, moderate } from './moderator.ts';
import { budgetKey, resolvePauseCards, unmarkUntaken } from './rest.ts';
import { goesOn, type Live, newLive, schedule, type Turn } from './state.ts';
import { mentionTurns, requestedTurns } from './turns.ts';

const REPLACED = 'neue Nachricht';
const TASK_TITLE_MAX = 60;

type Beginning = Pick<
  Live,
  'queue' | 'undecided' | 'moderation' | 'isAnswer' | 'external' | 'flags' | 'staysStopped'
>;

/**
 * Starts a pass in place of the current one. A running post may finish. Agents whom a person or a colleague has asked
 * and who have not begun get a turn in the new pass, and so do those whom the running post asks.
 */
function begin(
  engine: RoundsEngine,
  chatId: string,
  startMessageId: string | null,
  { external = null, flags = {}, isAnswer = false, ...plan }: Partial<Beginning>,
): Live {
  const { store, groups } = engine;
  const { passes } = groups;
  const running = passes.live.get(chatId);
  const replaced = running ?? passes.kept.get(chatId);
  const last = store.lastCycle(chatId);
  // The turns for which agents have asked end here if outsiders may have caused them, because they would lose the
  // limits of their pass. After a pause, only people say what comes next.
  const endsTalk = !replaced || passes.external.has(replaced.cycleId) || last?.status === 'paused';
  const moved = (replaced ? requestedTurns(engine, replaced) : []).flatMap((turn) => {
    if (turn.askedBy === 'person') return turn;
    return endsTalk ? [] : { ...turn, after: turn.after ?? replaced };
  });
  const cycleId = store.transaction(() => {
    if (last && isOpenStatus(last.status)) {
      store.updateCycle(last.id, { status: 'idle', endReason: REPLACED });
    }
    const id = store.createCycle(chatId, startMessageId);
    if (startMessageId) {
      store.setMessageGroup(startMessageId, { cycleId: id });
      unmarkUntaken(engine, startMessageId);
    }
    // A restart plans the agents again that people have mentioned in the messages of this pass.
    for (const messageId of moved.flatMap(({ messageIds }) => messageIds)) {
      if (store.message(messageId)?.author === 'human') store.setMessageGroup(messageId, { cycleId: id });
    }
    return id;
  });
  if (last) {
    passes.waived.delete(last.id);
    passes.external.delete(last.id);
  }
  if (external) passes.external.set(cycleId, external);
  passes.kept.delete(chatId);
  // If no agent has taken up the previous message, the agents that speak now act on that message, too.
  const isRequested = moved.some(({ askedBy }) => askedBy === 'person');
  const isUnanswered = last?.posts === 0 && !isRequested && !running?.speaker;
  const live = newLive(cycleId, {
    ...{ ...plan, moved, lastMessageId: startMessageId, external },
    flags: joinFlags(flags, (isUnanswered && replaced?.flags) || {}),
    isAnswer: isAnswer || (isUnanswered && running?.isAnswer === true),
    late: running && !endsTalk && !running.closing && !running.staysStopped ? lateOf(running) : null,
  });
  passes.live.set(chatId, live);
  passes.dropWakes(chatId);
  emitChat(engine, chatId);
  return live;
}

/**
 * Returns the pass whose post is running while this one is replaced. From now on, its queue has only the turns for
 * which that post asks.
 */
function lateOf(replaced: Live): Live | null {
  if (!replaced.speaker) return replaced.late;
  replaced.queue = [];
  return replaced;
}

function isOpenStatus(status: string | undefined): boolean {
  return status === 'running' || status === 'paused' || status === 'waiting';
}

export function kickoff(
  engine: RoundsEngine,
  { id: chatId }: Chat,
  text: string,
  agentId: string,
  isExternal: boolean,
): Message {
  const { store, groups } = engine;
  const message = store.transaction(() => {
    const { id } = store.addMessage({
      chatId,
      author: 'agent',
      agentId,
      text: groups.normalize(chatId, text),
    });
    return markMentions(engine, id);
  });
  engine.emitMessage(message, true);
  const mentioned = message.mentions ?? [];
  const fallback = mentioned.length > 0 ? null : leadOrFallback(engine, chatId, agentId);
  const reason = `${inertLine(agentName(engine, agentId))} hat die Runde mit diesem Thema gestartet.`;
  const speakers = fallback ? [fallback] : mentioned;
  const flags = { requestedBy: store.chatOwner(chatId) };
  const live = begin(engine, chatId, message.id, {
    queue: speakers.map((speaker) => ({
      agentId: speaker,
      reason,
      threadId: null,
      messageIds: [message.id],
      askedBy: 'agent',
      flags,
    })),
    flags,
    external: isExternal ? { tasks: 0 } : null,
  });
  schedule(engine, chatId, live);
  return message;
}

/** Gives the lead of a new work round its first turn, unless a pass is running: the lead then goes on after that. */
export function startWork(engine: RoundsEngine, chatId: string): void {
  const { store, groups } = engine;
  const running = groups.passes.live.get(chatId);
  if (running) {
    running.staysStopped = false;
    // The lead may still be writing its last words about the work before.
    running.closing = false;
    return;
  }
  resolvePauseCards(engine, chatId, 'continued');
  schedule(engine, chatId, begin(engine, chatId, null, { flags: { requestedBy: store.chatOwner(chatId) } }));
}

/** Stores which agents a message mentions. */
function markMentions(engine: RoundsEngine, messageId: string): Message {
  const { store } = engine;
  const message = store.message(messageId);
  if (!message) throw new Error('The message is missing');
  const mentions = mentionTurns(engine, message, { flags: {} }).map(({ agentId }) => agentId);
  if (mentions.length === 0) return message;
  store.setMessageGroup(messageId, { mentions });
  return { ...message, mentions };
}

export function humanMessage(engine: RoundsEngine, { id: chatId }: Chat, { id: messageId }: Message): void {
  const agents = roundAgents(engine, chatId);
  if (agents.length === 0) {
    resolvePauseCards(engine, chatId, 'answered');
    endWithoutAgents(engine, chatId);
    return;
  }
  const message = markMentions(engine, messageId);
  const { text, userId, mentions = [] } = message;
  const start = (moderation: Moderation | null = null) => {
    resolvePauseCards(engine, chatId, 'answered');
    // An external post that waits for its share of the budget is given up.
    engine.externalBudget.forget(budgetKey(chatId));
    const plan = { undecided: messageId, moderation, isAnswer, flags: { requestedBy: userId } };
    schedule(engine, chatId, begin(engine, chatId, messageId, plan));
  };
  const isForPeople = mentionedHumans(text, humans(engine, chatId), agents).length > 0;
  const isAnswer = isAsked(engine, message);
  if (mentions.length > 0) start();
  else if (isForPeople && !isAnswer) unmarkUntaken(engine, messageId);
  else if (isForPeople || (!isAnswer && isHeld(engine, chatId))) startIfForAgents(engine, message, start);
  else start();
}

/**
 * Whether an agent waits for an answer of the message's author. A question without a name can be anyone's. The round
 * itself no longer waits if others have written to the agents since then. A paused round and stopped work wait for no
 * answers.
 */
function isAsked(engine: RoundsEngine, message: Message): boolean {
  const { store } = engine;
  const { chatId, userId } = message;
  const { status, waitingFor = [] } = store.chat(chatId)?.group ?? {};
  const author = userId ?? store.chatOwner(chatId) ?? OWNER_ID;
  if (status === 'waiting' && (waitingFor.length === 0 || waitingFor.includes(author))) return true;
  const isHalted = status === 'paused' || isStoppedWork(engine, chatId);
  return store.sharedRound(chatId) && !isHalted && store.askerBefore(message) !== null;
}

/** Whether the round stays stopped, paused or waiting while people write to each other. */
function isHeld(engine: RoundsEngine, chatId: string): boolean {
  if (!engine.store.sharedRound(chatId) || goesOn(engine, chatId)) return false;
  return isOpenStatus(engine.store.lastCycle(chatId)?.status) || isStoppedWork(engine, chatId);
}

function isStoppedWork({ store, groups }: Pick<RoundsEngine, 'store' | 'groups'>, chatId: string): boolean {
  return store.lastCycle(chatId)?.status === 'stopped' && groups.workMode(chatId);
}

/** Starts a pass if the moderator finds that the message is for an agent. Otherwise the round stays as it is. */
function startIfForAgents(
  engine: RoundsEngine,
  message: Message,
  start: (moderation: Moderation) => void,
): void {
  const { store } = engine;
  const { id: messageId, chatId } = message;
  const held = store.lastCycle(chatId);
  const isUnchanged = () => {
    const last = store.lastCycle(chatId);
    const isSame = last?.id === held?.id && last?.status === held?.status;
    return isSame && !goesOn(engine, chatId) && !store.chatDeleted(chatId);
  };
  const stay = (reason: string) => {
    if (reason) postNote(engine, chatId, { kind: 'rest', text: reason, cycleId: held?.id ?? null });
    unmarkUntaken(engine, messageId);
  };
  engine.enqueue(chatId, async () => {
    if (!isUnchanged()) return stay('');
    if (engine.norvRemaining() <= 0) return stay(engine.norvLimitNote(chatId));
    const moderation = await moderate(engine, chatId, message, isUnchanged);
    if (!isUnchanged()) return stay('');
    const { next, failed, reason } = moderation;
    return failed || next.length > 0 ? start(moderation) : stay(reason && nobodyNote(reason));
  });
}

/** Ends the paused or waiting pass of a round that has no agents any more. */
function endWithoutAgents(engine: RoundsEngine, chatId: string): void {
  const { store, groups } = engine;
  const { live, kept } = groups.passes;
  const last = store.lastCycle(chatId);
  if (live.has(chatId) || !last || !isOpenStatus(last.status)) return;
  store.updateCycle(last.id, { status: 'idle', endReason: REPLACED });
  kept.delete(chatId);
  emitChat(engine, chatId);
}

const END_STATES: Partial<Record<Task['status'], string>> = {
  done: 'fertig',
  blocked: 'blockiert',
  cancelled: 'abgebrochen',
};

const STOPPED = ' Er wurde absichtlich beendet: Fangt diese Arbeit nicht von euch aus noch einmal an.';

/**
 * Continues the round when a task has ended. The task's agent presents the result. In a work round, the lead decides
 * instead if the task failed or its agent has left, because the round may be waiting only for this task.
 */
export function taskEnded(engine: RoundsEngine, task: Task): void {
  const { store, groups, tasks } = engine;
  const { chatId, agentId, status } = task;
  if (!chatId || !agentId || !store.isRound(chatId) || store.chatDeleted(chatId)) return;
  const members = store.groupMembers(chatId);
  const isMember = members.some((member) => member.agentId === agentId);
  const leadId = groups.workMode(chatId) && members.find(({ role }) => role === 'lead')?.agentId;
  const state = END_STATES[status];
  const isResult = isMember && status === 'done';
  // The tasks of an agent that has been deleted are cancelled, too, but somebody else may do that work.
  const isStopped = isMember && status === 'cancelled';
  if (!state || !(isResult || leadId)) return;

  const title = inertLine(truncate(task.title, TASK_TITLE_MAX));
  const base = { threadId: null, messageIds: [], again: true };
  const flags = handedOn(task.delegatedBy, tasks.flags(task.id));
  const turn: Turn =
    leadId && !isResult
      ? {
          ...base,
          agentId: leadId,
          drive: true,
          reason: `Der Auftrag „${title}“ von ${inertLine(agentName(engine, agentId))} ist ${state} — entscheide als Leitung, wie die Arbeitsrunde weitergeht.${isStopped ? STOPPED : ''}`,
          flags: handedOn(agentId, flags),
        }
      : {
          ...base,
          agentId,
          reason: `Dein Auftrag „${title}“ ist fertig — ordne das Ergebnis für die Runde ein.`,
          flags,
        };
  if (tasks.externalOrigin(task.id)) turn.external = { tasks: 1 };
  const live = groups.passes.live.get(chatId);
  if (live && !live.staysStopped) {
    const planned = live.queue.find(({ agentId }) => agentId === turn.agentId);
    if (!planned) live.queue.push(turn);
    else if (planned.askedBy !== 'person') planned.external ??= turn.external;
    emitState(engine, chatId);
    return;
  }
  const last = store.lastCycle(chatId);
  // While the round is stopped, paused or waits for a person, agents read the result in their next prompts instead.
  if (last?.status !== 'idle') return;
  const text = `Auftrag ${state} → ${agentName(engine, turn.agentId)} ist dran`;
  postNote(engine, chatId, { kind: 'speaker', agentId: turn.agentId, text, cycleId: last.id });
  revive(engine, chatId, last.id, { queue: [turn] }, false);
}

export function wake(
  engine: RoundsEngine,
  chatId: string,
  agentId: string,
  reason: string,
  onDone: (result?: GroupPostResult) => void,
  { external: isExternal = false, flags = {}, ...options }: RoundWakeOptions,
): 'gone' | 'busy' | 'queued' {
  const { store, groups } = engine;
  const { passes } = groups;
  const isMember = store.groupMembers(chatId).some((member) => member.agentId === agentId);
  if (!store.isRound(chatId) || store.chatDeleted(chatId) || !isMember) return 'gone';

  const id = passes.newWakeId();
  const requestedBy = flags.requestedBy ?? store.requesterIn(chatId);
  const turn: Turn = {
    ...{ agentId, reason, threadId: null, messageIds: [], again: true, wakeId: id },
    flags: { ...flags, requestedBy },
    ...(isExternal && { external: { tasks: 0 } }),
  };
  const running = passes.live.get(chatId);
  if (running) {
    running.queue.push(turn);
    passes.addWake(chatId, { ...options, id, agentId, onDone });
    emitState(engine, chatId);
    return 'queued';
  }
  const last = store.lastCycle(chatId);
  if (passes.kept.has(chatId) || last?.status === 'paused' || last?.status === 'waiting') return 'busy';
  const live = begin(engine, chatId, null, {
    queue: [turn],
    staysStopped: isStoppedWork(engine, chatId),
  });
  passes.addWake(chatId, { ...options, id, agentId, onDone });
  const text = `Weckruf → ${agentName(engine, agentId)} ist dran`;
  postNote(engine, chatId, { kind: 'speaker', agentId, text, cycleId: live.cycleId });
  schedule(engine, chatId, live);
  return 'queued';
}
