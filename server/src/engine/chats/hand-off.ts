/** Hands a person's request over to a better suited colleague, who answers in their own chat with that person. */

import { sizeText } from '@norv/shared/format';
import type { Agent } from '@norv/shared/records/agent';
import type { HandoffCard } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import type { Attachment, Message } from '@norv/shared/records/message';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { isReceptionName, RECEPTION_NAME } from '@norv/shared/team/reception';
import { cut, ofAgent, theAgent } from '@norv/shared/text';
import { tx } from '#db/tx.ts';
import { lines } from '#prompts/text.ts';
import { chatsBefore, isHandOffCopy, markCopy } from '#services/approval/handed-over.ts';
import { Attachments } from '#services/files/attachments/index.ts';
import { requestFiles } from '#services/files/attachments/meant-files.ts';
import { aboutFile } from '#services/files/attachments/origins.ts';
import { namedAgent, sameNameRefusal } from '#services/named-agent.ts';
import { asText } from '#services/text.ts';
import type { Engine } from '../index.ts';
import type { HandOffResult } from '../types.ts';
import { addMessage } from '../waiting/causes/messages.ts';
import type { HandOffNote } from './hand-off-prompt.ts';
import { chatWithSamePerson } from './project-chats.ts';

/** How many agents may pass a request on before the next one has to answer it. */
const CHAIN_MAX = 3;
const REASON_MAX = 200;
const CONTEXT_MAX = 2000;

interface Source {
  chat: Chat;
  /** The agent that hands the request over; null for the reception. */
  agent: Agent | null;
}

export interface HandOffOptions {
  /** The person said the request in a call. */
  call?: boolean;
  /** The person's message with the request. Its files are copied, or those that the person sent right before it. */
  fromMessage?: string | null | undefined;
}

/**
 * Passes a person's request to a colleague, who answers in their own chat. A null `source.agent` is the
 * reception.
 */
export function handOff(
  engine: Engine,
  source: Source,
  to: string,
  args: { reason?: unknown; context?: unknown },
  original: string,
  chain: string[],
  { call = false, fromMessage = null }: HandOffOptions = {},
): HandOffResult {
  const target = findTarget(engine, source, to);
  if (target === undefined) return refused(unknownName(engine, source, to));
  const had = source.agent ? [...chain, source.agent.id] : chain;
  const obstacle = obstacleTo(source, target, chain, had);
  if (obstacle) return refused(obstacle);
  const context = asText(args.context).trim();
  if (context.length > CONTEXT_MAX) {
    return refused(`context ist zu lang (max. ${CONTEXT_MAX} Zeichen) — fass ihn kürzer.`);
  }
  const chat = target
    ? chatWithSamePerson(engine, source.chat, target.id)
    : engine.store.norvChat(null, engine.store.chatOwner(source.chat.id) ?? OWNER_ID);
  if (!chat) return refused('Ziel-Chat nicht gefunden.');

  const note: HandOffNote = {
    from: source.agent?.name ?? RECEPTION_NAME,
    reason: cut(asText(args.reason).trim(), REASON_MAX),
    context,
    call,
    written: fromMessage ? engine.store.message(fromMessage)?.created : undefined,
  };
  const { origins, ...request } = requestOf(engine, chat, original, fromMessage, note);
  const chats = [source.chat.id, ...chatsBefore(engine, fromMessage)];
  const copy = post(engine, source, target, chat, { ...note, origins }, had, request, chats);
  engine.store.audit(source.agent?.id ?? 'norv', 'chat.handed_off', copy.id, {
    to: target?.id ?? 'norv',
    reason: note.reason,
  });
  return { ok: true, name: target?.name ?? RECEPTION_NAME, chat };
}

/** Finds the agent by name or id. Null means the reception, which exists only without a CEO; undefined means no match. */
function findTarget({ store }: Engine, { chat }: Source, to: string): Agent | null | undefined {
  if (isReceptionName(to)) return store.archived(CEO_ID) ? null : store.agent(CEO_ID);
  return namedAgent(store.agentsFor(store.principalOf(chat.id)), to);
}

function refused(message: string): HandOffResult {
  return { ok: false, message };
}

function unknownName({ store }: Engine, { chat, agent }: Source, to: string): string {
  const agents = store.agentsFor(store.principalOf(chat.id));
  const sameName = sameNameRefusal(agents, to);
  if (sameName) return sameName;
  const colleagues = agents.filter(({ id }) => id !== agent?.id);
  const names = colleagues.map(({ name }) => name).join(', ') || 'keine';
  return `Keinen Agenten „${to}“ gefunden. Kollegen: ${names}. Passt keiner, übergib an „${RECEPTION_NAME}“.`;
}

