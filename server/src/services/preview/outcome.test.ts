/*
 * Feeds `previewOf` hand-made child ends, most of them failures, and compares status, message and
 * memory time as one string, so a change in any of the three fails the case.
 */
import { expect, test } from 'vitest';
import type { ChildEnd } from '#base/child-run/index.ts';
import { PreviewError, previewOf } from './outcome.ts';

const ZIP = { kind: 'zip', entries: [], count: 0, totalSize: 0, truncated: false };
const answer = (message: unknown): ChildEnd => ({ kind: 'answer', message });
/**
 * An answer of the wrong shape says nothing certain about the file, so it must not be remembered.
 */
const UNREADABLE = '422 Vorschau abgebrochen (Antwort unlesbar). never';

// The code `constructor` must give the default 422, not a member inherited from a lookup object.
// `[[[[[1]]]]]` adds five levels to the preview's own one, which makes six and exceeds
// `PREVIEW_DEPTH`.
test.each<[ChildEnd, string]>([
  [{ kind: 'ended', why: 'SIGTERM' }, '422 Vorschau abgebrochen (SIGTERM). hour'],
  [{ kind: 'ended', why: 'Code 1' }, '422 Vorschau abgebrochen (Code 1). always'],
  [{ kind: 'killed' }, '413 Die Datei ist zu aufwendig für eine Vorschau. hour'],
  [{ kind: 'memory', why: 'SIGABRT' }, '413 Die Datei ist zu aufwendig für eine Vorschau. always'],
  [answer({ preview: undefined }), '415 Für diesen Dateityp gibt es keine Vorschau always'],
  [answer({ error: 'Groß', code: 'too-large' }), '413 Groß always'],
  [answer({ error: 'Alt', code: 'unsupported' }), '415 Alt always'],
  [answer({ error: 'Fort', code: 'unavailable' }), '422 Fort never'],
  [answer({ error: 'Kaputt', code: 'constructor' }), '422 Kaputt always'],
  [answer({ error: '' }), UNREADABLE],
  [answer([ZIP]), UNREADABLE],
  [answer({ preview: { ...ZIP, kind: 'html' } }), UNREADABLE],
  [answer({ preview: { ...ZIP, entries: [[[[[1]]]]] } }), UNREADABLE],
  [answer({ preview: { ...ZIP, entries: new Uint8Array(1) } }), UNREADABLE],
])('%j becomes a failure', (end, expected) => {
  let failure: unknown;
  try {
    previewOf(end);
  } catch (error) {
    // Stays `undefined` if nothing is thrown and becomes `false` for another error class, so
    // neither can match an expected string.
    failure = error instanceof PreviewError && `${error.status} ${error.message} ${error.remember}`;
  }
  expect(failure).toBe(expected);
});

test('an answer with a preview gives that preview', () => {
  expect(previewOf(answer({ preview: ZIP }))).toBe(ZIP);
});
