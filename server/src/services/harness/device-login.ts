/** What a command line prints while it waits for somebody to confirm a code in the browser. */

import { trimTrailing } from '@norv/shared/text';

const ESC = '\\u001b';
const BEL = '\\u0007';
/** Colours and cursor moves, character sets, and window titles or links. */
const ESCAPES = new RegExp(
  `${ESC}(?:\\[[\\d;?]*[A-Za-z]|[()][A-Z0-9]|\\][^${BEL}${ESC}\\n]*(?:${BEL}|${ESC}\\\\))`,
  'g',
);
/** One of them whose end is still to come. */
const OPEN_ESCAPE = new RegExp(`${ESC}(?:\\[[\\d;?]*|[()]|\\][^${BEL}${ESC}\\n]*${ESC}?)?$`);

/** Takes the terminal's escape sequences out of one stream, also where a sequence is split between chunks. */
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

/** The page to open and the code to confirm there, as far as the text names them. */
export function deviceLogin(text: string): { url: string | null; code: string | null } {
  const links = (text.match(LINK) ?? []).map((link) => trimTrailing(link, '.,;:'));
  return {
    url: links.find((link) => SIGN_IN_LINK.test(link)) ?? links[0] ?? null,
    code: CODE.exec(text)?.[0] ?? null,
  };
}
