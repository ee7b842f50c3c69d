/**
 * Converts Markdown into the body of a page. Always uses a new child process, because the parser can take seconds for
 * a few kilobytes.
 *
 * A conversion is admitted (two per agent) and takes one of two slots or waits for one. The slot is free again when
 * the child process has ended. Markdown that was too complex is remembered for an hour, so that an agent that repeats
 * its call takes no slot. Nothing here throws: each failure is a result with a German sentence for the agent.
 */

import { createHash } from 'node:crypto';
import { cut } from '@norv/shared/text';
import {
  type ChildEnd,
  type ChildTarget,
  childEntry,
  plainObject,
  runOnSlot,
  Slots,
  stopChildren,
} from '#base/child-run/index.ts';
import { HttpError } from '#base/http-error.ts';

export const MARKDOWN_ENTRY = childEntry(import.meta.url, 'markdown-worker.ts', 'markdown-worker.cjs');

const MARKDOWN_TIMEOUT_MS = 10_000;
const MARKDOWN_START_MS = 10_000;
const MARKDOWN_HEAP_MB = 512;
const MARKDOWN_CHILDREN_MAX = 2;
/** The queue is short, because each waiting conversion holds up to 2 MB of Markdown in the daemon. */
const MARKDOWN_QUEUE_MAX = 6;
const MARKDOWN_WAIT_MAX_MS = 30_000;
const MARKDOWN_PER_AGENT_MAX = 2;
/** Not longer, because a conversion can also time out on a busy machine. */
const MARKDOWN_FAILURE_REMEMBER_MS = 3_600_000;
const FAILURES_MAX = 100;
const CAUSE_MAX = 200;

export const MARKDOWN_TOO_COMPLEX =
  'Das Markdown ist zu aufwendig zum Umwandeln — liefere die Seite als HTML oder teile sie auf.';
const NO_ROOM = 'Gerade entstehen zu viele Seiten aus Markdown — gleich noch einmal versuchen.';
const BUSY_AGENT = `Für dich entstehen gerade schon ${MARKDOWN_PER_AGENT_MAX} Seiten aus Markdown — warte ihr Ergebnis ab, dann die nächste.`;
const ABORTED = 'Abgebrochen — die Seite wurde nicht gespeichert.';

/**
 * `complex`: time or memory ran out. `queue`: no slot became free. `busy`: the agent already has too many
 * conversions.
 */
export type MarkdownFailure = 'complex' | 'queue' | 'busy' | 'aborted' | 'failed';

const REFUSAL_STATUS: Record<MarkdownFailure, number> = {
  complex: 422,
  failed: 422,
  queue: 503,
  busy: 503,
  aborted: 503,
};

/** The error for a save whose Markdown could not be converted. */
export class MarkdownRefused extends HttpError {
  readonly reason: MarkdownFailure;

  constructor(reason: MarkdownFailure, message: string) {
    super(REFUSAL_STATUS[reason], message);
    this.reason = reason;
  }
}

/** The input of the child process. `max` is the largest body in bytes that it may send back. */
export interface MarkdownJob {
  markdown: string;
  max: number;
}

export interface MarkdownOptions {
  max: number;
  signal?: AbortSignal;
  /** The agent for whom the page is made. Without one, the limit per agent does not apply. */
  agent?: string;
  child?: ChildTarget;
}

export type MarkdownResult =
  | { ok: true; body: string }
  | { ok: false; reason: 'too-large'; bytes: number }
  | { ok: false; reason: MarkdownFailure; error: string };

export class MarkdownPages {
  readonly #slots = new Slots(MARKDOWN_CHILDREN_MAX);
  /** The agents of the running and waiting conversions. */
  readonly #agents: string[] = [];
  /**
   * For each text that was too complex, the time in milliseconds until which this is remembered. The least recently
   * used comes first.
   */
  readonly #complexUntil = new Map<string, number>();

