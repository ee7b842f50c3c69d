/** The entry of an office child: writes one file and answers with its bytes, or with the reason why it could not. */
import { errorText } from '@norv/shared/errors';
import { serveChild } from '#base/child-run/serve.ts';
import { literalsHint, markdownToDocx } from './docx/index.ts';
import type { OfficeJob } from './job.ts';
import { fullnessHint, PresentationError, presentationToPptx } from './pptx/index.ts';
import { roundedHint, SpreadsheetError, spreadsheetToXlsx } from './xlsx/index.ts';

const ANSWER_DEPTH = 2;

serveChild(answerJob, ANSWER_DEPTH);

function answerJob(
  job: OfficeJob,
): { data: Uint8Array; hint?: string } | { error: string; invalid: boolean } {
  try {
    return writeFile(job);
  } catch (error) {
    // Only these two classes mark the input itself as wrong. Their message reaches the agent
    // unchanged with reason `invalid`, while other errors, including whatever `markdownToDocx`
    // throws, get the German prefix and end as `failed`.
    const invalid = error instanceof SpreadsheetError || error instanceof PresentationError;
    return { error: invalid ? error.message : `Datei nicht erstellt: ${errorText(error)}`, invalid };
  }
}

function writeFile(job: OfficeJob): { data: Uint8Array; hint?: string } {
  switch (job.kind) {
    case 'docx': {
      // The writer fills this array while it runs, so the hint can be built only after the call.
      const literals: string[] = [];
      const data = markdownToDocx(job.markdown, job, literals);
      return { data, hint: literalsHint(literals) };
    }
    case 'xlsx': {
      const rounded: string[] = [];
      const data = spreadsheetToXlsx(job.sheets, job, rounded);
      return { data, hint: roundedHint(rounded) };
    }
    case 'pptx':
      // The properties are evaluated in order, so `presentationToPptx` has already thrown on wrong
      // input before `fullnessHint` reads the same JSON.
      return { data: presentationToPptx(job.slides, job), hint: fullnessHint(job.slides) };
  }
}
