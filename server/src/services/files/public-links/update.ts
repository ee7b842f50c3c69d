/** Changes the settings. First deletes the open links, because that needs the previous configuration. */

import { type Fields, textOf } from '@norv/shared/json';
import {
  normalizeEndpoint,
  PUBLIC_LINK_REGION_DEFAULT,
  type PublicLinksConfig,
  publicLinksErrors,
} from '@norv/shared/public-links';
import { HttpError } from '#base/http-error.ts';
import { type DeleteContext, deleteWhere } from './delete.ts';
import { readPendingLinks } from './register.ts';
import {
  boundSecret,
  changeSettings,
  fingerprintOf,
  isTested,
  placeOf,
  readSettings,
  type StoredSettings,
  storeSecret,
} from './settings.ts';

/** Throws `HttpError` if a value is refused. Fields that are missing in the body keep their value. */
export async function updateSettings(context: DeleteContext, body: Fields): Promise<void> {
  const { engine } = context;
  const previous = readSettings(engine);
  const change = changeFrom(body);
  const secret = typeof body.secret === 'object' ? asField(body.secret) : textOf(body.secret).trim();
  const wanted = { ...previous.config, ...change };
  const [error] = Object.values(
    publicLinksErrors(wanted, secret, { secretSet: boundSecret(engine) !== null }),
  );
  if (error) throw new HttpError(400, error);

  const isNewPlace = JSON.stringify(placeOf(wanted)) !== JSON.stringify(placeOf(previous.config));
  if (isNewPlace || secret) await deleteOpenLinks(context, previous);

  engine.store.transaction(() => {
    // Read the settings again, because others may have been saved while links were being deleted.
    const current = readSettings(engine);
    const config = { ...current.config, ...change };
    config.endpoint = normalizeEndpoint(config.endpoint) ?? config.endpoint;
    if (secret) storeSecret(engine, secret);
    const staysTested = isTested(engine, { config, testedHash: current.testedHash });
    const enabled = current.enabled && staysTested;
    const untested = { testedHash: null, lastTest: null, warnings: [] };
    changeSettings(engine, { config, enabled, ...(staysTested ? {} : untested) });
    engine.store.audit('human', 'public_links.settings', null, {
      ...config,
      secret: secret ? 'neu' : 'behalten',
      enabled,
    });
    if (current.enabled && !enabled) auditSwitchedOff(context, 'Konfiguration geändert');
  });
}

/** Switches the links off and deletes them. Throws if a link stays that is still valid. */
async function deleteOpenLinks(context: DeleteContext, previous: StoredSettings): Promise<void> {
  const { engine } = context;
  const fingerprint = fingerprintOf(engine, previous.config);
  if (!fingerprint) return;
  if (previous.enabled) {
    changeSettings(engine, { enabled: false });
    auditSwitchedOff(context, 'Konfiguration wird geändert');
  }
  await deleteWhere(context, previous, () => true);

  const left = readPendingLinks(engine).filter((link) => link.fingerprint === fingerprint);
  const now = engine.now().toISOString();
  // Expired links do not block the change. If their key has been revoked, they can never be deleted.
  if (left.every(({ expires }) => expires <= now)) return;
  const reason = left.findLast(({ lastError }) => lastError)?.lastError ?? null;
  engine.store.audit('human', 'public_links.settings_refused', null, { open: left.length, reason });
  const count = left.length === 1 ? 'Ein offener Link ließ' : `${left.length} offene Links ließen`;
  throw new HttpError(
    409,
    `${count} sich mit der bisherigen Konfiguration nicht löschen${reason ? ` (${reason})` : ''}. Die neue Konfiguration ist nicht gespeichert, öffentliche Links sind aus. Prüf den bisherigen Speicher und speichere noch einmal.`,
  );
}

function auditSwitchedOff({ engine }: DeleteContext, reason: string): void {
  engine.store.audit('norv', 'public_links.enabled', null, { enabled: false, reason });
}

/** The fields of a request's body, in the form in which they are checked. */
function changeFrom(body: Fields): Partial<PublicLinksConfig> {
  const change: Fields = {};
  for (const name of ['endpoint', 'bucket', 'prefix', 'accessKeyId']) {
    if (body[name] !== undefined) change[name] = asField(body[name]);
  }
  if (body.region !== undefined)
    change.region = asField(body.region).toLowerCase() || PUBLIC_LINK_REGION_DEFAULT;
  if (body.pathStyle !== undefined) change.pathStyle = body.pathStyle;
  if (body.minutes !== undefined) change.minutes = asNumber(body.minutes);
  return change;
}

/** Converts a field to text. An object or a list becomes "?", which every field refuses with its own message. */
function asField(value: unknown): string {
  return typeof value === 'object' && value !== null ? '?' : String(value ?? '').trim();
}

function asNumber(value: unknown): number {
  return typeof value === 'string' && value.trim()
    ? Number(value)
    : typeof value === 'number'
      ? value
      : Number.NaN;
}
