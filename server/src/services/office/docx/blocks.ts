import type { RootContent } from 'mdast';
import { footnoteMark } from '../ooxml/markdown.ts';
import { inlineXml, LINE_BREAK, runXml } from './inline.ts';
import { writeList } from './lists.ts';
import { border, CODE_SHADING, HEADING_LEVELS, paragraphStyle } from './styles.ts';
import { writeTable } from './tables.ts';
import type { Writer } from './writer.ts';

/** Appends one block to the body. `isQuoted` affects only plain paragraphs. */
export function writeBlock(writer: Writer, block: RootContent, isQuoted = false): void {
  switch (block.type) {
    case 'heading':
      writer.addParagraph(
        paragraphStyle(`Heading${Math.min(block.depth, HEADING_LEVELS)}`),
        inlineXml(writer, block.children),
      );
      break;
    case 'paragraph':
      writer.addParagraph(
        isQuoted ? paragraphStyle('Quote') : '',
        // An empty line is a paragraph with one break, which Word would show as two lines.
        block.children.length === 1 && block.children[0]?.type === 'break'
          ? ''
          : inlineXml(writer, block.children),
      );
      break;
    case 'list':
      writeList(writer, block, (child) => writeBlock(writer, child));
      break;
    case 'table':
      writeTable(writer, block);
      break;
    case 'code':
      // The shading is repeated on the paragraph for viewers that ignore paragraph styles.
      writer.addParagraph(paragraphStyle('Code') + CODE_SHADING, codeRuns(block.value));
      break;
    case 'blockquote':
      for (const child of block.children) writeBlock(writer, child, true);
      break;
    case 'thematicBreak':
      writer.addParagraph(`<w:pBdr>${border('bottom', 6, 1, 'BFBFBF')}</w:pBdr>`, '');
      break;
    case 'html':
      if (block.value.trim()) writer.addParagraph('', runXml(writer.addLiteral(block.value)));
      break;
    case 'footnoteDefinition':
      // The mark tells to which words a note such as "Ohne MwSt." belongs.
      if (block.children[0]?.type === 'paragraph') {
        block.children[0].children.unshift({ type: 'text', value: `${footnoteMark(block)} ` });
      }
      for (const child of block.children) writeBlock(writer, child, isQuoted);
      break;
    default:
    // Link reference definitions have no output.
  }
}

function codeRuns(code: string): string {
  return code
    .split('\n')
    .map((line) => runXml(line, { code: true }))
    .join(LINE_BREAK);
}
