/** An agent's profile, judged by the files that it writes and by their history. */
import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { mascotById } from '@norv/shared/mascots/mascots';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { Routine } from '@norv/shared/records/routine';
import { CEO_ID } from '@norv/shared/team/people';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { expectAnswer, messagesOf } from '../daemon/installation.ts';
import { ok } from '../daemon/requests.ts';
import { FROM_OUTSIDE, WITH_COMMAND_LINE } from '../daemon/start.ts';
import { startToolServer } from '../fakes/services/tool-server.ts';
import { ownToolStep, pauseAt } from '../fakes/steps.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { blankPage, hasFocus, openPage, SIZES, startWithPage } from './support/page.ts';

interface Made {
  agent: Agent;
  chat: Chat;
}

async function start() {
  const folder = scratchFolder('norv-profile-');
  const daemon = await startWithPage({ env: WITH_COMMAND_LINE });
  const { agent, chat } = await ok<Made>(daemon, 'POST', '/api/agents', {
    ...{ name: 'Ada', role: 'Rechnet', description: 'Rechne genau.', level: 'L1' },
  });
  const url = `${daemon.url}/#/agents/${agent.id}`;
  const file = (name: string) => join(daemon.dataDir, 'agents', agent.slug, name);
  const read = (name: string) => readFileSync(file(name), 'utf8');
  const patch = (changes: Partial<Agent>) => ok<Agent>(daemon, 'PATCH', `/api/agents/${agent.id}`, changes);
  return { daemon, folder, agent, chat, url, file, read, patch };
}

const tab = (page: Page, name: string) => page.getByRole('tab', { name }).click();
const messagesIn = (page: Page) => page.getByRole('region', { name: 'Nachrichten' });
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

test('role, level and look reach the file, a second window and the history, which brings the old role back', async () => {
  const { daemon, agent, url, file, read } = await start();
  // New agents get a figure at random, and choosing that one again would change nothing.
  const figure = mascotById(agent.mascot === '01' ? '02' : '01');
  const [page, second] = [await openPage(url), await openPage(url)];
  await page.getByRole('textbox', { name: 'Rolle (ein Satz)' }).fill('Zählt Äpfel');
  await page.locator('section', { hasText: 'Landet in AGENT.md' }).getByText('Speichern').click();
  await second.getByText('Zählt Äpfel').first().waitFor();
  await page.getByRole('radio', { name: 'L0' }).click();
  await second.getByRole('radio', { name: 'L0', checked: true }).waitFor();
  await button(page, 'Aussehen von Ada ändern').click();
  await page.getByRole('radio', { name: figure.name }).click();
  await expect.poll(() => read('AGENT.md')).toContain(`mascot: "${figure.id}"`);
  expect(read('AGENT.md')).toMatch(/role: Zählt Äpfel\n.*level: L0/s);
  await page.keyboard.press('Escape');

  await tab(page, 'Verlauf');
  // Toasts are a list, too, but stand outside.
  const entries = page.getByRole('main').locator('ol > li');
  await expect.poll(() => entries.count()).toBe(4);
  await entries.nth(2).getByRole('button').first().click();
  await page.getByText('+ role: Zählt Äpfel').waitFor();
  await entries.nth(3).getByRole('button').first().click();
  await button(page, 'Auf diesen Stand zurück').click();
  await button(page, 'Ja, zurück').click();
  await second.getByText('Rechnet').first().waitFor();
  expect(read('AGENT.md')).toContain('role: Rechnet');
  const log = execFileSync('git', ['log', '--format=%s', '-1'], { cwd: daemon.dataDir, encoding: 'utf8' });
  expect(log).toMatch(/zurück auf Stand/);

  const intact = read('AGENT.md');
  writeFileSync(file('AGENT.md'), intact.replace('level: L0', 'level: L9'));
  await page.getByText('Konfiguration fehlerhaft — Ada startet keine Läufe').waitFor();
  await button(page, 'AGENT.md reparieren').click();
  await button(page, 'Öffnen').click();
  const editor = page.getByRole('textbox', { name: 'AGENT.md' });
  await expect.poll(() => editor.inputValue()).toContain('level: L9');
  await editor.fill(intact);
  await button(page, 'Prüfen & speichern').click();
  await page.getByText('Konfiguration fehlerhaft').waitFor({ state: 'detached' });
  expect(read('AGENT.md')).toBe(intact);
});

