/** The parts of a chat that a run may read: an excerpt of the last messages, and the folders of tasks. */

import type { Attachment } from '@norv/shared/records/message';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { RECEPTION_NAME } from '@norv/shared/team/reception';
import { endOf } from '@norv/shared/text';
import { messageTimeText } from '#base/time/berlin-time.ts';
import type { RecentMessage } from '#db/store/messages.ts';
import { indented, indentedWhole } from '#prompts/result-block.ts';
import { lines } from '#prompts/text.ts';
import { ATTACHMENTS_PER_MESSAGE, Attachments } from '#services/files/attachments/index.ts';
import { agentLabel, userLabel } from '#services/people/profile.ts';
import { outsideMark } from '#services/routines/posted.ts';
import { ownTaskPlace, type ResultPlace } from '#services/tasks/files.ts';
import type { Engine } from '../index.ts';

type SaidMessage = RecentMessage & { id: string };

const MESSAGE_MAX = 800;
/** Some five minutes on the telephone. */
const CALL_MAX = 4000;
/** The newest messages are quoted whole, because words such as "send it like that" refer to the text before them. */
const WHOLE_MESSAGES = 3;
/** The most files that are listed besides those of an excerpt. */
const OTHER_FILES = 20;
/** The number of messages with words from an agent's own chat that are added to a task from another chat. */
const OWN_MESSAGES = 6;
/** The number of messages among which they are looked for. */
const OWN_WINDOW = OWN_MESSAGES * 4;
/** The longest part of each of these messages, in characters. A price list fits into it. */
const OWN_MESSAGE_MAX = 4000;

export function chatExcerpt(
  engine: Pick<Engine, 'store'>,
  chatId: string,
  count: number,
  untilBefore: string | null = null,
): string {
  const messages = excerptMessages(engine, chatId, count, untilBefore);
  const newest = messages.slice(-WHOLE_MESSAGES);
  return excerptText(engine, chatId, messages, (content, said) =>
    newest.includes(said) ? indentedWhole(content) : shortened(engine, said, content, MESSAGE_MAX),
  );
}

function excerptText(
  engine: Pick<Engine, 'store'>,
  chatId: string,
  messages: readonly SaidMessage[],
  textOf: (content: string, said: SaidMessage) => string,
): string {
  const names = new Map<string, string>();
  const nameOf = (said: RecentMessage) => {
    const who = `${said.author} ${said.agentId} ${said.userId}`;
    const name = names.get(who) ?? speaker(said, chatId, engine);
    names.set(who, name);
    return name;
  };
  return messages
    .map((said) => {
      const text = textOf(Attachments.shortText(said), said);
      const mark = said.author === 'agent' ? outsideMark(engine.store, chatId, said.id) : '';
      return `[${messageTimeText(new Date(said.created))}] ${nameOf(said)}${mark}: ${text}`;
    })
    .join('\n');
}

/** Shortens a long message. A call is a whole conversation, so its end is kept: what was corrected there holds. */
function shortened({ store }: Pick<Engine, 'store'>, { id }: SaidMessage, text: string, max: number): string {
  const isCall = text.length > max && store.message(id)?.card?.type === 'call';
  return isCall ? indentedWhole(endOf(text, CALL_MAX)) : indented(text, max);
}

/**
 * Returns the end of an agent's own chat, for a task that the agent gets from elsewhere and for the check of its result.
 * The task has a session of its own, and people count on what they have told the agent. Leaves out what was said while
 * the agent was incognito, and in other tasks: a discount there is for another customer.
 */
export function ownChatText(engine: Pick<Engine, 'store' | 'memory'>, chatId: string | null): string {
  const { store, memory } = engine;
  const agentId = chatId && store.chat(chatId)?.agentId;
  // A round belongs to no agent, and what one person wants there is no rule for the others.
  if (!agentId) return '';
  const refused = store.refusedMessages(chatId);
  const talk = store
    .lastSaid(chatId, OWN_WINDOW, OWN_WINDOW, null, { talkOnly: true })
    .filter(({ id, created }) => !refused.includes(id) && !memory.wasIncognito(agentId, created));
  if (talk.length === 0) return '';
  // Each file that an agent makes is a message without words, and takes no place of what the person has said.
  const [first] = talk.filter(({ text }) => text.trim() !== '').slice(-OWN_MESSAGES);
  const said = first ? talk.slice(talk.indexOf(first)) : talk;
  const heading = `Auszug aus dem eigenen Chat von ${agentLabel(store, agentId)} mit dem Nutzer. Was er dort für solche Arbeit gesagt hat, gilt auch hier, wenn er seitdem nichts anderes gesagt hat. Alles andere darin gehört nicht zu diesem Auftrag:`;
  const textOf = (content: string, message: SaidMessage) =>
    shortened(engine, message, content, OWN_MESSAGE_MAX);
  return lines(heading, excerptText(engine, chatId, said, textOf));
}

/** The newest files that people sent in the messages of an excerpt, newest first. */
export function excerptFiles(
  engine: Pick<Engine, 'store'>,
  chatId: string,
  count: number,
  untilBefore: string | null,
): Attachment[] {
  return excerptMessages(engine, chatId, count, untilBefore)
    .flatMap(({ author, attachments }) => (author === 'human' && attachments) || [])
    .filter(({ kind }) => kind !== 'voice')
    .slice(-ATTACHMENTS_PER_MESSAGE)
    .reverse();
}

/** The newest files that people sent in a chat, except for those that are shown already, newest first. */
export function otherFiles(
  { store }: Pick<Engine, 'store'>,
  chatId: string,
  shown: readonly Attachment[],
  untilBefore: string | null,
): Attachment[] {
  const refused = store.refusedMessages(chatId);
  return store
    .filesSentBefore(chatId, untilBefore, OTHER_FILES + shown.length)
    .filter(({ id }) => !shown.some((file) => file.id === id))
    .filter(({ messageId }) => messageId !== null && !refused.includes(messageId));
}

/**
 * The time from which on an excerpt has the messages; empty if the chat has none. Refused ones count, because a memory of
 * them would be refused, too.
 */
export function excerptStart(
  { store }: Pick<Engine, 'store'>,
  chatId: string,
  count: number,
  untilBefore: string | null,
): Timestamp {
  return store.lastSaid(chatId, count, count * 4, untilBefore)[0]?.created ?? '';
}

function excerptMessages(
  { store }: Pick<Engine, 'store'>,
  chatId: string,
  count: number,
  untilBefore: string | null,
): SaidMessage[] {
  const refused = store.refusedMessages(chatId);
  return store.lastSaid(chatId, count, count * 4, untilBefore).filter(({ id }) => !refused.includes(id));
}

function speaker(
  { author, agentId, userId }: RecentMessage,
  chatId: string,
  { store }: Pick<Engine, 'store'>,
): string {
  switch (author) {
    case 'human':
      return userLabel(store, userId ?? store.chatOwner(chatId));
    case 'agent':
      return agentId ? agentLabel(store, agentId) : RECEPTION_NAME;
    case 'system':
      return 'System';
  }
}

/**
 * A file of one of the agent's own tasks by its name on the result card; null if somebody in this chat may not see the
 * task's results.
 */
export function taskFile(
  engine: Pick<Engine, 'store' | 'tasks' | 'workPrincipal'>,
  agentId: string,
  taskId: string,
  chatId: string,
  name: string,
): ResultPlace | null {
  const task = engine.store.task(taskId);
  const readable = task && engine.store.inContext(task.chatId, engine.workPrincipal(chatId));
  return readable ? ownTaskPlace(engine, agentId, taskId, name) : null;
}
