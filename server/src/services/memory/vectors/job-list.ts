import type { ChunkPriority } from '../types.ts';

/** A chunk that waits for its vector. */
export interface Job {
  chunkId: string;
  priority: ChunkPriority;
  /** How often it has failed. */
  attempts: number;
  /** When a failed job may be tried again. */
  dueMs: number;
}

const URGENT = [1, 2] as const;
const BACKFILL = 3;

/**
 * The jobs of one embedding model, kept in memory like the table has them. Selecting the next jobs from the table would
 * sort all of them each time.
 */
export class JobList {
  /** Jobs that have never failed, by priority and in the order of their arrival. */
  readonly #fresh = { 1: new Map<string, Job>(), 2: new Map<string, Job>(), 3: new Map<string, Job>() };
  readonly #failed = new Map<string, Job>();
  readonly #dead = new Map<string, Job>();

  /** The number of jobs, without those that were given up. */
  get open(): number {
    return this.#fresh[1].size + this.#fresh[2].size + this.#fresh[3].size + this.#failed.size;
  }

  get dead(): number {
    return this.#dead.size;
  }

  has(chunkId: string): boolean {
    return this.#lists().some((list) => list.has(chunkId));
  }

  /** Adds a job, or replaces the one of the same chunk. */
  add(job: Job): void {
    this.remove(job.chunkId);
    (job.attempts > 0 ? this.#failed : this.#fresh[job.priority]).set(job.chunkId, job);
  }

  /** Keeps the job, but does not return it again until `revive`. */
  giveUp(job: Job): void {
    this.remove(job.chunkId);
    this.#dead.set(job.chunkId, job);
  }

  /** Starts over with all jobs that have failed, or only with those that were given up. */
  revive({ deadOnly }: { deadOnly: boolean }): void {
    const lists = deadOnly ? [this.#dead] : [this.#dead, this.#failed];
    for (const job of lists.flatMap((list) => [...list.values()]))
      this.add({ ...job, attempts: 0, dueMs: 0 });
  }

  remove(chunkId: string): void {
    for (const list of this.#lists()) list.delete(chunkId);
  }

  /**
   * Returns up to `count` jobs for the next request. A job that has failed before comes alone, so that its text cannot
   * make others fail with it. Jobs of the back-fill come last, and only with `withBackfill`.
   */
  next(nowMs: number, count: number, { withBackfill }: { withBackfill: boolean }): Job[] {
    const jobs = URGENT.flatMap((priority) => first(this.#fresh[priority], count)).slice(0, count);
    if (jobs.length === 0) {
      for (const job of this.#failed.values()) {
        if (job.dueMs <= nowMs && (withBackfill || job.priority < BACKFILL)) return [job];
      }
    }
    return withBackfill ? [...jobs, ...first(this.#fresh[BACKFILL], count - jobs.length)] : jobs;
  }

  #lists(): Map<string, Job>[] {
    return [this.#fresh[1], this.#fresh[2], this.#fresh[3], this.#failed, this.#dead];
  }
}

function first(jobs: ReadonlyMap<string, Job>, count: number): Job[] {
  const found: Job[] = [];
  for (const job of jobs.values()) {
    if (found.length >= count) break;
    found.push(job);
  }
  return found;
}
