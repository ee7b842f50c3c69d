/*
 * Runs the project pages in a real browser against a real daemon, and compares what the page shows
 * with the API, the project folders on disk and their Git history. The tests start their own
 * daemons, so no projects carry over between them. Several tests change a project through the API
 * while the page holds unsaved text, or delay an answer, to check that neither loses what the
 * person typed. Setup goes through the small helpers at the top, while the actions under test go
 * through the page.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { Project, ProjectDetails } from '@norv/shared/records/project';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { git } from '../../server/src/services/projects/testing.ts';
import { type Caller, FROM_OUTSIDE, type TestDaemon, WITH_COMMAND_LINE } from '../daemon/start.ts';
import { blankPage, openPage, startWithPage } from './support/page.ts';

/**
 * Resolves symbolic links, because the system's temporary folder can be one and the tests compare
 * paths as text. The folder is removed when the calling test ends, with retries for files that are
 * still in use for a moment.
 */
function folder(): string {
  const path = realpathSync(mkdtempSync(join(tmpdir(), 'norv-projects-')));
  onTestFinished(() => rmSync(path, { recursive: true, force: true, maxRetries: 10 }));
  return path;
}

/**
 * Takes any caller, so an agent can be hired by the owner or by a paired member. Values in the
 * last argument override the defaults, since they are spread last.
 */
async function hire(caller: Caller, name: string, more: object = {}): Promise<Agent> {
  const values = { name, role: 'Sammelt Preise', level: 'L3', ...more };
  return (await caller.api<{ agent: Agent }>('POST', '/api/agents', values)).body.agent;
}

async function newProject(daemon: TestDaemon, values: object): Promise<Project> {
  return (await daemon.api<Project>('POST', '/api/projects', values)).body;
}

/**
 * A string must match the whole name, so "Archivieren" does not also match longer labels. Patterns
 * carry their own anchors, and spreading false adds no option.
 */
const button = (page: Page, name: string | RegExp) =>
  page.getByRole('button', { name, ...(typeof name === 'string' && { exact: true }) });
const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true });

/** Chooses an entry of a menu that is open or opening. */
const choose = (page: Page, name: string) => page.getByRole('menuitem', { name, exact: true }).click();

