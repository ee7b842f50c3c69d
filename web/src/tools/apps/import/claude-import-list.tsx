/*
 * Lists the servers found in the Claude Desktop configuration as rows with a checkbox, a status
 * badge, a note and, where more input is needed, a button. The components keep no state of their
 * own: entries, ticks and results come in through the ClaudeImport object, and ticks go back
 * through its `toggle`. A row takes its look from importEntryState until a result for its key
 * replaces badge and note. Servers that need input leave through `onSetup` with their template.
 * The import itself isn't started here; the rows only react to its progress.
 */
import type { AppTemplate, McpImportEntry } from '@norv/shared/records/apps';
import { visible } from '@norv/shared/text';
import { Button } from '../../../ui/controls/button.tsx';
import { Checkbox } from '../../../ui/controls/checkbox.tsx';
import { cx } from '../../../ui/cx.ts';
import { GlobeIcon, RotateCwIcon, TerminalIcon, TriangleAlertIcon } from '../../../ui/icons.ts';
import { Alert } from '../../../ui/layout/card.tsx';
import { ErrorNote, LoadingSkeleton } from '../../../widgets/page.tsx';
import { type StatusInfo, ToneBadge } from '../../../widgets/records/status.tsx';
import { DashedNote } from '../../../widgets/records/tools.tsx';
import {
  type ImportEntryState,
  importEntryState,
  importVariablesLine,
  missingImportValues,
} from './entries.ts';
import type { ClaudeImport, ImportResult } from './use-claude-import.ts';

/**
 * Stands in for the real path as long as no configuration has been read.
 */
const DEFAULT_PATH = '~/Library/Application Support/Claude/claude_desktop_config.json';

/**
 * A state with `setup` gives its row a button with that text. `ready` has none because the
 * checkbox is enough, and `blocked` has none because nothing can be done about it here.
 */
const STATES: Record<ImportEntryState, StatusInfo & { setup?: string }> = {
  ready: { label: 'übernehmbar', tone: 'working' },
  missing: { label: 'braucht Angaben', tone: 'waiting', setup: 'Einrichten…' },
  review: { label: 'braucht Prüfung', tone: 'waiting', setup: 'Prüfen…' },
  remote: { label: 'Remote', tone: 'neutral', setup: 'Verbinden…' },
  blocked: { label: 'nicht übernehmbar', tone: 'blocked' },
};

export interface ClaudeImportListProps {
  state: ClaudeImport;
  /** Called for a server that needs further input. Fills the form with its values. */
  onSetup: (template: AppTemplate) => void;
}

/** The servers of the desktop assistant, which the person can select for import. */
export function ClaudeImportList({ state, onSetup }: ClaudeImportListProps) {
  // With neither entries nor an error the list is still loading and shows the skeleton. `config`
  // can be set together with `error`, so the path stays visible next to a failure. The home folder
  // is shortened for display: /Users/me/Library/x.json becomes ~/Library/x.json.
  const { config, entries, error } = state;
  return (
    <div className="grid gap-3">
      <p className="text-ui text-pretty text-text-2">
        Die Server, die du in Claude Desktop eingerichtet hast — aus{' '}
        <code className="font-mono text-label wrap-anywhere">
          {config?.path.replace(/^\/Users\/[^/]+/, '~') ?? DEFAULT_PATH}
        </code>
        .
      </p>
      {error && (
        <>
          <ErrorNote text={error} />
          <Button className="justify-self-start" onClick={state.retry}>
            <RotateCwIcon aria-hidden />
            Erneut laden
          </Button>
        </>
      )}
      {!entries && !error && <LoadingSkeleton />}
      {entries?.length === 0 && <DashedNote>Keine Claude-Verbindungen gefunden.</DashedNote>}
      {entries && entries.length > 0 && (
        <ul className="grid gap-2">
          {entries.map((entry) => (
            <EntryRow key={entry.key} entry={entry} state={state} onSetup={onSetup} />
          ))}
        </ul>
      )}
      {entries?.some(({ status }) => status === 'ready') && (
        <Alert tone="waiting" icon={<TriangleAlertIcon aria-hidden />}>
          Übernommene Server laufen als Prozess auf diesem Mac mit deinen Rechten — wie in Claude. Variablen
          mit erkennbarem Key-Namen oder Zugangswert (etwa ein Passwort in einer URL, ghp_… oder sk-…) liegen
          verschlüsselt im Tresor, die übrigen im Klartext in der Verbindung. Agenten sehen sie nie. Wann ein
          Agent dich vor einem Aufruf fragt, hängt von seiner Stufe ab.
        </Alert>
      )}
    </div>
  );
}

