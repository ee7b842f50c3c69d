/** The HTML around the body of a Markdown page. The artifact kit adds its styles and fonts when the page is served. */

import { escapeHtml } from '@norv/shared/text';

/** The kit inserts its styles at this marker. */
const KIT_CSS_MARKER = '<!-- tessel:css -->';

/**
 * Uses only variables of the kit. The parser sets no classes, so the rules address elements. A table that is wider
 * than the text column extends to the right before it scrolls. A checkbox is placed to the left of its text; the
 * space that the parser puts behind it is about a quarter of an em wide.
 */
const PAGE_STYLES = `:root { --hue: 250; --chroma: 0.12; }
.doc h2 { padding-bottom: 0.35em; border-bottom: 1px solid var(--border); }
.doc blockquote { margin-inline: 0; padding: 0.2em 0 0.2em 1em; border-left: 3px solid var(--border); color: var(--muted-foreground); }
.doc blockquote > :last-child { margin-bottom: 0; }
.doc blockquote blockquote { font-size: inherit; }
.doc code { padding: 0.1em 0.35em; border: 1px solid var(--border); border-radius: 5px; background: var(--muted); font-size: 0.88em; }
.doc pre { padding: 14px 16px; overflow-x: auto; border: 1px solid var(--border); border-radius: var(--radius); background: var(--muted); font-size: 0.9rem; line-height: 1.55; white-space: pre; }
.doc pre code { padding: 0; border: 0; background: none; font-size: inherit; }
.doc li input[type="checkbox"] { all: revert; width: 0.8em; height: 0.8em; margin: 0 0.5em 0 -1.55em; font-size: inherit; }
.doc li:has(> input[type="checkbox"], > p > input[type="checkbox"]) { list-style: none; margin-left: -1.3em; padding-left: 1.3em; }
.doc img { border-radius: var(--radius); }
.doc .sr-only { position: absolute; width: 1px; height: 1px; margin: -1px; padding: 0; overflow: hidden; clip-path: inset(50%); border: 0; white-space: nowrap; }
.doc .table-container { width: fit-content; min-width: 100%; max-width: max(100%, 50vw + 50% - 2rem); margin-block: 1.25rem 1.75rem; overflow-x: auto; }
.doc .table-container > table { margin: 0; }
.doc td[align="right"] { white-space: nowrap; }`;

/** Returns the whole page. `heading` adds the title as a heading above the body. */
export function pageFrame(title: string, body: string, heading: boolean): string {
  const escapedTitle = escapeHtml(title);
  return [
    '<!doctype html>',
    '<html lang="de" data-tint data-fonts="plain">',
    '<head>',
    '<meta charset="utf-8">',
    '<meta name="viewport" content="width=device-width, initial-scale=1">',
    `<title>${escapedTitle}</title>`,
    KIT_CSS_MARKER,
    `<style>\n${PAGE_STYLES}\n</style>`,
    '</head>',
    '<body>',
    '<main class="doc">',
    ...(heading ? [`<h1>${escapedTitle}</h1>`] : []),
    body,
    '</main>',
    '</body>',
    '</html>',
    '',
  ].join('\n');
}

/** Whether the Markdown starts with its own title, so that the page needs no other. */
export function startsWithHeading(markdown: string): boolean {
  return /^\s*#\s/.test(markdown);
}

/** The body for Markdown that is too complex to convert. */
export function fallbackBody(markdown: string): string {
  const note =
    'Dieses Dokument ließ sich nicht als gestaltete Seite umwandeln — hier steht der Markdown-Text unverändert.';
  return `<p>${note}</p>\n<pre>${escapeHtml(markdown)}</pre>\n`;
}
