/** Wakes agents after changes that a person has made on a live page. */

import { LIVE_TIMING } from '@norv/shared/live/limits';
import { StorageError } from '#db/outage.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { pageAuthor } from '../members.ts';
import { ownEntry } from '../schema.ts';
import type { ReadyWorker } from '../team.ts';
import { STORE_RETRY_MS, startTimer } from '../timer.ts';
import { nobodyText, noteSkip } from './fire.ts';
import { allPending, EDITS, LIMIT_DELAY_MS, storedPending, writePending } from './pending.ts';
import { removeTriggerRow } from './rules.ts';

type EditOrigin = 'user' | 'page';

/** Collects a person's changes of datasets marked with `wake`, and waits until the responsible agents are free. */
export class Edits {
  readonly #live: LiveArtifacts;
  readonly #timers = new Set<string>();

  constructor(live: LiveArtifacts) {
    this.#live = live;
  }

  add(artifactId: string, name: string, origin: EditOrigin): void {
    const { store } = this.#live.engine;
    const edits = { ...Object.fromEntries(this.#read(artifactId)), [name]: origin };
    writePending(store, artifactId, EDITS, edits);
    store.afterCommit(() => {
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
    const stored = storedPending(this.#live.engine.store, artifactId, EDITS);
    return Object.entries(stored ?? {}).map(([name, origin]) => [name, origin === 'page' ? 'page' : 'user']);
  }

  #wait(artifactId: string, ms: number): void {
    this.#timers.add(artifactId);
    startTimer(this.#live.engine.store, 'Live-Artefakte: Weckruf nach Änderung', ms, () => {
      this.#timers.delete(artifactId);
      try {
        const delayMs = this.#live.engine.store.transaction(() => this.#wake(artifactId));
        if (delayMs !== null) this.#wait(artifactId, delayMs);
      } catch (error) {
        if (error instanceof StorageError) this.#wait(artifactId, STORE_RETRY_MS);
        throw error;
      }
    });
  }

  /** Wakes the responsible agents. Returns after which time to try again if that is not possible now. */
  #wake(artifactId: string): number | null {
    const live = this.#live;
    const { engine } = live;
    const artifact = live.findLive(artifactId);
    if (!artifact) {
      // The page is only switched off, and its changes wait until it is live again.
      if (engine.store.artifact(artifactId)) return LIMIT_DELAY_MS;
      removeTriggerRow(engine.store, artifactId, EDITS);
      return null;
    }
    const team = live.team(artifact);
    const byAgent = new Map<string, { worker: ReadyWorker; own: [name: string, origin: EditOrigin][] }>();
    for (const edit of this.#read(artifactId)) {
      const worker = team.workerFor(ownEntry(artifact.schema.datasets, edit[0])?.owner);
      if (worker.reason !== null) {
        // The changes wait for the next agent of the page.
        const text = nobodyText(artifact, worker, 'wurde geändert');
        noteSkip(live, artifact, EDITS, { agent: worker.agentId, reason: 'not_member' }, text);
        return LIMIT_DELAY_MS;
      }
      const known = byAgent.get(worker.agentId)?.own ?? [];
      byAgent.set(worker.agentId, { worker, own: [...known, edit] });
    }
    if ([...byAgent.keys()].some((agentId) => engine.agentBusy(agentId))) return LIVE_TIMING.wakeDelayMs;
    if (byAgent.size > 0 && live.starts.take(artifactId, 'user') !== null) return LIMIT_DELAY_MS;
    // This also removes the note that people have read why the changes wait.
    removeTriggerRow(engine.store, artifactId, EDITS);
    for (const { worker, own } of byAgent.values()) {
      live.wakeFor(artifact, worker, editLines(live, artifact, worker.agentId, own));
    }
    return null;
  }
}

function editLines(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  agentId: string,
  edits: readonly [name: string, origin: EditOrigin][],
): string {
  const namesFrom = (origin: EditOrigin): string =>
    edits.flatMap(([name, from]) => (from === origin ? [`„${name}“`] : [])).join(', ');
  const [byUser, byPage] = [namesFrom('user'), namesFrom('page')];
  const author = pageAuthor(live.engine.store, artifact);
  const inPage =
    author === agentId
      ? `In der Seite wurde ${byPage} geändert.`
      : `In der Seite (Fassung von ${live.agentName(author)}) wurde ${byPage} geändert — prüf, ob das plausibel ist.`;
  return [byUser && `Der Nutzer hat ${byUser} im Viewer geändert.`, byPage && inPage]
    .filter(Boolean)
    .join('\n');
}