test('a project and one in it are made, worked in, renamed, pinned and archived', async () => {
  // The log lies in a folder of its own and records what the agent's command line was given, which
  // is the only way here to see whether the briefings arrived.
  const log = join(folder(), 'log');
  const daemon = await startWithPage({ env: { ...WITH_COMMAND_LINE, FAKE_LOG: log } });
  await hire(daemon, 'Ada');
  await hire(daemon, 'Ben');
  const page = await openPage(`${daemon.url}/#/projects`);
  const sidebar = page.getByRole('navigation', { name: 'Norvd' });

  await sidebar.getByRole('button', { name: 'Erstes Projekt anlegen' }).click();
  await field(page, 'Name').fill('Über Preise');
  // The form previews the folder while the name is typed: "Über Preise" becomes ueber-preise, with
  // the umlaut written out and the space as a hyphen.
  await page.getByText('projects/ueber-preise', { exact: true }).waitFor();
  await page.getByRole('combobox', { name: 'Leitung' }).click();
  await page.getByRole('option', { name: /Ada/ }).click();
  await field(page, 'Briefing (optional, später änderbar)').fill('Preise immer netto');
  await button(page, 'Projekt anlegen').click();
  await page.getByRole('heading', { name: 'Über Preise', level: 2 }).waitFor();

  await button(page, 'Unterprojekt').click();
  await field(page, 'Name').fill('Konkurrenz');
  await page.getByText('Erbt das Briefing von „Über Preise“.', { exact: false }).waitFor();
  await field(page, 'Briefing (optional, später änderbar)').fill('Nur Händler aus Berlin');
  // This form is sent with Enter from the name field, the earlier one with its button, so both
  // ways are covered.
  await field(page, 'Name').press('Enter');
  await page.getByRole('heading', { name: 'Konkurrenz', level: 2 }).waitFor();

  const composer = field(page, 'Was soll in Konkurrenz passieren?');
  await composer.fill('Wer verkauft Stühle?\n---\n#say Drei Händler');
  await composer.press('Enter');
  // A second Enter straight after the first must not start a second chat. The length check on the
  // project's chats below depends on it.
  await page.keyboard.press('Enter');
  await page.getByText('Drei Händler', { exact: true }).waitFor();
  await page.getByText('Briefing gilt').waitFor();
  // Remembered so that the chat can be opened again after its project has been archived.
  const talk = page.url();
  // Only the subproject has a parent, so the filter picks Konkurrenz out of the two projects.
  const [project] = (await daemon.api<Project[]>('GET', '/api/projects')).body.filter(
    ({ parentId }) => parentId,
  );
  const { chats } = (await daemon.api<{ chats: unknown[] }>('GET', `/api/projects/${project?.id}`)).body;
  expect(chats).toHaveLength(1);
  // The dot does not match a line break, so both briefings must stand in the same log line, the
  // one of the parent project first.
  expect(readFileSync(log, 'utf8')).toMatch(/Preise immer netto.*Nur Händler aus Berlin/);

  const projects = join(daemon.dataDir, 'projects');
  const row = sidebar.getByRole('link', { name: 'Über Preise' });
  await row.click({ button: 'right' });
  await choose(page, 'Anheften');
  // The order of the list matters: the pinned parent comes first, and its subproject is not pinned
  // along with it.
  await expect
    .poll(async () => (await daemon.api<Project[]>('GET', '/api/projects')).body.map(({ pinned }) => pinned))
    .toEqual([true, false]);

  await row.hover();
  await sidebar.getByRole('button', { name: 'Menü für Über Preise' }).click();
  await choose(page, 'Umbenennen');
  await field(page, 'Name des Projekts').fill('Preise');
  await field(page, 'Name des Projekts').press('Enter');
  await sidebar.getByRole('link', { name: 'Preise', exact: true }).click();
  // Renaming changes the name inside PROJECT.md but leaves the folder at ueber-preise, so paths
  // that are already in use stay valid.
  expect(readFileSync(join(projects, 'ueber-preise/PROJECT.md'), 'utf8')).toContain('name: Preise\n');

  await button(page, 'Projektmenü').click();
  await choose(page, 'Archivieren');
  await button(page, 'Archivieren').click();
  await page.getByText('Noch keine Projekte').waitFor();
  // Archiving the parent moves its folder out of the active projects, and the subproject
  // disappears from the page with it.
  await expect.poll(() => existsSync(join(projects, 'ueber-preise'))).toBe(false);
  await sidebar.getByRole('button', { name: 'Erstes Projekt anlegen' }).waitFor();

  // The chat goes on without the project.
  await page.goto(talk);
  await page.getByText('Drei Händler', { exact: true }).waitFor();
  await button(page, 'Ohne Projekt').waitFor();
  expect(await page.getByText('Briefing gilt').count()).toBe(0);
});

