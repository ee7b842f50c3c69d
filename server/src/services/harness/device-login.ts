/** Reads the output of a command line that waits until a code is confirmed in the browser. */

import { trimTrailing } from '@norv/shared/text';

const ESC = '\\u001b';
const BEL = '\\u0007';
/** Matches the terminal's escape sequences: colours and cursor moves, character sets, and window titles or links. */
const ESCAPES = new RegExp(
  `${ESC}(?:\\[[\\d;?]*[A-Za-z]|[()][A-Z0-9]|\\][^${BEL}${ESC}\\n]*(?:${BEL}|${ESC}\\\\))`,
  'g',
);
/** Matches an incomplete escape sequence at the end of a text. */
const OPEN_ESCAPE = new RegExp(`${ESC}(?:\\[[\\d;?]*|[()]|\\][^${BEL}${ESC}\\n]*${ESC}?)?$`);

/**
 * Returns a function that removes the terminal's escape sequences from the chunks of one stream, even when a sequence
 * is split between chunks.
 */
export function plainText(): (chunk: string) => string {
  let open = '';
  return (chunk) => {
    const text = (open + chunk).replace(ESCAPES, '');
    open = OPEN_ESCAPE.exec(text)?.[0] ?? '';
    return text.slice(0, text.length - open.length);
  };
}

const LINK = /https:\/\/[^\s"'<>)\]]+/g;
const SIGN_IN_LINK = /device|activate|code|verify/i;
const CODE = /(?<![\w-])[A-Z0-9]{4,}(?:-[A-Z0-9]{4,})+(?![\w-])/;

/** Finds the page to open and the code to confirm there. Each is null while the text does not contain it. */
export function deviceLogin(text: string): { url: string | null; code: string | null } {
  const links = (text.match(LINK) ?? []).map((link) => trimTrailing(link, '.,;:'));
  return {
    url: links.find((link) => SIGN_IN_LINK.test(link)) ?? links[0] ?? null,
    code: CODE.exec(text)?.[0] ?? null,
  };
}
