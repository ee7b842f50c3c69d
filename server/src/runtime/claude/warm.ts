import { randomUUID } from 'node:crypto';
import {
  abortedEnd,
  areWordsRefused,
  EXIT_MS,
  failedRun,
  INTERRUPT_MS,
  type RunEnd,
  type RunHandle,
  type RuntimeProcess,
  type WarmSession,
} from '../adapter.ts';
import { EventQueue } from '../event-queue.ts';
import { collectStderr, exitText, readLines } from '../output.ts';
import { userMessage } from './args.ts';
import { ClaudeTurn, type LiveCost } from './stream.ts';

interface Turn {
  events: EventQueue;
  lines: ClaudeTurn;
  aborted: boolean;
}

interface WarmOptions {
  /** Whether the process starts this session instead of resuming it. */
  fresh: boolean;
  /** Creates the cost estimate for one turn. */
  newCost(): LiveCost;
}

/** A process of the Claude command line that answers several messages in one session. */
export class ClaudeWarm implements WarmSession {
  readonly fresh: boolean;
  readonly toolUseIds = true;

  readonly #process: RuntimeProcess;
  readonly #session: string;
  readonly #newCost: () => LiveCost;
  readonly #gone: Promise<void>;
  #exited = false;
  #open = true;
  /** `close` was called while a cancelled turn had not reported its costs yet. */
  #closesAfterTurn = false;
  #isSessionUnreported = true;
  #current: Turn | null = null;

  constructor(process: RuntimeProcess, session: string, { fresh, newCost }: WarmOptions) {
    this.#newCost = newCost;
    this.#process = process;
    this.#session = session;
    this.fresh = fresh;

    const stderrTail = collectStderr(process.stderr);
    readLines(process.stdout, (line) => this.#read(line));
    process.stdin.on('error', ({ message }) => {
      // The result line of a cancelled turn may still be on its way. The turn ends with it, or with the process.
      if (this.#current?.aborted) this.#open = false;
      else this.#fail(`CLI nicht mehr erreichbar: ${message}`);
    });
    process.on('error', ({ message }) => this.#fail(`CLI konnte nicht gestartet werden: ${message}`));
    this.#gone = new Promise((resolve) => {
      // Wait for the event and not for the exit code, which a killed process doesn't have.
      process.on('close', (code, signal) => {
        this.#exited = true;
        this.#fail(`CLI beendet (${exitText(code, signal)}). ${stderrTail()}`.trim());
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
    const lines = new ClaudeTurn((event) => events.push(event), this.#newCost());
    const turn = { events, lines, aborted: false };
    this.#current = turn;
    if (this.#isSessionUnreported) events.push({ type: 'session', sessionRef: this.#session });
    this.#isSessionUnreported = false;
    this.#process.stdin.write(userMessage(prompt));
    return { events, cancel: () => this.#interrupt(turn) };
  }

  close(): Promise<void> {
    this.#open = false;
    if (this.#current?.aborted) this.#closesAfterTurn = true;
    else this.#endProcess();
    return this.#gone;
  }

  #endProcess(): void {
    if (this.#exited) return;
    const { stdin } = this.#process;
    if (stdin.writable) stdin.end();
    setTimeout(() => {
      if (!this.#exited) this.#process.cancel();
    }, EXIT_MS).unref();
  }

  /** Interrupts a turn and keeps the process, unless the process ignores the interrupt. */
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
    const turn = this.#current;
    const result = turn?.lines.read(line);
    if (!turn || !result) return;
    const { lines, aborted } = turn;
    const end = aborted ? lines.cancelledEnd(result, this.#session) : lines.end(result, this.#session);
    this.#end(turn, end);
    // The process keeps its login and its session, so every later turn would be refused too.
    if (lines.isLoginRefused(result) || areWordsRefused(end)) void this.close();
  }

  /** Ends the current turn and accepts no more turns, because the process can't be reached any more. */
  #fail(message: string): void {
    this.#open = false;
    const turn = this.#current;
    if (!turn) return;
    const costs = turn.lines.estimatedCosts(this.#session);
    this.#end(turn, turn.aborted ? abortedEnd(costs) : { type: 'error', message, ...costs });
  }

  #end({ events }: Turn, end: RunEnd): void {
    this.#current = null;
    events.push(end);
    events.close();
    if (this.#closesAfterTurn) this.#endProcess();
  }
}
