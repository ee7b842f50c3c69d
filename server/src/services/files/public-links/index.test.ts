/*
 * Runs the whole life of public links against a fake S3 bucket: saving, testing and switching on
 * settings, then making, serving, expiring and deleting links. `linksScene` builds a fresh engine
 * and bucket for a test and returns helpers around them. Faults are set on the bucket (`refuse`,
 * `redirectTo`, `isPublic`) or an upload is held there, and time passes only by moving the
 * engine's clock. After that the tests call `sweep`, `purge` or `update` themselves, and compare
 * the register, the objects in the bucket and the task's counter, which must agree.
 */
import type { PublicLinksInput } from '@norv/shared/public-links';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { type TestEngineOptions, testEngine } from '#engine/testing.ts';
import { startBucket } from '../../../../../test/fakes/services/bucket.ts';
import { createPublicLink, disposition, objectName } from './create.ts';
import { backoff } from './delete.ts';
import { PRIVATE_ENDPOINT_WARNING, PUBLIC_BUCKET_ERROR } from './probe.ts';
import { readPendingLinks } from './register.ts';

const MINUTE = 60_000;

/** An engine with tested and enabled public links, and the bucket behind them. */
async function linksScene(options?: TestEngineOptions) {
  // `deleteWhere` warns on the console about each failed deletion, and several tests cause such
  // failures on purpose.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const bucket = await startBucket();
  onTestFinished(() => bucket.close());
  const { engine, clock } = testEngine(options);
  const { publicLinks: links, store } = engine;
  // This only stores the settings. They are still untested and switched off until a test calls
  // `switchOn`.
  await links.update(bucket.settings);
  // Turns a promise into a comparable value: null if it succeeds, otherwise status and message,
  // such as `409 Erst …`. An error without a status gives the message alone.
  const refusal = (act: Promise<unknown>) =>
    act.then(
      () => null,
      (error) => [error.status, error.message].filter(Boolean).join(' '),
    );
  return {
    ...{ engine, store, links, bucket, refusal },
    // The test has to come first, because `setEnabled(true)` answers 409 for an untested
    // configuration.
    switchOn: async () => {
      await links.test();
      return links.setEnabled(true);
    },
    // Calls `createPublicLink` directly, without the tool and its approval. The file name has
    // umlauts, a space and brackets, so that the cleaning of names is exercised as well.
    create: (taskId = 'tsk_1', denied?: () => string | null) =>
      createPublicLink(links, {
        taskId,
        name: 'Grüße (1).png',
        mime: 'image/png',
        data: Buffer.from('Bild'),
        denied,
      }),
    // Moves the engine's clock and deletes nothing by itself; a test calls `sweep` afterwards to
    // see the effect.
    pass: (ms: number) => {
      clock.now = new Date(clock.now.getTime() + ms);
    },
    // The number of accesses the vault has recorded. The difference between two calls shows
    // whether the secret was needed in between.
    decryptions: () => engine.vault.accesses(null).length,
    // The task's counter as it is stored, which is a text: compare it with `'0'`, not with 0.
    count: (taskId = 'tsk_1') => store.readSetting(`public-links:task:${taskId}`)?.value,
  };
}

