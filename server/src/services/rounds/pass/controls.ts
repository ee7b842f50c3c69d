/** The operations with which people control a pass: stop, pause, continue, and dismiss a question. */

import type { Chat } from '@norv/shared/records/chat';
import { GROUP_WORK_HOURS } from '@norv/shared/records/round';
import { isOwner } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { attempt } from '#db/attempt.ts';
import { DISMISSED, type GroupCycle } from '#db/store/cycles.ts';
import { norvLimitText } from '#services/budget/texts.ts';
import { mustBeLast } from '#services/last-wish.ts';
import { userLabel } from '#services/people/profile.ts';
import { joinFlags } from '#services/tasks/markers.ts';
import type { TaskFlags } from '#services/tasks/types.ts';
import { emitChat, postNote } from '../announce.ts';
import { agentName, humanIds } from '../people.ts';
import { visible } from '../post/lines.ts';
import { summarizeRoundSoon } from '../running-summary.ts';
import { mustGroup } from '../setup.ts';
import type { RoundsEngine } from '../types.ts';
import { driveReason } from '../work.ts';
import { leadOrFallback } from './decide.ts';
import { budgetKey, cycleCost, LAST_WORD_WINDOW, resolvePauseCards, rest } from './rest.ts';
import { newLive, type Plan, schedule, type Turn } from './state.ts';
import { mentionTurns, planFirst, requestedTurns } from './turns.ts';

/** Refuses what the acting person wants of a round if it has moved on since then. Call before they steer it. */
export function mustBeLastInRound({ store }: Pick<RoundsEngine, 'store'>, chatId: string): void {
  mustBeLast(store, chatId, store.lastCycle(chatId)?.created);
}

export function stopRound(engine: RoundsEngine, chatId: string): boolean {
  mustGroup(engine, chatId);
  const { store, groups } = engine;
  const { passes } = groups;
  const last = store.lastCycle(chatId);
  const wasRunning = engine.stop(chatId);
  const live = passes.live.get(chatId);
  const hadPlan = last?.status === 'paused' && passes.kept.has(chatId);
  // The end of a task would make the lead go on with the work.
  const isResting = last?.status === 'idle' && groups.workMode(chatId);
  passes.live.delete(chatId);
  passes.kept.delete(chatId);
  passes.dropWakes(chatId);
  engine.externalBudget.forget(budgetKey(chatId));
  if (last && (isResting || (last.status !== 'idle' && last.status !== 'stopped'))) {
    store.transaction(() => {
      store.updateCycle(last.id, { status: 'stopped', endReason: 'gestoppt' });
      store.noteWish(chatId);
    });
  }
  resolvePauseCards(engine, chatId, 'stopped');
  if (last) emitChat(engine, chatId);
  return live !== undefined || wasRunning || hadPlan || (isResting && last.waitsForTasks);
}

export function forget(engine: RoundsEngine, chatId: string): void {
  const { passes } = engine.groups;
  const last = engine.store.lastCycle(chatId);
  if (last) {
    passes.waived.delete(last.id);
    passes.external.delete(last.id);
  }
  passes.forget(chatId);
  engine.externalBudget.forget(budgetKey(chatId));
  engine.stop(chatId);
}

/** Pauses a pass without a card. A running post may finish, and the agents it mentions speak first after the pause. */
export function pauseRound(engine: RoundsEngine, chatId: string, userId: string): Chat {
  mustGroup(engine, chatId);
  const { store, groups } = engine;
  const live = groups.passes.live.get(chatId);
  if (!live) throw new HttpError(409, 'In der Runde läuft gerade nichts.');
  const who = store.sharedRound(chatId) ? `${userLabel(store, userId)} hat` : 'Du hast';
  rest(engine, chatId, live, 'paused', `${who} die Runde angehalten.`);
  return mustGroup(engine, chatId);
}

export function resumeRound(
  engine: RoundsEngine,
  chatId: string,
  action: 'continue' | 'lead' | 'stop',
  userId: string,
): Chat {
  mustGroup(engine, chatId);
  if (action === 'stop') {
    stopRound(engine, chatId);
    return mustGroup(engine, chatId);
  }
  const { store } = engine;
  const last = store.lastCycle(chatId);
  if (last?.status !== 'paused' && last?.status !== 'waiting') {
    throw new HttpError(409, 'Die Runde ist nicht pausiert.');
  }
  beforeContinue(engine, chatId, userId);
  const plan = action === 'lead' ? leadPlan(engine, chatId, last.id) : (pausedPlan(engine, chatId) ?? {});
  resolvePauseCards(engine, chatId, 'continued');
  revive(engine, chatId, last.id, plan, true);
  return mustGroup(engine, chatId);
}

