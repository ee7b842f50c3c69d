import { type AsToken, tokenizeAppleScript } from './lexer.ts';

/**
 * Returns the script without comments and continuations, and otherwise unchanged. The guard checks exactly this text,
 * the card shows it and the helper runs it. Normalising it again changes nothing.
 */
export function normalizeAppleScript(script: string): string {
  const pieces: string[] = [];
  let position = 0;
  // Both offsets count UTF-16 units. A gap contains only blanks, so its length is the same in code points.
  let offset = 0;
  let copied = 0;
  for (const token of tokenizeAppleScript(script)) {
    const from = offset + token.start - position;
    offset = from + token.text.length;
    position = token.end;
    const replacement = replacementOf(token);
    if (replacement === null) continue;
    pieces.push(script.slice(copied, from), replacement);
    copied = offset;
  }
  return pieces.join('') + script.slice(copied);
}

function replacementOf({ k, text }: AsToken): string | null {
  if (k === 'comment') return text.startsWith('(*') ? ' ' : '';
  return k === 'continuation' ? ' ' : null;
}
