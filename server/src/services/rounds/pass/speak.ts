/** One post of an agent: its run, and what it changes in the pass. */

import { errorText } from '@norv/shared/errors';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { truncate } from '@norv/shared/text';
import { retryUntilStored } from '#db/outage.ts';
import { sentences } from '#prompts/text.ts';
import { isEndedSession, ownSession } from '#runtime/session-ref.ts';
import { COSTLY_ANSWER_STOP } from '#services/budget/texts.ts';
import { Attachments } from '#services/files/attachments/index.ts';
import { handedOn, joinFlags } from '#services/tasks/markers.ts';
import type { TaskFlags } from '#services/tasks/types.ts';
import { tellPeople } from '../../announce.ts';
import { emitChat, emitState, postNote } from '../announce.ts';
import { askedHumans, mentionedHumans, mentionedInQuestions } from '../mentions.ts';
import { agentName, humanIds, humans, roundAgents, writers } from '../people.ts';
import { block, threadHint } from '../post/block.ts';
import { systemText } from '../post/section.ts';
import type { GroupPostResult, RoundsEngine } from '../types.ts';
import { drivePassed } from '../work.ts';
import { mentionNote, waitForPeople } from './decide.ts';
import { counts, hasSaid, type NextMove, nextMove } from './outcome.ts';
import { cycleCost, ERROR_MAX, restClosed } from './rest.ts';
import { isCurrent, type Live, type PendingWake, reportWake, schedule, type Turn } from './state.ts';
import { mentionTurns, planFirst } from './turns.ts';

/** A post that broke off may already have sent a mail, or have left its files on a machine that was lost. */
const AFTER_BREAK =
  'Deine letzte Antwort in dieser Runde brach ab. Sieh nach, welche Schritte schon getan sind, und wiederhole sie nicht. Was du zuletzt geschrieben hast, kann noch fehlen.';

/**
 * Runs the turn's post and continues the pass. There is no `await` between the caller's check of the pass and the
 * start of the run, so a stop always finds either a pass without a post or a run that it can cancel.
 */
export async function speak(engine: RoundsEngine, chatId: string, live: Live, planned: Turn): Promise<void> {
  const { store, groups } = engine;
  const agent = store.agent(planned.agentId);
  if (!agent) {
    schedule(engine, chatId, live);
    return;
  }
  const wakeUp = groups.passes.takeWake(chatId, planned.wakeId);
  let result: GroupPostResult | undefined;
  try {
    const reason = wakeUp?.currentText ? wakeUp.currentText() : planned.reason;
    if (reason === null) {
      schedule(engine, chatId, live);
      return;
    }
    const turn = { ...planned, reason };
    live.speaker = agent.id;
    const chat = emitState(engine, chatId, reason);
    if (!chat) return;
    const post = await runPost(engine, chat, live, turn, agent, wakeUp);
    result = post.result;
    // Retry during a storage outage, so that the post is not lost.
    const said = await retryUntilStored(() => recordPost(engine, chatId, live, turn, post));
    live.speaker = null;
    if (isCurrent(engine, chatId, live)) goOn(engine, chatId, live, turn, post.result, said);
    else keepMentions(engine, chatId, live, said);
  } finally {
    if (wakeUp) reportWake(() => wakeUp.onDone(result));
  }
}

interface Post {
  result: GroupPostResult;
  /** The newest message in the agent's prompt; null if its model has not read it. */
  readUntil: string | null;
}

async function runPost(
  engine: RoundsEngine,
  chat: Chat,
  live: Live,
  turn: Turn,
  agent: Agent,
  wakeUp: PendingWake | null,
): Promise<Post> {
  const { store, groups } = engine;
  dropForeignSession(engine, chat.id, agent);
  groups.passes.sessionsCleared.delete(chat.id);
  const { threadId, wakeId, flags } = turn;
  // Of several agents that a message addresses, the later ones also answer it, and not the post before theirs.
  const triggerId = turn.messageIds[0] ?? live.lastMessageId;
  const { brokenOff } = groups.passes;
  const speaker = `${chat.id} ${agent.id}`;
  const reason = sentences(
    turn.reason,
    threadId && threadHint(engine, threadId),
    brokenOff.has(speaker) && AFTER_BREAK,
  );
  const { prompt, lastId, attachments } = block(engine, chat, agent.id, reason, [
    ...turn.messageIds,
    live.lastMessageId,
  ]);
  const trigger = triggerId ? store.message(triggerId) : null;

  // Each order of a wake-up may cause a task, whatever else the pass has already caused.
  if (live.external && wakeId) Object.assign(live.external, { tasks: 0, orders: wakeUp?.orders });

  const run: { id?: string; isRead?: boolean; result?: GroupPostResult; error?: unknown } = {};
  try {
    await engine.runAgent(chat, prompt, {
      attachments,
      // A repeated wake-up gets a message of its own.
      onAnswerOpened: () => {
        if (wakeUp) reportWake(() => wakeUp.onAnswerOpened?.(null));
      },
      onStart: (runId) => {
        run.id = runId;
        if (wakeUp) reportWake(() => wakeUp.onStart?.(runId));
      },
      onRead: () => {
        run.isRead = true;
        if (wakeUp) reportWake(() => wakeUp.onRead?.());
      },
      ...(live.external && { external: live.external }),
      ...(flags.chain && { chain: [...flags.chain] }),
      group: {
        agentId: agent.id,
        cycleId: live.cycleId,
        fromMessage: wakeId ? null : triggerId,
        ...(wakeId && { wake: true }),
        ...(wakeUp?.artifactId && { artifactId: wakeUp.artifactId }),
        ...(live.external && { external: true }),
        flags,
        system: systemText(engine, chat, agent.id),
        searchText: trigger ? Attachments.shortText(trigger) : prompt,
        ...(threadId && { threadId }),
        onEnd: (end) => {
          run.result = end;
        },
      },
    });
  } catch (error) {
    run.error = error;
  }
  const result = run.result ?? storedResult(engine, chat.id, run.id, run.error);
  if (run.isRead) {
    if (result.ok || result.stopped) brokenOff.delete(speaker);
    else brokenOff.add(speaker);
  }
  return { result: { ...result, unread: !run.isRead }, readUntil: run.isRead ? lastId : null };
}

