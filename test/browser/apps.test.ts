/** A person connects apps on the tools screen and decides what agents may do with them. */
import { chmodSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { delimiter, join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Connection, Tool } from '@norv/shared/records/apps';
import type { Chat } from '@norv/shared/records/chat';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { SecretInfo } from '@norv/shared/records/vault';
import { expect, onTestFinished, test } from 'vitest';
import { FROM_OUTSIDE, WITH_COMMAND_LINE } from '../daemon/start.ts';
import { playDesktop } from '../fakes/daemon/desktop-bridge.ts';
import { startToolServer } from '../fakes/services/tool-server.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { holdRequest } from './support/held-requests.ts';
import { blankPage, openPage, startWithPage } from './support/page.ts';

/**
 * Resolves to an absolute path, so the server can be started from any working directory. An ES
 * module has no `require` of its own, so one is created.
 */
const EVERYTHING = createRequire(import.meta.url).resolve(
  '@modelcontextprotocol/server-everything/dist/index.js',
);

test('a block from a README becomes a working app, and its key is only in the vault', async () => {
  const remote = await startToolServer();
  onTestFinished(() => remote.close());
  const daemon = await startWithPage();
  const page = await blankPage();
  // Collects the bodies as promises, because they arrive while the test goes on. They are awaited
  // together at the end.
  const answers: Promise<string>[] = [];
  page.on('response', (response) => {
    // Skip the answer that recognises the pasted text, because it repeats that text.
    if (!response.url().includes('/api/') || response.url().endsWith('/read-config')) return;
    // A body that can no longer be read counts as empty. Otherwise its rejected promise would fail
    // the test for a reason that has nothing to do with the key.
    answers.push(response.text().catch(() => ''));
  });
  await page.goto(`${daemon.url}/#/tools/apps`);

  const key = 'sk-streng-geheim-4711';
  // Two servers, one started by a command and one reached by its address, so the dialog has to ask
  // which of them is meant. Only the first has a key.
  const servers = {
    alles: { command: process.execPath, args: [EVERYTHING, 'stdio'], env: { ALLES_API_KEY: key } },
    fern: { url: remote.url },
  };
  await page.getByRole('button', { name: 'Eigene App' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('Konfiguration aus der README').fill(JSON.stringify({ mcpServers: servers }));
  await dialog.getByRole('button', { name: 'Erkennen' }).click();
  await dialog.getByText('2 Server gefunden — welchen verbinden?').waitFor();
  await dialog.getByRole('button', { name: 'fern übernehmen' }).waitFor();
  await dialog.getByRole('button', { name: 'alles übernehmen' }).click();
  await dialog.getByRole('button', { name: 'Starten & testen' }).click();

  // The dialog of the new connection lists what it can do.
  await dialog.getByRole('heading', { name: /^Werkzeuge \(\d+\)/ }).waitFor();
  // The name of a tool that this server really offers proves that the process was started and
  // answered, not just that a heading was drawn.
  await dialog.getByText('get-env', { exact: true }).waitFor();
  const { secrets } = (await daemon.api<{ secrets: SecretInfo[] }>('GET', '/api/vault')).body;
  // The hint consists of the last four characters of the key, here 4711. That is all the vault's
  // list may give away.
  expect(secrets.map((secret) => [secret.key, secret.hint])).toEqual([['ALLES_API_KEY', '…4711']]);
  // None of the collected answers may contain the key. Filtering instead of asking for a boolean
  // shows the offending answer if the check fails.
  expect((await Promise.all(answers)).filter((text) => text.includes(key))).toEqual([]);
});

test('a new app asks once what the tools do of which only the names are known', async () => {
  // The tools have names but no annotations, so their effect has to be worked out from the name or
  // asked for.
  const names = ['bestellhistorie', 'vorgaenge', 'aufgaben_auflisten'];
  const remote = await startToolServer({ tools: names.map((name) => ({ name })) });
  onTestFinished(() => remote.close());
  const daemon = await startWithPage();
  const values = { name: 'Büro', url: remote.url };
  const { id } = (await daemon.api<Connection>('POST', '/api/apps/connections', values)).body;
  await daemon.api('POST', `/api/apps/connections/${id}/check`);
  const page = await openPage(`${daemon.url}/#/tools/apps`);
  await page.getByRole('button', { name: /Büro/ }).first().click();
  const questions = page.getByRole('dialog').locator('section', { hasText: 'Was tun diese Werkzeuge?' });
  await questions.getByRole('button', { name: 'bestellhistorie: Liest nur' }).click();
  await questions.getByRole('button', { name: 'vorgaenge: Ändert etwas' }).click();
  // The section disappears after two answers although there are three tools, so the third name is
  // not asked about.
  await questions.waitFor({ state: 'detached' });
  const { tools } = (await daemon.api<{ tools: Tool[] }>('GET', `/api/apps/connections/${id}`)).body;
  // The first two effects come from the person's answers. `aufgaben_auflisten` was never answered
  // and still counts as reading.
  expect(Object.fromEntries(tools.map(({ name, effect }) => [name, effect]))).toEqual({
    bestellhistorie: 'read',
    vorgaenge: 'modify-external',
    aufgaben_auflisten: 'read',
  });
});

test('a command reaches the daemon word by word, and its secret is not saved in the clear by accident', async () => {
  const folder = scratchFolder('norv-apps-');
  const log = join(folder, 'arguments');
  const npx = join(folder, 'npx');
  // This script takes the place of `npx`. It writes down the arguments it was given, then cuts
  // them off so that the imported server does not see them, and runs that server in the same
  // process. The connection test can therefore succeed without a download.
  writeFileSync(
    npx,
    `#!${process.execPath}
require('fs').writeFileSync(${JSON.stringify(log)}, JSON.stringify(process.argv.slice(2)));
process.argv.length = 2;
import(${JSON.stringify(EVERYTHING)});`,
  );
  chmodSync(npx, 0o755);
  // The folder stands first in PATH, so its `npx` is found before an installed one. The rest of
  // PATH stays available.
  const daemon = await startWithPage({ env: { PATH: folder + delimiter + process.env.PATH } });
  const page = await openPage(`${daemon.url}/#/tools/apps`);
  await page.getByRole('button', { name: 'Eigene App' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('radio', { name: 'Befehl (lokal)' }).click();
  // The line has the two hard cases of splitting: quotes around a space, and an empty argument.
  // Splitting at spaces would give `"my` and `pkg"`, and would keep the quotes.
  await dialog.getByLabel('Befehl', { exact: true }).fill(`npx -y "my pkg" ''`);
  await dialog.getByRole('button', { name: 'Variable' }).click();
  const name = dialog.getByLabel('Name der Variable');
  // Two letters back from the end of `zugng` is the place between `zug` and `ng`, so the added `a`
  // gives ZUGANG. If the caret jumped to the end, the name would become ZUGNGA, and the next field
  // would not be found.
  await name.pressSequentially('zugng');
  // The caret stays where it is, although the name changes to capitals.
  await name.press('ArrowLeft');
  await name.press('ArrowLeft');
  await name.pressSequentially('a');
  await dialog.getByLabel('Wert von ZUGANG').fill('streng-geheim');
  await dialog.getByRole('button', { name: 'Starten & testen' }).click();

  await dialog.getByRole('heading', { name: /^Werkzeuge \(\d+\)/ }).waitFor();
  // The script logged only what follows its own path, so the list is exactly the three arguments:
  // the quoted words as one, and the empty one kept.
  expect(JSON.parse(readFileSync(log, 'utf8'))).toEqual(['-y', 'my pkg', '']);
  const save = dialog.getByRole('button', { name: 'Speichern' });
  // Pressing this turns off the secrecy of the variable. The stored value is not sent back to the
  // page, so nothing can be saved until a new one is typed.
  await dialog.getByRole('button', { name: 'Geheim — liegt verschlüsselt im Tresor' }).click();
  await dialog.getByText('ZUGANG: Der geheime Wert kommt nicht zurück').waitFor();
  expect(await save.isDisabled()).toBe(true);
  await dialog.getByLabel('Wert von ZUGANG').fill('öffentlich');
  expect(await save.isEnabled()).toBe(true);

  // Text that is typed during a save stays in the field and can be saved next.
  const held = await holdRequest(page, /\/env$/);
  // The request is held on its way, which leaves time to type while the save is still running.
  await save.click();
  await dialog.getByLabel('Wert von ZUGANG').fill('noch öffentlicher');
  held.release();
  await page.getByText('Variablen gespeichert').waitFor();
  // The save that has ended covered only the earlier text. The button must become usable again for
  // the newer one, and the field must not be reset to what was saved.
  await expect.poll(() => save.isEnabled()).toBe(true);
  expect(await dialog.getByLabel('Wert von ZUGANG').inputValue()).toBe('noch öffentlicher');
});

test('an agent gets a tool that is released, and loses one that is blocked', async () => {
  const server = await startToolServer({
    tools: [
      { name: 'list_notes', annotations: { readOnlyHint: true }, run: () => 'Einkaufen' },
      // This tool waits for its release, because it describes itself as destructive.
      { name: 'read_note', annotations: { destructiveHint: true }, run: () => 'Milch' },
    ],
  });
  onTestFinished(() => server.close());
  const toolLog = join(scratchFolder('norv-apps-'), 'tools');
  // The log must exist before the first call, because `call` counts its lines before it sends
  // anything.
  writeFileSync(toolLog, '');
  const daemon = await startWithPage({ env: { ...WITH_COMMAND_LINE, FAKE_TOOL_LOG: toolLog } });
  const ask = async <T>(method: string, path: string, body?: unknown) =>
    (await daemon.api<T>(method, path, body)).body;
  const { agent, chat } = await ask<{ agent: Agent; chat: Chat }>('POST', '/api/agents', {
    name: 'Ada',
    role: 'Hilft',
  });
  const values = { name: 'Notiz', url: server.url };
  const { id } = await ask<Connection>('POST', '/api/apps/connections', values);
  await ask('POST', `/api/apps/connections/${id}/check`);
  await ask('PUT', `/api/agents/${agent.id}/apps/${id}`, { scope: 'all' });
  // Each entry ends with a line break, so the last piece of the split is either empty or still
  // being written, and is dropped. An empty log gives no entries.
  const outputs = () => readFileSync(toolLog, 'utf8').split('\n').slice(0, -1);
  // Sends one scripted tool call and waits until the log has grown by exactly one line, then
  // returns the output in it. Calls must run one after the other, because two at once would spoil
  // the count.
  const call = async (tool: string): Promise<string> => {
    const before = outputs().length;
    const text = `Los\n---\n#tool mcp__apps__notiz__${tool} {}`;
    await ask('POST', `/api/chats/${chat.id}/messages`, { text });
    await expect.poll(() => outputs().length, { timeout: 30_000 }).toBe(before + 1);
    return JSON.parse(outputs().at(-1) ?? '').output;
  };
  // The array awaits its parts in order, so the two calls do not overlap. The read-only tool
  // answers at once, while the other gives something that does not contain its result.
  expect([await call('list_notes'), await call('read_note')]).toEqual([
    'Einkaufen',
    expect.not.stringContaining('Milch'),
  ]);

  const page = await openPage(`${daemon.url}/#/tools/apps`);
  await page.getByRole('button', { name: /Notiz/ }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('button', { name: 'read_note freigeben' }).click();
  // The accessible name of the box includes the current value, so the locator also checks what was
  // set before. After the choice, the new name is awaited as a sign that the change has taken
  // hold.
  await dialog.getByRole('combobox', { name: 'Effekt von read_note: Löschen' }).click();
  await page.getByRole('option', { name: 'Lesen' }).click();
  await dialog.getByRole('combobox', { name: 'Effekt von read_note: Lesen' }).waitFor();
  await dialog.getByRole('combobox', { name: 'Regel für list_notes' }).click();
  await page.getByRole('option', { name: 'gesperrt' }).click();
  await dialog.getByRole('combobox', { name: 'Regel für list_notes: gesperrt' }).waitFor();
  // The same two calls with the opposite outcome. The agent already existed and keeps its chat, so
  // the changes apply to it without any new start.
  expect([await call('list_notes'), await call('read_note')]).toEqual([
    expect.not.stringContaining('Einkaufen'),
    'Milch',
  ]);
});

test('a member sees a shared connection, and gets no control that the daemon would refuse', async () => {
  const server = await startToolServer();
  onTestFinished(() => server.close());
  const daemon = await startWithPage();
  // The connection has a secret of its own, so sharing it lets others read with the owner's
  // access. The warning around the switch is about that.
  const values = { name: 'Notiz', url: server.url, secrets: { TOKEN: { value: 'geheim-1234' } } };
  const { id } = (await daemon.api<Connection>('POST', '/api/apps/connections', values)).body;
  await daemon.api('POST', `/api/apps/connections/${id}/check`);
  const owners = await openPage(`${daemon.url}/#/tools/apps`);
  await owners.getByRole('button', { name: /Notiz/ }).click();
  await owners.getByText('Alle im Team können dann lesen, was darin liegt').waitFor();
  // The wording changes from what would happen to what now is the case, so waiting for the second
  // text also waits until the sharing is saved.
  await owners.getByRole('switch', { name: 'Notiz für alle' }).click();
  await owners.getByText('Alle können so lesen, was in deinem Konto liegt').waitFor();
  const invited = await daemon.api<{ code: PairingCode }>('POST', '/api/users', { name: 'Mia' });
  const { token } = await daemon.pair(invited.body.code);

  // The member's token goes along as a header with each request of this page, which makes it a
  // browser of Mia next to that of the owner.
  const page = await blankPage({
    extraHTTPHeaders: { ...FROM_OUTSIDE, authorization: `Bearer ${token}` },
  });
  // Notes the address of each answer with status 403. An empty list at the end proves that the
  // page did not even try what the member may not do.
  const refused: string[] = [];
  page.on('response', (response) => {
    if (response.status() === 403) refused.push(response.url());
  });
  await page.goto(`${daemon.url}/#/tools/apps`);
  await page.getByRole('button', { name: /Notiz/ }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByText('Der Besitzer hat Notiz für alle freigegeben und verwaltet es').waitFor();
  await dialog.getByText('echo', { exact: true }).waitFor();
  // The one button left has no text of its own. It is the one for closing, which is found below by
  // its accessible name.
  expect(await dialog.getByRole('button').allInnerTexts()).toEqual(['']);
  expect(await dialog.getByRole('textbox').or(dialog.getByRole('combobox')).count()).toBe(0);

  await dialog.getByRole('button', { name: 'Schließen' }).click();
  await page.getByRole('button', { name: 'Eigene App' }).click();
  // A command would start a process on the owner's computer. The text is still recognised for a
  // member, but the button for starting it stays disabled and the dialog says why.
  await dialog.getByLabel('Konfiguration aus der README').fill('npx -y paket');
  await dialog.getByRole('button', { name: 'Erkennen' }).click();
  await dialog.getByText('die richtet nur der Besitzer ein').waitFor();
  expect(await dialog.getByRole('button', { name: 'Starten & testen' }).isDisabled()).toBe(true);
  expect(refused).toEqual([]);
});

test('the desktop app offers the servers of the assistant on this Mac', async () => {
  const daemon = await startWithPage();
  const page = await blankPage();
  const node = process.execPath;
  // Three cases: a server that can be taken over, one whose key is only a placeholder, and one
  // whose command was not found. The import button therefore counts just one.
  const mcpServers = {
    alles: { command: 'node', args: [EVERYTHING, 'stdio'] },
    wetter: { command: 'node', args: ['wetter.js'], env: { WETTER_API_KEY: '<dein Schlüssel>' } },
    'geheim\u202Egnp': { command: 'fehlt' },
  };
  // Plays the bridge of the desktop app in the page and records its calls. It has to be in place
  // before the page loads, because the dialog offers the choice only if the bridge is there.
  const desktop = await playDesktop(page, {
    claudeMcpAvailable: () => true,
    claudeMcpConfig: () => ({
      path: '/Users/ada/Library/Application Support/Claude/claude_desktop_config.json',
      text: JSON.stringify({ mcpServers }),
      resolved: { alles: node, wetter: node, 'geheim\u202Egnp': null },
      error: null,
    }),
  });
  await page.goto(`${daemon.url}/#/tools/apps`);
  await page.getByRole('button', { name: 'Eigene App' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('radio', { name: 'Aus Claude' }).waitFor();
  // Showing the choice may ask whether a configuration is available, but must not read it yet.
  // Reading waits until the person picks this source.
  expect(desktop.calls.map(([name]) => name)).not.toContain('claudeMcpConfig');
  await dialog.getByRole('radio', { name: 'Aus Claude' }).click();
  await dialog.getByText('Fehlt noch: WETTER_API_KEY.').waitFor();
  // U+202E reverses the direction of the text after it, so `gnp` would look like `png`. The dialog
  // has to print the character as an escape instead; the doubled backslash here stands for that
  // visible one.
  await dialog.getByText('geheim\\u202egnp', { exact: true }).waitFor();
  await dialog.getByText('nicht übernehmbar').waitFor();
  // Holds the connection test, so that the import is still running when the person switches to
  // another source.
  const held = await holdRequest(page, /\/check$/);
  await dialog.getByRole('button', { name: '1 übernehmen & testen' }).click();

  // The end of the import must not close the dialog when the person has moved on to something else in it.
  await dialog.getByRole('button', { name: 'Übernehme & teste…' }).waitFor();
  await dialog.getByRole('radio', { name: 'URL' }).click();
  held.release();
  await page.getByText('Verbindung übernommen').waitFor();
  // The field can still be filled after the import has ended, so the dialog was neither closed nor
  // switched back.
  await dialog.getByLabel('MCP-URL').fill('https://notiz.example/mcp');

  // After the import of a single server, the dialog of its connection opens.
  await dialog.getByRole('radio', { name: 'Aus Claude' }).click();
  await dialog.getByRole('button', { name: 'Fertig' }).click();
  await dialog.getByText('get-env', { exact: true }).waitFor();
});

test('a connection that was removed elsewhere says so and leaves the list', async () => {
  const daemon = await startWithPage();
  // The connection is never tested here, so nothing has to listen at this address.
  const values = { name: 'Notiz', url: 'http://127.0.0.1:9/mcp' };
  const { id } = (await daemon.api<Connection>('POST', '/api/apps/connections', values)).body;
  const page = await openPage(`${daemon.url}/#/tools/apps`);
  const row = page.getByRole('button', { name: /Notiz/ });
  // The row has to be on screen before the deletion, so that the click meets a connection which
  // the daemon no longer has.
  await row.waitFor();
  await daemon.api('DELETE', `/api/apps/connections/${id}`);
  await row.click();
  await page.getByText('Verbindung nicht gefunden').waitFor();
  await page.getByText('Noch keine App verbunden.').waitFor();
});

test('the catalogue leads to the account that needs a new sign-in, and from there to another one', async () => {
  const daemon = await startWithPage();
  // With an `appId` the connection is made from the catalogue entry, so no name or address is
  // given. It has not been signed in, which the check below reports as its health.
  const { id } = (await daemon.api<Connection>('POST', '/api/apps/connections', { appId: 'miro' })).body;
  const checked = await daemon.api('POST', `/api/apps/connections/${id}/check`);
  expect(checked.body).toMatchObject({ connection: { health: 'sign_in_required' } });
  const page = await openPage(`${daemon.url}/#/tools/apps`);
  await page.getByRole('button', { name: 'Miro', exact: true }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByText('Anmeldung nötig', { exact: true }).waitFor();
  // The catalogue entry leads to the existing connection first. A further account has to be asked
  // for, and only then does the dialog offer a fresh sign-in.
  await dialog.getByRole('button', { name: 'Weiteres Konto' }).click();
  await dialog.getByRole('button', { name: 'Mit Miro anmelden' }).waitFor();
});

test('a refused change is explained in sight, however far the dialog is scrolled', async () => {
  // Twenty tools make the list long enough that the dialog has to be scrolled to reach the last
  // rule.
  const tools = Array.from({ length: 20 }, (_, index) => ({
    name: `tool_${index}`,
    annotations: { readOnlyHint: true },
  }));
  const server = await startToolServer({ tools });
  onTestFinished(() => server.close());
  const daemon = await startWithPage();
  const values = { name: 'Notiz', url: server.url };
  const { id } = (await daemon.api<Connection>('POST', '/api/apps/connections', values)).body;
  await daemon.api('POST', `/api/apps/connections/${id}/check`);
  const page = await openPage(`${daemon.url}/#/tools/apps`);
  await page.getByRole('button', { name: /Notiz/ }).click();
  const dialog = page.getByRole('dialog');
  const rule = dialog.getByRole('combobox', { name: /^Regel für/ }).last();
  await rule.scrollIntoViewIfNeeded();
  // Deleted behind the back of the open dialog, so the change that follows must be refused.
  await daemon.api('DELETE', `/api/apps/connections/${id}`);
  await rule.click();
  await page.getByRole('option', { name: 'gesperrt' }).click();
  // Being in the document is not enough, so the browser is asked which element lies at the centre
  // of the message. If the message is scrolled out of view or covered, that is another element or
  // none, and the result is false.
  const isInSight = await dialog.getByRole('alert').evaluate((note) => {
    const { x, y, width, height } = note.getBoundingClientRect();
    return note.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  });
  expect(isInSight).toBe(true);
});

test('a renewed token is tried at once, and archived agents stand in no list', async () => {
  const server = await startToolServer({ token: 'neu' });
  onTestFinished(() => server.close());
  const daemon = await startWithPage();
  // The server accepts only `neu`, so the first check with `alt` is rejected and the row shows it.
  const secrets = { NOTIZ_TOKEN: { value: 'alt' } };
  const values = { name: 'Notiz', url: server.url, auth: 'token', secrets };
  const { id } = (await daemon.api<Connection>('POST', '/api/apps/connections', values)).body;
  await daemon.api('POST', `/api/apps/connections/${id}/check`);
  for (const name of ['Ada', 'Ben']) {
    const { agent } = (await daemon.api<{ agent: Agent }>('POST', '/api/agents', { name, role: 'Hilft' }))
      .body;
    await daemon.api('PUT', `/api/agents/${agent.id}/apps/${id}`, { scope: 'all' });
    // Ben is given access before he is archived. Without that, his absence from the lists would
    // prove nothing.
    if (name === 'Ben') await daemon.api('DELETE', `/api/agents/${agent.id}`);
  }
  const page = await openPage(`${daemon.url}/#/tools/apps`);
  const row = page.getByRole('button', { name: /Notiz/ });
  // The agents stand between the dots, so this text would not match if Ben were named beside Ada.
  await row.getByText('· Ada · Zugang abgelehnt').waitFor();
  await row.click();
  const dialog = page.getByRole('dialog');
  await dialog.getByPlaceholder('neuer Wert').fill('neu');
  await dialog.getByRole('button', { name: 'Setzen' }).click();
  // The person only sets the value and presses no test button. The new state therefore shows that
  // the token was tried by itself.
  await dialog.getByText('aktiv', { exact: true }).waitFor();
  // One such button is left for the two agents that were given full access, which is the one for
  // Ada.
  expect(await dialog.getByRole('button', { name: /· alles$/ }).count()).toBe(1);
});

test('a connection test that starts right after a failed one is not interrupted by it', async () => {
  const server = await startToolServer({ token: 'richtig' });
  onTestFinished(() => server.close());
  const daemon = await startWithPage();
  const page = await blankPage();
  // The dialog shows a failed test for 2.5 seconds. Replace that timer, so that the test decides when it ends.
  await page.addInitScript(() => {
    // The real function is kept, since timers of any other length must go on working. The script
    // has to be added before the page loads, so that the page's own code picks up the replacement.
    const start = window.setTimeout;
    const later = (run: () => void, ms?: number) => {
      // Only the delay of exactly 2500 milliseconds is caught. If the dialog's delay changes, this
      // number has to change with it, or the test no longer controls the end.
      if (ms !== 2500) return start(run, ms);
      window.addEventListener('time-is-up', run);
      // Zero is not the number of a real timer, so clearing it does nothing. The callback runs at
      // the event even if the page tried to cancel it.
      return 0;
    };
    Object.assign(window, { setTimeout: later });
  });
  await page.goto(`${daemon.url}/#/tools/apps`);
  await page.getByRole('button', { name: 'Eigene App' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('radio', { name: 'URL' }).click();
  await dialog.getByLabel('MCP-URL').fill(server.url);
  const token = dialog.getByPlaceholder('Wert einfügen');
  await token.fill('falsch');
  await dialog.getByRole('button', { name: 'Verbinden & testen' }).click();
  await dialog.getByText(/der Test ist fehlgeschlagen/).waitFor();

  // The second test is held open, so the end of the first one is certain to fall into it.
  const held = await holdRequest(page, /\/check$/);
  await token.fill('richtig');
  await dialog.getByLabel('Name', { exact: true }).fill('Zweiter');
  await dialog.getByRole('button', { name: 'Verbinden & testen' }).click();
  await dialog.getByRole('button', { name: 'Verbinde & teste…' }).waitFor();
  // Now the time of the failed test runs out while the second is still waiting. If its callback
  // reset the dialog regardless, the new connection would not open below.
  await page.evaluate(() => window.dispatchEvent(new Event('time-is-up')));
  held.release();
  await dialog.getByRole('heading', { name: /^Zweiter/ }).waitFor();
  // The tool list belongs to the second connection, so its test was carried through to the end
  // with the right token.
  await dialog.getByText('echo', { exact: true }).waitFor();
});
