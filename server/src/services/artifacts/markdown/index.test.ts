/*
 * Tests the conversion of Markdown from admission to the finished page. Most tests start a fake
 * child whose behaviour is chosen by the Markdown text itself, which makes hanging, crashing and
 * malformed answers repeatable. One test runs the real child and compares it with a direct
 * conversion, and the last one checks the frame around the body. Each test gets its own
 * MarkdownPages, so slots, agent counts and remembered failures do not carry over.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { childCount } from '#base/child-run/index.ts';
import { markdownBody } from './convert.ts';
import { MARKDOWN_TOO_COMPLEX, type MarkdownOptions, MarkdownPages } from './index.ts';
import { markdownAsPage } from './testing.ts';

const FAKE = { entry: new URL('../../../../../test/fakes/child.mjs', import.meta.url) };
const ABORTED = { ok: false, reason: 'aborted', error: 'Abgebrochen — die Seite wurde nicht gespeichert.' };
const COMPLEX = { ok: false, reason: 'complex', error: MARKDOWN_TOO_COMPLEX };

let pages: MarkdownPages;
beforeEach(() => {
  pages = new MarkdownPages();
  // Answers with a wrong shape are logged with console.warn, which would clutter the test output.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(async () => {
  pages.stopMarkdown();
  // A slot is free only when its child process has ended, so the next test must wait for that and
  // not just for the kill.
  await expect.poll(() => pages.markdownLoad()).toMatchObject({ active: 0, waiting: 0 });
  vi.restoreAllMocks();
});

/** Starts a conversion with a fake child. `behaviour` names an entry in `test/fakes/child.mjs`. */
function play(behaviour: string, options: Partial<MarkdownOptions> = {}) {
  // The limit of 10 bytes keeps the boundary cases below short. `options` comes last and can
  // override it.
  return pages.renderMarkdown('Titel', behaviour, { max: 10, child: FAKE, ...options });
}

it('runs two children, lets six conversions wait, and counts two for each agent', async () => {
  const stop = new AbortController();
  const { signal } = stop;
  // Nothing is awaited here, because the first two calls must take both slots and stay there. The
  // five calls without an agent and the second one for ada then fill the queue of six.
  const held = [play('hang', { agent: 'ada', signal }), play('hang', { agent: 'ben', signal })];
  held.push(
    ...Array.from({ length: 5 }, () => play('hang', { signal })),
    play('hang', { agent: 'ada', signal }),
  );
  expect(childCount('Markdown')).toBe(2);
  expect(pages.markdownLoad()).toEqual({ active: 2, waiting: 6, remembered: 0 });
  // ada has one running and one waiting conversion, and the limit per agent is checked before the
  // queue. ben has only one, so his call gets as far as the full queue.
  expect(await play('hang', { agent: 'ada' })).toMatchObject({ reason: 'busy' });
  expect(await play('hang', { agent: 'ben' })).toMatchObject({ reason: 'queue' });

  stop.abort();
  expect(await Promise.all(held)).toEqual(held.map(() => ABORTED));
  // Succeeds only if the aborted conversions no longer count for ada.
  expect(await play('body Text', { agent: 'ada' })).toEqual({ ok: true, body: 'Text' });
});

it('remembers for an hour, per title, that a text was too complex', async () => {
  // An aborted signal shows whether a text is remembered without starting a child. The memory is
  // checked before the signal, so a known text gives `complex` and any other gives `aborted`.
  const signal = AbortSignal.abort();
  expect(await play('signal SIGKILL')).toEqual(COMPLEX);
  const again = play('signal SIGKILL', { signal });
  expect(childCount('Markdown')).toBe(0);
  expect(await again).toEqual(COMPLEX);
  // The title is part of the key, so the same Markdown under another title is not known as too
  // complex.
  expect(await pages.renderMarkdown('Anderer', 'signal SIGKILL', { max: 10, signal })).toEqual(ABORTED);

  // One millisecond more than an hour has passed, so the entry has expired. The lookup itself
  // removes it, which is why the count below is 0.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3_600_001);
  expect(await play('signal SIGKILL', { signal })).toEqual(ABORTED);
  expect(pages.markdownLoad().remembered).toBe(0);
});

// With a limit of 10, a body of 10 bytes passes and one of 11 is refused. A reported size must
// exceed the limit, so 11 is accepted and 10 contradicts itself. An answer with two fields is
// refused too, and an error text of 201 characters is cut to 200.
it.each([
  ['body 1234567890', { ok: true, body: '1234567890' }],
  ['body 12345678901', 'Antwort unlesbar'],
  ['json {"tooLarge":11}', { ok: false, reason: 'too-large', bytes: 11 }],
  ['json {"tooLarge":10}', 'Antwort unlesbar'],
  ['json {"tooLarge":11,"error":"x"}', 'Antwort unlesbar'],
  ['json []', 'Antwort unlesbar'],
  ['garbage', 'Antwort unlesbar'],
  [`json {"error":"${'x'.repeat(201)}"}`, `(${'x'.repeat(200)})`],
  ['exit 3', 'Umwandler beendet: Code 3'],
])('reads the answer of %s', async (behaviour, expected) => {
  // A plain string in the table stands for a failure whose message contains it. An object is the
  // complete expected result.
  const failed = { ok: false, reason: 'failed', error: expect.stringContaining(String(expected)) };
  expect(await play(behaviour)).toEqual(typeof expected === 'string' ? failed : expected);
  expect(pages.markdownLoad().remembered).toBe(0);
});

it('converts tables, tasks and footnotes in the real child, and lets no HTML through', async () => {
  const markdown = [
    '| a |\n|---|\n| 1 |',
    '- [x] ~~fertig~~',
    'Text[^1] <script>alert(1)</script> [Link](javascript:alert(1)) https://norvd.example',
    '[^1]: Größe',
  ].join('\n\n');
  const result = await pages.renderMarkdown('Titel', markdown, { max: 2_000_000 });
  const body = result.ok ? result.body : '';
  expect(body).toBe(markdownBody(markdown));
  for (const part of [
    '<table>',
    'type="checkbox" aria-label="Erledigt"',
    '<del>',
    '>Fußnoten</h2>',
    'Zurück zur Textstelle 1"',
  ]) {
    expect(body).toContain(part);
  }
  expect(body).not.toMatch(/<script|javascript:/);
  // The refusal reports the size of the whole body in bytes. Letters such as ß take two bytes in
  // UTF-8, so the length of the string would be too small.
  expect(await pages.renderMarkdown('Titel', markdown, { max: 10 })).toMatchObject({
    reason: 'too-large',
    bytes: Buffer.byteLength(body),
  });
});

// Blank lines before the heading are allowed, but `## Kapitel` and `#Tag` do not count as a title.
// The `$&` in the given title would show up as a wrong result if the title were ever inserted as a
// replacement pattern.
it.each([
  ['# Titel', '<main class="doc">\n<h1>Titel</h1>\n</main>'],
  ['\n \n# Eigener', '<main class="doc">\n<h1>Eigener</h1>\n</main>'],
  ['## Kapitel', '<main class="doc">\n<h1>A &lt;b&gt; &amp; $&amp;</h1>\n<h2>Kapitel</h2>\n</main>'],
  ['#Tag', '<main class="doc">\n<h1>A &lt;b&gt; &amp; $&amp;</h1>\n<p>#Tag</p>\n</main>'],
])('sets the title above %j unless the text has one', (markdown, main) => {
  expect(markdownAsPage('A <b> & $&', markdown)).toContain(main);
});