function EntryRow({ entry, state, onSetup }: ClaudeImportListProps & { entry: McpImportEntry }) {
  const { key, template } = entry;
  const entryState = importEntryState(entry);
  const result = state.results.get(key);
  // `created` stays null until a run has ended, so `isRunning` has to cover the time before that.
  // Together they lock checkbox and button from the start of the run onwards.
  const hasRun = state.created !== null;
  // An entry that already exists can still be ticked by hand; it only isn't preselected.
  const isOpen = entryState === 'ready' && !hasRun && !state.isRunning;
  // Once there is a result, its badge wins over the entry's state. Taking `setup` out leaves only
  // label and tone in `badge`.
  const { setup, ...badge } = result ? outcome(result) : STATES[entryState];
  const variables = entryState === 'blocked' || entryState === 'remote' ? null : importVariablesLine(entry);
  const note = result?.text ?? noteOn(entry, entryState);
  return (
    <li
      className={cx(
        'ui-row items-start gap-3 rounded-card border border-line p-3',
        entryState === 'blocked' && 'opacity-70',
      )}
    >
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the checkbox in it is one */}
      <label className={cx('ui-row-text flex items-start gap-3', isOpen && 'cursor-pointer')}>
        <Checkbox
          label={`${visible(key)} übernehmen`}
          checked={state.ticked.has(key)}
          onChange={() => state.toggle(key)}
          disabled={!isOpen}
        />
        <span className="grid min-w-0 flex-1 gap-0.5 text-label text-text-2">
          <span className="flex flex-wrap items-center gap-1.5">
            {entry.status === 'remote' ? <GlobeIcon aria-hidden /> : <TerminalIcon aria-hidden />}
            <span className="text-ui font-medium wrap-anywhere text-text">{visible(key)}</span>
            <ToneBadge tone={badge.tone}>{badge.label}</ToneBadge>
            {entry.exists && !result && (
              <ToneBadge title="Gleicher Name oder gleicher Befehl wie eine bestehende Verbindung">
                schon übernommen
              </ToneBadge>
            )}
          </span>
          {entry.display && <span className="font-mono wrap-anywhere">{entry.display}</span>}
          {variables && <span className="wrap-anywhere">{variables}</span>}
          {note && <span className="text-pretty wrap-anywhere">{note}</span>}
        </span>
      </label>
      {setup && template && !hasRun && !state.isRunning && (
        <Button size="sm" className="max-sm:ml-auto" onClick={() => onSetup(template)}>
          {setup}
        </Button>
      )}
    </li>
  );
}

/**
 * Never sets `setup`, but names it in the return type so that EntryRow can destructure it from
 * either source.
 */
function outcome({ ok }: ImportResult): StatusInfo & { setup?: string } {
  return ok ? { label: 'übernommen', tone: 'done' } : { label: 'Fehler', tone: 'blocked' };
}

/**
 * Gives the explanation below the name. Null, undefined or an empty text leaves the line out of
 * the row.
 */
function noteOn(entry: McpImportEntry, state: ImportEntryState): string | null | undefined {
  switch (state) {
    case 'blocked':
      return entry.reason;
    case 'remote':
      return 'Norvd verbindet sich direkt mit der URL, ohne lokalen Prozess — mit Anmeldung im nächsten Schritt.';
    // The list can't be empty, since this state requires at least one missing value. With a
    // required TOKEN and an optional DEBUG, both without a value, the note reads "Fehlt noch:
    // TOKEN."
    case 'missing':
      return `Fehlt noch: ${missingImportValues(entry).join(', ')}.`;
    case 'review':
      return entry.review;
    case 'ready':
      return entry.template?.hint;
  }
}
