/**
 * The files of artifact versions. Each version is a file that is never overwritten. Always use its path in the
 * database, because the versions of one artifact may be in several folders.
 */

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ArtifactKind } from '@norv/shared/records/artifact';
import { HttpError } from '#base/http-error.ts';
import { mkdirInside, readInside, writeInside } from '#base/safe-fs/index.ts';
import { guardFileWrite } from '#db/outage.ts';
import { ARTIFACT_MAX_BYTES, type ArtifactLocation, type ArtifactsEngine } from './types.ts';

/** The limit for reading. It is above the limit for new versions, so that every stored version stays readable. */
const VERSION_MAX_BYTES = 64 * 1024 * 1024;

const EXTENSION: Record<ArtifactKind, string> = { markdown: 'md', html: 'html' };

/** The artifact's folder in the creator's work folder. */
export function artifactFolder(
  engine: Pick<ArtifactsEngine, 'config' | 'workKey'>,
  agentId: string,
  { chatId, taskId }: ArtifactLocation,
  artifactId: string,
): string {
  return join(engine.config.keyWorkDir(engine.workKey(agentId, chatId, taskId)), 'artifacts', artifactId);
}

/** The folder for versions that other agents than the creator have made. No container can access it. */
export function sharedFolder({ config }: Pick<ArtifactsEngine, 'config'>, artifactId: string): string {
  return join(config.root, 'artifacts', artifactId);
}

/**
 * Writes a version and returns its path. Throws 409 if the agent has put a link in the way, and `StorageError` if the
 * disk is full or read-only.
 */
export function writeVersion(
  { config }: Pick<ArtifactsEngine, 'config'>,
  folder: string,
  version: number,
  kind: ArtifactKind,
  content: string,
): string {
  const path = join(folder, `v${version}.${EXTENSION[kind]}`);
  const anchor = config.workAnchor(path)?.folder;
  if (anchor === undefined) writePlainly(folder, path, content);
  else writeBelow(anchor, folder, path, content);
  return path;
}

export function writePlainly(folder: string, path: string, content: string | Uint8Array): void {
  guardFileWrite(() => {
    mkdirSync(folder, { recursive: true });
    writeFileSync(path, content);
  });
}

function writeBelow(anchor: string, folder: string, path: string, content: string): void {
  try {
    if (!guardFileWrite(() => mkdirInside(folder, anchor))) {
      throw new HttpError(409, 'Der Ordner des Artefakts ist eine Verknüpfung.');
    }
    if (guardFileWrite(() => writeInside(path, anchor, anchor, content))) return;
  } catch (error) {
    if (error instanceof HttpError) throw error;
    console.warn(`[norvd] ${path} nicht geschrieben`, error);
  }
  throw new HttpError(409, 'Die Fassung ließ sich nicht schreiben (Verknüpfung?).');
}

/** Reads a stored version. Returns null if the file is missing, too large or behind a link. */
export function readVersion({ config }: Pick<ArtifactsEngine, 'config'>, path: string): Buffer | null {
  const anchor = config.workAnchor(path)?.folder;
  if (anchor !== undefined) return readInside(path, anchor, anchor, VERSION_MAX_BYTES);
  try {
    return readFileSync(path);
  } catch {
    return null;
  }
}

/**
 * Reads a file inside `folder`, which the agent's container can change. Returns null if the file is missing, too
 * large, not a regular file or behind a link, or if the folder must not be shared.
 */
export function readAgentFile(
  { tasks }: Pick<ArtifactsEngine, 'tasks'>,
  agentId: string,
  path: string,
  folder: string,
): string | null {
  const anchor = tasks.mountRoot(agentId, folder);
  return anchor && (readInside(path, folder, anchor, ARTIFACT_MAX_BYTES)?.toString('utf8') ?? null);
}
