import type { Nodes } from 'mdast';
import { expect, test } from 'vitest';
import { parseMarkdown } from './index.ts';

/** The first line of a text that was wrapped before the next word. */
const WRAPPED = 'Wir sind mit allen Kindern und mit vielen ihrer Eltern schon am';

/**
 * Writes a parsed text with `/` for line breaks, `¶` between paragraphs, `#` before headings, `—` for rules, and list
 * items as `(1 …)` or `(• …)`.
 */
function outline(node: Nodes): string {
  switch (node.type) {
    case 'break':
      return '/';
    case 'thematicBreak':
      return '—';
    case 'heading':
      return `# ${node.children.map(outline).join('')}`;
    case 'list': {
      const mark = (index: number) => (node.ordered ? (node.start ?? 1) + index : '•');
      return node.children.map((item, index) => `(${mark(index)} ${outline(item)})`).join('');
    }
    case 'root':
    case 'listItem':
      return node.children.map(outline).join('¶');
    default:
      if ('children' in node) return node.children.map(outline).join('');
      return 'value' in node ? node.value : '';
  }
}

test.each([
  // Dates and ordinal numbers stay as they were written, each on its own line.
  ['- 12. Mai: Ausflug\n- 20. Mai: Elternabend', '(• 12. Mai: Ausflug)(• 20. Mai: Elternabend)'],
  ['3. Juni im Westbad\n10. Juni im Westbad', '3. Juni im Westbad/10. Juni im Westbad'],
  ['1. Klasse\n3. Klasse\n4. Klasse', '1. Klasse/3. Klasse/4. Klasse'],
  ['1. Herren: Samstag\n1. Damen: Sonntag', '1. Herren: Samstag/1. Damen: Sonntag'],
  ['- 1. Klasse\n- 2. Klasse', '(• 1. Klasse)(• 2. Klasse)'],
  ['1. Mai ist frei', '1. Mai ist frei'],
  ['10. bis 12. Juni\n11. **Juli**', '10. bis 12. Juni/11. Juli'],
  ['12. 5. Geburtstag\n13. 5. Elternabend', '12. 5. Geburtstag/13. 5. Elternabend'],
  ['2026. Das war ein gutes Jahr.', '2026. Das war ein gutes Jahr.'],
  ['3. Juni\n\n10. Juni', '3. Juni¶10. Juni'],
  ['> 12. Mai\n> 20. Mai', '12. Mai/20. Mai'],
  ['1) Fenster\n3) Tür', '1) Fenster/3) Tür'],
  ['1. [x] Anna\n3. [ ] Ben', '1. ☑ Anna/3. ☐ Ben'],
  // A list below a line with a date stays a list.
  ['12. Mai\n    - Bus\n    - Rad\n20. Mai\n    - zu Fuß', '12. Mai¶(• Bus)(• Rad)¶20. Mai¶(• zu Fuß)'],
  // A sentence that was wrapped before a number goes on, and a list of dates keeps its lines.
  [`${WRAPPED}\n1. Mai im Bad`, `${WRAPPED}\n1. Mai im Bad`],
  [`${WRAPPED}\n12. Mai im Bad`, `${WRAPPED}\n12. Mai im Bad`],
  ['Termine:\n1. Mai: frei\n12. Mai: Ausflug', 'Termine:/1. Mai: frei/12. Mai: Ausflug'],
  ['Termine:\n12. Mai: Ausflug\n20. Mai: Fest', 'Termine:/12. Mai: Ausflug/20. Mai: Fest'],
  ['12.05. Ausflug\n20.05. Fest', '12.05. Ausflug/20.05. Fest'],
  ['Termine\n12.5.2026: Ausflug\n20.5.2026: Fest', 'Termine/12.5.2026: Ausflug/20.5.2026: Fest'],
  ['5.–7. Mai: zu\n12./13. Juni: zu', '5.–7. Mai: zu/12./13. Juni: zu'],
  ['**12. Mai:** Bad\n**20. Mai:** Fest', '12. Mai: Bad/20. Mai: Fest'],
  [`${WRAPPED}\n**12. Mai** im Bad`, `${WRAPPED}\n12. Mai im Bad`],
  ['Ablauf:\n8:30 Uhr Bus\n10–12 Uhr Zoo', 'Ablauf:/8:30 Uhr Bus/10–12 Uhr Zoo'],
  ['Offen\nMo–Fr 8–12 Uhr\nSamstag, 9. Mai', 'Offen/Mo–Fr 8–12 Uhr/Samstag, 9. Mai'],
  ['**Wann:** 12. Mai\n**Wo**: Turnhalle\nKosten: 5 €', 'Wann: 12. Mai/Wo: Turnhalle/Kosten: 5 €'],
  [`${WRAPPED}\nSee: Kommt mit`, `${WRAPPED}\nSee: Kommt mit`],
  [`${WRAPPED}\n12.05. im Bad`, `${WRAPPED}\n12.05. im Bad`],
  [`Termine\n12. Mai: ${WRAPPED}\n20. Mai: Fest`, `Termine/12. Mai: ${WRAPPED}/20. Mai: Fest`],
  // A line that had room for the next word was ended on purpose, as in letters.
  [
    'Viele Grüße\n**Anna\nMüller**\nanna@example.org\nBerlin',
    'Viele Grüße/Anna/Müller/anna@example.org/Berlin',
  ],
  ['Wann: 12. Mai\nWo: Bad\nWir freuen uns', 'Wann: 12. Mai/Wo: Bad/Wir freuen uns'],
  [`- ${WRAPPED}\n  See`, `(• ${WRAPPED}\nSee)`],
  [
    'Wir sind mit allen Kindern\nDonaudampfschifffahrtsgesellschaftsfahrgäste',
    'Wir sind mit allen Kindern\nDonaudampfschifffahrtsgesellschaftsfahrgäste',
  ],
  // A dashed line makes no heading of several lines, and neither do the dashes above a signature.
  ['Arbeit 480 €\nMaterial 120 €\n-----\nGesamt 600 €', 'Arbeit 480 €/Material 120 €¶—¶Gesamt 600 €'],
  ['Viele Grüße\n--\nAnna', 'Viele Grüße¶—¶Anna'],
  ['Angebot\n---\nText', '# Angebot¶Text'],
  // So do lists whose marks Markdown does not know.
  ['(1) Miete\n(2) Kaution', '(1) Miete/(2) Kaution'],
  ['Bitte schicken:\na) Ausweis\nb) Foto', 'Bitte schicken:/a) Ausweis/b) Foto'],
  ['1.) Fenster\n2.) Tür', '1.) Fenster/2.) Tür'],
  ['1.1 Miete\n1.2 Kaution\n1.10 Ende', '1.1 Miete/1.2 Kaution/1.10 Ende'],
  ['A) Ja\nB) Nein', 'A) Ja/B) Nein'],
  ['I. Antrag\nII. Begründung', 'I. Antrag/II. Begründung'],
  ['Es fehlen\na. Ausweis\nb. Foto', 'Es fehlen/a. Ausweis/b. Foto'],
  [`${WRAPPED}\nd. h. heute,`, `${WRAPPED}\nd. h. heute,`],
  ['§ 1 Mietsache\n§ 2 Miete', '§ 1 Mietsache/§ 2 Miete'],
  [`${WRAPPED}\n(2) des Monats`, `${WRAPPED}\n(2) des Monats`],
  // Cells of tables can hold lists only as HTML.
  ['| Raum |\n|---|\n| Bad:<ul><li>Boden</li><li>Wanne</li></ul>neu |', 'RaumBad:/• Boden/• Wanne/neu'],
  ['| Raum |\n|---|\n| <ol><li>Boden</li><li>Wanne</li></ol> |', 'Raum1. Boden/2. Wanne'],
  // The sign of a range is no bullet.
  ['- 3. - 5. Juni\n- 24. - 31.12.', '(• 3. - 5. Juni)(• 24. - 31.12.)'],
  ['3. - 5. Juni\n   - Bus\n10. - 12. Juni', '3. - 5. Juni/- Bus/10. - 12. Juni'],
  ['3. + 4. Klasse', '(3 + 4. Klasse)'],
  ['1. - Bus\n2. - Rad', '(1 (• Bus))(2 (• Rad))'],
  // Calculations keep their signs and lines.
  ['1.000 €\n- 50 € Rabatt\n+ 190 € MwSt.\n= **1.140 €**', '1.000 €/- 50 € Rabatt/+ 190 € MwSt./= 1.140 €'],
  ['Netto: 1.000 €\n+ MwSt.: 190 €\n= Brutto: 1.190 €', 'Netto: 1.000 €/+ MwSt.: 190 €/= Brutto: 1.190 €'],
  ['+ 190 € MwSt.\n\n= 1.190 €', '+ 190 € MwSt.¶= 1.190 €'],
  ['Toleranz:\n+ 0,2 mm\n- 0,5 mm', 'Toleranz:/+ 0,2 mm/- 0,5 mm'],
  ['Neue Liste:\n+ Silvaner\n+ Sekt\n- Riesling', 'Neue Liste:/+ Silvaner/+ Sekt/- Riesling'],
  ['**Eva Roth**\n* 12. Mai 1940\n† 3. Januar 2026', 'Eva Roth/* 12. Mai 1940/† 3. Januar 2026'],
  [
    '* 2 Kränze für Eva Roth († 3. Januar 2026)\n* Karten',
    '(• 2 Kränze für Eva Roth († 3. Januar 2026))(• Karten)',
  ],
  ['- 50 € Rabatt\n- 20 € Skonto\n\n+ schnell', '(• 50 € Rabatt)(• 20 € Skonto)¶(• schnell)'],
  ['* Miete: 900 €\n* Strom: 80 €\n= 980 €', '(• Miete: 900 €)(• Strom: 80 €/= 980 €)'],
  // Real lists count by one, from any number.
  ['3. Angebot\n4. Rechnung', '(3 Angebot)(4 Rechnung)'],
  ['2. Angebot', '(2 Angebot)'],
  [
    '1. Mails lesen\n2. Maier anrufen\n3. Mai-Feier planen',
    '(1 Mails lesen)(2 Maier anrufen)(3 Mai-Feier planen)',
  ],
  ['1. Wahl\n   1. Vorsitz\n   2. Kasse', '(1 Wahl¶(1 Vorsitz)(2 Kasse))'],
  // Signs between and before numbers are neither italics, nor crossed out text, nor quotations.
  ['3~5 Tage, Express 1~2 Tage', '3~5 Tage, Express 1~2 Tage'],
  ['3*250 € und 2*100 €', '3*250 € und 2*100 €'],
  ['**Palette 120*80*145 cm**, *neu*', 'Palette 120*80*145 cm, neu'],
  ['|Maß|\n|-|\n|120*80*60|', 'Maß120*80*60'],
  ['Tür 980 €*, Griff 50 €, Montage 62 €*/Std., *neu*', 'Tür 980 €*, Griff 50 €, Montage 62 €*/Std., neu'],
  ['9 €*\n\n* inkl. MwSt.\n** zzgl. Pfand', '9 €*¶* inkl. MwSt./** zzgl. Pfand'],
  ['zzgl. MwSt.*, Pfand* und *Fracht*', 'zzgl. MwSt.*, Pfand* und Fracht'],
  ['**Preis (netto)**: 9 €**, Montage 62 €**/Std.', 'Preis (netto): 9 €**, Montage 62 €**/Std.'],
  ['Liebe Kolleg*innen und *sehr* geehrte Kund*innen', 'Liebe Kolleg*innen und sehr geehrte Kund*innen'],
  ['**Jede*r Mieter*in** zahlt', 'Jede*r Mieter*in zahlt'],
  ['- < 100 Stück: 5 €\n- > 100 Stück: 4 €', '(• < 100 Stück: 5 €)(• > 100 Stück: 4 €)'],
  ['- >= **500** Stück: 3 €\n- > Zitat', '(• >= 500 Stück: 3 €)(• Zitat)'],
  ['Staffel:\n> 100 Stück: **4 €**\n> 500 Stück: 3 €', 'Staffel:¶> 100 Stück: 4 €/> 500 Stück: 3 €'],
  ['> 3 Türen\n> bis Freitag\n\n>= 100 €: frei', '3 Türen/bis Freitag¶>= 100 €: frei'],
  ['- > 9 €<br>netto\n  und frei\n  > 5 kg', '(• > 9 €/netto/und frei/> 5 kg)'],
  // So do the blanks of a form.
  ['am __.__.2026 von __:__ bis __–__ Uhr', 'am __.__.2026 von __:__ bis __–__ Uhr'],
  ['(__) ja (__) nein, _._.20__, __.env__', '(__) ja (__) nein, _._.20__, .env'],
  // A label in brackets is no address of a link.
  ['[Telefon]: 089/123456\n[Anna]: Ja', '[Telefon]: 089/123456¶[Anna]: Ja'],
  ['- [Miete]: bezahlt\n\n[a]: https://example.org', '(• [Miete]: bezahlt)¶'],
  // `<br>` is a line break, also in a cell and between paragraphs.
  ['a<br>b<br/>\nc<BR />', 'a/b/c'],
  ['|Tag|\n|-|\n|Mo<br>Di|', 'TagMo/Di'],
  ['a\n\n<br>\n**b**\n\n`<br>`', 'a¶/¶b¶<br>'],
])('%j', (markdown, expected) => expect(outline(parseMarkdown(markdown))).toBe(expected));

