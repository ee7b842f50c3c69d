/**
 * The dialogue of the setup commands. On a terminal it is drawn with the library `@clack/prompts`. In a log or a pipe,
 * the same messages are plain lines, and no questions can be asked.
 */
import * as kit from '@clack/prompts';
import { VERSION } from '@norv/shared/version';
import { bold, error, gray, info, ok, print, printText, warn, wrap } from '../output.ts';

const CANCELLED = 'Abgebrochen — nichts wurde verändert, was nicht schon angezeigt wurde.';
const CANCELLED_CODE = 130;

/** The width of the line that the library draws on the left, with its spaces. */
const MARGIN = 3;

const isDrawn = () => process.stdout.isTTY === true;
/** Wraps text before the terminal does, which would split addresses. */
const fitted = (text: string) => wrap(text, (process.stdout.columns || 80) - MARGIN, 0);

export function begin(title: string): void {
  const line = `${bold(`norvd ${VERSION}`)} ${gray(`· ${title}`)}`;
  if (isDrawn()) kit.intro(line);
  else print(line);
}

export function end(text: string): void {
  if (isDrawn()) kit.outro(text);
  else print(text);
}

export const say = {
  ok: (text: string) => (isDrawn() ? kit.log.success(fitted(text)) : ok(text)),
  warn: (text: string) => (isDrawn() ? kit.log.warn(fitted(text)) : warn(text)),
  info: (text: string) => (isDrawn() ? kit.log.info(fitted(text)) : info(text)),
  error: (text: string) => (isDrawn() ? kit.log.error(fitted(text)) : error(text)),
};

export function note(title: string, text: string): void {
  if (isDrawn()) kit.note(text, title);
  else printText(`${title}\n${text}`);
}

/** Shows a running step and then its result. Errors are thrown again. */
export async function wait<T>(
  doing: string,
  work: () => Promise<T>,
  { done, failed }: { done: string; failed: string },
): Promise<T> {
  const spinner = isDrawn() ? startSpinner(doing) : plainSpinner(doing);
  try {
    const result = await work();
    spinner.stop(done);
    return result;
  } catch (failure) {
    spinner.error(failed);
    throw failure;
  }
}

function startSpinner(doing: string) {
  // When somebody presses Ctrl-C, the library ends the process with exit code 0. When a signal arrives, it does not end
  // it at all.
  const setExitCode = (code: number) => {
    if (code === 0) process.exitCode = CANCELLED_CODE;
  };
  process.on('exit', setExitCode);
  const spinner = kit.spinner({
    cancelMessage: CANCELLED,
    errorMessage: doing,
    onCancel: () => process.exit(CANCELLED_CODE),
  });
  spinner.start(doing);
  const finish = (show: (text: string) => void) => (text: string) => {
    process.off('exit', setExitCode);
    show(text);
  };
  return { stop: finish(spinner.stop), error: finish(spinner.error) };
}

function plainSpinner(doing: string) {
  info(`${doing} …`);
  return { stop: ok, error };
}

interface Choice<T extends string> {
  value: T;
  label: string;
  hint: string;
}

export async function choose<T extends string>(
  message: string,
  choices: readonly Choice<T>[],
  initialValue?: T,
): Promise<T> {
  const options = choices as readonly Choice<string>[];
  const settings = { message, options: [...options], showInstructions: false };
  const answer = await kit.select<string>(initialValue ? { ...settings, initialValue } : settings);
  return answered(answer) as T;
}

interface TextQuestion {
  message: string;
  placeholder: string;
  /** A pattern for valid input, or something that tests it in another way. */
  accepts: Pick<RegExp, 'test'>;
  /** The message for invalid input. */
  hint: string;
}

export async function askText({ accepts, hint, ...question }: TextQuestion): Promise<string> {
  const validate = (text = '') => (accepts.test(text.trim()) ? undefined : hint);
  return answered(await kit.text({ ...question, validate })).trim();
}

/** Asks for a secret and hides the input. Returns an empty text if the person skips the question. */
export async function askSecret(
  message: string,
  { accepts, hint }: Pick<TextQuestion, 'accepts' | 'hint'>,
): Promise<string> {
  const validate = (text = '') => (!text.trim() || accepts.test(text.trim()) ? undefined : hint);
  return (answered(await kit.password({ message, validate })) ?? '').trim();
}

export async function askYesNo(message: string, initialValue = true): Promise<boolean> {
  return answered(await kit.confirm({ message, initialValue, active: 'Ja', inactive: 'Nein' }));
}

/** Returns the answer, or ends the process if the person cancelled the question. */
function answered<T>(answer: T | typeof kit.CANCEL_SYMBOL): T {
  if (!kit.isCancel(answer)) return answer as T;
  kit.cancel(CANCELLED);
  process.exit(CANCELLED_CODE);
}
