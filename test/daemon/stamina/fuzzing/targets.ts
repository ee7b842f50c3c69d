/**
 * Lists every address of the daemon, with valid requests for many of them.
 *
 * Keep in mind:
 * - The tests run in a network namespace with only loopback, and fail when a request blocks the event loop for
 *   a second or leaves a file open.
 * - A route's fields are found in its source. Each route that reads a body needs a valid sample in `samples.ts` or
 *   `service-samples.ts`, and each message type of calls, nodes and the relay one in `messages.ts`.
 */

import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Random } from '../run-options.ts';
import { SAMPLES } from './samples.ts';

export interface Target {
  method: string;
  /** The path pattern. `:id` stands for a record of the kind that is named before it, and `*` for any path. */
  path: string;
  /** The name in reports. */
  name: string;
  /** A body that would be accepted. Such a target gets more requests, and has to accept some of them. */
  sample?: Sample;
  /** The fields that its handler reads by name. */
  fields?: string[];
  /** Puts the body into the message that carries it. */
  envelope?(json: string): string;
  headers?: Record<string, string>;
  socket?: boolean;
  /** Whether the handler waits for git or another child process. Such a target gets fewer requests. */
  slow?: boolean;
}

export type Sample = (context: SampleContext) => unknown;

/** The random choices that a sample may use, and the records of the person who sends it. */
export interface SampleContext {
  random: Random;
  /** A text that marks content which only the sender may read afterwards. */
  secret: string;
  /** A name that is not used yet. */
  name: string;
  /** Returns the id of one of the sender's own records. */
  ownId(kind: string): string;
  /** Creates an invitation, and returns its secret. */
  invitation(): Promise<string>;
  /** Sends a request on which the sample builds, and returns the body of the answer. */
  request<T extends object>(method: string, path: string, body?: unknown): Promise<Partial<T>>;
}

/**
 * Returns all targets. The routes come from the router, so new ones are included. A line in `SAMPLES` adds a valid
 * body, which gets requests further into the handler.
 */
export async function allTargets(): Promise<Target[]> {
  // Loaded on demand: the whole server takes seconds to import, and the run outside the namespace never needs it.
  const { registeredRoutes } = await import('../../../../server/src/http/server.ts');
  const { startWithPeople } = await import('../../../fakes/people.ts');
  const routes = registeredRoutes((await startWithPeople()).server).map(
    ({ method, path }) => `${method} ${path}`,
  );
  const unknown = Object.keys(SAMPLES).filter((name) => ![...routes, ...OUTSIDE_ROUTER].includes(name));
  if (unknown.length > 0) throw new Error(`Samples without a route: ${unknown.join(', ')}`);
  const fields = fieldsByRoute();
  const missing = [...fields.keys()].filter((name) => !name.startsWith('GET ') && !(name in SAMPLES));
  if (missing.length > 0)
    throw new Error(`Routes that read a body, but have no sample: ${missing.join(', ')}`);
  return [...routes, ...OUTSIDE_ROUTER, ...SOCKETS].map((name) => {
    const [method = '', path = ''] = name.split(' ');
    return {
      name,
      method,
      path,
      sample: SAMPLES[name],
      fields: fields.get(name),
      headers: HEADERS[name],
      socket: SOCKETS.includes(name),
      slow: SLOW.test(name),
    };
  });
}

/** Addresses that are answered outside the router. */
const OUTSIDE_ROUTER = [
  'POST /mcp/:token',
  'POST /llm/anthropic/v1/messages',
  'POST /hook/:hooks',
  'POST /hook/:routines/:token',
  'POST /hook/:artifacts/:token',
  'GET /hook/:routines/:token',
  'GET /share/:artifacts/:token',
  'GET /share/:artifacts/:token/data',
  'GET /share-page/:token',
  'GET /oauth/callback',
  'POST /api/devices/pair',
  'POST /api/data/import',
  'GET /api/tasks/:id/file',
  'GET /api/files/file',
  'GET /api/projects/:id/file',
  'POST /api/chats/:id/attachments',
  'GET /api/attachments/:id',
  'GET /api/artifacts/:id/raw',
  'GET /api/screens/:id',
  'GET /file/api/attachments/:id',
  'GET /file/computer/:agent/view',
  'GET /computer/:agent/view',
  'GET /computer/:agent/core/*',
  'GET /computer/:agent/clipboard',
  'POST /computer/:agent/paste',
  'GET /*',
  'GET /assets/*',
];

