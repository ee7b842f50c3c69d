/*
 * Defines the table of default answers for chats, messages, attachments, tasks and cards, with the
 * round and harness routes spread in first, so that an equal key further down would replace
 * theirs. Reading routes answer straight from `daemon.state`. Routes that change chats or messages
 * build the new record, emit it as an event and return it. Uploads are different: they are written
 * to `state.files` without an event, and `sendMessage` later ties them to a message.
 */
import { OWNER_ID } from '../../shared/src/people.ts';
import type { Card } from '../../shared/src/records/cards.ts';
import type { Attachment, Message } from '../../shared/src/records/message.ts';
import type { FakeDaemon, FakeRequest, Handler } from './daemon.ts';
import { FakeFile, Refusal } from './daemon-answers.ts';
import { harnessRoutes } from './daemon-harness.ts';
import { findMessage } from './daemon-memory.ts';
import { roundRoutes } from './daemon-rounds.ts';
import { aChat, aMessage, anAttachment, newId } from './records.ts';

/**
 * The routes that every page needs, over the fake's state. Tests replace what they want to play differently.
 */
export const defaultRoutes: Record<string, Handler> = {
  ...roundRoutes,
  ...harnessRoutes,
  'GET /api/health': () => ({ ok: true, version: '0.39.0', runtime: { name: 'mock', ready: true } }),
  'GET /api/version': () => ({ version: '0.39.0', api: 3, mode: 'local', visibility: 'open' }),
  'GET /api/devices/me': () => ({ access: 'local', device: null, route: 'direct' }),
  'GET /api/state': (_, { state }) => state.app,
  'GET /api/needs-you': (_, { state }) => state.needsYou,
  'GET /api/people': (_, { state }) => (state.app.users ?? []).map(({ id, name }) => ({ id, name })),
  'GET /api/live-artifacts': (_, { state }) => state.liveArtifacts,
  'GET /api/missions': () => [],
  'GET /api/artifacts': () => [],
  'GET /api/update': () => ({}),

  'GET /api/chats/:id/messages': messagePage,
  'POST /api/chats/:id/messages': sendMessage,
  'POST /api/chats/:id/typing': () => ({ ok: true }),
  'POST /api/chats/:id/stop': () => ({ stopped: false }),
  'PATCH /api/chats/:id': ({ params, body }, daemon) => {
    // The lookup comes first, so an unknown chat is refused without an event. Fields of the body
    // then replace those of the chat unchecked, and fields that aren't sent keep their value.
    const chat = { ...chatOf(daemon, params.id), ...fieldsOf(body) };
    daemon.emit({ type: 'chat.updated', chat });
    return chat;
  },
  'DELETE /api/chats/:id': ({ params }, daemon) => {
    const chat = chatOf(daemon, params.id);
    daemon.emit({ type: 'chat.removed', chatId: chat.id, replacement: null });
    return { ok: true, replacement: null };
  },
  'POST /api/chats/:id/attachments': receiveFile,
  'GET /api/attachments/:id': ({ params: { id = '' } }, { state }) => {
    const file = state.files[id];
    if (!file) throw new Refusal(404, 'Anhang nicht gefunden');
    return new FakeFile(file.bytes, file.attachment.mime);
  },
  'DELETE /api/attachments/:id': ({ params: { id = '' } }, { state }) => {
    // Deleting an id that isn't there does nothing, so a repeated request also gets `ok`.
    delete state.files[id];
    return { ok: true };
  },
  'POST /api/messages/:id/reactions': react,
  'POST /api/ceo/chats': (_, daemon) => {
    // The chat can only be opened while the state has an agent with this id. A test that leaves
    // the agent out gets the 409.
    const ceo = daemon.state.app.agents.find(({ id }) => id === 'agt_ceo');
    if (!ceo) throw new Refusal(409, 'Der CEO ist archiviert — der Norvd-Chat läuft über den Empfang.');
    const chat = aChat({ type: 'norv', title: ceo.name, agentId: ceo.id, pinned: false, archived: null });
    daemon.emit({ type: 'chat.updated', chat });
    return chat;
  },

  'GET /api/ceo/chats/search': ({ query }, { state }) => {
    // Both sides are put in lower case, so `HALLO` finds `Hallo zusammen`.
    const text = (query.get('q') ?? '').toLowerCase();
    // Hits come chat by chat, not sorted by time across chats.
    const found = Object.values(state.messages)
      .flat()
      .filter((message) => message.text.toLowerCase().includes(text));
    return found.map(({ chatId, text: snippet, created }) => ({ chatId, snippet, created }));
  },

  'GET /api/tasks/:id': ({ params: { id = '' } }, { state }) => {
    const task = state.app.tasks.find((one) => one.id === id);
    if (!task) throw new Refusal(404, 'Auftrag nicht gefunden');
    // Messages of a task may lie in several chats, so all are searched. One belongs to the task
    // through its own `taskId` or through that of its card; the `in` check is there because not
    // every card has such a field.
    const messages = Object.values(state.messages).flat();
    return {
      task,
      messages: messages.filter(
        ({ taskId, card }) => taskId === id || (card && 'taskId' in card && card.taskId === id),
      ),
      steps: state.steps[id] ?? [],
    };
  },
  'GET /api/tasks/:id/screens': ({ params: { id = '' } }, { state }) => state.screens[id] ?? [],
  'GET /api/agents/:id/screens': ({ params: { id = '' } }, { state }) => state.screens[id] ?? [],

  ...Object.fromEntries(
    ['approve', 'reject', 'answer', 'seen', 'dismiss', 'trust', 'setting', 'project', 'round', 'routine']
      .concat('skills', 'plan', 'mission', 'app-request', 'voices', 'lesson/undo', 'sign-in/dismiss')
      .map((decision) => [`POST /api/messages/:id/${decision}`, decideCard]),
  ),
};

