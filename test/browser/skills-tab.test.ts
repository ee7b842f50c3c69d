/** The skills of the tools screen: writing, restoring, importing, updating and sharing them. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { Skill, SkillVersion } from '@norv/shared/records/skills';
import { expect, onTestFinished, test } from 'vitest';
import { FROM_OUTSIDE } from '../daemon/start.ts';
import { createSkillRepositories, skillMd } from '../fakes/services/skill-repositories.ts';
import { startSkillsDirectory } from '../fakes/services/skills-directory.ts';
import { holdRequest } from './support/held-requests.ts';
import { blankPage, openPage, startWithPage } from './support/page.ts';

/**
 * The answer for a single skill: the version in force and all its revisions, a restored one
 * counted as a new revision.
 */
interface Detail {
  current: SkillVersion;
  versions: SkillVersion[];
}

test('a skill is written, changed and restored, and a text without front matter stays in its dialog', async () => {
  const daemon = await startWithPage();
  const page = await openPage(`${daemon.url}/#/tools/skills`);
  await page.getByRole('button', { name: 'Neu', exact: true }).click();
  // Matches whichever dialog is open at the moment, so each one has to be closed before the next
  // is opened.
  const dialog = page.getByRole('dialog');
  const text = dialog.getByRole('textbox', { name: 'SKILL.md' });
  await text.fill('Nur Text');
  await dialog.getByRole('button', { name: 'Anlegen' }).click();
  await dialog.getByText(/Frontmatter-Block/).waitFor();
  expect(await text.inputValue()).toBe('Nur Text');
  // A text field turns these line ends into plain ones. The comparison at the end of the test
  // therefore passes only if restoring takes the stored text and not the one from the field.
  const first = skillMd('angebote', '', 'Erste Fassung').replaceAll('\n', '\r\n');
  const { id } = (await daemon.api<Skill>('POST', '/api/skills', { skillMd: first })).body;
  await text.fill(skillMd('briefe', '', '## Anrede'));
  await dialog.getByRole('radio', { name: 'Vorschau' }).click();
  await dialog.getByRole('heading', { name: 'Anrede' }).waitFor();
  // The preview leaves out the front matter and shows only the text below it.
  expect(await dialog.getByText('name: briefe').isVisible()).toBe(false);
  await dialog.getByRole('button', { name: 'Anlegen' }).click();
  await dialog.getByText('Eigener · Rev. 1').waitFor();
  await dialog.getByRole('button', { name: 'Schließen' }).click();

  await page.getByRole('button', { name: /^angebote/ }).click();
  const save = dialog.getByRole('button', { name: 'Als neue Revision speichern' });
  const saved = await text.inputValue();
  // The button is first seen enabled, so that the disabled state afterwards comes from the text
  // being as saved again and not from a page that hadn't reacted yet. A note alone is no change
  // worth a revision.
  await text.fill(`${saved}x`);
  await expect.poll(() => save.isEnabled()).toBe(true);
  await text.fill(saved);
  await dialog.getByLabel('Notiz zur Revision').fill('Kürzer');
  expect(await save.isDisabled()).toBe(true);

  // Text that is typed during a save stays in the field and becomes the next revision.
  const held = await holdRequest(page, new RegExp(`/api/skills/${id}$`));
  await text.fill(skillMd('angebote', '', 'Zweite Fassung'));
  await save.click();
  // The third text is typed only when the request with the second is on its way, so the second is
  // what gets saved as revision 2.
  await held.arrived;
  await text.fill(skillMd('angebote', '', 'Dritte Fassung'));
  held.release();
  // The note shows up in the list of revisions, which means that the answer has been taken in.
  // Only now could it have overwritten the field.
  await dialog.getByText('Kürzer').waitFor();
  expect(await text.inputValue()).toContain('Dritte Fassung');
  await save.click();
  await dialog.getByText('Eigener · Rev. 3').waitFor();
  await expect.poll(() => save.isDisabled()).toBe(true);

  const restore = dialog.getByRole('button', { name: 'Diese Revision wiederherstellen' });
  // Of three revisions, the two older ones can be restored; the current one has no button. The
  // last button belongs to revision 1, as the newest comes first.
  expect(await restore.count()).toBe(2);
  await text.fill('Wird verworfen');
  await restore.last().click();
  await dialog.getByText('Zurück auf Revision 1').waitFor();
  await expect.poll(() => text.inputValue()).toContain('Erste Fassung');
  const { current, versions } = (await daemon.api<Detail>('GET', `/api/skills/${id}`)).body;
  // Restoring adds a revision and removes none: one from the API, two saved, one restored, so
  // four.
  expect([current.files[0]?.content, versions.length]).toEqual([first, 4]);
});

