/**
 * Agents learn from their finished tasks.
 *
 * - Before the first result of a longer task reaches the person, a small model compares it with the task (`check.ts`).
 *   A clear defect sends the result back to the agent, once.
 * - After a task, the retrospective (`retro.ts`) waits for the person's next message in that chat, or for a quiet time.
 *   It collects what people said about the work (`signals.ts`), and only then asks a model for lessons.
 * - A lesson (`lessons.ts`) is a memory fact of one agent for one person or round. It stands in the prompts of their
 *   later runs. Lessons from people are first proposed on a card.
 * - Several similar tasks that went well become a proposal for a skill (`workshop.ts`).
 *
 * Waiting retrospectives are only in memory. `resume` finds them again from the tasks that have no mark `learned`.
 *
 * Keep in mind:
 * - Read lessons only through `engine.learning`, which keeps those of each person and round apart.
 * - In tests, learning and the harvest are off: `learningScene()` in `testing.ts` switches learning on, and `cfg: {
 *   memory: { harvest: true } }` the harvest.
 */

import { errorText } from '@norv/shared/errors';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { MemoryEntry } from '@norv/shared/records/memory';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import type { LearningEngine } from '../types.ts';
import { beforeResult, type CheckOutcome, type DeliveredResult } from './check.ts';
import * as lessons from './lessons.ts';
import { retrospective } from './retro.ts';

const RETRO_QUIET_MS = 600_000;
const DAY_MS = 86_400_000;
/** Each retrospective may start a harness process, and after a restart many are due together. */
const RETROS_AT_ONCE = 2;

const CHECK_KEY = 'learning:check';
const RETRO_KEY = 'learning:retro';

export interface LearningConfig {
  /** Whether both switches are on if the owner has not decided. */
  enabled?: boolean;
  /** How long a retrospective waits for the person's next message. With 0 it waits without a limit. */
  quietMs?: number;
}

export interface LearningFlags {
  check: boolean;
  retro: boolean;
}

/** A finished task whose retrospective waits. */
interface Pending {
  taskId: string;
  chatId: string;
  finished: string;
  timer: NodeJS.Timeout | null;
}

/** A retrospective that is due. */
interface Job {
  taskId: string;
  /** The person's next message in the chat, which may be about the result. */
  next: Message | null;
  /** Whether an earlier attempt found no available harness. */
  isRetry?: boolean;
}

export class Learning {
  readonly #engine: LearningEngine;
  readonly #config: LearningConfig;
  readonly #pending = new Map<string, Pending>();
  readonly #queue: Job[] = [];
  readonly #running = new Set<Promise<void>>();

  constructor(engine: LearningEngine, config: LearningConfig = {}) {
    this.#engine = engine;
    this.#config = config;
  }

  // Settings

  get checkOn(): boolean {
    return this.#isOn(CHECK_KEY);
  }

  /** Whether agents learn from finished tasks. Also switches lessons and the skill workshop. */
  get retroOn(): boolean {
    return this.#isOn(RETRO_KEY);
  }

  flags(): LearningFlags {
    return { check: this.checkOn, retro: this.retroOn };
  }

  configure({ check, retro }: Partial<LearningFlags>): LearningFlags {
    const { store } = this.#engine;
    if (check !== undefined) store.writeSetting(CHECK_KEY, check ? 'on' : 'off');
    if (retro !== undefined) store.writeSetting(RETRO_KEY, retro ? 'on' : 'off');
    const flags = this.flags();
    if (check !== undefined || retro !== undefined) {
      store.audit('human', 'learning.settings', null, { ...flags });
    }
    return flags;
  }

  // The check before delivery

