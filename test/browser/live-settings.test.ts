/*
 * Changes the owner's name and switches the budget off through the API while a page is open, and
 * waits until both show there without a reload.
 */
import { test } from 'vitest';
import { openPage, startWithPage } from './support/page.ts';

test('what is set elsewhere shows on an open page', async () => {
  const daemon = await startWithPage();
  const page = await openPage(daemon.url);
  await page.getByText('0 % der Kostengrenze').waitFor();
  await daemon.api('PUT', '/api/owner', { name: 'Olga' });
  await daemon.api('PUT', '/api/budget-settings', { enabled: false });
  await page.getByText('Olga').first().waitFor();
  await page.getByText('0,00 € diesen Monat', { exact: true }).waitFor();
});
