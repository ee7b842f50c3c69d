/**
 * Chats: receiving messages (this file), the turn queue, handing work to other agents, and creating, naming and
 * deleting chats.
 *
 * A message is validated, stored, emitted and then queued for a turn; in a round, the rounds service takes it
 * instead. A refused message changes nothing, and a chat runs only one turn at a time.
 */

import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import { WISH_MAX_AGE_MS } from '@norv/shared/wishes';
import { HttpError } from '#base/http-error.ts';
import { attempt } from '#db/attempt.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { tx } from '#db/tx.ts';
import { sentences } from '#prompts/text.ts';
import { Attachments } from '#services/files/attachments/index.ts';
import { mustBeLast } from '#services/last-wish.ts';
import { isDelayed, noteWritten } from '#services/message-age.ts';
import { requireOpenChat } from '#services/open-chat.ts';
import { mustBeLastInRound } from '#services/rounds/pass/controls.ts';
import { markUntaken } from '#services/rounds/pass/rest.ts';
import { oneLineShort } from '#services/text.ts';
import type { Engine } from '../index.ts';
import type { SendOptions } from '../types.ts';
import { unclearText, undoneTitles } from '../waiting/causes/cards.ts';
import { addMessage, nextMessageText } from '../waiting/causes/messages.ts';

const STOP_COMMAND = /^\/stopp?\b/i;
const TOO_OLD = 'Nicht gesendet, weil die Verbindung zu lange weg war. Gilt es noch, schick es jetzt.';
const NOBODY_READS = 'Hier liest niemand mehr mit.';
const MESSAGE_ID = /^msg_[0-9a-f]{16}$/;

export function sendMessage(
  engine: Engine,
  chatId: string,
  rawText: string,
  attachmentIds: unknown,
  options: SendOptions,
): Message {
  const { store, attachments, groups, tasks } = engine;
  // Look for the message first: its attachments are bound to it by now, so checking them would refuse it.
  const messageId = readMessageId(options.messageId);
  const earlier = repeatedMessage(engine, messageId, chatId, options.userId);
  if (earlier) return earlier;
  const { ageMs = 0 } = options;
  mustBeRecent(ageMs);
  const chat = requireOpenChat(engine, chatId);
  // The other person was removed from the team.
  if (chat.purpose === 'dm' && chat.group?.people.length === 1) throw new HttpError(409, NOBODY_READS);
  const text = rawText.trim();
  const files = attachments.check(chatId, attachmentIds);
  if (!text && !files.length) throw new HttpError(400, 'Leere Nachricht');
  const isRound = store.isRound(chatId);
  if (!files.length && STOP_COMMAND.test(text) && !(isRound && !store.groupMembers(chatId).length)) {
    return handleStopCommand(engine, chat, text, { messageId, ageMs, alsoStore: options.alsoStore });
  }
  const threadId = isRound ? groups.threadFor(chatId, options.threadId) : null;

  // Validation is complete. Writing only now ensures that a refused message leaves the chat unchanged.
  const message = tx(store.db, () => {
    if (text && !chat.topic && !isReception(chat)) {
      // The topic stands in lists and notifications. Mask first, because a shortened secret can't be recognised.
      store.setTopic(chatId, oneLineShort(store.mask(text, options.userId ?? store.chatOwner(chatId))));
    }
    if (isCeoConversation(chat) && !chat.lastMessage) store.beginNorvChat(chatId);
    if (isCeoConversation(chat) && chat.archived) store.updateNorvChat(chatId, { archived: false });
    const added = store.addMessage({
      id: messageId,
      chatId,
      author: 'human',
      text: isRound ? groups.normalize(chatId, text) : text,
      threadId,
      userId: options.userId,
    });
    if (options.byNorvd) tasks.markWrittenByNorvd(added.id);
    noteWritten(store, added, ageMs);
    attachments.bind(files, added.id);
    if (chat.agentId) clearUnanswered(store, chat.agentId);
    if (isRound) markUntaken(engine, chatId, added.id);
    else addMessage(engine, chat, added, { artifactId: options.artifactId });
    options.alsoStore?.(added);
    return files.length > 0 || isDelayed(ageMs) ? store.message(added.id) : added;
  });
  if (!message) throw new Error('The new message is missing');
  // The caller may store more in the same transaction.
  store.afterCommit(() => takeUp(engine, chat, message, options));
  return message;
}