test('people who write the rules for all agents into a comment read that no agent sees them', async () => {
  const { url } = await start();
  const page = await openPage(url);
  await tab(page, 'Anweisungen');
  const rules = page.getByRole('textbox', { name: 'Für alle Agenten' });
  const warning = page.getByText('Noch liest kein Agent etwas davon');
  await rules.fill('<!--\n  Anweisungen für alle\n  Duzt Kunden nie.\n-->\n');
  await warning.waitFor();
  await rules.fill('<!--\n  Anweisungen für alle\n-->\nDuzt Kunden nie.\n');
  await warning.waitFor({ state: 'detached' });
});

test('a change of many lines is shown in steps', async () => {
  const { daemon, url } = await start();
  const text = Array.from({ length: 30_000 }, (_, index) => index % 10).join('\n');
  await ok(daemon, 'PUT', '/api/norv/files/NORV.md', { text });
  const page = await openPage(url);
  await tab(page, 'Verlauf');
  await page.getByRole('radio', { name: 'Gemeinsame Dateien' }).click();
  await page.getByRole('button', { name: /Anweisungen für alle bearbeitet/ }).click();
  const more = page.getByRole('button', { name: /^Mehr zeigen · noch \d\d\.\d{3} Zeilen$/ });
  await more.click();
  const lines = page.locator('li .font-mono', { hasText: /^\+ \d$/ });
  await expect.poll(() => lines.count()).toBeGreaterThan(1000);
  expect(await lines.count()).toBeLessThan(3000);
});

test('facts that are forgotten and added quickly leave all other changes of the file alone', async () => {
  const { daemon, agent, chat, url, read } = await start();
  const text = ['eins', 'zwei', 'zwei', 'drei', 'vier'].map((fact) => `- ${fact}\n`).join('');
  await ok(daemon, 'PUT', `/api/agents/${agent.id}/files/MEMORY.md`, { text: `# Notizen\n${text}` });
  const remember = ownToolStep('remember', { fact: 'von der Karte', scope: 'agent' });
  await expectAnswer(daemon, chat.id, 'Gern', remember);
  const card = (await messagesOf(daemon, chat.id)).find((message) => message.card?.type === 'setting');

  const page = await openPage(url);
  await tab(page, 'Gedächtnis');
  const memory = page.locator('section', { hasText: 'Was Ada über die eigene Arbeit weiß' });
  await memory.getByText('eins').waitFor();
  await page.route(/\/api\/agents\/[^/]+\/files/, async (route) => {
    const response = await route.fetch();
    await wait(1000);
    await route.fulfill({ response });
  });
  for (const fact of ['eins', 'zwei', 'vier']) {
    await memory
      .getByRole('button', { name: `Vergessen: ${fact}` })
      .first()
      .click();
  }
  const field = memory.getByRole('textbox', { name: 'Neuer Fakt' });
  for (const fact of ['- fünf', 'sechs']) {
    await field.fill(fact);
    await field.press('Enter');
  }
  expect(await memory.getByRole('listitem').allInnerTexts()).toHaveLength(4);
  await ok(daemon, 'POST', `/api/messages/${card?.id}/setting`, { decision: 'apply', scope: 'agent' });

  const lines = () => read('MEMORY.md').trimEnd().split('\n').sort();
  const expected = ['# Notizen', '- drei', '- fünf', '- sechs', '- von der Karte', '- zwei'].sort();
  await expect.poll(lines, { timeout: 60_000 }).toEqual(expected);
  await page.unrouteAll({ behavior: 'wait' });

  await button(page, 'Als Text bearbeiten').first().click();
  const editor = memory.getByRole('textbox', { name: 'Gedächtnis von Ada als Text' });
  await editor.fill('x'.repeat(9000));
  await memory.getByText('Speichern').click();
  await page.getByText(/Gedächtnis zu lang/).waitFor();
  await page.goto(`${daemon.url}/#/chats/${chat.id}`);
  await messagesIn(page).getByText('Gern').first().waitFor();
  await page.goto(url);
  await tab(page, 'Gedächtnis');
  expect(await editor.inputValue()).toHaveLength(9000);
  expect(lines()).toEqual(expected);
});

