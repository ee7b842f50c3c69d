import type { LiveFreshness, LiveSummary } from '@norv/shared/records/live';
import { useSyncExternalStore } from 'react';
import { newestFirst } from '../../client/lookup.ts';
import type { StatusDotProps } from '../../ui/display/badge.tsx';

/** The colour of the dot that shows how current live data is. */
export const FRESHNESS_TONES: Record<LiveFreshness, StatusDotProps['tone']> = {
  fresh: 'done',
  overdue: 'waiting',
  error: 'blocked',
  empty: 'sleeping',
};

/** The text for how current live data is. */
export const FRESHNESS_LABELS: Record<LiveFreshness, string> = {
  fresh: 'aktuell',
  overdue: 'überfällig',
  error: 'Quelle mit Fehler',
  empty: 'noch keine Daten',
};

const PULSE_MS = 60_000;

/** Returns the current state of live data. Data becomes overdue by time alone, without an event. */
export function liveFreshness(
  { freshness, staleAt }: Pick<LiveSummary, 'freshness' | 'staleAt'>,
  now: number,
): LiveFreshness {
  return freshness === 'fresh' && staleAt && Date.parse(staleAt) < now ? 'overdue' : freshness;
}

/** Returns `once` if the data has just been updated, so that the dot pulses for a moment. */
export function freshPulse(freshness: LiveFreshness, updated: string | null, now: number): 'once' | false {
  return freshness === 'fresh' && updated !== null && now - Date.parse(updated) < PULSE_MS && 'once';
}

/** Sorts live artifacts: pinned ones first, then the most recently changed. */
export function sortLiveArtifacts(summaries: readonly LiveSummary[]): LiveSummary[] {
  return [...summaries].sort(
    (a, b) => Number(b.pinned) - Number(a.pinned) || newestFirst(a.updated ?? '', b.updated ?? ''),
  );
}

const TICK_MS = 30_000;
const watching = new Set<() => void>();
let now = Date.now();
let timer: ReturnType<typeof setInterval> | undefined;

/** Returns the current time and re-renders every 30 seconds, for texts and states that depend on the time. */
export function useNow30s(): number {
  return useSyncExternalStore(watch, () => now);
}

function watch(notify: () => void): () => void {
  if (watching.size === 0) {
    tick();
    timer = setInterval(tick, TICK_MS);
  }
  watching.add(notify);
  return () => {
    watching.delete(notify);
    if (watching.size === 0) clearInterval(timer);
  };
}

function tick(): void {
  now = Date.now();
  for (const notify of [...watching]) notify();
}
