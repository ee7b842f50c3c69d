/** Decides from a child's exit and error output how a run without an answer ended. */
import { cut } from '@norv/shared/text';

/** How a run ended. `why` is a signal's name, "Code <n>" or the text of an error. */
export type ChildEnd =
  /** The shape of `message` has not been checked. */
  | { kind: 'answer'; message: unknown }
  /** The run's time limit or the kernel's CPU limit was reached. */
  | { kind: 'timeout' }
  /** The child did not send "ready" within `startMs`. */
  | { kind: 'start-timeout' }
  /** The run was ended by its abort signal or by `stopChildren`. */
  | { kind: 'aborted' }
  /** The child ended with a crash signal, or printed a fatal error of the JavaScript runtime. */
  | { kind: 'memory'; why: string }
  /**
   * The child got a SIGKILL from outside, usually from the kernel's OOM killer. The cause may be the machine's load
   * rather than the input.
   */
  | { kind: 'killed' }
  /** The child exited in any other way, after "ready" and without an answer. */
  | { kind: 'ended'; why: string }
  /** The answer was too large, cut short or not deserialisable. */
  | { kind: 'unreadable'; why: string }
  /** The process could not be started, the input could not be serialised, or the child exited before "ready". */
  | { kind: 'start'; why: string };

export interface ChildExit {
  code: number | null;
  signal: NodeJS.Signals | null;
}

/** How many characters of the end of a child's error output are kept. */
const STDERR_TAIL = 3000;
/** V8 aborts with SIGABRT at its heap limit, and with SIGTRAP on a single oversized allocation. */
const CRASH_SIGNALS = new Set<string | null>(['SIGABRT', 'SIGTRAP', 'SIGILL', 'SIGSEGV', 'SIGBUS']);
const FATAL = /heap out of memory|heap limit|invalid size error|Fatal (?:error|JavaScript)/;
const MISSING_MODULE = /Cannot find module|ERR_MODULE_NOT_FOUND/;
const UNPRINTABLE = /[\p{Cc}\p{Zl}\p{Zp}\p{Bidi_Control}]/gu;

export function classifyExit(
  exit: ChildExit,
  seen: { fatalLine: boolean; ready: boolean; answerBytes: number },
): ChildEnd {
  const why = exitText(exit);
  if (CRASH_SIGNALS.has(exit.signal) || seen.fatalLine) return { kind: 'memory', why };
  if (exit.signal === 'SIGXCPU') return { kind: 'timeout' };
  if (exit.signal === 'SIGKILL') return { kind: 'killed' };
  if (!seen.ready) return { kind: 'start', why };
  if (seen.answerBytes > 0) return { kind: 'unreadable', why: 'Antwort abgeschnitten' };
  return { kind: 'ended', why };
}

export function exitText({ code, signal }: ChildExit): string {
  return signal ?? `Code ${code}`;
}

/** Replaces the characters that would make a log line look different from what it is. */
export function printable(text: string): string {
  return text.replace(UNPRINTABLE, ' ');
}

/** The end of a child's error output, and its first fatal line. */
export class ErrorOutput {
  tail = '';
  /** Kept apart from the tail, because the native stack dump that follows would push it out. */
  fatalLine: string | undefined;

  append(chunk: string): void {
    if (this.fatalLine === undefined) {
      // The overlap finds a line that is split over two chunks.
      const line = lineWith(FATAL, this.tail.slice(-200) + chunk);
      if (line !== undefined) this.fatalLine = cut(line, 300);
    }
    this.tail = (this.tail + chunk).slice(-STDERR_TAIL);
  }

  /** The one line that best explains an exit, ready for the log. Empty when the child wrote nothing. */
  summary(): string {
    const lastLine = this.tail.trim().split('\n').at(-1) ?? '';
    return printable(cut(this.fatalLine ?? lineWith(MISSING_MODULE, this.tail) ?? lastLine, 200));
  }
}

function lineWith(pattern: RegExp, text: string): string | undefined {
  return text
    .split('\n')
    .find((line) => pattern.test(line))
    ?.trim();
}
