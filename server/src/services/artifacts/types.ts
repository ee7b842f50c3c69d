/** Input and result of a save, with the limits and errors that other services share. */

import type { Artifact, ArtifactKind } from '@norv/shared/records/artifact';
import type { LiveSchema } from '@norv/shared/records/live';
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';
import type { AppSourceChanges } from '#services/live/index.ts';

export type ArtifactsEngine = Pick<
  Engine,
  'store' | 'daemonOptions' | 'config' | 'tasks' | 'live' | 'memory' | 'workKey' | 'emit' | 'emitMessage'
>;

/** The largest content of one version in bytes, and the largest file that is read from an agent's folder. */
export const ARTIFACT_MAX_BYTES = 2_000_000;

export const EXTERNAL_ARTIFACT_REFUSED =
  'Aus einem Lauf von außen (Webhook, Artefakt) änderst du keine Live-Seite und kein Schema und schaltest nichts live — Daten schreibst du mit artifact_data, alles andere schlag im Text vor.';
/** A run from outside wanted to change a live page. */
export class LivePageRefused extends HttpError {
  constructor() {
    super(403, EXTERNAL_ARTIFACT_REFUSED);
  }
}

export const EXTERNAL_APP_SOURCE_REFUSED =
  'Aus einem Lauf von außen (Webhook, Artefakt) legst du keine App-Quelle an, änderst und entfernst keine und baust keine Seite mit App-Quelle um — schlag es dem Nutzer im Text vor.';

/**
 * The chat of the run that saves, and its task. For a file of a task that a chat saves, this is the task of the file.
 */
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
  /** A short description of the change. */
  change?: string;
  /** True makes the page live, and false makes it an ordinary page again. Undefined changes nothing. */
  live?: boolean;
  /** The schema of a live page, as returned by `normalizeSchema`. A save may add `writable` to its datasets. */
  schema?: LiveSchema;
  /** The version that the agent has read and built on. */
  baseVersion?: number;
  /** Whether a webhook or an artifact started the run. */
  fromOutside?: boolean;
}

export interface SaveOptions {
  /** Aborts a waiting or running conversion of Markdown. Nothing is saved then. */
  signal?: AbortSignal;
  /**
   * Whether the content is a task's result file. The number of conversions per agent is then not limited, and
   * Markdown that is too complex becomes a plain page if the artifact is new.
   */
  fromResult?: boolean;
}

export interface SaveResult {
  artifact: Artifact;
  /** Whether this created a new artifact. */
  created: boolean;
  /** Whether nothing was written, because content and title have not changed. */
  unchanged: boolean;
  /** Whether the artifact was live before. */
  wasLive: boolean;
  /** After a revision: the datasets to which people may still write, although the schema does not say so. */
  keptWritable?: string[];
  /** After a revision: the triggers that the new schema no longer has, so that they wake nobody any more. */
  lostTriggers?: string[];
  /** Set if the Markdown was too complex and was saved as a plain page with its text. */
  fallback?: true;
  appChanges: AppSourceChanges;
}