/** Announces a stored message. Its answer is queued already, except in rounds. */
function takeUp(engine: Engine, chat: Chat, message: Message, options: SendOptions): void {
  const { store, groups, tasks } = engine;
  const { id: chatId } = chat;
  const isRound = store.isRound(chatId);
  engine.emitMessage(message, true);

  // The message is stored. Later failures are only logged, since an error would make the person send it twice.
  attempt('Lernschleife', () => engine.learning.humanMessage(chatId, message));
  if (message.text && !store.topicAi(chatId) && ((chat.projectId && !isRound) || isCeoConversation(chat))) {
    engine.determineTopic(chatId).catch((error) => console.error('[norvd] Chat-Thema', error));
  }
  if (isRound) {
    attempt('Nachricht ins Gedächtnis aufnehmen', () => engine.memory.indexPass(chat, null, message));
    attempt('Runde', () => groups.humanMessage(chat, message));
    return;
  }
  if (!options.byNorvd) {
    // A turn waiting on a card blocks the queue, so a new message from the person closes the open cards.
    const user = options.userId ?? store.chatOwner(chatId) ?? OWNER_ID;
    const shortText = Attachments.shortText(message);
    attempt('Wartende Karten', () => {
      const from = { user, source: 'chat', messageId: message.id } as const;
      tasks.releaseChatCards(chatId, shortText, from, options);
    });
  }
}

/** Reads the id that the page has given to a new message. */
export function readMessageId(given: unknown): string | undefined {
  if (given === undefined || given === null) return undefined;
  if (typeof given === 'string' && MESSAGE_ID.test(given)) return given;
  throw new HttpError(400, 'Ungültige Nachrichten-ID');
}

/** Returns the stored message if the request repeats an earlier one. Throws 409 if the id belongs to anything else. */
export function repeatedMessage(
  { store }: Pick<Engine, 'store'>,
  messageId: string | undefined,
  chatId: string,
  userId?: string,
): Message | null {
  const message = messageId === undefined ? null : store.message(messageId);
  if (!message) return null;
  const sender = userId ?? store.chatOwner(chatId);
  const isOwn = message.author === 'human' ? message.userId === sender : message.author === 'system';
  const isSame = isOwn && message.chatId === chatId;
  if (isSame) return message;
  throw new HttpError(409, 'Diese Nachrichten-ID ist schon vergeben.');
}

/**
 * Refuses a message that was under way for hours. Check first whether the message is stored already: then the person
 * has only missed the answer, and sends it again.
 */
export function mustBeRecent(ageMs: number, refusal = TOO_OLD): void {
  if (ageMs > WISH_MAX_AGE_MS) throw new HttpError(409, refusal);
}

/** Ends the pause of the agent's check-ins. Most agents have none, and each write delays the answer. */
function clearUnanswered(store: Engine['store'], agentId: string): void {
  const key = `unanswered:${agentId}`;
  if (store.readSetting(key)?.value !== '0') store.writeSetting(key, '0');
}

/** The reception is a main chat without an agent: there is no CEO yet, or the CEO was archived. */
function isReception(chat: Chat): boolean {
  return chat.type === 'norv' && !chat.agentId;
}

function isCeoConversation(chat: Chat): boolean {
  return chat.type === 'norv' && Boolean(chat.agentId);
}

/**
 * Stops the chat's work and returns the system reply. The command itself is not stored: the reply gets its id, so that
 * a repeated command finds it.
 */
function handleStopCommand(
  engine: Engine,
  chat: Chat,
  command: string,
  {
    messageId,
    ageMs,
    alsoStore,
  }: Pick<SendOptions, 'alsoStore'> & { messageId: string | undefined; ageMs: number },
): Message {
  const { id: chatId } = chat;
  const isRound = engine.store.isRound(chatId);
  const unread = command.replace(STOP_COMMAND, '').replace(/^[\s\p{P}]+/u, '');
  const [stopped, idle] = isRound
    ? ['Runde gestoppt.', 'In der Runde läuft gerade nichts.']
    : ['Gestoppt.', 'Es läuft gerade nichts.'];
  const { hasStopped, paused, unused } = stopWork(engine, chatId, ageMs);
  const next = isRound ? null : nextMessageText(engine, chatId);
  const goesOn = workGoingOn(engine, chat);
  const text = sentences(
    hasStopped ? stopped : !goesOn && idle,
    paused,
    goesOn,
    unused,
    unread && `Nicht gelesen: „${unread}“.`,
    next && `Jetzt dran: „${next}“.`,
  );
  const reply = tx(engine.store.db, () => {
    const added = engine.store.addMessage({ id: messageId, chatId, author: 'system', text });
    alsoStore?.(added);
    return added;
  });
  engine.emitMessage(reply, true);
  return reply;
}