test('half-typed text stays while the agent runs and other windows save', async () => {
  const { daemon, folder, agent, chat, url, patch, read } = await start();
  await patch({ connectors: ['Gmail', 'Notion', 'Linear'] });
  const page = await openPage(url);
  const role = page.getByRole('textbox', { name: 'Rolle (ein Satz)' });
  await role.fill('Zählt Äp');
  await tab(page, 'Anweisungen');
  const description = page.getByRole('textbox', { name: 'Stellenbeschreibung' });
  await description.fill('Rechne genau und');
  await tab(page, 'Verlauf');
  await page.locator('ol > li').last().getByRole('button').first().click();
  await page.getByText('+ name: Ada').waitFor();

  const requests: string[] = [];
  page.on('request', (request) => requests.push(new URL(request.url()).pathname));
  const pause = pauseAt(join(folder, 'pause'));
  const text = ['Los', '---', pause.step, '#say Fertig gerechnet'].join('\n');
  await ok(daemon, 'POST', `/api/chats/${chat.id}/messages`, { text });
  await page.getByText('arbeitet', { exact: true }).waitFor();
  pause.release();
  await page.getByText('schläft', { exact: true }).waitFor();
  expect(requests.filter((path) => /\/(files|history)$/.test(path))).toEqual([]);
  await patch({ effort: 'high' });
  await page.getByText(/Aufwand geändert/).waitFor();
  await page.getByText('+ name: Ada').waitFor();

  await tab(page, 'Anweisungen');
  expect(await description.inputValue()).toBe('Rechne genau und');
  await patch({ description: 'Rechne schnell.' });
  await page.getByText('Inzwischen anderswo geändert').waitFor();
  expect(await description.inputValue()).toBe('Rechne genau und');
  await tab(page, 'Übersicht');
  expect(await role.inputValue()).toBe('Zählt Äp');
  await role.press('End');
  await role.pressSequentially('fel');
  await page.locator('section', { hasText: 'Landet in AGENT.md' }).getByText('Speichern').click();
  await expect.poll(() => read('AGENT.md')).toMatch(/role: Zählt Äpfel\n/);
  expect(read('AGENT.md')).toMatch(/effort: high/);

  await button(page, 'Gmail entfernen').click();
  await button(page, 'Linear entfernen').click();
  const connectors = async () => (await ok<Agent>(daemon, 'GET', `/api/agents/${agent.id}`)).connectors;
  await expect.poll(connectors).toEqual(['Notion']);
  await wait(500);
  expect(await connectors()).toEqual(['Notion']);

  await page.route(`**/api/agents/${agent.id}`, async (route) => {
    await page.getByText('Noch nicht gespeichert. Lass die Seite offen').waitFor();
    await route.fulfill({ status: 503, json: { error: 'Gerade nicht' } });
  });
  await page.getByRole('radio', { name: 'L3' }).click();
  await page.getByText('Gerade nicht').waitFor();
  await page.getByRole('radio', { name: 'L1', checked: true }).waitFor();

  await page.goto(`${daemon.url}/#/chats/${chat.id}`);
  await messagesIn(page).getByText('Fertig gerechnet').first().waitFor();
  await page.goto(url);
  await page.reload();
  await tab(page, 'Anweisungen');
  expect(await description.inputValue()).toBe('Rechne genau und');
});

