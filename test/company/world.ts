/** The world outside the company: its Google account, its apps, and the speech service for calls. */

import { writeFileSync } from 'node:fs';
import { simpleParser } from 'mailparser';
import { type GoogleRequest, startGoogle } from '../fakes/services/google.ts';
import { startSpeech } from '../fakes/services/speech.ts';
import { type FakeTool, startToolServer, type ToolServer } from '../fakes/services/tool-server.ts';
import { now } from './clock.ts';
import { inFolder } from './folder.ts';

interface Mail {
  id: string;
  threadId: string;
  labels: string[];
  from: string;
  to: string;
  cc?: string;
  subject: string;
  date: string;
  text: string;
  /** Copies of the attached files. */
  attachments?: string[];
}

/** A tool of an app, as the player describes it. */
export interface AppTool {
  name: string;
  description?: string;
  /** Whether it only reads. What the others are asked to do is kept in `deeds`. */
  read?: boolean;
  answer?: unknown;
  /** The types of its fields by name. */
  fields?: Record<string, string>;
}

type Entry = Record<string, unknown> & { id: string };
type Answer = object | Promise<object>;

export const mails: Mail[] = [];
export const events: Entry[] = [];
/** The calls with which agents have changed something in an app, oldest first. */
export const deeds: { app: string; tool: string; input: unknown; at: string }[] = [];
export const speech = await startSpeech();
export const google = await startGoogle();
google.account = 'buero@example.com';

/** A mail from outside arrives. */
export function receiveMail(mail: Partial<Mail>): string {
  return addMail({ from: 'kunde@example.com', to: google.account, labels: ['INBOX', 'UNREAD'], ...mail });
}

function addMail(mail: Partial<Mail>): string {
  const id = `mail-${mails.length + 1}`;
  const empty = { labels: [], from: google.account, to: '', subject: '', text: '' };
  mails.push({ id, threadId: `thread-${id}`, date: now().toISOString(), ...empty, ...mail });
  return id;
}

/** Reads a mail that Norvd sends with the parser of somebody else, as its recipient would. */
async function sendMail(request: GoogleRequest): Promise<object> {
  const keep = others['POST /gmail/v1/users/me/messages/send'] as (request: GoogleRequest) => object;
  keep(request);
  const { message = '', threadId } = google.mails.at(-1) ?? {};
  const mail = await simpleParser(message);
  const number = mails.length + 1;
  const attachments = mail.attachments.map(({ filename = 'Anhang', content }) => {
    const copy = inFolder('world', `mail-${number}-${filename.replaceAll('/', '_')}`);
    writeFileSync(copy, content);
    return copy;
  });
  const textOf = (value: typeof mail.to) =>
    [value ?? []]
      .flat()
      .map(({ text }) => text)
      .join(', ');
  const id = addMail({
    ...(threadId && { threadId }),
    labels: ['SENT'],
    to: textOf(mail.to),
    cc: textOf(mail.cc),
    subject: mail.subject ?? '',
    text: mail.text ?? '',
    attachments,
  });
  return { id, threadId: mails.at(-1)?.threadId };
}

function searchMails(search: string): object {
  const from = /from:(\S+)/.exec(search)?.[1]?.toLowerCase() ?? '';
  const words = search
    .toLowerCase()
    .replaceAll('"', '')
    .split(/\s+/)
    .filter((word) => word && !word.includes(':'));
  const found = mails.filter((mail) => {
    const all = `${mail.from} ${mail.to} ${mail.subject} ${mail.text}`.toLowerCase();
    return mail.from.toLowerCase().includes(from) && words.every((word) => all.includes(word));
  });
  return { messages: found.reverse().map(({ id, threadId }) => ({ id, threadId })) };
}

