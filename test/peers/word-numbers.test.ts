/*
 * Checks that the numbers in a rendered .docx preview match what LibreOffice prints for the same
 * document. A Python script builds contracts with hand-written numbering definitions, and
 * LibreOffice turns two HTML lists into further .docx files. Every file then takes two paths:
 * LibreOffice exports it as plain text, and `renderDocx` turns it into HTML, which is reduced to
 * text. Both results pass through `linesOf` before they are compared, so layout differences drop
 * out while numbers, wording and order still count.
 */
import { readFileSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { renderDocx } from '../../server/src/services/preview/docx.ts';
import { hasOfficeJudges, officeJudges } from './libreoffice.ts';

/**
 * This runs when the module loads, even where `describe.runIf` then skips the suite, so creating
 * the judges must not throw on a machine without the office programs.
 */
const judges = officeJudges();

/** Each contract has its own numbering: list id → levels as [format, text, start], and overrides as `num`. */
const CONTRACTS = `
import docx, sys
from docx.oxml import parse_xml
from docx.oxml.ns import nsdecls
from docx.oxml.ns import qn

def numbering(document, abstracts, nums):
    root = document.part.numbering_part.element
    for child in list(root): root.remove(child)
    for number, levels in enumerate(abstracts):
        xml = ''.join(
            f'<w:lvl w:ilvl="{i}"><w:start w:val="{start}"/><w:numFmt w:val="{form}"/>{extra}<w:lvlText w:val="{text}"/>'
            f'<w:pPr><w:ind w:left="{720 * (i + 1)}" w:hanging="360"/></w:pPr></w:lvl>'
            for i, (form, text, start, extra) in enumerate(levels))
        root.append(parse_xml(f'<w:abstractNum {nsdecls("w")} w:abstractNumId="{number}"><w:multiLevelType w:val="multilevel"/>{xml}</w:abstractNum>'))
    for number, (abstract, overrides) in enumerate(nums, 1):
        xml = ''.join(f'<w:lvlOverride w:ilvl="{i}"><w:startOverride w:val="{start}"/></w:lvlOverride>' for i, start in overrides.items())
        root.append(parse_xml(f'<w:num {nsdecls("w")} w:numId="{number}"><w:abstractNumId w:val="{abstract}"/>{xml}</w:num>'))

def write(name, abstracts, nums, paragraphs, styles=()):
    document = docx.Document()
    numbering(document, abstracts, nums)
    for style, num, level in styles:
        properties = document.styles[style].element.get_or_add_pPr()
        for old in properties.findall(qn('w:numPr')): properties.remove(old)
        properties.insert(0, parse_xml(f'<w:numPr {nsdecls("w")}><w:ilvl w:val="{level}"/><w:numId w:val="{num}"/></w:numPr>'))
    for text, num, level, *style in paragraphs:
        paragraph = document.add_paragraph(text, *style)
        if num is not None:
            properties = paragraph._p.get_or_add_pPr()
            properties.append(parse_xml(f'<w:numPr {nsdecls("w")}><w:ilvl w:val="{level}"/><w:numId w:val="{num}"/></w:numPr>'))
    document.save(f'{sys.argv[1]}/{name}.docx')

D = [('decimal', '%1.', 1, ''), ('lowerLetter', '%2)', 1, ''), ('lowerRoman', '%3.', 1, '')]
LEGAL = [('decimal', '%1', 1, ''), ('decimal', '%1.%2', 1, ''), ('decimal', '%1.%2.%3', 1, '')]
between = ('Die Wohnung liegt im zweiten Stock.', None, 0)
write('mietvertrag', [D], [(0, {})], [('Mietsache', 1, 0), between, ('Miete', 1, 0), between, ('Kaution', 1, 0)])
write('paragraphen', [[('decimal', '§ %1', 1, ''), ('decimal', '(%2)', 1, '')]], [(0, {})],
  [('Vertragspartner', 1, 0), ('Erster Absatz', 1, 1), ('Zweiter Absatz', 1, 1), ('Laufzeit', 1, 0), ('Wieder der erste', 1, 1)])
write('fortsetzung', [D], [(0, {}), (0, {0: 3}), (0, {0: 1})],
  [('Eins', 1, 0), ('Zwei', 1, 0), between, ('Drei', 2, 0), ('Vier', 2, 0), between, ('Neu', 3, 0), ('Danach', 3, 0)])
write('buchstaben', [D], [(0, {})],
  [('Pflichten', 1, 0), ('Putzen', 1, 1), ('Heizen', 1, 1), ('innen', 1, 2), ('Rechte', 1, 0), ('Garten', 1, 1),
   ('Frist', 1, 0), ('Ebene ausgelassen', 1, 2), ('Danach', 1, 1)])
write('gliederung', [[(f, t, s, f'<w:pStyle w:val="Heading{i + 1}"/>') for i, (f, t, s, _) in enumerate(LEGAL)]], [(0, {})],
  [('Kauf', None, 0, 'Heading 1'), ('Preis', None, 0, 'Heading 2'), ('Raten', None, 0, 'Heading 3'), between,
   ('Zinsen', None, 0, 'Heading 2'), ('Übergabe', None, 0, 'Heading 1'), ('Ort', None, 0, 'Heading 2')],
  [('Heading 1', 1, 0), ('Heading 2', 1, 1), ('Heading 3', 1, 2)])
write('roemisch', [[('upperRoman', '%1.', 1, ''), ('upperLetter', '%2.', 3, ''), ('decimal', '%1.%2.%3', 1, '')]], [(0, {})],
  [('Teil', 1, 0), ('Abschnitt', 1, 1), ('Punkt', 1, 2), ('Punkt', 1, 2), ('Teil', 1, 0), ('Abschnitt', 1, 1)])
write('formate', [[('decimalZero', '%1', 8, '')], [('lowerLetter', '%1)', 25, '')], [('bullet', '•', 1, '')]], [(0, {}), (1, {}), (2, {})],
  [('a', 1, 0), ('b', 1, 0), ('c', 1, 0), ('d', 2, 0), ('e', 2, 0), ('f', 2, 0), ('g', 2, 0), ('h', 3, 0)])
write('ohne', [D], [(0, {})], [('Eins', 1, 0), ('Keine Nummer', 0, 0), ('Zwei', 1, 0), ('', 1, 0), ('Vier', 1, 0)])
`;

/** Written by LibreOffice itself, from HTML. */
const LETTER = `<ol start="3"><li>Angebot</li><li>Rechnung<ol type="a"><li>Anzahlung</li><li>Rest</li></ol></li></ol><p>Dazwischen</p><ol><li>Neu</li><li>Danach</li></ol>`;
/**
 * Covers the return from an inner list to the outer one: I. Verein, 1. Name, 2. Sitz, then II.
 * Beitrag. Eintritt has only a bullet, which `linesOf` removes.
 */
const RULES = `<ol type="I"><li>Verein<ol><li>Name</li><li>Sitz</li></ol></li><li>Beitrag</li></ol><ul><li>Eintritt</li></ul>`;

/**
 * Removes one leading bullet or hyphen per line, since the two sides may draw it differently, but
 * keeps numbers: `  1.\tMietsache` becomes `1. Mietsache`. Lines left empty are dropped, so
 * spacing between paragraphs doesn't matter, and neither does a bullet without text.
 */
function linesOf(text: string): string[] {
  return text
    .replace(/^\ufeff/, '')
    .split('\n')
    .map((line) =>
      line
        .replace(/^\s*[•◦▪●○■-]\s*/, '')
        .replace(/\s+/g, ' ')
        .trim(),
    )
    .filter(Boolean);
}

describe.runIf(hasOfficeJudges())('the preview of contracts', () => {
  test('shows the clause numbers that LibreOffice prints', async () => {
    // Cutting the file name off the saved path gives the folder that the Python script receives as
    // its argument and writes its contracts to.
    const folder = (await judges.save('brief.html', LETTER)).replace(/\/[^/]*$/, '');
    await judges.python(CONTRACTS, folder);
    const written = await judges.convert('docx:Office Open XML Text', [
      `${folder}/brief.html`,
      await judges.save('satzung.html', RULES),
    ]);
    // These must match the names passed to `write` in `CONTRACTS`. A contract that is missing here
    // is built but not compared.
    const names = [
      'mietvertrag',
      'paragraphen',
      'fortsetzung',
      'buchstaben',
      'gliederung',
      'roemisch',
      'formate',
      'ohne',
    ];
    const files = [...names.map((name) => `${folder}/${name}.docx`), ...written];
    // The results are paired with `files` by index below, so both lists must have the same order.
    const printed = await judges.convert('txt:Text (encoded):UTF8', files);
    for (const [index, file] of files.entries()) {
      const { html } = await renderDocx(readFileSync(file));
      // Closing tags become line breaks before the other tags go; otherwise
      // `<p>Miete</p><p>Kaution</p>` would run together as one line. Because only text survives, a
      // number counts only if the preview writes it as text, not if it leaves it to list markup or
      // styles.
      const shown = html.replace(/<\/(?:p|li|h\d)>/g, '\n').replace(/<[^>]*>/g, '');
      // A soft expectation lets the loop go on after a mismatch, so one run reports all differing
      // documents, each with its path.
      expect.soft(linesOf(shown), file).toEqual(linesOf(readFileSync(printed[index] ?? '', 'utf8')));
    }
  });
});
