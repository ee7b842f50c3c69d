/**
 * The real Claude and Codex command lines, against which `test/peers` runs the adapters. They take some 700 MB, so
 * they are cached outside the checkout. Start them only through `test/peers/sandbox.ts`.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';

const CLAUDE_VERSION = '2.1.358';
const CODEX_VERSION = '0.156.1';

export const AGENT_CLI_PACKAGES = [
  `@anthropic-ai/claude-code@${CLAUDE_VERSION}`,
  `@openai/codex@${CODEX_VERSION}`,
];

export const AGENT_CLI_CACHE = `/var/cache/norv-tests/claude-${CLAUDE_VERSION}-codex-${CODEX_VERSION}`;

/** The native programs, relative to the cache. Unlike the packages' launchers, they need no newer Node. */
export const AGENT_CLI_PROGRAMS = {
  claude: 'node_modules/@anthropic-ai/claude-code-linux-x64/claude',
  codex: 'node_modules/@openai/codex-linux-x64/vendor/x86_64-unknown-linux-musl/bin/codex',
};

/** The sandbox needs root for its namespaces, and the programs above are built for x86-64 Linux. */
export function canRunAgentClis() {
  return process.platform === 'linux' && process.arch === 'x64' && process.getuid?.() === 0;
}

/** npm writes its hidden lock file last, so an interrupted installation does not count. */
export function agentClisInstalled() {
  const files = [...Object.values(AGENT_CLI_PROGRAMS), 'node_modules/.package-lock.json'];
  return files.every((file) => existsSync(join(AGENT_CLI_CACHE, file)));
}
