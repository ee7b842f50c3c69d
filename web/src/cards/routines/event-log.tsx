/*
 * Loads the recent webhook calls of a routine and lists them with time, kind, size and, for some,
 * a status badge. A click on a row shows the body of that call below it. Loading is left to
 * `useLoaded`, which gets the routine's ID in its key and `snapshot` as the sign to load again.
 */
import type { RoutineEventStatus } from '@norv/shared/records/routine';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { formatBytes, formatDateTime } from '../../client/format.ts';
import { listOf } from '../../client/http.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { focusableWhileScrolling } from '../../ui/layout/scroll-focus.ts';
import { prettyJson } from '../../widgets/format.ts';
import { LoadFailure } from '../../widgets/load-failure.tsx';
import { type StatusInfo, ToneBadge } from '../../widgets/records/status.tsx';
import { eventKind } from './routine-texts.ts';

/** The most events that are shown. One run takes up to ten, and if it fails, the chat names them by their times. */
const SHOWN = 10;

/**
 * A status without an entry here gets no badge in the row.
 */
const STATES: { [S in RoutineEventStatus]?: StatusInfo } = {
  new: { label: 'wartet', tone: 'waiting' },
  discarded: { label: 'verworfen', tone: 'neutral' },
};

export interface RoutineEventLogProps {
  routineId: string;
  /** The events are loaded again whenever this text changes. */
  snapshot: string;
}

/** The latest calls of a routine's webhook, with their content. */
export function RoutineEventLog({ routineId, snapshot }: RoutineEventLogProps) {
  // `load` keeps everything but the data, including the error, and is handed to `LoadFailure` as
  // it is.
  const { data: events, ...load } = useLoaded(
    `routine events ${routineId}`,
    async () => listOf(await api.routineEvents(routineId)),
    snapshot,
  );
  // Holds one event ID, so opening a row closes the one before. As it is an ID and not an index,
  // the same call stays open when a reload puts new ones above it.
  const [open, setOpen] = useState<string | null>(null);

  // A failed reload does not replace events that are already there.
  if (load.error && !events) return <LoadFailure {...load} />;
  // Covers both the time before the first answer and a routine without calls.
  if (!events?.length) return null;
  // Takes the first ten in the order the API returns them; nothing is sorted here.
  return (
    <ul className="divide-y divide-line text-ui">
      {events.slice(0, SHOWN).map((event) => {
        const state = STATES[event.status];
        const expanded = open === event.id;
        return (
          <li key={event.id}>
            <button
              type="button"
              aria-expanded={expanded}
              onClick={() => setOpen(expanded ? null : event.id)}
              className="flex min-h-8 w-full items-center gap-3 rounded-small px-1.5 py-1 text-left hover:bg-quiet pointer-coarse:min-h-11"
            >
              <span className="flex-none text-text-3 tabular-nums">{formatDateTime(event.receivedAt)}</span>
              <span className="min-w-0 truncate font-mono text-label">{eventKind(event)}</span>
              <span className="flex-none text-text-3 tabular-nums">{formatBytes(event.size)}</span>
              {state && (
                <ToneBadge tone={state.tone} className="ml-auto">
                  {state.label}
                </ToneBadge>
              )}
            </button>
            {expanded && (
              <pre
                ref={focusableWhileScrolling}
                className="mb-2 max-h-48 overflow-auto rounded-control bg-quiet px-3 py-2 font-mono text-label whitespace-pre-wrap wrap-anywhere"
              >
                {event.body ? prettyJson(event.body) : '(leer)'}
              </pre>
            )}
          </li>
        );
      })}
    </ul>
  );
}
