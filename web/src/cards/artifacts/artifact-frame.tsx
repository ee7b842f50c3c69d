import type { ArtifactKind } from '@norv/shared/records/artifact';
import { ARTIFACT_SANDBOX } from '@norv/shared/sandbox';
import { cut } from '@norv/shared/text';
import { useEffect, useState } from 'react';
import { Skeleton } from '../../ui/skeleton.tsx';
import { MarkdownView } from '../../widgets/markdown/markdown-view.tsx';

export interface ArtifactFrameProps {
  kind: ArtifactKind;
  url: string;
  title: string;
}

/** A small picture of a page or document. It takes neither clicks nor the focus, and only scripts of its own run in it. */
export function ArtifactFrame({ kind, url, title }: ArtifactFrameProps) {
  if (kind === 'markdown') return <DocumentPreview url={url} />;
  return (
    <span className="block size-full overflow-hidden bg-[white]">
      {/* At twice the size, scaled down: a page is made for a screen. */}
      <iframe
        src={url}
        title={title}
        sandbox={ARTIFACT_SANDBOX}
        referrerPolicy="no-referrer"
        loading="lazy"
        tabIndex={-1}
        className="pointer-events-none h-[200%] w-[200%] origin-top-left scale-50 border-0"
      />
    </span>
  );
}

/** More than a small picture can hold. */
const SHOWN = 4000;

function DocumentPreview({ url }: { url: string }) {
  const [text, setText] = useState<string>();
  const [error, setError] = useState<string>();

  useEffect(() => {
    const leaving = new AbortController();
    fetch(url, { signal: leaving.signal })
      .then(async (response) => {
        if (!response.ok) throw new Error(`HTTP ${response.status}`);
        setText(cut(await response.text(), SHOWN));
      })
      .catch((reason: Error) => {
        if (!leaving.signal.aborted) setError(reason.message);
      });
    return () => leaving.abort();
  }, [url]);

  if (text !== undefined) return <MarkdownView text={text} className="px-4 py-3 text-ui" />;
  if (error) return <p className="p-4 text-blocked">Konnte nicht geladen werden: {error}</p>;
  return (
    <div className="grid gap-3 p-4">
      <Skeleton className="w-2/3" />
      <Skeleton />
      <Skeleton className="w-4/5" />
    </div>
  );
}