/**
 * Drops the stored session if another harness created it. The agent then reads the round's history again. After a
 * session that was given up, it gets only an excerpt, because the vendor would refuse the same message or picture again.
 */
function dropForeignSession(engine: RoundsEngine, chatId: string, agent: Agent): void {
  const { store } = engine;
  const { sessionRef } = store.groupSession(chatId, agent.id);
  if (!sessionRef || isEndedSession(sessionRef)) return;
  const { harness } = engine.chatAgent(agent, chatId).agent;
  const isMain = engine.runtimeFor({ harness }) === engine.runtime;
  if (ownSession(sessionRef, isMain ? 'claude' : harness)) return;
  store.setGroupSession(chatId, agent.id, { sessionRef: null, systemHash: null, readUntil: null });
}

/** Reads the result of a post from the store. Needed if the run threw, or if its end was stored but not reported. */
function storedResult(
  { store }: RoundsEngine,
  chatId: string,
  runId: string | undefined,
  error: unknown,
): GroupPostResult {
  const message = runId ? store.messages(chatId, 30, true).find((one) => one.runId === runId) : null;
  const ok = message?.status === 'done';
  return {
    messageId: message?.id ?? null,
    text: message?.text ?? '',
    passed: message?.card?.type === 'group-note' ? '' : null,
    ok,
    ...(!ok && { error: error ? errorText(error) : 'kein Ergebnis' }),
    ...(runId && { runId }),
  };
}

/** The message of a post, with the agents and people it addresses. */
interface Said {
  message: Message | null;
  mentions: Turn[];
  /** The people whom the post asks something. */
  asked: string[];
  /** The flags of the turns that the post causes. */
  flags: TaskFlags;
}

/** Counts the post in its pass, even if the pass has ended, and stores whom the message addresses. */
function recordPost(
  engine: RoundsEngine,
  chatId: string,
  { cycleId }: Live,
  turn: Turn,
  { result, readUntil }: Post,
): Said {
  const { store, groups } = engine;
  const flags = handedOn(turn.agentId, result.flags ?? turn.flags);
  return store.transaction(() => {
    if (groups.passes.sessionsCleared.has(chatId)) {
      // The cancelled harness may have stored its session after all sessions were reset.
      store.resetGroupSessions(chatId);
    } else if (readUntil) {
      store.setGroupSession(chatId, turn.agentId, { readUntil });
    }
    store.addCycleTasks(cycleId, result.tasks ?? []);
    const posts = (store.cycle(cycleId)?.posts ?? 0) + (counts(turn, result) ? 1 : 0);
    store.updateCycle(cycleId, { posts, costEur: cycleCost(engine, cycleId) });
    if (!hasSaid(result) || !result.messageId) return { message: null, mentions: [], asked: [], flags };
    return address(engine, chatId, { messageId: result.messageId, said: result.text }, flags);
  });
}

