/*
 * Drives tabs, a command palette, a combobox, a list select and toggles with key presses and
 * clicks on pages built from small HTML strings. Each test opens its own page, acts as a user
 * would, and then reads back visible text, focus and hidden fields. Where events matter, a script
 * placed ahead of the markup collects their details in the page, and the test fetches that list
 * afterwards. The order of keys counts, because each step starts from the focus or the query that
 * the one before left behind.
 */
import { expect, test } from 'vitest';
import { focusOn, openKitPage } from './page.ts';

/** Records the detail of an event of the kit in `window.log`. */
const record = (type: string) =>
  `<script>window.log=[];document.addEventListener('${type}',(e)=>{const {item,...rest}=e.detail;window.log.push(rest)})</script>`;
/**
 * Passed to `page.evaluate`, so it runs in the page and may use nothing from this module's scope.
 */
const recorded = () => (window as unknown as { log: unknown[] }).log;

test('tabs activate with the arrows, skip disabled ones and leave nested tabs alone', async () => {
  // `inner` is repeated in each panel, so nested tabs with the same values exist twice on the
  // page. The disabled trigger comes last and has no panel.
  const tabs = (values: string[], inner = '') =>
    `<div class="tabs"><div class="tabs-list">${values.map((value) => `<button class="tabs-trigger" data-value="${value}">${value}</button>`).join('')}
     <button class="tabs-trigger" data-value="aus" disabled>aus</button></div>
     ${values.map((value) => `<div class="tabs-content" data-value="${value}">Feld ${value}${inner}</div>`).join('')}</div>`;
  const page = await openKitPage(record('tabs:change') + tabs(['Mein Konto', "b'c"], tabs(['x', 'y'])));
  // `:visible` also drops the inner panels of a hidden outer panel, so one outer and one inner
  // value remain.
  const visible = () =>
    page.locator('.tabs-content:visible').evaluateAll((panels) => panels.map((panel) => panel.dataset.value));
  expect(await visible()).toEqual(['Mein Konto', 'x']);
  await page.getByRole('tab', { name: 'Mein Konto' }).focus();
  // The last trigger is the disabled one, so End has to stop one before it.
  await page.keyboard.press('End');
  await focusOn(page, '[data-value="b\'c"]');
  expect(await visible()).toEqual(["b'c", 'x']);
  // From the last enabled trigger the arrow passes over the disabled one and wraps round to the
  // first.
  await page.keyboard.press('ArrowRight');
  await focusOn(page, '[data-value="Mein Konto"]');
  // Follows each `aria-controls` to its panel. An id that led nowhere, for instance because of the
  // space or the quote in a value, would show up as undefined.
  const ids = await page
    .locator('[aria-controls]')
    .evaluateAll((triggers) =>
      triggers.map(
        (trigger) => document.getElementById(trigger.getAttribute('aria-controls') ?? '')?.dataset.value,
      ),
    );
  expect(ids).toEqual(['Mein Konto', "b'c", 'x', 'y', 'x', 'y']);
  expect((await page.evaluate(recorded)).slice(-2)).toEqual([{ value: "b'c" }, { value: 'Mein Konto' }]);
});

