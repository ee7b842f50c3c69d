/*
 * Shows one share link with its datasets and usage, and offers to copy, open, extend or revoke it.
 * Both requests go through `change`, which hands the server's answer to the parent, so the row is
 * drawn again from new props and keeps no copy of the link. Revoking first asks a question, which
 * takes the place of the usage text.
 */
import type { ArtifactShareInfo, ArtifactShareLink } from '@norv/shared/records/artifact';
import { useState } from 'react';
import { api } from '../../../../client/api/index.ts';
import { formatRelative } from '../../../../client/format.ts';
import { Button, IconButton } from '../../../../ui/controls/button.tsx';
import { ExternalLinkIcon, Trash2Icon } from '../../../../ui/icons.ts';
import { toast } from '../../../../ui/layers/toast.tsx';
import { CopyButton } from '../../../../widgets/copy-button.tsx';
import { useActions } from '../../../../widgets/forms/use-actions.ts';
import { isHttpUrl } from '../../../../widgets/links.ts';
import { InPlaceQuestion } from '../in-place-question.tsx';
import { maskSecretUrl } from '../secret-url.ts';

export interface ShareLinkRowProps {
  artifactId: string;
  link: ArtifactShareLink;
  /**
   * Gets the state of all links of the artifact, not only of this one, so the parent can replace
   * what it holds without merging.
   */
  onInfo: (info: ArtifactShareInfo) => void;
}

export function ShareLinkRow({ artifactId, link, onInfo }: ShareLinkRowProps) {
  // `url` can be missing although the link still works. The row then has no buttons to copy or
  // open it and says so in a text, but it can still be revoked.
  const { id, name, url, datasets, unshared } = link;
  // Only cancelling sets this back. After a failed request the question therefore stays and can be
  // confirmed again; after a successful one the row goes away once the new list no longer has the
  // link.
  const [asking, setAsking] = useState(false);
  // Shared by both requests of the row, so the button to share datasets and the one to revoke show
  // the same busy state.
  const actions = useActions();

  // `done` serves both as the key of the action and as the text of the success message. The
  // request is passed as a function so that it starts inside actions.run.
  async function change(request: () => Promise<ArtifactShareInfo>, done: string): Promise<void> {
    if (await actions.run(done, async () => onInfo(await request()))) toast.success(done);
  }

  return (
    <li className="grid grid-cols-[minmax(0,1fr)] gap-0.5 px-3 py-2.5 text-label text-text-3">
      <div className="ui-row items-center gap-x-0.5">
        <span className="ui-row-text truncate text-ui font-medium text-text" title={name}>
          {name}
        </span>
        {url && <CopyButton size="xs" text={url} label={`Link „${name}“ kopieren`} tooltip="Link kopieren" />}
        {isHttpUrl(url) && (
          <IconButton
            size="xs"
            label={`Link „${name}“ öffnen`}
            tooltip="Öffnen"
            onClick={() => window.open(url, '_blank', 'noopener,noreferrer')}
          >
            <ExternalLinkIcon aria-hidden />
          </IconButton>
        )}
        <IconButton
          size="xs"
          label={`Link „${name}“ widerrufen`}
          tooltip="Widerrufen"
          onClick={() => setAsking(true)}
        >
          <Trash2Icon aria-hidden />
        </IconButton>
      </div>
      {url ? (
        <code title="Ganz über „Kopieren“" className="truncate font-mono">
          {maskSecretUrl(url)}
        </code>
      ) : (
        <p>lässt sich nicht mehr anzeigen — gilt aber weiter; zum Teilen einen neuen anlegen</p>
      )}
      <p className="wrap-anywhere">teilt {datasets.join(', ') || 'keine Daten'}</p>
      {unshared.length > 0 && (
        <p className="flex flex-wrap items-center gap-2 text-waiting">
          <span className="min-w-0 wrap-anywhere">Neu im Artefakt, nicht geteilt: {unshared.join(', ')}</span>
          <Button
            size="xs"
            busy={actions.isBusy}
            onClick={() =>
              void change(
                () => api.shareArtifactLinkDatasets(artifactId, id, unshared),
                `${unshared.join(', ')} jetzt mit geteilt`,
              )
            }
          >
            Mit teilen
          </Button>
        </p>
      )}
      {asking ? (
        <InPlaceQuestion
          question="Widerrufen? Wer ihn hat, sieht danach nichts mehr."
          confirmLabel="Widerrufen"
          destructive
          busy={actions.isBusy}
          onConfirm={() =>
            void change(() => api.revokeArtifactLink(artifactId, id), `Link „${name}“ widerrufen`)
          }
          onCancel={() => setAsking(false)}
        />
      ) : (
        <p>{usageText(link)}</p>
      )}
    </li>
  );
}

/**
 * Joins up to three parts. A link with 3 opens and no data request reads "angelegt … · 3×
 * geöffnet, zuletzt …", and one with 0 opens reads "angelegt … · noch nicht geöffnet".
 */
function usageText({ created, opens, lastOpened, lastData }: ArtifactShareLink): string {
  // The time is left out if it is missing, even if the link has been opened.
  const opened = lastOpened
    ? `${opens}× geöffnet, zuletzt ${formatRelative(lastOpened)}`
    : `${opens}× geöffnet`;
  // A missing part is spread as an empty array, so join leaves no separator behind for it.
  return [
    `angelegt ${formatRelative(created)}`,
    opens > 0 ? opened : 'noch nicht geöffnet',
    ...(lastData ? [`Daten abgerufen ${formatRelative(lastData)}`] : []),
  ].join(' · ');
}
