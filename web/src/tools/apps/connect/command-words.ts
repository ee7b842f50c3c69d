/** A command with its arguments. */
export interface CommandWords {
  command: string;
  args: readonly string[];
}

/**
 * Splits a command line into words. Quotation marks group words with spaces, and empty quotation marks are an empty
 * word. Escape characters and variables are not supported, because no shell reads the line.
 */
export function splitCommand(text: string): string[] {
  const words: string[] = [];
  let word = '';
  let isQuoted = false;
  let mark: string | null = null;

  const end = () => {
    if (word || isQuoted) words.push(word);
    word = '';
    isQuoted = false;
  };
  for (const character of text) {
    if (mark !== null) {
      if (character === mark) mark = null;
      else word += character;
    } else if (character === '"' || character === "'") {
      mark = character;
      isQuoted = true;
    } else if (/\s/.test(character)) end();
    else word += character;
  }
  end();
  return words;
}

/** Joins words to a command line that `splitCommand` splits into the same words. */
export function quoteCommand({ command, args }: CommandWords): string {
  return [command, ...args].map(quoteWord).join(' ');
}

function quoteWord(word: string): string {
  return word === '' || /[\s"']/.test(word) ? `'${word.replaceAll("'", `'"'"'`)}'` : word;
}
