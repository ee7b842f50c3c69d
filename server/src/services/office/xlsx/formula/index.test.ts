/*
 * Checks formulas from the outside: each one is put into a small workbook, read with `readSheets`,
 * and judged by the text and tree of its cell or by the exact refusal. Accepted formulas go
 * through `compiled`, which hands back the cell, while refused ones mostly go through `refusalOf`,
 * whose result is compared with the whole German sentence. The message helpers at the top hold
 * wording that several cases share, so a changed message in the compiler has to be changed here
 * too.
 */
import { describe, expect, test } from 'vitest';
import { readSheets } from '../read.ts';
import { refusalOf } from '../testing.ts';
import { FUNCTIONS, GERMAN, XLFN } from './functions.ts';

const HINT = 'englische Funktionsnamen (SUM statt SUMME), Komma als Trenner, Punkt als Dezimalzeichen';
const EXTERNAL = 'externe Bezüge (andere Dateien, Pfade, Adressen) sind nicht erlaubt';
const ONLY_CONSTANTS = 'in {…} stehen nur Zahlen, "Text", TRUE/FALSE oder Fehlerwerte';

const unknownName = (name: string) =>
  `unbekannter Name „${name}“ — erlaubt sind Zellbezüge (A1, $B$2, A1:B9, 'Blatt 2'!A1), Zahlen, "Text", TRUE/FALSE und Funktionen`;
const german = (name: string) => `„${name}“ ist ein deutscher Funktionsname — ${HINT}`;
const missingSheet = (name: string) =>
  `Blatt „${name}“ gibt es in dieser Datei nicht — Bezüge nur auf eigene Blätter`;
/**
 * The function call is itself one level, so `depth - 1` brackets go around it: `nested(64)` has 63
 * brackets plus `ABS`, which is just allowed, and `nested(65)` is one too deep.
 */
const nested = (depth: number) => `${'('.repeat(depth - 1)}ABS(1)${')'.repeat(depth - 1)}`;

/** A workbook with the formula in Kosten!B2, followed by sheets that it can refer to. */
function workbook(formula: string) {
  // The names need different care in a reference: a space and an umlaut put the name in quotes,
  // and the apostrophe must also be doubled.
  const others = ['Kosten 2026', "Anna's", 'Übersicht'].map((name) => ({ name, rows: [] }));
  // The empty first row and the null in column A put the formula at row 1, column 1, counted from
  // 0. The refusals below name this cell as B2.
  return [{ name: 'Kosten', rows: [null, [null, { formula }]] }, ...others];
}

function compiled(formula: string) {
  const cell = readSheets(workbook(formula))[0]?.rows[1]?.[1];
  // Narrows the type so that callers can read `text` and `ast`, and stops a test whose input was
  // not read as a formula.
  if (cell?.t !== 'formula') throw new Error('Not a formula cell');
  return cell;
}