const SOCKETS = [
  'GET /ws',
  'GET /node',
  'GET /file/node',
  'GET /api/agents/:id/call',
  'GET /computer/:agent/websockify',
];

const SLOW =
  /^POST \/api\/(agents|onboarding|projects)$|\/(reset|voice|accept|accept-team|project|git\/check|norv\/files\/:file)$|^(POST|PATCH|PUT) \/api\/(departments|projects|norv|memory\/(facts|import))\b/;

const HEADERS: Record<string, Record<string, string>> = {
  'POST /api/data/import': { 'x-norv-sha256': 'a'.repeat(64), 'x-norv-import-code': 'ABCD' },
  'POST /api/chats/:id/attachments': {
    'x-filename': 'bild.png',
    'content-type': 'image/png',
    'x-voice-memo': '1',
    'x-duration-ms': '1200',
  },
  'GET /api/attachments/:id': { range: 'bytes=0-99' },
  'GET /computer/:agent/clipboard': { 'x-norv-clipboard': '1' },
  'POST /computer/:agent/paste': { 'x-norv-clipboard': '1' },
};

/** Valid values for parameters that are not ids. */
export const PARAMETER_VALUES: Record<string, string[]> = {
  file: ['AGENT.md', 'MEMORY.md', 'NORV.md', 'PROJECT.md'],
  h: ['claude', 'codex', 'grok'],
  slug: ['mail-entwurf', 'github-issue'],
  // A page's data, action and trigger, and the rules that people add.
  name: ['notiz', 'notiz', '~u:neue_belege', '~push:belege'],
  provider: ['openai'],
};

/** The names of all fields, query parameters and headers that the server's sources read. */
export const KNOWN_NAMES = {
  fields: namesIn(/\(body, ([^)]+)\)/g),
  query: namesIn(/(?:\.get|\.has|given)\(('\w+')\)|query, ('\w+')/g),
  headers: namesIn(/(?:header\(request, |headers\[)('[\w-]+')|('x-[\w-]+'),$/gm).concat([
    'origin',
    'range',
    'accept',
    'x-api-key',
    'sec-websocket-protocol',
    'sec-websocket-extensions',
  ]),
};

function namesIn(pattern: RegExp, sources = httpSources()): string[] {
  const found = sources
    .flatMap((source) => source.match(pattern) ?? [])
    .flatMap((place) => place.match(/(?<=')[\w-]+(?=')/g) ?? []);
  return [...new Set(found)].sort();
}

/**
 * Returns the fields that the handler of each route with a body reads, either itself or in a function of the same file
 * to which it passes the body.
 */
function fieldsByRoute(): Map<string, string[]> {
  const fields = new Map<string, string[]>();
  for (const source of httpSources()) {
    const parts = source.split(/(?=^ {2}route\(|^(?:export )?function )/m);
    for (const part of parts) {
      const [, method, path] = /^ {2}route\(\s*'(\w+)',\s*'([^']+)'/.exec(part) ?? [];
      if (!path || !/\{[^}]*\bbody\b/.test(part)) continue;
      const helpers = parts.filter((other) => {
        const name = /^(?:export )?function (\w+)/.exec(other)?.[1];
        return name && part.includes(`${name}(body`);
      });
      fields.set(`${method} ${path}`, namesIn(/\(\s*body,\s([^)]+)\)/g, [part, ...helpers]));
    }
  }
  return fields;
}

function httpSources(): string[] {
  const folder = join(import.meta.dirname, '../../../../server/src/http');
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((file) => /(?<!\.test)\.ts$/.test(file))
    .map((file) => readFileSync(join(folder, file), 'utf8'));
}
