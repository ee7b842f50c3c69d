/** The daemon's side of the child process that renders pages. */

import { type ChildProcess, spawn } from 'node:child_process';
import { rm } from 'node:fs/promises';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { cut } from '@norv/shared/text';
import { ErrorOutput, exitText, printable } from '#base/child-run/classify.ts';
import { childEntry, tsxChildOptions } from '#base/child-run/entries.ts';
import { makeTempFolder } from '#base/files/temp-folder.ts';
import { browserEnv, LaunchFailure } from './launch.ts';
import { type PageReview, REVIEW_TIMEOUT_MS } from './types.ts';

const REVIEW_ENTRY = childEntry(import.meta.url, 'review-worker.ts', 'review-worker.cjs');

/** The child itself ends each review at the time limit. If there is no answer by this later time, the child hangs. */
const STUCK_MS = REVIEW_TIMEOUT_MS + 10_000;
const HEAP_MB = 512;
const LOG_LINE_MAX = 500;

export interface ReviewJob {
  id: number;
  html: string;
}

/** The answer of the child, which has already limited the size of everything that comes from the page. */
export type ReviewAnswer =
  { id: number; review: PageReview } | { id: number; error: string; isLaunchFailure: boolean };

interface PendingReview {
  resolve(review: PageReview): void;
  reject(error: Error): void;
  stuckTimer: NodeJS.Timeout;
}

export class ReviewChild {
  /** The folder for temporary files of the child and its browser. A killed browser leaves files behind. */
  readonly #folder = makeTempFolder('review');
  readonly #process: ChildProcess;
  readonly #pending = new Map<number, PendingReview>();
  readonly #errors = new ErrorOutput();
  #lastId = 0;
  /** Whether new reviews may be sent to this child. */
  takesReviews = true;

  constructor(executablePath: string) {
    this.#process = startProcess(executablePath, this.#folder);
    this.#process.on('message', (answer: ReviewAnswer) => this.#settle(answer));
    this.#process.on('error', (error) => this.#end(error.message));
    this.#process.on('exit', (code, signal) => this.#end(exitText({ code, signal })));
    const { stderr } = this.#process;
    if (stderr) createInterface({ input: stderr }).on('line', (line) => this.#readLine(line));
  }

  review(html: string): Promise<PageReview> {
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      const stuckTimer = setTimeout(() => this.#process.kill('SIGKILL'), STUCK_MS);
      this.#pending.set(id, { resolve, reject, stuckTimer });
      const job: ReviewJob = { id, html };
      // Ignore a failed write: it means that the child has ended, and its exit event ends the review.
      this.#process.send(job, () => {});
    });
  }

  /** Stops the child and its browser. The child exits when its channel closes. */
  stop(): void {
    this.takesReviews = false;
    if (this.#process.connected) this.#process.disconnect();
  }

  /** Stops the child when its running reviews have ended. */
  retire(): void {
    this.takesReviews = false;
    if (this.#pending.size === 0) this.stop();
  }

  #take(id: number): PendingReview | undefined {
    const review = this.#pending.get(id);
    clearTimeout(review?.stuckTimer);
    this.#pending.delete(id);
    return review;
  }

  #settle(answer: ReviewAnswer): void {
    const review = this.#take(answer.id);
    if ('review' in answer) review?.resolve(answer.review);
    else review?.reject(answer.isLaunchFailure ? new LaunchFailure(answer.error) : new Error(answer.error));
    if (!this.takesReviews) this.retire();
  }

  #end(why: string): void {
    if (this.takesReviews) {
      const cause = this.#errors.summary();
      console.warn(`[norvd] Sehprüfung: Prozess beendet (${why})${cause && ` — ${cause}`}`);
    }
    this.takesReviews = false;
    for (const id of [...this.#pending.keys()]) this.#take(id)?.reject(new Error('Prüfung abgestürzt'));
    // If the folder cannot be removed now, it is removed when the daemon ends.
    rm(this.#folder, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
  }

  /** Logs the child's own warnings. Keeps other output to explain a crash. */
  #readLine(line: string): void {
    if (line.startsWith('[norvd] ')) console.warn(cut(printable(line), LOG_LINE_MAX));
    else this.#errors.append(`${line}\n`);
  }
}

function startProcess(executablePath: string, folder: string): ChildProcess {
  const path = fileURLToPath(REVIEW_ENTRY);
  const loader = path.endsWith('.ts') ? tsxChildOptions() : [];
  return spawn(process.execPath, [...loader, `--max-old-space-size=${HEAP_MB}`, path, executablePath], {
    // Do not use the daemon's current folder, which may temporarily be an agent's.
    cwd: '/',
    env: { ...browserEnv(), TMPDIR: folder, TMP: folder, TEMP: folder },
    stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
    serialization: 'advanced',
  });
}
