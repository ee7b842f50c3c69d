import type { LiveFreshness, LiveSummary } from '@norv/shared/records/live';
import { useSyncExternalStore } from 'react';
import { newestFirst } from '../client/chats.ts';
import type { StatusDotProps } from '../ui/badge.tsx';

/** How current live data is, as the colour of a dot … */
export const FRESHNESS_TONES: Record<LiveFreshness, StatusDotProps['tone']> = {
  fresh: 'done',
  overdue: 'waiting',
  error: 'blocked',
  empty: 'sleeping',
};

/** … and in words. */
export const FRESHNESS_LABELS: Record<LiveFreshness, string> = {
  fresh: 'aktuell',
  overdue: 'überfällig',
  error: 'Quelle mit Fehler',
  empty: 'noch keine Daten',
};

const PULSE_MS = 60_000;

/** Data that should have come by now is overdue, without any event saying so. */
export function liveFreshness(
  { freshness, staleAt }: Pick<LiveSummary, 'freshness' | 'staleAt'>,
  now: number,
): LiveFreshness {
  return freshness === 'fresh' && staleAt && Date.parse(staleAt) < now ? 'overdue' : freshness;
}

/** The dot pulses for a moment when something has just come in. */
export function freshPulse(freshness: LiveFreshness, updated: string | null, now: number): 'once' | false {
  return freshness === 'fresh' && updated !== null && now - Date.parse(updated) < PULSE_MS && 'once';
}

/** Pinned ones first, then the latest change. */
export function sortLiveArtifacts(summaries: readonly LiveSummary[]): LiveSummary[] {
  return [...summaries].sort(
    (a, b) => Number(b.pinned) - Number(a.pinned) || newestFirst(a.updated ?? '', b.updated ?? ''),
  );
}

const TICK_MS = 30_000;
const watching = new Set<() => void>();
let now = Date.now();
let timer: ReturnType<typeof setInterval> | undefined;

/** The time, for words and states that only time changes; renewed every half minute. */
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
