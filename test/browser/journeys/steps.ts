/** Steps that depend on the window size and on whether the person uses mouse, keyboard or touch. */

import type { Locator } from 'playwright-core';
import type { TestPerson } from './test-person.ts';

/** An agent's name that is wider than a phone's screen has room for. */
export const LONG_NAME = 'Recherche-Agent für Hosting-Anbieter';

/** Returns the sidebar. On a phone it opens it first. */
export async function sidebar(person: TestPerson): Promise<Locator> {
  const { page, setup } = person;
  if (setup.size === 'phone') {
    // Cards have a button of this name too.
    await person.press(page.getByRole('navigation').getByRole('button', { name: 'Mehr', exact: true }));
  }
  return page.getByRole('navigation', { name: 'Norvd' });
}

/** Opens the command palette, types into it, and returns it. */
export async function search(person: TestPerson, text: string): Promise<Locator> {
  const { page, setup } = person;
  if (setup.inputDevice === 'keyboard') await page.keyboard.press('Control+K');
  else await person.press((await sidebar(person)).getByRole('button', { name: 'Suchen' }));
  const palette = page.getByRole('dialog', { name: 'Befehlspalette' });
  await person.write(palette.getByRole('combobox'), text);
  return palette;
}

/** Opens a page of the settings, through the command palette. */
export async function openSettings(person: TestPerson, name: string): Promise<Locator> {
  const palette = await search(person, 'Einstellungen');
  await person.press(palette.getByRole('option', { name: /^Einstellungen/ }).first());
  const dialog = person.page.getByRole('dialog', { name: 'Einstellungen' });
  await person.press(dialog.getByRole('button', { name, exact: true }));
  await dialog.getByRole('heading', { name, level: 2 }).waitFor();
  return dialog;
}

/** Goes to a chat by its name, through the command palette. */
export async function goToChat(person: TestPerson, name: string): Promise<void> {
  const palette = await search(person, name);
  await person.press(palette.getByRole('option', { name }).first());
  await palette.waitFor({ state: 'detached' });
  await person.page.getByRole('heading', { name, level: 1 }).waitFor();
}

export interface PickedFile {
  name: string;
  mimeType: string;
  buffer: Buffer;
}

/** Attaches files to the next message, and waits until they are uploaded. */
export async function attach(person: TestPerson, files: PickedFile[]): Promise<void> {
  const { page } = person;
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    person.press(page.getByRole('button', { name: 'Datei anhängen' })),
  ]);
  await chooser.setFiles(files);
  await page.getByRole('button', { name: 'Senden', exact: true, disabled: false }).waitFor();
}

export function aPdf(name: string): PickedFile {
  return { name, mimeType: 'application/pdf', buffer: Buffer.from(`%PDF-1.4\n% ${name}\n%%EOF\n`) };
}
