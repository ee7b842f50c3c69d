/*
 * Checks charts, toasts, data tables and date pickers in a browser page, mostly where data changes
 * after the load. Helpers and constants build the markup, the tests act through the pointer, the
 * keyboard or the `tessel` object of the page, and the results are read from what is rendered.
 * Pointer positions are counted from the left edge of the chart's svg and rely on the fixed width
 * of 600 px that `chart` sets. Callbacks given to `evaluate` run in the page, so values from here
 * reach them as arguments. Tests about time set the page's clock before the step that depends on
 * it.
 */
import { expect, test } from 'vitest';
import { focusOn, openKitPage, stopClock, takeConsoleErrors } from './page.ts';

/**
 * Covers just the calls that the callbacks in the page make. `hacked` stays undefined unless the
 * markup in `HOSTILE` comes to life.
 */
interface KitWindow extends Window {
  tessel: {
    init(scope?: Element): void;
    chart: { update(chart: Element | null, config: object): void };
    toast: { promise(promise: Promise<unknown>, texts: object): Promise<unknown> };
  };
  hacked?: boolean;
}
declare const window: KitWindow;

/**
 * Put into markup as it is, this would close an attribute and its tag and add an image whose
 * failed load sets `window.hacked`.
 */
const HOSTILE = '"><img src=x onerror="window.hacked=true">';

/**
 * `<` is written as a JSON escape, so a name that contains a closing script tag cannot end the
 * element early. Parsing the JSON restores the character.
 */
const chart = (config: object) =>
  `<div class="chart" style="width:600px"><script type="application/json">${JSON.stringify(config).replaceAll('<', '\\u003c')}</script></div>`;

test.each(['bar', 'area', 'donut'])(
  'names and colours from live data stay text in a %s chart',
  async (type) => {
    // The same string stands in for the name, the colour, a label and even the height, so text,
    // attributes and numeric settings are tried at once.
    const series = [{ name: HOSTILE, data: [3, 4], color: HOSTILE }];
    const config = {
      type,
      labels: [HOSTILE, 'B'],
      series,
      colors: [HOSTILE],
      centerLabel: HOSTILE,
      height: HOSTILE,
    };
    // The chart is first drawn with harmless values, so the strings under test arrive through
    // `update` and not through the initial JSON.
    const page = await openKitPage(chart({ type, labels: ['A'], series: [{ name: 'S', data: [1] }] }));
    await page
      .locator('.chart')
      .evaluate((element, update) => window.tessel.chart.update(element, update), config);
    const box = (await page.locator('.chart > svg').boundingBox())!;
    await page.mouse.move(box.x + 340, box.y + 60);
    expect(await page.locator('.chart-tooltip').evaluate((tip) => getComputedStyle(tip).opacity)).toBe('1');
    for (const place of ['.chart > svg', '.chart-legend', '.chart-tooltip']) {
      if (type !== 'donut' || place !== '.chart-tooltip') {
        // The first six characters are `"><img`. They can be found in `textContent` only if they
        // were kept as text, since a parsed tag leaves no such characters.
        expect(await page.locator(place).textContent()).toContain(HOSTILE.slice(0, 6));
      }
    }
    // Counting images gives an answer at once, while `onerror` would run later and could be missed
    // by the check that follows.
    expect(await page.locator('.chart img').count()).toBe(0);
    expect(await page.evaluate(() => window.hacked)).toBeUndefined();
  },
);

