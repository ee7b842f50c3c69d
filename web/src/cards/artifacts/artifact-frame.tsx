import type { ArtifactKind } from '@norv/shared/records/artifact';
import { ARTIFACT_SANDBOX } from '@norv/shared/sandbox';
import { useCallback, useEffect, useState } from 'react';
import { flushSync } from 'react-dom';
import { useDebounced } from '../../client/use-debounced.ts';
import { ArtifactKindIcon } from '../../widgets/records/artifacts.tsx';
import { MarkdownFilePreview } from '../../work/artifacts/markdown-file-preview.tsx';
import { guardFocus } from './guard-focus.ts';

export interface ArtifactFrameProps {
  kind: ArtifactKind;
  url: string;
  title: string;
  /** Shows a thumbnail, which ignores clicks and keyboard. */
  compact?: boolean;
  /** Time of the newest data of a live page. Its thumbnail loads them after a pause in the changes. */
  dataUpdated?: string | null;
}

/**
 * Thumbnails run without any action of the person, so their pages may not open dialogs or windows, or start
 * downloads.
 */
const THUMBNAIL_SANDBOX = 'allow-scripts allow-forms';

/** Shows the page or document at a URL. Live artifacts get their data only in `LiveArtifactViewer`. */
export function ArtifactFrame({ kind, url, title, compact = false, dataUpdated = null }: ArtifactFrameProps) {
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
  return <Thumbnail key={url} url={url} title={title} dataUpdated={dataUpdated} />;
}

/**
 * Delay before a loaded page becomes visible. Pages often focus a field after loading, which has no effect in a
 * hidden frame.
 */
const REVEAL_AFTER_LOAD_MS = 300;
/** After this time the page becomes visible even if it is still loading. */
const REVEAL_AT_LATEST_MS = 3000;
const DATA_PAUSE_MS = 2000;

interface ThumbnailProps {
  url: string;
  title: string;
  dataUpdated: string | null;
}

function Thumbnail({ url, title, dataUpdated }: ThumbnailProps) {
  const [takesFocus, setTakesFocus] = useState(false);
  // The page has the data of the moment at which it was loaded.
  const loadedData = useDebounced(dataUpdated, DATA_PAUSE_MS);
  const guard = useCallback(
    // Synchronous, because the page receives the person's typing until the frame is removed.
    (frame: HTMLIFrameElement) => guardFocus(frame, () => flushSync(() => setTakesFocus(true))),
    [],
  );
  if (takesFocus) {
    return (
      <span className="grid size-full place-items-center bg-quiet text-text-3 [&>.lucide]:size-7">
        <ArtifactKindIcon kind="html" />
      </span>
    );
  }
  return <ThumbnailPage key={loadedData} guard={guard} url={url} title={title} />;
}

interface ThumbnailPageProps {
  url: string;
  title: string;
  guard: (frame: HTMLIFrameElement) => () => void;
}

function ThumbnailPage({ url, title, guard }: ThumbnailPageProps) {
  const [isLoaded, setIsLoaded] = useState(false);
  const [isShown, setIsShown] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setIsShown(true), isLoaded ? REVEAL_AFTER_LOAD_MS : REVEAL_AT_LATEST_MS);
    return () => clearTimeout(timer);
  }, [isLoaded]);
  return (
    <span
      className="block size-full overflow-hidden bg-[white]"
      style={{ contentVisibility: isShown ? 'visible' : 'hidden' }}
    >
      {/* Pages are made for a screen, so they are laid out at twice the size of the box and scaled down. */}
      <iframe
        ref={guard}
        src={url}
        title={title}
        sandbox={THUMBNAIL_SANDBOX}
        referrerPolicy="no-referrer"
        tabIndex={-1}
        onLoad={() => setIsLoaded(true)}
        className="pointer-events-none h-[200%] w-[200%] origin-top-left scale-50 border-0"
      />
    </span>
  );
}
