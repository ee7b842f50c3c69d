/*
 * Checks that a Markdown text fed in small pieces ends up with the same HTML as the complete text
 * rendered at once. `grow` carries one state through all pieces, `renderGrown` renders the blocks
 * of that state one by one, and `render` supplies the HTML to compare with. The table at the end
 * uses `render` alone to fix the HTML of single snippets.
 */
import { renderToStaticMarkup } from 'react-dom/server';
import { describe, expect, test, vi } from 'vitest';
import { blockGroups, type GrowingText, growText, startText, withDefinitions } from './growing-text.ts';
import { MarkdownView } from './markdown-view.tsx';

// `links.ts` resolves addresses against `location`, so `/api/attachments/att_1` counts as a place
// in this page.
vi.stubGlobal('location', new URL('http://127.0.0.1:4317/'));

/**
 * Some blank lines here end no block, such as those in the first list item and in the fence. A cut
 * inside the fence would turn `- kein Punkt` into a list item.
 */
const SECTION = `
## Abschnitt mit [Verweis][eins]

Ein Absatz mit **fettem** Text,
der über zwei Zeilen geht.

- erster Punkt

  mit zweitem Absatz

      und eingerücktem Code
- zweiter Punkt
  1. darunter

| Kunde | Betrag |
|---|---:|
| Weber | 1.240,00 € |

\`\`\`ts
const a = [];

- kein Punkt

# keine Überschrift
\`\`\`

> Zitat

- a
  \`\`\`
  offen bis zum Ende des Punktes

Danach geht es weiter.

<div>

kein *HTML*

</div>
`;

/** Feeds a text in pieces of varying length that ignore the boundaries of lines and words. */
function grow(text: string, each?: (state: GrowingText) => void): GrowingText {
  let state = startText('');
  // The ends run 1, 2, 9, 29, 53, 76, 92, 117, 118, and from there the steps repeat. `slice` stops
  // at the text's length, so the last state holds the whole text.
  for (let end = 1, step = 1; ; end += step, step = (step * 7) % 29 || 1) {
    state = growText(state, text.slice(0, end));
    each?.(state);
    if (end >= text.length) return state;
  }
}

function render(text: string): string {
  // React adds a preload hint for each picture, but only when rendering on a server.
  return renderToStaticMarkup(<MarkdownView text={text} />)
    .replace(/^(<link rel="preload"[^>]*>)+/, '')
    .replace(/^<div class="ui-prose">|<\/div>$/g, '')
    .replace(/\n+/g, '\n');
}

function renderGrown(state: GrowingText): string {
  const blocks = blockGroups(state).flat();
  // A block with nothing but definitions renders to an empty string and must not leave an empty
  // line.
  return blocks
    .map((block) => render(withDefinitions(block, state.definitions)).trim())
    .filter(Boolean)
    .join('\n');
}

describe('a growing text', () => {
  test.each([
    ['sections with every kind of block', SECTION.repeat(5)],
    ['definitions at the end', `${SECTION}\n${SECTION}\n[eins]: https://example.org/1 "Titel"\n`],
    ['a definition before its use', `[eins]: https://example.org/1\n\n${SECTION}`],
    ['footnotes', `${SECTION}\nMit Fußnote[^1].\n\nEnde.\n\n[^1]: Die Fußnote.\n`],
    ['a number that becomes a list', 'Text\n\n1. eins\n\n2. zwei\n\n3 Stück\n\n- a\n\n--- \n\nEnde\n'],
    ['Windows line endings', SECTION.replaceAll('\n', '\r\n').repeat(2)],
  ])('%s: renders like the complete text', (_name, text) => {
    const state = grow(text);
    expect(renderGrown(state)).toBe(render(text).trim());
  });

  test('parses no more per piece at the end than at the beginning', () => {
    const text = SECTION.repeat(60);
    const parsed: number[] = [];
    grow(text, ({ rest }) => parsed.push(rest.length));
    // Without finished blocks, `rest` would grow to all 60 sections.
    expect(Math.max(...parsed)).toBeLessThan(2 * SECTION.length);
  });

  test('a different text replaces the old one', () => {
    const state = growText(grow(SECTION), 'Etwas anderes');
    expect(blockGroups(state)).toEqual([['Etwas anderes']]);
  });
});

// An `<img>` requests its address as soon as it is shown, query included, so the picture from
// another host becomes a link.
test.each([
  ['[x](javascript:alert(1))', '<p>x</p>'],
  ['[x](VBScript:x)', '<p>x</p>'],
  ['[x](data:text/html,<b>x</b>)', '<p>x</p>'],
  ['<img src=x onerror=alert(1)>', '&lt;img src=x onerror=alert(1)&gt;'],
  // Copied into a mail, a checkbox would be lost.
  [
    '- [x] Anna',
    '<ul class="contains-task-list">\n<li class="task-list-item"><span role="img" aria-label="Erledigt">☑</span> Anna</li>\n</ul>',
  ],
  ['[@Anna](#/owner)', '<p><span class="ui-mention">@Anna</span></p>'],
  [
    '![Bild](https://example.org/?q=geheim)',
    '<p><a href="https://example.org/?q=geheim" target="_blank" rel="noreferrer">Bild</a></p>',
  ],
  ['![Bild](/api/attachments/att_1)', '<p><img src="/api/attachments/att_1" alt="Bild"/></p>'],
])('%s becomes %s', (markdown, html) => {
  expect(render(markdown)).toBe(html);
});
