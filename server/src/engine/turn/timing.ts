/** Records the timings of a run and shows the agent's current activity. */

import { ifStorable } from '#db/outage.ts';
import type { RunMarks } from '#db/store/runs.ts';
import type { RunEvent } from '#runtime/adapter.ts';
import type { Engine } from '../index.ts';
import type { Bubble, RunTimer } from '../types.ts';
import { toolLabel } from './tool-label.ts';

type Moment = 'readyMs' | 'firstEventMs' | 'firstTextMs';

/** Stores timing marks. Never throws, because a failed measurement must not break an answer. */
export function runTimingSafe({ store }: Pick<Engine, 'store'>, runId: string, marks: RunMarks): void {
  try {
    ifStorable(() => store.setRunTiming(runId, marks));
  } catch (error) {
    console.warn('[norvd] Antwortzeit nicht gespeichert', error);
  }
}

/** Creates the timer for a run's events. With a bubble, it also emits activity labels while no text is streaming. */
export function runTiming(
  engine: Pick<Engine, 'store' | 'now' | 'emit' | 'runTimingSafe'>,
  runId: string,
  bubble: Bubble | null,
): RunTimer {
  const seen = new Set<Moment>();
  let currentLabel: string | null = null;

  const mark = (...moments: Moment[]) => {
    const newMoments = moments.filter((moment) => !seen.has(moment));
    if (newMoments.length === 0) return;
    const now = engine.now().getTime();
    for (const moment of newMoments) seen.add(moment);
    engine.runTimingSafe(runId, Object.fromEntries(newMoments.map((moment) => [moment, now])));
  };
  const show = (label: string) => {
    if (!bubble || label === currentLabel) return;
    currentLabel = label;
    // A label can quote the tool's input.
    const masked = engine.store.mask(label, engine.store.maskUser(bubble));
    engine.emit({ type: 'message.activity', ...bubble, label: masked });
  };

  return {
    event(event: RunEvent): void {
      if (event.type === 'session') return;
      if (event.type === 'ready') {
        mark('readyMs');
        return;
      }
      if (event.type === 'text') {
        mark('firstEventMs', 'firstTextMs');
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