test('bars have round ticks, and their tooltip lists only series with a value', async () => {
  const series = [
    { name: 'Web', data: [186, 305, 237] },
    { name: 'Laden', data: [80, null, 120] },
  ];
  const page = await openKitPage(chart({ type: 'bar', labels: ['Jan', 'Feb', 'März'], series }));
  const texts = () => page.locator('.chart-axis').allTextContents();
  // The highest single value is 305, so steps of 100 end at 400. The axis labels follow the ticks
  // in the document.
  expect(await texts()).toEqual(['0', '100', '200', '300', '400', 'Jan', 'Feb', 'März']);
  const bars = await page
    .locator('.chart path')
    .evaluateAll((paths) => paths.map((path) => path.getBoundingClientRect().toJSON()));
  // Six values minus the null give five bars. They are ordered by series, so index 0 is "Web" in
  // January and index 3 is "Laden" in January, its neighbour with a gap of 4 px.
  expect(bars).toHaveLength(5);
  expect(bars[3].left - bars[0].right).toBeCloseTo(4, 1);
  const box = (await page.locator('.chart > svg').boundingBox())!;
  // 320 of 600 px falls into the middle third, which is February. "Laden" has null there and must
  // not be listed.
  await page.mouse.move(box.x + 320, box.y + 60);
  expect(await page.locator('.chart-tooltip').innerText()).toMatch(/^Feb\s+Web\s+305$/);

  const large = chart({ type: 'bar', labels: ['Jan'], series: [{ name: 'Web', data: [14_000] }] });
  const axis = (await openKitPage(large)).locator('.chart-axis');
  // The slice keeps the lower ticks, which is enough to see the German thousands separator.
  expect((await axis.allTextContents()).slice(0, 3)).toEqual(['0', '5.000', '10.000']);

  const labels = [
    'Werkstatt und Annahme',
    'Laden am Marktplatz',
    'Onlinebestellungen',
    'Leihräder',
    'Schulungen',
  ];
  // Without the y axis the texts are just the labels. At 240 px every second one of the five is
  // drawn, and a long one is cut to eleven characters and an ellipsis.
  const narrow = chart({ type: 'bar', labels, series: [{ data: [5, 4, 3, 2, 1] }], yAxis: false });
  const names = (await openKitPage(narrow.replace('600px', '240px'))).locator('.chart-axis');
  expect(await names.allTextContents()).toEqual(['Werkstatt u…', 'Onlinebeste…', 'Schulungen']);
});

test('hours of live updates add nothing to a chart, and the tooltip under the pointer keeps up', async () => {
  const page = await openKitPage(
    chart({ type: 'area', labels: ['A', 'B'], series: [{ name: 'S', data: [1, 2] }] }),
  );
  const box = (await page.locator('.chart > svg').boundingBox())!;
  await page.mouse.move(box.x + 450, box.y + 60);
  const session = await page.context().newCDPSession(page);
  // Collects garbage first, because detached nodes that merely await collection would otherwise
  // count as growth.
  const counts = async () => {
    await session.send('HeapProfiler.collectGarbage');
    const { nodes, jsEventListeners } = await session.send('Memory.getDOMCounters');
    return { nodes, jsEventListeners };
  };
  const update = (times: number) =>
    page.locator('.chart').evaluate((element, count) => {
      for (let i = 0; i < count; i++)
        window.tessel.chart.update(element, { series: [{ name: 'S', data: [i, i + 1] }] });
    }, times);
  // A few updates come before the first count, so that whatever the chart creates once is already
  // part of the baseline.
  await update(10);
  const before = await counts();
  await update(500);
  const after = await counts();
  expect(after.jsEventListeners).toBe(before.jsEventListeners);
  // One node left behind per update would add 500, so a margin of 20 absorbs noise without hiding
  // a leak.
  expect(after.nodes).toBeLessThanOrEqual(before.nodes + 20);
  expect(await page.locator('linearGradient').count()).toBe(1);
  // The last round has i = 499 and sends [499, 500]. The pointer has rested over B since the
  // start, so its tooltip must show 500 without another move.
  expect(await page.locator('.chart-tooltip').innerText()).toMatch(/S\s+500$/);
});

test('data that arrives before the page is parsed joins the chart’s own configuration', async () => {
  // Runs while the page is still being parsed and passes only series. The labels therefore have to
  // come from the chart's own JSON, whose series are empty.
  const early = `tessel.chart.update(document.querySelector('.chart'), { series: [{ name: 'S', data: [7, 9] }] })`;
  const page = await openKitPage(
    `${chart({ type: 'bar', labels: ['Früh', 'Spät'], series: [] })}<!-- tessel:js --><script>${early}</script>`,
  );
  const box = (await page.locator('.chart > svg').boundingBox())!;
  // 150 of 600 px lies in the left half, so the first label and its value 7 are expected.
  await page.mouse.move(box.x + 150, box.y + 60);
  expect(await page.locator('.chart-tooltip').innerText()).toMatch(/^Früh\s+S\s+7$/);
});

