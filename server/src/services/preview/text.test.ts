import { expect, test } from 'vitest';
import { spreadsheetToXlsx } from '#services/office/xlsx/index.ts';
import { renderDocx } from './docx.ts';
import { pack } from './testing.ts';
import { previewText } from './text.ts';
import { renderXlsx } from './xlsx.ts';

test('a form is read with its ticks, and amounts that were crossed out are marked', async () => {
  const run = (text: string, format = '') => `<w:r><w:rPr>${format}</w:rPr><w:t>${text}</w:t></w:r>`;
  const box = (checked: 0 | 1) =>
    `<w:sdt><w:sdtPr><w14:checkbox><w14:checked w14:val="${checked}"/></w14:checkbox></w:sdtPr>
      <w:sdtContent>${run(checked ? '☒' : '☐')}</w:sdtContent></w:sdt>`;
  const lines = [
    box(1) + run(' Erdbestattung ') + box(0) + run(' Feuerbestattung'),
    run('Preis: ') + run('4.000 €', '<w:strike/>') + run(' 5') + run('.250', '<w:b/>') + run(' €'),
  ];
  const document = `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"
    xmlns:w14="http://schemas.microsoft.com/office/word/2010/wordml">
    <w:body>${lines.map((line) => `<w:p>${line}</w:p>`).join('')}</w:body></w:document>`;
  const preview = await renderDocx(pack({ 'word/document.xml': document }));
  expect(previewText({ kind: 'docx', ...preview })).toBe(
    '☒ Erdbestattung ☐ Feuerbestattung\nPreis: ~~4.000 €~~ 5.250 €',
  );
});

test('a sheet whose last rows are missing says so before its first row', () => {
  const rows = Array.from({ length: 1001 }, (_, index) => [`Kunde ${index + 1}`]);
  const text = previewText({
    kind: 'xlsx',
    ...renderXlsx(Buffer.from(spreadsheetToXlsx([{ name: 'Kunden', rows }]))),
  });
  expect(text).toMatch(/^## Tabellenblatt „Kunden“ — nur der Anfang, .*\n1: Kunde 1\n/);
});
