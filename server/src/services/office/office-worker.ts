/** The entry of an office child: writes one file and answers with its bytes, or with the reason why it could not. */
import { errorText } from '@norv/shared/errors';
import { serveChild } from '#base/child-run/serve.ts';
import { markdownToDocx } from './docx/index.ts';
import type { OfficeJob } from './job.ts';
import { fullnessHint, PresentationError, presentationToPptx } from './pptx/index.ts';
import { SpreadsheetError, spreadsheetToXlsx } from './xlsx/index.ts';

const ANSWER_DEPTH = 2;

serveChild(answerJob, ANSWER_DEPTH);

function answerJob(
  job: OfficeJob,
): { data: Uint8Array; hint?: string } | { error: string; invalid: boolean } {
  try {
    const data = writeFile(job);
    return job.kind === 'pptx' ? { data, hint: fullnessHint(job.slides) } : { data };
  } catch (error) {
    const invalid = error instanceof SpreadsheetError || error instanceof PresentationError;
    return { error: invalid ? error.message : `Datei nicht erstellt: ${errorText(error)}`, invalid };
  }
}

function writeFile(job: OfficeJob): Uint8Array {
  switch (job.kind) {
    case 'docx':
      return markdownToDocx(job.markdown, job);
    case 'xlsx':
      return spreadsheetToXlsx(job.sheets, job);
    case 'pptx':
      return presentationToPptx(job.slides, job);
  }
}
