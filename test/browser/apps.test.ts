/** A person connects apps on the tools screen: from a README, with a sign-in, and for an agent that asks. */
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CatalogApp, Connection } from '@norv/shared/records/apps';
import type { SecretInfo } from '@norv/shared/records/vault';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import type { TestDaemon } from '../daemon/start.ts';
import { startToolServer } from '../fakes/tool-server.ts';
import { blankPage, openPage, SIZES, startWithPage } from './page.ts';

const EVERYTHING = createRequire(import.meta.url).resolve(
  '@modelcontextprotocol/server-everything/dist/index.js',
);

function scratchFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'norv-apps-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  return folder;
}

async function connections(daemon: TestDaemon): Promise<Connection[]> {
  return (await daemon.api<{ connections: Connection[] }>('GET', '/api/apps')).body.connections;
}

test('a block from a README becomes a working app, and its key is only in the vault', async () => {
  const remote = await startToolServer();
  onTestFinished(() => remote.close());
  const daemon = await startWithPage();
  const page = await blankPage();
  const answers: Promise<string>[] = [];
  page.on('response', (response) => {
    // The answer that recognises the pasted text repeats it.
    if (!response.url().includes('/api/') || response.url().endsWith('/read-config')) return;
    answers.push(response.text().catch(() => ''));
  });
  await page.goto(`${daemon.url}/#/tools/apps`);

  const key = 'sk-streng-geheim-4711';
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
  await dialog.getByText('get-env', { exact: true }).waitFor();
  const { secrets } = (await daemon.api<{ secrets: SecretInfo[] }>('GET', '/api/vault')).body;
  expect(secrets.map((secret) => [secret.key, secret.hint])).toEqual([['ALLES_API_KEY', '…4711']]);
  expect((await Promise.all(answers)).filter((text) => text.includes(key))).toEqual([]);
});
