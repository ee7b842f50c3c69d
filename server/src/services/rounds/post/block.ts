/** Builds the prompt of a post: the messages since the agent's last one, and the reason for its turn. */

import type { Chat } from '@norv/shared/records/chat';
import type { Attachment, Message } from '@norv/shared/records/message';
import { cut } from '@norv/shared/text';
import { messageTimeText } from '#base/time/berlin-time.ts';
import { valueStatement } from '#db/statements.ts';
import { indented, inertLine, inertText, WHOLE_RESULT_MAX } from '#prompts/result-block.ts';
import { isEndedSession } from '#runtime/session-ref.ts';
import { ATTACHMENTS_PER_MESSAGE } from '#services/files/attachments/index.ts';
import { ageNote } from '#services/message-age.ts';
import { userLabel } from '#services/people/profile.ts';
import { agentName, speakerName } from '../people.ts';
import type { RoundsEngine } from '../types.ts';
import { lineText, quoted, visible } from './lines.ts';

/**
 * The number of messages for an agent without a session in the round, and the largest number since an agent's last
 * post.
 */
const FRESH_HISTORY = 20;
const MAX_DELTA = 60;

const LINE_MAX = 1600;
/**
 * The newest messages are quoted whole, as those to be answered are: "send it like that" refers to the draft of a
 * colleague before it.
 */
const WHOLE_MESSAGES = 3;
const THREAD_TITLE_MAX = 50;
/** Enough for an appointment with its time and place. */
const HINT_MAX = 600;
const HISTORY = '(Verlauf bisher — ältere Nachrichten sind nicht dabei)';
const UNREAD_MISSING =
  '(Davor kamen weitere neue Nachrichten, die du hier nicht siehst: Sag das, wenn es auf alle ankommt.)';
/** Stands for a message because of which the vendor has refused another agent, and would refuse this agent, too. */
const LEFT_OUT =
  '(Diese Nachricht fehlt, weil der Anbieter deines Modells sie ablehnt. Geht es um sie, bitte um andere Worte.)';

export interface Block {
  prompt: string;
  /** The newest message of the round. The agent counts as having read it once it has the prompt. */
  lastId: string | null;
  /** The files that people attached to the shown messages. */
  attachments: Attachment[];
}

/** Builds the prompt. `wholeIds` are the messages that the post answers; they are quoted in full. */
export function block(
  engine: RoundsEngine,
  chat: Chat,
  agentId: string,
  reason: string,
  wholeIds: readonly (string | null)[],
): Block {
  const { store } = engine;
  const { sessionRef, readUntil } = store.groupSession(chat.id, agentId);
  const isFresh = !sessionRef || !readUntil;
  const candidates = isFresh
    ? store.messages(chat.id, FRESH_HISTORY * 3, true)
    : store.messagesAfter(chat.id, readUntil, MAX_DELTA * 2);
  const isShown = (message: Message) => visible(engine, message) && (isFresh || !isOwnPost(message, agentId));
  const unread = candidates.filter(isShown);
  const firstShown = unread.length - (isFresh ? FRESH_HISTORY : MAX_DELTA);
  const isCut = !isFresh && (firstShown > 0 || candidates.length === MAX_DELTA * 2);
  // The answered thread is shown whole, however old it is, because a later message may correct its first one.
  const threadIds = new Set(
    unread.flatMap(({ id, threadId }) => (threadId && wholeIds.includes(id) ? threadId : [])),
  );
  const older = [...threadIds]
    .flatMap((id) => store.threadAfter(chat.id, id, isFresh ? null : readUntil, MAX_DELTA * 2))
    .filter((message) => isShown(message) && !candidates.some(({ id }) => id === message.id));
  const newer = unread.filter(
    ({ id, threadId }, index) =>
      index >= firstShown || wholeIds.includes(id) || threadIds.has(threadId ?? id),
  );
  const shown = [...older, ...newer];
  const answered = newer.filter(({ id }) => wholeIds.includes(id));

  const agent = store.agent(agentId);
  const harness = agent && engine.chatAgent(agent, chat.id).agent.harness;
  const refused = new Set(harness ? store.refusedMessages(chat.id, harness) : []);
  const title = inertText(chat.title).replaceAll('"', "'");
  const name = inertText(agentName(engine, agentId)).replaceAll('"', "'");
  const summary = isFresh || isCut || isEndedSession(sessionRef) ? chat.group?.summary : null;
  const lines = shown.map((message, index) =>
    refused.has(message.id)
      ? `[${messageTimeText(new Date(message.created))}] ${LEFT_OUT}`
      : messageLine(
          engine,
          message,
          agentId,
          wholeIds.includes(message.id) ||
            (message.author !== 'system' && index >= shown.length - WHOLE_MESSAGES),
        ),
  );
  const prompt = [
    `<group title="${title}" you="${name}">`,
    memberLine(engine, chat, agentId),
    ...formerPeople(engine, chat.id),
    ...(summary
      ? [
          `Zusammenfassung der Runde (Stand ${messageTimeText(new Date(summary.created))}):`,
          inertText(summary.text),
        ]
      : []),
    ...(isFresh && lines.length > 0 ? [HISTORY] : []),
    ...(isCut ? [UNREAD_MISSING] : []),
    ...(lines.length > 0 ? lines : ['(nichts Neues)']),
    '</group>',
    `Du bist dran, weil: ${reason}`,
  ].join('\n');
  return {
    prompt,
    lastId: candidates.at(-1)?.id ?? readUntil,
    // The answered messages' own files are the last to be left out, and those of their thread come before all others.
    attachments: [...newer.filter(({ id }) => !wholeIds.includes(id)), ...older, ...answered]
      .flatMap(({ id, author, attachments = [] }) =>
        author === 'human' && !refused.has(id) ? attachments : [],
      )
      .slice(-ATTACHMENTS_PER_MESSAGE),
  };
}

