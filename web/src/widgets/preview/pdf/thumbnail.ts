/*
 * Makes small pictures of the first page of PDFs. `usePdfThumb` waits until its element comes near
 * the visible area and then asks `pdfThumb`, which answers from a cache by URL or starts
 * `renderPdfThumb`. The renderings share one worker, so each has a time limit, and a worker that
 * exceeds it is replaced.
 */
import { type RefCallback, useCallback, useEffect, useState } from 'react';
import { limited } from '../../../client/limited.ts';
import type { PDFDocumentLoadingTask } from './pdfjs.ts';
import { dropPdfWorker, isLastingPdfError, type SharedWorker, sharedPdfWorker } from './renderer.ts';

const PDF_THUMB_WIDTH = 96;
const PDF_THUMB_MAX_HEIGHT = 1.5 * PDF_THUMB_WIDTH;
const PDF_THUMB_TIMEOUT_MS = 15_000;

export interface PdfThumb {
  pages: number;
  /** The first page as a data URL. */
  thumb: string;
}

const inTurn = limited(2);
/**
 * Holds promises instead of results, so that several elements asking for the same URL at once
 * share one rendering.
 */
const thumbs = new Map<string, Promise<PdfThumb>>();

/**
 * Returns the first page and the page count of a PDF. Results and permanent errors are cached by URL; after other
 * errors the next call tries again.
 */
function pdfThumb(url: string): Promise<PdfThumb> {
  const known = thumbs.get(url);
  if (known) return known;
  const thumb = inTurn(() => renderPdfThumb(url));
  thumbs.set(url, thumb);
  // This branch only tidies the cache. The returned promise still rejects for the caller.
  thumb.catch((error) => {
    if (!isLastingPdfError(error)) thumbs.delete(url);
  });
  return thumb;
}

async function renderPdfThumb(url: string): Promise<PdfThumb> {
  // Kept for the `finally` block, because `dropPdfWorker` compares this very promise to avoid
  // discarding a newer worker.
  let shared: Promise<SharedWorker> | undefined;
  let task: PDFDocumentLoadingTask | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let timedOut = false;
  try {
    shared = sharedPdfWorker();
    const { renderer, worker } = await shared;
    const opened = renderer.openPdf(url, { worker, onlyRanges: true });
    task = opened;
    // The time starts only after the renderer and worker are ready, so a slow first load does not
    // count against the limit.
    const timeout = new Promise<never>((_, reject) => {
      timer = setTimeout(() => {
        timedOut = true;
        reject(new DOMException('PDF-Vorschau dauert zu lange', 'TimeoutError'));
      }, PDF_THUMB_TIMEOUT_MS);
    });
    return await Promise.race([drawFirstPage(opened), timeout]);
  } finally {
    clearTimeout(timer);
    task?.destroy().catch(() => {});
    // Replace a worker that hangs, because it would block all later thumbnails.
    if (timedOut && shared) dropPdfWorker(shared).catch(() => {});
  }
}

async function drawFirstPage(task: PDFDocumentLoadingTask): Promise<PdfThumb> {
  const pdf = await task.promise;
  const page = await pdf.getPage(1);
  const viewport = page.getViewport({ scale: PDF_THUMB_WIDTH / page.getViewport({ scale: 1 }).width });
  const canvas = document.createElement('canvas');
  canvas.width = PDF_THUMB_WIDTH;
  // Tall pages lose their lower part: a page of 600 × 1200 would be 192 high at this width and is
  // cut at 144.
  canvas.height = Math.min(Math.ceil(viewport.height), PDF_THUMB_MAX_HEIGHT);
  // With the print intent, pdf.js does not wait for animation frames, so drawing also proceeds in
  // a hidden tab.
  await page.render({ canvas, viewport, intent: 'print' }).promise;
  return { pages: pdf.numPages, thumb: canvas.toDataURL() };
}

/** Creates the thumbnail of a PDF when the element with the returned ref comes near the visible area. */
export function usePdfThumb(url: string | undefined): [RefCallback<Element>, PdfThumb | null] {
  // The element is state and not a plain ref, so that the effect runs again when it appears or
  // changes.
  const [box, setBox] = useState<Element | null>(null);
  const [thumb, setThumb] = useState<PdfThumb | null>(null);
  const ref = useCallback((element: Element | null) => setBox(element), []);

  useEffect(() => {
    if (!url || !box) return;
    let isCancelled = false;
    const observer = new IntersectionObserver(
      (changes) => {
        if (!changes.some(({ isIntersecting }) => isIntersecting)) return;
        // One sighting is enough, and further scrolling must not ask again.
        observer.disconnect();
        pdfThumb(url).then(
          (answer) => isCancelled || setThumb(answer),
          (error) => console.warn('[norv] Vorschaubild eines PDFs fehlgeschlagen', error),
        );
      },
      { rootMargin: '200px' },
    );
    observer.observe(box);
    return () => {
      // Only the state update is suppressed. A rendering under way continues, and its result stays
      // in the cache.
      isCancelled = true;
      observer.disconnect();
    };
  }, [url, box]);

  return [ref, thumb];
}
