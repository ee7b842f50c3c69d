/** Turns the end of a preview child into a preview or an error, and decides how long to remember a failure. */
import type { AttachmentPreview } from '@norv/shared/records/files';
import { type ChildEnd, flatWithin, plainObject } from '#base/child-run/index.ts';
import { HttpError } from '#base/http-error.ts';
import { PREVIEW_DEPTH, PREVIEW_KINDS } from './job.ts';

/**
 * How long to remember a failure. One that the file causes is permanent, while a lack of time or memory may come from
 * the machine's load.
 */
export type Remember = 'always' | 'hour' | 'never';

export class PreviewError extends HttpError {
  readonly remember: Remember;

  constructor(status: number, message: string, remember: Remember) {
    super(status, message);
    this.remember = remember;
  }
}

export const NO_PREVIEW = 'Für diesen Dateityp gibt es keine Vorschau';
const PREVIEW_TOO_COMPLEX = 'Die Datei ist zu aufwendig für eine Vorschau.';
const PREVIEW_UNREADABLE = 'Vorschau abgebrochen (Antwort unlesbar).';

const TIMEOUT = () => new PreviewError(504, 'Vorschau dauert zu lange', 'hour');

const FAILURES: Record<Exclude<ChildEnd['kind'], 'answer'>, (why: string) => PreviewError> = {
  timeout: TIMEOUT,
  'start-timeout': TIMEOUT,
  memory: () => new PreviewError(413, PREVIEW_TOO_COMPLEX, 'always'),
  killed: () => new PreviewError(413, PREVIEW_TOO_COMPLEX, 'hour'),
  // Somebody else ended the child with a signal, for example the system when memory ran out. The file may be fine.
  ended: (why) =>
    new PreviewError(422, `Vorschau abgebrochen (${why}).`, why.startsWith('Code ') ? 'always' : 'hour'),
  unreadable: () => new PreviewError(422, PREVIEW_UNREADABLE, 'never'),
  start: (why) => new PreviewError(500, `Vorschau nicht gestartet: ${why}`, 'never'),
  aborted: () => new PreviewError(503, 'Vorschau abgebrochen — norvd fährt herunter.', 'never'),
};

/** The HTTP status for an error code. All other codes give 422. */
const ANSWER_STATUS = new Map([
  ['too-large', 413],
  ['unsupported', 415],
]);

/** Returns the preview with which a child ended, or throws a `PreviewError`. */
export function previewOf(end: ChildEnd): AttachmentPreview {
  if (end.kind !== 'answer') throw FAILURES[end.kind]('why' in end ? end.why : '');
  const answer = previewAnswer(end.message);
  if (!answer) {
    console.warn('[norvd] Vorschau: Antwort des Kindprozesses hat nicht die erwartete Form — verworfen');
    throw new PreviewError(422, PREVIEW_UNREADABLE, 'never');
  }
  if ('error' in answer) {
    const remember = answer.code === 'unavailable' ? 'never' : 'always';
    throw new PreviewError(ANSWER_STATUS.get(answer.code) ?? 422, answer.error, remember);
  }
  if (!answer.preview) throw new PreviewError(415, NO_PREVIEW, 'always');
  return answer.preview;
}

/** Checks the shape of an answer. Returns undefined for a wrong one. */
function previewAnswer(
  message: unknown,
): { preview?: AttachmentPreview } | { error: string; code: string } | undefined {
  if (!plainObject(message)) return undefined;
  const { preview, error, code = '' } = message;
  if (error !== undefined) {
    return typeof error === 'string' && error !== '' && typeof code === 'string'
      ? { error, code }
      : undefined;
  }
  if (preview === undefined || preview === null) return {};
  return isPreview(preview) ? { preview } : undefined;
}

function isPreview(value: unknown): value is AttachmentPreview {
  return plainObject(value) && PREVIEW_KINDS.has(value.kind) && flatWithin(value, PREVIEW_DEPTH);
}