describe('settings', () => {
  test('only a tested configuration can be switched on, and a new secret needs a new test', async () => {
    const { links, bucket, refusal, switchOn, create } = await linksScene();
    expect(links.status()).toMatchObject({ configured: true, tested: false, enabled: false });
    // The type is checked before the state, so the text `'true'` gives 400 although the untested
    // configuration would give 409.
    expect(await refusal(links.setEnabled('true'))).toBe('400 enabled muss true oder false sein');
    expect(await refusal(links.setEnabled(true))).toContain('409 Erst „Testen“');

    // The fake bucket runs on this machine, so a successful test still carries the warning about a
    // private endpoint.
    expect(await links.test()).toMatchObject({ ok: true, warnings: [PRIVATE_ENDPOINT_WARNING] });
    expect([bucket.objects.size, readPendingLinks(links.engine)]).toEqual([0, []]);
    expect(await links.setEnabled(true)).toMatchObject({ enabled: true, tested: true, active: 0 });

    const { endpoint, secret } = bucket.settings as { endpoint: string; secret: string };
    // Neither change voids the test: the validity is no part of what was tested, and the trailing
    // slash is removed before the endpoint is stored. The text `'5'` becomes the number 5.
    expect(await links.update({ minutes: '5', endpoint: `${endpoint}/` })).toMatchObject({
      enabled: true,
      config: { minutes: 5, endpoint },
    });
    await create();
    // This is the same secret as before, yet saving it demands a new test. `active: 0` shows that
    // the open link was deleted on the way.
    expect(await links.update({ secret })).toMatchObject({ enabled: false, tested: false, active: 0 });
    await switchOn();
    expect(links.status(false)).toMatchObject({ secretHint: null, config: { accessKeyId: '' } });
  });

  // Several values would pass if they were merely converted: an array with one text turns into
  // that text, and `Number(true)` is 1.
  test.each<[object, string]>([
    [{ endpoint: ['https://s3.example.org'] }, 'Endpoint: '],
    [{ region: {} }, 'Region: '],
    [{ secret: ['geheim-geheim'] }, 'Secret: '],
    [{ minutes: true }, 'Gültigkeit: '],
    [{ pathStyle: 'true', bucket: 'A' }, 'Bucket: '],
  ])('refuses %j and stores nothing', async (change, message) => {
    const { links, refusal } = await linksScene();
    const before = links.status();
    expect(await refusal(links.update(change as PublicLinksInput))).toContain(`400 ${message}`);
    expect(links.status()).toEqual(before);
  });

  test('a new key waits until the links of the old one have expired', async () => {
    const { links, bucket, refusal, switchOn, create, pass } = await linksScene();
    await switchOn();
    await create();
    // The open link can only be deleted with the old key, which the bucket now rejects. The update
    // must therefore keep the old key and answer 409, but the links are switched off all the same.
    bucket.refuse.DELETE = [403, 'InvalidAccessKeyId'];
    const change = { accessKeyId: 'neuer-schluessel', secret: 'neues-geheimnis' };
    expect(await refusal(links.update(change))).toMatch(/^409 Ein offener Link ließ .*InvalidAccessKeyId/);
    expect(links.status()).toMatchObject({
      ...{ enabled: false, tested: true, deleteErrors: 1, stale: 0 },
      config: { accessKeyId: 'schluessel' },
    });
    // Nothing is discarded here: the link belongs to the present configuration and has not
    // expired, and an entry must be neither to count as stale.
    expect(links.discardStale().active).toBe(1);

    // Once the link has expired, the new key is accepted. The old entry then has a foreign
    // fingerprint and is stale, so `discardStale` may drop it from the register.
    pass(15 * MINUTE);
    expect(await links.update(change)).toMatchObject({ active: 1, stale: 1, tested: false });
    expect(links.discardStale()).toMatchObject({ active: 0, stale: 0 });
  });

  test('a slow test does not bring back the configuration that was replaced', async () => {
    const { links, bucket } = await linksScene();
    // Holding the upload keeps the test running while other settings are saved, so its result
    // arrives for a configuration that is no longer wanted.
    const upload = bucket.holdUpload();
    const running = links.test();
    await upload.arrived;
    const saved = links.update({ prefix: 'anders/' });
    upload.release();
    await running;
    expect(await saved).toMatchObject({ tested: false, lastTest: null, config: { prefix: 'anders/' } });
    expect([readPendingLinks(links.engine), bucket.objects.size]).toEqual([[], 0]);
  });
});

describe('the test', () => {
  test('reports what is wrong with the bucket, and leaves no object in it', async () => {
    const { links, bucket } = await linksScene();
    const result = async (change: object) => {
      // Clears the faults of the previous call first, so that each message comes from one fault
      // alone.
      Object.assign(bucket, { isPublic: false, redirectTo: null, refuse: {} }, change);
      const { ok, message, status } = await links.test();
      expect([ok, status.tested]).toEqual([false, false]);
      return message;
    };
    expect(await result({ isPublic: true })).toBe(PUBLIC_BUCKET_ERROR);
    expect(await result({ refuse: { PUT: [403, 'SignatureDoesNotMatch'] } })).toBe(
      'Signatur passt nicht — Secret und Region prüfen. (SignatureDoesNotMatch)',
    );
    // A code of 101 characters is not quoted, only the HTTP status. Shorter codes appear in the
    // message, as `InternalError` does further below.
    expect(await result({ refuse: { GET: [500, 'x'.repeat(101)] } })).toBe(
      'Der Speicher meldet einen Fehler (HTTP 500).',
    );
    expect([bucket.objects.size, readPendingLinks(links.engine)]).toEqual([0, []]);
    // The object was uploaded but cannot be deleted, so its entry stays for the sweep. `taskId` is
    // null because no task made it.
    expect(await result({ refuse: { DELETE: [403, 'AccessDenied'] } })).toMatch(
      /^Löschen klappt nicht: Zugriff/,
    );
    expect(readPendingLinks(links.engine)).toMatchObject([{ taskId: null }]);
  });

  test('follows no redirect', async () => {
    const { links, bucket } = await linksScene();
    const other = await startBucket();
    onTestFinished(() => other.close());
    bucket.redirectTo = String(other.settings.endpoint);
    expect((await links.test()).message).toMatch(/folgt keinen Weiterleitungen.* \(Redirect\)$/);
    // The second bucket must not see a single request, since a followed redirect could hand the
    // signed address to another host.
    expect(other.requests).toEqual([]);
  });

  test('a bucket name that would be put before an IP address fails the test', async () => {
    const { links } = await linksScene();
    // Without path style the bucket name becomes part of the host name, which cannot work in front
    // of the fake bucket's IP address.
    await links.update({ pathStyle: false });
    expect(await links.test()).toMatchObject({
      ok: false,
      message: expect.stringMatching(/^Speicher nicht erreichbar: ./),
    });
  });
});

