import type { ArtifactKind } from '@norv/shared/records/artifact';
import { ARTIFACT_SANDBOX } from '@norv/shared/sandbox';
import { MarkdownFilePreview } from '../../work/artifacts/markdown-file-preview.tsx';
import { guardFocus } from './guard-focus.ts';

export interface ArtifactFrameProps {
  kind: ArtifactKind;
  url: string;
  title: string;
  /** A thumbnail, which takes neither clicks nor the keyboard. */
  compact?: boolean;
}

/** Thumbnails run by themselves, so a page in them opens no dialogs and windows and starts no downloads. */
const THUMBNAIL_SANDBOX = 'allow-scripts allow-forms';

/** The page or document behind an address. Live data only follows in `LiveArtifactViewer`. */
export function ArtifactFrame({ kind, url, title, compact = false }: ArtifactFrameProps) {
  if (kind === 'markdown') return <MarkdownFilePreview url={url} compact={compact} />;
  if (!compact) {
    return (
      <iframe
        src={url}
        title={title}
        sandbox={ARTIFACT_SANDBOX}
        referrerPolicy="no-referrer"
        loading="lazy"
        className="block size-full border-0 bg-[white]"
      />
    );
  }
  return (
    <span className="block size-full overflow-hidden bg-[white]">
      {/* Pages are made for a screen, so they are laid out at twice the size of the box and scaled down. */}
      <iframe
        ref={guardFocus}
        src={url}
        title={title}
        sandbox={THUMBNAIL_SANDBOX}
        referrerPolicy="no-referrer"
        loading="lazy"
        tabIndex={-1}
        className="pointer-events-none h-[200%] w-[200%] origin-top-left scale-50 border-0"
      />
    </span>
  );
}
