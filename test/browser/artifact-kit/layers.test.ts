/*
 * Checks whatever opens above the page: menus, context menus, tooltips, hover cards and dialogs,
 * and markup that is added later. The tests cover where a layer appears, what opens and closes it,
 * and where the focus goes afterwards. Most timing is handled by polling, but hover delays run on
 * a stopped clock that the test moves on itself, and the long press uses real waits. Steps within
 * a test build on each other, since the pointer, the focus and the open layers carry over.
 */
import { expect, test } from 'vitest';
import { focusOn, openKitPage, stopClock } from './page.ts';

const menu = (id: string, items: string[], attributes = '') =>
  `<div class="menu" id="${id}" popover ${attributes}>${items.map((item) => `<button class="menu-item">${item}</button>`).join('')}</div>`;

test('a menu near the bottom of a scrolling box opens upwards and follows its trigger', async () => {
  // The box starts about 280 pixels down and its spacer takes 420, so the trigger sits near 700 in
  // a window 780 high. Three items do not fit below it.
  const page = await openKitPage(
    `<div id="box" style="height:500px;overflow:auto;margin-top:280px"><div style="height:420px"></div>
     <button popovertarget="m">Aktionen</button><div style="height:900px"></div></div>${menu('m', ['Eins', 'Zwei', 'Drei'])}`,
    { viewport: { width: 800, height: 780 } },
  );
  const trigger = page.getByRole('button', { name: 'Aktionen' });
  const layer = page.locator('#m');
  const gap = async () => {
    const [button, box] = [await trigger.boundingBox(), await layer.boundingBox()];
    // The distance from the lower edge of the menu to the upper edge of the trigger. It would be
    // negative if the menu lay below.
    return Math.round(button!.y - box!.y - box!.height);
  };
  await trigger.click();
  await focusOn(page, '.menu-item:first-child');
  expect(await layer.getAttribute('data-placed')).toBe('top');
  await expect.poll(gap).toBe(4);
  // Scrolls the box and not the page. Scroll events of an element do not bubble to the window, so
  // the menu has to notice this case too.
  await page.locator('#box').evaluate((box) => box.scrollBy(0, 40));
  await expect.poll(gap).toBe(4);

  // From the first item, ArrowUp goes round to the last.
  await page.keyboard.press('ArrowUp');
  await focusOn(page, '.menu-item:last-child');
  await page.keyboard.press('Escape');
  await focusOn(page, '[popovertarget]');
  await expect.poll(() => trigger.getAttribute('aria-expanded')).toBe('false');
});

test('the menus of a bar take each other’s place, and the focus returns to the last one’s trigger', async () => {
  const page = await openKitPage(
    `<div class="menubar"><button class="menubar-trigger" popovertarget="a">Datei</button>
     <button class="menubar-trigger" popovertarget="b">Bearbeiten</button></div>${menu('a', ['Neu'])}${menu('b', ['Zurück'])}`,
  );
  // While no menu of the bar is open, pointing at a trigger must not open one.
  await page.locator('[popovertarget="b"]').hover();
  expect(await page.locator('.menu:popover-open').count()).toBe(0);
  await page.locator('[popovertarget="a"]').click();
  // Now that one is open, pointing is enough to switch, and the focus moves into the new menu.
  await page.locator('[popovertarget="b"]').hover();
  await focusOn(page, '#b .menu-item');
  // Bearbeiten is the last entry, so ArrowRight goes round to Datei. Escape must then return to
  // the trigger of that menu, although the pointer still rests on the other.
  await page.keyboard.press('ArrowRight');
  await focusOn(page, '#a .menu-item');
  await page.keyboard.press('Escape');
  await focusOn(page, '[popovertarget="a"]');
});

