/** The login with which Claude runs, on this machine and in containers. */

import { join } from 'node:path';
import { HARNESSES } from '@norv/shared/harness';
import type { Harness } from '@norv/shared/records/agent';
import { truncate } from '@norv/shared/text';
import { isAborted, type RunEnd } from '#runtime/adapter.ts';
import { ComputerRefusedError } from '#services/computers/errors.ts';
import { ownerKey } from '#services/computers/keys.ts';
import type { LlmLeaseInfo } from '#services/harness/llm-proxy/index.ts';
import type { Engine } from '../index.ts';
import { usesMainRuntime } from './work.ts';

/** The vault entry with the token of the Claude subscription. */
const TARGET = 'claude-login';
const TOKEN = 'CLAUDE_CODE_OAUTH_TOKEN';
const API_KEY = 'ANTHROPIC_API_KEY';

type Login = Record<string, string>;

/** Whether a token is stored. Does not read the token, so the vault's access log gets no entry. */
export function tokenSet({ vault }: Pick<Engine, 'vault'>): boolean {
  return vault.systemSet(TARGET, TOKEN);
}

/** A version that changes with the stored token; null if there is none. */
export function tokenVersion({ vault }: Pick<Engine, 'vault'>): string | null {
  return vault.systemVersion(TARGET, TOKEN);
}

/** The login for runs on this machine. If it is null, the command line uses its own login. */
export function hostLoginEnv({ vault }: Pick<Engine, 'vault'>): Login | null {
  const token = vault.systemResolve(TARGET, TOKEN, { agentId: null });
  return token ? { [TOKEN]: token } : null;
}

/**
 * The login for Claude in a container; null if there is none. It is an empty object if the setting forces Claude into
 * the container, because the owner may then pass the login into every container.
 */
export function containerLogin(
  { vault, daemonOptions }: Pick<Engine, 'vault' | 'daemonOptions'>,
  { withToken = true, agentId = null }: { withToken?: boolean; agentId?: string | null } = {},
): Login | null {
  const token = withToken ? vault.systemResolve(TARGET, TOKEN, { agentId }) : null;
  if (token) return { [TOKEN]: token };
  const apiKey = daemonOptions.containerApiKey ? process.env[API_KEY] : undefined;
  if (apiKey) return { [API_KEY]: apiKey };
  return daemonOptions.claudeLocation === 'container' ? {} : null;
}

export function claudeLoginMissing(engine: Pick<Engine, 'runtime' | 'vault'>): boolean {
  const { runtime } = engine;
  return runtime.name === 'claude-cli' && !tokenSet(engine) && runtime.hasOwnLogin?.() === false;
}

/** How a run in an agent's computer signs in: with the model proxy's placeholder, or with these variables. */
export type ComputerLogin = { lease: LlmLeaseInfo } | { env: Login };

/**
 * The login of a run in the computer of this key. Every login for an agent's computer comes from here, also if the
 * computer is on a person's own machine. Claude's stays with the daemon. Codex and Grok need theirs in the container, so
 * only the owner's own computers get one. Throws `ComputerRefusedError` for any other.
 */
export function computerLogin(
  engine: Pick<Engine, 'vault' | 'daemonOptions' | 'harness' | 'runtime'>,
  key: string,
  {
    harness,
    isOnNode,
    ...run
  }: Pick<LlmLeaseInfo, 'baseUrl' | 'userId'> & { agentId: string; harness: Harness; isOnNode: boolean },
): ComputerLogin {
  if (usesMainRuntime(engine, harness)) {
    const lease = llmLease(engine, run);
    return lease ? { lease } : { env: {} };
  }
  if (!ownerKey(key)) {
    throw new ComputerRefusedError(`${HARNESSES[harness].name} arbeitet bisher nur für den Besitzer.`);
  }
  return { env: engine.harness.loginEnv(harness, { agentId: run.agentId, isOnNode }) };
}

/** The login that the model proxy adds to a run's requests. Null if the daemon knows no login. */
function llmLease(
  engine: Pick<Engine, 'vault' | 'daemonOptions'>,
  run: Pick<LlmLeaseInfo, 'agentId' | 'baseUrl' | 'userId'>,
): LlmLeaseInfo | null {
  const { agentId } = run;
  const login = containerLogin(engine, { agentId });
  const name = [TOKEN, API_KEY].find((known) => login?.[known]);
  if (!name) return null;
  const withToken = name === TOKEN;
  return {
    ...run,
    kind: withToken ? 'oauth' : 'api-key',
    // Read the login on every request, so that a changed token also applies to running turns.
    credential: () => containerLogin(engine, { withToken, agentId })?.[name] ?? null,
  };
}

/** Tests the login with a real run, which costs a little. Simultaneous calls share one run. */
export function checkClaudeRun(
  engine: Pick<Engine, 'runtime' | 'daemonOptions' | 'claudeCheck'>,
  timeoutMs = 90_000,
): Promise<{ ok: boolean; message: string }> {
  engine.claudeCheck ??= tryLogin(engine, timeoutMs).finally(() => {
    engine.claudeCheck = null;
  });
  return engine.claudeCheck;
}

async function tryLogin(
  { runtime, daemonOptions }: Pick<Engine, 'runtime' | 'daemonOptions'>,
  timeoutMs: number,
): Promise<{ ok: boolean; message: string }> {
  const run = runtime.start({
    prompt: 'Antworte nur mit: ok',
    system: 'Antworte so knapp wie möglich.',
    model: daemonOptions.conciergeModel,
    cwd: join(daemonOptions.dataDir, 'norv'),
    noLoginFallback: true,
  });
  const timer = setTimeout(() => run.cancel(), timeoutMs);
  let end: RunEnd | null = null;
  try {
    for await (const event of run.events) {
      if (event.type === 'done' || event.type === 'error') end = event;
    }
  } finally {
    clearTimeout(timer);
  }
  if (!end) return { ok: false, message: 'Lauf ohne Ergebnis beendet' };
  if (end.type === 'done') return { ok: true, message: truncate(end.text.trim(), 80) };
  if (isAborted(end)) {
    return { ok: false, message: `keine Antwort nach ${Math.round(timeoutMs / 1000)} s` };
  }
  return { ok: false, message: truncate(end.message, 400) };
}
