/** Why a routine's agent cannot start, or why its run failed, as people read it. */

import type { Agent } from '@norv/shared/records/agent';
import type { Routine } from '@norv/shared/records/routine';
import { cutWithEllipsis, singleLine } from '@norv/shared/text';
import { NORV_LIMIT_REASON, readableError } from '../budget/texts.ts';
import { roundObstacle } from '../rounds/obstacle.ts';
import type { RoutinesEngine } from './types.ts';

const OBSTACLE_MAX = 200;
const REASON_MAX = 300;

/** The hint of a routine that rests, or null if it does not. */
export function restingHint(
  { store }: Pick<RoutinesEngine, 'store'>,
  { chatId }: Pick<Routine, 'chatId'>,
): string | null {
  const projectId = store.chatProject(chatId);
  if (!projectId || !store.projectArchived(projectId)) return null;
  return `Ruht, solange „${store.project(projectId)?.name}“ archiviert ist`;
}

/** Returns the reason why the agent cannot start now, or null if it can. */
export function startObstacle(
  engine: Pick<RoutinesEngine, 'chatObstacle' | 'norvRemaining'>,
  { chatId }: Pick<Routine, 'chatId'>,
  agent: Agent,
): string | null {
  const obstacle = engine.chatObstacle(agent, chatId);
  if (obstacle) return cutWithEllipsis(obstacle, OBSTACLE_MAX);
  return engine.norvRemaining() <= 0 ? NORV_LIMIT_REASON : null;
}

/** Returns the reason why the agent can't be woken for this routine now, or null if it can. */
export function wakeObstacle(engine: RoutinesEngine, routine: Routine, agent: Agent): string | null {
  return roundObstacle(engine, routine.chatId) ?? startObstacle(engine, routine, agent);
}

/** Returns a failure's reason in a form that everybody in the chat may read. */
export function reasonText({ store }: Pick<RoutinesEngine, 'store'>, reason: string): string {
  return cutWithEllipsis(singleLine(readableError(store, reason)), REASON_MAX) || 'unbekannter Fehler';
}
