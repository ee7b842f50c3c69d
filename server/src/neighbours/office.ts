import type { Execution } from '#runtime/adapter.ts';

/** Writes office files in child processes, and renders PDFs in an agent's container. Errors are German. */
export interface Office {
  /** `owner` is the run: each has one job at a time. */
  runOffice(
    job: OfficeJob,
    options: { signal: AbortSignal; owner: string; agent: string },
  ): Promise<{ ok: true; data: Uint8Array } | { ok: false; error: string }>;
  /** Relative paths start at `base`, and files are loaded only from `roots`. */
  renderPdf(
    execution: Execution,
    html: string,
    base: string,
    roots: string[],
    signal: AbortSignal,
  ): Promise<{ ok: true; pdf: Uint8Array; warnings: string[] } | { ok: false; error: string }>;
}

/** `sheets` and `slides` are JSON texts. */
export type OfficeJob = { title: string; author: string } & (
  | { kind: 'docx'; markdown: string }
  | { kind: 'xlsx'; sheets: string; maxBytes: number }
  | { kind: 'pptx'; slides: string; maxBytes: number }
);

/** The largest HTML text for a PDF, in UTF-8 bytes. */
export const PDF_HTML_MAX = 2 * 1024 * 1024;

export const noOffice = (): Office => ({
  runOffice: async () => ({ ok: false, error: 'Office-Dateien gibt es in diesem norvd noch nicht.' }),
  renderPdf: async () => ({ ok: false, error: 'PDFs gibt es in diesem norvd noch nicht.' }),
});
