import type { LiveFreshness, LiveSummary } from '@norv/shared/records/live';
import { useSyncExternalStore } from 'react';
import { newestFirst } from '../client/chats.ts';
import type { StatusDotProps } from '../ui/badge.tsx';

/** How current live data is: its dot, and the words for it. */
export const FRESHNESS: Record<LiveFreshness, { tone: StatusDotProps['tone']; label: string }> = {
  fresh: { tone: 'done', label: 'aktuell' },
  overdue: { tone: 'waiting', label: 'überfällig' },
  error: { tone: 'blocked', label: 'Quelle mit Fehler' },
  empty: { tone: 'sleeping', label: 'noch keine Daten' },
};

const PULSE_MS = 60_000;

/** Data that should have come by now is overdue, without any event saying so. */
export function liveFreshness(
  { freshness, staleAt }: Pick<LiveSummary, 'freshness' | 'staleAt'>,
  now: number,
): LiveFreshness {
  return freshness === 'fresh' && staleAt && Date.parse(staleAt) < now ? 'overdue' : freshness;
}

/** Whether the dot shows that something has just come in. */
export function hasJustChanged(freshness: LiveFreshness, updated: string | null, now: number): boolean {
  return freshness === 'fresh' && updated !== null && now - Date.parse(updated) < PULSE_MS;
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
