import { type CssPart, cssParts } from './css.ts';
import { markupOnly } from './tags.ts';

/** A page that is being checked. Values that several rules need are computed on first use and cached. */
export class CheckedPage {
  readonly source: string;
  private lineStarts?: number[];
  private parts?: CssPart[];
  private markupText?: string;

  constructor(source: string) {
    this.source = source;
  }

  get css(): readonly CssPart[] {
    this.parts ??= cssParts(this.source);
    return this.parts;
  }

  /** The page without scripts, styles and comments. Positions are the same as in the source. */
  get markup(): string {
    this.markupText ??= markupOnly(this.source);
    return this.markupText;
  }

  /** Returns the line number of a position, counted from 1. */
  line(position: number): number {
    this.lineStarts ??= startsOfLines(this.source);
    let low = 0;
    let high = this.lineStarts.length;
    while (high - low > 1) {
      const middle = (low + high) >> 1;
      if ((this.lineStarts[middle] ?? 0) <= position) low = middle;
      else high = middle;
    }
    return low + 1;
  }
}

function startsOfLines(text: string): number[] {
  const starts = [0];
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) starts.push(at + 1);
  return starts;
}