test('a broken chart is logged, and the others of the page are drawn', async () => {
  const good = { labels: ['A'], series: [{ name: 'S', data: [1] }] };
  // The first chart holds JSON that cannot be parsed, the second parses but has neither labels nor
  // series, and the third is complete apart from its type.
  const page = await openKitPage(
    `<div class="chart" data-chart="{"></div>${chart({ type: 'bar' })}${chart(good)}`,
  );
  // The locator is strict, so this wait would also fail if more than one svg were drawn.
  await page.locator('.chart svg').waitFor();
  // Cutting at 45 characters keeps the whole second message and drops any details behind it. The
  // order is that of the charts on the page.
  expect(takeConsoleErrors().map((error) => error.slice(0, 45))).toEqual([
    expect.stringContaining('[tessel] Chart-JSON ungültig'),
    expect.stringContaining('[tessel] Chart konnte nicht gezeichnet werden'),
  ]);
});

test('a small ring chart with a single value keeps its hole', async () => {
  const page = await openKitPage(
    chart({ type: 'donut', height: 80, labels: ['A'], series: [{ name: 'S', data: [7] }] }),
  );
  const path = page.locator('.chart path');
  // The chart is 600 by 80, so its centre is (300, 40). The other three points lie 32 px above,
  // below and left of it, on the ring. A single value needs a full circle, which one SVG arc
  // cannot draw because its start and end coincide.
  const hits = await path.evaluate((ring: SVGPathElement) => {
    const at = (x: number, y: number) => ring.isPointInFill(new DOMPoint(x, y));
    return [at(300, 40), at(300, 8), at(300, 72), at(268, 40)];
  });
  expect(hits).toEqual([false, true, true, true]);
});

test('a toast stands above a dialog that was opened before it', async () => {
  const page = await openKitPage(
    '<button data-open="d">Auf</button><dialog class="dialog" id="d"><button data-toast="Gesichert">Sichern</button></dialog>',
  );
  // The second round opens the dialog again after a toast has already been shown, so a toast that
  // rises above the dialog just once would not pass.
  for (let round = 0; round < 2; round++) {
    await page.getByText('Auf').click();
    await page.getByText('Sichern').click();
    const { x, y, width } = (await page.locator('.toast').last().boundingBox())!;
    // Computed once and used for both pictures, as the comparison is byte by byte and needs the
    // same area.
    const clip = { x: x + width / 2, y: y + 8, width: 40, height: 16 };
    const overDialog = await page.screenshot({ clip });
    await page.keyboard.press('Escape');
    await page.locator('dialog').waitFor({ state: 'hidden' });
    // The toast looks the same as before, so it is not below the dialog's backdrop.
    expect(overDialog.equals(await page.screenshot({ clip }))).toBe(true);
  }
});