describe('an accepted formula', () => {
  // The sources mix spaces, line breaks, lower case and odd number spellings, because the file
  // gets text written from the tree. Sheet names take the spelling of the workbook, and a range
  // keeps the order of its corners, as in B9:A1.
  test.each([
    [' = sum( b2 : b4 ,\n\u00a01 ) ', 'SUM(B2:B4,1)'],
    ['XLOOKUP(A1,B:B,C:C)&_xlfn.ifna(1,2)', '_xlfn.XLOOKUP(A1,B:B,C:C)&_xlfn.IFNA(1,2)'],
    ['_xlfn.SUM(A1)', 'SUM(A1)'],
    ['LOG10(100)+XFD1048576', 'LOG10(100)+XFD1048576'],
    ['SUM(b9:a1,1 : $3,$a:c,$A$1 : $B$2)', 'SUM(B9:A1,1:$3,$A:C,$A$1:$B$2)'],
    ["'kosten 2026'!a1+übersicht!b2+'anna''s'!c:c", "'Kosten 2026'!A1+'Übersicht'!B2+'Anna''s'!C:C"],
    ["'U\u0308bersicht'!A1", "'Übersicht'!A1"],
    ['IF(a1 <> true,, "a ""b"" ; [c]")', 'IF(A1<>TRUE,,"a ""b"" ; [c]")'],
    ['1e3+.50+1e21+1e-7+0.000001+2.', '1000+0.5+1E+21+1E-7+0.000001+2'],
    ['{-1, -2.5; "a", #n/a}', '{-1,-2.5;"a",#N/A}'],
    ['- - a1 % % >= 2 * -3', '--A1%%>=2*-3'],
    ['ROW()+PI()+TRUE()+SUM(,)', 'ROW()+PI()+TRUE()+SUM(,)'],
  ])('%j is written as %j', (source, text) => {
    expect(compiled(source).text).toBe(text);
  });

  // The sources sit exactly on the limits. For the operators that is 1 + 2 × 4095 characters plus
  // the percent sign, 8192 in all. Two groups of 64 levels side by side show that closed brackets
  // no longer count towards the depth.
  test.each([
    ['64 levels', `${nested(64)}+${nested(64)}`],
    ['8,192 characters of operators', `1${'+1'.repeat(4095)}%`],
    ['a run of 8,191 signs', `${'-'.repeat(8191)}1`],
    ['a text of 255 characters, a doubled quote counting once', `"${'""'.repeat(255)}"`],
  ])('may have %s', (_, source) => {
    // These sources are already in their final spelling, so the text must come back unchanged.
    expect(compiled(source).text).toBe(source);
  });

  test('has normalised ranges, and signs that take precedence over powers', () => {
    // Columns and rows count from 0 and the smaller one comes first, so b9:a1 becomes columns 0 to
    // 1 and rows 0 to 8, and 3:2 spans all columns of rows 1 to 2. The sign is inside the first
    // operand, so it applies before the power.
    expect(compiled('-b9:a1^3:2').ast).toMatchObject({
      first: { t: 'un', x: { ref: { c1: 0, r1: 0, c2: 1, r2: 8 } } },
      rest: [{ op: '^', x: { ref: { c1: 0, r1: 1, c2: 16_383, r2: 2 } } }],
    });
  });
});

