/*
 * Sums up the share links of the page in one sentence and opens the dialog that manages them. It
 * only reads the share info; creating and revoking happen in the dialog, which it requests through
 * the scope.
 */
import { counted } from '@norv/shared/text';
import { api } from '../../../../client/api/index.ts';
import { useLoaded } from '../../../../client/loading/use-loaded.ts';
import { Button } from '../../../../ui/controls/button.tsx';
import { useLiveScope } from '../../scope.ts';
import { MenuSection, SectionLoadFailure } from '../section.tsx';

/** Shows the number of read-only links to the page, with a button to manage them. */
export function ShareLinksPanel() {
  const { artifact, openDialog } = useLiveScope();
  const { data: info, error, reload } = useLoaded(artifact.id, () => api.artifactLinks(artifact.id));
  // Also empty before the info has loaded, but the text and the button wait for `info`, so they
  // don't claim too early that there are no links.
  const links = info?.links ?? [];
  // One link that lacks one dataset is enough for the remark; the dialog shows which link it is.
  const hasUnshared = links.some(({ unshared }) => unshared.length > 0);
  return (
    <MenuSection title="Nur-lesen-Link">
      {error && <SectionLoadFailure error={error} onRetry={reload} />}
      {info && (
        <>
          <p className="text-label text-pretty text-text-3">
            {links.length > 0
              ? `${counted(links.length, 'Link', 'Links')} aktiv${hasUnshared ? ' · neue Datensätze nicht geteilt' : ''}.`
              : 'Seite samt Daten lesend teilen — ohne Anmeldung, ohne Schreiben.'}
          </p>
          <Button size="xs" className="justify-self-start" onClick={() => openDialog({ kind: 'links' })}>
            {links.length > 0 ? 'Verwalten…' : 'Teilen…'}
          </Button>
        </>
      )}
    </MenuSection>
  );
}
