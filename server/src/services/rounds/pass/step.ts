/**
 * One step of a pass, as a job in the round's chat queue: read where the pass stands, decide who speaks if nobody is
 * planned, check the limits, and run one post. The post's outcome queues the next step or ends the pass.
 */

import { retryUntilStored, StorageError } from '#db/outage.ts';
import { EXTERNAL_BUDGET_HELD } from '#services/budget/texts.ts';
import { joinFlags } from '#services/tasks/markers.ts';
import { emitState } from '../announce.ts';
import { visible } from '../post/lines.ts';
import type { RoundsEngine } from '../types.ts';
import { decide } from './decide.ts';
import { limitReached, WAITS_FOR_BUDGET } from './limits.ts';
import { budgetKey, pauseAt, rest, restClosed } from './rest.ts';
import { speak } from './speak.ts';
import { isCurrent, type Live, schedule, type Turn } from './state.ts';

export async function step(engine: RoundsEngine, chatId: string, live: Live): Promise<void> {
  if (!isCurrent(engine, chatId, live)) return;
  try {
    await takeStep(engine, chatId, live);
  } catch (error) {
    console.error('[norvd] Runde', error instanceof StorageError ? error.message : error);
    await retryUntilStored(() => {
      if (!isCurrent(engine, chatId, live)) return;
      const status = live.staysStopped ? 'stopped' : 'idle';
      rest(engine, chatId, live, status, 'Ein Fehler hat die Runde unterbrochen — sie ruht.');
    });
  }
}

async function takeStep(engine: RoundsEngine, chatId: string, live: Live): Promise<void> {
  const { store, groups } = engine;
  if (live.closing) {
    // The pass was paused and continued while the lead's post closed the work round.
    restClosed(engine, chatId, live);
    return;
  }
  if (live.refresh) refresh(engine, chatId, live);
  if (!live.staysStopped && (live.undecided || live.queue.length === 0)) {
    const isPlanned = await decide(engine, chatId, live);
    if (!isPlanned || !isCurrent(engine, chatId, live)) return;
  }

  const members = store.groupMembers(chatId);
  live.queue = live.queue.filter((turn) => members.some(({ agentId }) => agentId === turn.agentId));
  const [first] = live.queue;
  // An agent may not speak twice in a row.
  if (first && !first.again && !first.drive && first.agentId === live.spoken.at(-1)) live.queue.shift();
  groups.passes.dropWakes(chatId, ({ id }) => !live.queue.some(({ wakeId }) => wakeId === id));

  const turn = live.queue.shift();
  if (!turn) {
    if (live.staysStopped) rest(engine, chatId, live, 'stopped', 'Die Arbeitsrunde bleibt gestoppt.');
    else rest(engine, chatId, live, 'idle', 'Keiner ist dran — die Runde ruht.');
    return;
  }
  if (turn.after) countOn(engine, live, turn, turn.after);
  if (turn.external) {
    live.external ??= turn.external;
    groups.passes.external.set(live.cycleId, live.external);
  }
  const limit = limitReached(engine, chatId, live, turn, members);
  if (limit === WAITS_FOR_BUDGET) {
    live.queue.unshift(turn);
    engine.externalBudget.whenFree(budgetKey(chatId), () => schedule(engine, chatId, live));
    emitState(engine, chatId, EXTERNAL_BUDGET_HELD);
    return;
  }
  if (limit) {
    pauseAt(engine, chatId, live, limit, turn);
    return;
  }
  // The lead of a work round goes on from what the others have said, and anybody there may have set its goal.
  const flags = turn.drive
    ? joinFlags(turn.flags, live.flags, { bySeveral: store.sharedRound(chatId) })
    : turn.flags;
  await speak(engine, chatId, live, { ...turn, flags });
}

/**
 * Adds the posts of a replaced pass to this one, because a turn begins for which an agent asked there. Two agents that
 * always ask each other would otherwise never reach a limit while people write.
 */
function countOn({ store }: RoundsEngine, live: Live, turn: Turn, before: NonNullable<Turn['after']>): void {
  const { posts = 0, postBase = 0 } = store.cycle(before.cycleId) ?? {};
  store.updateCycle(live.cycleId, { posts: (store.cycle(live.cycleId)?.posts ?? 0) + posts - postBase });
  live.spoken.unshift(...(before.spoken ?? []));
  live.pingPongWaived ||= before.pingPongWaived === true;
  for (const one of [turn, ...live.queue]) if (one.after?.cycleId === before.cycleId) one.after = undefined;
}

/** Reads from the store who has spoken and what was said last. All posts of earlier plans have ended by now. */
function refresh(engine: RoundsEngine, chatId: string, live: Live): void {
  const { store } = engine;
  live.refresh = false;
  live.spoken = store.cycleSpeakers(live.cycleId);
  const newest = store.messages(chatId, 30, true).findLast((message) => visible(engine, message));
  live.lastMessageId = live.undecided ?? newest?.id ?? null;
  live.flags = joinFlags(live.flags, { chain: live.spoken });
}
