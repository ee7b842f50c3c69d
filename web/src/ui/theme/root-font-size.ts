/** The size of one rem in pixels, which grows with the reader's text. Reading it for every row of a long list is slow. */
export function rootFontSize(): number {
  return Number.parseFloat(getComputedStyle(document.documentElement).fontSize);
}
