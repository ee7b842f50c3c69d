/** Estimates how wide a text is in Calibri, because the writers have no font to measure. */

/** Characters of Calibri that are not about half as wide as high, with their width in relation to the height. */
const CHAR_WIDTHS: readonly [RegExp, number][] = [
  [/[ijlI.,;:'’|!()[\]/\- ]/, 0.3],
  [/[frt"„“]/, 0.38],
  [/[mwMW@%—…]/, 0.86],
  [/[A-ZÄÖÜ&€]/, 0.6],
  [/[\u3000-\uffff\p{Extended_Pictographic}]/u, 1.1],
];
const CHAR_WIDTH = 0.52;
const knownWidths = new Map<string, number>();

/** Returns the width of a text in relation to its height. */
export function textWidth(text: string): number {
  let length = 0;
  for (const char of text) {
    let width = knownWidths.get(char);
    if (width === undefined) {
      width = CHAR_WIDTHS.find(([chars]) => chars.test(char))?.[1] ?? CHAR_WIDTH;
      knownWidths.set(char, width);
    }
    length += width;
  }
  return length;
}

/** Counts the lines that a text takes when its words are wrapped. `width` is relative to the text's height. */
export function wrappedLines(text: string, width: number): number {
  let lines = 1;
  let used = 0;
  for (const word of text.split(/\s+/)) {
    const length = textWidth(`${word} `);
    if (used > 0 && used + length > width) {
      lines++;
      used = 0;
    }
    used += length;
    // A word that is longer than a line is broken.
    lines += Math.floor(used / width);
    used %= width;
  }
  return lines;
}
