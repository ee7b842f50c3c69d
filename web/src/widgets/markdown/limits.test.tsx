/*
 * Checks the limits from both sides: blocks over them come out as plain text between formatted
 * neighbours, while long ordinary texts pass unchanged. Most cases compare rendered HTML, but the
 * ordinary texts go straight to `maskCostlyBlocks`.
 */
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { maskCostlyBlocks } from './limits.ts';
import { chatHtml as render } from './testing.tsx';

const escaped = (text: string) => renderToStaticMarkup(text);

// Each block exceeds a limit by itself. With 16 tabs, a list line has 17 characters of prefix plus
// 3 more columns per tab, 65 in all and over 64. In the last table, the final row's 400 bars make
// all 2503 lines cost 100 each.
test.each([
  ['nested quotes', `${'>'.repeat(3000)} x`],
  ['nested lists', `${'- '.repeat(3000)}x`],
  [
    'lists nested by indentation',
    Array.from({ length: 200 }, (_, depth) => `${'\t'.repeat(depth)}- x`).join('\n'),
  ],
  ['nested emphasis', `${'*'.repeat(9000)}x${'*'.repeat(9000)}`],
  ['emphasis over many lines', `${'*a **a\n'.repeat(1500)}x${'\na** a*'.repeat(1500)}`],
  ['nested pictures', `${'!['.repeat(3000)}a${'](b)'.repeat(3000)}`],
  ['rows under a rule that makes no table', `|a|\n|-|-|${'\n|~a ~a ~a ~a'.repeat(900)}`],
  ['numbers that start no list', `a${'\n2. *a *a *a *a'.repeat(900)}`],
  ['a quote with thousands of lines', `> a${'\rb'.repeat(16_000)}`],
  ['thousands of underlined headings', `a${'\n=\na'.repeat(2000)}`],
  ['a table of a million cells', `${'|a'.repeat(400)}\n${'|-'.repeat(400)}${'\na'.repeat(2500)}`],
  ['a table of a million cells by its last row', `|a|\n|-|${'\na'.repeat(2500)}\n${'|a'.repeat(400)}`],
])('%s: the block is plain text, and its neighbours are formatted', (_name, block) => {
  const html = render(`**davor**\n\n${block}\n\n**danach**`);
  // The classes of the outermost element depend on the longest word.
  expect(html.slice(html.indexOf('>') + 1)).toBe(
    `<p><strong>davor</strong></p>\n<p class="ui-prose-plain">${escaped(block)}</p>\n<p><strong>danach</strong></p></div>`,
  );
});

test('the limits apply to all blocks of a text together', () => {
  // A paragraph has 1000 marks and costs 1,000,000 of the 1,440,000 allowed. Only the first one
  // fits, which leaves 500 `<em>`.
  const html = render(`${'*a* '.repeat(500)}\n\n`.repeat(50));
  expect(html.match(/<em>/g)).toHaveLength(500);
});

// A table row here has 17 marks and is free, but 500 rows counted as one paragraph would cost 8500
// squared.
test.each([
  [
    'table',
    `## Liste\n| Kunde | Seite |\n|---|--:|${'\n| **Weber** | [Seite](https://example.org/a_b) |'.repeat(500)}`,
  ],
  ['list', `Das sind sie:${'\n- **Weber**, [Seite](https://example.org/a_b)'.repeat(500)}`],
  [
    'numbered list',
    Array.from({ length: 500 }, (_, index) => `${index + 1}. **Weber**, _offen_.`).join('\n'),
  ],
  ['report', 'Ein Satz mit **Wort**, `Code` und (Klammer).\n\n> Zitat\n\n- a\n  - b\n\n'.repeat(500)],
])('a long ordinary %s is not masked', (_name, text) => {
  expect(maskCostlyBlocks(text)).toBe(text);
});

test('a code block over the limits keeps its text', () => {
  // The 400 lines exceed the inline limit, and the 100 quote markers exceed the prefix limit.
  const code = `${'  {"a_b": ["*", "<c>"]},\n'.repeat(400)}\n${'>'.repeat(100)}\n`;
  expect(render(`\`\`\`json\n${code}\`\`\`\n*Ende*`)).toContain(
    `<pre><code class="language-json">${escaped(code)}</code></pre>\n<p><em>Ende</em></p>`,
  );
});
