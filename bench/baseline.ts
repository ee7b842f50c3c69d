/**
 * The baseline of the benchmarks: a minimal server that does the daemon's work with `node:http`, `ws` and
 * `better-sqlite3` alone. It has no access rules, no records and no checks. It imports none of our code, and reads
 * the tables of a filled data folder.
 */

import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { json } from 'node:stream/consumers';
import Database from 'better-sqlite3';
import { WebSocket, WebSocketServer } from 'ws';

/**
 * With no `NORV_DATA_DIR` the path is just `norv.db`, relative to the working directory.
 */
const db = new Database(join(process.env.NORV_DATA_DIR ?? '', 'norv.db'));
// In WAL mode readers don't block the writer, so other connections to this file can read while a
// message is being stored.
db.pragma('journal_mode = WAL');

const statements = new Map<string, Database.Statement>();

/**
 * Prepares each SQL text once and reuses the statement, so repeated requests don't pay for
 * parsing. Entries stay for the life of the process, so pass values as parameters and never build
 * them into the text.
 */
function sql(text: string): Database.Statement {
  const statement = statements.get(text) ?? db.prepare(text);
  statements.set(text, statement);
  return statement;
}

/** An SQL condition for the chats that the person `@user` may see. */
const SEEN = '(c.user_id = @user OR c.id IN (SELECT chat_id FROM group_people WHERE user_id = @user))';

/**
 * The subquery picks the newest message of each chat by rowid. The LEFT JOIN keeps chats without
 * messages, whose `text`, `author` and `last` are then null. With a null `user` no comparison in
 * the condition is true, so the list is empty.
 */
function chats(user: string | null): unknown[] {
  return sql(
    `SELECT c.id, c.type, c.title, c.agent_id, c.topic, c.created, c.updated, m.text, m.author, m.created AS last
     FROM chats c LEFT JOIN messages m
       ON m.rowid = (SELECT rowid FROM messages WHERE chat_id = c.id ORDER BY created DESC LIMIT 1)
     WHERE ${SEEN} ORDER BY c.updated DESC`,
  ).all({ user });
}

/** The handlers by method and path. */
const ROUTES: Record<string, (query: URLSearchParams, request: IncomingMessage) => unknown> = {
  'GET /api/health': () => ({ ok: true }),

  'GET /state': (query) => {
    const user = query.get('user');
    return {
      agents: sql('SELECT * FROM agents WHERE coalesce(owner_user_id, @user) = @user').all({ user }),
      chats: chats(user),
      tasks: sql(
        `SELECT t.* FROM tasks t CROSS JOIN chats c ON c.id = t.chat_id WHERE ${SEEN} ORDER BY t.updated DESC LIMIT 300`,
      ).all({ user }),
      costs: sql("SELECT sum(eur) FROM costs WHERE created >= date('now', 'start of month')").get(),
    };
  },

  'GET /chats/timed': (query) => {
    // Times the query inside the server, without HTTP or the encoding of the rows. The call is
    // synchronous, so no other request can run between the two clock readings. The first call also
    // includes preparing the statement.
    const begun = performance.now();
    chats(query.get('user'));
    return performance.now() - begun;
  },

  'GET /inbox': (query) =>
    sql(
      `SELECT m.* FROM messages m CROSS JOIN chats c ON c.id = m.chat_id
       WHERE CASE WHEN json_valid(card) THEN json_extract(card, '$.status') END IN ('open', 'new') AND ${SEEN}
       ORDER BY m.created DESC`,
    ).all({ user: query.get('user') }),

  'GET /messages': (query) =>
    sql('SELECT * FROM messages WHERE chat_id = ? ORDER BY created DESC LIMIT 100').all(query.get('chat')),

  'POST /messages': async (query, request) => {
    const { text } = (await json(request)) as { text: string };
    const chatId = query.get('chat');
    // Encodes the event once for all sockets that share the request's authorization header. The
    // sockets are looked up for each event, so one that connects during an answer gets the rest of
    // it.
    const tell = (event: object) => {
      const frame = JSON.stringify(event);
      for (const socket of sockets.get(request.headers.authorization) ?? []) socket.send(frame);
    };
    const message = addMessage(chatId, 'human', text);
    tell({ type: 'message.new', message });
    // Not awaited, so the request gets its response while the answer is still streaming. The human
    // message is already stored and announced at this point, which keeps it ahead of the agent's.
    void answer(message, tell);
    return message;
  },
};

/** The open sockets by token. Any token is accepted, and stands for one person. */
const sockets = new Map<string | undefined, WebSocket[]>();

/**
 * Returns the same object that was stored. `answer` lets its `text` grow in memory and writes it
 * back at the end.
 */
function addMessage(chatId: string | null, author: string, text: string) {
  const message = { id: randomUUID(), chatId, author, text, created: new Date().toISOString() };
  sql(
    'INSERT INTO messages (id, chat_id, author, text, created) VALUES (@id, @chatId, @author, @text, @created)',
  ).run(message);
  return message;
}

