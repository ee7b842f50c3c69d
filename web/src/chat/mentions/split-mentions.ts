import { escapeRegExp } from '@norv/shared/text';

export interface TextPart {
  text: string;
  mention: boolean;
}

const TOKEN = '@\\[[^\\]\\n]{1,60}\\]\\([A-Za-z0-9_-]+\\)';

/** A text that is being written, cut at what will be a mention: a token, or "@" with one of the names or "alle". */
export function splitMentions(text: string, names: readonly string[]): TextPart[] {
  const longestFirst = [...new Set(names)].filter(Boolean).sort((a, b) => b.length - a.length);
  const name = [...longestFirst.map(escapeRegExp), 'alle', 'all'].join('|');
  const mention = new RegExp(`(${TOKEN}|(?<![\\p{L}\\p{N}_.])@(?:${name})(?![\\p{L}\\p{N}_]))`, 'giu');
  return text
    .split(mention)
    .flatMap((part, index) => (part ? [{ text: part, mention: index % 2 === 1 }] : []));
}