/**
 * Pages backwards through a chat: `last` says how many messages, `before` names the message in
 * front of which the page ends. With 10 messages, `last=3` and `before` at index 6, the answer
 * holds the indexes 3 to 5.
 */
function messagePage({ params: { id = '' }, query }: FakeRequest, daemon: FakeDaemon): Message[] {
  chatOf(daemon, id);
  const all = daemon.state.messages[id] ?? [];
  // A missing `last` gives 0 and an unreadable one NaN. Both lead to the next line, which returns
  // the first 500 messages of the list.
  const last = Math.min(500, Number(query.get('last')));
  if (!last) return all.slice(0, 500);
  const before = query.get('before');
  const end = before ? all.findIndex((message) => message.id === before) : all.length;
  // The limits at 0 keep `slice` from counting from the end. With `end` 6 and `last` 20 the page
  // starts at 0 instead of -14, and an unknown `before`, whose index is -1, gives an empty page.
  return all.slice(Math.max(0, end - last), Math.max(0, end));
}

interface SentMessage {
  text?: string;
  threadId?: string;
  attachments?: string[];
}

function sendMessage({ params, body }: FakeRequest, daemon: FakeDaemon): Message {
  const chat = chatOf(daemon, params.id);
  const { text = '', threadId, attachments = [] } = fieldsOf(body) as SentMessage;
  // Text of nothing but spaces counts as empty, but is accepted together with an attachment.
  if (!text.trim() && attachments.length === 0) throw new Refusal(400, 'Leere Nachricht');
  const id = newId('msg');
  // All attachments are checked before the first one is marked below. A refusal for the second
  // file therefore leaves the first one free to be sent.
  const files = attachments.map((one) => {
    const attachment = daemon.state.files[one]?.attachment;
    if (!attachment) throw new Refusal(400, 'Unbekannter Anhang');
    if (attachment.messageId) throw new Refusal(409, `„${attachment.name}“ wurde schon verschickt`);
    return attachment;
  });
  // This changes the record in `state.files` itself, so the same attachment is refused with 409 in
  // a later message.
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
  // The chat is looked up again so that the second event includes what the first one may have
  // changed in it.
  daemon.emit({ type: 'chat.updated', chat: chatOf(daemon, chat.id) });
  return message;
}

/**
 * 26,214,400 bytes, which are the 25600 KB of the refusal. A file of exactly this size still
 * passes.
 */
const MAX_BYTES = 25 * 1024 * 1024;

