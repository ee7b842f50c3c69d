/** Builds the text that the archive keeps of a chat turn, a task and an artifact. */

import { reachesOutside } from '@norv/shared/approvals/effects';
import { plainMentions } from '@norv/shared/messages/mentions';
import type { Agent } from '@norv/shared/records/agent';
import type { Artifact } from '@norv/shared/records/artifact';
import type { CardOf } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import type { ChunkSource } from '@norv/shared/records/memory';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import { cut } from '@norv/shared/text';
import { messageTimeText } from '#base/time/berlin-time.ts';
import { previewText } from '#services/approval/ceo/prompt-blocks.ts';
import { shortText } from '#services/files/attachments/prompt.ts';
import { lineText } from '#services/rounds/post/lines.ts';
import { approvedText } from '#services/tasks/cards/texts.ts';
import type { Memory } from '../index.ts';
import { speakerLabel } from '../speaker.ts';
import { EMBED_MIN, formatDateDe, htmlToText } from '../text.ts';
import type { ChunkPriority, MemoryEngine } from '../types.ts';
import { heading } from './heading.ts';

/** Answers of at least this length get a vector even if the question was short. */
const ANSWER_EMBED_MIN = 80;
/** The most characters of an approved action. The content of sent files comes last, and has no words. */
const APPROVED_MAX = 15_000;
/** The most messages before a question that are archived with it. */
const EARLIER_MAX = 50;

/** A text for the archive, with the fields by which searches filter its chunks. */
export interface SourceText {
  sourceType: ChunkSource;
  /** The id of the fact, the agent's answer, the task or the artifact. */
  sourceId: string;
  agentId: string | null;
  projectId: string | null;
  chatId: string | null;
  heading: string;
  text: string;
  /** ISO time. */
  time: string;
  priority: ChunkPriority;
  /** Set to false to index the source for searches by words only, without vectors. */
  embed?: boolean;
}

/**
 * Builds the text of a chat turn, with the messages before the question that no agent has answered. Null if the turn
 * has no text. A call has no question. In a round, `answer` can be a person's message that no agent has answered yet.
 */
export function turnSource(
  engine: MemoryEngine,
  memory: Memory,
  chat: Chat,
  question: Message | null,
  answer: Message,
): SourceText | null {
  const { store } = engine;
  const earlier = question?.author === 'human' ? store.writtenBefore(question, answer.id, EARLIER_MAX) : [];
  const asked = [
    ...earlier.filter(
      ({ id, created }) => !memory.wasIncognito(answer.agentId, created) && !memory.hasArchived(id),
    ),
    ...(question ? [question] : []),
  ].flatMap((message) => {
    // The text has the names of sent files and the words of memos, because people search for them, too.
    const text = plainMentions(shortText(message)).trim();
    if (!text) return [];
    // The heading only has the day of the answer. A "tomorrow" in a message of an earlier day means another day.
    const isOlder = formatDateDe(message.created) !== formatDateDe(answer.created);
    const time = isOlder ? `[${messageTimeText(new Date(message.created))}] ` : '';
    return { speaker: time + speakerLabel(engine, message, chat), text };
  });
  // People's messages are stored as typed, and a search may show them to other agents. An agent may have quoted a value
  // before it came into the vault.
  const maskFor = store.maskUser({ chatId: chat.id });
  const answered = store.mask(plainMentions(archivedWords(engine, answer)).trim(), maskFor);
  const lines = [
    ...asked.map(({ speaker, text }) => `${speaker}: ${store.mask(text, maskFor)}`),
    answered && `${speakerLabel(engine, answer, chat)}: ${answered}`,
  ].filter(Boolean);
  if (lines.length === 0) return null;

  const { agentId, author, created: time } = answer;
  const answerMin = author === 'human' ? EMBED_MIN : ANSWER_EMBED_MIN;
  // The vectors may come from a service on the internet, which gets only what agents read, and no approved mails.
  const isRead = author === 'agent' ? !isApproved(answer) : store.groupMembers(chat.id).length > 0;
  const projectId = chat.projectId ?? null;
  return {
    sourceType: 'message',
    sourceId: answer.id,
    agentId,
    projectId,
    chatId: chat.id,
    heading: heading(engine, { agentId, projectId, chat, time, maskFor }),
    text: lines.join('\n\n'),
    time,
    priority: 1,
    embed: isRead && (asked.some(({ text }) => text.length >= EMBED_MIN) || answered.length >= answerMin),
  };
}

/** The words of a message. Those of a work round's result and of a mail that a person has approved stand only on a card. */
function archivedWords(engine: MemoryEngine, message: Message): string {
  const { card } = message;
  if (card?.type === 'round-result') return lineText(engine, message, true);
  if (!isApproved(message)) return shortText(message);
  const { title, preview } = message.card;
  return `Freigegeben: ${title}\n${cut(previewText(preview), APPROVED_MAX)}`;
}

