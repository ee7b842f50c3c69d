import { afterAll, expect, test } from 'vitest';
import { newComputer } from './computer.ts';
import { stopBrowser } from './platform.ts';

afterAll(stopBrowser);

test('a newcomer walks to this machine by keyboard, and an agent answers; the next start opens it again', async () => {
  const computer = await newComputer();
  const app = await computer.openApp({ name: 'darwin' });
  const page = await app.page();
  await page.getByRole('heading', { name: 'Willkommen bei Norvd' }).waitFor();
  await page.keyboard.press('Enter');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Norvd hier starten' }).waitFor();
  await page.keyboard.press('Enter');
  await page.getByText('Norvd startet beim Öffnen auf diesem Mac').waitFor();
  await page.keyboard.press('Enter');

  await page.getByText('Hallo, ich bin dein CEO.').waitFor();
  expect(page.url()).toContain(computer.url);
  await page.locator('textarea').fill('Guten Morgen');
  await page.locator('textarea').press('Enter');
  await page.getByText('Verstanden: „Guten Morgen“').waitFor();
  await app.quit();

  const again = await computer.openApp({ name: 'darwin' });
  await (await again.page()).getByText('Guten Morgen').first().waitFor();
});
