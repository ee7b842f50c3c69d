/**
 * Decides whether an agent may save a content, and in which form. Each save calls this twice: before a conversion, so
 * that a refused call starts no child process, and again before writing, because other saves may have finished
 * meanwhile.
 */

import { extname } from 'node:path';
import { hasAppSource } from '@norv/shared/live/rules';
import type { Artifact, ArtifactKind } from '@norv/shared/records/artifact';
import type { LiveSchema } from '@norv/shared/records/live';
import { cut, joinNames, singleLine } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import type { AppSourceChanges } from '#services/live/index.ts';
import { dataAsHtml } from './check/data-as-html.ts';
import { CheckedPage } from './check/page.ts';
import {
  ARTIFACT_MAX_BYTES,
  type ArtifactLocation,
  type ArtifactsEngine,
  EXTERNAL_APP_SOURCE_REFUSED,
  LivePageRefused,
  type SaveInput,
} from './types.ts';

const TITLE_MAX = 120;

/** The number of lines that a refusal names. */
const LINES_MAX = 10;

/** Matches the beginning of an HTML page, which may also be a part of its head or a marker of the artifact kit. */
const HTML_START = /^\s*(?:<!doctype html|<(?:html|head|body|title|style|meta)[\s>]|<!-- tessel:)/i;

/**
 * Matches the object `norv`, through which a live page reads its data, but neither the kit's stylesheet `norv.css` nor
 * attributes such as `data-norv-css`.
 */
const USES_BRIDGE = /(?<!-)\bnorv\b(?!-|\.css)/;

const KIND_NAMES: Record<ArtifactKind, string> = {
  html: 'eine HTML-Seite',
  markdown: 'ein Markdown-Dokument',
};

export interface CheckedSave {
  /** The title from the call; empty if it gave none. */
  title: string;
  /** The artifact to revise, or null for a new one. */
  previous: Artifact | null;
  kind: ArtifactKind;
  /** Whether the content is Markdown that is to be converted into a page. */
  convert: boolean;
  /** The title for a converted page. */
  pageTitle: string;
  /** The schema if the artifact becomes or stays live. */
  schema: LiveSchema | null;
  appChanges: AppSourceChanges;
}

export function detectKind(content: string, fileName?: string): ArtifactKind {
  if (fileName !== undefined) return /^\.html?$/i.test(extname(fileName)) ? 'html' : 'markdown';
  return HTML_START.test(content) ? 'html' : 'markdown';
}

export function normalizeTitle(title: string | undefined): string {
  return cut(singleLine(title ?? ''), TITLE_MAX);
}

export function checkSize(bytes: number): void {
  if (bytes <= ARTIFACT_MAX_BYTES) return;
  const message = `Zu groß (${Math.round(bytes / 1000)} kB, max. ${ARTIFACT_MAX_BYTES / 1_000_000} MB)`;
  throw new HttpError(413, message);
}

