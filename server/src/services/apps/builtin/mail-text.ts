/** Extracts the readable text and the attachment names from a mail as the provider returns it. */
import { type Fields, fields } from '@norv/shared/json';
import { raiseDigits } from '@norv/shared/text';
import { decodeEntities, replaceBlocks, replaceTags } from '#base/html-scan.ts';
import { records } from './tool.ts';

interface ListedAttachment {
  filename: string;
  mimeType: unknown;
  size: unknown;
}

/**
 * The mail's text, and its attachments without their content. Of alternative parts, only one counts. All other parts
 * belong to the text, because some programs add a plain "Sent from my phone" to a mail in HTML.
 */
export function messageBody(payload: unknown): { text: string; attachments: ListedAttachment[] } {
  const attachments: ListedAttachment[] = [];
  const textOf = ({ filename, mimeType = '', body, parts }: Fields): string => {
    const { data, size = 0 } = fields(body);
    const isAttachment = typeof filename === 'string' && filename !== '';
    if (isAttachment) attachments.push({ filename, mimeType, size });
    const texts = records(parts).map(textOf);
    if (mimeType === 'multipart/alternative') return chosenText(texts);
    if (!isAttachment && mimeType === 'text/plain') texts.unshift(decode(data));
    if (!isAttachment && mimeType === 'text/html') texts.unshift(htmlToText(decode(data)));
    return texts.filter((text) => text.trim()).join('\n');
  };
  return { text: textOf(fields(payload)).trim(), attachments };
}

/** The first version of a mail that has text. Plain text can't cross anything out, so one with such marks goes first. */
export function chosenText(versions: readonly string[]): string {
  const marked = versions.findLast((text) => text.includes(STRUCK));
  return marked ?? versions.find((text) => text.trim()) ?? '';
}

/**
 * Converts HTML to text in linear time, because anybody can send a mail with hostile HTML. Crossed-out text stands
 * between `~~`.
 */
export function htmlToText(html: string): string {
  const withLineBreaks = markStruck(replaceBlocks(html.replace(/\r\n?/g, '\n'), ['script', 'style'], ''))
    .replace(/<br\s*\/?>|<\/(?:p|div|li|tr|h\d)>/gi, '\n')
    // A tab stands between cells, or 3 pieces for 250,00 € would read "3250,00 €".
    .replace(/<\/t[dh]>(?=\s*<t[dh])/gi, '\t')
    // The mark of a note stays raised, or a price of 45 € with note 1 would read "451 €".
    .replace(/<sup(?:\s[^<>]*)?>([^<]*)<\/sup>/gi, (_, raised: string) => raiseDigits(raised))
    .replace(BLOCK_EDGE, '\r<');
  const blocks = replaceTags(withLineBreaks, /</g, '', 1).split('\r');
  return decodeEntities(blocks.map(withLineEnd).join(''))
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

const BLOCK_EDGE = /<(?=\/?(?:p|div|li|tr|h\d|blockquote)[\s>])/gi;

/** Mail programs put only the lines from the second on into blocks, so "Order 4711" would run into "12 chairs". */
function withLineEnd(text: string): string {
  const end = text.trimEnd();
  return end === '' || /[\n\t]/.test(text.slice(end.length)) ? text : `${end}\n`;
}

const STRUCK = '~~';
const WITHOUT_END_TAG = ['br', 'hr', 'img'];

/** Marks the beginning and the end of each crossed-out element, inside its tags. */
function markStruck(html: string): string {
  let struck: string | null = null;
  let depth = 0;
  return html.replace(/<(\/?)([a-z][a-z\d]*)(?=[\s/>])([^<>]*)>/gi, (tag, slash, tagName, attributes) => {
    const name = tagName.toLowerCase();
    if (struck === null) {
      const isStruck = ['s', 'strike', 'del'].includes(name) || /\bline-through\b/i.test(attributes);
      if (slash || !isStruck || WITHOUT_END_TAG.includes(name)) return tag;
      struck = name;
      depth = 1;
      return tag + STRUCK;
    }
    if (name !== struck) return tag;
    depth += slash ? -1 : 1;
    if (depth > 0) return tag;
    struck = null;
    return STRUCK + tag;
  });
}

function decode(data: unknown): string {
  return typeof data === 'string' ? Buffer.from(data, 'base64url').toString() : '';
}