test('skills come from a repository, and an update check keeps a half-typed line', async () => {
  const repositories = createSkillRepositories();
  const directory = await startSkillsDirectory([
    { id: 'acme/more/xlsx', skillId: 'xlsx', name: 'xlsx', installs: 1234, source: 'acme/more' },
  ]);
  // Registered before the daemon starts, so that the fakes are also cleaned up when the start or a
  // later step fails.
  onTestFinished(() => {
    repositories.remove();
    directory.close();
  });
  const names = ['docx', 'pdf', 'pptx'];
  // Pairs of path and content, which become the file tree of the repository.
  const files = names.map((name) => [`skills/${name}/SKILL.md`, skillMd(name)]);
  repositories.push('acme/skills', Object.fromEntries(files));
  repositories.push('acme/more', { 'skills/xlsx/SKILL.md': skillMd('xlsx') });
  const daemon = await startWithPage({ env: { ...repositories.env, NORV_SKILLS_SH: directory.url } });
  const page = await openPage(`${daemon.url}/#/tools/skills`);
  await page.getByRole('button', { name: 'Aus Git' }).click();
  const dialog = page.getByRole('dialog');
  const source = dialog.getByLabel('Quelle');

  // The answer to a source that was changed meanwhile is dropped.
  const held = await holdRequest(page, /\/import\/git\/check$/);
  await source.fill('acme/more');
  await source.press('Enter');
  await held.arrived;
  await source.fill('acme/skills');
  // The wait is set up before the release, so the late answer can't slip by. Enter follows only
  // after it, so the dialog has received the outdated answer before it asks about the new source.
  const late = page.waitForResponse('**/import/git/check');
  held.release();
  await late;
  await source.press('Enter');
  await dialog.getByText('skills/pptx').waitFor();
  expect(await dialog.getByText('xlsx').count()).toBe(0);
  // `setChecked` gives the same result whatever was chosen at first. Two of three remain, as the
  // label of the button below confirms.
  await dialog.getByRole('checkbox', { name: /pptx/ }).setChecked(false);
  await dialog.getByRole('checkbox', { name: /docx/ }).setChecked(true);
  await dialog.getByRole('checkbox', { name: /pdf/ }).setChecked(true);
  await dialog.getByRole('button', { name: '2 importieren' }).click();
  await page.getByText('2 Skills importiert').waitFor();
  await page.getByRole('button', { name: /^docx/ }).waitFor();

  // The push returns the commit, whose first seven characters the dialog and the message show.
  const commit = repositories.push('acme/skills', { 'skills/pdf/SKILL.md': skillMd('pdf', '', 'Neu') });
  await page.getByRole('button', { name: /^pdf/ }).click();
  const text = dialog.getByRole('textbox', { name: 'SKILL.md' });
  // The unfinished line makes the field differ from the stored text, so a check that reloaded the
  // field would be noticed.
  const typed = `${await text.inputValue()}Halbe Ze`;
  await text.fill(typed);
  await dialog.getByRole('button', { name: 'Update prüfen' }).click();
  await dialog.getByText(`neu: ${commit.slice(0, 7)}`).waitFor();
  expect(await text.inputValue()).toBe(typed);
  // Takes the unfinished line out again, so the update meets a field without unsaved changes.
  await text.fill(typed.replace('Halbe Ze', ''));
  await dialog.getByRole('button', { name: 'Aktualisieren' }).click();
  await page.getByText(`Aktualisiert auf ${commit.slice(0, 7)} (Rev. 2)`).waitFor();
  await expect.poll(() => text.inputValue()).toContain('Neu');

  // A person's own version is replaced only after a question.
  await text.fill(skillMd('pdf', '', 'Eigenes'));
  await dialog.getByRole('button', { name: 'Als neue Revision speichern' }).click();
  await dialog.getByText('Dieser Skill wurde hier angepasst.').waitFor();
  repositories.push('acme/skills', { 'skills/pdf/SKILL.md': skillMd('pdf', '', 'Noch neuer') });
  await dialog.getByRole('button', { name: 'Update prüfen' }).click();
  await dialog.getByRole('button', { name: 'Aktualisieren' }).click();
  const question = page.getByRole('alertdialog', { name: 'Eigene Fassung ersetzen?' });
  // Cancelling must leave the person's text in place, and the update must still be on offer, as
  // the next click uses it.
  await question.getByRole('button', { name: 'Abbrechen' }).click();
  expect(await text.inputValue()).toContain('Eigenes');
  await dialog.getByRole('button', { name: 'Aktualisieren' }).click();
  await question.getByRole('button', { name: 'Ersetzen' }).click();
  await expect.poll(() => text.inputValue()).toContain('Noch neuer');
  await dialog.getByRole('button', { name: 'Schließen' }).click();

  // Typed key by key, yet the directory may see a single query with the whole word. The page has
  // to wait for a pause in the typing. The 1234 installations of the fake are shown as "1,2 k".
  await page.getByLabel('Auf skills.sh suchen').pressSequentially('xlsx');
  await page.getByText('1,2 k Installationen').waitFor();
  expect(directory.queries).toEqual(['xlsx']);
  await page.getByRole('listitem').filter({ hasText: 'acme/more' }).getByRole('button').click();
  await dialog.getByText('Git · Rev. 1').waitFor();
  await dialog.getByRole('button', { name: 'Schließen' }).click();
  await page.getByText('in der Bibliothek').waitFor();
});

