import { extname } from 'node:path';

/**
 * Returns the name if it is free, and otherwise the first free one of those that `numbered` makes from 2, 3, 4 and so
 * on. By default the number stands at the end: "ida", "ida-2", "ida-3".
 */
export function firstFree(
  name: string,
  isTaken: (name: string) => boolean,
  numbered: (number: number) => string = (number) => `${name}-${number}`,
): string {
  let free = name;
  for (let number = 2; isTaken(free); number++) free = numbered(number);
  return free;
}

/** Returns the file name if it is free, and otherwise the next free one: "bild.png", "bild-2.png", … */
export function uniqueName(wanted: string, isTaken: (name: string) => boolean): string {
  const extension = extname(wanted);
  const stem = wanted.slice(0, wanted.length - extension.length);
  return firstFree(wanted, isTaken, (number) => `${stem}-${number}${extension}`);
}
