import type { PDFWorker } from './pdfjs.ts';

export type PdfRenderer = typeof import('./pdfjs.ts');

let renderer: Promise<PdfRenderer> | undefined;

/** Loads the PDF renderer at its first use. After a failure the next call tries again. */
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

/** Terminates a worker that hangs. The next thumbnail starts a new one. */
export async function dropPdfWorker(dropped: Promise<SharedWorker>): Promise<void> {
  if (shared === dropped) shared = undefined;
  const { worker } = await dropped;
  worker.destroy();
}

/** Errors come from a worker and lose their class, so they are identified by name. */
function errorDetails(error: unknown): { name: string; message: string; status: number | undefined } {
  if (!(error instanceof Error)) return { name: '', message: '', status: undefined };
  const status = 'status' in error && typeof error.status === 'number' ? error.status : undefined;
  return { name: error.name, message: error.message, status };
}

/** Whether the error is permanent, so that opening the file again would fail in the same way. */
export function isLastingPdfError(error: unknown): boolean {
  const { name, status } = errorDetails(error);
  if (name === 'InvalidPDFException' || name === 'PasswordException') return true;
  return name === 'ResponseException' && status !== undefined && status < 500;
}

/** Whether the error only says that rendering was cancelled. */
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

/** Removes an element's content. Canvases keep their memory until their size is set to zero. */
export function clearCanvases(element: HTMLElement): void {
  for (const canvas of element.querySelectorAll('canvas')) {
    canvas.width = 0;
    canvas.height = 0;
  }
  element.replaceChildren();
}
