/**
 * Saves a version in three steps: check, convert, commit. Only the conversion is asynchronous. The commit checks
 * again and then writes without any `await`, so two saves never get the same version number.
 */

import { dirname } from 'node:path';
import type { Artifact } from '@norv/shared/records/artifact';
import type { ArtifactCard } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { cut, singleLine } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { attempt } from '#db/attempt.ts';
import { id as newId } from '#db/store/core.ts';
import { carryWritable, ownEntry } from '#services/live/schema.ts';
import { artifactFolder, readVersion, sharedFolder, writeVersion } from './files.ts';
import { fallbackBody, pageFrame, startsWithHeading } from './markdown/frame.ts';
import { MARKDOWN_TOO_COMPLEX, type MarkdownPages, MarkdownRefused } from './markdown/index.ts';
import { type CheckedSave, checkSave, checkSize } from './save-rules.ts';
import {
  ARTIFACT_MAX_BYTES,
  type ArtifactLocation,
  type ArtifactsEngine,
  type SaveInput,
  type SaveOptions,
  type SaveResult,
} from './types.ts';

const CHANGE_MAX = 200;

/** The arguments of one save. */
export interface SaveCall {
  agentId: string;
  location: ArtifactLocation;
  input: SaveInput;
  options: SaveOptions;
}

/** The body of a page that was made from Markdown. */
interface ConvertedPage {
  body: string;
  /** Whether the title must be added as a heading above the body. */
  heading: boolean;
  /** Whether the Markdown was too complex, so that the body only quotes it. */
  fallback: boolean;
}

export async function save(
  engine: ArtifactsEngine,
  pages: MarkdownPages,
  call: SaveCall,
): Promise<SaveResult> {
  const { convert, pageTitle } = checkSave(engine, call.agentId, call.location, call.input);
  const page = convert ? await convertMarkdown(pages, pageTitle, call) : null;
  return commit(engine, call, page);
}

async function convertMarkdown(
  pages: MarkdownPages,
  pageTitle: string,
  { agentId, input, options }: SaveCall,
): Promise<ConvertedPage> {
  const markdown = input.content;
  const heading = !startsWithHeading(markdown);
  const result = await pages.renderMarkdown(pageTitle, markdown, {
    max: ARTIFACT_MAX_BYTES,
    signal: options.signal,
    agent: options.fromResult ? undefined : agentId,
  });
  if (result.ok) return { body: result.body, heading, fallback: false };
  if (result.reason === 'too-large') {
    checkSize(result.bytes + Buffer.byteLength(pageFrame(pageTitle, '', heading)));
    throw new Error('The converted page was reported as too large');
  }
  if (result.reason === 'complex' && options.fromResult) {
    return { body: fallbackBody(markdown), heading: true, fallback: true };
  }
  throw new MarkdownRefused(result.reason, result.error);
}

function commit(engine: ArtifactsEngine, call: SaveCall, page: ConvertedPage | null): SaveResult {
  const checked = checkSave(engine, call.agentId, call.location, call.input);
  const content = contentToStore(call.input, checked, page);
  checkSize(Buffer.byteLength(content));
  const { previous } = checked;
  if (previous) return revise(engine, call, checked, previous, content);
  return { ...create(engine, call, checked, content), ...(page?.fallback && { fallback: true }) };
}

function contentToStore(
  { content }: SaveInput,
  { convert, previous, pageTitle }: CheckedSave,
  page: ConvertedPage | null,
): string {
  // Never replace an existing page by a plain quote of the Markdown.
  if (page?.fallback && previous) throw new MarkdownRefused('complex', MARKDOWN_TOO_COMPLEX);
  if (!convert) return content;
  if (page) return pageFrame(pageTitle, page.body, page.heading);
  // The Markdown document that this save should continue was deleted after the first check.
  throw new HttpError(409, 'Das Artefakt hat sich inzwischen geändert — noch einmal speichern.');
}

function create(engine: ArtifactsEngine, call: SaveCall, checked: CheckedSave, content: string): SaveResult {
  const { store } = engine;
  const { agentId, location } = call;
  const { title, kind, appChanges } = checked;
  const id = newId('art');
  const path = writeVersion(engine, artifactFolder(engine, agentId, location, id), 1, kind, content);
  const bytes = Buffer.byteLength(content);
  const artifact = publish(engine, call, checked, null, () =>
    store.createArtifact({ id, agentId, ...location, title, kind, path, bytes }),
  );
  return { artifact, created: true, unchanged: false, wasLive: false, appChanges };
}

