/** The tools of the built-in Gmail server. */
import { type Fields, fields, listOf } from '@norv/shared/json';
import { wholeDay } from '#base/time/iso-time.ts';
import { clamp, pathSegment, requiredText, textArg } from './arguments.ts';
import { addresses, attachmentsOf, buildMessage, CRLF } from './mail-message.ts';
import { messageBody } from './mail-text.ts';
import { type RequestOptions, type ToolContext, ToolError } from './request.ts';
import {
  type BuiltinTool,
  field,
  objectSchema,
  READS,
  records,
  shorten,
  textListField,
  WRITES,
} from './tool.ts';

/** The most bytes of all attachments of one mail together, before base64. The gateway's file reader enforces it. */
export const MAIL_ATTACHMENTS_MAX = 25 * 1024 * 1024;

const MAILBOX = '/gmail/v1/users/me';
/** The provider limits the requests per user and second. */
const PARALLEL_FETCHES = 10;

const MAIL_PROPERTIES = {
  to: textListField('Empfänger (E-Mail-Adressen)'),
  cc: textListField(
    'Alle Empfänger sehen diese Adressen. Blindkopien (bcc) gibt es nicht: Schick stattdessen jedem eine eigene Mail.',
  ),
  subject: field('string'),
  body: field('string', 'Text der Mail (einfacher Text)'),
  message_id: field('string', 'Optional: ID der Mail, auf die geantwortet wird (aus gmail_search)'),
  attachments: textListField(
    `Optional: Dateien anhängen (Liste von Pfaden, zusammen max. ${MAIL_ATTACHMENTS_MAX / 1024 / 1024} MB) — z. B. outputs/angebot.pdf aus diesem Auftrag, ../<auftrag>/outputs/angebot.pdf aus einem früheren (im Projekt: results/…) oder der absolute Pfad aus dem Ordner eines Kollegen`,
  ),
};

export const MAIL_TOOLS: readonly BuiltinTool[] = [
  {
    name: 'gmail_search',
    description:
      'Mails im Gmail-Postfach suchen (Gmail-Suchsyntax, z. B. "from:anna is:unread newer_than:2d"). Liefert Absender, Betreff, Datum und Vorschau.',
    inputSchema: objectSchema({
      query: field('string'),
      max_results: field('number', 'Standard 10, höchstens 50'),
    }),
    annotations: READS,
    run: search,
  },
  {
    name: 'gmail_read',
    description: 'Eine Mail vollständig lesen (Text, Kopfzeilen, Namen der Anhänge).',
    inputSchema: objectSchema({ message_id: field('string') }, ['message_id']),
    annotations: READS,
    run: read,
  },
  {
    name: 'gmail_create_draft',
    title: 'Entwurf anlegen',
    description:
      'Einen Mail-Entwurf in Gmail anlegen (wird nicht gesendet). Mit message_id als Antwort im selben Verlauf.',
    inputSchema: objectSchema(MAIL_PROPERTIES, ['to', 'body']),
    annotations: WRITES,
    run: createDraft,
  },
  {
    name: 'gmail_send',
    title: 'Mail senden',
    description:
      'Eine Mail über Gmail senden. Mit message_id als Antwort im selben Verlauf. Gibt es schon einen Entwurf dafür, bleibt er in Gmail liegen: Sag dem Nutzer, dass er ihn löschen soll, sonst geht die Mail doppelt hinaus. Soll etwas noch einmal hinaus, such erst, was der Empfänger zuletzt bekommen hat: Vielleicht hat jemand anderes es inzwischen korrigiert.',
    inputSchema: objectSchema(MAIL_PROPERTIES, ['to', 'subject', 'body']),
    annotations: { ...WRITES, openWorldHint: true },
    run: send,
  },
];

interface ComposedMail {
  message: string;
  /** The provider's thread of the mail that is answered. */
  threadId: unknown;
  attachmentCount: number;
}

async function search(args: Fields, context: ToolContext): Promise<unknown> {
  const query = { q: withExactDays(textArg(args.query)), maxResults: clamp(args.max_results, 10, 50) };
  const listing = fields(await context.request(`${MAILBOX}/messages`, { query }));
  const messages = await inBatches(records(listing.messages), async ({ id }) => {
    const message = await fetchMessage(context, textArg(id), {
      format: 'metadata',
      metadataHeaders: ['From', 'Reply-To', 'To', 'Subject', 'Date'],
    });
    return {
      id,
      thread_id: message.threadId,
      ...senderOf(message),
      to: header(message, 'to'),
      subject: header(message, 'subject'),
      date: header(message, 'date'),
      snippet: message.snippet ?? '',
      unread: labels(message).includes('UNREAD'),
      // The provider also finds drafts. Without this mark, they look like mails that somebody has got.
      ...(labels(message).includes('DRAFT') && { unsent_draft: true }),
    };
  });
  return { messages, more: Boolean(listing.nextPageToken) };
}

const SEARCHED_DAY = /(?<!\w)(after|before):(\d{4})[/-](\d\d?)[/-](\d\d?)(?![\w/-])/gi;

