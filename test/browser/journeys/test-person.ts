import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect } from 'vitest';
import type { PageSetup } from './page-setups.ts';
import { screenFaults } from './screen-faults.ts';

/** The largest number of key presses to reach a control. With more, nobody would call it reachable. */
const MAX_KEY_PRESSES = 120;

/** A person who uses a page only with the mouse, only with the keyboard or only by touch, as their page setup says. */
export class TestPerson {
  readonly page: Page;
  readonly setup: PageSetup;
  readonly #pictureName: (screen: string) => string;

  constructor(page: Page, setup: PageSetup, pictureName: (screen: string) => string) {
    this.page = page;
    this.setup = setup;
    this.#pictureName = pictureName;
  }

  /** Clicks or taps a control, or moves to it with Tab and the arrow keys and presses it. */
  async press(control: Locator): Promise<void> {
    if (this.setup.inputDevice === 'mouse') return control.click();
    if (this.setup.inputDevice === 'touch') return control.tap();
    await this.#reach(control);
    const ticks = await control.evaluate((element) =>
      element.matches('[role=checkbox], [role=radio], [type=checkbox], [type=radio]'),
    );
    await this.page.keyboard.press(ticks ? 'Space' : 'Enter');
  }

  /** Replaces the text of a field. */
  async write(field: Locator, text: string): Promise<void> {
    await (this.setup.inputDevice === 'keyboard' ? this.#reach(field) : this.press(field));
    await this.page.keyboard.press('ControlOrMeta+A');
    await this.page.keyboard.insertText(text);
  }

  /** Writes a message into the last composer of the screen and sends it. */
  async sendMessage(text: string): Promise<void> {
    await this.write(this.page.locator('main textarea').last(), text);
    if (this.setup.inputDevice === 'keyboard') await this.page.keyboard.press('Enter');
    else await this.press(this.page.getByRole('button', { name: 'Senden', exact: true }).last());
  }

  /**
   * Checks the present screen once it has come to rest: no text is cut off, there is no serious accessibility
   * finding, and no raw or English text except those in `allowed`. With `ROAD_PICTURES`, it saves a screenshot in that
   * folder.
   */
  async check(screen: string, allowed: RegExp[] = []): Promise<void> {
    const folder = process.env.ROAD_PICTURES;
    if (folder) {
      const path = join(folder, `${this.#pictureName(screen)}.png`);
      await this.page.screenshot({ path, animations: 'disabled' });
    }
    await expect.poll(() => screenFaults(this.page, allowed), { message: screen }).toEqual([]);
  }

  async #reach(control: Locator): Promise<void> {
    await control.waitFor();
    await expect.poll(() => control.isEnabled()).toBe(true);
    for (let keys = 0; keys < MAX_KEY_PRESSES; keys++) {
      const key = await control.evaluate(keyTowards);
      if (key === null) return;
      await this.page.keyboard.press(key);
      // Wait a moment, because menus move the focus in a timer. Otherwise one key too many would be pressed.
      await this.page.evaluate(() => new Promise((resolve) => setTimeout(resolve)));
    }
    throw new Error(`The keyboard doesn't reach ${control}`);
  }
}

/** Runs in the page. Returns the next key to press to reach a control, or null when the control has the focus. */
function keyTowards(control: Element): string | null {
  const focused = document.activeElement ?? document.body;
  if (focused === control) return null;
  // The focus stays in the field while the arrows go through its list.
  if (control.role === 'option' && focused.matches('input, textarea')) {
    return control.ariaSelected === 'true' ? null : 'ArrowDown';
  }
  const before = focused.compareDocumentPosition(control) & Node.DOCUMENT_POSITION_PRECEDING;
  if (control.closest('[role=menu], [role=listbox]')?.contains(focused)) {
    return before ? 'ArrowUp' : 'ArrowDown';
  }
  const row = control.closest('[role=radiogroup], [role=tablist], [role=toolbar], [role=group]');
  if (row?.contains(focused) && control.getAttribute('tabindex') === '-1') {
    return before ? 'ArrowLeft' : 'ArrowRight';
  }
  return before ? 'Shift+Tab' : 'Tab';
}
