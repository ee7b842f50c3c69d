/** Emoji that browsers show in colour: by default, because of U+FE0F, or as a flag. */
const EMOJI = /\p{Emoji_Presentation}|\p{Extended_Pictographic}\uFE0F|\p{Regional_Indicator}{2}/gu;

export function hasEmoji(text: string): boolean {
  return text.search(EMOJI) >= 0;
}

/**
 * Returns a function that tells whether a range of the page contains an emoji. The page is searched only once, and
 * only as far as necessary.
 */
export function emojiFinder(page: string): (from: number, to: number) => boolean {
  const emoji = new RegExp(EMOJI);
  /** The end positions of the emoji found so far. */
  const ends: number[] = [];
  // Every emoji contains a character of this range. Most pages have none and can skip the slower search.
  let done = !/[\u203C-\uFFFF]/.test(page);
  return (from, to) => {
    while (!done && (ends.at(-1) ?? 0) < to) {
      if (emoji.test(page)) ends.push(emoji.lastIndex);
      else done = true;
    }
    let low = 0;
    let high = ends.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((ends[middle] ?? 0) <= from) low = middle + 1;
      else high = middle;
    }
    return (ends[low] ?? Number.POSITIVE_INFINITY) <= to;
  };
}
