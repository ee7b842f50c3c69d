/**
 * Limits how many runs can be started by pages, by requests between agents, and by triggers. Each kind is counted
 * separately, so that agents that wake each other cannot use up the limit for people.
 */

import { parseJson } from '@norv/shared/json';
import { LIVE_LIMITS } from '@norv/shared/live/limits';
import { berlinDay } from '#base/time/berlin-time.ts';
import { dayCount, setDayCount } from '#db/store/core.ts';
import { triggerDayKey, userWakesKey } from '#db/store/live-artifact-keys.ts';
import type { LiveArtifacts } from '../index.ts';

/** `user`: a person or the page. `ask`: a request between agents. `trigger`: a rule, counted for each woken agent. */
export type StartKind = 'user' | 'ask' | 'trigger';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

export class StartLimits {
  readonly #live: LiveArtifacts;
  /** The times of recent starts. Those of the kind `user` are also stored, so that a restart does not reset them. */
  readonly #recent = new Map<string, number[]>();

  constructor(live: LiveArtifacts) {
    this.#live = live;
  }

  /**
   * Counts a run that is about to start. If there were too many, does not count it and returns the refusal. Otherwise
   * returns null.
   */
  take(artifactId: string, kind: StartKind, agentId = ''): string | null {
    const refusal = this.refusal(artifactId, kind, agentId);
    if (refusal !== null) return refusal;
    const { store, now } = this.#live.engine;
    const time = now().getTime();
    if (kind === 'trigger') {
      const dayKey = triggerDayKey(artifactId, agentId);
      const today = berlinDay(time);
      setDayCount(store, dayKey, today, dayCount(store, dayKey, today) + 1);
    }

    const counted = [...this.#within(HOUR, artifactId, kind, agentId), time];
    if (kind === 'user') {
      store.writeSetting(userWakesKey(artifactId), JSON.stringify(counted), now().toISOString());
    } else store.afterCommit(() => this.#recent.set(startsKey(artifactId, kind, agentId), counted));
    return null;
  }

  /** Returns why no run may start now, without counting one. Returns null if one may. */
  refusal(artifactId: string, kind: StartKind, agentId = ''): string | null {
    const { triggersPerMinute, triggersPerHour, triggersPerDay } = LIVE_LIMITS;
    if (this.#within(MINUTE, artifactId, kind, agentId).length >= triggersPerMinute) {
      return 'Zu viele Anstöße in kurzer Zeit — warte eine Minute.';
    }
    if (this.#within(HOUR, artifactId, kind, agentId).length >= triggersPerHour) {
      return `Mehr als ${triggersPerHour} Anstöße in einer Stunde — später wieder.`;
    }
    const isFull = kind === 'trigger' && this.isDayFull(artifactId, agentId);
    return isFull ? `Mehr als ${triggersPerDay} Trigger-Läufe heute.` : null;
  }

  #within(ms: number, artifactId: string, kind: StartKind, agentId: string): number[] {
    const time = this.#live.engine.now().getTime();
    const starts =
      kind === 'user'
        ? this.#storedStarts(artifactId)
        : (this.#recent.get(startsKey(artifactId, kind, agentId)) ?? []);
    // Use the absolute difference, because the clock may have been set back.
    return starts.filter((start) => Math.abs(time - start) < ms);
  }

  /** Whether triggers have woken the agent so often today that they can do so again only tomorrow. */
  isDayFull(artifactId: string, agentId: string): boolean {
    const { store, now } = this.#live.engine;
    const count = dayCount(store, triggerDayKey(artifactId, agentId), berlinDay(now()));
    return count >= LIVE_LIMITS.triggersPerDay;
  }

  #storedStarts(artifactId: string): number[] {
    const stored = parseJson(this.#live.engine.store.readSetting(userWakesKey(artifactId))?.value);
    return Array.isArray(stored) ? stored.map(Number).filter(Number.isFinite) : [];
  }
}

const startsKey = (artifactId: string, kind: StartKind, agentId: string): string =>
  kind === 'trigger' ? `${kind}:${artifactId}:${agentId}` : `${kind}:${artifactId}`;
