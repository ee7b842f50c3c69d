/*
 * Turns the waiting calls of a routine's webhook into one wake-up of its agent, and tells people
 * when calls have to wait or are dropped. The ids of the stored calls are collected when the
 * wake-up takes its entries, and their number is audited once the agent has read them. A turn that
 * ends well, even silently, counts as a run of the routine. Texts about dropped calls name the
 * routine, how many calls there were and the span of their times.
 */
import { counted } from '@norv/shared/text';
import { berlinDay, clockTimeText, weekdayDayTimeText } from '#base/time/berlin-time.ts';
import type { WaitingTurn } from '#db/store/waiting-turns.ts';
import { countRun, emitRoutine, setHint } from '#services/routines/announce.ts';
import { restingHint } from '#services/routines/reasons.ts';
import type { Engine } from '../../index.ts';
import { agentObstacle, isPlaceGone } from '../obstacles.ts';
import type { CauseActions } from '../rules.ts';
import { cutOffText } from '../texts.ts';

/** The calls of a routine's webhook. `ref` is the routine, and `text` the id of the stored call. */
export const webhook: CauseActions = {
  obstacle(engine, entry) {
    const routine = engine.store.routine(entry.ref);
    // The routine's own reasons come before the agent's, so a paused routine is reported as paused
    // even if its agent could not start either. A missing routine passes both checks.
    if (routine?.status === 'paused') return 'die Routine ist pausiert';
    if (routine && restingHint(engine, routine)) return 'das Projekt ist archiviert';
    return agentObstacle(engine, entry);
  },

  isGone: (engine, entry) => isPlaceGone(engine, entry) || isEnded(engine, entry),

  start(engine, { agentId, ref: routineId }, start) {
    const reason = { kind: 'routine', routineId } as const;
    let calls: readonly string[] = [];
    engine.wake(agentId ?? '', reason, {
      ...start,
      take: () => {
        // Entries without a call id drop out here. If nothing is left, the wake-up gets null
        // instead of a reason with an empty list.
        calls = start.take().flatMap(({ text }) => text ?? []);
        return calls.length > 0 ? { ...reason, calls } : null;
      },
      onRead: () => {
        start.onRead();
        engine.store.audit('norv', 'routine.wake_call', routineId, { events: calls.length });
        emitRoutine(engine, routineId);
      },
      onEnd: (outcome) => {
        if (outcome.kind === 'ok' || outcome.kind === 'silent') countRun(engine, routineId, engine.now());
        start.onEnd(outcome);
      },
    });
  },

  waiting(engine, entries, reason) {
    const [first] = entries;
    if (!first) return null;
    engine.store.audit('norv', 'routine.suspended', first.ref, { reason });
    emitRoutine(engine, first.ref);
    return `${titleOf(engine, first)} wartet (${counted(entries.length, 'Aufruf', 'Aufrufe')}) — ${reason}`;
  },

  over(engine, entries, why) {
    const [first] = entries;
    if (!first) return null;
    const { length } = entries;
    const title = titleOf(engine, first);
    const times = timesOf(entries);
    if (why.kind === 'gone') {
      // Only a routine that has ended gets a line here. If the chat's place itself is gone, no
      // text is returned.
      if (isPlaceGone(engine, first)) return null;
      const calls = length === 1 ? 'Ein Aufruf' : `${length} Aufrufe`;
      return `${title} wurde beendet. ${calls} (${times}) ${length === 1 ? 'wird' : 'werden'} nicht mehr bearbeitet.`;
    }
    const calls = length === 1 ? 'einem Aufruf' : `${length} Aufrufen`;
    const text = cutOffText(`${title} wurde bei ${calls} (${times})`, why);
    if (why.kind === 'failed')
      engine.store.audit('norv', 'routine.failed', first.ref, { reason: why.reason });
    setHint(engine, first.ref, why.kind === 'failed' ? `Letzter Lauf fehlgeschlagen: ${why.reason}` : text);
    return text;
  },
};

function isEnded({ store }: Engine, { ref }: WaitingTurn): boolean {
  // A routine that is no longer stored counts as ended.
  return (store.routine(ref)?.status ?? 'ended') === 'ended';
}

function titleOf({ store }: Engine, { ref }: WaitingTurn): string {
  return `„${store.routine(ref)?.title ?? 'Routine'}“`;
}

/**
 * Returns the times of the first and the last call, such as "Mo., 05.01., 07:00 bis 07:05". They tell people which calls
 * are meant. Agents read the same line, so it must not quote the calls.
 */
export function timesOf(entries: readonly WaitingTurn[]): string {
  const times = entries.map(({ created }) => new Date(created));
  const [first = new Date(), last = first] = [times[0], times.at(-1)];
  const [from, until] = [weekdayDayTimeText(first), weekdayDayTimeText(last)];
  // Calls within the same minute share a single time. If midnight in Berlin lies between them, as
  // with 23:58 and 00:03, the second time keeps its weekday and date.
  if (from === until) return from;
  return `${from} bis ${berlinDay(first) === berlinDay(last) ? clockTimeText(last) : until}`;
}