function address(
  engine: RoundsEngine,
  chatId: string,
  { messageId, said }: { messageId: string; said: string },
  flags: TaskFlags,
): Said {
  const { store, groups } = engine;
  const text = groups.normalize(chatId, said);
  const changed = text === said ? null : store.updateMessage(messageId, { text });
  if (changed) store.afterCommit(() => engine.emit({ type: 'message.updated', message: changed }));
  const message = changed ?? store.message(messageId);
  if (!message) return { message: null, mentions: [], asked: [], flags };

  const present = humans(engine, chatId);
  const marked = mentionedHumans(text, present, roundAgents(engine, chatId));
  const named = askedHumans(text, present, () => writers(engine, chatId));
  const addressed = humanIds(engine, chatId, [...marked, ...named]);
  const mentions = mentionTurns(engine, message, { flags });
  // Answers and reminders also mention people to tell them something. It rings for them, but needs no answer.
  const asked = humanIds(engine, chatId, [...mentionedInQuestions(text, marked), ...named]);
  const people = asked.length > 0 ? asked : addressed;
  store.setMessageGroup(messageId, { mentions: [...mentions.map(({ agentId }) => agentId), ...people] });
  if (addressed.length > 0) {
    store.afterCommit(() => engine.push?.notice({ ...message, mentions: addressed }));
  }
  return { message, mentions, asked, flags };
}

/**
 * Handles a post whose pass was replaced, paused or stopped meanwhile. If that pass is paused, or was continued after
 * a pause, the agents that the post mentions speak next. If a person's message has replaced it, they speak after those
 * who answer that message.
 */
function keepMentions(engine: RoundsEngine, chatId: string, live: Live, said: Said): void {
  const { passes } = engine.groups;
  const current = passes.live.get(chatId);
  const plan = [passes.kept.get(chatId), current].find((one) => one?.cycleId === live.cycleId);
  const isQuestion = said.asked.length > 0 && !live.askWaived;
  const mentions = isQuestion ? [] : said.mentions;
  if (said.message?.agentId) live.spoken.push(said.message.agentId);
  if (plan) {
    plan.queue = planFirst(mentions, plan.queue);
  } else if (current?.late === live) {
    const asked = planFirst(mentions, live.queue).map((turn) => ({ ...turn, moved: true, after: live }));
    current.queue = planFirst(asked, current.queue);
    current.late = null;
  }
  emitChat(engine, chatId);
}

function goOn(
  engine: RoundsEngine,
  chatId: string,
  live: Live,
  turn: Turn,
  result: GroupPostResult,
  { message, mentions, asked, flags }: Said,
): void {
  const move = nextMove({
    turn,
    result,
    mentioned: live.staysStopped ? [] : mentions.map(({ agentId }) => agentId),
    asked: live.staysStopped ? [] : asked,
    closing: live.closing,
    askWaived: live.askWaived,
  });
  live.isModelAway = result.isUnreachable === true;
  if (!live.isModelAway) engine.groups.passes.withoutModel.delete(chatId);
  if (message) {
    live.drivePasses = 0;
    live.failed.clear();
    live.skipped.clear();
    live.spoken.push(turn.agentId);
    live.lastMessageId = message.id;
    live.flags = joinFlags(live.flags, flags);
  }
  // People need only one line until somebody speaks again, and a work round whose lead fails gets a card.
  const isNews = !turn.drive && live.failed.size === 0;
  // An agent that could not begin has no message that says so.
  take(engine, chatId, live, turn, result, move, mentions, isNews && !result.messageId);
  // The lines about a promise or a routine say themselves that it has failed.
  const cutOff = isNews && !turn.wakeId ? engine.store.message(result.messageId ?? '') : null;
  if (cutOff?.status === 'error') engine.push?.notice(cutOff);
}

function take(
  engine: RoundsEngine,
  chatId: string,
  live: Live,
  turn: Turn,
  { isCutOff = false }: GroupPostResult,
  move: NextMove,
  mentions: readonly Turn[],
  isMissing: boolean,
): void {
  const { cycleId } = live;
  const { agentId } = turn;
  // A post that was stopped at its spending cap says so itself, and may be complete.
  if ('error' in move && move.error !== null && move.error !== COSTLY_ANSWER_STOP) {
    const name = agentName(engine, agentId);
    // The reason of an agent that can't begin already names it.
    const reason = move.error.startsWith(`${name}: `) ? move.error.slice(name.length + 2) : move.error;
    const text = `${name} konnte nicht antworten: ${truncate(reason, ERROR_MAX)}`;
    if (isMissing) tellPeople(engine, chatId, text);
    else postNote(engine, chatId, { kind: 'rest', agentId, text, cycleId });
  }
  switch (move.kind) {
    case 'close':
      restClosed(engine, chatId, live);
      return;
    case 'drive-again':
      drivePassed(engine, chatId, live, turn, move.error);
      return;
    case 'wait':
      waitForPeople(engine, chatId, live, agentId, live.lastMessageId ?? '');
      return;
    case 'skip':
      live.skipped.add(agentId);
      if (move.error !== null) live.failed.set(agentId, { error: move.error, isCutOff });
      break;
    case 'mentioned': {
      live.queue = planFirst(mentions, live.queue);
      const [first] = live.queue;
      if (!first) break;
      const text = mentionNote(engine, first.agentId);
      postNote(engine, chatId, { kind: 'speaker', agentId: first.agentId, text, cycleId });
      break;
    }
    case 'continue':
      break;
  }
  emitChat(engine, chatId);
  schedule(engine, chatId, live);
}
