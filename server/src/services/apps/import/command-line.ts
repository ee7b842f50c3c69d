import type { AppTemplate } from '@norv/shared/records/apps';
import { HttpError } from '#base/http-error.ts';
import { readWords } from './syntax.ts';
import { commandTemplate, urlTemplate } from './templates.ts';

const ADD_COMMANDS = ['claude mcp add', 'codex mcp add'];
const ADD_COMMAND_WORDS = 3;

/** The options of the add commands that take the next word, and what it is used for. */
const ADD_OPTIONS = new Map<string, 'env' | 'transport' | 'header' | 'ignored'>([
  ['-e', 'env'],
  ['--env', 'env'],
  ['-t', 'transport'],
  ['--transport', 'transport'],
  ['-H', 'header'],
  ['--header', 'header'],
  ['-s', 'ignored'],
  ['--scope', 'ignored'],
  // The option names an environment variable of the other machine, so the person has to enter the token here.
  ['--bearer-token-env-var', 'ignored'],
]);

interface AddOptions {
  positional: string[];
  variables: Map<string, string>;
  headers: Map<string, string>;
  transport?: string;
}

/** The template of a pasted command line, which either starts a server or adds one to Claude or Codex. Throws 400. */
export function fromCommandLine(line: string): AppTemplate {
  const words = readWords(line.replace(/\\\r?\n/g, ' '));
  const isAddCommand = ADD_COMMANDS.includes(words.slice(0, ADD_COMMAND_WORDS).join(' '));
  if (!isAddCommand) return fromWords('', words, new Map());

  const separator = words.includes('--') ? words.indexOf('--') : words.length;
  const { positional, variables, headers, transport } = readAddOptions(
    words.slice(ADD_COMMAND_WORDS, separator),
  );
  const [name = '', address = ''] = positional;
  const command = words.slice(separator + 1);
  if (command.length === 0 && /^https?:\/\//.test(address))
    return urlTemplate(name, address, [...headers], transport);
  return fromWords(name, command, variables);
}

function fromWords(name: string, words: string[], variables: Map<string, string>): AppTemplate {
  const start = words.findIndex((word) => !/^[A-Za-z_]\w*=/.test(word));
  const command = words[start];
  if (command === undefined) throw new HttpError(400, 'Kein Befehl erkannt.');
  for (const assignment of words.slice(0, start)) variables.set(...splitAt(assignment, '='));
  return commandTemplate(name, command, words.slice(start + 1), [...variables]);
}

function readAddOptions(words: string[]): AddOptions {
  const options: AddOptions = { positional: [], variables: new Map(), headers: new Map() };
  const remaining = words.values();
  for (const word of remaining) {
    if (!word.startsWith('-')) options.positional.push(word);
    const option = ADD_OPTIONS.get(word);
    const value = option && remaining.next().value;
    if (value === undefined) continue;
    if (option === 'env') options.variables.set(...splitAt(value, '='));
    if (option === 'transport') options.transport = value;
    if (option === 'header') {
      const [name, text] = splitAt(value, ':');
      options.headers.set(name.trim(), text.trim());
    }
  }
  return options;
}

function splitAt(text: string, separator: string): [string, string] {
  const index = text.indexOf(separator);
  return index < 0 ? [text, ''] : [text.slice(0, index), text.slice(index + 1)];
}
