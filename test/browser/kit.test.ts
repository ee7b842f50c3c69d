/*
 * Drives a gallery of interface components in a real browser and checks what depends on layout,
 * focus and painting: keyboard reach, the order in which layers close, scroll positions, links and
 * reduced motion. Each test opens its own page with `openGallery` and finds most controls by role
 * and visible name. Small helpers read one value back, and a test either polls that value until it
 * fits or compares it with an earlier reading. Where nothing can be polled, `drawn` has to stand
 * between an action and its measurement, or the old layout is measured.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openGallery, SIZES } from './support/page.ts';

/** Returns the name of the focused element. */
function focused(page: Page): Promise<string | undefined> {
  // A label wins over the text. Text is joined without spaces, so an entry `Umbenennen` with the
  // key hint `F2` reads as `UmbenennenF2`.
  return page.evaluate(() => {
    const element = document.activeElement;
    return element?.getAttribute('aria-label') ?? element?.textContent?.trim();
  });
}

test('the keyboard reaches every control, and the focus is always seen', async () => {
  const page = await openGallery('buttons,fields,choices,navigation', { reducedMotion: 'reduce' });
  // Wait for the last of the requested sections, because controls that appear after the count
  // would be neither marked nor counted.
  await page.locator('#navigation h2').first().waitFor();
  const count = await page.evaluate(() => {
    const controls = document.querySelectorAll<HTMLElement>('#sections :is(button, a, input, textarea)');
    // Tab stops only once in a group of radio buttons, and the arrows reach the others.
    const stops = [...controls].filter(
      (control) => control.tabIndex >= 0 && control.offsetParent && !control.matches(':disabled'),
    );
    // The mark starts as `never` and becomes `seen` or `unseen` when the control gets the focus.
    // Both bad states are collected at the end, so a control that Tab skips fails just like one
    // without a visible ring.
    for (const stop of stops) stop.dataset.focus = 'never';
    addEventListener('focusin', ({ target }) => {
      const control = target as HTMLElement;
      if (!control.dataset.focus) return;
      const ring = [getComputedStyle(control), getComputedStyle(control, '::after')];
      // The input of a code field is invisible. Its slots show the focus.
      const seen = ring.some(
        ({ outlineStyle, boxShadow }) => outlineStyle !== 'none' || boxShadow !== 'none',
      );
      control.dataset.focus = seen || control.closest('.ui-code') ? 'seen' : 'unseen';
    });
    return stops.length;
  });
  // The count covers `#sections` alone, so 40 spare presses make up for tab stops elsewhere on the
  // page. With 60 stops, Tab is pressed 100 times.
  for (let step = 0; step < count + 40; step++) await page.keyboard.press('Tab');
  const missed = page.locator(':is([data-focus="never"], [data-focus="unseen"])');
  expect(
    await missed.evaluateAll((controls) => controls.map(({ outerHTML }) => outerHTML.slice(0, 200))),
  ).toEqual([]);
});

test('Escape closes only the top layer, and the focus returns to where it came from', async () => {
  const page = await openGallery('layers');
  // Waits for the focus and then for two frames, so that the next key meets a layer that has
  // finished reacting to this one.
  const press = async (key: string, next: string) => {
    await page.keyboard.press(key);
    await expect.poll(() => focused(page)).toBe(next);
    await drawn(page);
  };
  await page.getByRole('button', { name: 'Projekt umbenennen' }).focus();
  await page.keyboard.press('Enter');
  const dialog = page.getByRole('dialog', { name: 'Projekt umbenennen' });
  await dialog.getByRole('combobox').focus();
  await press('Enter', 'Sonnet');
  // The option and the closed box both read `Sonnet`, so the focus can't tell whether the list is
  // gone. Hence the separate wait for the listbox below.
  await press('Escape', 'Sonnet');
  await page.getByRole('listbox').waitFor({ state: 'detached' });
  expect(await dialog.isVisible()).toBe(true);
  await press('Escape', 'Projekt umbenennen');

  await page.getByRole('button', { name: 'Menü für Website-Relaunch' }).focus();
  await press('Enter', 'UmbenennenF2');
  await press('ArrowDown', 'Abteilung');
  await press('ArrowRight', 'Erben (Büro)');
  await press('Escape', 'Abteilung');
  // The submenu takes Escape until it has been removed.
  await expect.poll(() => page.locator('[role="menu"]').count()).toBe(1);
  await press('Escape', 'Menü für Website-Relaunch');
  expect(await page.getByRole('menu').count()).toBe(0);

  // A menu entry opens a confirmation, and the menu closes.
  await press('Enter', 'UmbenennenF2');
  await press('End', 'Archivieren');
  await press('Enter', 'Abbrechen');
  // The entry that opened the confirmation went away with its menu, so the focus has to go back to
  // the button of the menu.
  await press('Escape', 'Menü für Website-Relaunch');
});

