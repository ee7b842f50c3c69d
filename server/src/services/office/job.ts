/** An office job, and the result that the agent gets for each way in which its child can end. */

import { ATTACHMENT_MAX } from '@norv/shared/limits';
import { type ChildEnd, plainObject } from '#base/child-run/index.ts';

/**
 * The input of a job. `sheets` and `slides` are JSON texts, which are cheap to copy between processes. `maxBytes`
 * limits the finished file. `today` is the day for which formulas are calculated.
 */
export type OfficeJob = { title: string; author: string } & (
  | { kind: 'docx'; markdown: string }
  | { kind: 'xlsx'; sheets: string; maxBytes: number; today: string }
  | { kind: 'pptx'; slides: string; maxBytes: number }
);

/** `invalid`: wrong input. `busy`: the run or the agent already has too many jobs. `queue`: no slot became free. */
export type OfficeFailure = 'invalid' | 'timeout' | 'memory' | 'aborted' | 'busy' | 'queue' | 'failed';

/** The result of a job. `error` and `hint` are sentences for the agent. The hint says what is wrong with the file. */
export type OfficeResult =
  { ok: true; data: Uint8Array; hint?: string } | { ok: false; error: string; reason: OfficeFailure };

export const ABORTED = 'Abgebrochen — die Datei wurde nicht erstellt.';
const UNREADABLE = 'Datei nicht erstellt (Antwort unlesbar).';
const TOO_COMPLEX: Record<OfficeJob['kind'], string> = {
  docx: 'Das Dokument ist zu aufwendig (zu viele Hervorhebungen bzw. Listenpunkte in einem Absatz) — teil es auf.',
  xlsx: 'Die Tabelle ist zu aufwendig (zu viele oder zu verschachtelte Formeln) — teil sie auf mehrere Dateien auf.',
  pptx: 'Die Präsentation ist zu aufwendig — teil sie auf mehrere Dateien auf.',
};

export function failure(reason: OfficeFailure, error: string): OfficeResult {
  return { ok: false, error, reason };
}

export function jobResult(job: OfficeJob, end: ChildEnd): OfficeResult {
  switch (end.kind) {
    case 'answer':
      return officeAnswer(end.message) ?? wrongShape();
    case 'timeout':
      return failure('timeout', TOO_COMPLEX[job.kind]);
    case 'memory':
    case 'killed':
      return failure('memory', TOO_COMPLEX[job.kind]);
    case 'aborted':
      return failure('aborted', ABORTED);
    case 'start-timeout':
      return failure('failed', 'Datei nicht erstellt (der Schreiber startet nicht).');
    case 'start':
      return failure('failed', `Datei nicht erstellt: ${end.why}`);
    case 'ended':
      return failure('failed', `Datei nicht erstellt (Schreiber beendet: ${end.why}).`);
    case 'unreadable':
      return failure('failed', UNREADABLE);
  }
}

/**
 * Checks the answer of a child. Returns undefined if it has a wrong shape. A Word file's size is checked only here.
 */
function officeAnswer(message: unknown): OfficeResult | undefined {
  if (!plainObject(message)) return undefined;
  const { data, hint, error, invalid } = message;
  if (invalid !== undefined && typeof invalid !== 'boolean') return undefined;
  if (data !== undefined) {
    const isFile = data instanceof Uint8Array && data.length <= ATTACHMENT_MAX && error === undefined;
    return isFile ? { ok: true, data, ...(typeof hint === 'string' && hint && { hint }) } : undefined;
  }
  if (error !== undefined && typeof error !== 'string') return undefined;
  return failure(invalid ? 'invalid' : 'failed', error || 'Datei nicht erstellt.');
}

function wrongShape(): OfficeResult {
  console.warn('[norvd] Office: Antwort des Kindprozesses hat nicht die erwartete Form — verworfen');
  return failure('failed', UNREADABLE);
}
