/*
 * Follows the page's status line through the life of one daemon: it first shows a version number
 * and, once the process is killed, reports silence without a reload.
 */
import { expect, test } from 'vitest';
import { openPage, startWithPage } from './page.ts';

test('the page tells whether the daemon answers, and notices when it stops', async () => {
  const daemon = await startWithPage();
  const page = await openPage(daemon.url);
  const status = page.getByRole('status');
  await status.getByText(/norvd \d+\.\d+\.\d+ antwortet/).waitFor();

  await daemon.kill();
  await status.getByText('norvd antwortet nicht').waitFor();
  expect(await page.title()).toBe('Norvd');
});
