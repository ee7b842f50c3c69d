/*
 * Opens a PDF and shows its pages in one scrolling column with the current page number on top.
 * `PdfPreview` loads the renderer, opens the document and measures page 1. Only then does
 * `PdfPages` mount, because `useNearPages` observes just the page elements that exist at that
 * moment. `PdfPages` hands widths, nearness and sizes down to the pages, and each page reports its
 * real size back once it is loaded.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { useFreshUrl } from '../file-text.ts';
import { PreviewNotice, PreviewSkeleton } from '../states.tsx';
import { type PageSize, PdfPage } from './pdf-page.tsx';
import type { PDFDocumentLoadingTask, PDFDocumentProxy } from './pdfjs.ts';
import { loadPdfRenderer, type PdfRenderer, pdfErrorText } from './renderer.ts';
import { useCurrentPage, useKeptPlace, useNearPages, usePageWidths } from './use-pages.ts';

export interface PdfPreviewProps {
  url: string;
  downloadUrl: string;
}

interface OpenedPdf {
  renderer: PdfRenderer;
  pdf: PDFDocumentProxy;
  /** The size of the first page at scale 1. Other pages are assumed to have the same size until they are rendered. */
  firstPage: PageSize;
}

/** Shows all pages of a PDF below each other. Use a new `key` for another file. */
export function PdfPreview({ url, downloadUrl }: PdfPreviewProps) {
  const freshUrl = useFreshUrl(url);
  const [opened, setOpened] = useState<OpenedPdf | null>(null);
  const [error, setError] = useState<string | null>(null);

  useEffect(() => {
    // Marks this run as outdated after unmounting or a change of address, so that a late result or
    // error no longer reaches the state.
    let isCancelled = false;
    let task: PDFDocumentLoadingTask | undefined;
    setOpened(null);
    setError(null);

    async function open(): Promise<void> {
      const renderer = await loadPdfRenderer();
      // The cleanup has already run in this case and found no task, so a document opened now would
      // never be destroyed.
      if (isCancelled) return;
      task = renderer.openPdf(freshUrl);
      const pdf = await task.promise;
      const { width, height } = (await pdf.getPage(1)).getViewport({ scale: 1 });
      if (!isCancelled) setOpened({ renderer, pdf, firstPage: { width, height } });
    }
    // Destroying the task can make the pending steps fail, and such failures must not appear as an
    // error.
    open().catch((failure) => isCancelled || setError(pdfErrorText(failure)));
    return () => {
      isCancelled = true;
      // Frees the document and its memory, also when it is still loading.
      task?.destroy().catch(() => {});
    };
  }, [freshUrl]);

  if (error) return <PreviewNotice text={error} downloadUrl={downloadUrl} />;
  if (opened) return <PdfPages key={freshUrl} {...opened} />;
  return (
    <div className="h-full bg-quiet p-8">
      <div className="mx-auto aspect-[1/1.414] max-w-160 bg-raised shadow-raised">
        <PreviewSkeleton />
      </div>
    </div>
  );
}

function PdfPages({ renderer, pdf, firstPage }: OpenedPdf) {
  const scroller = useRef<HTMLDivElement>(null);
  const { layoutWidth, renderWidth } = usePageWidths(scroller);
  useKeptPlace(scroller, layoutWidth);
  const near = useNearPages(scroller);
  const current = useCurrentPage(scroller);
  // Sizes at scale 1 by page number. Pages without an entry are laid out like the first page, so
  // the column may shift slightly when a differing page loads.
  const [sizes, setSizes] = useState<ReadonlyMap<number, PageSize>>(new Map());

  // The function must keep its identity, because the drawing effect of `PdfPage` depends on it: a
  // new one at each render would cancel and repeat the drawing of the near pages.
  const reportSize = useCallback((number: number, size: PageSize) => {
    setSizes((known) => {
      const old = known.get(number);
      // Pages report again at each redraw. Returning the same map for an unchanged size avoids
      // rendering the whole list again.
      if (old?.width === size.width && old.height === size.height) return known;
      return new Map(known).set(number, size);
    });
  }, []);

  return (
    <div className="relative h-full min-h-0">
      <section
        ref={scroller}
        aria-label="Seiten des PDFs"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls only what can have the focus
        tabIndex={0}
        className="h-full overflow-auto overscroll-contain bg-quiet py-6 outline-none focus-visible:outline-2 focus-visible:-outline-offset-2 focus-visible:outline-focus"
      >
        {Array.from({ length: pdf.numPages }, (_, index) => index + 1).map((number) => (
          <PdfPage
            key={number}
            renderer={renderer}
            pdf={pdf}
            number={number}
            size={sizes.get(number) ?? firstPage}
            layoutWidth={layoutWidth}
            renderWidth={renderWidth}
            isNear={near.has(number)}
            onSize={reportSize}
          />
        ))}
      </section>
      <p
        aria-live="off"
        className="pointer-events-none absolute right-6 bottom-4 rounded-full border border-line bg-raised px-3 py-1 text-label text-text-2 tabular-nums shadow-raised"
      >
        Seite {current} / {pdf.numPages}
      </p>
    </div>
  );
}
