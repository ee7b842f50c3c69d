/**
 * Stand-ins for outside programs. Link `OUTSIDE_PROGRAM` under a program's name in a folder `bin`. It logs each call beside
 * that folder, and answers as the first matching row of the answers says. Without one it succeeds and prints nothing.
 */

import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export const OUTSIDE_PROGRAM = join(import.meta.dirname, 'outside-program.pl');
/** The log's name. It contains each call as plain text. */
export const CALLS = 'calls';

export interface Answer {
  /** A pattern for the whole call, such as `^systemctl start`. */
  call: string;
  out?: string;
  err?: string;
  code?: number;
  /** Use this answer only from the n-th such call on, counted since the log was last emptied. */
  from?: number;
}

export function writeAnswers(folder: string, answers: Answer[]): void {
  const fields = answers.flatMap(({ call, from = 1, code = 0, out = '', err = '' }) => [
    call,
    from,
    code,
    out,
    err,
  ]);
  writeFileSync(join(folder, 'answers'), fields.join('\0'));
}

/** Returns the logged calls, each as one line, with their environments. */
export function loggedCalls(folder: string): { call: string; env: Record<string, string> }[] {
  const log = join(folder, CALLS);
  const records = existsSync(log) ? readFileSync(log, 'utf8').split('\0\n').filter(Boolean) : [];
  return records.map((record) => {
    const [call = '', ...variables] = record.split('\0');
    const env = variables.map((variable): [string, string] => {
      const end = variable.indexOf('=');
      return [variable.slice(0, end), variable.slice(end + 1)];
    });
    return { call, env: Object.fromEntries(env) };
  });
}
