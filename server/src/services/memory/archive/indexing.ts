/** Adds turns, tasks and artifacts to the archive when they happen, and passes them to the harvest. */

import { errorText } from '@norv/shared/errors';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { StorageError } from '#db/outage.ts';
import type { Memory } from '../index.ts';
import type { MemoryEngine } from '../types.ts';
import type { Archive } from './index.ts';
import { artifactSource, taskSource, turnSource } from './sources.ts';

/** Archives a turn. A call may end after its chat was deleted, and is then not archived. */
export function indexPass(
  engine: MemoryEngine,
  memory: Memory,
  archive: Archive,
  turn: { chat: Chat; question: Message | null; answer: Message; harvest: boolean },
): void {
  const { chat, answer, harvest } = turn;
  const { store } = engine;
  if (memory.incognito(answer.agentId) || store.chatDeleted(chat.id)) return;
  // In a round, the question can be the post of another agent.
  const isHidden = turn.question && memory.wasIncognito(turn.question.agentId, turn.question.created);
  const question = isHidden ? null : turn.question;
  const source = turnSource(engine, chat, question, answer);
  if (!source) return;
  archive.write(source);
  const agent = answer.agentId && store.agent(answer.agentId);
  if (harvest && agent && question?.text.trim()) memory.harvest.pass(chat, agent, question, answer);
}

/** Archives a finished task. No facts are taken from a task that outsiders triggered. */
export function indexTask(engine: MemoryEngine, memory: Memory, archive: Archive, taskId: string): void {
  const finished = taskSource(engine, taskId);
  if (!finished || memory.incognito(finished.task.agentId) || memory.hasIncognitoBrief(finished.task)) return;
  const { source, task, agent, result } = finished;
  archive.write(source);
  if (agent && !engine.tasks.externalOrigin(taskId)) memory.harvest.task(task, agent, result);
}

export function indexArtifact(
  engine: MemoryEngine,
  memory: Memory,
  archive: Archive,
  artifactId: string,
): void {
  try {
    const source = artifactSource(engine, artifactId);
    if (!memory.incognito(source.agentId)) archive.write(source);
  } catch (error) {
    if (error instanceof StorageError) throw error;
    console.warn('[norvd] Gedächtnis: Artefakt indexieren', errorText(error));
  }
}