test('Escape empties a search first, then closes the dialog around it', async () => {
  const page = await openGallery('layers');
  await page.getByRole('button', { name: 'Langer Dialog' }).click();
  const search = page.getByRole('textbox', { name: 'Änderungen suchen' });
  await search.fill('Knöpfe');
  await page.keyboard.press('Escape');
  await expect.poll(() => search.inputValue()).toBe('');
  await drawn(page);
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
});

test('a toast can be closed while a dialog is open, which stays', async () => {
  const page = await openGallery('layers');
  await page.getByRole('button', { name: 'Projekt umbenennen' }).click();
  await page.getByRole('button', { name: 'Prüfen' }).click();
  const toast = page.getByText('Der Name ist vergeben.');
  await toast.hover();
  // Look for the button inside the toast's own list item, so that a button of the same name in the
  // dialog can't be hit instead.
  await page.getByRole('listitem').filter({ has: toast }).getByRole('button', { name: 'Schließen' }).click();
  await toast.waitFor({ state: 'detached' });
  expect(await page.getByRole('dialog').count()).toBe(1);
});

test('the command menu finds by search text alone, also two entries of one name', async () => {
  const page = await openGallery('layers');
  await page.getByRole('button', { name: 'Suchen ⌘K' }).click();
  const options = page.getByRole('option');
  await page.keyboard.type('ida');
  await expect.poll(() => options.allInnerTexts()).toHaveLength(2);
  // Select the old text, so that the next typing replaces `ida` instead of extending it.
  await page.keyboard.press('ControlOrMeta+a');
  // Type a text that all chat ids contain, because the search must not find ids.
  await page.keyboard.type('chat_');
  await page.getByText('Nichts gefunden.').waitFor();
  await page.keyboard.press('Escape');
  await expect.poll(() => focused(page)).toBe('Suchen ⌘K');
});

test('a plain click on a link of the page switches the screen, with Control it opens a tab', async () => {
  const page = await openGallery('words');
  const address = page.url();
  const link = page.getByRole('link', { name: '@Recherche-Agent für Hosting' });
  await link.click();
  expect(page.url()).toBe(`${address}#/agents/agt_1`);

  for (const [name, modifiers] of [
    ['@Recherche-Agent für Hosting', ['ControlOrMeta']],
    ['Auszug', []],
  ] as const) {
    // Start waiting before the click, or a tab that opens quickly would be missed. `Auszug` opens
    // one without a modifier key.
    const [tab] = await Promise.all([
      page.context().waitForEvent('page'),
      page.getByRole('link', { name }).click({ modifiers: [...modifiers] }),
    ]);
    await tab.close();
  }
  expect(page.url()).toBe(`${address}#/agents/agt_1`);
});

test('with reduced motion nothing moves but a spinner', async () => {
  const page = await openGallery('', { reducedMotion: 'reduce' });
  await page.getByRole('button', { name: 'Projekt umbenennen' }).click();
  const moving = await page.evaluate(() =>
    document.getAnimations().map(({ effect }) => (effect as KeyframeEffect).target?.className),
  );
  // Sets drop repeated class names. The comparison works both ways: another moving element fails,
  // and so does a spinner that stands still.
  expect(new Set(moving)).toEqual(new Set(['ui-spinner', 'ui-spinner ui-button-spinner']));
});

/** Resolves when all changes have been painted. */
function drawn(page: Page): Promise<unknown> {
  // The first callback still runs before its frame is painted. When the second one runs, that
  // frame is done.
  return page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));
}

/** Returns the position of a message in the visible part of the list. */
function placeOf(page: Page, id: string): Promise<number> {
  return page.evaluate((id) => {
    const view = document.querySelector('.ui-scroller-view');
    const row = document.getElementById(id);
    // Both positions are relative to the window, so the difference is 0 for a row at the upper
    // edge of the list and negative for one scrolled past it. A missing row counts as 0 instead of
    // failing, so wait for the row first.
    return (row?.getBoundingClientRect().top ?? 0) - (view?.getBoundingClientRect().top ?? 0);
  }, id);
}

