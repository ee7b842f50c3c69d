import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import type { Store } from '#db/store/index.ts';
import { testStore } from '#db/store/testing.ts';
import { Vault } from './index.ts';

let dataDir: string;
let store: Store;
let vault: Vault;

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'norv-env-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true, force: true }));
  store = testStore();
  vault = new Vault(store.db, store.bootstrap().workspace.id, dataDir);
});

const file = () => join(dataDir, 'secrets.env');
const value = (key: string) => vault.peek(vault.perKey(key)?.id ?? '');
const migrations = () =>
  store.db.prepare("SELECT data FROM audit WHERE action = 'secret.migration' ORDER BY rowid").pluck().all();

it('moves the values of the file into the vault and deletes the file', () => {
  vault.create({ key: 'KNOWN', value: 'bleibt' });
  writeFileSync(
    file(),
    [
      '# Zugänge',
      'export github_token="mit Leerzeichen "\r',
      "  SINGLE = 'a=b' ",
      'KNOWN=neuer-wert',
      'LEER=""',
      'CLAUDE_CODE_OAUTH_TOKEN=abo-token',
    ].join('\n'),
  );
  expect(vault.applySecretsEnv(dataDir)).toBe(4);
  expect(value('GITHUB_TOKEN')).toBe('mit Leerzeichen ');
  expect(value('SINGLE')).toBe("'a=b' ");
  expect(value('KNOWN')).toBe('bleibt');
  expect(vault.systemResolve('claude-login', 'CLAUDE_CODE_OAUTH_TOKEN')).toBe('abo-token');
  expect(vault.perKey('GITHUB_TOKEN')?.description).toBe('aus secrets.env übernommen');
  expect(existsSync(file())).toBe(false);
  expect(vault.applySecretsEnv(dataDir)).toBe(0);
  expect(migrations()).toEqual(['{"count":4,"source":"secrets.env"}']);
});

it('keeps refused lines and the person’s notes in the file, and logs their names without the values', () => {
  const log = vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => log.mockRestore());
  const long = `LANG=${'x'.repeat(16_001)}`;
  writeFileSync(file(), `# Zugänge\nA_1=eins\nX=geheimnis\nB_1=zwei\n${long}\nC_1=drei\n`, { mode: 0o644 });

  expect(vault.applySecretsEnv(dataDir)).toBe(3);
  expect(vault.list(OWNER_ID).map((secret) => secret.key)).toEqual(['A_1', 'B_1', 'C_1']);
  expect(readFileSync(file(), 'utf8')).toBe(`# Zugänge\nX=geheimnis\n${long}\n`);
  expect(statSync(file()).mode & 0o777).toBe(0o600);
  expect(log).toHaveBeenCalledTimes(1);
  expect(log).toHaveBeenCalledWith(expect.stringContaining('X, LANG'));
  expect(String(log.mock.calls)).not.toMatch(/geheimnis|xxx/);

  // The next start reads the refused lines again, and takes them once they are corrected.
  expect(vault.applySecretsEnv(dataDir)).toBe(0);
  expect(migrations()).toHaveLength(1);
  writeFileSync(file(), 'X_1=geheimnis\n');
  expect(vault.applySecretsEnv(dataDir)).toBe(1);
  expect(existsSync(file())).toBe(false);
});
