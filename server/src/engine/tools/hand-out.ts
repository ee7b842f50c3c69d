/** What agents have in common that give work to others: whether they may, to whom, and how it is done. */

import { MESSAGE_MAX } from '@norv/shared/limits';
import { OWNER_ID } from '@norv/shared/people';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Task } from '@norv/shared/records/task';
import type { TaskDelegation } from '#services/tasks/types.ts';
import { asText } from '#services/text.ts';
import type { Engine } from '../index.ts';
import type { RunCounters, ToolAnswer } from '../types.ts';

export function refused(message: string): ToolAnswer & { ok: false } {
  return { ok: false, message };
}

/** The level counts as it is now: a call's tools live longer than it may last. */
export function levelNow({ store }: Pick<Engine, 'store'>, agent: Agent): Agent['level'] {
  return store.agent(agent.id)?.level ?? agent.level;
}

/** Null while there is money left this month. */
export function limitRefusal(
  engine: Pick<Engine, 'norvRemaining' | 'norvLimitNote'>,
  chat: Chat,
): string | null {
  if (engine.norvRemaining() > 0) return null;
  return `${engine.norvLimitNote(chat.id)} Sag das dem Nutzer in einem Satz.`;
}

/**
 * How many tasks the agent has given away that are under way. Those that hang on the person don't count, or they
 * would keep it from giving any for good; the steps of a mission aren't its own.
 */
export function openHandOuts({ store, missions }: Engine, giver: Agent, chat: Chat): number {
  const tasks = store.openDelegations(giver.id, store.chatOwner(chat.id) ?? OWNER_ID);
  return tasks.filter((taskId) => missions.stepOfTask(taskId) === null).length;
}

/** The agents that can be named in a chat: nobody behind it may learn of one that is private to another person. */
export function agentsIn({ store }: Pick<Engine, 'store'>, chatId: string | null): Agent[] {
  return store.agentsFor(store.principalOf(chatId));
}

export function namedAgent(agents: readonly Agent[], name: unknown): Agent | undefined {
  const wanted = asText(name).trim().toLowerCase();
  return agents.find((agent) => agent.name.toLowerCase() === wanted);
}

export function namesOf(agents: readonly Agent[]): string {
  return agents.map(({ name }) => name).join(', ') || 'keine';
}

/** Why the agent can't begin anything for this chat's person now; null when it can. */
export function workObstacle(engine: Engine, agent: Agent, chat: Chat): string | null {
  const obstacle = engine.runObstacle(agent, engine.forOwner(chat.id));
  return obstacle && `${agent.name} kann gerade nicht arbeiten: ${obstacle}`;
}

/** Throws for a task description that is longer than a message may be. */
export function assertBriefFits(description: string): void {
  if (description.length <= MESSAGE_MAX) return;
  throw new Error(`Der Auftrag ist zu lang (max. ${MESSAGE_MAX} Zeichen) — fass ihn kürzer.`);
}

export interface HandOut {
  giver: Agent;
  /** Where the giver hears of the end, and tells the person. */
  chat: Chat;
  worker: Agent;
  workerChat: Chat;
  title: string;
  description: string;
  /** What the worker may know of the giver's conversation. */
  context: string;
  /** The person's message in which the task has its origin. */
  origin: TaskDelegation['origin'];
  /** The person's message that the giver answers. */
  fromMessage: string | null;
  call: boolean;
  /** What the giver does once the task has ended. */
  promise(task: Task): string;
  run: Pick<RunCounters, 'commitments'> | undefined;
}

/** Creates the task, shows it in both chats and has the giver woken at its end. */
export function handOut(engine: Engine, work: HandOut): Task {
  const { store } = engine;
  const { giver, chat, worker, workerChat, title, description, origin, run } = work;
  assertBriefFits(description);
  const task = engine.tasks.create(
    worker,
    workerChat.id,
    { title, description },
    origin?.messageId ?? null,
    work.context,
    { by: giver.id, sourceChatId: chat.id, sourceMessage: work.fromMessage, ...(origin && { origin }) },
    { call: work.call },
  );
  // Only now: nobody may read of a task that was refused.
  const line = `Von ${giver.name} an ${worker.name} gegeben: ${task.title}`;
  engine.emitMessage(store.addMessage({ chatId: workerChat.id, author: 'system', text: line }), false);
  engine.emitMessage(
    store.addMessage({
      chatId: chat.id,
      author: 'agent',
      agentId: giver.id,
      taskId: task.id,
      card: { type: 'task', taskId: task.id },
    }),
    true,
  );
  const promise = { what: work.promise(task), after_task: task.id };
  const { commitment } = engine.createCommitment(giver, chat, promise, 'auto', { anyAgent: true });
  if (commitment && run) run.commitments += 1;
  return task;
}
