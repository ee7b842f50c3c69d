/**
 * On whose word a turn acts. The tasks and promises that it creates keep these flags, and a promise passes them on to
 * what its wake-up creates. Text from strangers could otherwise wait for a turn that no longer knows where it came from.
 */

import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { isCeo } from '@norv/shared/team/people';
import { handedOn, joinFlags } from '#services/tasks/markers.ts';
import type { TaskFlags } from '#services/tasks/types.ts';
import { wakeFlags } from '#services/wake-ups.ts';
import type { Engine } from '../index.ts';
import type { ToolTurn, WakeReason } from '../types.ts';

/** The facts about a turn that limit what it creates. */
export interface TurnOrigin {
  agent: Agent;
  chat: Chat;
  /** The agents that handed the request on. */
  chain: readonly string[];
  /** On whose word the agent has its turn in a round. */
  round?: TaskFlags | undefined;
  wakeCall: WakeReason | null;
  /** The daemon started this turn of a call, not a person. */
  unasked: boolean;
  call: boolean;
  external: boolean;
}

export function turnFlags(engine: Pick<Engine, 'store' | 'tasks'>, turn: TurnOrigin): TaskFlags {
  const { agent, chain, round = {}, call, external, unasked } = turn;
  const joined = joinFlags({ call, handBack: call && unasked, chain }, round, ...wakeCauses(engine, turn));
  // The CEO only summarises results.
  return { ...joined, external, handBack: !isCeo(agent.id) && joined.handBack };
}

/** The flags of a turn in which a tool is called. Ask `turn.unasked()` first. */
export function toolFlags(engine: Engine, turn: ToolTurn, unasked: boolean): TaskFlags {
  const { agent, chat, external, context } = turn;
  const { chain, wakeCall, group, call = false } = context;
  return turnFlags(engine, {
    ...{ agent, chat, chain, wakeCall, call, external },
    round: group?.flags,
    unasked,
  });
}

/** A call doesn't know which promise or request has woken the agent, so all that are due in this chat count there. */
function wakeCauses(
  engine: Pick<Engine, 'store' | 'tasks'>,
  { agent, chat, wakeCall, unasked }: TurnOrigin,
): TaskFlags[] {
  if (wakeCall) return [wakeUpFlags(engine, agent.id, wakeCall)];
  if (!unasked) return [];
  return engine.store
    .waitingTurns({ chatId: chat.id, agentId: agent.id })
    .flatMap(({ cause, ref }) =>
      cause === 'commitment' || cause === 'app' ? causeFlags(engine, agent.id, ref) : [],
    );
}

/** On whose word an agent acts when it is woken for this reason. */
export function wakeUpFlags(
  engine: Pick<Engine, 'store' | 'tasks'>,
  agentId: string,
  reason: WakeReason,
): TaskFlags {
  switch (reason.kind) {
    case 'commitment':
      return causeFlags(engine, agentId, reason.commitmentId);
    case 'app':
      return causeFlags(engine, agentId, reason.messageId);
    case 'routine':
      return { requestedBy: engine.store.routine(reason.routineId)?.requestedBy };
    case 'artifact':
      return { chain: reason.chain ?? [] };
    case 'heartbeat':
      return {};
  }
}

/**
 * The flags with which a promise or request was made, and those of the task that it waited for. The result of a
 * colleague's task, or of one from outside, may contain text from strangers, for example from a web page.
 */
function causeFlags(
  { store, tasks }: Pick<Engine, 'store' | 'tasks'>,
  agentId: string,
  causeId: string,
): TaskFlags {
  const taskId = store.commitment(causeId)?.taskId;
  const task = taskId ? store.task(taskId) : null;
  const isOwn = task?.agentId === agentId;
  const ofTask: TaskFlags = task ? handedOn(isOwn ? task.delegatedBy : null, tasks.flags(task.id)) : {};
  const hasForeignResult = isOwn ? ofTask.external : task?.delegatedBy === agentId;
  const handBack = hasForeignResult || store.readSetting(legacyKey(causeId)) !== null;
  return joinFlags(wakeFlags(store, causeId), ofTask, { handBack });
}

/** Older versions stored only whether a promise was made while the agent handled a colleague's result. */
function legacyKey(commitmentId: string): string {
  return `commitment:handback:${commitmentId}`;
}
