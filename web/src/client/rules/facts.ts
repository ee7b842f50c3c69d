import { singleLine } from '@norv/shared/text';

/** One fact of a memory file. Headings, comments and prose are not facts, and editing facts doesn't change them. */
export interface Fact {
  /** The whole line, by which the fact is found in the file again. */
  line: string;
  /** The line without its list marker. */
  text: string;
}

const FACT = /^\s*[-*]\s+(?=\S)/;

export function factsOf(text: string): Fact[] {
  return text
    .split('\n')
    .filter((line) => FACT.test(line))
    .map((line) => ({ line, text: line.replace(FACT, '') }));
}

/**
 * Converts the typed text of a new fact to its line in the file. Returns an empty string when there is nothing to
 * add.
 */
export function cleanFact(typed: string): string {
  return singleLine(typed).replace(/^[-*](?: |$)/, '');
}

export function addFact(text: string, fact: string): string {
  return `${text.trimEnd()}\n- ${fact}\n`;
}

/** Removes a line from the text. If several lines are equal, only the first is removed. */
export function removeLine(text: string, line: string): string {
  const lines = text.split('\n');
  const place = lines.indexOf(line);
  return place < 0 ? text : lines.toSpliced(place, 1).join('\n');
}
