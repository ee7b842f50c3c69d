import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import { SLUG_MAX, slugOf } from '@norv/shared/slug';
import { firstFree } from '#base/files/free-names.ts';
import type { Store } from '#db/store/index.ts';

export { slugOf };

/** The folder name for an agent of this name. */
export function slugify(name: string): string {
  return slugOf(name).slice(0, SLUG_MAX) || 'agent';
}

/** The folder name for an agent of this name in `agents`, numbered when another one has it already. */
export function freeSlug(store: Store, agents: string, name: string, ownId?: string): string {
  const taken = new Set(
    store
      .agents()
      .filter((agent) => agent.id !== ownId)
      .map((agent) => agent.slug),
  );
  return firstFree(
    slugify(name),
    (slug) => taken.has(slug) || lstatSync(join(agents, slug), { throwIfNoEntry: false }) !== undefined,
  );
}
