/*
 * Draws the row of a dataset that comes from an app, in one of two modes that `isUnconfirmed`
 * decides. A confirmed source shows its freshness and a button to refresh it. An unconfirmed one
 * shows that it is waiting, has no refresh button, and offers the approval dialog to people who
 * can manage the artifact; others read who has to confirm.
 */
import { freshSince, isUnconfirmed, sourceTakt } from '@norv/shared/live/rules';
import type { LiveAppSourceState, LiveDataset, LiveFreshness } from '@norv/shared/records/live';
import { api } from '../../../../client/api/index.ts';
import { formatRelative } from '../../../../client/format.ts';
import { Button, IconButton } from '../../../../ui/controls/button.tsx';
import { cx } from '../../../../ui/cx.ts';
import { RefreshCwIcon } from '../../../../ui/icons.ts';
import { toast } from '../../../../ui/layers/toast.tsx';
import { useActions } from '../../../../widgets/forms/use-actions.ts';
import { FRESHNESS_LABELS, FRESHNESS_TONES } from '../../../../widgets/records/live.ts';
import { useLiveScope } from '../../scope.ts';
import { sourceStateText } from '../../state-texts.ts';
import { DatasetLine } from '../dataset-row.tsx';

export interface LiveSourceRowProps {
  dataset: LiveDataset;
  source: LiveAppSourceState;
  freshness: LiveFreshness;
  /**
   * The moment against which the age of the data and the state text are both computed, so that
   * they agree within the row.
   */
  now: number;
}

/** A dataset that the daemon fetches from a connected app. */
export function LiveSourceRow({ dataset, source, freshness, now }: LiveSourceRowProps) {
  const { artifact, canManage, openDialog } = useLiveScope();
  const actions = useActions();
  const { name } = dataset;
  // Takes precedence over `freshness` for the tone and the title: a source that awaits approval
  // shows 'wartet' even if its older data would still count as fresh.
  const waiting = isUnconfirmed(source);

  // A fetch can fail although the request itself succeeds; the returned dataset then has the
  // freshness 'error', and only that case is handled here. A rejected request passes through to
  // `actions.run`. A successful refresh shows no message.
  async function refresh(): Promise<void> {
    const fresh = await api.refreshSource(artifact.id, name);
    if (fresh?.freshness === 'error') toast.error(`„${name}“: ${fresh.error || 'Fehler beim Abruf'}`);
  }

  // The approval button passes on the `source` object of this render, and the dialog keeps it as
  // the version that the person reads. Without a connection the button stays visible but disabled.
  // The state 'paused' changes its label to a renewed confirmation.
  return (
    <div className="grid grid-cols-[minmax(0,1fr)] gap-0.5">
      <DatasetLine
        tone={waiting ? 'waiting' : FRESHNESS_TONES[freshness]}
        title={waiting ? 'wartet' : FRESHNESS_LABELS[freshness]}
        name={name}
        action={
          !waiting && (
            <IconButton
              size="xs"
              label={`„${name}“ aktualisieren`}
              tooltip="Aktualisieren — ruft nur die feste Abfrage auf, ohne Agenten-Lauf"
              busy={actions.isBusy}
              onClick={() => void actions.run('refresh', refresh)}
            >
              <RefreshCwIcon aria-hidden />
            </IconButton>
          )
        }
      >
        {source.connection ?? 'App'} ·{' '}
        {dataset.updated ? formatRelative(freshSince(dataset), now) : FRESHNESS_LABELS[freshness]}
      </DatasetLine>
      <div className="grid grid-cols-[minmax(0,1fr)] gap-1 pl-4 text-label text-text-3">
        <p title={`${source.tool} ${JSON.stringify(source.input)}`} className="wrap-anywhere">
          {source.toolTitle ?? source.tool} · {sourceTakt(source.every)} ·{' '}
          <span className={cx(waiting && 'text-waiting')}>{sourceStateText(source, now)}</span>
        </p>
        {source.problem && <p className="wrap-anywhere text-waiting">{source.problem}</p>}
        {waiting && !canManage && <p>Bestätigt, wer die Runde angelegt hat.</p>}
        {waiting && canManage && (
          <Button
            size="xs"
            className="justify-self-start"
            disabled={!source.connection}
            onClick={() => openDialog({ kind: 'source', name, source })}
          >
            {source.state === 'paused' ? 'Neu bestätigen…' : 'Bestätigen…'}
          </Button>
        )}
      </div>
    </div>
  );
}