/** Throws an error for the first rule that the save breaks. Changes nothing. */
export function checkSave(
  engine: ArtifactsEngine,
  agentId: string,
  location: ArtifactLocation,
  input: SaveInput,
): CheckedSave {
  if (!engine.store.agent(agentId)) throw new HttpError(404, 'Agent nicht gefunden');
  if (!/\S/.test(input.content)) throw new HttpError(400, 'Leerer Inhalt');
  checkSize(Buffer.byteLength(input.content));

  const title = normalizeTitle(input.title);
  const isOutside =
    input.fromOutside === true || (location.taskId !== null && engine.tasks.externalOrigin(location.taskId));
  const previous = findPrevious(engine, agentId, location, input, title, isOutside);
  if (isOutside && (previous?.live || previous?.liveOff)) {
    throw new LivePageRefused();
  }

  const { kind, convert } = kindOf(input, previous);
  if (previous && previous.kind !== kind) {
    const message = `„${previous.title}“ ist ${KIND_NAMES[previous.kind]} — die Art kann nicht wechseln. Nimm einen anderen Titel für ein neues Artefakt.`;
    throw new HttpError(400, message);
  }

  if (input.live === false && input.schema) {
    throw new HttpError(400, 'live false und schema widersprechen sich — eins von beiden.');
  }
  if (previous) {
    checkMaintainer(engine, agentId, previous, input);
    const refusal = input.live === false && previous.live ? engine.live.endRefusal(previous) : null;
    if (refusal) throw new HttpError(409, refusal);
    checkBaseVersion(engine, agentId, location, previous, input.baseVersion);
  }
  const schema = effectiveSchema(engine, previous, kind, input);
  const isLive = schema !== null || (previous?.live === true && input.live !== false);
  if (isLive && !convert) checkLivePage(input.content);
  const appChanges = checkAppSources(engine, previous, schema, isOutside);
  if (!previous && title === '') throw new HttpError(400, 'Titel fehlt');

  return {
    title,
    previous,
    kind,
    convert,
    pageTitle: title || previous?.title || 'Dokument',
    schema,
    appChanges,
  };
}

function findPrevious(
  { store, live }: ArtifactsEngine,
  agentId: string,
  { chatId, taskId }: ArtifactLocation,
  input: SaveInput,
  title: string,
  isOutside: boolean,
): Artifact | null {
  const { artifactId } = input;
  if (artifactId) {
    const artifact = store.artifact(artifactId);
    const mayRevise =
      artifact !== null &&
      store.sameContext(artifact.chatId, chatId) &&
      (artifact.agentId === agentId || live.isMember(artifact, agentId));
    if (mayRevise) return artifact;
    const readOnly = artifact && live.readOnlyText(artifact, agentId, chatId);
    throw new HttpError(404, readOnly ?? `Kein Artefakt „${artifactId}“ gefunden, an dem du mitwirkst.`);
  }
  if (title === '') return null;
  const wanted = title.toLowerCase();
  // Two projects may each have their own page with the title "Übersicht".
  const project = (taskId && store.task(taskId)?.projectId) || store.chat(chatId)?.projectId || null;
  const isMeant = (artifact: Artifact) =>
    artifact.title.toLowerCase() === wanted &&
    artifact.projectId === project &&
    store.sameContext(artifact.chatId, chatId);
  const sameTitle = store.artifacts({ agentId }).filter(isMeant);
  const livePage = sameTitle.find((artifact) => artifact.live) ?? null;
  const report = sameTitle.find((artifact) => !artifact.live) ?? null;
  if (isLivePage(input)) {
    // A second page with the title of a colleague's would not get the orders, which go on to the first page.
    const shared = store.liveArtifactsFor(agentId).filter(isMeant);
    return livePage ?? shared.find((artifact) => live.isMember(artifact, agentId)) ?? report;
  }
  return report ?? (isOutside ? livePage : null);
}

/**
 * Whether a save is meant for a live page. A report that happens to have the title of one gets a page of its own,
 * because customers may see the live page through a link.
 */
function isLivePage({ live, schema, content }: SaveInput): boolean {
  return (
    live !== undefined || Boolean(schema) || (detectKind(content) === 'html' && USES_BRIDGE.test(content))
  );
}

/**
 * Determines the kind of the artifact. Markdown is stored as Markdown only if the agent asks for that, or if the save
 * continues a Markdown document.
 */
function kindOf(
  { kind: given, content }: SaveInput,
  previous: Artifact | null,
): { kind: ArtifactKind; convert: boolean } {
  const continuesDocument = previous?.kind === 'markdown';
  const kind = given ?? (continuesDocument ? 'markdown' : detectKind(content));
  const convert = kind === 'markdown' && given !== 'markdown' && !continuesDocument;
  return { kind: convert ? 'html' : kind, convert };
}

