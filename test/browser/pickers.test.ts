/*
 * Drives the folder picker of the gallery page in a browser, against a fake daemon whose folder
 * listing is scripted here. The handler decides by the requested path, so one run covers the top
 * level, a refused folder and an empty one. Afterwards one listing is held back until a deeper
 * folder is open, which shows whether a late answer can overwrite a newer choice.
 */
import { expect, test } from 'vitest';
import { Refusal } from '../fakes/daemon.ts';
import { openPage, startFakeWithPage } from './page.ts';

const FOLDERS = 'POST /api/projects/list-folder';

test('a folder of another device is found step by step, and chosen only on purpose', async () => {
  const daemon = await startFakeWithPage();
  const entry = (path: string, git = false) => ({ name: path.split('/').at(-1) ?? '', path, git });
  daemon.on(FOLDERS, ({ body }) => {
    const { path } = body as { path: string | null };
    // A null path asks for the top level, which is no folder itself.
    if (!path)
      return { path: null, parent: null, entries: [entry('/Users/ada/Code'), entry('/Users/ada/Geheim')] };
    if (path === '/Users/ada/Geheim') throw new Refusal(403, 'Dieser Ordner ist nicht freigegeben.');
    const entries = path.endsWith('Code') ? [entry(`${path}/website`, true)] : [];
    return { path, parent: path.endsWith('Code') ? null : '/Users/ada/Code', entries };
  });
  const page = await openPage(`${daemon.url}/gallery/index.html?section=pickers`);
  const folder = (name: string) => page.getByRole('listitem').getByRole('button', { name });
  const choose = page.getByRole('button', { name: 'Diesen wählen' });
  await folder('Code').waitFor();
  // At the top level there is nothing to choose yet, so the button must be absent, not merely
  // disabled.
  expect(await choose.count()).toBe(0);
  await folder('Geheim').click();
  await page.getByRole('alert').getByText('Dieser Ordner ist nicht freigegeben.').waitFor();

  // The late answer for one folder must not replace the folder that was opened after it.
  const slow = daemon.hold(FOLDERS);
  await folder('Code').click();
  // The first request has to reach the daemon before the second click, or the wrong one could be
  // held back.
  await slow.arrived;
  await folder('Code').click();
  await folder('website').click();
  await page.getByText('Keine Unterordner.').waitFor();
  slow.release();
  // Had the late listing of Code been applied, this click would choose /Users/ada/Code instead of
  // the website folder.
  await choose.click();
  await page.getByText('Gewählt: /Users/ada/Code/website').waitFor();
  await page.getByRole('button', { name: 'Eine Ebene höher' }).click();
  await folder('website').waitFor();
});