test('check and radio items keep their state, and only a check item leaves its menu open', async () => {
  const radio = (name: string) => `<button class="menu-item" role="menuitemradio">${name}</button>`;
  // A and B share a group, while C stands directly in the menu and so must not be affected by
  // them.
  const page = await openKitPage(
    `<button popovertarget="m">Ansicht</button><div class="menu" id="m" popover>
     <button class="menu-item" role="menuitemcheckbox">Raster</button><div role="group">${radio('A')}${radio('B')}</div>${radio('C')}</div>`,
  );
  const state = (name: string) => page.getByText(name, { exact: true }).getAttribute('aria-checked');
  // Matches only while the menu is open, so a count of 1 means open and the state detached means
  // closed.
  const layer = page.locator('#m:popover-open');
  await page.getByRole('button', { name: 'Ansicht' }).click();
  await page.getByRole('menuitemcheckbox').click();
  expect(await state('Raster')).toBe('true');
  expect(await layer.count()).toBe(1);
  // The order matters: C is chosen first, so that A or B could wrongly clear it, and B comes after
  // A to take its place. Each choice closes the menu, which is opened again for the next.
  for (const name of ['C', 'A', 'B']) {
    await page.getByRole('menuitemradio', { name }).click();
    await layer.waitFor({ state: 'detached' });
    await page.getByRole('button', { name: 'Ansicht' }).click();
  }
  expect(await Promise.all(['A', 'B', 'C'].map(state))).toEqual(['false', 'true', 'true']);
});

test('the context menu opens at the pointer, and stays open after a long press', async () => {
  const page = await openKitPage(
    `<div data-context-menu="m" style="height:300px">Fläche</div>${menu('m', ['Kopieren', 'Einfügen'])}`,
    { hasTouch: true, viewport: { width: 400, height: 700 } },
  );
  const layer = page.locator('#m');
  await page.mouse.click(100, 100, { button: 'right' });
  await focusOn(page, '.menu-item:first-child');
  // The menu starts at the pointer's x and 2 pixels below its y.
  await expect.poll(() => layer.boundingBox()).toMatchObject({ x: 100, y: 102 });
  await page.keyboard.press('Escape');
  await layer.waitFor({ state: 'hidden' });

  // Headless Chromium recognises no long press, so dispatch the event that phones send.
  const session = await page.context().newCDPSession(page);
  const press = { x: 60, y: 200, duration: 1500, gestureSourceType: 'touch' } as const;
  // Not awaited yet: the finger stays down for 1500 milliseconds, and the contextmenu event has to
  // arrive during that time.
  const released = session.send('Input.synthesizeTapGesture', press);
  await page.waitForTimeout(700);
  await page.locator('[data-context-menu]').dispatchEvent('contextmenu', { clientX: 60, clientY: 200 });
  await page.waitForTimeout(100);
  // About 800 milliseconds into the press the menu must still be closed. Opened under the finger,
  // it could be closed again by the release.
  expect(await layer.isVisible()).toBe(false);
  await released;
  await focusOn(page, '.menu-item:first-child');
  // Leaves time for events that follow the release, which must not close the menu.
  await page.waitForTimeout(200);
  expect(await layer.isVisible()).toBe(true);
});

test('hover cards and tooltips open late, follow the pointer and keep the description of their owner', async () => {
  const page = await openKitPage(
    `<p id="own">Eigene</p><button data-tooltip="Fett" aria-describedby="own">F</button><button data-tooltip="Kursiv">K</button>
     <br><br><a href="#a" data-hovercard="a">Anna</a> <a href="#b" data-hovercard="b">Ben</a>
     <div class="hovercard" id="a" popover="manual">Karte A</div><div class="hovercard" id="b" popover="manual">Karte B</div>`,
  );
  // From here on time passes in the page only through runFor, so the delays can be checked to
  // within a few milliseconds.
  await stopClock(page);
  const tooltip = page.locator('.tooltip');
  const [bold, italic] = [page.getByText('F', { exact: true }), page.getByText('K', { exact: true })];
  await bold.hover();
  // Still closed after 490 milliseconds and open after 510, so the delay lies between the two.
  await page.clock.runFor(490);
  expect(await tooltip.count()).toBe(0);
  await page.clock.runFor(20);
  expect(await tooltip.textContent()).toBe('Fett');
  // The tooltip's id is added to the description the button already had, and only that id is taken
  // away again later.
  expect(await bold.getAttribute('aria-describedby')).toBe('own tessel-tooltip');
  await italic.hover();
  // With one tooltip already showing, the next appears without the long delay.
  await page.clock.runFor(1);
  expect(await tooltip.textContent()).toBe('Kursiv');
  expect(await bold.getAttribute('aria-describedby')).toBe('own');

  // These popovers are manual, so the browser neither closes one when another opens nor on a click
  // elsewhere. The kit's script has to see to it that one card is open at a time.
  const open = () => page.locator('.hovercard:popover-open').allTextContents();
  await page.getByText('Anna').hover();
  await page.clock.runFor(300);
  expect(await open()).toEqual(['Karte A']);
  // The next card replaces the one that was about to close.
  await page.getByText('Ben').hover();
  await page.clock.runFor(300);
  expect(await open()).toEqual(['Karte B']);
  // Moving from the link onto its card must keep the card open, even well past the closing delay.
  await page.locator('#b').hover();
  await page.clock.runFor(500);
  expect(await open()).toEqual(['Karte B']);
  await page.mouse.move(700, 700);
  await page.clock.runFor(200);
  expect(await open()).toEqual([]);
});

