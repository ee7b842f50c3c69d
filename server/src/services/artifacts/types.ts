/** The input and the result of a save, with the limits and refusals that other services share. */

import type { Artifact, ArtifactKind } from '@norv/shared/records/artifact';
import type { LiveSchema } from '@norv/shared/records/live';
import type { Engine } from '#engine/index.ts';
import type { AppSourceChanges } from '#services/live/index.ts';

export type ArtifactsEngine = Pick<
  Engine,
  'store' | 'cfg' | 'config' | 'tasks' | 'live' | 'memory' | 'workKey' | 'emit' | 'emitMessage'
>;

/** The largest content of one version in bytes, and the largest file that is read from an agent's folder. */
export const ARTIFACT_MAX_BYTES = 2_000_000;

export const EXTERNAL_ARTIFACT_REFUSED =
  'Aus einem Lauf von außen (Webhook, Artefakt) änderst du keine Live-Seite und kein Schema und schaltest nichts live — Daten schreibst du mit artifact_data, alles andere schlag im Text vor.';
export const EXTERNAL_APP_SOURCE_REFUSED =
  'Aus einem Lauf von außen (Webhook, Artefakt) legst du keine App-Quelle an, änderst und entfernst keine und baust keine Seite mit App-Quelle um — schlag es dem Nutzer im Text vor.';

/** The chat of the run that saves, and its task or the task whose file a chat run saves. */
export interface ArtifactLocation {
  chatId: string;
  taskId: string | null;
}

export interface SaveInput {
  content: string;
  title?: string;
  /** Without a kind, Markdown becomes a page, unless it continues a Markdown document. */
  kind?: ArtifactKind;
  /** The artifact to revise. Without an id, the agent's own artifact of that title is revised. */
  artifactId?: string;
  /** A note on what changed. */
  change?: string;
  /** True makes the page live, and false makes it an ordinary page again. */
  live?: boolean;
  /** Must come from `normalizeSchema`. A save may add `writable` to its datasets. */
  schema?: LiveSchema;
  /** The version that the agent has read and built on. */
  baseVersion?: number;
  /** The run was started by a webhook or an artifact. */
  fromOutside?: boolean;
}

export interface SaveOptions {
  /** Ends a waiting or running conversion of Markdown. Nothing is saved then. */
  signal?: AbortSignal;
  /**
   * The content is a task's result file. The limit of conversions per agent does not apply, and Markdown that is too
   * complex becomes a plain page if the artifact is new.
   */
  fromResult?: boolean;
}

export interface SaveResult {
  artifact: Artifact;
  /** Version 1 was written. */
  created: boolean;
  /** Nothing was written, because content and title are the same as before. */
  unchanged: boolean;
  /** The artifact was live before. */
  wasLive: boolean;
  /** After a revision: the datasets that people may still write although the schema does not say so. */
  keptWritable?: string[];
  /** The Markdown was too complex, and a plain page with its text was saved. */
  fallback?: true;
  appChanges: AppSourceChanges;
}
