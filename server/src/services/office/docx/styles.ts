// Spacing and indentation are in twips, font sizes in half-points and border widths in eighths of a point.
// The order of the elements is part of the format: Word refuses a file that deviates from it.
import { NS_W } from './writer.ts';

/**
 * Level 1 comes first: the position gives the style id and the outline level, so the first entry
 * becomes `Heading1` with outline level 0. Its 360 twips are 18 pt of space above, and its size of
 * 32 is 16 pt.
 */
const HEADINGS = [
  { spaceBefore: 360, size: 32 },
  { spaceBefore: 280, size: 26 },
  { spaceBefore: 240, size: 24 },
  { spaceBefore: 200, size: 22 },
];

/**
 * Taken from the table, so that it equals the number of heading styles in `STYLES`. A paragraph
 * with a deeper level would name a style that isn't defined.
 */
export const HEADING_LEVELS = HEADINGS.length;

export const CODE_SHADING = shading('F3F4F6');

/**
 * The sides stand in the order that the schema demands. A width of 4 is half a point.
 */
export const TABLE_BORDERS = `<w:tblBorders>${['top', 'left', 'bottom', 'right', 'insideH', 'insideV']
  .map((side) => border(side, 4, 0, 'D1D5DB'))
  .join('')}</w:tblBorders>`;

const CODE_FONT = '<w:rFonts w:ascii="Consolas" w:hAnsi="Consolas" w:cs="Consolas"/>';
/**
 * Has to be the first piece of a style's content, because the schema puts it directly after the
 * name that `style` writes.
 */
const BASED_ON_NORMAL = '<w:basedOn w:val="Normal"/>';

/**
 * Applies wherever a style or run sets nothing else: 11 pt text, 6 pt after a paragraph, and a
 * line height of 276/240 = 1.15 lines.
 */
const DOCUMENT_DEFAULTS =
  '<w:docDefaults><w:rPrDefault><w:rPr>' +
  `<w:rFonts w:ascii="Calibri" w:hAnsi="Calibri" w:eastAsia="Calibri" w:cs="Calibri"/>${fontSize(22)}` +
  '<w:lang w:val="de-DE" w:eastAsia="en-US" w:bidi="ar-SA"/>' +
  '</w:rPr></w:rPrDefault><w:pPrDefault><w:pPr>' +
  '<w:spacing w:after="120" w:line="276" w:lineRule="auto"/>' +
  '</w:pPr></w:pPrDefault></w:docDefaults>';

/** The markup of `word/styles.xml`. Word recognises its built-in styles by their English names. */
export const STYLES = [
  `<w:styles xmlns:w="${NS_W}">`,
  DOCUMENT_DEFAULTS,
  '<w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/><w:qFormat/></w:style>',
  ...HEADINGS.map(({ spaceBefore, size }, index) =>
    style('paragraph', `Heading${index + 1}`, `heading ${index + 1}`, [
      `${BASED_ON_NORMAL}<w:next w:val="Normal"/><w:uiPriority w:val="9"/><w:qFormat/>`,
      `<w:pPr><w:keepNext/><w:keepLines/><w:spacing w:before="${spaceBefore}" w:after="80"/>`,
      `<w:outlineLvl w:val="${index}"/></w:pPr>`,
      `<w:rPr><w:b/><w:color w:val="1F2937"/>${fontSize(size)}</w:rPr>`,
    ]),
  ),
  style('paragraph', 'ListParagraph', 'List Paragraph', [
    `${BASED_ON_NORMAL}<w:qFormat/>`,
    '<w:pPr><w:spacing w:after="60"/><w:contextualSpacing/></w:pPr>',
  ]),
  style('paragraph', 'Quote', 'Quote', [
    `${BASED_ON_NORMAL}<w:qFormat/>`,
    `<w:pPr><w:pBdr>${border('left', 18, 8, 'D1D5DB')}</w:pBdr><w:ind w:left="284"/></w:pPr>`,
    '<w:rPr><w:i/><w:color w:val="4B5563"/></w:rPr>',
  ]),
  style('paragraph', 'Code', 'Code', [
    BASED_ON_NORMAL,
    `<w:pPr>${CODE_SHADING}<w:spacing w:after="120" w:line="240" w:lineRule="auto"/></w:pPr>`,
    `<w:rPr>${CODE_FONT}${fontSize(19)}</w:rPr>`,
  ]),
  style('character', 'CodeChar', 'Code Char', [
    `<w:rPr>${CODE_FONT}<w:sz w:val="20"/>${CODE_SHADING}</w:rPr>`,
  ]),
  style('character', 'Hyperlink', 'Hyperlink', [
    '<w:rPr><w:color w:val="0563C1"/><w:u w:val="single"/></w:rPr>',
  ]),
  style('table', 'TableGrid', 'Table Grid', [
    `<w:tblPr>${TABLE_BORDERS}<w:tblCellMar>`,
    '<w:top w:w="57" w:type="dxa"/><w:left w:w="108" w:type="dxa"/>',
    '<w:bottom w:w="57" w:type="dxa"/><w:right w:w="108" w:type="dxa"/>',
    '</w:tblCellMar></w:tblPr>',
  ]),
  '</w:styles>',
].join('');

/**
 * Word expects this element first in `w:pPr`, so callers put it before numbering, indentation and
 * the like.
 */
export function paragraphStyle(id: string): string {
  return `<w:pStyle w:val="${id}"/>`;
}

/**
 * The constants above call this helper and those below while the module loads. That works because
 * function declarations are hoisted; as `const` arrows they would throw there.
 */
export function shading(fill: string): string {
  return `<w:shd w:val="clear" w:color="auto" w:fill="${fill}"/>`;
}

/**
 * `side` becomes the element name. The quote's bar, with size 18 and space 8, is 2.25 pt wide and
 * stands 8 pt from the text.
 */
export function border(side: string, size: number, space: number, color: string): string {
  return `<w:${side} w:val="single" w:sz="${size}" w:space="${space}" w:color="${color}"/>`;
}

/**
 * Joins `content` as given, without escaping or sorting, so the caller is responsible for the
 * element order. Paragraphs and runs refer to the `id`; Word matches the `name`.
 */
function style(
  type: 'paragraph' | 'character' | 'table',
  id: string,
  name: string,
  content: string[],
): string {
  return `<w:style w:type="${type}" w:styleId="${id}"><w:name w:val="${name}"/>${content.join('')}</w:style>`;
}

/**
 * `w:szCs` repeats the size for complex scripts such as Arabic, which ignore `w:sz`. Half-points
 * allow 19 for 9.5 pt.
 */
export function fontSize(halfPoints: number): string {
  return `<w:sz w:val="${halfPoints}"/><w:szCs w:val="${halfPoints}"/>`;
}
