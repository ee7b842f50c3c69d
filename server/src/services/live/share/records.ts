/** Stores an artifact's links as a list in the key-value table. The format of the records must not change. */

import { fields, isRecord, parseJson, textOf } from '@norv/shared/json';
import { NORV_KINDS } from '@norv/shared/records/live';
import type { Timestamp } from '@norv/shared/records/timestamp';
import type { HookSecret } from '#base/webhook-intake.ts';
import type { Store } from '#db/store/index.ts';
import { storedNames } from '../held/stored.ts';
import { ownEntry } from '../schema.ts';
import type { Release, ReleasedSource } from './shown.ts';

export interface LinkRecord extends HookSecret {
  id: string;
  name: string;
  /** The person who created it. */
  by: string;
  created: Timestamp;
  lastOpened: Timestamp | null;
  opens: number;
  datasets: Release;
  /** The datasets that the page showed when the link was created, and that its creator chose not to give out. */
  declined: string[];
}

const keyOf = (artifactId: string): string => `artifact-link:${artifactId}`;

/** Returns the links in the order of their creation. */
export function readLinks(store: Store, artifactId: string): LinkRecord[] {
  const stored = parseJson(store.readSetting(keyOf(artifactId))?.value);
  return Array.isArray(stored) ? stored.flatMap(toLink) : [];
}

export function saveLinks(store: Store, artifactId: string, links: readonly LinkRecord[]): void {
  if (links.length > 0) store.writeSetting(keyOf(artifactId), JSON.stringify(links));
  else store.deleteSetting(keyOf(artifactId));
}

/**
 * Lets the links show renamed datasets under their new names. Data that were not released stay hidden, even if they get
 * the name of released data or are joined with them. Call it before the data move.
 */
export function renameInLinks(
  store: Store,
  artifactId: string,
  renamed: readonly (readonly [from: string, into: string])[],
): void {
  if (renamed.length === 0) return;
  const isAffected = (name: string) => renamed.some((names) => names.includes(name));
  const filled = storedNames(store, artifactId).map(({ name }) => name);
  const stays = (name: string) => renamed.every(([from]) => from !== name);
  const links = readLinks(store, artifactId).map((link): LinkRecord => {
    const { datasets, declined } = link;
    const kept = Object.entries(datasets).filter(([name]) => !isAffected(name));
    const moved = renamed.flatMap(([from, into]) => {
      const source = ownEntry(datasets, from);
      const isOthers = filled.includes(into) || declined.includes(into);
      const joinsOthers = isOthers && stays(into) && ownEntry(datasets, into) === undefined;
      return source === undefined || joinsOthers ? [] : [[into, source] as const];
    });
    return {
      ...link,
      datasets: Object.fromEntries([...kept, ...moved]),
      declined: [
        ...declined.filter((name) => !isAffected(name)),
        ...renamed.flatMap(([from, into]) => (declined.includes(from) ? into : [])),
      ],
    };
  });
  saveLinks(store, artifactId, links);
}

/** Hides the dataset `into` in the links that do not show the dataset `from`, some of whose entries move there. */
export function joinInLinks(store: Store, artifactId: string, from: string, into: string): void {
  const links = readLinks(store, artifactId).map((link): LinkRecord => {
    // Null is a release without a source, which is the only one that covers entries.
    if (ownEntry(link.datasets, from) === null) return link;
    const datasets = Object.entries(link.datasets).filter(([name]) => name !== into);
    return { ...link, datasets: Object.fromEntries(datasets) };
  });
  saveLinks(store, artifactId, links);
}

function toLink(stored: unknown): LinkRecord[] {
  const { id, hash, datasets, ...more } = fields(stored);
  if (typeof id !== 'string' || typeof hash !== 'string' || !isRecord(datasets)) return [];
  const link: LinkRecord = {
    id,
    name: textOf(more.name),
    hash,
    sealed: textOf(more.sealed),
    by: textOf(more.by),
    created: textOf(more.created),
    lastOpened: textOf(more.lastOpened) || null,
    opens: Number(more.opens) || 0,
    datasets: Object.fromEntries(
      Object.entries(datasets).flatMap(([name, source]) => (isReleased(source) ? [[name, source]] : [])),
    ),
    declined: Array.isArray(more.declined) ? more.declined.filter((name) => typeof name === 'string') : [],
  };
  return [link];
}

const isReleased = (source: unknown): source is ReleasedSource =>
  source === null || source === 'app' || NORV_KINDS.some((kind) => kind === source);