/**
 * Stores an empty agent message, streams the deltas, and writes the full text with a single
 * UPDATE. Without `NORV_CLAUDE_BIN` it echoes the order. The group in the pattern keeps the
 * whitespace, so "a b" gives "a", " " and "b", which join to the same text again.
 */
async function answer({ chatId, text }: ReturnType<typeof addMessage>, tell: (event: object) => void) {
  const message = addMessage(chatId, 'agent', '');
  tell({ type: 'message.new', message });
  const claude = process.env.NORV_CLAUDE_BIN;
  for await (const delta of claude ? wordsOf(claude, text) : text.split(/(\s)/)) {
    // `at` is the length before this delta, so send first and append afterwards. The deltas "a", "
    // " and "b" go out with 0, 1 and 2, which lets a listener notice a gap.
    tell({ type: 'message.delta', messageId: message.id, chatId, delta, at: message.text.length });
    message.text += delta;
  }
  sql('UPDATE messages SET text = @text WHERE id = @id').run(message);
  tell({ type: 'message.updated', message: { ...message, status: 'done' } });
}

/**
 * Starts one process per answer. Closing its input tells it that no more orders follow, and the
 * loop ends when its output closes.
 */
async function* wordsOf(claude: string, order: string): AsyncIterable<string> {
  const { stdin, stdout } = spawn(claude);
  stdin.end(order);
  for await (const line of createInterface({ input: stdout })) {
    const { event } = JSON.parse(line);
    // Lines without an `event`, such as the closing result, carry no text and are skipped.
    if (event) yield event.delta.text;
  }
}

const server = createServer(async (request, response) => {
  const { pathname, searchParams } = new URL(request.url ?? '', 'http://baseline');
  const route = ROUTES[`${request.method} ${pathname}`];
  // An unknown route gives the body `null` with status 404. `JSON.stringify(undefined)` would not
  // be a string, hence the fallback.
  const body = JSON.stringify((await route?.(searchParams, request)) ?? null);
  response.writeHead(route ? 200 : 404, { 'content-type': 'application/json' }).end(body);
});
new WebSocketServer({ server }).on('connection', (socket, { headers: { authorization } }) => {
  // The key is the header of the upgrade request, so it must equal the one sent with `POST
  // /messages` for events to arrive.
  sockets.set(authorization, [...(sockets.get(authorization) ?? []), socket]);
  socket.on('message', (data: Buffer, isBinary) => {
    // Binary frames are ignored. A text frame that contains `speech-end` starts the answer,
    // without parsing the frame.
    if (!isBinary && data.toString().includes('speech-end')) void answerCall(socket);
  });
});

/** One model process and one connection to the recognition serve all calls. */
const line = lazily(async () => {
  const { stdin, stdout } = spawn(process.env.NORV_CLAUDE_BIN ?? '');
  const answers = createInterface({ input: stdout })[Symbol.asyncIterator]();
  const recognition = new WebSocket(`${process.env.NORV_OPENAI_URL?.replace('http', 'ws')}/realtime`);
  // Sending on a socket that is still connecting throws, so callers get it only once it is open.
  await once(recognition, 'open');
  return { stdin, answers, recognition };
});

/** The three hops of a call: speech to words, words to an answer, and the answer to sound. */
async function answerCall(socket: WebSocket): Promise<void> {
  const { stdin, answers, recognition } = await line();
  recognition.send(JSON.stringify({ type: 'input_audio_buffer.append', audio: 'AAAA' }));
  recognition.send(JSON.stringify({ type: 'input_audio_buffer.commit' }));
  // The listener is added in the same turn of the event loop as the sends, so no reply can slip
  // past it.
  const words = await new Promise<string>((resolve) => {
    const hear = (data: Buffer) => {
      const { transcript } = JSON.parse(data.toString());
      if (transcript === undefined) return;
      // The connection outlives the call, so a listener left behind would stay on it for good.
      recognition.off('message', hear);
      resolve(transcript);
    };
    recognition.on('message', hear);
  });
  // The input stays open for the next call, so the line break marks the end of the order.
  stdin.write(`${JSON.stringify({ text: words })}\n`);
  const { event } = JSON.parse((await answers.next()).value);
  // Takes the result line that follows the answer. Left unread, it would be taken for the answer
  // of the next call.
  await answers.next();
  const speech = await fetch(`${process.env.NORV_OPENAI_URL}/audio/speech`, {
    method: 'POST',
    body: JSON.stringify({ input: event.delta.text }),
  });
  // Passes each piece on as it arrives, so the first sound doesn't wait for the last.
  for await (const sound of speech.body ?? []) socket.send(sound);
}

/**
 * Keeps the promise and not its result, so callers that arrive during the start share it instead
 * of starting a second one.
 */
function lazily<T>(make: () => Promise<T>): () => Promise<T> {
  let made: Promise<T> | undefined;
  return () => {
    made ??= make();
    return made;
  };
}

server.listen(Number(process.env.NORV_PORT), '127.0.0.1');
