import type { Locator, Page } from 'playwright-core';

/** Opens the settings at a page and answers the dialog. */
export async function openSettings(page: Page, name: string): Promise<Locator> {
  const dialog = page.getByRole('dialog', { name: 'Einstellungen' });
  // A dialog that is fading out still counts as visible.
  await page.locator('.ui-layer[data-state=closed]').first().waitFor({ state: 'detached' });
  if (!(await dialog.isVisible())) {
    // The costs show once the page is connected. Only then does the shortcut surely work.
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
