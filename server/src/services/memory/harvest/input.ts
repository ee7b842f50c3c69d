/** The input of a harvest: the turns of a chat, or a finished task with its result. */

import { plainMentions } from '@norv/shared/messages/mentions';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Task } from '@norv/shared/records/task';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { messageTimeText } from '#base/time/berlin-time.ts';
import { ownWords } from '#services/files/attachments/prompt.ts';
import { agentLabel } from '#services/people/profile.ts';
import { speakerLabel } from '../speaker.ts';
import { shorten } from '../text.ts';
import type { MemoryEngine } from '../types.ts';
import type { Pass } from './index.ts';

const TEXT_MAX = 2000;
const RESULT_MAX = 4000;
/** The number of a chat's newest messages among which cards are searched. */
const CARD_MESSAGES = 200;

export interface HarvestInput {
  /** Null when the task's chat no longer exists. */
  chat: Chat | null;
  /** The chat to which the costs of the run and the new facts are attributed. */
  chatId: string;
  agent: Agent;
  projectId: string | null;
  conversation: string;
  /** The texts for which known facts are searched, one for each turn: a search goes by the first words of its text. */
  topics: string[];
  /** The result of a task. It may quote anybody, so the prompt marks it as content from outside. */
  taskResult?: string;
  /** The facts that cards have asked the person to remember or to forget since the conversation began. */
  onCards: string[];
  /** The id of the last question or of the task, which the facts name as their source. */
  sourceRef: string;
  /** The agent's answers, if the input is from a chat. */
  answerIds: string[];
  origin: 'chat' | 'task';
}

/** Builds the input from turns of a chat. Null if there are none. */
export function chatInput(
  engine: MemoryEngine,
  chat: Chat,
  agent: Agent,
  passes: readonly Pass[],
): HarvestInput | null {
  const [first, last] = [passes[0], passes.at(-1)];
  if (!first || !last) return null;
  const { store } = engine;
  const maskUser = store.maskUser({ chatId: chat.id });
  const turns = passes.map(({ question, answer }) => {
    // People's messages are stored as typed, and a fact outlives its conversation.
    const asked = shorten(plainMentions(store.mask(ownWords(question), maskUser)), TEXT_MAX);
    const answered = shorten(plainMentions(answer.text), TEXT_MAX);
    const time = messageTimeText(new Date(question.created));
    return {
      topic: `${asked}\n${answered}`,
      text: `${speakerLabel(engine, question, chat)} (${time}): ${asked}\n${agentLabel(store, agent.id)}: ${answered}`,
    };
  });
  return {
    chat,
    chatId: chat.id,
    agent,
    projectId: chat.projectId ?? null,
    conversation: turns.map(({ text }) => text).join('\n'),
    topics: turns.map(({ topic }) => topic),
    onCards: factsOnCards(engine, chat.id, first.question.created),
    sourceRef: last.question.id,
    answerIds: passes.map(({ answer }) => answer.id),
    origin: 'chat',
  };
}

export function taskInput(
  engine: MemoryEngine,
  { id, chatId, projectId = null, title, description, created }: Task & { chatId: string },
  agent: Agent,
  result: string,
): HarvestInput {
  const { store } = engine;
  const time = messageTimeText(new Date(created));
  // The brief has the vault values that the agent needs for the task.
  const masked = (text: string) => shorten(store.mask(text, store.maskUser({ taskId: id })), TEXT_MAX);
  const order = `Auftrag an ${agent.name} (${time}): ${masked(title)}`;
  const conversation = description ? `${order}\nBriefing: ${masked(description)}` : order;
  const taskResult = shorten(result, RESULT_MAX);
  return {
    chat: store.chat(chatId),
    chatId,
    agent,
    projectId,
    conversation,
    topics: [conversation, taskResult],
    taskResult,
    onCards: factsOnCards(engine, chatId, created),
    sourceRef: id,
    answerIds: [],
    origin: 'task',
  };
}

function factsOnCards({ store }: MemoryEngine, chatId: string, since: Timestamp): string[] {
  return store.messages(chatId, CARD_MESSAGES, true).flatMap(({ card, created }) => {
    const isMemory = card?.type === 'setting' && (card.kind === 'remember' || card.kind === 'forget');
    return isMemory && card.fact && created >= since ? [card.fact] : [];
  });
}
