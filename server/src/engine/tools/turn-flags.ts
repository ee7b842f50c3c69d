/**
 * On whose word a turn acts. The tasks and promises that it creates keep these flags, and a promise passes them on to
 * what its wake-up creates. Text from strangers could otherwise wait for a turn that no longer knows where it came from.
 */

import { fields, parseJson, textsOf } from '@norv/shared/json';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { isCeo } from '@norv/shared/team/people';
import type { Store } from '#db/store/index.ts';
import { handedOn, joinFlags } from '#services/tasks/markers.ts';
import type { TaskFlags } from '#services/tasks/types.ts';
import type { Engine } from '../index.ts';
import type { ToolTurn, WakeReason } from '../types.ts';

/** The facts about a turn that limit what it creates. */
export interface TurnOrigin {
  agent: Agent;
  chat: Chat;
  /** The agents that handed the request on. */
  chain: readonly string[];
  /** The flags of the post with which a colleague caused this one in a round. */
  colleague?: TaskFlags | undefined;
  wakeCall: WakeReason | null;
  /** The daemon started this turn of a call or round, not a person. */
  unasked: boolean;
  call: boolean;
  external: boolean;
}

export function turnFlags(engine: Pick<Engine, 'store' | 'tasks' | 'woken'>, turn: TurnOrigin): TaskFlags {
  const { agent, chain, colleague = {}, call, external, unasked } = turn;
  const promised = promisesOf(engine, turn).map((id) => promiseFlags(engine, agent, id));
  const joined = joinFlags({ call, handBack: call && unasked, chain }, colleague, ...promised);
  // The CEO only summarises results.
  return { ...joined, external, handBack: !isCeo(agent.id) && joined.handBack };
}

/** The flags of a turn in which a tool is called. Ask `turn.unasked()` first. */
export function toolFlags(engine: Engine, turn: ToolTurn, unasked: boolean): TaskFlags {
  const { agent, chat, external, context } = turn;
  const { chain, wakeCall, group, call = false } = context;
  return turnFlags(engine, {
    ...{ agent, chat, chain, wakeCall, call, external },
    colleague: group?.flags,
    unasked: unasked || group?.wake === true,
  });
}

/** Stores the flags of a new promise. Call in the transaction that creates it. */
export function writePromiseFlags(store: Store, commitmentId: string, flags: TaskFlags): void {
  const { call, handBack, chain = [] } = flags;
  if (!call && !handBack && chain.length === 0) return;
  store.writeHeartbeat(flagsKey(commitmentId), JSON.stringify({ call, handBack, chain }));
}

/**
 * The promises that the turn fulfils. Calls and rounds don't know which one woke the agent, so all that are under way
 * in this chat count there.
 */
function promisesOf(
  { store, woken }: Pick<Engine, 'store' | 'woken'>,
  { agent, chat, wakeCall, unasked }: TurnOrigin,
): string[] {
  if (wakeCall) return wakeCall.kind === 'commitment' ? [wakeCall.commitmentId] : [];
  if (!unasked) return [];
  return [...woken].filter((id) => {
    const commitment = store.commitment(id);
    return commitment?.agentId === agent.id && commitment.chatId === chat.id;
  });
}

/**
 * The flags with which a promise was made, and those of the task that it waited for. The result of a colleague's task,
 * or of one from outside, may contain text from strangers, for example from a web page.
 */
function promiseFlags(
  { store, tasks }: Pick<Engine, 'store' | 'tasks'>,
  agent: Agent,
  commitmentId: string,
): TaskFlags {
  const stored = fields(parseJson(store.readHeartbeat(flagsKey(commitmentId))?.value));
  const taskId = store.commitment(commitmentId)?.taskId;
  const task = taskId ? store.task(taskId) : null;
  const isOwn = task?.agentId === agent.id;
  const ofTask: TaskFlags = task ? handedOn(isOwn ? task.delegatedBy : null, tasks.flags(task.id)) : {};
  return {
    call: stored.call === true || ofTask.call === true,
    handBack:
      stored.handBack === true ||
      store.readHeartbeat(legacyKey(commitmentId)) !== null ||
      (isOwn ? Boolean(ofTask.handBack || ofTask.external) : task?.delegatedBy === agent.id),
    chain: [...textsOf(stored.chain), ...(ofTask.chain ?? [])],
  };
}

function flagsKey(commitmentId: string): string {
  return `commitment:flags:${commitmentId}`;
}

/** Older versions stored only whether a promise was made while the agent handled a colleague's result. */
function legacyKey(commitmentId: string): string {
  return `commitment:handback:${commitmentId}`;
}
