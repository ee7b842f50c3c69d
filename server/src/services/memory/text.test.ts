/*
 * Pins the exact output of the memory's text functions: search queries, archive pieces, excerpts,
 * page text and dates. The functions are pure, so the cases share no state and can run in any
 * order. Several inputs are huge or malformed on purpose, because length limits and linear running
 * time are part of what is checked. Expected strings include quoting and term order, so a change
 * to the spelling rules shows up here as well.
 */
import { expect, test } from 'vitest';
import {
  chunk,
  contentWords,
  excerpt,
  formatDateDe,
  ftsQuery,
  ftsTerms,
  htmlToText,
  keywordOnly,
  shorten,
  trigramQuery,
  trigramTerms,
} from './text.ts';

// Each row holds a question, its word query and its substring query. Null means that nothing is
// left to search for, as when only stop words and a single letter remain. Quotation marks, `:*`
// and `NEAR(` must come out as plain quoted words, never as query syntax.
test.each([
  [
    'Wo ist das Haus für Q3-Budget?',
    '"haus" OR ("q3-budget" OR "q3budget") OR "q3" OR "budget"',
    '"haus" OR "häuse" OR "q3-budg" OR "q3-büdge"',
  ],
  ['Hallo, danke! x', null, null],
  ['KI für Bücher.', '("ki" OR "kı") OR ("bücher" OR "buecher" OR "büch" OR "buech")', '"bücher"'],
  ['re-in-Text', '("re-in-text" OR "reintext" OR "reıntext") OR "re" OR "text"', '"re-in-tex"'],
  ['8,50 € oder 412,50 €?', '"8,50" OR "412,50" OR "412"', null],
  ['"a" OR text:* NEAR(', '"text" OR "near"', '"text" OR "near"'],
])('searches for the content words of %s', (question, byWords, bySubstrings) => {
  expect([ftsQuery(question), trigramQuery(question)]).toEqual([byWords, bySubstrings]);
});

test('limits the search terms of a hostile question', () => {
  const joined = Array.from({ length: 4000 }, (_, number) => `w${number}`).join('-');
  expect(ftsTerms(joined)).toHaveLength(48);
  // The joined word is longer than 80 characters, so only its parts become terms.
  expect(ftsTerms(joined)).not.toContain(`"${joined}"`);
  expect(trigramTerms('x'.repeat(16_000))).toEqual([`"${'x'.repeat(40)}"`]);
  // The cap of 48 counts terms, but one term can list many spellings, so the total length is
  // checked too.
  const numbers = Array.from({ length: 4000 }, (_, number) => `0341 ${9_988_776 + number}`).join(', ');
  expect(ftsTerms(numbers).join('').length).toBeLessThan(100_000);
  expect(ftsTerms('4711 '.repeat(4000))).toHaveLength(1);
  // Three different words never reach the limit of 16, so the whole text is read.
  expect(contentWords('eins zwei drei '.repeat(100_000))).toEqual(['eins', 'zwei', 'drei']);
});

test('splits texts at headings, paragraphs and sentences, and each piece repeats the end of the previous one', () => {
  expect([chunk(' \n '), chunk('a'.repeat(1800)).length]).toEqual([[], 1]);
  // The overlap starts after a space. Without one nothing is repeated, and the lengths add up to
  // exactly 5000.
  expect(chunk('a'.repeat(5000)).map((piece) => piece.length)).toEqual([1800, 1800, 1400]);
  expect(chunk('Eins.\r\n# Zwei\nText', 12)).toEqual(['Eins.', '# Zwei\nText']);
  const sentences = Array.from({ length: 12 }, (_, number) => `Satz Nummer ${number}.`).join(' ');
  const pieces = chunk(sentences, 60);
  expect(pieces[0]).toBe('Satz Nummer 0.\n\nSatz Nummer 1.\n\nSatz Nummer 2.');
  // The overlap is 15% of 60, so 9 characters: "Nummer 2." loses its first, possibly torn word and
  // leaves "2.".
  expect(pieces[1]).toMatch(/^2\.\n\nSatz Nummer 3\./);
});

