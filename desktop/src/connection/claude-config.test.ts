import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import {
  CLAUDE_CONFIG_MAX_BYTES,
  claudeDesktopConfigPath,
  readClaudeDesktopConfig,
} from './claude-config.ts';

/**
 * Creates a home folder with the configuration, and programs in a trusted folder and in one that everybody can write
 * to.
 */
function setup(config: string) {
  const home = mkdtempSync(join(tmpdir(), 'norv-claude-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const file = claudeDesktopConfigPath(home);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, config.replaceAll('$HOME', home));
  const [trusted, open] = [join(home, 'my bin'), join(home, 'open')];
  for (const [folder, names] of [
    [trusted, ['uvx', 'both']],
    [open, ['both', 'loose']],
  ] as const) {
    mkdirSync(folder);
    for (const name of names) writeFileSync(join(folder, name), '', { mode: 0o755 });
  }
  chmodSync(open, 0o777);
  const result = readClaudeDesktopConfig({ home, pathEnv: `relative:${open}:${trusted}` });
  return { result, trusted };
}

test('each server gets the command that this Mac would start', () => {
  const { result, trusted } = setup(`{
    // Own servers
    "mcpServers": {
      "line": { "command": "uvx --quiet 'my server'" },
      "path": { "command": "$HOME/my bin/uvx" },
      "both": { "command": "both" },
      "loose": { "command": "loose" },
      "none": { "command": "none", "env": { "Path": "$HOME/my bin" } },
      "relative": { "command": "./uvx" },
      "quote": { "command": "uvx 'a" },
      "web": { "url": "https://a.example" },
    },
  }`);
  expect(result.error).toBeNull();
  expect(Object.keys(JSON.parse(result.text ?? '').mcpServers)).toHaveLength(8);
  expect(result.resolved).toEqual({
    line: join(trusted, 'uvx'),
    path: join(trusted, 'uvx'),
    both: join(trusted, 'both'),
    loose: false,
    none: null,
  });
});

test.each([
  ['x'.repeat(CLAUDE_CONFIG_MAX_BYTES + 1), null, 'Die Claude-Konfiguration ist zu groß.'],
  ['{\n"a": [1 2]}', null, 'Die Claude-Konfiguration: Kein gültiges JSON (Zeile 2, Spalte 9).'],
  [`[]${' '.repeat(CLAUDE_CONFIG_MAX_BYTES - 2)}`, '{"mcpServers":{}}', null],
])('a configuration without servers says why: %#', (config, text, error) => {
  expect(setup(config).result).toMatchObject({ text, resolved: {}, error });
});