/** A question that has stood still for longer may be settled by now, so people continue its round themselves. */
const GOES_ON_WITHIN_MS = 24 * 3_600_000;

/**
 * Continues the rounds that the cost limit has paused, once there is money again. Call it each minute. The other limits
 * of a pass count on, because only people may lift them.
 */
export function resumeAfterCostLimit(engine: RoundsEngine): void {
  const { store } = engine;
  if (engine.norvRemaining() <= 0) return;
  const since = engine.now().getTime() - GOES_ON_WITHIN_MS;
  for (const { chatId, card, created } of store.openCards(null, 'group-paused')) {
    if (card?.type !== 'group-paused' || card.reason !== 'budget') continue;
    const plan = store.lastCycle(chatId)?.status === 'paused' && pausedPlan(engine, chatId);
    if (!plan) continue;
    attempt('Runde nach der Kostengrenze', () => {
      if (Date.parse(created) < since) {
        endIfUnasked(engine, chatId, plan);
        return;
      }
      resolvePauseCards(engine, chatId, 'continued');
      revive(engine, chatId, card.cycleId, plan, false);
    });
  }
}

/** Ends an old pause in which people only wrote to each other. It would hold up the routines of their round. */
function endIfUnasked(engine: RoundsEngine, chatId: string, plan: Plan): void {
  const isTalk = engine.store.sharedRound(chatId) && !engine.groups.workMode(chatId);
  if (isTalk && requestedTurns(engine, plan).length === 0) stopRound(engine, chatId);
}

/**
 * The plan of a paused pass. Its agents also act on what people have written since. After a restart, only a person's
 * unanswered message says on whose word they go on.
 */
function pausedPlan({ store, groups }: RoundsEngine, chatId: string): Plan | null {
  const kept = groups.passes.kept.get(chatId) ?? null;
  const [last] = store.lastSaid(chatId, 1, LAST_WORD_WINDOW, null);
  if (last?.author !== 'human') return kept;
  const plan = kept ?? { queue: [], moved: [], undecided: last.id };
  return { ...plan, flags: joinFlags({ requestedBy: last.userId }, kept?.flags ?? {}) };
}

function leadPlan(engine: RoundsEngine, chatId: string, cycleId: string): Partial<Plan> {
  const agentId = leadOrFallback(engine, chatId);
  if (!agentId) return {};
  const reason = 'Die Runde hat sich festgefahren — entscheide als Leitung, wie es weitergeht.';
  const flags = flagsSoFar(engine, chatId, cycleId);
  return { flags, queue: [{ agentId, reason, threadId: null, messageIds: [], again: true, flags }] };
}

/** On whose word the agents go on with a pass. After a restart, nobody knows who has asked for what. */
function flagsSoFar({ store, groups }: RoundsEngine, chatId: string, cycleId: string): TaskFlags {
  return joinFlags(groups.passes.kept.get(chatId)?.flags ?? {}, { chain: store.cycleSpeakers(cycleId) });
}

/** Throws if the pass would pause again at once. Gives a work round more time. */
function beforeContinue(engine: RoundsEngine, chatId: string, userId: string): void {
  const { store, groups } = engine;
  if (engine.norvRemaining() <= 0) throw new HttpError(409, norvLimitText(store, isOwner(userId)));
  const { deadline } = store.groupWork(chatId);
  const now = engine.now().getTime();
  if (groups.workMode(chatId) && deadline && Date.parse(deadline) <= now) {
    store.setGroupWork(chatId, { deadline: new Date(now + GROUP_WORK_HOURS * 3_600_000).toISOString() });
  }
}

/**
 * Returns the pass that waits for an answer. Throws 409 if there is none, because an outdated page may still offer
 * the button.
 */
function waitingCycle({ store, groups }: RoundsEngine, chatId: string): GroupCycle {
  const last = store.lastCycle(chatId);
  if (last?.status !== 'waiting' || groups.passes.live.has(chatId)) {
    throw new HttpError(409, 'Die Runde wartet gerade auf niemanden.');
  }
  return last;
}

/**
 * Ends the wait for an answer without giving one, and the round rests. A finished task may still continue the pass.
 */