/**
 * Names the tasks that a stop of the chat spares: those of a round, and those that the chat's agent has given to
 * colleagues. Empty if there are none.
 */
function workGoingOn({ store }: Engine, { id, agentId }: Pick<Chat, 'id' | 'agentId'>): string {
  const tasks = store.isRound(id)
    ? store.tasksForChat(id).filter(({ status }) => ['new', 'running', 'waiting'].includes(status))
    : store
        .openDelegations(agentId ?? '', store.chatOwner(id) ?? OWNER_ID)
        .flatMap((taskId) => store.taskHead(taskId) ?? [])
        // The CEO works on its own steps of a plan in this chat, and the stop has ended that work.
        .filter(({ chatId }) => chatId !== id);
  const names = tasks.map((task) => `„${task.title}“ bei ${store.agent(task.agentId ?? '')?.name}`);
  return names.length > 0 ? `Nicht gestoppt: ${names.join(', ')}. Das geht nur im Auftrag selbst.` : '';
}

/**
 * Stops the chat's work after a click. The page shows the stopped answer by itself. A message names what people don't
 * see there: tasks that have stopped or go on, and approved actions that have ended, whose cards may be far up in the
 * chat. Returns false if there was nothing to stop. Throws 409 if the round has moved on.
 */
export function stopChat(engine: Engine, chatId: string, ageMs = 0): boolean {
  const { hasStopped, paused, unused } = stopWork(engine, chatId, ageMs);
  const chat = engine.store.chat(chatId);
  const unseen = sentences(paused, chat && workGoingOn(engine, chat), unused);
  if (unseen) {
    const text = sentences(hasStopped && 'Gestoppt.', unseen);
    engine.emitMessage(engine.store.addMessage({ chatId, author: 'system', text }), true);
  }
  return hasStopped;
}

/**
 * Stops the chat's running answer and tasks, or the pass of a round. A stop that was under way for `ageMs` spares work
 * that has begun meanwhile, because the person didn't mean that work. `paused` names the tasks and `unused` the approved
 * actions that the stop has ended.
 */
function stopWork(
  engine: Engine,
  chatId: string,
  ageMs: number,
): { hasStopped: boolean; paused: string | null; unused: string | null } {
  const { store, waiting } = engine;
  const begunBefore = ageMs > 0 ? Date.now() - ageMs : undefined;
  if (store.isRound(chatId)) {
    mustBeLast(store, chatId);
    // New words begin a pass of their own while a post goes on. A stop from before them ends only that post.
    const hasMovedOn = store.isOvertaken(chatId, store.lastCycle(chatId)?.created);
    if (hasMovedOn && engine.stop(chatId, begunBefore)) {
      return { hasStopped: true, paused: null, unused: null };
    }
    mustBeLastInRound(engine, chatId);
    return { hasStopped: engine.groups.stop(chatId), paused: null, unused: null };
  }
  const approved = waiting.of({ cause: 'card', chatId });
  const stoppedTurn = engine.stop(chatId, begunBefore);
  const titles = engine.tasks.stopChat(chatId).map(({ title }) => `„${title}“`);
  const paused =
    titles.length > 0
      ? `Angehalten: ${titles.join(', ')}. Weiter geht es im Auftrag mit „Fortsetzen“.`
      : null;
  skipDuringOutage(() => store.noteWish(chatId));
  const ended = approved.filter(({ nr }) => store.waitingTurn(nr) === null);
  const undone = undoneTitles(engine, ended);
  const unused =
    sentences(undone.length > 0 && `Nicht ausgeführt: ${undone.join(', ')}.`, unclearText(engine, ended)) ||
    null;
  return { hasStopped: stoppedTurn || paused !== null || unused !== null, paused, unused };
}
