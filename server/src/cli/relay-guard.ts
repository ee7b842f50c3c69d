import { join } from 'node:path';
import { rootPath } from '#base/root.ts';
import { startGuard } from '#services/devices/relay/guard.ts';
import { applyEnv, DEFAULT_RELAY_PORT, type Installation } from '#services/installation/record.ts';
import { CliError } from './output.ts';

/** Runs the guard of a server that has only the relay, until a signal ends it. */
export async function relayGuard(installation: Installation): Promise<void> {
  applyEnv(installation);
  const { env } = process;
  const { NORV_GUARD_SK: sk, NORV_NORVD_PUB: norvdPub, NORV_DOMAIN: domain } = env;
  if (!sk || !norvdPub) {
    throw new CliError('NORV_GUARD_SK und NORV_NORVD_PUB fehlen (norvd setup --relay-only).');
  }
  await startGuard({
    relay: env.NORV_RELAY_URL || `ws://127.0.0.1:${env.NORV_RELAY_PORT || DEFAULT_RELAY_PORT}`,
    ...(domain ? { relayPublic: `wss://${domain}/relay` } : {}),
    sk,
    norvdPub,
    relayDir: env.NORV_RELAY_DIR || join(installation.dataDir, 'relay'),
    template: rootPath('relay', 'settings.yaml'),
  });
  // Keep the process running while the guard's own connection is interrupted.
  setInterval(() => {}, 2 ** 31 - 1);
}
