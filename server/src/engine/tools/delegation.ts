/** Shared checks and steps of the tools with which agents give tasks to other agents. */

import { MESSAGE_MAX } from '@norv/shared/limits';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Task } from '@norv/shared/records/task';
import { isCeo, OWNER_ID } from '@norv/shared/team/people';
import { ofAgent, theAgent } from '@norv/shared/text';
import { sections } from '#prompts/text.ts';
import { levelNow } from '#services/ceo/tools/known-agents.ts';
import type { TaskDelegation, TaskFlags } from '#services/tasks/types.ts';
import type { Engine } from '../index.ts';
import type { RunCounters, ToolAnswer } from '../types.ts';
import { createCommitment } from '../wake/commitments.ts';

export function refused(message: string): ToolAnswer & { ok: false } {
  return { ok: false, message };
}

/** The refusal if the monthly cost limit is reached, otherwise null. */
export function limitRefusal(
  engine: Pick<Engine, 'norvRemaining' | 'norvLimitNote'>,
  chat: Chat,
): string | null {
  if (engine.norvRemaining() > 0) return null;
  return `${engine.norvLimitNote(chat.id)} Sag das dem Nutzer in einem Satz.`;
}

export interface DelegationRules {
  /** The maximum number of unfinished tasks that the agent may have given to others for one person. */
  max: number;
  /** The words for such tasks in a refusal. */
  tasks: string;
  /** The refusals for an observer, and for a turn that no person requested. */
  observer: string;
  unasked: string;
}

/** Why the agent can't give work to anybody now; null if it can. */
export function delegationRefusal(
  engine: Engine,
  delegator: Agent,
  chat: Chat,
  unasked: boolean,
  rules: DelegationRules,
): string | null {
  if (levelNow(engine.store, delegator) === 'L0') return rules.observer;
  if (unasked) return rules.unasked;
  return limitRefusal(engine, chat) ?? countRefusal(engine, delegator, chat, rules);
}

/**
 * Paused and blocked tasks are not counted, because they could otherwise prevent new ones for ever. Steps of missions
 * are not counted either. Tasks that wait for the person are named: nobody else can end that.
 */
function countRefusal(
  { store, missions }: Engine,
  delegator: Agent,
  chat: Chat,
  { max, tasks }: DelegationRules,
): string | null {
  const open = store
    .openDelegations(delegator.id, store.chatOwner(chat.id) ?? OWNER_ID)
    .filter((taskId) => missions.stepOfTask(taskId) === null);
  if (open.length < max) return null;
  const refusal = `Es laufen schon ${open.length} ${tasks} — warte, bis einer fertig ist.`;
  const waiting = open.filter((taskId) => store.openCardsForTask(taskId).length > 0);
  if (waiting.length === 0) return refusal;
  const titles = waiting.map((taskId) => `„${store.taskHead(taskId)?.title}“`).join(', ');
  return `${refusal} Auf den Nutzer ${waiting.length === 1 ? 'wartet' : 'warten'} davon ${titles}: Sag ihm, dass er erst dort entscheiden muss.`;
}

/**
 * Why the agent can't give work to this worker now; null if it can. `chain` has the agents that had the request. The
 * last one may work on it: it has passed the request on to the agent that is to finish it.
 */
export function workerRefusal(
  engine: Engine,
  delegator: Agent,
  chat: Chat,
  worker: Agent,
  chain: readonly string[],
): string | null {
  const { id, name, incognito } = worker;
  if (id === delegator.id) return 'Das bist du selbst — eigene Arbeit erledigst du selbst.';
  if (isCeo(id)) {
    return 'Den CEO bittest du nicht um Teilaufträge. Gehört die ganze Bitte zu jemand anderem, nimm hand_off.';
  }
  // The task's title, brief and result would otherwise reach the delegator's chat.
  if (incognito) {
    return `${name} ist inkognito und gibt keine Ergebnisse weiter. Der Nutzer kann direkt mit ${name} sprechen.`;
  }
  if (chain.slice(0, -1).includes(id)) {
    return `${name} hatte die Bitte schon — beantworte sie selbst oder gib sie jemand anderem.`;
  }
  const obstacle = engine.chatObstacle(worker, chat.id);
  return obstacle && `${name} kann gerade nicht arbeiten: ${obstacle}`;
}

/** The agents that may be named in a chat. Agents that are private to another person are left out. */
export function agentsIn({ store }: Pick<Engine, 'store'>, chatId: string | null): Agent[] {
  return store.agentsFor(store.principalOf(chatId));
}

export function namesOf(agents: readonly Agent[]): string {
  return agents.map(({ name }) => name).join(', ') || 'keine';
}

/** Throws if the task's description is longer than a message may be. */
export function assertBriefFits(description: string): void {
  if (description.length <= MESSAGE_MAX) return;
  throw new Error(`Der Auftrag ist zu lang (max. ${MESSAGE_MAX} Zeichen) — fass ihn kürzer.`);
}

export interface Delegation {
  delegator: Agent;
  /** The chat in which the delegator is woken at the end of the task and informs the person. */
  chat: Chat;
  worker: Agent;
  workerChat: Chat;
  title: string;
  description: string;
  /** An excerpt of the delegator's conversation for the worker. */
  context: string;
  /** The person's message that requested the task. */
  origin: TaskDelegation['origin'];
  /** The id of the person's message that the delegator is answering. */
  fromMessage: string | null;
  /** On whose word the delegator acts. */
  flags: TaskFlags;
  /** The text of the delegator's commitment: what it will do once the task has ended. */
  promise(task: Task): string;
  run: Pick<RunCounters, 'commitments'> | undefined;
}

/**
 * Creates the task, shows it in both chats and stores a commitment that wakes the delegator when the task ends. If one
 * of these fails, there is no task, and the delegator can give it again.
 */
export function giveTask(engine: Engine, work: Delegation): Task {
  assertBriefFits(work.description);
  return engine.store.transaction(() => storeDelegation(engine, work));
}

function storeDelegation(engine: Engine, work: Delegation): Task {
  const { store } = engine;
  const { delegator, chat, worker, workerChat, title, description, origin, run } = work;
  const task = engine.tasks.create(
    worker,
    workerChat.id,
    { title, description },
    origin?.messageId ?? null,
    sections(work.context, engine.ownChatText(workerChat.id)),
    { by: delegator.id, sourceChatId: chat.id, sourceMessage: work.fromMessage, ...(origin && { origin }) },
    work.flags,
  );
  const text = `${ofAgent(delegator.name, 'start')} an ${theAgent(worker.name, 'accusative')} gegeben: ${task.title}`;
  const line = store.addMessage({ chatId: workerChat.id, author: 'system', text });
  const card = store.addMessage({
    chatId: chat.id,
    author: 'agent',
    agentId: delegator.id,
    taskId: task.id,
    card: { type: 'task', taskId: task.id },
  });
  store.afterCommit(() => {
    engine.emitMessage(line, false);
    engine.emitMessage(card, true);
  });
  const promise = { what: work.promise(task), after_task: task.id };
  const options = { anyAgent: true, flags: work.flags };
  const { ok, message, commitment } = createCommitment(engine, delegator, chat, promise, 'auto', options);
  if (!ok) throw new Error(message);
  if (commitment && run) run.commitments += 1;
  return task;
}
