import { fields, parseJson, textOf } from '@norv/shared/json';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { WaitingTurn } from '#db/store/waiting-turns.ts';
import { lines } from '#prompts/text.ts';
import { NORV_LIMIT_REASON } from '#services/budget/texts.ts';
import { Attachments } from '#services/files/attachments/index.ts';
import { requestFiles } from '#services/files/attachments/meant-files.ts';
import { oneLineShort } from '#services/text.ts';
import { agentPrompt, type HandOffNote, receptionPrompt } from '../../chats/hand-off-prompt.ts';
import type { Engine } from '../../index.ts';
import { hasRead } from '../../turn/unanswered.ts';
import { isPlaceGone } from '../obstacles.ts';
import type { CauseActions } from '../rules.ts';
import { type Start, startInQueue } from '../start.ts';

/** How to answer a message. */
export interface MessageOrder {
  /** The live artifact that the message is about. */
  artifactId?: string | undefined;
  /** Set if a colleague or the reception handed the request over. */
  handOff?: HandOffNote | undefined;
}

/** Queues the answer to a person's message. Call in the transaction that stores it. */
export function addMessage(
  { waiting }: Pick<Engine, 'waiting'>,
  { id: chatId, agentId }: Chat,
  { id: ref, created }: Message,
  order: MessageOrder,
  chain?: readonly string[],
): void {
  const hasOrder = order.artifactId !== undefined || order.handOff !== undefined;
  const text = hasOrder ? JSON.stringify(order) : null;
  waiting.add({ cause: 'message', ref, agentId, chatId, text, chain, created });
}

/** The beginning of the message that the chat's agent will answer next. Null if none waits. */
export function nextMessageText(engine: Engine, chatId: string): string | null {
  const { store, waiting, starting } = engine;
  const running = starting.get(chatId)?.messageId;
  const next = waiting.of({ cause: 'message', chatId }).find(({ ref }) => ref !== running);
  const asked = next && store.message(next.ref);
  return asked ? oneLineShort(store.mask(Attachments.shortText(asked), engine.maskUserFor(chatId))) : null;
}

export const message: CauseActions = {
  // Messages to the reception do not wait for the cost limit, because nothing records which ones it has read.
  obstacle: (engine, { agentId }) =>
    agentId !== null && engine.norvRemaining() <= 0 ? NORV_LIMIT_REASON : null,

  isGone: (engine, entry) => isPlaceGone(engine, entry) || (entry.reason !== null && hasRead(engine, entry)),

  start(engine, { chatId }, start) {
    startInQueue(engine, chatId, start, async (entries) => {
      // The turn answers the newest message. Its prompt contains the earlier messages as unanswered ones.
      const entry = entries.at(-1) ?? entries[0];
      const chat = engine.store.chat(chatId);
      const asked = engine.store.message(entry.ref);
      if (chat && asked) await answer(engine, chat, asked, entry, start);
    });
  },

  over({ waiting }, entries, { kind }) {
    const [first] = entries;
    if (!first || (kind !== 'old' && kind !== 'crashed')) return null;
    const othersFollow = waiting
      .of({ cause: 'message', chatId: first.chatId })
      .some(({ nr }) => nr > first.nr);
    const isLimit = kind === 'old' && first.reason !== null;
    return unansweredText(
      entries.length,
      othersFollow,
      isLimit ? 'die Kostengrenze erreicht war' : 'norvd nicht lief',
    );
  },
};

function answer(
  engine: Engine,
  chat: Chat,
  { id: messageId, text, attachments = [], created }: Message,
  entry: WaitingTurn,
  { onAnswerOpened, onRead, onEnd }: Start,
): Promise<unknown> {
  const { artifactId, handOff } = readOrder(entry.text);
  const { chain, answerId } = entry;
  if (chat.type === 'norv' && !chat.agentId) {
    const files = requestFiles(engine, chat.id, messageId);
    const request = handOff ? receptionPrompt(handOff, text) : text;
    const origin = handOff ? { forwarded: true } : { messageId };
    const responseId = answerId ?? undefined;
    return engine.runConcierge(chat, request, { ...origin, attachments: files, responseId, onAnswerOpened });
  }
  return engine.runAgent(chat, handOff ? agentPrompt(handOff, text) : text, {
    searchText: lines(text, handOff?.context),
    attachments,
    artifactId,
    ...(chain && { chain: [...chain] }),
    // The run's record tells by this time which message it has answered, also after a restart with several waiting.
    queuedAt: Date.parse(created),
    messageId,
    ...(answerId && { retry: { count: 0, responseId: answerId } }),
    ...{ onAnswerOpened, onRead, onEnd },
  });
}

function unansweredText(count: number, othersFollow: boolean, why: string): string {
  const which = othersFollow ? 'frühere' : 'letzte';
  return count === 1
    ? `Auf deine ${which} Nachricht kam keine Antwort, weil ${why}. Gilt sie noch, schreib sie noch einmal.`
    : `Auf deine ${which}n ${count} Nachrichten kam keine Antwort, weil ${why}. Gilt etwas davon noch, schreib es noch einmal.`;
}

function readOrder(text: string | null): MessageOrder {
  const { artifactId, handOff } = fields(parseJson(text));
  const note = fields(handOff);
  return {
    artifactId: textOf(artifactId) || undefined,
    ...(handOff !== undefined && {
      handOff: {
        from: textOf(note.from),
        reason: textOf(note.reason),
        context: textOf(note.context),
        call: note.call === true,
        written: textOf(note.written) || undefined,
        origins: textOf(note.origins) || undefined,
      },
    }),
  };
}
