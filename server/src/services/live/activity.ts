/** The agents that are currently working on live artifacts. Only in memory, because a restart ends all runs. */

import type { LiveActivity } from '@norv/shared/records/live';
import type { LiveArtifacts } from './index.ts';

/** A report of a run about its work. `idle` removes the agent from the list, and may contain a short answer. */
export type ReportedActivity = Omit<LiveActivity, 'agentName' | 'at'>;

export class Activities {
  readonly #live: LiveArtifacts;
  /** The current activities by artifact id, and then by agent id. */
  readonly #working = new Map<string, Map<string, LiveActivity>>();

  constructor(live: LiveArtifacts) {
    this.#live = live;
  }

  record(reported: ReportedActivity): void {
    const { artifactId, agentId, state } = reported;
    const { engine } = this.#live;
    const activity = {
      ...reported,
      agentName: this.#live.agentName(agentId),
      at: engine.now().toISOString(),
    };
    const agents = this.#working.get(artifactId) ?? new Map<string, LiveActivity>();
    if (state === 'idle') agents.delete(agentId);
    else agents.set(agentId, activity);
    if (agents.size > 0) this.#working.set(artifactId, agents);
    else this.#working.delete(artifactId);
    engine.emit({ type: 'artifact.activity', activity });
  }

  current(artifactId: string): LiveActivity[] {
    return [...(this.#working.get(artifactId)?.values() ?? [])];
  }
}
