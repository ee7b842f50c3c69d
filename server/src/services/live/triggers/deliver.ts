/** Wakes agents after changes that a person has made on a live page. */

import { LIVE_TIMING } from '@norv/shared/live/limits';
import { StorageError } from '#db/outage.ts';
import { statement } from '#db/statements.ts';
import type { LiveArtifacts } from '../index.ts';
import { ownEntry } from '../schema.ts';
import type { Worker } from '../team.ts';
import { STORE_RETRY_MS, startTimer } from '../timer.ts';
import { allPending, EDITS, storedPending, writePending } from './pending.ts';
import { type EditOrigin, editsOf, firingOf, openFirings, type StoredEdits } from './waiting.ts';

/** Collects a person's changes of datasets marked with `wake`. */
export class Edits {
  readonly #live: LiveArtifacts;
  /**
   * Holds the ids of artifacts whose timer is running, so that each has at most one. It is only in
   * memory, which is why `resume` looks at the stored rows.
   */
  readonly #timers = new Set<string>();

  constructor(live: LiveArtifacts) {
    this.#live = live;
  }

  /**
   * Merges the change into the one stored row of the artifact. A second change of the same dataset
   * replaces the origin of the first.
   */
  add(artifactId: string, name: string, origin: EditOrigin): void {
    const { store } = this.#live.engine;
    const edits = { ...Object.fromEntries(this.#read(artifactId)), [name]: origin };
    writePending(store, artifactId, EDITS, edits);
    store.afterCommit(() => {
      // A running timer is not extended, so the delay counts from the first change and steady
      // editing cannot postpone the wake-up.
      if (!this.#timers.has(artifactId)) this.#wait(artifactId, LIVE_TIMING.wakeDelayMs);
    });
  }

  /** Goes on with the changes that were stored before a restart. Call at each tick. */
  resume(): void {
    for (const { artifactId, name } of allPending(this.#live.engine.store)) {
      if (name === EDITS && !this.#timers.has(artifactId)) this.#wait(artifactId, LIVE_TIMING.wakeDelayMs);
    }
  }

  #read(artifactId: string): [name: string, origin: EditOrigin][] {
    return editsOf(storedPending(this.#live.engine.store, artifactId, EDITS));
  }

  #forget(artifactId: string): void {
    const sql = 'DELETE FROM artifact_triggers WHERE artifact_id = ? AND name = ?';
    statement(this.#live.engine.store.db, sql).run(artifactId, EDITS);
  }

  #wait(artifactId: string, ms: number): void {
    this.#timers.add(artifactId);
    startTimer(this.#live.engine.store, 'Live-Artefakte: Weckruf nach Änderung', ms, () => {
      // Must come before the work, or a failed run would leave the id behind and block `add` and
      // `resume` from starting another timer.
      this.#timers.delete(artifactId);
      try {
        // Removing the stored changes and handing them over belong together, otherwise a failure
        // in between would lose them.
        this.#live.engine.store.transaction(() => this.#wake(artifactId));
      } catch (error) {
        if (error instanceof StorageError) this.#wait(artifactId, STORE_RETRY_MS);
        throw error;
      }
    });
  }

  /** Gives the changes to the responsible agents, together with those that still wait for them. */
  #wake(artifactId: string): void {
    const live = this.#live;
    const artifact = live.findStored(artifactId);
    const edits = this.#read(artifactId);
    // Comes before the check below, so that changes of an artifact that is gone are dropped and
    // not picked up again by `resume`.
    this.#forget(artifactId);
    if (!artifact) return;
    const team = live.team(artifact);
    const byAgent = new Map<string, { worker: Worker; own: typeof edits }>();
    for (const edit of edits) {
      // A dataset that is no longer in the schema gives `undefined` as owner, and `workerFor`
      // still chooses the worker.
      const worker = team.workerFor(ownEntry(artifact.schema.datasets, edit[0])?.owner);
      const known = byAgent.get(worker.agentId)?.own ?? [];
      byAgent.set(worker.agentId, { worker, own: [...known, edit] });
    }
    for (const { worker, own } of byAgent.values()) {
      const [entry] = openFirings(live, artifactId, null, worker);
      const earlier = entry ? editsOf(firingOf(entry).edits) : [];
      // For the same dataset the later entry wins: earlier changes of a and b plus new ones of b
      // and c give a, b and c, with the new origin for b.
      const stored: StoredEdits = { edits: Object.fromEntries([...earlier, ...own]) };
      if (entry) live.engine.waiting.rewrite(entry, JSON.stringify(stored));
      else live.wakeFor(artifact, worker, JSON.stringify(stored));
    }
  }
}
