import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import type { Memory } from '../index.ts';
import type { MemoryEngine } from '../types.ts';

/** A question with its answer. */
export interface Pass {
  question: Message;
  answer: Message;
}

/** Takes lasting facts from conversations and results, in the background. */
export class Harvest {
  constructor(_engine: MemoryEngine, _memory: Memory, _options: { quietMs: number }) {}

  /** Schedules the harvest of a turn, for when the conversation has become quiet. */
  pass(_chat: Chat, _agent: Agent, _question: Message, _answer: Message): void {}

  /** Starts the harvest of a finished task, whose result card holds `result`. */
  task(_task: Task, _agent: Agent, _result: string): void {}

  /** Starts one run over several earlier turns of a chat. */
  backfill(_chat: Chat, _agent: Agent, _passes: Pass[]): void {}

  /** Drops what is waiting for this chat. */
  dismiss(_chatId: string): void {}

  stop(): void {}

  /** Starts what is waiting, and resolves when no run is left. */
  async idle(): Promise<void> {}

  busy(): boolean {
    return false;
  }
}
