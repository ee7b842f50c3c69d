import { fields } from '@norv/shared/json';
import { MESSAGE_MAX } from '@norv/shared/limits';
import { noticeMarker } from '@norv/shared/messages/seen';
import type { Message } from '@norv/shared/records/message';
import { CEO_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { newCeoChat, updateCeoChat } from '#engine/chats/ceo-chats.ts';
import { deleteChat } from '#engine/chats/delete-chat.ts';
import { stopChat } from '#engine/chats/intake.ts';
import { endingWithChats, lossesFor, NOTHING } from '#engine/chats/losses.ts';
import type { Engine } from '#engine/index.ts';
import { markSeen } from '#services/people/seen.ts';
import { emitTyping } from '#services/rounds/members.ts';
import { roundFromDirect } from '#services/rounds/setup.ts';
import { roundOwnerOnly } from '../access/index.ts';
import { field, text } from '../body.ts';
import { LargeJson } from '../large-json.ts';
import type { Route } from '../router.ts';
import { wishAge } from '../wishes.ts';

/** The maximum number of messages in one answer. */
const PAGE_MAX = 500;

/** Chats and their messages, and the conversations with the CEO. */
export function register(route: Route, engine: Engine): void {
  registerConversations(route, engine);

  route('GET', '/api/chats/:id/messages', ({ params, query }) => {
    // Fifty long messages can have a hundred million characters, so serialise the answer in slices.
    return LargeJson.from(messagePage(engine, params.id, Number(query.get('last')), query.get('before')));
  });

  route('POST', '/api/chats/:id/messages', ({ params, body, user }) => {
    const ageMs = wishAge(body);
    return engine.sendMessage(params.id, text(body, 'text', MESSAGE_MAX), field(body, 'attachments'), {
      threadId: field(body, 'threadId'),
      messageId: field(body, 'messageId'),
      deciding: field(body, 'deciding'),
      userId: user,
      ageMs,
      // The phone app doesn't report what its person looks at, but a person who writes has read the chat's notices.
      alsoStore: ({ created }) => {
        const written = new Date(Date.parse(created) - ageMs).toISOString();
        markSeen(engine, user, { [noticeMarker(params.id)]: written });
      },
    });
  });

  route('POST', '/api/seen', ({ body, user }) => {
    markSeen(engine, user, field(body, 'seen'));
    return { ok: true };
  });

  route('POST', '/api/chats/:id/typing', ({ params, body, user }) =>
    emitTyping(engine, params.id, user, field(body, 'on') !== false),
  );

  route('POST', '/api/chats/:id/round', ({ params, body, user }) =>
    roundFromDirect(engine, params.id, field(body, 'agentId'), user),
  );

  route('POST', '/api/chats/:id/stop', ({ params, body }) => ({
    stopped: stopChat(engine, params.id, wishAge(body)),
  }));
}

/** Deleting and changing a chat, and the conversations with the CEO. */
function registerConversations(route: Route, engine: Engine): void {
  const { store } = engine;

  route('DELETE', '/api/chats/:id', ({ params, user }) => {
    roundOwnerOnly(engine, params.id, user);
    if (store.chat(params.id)?.purpose === 'dm') {
      throw new HttpError(400, 'Direktnachrichten lassen sich noch nicht löschen.');
    }
    return deleteChat(engine, params.id, user);
  });

  route('GET', '/api/chats/:id/losses', ({ params, user }) =>
    lossesFor(engine, { ends: endingWithChats(engine, [params.id]), pauses: NOTHING }, user),
  );

  route('PATCH', '/api/chats/:id', ({ params, body }) => updateCeoChat(engine, params.id, fields(body)));

  route('POST', '/api/ceo/chats', ({ user }) => newCeoChat(engine, user));

  route('GET', '/api/ceo/chats/search', ({ query, user }) =>
    store.searchNorvChats(CEO_ID, user, query.get('q') ?? ''),
  );
}

/**
 * The newest messages, or those before one of them; without a valid number the beginning of the chat. The store has
 * the text of an answer that is being written only up to some moment ago. It is read together with its live text, so
 * that the pieces sent from now on follow exactly.
 */
function messagePage(engine: Engine, chatId: string, last: number, before: string | null): Message[] {
  const { store } = engine;
  const page =
    Number.isInteger(last) && last > 0
      ? store.messages(chatId, Math.min(last, PAGE_MAX), true, before)
      : store.messages(chatId, PAGE_MAX);
  return page.map((message) => {
    const live = message.status === 'streaming' ? engine.liveTexts.get(message.id) : undefined;
    if (!live) return store.withAddressees(message);
    return { ...message, text: live.shownText, ...(live.activity && { activity: live.activity }) };
  });
}
