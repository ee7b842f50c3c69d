/*
 * Checks keyboard use on one page that holds all the sample components. The first test marks the
 * controls Tab should reach and lets a focus listener in the page record what happened to them.
 * The second opens the layers one after another, checks each while it is open, and expects the
 * focus back on its trigger.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { focusOn, openKitPage } from './page.ts';
import { COMPONENTS, violations } from './samples.ts';

const openComponents = (): Promise<Page> =>
  openKitPage(`<main class="page"><h1>Bausteine</h1>${COMPONENTS}</main>`);

test('Tab reaches every control of the page, and the focus is always seen', async () => {
  const page = await openComponents();
  const count = await page.evaluate(() => {
    const controls = document.querySelectorAll<HTMLElement>(
      'a[href], button, input, select, textarea, summary, [tabindex]',
    );
    // Leaves out what Tab cannot reach: negative tab indexes, elements that are not rendered, and
    // disabled controls.
    const stops = [...controls].filter(
      (control) =>
        control.tabIndex >= 0 && control.getClientRects().length > 0 && !control.matches(':disabled'),
    );
    for (const stop of stops) stop.dataset.focus = 'never';
    // The listener stays in the page after evaluate returns and turns the mark from never into
    // seen or unseen during the key presses below.
    addEventListener('focusin', ({ target }) => {
      const control = target as HTMLElement;
      // The frame around a group of fields shows the focus of its field.
      const frames = [control, control.closest('.input-group') ?? control].map((element) =>
        getComputedStyle(element),
      );
      const isSeen = frames.some(({ outlineStyle }) => outlineStyle !== 'none');
      if (control.dataset.focus) control.dataset.focus = isSeen ? 'seen' : 'unseen';
    });
    return stops.length;
  });
  // With no controls found, the loop would not run and the test would pass for nothing.
  expect(count).toBeGreaterThan(80);
  for (let step = 0; step < count; step++) await page.keyboard.press('Tab');
  const missed = page.locator(':is([data-focus="never"], [data-focus="unseen"])');
  // The arrows reach the other buttons of a group of radio buttons.
  const names = await missed.evaluateAll((controls) =>
    controls
      .filter((control) => !control.matches('[type="radio"]'))
      .map((control) => control.outerHTML.slice(0, 120)),
  );
  expect(names).toEqual([]);
});

test('every layer opens by keyboard, is accessible while open, and returns the focus', async () => {
  const page = await openComponents();
  const triggers = await page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>('[popovertarget], [data-open]')].map((trigger, index) => {
      // Numbers the triggers, because several may open the same layer and the id alone would not
      // tell them apart.
      trigger.dataset.trigger = String(index);
      return [index, trigger.getAttribute('popovertarget') ?? trigger.dataset.open ?? ''] as const;
    }),
  );
  expect(triggers.length).toBeGreaterThan(12);
  // Collected over all layers, so that one run reports every fault with the id of its layer.
  const faults: string[] = [];
  for (const [index, id] of triggers) {
    const trigger = page.locator(`[data-trigger="${index}"]`);
    await trigger.press('Enter');
    await page.locator(`[id="${id}"]`).waitFor();
    faults.push(...(await violations(page)).map((fault) => `${id}: ${fault}`));
    await page.keyboard.press('Escape');
    // Waits until the layer is gone, so that it cannot cover the next trigger or count in the next
    // check.
    await page.locator(`[id="${id}"]`).waitFor({ state: 'hidden' });
    await focusOn(page, `[data-trigger="${index}"]`);
  }
  expect(faults).toEqual([]);
});
