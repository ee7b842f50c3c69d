/*
 * Shows the log of decided approvals with a filter, a CSV download and a button for further rows.
 * The section owns the filter; the controls hand back a complete new one, which drives both the
 * loaded rows and the download address. Rows already present stay visible, dimmed, while loading.
 * The status line below tells an empty log from a filter that matches nothing.
 */
import type { ApprovalLogFilter } from '@norv/shared/api/rules';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { fileAddress } from '../../client/api/requests.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Input } from '../../ui/controls/field.tsx';
import { Select, type SelectOption } from '../../ui/controls/select.tsx';
import { cx } from '../../ui/cx.ts';
import { DownloadIcon } from '../../ui/icons.ts';
import { SettingsGroup, SettingsList } from '../../widgets/records/settings.tsx';
import { ApprovalLogEntry } from './approval-log-entry.tsx';
import { useApprovalLog } from './use-approval-log.ts';

/** The settings page about decided approvals: who decided what, and when. */
export function ApprovalLogSection() {
  // A filter that isn't set has no key here, so the empty object means the whole log.
  const [filter, setFilter] = useState<ApprovalLogFilter>({});
  // The hook supplies the rows, the loading state and the number of rows still to fetch, so the
  // rows on screen may be just a part of the log.
  const log = useApprovalLog(filter);
  return (
    <SettingsGroup
      title="Entschiedene Freigaben"
      description="Wer hat wann was freigegeben oder abgelehnt. Offene Karten stehen hier erst, wenn jemand entschieden hat."
      action={
        <Button asChild size="sm">
          <a
            href={fileAddress('/api/approvals/log', { ...filter, format: 'csv' })}
            download="freigaben-protokoll.csv"
          >
            <DownloadIcon aria-hidden />
            Als CSV laden
          </a>
        </Button>
      }
    >
      <LogFilter filter={filter} onChange={setFilter} />
      {log.rows.length > 0 && (
        <div className={cx('transition-opacity', log.state === 'loading' && 'opacity-60')}>
          <SettingsList>
            {log.rows.map((row) => (
              <ApprovalLogEntry key={row.id} row={row} />
            ))}
          </SettingsList>
        </div>
      )}
      <p role="status" className="mt-3 text-ui text-text-3">
        {log.state === 'loading' && 'Lädt…'}
        {log.state === 'error' && <span className="text-blocked">Das Protokoll ließ sich nicht laden.</span>}
        {log.state === 'ready' &&
          log.rows.length === 0 &&
          (Object.values(filter).some(Boolean)
            ? 'Keine Freigabe passt zu diesem Filter.'
            : 'Noch keine entschiedenen Freigaben.')}
      </p>
      {log.remaining > 0 && (
        <Button busy={log.state === 'loading'} onClick={log.loadMore}>
          Mehr laden ({log.remaining})
        </Button>
      )}
    </SettingsGroup>
  );
}

/** The value for "no filter", because the entries of a select can't have an empty value. */
const ANY = '__any';

/**
 * Apart from ANY, the values are the statuses that a row can have, and go into the filter
 * unchanged.
 */
const RESULTS: readonly SelectOption[] = [
  { value: ANY, label: 'Jedes Ergebnis' },
  { value: 'approved', label: 'Freigegeben' },
  { value: 'rejected', label: 'Abgelehnt' },
  { value: 'expired', label: 'Verfallen' },
];

/**
 * The fields keep no state of their own. `onChange` receives the whole next filter, not just the
 * changed part.
 */
interface LogFilterProps {
  filter: ApprovalLogFilter;
  onChange: (filter: ApprovalLogFilter) => void;
}

function LogFilter({ filter, onChange }: LogFilterProps) {
  // The shared empty list keeps the selector's result identical between calls; a new array each
  // time would look like a change of the store.
  const agents = useAppStore(({ app }) => app?.agents ?? emptyList);
  // Until the people have arrived, or if they can't be loaded, the decider list has just its fixed
  // entries.
  const { data: people = [] } = useLoaded('people', api.people);

  // Sets one criterion or removes it, leaving the others alone. With { agentId: "a1", status:
  // "approved" }, changing status to ANY gives { agentId: "a1" }, and changing it to "expired"
  // gives { agentId: "a1", status: "expired" }.
  function change(name: keyof ApprovalLogFilter, value: string): void {
    // Takes the old value out first, so that clearing leaves no empty key behind.
    const { [name]: _, ...others } = filter;
    onChange(value === '' || value === ANY ? others : { ...others, [name]: value });
  }

  // A missing criterion is shown as ANY, and `change` turns ANY back into a missing key, so the
  // placeholder never enters the filter.
  const select = (
    name: 'agentId' | 'decidedBy' | 'status',
    label: string,
    options: readonly SelectOption[],
  ) => (
    <Select
      size="sm"
      label={label}
      value={filter[name] || ANY}
      onChange={(value) => change(name, value)}
      options={options}
    />
  );
  // A date field reports an empty string when it is cleared or incomplete, which removes that
  // limit. Otherwise the value has the form 2025-03-09.
  const day = (name: 'from' | 'to', label: string) => (
    // biome-ignore lint/a11y/noLabelWithoutControl: the field is inside
    <label className="flex items-center gap-2 text-ui text-text-2">
      {label}
      <Input
        type="date"
        size="sm"
        value={filter[name] ?? ''}
        onChange={(event) => change(name, event.target.value)}
        className="min-w-0 flex-1"
      />
    </label>
  );

  // People are told apart by id, so several without a name can stand in the list under the same
  // label.
  return (
    <div className="mb-4 grid gap-2 sm:grid-cols-3">
      {select('agentId', 'Agent', [
        { value: ANY, label: 'Alle Agenten' },
        ...agents.map(({ id, name }) => ({ value: id, label: name })),
      ])}
      {select('decidedBy', 'Entscheider', [
        { value: ANY, label: 'Alle Entscheider' },
        { value: 'ceo', label: 'CEO' },
        ...people.map(({ id, name }) => ({ value: id, label: name ?? 'Unbekannt' })),
      ])}
      {select('status', 'Ergebnis', RESULTS)}
      {day('from', 'Von')}
      {day('to', 'Bis')}
    </div>
  );
}