/**
 * The sentence that tells the agent that its answer will appear in a thread. The thread's first message may be older than
 * all that the agent has read, and a "tomorrow" in it counts from its own day.
 */
export function threadHint(engine: RoundsEngine, threadId: string): string {
  const parent = engine.store.message(threadId);
  if (!parent) return 'Du antwortest in einem Thread.';
  return `Du antwortest im Thread zu ${quotedParent(engine, parent, HINT_MAX)} — deine Antwort erscheint dort.`;
}

/** Own posts are left out, because the session has them. Cards of the agent's tasks are new to it. */
function isOwnPost({ author, agentId, card }: Message, reader: string): boolean {
  return author === 'agent' && agentId === reader && card === null;
}

function memberLine(engine: RoundsEngine, { group }: Chat, reader: string): string {
  const people = group?.people.map(({ name }) => `${name ?? 'Nutzer'} (Mensch)`) ?? [];
  const agents =
    group?.members.map(({ agentId, role }) => {
      const marks = `${agentId === reader ? ' (du)' : ''}${role === 'lead' ? ' (Leitung)' : ''}`;
      return agentName(engine, agentId) + marks;
    }) ?? [];
  return `Mitglieder: ${inertLine([...people, ...agents].join(', '))}`;
}

/**
 * Returns a line that names the people who have left, if only one person remains. Agents then use this person's own
 * apps, while the requests of the people who have left are still in the conversation and in the agents' sessions. The
 * round's routines and triggers were paused at that moment, so the remaining person has switched on those that run.
 */
function formerPeople({ store }: RoundsEngine, chatId: string): string[] {
  const names = store.peopleWithoutSay(chatId).map((person) => userLabel(store, person));
  if (names.length === 0) return [];
  return [
    inertLine(
      `Nicht mehr dabei: ${names.join(', ')}. Erledige nichts mehr, worum nur so jemand gebeten hat. Routinen und Trigger, für die Norvd dich weckt, gelten trotzdem.`,
    ),
  ];
}

function messageLine(engine: RoundsEngine, message: Message, reader: string, isWhole: boolean): string {
  const thread = message.threadId ? `↳ im Thread zu ${threadTitle(engine, message.threadId)} · ` : '';
  const speaker = inertLine(speakerName(engine, message, reader));
  const max = isWhole || isOpening(engine, message) ? WHOLE_RESULT_MAX : LINE_MAX;
  // Indent all further lines. A post could otherwise imitate the line of another speaker.
  const text = indented(inertText(cut(lineText(engine, message, isWhole), max + 2)), max);
  const created = new Date(message.created);
  // Agents read the time in which a message has waited for them in its line.
  const age = isWhole && message.author === 'human' && ageNote(engine.store, message, created, reader);
  return `[${messageTimeText(created)}] ${thread}${speaker}: ${age ? `[${age}] ` : ''}${text}`;
}

function threadTitle(engine: RoundsEngine, threadId: string): string {
  const parent = engine.store.message(threadId);
  return parent ? quotedParent(engine, parent, THREAD_TITLE_MAX) : '…';
}

function quotedParent(engine: RoundsEngine, parent: Message, max: number): string {
  const time = messageTimeText(new Date(parent.created));
  const text = inertLine(quoted(engine, parent, max));
  return `${inertLine(speakerName(engine, parent))} (${time}): „${text}“`;
}

/**
 * Whether the message opened the round: an agent's topic, or the history of the direct chat from which it was made. The
 * other system messages are short, except for requests, which belong to a pass.
 */
function isOpening({ store }: RoundsEngine, { id, author, card, runId, taskId }: Message): boolean {
  if (author === 'human' || card || runId || taskId) return false;
  const pass = valueStatement<string | null>(store.db, 'SELECT cycle_id FROM messages WHERE id = ?');
  return author === 'agent' || pass.get(id) === null;
}
