/** Finds a service's logo in the manifest that ships with the web interface. */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { rootPath } from '#base/root.ts';
import { parseUrl } from '#base/url.ts';
import type { CatalogAppDef } from './schema.ts';

export const BRANDS_DIR = rootPath('web', 'public', 'brands', 'apps');

interface BrandEntry {
  slug: string;
  name: string;
  file: string;
  /** The icon set that the file comes from. */
  source: string;
  /** Other names and host names of the service. */
  aliases?: string[];
}

/** A brand with its slug, name and aliases in normalised form. */
type IndexedBrand = BrandEntry & { keys: string[] };

let brands: IndexedBrand[] | undefined;

/** The manifest's brands, read on first use. Empty if the file is missing; throws while it is not JSON. */
export function brandsManifest(): readonly IndexedBrand[] {
  brands ??= readManifest().map((brand) => ({
    ...brand,
    keys: [brand.slug, ...[brand.name, ...(brand.aliases ?? [])].map(normalize)],
  }));
  return brands;
}

/** The logo's path for the first key that matches a brand. A key is a slug, a name, an alias or a host name. */
export function logoFor(...keys: (string | null | undefined)[]): string | null {
  for (const key of keys) {
    const brand = key ? findBrand(key) : undefined;
    if (brand) return `/brands/apps/${brand.file}`;
  }
  return null;
}

/** The logo of a server that is not in the catalogue. */
export function logoForUrl(name: string, url: string | null | undefined): string | null {
  return logoFor(name, parseUrl(url)?.hostname);
}

export function logoForApp(app: CatalogAppDef): string | null {
  return logoFor(app.brand ?? app.id, app.name);
}

/** The logo of a connection: its catalogue app's, or else the one for its name or address. */
export function logoForConnection(
  app: CatalogAppDef | null,
  name: string,
  url?: string | null,
): string | null {
  return app ? logoForApp(app) : logoForUrl(name, url);
}

function readManifest(): BrandEntry[] {
  const path = join(BRANDS_DIR, 'manifest.json');
  return existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')).brands : [];
}

function findBrand(key: string): BrandEntry | undefined {
  const normalized = normalize(key);
  const host = key.includes('.') ? key.toLowerCase() : '';
  return brandsManifest().find(
    ({ keys, aliases }) => keys.includes(normalized) || aliases?.some((alias) => host.endsWith(`.${alias}`)),
  );
}

function normalize(key: string): string {
  return key
    .toLowerCase()
    .replaceAll('&', 'and')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
}
