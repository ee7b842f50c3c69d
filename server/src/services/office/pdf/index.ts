/**
 * Converts HTML to PDF with WeasyPrint, inside the agent's container. The daemon starts the script from `script.ts`
 * there, writes the HTML to its standard input and reads the PDF from its output. The script alone decides which files
 * a document may load.
 *
 * Keep in mind:
 * - Start Python in an agent's folder only with `-I`, because it would otherwise import the agent's files as modules.
 */

import { errorText } from '@norv/shared/errors';
import { ATTACHMENT_MAX } from '@norv/shared/limits';
import { cut } from '@norv/shared/text';
import type { Execution, RuntimeProcess } from '#runtime/adapter.ts';
import { SCRIPT } from './script.ts';

export const PDF_TOOL = 'create_pdf';
/** The largest HTML text in UTF-8 bytes. The caller must check it. */
export const PDF_HTML_MAX = 2 * 1024 * 1024;

const PDF_MAX = ATTACHMENT_MAX;
const RENDER_TIMEOUT_MS = 120_000;
/** The number of characters that are kept from the end of the error output. */
const STDERR_WINDOW = 20_000;
const WARNINGS_MAX = 5;

const STOPPED = 'Lauf wurde gestoppt.';
const TOO_LARGE = 'Das PDF wird zu groß (max. 25 MB) — weniger oder kleinere Bilder.';
const NO_RENDERER =
  'Im Computer fehlt noch das PDF-Werkzeug — Norvd aktualisieren, dann wird er neu eingerichtet.';

/**
 * `warnings` names the resources that were not loaded. `error` is the second half of a sentence that says that no PDF
 * was created.
 */
export type PdfResult = { ok: true; pdf: Uint8Array; warnings: string[] } | { ok: false; error: string };

export async function renderPdf(
  execution: Execution,
  html: string,
  base: string,
  roots: readonly string[],
  signal?: AbortSignal,
): Promise<PdfResult> {
  if (signal?.aborted) return { ok: false, error: STOPPED };
  try {
    // `-I` prevents Python from importing modules from the work folder, where the agent could have put its own.
    const options = { cwd: base, env: {}, readsOnly: true };
    const renderer = execution.start('python3', ['-I', '-c', SCRIPT, base, ...roots], options);
    return await collect(renderer, html, signal);
  } catch (error) {
    return { ok: false, error: errorText(error) };
  }
}

function collect(renderer: RuntimeProcess, html: string, signal?: AbortSignal): Promise<PdfResult> {
  return new Promise((resolve) => {
    const chunks: Buffer[] = [];
    let pdfBytes = 0;
    let stderr = '';
    let isDone = false;

    const finish = (result: PdfResult) => {
      isDone = true;
      clearTimeout(timer);
      signal?.removeEventListener('abort', onAbort);
      resolve(result);
    };
    const cancel = (error: string) => {
      finish({ ok: false, error });
      renderer.cancel();
    };
    const onAbort = () => cancel(STOPPED);
    const timer = setTimeout(cancel, RENDER_TIMEOUT_MS, `keine Antwort nach ${RENDER_TIMEOUT_MS / 1000} s`);
    signal?.addEventListener('abort', onAbort);

    renderer.stdout.on('data', (chunk: Buffer) => {
      if (isDone) return;
      pdfBytes += chunk.length;
      if (pdfBytes > PDF_MAX) cancel(TOO_LARGE);
      else chunks.push(chunk);
    });
    renderer.stderr.setEncoding('utf8').on('data', (text: string) => {
      stderr = (stderr + text).slice(-STDERR_WINDOW);
    });
    renderer.on('error', (error) => finish({ ok: false, error: error.message }));
    renderer.on('close', (code, endSignal) => {
      if (!isDone) finish(resultOfExit(code, endSignal, stderr, chunks));
    });
    // Ignore write errors. The process may end before it reads, for example when its container has stopped.
    renderer.stdin.on('error', () => {});
    renderer.stdin.end(html, 'utf8');
  });
}

/**
 * Returns only the exception and the load failures, because most other lines of the error output quote the document.
 */
function resultOfExit(
  code: number | null,
  signal: string | null | undefined,
  stderr: string,
  chunks: Buffer[],
): PdfResult {
  if (/No module named ['"]?weasyprint\b/.test(stderr)) return { ok: false, error: NO_RENDERER };
  const lines = stderr.split('\n').map((line) => line.trim());
  if (code !== 0) {
    const exception = lines.findLast((line) => /^[A-Za-z_.]*(?:Error|Exception)\b/.test(line));
    const exit = code === null ? `beendet durch ${signal ?? 'ein Signal'}` : `Exit ${code}`;
    return { ok: false, error: exception ? cut(exception, 300) : exit };
  }
  const notLoaded = lines.filter((line) => line.startsWith('Failed to load')).map((line) => cut(line, 200));
  return { ok: true, pdf: Buffer.concat(chunks), warnings: [...new Set(notLoaded)].slice(0, WARNINGS_MAX) };
}
