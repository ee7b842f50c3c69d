/*
 * Draws one PDF page as a canvas with a text layer above it, inside a box whose height follows
 * from the page's proportions. One effect draws when the page is near and again when `renderWidth`
 * changes; the other empties both layers when the page is no longer near. Between a resize and the
 * next drawing, the canvas is stretched and the text layer scaled to `layoutWidth`, so the two
 * stay aligned.
 */
import { memo, useEffect, useRef } from 'react';
import type { PDFDocumentProxy, RenderTask } from './pdfjs.ts';
import { clearCanvases, isPdfCancellation, type PdfRenderer } from './renderer.ts';
import './text-layer.css';

/** Limit for the rendering resolution. Higher values cost memory without a visible difference. */
const MAX_PIXEL_RATIO = 2;
/** Browsers leave larger canvases blank. */
const MAX_CANVAS_SIDE = 16_384;
const MAX_CANVAS_AREA = 16_000_000;

export interface PageSize {
  width: number;
  height: number;
}

export interface PdfPageProps {
  renderer: PdfRenderer;
  pdf: PDFDocumentProxy;
  /** The page number, starting at 1. */
  number: number;
  size: PageSize;
  layoutWidth: number;
  renderWidth: number;
  /** The page is near the visible area and must be rendered. */
  isNear: boolean;
  /** Reports the page's own size at scale 1. */
  onSize: (number: number, size: PageSize) => void;
}

/** One page of a PDF. It always takes its space, but has a canvas and selectable text only near the visible area. */
export const PdfPage = memo(function PdfPage(props: PdfPageProps) {
  const { renderer, pdf, number, size, layoutWidth, renderWidth, isNear, onSize } = props;
  const canvasBox = useRef<HTMLDivElement>(null);
  const textBox = useRef<HTMLDivElement>(null);

  useEffect(() => {
    const [pictures, words] = [canvasBox.current, textBox.current];
    if (!pictures || !words || !isNear || renderWidth === 0) return;
    // Cancelling reaches only what has already started, so `draw` also checks this flag after
    // waiting for the page and for the canvas.
    let ended = false;
    let drawing: RenderTask | undefined;
    let text: InstanceType<PdfRenderer['TextLayer']> | undefined;

    async function draw(canvasPlace: HTMLElement, textPlace: HTMLElement): Promise<void> {
      const page = await pdf.getPage(number);
      if (ended) return;
      const { width, height } = page.getViewport({ scale: 1 });
      // Reported before drawing, so that the box gets its real height while the canvas is still
      // being rendered.
      onSize(number, { width, height });
      // A page 600 wide at scale 1, rendered for a width of 900, gets scale 1.5.
      const viewport = page.getViewport({ scale: renderWidth / width });
      const ratio = pixelRatio(viewport);
      const canvas = document.createElement('canvas');
      canvas.width = Math.floor(viewport.width * ratio);
      canvas.height = Math.floor(viewport.height * ratio);
      // The viewport stays in CSS pixels, and the transform enlarges the drawing to the canvas's
      // higher pixel count.
      drawing = page.render({ canvas, viewport, transform: [ratio, 0, 0, ratio, 0, 0] });
      await drawing.promise;
      if (ended) return;
      // The old canvas is replaced only once the new one is finished, so the page does not turn
      // blank during a redraw.
      clearCanvases(canvasPlace);
      canvasPlace.append(canvas);

      textPlace.replaceChildren();
      textPlace.style.setProperty('--total-scale-factor', String(viewport.scale));
      text = new renderer.TextLayer({
        textContentSource: page.streamTextContent(),
        container: textPlace,
        viewport,
      });
      await text.render();
    }
    draw(pictures, words).catch((error) => {
      if (!ended && !isPdfCancellation(error)) {
        console.warn(`[norv] Seite ${number} des PDFs lässt sich nicht zeichnen`, error);
      }
    });
    return () => {
      ended = true;
      drawing?.cancel();
      text?.cancel();
    };
  }, [renderer, pdf, number, isNear, renderWidth, onSize]);

  // This is separate from drawing because `renderWidth` must not be a dependency here: the cleanup
  // would then empty the page at each resize.
  useEffect(() => {
    const [pictures, words] = [canvasBox.current, textBox.current];
    if (!isNear || !pictures || !words) return;
    return () => {
      clearCanvases(pictures);
      words.replaceChildren();
      // Errors are ignored, because the document may be closed by now.
      pdf.getPage(number).then(
        (page) => page.cleanup(),
        () => {},
      );
    };
  }, [pdf, number, isNear]);

  return (
    <div
      data-page={number}
      className="relative mx-auto mb-4 overflow-hidden bg-[white] shadow-raised last:mb-0"
      style={{ width: layoutWidth, height: Math.round((layoutWidth * size.height) / size.width) }}
    >
      <div ref={canvasBox} aria-hidden className="absolute inset-0 *:size-full" />
      <div
        className="absolute top-0 left-0 origin-top-left"
        style={{ scale: renderWidth > 0 ? layoutWidth / renderWidth : 1 }}
      >
        <div ref={textBox} className="pdf-text" />
      </div>
    </div>
  );
});

/**
 * Canvas pixels per CSS pixel. A viewport of 1000 × 10,000 on a display with ratio 2 gets about
 * 1.26, because the area limit is the tightest. Very long pages can fall below 1 and are then
 * drawn coarser than the display.
 */
function pixelRatio({ width, height }: PageSize): number {
  return Math.min(
    MAX_PIXEL_RATIO,
    Math.max(1, devicePixelRatio),
    MAX_CANVAS_SIDE / Math.max(width, height),
    Math.sqrt(MAX_CANVAS_AREA / (width * height)),
  );
}