describe('a refused formula', () => {
  test.each([
    ['SUMME(A1;A2)', german('SUMME')],
    ['groß(A1)', german('groß')],
    ['WAHR', german('WAHR')],
    ['A1;B1', `Semikolon als Trenner — ${HINT}`],
    ["'C:\\x'!A1", EXTERNAL],
    ["'[Mappe.xlsx]Kosten'!A1", EXTERNAL],
    ['[1]Kosten!A1', 'externe Bezüge ([…]) sind nicht erlaubt'],
    ['WEBSERVICE("https://example.org")', 'Funktion WEBSERVICE ist in Formeln nicht erlaubt'],
    ['_xlfn.hyperlink("x")', 'Funktion HYPERLINK ist in Formeln nicht erlaubt'],
    ['INDI\u0000RECT("A1")', 'Funktion INDIRECT ist in Formeln nicht erlaubt'],
    ["cmd|' /c calc'!A1", unknownName('cmd')],
    ["A1|' /c calc'!A1", '„|“ ist in Formeln nicht erlaubt (keine externen Aufrufe)'],
    ['@A1', '„@“ ist in Formeln nicht erlaubt'],
    ['1+😀', 'Zeichen „😀“ ist in Formeln nicht erlaubt'],
    ['.', 'Zeichen „.“ ist in Formeln nicht erlaubt'],
    ['SUM (A1)', unknownName('SUM')],
    ['A12B', unknownName('A12B')],
    ['\u212A1', unknownName('\u212A1')],
    ['Kosten 2026!A1', unknownName('Kosten')],
    ['Kosten2026!A1', missingSheet('Kosten2026')],
    ['constructor!A1', missingSheet('constructor')],
    ["'Kosten'A1", "Blattname in '…' ohne ! danach"],
    ["'Kosten 2026'!", "nach „'Kosten 2026'!“ fehlt der Zellbezug"],
    ['Kosten! A1', 'nach „Kosten!“ fehlt der Zellbezug'],
    ['XFE1', 'Zellbezug „XFE1“ gibt es in Excel nicht'],
    ['a1:a0', 'Zellbezug „a1:a0“ gibt es in Excel nicht'],
    ['1:1048577', 'Zellbezug „1:1048577“ gibt es in Excel nicht'],
    ['"a""', 'Text in Anführungszeichen ist nicht geschlossen'],
    ['#XYZ+12345', '„#XYZ+123“ ist kein Fehlerwert'],
    ['1e999', 'Zahl „1e999“ ist zu groß'],
    ['{1,{2}}', '{…} lässt sich nicht verschachteln'],
    ['1}', '} ohne {'],
    ['{1', '{ ohne }'],
    ['{1,2;3}', 'die Zeilen in {…} sind unterschiedlich lang'],
    ['{A1}', ONLY_CONSTANTS],
    ['{+1}', ONLY_CONSTANTS],
    ['{-"a"}', ONLY_CONSTANTS],
    ['{1 2}', 'unerwartet in {…}: Wert'],
    ['=1', 'unerwartet: „=“'],
    ['1,5', 'unerwartet: „,“'],
    ['SUM(1 PI())', 'unerwartet: „PI(“'],
    ['1+', 'Formel endet zu früh'],
    ['(1', 'Klammer ) fehlt (stattdessen Ende)'],
    ['SUM(1', 'Klammer ) fehlt'],
    ['ABS()', 'ABS braucht 1 Argument, nicht 0'],
    ['ROW(1,2)', 'ROW braucht 0 bis 1 Argument, nicht 2'],
    ['PI(1)', 'PI braucht 0 Argumente, nicht 1'],
    ['DAYS(1,2,)', 'DAYS braucht 2 Argumente, nicht 3'],
  ])('%j names its cell and the reason', (source, reason) => {
    // The "=" is added here, so the case "=1" is really "==1", of which only one sign is stripped.
    // The message quotes the cleaned source, hence the removed null character. The reasons carry
    // no full stop because the sentence around them adds it.
    expect(refusalOf(workbook(`=${source}`))).toBe(
      `Blatt „Kosten“, Zelle B2: Formel „=${source.replace('\u0000', '')}“ abgelehnt — ${reason}.`,
    );
  });

  // The formats stand inside a text literal, so their quotes are doubled. Quoted parts are ignored
  // by the check, which is why the "d" and "y" in "days" do no harm.
  test.each([
    ['dd.mm.yyyy', true],
    ['#,##0.00 €', true],
    ['0.0%', true],
    ['TT.MM.JJJJ', false],
    ['#.##0,00 €', false],
    ['00', false],
    ['hh:mm', false],
    ['0 ""days""', false],
  ])('the format "%s" of a text is refused if a German Excel cannot read it: %s', (format, isRefused) => {
    const read = () => compiled(`"Stand: "&TEXT(A1,"${format}")`);
    if (isRefused) expect(read).toThrow(`ein deutsches Excel versteht „${format}“ in TEXT nicht`);
    else expect(read).not.toThrow();
  });

  // An excerpt holds at most 80 characters: 64 brackets, the 6 of ABS(1) and 10 closing ones. An
  // emoji takes two, so the quote and 39 emojis make 79, and a 40th would be cut in half. The last
  // case becomes an escape sequence only once its control character is removed, so that check has
  // to follow the cleaning.
  test.each([
    [
      nested(65),
      `Formel „=${'('.repeat(64)}ABS(1)${')'.repeat(10)}…“ abgelehnt — zu tief verschachtelt (höchstens 64 Ebenen).`,
    ],
    [
      `"${'😀'.repeat(128)}"`,
      `Formel „="${'😀'.repeat(39)}…“ abgelehnt — Text in einer Formel ist zu lang (höchstens 255 Zeichen) — mit & aufteilen oder in eine Zelle schreiben.`,
    ],
    [' = ', 'Formel ist leer.'],
    [`1${'+1'.repeat(4096)}`, 'Formel zu lang (höchstens 8.192 Zeichen).'],
    ['"_X00\u000122_"', '„_xHHHH_“ ist in Formeln nicht erlaubt — Excel liest es als Zeichencode.'],
  ])('breaks a rule of length or characters (%#)', (source, message) => {
    expect(refusalOf(workbook(source))).toBe(`Blatt „Kosten“, Zelle B2: ${message}`);
  });
});

test('no German name in the list is also the name of an allowed function', () => {
  // Comparing the filtered names with an empty list makes a failure show which names clash.
  expect([...FUNCTIONS.keys(), ...XLFN.keys()].filter((name) => GERMAN.has(name))).toEqual([]);
});