// Three kinds of unsaved text meet changes from elsewhere: a single setting, a long briefing and
// the memory file. The first two replace the other change after a warning, while the memory is
// merged line by line.
test('what is half typed stays while the project changes, and a save sends only that', async () => {
  const daemon = await startWithPage();
  const project = await newProject(daemon, { name: 'Umzug', goal: 'Neue Wohnung', briefing: 'Alt' });
  const change = (values: object) => daemon.api('PATCH', `/api/projects/${project.id}`, values);
  const details = async () => (await daemon.api<ProjectDetails>('GET', `/api/projects/${project.id}`)).body;
  const page = await openPage(`${daemon.url}/#/projects/${project.id}`);

  await button(page, 'Projekt-Einstellungen').click();
  await field(page, 'Ziel').fill('Neue Wohnung in Köln');
  // A change to another field must show up in the open panel without resetting the goal that is
  // being typed.
  await change({ status: 'paused' });
  await page.getByRole('combobox', { name: 'Status' }).getByText('pausiert').waitFor();
  expect(await field(page, 'Ziel').inputValue()).toBe('Neue Wohnung in Köln');
  // This change hits the very field that is being edited, so the page has to warn instead of
  // choosing silently.
  await change({ goal: 'Anderswo' });
  await page.getByText('Inzwischen anderswo geändert — Speichern ersetzt diese Änderung.').waitFor();
  // The panel can be closed by a click beside it.
  await page.keyboard.press('Escape');
  await button(page, 'Projekt-Einstellungen').click();
  await button(page, 'Speichern').click();
  // The status set from elsewhere survives the save, which shows that the panel sends the edited
  // goal and not its whole form.
  await expect
    .poll(async () => (await details()).project)
    .toMatchObject({
      goal: 'Neue Wohnung in Köln',
      status: 'paused',
    });
  const root = join(daemon.dataDir, 'projects/umzug');
  // One line added and one removed in PROJECT.md means that the last commit holds the goal alone.
  // A save of all fields would name more in its subject or touch more lines.
  await expect
    .poll(() => git(root, 'show', '--numstat', '--format=%s'))
    .toBe('Umzug: goal geändert\n\n1\t1\tPROJECT.md');
  await page.keyboard.press('Escape');

  await button(page, 'Briefing bearbeiten').click();
  // Thirty list items make the text taller than the small window used below, so a badly placed
  // warning would be pushed out of view.
  const briefing = `Meins\n${'\n- Regel'.repeat(30)}`;
  await field(page, 'Briefing').fill(briefing);
  await change({ briefing: 'Von nebenan' });
  const size = page.viewportSize();
  await page.setViewportSize({ width: 390, height: 640 });
  const warning = page.getByText('Inzwischen anderswo geändert — Speichern ersetzt diese Änderung.');
  // Asks the browser what is drawn at the middle of the element. Outside the window
  // elementFromPoint returns null, and contains(null) is false, so a warning that is scrolled away
  // or covered fails just like a missing one.
  const isInSight = (element: Element) => {
    const { x, y, width, height } = element.getBoundingClientRect();
    return element.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  };
  await expect.poll(() => warning.evaluate(isInSight)).toBe(true);
  // The size is null when the page has no fixed viewport, and then there is nothing to restore.
  if (size) await page.setViewportSize(size);
  await page.keyboard.press('Escape');
  // Tablets throw away pages that nobody has looked at for hours.
  await page.reload();
  // The draft is read without opening the editor again, so both the text and the open editor must
  // outlive the reload.
  expect(await field(page, 'Briefing').inputValue()).toBe(briefing);
  await button(page, 'Speichern').click();
  await page.getByRole('paragraph').getByText('Meins', { exact: true }).waitFor();

  await daemon.api('PUT', `/api/projects/${project.id}/files/MEMORY.md`, { text: '- Keler\n- Kisten' });
  await page.getByText('Keler', { exact: true }).waitFor();
  await button(page, 'Gedächtnis bearbeiten').click();
  await field(page, 'MEMORY.md').fill('- Keller\n- Kisten');
  // Both sides now differ from the text that the editor started with: the person corrected the
  // first line, and someone else appended two.
  await daemon.api('PUT', `/api/projects/${project.id}/files/MEMORY.md`, {
    text: '- Keler\n- Kisten\n- Neu eins\n- Neu zwei',
  });
  await button(page, 'Speichern').click();
  await page.getByText('Neu zwei', { exact: true }).waitFor();
  // The merged file has the corrected "Keller" and both new lines. Simply replacing the file would
  // lose one side.
  await expect
    .poll(async () => (await details()).memory)
    .toBe('- Keller\n- Kisten\n- Neu eins\n- Neu zwei\n');
});

