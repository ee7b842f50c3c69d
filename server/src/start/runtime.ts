import { join } from 'node:path';
import type { RuntimeStatus } from '@norv/shared/records/state';
import type { Engine } from '#engine/index.ts';
import type { RuntimeAdapter } from '#runtime/adapter.ts';
import { ClaudeCliAdapter } from '#runtime/claude/cli.ts';
import { CodexCliAdapter } from '#runtime/codex/cli.ts';
import { GrokCliAdapter } from '#runtime/grok/cli.ts';
import { MockAdapter } from '#runtime/mock/index.ts';
import { PriceList } from '#runtime/prices.ts';
import { trustedRoots } from '#services/config/trusted-roots.ts';
import type { Settings } from './env.ts';

/** Creates the runtime for Claude. Without a model, the mock runtime simulates all harnesses. */
export function createRuntime({ runtime, engine }: Settings): RuntimeAdapter {
  if (runtime.mock) return Object.assign(new MockAdapter(), { records: false });
  const claude = new ClaudeCliAdapter({ bin: runtime.claudeBin, keepApiKey: runtime.keepApiKey });
  claude.prices = new PriceList(join(engine.dataDir, 'prices.json'));
  return claude;
}

/** Adds the runtimes for Codex and Grok, which share the price list. The mock runtime simulates them itself. */
export function addMoreRuntimes(engine: Engine, { runtime, engine: { dataDir } }: Settings): void {
  if (!(engine.runtime instanceof ClaudeCliAdapter)) return;
  const { prices } = engine.runtime;
  const mountRoots = () => trustedRoots(engine);
  engine.runtime.mountRoots = mountRoots;
  engine.moreRuntimes = {
    codex: new CodexCliAdapter({
      bin: runtime.codexBin,
      prices,
      counterFile: join(dataDir, 'codex-tokens.json'),
    }),
    grok: new GrokCliAdapter({ bin: runtime.grokBin, prices, mountRoots }),
  };
}

/** How often a missing runtime is looked for. Many people install it while Norvd is running. */
const MISSING_CHECK_MS = 30_000;

/**
 * Checks in the background whether the runtime is installed, until it is. The returned function gives the current result
 * at any time.
 */
export function watchRuntime(
  engine: Pick<Engine, 'runtime' | 'claudeLoginMissing' | 'emit'>,
): () => RuntimeStatus {
  const { name } = engine.runtime;
  let status: RuntimeStatus = { name, ready: false, hint: 'wird geprüft…' };
  void check(true);
  return () => status;

  async function check(isFirst: boolean): Promise<void> {
    try {
      const { ready, hint } = await engine.runtime.check();
      status = { name, ready, hint };
      if (!ready) setTimeout(() => void check(false), MISSING_CHECK_MS).unref();
      const state = ready ? 'bereit' : 'NICHT bereit';
      if (ready || isFirst) console.log(`[norvd] Runtime ${name}: ${state}${hint ? ` — ${hint}` : ''}`);
      if (ready && engine.claudeLoginMissing()) console.warn(LOGIN_MISSING);
      // Wake-ups may have waited for the runtime.
      if (ready && !isFirst) engine.emit({ type: 'harness.updated' });
    } catch (error) {
      console.error(`[norvd] Runtime ${name} prüfen`, error);
    }
  }
}

const LOGIN_MISSING =
  '[norvd] Claude ist nicht angemeldet — Token in der App (Einstellungen › Modelle & Anmeldung) oder per norvd setup hinterlegen (D301)';
