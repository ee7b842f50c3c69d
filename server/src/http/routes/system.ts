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
import { field, picked } from '../body.ts';
import type { Access, HttpContext } from '../context.ts';
import { queryOf } from '../request.ts';
import type { Route } from '../router.ts';
import { SnapshotQueue } from '../snapshot.ts';

export function register(route: Route, engine: Engine, http: HttpContext): void {
  const { departments } = engine;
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

  route('GET', '/api/state', ({ req, user }) =>
    snapshots.add(req, user, { compact: queryOf(req).get('compact') === '1' }),
  );

  route('GET', '/api/update', () => updateInfo(engine.cfg.dataDir));

  route('GET', '/api/data/summary', ({ req }) => dataSummary(http, http.accessOf(req)));

  route('GET', '/api/departments', () => departments.all());

  route('POST', '/api/departments', ({ body }) =>
    departments.create(picked(body, 'name', 'symbol', 'parentId')),
  );

  route('POST', '/api/departments/order', ({ body }) => departments.reorder(field(body, 'ids')));

  route('PATCH', '/api/departments/:id', ({ params, body }) =>
    departments.update(params.id, picked(body, 'name', 'symbol', 'parentId', 'leadId')),
  );

  route('DELETE', '/api/departments/:id', ({ params, user }) => departments.remove(params.id, 'human', user));
}

/** A summary of the stored data, and whether this caller may import the data of another installation. */
function dataSummary({ engine }: HttpContext, access: Access | null) {
  const { dataDir } = engine.cfg;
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
