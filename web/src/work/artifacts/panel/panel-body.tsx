import type { ReactNode } from 'react';
import { ArtifactFrame } from '../../../cards/artifacts/artifact-frame.tsx';
import type { FileKind } from '../../../client/files.ts';
import { FilePreview } from '../../files/preview/file-preview.tsx';
import { SourceFilePreview } from '../source-file-preview.tsx';
import { isTextual } from './panel-words.ts';

export type PanelView = 'preview' | 'source';

export interface PanelBodyProps {
  kind: FileKind;
  title: string;
  url: string;
  /** Where the text stands as its author wrote it. */
  sourceUrl: string;
  downloadUrl: string;
  attachmentId?: string | undefined;
  view: PanelView;
  /** The viewer of a live page, in place of its plain frame. */
  liveViewer?: ReactNode;
}

/** The content below the header. Everything in it fills the height and scrolls by itself. */
export function PanelBody(props: PanelBodyProps) {
  return <div className="flex min-h-0 flex-1 flex-col *:min-h-0 *:flex-1">{content(props)}</div>;
}

function content({ kind, view, liveViewer, sourceUrl, ...file }: PanelBodyProps): ReactNode {
  if (view === 'source' && isTextual(kind)) return <SourceFilePreview key={sourceUrl} url={sourceUrl} />;
  if (liveViewer) return liveViewer;
  // A frame that is navigated would add to the browser's history, so another address gets another frame.
  if (kind === 'html' || kind === 'markdown') return <ArtifactFrame key={file.url} kind={kind} {...file} />;
  return <FilePreview kind={kind} {...file} />;
}
