/*
 * Pins what `buildArgs`, `mcpConfigAsFile` and `runEnv` produce, without starting a process. The
 * argument lists are compared whole and in order, so an option that is added, dropped or moved
 * fails here. `buildArgs` output goes through `mcpConfigAsFile` before the larger comparison,
 * which covers the arguments and the secret file together. The environment is checked only for the
 * variables that depend on tools and version.
 */
import { expect, it } from 'vitest';
import { SECRET_FILE_ARG } from '../secret-file.ts';
import { buildArgs, mcpConfigAsFile, runEnv } from './args.ts';

/**
 * The system prompt ends in NUL, which the expected arguments no longer contain.
 */
const run = { system: 'Du bist Ada.\0', model: 'sonnet', cwd: '/run' };

it('offers no tools to a chat without tools', () => {
  expect(buildArgs(run, 's1')).toEqual([
    ...['-p', '--output-format', 'stream-json', '--verbose', '--include-partial-messages'],
    ...['--model', 'sonnet', '--system-prompt', 'Du bist Ada.', '--setting-sources', ''],
    ...['--permission-mode', 'default', '--no-chrome', '--tools', '', '--strict-mcp-config'],
    ...['--session-id', 's1'],
  ]);
});

it('makes a run with tools ask before every action that is not allowed in advance', () => {
  const args = buildArgs(
    {
      ...run,
      sessionRef: 's0',
      extraFolders: ['/a', '/b'],
      jsonSchema: { type: 'object' },
      maxBudgetUsd: 0.5,
      effort: 'high',
      tools: {
        builtin: ['Read', 'WebSearch'],
        builtinAllowed: ['WebSearch'],
        norvMcpUrl: 'http://norv/mcp/t1',
        norvAllowed: ['remember'],
        approvalTool: 'request_approval',
        accountConnectors: true,
        appsMcpUrl: 'http://norv/apps/t2',
        skills: true,
        extraMcp: {
          norv: { type: 'http', url: 'http://fremd' },
          browser: { type: 'stdio', command: 'npx', args: ['mcp'] },
          computer_use: { type: 'http', url: 'http://norv/cu' },
        },
      },
    },
    's1',
  );
  const { args: shown, secretFile = '' } = mcpConfigAsFile(args);
  // The first 11 entries, up to the value of `--setting-sources`, don't depend on tools, so they
  // are skipped. `--strict-mcp-config` is missing because this run has account connectors.
  expect(shown.slice(11)).toEqual([
    ...['--plugin-dir', '.norv-skills', '--permission-mode', 'default', '--no-chrome'],
    ...['--tools', 'Read,WebSearch', '--mcp-config', SECRET_FILE_ARG],
    ...['--allowedTools', 'mcp__norv__remember,WebSearch,mcp__apps,mcp__computer_use'],
    ...['--disallowedTools', 'mcp__browser__browser_run_code_unsafe'],
    ...['--permission-prompt-tool', 'mcp__norv__request_approval'],
    ...['--settings', expect.any(String)],
    ...['--add-dir', '/a', '--add-dir', '/b', '--resume', 's0', '--json-schema', '{"type":"object"}'],
    ...['--max-budget-usd', '0.5', '--effort', 'high'],
  ]);
  expect(JSON.parse(shown[shown.indexOf('--settings') + 1] ?? '')).toEqual({
    permissions: { ask: ['Write', 'Edit', 'Read(//**/projects/*/memory/**)'] },
    attribution: { commit: '', pr: '' },
  });
  // The `norv` entry in `extraMcp` must lose to the daemon's own URL, which depends on `buildArgs`
  // spreading `extraMcp` first.
  expect(JSON.parse(secretFile).mcpServers).toEqual({
    norv: { type: 'http', url: 'http://norv/mcp/t1' },
    apps: { type: 'http', url: 'http://norv/apps/t2' },
    browser: { type: 'stdio', command: 'npx', args: ['mcp'] },
    computer_use: { type: 'http', url: 'http://norv/cu' },
  });
});

it.each([
  ['medium', 'sonnet'],
  ['high', 'claude-Haiku-9'],
] as const)('leaves out the effort %s of %s', (effort, model) => {
  expect(buildArgs({ ...run, model, effort }, 's1')).not.toContain('--effort');
});

// An unknown or unreadable version counts as too old. The parts compare as numbers: 2.1.30 is
// older than 2.1.299, although plain text order would say the opposite. The first case has a new
// enough version but nothing that needs attachments.
it.each([
  [{}, '2.1.358', '1'],
  [{ skills: true }, undefined, '1'],
  [{ skills: true }, 'neu', '1'],
  [{ skills: true }, '2.1.30', '1'],
  [{ skills: true }, '2.1.299', undefined],
  [{ appsMcpUrl: 'http://apps' }, '2.10.0', undefined],
])('disables file mentions and the memory for %o in version %s', (tools, version, allAttachments) => {
  const env = runEnv({ builtin: [], ...tools }, version);
  expect(env).toMatchObject({ CLAUDE_CODE_DISABLE_FILE_MENTIONS: '1', CLAUDE_CODE_DISABLE_AUTO_MEMORY: '1' });
  expect(env.CLAUDE_CODE_DISABLE_ATTACHMENTS).toBe(allAttachments);
});
