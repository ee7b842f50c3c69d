import { cut } from '@norv/shared/text';
import { useMemo } from 'react';
import { focusableWhileScrolling } from '../../ui/layout/scroll-focus.ts';
import { MarkdownView } from '../../widgets/markdown/markdown-view.tsx';
import { useFileText } from '../../widgets/preview/file-text.ts';
import { PreviewLoadError, PreviewSkeleton } from '../../widgets/preview/states.tsx';
import { SourceView } from './source-file-preview.tsx';

/** Longer documents, in characters, are shown as source: rendering them would stop the page for seconds. */
const MAX_RENDERED = 1_000_000;
/** Characters that fit into a thumbnail. */
const MAX_COMPACT = 4000;

export interface MarkdownFilePreviewProps {
  url: string;
  /** Shows only the beginning of the document with small margins, for thumbnails. */
  compact?: boolean;
}

/** Renders the Markdown document at a URL, in an element that scrolls by itself. */
export function MarkdownFilePreview({ url, compact = false }: MarkdownFilePreviewProps) {
  const { text, isCut, error, reload } = useFileText(url);
  const beginning = useMemo(
    () => (compact && text !== null ? cut(text, MAX_COMPACT) : null),
    [compact, text],
  );
  if (error) {
    if (!compact) return <PreviewLoadError message={error} retry={reload} />;
    return <p className="p-4 text-blocked">Konnte nicht geladen werden: {error}</p>;
  }
  if (text === null) return <PreviewSkeleton />;
  if (beginning !== null) return <MarkdownView text={beginning} className="px-4 py-3 text-ui" />;
  if (isCut || text.length > MAX_RENDERED) return <SourceView text={text} isCut={isCut} />;
  return (
    <div ref={focusableWhileScrolling} className="h-full overflow-auto overscroll-contain outline-none">
      <MarkdownView text={text} className="mx-auto max-w-2xl px-5 py-6 text-read md:px-10 md:py-10" />
    </div>
  );
}
