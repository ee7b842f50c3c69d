/**
 * Reads the meta files of project folders for the sync. A folder whose stamp is unchanged is not read again, not even
 * after a restart: reading 400 files without following links would be the slowest part of a start with 200 projects.
 */

import { createHash } from 'node:crypto';
import { isRecord, parseJson } from '@norv/shared/json';
import { VERSION } from '@norv/shared/version';
import type { Store } from '#db/store/index.ts';
import type { ProjectPlace } from '#db/store/projects.ts';
import type { Projects } from './index.ts';
import { type MetaContent, metaFile, parseContent, readContent } from './meta-files.ts';
import { MEMORY_MD, PROJECT_MD } from './paths.ts';
import { idIn, type ProjectHeader } from './project-file.ts';
import type { ProjectTexts } from './valid-texts.ts';
import type { Stamp } from './walk.ts';

/**
 * A stamp is not reused until this long after the last change, because a file can change again without getting a new
 * time.
 */
const SETTLED_MS = 2_000;

/** The key of the stored snapshots in the key-value table. */
const STORE_KEY = 'project-readings';

/** The data that a sync needs from a project's two meta files. */
export type ProjectSnapshot = {
  /** The id that `PROJECT.md` carries. */
  id: string | null;
  /** A hash of both texts. */
  textHash: string;
  /** The stamp for which this snapshot may be reused; null if it may not. */
  stamp: string | null;
} & (
  | { state: 'valid'; header: ProjectHeader }
  | { state: 'broken'; error: string }
  /** `failed` is an error that may pass, and says nothing about whether the project still exists. */
  | { state: 'gone' | 'failed' }
);

/** Snapshots by the absolute path of their meta folder. */
export type ProjectSnapshots = Map<string, ProjectSnapshot>;

/** Reads a project's meta files, unless `cached` was read under the same stamp. `onValid` gets the texts that it read. */
export function readProject(
  projects: Projects,
  place: ProjectPlace,
  stamp: Stamp | null,
  cached?: ProjectSnapshot,
  onValid?: (texts: ProjectTexts) => void,
): ProjectSnapshot {
  if (stamp && cached?.stamp === stamp.value) return cached;
  const project = readContent(metaFile(projects, place, PROJECT_MD));
  if (project.state === 'failed')
    return { state: 'failed', id: null, textHash: cached?.textHash ?? '', stamp: null };
  if (project.state !== 'read') return { state: 'gone', id: null, textHash: '', stamp: null };

  const memory = readContent(metaFile(projects, place, MEMORY_MD));
  const isReusable = stamp && Date.now() - stamp.changedMs > SETTLED_MS && memory.state !== 'failed';
  const file = parseContent(project);
  const facts = {
    id: idIn(file),
    textHash: hashOf(project.text, memory),
    stamp: isReusable ? stamp.value : null,
  };
  if (file.ok) onValid?.({ projectMd: project.text, memory: memory.state === 'read' ? memory.text : null });
  return file.ok
    ? { ...facts, state: 'valid', header: file.header }
    : { ...facts, state: 'broken', error: file.error };
}

/** The snapshots that this version of the daemon stored at its last start. */
export function loadSnapshots(store: Store): ProjectSnapshots {
  const stored = parseJson(store.readSetting(STORE_KEY)?.value);
  const isUsable = isRecord(stored) && stored.version === VERSION && Array.isArray(stored.readings);
  return new Map(isUsable ? (stored.readings as [string, ProjectSnapshot][]) : []);
}

/** Stores the reusable snapshots for the next start, unless they are those that were loaded. */
export function saveSnapshots(store: Store, current: ProjectSnapshots, loaded: ProjectSnapshots): void {
  const readings = [...current].filter(([, { stamp }]) => stamp !== null);
  if (
    readings.length === loaded.size &&
    readings.every(([folder, reading]) => loaded.get(folder) === reading)
  )
    return;
  store.writeSetting(STORE_KEY, JSON.stringify({ version: VERSION, readings }));
}

function hashOf(projectMd: string, memory: MetaContent): string {
  return createHash('sha256')
    .update(`${projectMd.length}:${projectMd}${memory.state === 'read' ? memory.text : ''}`)
    .digest('base64');
}
