/*
 * Shows the state of public links and lets the owner switch them, delete the open ones, drop
 * entries of an earlier configuration and set up the storage. One polled status drives the whole
 * page. The switch and the two confirmed buttons go through one helper, which puts the answer of a
 * request into the polled data at once and asks for a fresh status when the action fails. The
 * storage form gets the same actions object and the same two ways to update the status, so a
 * change in one place shows in the other.
 */
import { type PublicLinksStatus, publicLinksTarget } from '@norv/shared/public-links';
import { counted } from '@norv/shared/text';
import { api } from '../../client/api/index.ts';
import { usePolled } from '../../client/loading/polling.ts';
import { useIsOwner } from '../../client/selectors.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Switch } from '../../ui/controls/switch.tsx';
import { Trash2Icon, TriangleAlertIcon } from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { ConfirmButton } from '../../widgets/forms/confirm-button.tsx';
import { useActions } from '../../widgets/forms/use-actions.ts';
import { ErrorNote } from '../../widgets/page.tsx';
import { SettingsGroup, SettingsList, SettingsRow } from '../../widgets/records/settings.tsx';
import { ToneBadge } from '../../widgets/records/status.tsx';
import { PublicLinksStorageForm } from './storage-form.tsx';

/**
 * The counts of open and stale links can change without a click on this page, so the status is
 * read again every five seconds.
 */
const POLL_MS = 5000;

