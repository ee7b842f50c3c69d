/** Determines how a task's origin limits its agent's level, and whether the CEO may decide the task's cards. */

import { HARD_EFFECTS } from '@norv/shared/approvals/effects';
import type { Agent, Level } from '@norv/shared/records/agent';
import { CEO_ID, isCeo } from '@norv/shared/team/people';
import type { Engine } from '#engine/index.ts';
import { ceoMayDecideIn, ceoMayHandle } from '#services/approval/ceo/cover.ts';
import { levelForTask } from '#services/approval/policy/decide.ts';
import { effectiveRule } from '#services/approval/policy/gate-order.ts';
import { taskFlags } from '../markers.ts';
import { isAccessKey } from './access.ts';
import type { Call } from './call.ts';

/**
 * The agent's effective level in this task. Whoever delegated the task or handed its request on limits the level.
 * `capped` means that the task comes from an external run, a call or a hand-back.
 */
export function levelFor(
  { store }: Pick<Engine, 'store'>,
  agent: Agent,
  taskId: string,
  external: boolean,
): { level: Level; capped: boolean } {
  const flags = taskFlags(store, taskId);
  const delegators = [store.taskDelegator(taskId), ...(flags.chain ?? [])].filter((id) => id !== null);
  return levelForTask(agent.level, {
    ...flags,
    delegators: delegators.map((id) => store.agent(id)?.level ?? null),
    external: external || flags.external === true,
  });
}

/**
 * Whether the CEO may review the call's card. The review itself checks what the person has allowed the CEO to decide.
 */
export function ceoMayDecide({ store }: Pick<Engine, 'store'>, call: Call): boolean {
  const { run, agent, classification } = call;
  const { taskId } = run;
  if (!ceoMayHandle(store, store.taskOwner(taskId), classification.effect)) return false;
  if (effectiveRule(call.rules) === 'ask' || isAccessKey(call.grant.key)) return false;
  if (
    HARD_EFFECTS.includes(classification.effect) ||
    classification.alwaysAsk ||
    classification.uncertain ||
    classification.blocked !== undefined
  )
    return false;
  if (call.isForeign || agent.incognito || isCeo(agent.id)) return false;
  // At L0 the person decides each card.
  if (levelFor({ store }, agent, taskId, run.external).level === 'L0') return false;
  return ceoMayDecideIn(store, taskId) && store.agent(CEO_ID) !== null && !store.archived(CEO_ID);
}
