/*
 * Drives components of the kit in a browser page, from the theme button and the code slots to
 * resizable panels, sidebar and carousel. The tests hand markup to openKitPage, act by mouse,
 * keyboard or dispatched event, and read the outcome from attributes, text and measured boxes.
 * Outcomes that may arrive a little after the action are polled. The last test works differently:
 * it takes the script's sections from loadKit and writes documents around chosen combinations of
 * them.
 */
import { expect, test } from 'vitest';
import { loadKit } from '../../../server/src/services/artifacts/kit/sections.ts';
import { focusOn, openKitPage, takeConsoleErrors } from './page.ts';

test('in the app’s sealed frame the theme changes, and copying selects the text and says how to go on', async () => {
  const page = await openKitPage(
    `<button data-theme-toggle>Dunkel</button><code id="c">npm test</code><button data-copy-target="c">Kopieren</button>`,
    { framed: true, colorScheme: 'light' },
  );
  const frame = page.frameLocator('iframe');
  const toggle = frame.getByText('Dunkel');
  // The frame starts in the light scheme, so one click must lead to dark, with the button reported
  // as pressed.
  await toggle.click();
  expect(await toggle.getAttribute('aria-pressed')).toBe('true');
  expect(await frame.locator('html').getAttribute('data-theme')).toBe('dark');
  // Set the attribute directly, as the app's bridge does.
  await frame.locator('html').evaluate((root) => root.setAttribute('data-theme', 'light'));
  // The button has to follow a change it did not make itself. That happens after the attribute is
  // set, hence the poll.
  await expect.poll(() => toggle.getAttribute('aria-pressed')).toBe('false');

  await frame.getByText('Kopieren').click();
  expect(await frame.locator('.toast-title').textContent()).toBe('Kopieren nicht erlaubt');
  expect(await frame.locator('.toast-description').textContent()).toContain('Strg+C');
  // Evaluated on an element inside the frame, so getSelection reads the frame's selection and not
  // that of the outer page. The selected text is what Strg+C would then copy.
  expect(await frame.locator('html').evaluate(() => String(getSelection()))).toBe('npm test');
  // The browser logs that it has refused the clipboard.
  expect(takeConsoleErrors()).toEqual([expect.stringContaining('Clipboard API has been blocked')]);
});

test('codes spread over their slots, and a broken pattern counts as digits', async () => {
  const slots = '<input class="otp-slot">'.repeat(6);
  // A lone bracket is not a valid regular expression. The first group must fall back to digits
  // instead of failing, and the second group shares the page with it.
  const page = await openKitPage(
    `<div class="otp" data-pattern="[">${slots}</div><div class="otp">${slots}</div>`,
  );
  const first = page.locator('.otp-slot').first();
  await first.evaluate((slot) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text', '12a345');
    // Pasting 12a345 into the first slot drops the letter and fills five slots with 12345, which
    // leaves the focus on the sixth.
    slot.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  });
  await focusOn(page, '[aria-label="Ziffer 6"]');
  const code = () => page.locator('.otp').first().getAttribute('data-value');
  expect(await code()).toBe('12345');
  // The x is refused without using up the slot, so the 7 still lands in the sixth.
  await page.keyboard.type('x7');
  expect(await code()).toBe('123457');
  // The first Backspace empties the sixth slot. The second finds it empty, steps back and removes
  // the 5, so 1234 remains and the fifth slot has the focus.
  await page.keyboard.press('Backspace');
  await page.keyboard.press('Backspace');
  await focusOn(page, '[aria-label="Ziffer 5"]');
  expect(await code()).toBe('1234');
});

test('panels keep their limits by pointer and keyboard, and a cancelled drag ends', async () => {
  const page = await openKitPage(
    `<div class="resizable" style="width:601px;border:0"><div class="resizable-panel">A</div><div class="resizable-handle"></div><div class="resizable-panel">B</div></div>`,
  );
  const handle = page.locator('.resizable-handle');
  // Rounded, because a measured box can have fractions of a pixel.
  const width = async () => Math.round((await page.locator('.resizable-panel').first().boundingBox())!.width);
  expect(await handle.getAttribute('aria-valuenow')).toBe('50');
  await handle.press('ArrowRight');
  // The expected widths are shares of 600 pixels, which is what the panels have if the handle
  // takes one of the 601. Half is 300, and one arrow press adds 24, or 4 percent, to make 324.
  expect(await width()).toBe(324);
  // Measured after the key press, since that has moved the handle.
  const box = (await handle.boundingBox())!;
  await page.mouse.move(box.x, box.y + 20);
  await page.mouse.down();
  await page.mouse.move(20, box.y + 20);
  // The pointer goes further left than the panel may shrink. It stops at 48 pixels, 8 percent of
  // 600.
  expect(await width()).toBe(48);
  // The mouse button is still down here, so the next move would resize the panel again if the
  // cancelled drag had not ended.
  await handle.dispatchEvent('pointercancel');
  await page.mouse.move(400, box.y + 20);
  expect(await width()).toBe(48);
  await page.mouse.up();
});