/** The settings page about links that make a file public for some minutes, through the owner's own bucket. */
export function PublicLinksSection() {
  const polled = usePolled(api.publicLinks, { everyMs: POLL_MS });
  const isOwner = useIsOwner();
  // One instance serves the switch, both buttons and the form. The name given to run is the one
  // that actions.button takes, so the button for "purge" can show its own progress while isBusy
  // covers them all.
  const actions = useActions();
  // The hooks stand above the early return, because React needs them in the same order on each
  // render. A status that is there wins over polled.error, so the error note shows only as long as
  // there is no status at all.
  const status = polled.data;
  if (!status) return polled.error ? <ErrorNote text={polled.error} /> : <p className="text-text-3">Lädt…</p>;

  // Runs a request whose answer is the complete new status. The success text is a function of that
  // answer, because the outcome can differ from the wish: after a purge, active 2 is reported as
  // two links that are still waiting to be deleted, and active 0 as all deleted.
  async function change(
    name: string,
    call: () => Promise<PublicLinksStatus>,
    success: (answer: PublicLinksStatus) => string,
  ): Promise<void> {
    const isDone = await actions.run(name, async () => {
      const answer = await call();
      // The answer goes straight into the polled data, so that the switch and the counts don't
      // show the old state until the next poll.
      polled.replace(answer);
      toast.success(success(answer));
    });
    // A request that failed here may still have taken effect on the daemon, so the real state is
    // fetched instead of assumed.
    if (!isDone) polled.refresh();
  }

  // The switch follows two rules. Only the owner can use it, and switching on needs a storage that
  // is both configured and tested. Switching off needs neither: with enabled true and tested false
  // the owner can still turn it off, while enabled false, configured true and tested false keeps
  // it disabled.
  const { enabled, configured, tested, config, warnings, active, stale } = status;
  // An empty target appears as a dash in its row.
  const target = publicLinksTarget(config);
  return (
    <>
      <SettingsGroup
        title="Öffentliche Links"
        description={
          enabled
            ? `An: Agenten können in deinen Aufträgen eine Bild-, Ton-, Video- oder PDF-Datei aus dem Auftragsordner ${config.minutes} min öffentlich verlinken — für Dienste, die eine öffentliche https-URL verlangen. Je nach Stufe mit deiner Freigabe.`
            : 'Aus: Agenten können keine Dateien öffentlich verlinken. Einschalten geht erst, wenn der Speicher eingerichtet und getestet ist.'
        }
        action={
          <Switch
            label="Öffentliche Links"
            checked={enabled}
            busy={actions.isBusy}
            disabled={!isOwner || (!enabled && !(configured && tested))}
            onChange={(on) =>
              void change(
                'enabled',
                () => api.setPublicLinksEnabled(on),
                (answer) =>
                  answer.enabled
                    ? 'Öffentliche Links an'
                    : 'Öffentliche Links aus — offene Links sind gelöscht',
              )
            }
          />
        }
      >
        <SettingsList>
          <SettingsRow label="Status">
            <StatusBadge status={status} />
          </SettingsRow>
          <SettingsRow label="Ziel">
            <span title={target} className="font-mono text-label">
              {target || '–'}
            </span>
          </SettingsRow>
          <SettingsRow label="Gültigkeit">{config.minutes} min</SettingsRow>
          <SettingsRow label="Offene Links">{active}</SettingsRow>
          {status.deleteErrors > 0 && (
            <SettingsRow label="Löschfehler">
              <span title={status.lastDeleteError ?? undefined} className="text-blocked">
                {status.deleteErrors} — {status.lastDeleteError}
              </span>
            </SettingsRow>
          )}
          {stale > 0 && (
            <SettingsRow label="Alte Konfiguration">
              <span title="Mit der früheren Konfiguration nicht mehr löschbar — die Lifecycle-Regel am Bucket räumt sie auf">
                {stale} nicht gelöscht
              </span>
            </SettingsRow>
          )}
        </SettingsList>
        {warnings.map((warning) => (
          <p key={warning} className="mt-2 flex items-start gap-2 text-pretty text-waiting wrap-anywhere">
            <TriangleAlertIcon aria-hidden className="mt-0.5 flex-none" />
            {warning}
          </p>
        ))}
        {isOwner && (active > 0 || stale > 0) && (
          <div className="mt-3 flex flex-wrap gap-2">
            {active > 0 && (
              <ConfirmButton
                title="Alle offenen Links jetzt löschen?"
                text="Die Objekte verschwinden aus dem Bucket, die Links funktionieren sofort nicht mehr — auch die, die ein Agent gerade weitergegeben hat."
                confirmLabel="Löschen"
                destructive
                onConfirm={() =>
                  void change('purge', api.purgePublicLinks, ({ active: left }) =>
                    left > 0
                      ? `${counted(left, 'Link ließ', 'Links ließen')} sich noch nicht löschen — Norvd versucht es weiter`
                      : 'Alle offenen Links gelöscht',
                  )
                }
              >
                <Button size="sm" {...actions.button('purge')}>
                  <Trash2Icon aria-hidden />
                  Alle jetzt löschen
                </Button>
              </ConfirmButton>
            )}
            {stale > 0 && (
              <ConfirmButton
                title="Einträge alter Konfiguration verwerfen?"
                text={`Norvd nimmt ${stale === 1 ? 'einen Eintrag' : `${stale} Einträge`} aus der Liste, ohne die Objekte zu löschen — mit der aktuellen Konfiguration geht das nicht. Liegen sie noch im früheren Bucket, räumt dort nur die Lifecycle-Regel auf.`}
                confirmLabel="Verwerfen"
                destructive
                onConfirm={() =>
                  void change(
                    'discard',
                    api.discardStalePublicLinks,
                    () => 'Einträge alter Konfiguration verworfen',
                  )
                }
              >
                <Button size="sm" {...actions.button('discard')}>
                  <Trash2Icon aria-hidden />
                  Einträge alter Konfiguration verwerfen
                </Button>
              </ConfirmButton>
            )}
          </div>
        )}
        <p className="mt-3 text-label text-pretty text-text-3">
          Wer einen Link hat, sieht die Datei, bis er abläuft — danach löscht Norvd das Objekt. Nimm einen
          eigenen Bucket und einen Schlüssel nur für dieses Präfix. Nie aus Läufen von außen (und nicht,
          solange einer auf dem Computer des Agenten läuft), nicht in Runden mit weiteren Menschen, nicht für
          Mitglieder.
        </p>
      </SettingsGroup>
      {isOwner ? (
        <PublicLinksStorageForm
          status={status}
          actions={actions}
          onStatus={polled.replace}
          onFailure={polled.refresh}
        />
      ) : (
        <p className="text-text-3">Den Speicher richtet der Besitzer ein.</p>
      )}
    </>
  );
}

/**
 * Reduces three flags to one badge, and the order of the checks decides. For example, enabled
 * false, configured true and tested false passes the first two checks and ends as "nicht
 * getestet".
 */
function StatusBadge({ status: { enabled, configured, tested } }: { status: PublicLinksStatus }) {
  // Comes first, so that a running feature shows as on whatever the other two flags say.
  if (enabled) return <ToneBadge tone="done">an</ToneBadge>;
  // Must come before the look at tested, or a storage that was never set up would ask for a test
  // instead of a setup.
  if (!configured) return <ToneBadge>nicht eingerichtet</ToneBadge>;
  // Only the untested case gets the waiting tone, since there the person still has a step to do. A
  // tested storage that is off is a normal state.
  return tested ? <ToneBadge>aus</ToneBadge> : <ToneBadge tone="waiting">nicht getestet</ToneBadge>;
}
