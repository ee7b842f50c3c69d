/**
 * Writes an Internet message (RFC 5322 with MIME). No input can add a header, and there is no Bcc: every recipient
 * stands in To or Cc, which the approval card shows.
 */
import { randomBytes } from 'node:crypto';
import { isRecord } from '@norv/shared/json';
import type { MailAttachment } from '#services/approval/policy/planned-files.ts';
import { isMediaType, list, percentEncode, textArg } from './arguments.ts';
import { ToolError } from './request.ts';

export interface Mail {
  /** A header value from `addresses`. */
  to: string;
  /** A header value from `addresses`, or empty. */
  cc: string;
  subject: string;
  body: string;
  /** The Message-ID of the mail that is answered, or empty. */
  inReplyTo: string;
  attachments: MailAttachment[];
}

export const CRLF = '\r\n';

const PRINTABLE_ASCII = /^[ -~]*$/;
const BASE64_ENCODING = 'Content-Transfer-Encoding: base64';

export function buildMessage({ to, cc, subject, body, inReplyTo, attachments }: Mail): string {
  const headers = [
    `To: ${to}`,
    ...(cc ? [`Cc: ${cc}`] : []),
    ...(inReplyTo ? [`In-Reply-To: ${headerValue(inReplyTo)}`, `References: ${headerValue(inReplyTo)}`] : []),
    `Subject: ${headerValue(subject)}`,
    'MIME-Version: 1.0',
  ];
  const textPart = ['Content-Type: text/plain; charset=UTF-8', BASE64_ENCODING, '', wrapBase64(base64(body))];
  if (attachments.length === 0) return [...headers, ...textPart].join(CRLF);

  const boundary = `norv-${Date.now().toString(36)}-${randomBytes(8).toString('hex')}`;
  return [
    ...headers,
    `Content-Type: multipart/mixed; boundary="${boundary}"`,
    '',
    ...[textPart, ...attachments.map(attachmentPart)].flatMap((part) => [`--${boundary}`, ...part]),
    `--${boundary}--`,
    '',
  ].join(CRLF);
}

/** The value of a To or Cc header for an agent's list of recipients. */
export function addresses(value: unknown): string {
  return list(value).map(withoutLineBreaks).map(mailbox).join(', ');
}

/** The files that the gateway has read after the approval. The tools themselves never read a file. */
export function attachmentsOf(value: unknown): MailAttachment[] {
  if (value === undefined || value === null || value === '') return [];
  if (!Array.isArray(value)) throw new ToolError('attachments muss eine Liste sein.');
  if (value.some((item) => typeof item === 'string')) {
    throw new ToolError('Anhänge gehen nur in einem Auftrag — dort löst Norvd die Pfade auf.');
  }
  return value
    .filter(isRecord)
    .flatMap(({ name, mime, data }) =>
      typeof name === 'string' && typeof data === 'string' ? { name, mime: textArg(mime), data } : [],
    );
}

/** Quotes or encodes the display name of `Name <address>`, and leaves any other form unchanged. */
function mailbox(item: string): string {
  const bracket = item.indexOf('<');
  if (bracket < 0) return item;
  const name = item.slice(0, bracket).trimEnd().replace(/^"|"$/g, '').trim();
  const address = item.slice(bracket);
  const isAddress = /^<[^<>\s]+>$/.test(address) && address.slice(2, -2).includes('@');
  if (!isAddress || name.includes('"')) return item;
  if (!name) return address;
  // An unescaped backslash would escape the closing quote, and the quoted name would run on into the next item.
  if (PRINTABLE_ASCII.test(name)) return `"${name.replaceAll('\\', '\\\\')}" ${address}`;
  return `${headerValue(name)} ${address}`;
}

/** The text on one line, as one RFC 2047 encoded-word unless it is printable ASCII. */
function headerValue(text: string): string {
  const line = withoutLineBreaks(text);
  return PRINTABLE_ASCII.test(line) ? line : `=?UTF-8?B?${base64(line)}?=`;
}

function withoutLineBreaks(text: string): string {
  return text.replace(/[\r\n]+/g, ' ').trim();
}

function attachmentPart({ name, mime, data }: MailAttachment): string[] {
  const asciiName = name.replace(/[^ -~]|["\\]/gu, '_');
  return [
    `Content-Type: ${isMediaType(mime) ? mime : 'application/octet-stream'}; name="${asciiName}"`,
    `Content-Disposition: attachment; filename="${asciiName}"; filename*=UTF-8''${percentEncode(name)}`,
    BASE64_ENCODING,
    '',
    wrapBase64(data),
  ];
}

function base64(text: string): string {
  return Buffer.from(text).toString('base64');
}

function wrapBase64(data: string): string {
  return data.replace(/.{76}/g, `$&${CRLF}`);
}
