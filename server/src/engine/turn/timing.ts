/** Records the timings of a run and shows the agent's current activity. */

import { skipDuringOutage } from '#db/outage.ts';
import type { RunMarks } from '#db/store/runs.ts';
import type { RunEvent } from '#runtime/adapter.ts';
import type { Engine } from '../index.ts';
import type { Bubble, RunTimer } from '../types.ts';
import { toolLabel } from './tool-label.ts';

type Moment = 'readyMs' | 'firstEventMs' | 'firstTextMs';

/** Catches every error, because a failed measurement must not break an answer. */
export function runTimingSafe({ store }: Pick<Engine, 'store'>, runId: string, marks: RunMarks): void {
  try {
    skipDuringOutage(() => store.setRunTiming(runId, marks));
  } catch (error) {
    console.warn('[norvd] Antwortzeit nicht gespeichert', error);
  }
}

/** The marks of a run wait this long for others, so that no write delays the first word. */
const STORE_AFTER_MS = 100;

/** Asks for the bubble each time, because the answer of a call gets one when the person hangs up. */
export function runTiming(
  engine: Pick<Engine, 'store' | 'now' | 'emit' | 'liveTexts' | 'runTimingSafe'>,
  runId: string,
  bubbleNow: () => Bubble | null,
): RunTimer {
  const seen = new Set<Moment>();
  let currentLabel: string | null = null;
  let waiting: Parameters<RunTimer['note']> = [];
  let storeTimer: NodeJS.Timeout | undefined;

  const store = () => {
    clearTimeout(storeTimer);
    const notes = waiting;
    waiting = [];
    // The daemon may have stopped meanwhile.
    if (notes.length === 0 || !engine.store.db.open) return;
    const marks = notes.map((marks) => (typeof marks === 'function' ? marks() : marks));
    engine.runTimingSafe(runId, Object.assign({}, ...marks));
  };
  const note: RunTimer['note'] = (...marks) => {
    if (waiting.length === 0) storeTimer = setTimeout(store, STORE_AFTER_MS).unref();
    waiting.push(...marks);
  };
  const mark = (...moments: Moment[]) => {
    const newMoments = moments.filter((moment) => !seen.has(moment));
    if (newMoments.length === 0) return;
    const now = engine.now().getTime();
    for (const moment of newMoments) seen.add(moment);
    note(Object.fromEntries(newMoments.map((moment) => [moment, now])));
  };
  /** Keeps the label for clients that load the chat later. */
  const keep = (label: string | null) => {
    const bubble = bubbleNow();
    const live = bubble && engine.liveTexts.get(bubble.messageId);
    if (live) live.activity = label;
  };
  const show = (label: string) => {
    const bubble = bubbleNow();
    if (!bubble || label === currentLabel) return;
    currentLabel = label;
    // A label can quote the tool's input.
    const masked = engine.store.mask(label, engine.store.maskUser(bubble));
    keep(masked);
    engine.emit({ type: 'message.activity', ...bubble, label: masked });
  };

  return {
    note,
    store,
    event(event: RunEvent): void {
      if (event.type === 'session' || event.type === 'compacted') return;
      if (event.type === 'waiting') {
        show(event.label);
        return;
      }
      if (event.type === 'ready') {
        mark('readyMs');
        return;
      }
      if (event.type === 'text') {
        mark('firstEventMs', 'firstTextMs');
        if (currentLabel !== null) keep(null);
        // The same label may show again after some text.
        currentLabel = null;
      } else {
        mark('firstEventMs');
        const label = activity(event);
        if (label) show(label);
      }
    },
  };
}

function activity(event: RunEvent): string | null {
  if (event.type === 'thinking') return 'denkt nach';
  if (event.type === 'toolStart') return toolLabel(event.name);
  return event.type === 'tool' ? toolLabel(event.name, event.input) : null;
}