/** Returns the distance of the list from its end. */
function toEnd(page: Page): Promise<number> {
  return page.evaluate(() => {
    const { scrollHeight, scrollTop, clientHeight } = document.querySelector('.ui-scroller-view') as Element;
    // Scroll positions can be fractions: 5000 − 4399.6 − 600 leaves 0.4, which still counts as the
    // end.
    return Math.round(scrollHeight - scrollTop - clientHeight);
  });
}

test('a message in view stays in place when messages are added above or below it', async () => {
  const page = await openGallery('messages', { viewport: SIZES.tablet });
  const view = page.locator('.ui-scroller-view');
  await page.locator('#m-29').waitFor();
  await expect.poll(() => toEnd(page)).toBe(0);

  // Try it in the middle, and at the very top, where browsers have no scroll anchoring.
  for (const [top, id, older] of [
    [700, 'm-8', 'm--100'],
    [0, 'm--100', 'm--200'],
  ] as const) {
    // The order of the rounds matters: `m--100`, which the second one measures, is loaded by the
    // first.
    await view.evaluate((element, to) => element.scrollTo({ top: to }), top);
    await drawn(page);
    const before = await placeOf(page, id);
    await page.getByRole('button', { name: '100 ältere' }).click();
    // Wait for `attached` and not for visibility, as the new rows are above the visible part.
    await page.locator(`#${older}`).waitFor({ state: 'attached' });
    await drawn(page);
    expect(Math.abs((await placeOf(page, id)) - before)).toBeLessThan(1);

    await page.getByRole('button', { name: 'Antwort wächst' }).click();
    await page.getByRole('button', { name: 'Eine neue' }).click();
    await drawn(page);
    expect(Math.abs((await placeOf(page, id)) - before)).toBeLessThan(1);
  }

  await page.getByRole('button', { name: 'Zum Ende springen' }).click();
  await expect.poll(() => toEnd(page)).toBe(0);
});

test('at its end, the list follows new text, but stays in place when the person unfolds a message', async () => {
  const page = await openGallery('messages');
  await page.locator('#m-29').waitFor();
  for (let click = 0; click < 3; click++) {
    await page.getByRole('button', { name: 'Antwort wächst' }).click();
    await expect.poll(() => toEnd(page)).toBe(0);
  }
  const fold = page.locator('#m-29').getByRole('button');
  const before = await placeOf(page, 'm-29');
  await fold.click();
  await page.locator('#m-29').getByText('Einzelheiten').waitFor();
  expect(Math.abs((await placeOf(page, 'm-29')) - before)).toBeLessThan(1);
  // Shows that the message really grew below the view. Without this, an unfolding that did nothing
  // would pass the check of the position.
  expect(await toEnd(page)).toBeGreaterThan(100);
  await fold.click();
  await expect.poll(() => toEnd(page)).toBe(0);
  await page.getByRole('button', { name: 'Eine neue' }).click();
  await page.locator('#m-30').waitFor();
  await expect.poll(() => toEnd(page)).toBe(0);
});

test('messages of others do not scroll the list, and the person’s own message scrolls it to the end', async () => {
  const page = await openGallery('messages');
  await page.locator('#m-29').waitFor();
  await page.locator('.ui-scroller-view').evaluate((view) => view.scrollTo({ top: 0 }));
  await drawn(page);
  // The first two messages that the button adds come from others, and the third is the person's
  // own.
  for (const foreign of ['#m-30', '#m-31']) {
    await page.getByRole('button', { name: 'Eine neue' }).click();
    await page.locator(foreign).waitFor({ state: 'attached' });
  }
  await drawn(page);
  expect(await toEnd(page)).toBeGreaterThan(1000);
  await page.getByRole('button', { name: 'Eine neue' }).click();
  await expect.poll(() => toEnd(page)).toBe(0);
});

test('folding the sidebar keeps the focus on the button that unfolds it, and is remembered', async () => {
  const page = await openGallery('colours');
  await page.getByRole('button', { name: 'Seitenleiste einklappen' }).focus();
  await page.keyboard.press('Enter');
  await expect.poll(() => focused(page)).toBe('Seitenleiste zeigen');
  expect((await page.context().cookies()).find(({ name }) => name === 'sidebar_state')?.value).toBe('false');
  // Press Enter without moving the focus: this works only if the focus really landed on the button
  // that unfolds.
  await page.keyboard.press('Enter');
  await expect.poll(() => focused(page)).toBe('Seitenleiste einklappen');
});
