import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import type { Store } from '#db/store/index.ts';

const GERMAN: Readonly<Record<string, string>> = { ä: 'ae', ö: 'oe', ü: 'ue', ß: 'ss' };

/** A name in letters, digits and hyphens alone; empty when it has none of them. */
export function slugOf(name: string): string {
  return name
    .toLowerCase()
    .replace(/[äöüß]/g, (letter) => GERMAN[letter] ?? letter)
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
}

/** The folder name for an agent of this name. */
export function slugify(name: string): string {
  return slugOf(name).slice(0, 40) || 'agent';
}

/** The folder name for an agent of this name in `agents`, numbered when another one has it already. */
export function freeSlug(store: Store, agents: string, name: string, ownId?: string): string {
  const taken = new Set(
    store
      .agents()
      .filter((agent) => agent.id !== ownId)
      .map((agent) => agent.slug),
  );
  const isFree = (slug: string) =>
    !taken.has(slug) && lstatSync(join(agents, slug), { throwIfNoEntry: false }) === undefined;
  const slug = slugify(name);
  if (isFree(slug)) return slug;
  for (let number = 2; ; number++) {
    if (isFree(`${slug}-${number}`)) return `${slug}-${number}`;
  }
}
