/** Extracts the readable text and the attachment names from a mail as the provider returns it. */
import { type Fields, fields } from '@norv/shared/json';
import { decodeEntities, replaceBlocks, replaceTags } from '#base/html-scan.ts';
import { records } from './tool.ts';

interface ListedAttachment {
  filename: string;
  mimeType: unknown;
  size: unknown;
}

/**
 * The mail's text, and its attachments without their content. Of alternative parts, the first one with text counts.
 * All other parts belong to the text, because some programs add a plain "Sent from my phone" to a mail in HTML.
 */
export function messageBody(payload: unknown): { text: string; attachments: ListedAttachment[] } {
  const attachments: ListedAttachment[] = [];
  const textOf = ({ filename, mimeType = '', body, parts }: Fields): string => {
    const { data, size = 0 } = fields(body);
    const isAttachment = typeof filename === 'string' && filename !== '';
    if (isAttachment) attachments.push({ filename, mimeType, size });
    const texts = records(parts).map(textOf);
    if (mimeType === 'multipart/alternative') return texts.find((text) => text.trim()) ?? '';
    if (!isAttachment && mimeType === 'text/plain') texts.unshift(decode(data));
    if (!isAttachment && mimeType === 'text/html') texts.unshift(htmlToText(decode(data)));
    return texts.filter((text) => text.trim()).join('\n');
  };
  return { text: textOf(fields(payload)).trim(), attachments };
}

/** Converts HTML to text in linear time, because anybody can send a mail with hostile HTML. */
export function htmlToText(html: string): string {
  const withLineBreaks = replaceBlocks(html, ['script', 'style'], '')
    .replace(/<br\s*\/?>|<\/(?:p|div|li|tr|h\d)>/gi, '\n')
    // A tab stands between cells, or 3 pieces for 250,00 € would read "3250,00 €".
    .replace(/<\/t[dh]>(?=\s*<t[dh])/gi, '\t');
  return decodeEntities(replaceTags(withLineBreaks, /</g, '', 1))
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

function decode(data: unknown): string {
  return typeof data === 'string' ? Buffer.from(data, 'base64url').toString() : '';
}
