import type { PDFWorker } from './pdfjs.ts';

export type PdfRenderer = typeof import('./pdfjs.ts');

let renderer: Promise<PdfRenderer> | undefined;

/** The PDF renderer, fetched at its first use. After a failure the next call tries again. */
export function loadPdfRenderer(): Promise<PdfRenderer> {
  renderer ??= import('./pdfjs.ts').catch((error) => {
    renderer = undefined;
    throw error;
  });
  return renderer;
}

export interface SharedWorker {
  renderer: PdfRenderer;
  worker: PDFWorker;
}

let shared: Promise<SharedWorker> | undefined;

/** The renderer and one worker for all thumbnails. */
export function sharedPdfWorker(): Promise<SharedWorker> {
  shared ??= loadPdfRenderer().then(
    (loaded) => ({ renderer: loaded, worker: new loaded.PDFWorker() }),
    (error) => {
      shared = undefined;
      throw error;
    },
  );
  return shared;
}

/** Ends a worker that hangs. The next thumbnail gets a new one. */
export async function dropPdfWorker(dropped: Promise<SharedWorker>): Promise<void> {
  if (shared === dropped) shared = undefined;
  const { worker } = await dropped;
  worker.destroy();
}

/** The renderer's errors cross a worker, so they are known by their name and not by their class. */
function errorDetails(error: unknown): { name: string; message: string; status: number | undefined } {
  if (!(error instanceof Error)) return { name: '', message: '', status: undefined };
  const status = 'status' in error && typeof error.status === 'number' ? error.status : undefined;
  return { name: error.name, message: error.message, status };
}

/** Whether opening the same file again would fail in the same way. */
export function isLastingPdfError(error: unknown): boolean {
  const { name, status } = errorDetails(error);
  if (name === 'InvalidPDFException' || name === 'PasswordException') return true;
  return name === 'ResponseException' && status !== undefined && status < 500;
}

/** Whether drawing was ended on purpose. */
export function isPdfCancellation(error: unknown): boolean {
  return ['RenderingCancelledException', 'AbortException'].includes(errorDetails(error).name);
}

export function pdfErrorText(error: unknown): string {
  const { name, message, status } = errorDetails(error);
  if (name === 'PasswordException') {
    return 'Das PDF ist mit einem Passwort geschützt — herunterladen und dort öffnen.';
  }
  if (name === 'InvalidPDFException') return 'Die Datei ist kein gültiges PDF.';
  if (name === 'ResponseException' && status === 404) return 'Die Datei ist nicht mehr da.';
  return `PDF konnte nicht geladen werden${message && `: ${message}`}`;
}

/** Empties an element. Canvases keep their pixels in memory until they have no size. */
export function clearCanvases(element: HTMLElement): void {
  for (const canvas of element.querySelectorAll('canvas')) {
    canvas.width = 0;
    canvas.height = 0;
  }
  element.replaceChildren();
}
