/*
 * Shows a toggle button and, while it is open, a short list of a routine's runs. Opening sets
 * local state, which turns the load key from null into a real one and so starts the request. The
 * result then drives separate parts of the markup: an error, a note for an empty list, or the
 * rows. Closing sets the key back to null.
 */
import { useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { formatDateTime, formatEuro } from '../../../client/format.ts';
import { listOf } from '../../../client/http.ts';
import { useLoaded } from '../../../client/loading/use-loaded.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { cx } from '../../../ui/cx.ts';
import { ChevronRightIcon } from '../../../ui/icons.ts';
import { CostsOnly, MonoNumber } from '../../../widgets/page.tsx';
import { ToneBadge } from '../../../widgets/records/status.tsx';
import { ROUTINE_RUN_STATUS } from '../../profile.ts';

/**
 * Cuts the list at render time. The request doesn't carry this number: if 25 runs arrive, the
 * first ten are rendered in the order in which they came, as nothing here sorts them.
 */
const SHOWN = 10;

export interface RoutineRunsListProps {
  routineId: string;
  /** While the list is open, it loads again whenever this text changes. */
  snapshot: string;
}

/** The latest runs of a routine with their results. Initially closed. */
export function RoutineRunsList({ routineId, snapshot }: RoutineRunsListProps) {
  const [isOpen, setIsOpen] = useState(false);
  // The null key keeps a closed list from sending a request, which matters because a page may show
  // many routines. The routine's id is part of the key, so that the runs of two routines are not
  // mixed up.
  const { data: runs, error } = useLoaded(
    isOpen ? `runs ${routineId}` : null,
    async () => listOf(await api.routineRuns(routineId)),
    snapshot,
  );

  // The cost goes through `Boolean` because React renders a bare 0 as text: `costEur && …` would
  // print "0" in the row of a free run. With it, null, undefined and 0 all show nothing.
  return (
    <div className="grid gap-1">
      <Button
        size="sm"
        variant="ghost"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
        className="-ml-2 justify-self-start"
      >
        <ChevronRightIcon aria-hidden className={cx('transition-transform', isOpen && 'rotate-90')} />
        Letzte Termine
      </Button>
      {error && <p className="text-blocked">Termine konnten nicht geladen werden: {error}</p>}
      {runs?.length === 0 && <p className="text-text-3">Noch kein Termin.</p>}
      {runs && runs.length > 0 && (
        <ul className="grid gap-1.5">
          {runs.slice(0, SHOWN).map(({ id, plannedAt, status, reason, costEur }) => (
            <li key={id} className="flex flex-wrap items-center gap-x-3 gap-y-1 text-label text-text-3">
              <span className="tabular-nums">{formatDateTime(plannedAt)}</span>
              <ToneBadge tone={ROUTINE_RUN_STATUS[status].tone}>{ROUTINE_RUN_STATUS[status].label}</ToneBadge>
              {reason && <span className="min-w-0 text-pretty wrap-anywhere">{reason}</span>}
              {Boolean(costEur) && (
                <CostsOnly>
                  <MonoNumber className="ml-auto">{formatEuro(costEur)}</MonoNumber>
                </CostsOnly>
              )}
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
