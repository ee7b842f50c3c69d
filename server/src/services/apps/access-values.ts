/**
 * Recognises access values by their form and masks them in command lines, URLs and error texts of tool servers.
 * No function here throws, and every pattern takes linear time, because the texts come from outside.
 */
import { MASK } from '@norv/shared/mask';
import { cut, visible } from '@norv/shared/text';
import type { Mask } from '#base/masking.ts';
import { secretForms } from '#services/vault/redact.ts';

/** The most characters of an error text that are cleaned. A server may answer with megabytes. */
export const SCRUB_WINDOW = 8192;

/** Shorter values are ignored, because replacing a value such as `1` everywhere would make the message unreadable. */
const MIN_KNOWN_LENGTH = 3;

/** The beginnings of well-known keys and tokens. A lookahead keeps ordinary package names from matching. */
const TOKEN_PREFIXES = [
  /sk-|sk_live_|sk_test_|rk_live_/,
  /ghp_|gho_|ghs_|github_pat_|glpat-/,
  /xox[bpar]-/,
  /AKIA/,
  /(?:ghu_|hf_|npm_)(?=[a-z0-9]{16})/,
  /AIza(?=[\w-]{16})/,
  /eyJ(?=[\w-]+\.[\w-])/,
].map((prefix) => prefix.source);

