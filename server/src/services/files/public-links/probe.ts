/**
 * Tests the stored configuration with a small object: upload it, fetch it through a signed address, make sure that it
 * cannot be fetched without a signature, and delete it.
 */

import { errorText } from '@norv/shared/errors';
import type { PublicLinksTestResult } from '@norv/shared/public-links';
import { discardBody, headText } from '#base/http-client/response-body.ts';
import { HttpError } from '#base/http-error.ts';
import { objectKey } from './create.ts';
import type { DeleteContext } from './delete.ts';
import { addPending, removePending } from './register.ts';
import { objectUrl, privateEndpoint, put, remove, s3Fetch, signedUrl } from './s3/calls.ts';
import { isRedirect, s3Error, s3ErrorText } from './s3/errors.ts';
import { changeSettings, isCurrent, type LinkTarget, readSettings, resolveTarget } from './settings.ts';

export const NOT_CONFIGURED = 'Erst Endpoint, Bucket, Präfix, Key-ID und Secret speichern.';
export const PUBLIC_BUCKET_ERROR =
  'Bucket ohne Signatur lesbar — Ablauf wirkungslos: Das Testobjekt ließ sich auch ohne Signatur abrufen. Schalte den öffentlichen Lesezugriff am Bucket ab und teste noch einmal.';
export const PRIVATE_ENDPOINT_WARNING =
  'Der Endpoint ist nur in deinem Netz erreichbar — Dienste im Internet können die Links nicht abrufen.';
const SUCCESS = 'Hochladen, Abruf über die signierte URL und Löschen klappen.';
const OTHER_CONTENT = 'Die signierte URL liefert einen anderen Inhalt als hochgeladen.';

/**
 * In seconds. It also sets the expiry of the register entry, so a test object left behind is due
 * for the sweep after five minutes.
 */
const TEST_LINK_SEC = 300;
const TYPE = 'text/plain';

/**
 * `PublicLinks.test` adds the status afterwards, when the result is already stored.
 */
type TestOutcome = Omit<PublicLinksTestResult, 'status'>;

/** A failure whose message is the result of the test. */
class TestFailure extends Error {}

/** Runs the test. Stores the result only if the configuration has not changed meanwhile. */
export async function testConfiguration(context: DeleteContext): Promise<TestOutcome> {
  const { engine } = context;
  const target = resolveTarget(engine, readSettings(engine).config);
  if (!target) throw new HttpError(409, NOT_CONFIGURED);

  const outcome = await probe(context, target);
  const { ok, message, warnings } = outcome;
  // The test waits for the network several times, and the settings may be saved anew meanwhile. A
  // result for the old target must not mark the new one as tested.
  if (isCurrent(engine, target)) {
    changeSettings(engine, {
      testedHash: ok ? target.checkValue : null,
      lastTest: { ok, message, at: engine.now().toISOString() },
      warnings,
    });
  }
  // Recorded even when the result was not stored.
  engine.store.audit('human', 'public_links.test', null, outcome);
  return outcome;
}

async function probe({ engine, uploads }: DeleteContext, target: LinkTarget): Promise<TestOutcome> {
  // Taken once, so that the entry and the signature count from the same moment.
  const now = engine.now().getTime();
  const created = new Date(now).toISOString();
  const key = objectKey(target.config.prefix, 'norvd-test.txt');
  const expires = new Date(now + TEST_LINK_SEC * 1000).toISOString();
  // Registered before the upload, so that an object left by an interrupted test is still known to
  // the sweep.
  addPending(engine, { key, fingerprint: target.fingerprint, expires, taskId: null, created, attempts: 0 });

  const content = `Norvd-Test ${created}\n`;
  let isUploaded = false;
  let outcome: TestOutcome;
  try {
    // Running it through `uploads` makes a simultaneous deletion of this key wait until the upload
    // has ended.
    await uploads.run(key, () => put(target, key, Buffer.from(content), TYPE));
    isUploaded = true;
    await checkReading(target, key, content, now);
    const isPrivate = await privateEndpoint(target.config.endpoint);
    outcome = { ok: true, message: SUCCESS, warnings: isPrivate ? [PRIVATE_ENDPOINT_WARNING] : [] };
  } catch (error) {
    // Only the texts of `TestFailure` are shown as they are. Other errors may quote the signed
    // address.
    const message = error instanceof TestFailure ? errorText(error) : s3ErrorText(error);
    outcome = { ok: false, message, warnings: [] };
  }

  try {
    // Also tried after a failed upload, because an error does not prove that the object never
    // arrived. If an uploaded object cannot be deleted, that message replaces the earlier outcome,
    // even a success.
    await remove(target, key);
  } catch (error) {
    // The entry of an uploaded object stays, so that the sweep deletes it later.
    if (isUploaded)
      return { ok: false, message: `Löschen klappt nicht: ${s3ErrorText(error)}`, warnings: [] };
  }
  removePending(engine, key);
  return outcome;
}

async function checkReading(target: LinkTarget, key: string, content: string, now: number): Promise<void> {
  const query = { 'response-content-type': TYPE };
  const signed = await s3Fetch(signedUrl(target, key, TEST_LINK_SEC, query, now).url);
  if (!signed.ok) throw await s3Error(signed);
  // Reads one more than expected, so that a longer answer with the right beginning is not taken
  // for equal.
  const read = await headText(signed, content.length + 1);
  if (read !== content) throw new TestFailure(OTHER_CONTENT);

  const unsigned = await s3Fetch(objectUrl(target, key));
  // A redirect says nothing about whether the object is readable without a signature, so it fails
  // the test instead of counting as a refusal.
  if (isRedirect(unsigned.status)) throw await s3Error(unsigned);
  discardBody(unsigned);
  // Only a success status means public. A refusal such as 403 is the wanted answer.
  if (unsigned.ok) throw new TestFailure(PUBLIC_BUCKET_ERROR);
}