export function dismissRoundQuestion(engine: RoundsEngine, chatId: string, userId: string): Chat {
  mustGroup(engine, chatId);
  const { store, groups } = engine;
  const { id: cycleId } = waitingCycle(engine, chatId);
  store.transaction(() => {
    store.updateCycle(cycleId, { status: 'idle', endReason: DISMISSED });
    store.noteWish(chatId);
  });
  groups.passes.kept.delete(chatId);
  const text = `${userLabel(store, userId)} hat die Frage übergangen — Runde ruht`;
  postNote(engine, chatId, { kind: 'rest', text, cycleId });
  emitChat(engine, chatId);
  summarizeRoundSoon(engine, chatId);
  return mustGroup(engine, chatId);
}

/** Continues the round without an answer. From then on, the pass no longer waits for people. */
export function continueWithoutMe(engine: RoundsEngine, chatId: string, userId: string): Chat {
  mustGroup(engine, chatId);
  const { store, groups } = engine;
  const { passes } = groups;
  const { id: cycleId } = waitingCycle(engine, chatId);
  beforeContinue(engine, chatId, userId);
  const person = userLabel(store, userId);
  const waived = `${person} antwortet nicht auf die Frage — triff eine vernünftige Annahme und mach weiter, ohne erneut nachzufragen.`;
  const requested = passes.kept.get(chatId)?.queue ?? [];
  const queue = planFirst(turnsWithoutAnswer(engine, chatId, cycleId, waived), requested);
  const [first] = queue;
  if (!first) throw new HttpError(409, 'In der Runde ist kein Agent, der weitermachen könnte.');
  passes.waived.add(cycleId);
  const text = `${person} macht ohne Antwort weiter → ${agentName(engine, first.agentId)} ist dran`;
  postNote(engine, chatId, { kind: 'speaker', agentId: first.agentId, text, cycleId });
  revive(engine, chatId, cycleId, { queue, flags: first.flags }, true);
  return mustGroup(engine, chatId);
}

function turnsWithoutAnswer(engine: RoundsEngine, chatId: string, cycleId: string, waived: string): Turn[] {
  const { store, groups } = engine;
  const posts = store
    .messages(chatId, 30, true)
    .filter((message) => message.author === 'agent' && visible(engine, message));
  const question =
    posts.findLast(({ mentions = [] }) => humanIds(engine, chatId, mentions).length > 0) ?? posts.at(-1);
  const flags = flagsSoFar(engine, chatId, cycleId);
  const mentioned = question ? mentionTurns(engine, question, { hint: waived, flags }) : [];
  if (mentioned.length > 0) return mentioned;
  const agentId = leadOrFallback(engine, chatId);
  if (!agentId) return [];
  const turn = {
    agentId,
    threadId: question?.threadId ?? null,
    messageIds: question ? [question.id] : [],
    flags,
  };
  return groups.workMode(chatId)
    ? [{ ...turn, drive: true, reason: `${waived} ${driveReason(engine, chatId)}` }]
    : [{ ...turn, again: true, reason: waived }];
}

/**
 * Continues the last pass. With `isFresh`, the posts and costs so far no longer count towards the limits, and the
 * ping-pong limit is lifted. The first step reads from the store who has spoken, because a post of the old plan may
 * still be running.
 */
export function revive(
  engine: RoundsEngine,
  chatId: string,
  cycleId: string,
  plan: Partial<Plan>,
  isFresh: boolean,
): void {
  const { store, groups } = engine;
  const { passes } = groups;
  const costEur = cycleCost(engine, cycleId);
  store.transaction(() => {
    store.updateCycle(cycleId, {
      status: 'running',
      endReason: null,
      ...(isFresh && { postBase: store.cycle(cycleId)?.posts ?? 0, costBase: costEur }),
    });
    store.noteWish(chatId);
  });
  passes.kept.delete(chatId);
  // The posts of replaced passes count no longer, either.
  if (isFresh) for (const turn of [...(plan.queue ?? []), ...(plan.moved ?? [])]) turn.after = undefined;
  const live = newLive(cycleId, {
    ...plan,
    refresh: true,
    pingPongWaived: isFresh,
    askWaived: passes.waived.has(cycleId),
    external: passes.external.get(cycleId) ?? null,
  });
  passes.live.set(chatId, live);
  emitChat(engine, chatId);
  schedule(engine, chatId, live);
}
