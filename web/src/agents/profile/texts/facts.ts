import { singleLine } from '@norv/shared/text';

/** One fact of a memory file. Headings, comments and prose are no facts, and edits of facts leave them alone. */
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

/** Turns the typed text of a new fact into its line in the file. Empty when there is nothing to write. */
export function cleanFact(typed: string): string {
  return singleLine(typed).replace(/^[-*](?: |$)/, '');
}

export function addFact(text: string, fact: string): string {
  return `${text.trimEnd()}\n- ${fact}\n`;
}

/** The text without the line; of several equal ones only the first goes. */
export function removeLine(text: string, line: string): string {
  const lines = text.split('\n');
  const place = lines.indexOf(line);
  return place < 0 ? text : lines.toSpliced(place, 1).join('\n');
}
