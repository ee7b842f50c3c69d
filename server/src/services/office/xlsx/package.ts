import { CORE_CONTENT_TYPE, contentTypes, core, REL, rel, rels, rootRels, xml } from '../ooxml/parts.ts';
import { esc, short } from '../ooxml/text.ts';
import type { ZipEntry } from '../ooxml/zip.ts';
import { quoteSheetName } from './names.ts';
import type { Sheet } from './read.ts';
import { filterRange, printTitles, sheetXml } from './sheet.ts';
import { Strings } from './strings.ts';
import { NS_MAIN, Styles } from './styles.ts';

/** A part that the workbook refers to. `type` names both its relationship type and its content type. */
interface Part {
  id: string;
  type: 'worksheet' | 'styles' | 'sharedStrings';
  /** Relative to the folder `xl`. */
  path: string;
  data: Uint8Array;
}

const CT = 'application/vnd.openxmlformats-officedocument.spreadsheetml';
const WORKBOOK = 'xl/workbook.xml';
const CORE = 'docProps/core.xml';

/** All entries of the package, in the order of the archive. */
export function packageEntries(sheets: readonly Sheet[], title: string, author: string): ZipEntry[] {
  const styles = new Styles();
  const strings = new Strings();
  // Convert each sheet to bytes immediately, so that the heap never holds the text of two sheets.
  const worksheets = sheets.map(
    (sheet, index): Part => ({
      id: sheetRelationshipId(index),
      type: 'worksheet',
      path: `worksheets/sheet${index + 1}.xml`,
      data: xml(sheetXml(sheet, index === 0, { styles, strings })),
    }),
  );
  const tables: Part[] = [
    { id: 'rIdStyles', type: 'styles', path: 'styles.xml', data: xml(styles.markup()) },
  ];
  if (!strings.isEmpty) {
    tables.push({
      id: 'rIdStrings',
      type: 'sharedStrings',
      path: 'sharedStrings.xml',
      data: xml(strings.markup()),
    });
  }
  const parts = [...worksheets, ...tables];
  const types = contentTypes([
    { name: WORKBOOK, contentType: `${CT}.sheet.main+xml` },
    ...parts.map(({ path, type }) => ({ name: `xl/${path}`, contentType: `${CT}.${type}+xml` })),
    { name: CORE, contentType: CORE_CONTENT_TYPE },
  ]);
  const relationships = rels(parts.map(({ id, type, path }) => rel(id, type, path)).join(''));
  return [
    { name: '[Content_Types].xml', data: xml(types) },
    { name: '_rels/.rels', data: xml(rootRels(WORKBOOK)) },
    { name: CORE, data: xml(core(short(title), short(author))) },
    { name: WORKBOOK, data: xml(workbookXml(sheets)) },
    { name: 'xl/_rels/workbook.xml.rels', data: xml(relationships) },
    ...[...tables, ...worksheets].map(({ path, data }) => ({ name: `xl/${path}`, data })),
  ];
}

function workbookXml(sheets: readonly Sheet[]): string {
  const names = sheets
    .map((sheet, index) => filterNameXml(sheet, index) + titlesNameXml(sheet, index))
    .join('');
  return [
    `<workbook xmlns="${NS_MAIN}" xmlns:r="${REL}">`,
    '<workbookPr/><bookViews><workbookView activeTab="0"/></bookViews><sheets>',
    ...sheets.map(
      ({ name }, index) =>
        `<sheet name="${esc(name)}" sheetId="${index + 1}" r:id="${sheetRelationshipId(index)}"/>`,
    ),
    '</sheets>',
    names && `<definedNames>${names}</definedNames>`,
    // Only simple formulas have a cached value, so Excel must calculate all of them when it opens the file.
    '<calcPr calcId="191029" fullCalcOnLoad="1"/>',
    '</workbook>',
  ].join('');
}

/** The hidden defined name that Excel expects for a sheet's filter. */
function filterNameXml(sheet: Sheet, index: number): string {
  const range = filterRange(sheet)?.replace(/[A-Z]+|\d+/g, (columnOrRow) => `$${columnOrRow}`);
  if (!range) return '';
  const target = esc(`${quoteSheetName(sheet.name)}!${range}`);
  return `<definedName name="_xlnm._FilterDatabase" localSheetId="${index}" hidden="1">${target}</definedName>`;
}

/** The defined name for the rows that are repeated on each printed page. */
function titlesNameXml(sheet: Sheet, index: number): string {
  const titles = printTitles(sheet);
  if (!titles) return '';
  const target = esc(`${quoteSheetName(sheet.name)}!${titles}`);
  return `<definedName name="_xlnm.Print_Titles" localSheetId="${index}">${target}</definedName>`;
}

function sheetRelationshipId(index: number): string {
  return `rId${index + 1}`;
}