/** The value rules in the order in which they apply. The first group is the kept lead, the second the value. */
const SECRET_VALUES: readonly RegExp[] = [
  // The password in a URL.
  /(:\/\/[^/\s:@]*:)([^/\s]+)(?=@)/g,
  // A long user part without a password.
  /(:\/\/)([^/\s:@]{20,})(?=@)/g,
  // A token in a query or fragment.
  /([?&#](?:(?:access_?|api_?|client_|auth_?|private_)?(?:token|key|secret)|sig|signature|password|pass|pwd|auth)=)([^&#\s]+)/gi,
  // The password in a connection string. Matching the blanks in front of it would take quadratic time.
  /(?<![^;\s])((?:password|pwd)\s*=\s*)([^;\s]+)/gi,
  // An Authorization header in running text or JSON.
  /(authorization["']?\s*[:=]\s*["']?(?:(?:bearer|token|basic)\s+)?)(?!(?:bearer|token|basic)(?![\w-]))([^\s"',;}]+)/gi,
  // A secret under a quoted key.
  /(["'](?:[\w-]*[_-])?(?:password|passwd|secret|token|api_key|apikey)["']\s*:\s*["'])([^"']+)(?=["'])/gi,
  // A token with a known prefix, which stays visible.
  new RegExp(`((?:^|[=/'"])(?:Bearer\\s+)?(?:${TOKEN_PREFIXES.join('|')}))([^\\s/'"]+)`, 'gi'),
];

const SECRET_PATTERN =
  /KEY|TOKEN|SECRET|PASS|KENNWORT|SCHLUESSEL|AUTH|CREDENTIAL|PRIVATE|SESSION|COOKIE|BEARER/i;
const SECRET_NAME_EXTRA = /(?:^|_)(?:PAT|DSN|PWD|PW)$|WEBHOOK/i;

const FLAG =
  /--?(?!(?:no|skip|disable|without)[-_])(?:[a-z0-9]+[-_])*(?:token|apikey|key|password|passwort|kennwort|passwd|pass|secret|auth|bearer|pat|dsn|accesstoken|clientsecret)/
    .source;
const SECRET_FLAG = new RegExp(`^${FLAG}$`, 'i');
const SECRET_FLAG_INLINE = new RegExp(`^(${FLAG}=)(.+)$`, 'i');
const LOOKS_LIKE_FLAG = /^(?:--[a-z]|-[a-z]$)/i;

const INLINE_HEADER = '--header=';
const HEADER_VALUE = /^(\s*([^:\s]+)\s*:\s*(?:(?:bearer|token|basic)\s+)?)(\S.*)$/is;

const ASSIGNMENT = /^([a-z_]\w*)=(.+)$/i;
const ASSIGNMENT_SECRET =
  /(?:^|_)(?:KEY|TOKEN|SECRET|PASSWORD|PASSWD|PASS|PWD|AUTH|CREDENTIALS?|PRIVATE|SESSION|COOKIE|BEARER|PAT|DSN)(?:_|$)|(?:KEY|TOKEN|SECRET|PASSWORD|PASSWORT|KENNWORT|SCHLUESSEL|PASSWD)$/i;

// biome-ignore lint/suspicious/noControlCharactersInRegex: terminal sequences begin with the escape character.
const TERMINAL_SEQUENCE = /\u001b\[[\d;?]*[a-z]/gi;

/** Applies the value rules to a text, and appends each replaced value to `collector`. */
export function maskText(text: string, collector?: string[]): string {
  return SECRET_VALUES.reduce(
    (masked, rule) => masked.replace(rule, (_, lead: string, value: string) => lead + hide(value, collector)),
    text,
  );
}

/** Masks each argument of a command, and appends each replaced value to `collector`. */
export function maskArgs(args: readonly string[], collector?: string[]): string[] {
  return args.map((arg, index) => maskArg(arg, args[index - 1] ?? '', collector));
}

export function hasSecretArg(args: readonly string[]): boolean {
  return maskArgs(args).some((masked, index) => masked !== args[index]);
}

/** The values that `maskArgs` replaces, in plain text. Use them only to remove them from error texts. */
export function secretArgValues(args: readonly string[]): string[] {
  const values: string[] = [];
  maskArgs(args, values);
  return values;
}

export function isSecretName(name: string): boolean {
  return SECRET_PATTERN.test(name);
}

/** Whether an environment variable belongs in the vault, because of its name or the form of its value. */
export function isSecretEnv(name: string, value: string): boolean {
  if (isSecretName(name) || SECRET_NAME_EXTRA.test(name)) return true;
  const trimmed = value.trim();
  return maskText(trimmed) !== trimmed;
}

/**
 * Removes terminal colours, the `known` values and everything that looks like an access value from an error text.
 * Use `scrubHead` for a text of unknown length.
 */
export function scrubText(text: string, known: readonly string[] = []): string {
  return maskWords(replaceKnown(text.replace(TERMINAL_SEQUENCE, ''), prepareKnown(known)));
}

/** Cleans the head of a text like `scrubText` and returns at most `max` characters, with no half of a value. */
export function scrubHead(text: string, known: readonly string[] = [], max = SCRUB_WINDOW): string {
  if (text.length <= SCRUB_WINDOW) return cut(scrubText(text, known), max);
  const values = prepareKnown(known);
  const head = replaceKnown(text.slice(0, endOutsideValues(text, values)), values);
  return cut(scrubText(dropLastWord(head), values), max);
}

/** Returns a mask that replaces only the `known` values. Works for texts of any length. */
export function knownValuesMask(known: readonly string[]): Mask {
  const values = prepareKnown(known);
  return (text) => replaceKnown(text, values);
}

/** A command as one line for display: masked, unshortened, with invisible characters escaped and words quoted. */
export function commandLine(command: string, args: readonly string[]): string {
  return [command, ...maskArgs(args)].map((word) => quote(visible(word))).join(' ');
}

function hide(value: string, collector?: string[]): string {
  if (!value.includes(MASK)) collector?.push(value);
  return MASK;
}

function maskArg(arg: string, previous: string, collector?: string[]): string {
  if (SECRET_FLAG.test(previous) && !LOOKS_LIKE_FLAG.test(arg)) return hide(arg, collector);
  if (previous === '-H' || previous === '--header') return maskHeader(arg, collector);

  const [, flag, flagValue] = SECRET_FLAG_INLINE.exec(arg) ?? [];
  if (flag && flagValue) return flag + hide(flagValue, collector);
  if (arg.startsWith(INLINE_HEADER))
    return INLINE_HEADER + maskHeader(arg.slice(INLINE_HEADER.length), collector);

  const [, name, value] = ASSIGNMENT.exec(arg) ?? [];
  if (name && value && ASSIGNMENT_SECRET.test(name)) return `${name}=${hide(value, collector)}`;
  return /\s/.test(arg) ? maskWords(arg, collector) : maskText(arg, collector);
}

function maskHeader(header: string, collector?: string[]): string {
  const [, lead, name, value] = HEADER_VALUE.exec(header) ?? [];
  if (lead && name && value && isSecretName(name)) return lead + hide(value, collector);
  return maskText(header, collector);
}

/** Masks running text: first as a whole, for forms that span words, and then word by word like arguments. */
function maskWords(text: string, collector?: string[]): string {
  let previous = '';
  return maskText(text, collector).replace(/\S+/g, (word) => {
    const masked = maskArg(word, previous, collector);
    previous = word;
    return masked;
  });
}

/** The values in every usual encoding, longest first, because one value may contain another. */
function prepareKnown(known: readonly string[]): string[] {
  return [...new Set(known.flatMap((value) => [value, ...secretForms(value)]))]
    .filter((value) => value.length >= MIN_KNOWN_LENGTH)
    .sort((a, b) => b.length - a.length);
}

function replaceKnown(text: string, values: readonly string[]): string {
  return values.reduce((masked, value) => masked.replaceAll(value, MASK), text);
}

/** The last position within the window at which a cut splits none of the values. */
function endOutsideValues(text: string, values: readonly string[]): number {
  let end = SCRUB_WINDOW;
  let previousEnd: number;
  do {
    previousEnd = end;
    for (const value of values) {
      // Every occurrence within this slice starts before `end` and ends after it.
      const from = Math.max(0, end - value.length + 1);
      const offset = text.slice(from, end + value.length - 1).indexOf(value);
      if (offset >= 0) end = from + offset;
    }
  } while (end !== previousEnd);
  return end;
}

/** Removes the last word of a cut text. It may be part of an access value that no rule recognises any more. */
function dropLastWord(text: string): string {
  let end = text.length;
  while (end > 0 && !/\s/.test(text.charAt(end - 1))) end--;
  return text.slice(0, end);
}

function quote(word: string): string {
  return word === '' || /[\s"']/.test(word) ? `'${word.replaceAll("'", `'"'"'`)}'` : word;
}
