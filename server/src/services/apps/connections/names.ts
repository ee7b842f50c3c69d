/** Chooses the display names and slugs of connections. */
import { cut, trimTrailing } from '@norv/shared/text';
import { firstFree } from '#base/files/free-names.ts';
import { slugOf } from '#services/config/slug.ts';
import type { CatalogAppDef } from '../catalog/index.ts';
import type { ConnectionRows } from './rows.ts';

export const NAME_MAX = 80;

/**
 * Whether the name is taken for a connection of this owner. A person's connection is compared only with the person's
 * own and the shared ones, so that other people's names are never revealed. A shared connection is compared with all.
 */
export function nameTaken(
  rows: ConnectionRows,
  name: string,
  owner: string | null,
  except?: string,
): boolean {
  return rows.list(owner).some((row) => row.id !== except && nameKey(row.name) === nameKey(name));
}

/** The name itself, or the name with the first number that makes it free for this person. */
export function freeName(rows: ConnectionRows, base: string, person: string): string {
  const taken = new Set(rows.list(person).map(({ name }) => nameKey(name)));
  return firstFree(
    cut(base, NAME_MAX),
    (name) => taken.has(nameKey(name)),
    (number) => `${cut(base, NAME_MAX - 4)} ${number}`,
  );
}

/** The app's id, followed by whatever the wished name adds to the app's name: "Gmail Arbeit" gives `gmail-arbeit`. */
export function slugBase(app: CatalogAppDef, wishedName: string): string {
  const wished = slugOf(wishedName.normalize('NFC'));
  const repeated = [slugOf(app.name), app.id].find((lead) => `${wished}-`.startsWith(`${lead}-`));
  const addition = repeated ? wished.slice(repeated.length + 1) : wished;
  return addition ? `${app.id}-${addition}` : app.id;
}

/** A slug that no connection of the workspace has: at most `max` characters, and a number if needed. */
export function freeSlug(rows: ConnectionRows, base: string, max = 20): string {
  const stem = trimTrailing(slugOf(base.normalize('NFC')).slice(0, max), '-') || 'app';
  return firstFree(stem, (slug) => rows.hasSlug(slug));
}

function nameKey(name: string): string {
  return name.normalize('NFKC').toLocaleLowerCase('de').replaceAll('ß', 'ss').trim();
}
