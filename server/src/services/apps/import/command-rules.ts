import { listOf } from '@norv/shared/json';
import { HttpError } from '#base/http-error.ts';

const MAX_COMMAND_LENGTH = 300;
const MAX_ARGS = 60;
const MAX_ARG_LENGTH = 1000;

/** Checks the command of a local tool server as it was received, and returns it as texts. Throws 400. */
export function checkCommand(input: { command?: unknown; args?: unknown }): {
  command: string;
  args: string[];
} {
  const command = scalarText(input.command)?.trim();
  if (command === '') throw new HttpError(400, 'Befehl fehlt (z. B. npx).');
  if (command === undefined || !isValidCommandText(command)) throw new HttpError(400, 'Befehl ungültig.');
  if (holdsArguments(command))
    throw new HttpError(400, 'Nur der Befehl (z. B. „npx“) — Argumente in die Liste darunter.');

  const args = listOf(input.args);
  if (args.length > MAX_ARGS) throw new HttpError(400, `Höchstens ${MAX_ARGS} Argumente.`);
  return { command, args: args.map(checkArg) };
}

/** Whether a command is short enough and free of control characters. */
export function isValidCommandText(command: string): boolean {
  return command.length <= MAX_COMMAND_LENGTH && ![...command].some((character) => character < ' ');
}

/** Whether a command text is really a command line. Only a full path may contain white space. */
export function holdsArguments(command: string): boolean {
  return !command.startsWith('/') && /\s/.test(command);
}

/** A JSON value as text. A missing value is the empty text, and a list or an object has none. */
export function scalarText(value: unknown): string | undefined {
  if (value === null || value === undefined) return '';
  return typeof value === 'object' ? undefined : String(value);
}

function checkArg(value: unknown): string {
  const arg = scalarText(value);
  if (arg === undefined || arg.length > MAX_ARG_LENGTH || arg.includes('\0'))
    throw new HttpError(400, 'Argument ungültig.');
  return arg;
}
