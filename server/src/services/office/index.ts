/**
 * Creates Word, Excel, PowerPoint and PDF files for agents. No writer ever runs in the daemon itself.
 *
 * An office job is admitted (one per run, two per agent), takes one of two slots or waits for one, and runs in a new
 * child process (`office-worker.ts`). The run and the agent can start another job as soon as they have the result.
 * The slot becomes free only when the child has ended, so there are never more than two children. A PDF takes no
 * slot, because it is rendered in the agent's own container (`pdf/`).
 *
 * Nothing here throws: every problem is a result with a German sentence for the agent.
 *
 * Keep in mind:
 * - The writers are pure functions, and the same content gives the same bytes. The daemon imports only their
 *   `limits.ts` and the ZIP writer, never a writer or the Markdown parser.
 * - Word and PowerPoint reject files that LibreOffice accepts, so tests pass every package through `checkPackage`
 *   (`ooxml/testing.ts`) before LibreOffice reads it (`test/peers/libreoffice.ts`).
 * - A spreadsheet formula reaches the file only as text written from its syntax tree, and may call only the functions
 *   listed in `xlsx/formula/functions.ts`, none of which reaches outside the workbook.
 */

import { type ChildTarget, childEntry, runOnSlot, Slots, stopChildren } from '#base/child-run/index.ts';
import type { Execution } from '#runtime/adapter.ts';
import { ABORTED, failure, jobResult, type OfficeJob, type OfficeResult } from './job.ts';
import { type PdfResult, renderPdf } from './pdf/index.ts';

export const OFFICE_ENTRY = childEntry(import.meta.url, 'office-worker.ts', 'office-worker.cjs');

const OFFICE_TIMEOUT_MS = 10_000;
const OFFICE_START_MS = 10_000;
/** This is enough for 512 KB of Markdown and for the largest spreadsheet. 1 MB of Markdown would need about 384 MB. */
const OFFICE_HEAP_MB = 256;
const OFFICE_CHILDREN_MAX = 2;
/** The queue is short, because each waiting job holds up to 5 MB of input in the daemon. */
const OFFICE_QUEUE_MAX = 6;
const OFFICE_WAIT_MAX_MS = 30_000;
const OFFICE_PER_AGENT_MAX = 2;

const NO_ROOM = 'Gerade entstehen zu viele Dateien — gleich noch einmal versuchen.';
const BUSY = 'Für diesen Auftrag entsteht gerade schon eine Datei — warte ihr Ergebnis ab, dann die nächste.';
const BUSY_AGENT = `Für dich entstehen gerade schon ${OFFICE_PER_AGENT_MAX} Dateien — warte ihr Ergebnis ab, dann die nächste.`;

export interface OfficeOptions {
  /** The time limit for writing the file, measured from the moment when the child has loaded. */
  timeoutMs?: number;
  /** The time limit for loading the child. */
  startMs?: number;
  /** The longest wait for a slot. */
  waitMs?: number;
  signal?: AbortSignal;
  /** The run for which the file is made. */
  owner?: string;
  /** The run's agent, so that many runs of one agent cannot fill the queue. */
  agent?: string;
  child?: ChildTarget;
}

export class Office {
  readonly #slots = new Slots(OFFICE_CHILDREN_MAX);
  /** The running and waiting jobs, of which there are at most eight. */
  readonly #jobs = new Set<Pick<OfficeOptions, 'owner' | 'agent'>>();

  /** Creates one file. If a slot is free, the child is started synchronously. */
  async runOffice(job: OfficeJob, options: OfficeOptions = {}): Promise<OfficeResult> {
    const { signal, owner, agent, waitMs = OFFICE_WAIT_MAX_MS } = options;
    if (signal?.aborted) return failure('aborted', ABORTED);
    if (this.#countJobs('owner', owner) > 0) return failure('busy', BUSY);
    if (this.#countJobs('agent', agent) >= OFFICE_PER_AGENT_MAX) return failure('busy', BUSY_AGENT);
    const hasSlot = this.#slots.tryTake();
    if (!hasSlot && this.#slots.waiting >= OFFICE_QUEUE_MAX) return failure('queue', NO_ROOM);

    const admitted = { owner, agent };
    this.#jobs.add(admitted);
    try {
      const wait = hasSlot ? 'taken' : await this.#slots.wait(waitMs, signal);
      if (wait === 'timeout') return failure('queue', NO_ROOM);
      if (wait === 'aborted') return failure('aborted', ABORTED);
      const { child, timeoutMs = OFFICE_TIMEOUT_MS, startMs = OFFICE_START_MS } = options;
      const end = await runOnSlot(this.#slots, {
        label: 'Office',
        entry: child?.entry ?? OFFICE_ENTRY,
        execPath: child?.execPath,
        input: job,
        heapMb: OFFICE_HEAP_MB,
        startMs,
        timeoutMs,
        signal,
      });
      return jobResult(job, end);
    } finally {
      this.#jobs.delete(admitted);
    }
  }

  /** Kills the running children synchronously; their jobs end as `aborted`. Waiting jobs are not affected. */
  stopOffice(): void {
    stopChildren('Office');
  }

  officeLoad(): { active: number; waiting: number; owners: number } {
    const owners = [...this.#jobs].filter(({ owner }) => owner !== undefined).length;
    return { active: this.#slots.active, waiting: this.#slots.waiting, owners };
  }

  /**
   * Renders HTML as a PDF in the agent's container. Relative paths start at `base`, and files are loaded only from
   * `roots`. Never rejects.
   */
  renderPdf(
    execution: Execution,
    html: string,
    base: string,
    roots: readonly string[],
    signal?: AbortSignal,
  ): Promise<PdfResult> {
    return renderPdf(execution, html, base, roots, signal);
  }

  #countJobs(field: 'owner' | 'agent', id: string | undefined): number {
    return id === undefined ? 0 : [...this.#jobs].filter((job) => job[field] === id).length;
  }
}