test('the sidebar is an overlay on a phone, and collapses to icons with tooltips on a desktop', async () => {
  const page = await openKitPage(
    `<div class="sidebar-layout"><nav class="sidebar"><button class="sidebar-menu-button"><i data-icon="info"></i><span>Start</span></button></nav>
     <main class="sidebar-inset"><button data-sidebar-toggle>Leiste</button><input></main></div>`,
    { viewport: { width: 700, height: 600 } },
  );
  const sidebar = page.locator('.sidebar');
  await page.getByText('Leiste').click();
  await expect.poll(() => sidebar.isVisible()).toBe(true);
  // A click beside the open overlay has to close it.
  await page.mouse.click(600, 400);
  await expect.poll(() => sidebar.isVisible()).toBe(false);
  await page.setViewportSize({ width: 1000, height: 600 });
  // Pressed inside a text field, the shortcut must leave the sidebar alone. The same keys on a
  // button collapse it.
  await page.locator('input').press('Control+b');
  expect(await page.locator('[data-collapsed]').count()).toBe(0);
  // Playwright distinguishes the case of a key, so this sends an upper-case B, and the shortcut
  // has to accept both.
  await page.getByText('Leiste').press('Control+B');
  expect(await page.locator('[data-collapsed]').count()).toBe(1);
  await page.locator('.sidebar-menu-button').hover();
  // Collapsed to icons, the entry shows its label as a tooltip. It does not appear at once, so the
  // text is polled.
  await expect.poll(() => page.locator('.tooltip').textContent()).toBe('Start');
});

test('a carousel in a closed tab works once it is shown', async () => {
  const items = ['A', 'B', 'C'].map((name) => `<div class="carousel-item">${name}</div>`).join('');
  // Inside a hidden element nothing has a size, so whatever the kit measures while loading is
  // zero. The buttons must work from sizes taken once the tab is visible.
  const page = await openKitPage(
    `<div id="tab" hidden><div class="carousel" style="width:400px"><div class="carousel-viewport">${items}</div>
     <button data-carousel-prev>Zurück</button><div class="carousel-dots"></div><button data-carousel-next>Weiter</button></div></div>`,
  );
  await page.locator('#tab').evaluate((tab) => tab.removeAttribute('hidden'));
  await page.getByRole('button', { name: 'Weiter' }).click();
  const current = () => page.locator('.carousel-dot[aria-current="true"]').getAttribute('aria-label');
  await expect.poll(current).toBe('Folie 2');
  await page.getByRole('button', { name: 'Folie 3' }).click();
  // Slide 3 is the last of three, so there is nothing left to go on to.
  await expect.poll(() => page.getByRole('button', { name: 'Weiter' }).isDisabled()).toBe(true);
});

test('each section of the script works without the others', async () => {
  const { sections } = loadKit().script;
  // The first and last sections enclose the others and belong to every combination. The order of
  // the parts between them is kept.
  const [core, tail] = [sections[0]!, sections.at(-1)!];
  const parts = sections.slice(1, -1);
  // Use one class of each section, so that each section has something to set up and to listen to.
  const page = await openKitPage('<p>Text</p>');
  const markup = `<div class="tabs calendar chart carousel command combobox data-table otp"><button class="toggle select-trigger combobox-trigger tabs-trigger"
    data-toast="Da" data-tooltip="Da" data-copy="x" popovertarget="m">Text</button><input class="slider" type="range"><table><tbody></tbody></table></div><div class="menu" id="m" popover></div>`;
  // Runs with no part, with each part alone, and with all of them together: n parts make n + 2
  // documents.
  for (const chosen of [[], ...parts.map((part) => [part]), parts]) {
    const script = [core, ...chosen, tail].map(({ body }) => body).join('\n');
    // The script is placed inline in the HTML. A closing script tag would end it early, and an
    // opening comment mark can change how the parser finds its end.
    expect(script).not.toMatch(/<\/script|<!--|\/\/ @/i);
    await page.setContent(
      `<!doctype html><html lang="de"><body>${markup}<script>${script}</script></body></html>`,
    );
    // This one button carries the classes and attributes of several sections, so the click reaches
    // many listeners at once, and the arrow key those for the keyboard.
    await page.locator('button').first().click();
    await page.keyboard.press('ArrowRight');
  }
});
