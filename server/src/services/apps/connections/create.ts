/**
 * Makes a connection from a catalogue app or a remote address. Own local servers are in `local.ts`.
 *
 * Keep in mind:
 * - Every operation in this folder checks all of its input first and then writes vault, row, bindings and audit entry
 *   in one transaction, so a refusal changes nothing.
 */

import type * as api from '@norv/shared/api/apps';
import { isOwner, memberOf } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { localTarget } from '#base/net-guard/index.ts';
import type { Unchecked } from '#base/unchecked.ts';
import { type CatalogAppDef, catalogApp, optionDefault } from '../catalog/index.ts';
import { needsOwnOAuthApp } from '../catalog/view.ts';
import type { Apps } from '../index.ts';
import {
  optionalRecord,
  optionalText,
  readAuthHeader,
  readName,
  readOptions,
  readSecret,
  TEXT_MAX,
} from './input.ts';
import { createCommand } from './local.ts';
import { freeName, freeSlug, slugBase } from './names.ts';
import type { ConnectionConfig, ConnectionRow, SecretRef } from './rows.ts';
import {
  bindingsSync,
  createSecret,
  keyOfSlug,
  type OAuthClientInput,
  readOAuthClient,
  storeOAuthClient,
} from './secrets.ts';

/** The values of a new connection, as they were sent. */
export interface NewConnection
  extends Unchecked<Omit<api.NewConnection, 'appId' | 'auth' | 'oauthClient' | 'command'>> {
  /** Absent for an own server. */
  appId?: string | null;
  auth?: 'token' | 'oauth';
  oauthClient?: OAuthClientInput | null;
  command?: Unchecked<NonNullable<api.NewConnection['command']>> | null;
}

type SecretDef = Omit<SecretRef, 'secretId'>;

const CATALOG_SLUG_MAX = 28;

/** Checks all values, and then writes the secrets and the row in one transaction. A refusal leaves nothing behind. */
export function createConnection(apps: Apps, values: NewConnection, by: string): ConnectionRow {
  const { store, vault, rows } = apps;
  const app = values.appId ? connectableApp(values.appId) : null;
  if (!app && values.command) return createCommand(apps, values.name, values.command, by);

  const url = app ? undefined : readAddress(values.url, by);
  const wishedName = readName(values.name);
  const name = freeName(rows, wishedName || (app?.name ?? new URL(url ?? '').hostname), by);
  const slug = app ? freeSlug(rows, slugBase(app, wishedName), CATALOG_SLUG_MAX) : freeSlug(rows, name);
  const holder = { userId: by, slug, name };

  const usesOAuth = (app ?? values).auth === 'oauth';
  const client = usesOAuth ? readOAuthClient(values.oauthClient, by) : null;
  if (app && !client && needsOwnOAuthApp(app)) {
    throw new HttpError(400, `${app.name} braucht eine eigene OAuth-App: Client-ID fehlt.`);
  }

  const given = optionalRecord(values.secrets, 'secrets');
  const secrets = (usesOAuth ? [] : secretDefs(app, slug, values.authHeader)).map((def) => {
    const input = readSecret(given, def.key, def) ?? (app ? undefined : readSecret(given, 'TOKEN', def));
    if (input?.secretId) vault.mustSee(input.secretId, by, `Secret für ${def.label} nicht gefunden`);
    else if (!input?.value && !def.optional) throw new HttpError(400, `${def.label} fehlt.`);
    return { def, input };
  });

  const defaults = Object.fromEntries(app?.options.map((option) => [option.id, optionDefault(option)]) ?? []);
  const config: ConnectionConfig = { url, options: { ...defaults, ...readOptions(app, values.options) } };
  if (usesOAuth) config.auth = 'oauth';

  return store.transaction(() => {
    if (client) config.oauth = storeOAuthClient(vault, holder, client);
    const secretRefs = secrets.map(({ def, input }) => ({
      ...def,
      secretId: input?.value ? createSecret(vault, holder, def, input.value) : input?.secretId || null,
    }));
    const transport = app?.transport.type === 'stdio' ? 'stdio' : 'http';
    const row = rows.insert({ ...holder, appId: app?.id ?? null, transport, config, secretRefs });
    bindingsSync(apps, row);
    const userId = memberOf(by) ?? undefined;
    store.audit('human', 'app.connected', row.id, { app: app?.id ?? 'custom', name, userId });
    return row;
  });
}

function connectableApp(appId: string): CatalogAppDef {
  const app = catalogApp(appId);
  if (!app) throw new HttpError(404, 'App nicht im Katalog');
  if (!app.available) {
    throw new HttpError(
      409,
      `${app.name} lässt sich noch nicht verbinden: ${app.reason ?? 'nicht verfügbar'}`,
    );
  }
  return app;
}

/** The address of an own remote server. A member's name that resolves to a private address is refused at each call. */
function readAddress(value: unknown, by: string): string {
  const address = optionalText(value, 'url', TEXT_MAX)?.trim() ?? '';
  if (!URL.canParse(address)) throw new HttpError(400, 'Eigene App: gültige MCP-URL angeben (https://…).');
  const url = new URL(address);
  const isLocalHttp = url.protocol === 'http:' && ['localhost', '127.0.0.1'].includes(url.hostname);
  if (url.protocol !== 'https:' && !isLocalHttp) throw new HttpError(400, 'Nur https-URLs (oder localhost).');
  const reason = isOwner(by) ? null : localTarget(url);
  if (reason) {
    throw new HttpError(
      403,
      `Server auf dem Rechner von norvd oder im lokalen Netz verbindet nur der Besitzer (${reason}).`,
    );
  }
  if (url.username || url.password) {
    throw new HttpError(400, 'Zugangsdaten nicht in die URL — dafür gibt es das Token-Feld.');
  }
  return address;
}

/** The secrets that the app defines, or the one optional token of an own server. */
function secretDefs(app: CatalogAppDef | null, slug: string, authHeader: unknown): SecretDef[] {
  if (app) return app.secrets.map(({ helpUrl, hint, ...def }) => def);
  const key = keyOfSlug(slug, 'TOKEN');
  return [{ key, label: 'Token', location: 'header', ...readAuthHeader(authHeader), optional: true }];
}
