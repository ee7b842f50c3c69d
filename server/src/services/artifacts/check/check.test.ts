/*
 * Tests the rule check for pages that an agent writes. Small sources go through `checkArtifact`,
 * and the findings are compared as short texts of rule and place. Further tests cover the limits
 * on the number of findings, the wording for the agent, the blueprints, which must pass their own
 * rules, and the running time on very large broken pages.
 */
import { readFileSync } from 'node:fs';
import { describe, expect, it } from 'vitest';
import { craftPath } from '../kit/paths.ts';
import { kitTemplate } from '../kit/tool.ts';
import { checkArtifact, findingsText } from './index.ts';

/** Creates a page with the kit, a title and a tint, which breaks no rule by itself. */
function page(body: string, css = ''): string {
  return `<html data-tint><title>Kosten</title><!-- tessel:css --><style>${css}</style><body>${body}</body>`;
}

/**
 * Keeps the order of the findings, because the tests also compare the order, and leaves out their
 * wording.
 */
function found(source: string): string[] {
  return checkArtifact(source).map(({ rule, where }) => `${rule}: ${where}`);
}

describe('the rule check', () => {
  // Rows with an empty list are as important as the others, since they mark where a rule ends:
  // 360px fits and 361px is reported, `100dvh` is reported and `100svh` is not. A width of 900px
  // passes within a `min-width` media query, because `withoutWideMedia` cuts that block out first.
  it.each<[flaw: string, source: string, findings: string[]]>([
    [
      'a fixed colour',
      page('', 'a { border: 1px solid #ccc }'),
      ['color: <style>, Zeile 1: border: 1px solid #ccc'],
    ],
    ['a colour in an attribute', page('\n<p style="color:rgb(0 0 0)">'), ['color: style-Attribut, Zeile 2']],
    [
      'colours in url() and var()',
      page('', 'a { background: url(data:#fff); color: var(--a, #fff); fill: red }'),
      [],
    ],
    ['a token without a dark value', page('', ':root { --a: #fff }'), ['dark: Farb-Tokens in :root']],
    ['a token with one', page('<script>"prefers-color-scheme: dark"</script>', ':root { --a: #fff }'), []],
    ['tokens that are no colours', page('', ':root { --hue: 20; --a: var(--b) }'), []],
    ['an emoji in a heading', page('<h2>🚀 Ziele</h2>'), ['emoji: <h2> „🚀 Ziele“']],
    ['an emoji as a bullet', page('<li> <b>✅ Fertig seit Montag</b>'), ['emoji: <li> „✅ Fertig…“']],
    ['a flag', page('<button>Deutsch 🇩🇪</button>'), ['emoji: <button> „Deutsch 🇩🇪“']],
    ['text symbols', page('<h2>© ✔ → Ziele</h2><p>🚀</p>'), []],
    ['a symbol shown as emoji', page('<th>✔\uFE0F</th>'), ['emoji: <th> „✔\uFE0F“']],
    ['a placeholder', page('\n\nLorem Ipsum'), ['placeholder: Zeile 3']],
    ['a full screen', page('', 'a{}\n.b { min-height: 100dvh }'), ['fullscreen: <style>, Zeile 2']],
    ['another height', page('', '.b { height: 100svh }'), []],
    [
      'a card in a card',
      page('<div class="card"><p>a<p>b\n<a class="x card">c</a></div>'),
      ['nested-cards: Zeile 2'],
    ],
    [
      'cards side by side',
      page('<div class="card"><p></div><div class="card"></div><!--<i class="card">-->'),
      [],
    ],
    ['a fixed width', page('', '.a { width: 720px }'), ['width: <style>: width: 720px']],
    [
      'widths that fit',
      page('', '.a{width:360px;max-width:900px}@media (min-width:60rem){.a{width:900px}}'),
      [],
    ],
    [
      'a width for narrow screens',
      page('', '@media print { .a { min-width: 361px } }'),
      ['width: <style>: min-width: 361px'],
    ],
    ['no title', '<html data-tint><!-- tessel:css -->', ['title: <title>']],
    ['the title of the template', '<!-- tessel:js --><title> Seitenname </title>', ['title: <title>']],
    [
      'two main buttons',
      page(
        '<a class="button">A</a><button class="button">B</button><button class="button" data-variant="ghost">C</button>',
      ),
      ['primary-button: 2 Knöpfe ohne data-variant'],
    ],
    ['a main button per dialog', page('<a class="button">A</a><dialog><a class="button">B</a></dialog>'), []],
    [
      'controls without the kit',
      '<title>A</title><button>',
      ['kit: Bedienelemente ohne Kit', 'design: ganze Seite'],
    ],
    ['tokens of its own', '<title>A</title><style>@media screen { a{} html { --a: 1px } }</style>', []],
    ['web fonts', page('<!-- fonts.gstatic.com -->'), ['fonts: <link> zu Google Fonts']],
  ])('reads %s', (_flaw, source, findings) => {
    // Compares the whole list, so a row also fails if another rule reports something in its
    // source.
    expect(found(source)).toEqual(findings);
  });

  it('reports at most eight findings, important rules first, and at most three per rule', () => {
    const source = [
      '<style>:root { --own: #123 }',
      ...Array.from({ length: 4 }, () => 'a { color: #fff }'),
      'a { height: 100vh; width: 900px }</style>',
      '<h1>🚀</h1> lorem ipsum',
      '<div class="card"><div class="card"></div></div>',
      '<a class="button"></a><a class="button"></a><link href="https://fonts.googleapis.com/css">',
    ].join('\n');
    expect(found(source)).toEqual([
      'color: <style>, Zeile 2: color: #fff',
      'color: <style>, Zeile 3: color: #fff',
      'color: <style>, Zeile 4: color: #fff',
      'dark: Farb-Tokens in :root',
      'emoji: <h1> „🚀“',
      'placeholder: Zeile 7',
      'fullscreen: <style>, Zeile 6',
      'nested-cards: Zeile 8',
    ]);
    // One line of introduction and one line for each of the eight findings.
    expect(findingsText(checkArtifact(source)).split('\n')).toHaveLength(9);
  });

  it('words its findings for the agent', () => {
    expect(findingsText([])).toBe('');
    expect(findingsText(checkArtifact(page('lorem ipsum')))).toBe(
      ' Prüfung: ein Befund — bessere sie in derselben Seite nach (gleiche id):\n' +
        '- Zeile 1: Echten Inhalt aus deiner Arbeit einsetzen — keine Platzhalter',
    );
  });

  it.each(['document', 'overview', 'tool', 'showpiece'])('finds no fault in the blueprint "%s"', (kind) => {
    const blueprint = readFileSync(craftPath('blueprints', `${kind}.md`), 'utf8');
    const piece = (pattern: RegExp) => pattern.exec(blueprint)?.[0] ?? '';
    // The title has to change because the template's own title is a finding. Style and main
    // content are inserted through functions, since `replace` would otherwise interpret a `$`
    // sequence in the blueprint's text.
    const source = kitTemplate()
      .replace(/<html.*>/, piece(/<html.*>/))
      .replace('Seitenname', 'Heizung im Hinterhaus')
      .replace(/<style>.*<\/style>/s, () => piece(/<style>.*<\/style>/s))
      .replace(/<main.*<\/main>/s, () => piece(/<main.*<\/main>/s));
    // `piece` returns an empty text if the blueprint lacks a part, and the replacement then
    // deletes that part from the page. This makes sure that the page has a tint before an empty
    // list of findings counts as success.
    expect(source).toContain('data-tint');
    expect(found(source)).toEqual([]);
  });

  it('checks a hostile page of 2 MB quickly', () => {
    for (const piece of [
      '<',
      '<a>',
      'class="',
      '--',
      '{',
      '@media ',
      'color:url(',
      ' style="a',
      '<h2>🚀',
      '<style>',
    ]) {
      // `repeat` drops the fraction, so `<a>` is repeated 666,666 times. The run is used twice,
      // once as CSS and once as markup, which gives about four million characters. Many pieces
      // open something that is never closed, so a search that ran to the end from each of them
      // would be quadratic.
      const run = piece.repeat(2_000_000 / piece.length);
      const started = performance.now();
      checkArtifact(`<style>${run}</style>${run}`);
      // This allows for a very busy machine. A quadratic search would take minutes.
      expect(performance.now() - started, piece).toBeLessThan(10_000);
    }
  });
});
