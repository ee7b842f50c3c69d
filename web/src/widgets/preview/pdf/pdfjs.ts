import {
  GlobalWorkerOptions,
  getDocument,
  PDFWorker,
  TextLayer,
  version,
} from 'pdfjs-dist/legacy/build/pdf.mjs';
import workerUrl from 'pdfjs-dist/legacy/build/pdf.worker.min.mjs?url';

// The PDF renderer. This module is large, so import it only through `loadPdfRenderer`.

export type { PDFDocumentLoadingTask, PDFDocumentProxy, RenderTask } from 'pdfjs-dist/legacy/build/pdf.mjs';
export { PDFWorker, TextLayer };

GlobalWorkerOptions.workerSrc = workerUrl;

/**
 * The URL of character maps, fonts and image decoders, which the build copies beside the scripts. Without them
 * scanned pages stay blank.
 */
const assets = new URL(`${import.meta.env.BASE_URL}assets/pdfjs-${version}/`, document.baseURI).href;

export interface OpenPdfOptions {
  /** Parses in this worker instead of one of its own. */
  worker?: PDFWorker;
  /** Reads only the byte ranges that are needed, where the daemon serves them. */
  onlyRanges?: boolean;
}

/** Opens a PDF. Destroy the returned task to free its memory. */
export function openPdf(url: string, { worker, onlyRanges = false }: OpenPdfOptions = {}) {
  return getDocument({
    url,
    ...(worker && { worker }),
    enableXfa: false,
    isEvalSupported: false,
    disableAutoFetch: true,
    disableStream: onlyRanges,
    cMapUrl: `${assets}cmaps/`,
    standardFontDataUrl: `${assets}standard_fonts/`,
    wasmUrl: `${assets}wasm/`,
  });
}
