import { randomUUID } from 'node:crypto';
import {
  abortedEnd,
  EventQueue,
  failedRun,
  type RunEnd,
  type RunError,
  type RunHandle,
  type RuntimeProcess,
  type WarmSession,
} from './adapter.ts';
import { userMessage } from './claude-args.ts';
import { ClaudeTurn } from './claude-stream.ts';
import { lastWords, readLines } from './output.ts';

/** How long an interrupted turn may take to end before its process has to go. */
const INTERRUPT_MS = 3000;
/** How long a process may take to end by itself. */
const LEAVE_MS = 2000;

interface Turn {
  events: EventQueue;
  lines: ClaudeTurn;
  aborted: boolean;
}

/** A process of the Claude command line that takes one message after the other. */
export class ClaudeWarm implements WarmSession {
  readonly fresh: boolean;
  readonly toolUseIds = true;

  readonly #process: RuntimeProcess;
  readonly #session: string;
  readonly #gone: Promise<void>;
  #exited = false;
  #open = true;
  #untold = true;
  #current: Turn | null = null;

  /** `fresh`: the process begins this session instead of resuming it. */
  constructor(process: RuntimeProcess, session: string, { fresh }: { fresh: boolean }) {
    this.#process = process;
    this.#session = session;
    this.fresh = fresh;

    const said = lastWords(process.stderr);
    readLines(process.stdout, (line) => this.#read(line));
    process.stdin.on('error', ({ message }) => this.#fail(`CLI nicht mehr erreichbar: ${message}`));
    process.on('error', ({ message }) => this.#fail(`CLI konnte nicht gestartet werden: ${message}`));
    this.#gone = new Promise((resolve) => {
      // Not by the exit code: a killed process has none.
      process.on('close', (code) => {
        this.#exited = true;
        this.#fail(`CLI beendet (Code ${code}). ${said()}`.trim());
        resolve();
      });
    });
  }

  get open(): boolean {
    return this.#open;
  }

  turn(prompt: string): RunHandle {
    if (!this.#open) return failedRun('Die Sitzung ist beendet');
    if (this.#current) return failedRun('Es läuft schon ein Turn');
    const events = new EventQueue();
    const turn = { events, lines: new ClaudeTurn((event) => events.push(event)), aborted: false };
    this.#current = turn;
    if (this.#untold) events.push({ type: 'session', sessionRef: this.#session });
    this.#untold = false;
    this.#process.stdin.write(userMessage(prompt));
    return { events, cancel: () => this.#interrupt(turn) };
  }

  close(): Promise<void> {
    if (this.#open) this.#process.stdin.end();
    this.#open = false;
    if (!this.#exited) {
      setTimeout(() => {
        if (!this.#exited) this.#process.cancel();
      }, LEAVE_MS).unref();
    }
    return this.#gone;
  }

  /** The process lives on, unless it doesn't listen. */
  #interrupt(turn: Turn): void {
    if (this.#current !== turn || turn.aborted) return;
    turn.aborted = true;
    const request = { type: 'control_request', request_id: randomUUID(), request: { subtype: 'interrupt' } };
    this.#process.stdin.write(`${JSON.stringify(request)}\n`);
    setTimeout(() => {
      if (this.#current === turn) this.#process.cancel();
    }, INTERRUPT_MS).unref();
  }

  #read(line: string): void {
    const result = this.#current?.lines.read(line);
    if (result) this.#end(({ lines }) => lines.end(result, this.#session));
  }

  /** Nothing more can be said to the process. */
  #fail(message: string): void {
    this.#open = false;
    this.#end((): RunError => ({ type: 'error', message }));
  }

  #end(how: (turn: Turn) => RunEnd): void {
    const turn = this.#current;
    if (!turn) return;
    this.#current = null;
    // Without what it cost: the session's next figure covers it.
    turn.events.push(turn.aborted ? abortedEnd() : how(turn));
    turn.events.close();
  }
}
