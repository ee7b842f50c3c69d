/** Formats an approval card for a model's prompt. */

import type { Preview, PreviewField } from '@norv/shared/records/approval';
import { newerText } from '../policy/planned-files.ts';

/**
 * The lookahead keeps the tag name out of the match, so only the opening angle bracket is
 * replaced. Letter case doesn't matter, and other tags stay as they are. A new BlockName must be
 * added here as well, or content could imitate its tags.
 */
const OWN_TAGS = /<(?=\/?(?:task|card|chat|memory)-)/gi;

export type BlockName = 'task' | 'card' | 'chat' | 'memory';

/** Encloses content in tags. It can't close them, because it does not know the random `nonce` in their names. */
export function block(tag: BlockName, nonce: string, content: string): string {
  return [`<${tag}-${nonce}>`, content.replace(OWN_TAGS, '&lt;'), `</${tag}-${nonce}>`].join('\n');
}

export function previewText(preview: Preview): string {
  switch (preview.kind) {
    case 'mail': {
      const {
        to,
        cc = [],
        bcc = [],
        subject,
        text,
        attachments = [],
        files = [],
        otherBodies = [],
        otherFields = [],
      } = preview;
      // The labels carry their own separators: a mail to a with b and c in cc gives "Mail an a, cc
      // b, c".
      const copies = [...list(', cc ', cc), ...list(', bcc ', bcc)].join('');
      const lines = [`Mail an ${to.join(', ')}${copies}`, `Betreff: ${subject}`, text];
      return [
        ...lines,
        ...list('Anhänge: ', attachments),
        ...files.flatMap(({ name, newer }) => (newer ? `${name}: ${newerText(newer, name)}` : [])),
        ...[...otherBodies, ...otherFields].map(fieldLine),
      ].join('\n');
    }
    case 'text':
      return preview.text;
    case 'fields':
      return preview.fields.map(fieldLine).join('\n');
    case 'file':
      return `Datei ${preview.path}`;
  }
}

function fieldLine({ name, value }: PreviewField): string {
  return `${name}: ${value}`;
}

/**
 * Returns an array, so that callers can spread it and an empty list leaves neither a label nor a
 * blank line.
 */
function list(label: string, entries: readonly string[]): string[] {
  return entries.length > 0 ? [`${label}${entries.join(', ')}`] : [];
}