test('a routine is paused, changed and ended, and an agent asks again once its grant is taken back', async () => {
  const server = await startToolServer({ tools: [{ name: 'update_note', run: () => 'Geändert' }] });
  onTestFinished(() => server.close());
  const { daemon, agent, chat, url } = await start();
  const routine = { title: 'Wasser', kind: 'message', text: 'Trink etwas', schedule: 'täglich 14:00' };
  await expectAnswer(daemon, chat.id, 'Bitte', ownToolStep('propose_routine', routine));
  const cardOf = async (type: string) =>
    (await messagesOf(daemon, chat.id)).findLast(
      ({ card }) => card?.type === type && 'status' in card && card.status === 'open',
    );
  await ok(daemon, 'POST', `/api/messages/${(await cardOf('routine'))?.id}/routine`, { decision: 'create' });
  const { id } = await ok<{ id: string }>(daemon, 'POST', '/api/apps/connections', {
    ...{ name: 'Notiz', url: server.url },
  });
  await ok(daemon, 'POST', `/api/apps/connections/${id}/check`);
  await ok(daemon, 'PUT', `/api/agents/${agent.id}/apps/${id}`, { scope: 'all' });
  const text = 'Los\n---\n#tool mcp__apps__notiz__update_note {}\n#say Geschafft';
  const call = () => ok<Message>(daemon, 'POST', `/api/chats/${chat.id}/messages`, { text });
  await call();
  await expect.poll(async () => Boolean(await cardOf('approval'))).toBe(true);
  await ok(daemon, 'POST', `/api/messages/${(await cardOf('approval'))?.id}/approve`, { scope: 'always' });
  await expect.poll(() => server.calls.length).toBe(1);

  const page = await openPage(url);
  await page.getByRole('switch', { name: 'aktiv' }).click();
  await page.getByText('nächste: pausiert').waitFor();
  const routines = () => ok<Routine[]>(daemon, 'GET', '/api/routines');
  expect(await routines()).toMatchObject([{ status: 'paused' }]);
  await page.getByRole('button', { name: 'Ändern: ' }).click();
  const schedule = page.getByRole('textbox', { name: 'Wann' });
  await schedule.fill('irgendwann');
  const routineCard = page.locator('section', { hasText: 'regelmäßig oder auf Zuruf' });
  await routineCard.getByText('Speichern').click();
  await page.getByText(/Takt nicht verstanden/).waitFor();
  await page.goto(`${daemon.url}/#/chats/${chat.id}`);
  await messagesIn(page).getByText('Geschafft').first().waitFor();
  await page.goto(url);
  expect(await schedule.inputValue()).toBe('irgendwann');
  await schedule.fill('täglich 15:00');
  await routineCard.getByText('Speichern').click();
  await routineCard.getByText('täglich 15:00').waitFor();
  await page.getByRole('button', { name: 'Beenden: ' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Beenden' }).click();
  await page.getByText('Noch keine. Sag Ada im Chat').waitFor();
  expect(await routines()).toEqual([]);

  await page.getByRole('button', { name: /zurücknehmen$/ }).click();
  await page.getByText(/^Ada fragt wieder/).waitFor();
  await call();
  await expect.poll(async () => Boolean(await cardOf('approval'))).toBe(true);
  expect(server.calls).toHaveLength(1);
});

test('a member sees all of a shared agent without a refusal, and edits the memory of a private one', async () => {
  const { daemon, agent } = await start();
  const { code } = await ok<{ code: PairingCode }>(daemon, 'POST', '/api/users', { name: 'Mia' });
  const mia = await daemon.pair(code);
  const own = await ok<Made>(mia, 'POST', '/api/agents', { name: 'Bo', role: 'Nur für Mia' });
  const page = await blankPage({
    extraHTTPHeaders: { ...FROM_OUTSIDE, authorization: `Bearer ${mia.token}` },
  });
  const refused: string[] = [];
  page.on('response', (answer) => {
    if (answer.status() >= 400) refused.push(`${answer.status()} ${answer.url()}`);
  });
  for (const id of [agent.id, CEO_ID]) {
    await page.goto(`${daemon.url}/#/agents/${id}`);
    for (const name of ['Anweisungen', 'Werkzeuge', 'Gedächtnis', 'Verlauf', 'Übersicht']) {
      await tab(page, name);
      await page.waitForLoadState('networkidle');
    }
  }
  expect(refused).toEqual([]);

  await page.goto(`${daemon.url}/#/agents/${own.agent.id}`);
  await tab(page, 'Gedächtnis');
  const field = page.getByRole('textbox', { name: 'Neuer Fakt' }).first();
  await field.fill('Mia mag Tee');
  await field.press('Enter');
  const memory = join(daemon.dataDir, 'agents', own.agent.slug, 'MEMORY.md');
  await expect.poll(() => readFileSync(memory, 'utf8')).toContain('- Mia mag Tee');

  const owner = await openPage(`${daemon.url}/#/agents`);
  await owner.getByRole('link', { name: /Ada/ }).first().waitFor();
  expect(await owner.getByText('Nur für Mia').count()).toBe(0);
});

test('a member opens a private agent or makes it incognito only after a question, on a phone and by keyboard', async () => {
  const { daemon } = await start();
  const { code } = await ok<{ code: PairingCode }>(daemon, 'POST', '/api/users', { name: 'Mia' });
  const mia = await daemon.pair(code);
  const { agent } = await ok<Made>(mia, 'POST', '/api/agents', { name: 'Bo', role: 'Nur für Mia' });
  const text = `# Bo\n${'- Mia lässt sich scheiden\n'.repeat(12)}`;
  await ok(mia, 'PUT', `/api/agents/${agent.id}/files/MEMORY.md`, { text });
  const visibility = async () => (await ok<Agent>(mia, 'GET', `/api/agents/${agent.id}`)).visibility;
  const page = await blankPage({
    viewport: SIZES.phone,
    extraHTTPHeaders: { ...FROM_OUTSIDE, authorization: `Bearer ${mia.token}` },
  });
  await page.goto(`${daemon.url}/#/agents/${agent.id}`);
  const dialog = page.getByRole('alertdialog', { name: 'Bo für alle öffnen?' });
  const ask = async () => {
    await page.getByRole('switch', { name: 'Privat', exact: true }).press('Space');
    await dialog.waitFor();
  };

  await ask();
  await dialog
    .getByText(
      'Alle im Team lesen dann die Stellenbeschreibung von Bo, das Gedächtnis (12 Einträge) und den Verlauf, in dem auch Gelöschtes steht. Du kannst das nicht zurücknehmen, und das Gedächtnis ändert dann nur der Besitzer.',
    )
    .waitFor();
  expect(await hasFocus(dialog.getByRole('button', { name: 'Abbrechen' }))).toBe(true);
  await page.keyboard.press('Enter');
  await dialog.waitFor({ state: 'detached' });
  expect(await visibility()).toBe('private');

  await ask();
  await dialog.getByRole('button', { name: 'Gedächtnis ansehen' }).press('Enter');
  await page.getByText('Mia lässt sich scheiden').first().waitFor();
  expect(await visibility()).toBe('private');

  await tab(page, 'Übersicht');
  await page.getByRole('switch', { name: 'Inkognito', exact: true }).press('Space');
  const hiding = page.getByRole('alertdialog', { name: 'Bo inkognito schalten?' });
  await hiding.getByText('Sie kommen nicht zurück').waitFor();
  expect((await ok<Agent>(mia, 'GET', `/api/agents/${agent.id}`)).incognito).toBe(false);
  await page.keyboard.press('Escape');
  await hiding.waitFor({ state: 'detached' });
  await ask();
  await dialog.getByRole('button', { name: 'Für alle öffnen' }).press('Enter');
  await expect.poll(visibility).toBe('norv');
});
