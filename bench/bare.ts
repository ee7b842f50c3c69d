/**
 * The floor of this stack: the daemon's work with `node:http`, `ws` and `better-sqlite3` and nothing else. No access
 * rules, no records, no checks. It imports nothing of ours, and reads the tables of a filled data folder.
 */

import { createServer, type IncomingMessage } from 'node:http';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { WebSocketServer } from 'ws';

const db = new Database(join(process.env.NORV_DATA_DIR ?? '', 'norv.db'));
db.pragma('journal_mode = WAL');

const statements = new Map<string, Database.Statement>();

function sql(text: string): Database.Statement {
  const statement = statements.get(text) ?? db.prepare(text);
  statements.set(text, statement);
  return statement;
}

/** By method and path. */
const ROUTES: Record<string, (query: URLSearchParams, request: IncomingMessage) => unknown> = {
  'GET /api/health': () => ({ ok: true }),

  'GET /messages': (query) =>
    sql('SELECT * FROM messages WHERE chat_id = ? ORDER BY created DESC LIMIT 100').all(query.get('chat')),
};

const server = createServer(async (request, response) => {
  const { pathname, searchParams } = new URL(request.url ?? '', 'http://bare');
  const route = ROUTES[`${request.method} ${pathname}`];
  const body = JSON.stringify((await route?.(searchParams, request)) ?? null);
  response.writeHead(route ? 200 : 404, { 'content-type': 'application/json' }).end(body);
});
new WebSocketServer({ server });
server.listen(Number(process.env.NORV_PORT), '127.0.0.1');
