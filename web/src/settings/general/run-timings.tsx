/*
 * Loads the latest run timings for the owner and shows them as a table that scrolls sideways when
 * it is too wide. Each timing becomes one row, whose cells are built as a list in the same order
 * as the column headings.
 */
import type { RunKind, RunTiming } from '@norv/shared/records/timing';
import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { useIsOwner } from '../../client/selectors.ts';
import { focusableWhileScrolling } from '../../ui/layout/scroll-focus.ts';
import { formatSeconds } from '../../widgets/format.ts';
import { SettingsGroup } from '../../widgets/records/settings.tsx';

/**
 * Typed as a record over RunKind, so a new kind does not compile until it has a label here.
 */
const KINDS: Record<RunKind, string> = { work: 'Hintergrund', norv: 'CEO', short: 'Chat' };
/**
 * The order has to match the values in TimingRow, which also takes its cell keys from here by
 * index. A column added in one place needs its counterpart in the other.
 */
const COLUMNS = ['Art', 'Agent', 'gesamt', 'erste Ausgabe', 'Start'];

/** Shows the duration of the latest runs. Renders nothing before the first one. */
export function RunTimingsTable() {
  const isOwner = useIsOwner();
  // People other than the owner pass null in place of the key. The empty default makes missing
  // data look like an empty list, so the check below covers loading, other people and no runs
  // alike.
  const { data: timings = [] } = useLoaded(isOwner ? 'timings' : null, () => api.runTimings(20));
  if (timings.length === 0) return null;
  return (
    <SettingsGroup
      title="Antwortzeiten"
      description="Die letzten Läufe: wie lange Norvd gebraucht hat, bis die erste Ausgabe da war, und wie lange der ganze Lauf dauerte. Kalt = Claude, Codex oder Grok musste erst starten, warm = es lief schon."
    >
      <section
        aria-label="Antwortzeiten"
        data-scrolls-sideways
        ref={focusableWhileScrolling}
        className="overflow-x-auto rounded-card border border-line bg-raised"
      >
        <table className="w-full text-left text-label whitespace-nowrap tabular-nums">
          <thead className="text-text-3">
            <tr>
              {COLUMNS.map((name) => (
                <th key={name} scope="col" className="px-3 py-2 font-normal">
                  {name}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {timings.map((timing) => (
              <TimingRow key={timing.id} {...timing} />
            ))}
          </tbody>
        </table>
      </section>
    </SettingsGroup>
  );
}

/**
 * Uses the first text for the "erste Ausgabe" column and falls back to the first event if there
 * was no text: firstTextMs null with firstEventMs 1200 formats 1200, while a firstTextMs of 0 is
 * kept. The warm flag has three states, and null becomes a dash instead of "kalt".
 */
function TimingRow({ kind, agentName, title, warm, totalMs, firstTextMs, firstEventMs }: RunTiming) {
  const values = [
    KINDS[kind],
    agentName ?? '–',
    formatSeconds(totalMs),
    formatSeconds(firstTextMs ?? firstEventMs),
    warm === null ? '–' : warm ? 'warm' : 'kalt',
  ];
  return (
    <tr title={title ?? undefined} className="border-t border-line">
      {values.map((value, index) => (
        <td key={COLUMNS[index]} className="max-w-40 truncate px-3 py-1.5">
          {value}
        </td>
      ))}
    </tr>
  );
}
