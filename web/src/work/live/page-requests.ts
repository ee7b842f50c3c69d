/** The requests that a live page can send to its viewer: storing a dataset, an action and an instruction. */

import type { Fields } from '@norv/shared/json';
import { LIVE_LIMITS } from '@norv/shared/live/limits';
import { hasAppSource } from '@norv/shared/live/rules';
import type { Artifact } from '@norv/shared/records/artifact';
import type { LiveDataset } from '@norv/shared/records/live';
import { cut } from '@norv/shared/text';
import { api } from '../../client/api/index.ts';

const INSTRUCTION_MAX_CHARS = 2000;

export interface ShownPage {
  artifact: Pick<Artifact, 'id' | 'title' | 'schema'>;
  /** The shown version, and the latest one. */
  version: number;
  latest: number;
  theme: 'light' | 'dark';
  /** The page is shown on a wall display and may change nothing. */
  kiosk: boolean;
}

/** A request of the page that the person has to confirm. */
export type Confirmation = { key: number } & (
  | { kind: 'instruct'; text: string }
  | {
      kind: 'action';
      name: string;
      label: string;
      agentId: string;
      args: unknown;
      /**
       * The version of the page that asked. The action may be different in a later version, which the person hasn't
       * read.
       */
      version: number;
    }
);

/** A request's page, and what the person has done in it. */
export interface RequestScope extends ShownPage {
  old: boolean;
  /** The schema with which the page in the frame was loaded. */
  framedSchema: Artifact['schema'];
  /** Returns the present name of the dataset that the page means. */
  presentName(used: string): string;
  sealed: boolean;
  /** The request was triggered by a click or key press in the page. */
  gesture: boolean;
  /** Saves a dataset on top of the revision that the page had, which is 0 if it had no value. */
  save(name: string, value: unknown, rev: number): Promise<LiveDataset>;
  /** Lets the person decide later. Returns the answer for the page. */
  ask(item: DistributiveOmit<Confirmation, 'key'>): string;
}

type DistributiveOmit<T, K extends PropertyKey> = T extends unknown ? Omit<T, K> : never;

/**
 * The functions that execute each kind of request. They return the value for the page, and throw an error whose
 * message is the refusal.
 */
export const PAGE_REQUESTS = { set: setDataset, action: startAction, instruct };

async function setDataset(scope: RequestScope, { name: used, value = null, rev }: Fields): Promise<unknown> {
  const { artifact, framedSchema, presentName, latest, old, sealed, gesture } = scope;
  const name = typeof used === 'string' ? presentName(used) : used;
  if (old) throw new Error(`Eingaben nur in der aktuellen Version (v${latest}).`);
  const dataset = named(artifact.schema?.datasets, name);
  if (!dataset && named(framedSchema?.datasets, used)) {
    throw new Error(
      `„${name}“ nicht gespeichert: Die neue Fassung hat das nicht mehr. Kopier dir, was du getippt hast.`,
    );
  }
  if (typeof name !== 'string' || dataset?.writable !== 'user') {
    throw new Error(`„${name}“ ist nicht beschreibbar.`);
  }
  if (hasAppSource(framedSchema) && !sealed) {
    throw new Error(
      `„${name}“ nicht gespeichert: Diese Fassung zeigt App-Daten, die neue nicht mehr. Kopier dir, was du getippt hast.`,
    );
  }
  if (new Blob([jsonOf(value)]).size > LIVE_LIMITS.datasetBytes) throw new Error('Wert zu groß (max. 1 MB).');
  if (sealed && !gesture) throw new Error('Speichern nur nach einer Eingabe in der Seite.');
  const written = await scope.save(name, value, Number.isInteger(rev) ? Number(rev) : 0);
  return { rev: written.rev, updated: written.updated };
}

async function startAction(scope: RequestScope, { name, args = null }: Fields): Promise<unknown> {
  const { artifact, framedSchema, version, latest, old, ask } = scope;
  const action = named(artifact.schema?.actions, name);
  // A page that stayed when a new version came can start only what it was made for.
  const isChanged = jsonOf(named(framedSchema?.actions, name)) !== jsonOf(action);
  if (old || (action && isChanged)) throw new Error(`Aktionen nur in der aktuellen Version (v${latest}).`);
  if (typeof name !== 'string' || !action) throw new Error(`Aktion „${name}“ gibt es nicht.`);
  jsonOf(args);
  const answer = await api.artifactAction(artifact.id, name, args, version);
  return answer.ok ? undefined : ask({ kind: 'action', name, args, version, ...answer.confirm });
}

async function instruct({ ask }: RequestScope, { text }: Fields): Promise<unknown> {
  const instruction = cut(String(text ?? '').trim(), INSTRUCTION_MAX_CHARS);
  if (!instruction) throw new Error('Leere Anweisung.');
  return ask({ kind: 'instruct', text: instruction });
}

function named<T>(entries: Record<string, T> | undefined, name: unknown): T | undefined {
  return entries && typeof name === 'string' && Object.hasOwn(entries, name) ? entries[name] : undefined;
}

/** Converts a value to JSON. Messages can contain values without a JSON form, such as circular ones. */
function jsonOf(value: unknown): string {
  try {
    return JSON.stringify(value) ?? 'null';
  } catch {
    throw new Error('Der Wert ist kein JSON.');
  }
}
