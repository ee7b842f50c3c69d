/** Adds turns, tasks and artifacts to the archive when they happen, and passes them to the harvest. */

import { errorText } from '@norv/shared/errors';
import { parseJson, textsOf } from '@norv/shared/json';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { StorageError } from '#db/outage.ts';
import { CUT_OFF_KEY } from '#db/store/core.ts';
import { ownWords } from '#services/files/attachments/prompt.ts';
import type { Memory } from '../index.ts';
import type { MemoryEngine } from '../types.ts';
import type { Archive } from './index.ts';
import { artifactSource, taskSource, turnSource } from './sources.ts';

/**
 * Archives a turn. A call may end after its chat was deleted, and is then not archived. In a round, a person's message
 * is archived by itself until an agent answers it, because people also write to each other there.
 */
export function indexPass(
  engine: MemoryEngine,
  memory: Memory,
  archive: Archive,
  turn: { chat: Chat; question: Message | null; answer: Message; harvest: boolean },
): void {
  const { chat, answer, harvest } = turn;
  const { store } = engine;
  if (memory.isPrivate(answer) || memory.isFromIncognito(turn.question?.id)) return;
  if (store.chatDeleted(chat.id)) return;
  const isByPerson = answer.author === 'human';
  if (isByPerson && store.groupMembers(chat.id).some(({ agentId }) => memory.incognito(agentId))) return;
  // In a round, the question can be the post of another agent.
  const question = turn.question && memory.isPrivate(turn.question) ? null : turn.question;
  const source = turnSource(engine, memory, chat, question, answer);
  if (!source) return;
  store.transaction(() => {
    archive.write(source);
    if (question?.author === 'human') archive.removeSource('message', question.id);
  });
  const agent = answer.agentId && store.agent(answer.agentId);
  const isAsked = question !== null && ownWords(question).trim() !== '';
  if (harvest && agent && isAsked) memory.harvest.pass(chat, agent, question, answer);
}

/**
 * Archives the answers that the last restart has cut off, with their questions. Leaves out empty ones whose question
 * still waits for an agent.
 */
export function indexCutOff(engine: MemoryEngine, memory: Memory, archive: Archive): void {
  const { store } = engine;
  const cutOff = textsOf(parseJson(store.readSetting(CUT_OFF_KEY)?.value));
  if (cutOff.length === 0) return;
  store.transaction(() => {
    for (const id of cutOff) {
      const answer = store.message(id);
      const chat = answer?.agentId && answer.status !== 'streaming' ? store.chat(answer.chatId) : null;
      if (!chat || !answer) continue;
      const isWaiting = store.waitingTurns({ chatId: chat.id }).some(({ answerId }) => answerId === id);
      if (isWaiting && !answer.text) continue;
      indexPass(engine, memory, archive, { chat, question: store.wordsBehind(id), answer, harvest: false });
    }
    store.deleteSetting(CUT_OFF_KEY);
  });
}

/** Archives a task that has ended. No facts are taken from one that was cancelled or that outsiders triggered. */
export function indexTask(engine: MemoryEngine, memory: Memory, archive: Archive, taskId: string): void {
  const finished = taskSource(engine, taskId);
  if (!finished || memory.incognito(finished.task.agentId) || memory.hasIncognitoBrief(finished.task)) return;
  const { source, task, agent, result } = finished;
  archive.write(source);
  if (!agent || task.status === 'cancelled' || engine.tasks.externalOrigin(taskId)) return;
  memory.harvest.task(task, agent, result);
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
