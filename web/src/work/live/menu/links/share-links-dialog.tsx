/*
 * Lets a person create and manage links that show a live page to readers without an account.
 * ShareLinksDialog loads the share info and passes its replace function down as onInfo. Whether a
 * row changes a link or NewLink creates one, the answer replaces the whole info, so the list, the
 * limit and the datasets on offer stay in step without loading again. Only the form for a new link
 * has state of its own.
 */
import type { ArtifactShareInfo, ShareableDataset } from '@norv/shared/records/artifact';
import { useState } from 'react';
import { api } from '../../../../client/api/index.ts';
import { useLoaded } from '../../../../client/loading/use-loaded.ts';
import { Button } from '../../../../ui/controls/button.tsx';
import { Checkbox } from '../../../../ui/controls/checkbox.tsx';
import { Input } from '../../../../ui/controls/field.tsx';
import { cx } from '../../../../ui/cx.ts';
import { isEnter } from '../../../../ui/keys.ts';
import { Dialog } from '../../../../ui/layers/dialog.tsx';
import { toast } from '../../../../ui/layers/toast.tsx';
import { useActions } from '../../../../widgets/forms/use-actions.ts';
import { LoadingSkeleton } from '../../../../widgets/page.tsx';
import { ReadersLine } from '../../../../widgets/records/readers.tsx';
import { useLiveScope } from '../../scope.ts';
import { SectionLoadFailure } from '../section.tsx';
import { ShareLinkRow } from './share-link-row.tsx';

/**
 * Explains the checkbox of a dataset that is listed in `norvSources`, because its name alone
 * doesn't tell what the link would give away.
 */
const ABOUT_NORV =
  'Daten aus Norvd, z. B. Namen und Status deiner Agenten oder Kosten; Aufträge und Routinen nur aus diesem Chat.';

/** The dialog to create, copy and revoke links with which people without an account can read the page. */
export function ShareLinksDialog({ onClose }: { onClose: () => void }) {
  const { artifact } = useLiveScope();
  // A failed load shows the error with a retry button, and the skeleton appears only while there
  // is neither info nor an error.
  const { data: info, error, reload, replace } = useLoaded(artifact.id, () => api.artifactLinks(artifact.id));
  return (
    <Dialog
      open
      onOpenChange={(open) => !open && onClose()}
      size="lg"
      title={`„${artifact.title}“ lesend teilen`}
      description="Wer den Link hat, sieht die aktuelle Fassung samt den angekreuzten Daten — ohne Anmeldung, ohne Schreiben oder Aktionen. Die Seite holt alle 30 Sekunden den neuen Stand; so taugt der Link auch als Kiosk für ein Gerät ohne Norvd. Behandle ihn wie ein Passwort: er steht vollständig in der Adresse. Schaltet jemand live aus, gelten die Links nicht mehr."
      footer={<Button onClick={onClose}>Fertig</Button>}
    >
      {error && <SectionLoadFailure error={error} onRetry={reload} />}
      {!info && !error && <LoadingSkeleton />}
      {info && <ShareLinks info={info} onInfo={replace} />}
    </Dialog>
  );
}

interface ShareLinksProps {
  info: ArtifactShareInfo;
  onInfo: (info: ArtifactShareInfo) => void;
}

/**
 * With the reach "unavailable" only the form for a new link is left out. Existing links stay in
 * the list, so they can still be revoked. The reach "public" also gives the hint the warning
 * colour.
 */
function ShareLinks({ info, onInfo }: ShareLinksProps) {
  const { artifact } = useLiveScope();
  const { links, reach, hint } = info;
  return (
    <div className="grid grid-cols-[minmax(0,1fr)] gap-4">
      {hint && (
        <p className={cx('text-ui text-pretty', reach === 'public' ? 'text-waiting' : 'text-text-2')}>
          {hint}
        </p>
      )}
      {links.length > 0 && (
        <ul className="divide-y divide-line rounded-card border border-line">
          {links.map((link) => (
            <ShareLinkRow key={link.id} artifactId={artifact.id} link={link} onInfo={onInfo} />
          ))}
        </ul>
      )}
      {reach !== 'unavailable' && <NewLink info={info} onInfo={onInfo} />}
    </div>
  );
}

