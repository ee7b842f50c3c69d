/** Extracts the readable text and the attachment names from a mail as the provider returns it. */
import { type Fields, fields } from '@norv/shared/json';
import { decodeEntities, replaceBlocks, replaceTags } from '#base/html-scan.ts';
import { records } from './tool.ts';

interface ListedAttachment {
  filename: string;
  mimeType: unknown;
  size: unknown;
}

/** The mail's plain text, or else its HTML as text, and its attachments without their content. */
export function messageBody(payload: unknown): { text: string; attachments: ListedAttachment[] } {
  let plain = '';
  let html = '';
  const attachments: ListedAttachment[] = [];
  const visit = ({ filename, mimeType = '', body, parts }: Fields) => {
    const { data, size = 0 } = fields(body);
    if (typeof filename === 'string' && filename) attachments.push({ filename, mimeType, size });
    else if (mimeType === 'text/plain') plain += decode(data);
    else if (mimeType === 'text/html') html += decode(data);
    for (const part of records(parts)) visit(part);
  };
  visit(fields(payload));
  return { text: plain.trim() || htmlToText(html), attachments };
}

/** Converts HTML to text in linear time, because anybody can send a mail with hostile HTML. */
export function htmlToText(html: string): string {
  const withLineBreaks = replaceBlocks(html, ['script', 'style'], '')
    .replace(/<br\s*\/?>|<\/(?:p|div|li|tr|h\d)>/gi, '\n')
    // Without anything between the cells, 3 pieces for 250,00 € would read "3250,00 €".
    .replace(/<\/t[dh]>(?=\s*<t[dh])/gi, '\t');
  return decodeEntities(replaceTags(withLineBreaks, /</g, '', 1))
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

function decode(data: unknown): string {
  return typeof data === 'string' ? Buffer.from(data, 'base64url').toString() : '';
}
