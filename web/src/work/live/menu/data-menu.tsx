/*
 * Sums up the state of all the page's datasets on one button and lists the details in the popover
 * behind it. The button subscribes to the datasets in the bridge state, derives the overall
 * freshness from them and the artifact's schema, and hands the same list and the same moment to
 * the content. The content adds the triggers from the host, and chooses its sections by whether
 * the person may manage the page. Both parts read the live scope and need its provider above them.
 */
import { isUnconfirmed } from '@norv/shared/live/rules';
import type { LiveDataset } from '@norv/shared/records/live';
import { formatRelative } from '../../../client/format.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { StatusDot } from '../../../ui/display/badge.tsx';
import { ChevronDownIcon } from '../../../ui/icons.ts';
import { Popover } from '../../../ui/layers/popover.tsx';
import { FRESHNESS_TONES, freshPulse, useNow30s } from '../../../widgets/records/live.ts';
import type { BridgeHost } from '../bridge-host.ts';
import { datasetFreshness, overallFreshness } from '../freshness.ts';
import { useLiveScope } from '../scope.ts';
import { useBridgeState } from '../use-bridge.ts';
import { DatasetRow } from './dataset-row.tsx';
import { KeptPanel } from './kept/kept-panel.tsx';
import { ShareLinksPanel } from './links/share-links-panel.tsx';
import { PushRulesPanel } from './push/push-rules-panel.tsx';
import { MenuSection, SectionNote } from './section.tsx';
import { LiveSourceRow } from './sources/source-row.tsx';
import { TriggerSection } from './triggers/trigger-section.tsx';
import { WebhookPanel } from './webhook/webhook-panel.tsx';

export interface DataMenuProps {
  host: BridgeHost;
  /**
   * Held by the parent, because opening a dialog from within the menu also has to close the menu.
   */
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

/** A button that shows how fresh the page's data are. It opens the menu with datasets, sources and rules. */
export function DataMenu({ host, open, onOpenChange }: DataMenuProps) {
  const { artifact } = useLiveScope();
  // One moment serves the button and all rows, so that an age or "überfällig" can't differ between
  // them.
  const now = useNow30s();
  const byName = useBridgeState(host, (state) => state.datasets);
  const datasets = [...byName.values()];
  // The summary shows one state for everything: a single dataset with an error outweighs others
  // that are merely overdue. Without any update there is no newest time, and the button leaves out
  // the age.
  const { freshness, newest } = overallFreshness(datasets, artifact.schema, now);
  // Counts only datasets that come from an app. One gets the singular sentence, two or more the
  // number, and zero shows nothing.
  const waitingSources = datasets.filter(({ app }) => app && isUnconfirmed(app)).length;
  return (
    <Popover
      // Modal, because the menu is often taller than a phone's screen, and because the panel below it may be a
      // dialog.
      modal
      flush
      align="start"
      label="Daten der Seite"
      open={open}
      onOpenChange={onOpenChange}
      className="w-[min(27rem,100vw-1rem)] max-w-none divide-y divide-line"
      trigger={
        <Button size="sm" variant="ghost" title="Datensätze" className="h-auto flex-wrap px-1.5 text-text-3">
          {/* A new key mounts a new dot, whose animation starts again. */}
          <StatusDot
            key={newest}
            tone={FRESHNESS_TONES[freshness]}
            pulse={freshPulse(freshness, newest, now)}
          />
          <span>
            <span className="text-text">Live</span>
            {newest && ` · ${formatRelative(newest, now)}`}
            {freshness === 'overdue' && <span className="text-waiting"> · überfällig</span>}
            {freshness === 'error' && <span className="text-blocked"> · Quelle mit Fehler</span>}
            {datasets.some(({ older }) => older) && (
              <span className="text-waiting"> · ältere Einträge fehlen</span>
            )}
            {waitingSources > 0 && (
              <span className="text-waiting">
                {' · '}
                {waitingSources === 1
                  ? 'Quelle wartet auf Bestätigung'
                  : `${waitingSources} Quellen warten auf Bestätigung`}
              </span>
            )}
          </span>
          <ChevronDownIcon aria-hidden className="size-3.5" />
        </Button>
      }
    >
      <DataMenuContent host={host} datasets={datasets} now={now} />
    </Popover>
  );
}

interface DataMenuContentProps {
  host: BridgeHost;
  datasets: readonly LiveDataset[];
  now: number;
}

/**
 * People who can't manage the page still see the triggers when there are some. Push rules, the
 * webhook and share links are left out for them entirely.
 */
function DataMenuContent({ host, datasets, now }: DataMenuContentProps) {
  const { artifact, canManage } = useLiveScope();
  const triggers = useBridgeState(host, (state) => state.triggers);
  // Takes the first error in the order of the datasets. When several have failed, the others'
  // messages don't appear below the list.
  const error = datasets.find((dataset) => dataset.error)?.error;
  return (
    <>
      <MenuSection title="Datensätze">
        {datasets.length === 0 && <SectionNote>Die Seite hat keine Datensätze.</SectionNote>}
        <ul className="grid grid-cols-[minmax(0,1fr)] gap-1.5">
          {datasets.map((dataset) => {
            // Judged per dataset, unlike the summary on the button, so one row can be overdue
            // while its neighbours are fresh.
            const freshness = datasetFreshness(dataset, artifact.schema, now);
            return (
              <li key={dataset.name}>
                {dataset.app ? (
                  <LiveSourceRow dataset={dataset} source={dataset.app} freshness={freshness} now={now} />
                ) : (
                  <DatasetRow dataset={dataset} freshness={freshness} now={now} />
                )}
              </li>
            );
          })}
        </ul>
        {error && <p className="text-label wrap-anywhere text-blocked">{error}</p>}
      </MenuSection>
      <KeptPanel now={now} />
      {(canManage || triggers.length > 0) && <TriggerSection triggers={triggers} now={now} />}
      {canManage && (
        <>
          <PushRulesPanel now={now} />
          <WebhookPanel now={now} lastWrite={lastWebhookWrite(datasets)} />
          <ShareLinksPanel />
        </>
      )}
    </>
  );
}

/**
 * Finds the latest update among datasets whose current origin is the webhook. With webhook updates
 * at 10:00 and 10:05 and an agent's at 10:10, the result is 10:05. The times are compared as text,
 * which gives the right order only while all have the same ISO format and time zone. If no dataset
 * matches, the start value of the reduction comes back.
 */
function lastWebhookWrite(datasets: readonly LiveDataset[]): string {
  return datasets.reduce((newest, { origin, updated }) => {
    return origin === 'webhook' && updated > newest ? updated : newest;
  }, '');
}
