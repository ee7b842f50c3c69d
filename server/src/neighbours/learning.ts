import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { LearnedOverview, MemoryEntry } from '@norv/shared/records/memory';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import { missing, notFound } from './missing.ts';

/** Lessons that agents draw from finished tasks, and the check before they deliver. */
export interface Learning {
  /** Once, when the server listens; returns how many finished tasks it takes up again. */
  resume(): number;
  stop(): void;
  /** Resolves when its background work is done. */
  idle(): Promise<void>;

  /** A person wrote in the chat, which may correct the last task. */
  humanMessage(chatId: string, message: Message): void;
  /** Schedules the retrospective of a finished task. */
  taskDone(taskId: string): void;
  /** The block `<lessons>` for a chat turn; empty when its session has it already. */
  chatBlock(agent: Agent, chat: Chat, sessionRef: string | null, query: string, runId: string): string;
  /** The block `<lessons>` for a task's run; empty without any. */
  block(agentId: string, principal: string, query: string): string;
  /** Checks a task's first result before it is delivered; null when no check applies. */
  beforeResult(
    task: Task,
    result: { title: string; content: string; files: string[] },
    options: { short: boolean },
  ): Promise<ResultCheck | null>;

  saveLesson(
    agent: Agent,
    principal: string,
    task: { id: string; chatId: string },
    text: string,
    replaces: string | null,
  ): MemoryEntry;
  setTopic(agentId: string, principal: string, topic: string, state: 'open' | 'accepted' | 'rejected'): void;
  /** Takes back the lesson of a card. */
  undo(messageId: string): Message;
  overview(agentId: string, userId: string): LearnedOverview;
  configure(settings: { check?: boolean; retro?: boolean }): { check: boolean; retro: boolean };
}

export type ResultCheck =
  | { outcome: 'passed' | 'revised' | 'skipped' }
  /** `note` is for the timeline, `message` for the agent. */
  | { outcome: 'returned'; note: string; message: string };

export const noLearning = (): Learning => ({
  resume: () => 0,
  stop: () => {},
  idle: async () => {},

  humanMessage: () => {},
  taskDone: () => {},
  chatBlock: () => '',
  block: () => '',
  beforeResult: async () => null,

  saveLesson: () => missing('Lektionen'),
  setTopic: () => {},
  undo: () => notFound('Nichts Gelerntes gefunden'),
  overview: () => ({
    lessons: [],
    firstTry: { passed: 0, checked: 0 },
    corrected: { corrected: 0, done: 0 },
  }),
  configure: () => missing('Lektionen'),
});