/** Speech isn't turned into text: a test that needs a transcript answers the upload itself. */
function receiveFile({ params, headers, body }: FakeRequest, { state }: FakeDaemon): Attachment {
  // A body that isn't bytes, such as parsed JSON, counts as an empty file and is refused below.
  const bytes = body instanceof Uint8Array ? body : new Uint8Array();
  if (bytes.length > MAX_BYTES) throw new Refusal(413, 'Zu groß (max. 25600 KB)');
  if (bytes.length === 0) throw new Refusal(400, 'Leere Datei');
  const mime = headers['content-type'] ?? 'application/octet-stream';
  // The header decides before the MIME type does: with it an upload is `voice`, without it
  // `image/png` becomes `image` and `audio/webm` a plain `file`.
  const voice = headers['x-voice-memo'] === '1';
  const attachment = anAttachment({
    chatId: params.id ?? '',
    name: decodeURIComponent(String(headers['x-filename'] ?? '')) || 'sprachmemo.webm',
    mime,
    size: bytes.length,
    kind: voice ? 'voice' : mime.startsWith('image/') ? 'image' : 'file',
    durationMs: voice ? Number(headers['x-duration-ms']) : null,
    transcriptStatus: voice ? 'missing' : null,
  });
  state.files[attachment.id] = { attachment, bytes };
  return attachment;
}

/**
 * Switches one's own reaction on or off. If `a` has reacted and `b` sends the same emoji, the list
 * becomes `a, b`; sending it once more leads back to `a`. When the last person withdraws, the
 * emoji stays with an empty list.
 */
function react({ params, body }: FakeRequest, daemon: FakeDaemon): Message {
  const message = findMessage(daemon.state, params.id ?? '');
  if (!message) throw new Refusal(404, 'Nachricht nicht gefunden');
  const emoji = String(fieldsOf(body).emoji);
  const me = daemon.state.app.me?.userId ?? OWNER_ID;
  const people = message.reactions?.[emoji] ?? [];
  const now = people.includes(me) ? people.filter((one) => one !== me) : [...people, me];
  const updated = { ...message, reactions: { ...message.reactions, [emoji]: now } };
  daemon.emit({ type: 'message.updated', message: updated });
  return updated;
}

/** The status of a card after it was accepted, where that isn't "applied". */
const AGREED: Partial<Record<Card['type'], string>> = {
  approval: 'approved',
  question: 'answered',
  result: 'seen',
  'round-result': 'seen',
  'trust-suggestion': 'accepted',
  'project-proposal': 'created',
  'round-proposal': 'created',
  'mission-check': 'continued',
  'app-request': 'done',
  'voices-proposal': 'done',
  lesson: 'undone',
};

/**
 * The status of a card after it was declined, where that isn't "rejected".
 */
const DECLINED: Partial<Record<Card['type'], string>> = {
  'agent-proposal': 'dismissed',
  'team-proposal': 'dismissed',
  'trust-suggestion': 'dismissed',
  'sign-in': 'dismissed',
  'voices-proposal': 'dismissed',
};

/**
 * Serves all decision routes, because they differ only in the status that the card ends with. An
 * `approval` becomes `approved` through `/approve` and `rejected` through `/reject`, while a
 * `sign-in` becomes `dismissed` through `/sign-in/dismiss`.
 */
function decideCard({ path, params, body }: FakeRequest, daemon: FakeDaemon): Message {
  const message = findMessage(daemon.state, params.id ?? '');
  const card = message?.card;
  if (!message || !card) throw new Refusal(404, 'Nicht gefunden');
  // A card can be decided once: the new status is none of these three, so a second decision gets
  // the 409. Cards without a status are refused in the same way.
  if (!('status' in card) || !['open', 'new', 'active'].includes(card.status)) {
    throw new Refusal(409, 'Das wurde schon entschieden.');
  }
  const fields = fieldsOf(body);
  // A refusal can stand in the path or in the body, since routes such as `/plan` take both
  // decisions.
  const declined =
    /\/(reject|dismiss)$/.test(path) || fields.decision === 'reject' || fields.decision === 'dismiss';
  const status = declined ? (DECLINED[card.type] ?? 'rejected') : (AGREED[card.type] ?? 'applied');
  const { answer } = fields;
  // Of the body only `answer` reaches the card, and an `answer` of null counts as sent. `status`
  // comes last so that it replaces the old one.
  const decided = { ...card, ...(answer !== undefined && { answer }), status } as Card;
  const updated = { ...message, card: decided };
  daemon.emit({ type: 'message.updated', message: updated });
  return updated;
}

/**
 * Returns the stored chat, not a copy, so callers spread it before they change a field.
 */
function chatOf({ state }: FakeDaemon, id: string | undefined) {
  const chat = state.app.chats.find((one) => one.id === id);
  if (!chat) throw new Refusal(404, 'Chat nicht gefunden');
  return chat;
}

/**
 * Lets handlers read fields without checking the body first: a missing body, null or a plain
 * string gives an object without fields.
 */
function fieldsOf(body: unknown): Record<string, unknown> {
  return typeof body === 'object' && body !== null ? { ...body } : {};
}