test('skills of the command line start chosen unless they are known or broken, and an expired import can be checked again', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'norv-claude-skills-'));
  const repositories = createSkillRepositories();
  onTestFinished(() => {
    repositories.remove();
    // The retries help where a file is still in use for a moment, as happens on Windows.
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  });
  // One folder holds a valid skill, the other a text without front matter, which can be listed but
  // not chosen.
  for (const [name, text] of [
    ['briefe', skillMd('briefe')],
    ['kaputt', 'Ohne Kopf'],
  ] as const) {
    mkdirSync(join(folder, name));
    writeFileSync(join(folder, name, 'SKILL.md'), text);
  }
  repositories.push('acme/skills', { 'skills/pdf/SKILL.md': skillMd('pdf') });
  const daemon = await startWithPage({ env: { ...repositories.env, NORV_CLAUDE_SKILLS_DIR: folder } });
  const page = await openPage(`${daemon.url}/#/tools/skills`);
  const dialog = page.getByRole('dialog');
  await page.getByRole('button', { name: 'Aus Claude' }).click();
  await dialog.getByText(folder).waitFor();
  expect(await dialog.getByRole('checkbox', { name: /kaputt/ }).isDisabled()).toBe(true);
  // Nothing was ticked before this: the valid skill starts chosen, which makes the one in the
  // label.
  await dialog.getByRole('button', { name: '1 importieren' }).click();
  await page.getByText('1 Skill importiert').waitFor();
  await page.getByRole('button', { name: 'Aus Claude' }).click();
  await dialog.getByText('schon da, wird aktualisiert').waitFor();
  // The skill is known now and starts unchosen, and the other can't be chosen. With nothing to
  // import the button loses its number and is disabled.
  expect(await dialog.getByRole('button', { name: 'Importieren' }).isDisabled()).toBe(true);
  await dialog.getByRole('button', { name: 'Abbrechen' }).click();

  // Gives the first import a token that the daemon doesn't know, which it treats like an expired
  // one. The route works once, so the second import goes through with its real token. The pattern
  // doesn't match the address of the check.
  await page.route('**/import/git', (route) => route.continue({ postData: { token: 'alt', paths: ['.'] } }), {
    times: 1,
  });
  await page.getByRole('button', { name: 'Aus Git' }).click();
  await dialog.getByLabel('Quelle').fill('acme/skills/pdf');
  const check = dialog.getByRole('button', { name: 'Prüfen' });
  await check.click();
  await dialog.getByRole('button', { name: '1 importieren' }).click();
  await dialog.getByText(/^Import abgelaufen/).waitFor();
  expect(await dialog.getByLabel('Quelle').inputValue()).toBe('acme/skills/pdf');
  // The second check needs no new input, because the source is still in its field. It brings a
  // fresh token, and the message about the expired import goes away.
  await check.click();
  await dialog.getByText(/^Import abgelaufen/).waitFor({ state: 'detached' });
  await dialog.getByRole('button', { name: '1 importieren' }).click();
  await page.getByRole('button', { name: /^pdf/ }).waitFor();
});

test('a member reads a shared skill, and the page asks for nothing that is refused', async () => {
  const daemon = await startWithPage();
  await daemon.api('POST', '/api/skills', { skillMd: skillMd('angebote') });
  const owner = await openPage(`${daemon.url}/#/tools/skills`);
  await owner.getByRole('button', { name: /^angebote/ }).click();
  await owner.getByRole('switch', { name: 'Für das ganze Team' }).click();
  await owner.getByText('„angebote“ gilt jetzt für das ganze Team').waitFor();

  const invited = await daemon.api<{ code: PairingCode }>('POST', '/api/users', { name: 'Mia' });
  const { token } = await daemon.pair(invited.body.code);
  // The token makes each request of this page come from the member, without going through the
  // pairing form.
  const page = await blankPage({ extraHTTPHeaders: { ...FROM_OUTSIDE, authorization: `Bearer ${token}` } });
  const refused: string[] = [];
  // Added before the page loads, so that refusals during the start count as well.
  page.on('response', (response) => {
    if (response.status() === 403) refused.push(response.url());
  });
  await page.goto(`${daemon.url}/#/tools/skills`);
  await page.getByRole('button', { name: /^angebote/ }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByText('Teamweiter Skill — ändert der Besitzer.').waitFor();
  expect(await dialog.getByRole('textbox', { name: 'SKILL.md' }).isEditable()).toBe(false);
  expect(await dialog.getByRole('button', { name: 'Löschen' }).isDisabled()).toBe(true);
  // The member doesn't get the switch for sharing at all, whereas the button for deleting is there
  // but disabled.
  expect(await dialog.getByRole('switch').count()).toBe(0);
  await dialog.getByRole('button', { name: 'Schließen' }).click();
  expect(await page.getByRole('button', { name: 'Aus Claude' }).count()).toBe(0);

  // Checked at the very end, so that it covers the start, the opened skill and the closed dialog.
  // A page that tried and hid the refusal would fail here.
  expect(refused).toEqual([]);
});