test('a toast waits under the pointer, the fourth removes the first, and a promise reports its end', async () => {
  const page = await openKitPage('<button data-toast="Gesichert">Sichern</button>');
  // From here on the timers move only with `runFor`, so the waits below cost no real time and end
  // at exact moments.
  await stopClock(page);
  // A toast that is on its way out still exists in the document, so it is left out here.
  const titles = () => page.locator('.toast:not([data-leaving]) .toast-title').allTextContents();
  await page.getByRole('button').click();
  await page.locator('.toast').hover();
  // Ten seconds are well beyond the usual display time, so the toast survives only because the
  // pointer rests on it.
  await page.clock.runFor(10_000);
  expect(await titles()).toEqual(['Gesichert']);
  await page.mouse.move(5, 300);
  // After the pointer leaves, the toast is still there at 3,900 ms and gone at 4,100 ms, which
  // means a full four seconds are granted.
  await page.clock.runFor(3900);
  expect(await titles()).toEqual(['Gesichert']);
  await page.clock.runFor(200);
  expect(await titles()).toEqual([]);
  const outcome = await page.evaluate(async () => {
    // Declared inside the callback because `error` is a function, and functions cannot be passed
    // to the page as arguments.
    const texts = { loading: 'Lädt', success: 'Gut', error: (reason: string) => `Fehler: ${reason}` };
    void window.tessel.toast.promise(Promise.reject('voll'), texts);
    // The returned promise rejects with the original reason, so the caller's own `catch` still
    // receives "weg". Both failures also appear as toasts.
    return window.tessel.toast.promise(Promise.reject('weg'), texts).catch((reason) => reason);
  });
  expect(outcome).toBe('weg');
  expect(await titles()).toEqual(['Fehler: voll', 'Fehler: weg']);
  // Two toasts are present. The first click makes three, and the next two each push out the
  // oldest, which removes both error messages.
  for (let click = 0; click < 3; click++) await page.getByRole('button', { name: 'Sichern' }).click();
  expect(await titles()).toEqual(['Gesichert', 'Gesichert', 'Gesichert']);

  const close = page.getByRole('button', { name: 'Schließen' }).last();
  // The button is focused first so that there is a place to return to. The focus on the close
  // button then has to hold the toast for ten seconds, and closing it must give the focus back.
  await page.getByRole('button', { name: 'Sichern' }).focus();
  await close.focus();
  await page.clock.runFor(10_000);
  await close.press('Enter');
  await focusOn(page, '[data-toast]');
});

/**
 * 7919 and 2003 are both prime, so the 2,000 amounts differ and come in a mixed order: index 1
 * gives 1910. The amounts 0, 1, 2001 and 2002 all occur, which the sorting test relies on. Every
 * fourth row is "Öffentlich", 500 in total.
 */
const ROWS = Array.from({ length: 2000 }, (_, index) => {
  const amount = (index * 7919) % 2003;
  return `<tr><td><input type="checkbox" data-table-select></td><td>${index % 4 ? 'Kunde' : 'Öffentlich'} ${index}</td><td data-value="${amount}">${amount} €</td></tr>`;
}).join('');
/**
 * With 50 rows to a page, 2,000 rows make 40 pages. The column number counts from zero, so 2 is
 * "Betrag".
 */
const TABLE = `<div class="data-table" data-page-size="50"><input data-table-filter="">
  <button popovertarget="cols">Spalten</button><div class="menu" id="cols" popover><button class="menu-item" role="menuitemcheckbox" aria-checked="true" data-table-column="2">Betrag</button></div>
  <table><thead><tr><th><input type="checkbox" data-table-select-all></th><th><button class="sort-button">Name</button></th><th><button class="sort-button">Betrag</button></th></tr></thead>
  <tbody>${ROWS}<tr class="data-table-empty"><td colspan="3">Nichts</td></tr></tbody></table>
  <span data-table-selected></span><span data-table-page></span><button data-table-prev>Zurück</button><button data-table-next>Weiter</button></div>`;