function readMail(id: string): object {
  const mail = mails.find((one) => one.id === id);
  if (!mail) return missing();
  const headers = { From: mail.from, To: mail.to, Cc: mail.cc, Subject: mail.subject, Date: mail.date };
  return {
    id,
    threadId: mail.threadId,
    labelIds: mail.labels,
    snippet: mail.text.slice(0, 120),
    payload: {
      mimeType: 'text/plain',
      headers: Object.entries(headers).map(([name, value]) => ({ name, value: value ?? '' })),
      body: { data: Buffer.from(mail.text).toString('base64url') },
    },
  };
}

const missing = () => Response.json({ error: { message: 'Not Found' } }, { status: 404 });
const json = ({ body }: GoogleRequest) => JSON.parse(body || '{}');
const eventOf = (id: string) => events.find((event) => event.id === id);

function addEvent(request: GoogleRequest): object {
  const event = { status: 'confirmed', ...json(request), id: `termin-${events.length + 1}-${Date.now()}` };
  events.push(event);
  return event;
}

function changeEvent(request: GoogleRequest, id: string): object {
  const event = eventOf(id);
  return event ? Object.assign(event, json(request)) : missing();
}

function deleteEvent(_: GoogleRequest, id: string): object {
  events.splice(0, events.length, ...events.filter((event) => event.id !== id));
  return new Response(null, { status: 204 });
}

const TOKEN = { access_token: 'access', refresh_token: 'refresh', token_type: 'Bearer', expires_in: 10 ** 8 };
const EVENTS = '/calendar/v3/calendars/[^/]+/events';
const ROUTES = new Map<RegExp, (request: GoogleRequest, id: string) => Answer>([
  [/^POST \/token$/, () => TOKEN],
  [/^GET \/gmail\/v1\/users\/me\/messages$/, ({ query }) => searchMails(query.get('q') ?? '')],
  [/^GET \/gmail\/v1\/users\/me\/messages\/([^/]+)$/, (_, id) => readMail(id)],
  [/^POST (?:\/upload)?\/gmail\/v1\/users\/me\/messages\/send$/, sendMail],
  [new RegExp(`^GET ${EVENTS}$`), () => ({ items: events })],
  [new RegExp(`^POST ${EVENTS}$`), addEvent],
  [new RegExp(`^GET ${EVENTS}/([^/]+)$`), (_, id) => eventOf(id) ?? missing()],
  [new RegExp(`^PATCH ${EVENTS}/([^/]+)$`), changeEvent],
  [new RegExp(`^DELETE ${EVENTS}/([^/]+)$`), deleteEvent],
  [/^GET \/drive\/v3\/files$/, () => ({ files: [] })],
]);
const others = { ...google.routes };
google.routes = new Proxy(others, {
  get(_, key) {
    for (const [pattern, answer] of ROUTES) {
      const match = pattern.exec(String(key));
      if (match) return (request: GoogleRequest) => answer(request, decodeURIComponent(match[1] ?? ''));
    }
    return others[String(key)];
  },
});

const apps = new Map<string, ToolServer>();

/** Opens an app with these tools, or gives an open one other tools. Returns its address if it is new. */
export async function openApp(name: string, described: AppTool[]): Promise<string | null> {
  const tools = described.map((tool) => fakeTool(name, tool));
  const open = apps.get(name);
  if (open) {
    open.tools = tools;
    return null;
  }
  const server = await startToolServer({ tools });
  apps.set(name, server);
  return server.url;
}

function fakeTool(
  app: string,
  { name, description = name, read = false, answer = { ok: true }, fields }: AppTool,
): FakeTool {
  const types = Object.entries(fields ?? {}).map(([field, type]) => [field, { type }]);
  return {
    name,
    description,
    annotations: { readOnlyHint: read },
    inputSchema: { type: 'object', properties: Object.fromEntries(types) },
    run(input) {
      if (!read) deeds.push({ app, tool: name, input, at: now().toISOString() });
      return typeof answer === 'string' ? answer : JSON.stringify(answer);
    },
  };
}
