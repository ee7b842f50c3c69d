/** Turns Markdown into plain text for notifications and excerpts. */

import { plainMentions } from './mentions.ts';

/**
 * Removes the marks of Markdown and keeps the line breaks. Characters that belong to the text are kept, as in
 * "plan_2026.pdf", "Rechnung #12", "A > B", "120*80 cm" and "Kolleg*innen". Call with a text of limited length.
 */
export function plainText(markdown: string): string {
  return plainMentions(markdown)
    .replace(/!?\[([^\]\n]{0,200})\]\([^)\s]{0,1000}\)/g, '$1')
    .replace(/^[^\S\n]*(?:#{1,6}|>+|\*)[^\S\n]+/gm, '')
    .replace(
      /`|(?!(?<=[\p{L}\p{N}])\*[\p{L}\p{N}])(?:(?<! )\*+|\*+(?! ))|(?<![\p{L}\p{N}])_+|_+(?![\p{L}\p{N}])/gu,
      '',
    );
}
