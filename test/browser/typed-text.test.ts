/** Windows that hold typed text, which neither Escape nor a click beside them may throw away. */

import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { ok } from '../daemon/requests.ts';
import { WITH_COMMAND_LINE } from '../daemon/start.ts';
import { ownToolStep } from '../fakes/steps.ts';
import { openPage, SIZES, startWithPage } from './support/page.ts';

/**
 * One window under test: where it lives, how it opens, and which text field in it is filled.
 */
interface Case {
  name: string;
  place: string;
  open: (page: Page) => Promise<unknown>;
  /**
   * The accessible name of the text field. A string also matches as part of a longer name, and a
   * pattern can pin the end.
   */
  field: string | RegExp;
  /** Closes the window without losing the text by accident. */
  leave: (page: Page, field: Locator) => Promise<unknown>;
}

/**
 * Each entry runs once per screen size, so two windows and two sizes make four rounds. A new
 * window needs only an entry here.
 */
const WINDOWS: Case[] = [
  {
    name: 'a skill',
    place: '#/tools/skills',
    open: (page) => page.getByRole('button', { name: 'Neu', exact: true }).click(),
    field: 'SKILL.md',
    leave: (page) => page.getByRole('dialog').getByRole('button', { name: 'Schließen' }).click(),
  },
  {
    name: 'the panel of a live page',
    place: '#/artifacts',
    open: (page) => page.getByRole('button', { name: 'Brett' }).first().click(),
    field: /anweisen$/,
    // Sending empties the field, and only an empty field lets Escape close the panel. The poll
    // waits for that, since Escape pressed too early would meet typed text and leave the panel
    // open.
    async leave(page, field) {
      await page.getByRole('button', { name: 'Senden', exact: true }).click();
      await expect.poll(() => field.inputValue()).toBe('');
      await field.press('Escape');
    },
  },
];

/** Clicks beside the window, where it leaves room, and presses Escape. */
async function tryToLeave(page: Page, field: Locator): Promise<void> {
  await page.mouse.click(4, 4);
  // This press focuses the field first, while the next one goes to whatever holds the focus
  // afterwards. Both ways have to leave the text alone.
  await field.press('Escape');
  await page.keyboard.press('Escape');
}

test('windows with typed text stay open on every screen, and untouched ones close', async () => {
  const daemon = await startWithPage({ env: WITH_COMMAND_LINE });
  const values = { name: 'Ada', role: 'Rechnet', level: 'L1' };
  const { chat } = await ok<{ chat: { id: string } }>(daemon, 'POST', '/api/agents', values);
  const page = { title: 'Brett', kind: 'html', live: true, content: '<title>Brett</title>Brett' };
  const text = ownToolStep('artifact', { ...page, schema: { datasets: { n: {} } } });
  await ok(daemon, 'POST', `/api/chats/${chat.id}/messages`, { text });
  // Yields undefined while the list is still empty, so the poll simply goes on until the page
  // exists and is live. The second window cannot be opened before that.
  const isLive = async () => (await ok<{ live?: boolean }[]>(daemon, 'GET', '/api/artifacts'))[0]?.live;
  await expect.poll(isLive).toBe(true);

  const view = await openPage(`${daemon.url}/#/tools/skills`);
  for (const size of ['desktop', 'phone'] as const) {
    await view.setViewportSize(SIZES[size]);
    for (const { name, place, open, field: label, leave } of WINDOWS) {
      // Assigning a hash changes only the fragment, so the app switches its view without loading
      // the page again.
      await view.evaluate((hash) => location.assign(hash), place);
      // A locator searches anew on each use, so it can be made before the window opens and serves
      // both openings.
      const field = view.getByRole('dialog').getByRole('textbox', { name: label });
      await open(view);
      // Nothing was typed yet, so a single Escape has to close the window.
      await field.press('Escape');
      await field.waitFor({ state: 'detached' });

      await open(view);
      await field.fill('Ganz viel Text');
      await tryToLeave(view, field);
      // The label tells the rounds apart when one fails, for example "a skill, phone".
      expect(await field.inputValue(), `${name}, ${size}`).toBe('Ganz viel Text');
      await leave(view, field);
      await field.waitFor({ state: 'detached' });
    }
  }
});