test('a late answer about an earlier folder changes nothing, and a folder keeps its archived project', async () => {
  const daemon = await startWithPage();
  const home = folder();
  const [first, second] = ['alt', 'neu'].map((name) => join(home, name)) as [string, string];
  for (const path of [first, second]) mkdirSync(path);
  const page = await openPage(`${daemon.url}/#/projects`);
  // The promise callback runs at once and puts the real function here, so release can be called
  // later from outside the promise.
  let release = () => {};
  const held = new Promise<void>((resolve) => {
    release = resolve;
  });
  await page.route('**/api/projects/check-folder', async (route) => {
    // Only a check of the first folder waits. The check of the second passes, which makes the
    // older answer arrive last.
    if (route.request().postData()?.includes(first)) await held;
    await route.continue();
  });

  await page.getByRole('main').getByRole('button', { name: 'Neues Projekt' }).click();
  await button(page, /^Eigenen Ordner wählen/).click();
  const path = field(page, 'Pfad des Ordners');
  await path.fill(first);
  await path.press('Enter');
  await path.fill(second);
  await path.press('Enter');
  await page.getByText('Norvd legt .norv/PROJECT.md und .norv/MEMORY.md an.').waitFor();
  // Listening must start before the release, or the answer could pass unnoticed and the wait would
  // never end.
  const answered = page.waitForResponse(
    (response) => response.request().postData()?.includes(first) ?? false,
  );
  release();
  await answered;
  expect(await path.inputValue()).toBe(second);

  // The folder disappears after its check has succeeded, so the refusal has to come from the
  // creation itself.
  rmSync(second, { recursive: true });
  await button(page, 'Projekt anlegen').click();
  const refusal = page.getByText('Ordner nicht gefunden:', { exact: false });
  // Probes a point close to the upper left corner. It is evaluated once and without polling, so
  // the page must bring the refusal into view as soon as it appears.
  const isInSight = (element: Element) => {
    const { x, y } = element.getBoundingClientRect();
    return element.contains(document.elementFromPoint(x + 5, y + 5));
  };
  expect(await refusal.evaluate(isInSight)).toBe(true);
  mkdirSync(second);
  await button(page, 'Projekt anlegen').click();
  await page.getByRole('heading', { name: 'neu', level: 2, exact: true }).waitFor();
  // Nothing may be written to the folder that was only looked at: the .norv folder belongs in the
  // chosen one alone.
  expect([existsSync(join(first, '.norv')), existsSync(join(second, '.norv/PROJECT.md'))]).toEqual([
    false,
    true,
  ]);

  const [project] = (await daemon.api<Project[]>('GET', '/api/projects')).body;
  await daemon.api('POST', `/api/projects/${project?.id}/archive`);
  await page.getByRole('main').getByRole('button', { name: 'Erstes Projekt anlegen' }).click();
  await button(page, /^Eigenen Ordner wählen/).click();
  // Locators search anew at each use, so the one from the first form also finds the field of this
  // newly opened form.
  await path.fill(second);
  await path.press('Enter');
  await page.getByText('Ziel, Leitung, Mitglieder und Briefing bleiben', { exact: false }).waitFor();
  // The folder still holds the archived project, whose briefing applies. It is locked because the
  // form brings that project back instead of making a new one.
  expect(await field(page, 'Briefing (optional, später änderbar)').isEditable()).toBe(false);
  await button(page, 'Projekt zurückholen').click();
  await page.getByRole('heading', { name: 'neu', level: 2, exact: true }).waitFor();
});

// Follows a member with few rights through the project pages. The visible texts matter less than
// the list of refused requests, which would reveal a page that asks for something a member may not
// see.
test('a member whose only agent is private makes a project and opens all of it', async () => {
  const daemon = await startWithPage();
  const { code } = (await daemon.api<{ code: PairingCode }>('POST', '/api/users', { name: 'Mia' })).body;
  const mia = await daemon.pair({ code: code.code });
  await hire(mia, 'Geheim', { visibility: 'private' });
  // The headers go along with the page's requests, so the daemon treats them as Mia's and as
  // coming from outside, not as the owner's.
  const page = await blankPage({
    extraHTTPHeaders: { ...FROM_OUTSIDE, authorization: `Bearer ${mia.token}` },
  });
  const refused: string[] = [];
  // Registered before the first navigation, so refusals during loading are counted too.
  page.on('response', (response) => {
    if (response.status() >= 400) refused.push(`${response.status()} ${response.url()}`);
  });
  await page.goto(`${daemon.url}/#/projects`);
  await page.getByRole('main').getByRole('button', { name: 'Erstes Projekt anlegen' }).click();
  await page.getByText('Eigene Ordner auf diesem Rechner wählt der Besitzer.').waitFor();
  await field(page, 'Name').fill('Garten');
  await button(page, 'Projekt anlegen').click();
  await page.getByRole('heading', { name: 'Garten', level: 2 }).waitFor();
  await page.getByText('Noch nichts festgehalten.').waitFor();
  await button(page, 'Projekt-Einstellungen').click();
  await page.getByText('Norvd-Ordner. Git-Verlauf pro Wurzelprojekt', { exact: false }).waitFor();
  await page.keyboard.press('Escape');
  await button(page, 'an den CEO').click();
  await choose(page, 'Geheim');
  // Typed at the keyboard without choosing a field, so picking the agent must have put the focus
  // into the composer.
  await page.keyboard.type('Was blüht im Mai?');
  await button(page, 'Senden').click();
  await page.getByText('Was blüht im Mai?', { exact: true }).first().waitFor();
  await button(page, 'Projekt „Garten“ öffnen').click();
  // Comparing with an empty list prints the status and address of any refused request when the
  // test fails.
  expect(refused).toEqual([]);
});
