import type { DataSummary } from '@norv/shared/api/system';
import { API_VERSION, VERSION } from '@norv/shared/version';
import { machineName } from '#base/machine-name.ts';
import { isServer, mode, visibility } from '#base/mode.ts';
import type { Engine } from '#engine/index.ts';
import {
  FRESH_DEVICE_MS,
  hasUserData,
  IMPORT_MAX_BYTES,
  importPending,
  lastImport,
  usageCounts,
} from '#services/installation/import/index.ts';
import { updateInfo } from '#services/installation/update-hint.ts';
import { ownerOnly } from '../access/index.ts';
import type { Access, HttpContext } from '../context.ts';
import { SnapshotQueue } from '../realtime/snapshot.ts';
import type { Route } from '../router.ts';

/** The number of timings in one answer unless the request names another. */
const TIMINGS = 50;

/** The daemon's state, version and data. */
export function register(route: Route, engine: Engine, http: HttpContext): void {
  const snapshots = new SnapshotQueue(http);

  // Scripts, services and tests poll this route, so it must answer at once and wait for no other service.
  route('GET', '/api/health', () => {
    const { name, ready, hint } = http.options.runtimeStatus();
    return { ok: true, version: VERSION, runtime: { name, ready, hint } };
  });

  route('GET', '/api/version', () => ({
    version: VERSION,
    api: API_VERSION,
    mode: mode(),
    machine: machineName(),
    visibility: visibility(),
  }));

  route('GET', '/api/state', ({ req, query, user }) =>
    snapshots.add(req, user, { compact: query.get('compact') === '1' }),
  );

  route('GET', '/api/update', () => updateInfo(engine.daemonOptions.dataDir));

  route('GET', '/api/data/summary', ({ req }) => dataSummary(http, http.accessOf(req)));

  // The timings name the chats and tasks of all people.
  route('GET', '/api/runs/timings', ({ query, user }) => {
    ownerOnly(user);
    return engine.store.runTimings(Math.trunc(Number(query.get('limit'))) || TIMINGS);
  });
}

/** A summary of the stored data, and whether this caller may import the data of another installation. */
function dataSummary({ engine }: HttpContext, access: Access | null): DataSummary {
  const { dataDir } = engine.daemonOptions;
  const counts = usageCounts(engine.store.db);
  return {
    version: VERSION,
    mode: mode(),
    visibility: visibility(),
    counts,
    empty: !hasUserData(counts),
    masterKeyFromEnv: Boolean(process.env.NORV_SECRETS_MASTER_KEY?.trim()),
    maxBytes: IMPORT_MAX_BYTES,
    freshDevice:
      access?.kind === 'device' && engine.devices.freshlyPairedAsFirst(access.device.id, FRESH_DEVICE_MS),
    importAvailable: isServer(),
    pending: importPending(dataDir),
    lastImport: lastImport(dataDir),
  };
}
