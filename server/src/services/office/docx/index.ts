/**
 * Writes Markdown as a Word document (.docx) with real heading styles, lists, tables and links.
 *
 * The text is parsed, its blocks are written in order (`blocks.ts`), and the links and lists that were collected on the
 * way become the relationships and the numbering part. No input is refused: an unsupported construct becomes text or
 * is left out. The same input gives the same bytes. Only the office child may load this module, because parsing can
 * take a long time; the daemon imports `limits.ts` alone.
 */
import { cutWithEllipsis } from '@norv/shared/text';
import { parseMarkdown } from '../ooxml/markdown.ts';
import {
  CORE_CONTENT_TYPE,
  contentTypes,
  core,
  DEFAULT_AUTHOR,
  FIXED_DATE,
  REL,
  rel,
  rels,
  rootRels,
  xml,
} from '../ooxml/parts.ts';
import { esc } from '../ooxml/text.ts';
import { zipFiles } from '../ooxml/zip.ts';
import { writeBlock } from './blocks.ts';
import { numberingXml } from './lists.ts';
import { STYLES } from './styles.ts';
import { linkId, NS_W, Writer } from './writer.ts';

const CT = 'application/vnd.openxmlformats-officedocument.wordprocessingml';

const CONTENT_TYPES = contentTypes([
  { name: 'word/document.xml', contentType: `${CT}.document.main+xml` },
  { name: 'word/styles.xml', contentType: `${CT}.styles+xml` },
  { name: 'word/numbering.xml', contentType: `${CT}.numbering+xml` },
  { name: 'docProps/core.xml', contentType: CORE_CONTENT_TYPE },
]);

/** How many of the texts that stand in for something else are quoted to the agent, and how much of each. */
const LITERALS_MAX = 5;
const LITERAL_MAX = 60;

/** A4 portrait with margins of 2.5 cm, and 2 cm at the bottom. */
const SECTION =
  '<w:sectPr><w:pgSz w:w="11906" w:h="16838"/>' +
  '<w:pgMar w:top="1417" w:right="1417" w:bottom="1134" w:left="1417" w:header="709" w:footer="709" w:gutter="0"/>' +
  '</w:sectPr>';

/**
 * Returns the complete .docx file. The caller keeps the text within `DOCUMENT_MARKDOWN_MAX`. Adds to `literals` what
 * stands in the document as text because it can't be written otherwise.
 */
export function markdownToDocx(
  markdown: string,
  meta: { title?: string; author?: string } = {},
  literals: string[] = [],
): Uint8Array {
  const writer = new Writer(literals);
  for (const block of parseMarkdown(markdown).children) writeBlock(writer, block);
  const parts = {
    '[Content_Types].xml': CONTENT_TYPES,
    '_rels/.rels': rootRels('word/document.xml'),
    'docProps/core.xml': core(meta.title ?? '', meta.author ?? DEFAULT_AUTHOR),
    'word/document.xml': documentXml(writer.body.join('') || '<w:p/>'),
    'word/styles.xml': STYLES,
    'word/numbering.xml': numberingXml(writer.numberings),
    'word/_rels/document.xml.rels': documentRels(writer.links),
  };
  return zipFiles(
    Object.entries(parts).map(([name, markup]) => ({ name, data: xml(markup) })),
    FIXED_DATE,
  );
}

/** Returns a sentence for the agent about pictures and HTML in its text. Empty if there are none. */
export function literalsHint(literals: readonly string[]): string {
  const texts = new Set(
    literals.map((text) => cutWithEllipsis(text.replace(/\s+/g, ' ').trim(), LITERAL_MAX)),
  );
  if (texts.size === 0) return '';
  const quotes = [...texts].slice(0, LITERALS_MAX).map((text) => `„${text}“`);
  return `Bilder und HTML werden in der Word-Datei nicht umgesetzt. Im Text steht deshalb wörtlich: ${quotes.join(', ')}${texts.size > quotes.length ? ' …' : ''}. Ist das nicht gewollt, schreib diese Stellen um und erstelle die Datei neu. Bilder und Seitenumbrüche gehen mit create_pdf, wenn du es hast.`;
}

function documentXml(body: string): string {
  return `<w:document xmlns:w="${NS_W}" xmlns:r="${REL}"><w:body>${body}${SECTION}</w:body></w:document>`;
}

function documentRels(links: readonly string[]): string {
  return rels(
    rel('rIdStyles', 'styles', 'styles.xml') +
      rel('rIdNumbering', 'numbering', 'numbering.xml') +
      links.map((target, index) => rel(linkId(index + 1), 'hyperlink', esc(target), true)).join(''),
  );
}
