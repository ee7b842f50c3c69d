import type { Locator, Page } from 'playwright-core';

/** Opens a page of the settings and returns the dialog. */
export async function openSettings(page: Page, name: string): Promise<Locator> {
  const dialog = page.getByRole('dialog', { name: 'Einstellungen' });
  // A dialog that is fading out still counts as visible.
  await page.locator('.ui-layer[data-state=closed]').first().waitFor({ state: 'detached' });
  if (!(await dialog.isVisible())) {
    // Wait for the costs, which appear once the page is connected. Before that, the shortcut may not work.
    await page
      .getByText(/diesen Monat/)
      .first()
      .waitFor();
    await page.keyboard.press('Control+,');
  }
  const entry = dialog.getByRole('navigation').getByRole('button', { name, exact: true });
  await entry.click();
  await dialog.getByRole('heading', { name, exact: true }).first().waitFor();
  return dialog;
}