test('a table of 2,000 rows that is built after the load filters, sorts, pages and selects', async () => {
  // Content of a template is inert, so there is no table to set up when the page loads.
  const page = await openKitPage(`<div id="late"></div><template>${TABLE}</template>`);
  await page.evaluate(() => {
    const place = document.querySelector('#late')!;
    place.append(document.querySelector('template')!.content);
    // The second call must change nothing. If it bound the heading again, one click would sort
    // twice and the first order checked below would be wrong.
    window.tessel.init(place);
    window.tessel.init(place);
  });
  const cells = async () =>
    (await page.locator('tbody tr:visible td:last-child').allTextContents()).slice(0, 2);
  const info = () => page.locator('[data-table-page]').textContent();
  const heading = page.getByRole('button', { name: 'Betrag' });
  await heading.click();
  expect(await cells()).toEqual(['0 €', '1 €']);
  await heading.click();
  expect(await cells()).toEqual(['2002 €', '2001 €']);
  expect(await page.locator('th').last().getAttribute('aria-sort')).toBe('descending');
  await page.getByRole('button', { name: 'Weiter' }).click();
  expect(await info()).toBe('Seite 2 von 40');

  // The filter ignores case, umlauts included. It leaves 500 rows, so ten pages, and returns from
  // page 2 to page 1.
  await page.locator('[data-table-filter]').fill('ÖFFENT');
  expect(await info()).toBe('Seite 1 von 10');
  // Selects the 500 rows that match the filter, not just the 50 on the current page.
  await page.locator('[data-table-select-all]').check();
  expect(await page.locator('[data-table-selected]').textContent()).toBe('500 von 500 Zeile(n) ausgewählt.');
  await page.locator('[data-table-filter]').fill('');
  expect(await page.locator('tbody :checked').count()).toBe(500);
  // 500 of 2,000 rows are still selected once the filter is gone, so the box in the heading is
  // neither checked nor unchecked but indeterminate.
  const all = page.locator('[data-table-select-all]');
  expect(await all.evaluate((box: HTMLInputElement) => [box.checked, box.indeterminate])).toEqual([
    false,
    true,
  ]);

  await page.getByRole('button', { name: 'Spalten' }).click();
  await page.getByRole('menuitemcheckbox').click();
  await page.keyboard.press('Escape');
  // Sorting by another column must not bring the hidden one back.
  await page.getByRole('button', { name: 'Name' }).click();
  expect(await heading.isVisible()).toBe(false);
  await page.locator('[data-table-filter]').fill('gibt es nicht');
  expect(await page.locator('tbody tr:visible').allTextContents()).toEqual(['Nichts']);

  const usual = await page.evaluate(() => {
    const field = document.querySelector<HTMLInputElement>('[data-table-filter]')!;
    const times = ['k', 'ku', 'kun', ''].map((query) => {
      const start = performance.now();
      field.value = query;
      field.dispatchEvent(new Event('input', { bubbles: true }));
      // Each round filters and also reverses the sort order, so both costs are in the measured
      // time.
      document.querySelector<HTMLElement>('.sort-button')!.click();
      // Reading the height forces the layout now, so its cost counts towards this round and not a
      // later one.
      document.body.offsetHeight;
      return performance.now() - start;
    });
    // One of the four may be slow on a busy machine.
    return times.sort((a, b) => a - b)[2]!;
  });
  // An action takes about 50 ms on an idle machine. With a comparison that reads its cells it would take
  // seconds.
  expect(usual).toBeLessThan(250);
});

test('new rows of a live table keep the search, the order, the page and hidden columns', async () => {
  const page = await openKitPage(TABLE);
  await page.getByRole('button', { name: 'Betrag' }).click();
  await page.getByRole('button', { name: 'Spalten' }).click();
  await page.getByRole('menuitemcheckbox').click();
  await page.keyboard.press('Escape');
  await page.locator('[data-table-filter]').fill('Kunde');
  await page.getByRole('button', { name: 'Weiter' }).click();
  const shown = () => page.locator('tbody tr:visible').allInnerTexts();
  // This is page 2 of the "Kunde" rows by ascending amount, without the hidden column. It serves
  // as the reference after the rows are replaced.
  const before = await shown();
  await page.evaluate(() => {
    const body = document.querySelector('tbody')!;
    // Clones carry no listeners and no state kept per element. Their cells also lose `hidden`
    // below, as rows fresh from a server would come.
    const rows = [...body.querySelectorAll('tr:not(.data-table-empty)')].map((row) => row.cloneNode(true));
    for (const cell of rows.flatMap((row) => [...(row as HTMLElement).children]))
      cell.removeAttribute('hidden');
    // The reversed order makes a missing sort visible. The row for empty results is dropped here
    // as well, yet the last check expects it to appear again.
    body.replaceChildren(...rows.reverse());
    window.tessel.init();
  });
  expect(await shown()).toEqual(before);
  await page.locator('[data-table-filter]').fill('gibt es nicht');
  expect(await shown()).toEqual(['Nichts']);
});