test('a palette filters by name and keywords, and its choice closes the dialog', async () => {
  const page = await openKitPage(
    `${record('command:select')}<dialog class="command-dialog" data-hotkey="K"><div class="command"><input class="command-input">
     <div class="command-list"><div class="command-group"><button class="command-item" data-value="a">Kalender</button></div>
     <hr class="command-separator"><button class="command-item" data-value="b" data-keywords="lupe" data-toast="Gefunden">Suche</button>
     <button class="command-item" aria-disabled="true">Lupenrein</button></div><p class="command-empty">Nichts</p></div></dialog>`,
  );
  // The hotkey is Control+K, so the same keys with Alt added must leave the dialog closed.
  await page.keyboard.press('Control+Alt+K');
  expect(await page.locator('dialog').isVisible()).toBe(false);
  await page.keyboard.press('Control+K');
  await focusOn(page, '.command-input');
  // The group is left out because its text would repeat that of its items. A separator that stayed
  // visible would add an empty entry.
  const shown = () => page.locator('.command-list :visible:not(.command-group)').allTextContents();
  // "Suche" matches through its keyword "lupe" and "Lupenrein" through its name, both regardless
  // of case.
  await page.keyboard.type('Lupe');
  expect(await shown()).toEqual(['Suche', 'Lupenrein']);
  expect(await page.locator('.command-empty').isVisible()).toBe(false);
  // The query is now "Lupenrein". Its one match is disabled, so the empty text is expected and
  // Enter must choose nothing.
  await page.keyboard.type('nrein');
  expect(await page.locator('.command-empty').isVisible()).toBe(true);
  await page.keyboard.press('Enter');
  expect(await page.evaluate(recorded)).toEqual([]);
  await page.locator('.command-input').fill('');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  expect(await page.locator('dialog').isVisible()).toBe(false);
  expect(await page.evaluate(recorded)).toEqual([{ value: 'b' }]);
  expect(await page.locator('.toast-title').textContent()).toBe('Gefunden');
});

test('a combobox and a list select show their choice and fill their own field', async () => {
  // The field "fremd" comes first in the form, so a select that took the form's first hidden input
  // would overwrite "bleibt".
  const page = await openKitPage(
    `<div class="combobox"><button class="combobox-trigger" popovertarget="c" data-empty>Land wählen</button>
     <div class="popover" id="c" popover><div class="command"><input class="command-input"><div class="command-list">
     <button class="command-item" data-value="de">Deutschland</button><button class="command-item" data-value="at" data-label="AT">Österreich</button></div></div></div>
     <input type="hidden" name="land"></div>
     <form><input type="hidden" name="fremd" value="bleibt"><p></p><button type="button" class="select-trigger" popovertarget="s" data-empty>Status</button>
     <input type="hidden" name="status"><div class="menu" id="s" role="listbox" popover>
     <button type="button" class="menu-item select-item" data-value="1">Offen</button><button type="button" class="menu-item select-item" data-value="2">Fertig</button></div></form>`,
  );
  const value = (name: string) => page.locator(`[name="${name}"]`).inputValue();
  const country = page.locator('.combobox-trigger');
  // Waits for the focus at both ends: typing needs the search field, and the focus on the trigger
  // shows that the popover is done.
  const chooseAustria = async () => {
    await country.press('Enter');
    await focusOn(page, '.command-input');
    await page.keyboard.type('öster');
    await page.keyboard.press('Enter');
    await focusOn(page, '.combobox-trigger');
  };
  await chooseAustria();
  expect([await country.textContent(), await value('land')]).toEqual(['AT', 'at']);
  // Choosing the current item again clears it: the trigger goes from "AT" back to its placeholder,
  // and the field is emptied.
  await chooseAustria();
  expect([await country.textContent(), await value('land')]).toEqual(['Land wählen', '']);

  const status = page.locator('.select-trigger');
  await status.press('Enter');
  await focusOn(page, '.select-item:first-child');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await focusOn(page, '.select-trigger');
  expect([await status.textContent(), await value('status'), await value('fremd')]).toEqual([
    'Fertig',
    '2',
    'bleibt',
  ]);
  // On reopening, the focus starts on the chosen second item, not on the first as before.
  await status.press('Enter');
  await focusOn(page, '.select-item:last-child');
});

test('a pressed toggle of a single group releases the others, and itself on a second click', async () => {
  const page = await openKitPage(
    `${record('toggle:change')}<div class="toggle-group" data-type="single"><button class="toggle" data-value="l">L</button><button class="toggle" data-value="r">R</button></div>`,
  );
  for (const name of ['L', 'R', 'R']) await page.getByRole('button', { name }).click();
  // Three clicks give three events. Pressing R also releases L, but that release is not reported
  // separately.
  expect(await page.evaluate(recorded)).toEqual([
    { value: 'l', pressed: true },
    { value: 'r', pressed: true },
    { value: 'r', pressed: false },
  ]);
  expect(await page.locator('[aria-pressed="true"]').count()).toBe(0);
});