test('a text that is being streamed never turns from text into a list', () => {
  for (const text of [
    '1. Mails lesen\n2. Mai-Feier\n3. Angebot',
    '1. Mai: frei\n2. Juni: Fest',
    '1. A\n3. B\n4. C',
    '+ 190 € MwSt.\n- 50 € Rabatt\n= 140 €',
    '+ Silvaner\n-5 % Skonto',
    '+ Silvaner\n- Riesling',
  ]) {
    const kinds = Array.from(text, (_, end) => parseMarkdown(text.slice(0, end + 1), true).children[0]?.type);
    const firstList = kinds.indexOf('list');
    const textAgain = kinds.indexOf('paragraph', firstList);
    expect(textAgain === -1 ? [] : kinds.slice(textAgain)).not.toContain('list');
  }
});

test('a table has a column for each cell of its longest row, so that browsers show all of them', () => {
  const [table] = parseMarkdown('| Tag | Zeit |\n|---|--:|\n| Mo | 8–12 | 14–18 Uhr | |').children;
  expect(table).toMatchObject({ align: [null, 'right', null] });
});

test('a plain address ends before the closing quotation mark', () => {
  const [paragraph] = parseMarkdown(
    'Öffne „https://a.example/plan“. Oder »www.b.example« und [„c“](/c“).',
  ).children;
  const links =
    paragraph && 'children' in paragraph ? paragraph.children.filter((node) => node.type === 'link') : [];
  expect(links.map(({ url }) => url)).toEqual(['https://a.example/plan', 'http://www.b.example', '/c“']);
  expect(paragraph && outline(paragraph)).toBe(
    'Öffne „https://a.example/plan“. Oder »www.b.example« und „c“.',
  );
});