  /** Checks a task's result before it is delivered. Null when there is nothing to say about it. */
  beforeResult(
    task: Task,
    result: DeliveredResult,
    { short }: { short: boolean },
  ): Promise<CheckOutcome | null> {
    return beforeResult(this.#engine, task.id, result, short);
  }

  // Retrospectives

  /** Schedules the retrospective of a finished task. */
  taskDone(taskId: string, waitMs = this.#quietMs): void {
    const { store } = this.#engine;
    if (!this.retroOn || this.#pending.has(taskId)) return;
    const task = store.task(taskId);
    if (!task?.chatId || !task.agentId || store.taskLearned(taskId).learned) return;
    const timer = waitMs > 0 ? setTimeout(() => this.#due(taskId), waitMs).unref() : null;
    const finished = task.finished ?? task.updated;
    this.#pending.set(taskId, { taskId, chatId: task.chatId, finished, timer });
  }

  /**
   * Call once the server listens. Schedules the retrospectives of the last day that are still missing, and returns how
   * many.
   */
  resume(): number {
    if (!this.retroOn) return 0;
    const { store, now } = this.#engine;
    const time = now().getTime();
    const tasks = store.tasksAwaitingRetro(new Date(time - DAY_MS).toISOString());
    for (const { id, finished, updated } of tasks) {
      this.taskDone(id, Math.max(1, this.#quietMs - (time - Date.parse(finished ?? updated))));
    }
    for (const chatId of new Set(tasks.map((task) => task.chatId))) {
      const latest = chatId && this.#pendingOf(chatId).at(-1);
      const message = latest && store.firstHumanMessageAfter(chatId, latest.finished);
      if (message) this.humanMessage(chatId, message);
    }
    return tasks.length;
  }

  /**
   * Call when a person has written in the chat, because the message may correct the latest task. Returns before any
   * retrospective begins.
   */
  humanMessage(chatId: string, message: Message): void {
    const waiting = this.#pendingOf(chatId);
    for (const { taskId } of waiting) {
      this.#due(taskId, taskId === waiting.at(-1)?.taskId ? message : null);
    }
  }

  /** Resolves when no retrospective is under way. Waiting ones go on waiting. */
  async idle(): Promise<void> {
    while (this.#queue.length > 0 || this.#running.size > 0) {
      this.#startNext();
      await Promise.all(this.#running);
    }
  }

  /** Starts all waiting retrospectives, and resolves when they have ended. */
  async flush(): Promise<void> {
    for (const taskId of [...this.#pending.keys()]) this.#due(taskId);
    await this.idle();
  }

  /** Drops the waiting retrospectives. The next start schedules them again. */
  stop(): void {
    for (const { timer } of this.#pending.values()) clearTimeout(timer ?? undefined);
    this.#pending.clear();
    this.#queue.length = 0;
  }

  // Lessons

  saveLesson(
    agent: Agent,
    principal: string,
    task: { id: string; chatId: string },
    text: string,
    replaces: string | null,
  ): MemoryEntry {
    return lessons.saveLesson(this.#engine, agent, principal, task, text, replaces);
  }

  setTopic(agentId: string, principal: string, topic: string, state: lessons.TopicState): void {
    lessons.setTopic(this.#engine, agentId, principal, topic, state);
  }

  /** The block `<lessons>` for a task's run. Empty without any. */
  block(agentId: string, principal: string, query: string): string {
    const learned = lessons.lessonsOf(this.#engine, agentId, principal);
    return lessons.lessonsBlock(this.#engine, learned, principal, query);
  }

  /** The block `<lessons>` for a chat turn. Empty when its session has it already. */
  chatBlock(agent: Agent, chat: Chat, sessionRef: string | null, query: string, runId: string): string {
    return lessons.chatBlock(this.#engine, agent.id, chat.id, { sessionRef, query, runId });
  }

  get #quietMs(): number {
    return this.#config.quietMs ?? RETRO_QUIET_MS;
  }

  #isOn(key: string): boolean {
    const value = this.#engine.store.readSetting(key)?.value;
    if (value === 'on' || value === 'off') return value === 'on';
    return this.#config.enabled ?? this.#engine.runtime.name !== 'mock';
  }

  /** Returns the waiting retrospectives of a chat, in the order in which their tasks finished. */
  #pendingOf(chatId: string): Pending[] {
    return [...this.#pending.values()]
      .filter((pending) => pending.chatId === chatId)
      .sort((a, b) => (a.finished < b.finished ? -1 : a.finished > b.finished ? 1 : 0));
  }

  #due(taskId: string, next: Message | null = null): void {
    const pending = this.#pending.get(taskId);
    if (!pending) return;
    clearTimeout(pending.timer ?? undefined);
    this.#pending.delete(taskId);
    this.#enqueue({ taskId, next });
  }

  /**
   * Queues a retrospective. It starts only after the caller has returned, because the caller may still be storing a
   * person's message.
   */
  #enqueue(job: Job): void {
    this.#queue.push(job);
    setImmediate(() => this.#startNext());
  }

  #startNext(): void {
    while (this.#running.size < RETROS_AT_ONCE) {
      const job = this.#queue.shift();
      if (!job) return;
      const run = this.#run(job).finally(() => {
        this.#running.delete(run);
        this.#startNext();
      });
      this.#running.add(run);
    }
  }

  async #run({ taskId, next, isRetry }: Job): Promise<void> {
    try {
      const outcome = await retrospective(this.#engine, taskId, next);
      if (outcome !== 'no-harness') return;
      this.#engine.harnessOrder.later(`learning:${taskId}`, () => {
        this.#enqueue({ taskId, next, isRetry: true });
      });
    } catch (error) {
      console.warn(`[norvd] Lernschleife${isRetry ? ' (nachgeholt)' : ''}`, errorText(error));
    }
  }
}
