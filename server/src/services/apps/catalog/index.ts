/**
 * The catalogue of apps that people can connect without knowing MCP: one JSON file per app, shipped with the daemon.
 *
 * The files are read and checked once, at the daemon's start. A broken file ends the daemon.
 * Header names, scopes and effect rules stay in the daemon; clients get the reduced view of `view.ts`.
 *
 * Keep in mind:
 * - A local app names an exact package version, and its `effects` have a rule for each tool of that version. After
 *   raising it, `test/peers/app-catalog.test.ts` shows the new tools, and the ones that are gone.
 * - `vitest -u` on this folder rewrites `app.schema.json` and `apps.cache.json`, with which a start skips the
 *   validation while no file has changed.
 * - The daemon finds `server/catalog/apps/` and the logo manifest in `web/public/brands/apps/` through `rootPath`, so
 *   every package of the daemon must ship both.
 */

import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { fields, parseJson } from '@norv/shared/json';
import { lazily } from '@norv/shared/lazily';
import { rootPath } from '#base/root.ts';
import { sha256Hex } from '#base/sha256.ts';
import { AppDefSchema, type CatalogAppDef, type CatalogOptionDef } from './schema.ts';

export { logoFor, logoForApp, logoForConnection, logoForUrl } from './logos.ts';
export type { CatalogAppDef, CatalogOptionDef, CatalogSecretDef } from './schema.ts';

export const CATALOG_APPS_DIR = rootPath('server', 'catalog', 'apps');

/**
 * Holds the result of `loadCatalog` for the shipped files and a digest of these files. A test fails when the cache is
 * outdated.
 */
export const CATALOG_CACHE_FILE = rootPath('server', 'catalog', 'apps.cache.json');

/** All apps, in the order of their file names. Throws if a file is broken. */
export const appCatalog: () => readonly CatalogAppDef[] = lazily(() => cachedCatalog() ?? loadCatalog());

/** Reads every definition in the folder. Throws at the first bad file, naming all of its faults. */
export function loadCatalog(dir = CATALOG_APPS_DIR): CatalogAppDef[] {
  return definitionFiles(dir).map((file) => {
    try {
      return readDefinition(dir, file);
    } catch (error) {
      throw new Error(`Katalog ${file}: ${errorText(error)}`);
    }
  });
}

/**
 * Returns the cached definitions, which saves validating unchanged files at every start. Null without a cache, and
 * after a file was changed, added or removed.
 */
export function cachedCatalog(dir = CATALOG_APPS_DIR): CatalogAppDef[] | null {
  if (!existsSync(CATALOG_CACHE_FILE)) return null;
  const { digest, apps } = fields(parseJson(readFileSync(CATALOG_CACHE_FILE, 'utf8')));
  return digest === catalogDigest(dir) ? (apps as CatalogAppDef[]) : null;
}

export function catalogDigest(dir = CATALOG_APPS_DIR): string {
  const texts = definitionFiles(dir).flatMap((file) => [file, readFileSync(join(dir, file), 'utf8')]);
  return sha256Hex(texts.join('\0'));
}

export function catalogApp(appId: string | null | undefined): CatalogAppDef | null {
  return appCatalog().find(({ id }) => id === appId) ?? null;
}

/** The address or command line that is shown for an app. Catalogue commands hold no secrets. */
export function targetOf({ transport }: CatalogAppDef): string {
  switch (transport.type) {
    case 'http':
      return transport.url;
    case 'internal':
      return transport.api;
    case 'stdio':
      return [transport.command, ...transport.args].join(' ');
  }
}

/** The value of an option that a connection has not set. */
export function optionDefault(option: CatalogOptionDef): boolean | string {
  return option.default ?? (option.kind === 'toggle' ? false : '');
}

function definitionFiles(dir: string): string[] {
  return readdirSync(dir)
    .filter((file) => file.endsWith('.json'))
    .sort();
}

function readDefinition(dir: string, file: string): CatalogAppDef {
  // With `jitless`, zod does not compile the schema, which would take longer than it saves for so few files.
  const parsed = AppDefSchema.safeParse(JSON.parse(readFileSync(join(dir, file), 'utf8')), { jitless: true });
  if (!parsed.success) {
    const faults = parsed.error.issues.map(
      ({ path, message }) => `${path.join('.') || '(wurzel)'}: ${message}`,
    );
    throw new Error(faults.join('; '));
  }
  const { $schema, schemaVersion, ...app } = parsed.data;
  if (`${app.id}.json` !== file) throw new Error(`id „${app.id}“ passt nicht zum Dateinamen`);
  return app;
}
