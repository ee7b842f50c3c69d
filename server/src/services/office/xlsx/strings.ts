import { esc } from '../ooxml/text.ts';
import { NS_MAIN } from './styles.ts';

/**
 * Matches an underscore that begins what Excel would read as a character code. The lookahead also finds overlapping
 * sequences, as in `_x0041_x0042_`. A carriage return counts as the end of a sequence, because its own escape begins
 * with an underscore.
 */
const ESCAPE_START = /_(?=x[0-9a-f]{4}[_\r])/gi;

const NEEDS_PRESERVE = /^\s|\s$|[\n\t]/;

/** Collects the shared strings of one workbook, numbered by first use. */
export class Strings {
  private readonly indexByText = new Map<string, number>();
  private references = 0;

  get isEmpty(): boolean {
    return this.references === 0;
  }

  /** The number of a text. Call it once per cell, because the part states how many cells refer to it. */
  indexOf(text: string): number {
    this.references++;
    let index = this.indexByText.get(text);
    if (index === undefined) {
      index = this.indexByText.size;
      this.indexByText.set(text, index);
    }
    return index;
  }

  /** The markup of `xl/sharedStrings.xml`. Call it after all sheets are written. */
  markup(): string {
    const items = Array.from(this.indexByText.keys(), itemXml).join('');
    return `<sst xmlns="${NS_MAIN}" count="${this.references}" uniqueCount="${this.indexByText.size}">${items}</sst>`;
  }
}

function itemXml(text: string): string {
  // An XML parser would turn a literal carriage return into a line feed.
  const escaped = esc(text.replace(ESCAPE_START, '_x005F_').replaceAll('\r', '_x000D_'));
  return `<si><t${NEEDS_PRESERVE.test(text) ? ' xml:space="preserve"' : ''}>${escaped}</t></si>`;
}