test('a dialog closes on its backdrop, but not when a selection is dragged out of it', async () => {
  const page = await openKitPage(
    `<button data-open="d">Teilen</button><dialog class="dialog" id="d"><input value="Entwurf"><button data-close="ok">Gut</button></dialog>
     <button data-open="firm">Löschen</button><dialog class="dialog" id="firm" role="alertdialog" data-dismissible="false"><button data-close>Nein</button></dialog>
     <details><summary>Mehr</summary>Text</details>`,
  );
  const dialog = page.locator('#d');
  await page.getByText('Teilen').click();
  // Read once and without a poll, so the dialog must be visible as soon as it opens and not only
  // after a transition.
  expect(await dialog.evaluate((element) => getComputedStyle(element).visibility)).toBe('visible');
  const field = (await page.locator('input').boundingBox())!;
  // Pressed in the field and released on the backdrop, the mouse causes a click on their common
  // ancestor, which is the dialog itself. That looks like a click on the backdrop, so the place of
  // the press has to count as well.
  await page.mouse.move(field.x + 40, field.y + 10);
  await page.mouse.down();
  await page.mouse.move(5, 5);
  await page.mouse.up();
  expect(await dialog.isVisible()).toBe(true);
  await page.mouse.click(5, 5);
  expect(await dialog.isVisible()).toBe(false);
  await page.getByText('Teilen').click();
  await page.getByText('Gut').click();
  // The value of data-close becomes the return value of the dialog.
  expect(await dialog.evaluate((element: HTMLDialogElement) => element.returnValue)).toBe('ok');
  await focusOn(page, '[data-open="d"]');

  await page.getByText('Löschen').click();
  await page.mouse.click(5, 5);
  // Chromium does not let a page refuse Escape without limit when no other user action comes
  // between, so one press would not prove that the dialog holds.
  for (let press = 0; press < 4; press++) await page.keyboard.press('Escape');
  expect(await page.locator('#firm').isVisible()).toBe(true);
  await page.getByText('Nein').click();
  expect(await page.locator('#firm').isVisible()).toBe(false);
});

test('markup inserted after the load works: a menu at once, a chart after init', async () => {
  const page = await openKitPage(
    `<div id="late"></div><template><button popovertarget="m">Aktionen</button>${menu('m', ['Eins', 'Zwei'])}
     <div class="chart" data-chart='{"labels":["A"],"series":[{"name":"S","data":[1]}]}'></div></template>`,
  );
  await page.evaluate(() => {
    // The content of a template is inert and not found by queries on the document, so the kit
    // cannot have set it up at load.
    document.querySelector('#late')!.append(document.querySelector('template')!.content);
  });
  await page.getByRole('button', { name: 'Aktionen' }).press('Enter');
  await focusOn(page, '.menu-item:first-child');
  expect(await page.locator('#m').getAttribute('data-placed')).toBe('bottom');
  // A menu reacts to its trigger, but a chart has to be drawn, and nothing has asked for that yet.
  expect(await page.locator('.chart svg').count()).toBe(0);
  await page.evaluate('tessel.init(document.querySelector("#late"))');
  expect(await page.locator('.chart svg').count()).toBe(1);
});