describe('a link', () => {
  test('serves the file until it expires, and is then deleted', async () => {
    const { links, bucket, store, switchOn, create, pass, decryptions } = await linksScene();
    await switchOn();
    const { url, key, expires } = await create();
    expect(await (await fetch(url)).text()).toBe('Bild');
    // Each run of other characters becomes one dash: `üß`, ` (` and `)` turn `Grüße (1).png` into
    // `Gr-e-1-.png`. The 32 hex digits before it keep equal names apart.
    expect(key).toMatch(/^norvd\/[0-9a-f]{32}\/Gr-e-1-\.png$/);
    const signature = new URL(url).searchParams.get('X-Amz-Signature') ?? '';
    expect([links.issued(signature.toUpperCase()), links.issued('0'.repeat(64))]).toEqual([true, false]);
    expect(store.redactSignature(url)).not.toContain(signature);

    // Before the expiry a sweep finds nothing due, and must then leave the secret encrypted.
    const before = decryptions();
    await links.sweep();
    expect([bucket.objects.size, decryptions()]).toEqual([1, before]);
    // Moves the clock exactly to `expires`. The sweep compares with `<=`, so the object is already
    // due at that moment.
    pass(Date.parse(expires) - Date.parse('2026-09-23T10:00:00Z'));
    await links.sweep();
    expect([bucket.objects.size, links.issued(signature), decryptions()]).toEqual([0, false, before + 1]);
  });

  test('is refused after the upload if it may no longer be returned', async () => {
    const { links, bucket, refusal, switchOn, create, pass, count } = await linksScene();
    // Lets `act` happen while the upload is held, then checks that no link comes out and that
    // object, entry and count are all taken back. It switches on each time, because some acts
    // switch the links off.
    const during = async (act: () => unknown, denied?: () => string | null) => {
      await switchOn();
      const upload = bucket.holdUpload();
      const created = refusal(create('tsk_1', denied));
      await upload.arrived;
      // Do not await this before the release: a deletion waits in `uploads.ended` for the held
      // upload, and both would hang.
      const acted = act();
      upload.release();
      const answer = await created;
      await acted;
      expect([bucket.objects.size, readPendingLinks(links.engine), count()]).toEqual([0, [], '0']);
      return answer;
    };
    expect(await during(() => links.setEnabled(false))).toContain('Öffentliche Links sind aus');
    expect(await during(() => links.forgetTasks((id) => id === 'tsk_1'))).toContain('Hochladens gelöscht');
    expect(await during(() => links.update({ accessKeyId: 'anderer' }))).toContain('Links sind aus');
    expect(await during(() => pass(15 * MINUTE))).toBe(
      'Der Link ist während des Hochladens abgelaufen — es gibt keinen.',
    );
    expect(
      await during(
        () => {},
        () => 'Runde hat Gäste',
      ),
    ).toBe('Runde hat Gäste');
  });

  test('counts against the task, unless its upload failed', async () => {
    const { links, bucket, refusal, switchOn, create, pass, count } = await linksScene();
    await switchOn();
    // With this answer the bucket has clearly refused the file, so entry and count are taken back
    // at once.
    bucket.refuse.PUT = [400, 'EntityTooLarge'];
    expect(await refusal(create())).toMatch(/^Hochladen fehlgeschlagen: Die Datei ist/);
    expect([count(), readPendingLinks(links.engine)]).toEqual(['0', []]);
    // The answer of a gateway does not show whether the object arrived.
    bucket.refuse.PUT = [504, ''];
    expect(await refusal(create())).toMatch(/^Hochladen fehlgeschlagen: /);
    expect(readPendingLinks(links.engine)).toHaveLength(1);
    // The clock has not moved, so the entry of an unclear upload is due immediately and not only
    // at its expiry.
    await links.sweep();
    expect([count(), readPendingLinks(links.engine)]).toEqual(['0', []]);

    bucket.refuse = {};
    // All 21 start together, and exactly one is refused, so the limit holds for parallel calls
    // too. Successes are null and drop out of the filter.
    const results = await Promise.all(Array.from({ length: 21 }, () => refusal(create())));
    expect(results.filter(Boolean)).toEqual([expect.stringContaining('Höchstens 20 öffentliche Links')]);
    pass(15 * MINUTE);
    await links.sweep();
    // Expired and deleted links still count: the limit is on links made by the task, not on open
    // ones.
    expect([readPendingLinks(links.engine), await refusal(create())]).toEqual([
      [],
      expect.stringContaining('Höchstens 20'),
    ]);
  });
});

