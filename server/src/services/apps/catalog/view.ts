/** The catalogue as clients see it: without header names, scopes, endpoints and effect rules. */
import type { CatalogApp, CatalogAppOption } from '@norv/shared/records/apps';
import { defaultApp } from '../oauth/defaults.ts';
import {
  appCatalog,
  type CatalogAppDef,
  type CatalogOptionDef,
  type CatalogSecretDef,
  logoForApp,
  targetOf,
} from './index.ts';

/**
 * Names each field instead of spreading the definition, so a new field stays in the daemon until
 * it is added here. Missing texts become null.
 */
export function catalogForUi(connectionCount: (appId: string) => number): CatalogApp[] {
  return appCatalog().map((app) => ({
    id: app.id,
    name: app.name,
    description: app.description,
    category: app.category,
    logo: logoForApp(app),
    source: app.source,
    docs: app.docs,
    featured: app.featured,
    available: app.available,
    reason: app.reason ?? null,
    searchTerms: app.searchTerms,
    hint: app.hint ?? null,
    transport: app.transport.type,
    target: targetOf(app),
    secrets: app.secrets.map(secretForUi),
    options: app.options.map(optionForUi),
    auth: app.auth,
    oauth: app.auth === 'oauth' ? oauthForUi(app) : null,
    connectionCount: connectionCount(app.id),
  }));
}

/** Whether the provider registers no clients by itself and this installation has no built-in client for it. */
export function needsOwnOAuthApp({ oauth }: CatalogAppDef): boolean {
  // Only an explicit `dcr: false` counts. Without `oauth`, or with `dcr` left out, the result is
  // false and `defaultApp` is not asked.
  return oauth?.dcr === false && !defaultApp(oauth.default);
}

/**
 * Leaves out `location`, `name`, `prefix` and `format`, which tell where and how the value is
 * sent.
 */
function secretForUi(secret: CatalogSecretDef): CatalogApp['secrets'][number] {
  const { key, label, helpUrl = null, hint = null, optional } = secret;
  return { key, label, helpUrl, hint, optional };
}

function optionForUi(option: CatalogOptionDef): CatalogAppOption {
  const { id, label, description = null } = option;
  // The schema allows a boolean or a string as default for either kind. A toggle is on only for
  // `true` itself, so the string "true" gives false; a text option turns `true` into "true".
  return option.kind === 'toggle'
    ? { id, label, description, kind: 'toggle', default: option.default === true }
    : { id, label, description, kind: 'text', default: String(option.default ?? '') };
}

/**
 * An OAuth app without an `oauth` section gets "optional" and two nulls.
 */
function oauthForUi(app: CatalogAppDef): CatalogApp['oauth'] {
  const { clientHelp = null, clientHint = null } = app.oauth ?? {};
  return { ownApp: needsOwnOAuthApp(app) ? 'required' : 'optional', clientHelp, clientHint };
}