/**
 * Offers each shareable dataset with a tick that starts from whether the page shows it. Once the
 * limit is reached, the datasets disappear, the input is disabled, and a text asks the person to
 * revoke a link.
 */
function NewLink({ info: { links, max, shareable, norvSources }, onInfo }: ShareLinksProps) {
  const { artifact } = useLiveScope();
  const [name, setName] = useState('');
  /** The ticks that the person has changed. */
  const [ticks, setTicks] = useState<ReadonlyMap<string, boolean>>(new Map());
  // A changed tick wins over the default, also if it is false: for a dataset on the page that the
  // person has unticked, `??` keeps the false, where `||` would tick it again. Untouched datasets
  // follow `onPage`, even if that changes while the dialog is open.
  const isTicked = (dataset: ShareableDataset) => ticks.get(dataset.name) ?? dataset.onPage;
  const actions = useActions();
  // Follows from the current info, so revoking a link in the list above opens the form again. With
  // a `max` of 5, for example, the fifth link closes it.
  const isFull = links.length >= max;

  async function create(): Promise<void> {
    // Both the button and the Enter key lead here, so the limit is checked here as well as in the
    // controls.
    if (isFull) return;
    // Goes through the shareable datasets instead of the ticks. This includes the defaults that
    // nobody touched, and drops a tick whose dataset is no longer shareable. The result may be
    // empty; such a link shares no data.
    const datasets = shareable.filter(isTicked).map((dataset) => dataset.name);
    const request = async () => onInfo(await api.createArtifactLink(artifact.id, name.trim(), datasets));
    // After a failure the name and the ticks stay, so the person can try again without filling in
    // the form anew.
    if (!(await actions.run('create', request))) return;
    setName('');
    // Back to the defaults, so the next link doesn't silently take over the choice made for this
    // one.
    setTicks(new Map());
    toast.success('Link angelegt');
  }

  return (
    <div className="grid gap-1.5">
      {!isFull && shareable.length > 0 && (
        <fieldset className="mb-1.5 grid gap-1.5">
          <legend className="mb-1.5 text-label text-pretty text-text-2">
            Angekreuzte Daten gibt der Link ganz heraus, auch was die Seite davon nicht zeigt und was Agenten
            aus Mails oder anderen Apps hineingeschrieben haben:
          </legend>
          {shareable.map((dataset) => (
            <Checkbox
              key={dataset.name}
              checked={isTicked(dataset)}
              onChange={(checked) => setTicks(new Map(ticks).set(dataset.name, checked))}
              text={[
                ...(dataset.onPage ? [] : ['Zeigt die Seite nicht.']),
                ...(norvSources.includes(dataset.name) ? [ABOUT_NORV] : []),
              ].join(' ')}
            >
              {dataset.name}
            </Checkbox>
          ))}
        </fieldset>
      )}
      <div className="ui-row gap-2">
        <Input
          aria-label="Name des Links"
          maxLength={60}
          placeholder="z. B. Bildschirm Büro"
          disabled={isFull}
          value={name}
          onChange={(event) => setName(event.target.value)}
          onKeyDown={(event) => {
            if (isEnter(event)) void create();
          }}
          className="ui-row-field"
        />
        <Button variant="primary" disabled={isFull} busy={actions.isBusy} onClick={() => void create()}>
          Link anlegen
        </Button>
      </div>
      {!isFull && <ReadersLine of={{ type: 'link' }} />}
      {isFull && (
        <p className="text-label text-waiting">
          Höchstens {max} Links — widerruf einen, den keiner mehr braucht.
        </p>
      )}
    </div>
  );
}
