/**
 * Extracts lasting facts from conversations and results, in the background.
 *
 * The turns of an agent in a chat wait until the conversation has been quiet for a while, and are then read together. A
 * finished task is read at once. The runs (`run.ts`) are queued, so that a back-fill never starts dozens of harness
 * processes. The turns of a chat are noted until their run has ended, and the next start takes up what is left of
 * them.
 */

import { errorText } from '@norv/shared/errors';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import { skipDuringOutage } from '#db/outage.ts';
import type { Memory } from '../index.ts';
import type { MemoryEngine } from '../types.ts';
import { chatInput, type HarvestInput, taskInput } from './input.ts';
import { harvest } from './run.ts';

/** A question with its answer. */
export interface Pass {
  question: Message;
  answer: Message;
}

interface Bundle {
  chat: Chat;
  agent: Agent;
  /** Oldest first. */
  passes: Pass[];
  timer: NodeJS.Timeout | null;
}

/** A conversation without a pause is harvested in parts. Its whole text would exceed what one run may cost. */
const PASSES_MAX = 24;

/** Prefix of the keys that name the answers whose run has not ended. The value is the id of the question. */
const UNREAD = 'memory:unharvested:';

export class Harvest {
  readonly #engine: MemoryEngine;
  readonly #memory: Memory;
  readonly #quietMs: number;
  /** Turns that wait for their conversation to be quiet, by chat and agent. */
  readonly #pending = new Map<string, Bundle>();
  /** Runs that are queued or under way. */
  readonly #runs = new Set<Promise<void>>();
  #queue: Promise<void> = Promise.resolve();

  constructor(engine: MemoryEngine, memory: Memory, { quietMs }: { quietMs: number }) {
    this.#engine = engine;
    this.#memory = memory;
    this.#quietMs = quietMs;
  }

  /** Schedules the harvest of a turn, for when the conversation has become quiet. */
  pass(chat: Chat, agent: Agent, question: Message, answer: Message): void {
    // Skip chat turns while too many chunks wait for their vectors. Tasks are still harvested.
    if (!this.#memory.harvestOn || this.#memory.vectors.backpressure()) return;
    this.#engine.store.writeSetting(unreadKey(chat.id, answer.id), question.id);
    this.#add(chat, agent, { question, answer });
  }

  /** Schedules the turns that the last process has not harvested. */
  resume(): void {
    const { store } = this.#engine;
    const turns = store.heartbeatKeys(UNREAD).flatMap((key) => {
      const question = store.message(store.readSetting(key)?.value ?? '');
      const answer = store.message(key.slice(key.lastIndexOf(':') + 1));
      const chat = store.chat(answer?.chatId ?? '');
      const agent = store.agent(answer?.agentId ?? '');
      if (question && answer && chat && agent) return { chat, agent, pass: { question, answer } };
      store.deleteSetting(key);
      return [];
    });
    turns.sort((a, b) => a.pass.answer.created.localeCompare(b.pass.answer.created));
    for (const { chat, agent, pass } of turns) this.#add(chat, agent, pass);
  }

  #add(chat: Chat, agent: Agent, pass: Pass): void {
    const key = `${chat.id}\n${agent.id}`;
    const bundle = this.#pending.get(key) ?? { chat, agent, passes: [], timer: null };
    this.#pending.set(key, bundle);
    bundle.passes.push(pass);
    clearTimeout(bundle.timer ?? undefined);
    if (this.#quietMs <= 0 || bundle.passes.length >= PASSES_MAX) this.#due(key);
    else bundle.timer = setTimeout(() => this.#due(key), this.#quietMs).unref();
  }

  /** Starts the harvest of a finished task, whose result card holds `result`. */
  task(task: Task, agent: Agent, result: string): void {
    if (!this.#memory.harvestOn || !task.chatId) return;
    this.#start(taskInput(this.#engine, { ...task, chatId: task.chatId }, agent, result));
  }

  /** Starts one run over several earlier turns of a chat. The caller has to check `harvestOn`. */
  backfill(chat: Chat, agent: Agent, passes: Pass[]): void {
    const input = chatInput(this.#engine, chat, agent, passes);
    if (input) this.#start(input);
  }

  /** Drops the waiting turns of this chat. */
  dismiss(chatId: string): void {
    const { store } = this.#engine;
    for (const key of store.heartbeatKeys(unreadKey(chatId, ''))) store.deleteSetting(key);
    for (const [key, { chat, timer }] of this.#pending) {
      if (chat.id !== chatId) continue;
      clearTimeout(timer ?? undefined);
      this.#pending.delete(key);
    }
  }

  stop(): void {
    for (const { timer } of this.#pending.values()) clearTimeout(timer ?? undefined);
  }

  /** Starts the harvest of all waiting turns, and resolves when no run is left. */
  async idle(): Promise<void> {
    while (this.busy()) {
      for (const key of [...this.#pending.keys()]) this.#due(key);
      await Promise.all(this.#runs);
    }
  }

  busy(): boolean {
    return this.#pending.size > 0 || this.#runs.size > 0;
  }

  #due(key: string): void {
    const bundle = this.#pending.get(key);
    if (!bundle) return;
    this.#pending.delete(key);
    clearTimeout(bundle.timer ?? undefined);
    this.backfill(bundle.chat, bundle.agent, bundle.passes);
  }

  /** During an outage the turns stay noted, and the next start reads them again. Known facts are not stored twice. */
  #ended({ chatId, answerIds }: HarvestInput): void {
    const { store } = this.#engine;
    skipDuringOutage(() =>
      store.transaction(() => {
        for (const id of answerIds) store.deleteSetting(unreadKey(chatId, id));
      }),
    );
  }

  /** Appends a run to the queue. If no harness is available, the run is queued again as soon as there is one. */
  #start(input: HarvestInput): void {
    const run = this.#queue
      .then(() => harvest(this.#engine, this.#memory, input))
      .then((outcome) => {
        if (outcome === 'done') return this.#ended(input);
        const key = `harvest:${input.origin}:${input.sourceRef}`;
        this.#engine.harnessOrder.later(key, () => this.#start(input));
      })
      .catch((error) => console.warn('[norvd] Nachlese', errorText(error)))
      .finally(() => this.#runs.delete(run));
    this.#runs.add(run);
    this.#queue = run;
  }
}

function unreadKey(chatId: string, answerId: string): string {
  return `${UNREAD}${chatId}:${answerId}`;
}
