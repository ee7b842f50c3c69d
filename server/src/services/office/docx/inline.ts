import type { Link, PhrasingContent } from 'mdast';
import { linkTarget } from '../ooxml/link.ts';
import { footnoteMark, imagePlaceholder } from '../ooxml/markdown.ts';
import { esc } from '../ooxml/text.ts';
import { fontSize } from './styles.ts';
import type { Writer } from './writer.ts';

/** The format of a run. A construct inside another adds its flag to those of the enclosing one. */
interface RunFormat {
  bold?: boolean;
  italic?: boolean;
  strike?: boolean;
  code?: boolean;
  link?: boolean;
  /** In half-points, if it differs from the document's. */
  size?: number;
}

export const LINE_BREAK = '<w:r><w:br/></w:r>';

/** An image whose file name has spaces, such as "![Truhe](Foto 1.jpg)". Markdown reads it as text. */
const UNPARSED_IMAGE = /!\[[^\]\n]{0,200}\]\([^)\n]{1,300}\)/g;

/** Returns the runs of inline content, and registers its hyperlinks with the writer. */
export function inlineXml(writer: Writer, nodes: readonly PhrasingContent[], format: RunFormat = {}): string {
  return nodes.map((node) => nodeXml(writer, node, format)).join('');
}

/** Returns one run of unescaped text, or nothing for an empty text. */
export function runXml(text: string, format: RunFormat = {}): string {
  if (!text) return '';
  const content = text
    .split('\t')
    .map((piece) => piece && `<w:t xml:space="preserve">${esc(piece)}</w:t>`)
    .join('<w:tab/>');
  return `<w:r>${runProperties(format)}${content}</w:r>`;
}

function nodeXml(writer: Writer, node: PhrasingContent, format: RunFormat): string {
  switch (node.type) {
    case 'text':
      for (const [image] of node.value.matchAll(UNPARSED_IMAGE)) writer.addLiteral(image);
      return runXml(joinLines(node.value), format);
    case 'strong':
      return inlineXml(writer, node.children, { ...format, bold: true });
    case 'emphasis':
      return inlineXml(writer, node.children, { ...format, italic: true });
    case 'delete':
      return inlineXml(writer, node.children, { ...format, strike: true });
    case 'inlineCode':
      return runXml(joinLines(node.value), { ...format, code: true });
    case 'break':
      return LINE_BREAK;
    case 'link':
      return linkXml(writer, node, format);
    case 'image':
    case 'imageReference':
      return runXml(writer.addLiteral(imagePlaceholder(node)), { ...format, italic: true });
    case 'footnoteReference':
      return runXml(footnoteMark(node), format);
    case 'html':
      return runXml(writer.addLiteral(node.value), format);
    case 'linkReference':
      return inlineXml(writer, node.children, format);
  }
}

function linkXml(writer: Writer, link: Link, format: RunFormat): string {
  const target = linkTarget(link.url, { http: true });
  if (!target) return inlineXml(writer, link.children, format);
  const id = writer.addLink(target);
  return `<w:hyperlink r:id="${id}">${inlineXml(writer, link.children, { ...format, link: true })}</w:hyperlink>`;
}

function runProperties({ bold, italic, strike, code, link, size }: RunFormat): string {
  let properties = '';
  if (link || code) properties += `<w:rStyle w:val="${link ? 'Hyperlink' : 'CodeChar'}"/>`;
  if (bold) properties += '<w:b/>';
  if (italic) properties += '<w:i/>';
  if (strike) properties += '<w:strike/>';
  if (size) properties += fontSize(size);
  return properties && `<w:rPr>${properties}</w:rPr>`;
}

/** Replaces line ends by spaces. A CR can still occur after parsing if it was written as a character reference. */
function joinLines(text: string): string {
  return text.replace(/\r\n?|\n/g, ' ');
}