test('a failed deletion is repeated later, or at once on request', async () => {
  const { links, bucket, switchOn, create, pass } = await linksScene();
  await switchOn();
  await create();
  pass(15 * MINUTE);
  bucket.refuse.DELETE = [500, 'InternalError'];
  await links.sweep();
  bucket.refuse = {};
  // The bucket works again, but the first failure set `nextTry` one minute ahead and the clock
  // stands still, so this sweep skips the object. `purge` ignores `nextTry`.
  await links.sweep();
  expect(links.status()).toMatchObject({
    ...{ active: 1, deleteErrors: 1 },
    lastDeleteError: 'Der Speicher meldet InternalError (HTTP 500).',
  });
  expect(await links.purge()).toMatchObject({ active: 0, deleteErrors: 0 });
  // The sixth wait is 2^5 = 32 minutes. The seventh would be 64 and is cut to 60.
  expect([1, 2, 6, 7, 60].map((attempts) => backoff(attempts) / MINUTE)).toEqual([1, 2, 32, 60, 60]);
});

test('a withdrawn link whose deletion failed is deleted before it expires', async () => {
  const { links, bucket, switchOn, create, pass } = await linksScene();
  await switchOn();
  await create();
  bucket.refuse.DELETE = [503, 'SlowDown'];
  await links.setEnabled(false);
  bucket.refuse = {};
  // One minute is the wait after the first failure, so `nextTry` is reached while `expires` still
  // lies ahead.
  pass(MINUTE);
  await links.sweep();
  expect([bucket.objects.size, readPendingLinks(links.engine)]).toEqual([0, []]);
});

test('a text with thousands of unknown signatures is searched quickly while many links are open', async () => {
  const { store, switchOn, create } = await linksScene();
  await switchOn();
  // Each link gets its own task, because one task may make only 20.
  for (let made = 0; made < 100; made++) await create(`tsk_${made}`);
  const signatures = Array.from({ length: 20_000 }, (_, index) => index.toString(16).padStart(64, '0'));
  const text = signatures.map((signature) => `X-Amz-Signature=${signature}`).join(' ');
  // Measure processor time, because other tests run at the same time.
  const before = process.cpuUsage();
  expect(store.redactSignature(text)).toBe(text);
  // `cpuUsage` counts microseconds, so the limit is one second of processor time.
  expect(process.cpuUsage(before).user / 1000).toBeLessThan(1000);
});

test('object and download get safe names', () => {
  // Leading dots and dashes are dropped, a name with nothing left becomes `datei`, and a long one
  // is cut to 100 characters with its ending kept: 96 + 4.
  expect(['..-a b.png', 'ü', `${'a'.repeat(200)}.pdf`].map(objectName)).toEqual([
    'a-b.png',
    'datei',
    `${'a'.repeat(96)}.pdf`,
  ]);
  // The plain name has one underscore for each umlaut, quote and backslash, so nothing can end the
  // quoted text early. `filename*` carries the real name.
  expect(disposition('Grüße "1"\\.png')).toBe(
    `inline; filename="Gr__e _1__.png"; filename*=UTF-8''Gr%C3%BC%C3%9Fe%20%221%22%5C.png`,
  );
});
