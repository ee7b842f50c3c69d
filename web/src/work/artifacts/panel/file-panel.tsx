/*
 * Shows one file in the side panel, with controls that depend on its kind: textual kinds get a
 * switch between preview and source, and those plus code get a copy button. The switch sets the
 * view that `PanelBody` draws. The same URL serves the preview, the source, the copy and the new
 * tab, and only the download has its own.
 */
import { type ComponentProps, useEffect, useState } from 'react';
import { FILE_KIND_LABELS } from '../../../client/files.ts';
import type { Viewer } from '../../../client/store.ts';
import { Button, IconButton } from '../../../ui/controls/button.tsx';
import { CheckIcon, CopyIcon, DownloadIcon, ExternalLinkIcon } from '../../../ui/icons.ts';
import { Tooltip } from '../../../ui/layers/tooltip.tsx';
import { SegmentedChoice } from '../../../widgets/forms/segmented-choice.tsx';
import { useTasksWording } from '../../../widgets/records/tasks-wording.ts';
import { copyFileText } from './copy-file-text.ts';
import { fileTitle, isCopyable, isTextual } from './file-kinds.ts';
import { PanelBody, type PanelView } from './panel-body.tsx';
import { type PanelFrame, PanelHeader } from './panel-header.tsx';

export interface FilePanelProps {
  file: Extract<Viewer, { type: 'file' }>;
  frame: PanelFrame;
}

/** The panel for one file, with its preview. */
export function FilePanel({ file, frame }: FilePanelProps) {
  const { kind, url, downloadUrl } = file;
  const wording = useTasksWording();
  // Kinds without the switch stay at the preview for good. `PanelSheet` uses the URL as the key,
  // so another file starts with the preview again.
  const [view, setView] = useState<PanelView>('preview');
  // Used only if the file has no subtitle at all; an empty one is kept as it is.
  const origin = wording('Datei aus dem Auftrag', 'Datei aus der Hintergrundarbeit');
  return (
    <div className="flex h-full flex-col">
      <PanelHeader
        kind={kind}
        kindLabel={FILE_KIND_LABELS[kind]}
        title={fileTitle(file.title, kind)}
        subtitle={file.subtitle ?? origin}
        frame={frame}
      >
        {isTextual(kind) && (
          <SegmentedChoice
            label="Ansicht"
            size="sm"
            value={view}
            onChange={setView}
            options={[
              { value: 'preview', label: 'Vorschau' },
              { value: 'source', label: 'Quelltext' },
            ]}
          />
        )}
        {isCopyable(kind) && <CopyFileButton url={url} />}
        <HeaderLink label="Herunterladen" href={downloadUrl} download>
          <DownloadIcon aria-hidden />
        </HeaderLink>
        <HeaderLink label="In neuem Tab" href={url} target="_blank" rel="noreferrer">
          <ExternalLinkIcon aria-hidden />
        </HeaderLink>
      </PanelHeader>
      <PanelBody {...file} sourceUrl={url} view={view} />
    </div>
  );
}

/**
 * `href` is optional on a plain anchor and required here. The links contain only an icon, so
 * `label` serves as both tooltip and accessible name.
 */
interface HeaderLinkProps extends ComponentProps<'a'> {
  label: string;
  href: string;
}

function HeaderLink({ label, href, ...link }: HeaderLinkProps) {
  return (
    <Tooltip text={label} side="bottom">
      <Button asChild variant="ghost" className="ui-icon-button max-md:hidden">
        <a href={href} aria-label={label} {...link} />
      </Button>
    </Tooltip>
  );
}

const COPIED_MS = 1500;

function CopyFileButton({ url }: { url: string }) {
  // Counts copies instead of holding a flag, so that each success restarts the timer. After a
  // second copy at 1000 ms the count goes from 1 to 2, the first timer is cleared, and the check
  // mark stays until 2500 ms instead of vanishing at 1500.
  const [copies, setCopies] = useState(0);
  useEffect(() => {
    // Setting the count back to 0 runs this effect once more, and it must not start another timer
    // then.
    if (copies === 0) return;
    const timer = setTimeout(() => setCopies(0), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copies]);
  return (
    <IconButton
      label="Inhalt kopieren"
      side="bottom"
      onClick={async () => {
        const isCopied = await copyFileText(url);
        // The update works from the current count, because it may have changed while the text was
        // loading.
        if (isCopied) setCopies((before) => before + 1);
      }}
    >
      {copies > 0 ? <CheckIcon aria-hidden /> : <CopyIcon aria-hidden />}
    </IconButton>
  );
}
