/** Emoji as people see them: shown in colour by default, turned into one by U+FE0F, or a flag. */
const EMOJI = /\p{Emoji_Presentation}|\p{Extended_Pictographic}\uFE0F|\p{Regional_Indicator}{2}/gu;

export function hasEmoji(text: string): boolean {
  return text.search(EMOJI) >= 0;
}

/** Says for any stretch of a page whether it holds an emoji. The page is read only once, and only as far as needed. */
export function emojiFinder(page: string): (from: number, to: number) => boolean {
  const emoji = new RegExp(EMOJI);
  /** Where emoji end. */
  const ends: number[] = [];
  // Every emoji holds a character from here on, which spares most pages the slower search.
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
