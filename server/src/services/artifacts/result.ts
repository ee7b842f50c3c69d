/** Turns the Markdown or HTML file of a finished task into an artifact, if the agent has not made one itself. */

import { extname, relative, resolve } from 'node:path';
import type { Artifact } from '@norv/shared/records/artifact';
import { HttpError } from '#base/http-error.ts';
import { liesInside } from '#base/safe-fs/open.ts';
import { readAgentFile } from './files.ts';
import { type MarkdownFailure, MarkdownRefused } from './markdown/index.ts';
import {
  ARTIFACT_MAX_BYTES,
  type ArtifactLocation,
  type ArtifactsEngine,
  LivePageRefused,
  type SaveInput,
  type SaveResult,
} from './types.ts';

/** The prefix of the key for the version of a page that was last made from a task's result. The task's id follows. */
const PAGE_KEY = 'task:result-page:';
const RESULT_FILE = /\.(?:md|markdown|html?)$/i;

const REFUSED_WHY: Record<MarkdownFailure, string> = {
  complex: 'das Markdown ist zu aufwendig zum Umwandeln, die bestehende Fassung bleibt',
  queue: 'gerade entstehen zu viele Seiten aus Markdown',
  busy: 'gerade entstehen zu viele Seiten aus Markdown',
  aborted: 'die Umwandlung wurde abgebrochen',
  failed: 'die Umwandlung ist gescheitert',
};

/** A file on a result card. `path` is relative to the task's work folder. */
export interface ResultFile {
  name: string;
  path: string;
}

/** A finished task with its result. */
export interface TaskResult {
  agentId: string;
  location: ArtifactLocation & { taskId: string };
  /** The task's work folder. */
  folder: string;
  title: string;
  files: readonly ResultFile[];
}

export function resultSource(
  { store }: ArtifactsEngine,
  taskId: string,
  files: readonly ResultFile[],
): ResultFile | null {
  const made = store.readSetting(PAGE_KEY + taskId)?.value;
  const pages = store.artifacts({ taskId }, 2);
  // A corrected result gets a new version of its page, unless the agent has changed that page or made another one.
  if (pages.some((page) => page.live || versionText(page) !== made)) return null;
  return files.find(({ path }) => RESULT_FILE.test(path)) ?? null;
}

function versionText({ id, version }: Artifact): string {
  return `${id} v${version}`;
}

/**
 * Turns the file into an artifact. Calls `notice` with one sentence if that fails or if the page only quotes the
 * text.
 */
export async function fromResult(
  engine: ArtifactsEngine,
  { agentId, location, folder, title, files }: TaskResult,
  save: (input: SaveInput) => Promise<SaveResult>,
  notice: (text: string) => void,
): Promise<Artifact | null> {
  const { store } = engine;
  const { taskId } = location;
  const source = resultSource(engine, taskId, files)?.path;
  if (source === undefined) return null;
  const content = readAgentFile(engine, agentId, resolve(folder, source), folder);
  if (content === null) {
    notice(`Aus „${source}“ wurde kein Artefakt: ${whyUnread(engine, agentId, folder, source)}`);
    return null;
  }

  const isPage = /^\.html?$/i.test(extname(source));
  const artifactId = store.artifacts({ taskId }, 1)[0]?.id;
  try {
    const { artifact, fallback } = await save({
      title,
      content,
      ...(artifactId && { artifactId }),
      ...(isPage && { kind: 'html' }),
    });
    store.writeSetting(PAGE_KEY + taskId, versionText(artifact));
    if (fallback) {
      notice(
        `„${source}“ ist als Seite mit dem Markdown-Text gespeichert, nicht gestaltet: das Markdown ist zu aufwendig zum Umwandeln.`,
      );
    }
    return artifact;
  } catch (error) {
    if (!(error instanceof HttpError)) throw error;
    notice(refusalNotice(error, source, title));
    return null;
  }
}

function whyUnread({ tasks }: ArtifactsEngine, agentId: string, folder: string, source: string): string {
  const mayShare =
    liesInside(relative(folder, resolve(folder, source))) && tasks.mountRoot(agentId, folder) !== null;
  if (!mayShare) return 'die Datei liegt nicht in einem Ordner, den Norvd teilen darf.';
  const maxMb = Math.round(ARTIFACT_MAX_BYTES / (1024 * 1024));
  return `die Datei fehlt, ist größer als ${maxMb} MB oder eine Verknüpfung liegt im Weg.`;
}

function refusalNotice(error: HttpError, source: string, title: string): string {
  if (error instanceof MarkdownRefused) {
    return `Aus „${source}“ wurde keine neue Fassung: ${REFUSED_WHY[error.reason]}. Das Ergebnis steht im Chat.`;
  }
  if (error instanceof LivePageRefused) {
    return `Aus „${source}“ wurde kein Artefakt: „${title}“ ist eine Live-Seite, und ein Auftrag von außen ändert sie nicht. Das Ergebnis steht im Chat.`;
  }
  return `Aus „${source}“ wurde kein Artefakt: ${error.message}`;
}
