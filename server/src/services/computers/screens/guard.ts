/**
 * Refuses computers of other people if their browser can be controlled without the container's secret, as with older
 * images.
 */

import { UnguardedCdpError } from '../errors.ts';
import { containerName, isOutsideKey, ownerKey } from '../keys.ts';
import type { ComputerManager } from '../manager/index.ts';
import { CDP_PORT } from '../manager/run-args.ts';
import { stopComputer } from '../manager/stop.ts';
import type { CdpProbeResult, RuntimeState } from '../manager/types.ts';

export const UNGUARDED_CDP = 'Computer-Image ohne Schutz der Fernsteuerung — Image aktualisieren';
export const UNCHECKED_CDP =
  'Schutz der Fernsteuerung ließ sich nicht prüfen — Image aktualisieren oder später erneut versuchen';

/** The longest wait for a clear answer, because the service behind the port may still be starting. */
const CDP_PROBE_MS = 20_000;

/**
 * Asks the port (`$1`) without the secret, for up to `$2` seconds. The script runs inside the container, because on
 * the host Docker accepts every connection itself. curl's exit codes: 7 refused, 28 timed out, and 52 or 56 for a
 * connection that was closed without an answer, as an unguarded forwarder does while no browser is behind it.
 */
export const CDP_PROBE_SCRIPT = `command -v curl >/dev/null 2>&1 || { echo unknown; exit 0; }
end=$(($(date +%s) + $2))
while :; do
  status=$(curl -q -s --noproxy '*' -m 2 -o /dev/null -w '%{http_code}' "http://127.0.0.1:$1/json/version")
  case "$?:$status" in
    0:403) echo guarded; exit 0 ;;
    0:2?? | 52:* | 56:*) echo open; exit 0 ;;
    7:* | 28:*) ;;
    *) echo unknown; exit 0 ;;
  esac
  [ "$(date +%s)" -lt "$end" ] || { echo none; exit 0; }
  sleep 0.3
done`;

/** Calls at the same time share one probe. A clear answer is kept, so later calls do not probe again. */
export async function guardCdp(manager: ComputerManager, key: string, state: RuntimeState): Promise<void> {
  let probed: CdpProbeResult | undefined;
  if (!state.cdpGuard) {
    state.cdpProbe ??= probeCdp(manager, key, state).finally(() => {
      state.cdpProbe = undefined;
    });
    probed = await state.cdpProbe;
  }
  const result = state.cdpGuard ?? probed;
  if (ownerKey(key) || (result !== 'open' && result !== 'unknown')) return;

  const hint = result === 'open' ? UNGUARDED_CDP : UNCHECKED_CDP;
  const { status, control } = state.info;
  // An outside computer needs no stop here, because it is discarded as soon as no run uses it.
  if (!isOutsideKey(key) && state.active === 0 && control !== 'human' && status === 'running') {
    stopComputer(manager, key)
      .then(() => manager.setInfo(key, { hint }))
      .catch(() => {});
  }
  throw new UnguardedCdpError(hint);
}

async function probeCdp(manager: ComputerManager, key: string, state: RuntimeState): Promise<CdpProbeResult> {
  const port = state.cdpPort;
  if (port === undefined) return 'none';
  const name = containerName(key, manager.instance);
  const args = ['exec', name, 'sh', '-c', CDP_PROBE_SCRIPT, 'sh', `${CDP_PORT}`, `${CDP_PROBE_MS / 1000}`];
  const output = (await manager.docker(args, CDP_PROBE_MS + 10_000).catch(() => '')).trim();
  if (state.cdpPort !== port) return 'stale';

  switch (output) {
    case 'guarded':
      state.cdpGuard = output;
      return output;
    case 'open': {
      state.cdpGuard = output;
      const refusal = ownerKey(key) ? '' : ' (Computer verweigert)';
      console.warn(
        `[computer] ${name}: Fernsteuerung (CDP) ohne Geheimnis erreichbar — ${UNGUARDED_CDP}${refusal}`,
      );
      if (ownerKey(key)) manager.setInfo(key, { hint: UNGUARDED_CDP });
      return output;
    }
    case 'none':
      // An unanswered probe takes the full time. Store the result, so that the owner's next runs do not wait again.
      if (ownerKey(key)) state.cdpGuard = 'silent';
      return output;
    default:
      return output === 'unknown' ? output : 'failed';
  }
}