function checkMaintainer(
  { store, live }: ArtifactsEngine,
  agentId: string,
  previous: Artifact,
  input: SaveInput,
): void {
  if (!input.schema && input.live === undefined) return;
  const maintainerId = live.maintainer(previous);
  if (maintainerId === agentId) return;
  const name = store.agent(maintainerId)?.name ?? 'Pfleger';
  const message = `Schema und live legt der Pfleger fest (${name}) — bau nur die Seite um oder bitte ihn mit \`artifact_ask\`.`;
  throw new HttpError(403, message);
}

/**
 * Prevents an agent from overwriting a version that it has not read. In another conversation or task, it remembers an
 * earlier version of its own live page, too. Reports are made anew each time.
 */
function checkBaseVersion(
  { store }: ArtifactsEngine,
  agentId: string,
  location: ArtifactLocation,
  previous: Artifact,
  baseVersion: number | undefined,
): void {
  const { id, title, version, agentId: creatorId } = previous;
  const builderId = store.artifactVersions(id).at(-1)?.agentId ?? creatorId;
  const name = store.agent(builderId)?.name ?? builderId;
  const isOwn = builderId === agentId;
  if (
    baseVersion === undefined &&
    !(isOwn && (!previous.live || store.isArtifactVersionOf(previous, location)))
  ) {
    const builder = isOwn ? 'hast du zuletzt in einem anderen Gespräch oder Auftrag' : `hat zuletzt ${name}`;
    const message = `„${title}“ ${builder} gebaut (v${version}). Lies die aktuelle Fassung (id ${id}, read: true) und gib base_version ${version} mit.`;
    throw new HttpError(409, message);
  }
  if (baseVersion !== undefined && baseVersion !== version) {
    const message = `„${title}“ ist inzwischen v${version} von ${name} — du baust auf v${baseVersion} auf. Lies die aktuelle Fassung (id ${id}, read: true) und bau darauf auf.`;
    throw new HttpError(409, message);
  }
}

/** Returns the schema for a live page. A page that becomes live again without a new schema gets its previous one. */
function effectiveSchema(
  { store }: ArtifactsEngine,
  previous: Artifact | null,
  kind: ArtifactKind,
  { schema, live }: SaveInput,
): LiveSchema | null {
  if ((schema || live) && kind !== 'html') throw new HttpError(400, 'Live geht nur bei HTML-Seiten.');
  if (schema) return schema;
  if (!live || previous?.live) return null;
  const stored = previous && store.artifactStoredSchema(previous.id);
  if (!stored) throw new HttpError(400, 'Für ein Live-Artefakt fehlt schema.');
  return stored;
}

function checkLivePage(content: string): void {
  const lines = new Set<number>();
  for (const line of dataAsHtml(new CheckedPage(content))) {
    if (lines.size === LINES_MAX) break;
    lines.add(line);
  }
  if (lines.size === 0) return;
  const message = `Zeile ${joinNames([...lines].map(String))}: Hier setzt die Seite Werte als HTML ein. In den Daten einer Live-Seite stehen auch Texte von Fremden, und als HTML könnten sie Skripte enthalten, die im Namen des Nutzers handeln. Setz Werte als Text ein: const li = document.createElement('li'); li.textContent = wert; liste.append(li). Mit liste.replaceChildren() leerst du eine Liste. Festes HTML ohne Werte darf bleiben.`;
  throw new HttpError(400, message);
}

function checkAppSources(
  { store, live }: ArtifactsEngine,
  previous: Artifact | null,
  schema: LiveSchema | null,
  isOutside: boolean,
): AppSourceChanges {
  const changes = schema
    ? live.appSourceChanges(previous?.id ?? null, schema)
    : { added: [], changed: [], removed: [] };
  if (!isOutside) return changes;
  const changesSources = Object.values(changes).some((names) => names.length > 0);
  if (changesSources || (previous && hasAppSource(store.artifactStoredSchema(previous.id)))) {
    throw new HttpError(403, EXTERNAL_APP_SOURCE_REFUSED);
  }
  return changes;
}
