/**
 * Helpers with which the mock runtime parses prompts. Members write parts of a prompt, so everything here must run in
 * linear time.
 */

import { cut } from '@norv/shared/text';

const PHRASE_WINDOW = 2000;

/** Limits a request for patterns that backtrack, and would be slow on a long text. */
export function phraseWindow(request: string): string {
  return cut(request, PHRASE_WINDOW);
}

/** Separates the blocks `<tag …>…</tag>` from the rest of a text. */
export function extractBlocks(text: string, tags: readonly string[]): { blocks: string[]; rest: string } {
  const blocks: string[] = [];
  const unclosed = new Set<string>();
  let rest = '';
  let from = 0;
  for (const { 1: tag = '', index } of text.matchAll(/<(\w+)[\s>]/g)) {
    if (index < from || !tags.includes(tag) || unclosed.has(tag)) continue;
    const closing = text.indexOf(`</${tag}>`, index);
    if (closing < 0) {
      unclosed.add(tag);
      continue;
    }
    rest += text.slice(from, index);
    from = closing + `</${tag}>`.length;
    blocks.push(text.slice(index, from));
  }
  return { blocks, rest: rest + text.slice(from) };
}
