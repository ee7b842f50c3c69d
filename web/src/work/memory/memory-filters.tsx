/*
 * Defines the filter of the memory page, the controls that change it and its translation into the
 * daemon's query. The filter is owned by the caller: each control passes a complete new one to
 * `onChange` and shows what comes back through the props. In the filter null stands for "any",
 * which the selects replace with a special value and turn back into null on a change. `factFilter`
 * passes on only a part, so users of the area and the time range have to handle these themselves.
 */
import type { FactQuery } from '@norv/shared/api/memory';
import type { Agent } from '@norv/shared/records/agent';
import { MEMORY_ENTRY_KINDS, type MemoryArea, type MemoryEntryKind } from '@norv/shared/records/memory';
import { useId } from 'react';
import { emptyList, useAppStore } from '../../client/store.ts';
import { Select } from '../../ui/controls/select.tsx';
import { Switch } from '../../ui/controls/switch.tsx';
import { SegmentedChoice } from '../../widgets/forms/segmented-choice.tsx';
import { MEMORY_TYPE_LABELS } from '../../widgets/records/memory.tsx';

/** The value for "no filter". The selects can't have an empty value. */
const MEMORY_ANY_VALUE = '__all';
/**
 * 24 × 60 × 60 × 1000 milliseconds.
 */
const DAY_MS = 86_400_000;

/**
 * Leaves out `project`, for which `AREAS` has no choice.
 */
type SearchedArea = Exclude<MemoryArea, 'project'>;

export interface MemoryFilter {
  /** Where to search. Only used for searches. */
  area: SearchedArea;
  agentId: string | null;
  kind: MemoryEntryKind | null;
  /**
   * The chosen length, kept so that the select can show it; `from` holds the time that results
   * from it. Both have to change together.
   */
  days: number | null;
  /** The start of the time range, fixed when the range is chosen. */
  from: string | null;
  /** Includes facts that were replaced by newer ones. */
  withOld: boolean;
}

export const NO_FILTER: MemoryFilter = {
  area: 'all',
  agentId: null,
  kind: null,
  days: null,
  from: null,
  withOld: false,
};

/** The part of the filter that lists and searches share, in the form of the daemon's parameters. */
export function factFilter({ agentId, kind, withOld }: MemoryFilter): FactQuery {
  // Null values are left out, but `old` is sent even when it is false. An agent "a1" with no kind
  // gives `{ agent: 'a1', old: false }`. The area and the time range are missing here, so a key
  // made from this result stays the same when they change.
  return { ...(agentId && { agent: agentId }), ...(kind && { kind }), old: withOld };
}

const AREAS: readonly { value: SearchedArea; label: string }[] = [
  { value: 'all', label: 'Alles' },
  { value: 'facts', label: 'Fakten' },
  { value: 'chats', label: 'Chats' },
  { value: 'tasks', label: 'Aufträge' },
  { value: 'artifacts', label: 'Artefakte' },
];

/**
 * Apart from the first, the values must be whole days as text, because they are converted with
 * `Number` and matched against `String(filter.days)`. A number of days without an entry here would
 * leave the select without a matching option.
 */
const MEMORY_TIME_RANGES = [
  { value: MEMORY_ANY_VALUE, label: 'Jederzeit' },
  { value: '7', label: 'Letzte 7 Tage' },
  { value: '30', label: 'Letzte 30 Tage' },
  { value: '90', label: 'Letzte 90 Tage' },
  { value: '365', label: 'Letztes Jahr' },
];

export interface MemoryFiltersProps {
  filter: MemoryFilter;
  onChange: (filter: MemoryFilter) => void;
  /** Shows the select for where to search. */
  isSearching: boolean;
}

export function MemoryFilters({ filter, onChange, isSearching }: MemoryFiltersProps) {
  // The shared `emptyList` keeps the selector's result the same before the app has loaded; a new
  // array each time would look like a change.
  const agents = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  const switchId = useId();
  // Merges into the filter of this render, so a control names only the fields it changes.
  const change = (next: Partial<MemoryFilter>) => onChange({ ...filter, ...next });

  return (
    <div className="flex flex-wrap items-center gap-2">
      {isSearching && (
        <div className="max-w-full overflow-x-auto">
          <SegmentedChoice
            label="Wo gesucht wird"
            size="sm"
            value={filter.area}
            options={AREAS}
            onChange={(area) => change({ area })}
            className="max-w-none"
          />
        </div>
      )}
      <Select
        label="Agent"
        size="sm"
        value={filter.agentId ?? MEMORY_ANY_VALUE}
        onChange={(value) => change({ agentId: value === MEMORY_ANY_VALUE ? null : value })}
        options={[
          { value: MEMORY_ANY_VALUE, label: 'Alle Agenten' },
          ...agents.map(({ id, name }) => ({ value: id, label: name })),
        ]}
        className="w-36"
      />
      <Select<MemoryEntryKind | typeof MEMORY_ANY_VALUE>
        label="Art"
        size="sm"
        value={filter.kind ?? MEMORY_ANY_VALUE}
        onChange={(value) => change({ kind: value === MEMORY_ANY_VALUE ? null : value })}
        options={[
          { value: MEMORY_ANY_VALUE, label: 'Alle Arten' },
          ...MEMORY_ENTRY_KINDS.map((kind) => ({ value: kind, label: MEMORY_TYPE_LABELS[kind] })),
        ]}
        className="w-36"
      />
      <Select
        label="Zeitraum"
        size="sm"
        value={filter.days === null ? MEMORY_ANY_VALUE : String(filter.days)}
        onChange={(value) => {
          const days = value === MEMORY_ANY_VALUE ? null : Number(value);
          // The start is computed once at the choice and not on each render, where it would keep
          // moving. Choosing 7 at noon UTC on the 10th gives noon UTC on the 3rd, and "Jederzeit"
          // clears both fields.
          change({ days, from: days === null ? null : new Date(Date.now() - days * DAY_MS).toISOString() });
        }}
        options={MEMORY_TIME_RANGES}
        className="w-36"
      />
      <span className="flex items-center gap-2 text-ui text-text-2">
        <Switch id={switchId} checked={filter.withOld} onChange={(withOld) => change({ withOld })} />
        <label htmlFor={switchId}>auch abgelöste</label>
      </span>
    </div>
  );
}
