/*
 * Runs the accessibility check on the component gallery, first on all of it and then on parts with
 * an open menu or list, where it also follows the keyboard focus.
 */
import { expect, test } from 'vitest';
import { accessibilityFaults } from './support/accessibility.ts';
import { openGallery } from './support/page.ts';

test('no control or card in the gallery has a serious accessibility finding', async () => {
  const page = await openGallery('', { reducedMotion: 'reduce' });
  await page.locator('#proposals [data-card]').first().waitFor();
  // One run over the whole gallery can take half a minute on a busy machine.
  await expect.poll(() => accessibilityFaults(page), { timeout: 200_000 }).toEqual([]);
});

test.each([
  ['menu', 'Menü für Website-Relaunch'],
  ['listbox', 'Modell'],
] as const)('an open %s keeps the focus and has no serious finding', async (role, name) => {
  const page = await openGallery('layers,choices', { reducedMotion: 'reduce' });
  await page.getByLabel(name).first().click();
  const layer = page.getByRole(role);
  await layer.waitFor();
  // Two steps forward and three back end one step before the starting point. The focus is checked
  // after each key, so leaving the layer for a moment fails too.
  for (const key of ['Tab', 'Tab', 'Shift+Tab', 'Shift+Tab', 'Shift+Tab']) {
    await page.keyboard.press(key);
    expect(await layer.evaluate((element) => element.contains(document.activeElement))).toBe(true);
  }
  expect(await accessibilityFaults(page)).toEqual([]);
});