/** Whether the message is the card of an approved action that reaches outside, unless it was not carried out. */
export function isApproved(message: Message): message is Message & { card: CardOf<'approval'> } {
  const { card } = message;
  if (card?.type !== 'approval' || card.outcome === 'skipped') return false;
  return card.status === 'approved' && reachesOutside(card.effect);
}

/** The agent of a task that has ended, and the content of its result. Empty if a cancelled task has none. */
export interface FinishedTask {
  source: SourceText;
  task: Task;
  agent: Agent | null;
  result: string;
}

/**
 * Null for a task without a result, unless it was cancelled after people or the agent had said something in it. With
 * nothing said, the vendor may have refused its brief, and would refuse every prompt into which a search brings it.
 */
export function taskSource(engine: MemoryEngine, taskId: string): FinishedTask | null {
  const { store } = engine;
  const task = store.task(taskId);
  if (!task) return null;
  const card = store.resultCard(taskId);
  const done = task.status === 'cancelled' ? doneInTask(engine, taskId) : [];
  const said = [...saidInTask(engine, task), ...done];
  if (!card && (task.status !== 'cancelled' || said.length === 0)) return null;
  const { agentId, projectId = null, chatId, title, description } = task;
  const time = task.finished ?? task.updated;
  const maskFor = store.maskUser({ taskId });
  const paths = card?.files.map(({ path }) => path).join(', ');
  const text = [
    `Auftrag: ${title}`,
    description && `Briefing: ${description}`,
    ...said,
    `Ergebnis: ${card?.title ?? 'keines, abgebrochen'}`,
    card?.content,
    paths && `Dateien: ${paths}`,
  ]
    .filter(Boolean)
    .join('\n\n');
  return {
    source: {
      sourceType: 'task',
      sourceId: taskId,
      agentId,
      projectId,
      chatId,
      heading: heading(engine, { agentId, projectId, task: title, time, maskFor }),
      // The agent gets the brief with the values that it needs for the task.
      text: store.mask(text, maskFor),
      time,
      priority: 1,
    },
    task,
    agent: agentId ? store.agent(agentId) : null,
    result: card?.content ?? '',
  };
}

/**
 * Returns what a task without a result has done or tried outside of Norvd, such as mails, with an approval of their own
 * or under an earlier permission. Agents would repeat it when people ask for the rest.
 */
export function doneInTask({ store }: Pick<MemoryEngine, 'store'>, taskId: string): string[] {
  const approved = store.messagesForTask(taskId).filter(isApproved);
  return [...approved.map(({ card }) => approvedText(card)), ...store.lastStepSummaries(taskId, 0)];
}

/**
 * People's words in a task besides its brief, with their answers to the agent's questions, oldest first. Leaves out what
 * the vendor has refused, because a search would bring it back into a prompt.
 */
function saidInTask(engine: MemoryEngine, { id, chatId }: Task): string[] {
  const { store } = engine;
  const chat = store.chat(chatId ?? '');
  const refused = store.refusedMessages(chatId ?? '');
  return store.messagesForTask(id).flatMap((message) => {
    const { card, author } = message;
    if (refused.includes(message.id)) return [];
    if (card?.type === 'question') return `Rückfrage: ${card.question} Antwort: ${card.answer ?? 'keine'}`;
    const text = author === 'human' ? plainMentions(shortText(message)).trim() : '';
    return text ? `${speakerLabel(engine, message, chat)}: ${text}` : [];
  });
}

/** Throws when the artifact or the file of its current version is gone. */
export function artifactSource(engine: MemoryEngine, artifactId: string): SourceText {
  const { artifact, content } = engine.artifacts.read(artifactId);
  const { agentId, chatId, title, kind, live, updated: time } = artifact;
  const projectId = projectOf(engine, artifact);
  const maskFor = engine.store.maskUser({ chatId });
  // The page itself has only the text for an empty list, such as "Noch keine Buchungen".
  const note = live ? 'Live-Seite, ohne ihre Einträge: ' : '';
  return {
    sourceType: 'artifact',
    sourceId: artifactId,
    agentId,
    projectId,
    chatId,
    heading: heading(engine, { agentId, projectId, artifact: title, time, maskFor }),
    text: engine.store.mask(`${title}\n\n${note}${kind === 'html' ? htmlToText(content) : content}`, maskFor),
    time,
    priority: 1,
  };
}

function projectOf({ store }: MemoryEngine, { projectId, chatId }: Artifact): string | null {
  return projectId ?? store.chat(chatId)?.projectId ?? null;
}
