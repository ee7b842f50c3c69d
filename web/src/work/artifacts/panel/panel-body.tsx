import type { ReactNode } from 'react';
import { ArtifactFrame } from '../../../cards/artifacts/artifact-frame.tsx';
import type { FileKind } from '../../../client/files.ts';
import { FilePreview } from '../../../widgets/preview/file-preview.tsx';
import { SourceFilePreview } from '../source-file-preview.tsx';
import { isTextual } from './file-kinds.ts';

export type PanelView = 'preview' | 'source';

export interface PanelBodyProps {
  kind: FileKind;
  title: string;
  url: string;
  /** The URL of the unrendered text. */
  sourceUrl: string;
  downloadUrl: string;
  attachmentId?: string | undefined;
  view: PanelView;
  /** The viewer of a live page, used instead of a plain frame. */
  liveViewer?: ReactNode;
  /** Stands above the preview. */
  notice?: ReactNode;
}

/** The content below the header. It fills the height and scrolls by itself. */
export function PanelBody({ notice, liveViewer, ...props }: PanelBodyProps) {
  const isSource = props.view === 'source' && isTextual(props.kind);
  return (
    <>
      {props.view === 'preview' && notice}
      <p className="hidden flex-none px-3 py-2 text-ui print:block">
        Gedruckt wird nur der sichtbare Teil.{' '}
        {WHOLE_PRINT[props.kind] ?? 'Lade die Datei herunter, um sie ganz zu drucken.'}
      </p>
      {isSource && (
        <div className={CONTENT}>
          <SourceFilePreview key={props.sourceUrl} url={props.sourceUrl} />
        </div>
      )}
      {/* A live page stays behind its source, because what is typed in it or in the line below it exists only there. */}
      {(liveViewer || !isSource) && (
        <div hidden={isSource} className={CONTENT}>
          {liveViewer || preview(props)}
        </div>
      )}
    </>
  );
}

/** Says how people print all of a file that its own program wouldn't print well. */
const WHOLE_PRINT: Partial<Record<FileKind, string>> = {
  html: 'Die ganze Seite druckst du über „In neuem Tab“.',
  // A new tab and a downloaded file show the text with its marks.
  markdown: 'Bitte um eine Word-Datei, um alles zu drucken.',
};

const CONTENT = 'flex min-h-0 flex-1 flex-col *:min-h-0 *:flex-1';

function preview({ kind, ...file }: Omit<PanelBodyProps, 'notice' | 'liveViewer'>): ReactNode {
  // Use a new frame for each URL: navigating the old one would add an entry to the browser's history.
  if (kind === 'html' || kind === 'markdown') return <ArtifactFrame key={file.url} kind={kind} {...file} />;
  return <FilePreview kind={kind} {...file} />;
}