function obstacleTo(
  { chat, agent }: Source,
  target: Agent | null,
  chain: string[],
  had: string[],
): string | null {
  if (target && target.id === agent?.id) return 'Das bist du selbst — beantworte es direkt.';
  if (target && chain.includes(target.id)) {
    return `${target.name} hatte die Bitte schon. Beantworte sie selbst oder übergib an „${RECEPTION_NAME}“.`;
  }
  if (!target && (chat.type === 'norv' || chain.length > 0)) {
    return 'Diese Bitte wurde schon weitergereicht. Beantworte sie selbst, so gut du kannst.';
  }
  if (had.length > CHAIN_MAX) {
    return 'Die Bitte wurde schon mehrfach weitergereicht. Beantworte sie selbst, so gut du kannst.';
  }
  return null;
}

interface Request {
  text: string;
  /** Copies of the request's files, which the new agent can read. */
  files: readonly Attachment[];
}

function requestOf(
  engine: Engine,
  to: Chat,
  original: string,
  fromMessage: string | null,
  { reason, context }: HandOffNote,
): Request & Pick<HandOffNote, 'origins'> {
  const source = fromMessage ? engine.store.message(fromMessage) : null;
  if (!source) return { text: original, files: [] };
  const { id, chatId, text } = source;
  const sent = requestFiles(engine, chatId, id, { words: lines(text, reason, context) });
  const files = engine.attachments.copyToChat(to, sent);
  // The colleague reads the request itself. Files of one that was handed over before may have come with other words.
  const isCopy = isHandOffCopy(engine, id);
  const origins = sent.flatMap((file) => {
    const about = isCopy || file.messageId !== id ? aboutFile(engine, file) : '';
    return about ? `${file.name} (${sizeText(file.size)}) ${about}` : [];
  });
  // The agent has to know of files that could not be copied.
  return {
    text: files.length === sent.length ? text : Attachments.shortText({ text, attachments: sent }),
    files,
    origins: origins.join(', '),
  };
}

/** Posts the hand-off's cards in both chats. Returns the copy of the request in the target chat. */
function post(
  engine: Engine,
  { chat, agent }: Source,
  target: Agent | null,
  to: Chat,
  handOff: HandOffNote,
  had: readonly string[],
  { text: request, files }: Request,
  chats: readonly string[],
): Message {
  const { store, attachments } = engine;
  const { from, reason, call } = handOff;
  const card = (direction: HandoffCard['direction'], chatId: string): HandoffCard => ({
    type: 'handoff',
    direction,
    fromAgentId: agent?.id ?? null,
    toAgentId: target?.id ?? null,
    chatId,
    reason,
  });
  const { outgoing, arrivals, copy } = tx(store.db, () => {
    const outgoing = store.addMessage({
      chatId: chat.id,
      author: agent ? 'agent' : 'system',
      agentId: agent?.id,
      card: card('outgoing', to.id),
    });
    const arrivals = [
      store.addMessage({
        chatId: to.id,
        author: 'system',
        text: `${ofAgent(from, 'start')} weitergereicht${call ? ' (aus dem Anruf)' : ''}${reason ? ` — ${reason}` : ''}`,
        card: card('incoming', chat.id),
      }),
    ];
    if (call) {
      const text = `Aus dem Anruf mit ${theAgent(from, 'dative')}: gesprochen und per Spracherkennung übertragen.`;
      arrivals.push(store.addMessage({ chatId: to.id, author: 'system', text }));
    }
    const added = store.addMessage({ chatId: to.id, author: 'human', text: request });
    const { id } = added;
    // Mark the copy before it is emitted: listeners check at once whether the person wrote the message in this chat.
    markCopy(engine, id, chats);
    attachments.bind(files, id);
    addMessage(engine, to, added, { handOff }, target ? had : undefined);
    const copy = store.message(id);
    if (!copy) throw new Error('The copy of the request is missing');
    return { outgoing, arrivals, copy };
  });
  engine.emitMessage(outgoing, true);
  for (const arrival of arrivals) engine.emitMessage(arrival, false);
  engine.emitMessage(copy, true);
  // The colleague may wait on a card there. These words can speak against it, so they come before its decision.
  engine.tasks.endChatWaits(to.id);
  return copy;
}
