import type { PhrasingContent } from 'mdast';
import { linkTarget } from '../ooxml/link.ts';
import { footnoteMark, imagePlaceholder, parseMarkdown } from '../ooxml/markdown.ts';
import { esc } from '../ooxml/text.ts';
import type { Point } from './read.ts';

/** The format of a run. A construct inside another adds its flag to those of the enclosing one. */
interface RunFormat {
  bold?: boolean;
  italic?: boolean;
  strike?: boolean;
  code?: boolean;
  /** The relationship id of the hyperlink. */
  linkId?: string;
}

const LANGUAGE = 'lang="de-DE"';

export const EMPTY_PARAGRAPH = paragraphXml('');

/** Writes the paragraphs of one slide from inline Markdown, and collects the slide's hyperlinks. */
export class SlideText {
  /** The hyperlinks in the order of the text. */
  readonly links: { id: string; target: string }[] = [];

  /** The paragraph of a title or subtitle, in which links stay text. */
  heading(text: string): string {
    return paragraphXml(this.markdownRuns(text, false));
  }

  /** One paragraph per point. */
  points(points: readonly Point[]): string {
    return points.map(({ text, level }) => paragraphXml(this.markdownRuns(text, true), level)).join('');
  }

  /**
   * Returns the runs of an inline Markdown text. A number or a minus sign at its start is part of the text, as in
   * "1. **Quartal**". A text that is not exactly one paragraph is written as it is, so that "# 1" loses nothing.
   */
  private markdownRuns(text: string, allowLinks: boolean): string {
    const inline = text.replace(/^\s*(?:\d{1,9}(?=[.)]\s)|(?=-\s))/, '$&\\');
    const [first, ...others] = parseMarkdown(inline).children;
    if (first?.type !== 'paragraph' || others.length > 0) return runXml(text);
    return this.runs(first.children, {}, allowLinks);
  }

  private runs(nodes: readonly PhrasingContent[], format: RunFormat, allowLinks: boolean): string {
    return nodes.map((node) => this.nodeXml(node, format, allowLinks)).join('');
  }

  private nodeXml(node: PhrasingContent, format: RunFormat, allowLinks: boolean): string {
    switch (node.type) {
      case 'text':
      case 'html':
        return runXml(node.value, format);
      case 'strong':
        return this.runs(node.children, { ...format, bold: true }, allowLinks);
      case 'emphasis':
        return this.runs(node.children, { ...format, italic: true }, allowLinks);
      case 'delete':
        return this.runs(node.children, { ...format, strike: true }, allowLinks);
      case 'inlineCode':
        return runXml(node.value, { ...format, code: true });
      case 'break':
        return `<a:br><a:rPr ${LANGUAGE}/></a:br>`;
      case 'link': {
        const target = allowLinks ? linkTarget(node.url) : undefined;
        return this.runs(
          node.children,
          target ? { ...format, linkId: this.addLink(target) } : format,
          allowLinks,
        );
      }
      case 'image':
      case 'imageReference':
        return runXml(imagePlaceholder(node), { ...format, italic: true });
      case 'footnoteReference':
        return runXml(footnoteMark(node), format);
      case 'linkReference':
        return this.runs(node.children, format, allowLinks);
    }
  }

  /** Link ids start at rId3, because rId1 is the slide's layout and rId2 is reserved for its notes. */
  private addLink(target: string): string {
    const id = `rId${this.links.length + 3}`;
    this.links.push({ id, target });
    return id;
  }
}

/** One paragraph per line, without Markdown. */
export function plainParagraphs(text: string): string {
  return text
    .split('\n')
    .map((line) => paragraphXml(runXml(line)))
    .join('');
}

function paragraphXml(runs: string, level: Point['level'] = 1): string {
  return `<a:p>${level === 2 ? '<a:pPr lvl="1"/>' : ''}${runs || `<a:endParaRPr ${LANGUAGE}/>`}</a:p>`;
}

function runXml(text: string, format: RunFormat = {}): string {
  return text && `<a:r>${runProperties(format)}<a:t>${esc(joinLines(text))}</a:t></a:r>`;
}

function runProperties({ bold, italic, strike, code, linkId }: RunFormat): string {
  let attributes = LANGUAGE;
  if (bold) attributes += ' b="1"';
  if (italic) attributes += ' i="1"';
  if (strike) attributes += ' strike="sngStrike"';
  let children = '';
  if (code) children += '<a:latin typeface="Consolas"/>';
  if (linkId) children += `<a:hlinkClick r:id="${linkId}"/>`;
  return children ? `<a:rPr ${attributes}>${children}</a:rPr>` : `<a:rPr ${attributes}/>`;
}

/** Replaces each line end, together with the whitespace around it, by one space. */
function joinLines(text: string): string {
  return text.replace(/\s+/g, (whitespace) => (/[\r\n]/.test(whitespace) ? ' ' : whitespace));
}