  /**
   * Converts a text. `title` is needed only to tell pages with the same Markdown apart. If a slot is free, the child
   * is started synchronously.
   */
  async renderMarkdown(title: string, markdown: string, options: MarkdownOptions): Promise<MarkdownResult> {
    const key = createHash('sha256').update(title).update('\0').update(markdown).digest('hex');
    if (this.#isKnownAsComplex(key)) return failure('complex', MARKDOWN_TOO_COMPLEX);
    const { max, signal, agent, child } = options;
    if (signal?.aborted) return failure('aborted', ABORTED);
    if (agent !== undefined && this.#countFor(agent) >= MARKDOWN_PER_AGENT_MAX) {
      return failure('busy', BUSY_AGENT);
    }
    const hasSlot = this.#slots.tryTake();
    if (!hasSlot && this.#slots.waiting >= MARKDOWN_QUEUE_MAX) return failure('queue', NO_ROOM);

    if (agent !== undefined) this.#agents.push(agent);
    try {
      const wait = hasSlot ? 'taken' : await this.#slots.wait(MARKDOWN_WAIT_MAX_MS, signal);
      if (wait === 'timeout') return failure('queue', NO_ROOM);
      if (wait === 'aborted') return failure('aborted', ABORTED);
      const job: MarkdownJob = { markdown, max };
      const end = await runOnSlot(this.#slots, {
        label: 'Markdown',
        entry: child?.entry ?? MARKDOWN_ENTRY,
        execPath: child?.execPath,
        input: job,
        heapMb: MARKDOWN_HEAP_MB,
        startMs: MARKDOWN_START_MS,
        timeoutMs: MARKDOWN_TIMEOUT_MS,
        signal,
      });
      const result = resultOf(end, max);
      if (!result.ok && result.reason === 'complex') this.#rememberComplex(key);
      return result;
    } finally {
      if (agent !== undefined) this.#agents.splice(this.#agents.indexOf(agent), 1);
    }
  }

  /**
   * Kills the running children synchronously; their conversions end as `aborted`. Waiting conversions are not
   * affected.
   */
  stopMarkdown(): void {
    stopChildren('Markdown');
  }

  markdownLoad(): { active: number; waiting: number; remembered: number } {
    const { active, waiting } = this.#slots;
    return { active, waiting, remembered: this.#complexUntil.size };
  }

  #countFor(agent: string): number {
    return this.#agents.filter((other) => other === agent).length;
  }

  #isKnownAsComplex(key: string): boolean {
    const until = this.#complexUntil.get(key);
    if (until === undefined) return false;
    this.#complexUntil.delete(key);
    if (until <= Date.now()) return false;
    this.#complexUntil.set(key, until);
    return true;
  }

  #rememberComplex(key: string): void {
    const [oldest] = this.#complexUntil.keys();
    if (oldest !== undefined && this.#complexUntil.size >= FAILURES_MAX) this.#complexUntil.delete(oldest);
    this.#complexUntil.set(key, Date.now() + MARKDOWN_FAILURE_REMEMBER_MS);
  }
}

function failure(reason: MarkdownFailure, error: string): MarkdownResult {
  return { ok: false, reason, error };
}

function failed(why: string): MarkdownResult {
  return failure('failed', `Das Markdown ließ sich nicht umwandeln (${why}) — liefere die Seite als HTML.`);
}

function resultOf(end: ChildEnd, max: number): MarkdownResult {
  switch (end.kind) {
    case 'answer':
      return readAnswer(end.message, max) ?? wrongShape();
    case 'timeout':
    case 'memory':
    case 'killed':
      return failure('complex', MARKDOWN_TOO_COMPLEX);
    case 'aborted':
      return failure('aborted', ABORTED);
    case 'start-timeout':
      return failed('der Umwandler startet nicht');
    case 'start':
      return failed(end.why);
    case 'ended':
      return failed(`Umwandler beendet: ${end.why}`);
    case 'unreadable':
      return failed('Antwort unlesbar');
  }
}

/** Checks the answer of a child. Returns undefined if it has a wrong shape. Exactly one of its fields must be set. */
function readAnswer(message: unknown, max: number): MarkdownResult | undefined {
  if (!plainObject(message)) return undefined;
  const { body, tooLarge, error } = message;
  if ([body, tooLarge, error].filter((field) => field !== undefined).length !== 1) return undefined;
  if (body instanceof Uint8Array && body.length <= max) {
    return { ok: true, body: Buffer.from(body.buffer, body.byteOffset, body.byteLength).toString('utf8') };
  }
  if (Number.isSafeInteger(tooLarge) && Number(tooLarge) > max) {
    return { ok: false, reason: 'too-large', bytes: Number(tooLarge) };
  }
  return typeof error === 'string' && error ? failed(cut(error, CAUSE_MAX)) : undefined;
}

function wrongShape(): MarkdownResult {
  console.warn('[norvd] Markdown: Antwort des Kindprozesses hat nicht die erwartete Form — verworfen');
  return failed('Antwort unlesbar');
}
