import { escapeRegExp } from '@norv/shared/text';

export interface TextPart {
  text: string;
  mention: boolean;
}

const TOKEN = '@\\[[^\\]\\n]{1,60}\\]\\([A-Za-z0-9_-]+\\)';

/**
 * Splits an unsent text at its mentions, which are tokens such as "@[Name](id)", or "@" followed by a known name or
 * "alle".
 */
export function splitMentions(text: string, names: readonly string[]): TextPart[] {
  const longestFirst = [...new Set(names)].filter(Boolean).sort((a, b) => b.length - a.length);
  const name = [...longestFirst.map(escapeRegExp), 'alle', 'all'].join('|');
  const mention = new RegExp(`(${TOKEN}|(?<![\\p{L}\\p{N}_.])@(?:${name})(?![\\p{L}\\p{N}_]))`, 'giu');
  return text
    .split(mention)
    .flatMap((part, index) => (part ? [{ text: part, mention: index % 2 === 1 }] : []));
}
