import { expect, test } from 'vitest';
import { openGallery } from './page.ts';
import { accessibilityFaults } from './road/accessibility.ts';

test('no control or card in the gallery has a serious accessibility finding', async () => {
  const page = await openGallery('', { reducedMotion: 'reduce' });
  await page.locator('#proposals [data-card]').first().waitFor();
  // One run over the whole gallery can take half a minute on a busy machine.
  await expect.poll(() => accessibilityFaults(page), { timeout: 200_000 }).toEqual([]);
});
