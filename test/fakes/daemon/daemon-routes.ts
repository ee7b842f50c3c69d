/*
 * Defines the default answers that `startFakeDaemon` registers through `daemon.on`; a handler that
 * a test registers later for the same route takes precedence. Changes to chats and messages go
 * through `daemon.emit`, which updates the state and informs the pages. Attachments skip the
 * events: an upload lies in `state.files` until `sendMessage` marks it with a message id.
 */
import type { Attachment, Message } from '../../../shared/src/records/message.ts';
import { CEO_ID, OWNER_ID } from '../../../shared/src/team/people.ts';
import { aChat, aMessage, anAttachment, newId } from '../records.ts';
import type { FakeDaemon, FakeRequest, Handler } from './daemon.ts';
import { Refusal } from './daemon-answers.ts';
import { harnessRoutes } from './daemon-harness.ts';
import { findMessage } from './daemon-memory.ts';

/**
 * The routes that every page needs, over the fake's state. Tests replace what they want to play differently.
 */
export const defaultRoutes: Record<string, Handler> = {
  ...harnessRoutes,
  'GET /api/health': () => ({ ok: true, version: '0.39.0', runtime: { name: 'mock', ready: true } }),
  'GET /api/version': () => ({ version: '0.39.0', api: 3, mode: 'local', visibility: 'open' }),
  'GET /api/devices/me': () => ({ access: 'local', device: null, route: 'direct' }),
  'GET /api/state': (_, { state }) => state.app,
  'GET /api/needs-you': (_, { state }) => state.needsYou,
  'GET /api/people': (_, { state }) => (state.app.users ?? []).map(({ id, name }) => ({ id, name })),
  'GET /api/live-artifacts': () => [],
  'GET /api/missions': () => [],
  'GET /api/artifacts': () => [],
  'GET /api/update': () => ({}),
  'GET /api/agents/:id/screens': () => [],

  'GET /api/chats/:id/messages': messagePage,
  'POST /api/chats/:id/messages': sendMessage,
  'POST /api/chats/:id/attachments': receiveFile,
  'DELETE /api/attachments/:id': ({ params: { id = '' } }, { state }) => {
    delete state.files[id];
    return { ok: true };
  },
  'POST /api/messages/:id/approve': approve,
  'POST /api/ceo/chats': (_, daemon) => {
    // Each call makes a new chat. The event adds it to the state, so messages can be sent to it at
    // once.
    const chat = aChat({ type: 'norv', title: 'CEO', agentId: CEO_ID, pinned: false, archived: null });
    daemon.emit({ type: 'chat.updated', chat });
    return chat;
  },
};

/**
 * `before` is exclusive: with 8 messages, `last=2` and `before` at index 5, the page holds the
 * indexes 3 and 4. Without `before` it ends with the newest message.
 */
function messagePage({ params: { id = '' }, query }: FakeRequest, daemon: FakeDaemon): Message[] {
  chatOf(daemon, id);
  const all = daemon.state.messages[id] ?? [];
  // At most 500 messages go out. Without a usable `last` they are taken from the oldest end.
  const last = Math.min(500, Number(query.get('last')));
  if (!last) return all.slice(0, 500);
  const before = query.get('before');
  const end = before ? all.findIndex((message) => message.id === before) : all.length;
  // An unknown `before` has the index -1, which the limit turns into an empty page rather than a
  // count from the end.
  return all.slice(Math.max(0, end - last), Math.max(0, end));
}

interface SentMessage {
  text?: string;
  threadId?: string;
  attachments?: string[];
  messageId?: string;
}

export function sendMessage({ params, body }: FakeRequest, daemon: FakeDaemon): Message {
  const chat = chatOf(daemon, params.id);
  const {
    text = '',
    threadId,
    attachments = [],
    messageId: id = newId('msg'),
  } = fieldsOf(body) as SentMessage;
  // A client that repeats a request with the same `messageId` gets the first message back, with no
  // second event. This must come before the checks below, because the attachments are already
  // marked by then and would be refused with 409.
  const earlier = daemon.state.messages[chat.id]?.find((message) => message.id === id);
  if (earlier) return earlier;
  if (!text.trim() && attachments.length === 0) throw new Refusal(400, 'Leere Nachricht');
  // Only checks and collects. The marks follow once every attachment has passed, so a refused
  // message leaves no file marked.
  const files = attachments.map((one) => {
    const attachment = daemon.state.files[one]?.attachment;
    if (!attachment) throw new Refusal(400, 'Unbekannter Anhang');
    if (attachment.messageId) throw new Refusal(409, `„${attachment.name}“ wurde schon verschickt`);
    return attachment;
  });
  for (const file of files) file.messageId = id;
  const message = aMessage({
    id,
    chatId: chat.id,
    author: 'human',
    userId: daemon.state.app.me?.userId ?? OWNER_ID,
    text,
    ...(threadId && { threadId }),
    ...(files.length > 0 && { attachments: files }),
  });
  daemon.emit({ type: 'message.new', message });
  // `message.new` has just given the stored chat its `lastMessage` and `updated`, which this
  // second event brings to the pages.
  daemon.emit({ type: 'chat.updated', chat: chatOf(daemon, chat.id) });
  return message;
}

export function receiveFile({ params, headers, body }: FakeRequest, { state }: FakeDaemon): Attachment {
  // Anything but bytes counts as an empty upload and gets the 400.
  const bytes = body instanceof Uint8Array ? body : new Uint8Array();
  if (bytes.length === 0) throw new Refusal(400, 'Leere Datei');
  const mime = headers['content-type'] ?? 'application/octet-stream';
  const attachment = anAttachment({
    chatId: params.id ?? '',
    name: decodeURIComponent(String(headers['x-filename'] ?? '')),
    mime,
    size: bytes.length,
    kind: mime.startsWith('image/') ? 'image' : 'file',
  });
  // The stored record and the answer are the same object, and the mark that `sendMessage` sets
  // later lands on it.
  state.files[attachment.id] = { attachment, bytes };
  return attachment;
}

/**
 * Takes `approval` cards only; an unknown message and any other card get the same 404. The update
 * removes the message from `needsYou`, because `approved` is no longer an open status.
 */
function approve({ params }: FakeRequest, daemon: FakeDaemon): Message {
  const message = findMessage(daemon.state, params.id ?? '');
  if (message?.card?.type !== 'approval') throw new Refusal(404, 'Keine Freigabe gefunden');
  const updated: Message = { ...message, card: { ...message.card, status: 'approved' } };
  daemon.emit({ type: 'message.updated', message: updated });
  return updated;
}

/**
 * Hands out the stored chat itself, so a change to the result would alter the state without an
 * event.
 */
function chatOf({ state }: FakeDaemon, id: string | undefined) {
  const chat = state.app.chats.find((one) => one.id === id);
  if (!chat) throw new Refusal(404, 'Chat nicht gefunden');
  return chat;
}

/**
 * Turns a missing or non-object body into an object without fields, so the defaults in
 * `sendMessage` apply.
 */
function fieldsOf(body: unknown): Record<string, unknown> {
  return typeof body === 'object' && body !== null ? { ...body } : {};
}