test('splits a long table between its rows, and repeats the names of its columns', () => {
  const rows = Array.from(
    { length: 90 },
    (_, number) => `| Dr. Seidl ${number} | ${number}.250,50 € | 60 € |`,
  );
  const names = '| Kunde | Angebot | offen |\n| :-- | --: | --- |\n';
  const pieces = chunk(`Ada: Das ist offen:\n${names}${rows.join('\n')}`);
  expect(pieces.map((piece) => piece.split(names).length - 1)).toEqual([1, 1]);
  expect(rows.filter((row) => !pieces.some((piece) => piece.includes(row)))).toEqual([]);
  // The empty string in the set comes from whitespace at the edge of a piece.
  const amounts = chunk('1.250,50 '.repeat(400)).flatMap((piece) => piece.split(/\s+/));
  expect(new Set(amounts)).toEqual(new Set(['1.250,50', '']));
});

test('an excerpt tears no amount', () => {
  const text = 'Das Angebot für Frau Seidl beträgt 1.250,50 € im Monat';
  // With a maximum of 40, the cut after 39 characters would end in "1.25", so the excerpt goes
  // back to "beträgt".
  const ends = Array.from({ length: 20 }, (_, more) => excerpt(text, 'Seidl', 30 + more).slice(0, -1));
  expect(ends.filter((end) => !`${text} `.startsWith(`${end} `))).toEqual([]);
});

test('an excerpt of a table has the row that was asked for, and the names of the columns', () => {
  const rows = ['Huber', 'Seidl', 'Lang'].flatMap((family, index) =>
    ['Anna', 'Karl', 'Maria', 'Josef'].map((name) => `| ${name} ${family} | ${index}.480,50 € | 60 € |`),
  );
  const table = ['Lena: Hier sind sie:', '| Kunde | Umsatz | offen |', '| --- | --: | --: |', ...rows].join(
    '\n',
  );
  // Other rows match "Anna" or "Seidl" alone. The best single row adds less than one whole match
  // to a passage's score, so it only decides between passages with equally many words.
  const passage = excerpt(table, 'Was hat Anna Seidl noch offen?', 300);
  expect(passage).toMatch(
    /^…\n\| Kunde \| Umsatz \| offen \|\n(?:.*\n)*\| Anna Seidl \| 1\.480,50 € \| 60 € \|\n/,
  );
  expect(passage.length).toBeLessThanOrEqual(300);
});

test('never splits a surrogate pair', () => {
  // The leading "a" puts each pair at an odd index, so a plain cut at 1800 would fall inside one.
  const faces = `a${'😀'.repeat(2000)}`;
  const passage = excerpt(`${faces} Möller ${faces}`, 'moller', 700);
  expect([...chunk(faces), shorten(faces, 10), passage].every((piece) => piece.isWellFormed())).toBe(true);
  expect([passage.includes('Möller'), passage.length <= 700]).toEqual([true, true]);
  expect(chunk(faces).join('')).toBe(faces);
});

test('extracts the text of a page, in linear time even if the page is broken', () => {
  expect(
    htmlToText(
      '<style>p{}</style><h2 class="x">Preise</h2><ul><li>A &amp; B</li></ul><table><td>1<td>2</table><script>x()',
    ),
  ).toBe('## Preise\n\n- A & B\n\n| 1 | 2\nx()');
  expect(
    htmlToText('Lamm&shy;brat&#173;wurst f&uuml;r &Ouml;lixdorf&#x3a; 2.750&nbsp;&euro;&#10;&foo;'),
  ).toBe('Lammbratwurst für Ölixdorf: 2.750 € &foo;');
  const start = performance.now();
  // About two million characters of tags that never close, where rescanning to the end for each
  // tag would take quadratic time.
  htmlToText('<script<h1<li<'.repeat(150_000));
  expect(performance.now() - start).toBeLessThan(2000);
});

test('excludes very short texts and raw data from vectors', () => {
  // In order: one character below the minimum of 25, 300 characters of the Base64 alphabet, and
  // 201 table lines where more than 200 count as raw.
  expect(['x'.repeat(24), 'QUJD'.repeat(75), 'a | b\n'.repeat(201)].map(keywordOnly)).toEqual([
    true,
    true,
    true,
  ]);
  expect(keywordOnly('Die Firma sitzt in Köln und hat Mitarbeiter.')).toBe(false);
});

test('formats dates in the time zone of Berlin', () => {
  // 23:30 UTC is 01:30 the next day in Berlin's summer time.
  expect(formatDateDe('2026-07-11T23:30:00Z')).toBe('12.07.2026');
});
