import { counted } from '@norv/shared/text';
/** The limits at which a pass pauses. They are checked before each post, never during one. */

import {
  GROUP_RUNAWAY_POSTS,
  GROUP_WORK_MAX_POSTS,
  GROUP_WORK_PINGPONG,
  type GroupMember,
} from '@norv/shared/records/round';
import { untilText } from '#base/time/berlin-time.ts';
import { readBudgetSettings } from '#services/budget/settings.ts';
import { agentName } from '../people.ts';
import type { RoundsEngine } from '../types.ts';
import { budgetKey, type Pause } from './rest.ts';
import type { Live, Turn } from './state.ts';

/** Another external run has reserved the rest of the budget. The pass continues by itself once that is free. */
export const WAITS_FOR_BUDGET = 'waits-for-budget';

interface Moment {
  engine: RoundsEngine;
  chatId: string;
  live: Live;
  turn: Turn;
  members: readonly GroupMember[];
  isWork: boolean;
  /** All posts of the pass, and those since it was last continued. */
  posts: number;
  newPosts: number;
  /** Whether the round's own limits apply. If the owner has set no cost limit, they apply only to external passes. */
  isGuarded: boolean;
}

type Limit = (moment: Moment) => Pause | typeof WAITS_FOR_BUDGET | null;

/** The limits in the order in which they are checked. The first one that is reached decides. */
const LIMITS: readonly Limit[] = [
  mutedLead,
  usedUpBudget,
  reservedBudget,
  workPosts,
  deadline,
  runawayPosts,
  posts,
  pingPongPosts,
];

/** Returns the limit that prevents the turn now; null if it may begin. */
export function limitReached(
  engine: RoundsEngine,
  chatId: string,
  live: Live,
  turn: Turn,
  members: readonly GroupMember[],
): Pause | typeof WAITS_FOR_BUDGET | null {
  const { store, groups } = engine;
  const cycle = store.cycle(live.cycleId);
  const allPosts = cycle?.posts ?? 0;
  const moment: Moment = {
    engine,
    chatId,
    live,
    turn,
    members,
    isWork: groups.workMode(chatId) && !live.staysStopped,
    posts: allPosts,
    newPosts: allPosts - (cycle?.postBase ?? 0),
    isGuarded: live.external !== null || readBudgetSettings(store).enabled,
  };
  for (const limit of LIMITS) {
    const reached = limit(moment);
    if (reached) return reached;
  }
  return null;
}

function mutedLead({ engine, turn, members }: Moment): Pause | null {
  const isMuted = members.some(({ agentId, muted }) => muted && agentId === turn.agentId);
  return turn.drive && isMuted ? mutedLeadPause(engine, turn.agentId) : null;
}

export function mutedLeadPause(engine: Pick<RoundsEngine, 'store'>, leadId: string): Pause {
  const lead = agentName(engine, leadId);
  return {
    reason: 'stuck',
    text: `${lead} leitet die Arbeitsrunde, ist aber stumm geschaltet — so treibt sie niemand an.`,
  };
}

function usedUpBudget({ engine, chatId }: Moment): Pause | null {
  return engine.norvRemaining() <= 0 ? budgetPause(engine, chatId) : null;
}

export function budgetPause(engine: Pick<RoundsEngine, 'norvLimitNote'>, chatId: string): Pause {
  return { reason: 'budget', text: engine.norvLimitNote(chatId) };
}

function reservedBudget({ engine, chatId, live }: Moment): typeof WAITS_FOR_BUDGET | null {
  const waits = live.external && engine.externalBudget.wouldWait(budgetKey(chatId));
  return waits ? WAITS_FOR_BUDGET : null;
}

function workPosts({ isWork, posts, newPosts }: Moment): Pause | null {
  if (!isWork || newPosts < GROUP_WORK_MAX_POSTS) return null;
  return { reason: 'posts', text: `${posts} Beiträge in diesem Durchgang der Arbeitsrunde.` };
}

function deadline({ engine, chatId, isWork }: Moment): Pause | null {
  const end = isWork ? engine.store.groupWork(chatId).deadline : null;
  if (!end || Date.parse(end) > engine.now().getTime()) return null;
  // The round may have waited for an answer over the weekend.
  const time = untilText(new Date(end), engine.now());
  return { reason: 'time', text: `Die Zeitgrenze der Arbeitsrunde (${time}) ist erreicht.` };
}

function runawayPosts({ isWork, isGuarded, newPosts }: Moment): Pause | null {
  if (isWork || isGuarded || newPosts < GROUP_RUNAWAY_POSTS) return null;
  return {
    reason: 'posts',
    text: `${newPosts} Beiträge ohne euch — Notbremse, damit sich die Agenten nicht endlos drannehmen.`,
  };
}

function posts({ engine, chatId, isWork, isGuarded, posts, newPosts }: Moment): Pause | null {
  if (isWork || !isGuarded || newPosts < engine.store.groupLimits(chatId).maxPosts) return null;
  return { reason: 'posts', text: `${counted(posts, 'Beitrag', 'Beiträge')} in diesem Durchgang.` };
}

function pingPongPosts({ engine, chatId, live, turn, isWork, isGuarded }: Moment): Pause | null {
  if (live.pingPongWaived || !(isWork || isGuarded)) return null;
  const max = isWork ? GROUP_WORK_PINGPONG : engine.store.groupLimits(chatId).maxPingPong;
  if (pingPong(live.spoken, turn.agentId) <= max) return null;
  const next = agentName(engine, turn.agentId);
  const last = agentName(engine, live.spoken.at(-1) ?? '');
  return { reason: 'ping-pong', text: `${next} und ${last} schreiben seit ${max} Wechseln hin und her.` };
}

/** Returns how many times in a row the same two agents have alternated, including the next post. */
function pingPong(spoken: readonly string[], next: string): number {
  const speakers = [...spoken, next];
  const agents = new Set<string>();
  let changes = 0;
  for (let i = speakers.length - 1; i > 0; i--) {
    const [current = '', previous = ''] = [speakers[i], speakers[i - 1]];
    agents.add(current).add(previous);
    if (agents.size > 2) break;
    if (current !== previous) changes += 1;
  }
  return agents.size >= 2 ? changes : 0;
}