/**
 * Replaces the days in a search by the seconds at which they begin in Berlin. The provider's own days begin at midnight
 * in California, so a search for today's mails would miss those that came before nine in the morning.
 */
function withExactDays(query: string): string {
  return query.replace(SEARCHED_DAY, (written, operator: string, year: string, ...[month, day]: string[]) => {
    const start = wholeDay([year, month?.padStart(2, '0'), day?.padStart(2, '0')].join('-'))?.first;
    return start ? `${operator}:${start.getTime() / 1000}` : written;
  });
}

async function read(args: Fields, context: ToolContext): Promise<unknown> {
  const message = await fetchMessage(context, requiredText(args, 'message_id'), { format: 'full' });
  const { text, attachments } = messageBody(message.payload);
  return {
    id: message.id,
    thread_id: message.threadId,
    ...senderOf(message),
    to: header(message, 'to'),
    cc: header(message, 'cc'),
    subject: header(message, 'subject'),
    date: header(message, 'date'),
    labels: labels(message),
    text: shorten(text),
    attachments,
  };
}

async function createDraft(args: Fields, context: ToolContext): Promise<unknown> {
  const mail = await compose(args, context);
  const draft = await postMessage(context, 'draft', mail);
  const { id, threadId } = fields(draft.message);
  return { draft_id: draft.id, message_id: id, thread_id: threadId, attachments: mail.attachmentCount };
}

async function send(args: Fields, context: ToolContext): Promise<unknown> {
  const mail = await compose(args, context);
  const { id, threadId } = await postMessage(context, 'send', mail);
  return { message_id: id, thread_id: threadId, sent: true, attachments: mail.attachmentCount };
}

async function compose(args: Fields, context: ToolContext): Promise<ComposedMail> {
  const to = addresses(args.to);
  if (!to) throw new ToolError('Empfänger fehlt (to).');
  const cc = addresses(args.cc);
  const answeredId = textArg(args.message_id);
  const answered = answeredId
    ? await fetchMessage(context, answeredId, {
        format: 'metadata',
        metadataHeaders: ['Message-ID', 'Subject'],
      })
    : {};
  const attachments = attachmentsOf(args.attachments);
  const message = buildMessage({
    to,
    cc,
    subject: textArg(args.subject) || (answeredId ? replySubject(header(answered, 'subject')) : ''),
    body: textArg(args.body),
    inReplyTo: header(answered, 'message-id'),
    attachments,
  });
  return { message, threadId: answered.threadId, attachmentCount: attachments.length };
}

/** The subject of an answer without one of its own. Mail programs show it in the same conversation only under this. */
function replySubject(subject: string): string {
  return /^(?:re|aw)\s*:/i.test(subject) ? subject : `Re: ${subject}`.trim();
}

async function postMessage(
  context: ToolContext,
  kind: 'draft' | 'send',
  mail: ComposedMail,
): Promise<Fields> {
  const { message, threadId } = mail;
  const path = kind === 'draft' ? `${MAILBOX}/drafts` : `${MAILBOX}/messages/send`;
  const resource = (members: Fields) => (kind === 'draft' ? { message: members } : members);
  if (mail.attachmentCount === 0) {
    const json = resource({ raw: Buffer.from(message).toString('base64url'), threadId });
    return fields(await context.request(path, { method: 'POST', json }));
  }

  // Only the upload path takes messages of up to 35 MB.
  const boundary = `norv-up-${Date.now().toString(36)}`;
  const body = [
    `--${boundary}`,
    'Content-Type: application/json; charset=UTF-8',
    '',
    JSON.stringify(resource({ threadId })),
    `--${boundary}`,
    'Content-Type: message/rfc822',
    '',
    message,
    `--${boundary}--`,
  ].join(CRLF);
  return fields(
    await context.request(`/upload${path}`, {
      method: 'POST',
      query: { uploadType: 'multipart' },
      contentType: `multipart/related; boundary=${boundary}`,
      body,
    }),
  );
}

async function fetchMessage(
  context: ToolContext,
  id: string,
  query: RequestOptions['query'],
): Promise<Fields> {
  return fields(await context.request(`${MAILBOX}/messages/${pathSegment(id, 'message_id')}`, { query }));
}

/** The sender, and the address for answers if there is one. Contact forms send from an address that nobody reads. */
function senderOf(message: Fields): Fields {
  const replyTo = header(message, 'reply-to');
  return { from: header(message, 'from'), ...(replyTo && { reply_to: replyTo }) };
}

/** The first header with this lower-case name, or the empty text. */
function header(message: Fields, name: string): string {
  const headers = records(fields(message.payload).headers);
  return String(headers.find((entry) => textArg(entry.name).toLowerCase() === name)?.value ?? '');
}

function labels(message: Fields): unknown[] {
  return listOf(message.labelIds);
}

/** Maps the items in order, one group at a time. After a failure no further group starts. */
async function inBatches<T, R>(items: T[], map: (item: T) => Promise<R>): Promise<R[]> {
  const results: R[] = [];
  for (let start = 0; start < items.length; start += PARALLEL_FETCHES) {
    results.push(...(await Promise.all(items.slice(start, start + PARALLEL_FETCHES).map(map))));
  }
  return results;
}