// In Berlin 25 October 2026 has 25 hours, so adding 24 hours to a date could land on the same day.
// In Los Angeles a date read as UTC midnight falls on the evening before.
for (const timezoneId of ['Europe/Berlin', 'America/Los_Angeles']) {
  test(`a range over the end of summer time is chosen with the arrows in ${timezoneId}`, async () => {
    // `data-max` holds no valid date and must not block the days after the minimum.
    const page = await openKitPage(
      `<div class="date-picker"><button class="date-picker-trigger" popovertarget="p" data-empty><span>Zeitraum</span></button>
       <div class="popover" id="p" popover><div class="calendar" data-mode="range" data-value="" data-month="2026-10" data-min="2026-10-15" data-max="kaputt"></div></div><input type="hidden"></div>`,
      { timezoneId },
    );
    await page.clock.setFixedTime(new Date('2026-08-01T10:00:00Z'));
    // Loads the page again so that its scripts see the fixed time from their first line.
    await page.reload();
    const trigger = page.locator('.date-picker-trigger');
    await trigger.press('Enter');
    await page.locator('.calendar').waitFor();
    const day = (date: string) => `[data-date="${date}"]`;
    for (let tab = 0; tab < 3; tab++) await page.keyboard.press('Tab');
    await focusOn(page, day('2026-10-15'));
    // The day before cannot be chosen.
    await page.keyboard.press('ArrowLeft');
    await focusOn(page, day('2026-10-15'));
    // Down goes from the 15th to the 22nd, two steps right reach the 24th, Enter makes it the
    // start, and one more step leads to the 25th.
    for (const key of ['ArrowDown', 'ArrowRight', 'ArrowRight', 'Enter', 'ArrowRight'])
      await page.keyboard.press(key);
    await focusOn(page, day('2026-10-25'));
    // This is the step across the long day in Berlin. It has to reach the 26th and not stay on the
    // 25th.
    await page.keyboard.press('ArrowRight');
    await focusOn(page, day('2026-10-26'));
    await page.keyboard.press('Enter');
    // The second Enter completes the range, which closes the popover and returns the focus.
    await focusOn(page, '.date-picker-trigger');
    expect(await page.locator('input').inputValue()).toBe('2026-10-24,2026-10-26');
    expect(await trigger.textContent()).toBe('24. Oktober 2026 – 26. Oktober 2026');
  });
}

test('a date picker that begins with a date shows it and saves it', async () => {
  const picker = `<div class="date-picker"><button class="date-picker-trigger" popovertarget="tage" data-empty><span>Tag?</span></button>
    <input type="hidden">
    <div class="popover" id="tage" popover><div class="calendar" data-value="2026-10-14"></div></div></div>`;
  const page = await openKitPage(picker);
  const trigger = page.locator('.date-picker-trigger');
  const state = async () => [await page.locator('input').inputValue(), await trigger.textContent()];
  // Field and label are filled from the calendar's `data-value` before the popover has ever been
  // opened.
  expect(await state()).toEqual(['2026-10-14', '14. Oktober 2026']);
  await trigger.click();
  // A click on the chosen day takes the choice back, so the placeholder returns and the field is
  // empty.
  await page.locator('[data-date="2026-10-14"]').click();
  expect(await state()).toEqual(['', 'Tag?']);
});

test.each([360, 412])('the days of a date picker are large enough for a finger at %i px', async (width) => {
  const picker = `<div class="date-picker"><button class="date-picker-trigger" popovertarget="tage"><span>Tag</span></button>
    <div class="popover" id="tage" popover><div class="calendar"></div></div></div>`;
  const page = await openKitPage(picker, {
    viewport: { width, height: 780 },
    hasTouch: true,
    isMobile: true,
  });
  await page.locator('.date-picker-trigger').tap();
  const day = page.locator('.calendar-day:not([data-outside])').first();
  // The popover grows while it opens.
  await expect
    .poll(async () => {
      // A day without a box counts as 0, so the poll goes on until it is laid out. The smaller
      // side decides, as both must reach 44 px.
      const { width = 0, height = 0 } = (await day.boundingBox()) ?? {};
      return Math.min(width, height);
    })
    .toBeGreaterThanOrEqual(44);
  // A wider document would mean that the open calendar makes the page scroll sideways.
  expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBe(width);
});
