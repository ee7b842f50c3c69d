import { CliError } from './output.ts';

/** The parsed command line. */
export interface Args {
  /** The arguments that are not options, in order. The first one is the command. */
  pos: string[];
  /** The options by name. If one is given twice, the last counts. `true` means that it was given without a value. */
  opt: Map<string, string | true>;
  /** All options in order, also those that a later one replaces. */
  given: GivenOption[];
}

export interface GivenOption {
  name: string;
  value: string | true;
  /** The option as it was typed, without its value. */
  typed: string;
}

const SHORT = new Map([
  ['f', 'follow'],
  ['y', 'yes'],
  ['h', 'help'],
  ['v', 'version'],
]);

/**
 * The options that never take a value. Any other option takes the next word, unless that is an option itself. Some of
 * these are read only by the install script, which passes all its arguments on.
 */
export const SWITCHES: ReadonlySet<string> = new Set([
  'yes',
  'follow',
  'help',
  'server',
  'local',
  'keep-data',
  'share',
  'json',
  'with-key',
  'no-backup',
  'package-only',
  'dry-run',
  'no-start',
  'auto',
  'key',
  'all',
  'auto-update',
  'relay-only',
  'allow',
]);

/** The German names that options had up to version 0.25, and their names now. */
const RENAMED_FLAGS = new Map([
  ['adresse', 'address'],
  ['alle', 'all'],
  ['automatisch', 'auto'],
  ['daten', 'data-dir'],
  ['einrichtung', 'setup-code'],
  ['erlauben', 'allow'],
  ['nicht-starten', 'no-start'],
  ['teilen', 'share'],
  ['heimat', 'data-home'],
  ['ja', 'yes'],
  ['kanal', 'channel'],
  ['knoten', 'node'],
  ['lokal', 'local'],
  ['mit-schluessel', 'with-key'],
  ['nur-paket', 'package-only'],
  ['trocken', 'dry-run'],
  ['nur-relay', 'relay-only'],
  ['oeffne', 'open'],
  ['ohne', 'without'],
  ['ohne-backup', 'no-backup'],
  ['schliesse', 'close'],
  ['schluessel', 'key'],
  ['sichtbarkeit', 'visibility'],
  ['waechter', 'guard'],
]);

/** Parses the arguments. Throws for an option that has been renamed. */
export function parse(argv: readonly string[]): Args {
  const args: Args = { pos: [], opt: new Map(), given: [] };
  const add = (name: string, value: string | true, typed: string) => {
    args.opt.set(name, value);
    args.given.push({ name, value, typed });
  };
  const words = [...argv];
  for (let word = words.shift(); word !== undefined; word = words.shift()) {
    if (word === '--') {
      args.pos.push(...words);
      break;
    }
    if (word.startsWith('--')) {
      const equals = word.indexOf('=');
      const name = word.slice(2, equals < 0 ? undefined : equals);
      const renamed = RENAMED_FLAGS.get(name);
      if (renamed) throw new CliError(`--${name} heißt jetzt --${renamed}`);
      const takesNext = equals < 0 && !SWITCHES.has(name) && words[0]?.startsWith('-') === false;
      const value = equals < 0 ? undefined : word.slice(equals + 1);
      add(name, value ?? (takesNext ? (words.shift() ?? true) : true), `--${name}`);
    } else if (/^-[a-z]$/i.test(word)) {
      const letter = word.slice(1);
      add(SHORT.get(letter) ?? letter, true, word);
    } else {
      args.pos.push(word);
    }
  }
  return args;
}

/**
 * Translates calls that timers, stack files and the Windows app of older versions still make. For old options in other
 * calls, `parse` reports the new name.
 */
export function legacyInvocation(argv: readonly string[]): string[] {
  const [command, ...rest] = argv;
  const renamed = (old: string, now: string) => rest.map((word) => (word === old ? now : word));
  switch (command) {
    case undefined:
      return [];
    case 'relay-waechter':
      return ['relay-guard', ...rest];
    case 'backup':
    case 'update':
      return [command, ...renamed('--automatisch', '--auto')];
    case 'uninstall':
      return [command, ...renamed('--ja', '--yes')];
    default:
      return [command, ...rest];
  }
}

/** The option's value; undefined when it is absent or was given without one. */
export function str(args: Args, name: string): string | undefined {
  const value = args.opt.get(name);
  return value === true ? undefined : value;
}

export function flag(args: Args, name: string): boolean {
  return isOn(args.opt.get(name));
}

/** Whether this value of a switch turns it on. */
export function isOn(value: string | true | undefined): boolean {
  return value === true || value === 'true' || value === '1';
}
