/** The settings pages about public links and memory, and what a member sees of all pages. */

import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { MemoryEntry, MemoryStatus } from '@norv/shared/records/memory';
import { expect, onTestFinished, test } from 'vitest';
import { FROM_OUTSIDE, WITH_COMMAND_LINE } from '../daemon/start.ts';
import { startBucket } from '../fakes/services/bucket.ts';
import { FakeEmbeddings } from '../fakes/services/embeddings.ts';
import { blankPage, openPage, startWithPage } from './support/page.ts';
import { startRecordingProxy } from './support/recording-proxy.ts';
import { openSettings } from './support/settings.ts';

test('a bucket is entered, tested and switched on, and nothing that is typed gets lost', async () => {
  const bucket = await startBucket();
  onTestFinished(() => bucket.close());
  const daemon = await startWithPage();
  // The page talks to the daemon through this proxy, so that its responses can be searched for the
  // secret later.
  const proxy = await startRecordingProxy(daemon.url);
  const page = await openPage(proxy.url);
  const dialog = await openSettings(page, 'Öffentliche Links');
  const field = (name: string) => dialog.getByRole('textbox', { name, exact: true });
  const save = dialog.getByRole('button', { name: 'Speichern' });
  const { endpoint, prefix, accessKeyId, secret } = bucket.settings as Record<string, string>;

  await field('Endpoint').fill(endpoint ?? '');
  await field('Bucket').fill(String(bucket.settings.bucket));
  await field('Ordner-Präfix').fill(prefix ?? '');
  await field('Access-Key-ID').fill(accessKeyId ?? '');
  // This form is wrong in two ways: the secret is empty and 2,5 isn't a whole number. One click on
  // save must name both, and afterwards only these two fields are filled again, so the others have
  // to keep their text.
  await field('Gültigkeit in Minuten').fill('2,5');
  await dialog.getByRole('switch', { name: 'Pfad-Stil' }).click();
  await save.click();
  await dialog.getByText('Secret fehlt.').waitFor();
  await dialog.getByText('Gültigkeit: ganze Minuten von 1 bis 60.').waitFor();
  await field('Gültigkeit in Minuten').fill('20');
  await field('Secret').fill(secret ?? '');
  await save.click();
  await dialog.getByText('nicht getestet').waitFor();
  const onOff = dialog.getByRole('switch', { name: 'Öffentliche Links' });
  // Saved settings alone aren't enough: the switch stays locked until a test has succeeded.
  expect(await onOff.isDisabled()).toBe(true);
  await dialog.getByRole('button', { name: 'Testen' }).click();
  await page.getByText('Test erfolgreich').waitFor();
  await onOff.click();
  await dialog.getByText('an', { exact: true }).waitFor();
  // Covers the responses from loading through saving and testing: the secret goes to the daemon
  // but must not come back.
  expect(proxy.responses().join()).not.toContain(secret);

  // A change from another window is shown, but leaves the form alone in which the person is typing.
  await field('Ordner-Präfix').fill('neu/');
  // This goes straight to the daemon, past the page, as a change from another window would.
  await daemon.api('PUT', '/api/public-links', { bucket: 'anderer', prefix: 'fremd/' });
  await dialog.getByText(/anderer\/fremd\//).waitFor();
  // Bucket wasn't touched since the last save and still keeps 'eimer': the whole form is left
  // alone, not just the field being edited.
  expect([await field('Bucket').inputValue(), await field('Ordner-Präfix').inputValue()]).toEqual([
    'eimer',
    'neu/',
  ]);

  // Delay the answer of a poll that began before the change, so that it arrives after it.
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  let held = 0;
  await page.route(/\/api\/public-links$/, async (route) => {
    // Changes pass untouched, and so do the polls that come after one answer has been held.
    if (route.request().method() !== 'GET' || held > 0) return route.continue();
    const response = await route.fetch();
    // Counted only after the fetch, so a value of 1 means that the daemon's answer, still with
    // 'anderer' and 'fremd/', is already in hand.
    held += 1;
    await released;
    return route.fulfill({ response });
  });
  // Saving before this point would let the poll fetch the new state, and the late answer would no
  // longer be outdated.
  await expect.poll(() => held).toBe(1);
  await save.click();
  await dialog.getByText(/eimer\/neu\//).waitFor();
  // The wait is set up before the release, or the answer could arrive unnoticed.
  const answered = page.waitForResponse(/\/api\/public-links$/);
  release();
  await answered;
  // The outdated answer should have no visible effect, so there is nothing to wait for except some
  // time in which it could do harm.
  await page.waitForTimeout(300);
  expect(await field('Bucket').inputValue()).toBe('eimer');
  expect(await dialog.getByText(/eimer\/neu\//).isVisible()).toBe(true);
});

test('another embedding model is built and becomes active, and better weights are taken over', async () => {
  const embeddings = await new FakeEmbeddings().start();
  onTestFinished(() => embeddings.stop());
  const daemon = await startWithPage({ env: { ...WITH_COMMAND_LINE, NORV_OLLAMA_URL: embeddings.url } });
  // The facts are stored one after the other, so that their order matches the questions below.
  const facts: MemoryEntry[] = [];
  for (const text of ['Das Auto steht im Hof', 'Der Hund heißt Bello', 'Im Urlaub geht es nach Rom']) {
    facts.push((await daemon.api<MemoryEntry>('POST', '/api/memory/facts', { text })).body);
  }
  const folder = join(daemon.dataDir, 'memory');
  mkdirSync(folder, { recursive: true });
  // Each question replaces the main word of the fact with the same index: Wagen for Auto,
  // Vierbeiner for Hund, Ferien for Urlaub. Question 0 therefore expects the id of fact 0.
  const questions = ['Wo ist der Wagen?', 'Wie heißt der Vierbeiner?', 'Wohin geht es in den Ferien?'];
  writeFileSync(
    join(folder, 'goldset.json'),
    JSON.stringify(questions.map((question, index) => ({ question, expected: facts[index]?.id }))),
  );
  const status = async () => (await daemon.api<MemoryStatus>('GET', '/api/memory/status')).body;
  const active = async () => (await status()).models.find((model) => model.status === 'active')?.id;
  // A first model must be active before the change, otherwise there would be none to become the
  // old one.
  await expect.poll(active).toContain('qwen3');

  const page = await openPage(daemon.url);
  const dialog = await openSettings(page, 'Gedächtnis');
  let goOn = () => {};
  // Stalling the fake service before the click keeps the build unfinished long enough for its
  // percentage to be seen.
  embeddings.stalled = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  await dialog.getByRole('radio', { name: /EmbeddingGemma/ }).click();
  await dialog.getByText(/wird aufgebaut · \d+ %/).waitFor();
  // Cleared before the promise resolves, so that later work finds nothing to wait for.
  embeddings.stalled = null;
  goOn();
  await dialog.getByText('alt (7 Tage Rückweg)').waitFor();
  expect(await active()).toContain('embeddinggemma');

  await dialog.getByRole('button', { name: 'Messen' }).click();
  // Read before the takeover, as the last line compares against it.
  const before = (await status()).weights;
  await dialog.getByRole('button', { name: 'Übernehmen' }).last().click();
  const toast = await page.getByText(/^„.+“ übernommen$/).textContent();
  // Cuts the name out of the quotation marks: „Mix“ übernommen would give Mix, from index 1 up to
  // the closing mark at 4.
  const variant = toast?.slice(1, toast.indexOf('“')) ?? '';
  // Steps up to the parent of the name, so that 'aktiv' counts only next to this variant.
  await dialog.getByText(variant).locator('..').getByText('aktiv', { exact: true }).waitFor();
  expect((await status()).weights).not.toEqual(before);
});

test('a member sees the state of all settings, sends no request that is refused, and gets no field for a key', async () => {
  const daemon = await startWithPage();
  await daemon.api('POST', '/api/agents', { name: 'Ada', role: 'Hilft' });
  const invited = await daemon.api<{ code: { secret: string } }>('POST', '/api/users', { name: 'Mia' });
  const { token } = await daemon.pair(invited.body.code);
  // The token from pairing goes into the cookie given to the proxy, so the page acts as the member
  // Mia and not as the owner.
  const proxy = await startRecordingProxy(daemon.url, { ...FROM_OUTSIDE, cookie: `norv_device=${token}` });
  const page = await blankPage();
  const refused: string[] = [];
  // Listening starts before the page loads, so refusals during the first load count too.
  page.on('response', (response) => {
    if (response.status() === 403) refused.push(response.url());
  });
  await page.goto(proxy.url);
  const pages = [
    'Modelle & Anmeldung',
    'Sprachmemos',
    'Stimmen',
    'Gedächtnis',
    'Kosten',
    'Öffentliche Links',
  ];
  for (const name of pages) {
    const dialog = await openSettings(page, name);
    // Polled because the settings may still be loading. Each page has to mention the owner
    // somewhere.
    await expect.poll(() => dialog.getByText(/Besitzer/).count()).toBeGreaterThan(0);
    expect(await dialog.locator('input[type=password]').count()).toBe(0);
    const controls = dialog.locator('section').first().getByRole('button');
    // Runs from the last button to the first. If a click makes its button vanish, the lower
    // indexes still point to the same ones: after 2 come 1 and 0.
    for (let index = (await controls.count()) - 1; index >= 0; index--) {
      // Disabled buttons are skipped, since Playwright would wait for them to become enabled until
      // it times out.
      if (await controls.nth(index).isEnabled()) await controls.nth(index).click();
      // Some buttons open another screen, so open the settings again.
      await openSettings(page, name);
    }
    expect(await dialog.getByRole('switch').and(page.locator(':enabled')).count()).toBe(0);
  }
  // Comparing the list rather than its length makes a failure show the refused addresses.
  expect(refused).toEqual([]);
});