function revise(
  engine: ArtifactsEngine,
  call: SaveCall,
  checked: CheckedSave,
  previous: Artifact,
  content: string,
): SaveResult {
  const { store } = engine;
  const { agentId, location, input } = call;
  const title = checked.title || previous.title;
  const { schema } = input;
  const stored = schema ? store.artifactStoredSchema(previous.id) : null;
  const triggers = Object.keys(stored?.triggers ?? {});
  const facts = {
    created: false,
    wasLive: previous.live === true,
    keptWritable: schema ? carryWritable(schema, stored) : [],
    lostTriggers: triggers.filter((name) => !ownEntry(schema?.triggers, name)),
    appChanges: checked.appChanges,
  };
  if (title === previous.title && content === currentContent(engine, previous)) {
    return { artifact: switchLive(engine, previous, agentId, input, checked), unchanged: true, ...facts };
  }

  const version = previous.version + 1;
  const change = cut(singleLine(input.change ?? ''), CHANGE_MAX) || null;
  const path = writeVersion(engine, folderFor(engine, agentId, previous), version, previous.kind, content);
  const artifact = publish(engine, call, checked, change, () =>
    store.newArtifactVersion(previous.id, {
      version,
      title,
      change,
      path,
      bytes: Buffer.byteLength(content),
      // If a colleague saves the version, the artifact stays with the creator's task.
      taskId: agentId === previous.agentId ? location.taskId : null,
      agentId,
    }),
  );
  return { artifact, unchanged: false, ...facts };
}

/**
 * Returns the text of the current version. Null if its file cannot be read; the save then writes a new version, which
 * repairs the artifact.
 */
function currentContent(engine: ArtifactsEngine, { id, version }: Artifact): string | null {
  const path = engine.store.artifactPath(id, version);
  return (path && readVersion(engine, path)?.toString('utf8')) ?? null;
}

/**
 * Returns the folder for the creator's new version: the one that contains version 1, because the creator's own work
 * folder may have changed since.
 */
function folderFor(engine: ArtifactsEngine, agentId: string, previous: Artifact): string {
  const { store } = engine;
  if (agentId !== previous.agentId || store.archived(agentId)) return sharedFolder(engine, previous.id);
  const firstPath = store.artifactPath(previous.id, 1);
  return firstPath ? dirname(firstPath) : artifactFolder(engine, agentId, previous, previous.id);
}

/**
 * Stores a version and its chat card in one transaction, so that no version exists without a card. Then changes the
 * live state, and emits the events last, so that they show the final state.
 */
function publish(
  engine: ArtifactsEngine,
  { agentId, location, input }: SaveCall,
  checked: CheckedSave,
  change: string | null,
  storeRows: () => Artifact | null,
): Artifact {
  const { store } = engine;
  const { artifact, message } = store.transaction(() => {
    const stored = storeRows();
    if (!stored) throw new Error('The saved artifact is missing');
    const { id, title, version } = stored;
    const card = cardOf(stored, change, location.taskId);
    const posted = store.addMessage({ ...location, author: 'agent', agentId, card });
    store.audit(agentId, version === 1 ? 'artifact.created' : 'artifact.version', id, { title, version });
    return { artifact: stored, message: posted };
  });
  try {
    return switchLive(engine, artifact, agentId, input, checked);
  } finally {
    announce(engine, artifact, message);
  }
}

function cardOf(
  { id, title, kind, version, live }: Artifact,
  change: string | null,
  taskId: string | null,
): ArtifactCard {
  return {
    type: 'artifact',
    artifactId: id,
    title,
    kind,
    version,
    ...(change && { change }),
    taskId,
    ...(live && { live }),
  };
}

/** Makes the artifact live or ordinary, and updates the stored cards. */
function switchLive(
  { live }: ArtifactsEngine,
  artifact: Artifact,
  agentId: string,
  input: SaveInput,
  { schema }: CheckedSave,
): Artifact {
  if (schema) return live.enable(artifact.id, schema, agentId);
  return input.live === false && artifact.live ? live.disable(artifact.id) : artifact;
}

function announce(engine: ArtifactsEngine, saved: Artifact, message: Message): void {
  const { store, memory } = engine;
  engine.emitMessage(store.message(message.id) ?? message, true);
  engine.emit({ type: 'artifact.updated', artifact: store.artifact(saved.id) ?? saved });
  attempt('Artefakt ins Gedächtnis aufnehmen', () => memory.indexArtifact(saved.id));
}
