/** Fires rules with schedules. The heartbeat calls this once a minute. */

import { LIVE_LIMITS } from '@norv/shared/live/limits';
import {
  BACKFILL_MS,
  type DueRun,
  type LastOccurrence,
  plannedBetween,
  takeSlot,
} from '#base/time/due-times.ts';
import { ScheduleCache } from '#base/time/schedule-cache.ts';
import type { Schedule } from '#base/time/schedule-language.ts';
import { attempt } from '#db/attempt.ts';
import { statement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { triggerSlotKey } from '#db/store/live-artifact-keys.ts';
import { lapsedText } from '#services/routines/wake-text.ts';
import type { LiveArtifacts } from '../index.ts';
import { fireRule, tellMissed } from './fire.ts';
import { triggerRows, whenText } from './rules.ts';

const schedules = new ScheduleCache({ minMs: LIVE_LIMITS.triggerMinIntervalMs });

/**
 * Fires all rules that are due, and tells people of fixed times that passed too long ago while the daemon was not
 * running. A due time counts as used even if the rule is paused or its project is archived.
 */
export function tickSchedules(live: LiveArtifacts, now: Date): void {
  const { rules, store } = live.engine;
  const rulesOfPeople = rules.allTriggerRules();
  const slots = storedSlots(store);
  for (const { schema, ...artifact } of store.liveArtifacts()) {
    if (!schema) continue;
    const { id } = artifact;
    const isResting = live.isResting(artifact);
    for (const [name, spec] of [...Object.entries(schema.triggers ?? {}), ...(rulesOfPeople.get(id) ?? [])]) {
      if (!('schedule' in spec.when)) continue;
      const schedule = scheduleOf(spec.when.schedule);
      const key = triggerSlotKey(id, name);
      const last = slots.get(key) ?? null;
      const taken = schedule && takeSlot(schedule, now, last);
      const missed = schedule && last ? missedTimes(schedule, now, last) : [];
      const latest = missed.at(-1);
      if (latest) {
        store.transaction(() => {
          store.writeSetting(key, latest.slot, now.toISOString());
          const planned = missed.map((one) => one.planned);
          if (!isResting) tellMissed(live, artifact, name, planned);
        });
      }
      if (!taken) continue;
      const reason = `Zeitplan ${whenText(live, spec.when)}`;
      const lastFired = triggerRows(store, id, name).get(name)?.last_fired;
      const lapsed = last && lastFired ? lapsedTimes(schedule, last, missed, new Date(lastFired)) : [];
      const extra = lapsedText(lapsed) ?? undefined;
      store.transaction(() => {
        store.writeSetting(key, taken.slot, now.toISOString());
        if (!taken.isDue || isResting) return;
        attempt('Live-Artefakte: Zeitplan', () => {
          fireRule(live, id, name, { reason, extra });
        });
      });
    }
  }
}

/** The fixed times since the last one for which it is too late now. */
function missedTimes(schedule: Schedule, now: Date, last: LastOccurrence): DueRun[] {
  const until = new Date(now.getTime() - BACKFILL_MS);
  return plannedBetween(schedule, new Date(last.time), until).filter(({ slot }) => slot !== last.slot);
}

/**
 * Returns the fixed times since the rule last fired, up to the last one that the daemon has missed. Empty if it has not
 * missed the latest one: the rule may have been paused. A missed time is stored later than `BACKFILL_MS` after it.
 */
function lapsedTimes(
  schedule: Schedule,
  last: LastOccurrence,
  missed: readonly DueRun[],
  lastFired: Date,
): Date[] {
  const before = plannedBetween(schedule, lastFired, new Date(last.time)).at(-1);
  const isMissed =
    before?.slot === last.slot && Date.parse(last.time) - before.planned.getTime() > BACKFILL_MS;
  const until = missed.at(-1) ?? (isMissed ? before : undefined);
  return until ? plannedBetween(schedule, lastFired, until.planned).map(({ planned }) => planned) : [];
}

/** Parses a schedule. Returns null if it is invalid or off. */
function scheduleOf(text: string): Schedule | null {
  const schedule = schedules.parse(text);
  return schedule?.kind === 'off' ? null : schedule;
}

/** Returns the last due time that was used for each trigger, by key. */
function storedSlots(store: Store): Map<string, LastOccurrence> {
  const rows = statement<{ key: string; value: string | null; time: string }>(
    store.db,
    "SELECT key, value, time FROM heartbeat WHERE key > 'trigger:' AND key < 'trigger;'",
  ).all();
  return new Map(rows.map(({ key, value, time }) => [key, { time, slot: value }]));
}
