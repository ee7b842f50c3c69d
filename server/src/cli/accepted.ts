/** Finds the parts of a call that its command would ignore, such as a misspelled option. */
import { type Args, type GivenOption, isOn, SWITCHES } from './args.ts';
import { safeLine } from './output.ts';

/** The options and words that have an effect on a command. */
export interface Accepted {
  /** The names of its options. A row with a value, such as `auto-update=on`, allows a switch to have it. */
  options?: readonly string[];
  /**
   * The words after the command, separated by blanks. `<name>` stands for any word, and `a|b` for one of these. A
   * function determines them from the options.
   */
  words?: string | ((args: Args) => string);
}

interface Ignored {
  /** Options and words that have no effect, as they were typed. */
  unread: string[];
  /** A sentence for each option that was given several times with different values. */
  repeated: string[];
}

/** The options whose values are secret. */
const SECRET: ReadonlySet<string> = new Set(['claude-token', 'tailscale-key', 'setup-code']);

export function findIgnored(args: Args, { options = [], words = '' }: Accepted): Ignored {
  const isRead = ({ name, value }: GivenOption) =>
    options.includes(name) && (!SWITCHES.has(name) || isOn(value) || options.includes(`${name}=${value}`));
  const unread = args.given.filter((option) => !isRead(option)).map(typedText);
  const expected = typeof words === 'string' ? words : words(args);
  return {
    unread: [...unread, ...surplusWords(args.pos.slice(1), expected)].map(safeLine),
    repeated: options.flatMap((name) => repetition(args.given.filter((option) => option.name === name))),
  };
}

/** The value of an unknown option may be secret, so only that of a switch is shown. */
function typedText({ name, value, typed }: GivenOption): string {
  return SWITCHES.has(name) && value !== true ? `${typed}=${value}` : typed;
}

function surplusWords(words: readonly string[], expected: string): string[] {
  const places = expected.split(' ').filter(Boolean);
  const fits = (word: string, index: number) => {
    const place = places[index];
    return place !== undefined && (place.startsWith('<') || place.split('|').includes(word));
  };
  const first = words.findIndex((word, index) => !fits(word, index));
  return first < 0 ? [] : words.slice(first);
}

function repetition(given: readonly GivenOption[]): string[] {
  const last = given.at(-1);
  if (!last || SWITCHES.has(last.name) || given.every(({ value }) => value === last.value)) return [];
  const { name, value } = last;
  // An address can contain a token.
  const isShown = value !== true && !SECRET.has(name) && !value.includes('://');
  const counts = isShown ? `„${safeLine(value)}“` : 'die letzte Angabe';
  return [`--${name} steht mehrmals da. Es zählt nur ${counts}.`];
}
