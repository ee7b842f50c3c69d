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
export function PanelBody({ notice, ...props }: PanelBodyProps) {
  return (
    <>
      {props.view === 'preview' && notice}
      <div className="flex min-h-0 flex-1 flex-col *:min-h-0 *:flex-1">{content(props)}</div>
    </>
  );
}

function content({ kind, view, liveViewer, sourceUrl, ...file }: Omit<PanelBodyProps, 'notice'>): ReactNode {
  if (view === 'source' && isTextual(kind)) return <SourceFilePreview key={sourceUrl} url={sourceUrl} />;
  if (liveViewer) return liveViewer;
  // Use a new frame for each URL: navigating the old one would add an entry to the browser's history.
  if (kind === 'html' || kind === 'markdown') return <ArtifactFrame key={file.url} kind={kind} {...file} />;
  return <FilePreview kind={kind} {...file} />;
}
