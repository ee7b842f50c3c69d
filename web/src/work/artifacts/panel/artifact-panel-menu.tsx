/*
 * Fills the shared artifact menu for use inside the panel. The target describes the artifact as a
 * whole, while the entries for copying, the new tab and the download are bound to the version
 * passed in, which is why the menu's own `tab` and `download` are omitted. Whether the preview or
 * the source shows is state of the caller: the menu offers the view that isn't on screen and
 * reports the choice through `setView`.
 */
import type { Artifact } from '@norv/shared/records/artifact';
import { api } from '../../../client/api/index.ts';
import { useAppStore } from '../../../client/store.ts';
import { IconButton } from '../../../ui/controls/button.tsx';
import {
  CodeIcon,
  CopyIcon,
  DownloadIcon,
  EllipsisIcon,
  ExternalLinkIcon,
  FileTextIcon,
} from '../../../ui/icons.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { download, openTab } from '../actions/artifact-actions.tsx';
import { ArtifactMenu } from '../actions/artifact-menu.tsx';
import { copyFileText } from './copy-file-text.ts';
import type { PanelView } from './panel-body.tsx';

export interface ArtifactPanelMenuProps {
  artifact: Artifact;
  /** The version that the panel shows. "Open in tab", download and copy use it. */
  version: number;
  view: PanelView;
  setView: (view: PanelView) => void;
}

/** The panel's "Mehr" menu. */
export function ArtifactPanelMenu({ artifact, version, view, setView }: ArtifactPanelMenuProps) {
  const { id, title, live = false, liveOff = false } = artifact;
  // The store's record wins over the artifact's own `pinned`, which counts only while there is no
  // value here. The mere existence of a record also makes the artifact live for the menu, even if
  // its own `live` is false or not set.
  const summary = useAppStore(({ liveArtifacts }) => liveArtifacts?.[id]);
  return (
    <ArtifactMenu
      target={{
        artifactId: id,
        title,
        pinned: summary?.pinned ?? artifact.pinned ?? false,
        live: live || summary !== undefined,
        liveOff,
      }}
      omit={['open', 'tab', 'download']}
      extra={[
        view === 'source'
          ? {
              key: 'preview',
              label: 'Vorschau anzeigen',
              icon: <FileTextIcon aria-hidden />,
              onSelect: () => setView('preview'),
            }
          : {
              key: 'source',
              label: 'Quelltext anzeigen',
              icon: <CodeIcon aria-hidden />,
              onSelect: () => setView('source'),
            },
        {
          key: 'copy',
          label: 'Inhalt kopieren',
          icon: <CopyIcon aria-hidden />,
          onSelect: () => void copy(api.artifactSourceUrl(id, version)),
        },
        {
          key: 'tab-version',
          label: 'In neuem Tab',
          icon: <ExternalLinkIcon aria-hidden />,
          onSelect: () => openTab(api.artifactUrl(id, { version })),
        },
        {
          key: 'download-version',
          label: 'Herunterladen',
          icon: <DownloadIcon aria-hidden />,
          onSelect: () => download(api.artifactUrl(id, { version, download: true })),
        },
      ]}
      trigger={
        <IconButton label="Mehr" side="bottom">
          <EllipsisIcon aria-hidden />
        </IconButton>
      }
    />
  );
}

/**
 * `copyFileText` reports its own failures and then returns false, so only success needs a message
 * here.
 */
async function copy(url: string): Promise<void> {
  if (await copyFileText(url)) toast.success('Kopiert');
}
