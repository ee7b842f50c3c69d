/** Takes the media out of an app's result, and writes the note that the agent gets in their place. */

import { posix, relative } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { sizeText } from '@norv/shared/format';
import { fields } from '@norv/shared/json';
import type { Attachment } from '@norv/shared/records/message';
import type { McpContent, McpResult } from '#base/mcp/tool.ts';
import type { GuardedFetch } from '#base/net-guard/fetch.ts';
import { parseUrl } from '#base/url.ts';
import { ATTACHMENT_MAX, IMAGE_INLINE_MAX } from '../attachments/limits.ts';
import { essence, safeName } from '../attachments/names.ts';
import { copyToTask } from '../attachments/task-copy.ts';
import type { DroppedMedium } from './place.ts';
import type { Posted } from './post.ts';
import {
  extensionFromMime,
  isMedium,
  isPicture,
  type MediaEngine,
  type MediaLocation,
  type MediaRun,
  type Medium,
  mimeFromName,
} from './types.ts';

const DOWNLOAD_MS = 60_000;
/** The most media of one result, because the server decides how many blocks there are. Further blocks stay as they are. */
const MEDIA_PER_RESULT_MAX = 50;
/** How many characters of a block's data are searched for in `structuredContent`. */
const PROBE_LENGTH = 256;

const DROP_REASONS: Record<DroppedMedium['reason'], string> = {
  'too-large': 'zu groß für den Chat',
  'not-filed': 'ließ sich nicht ablegen',
};

export interface FoundMedium extends Medium {
  block: McpContent;
  /** The base64 data of a block that is replaced by the note; null if the agent keeps the block. */
  replacedData: string | null;
}

/** The parts of the name for a medium that has none. */
interface Naming {
  stem: string;
  stamp: string;
  number: number;
}

/** Decodes or downloads the media of the blocks, in their order. A block that fails is logged and skipped. */
export async function findMedia(
  content: readonly McpContent[],
  source: string,
  fetch: GuardedFetch,
  now: Date,
): Promise<FoundMedium[]> {
  const words = source.toLowerCase().split(/[^a-z0-9]+/);
  const stem = words.filter(Boolean).join('-').slice(0, 30) || 'app';
  const stamp = now.toISOString().slice(0, 19).replace(/[-:]/g, '').replace('T', '-');
  const found: FoundMedium[] = [];
  for (const block of content) {
    if (found.length === MEDIA_PER_RESULT_MAX) break;
    try {
      const medium = await mediumOf(block, { stem, stamp, number: found.length + 1 }, fetch);
      if (medium?.data.length) found.push({ ...medium, name: safeName(medium.name, medium.mime) });
    } catch (error) {
      console.warn('[norvd] Medium aus App-Ergebnis', source, errorText(error));
    }
  }
  return found;
}

/** The result without the replaced blocks and with the note as its last block. */
export function withNote(result: McpResult, found: readonly FoundMedium[], note: string): McpResult {
  const replaced = found.filter(({ replacedData }) => replacedData !== null);
  const kept = result.content.filter((block) => !replaced.some((medium) => medium.block === block));
  const answer = { ...result, content: [...kept, { type: 'text', text: note }] };
  if (repeatsData(result.structuredContent, replaced)) delete answer.structuredContent;
  return answer;
}

/**
 * Copies the media into the run's folder, also those that the person has seen before, and tells the agent what the
 * person sees and where the files lie.
 */
export function copyAndDescribe(
  engine: MediaEngine,
  { agentId, taskId }: MediaLocation,
  { attachments, seen, dropped }: Posted,
  run: MediaRun | undefined,
): string {
  const { store, tasks } = engine;
  const droppedLines = dropped.map(
    ({ name, size, reason }) => `- ${name} (${sizeText(size)}) — nicht gezeigt: ${DROP_REASONS[reason]}`,
  );
  const visible = [...attachments, ...seen];
  if (visible.length === 0)
    return ['[Norvd] Für den Nutzer nicht im Chat sichtbar:', ...droppedLines].join('\n');

  const folder = run?.dir ?? (taskId && tasks.folder(agentId, taskId));
  const copies = folder ? copyToTask(engine, folder, visible) : null;
  const base = run?.absolute ? null : folder;
  const whereIs = (attachment: Attachment): string => {
    const copy = copies?.get(attachment);
    if (copy) return `Datei: ${base ? relative(base, copy) : copy}`;
    return taskId
      ? 'nicht in deinen Auftragsordner kopiert'
      : `Datei: ${store.attachmentPath(attachment.id)}`;
  };
  const count = visible.length === 1 ? 'Die Datei ist' : `${visible.length} Dateien sind`;
  const further = taskId
    ? 'Zum Weiterverarbeiten (kopieren nach outputs/, umbenennen) liegen sie hier.'
    : 'Zum Weiterverarbeiten liegen sie unter dem Pfad.';
  return [
    `[Norvd] ${count} schon für den Nutzer im Chat sichtbar${base ? ' (Pfade relativ zu deinem Arbeitsordner)' : ''}:`,
    ...visible.map((file) => `- ${file.name} (${file.mime}, ${sizeText(file.size)}) — ${whereIs(file)}`),
    ...droppedLines,
    `Du musst sie nicht noch einmal zeigen oder beschreiben. ${further}`,
  ].join('\n');
}

async function mediumOf(block: McpContent, naming: Naming, fetch: GuardedFetch): Promise<FoundMedium | null> {
  if (block.type === 'image' || block.type === 'audio') return inlineMedium(block, naming);
  if (block.type === 'resource') return embeddedMedium(block, naming);
  return block.type === 'resource_link' ? linkedMedium(block, naming, fetch) : null;
}

function inlineMedium(block: McpContent, naming: Naming): FoundMedium | null {
  if (typeof block.data !== 'string') return null;
  const isImage = block.type === 'image';
  const mime = declaredType(block.mimeType) || (isImage ? 'image/png' : 'audio/mpeg');
  const data = Buffer.from(block.data, 'base64');
  const stays = isImage && isPicture(mime) && data.length <= IMAGE_INLINE_MAX;
  return { name: numberedName(naming, mime), mime, data, block, replacedData: stays ? null : block.data };
}

function embeddedMedium(block: McpContent, naming: Naming): FoundMedium | null {
  const { uri, mimeType, blob } = fields(block.resource);
  if (typeof blob !== 'string') return null;
  const ownName = typeof uri === 'string' ? posix.basename(uri.split(/[?#]/, 1)[0] ?? '') : '';
  const mime = declaredType(mimeType) || mimeFromName(ownName);
  if (!isMedium(mime)) return null;
  const name = posix.extname(ownName) ? ownName : numberedName(naming, mime);
  return { name, mime, data: Buffer.from(blob, 'base64'), block, replacedData: blob };
}

async function linkedMedium(
  block: McpContent,
  { stem, stamp }: Naming,
  fetch: GuardedFetch,
): Promise<FoundMedium | null> {
  const { uri } = block;
  if (typeof uri !== 'string' || !isHttps(uri)) return null;
  const url = parseUrl(uri);
  if (!url) return null;
  const ownName = posix.basename(url.pathname);
  const guessed = declaredType(block.mimeType) || mimeFromName(ownName);
  const loaded = isMedium(guessed) ? await download(uri, fetch) : null;
  if (!loaded) return null;
  const mime = isMedium(loaded.mime) ? loaded.mime : guessed;
  const title = (typeof block.name === 'string' && block.name) || stem;
  const name = posix.extname(ownName) ? ownName : `${title}-${stamp}${extensionFromMime(mime)}`;
  return { name, mime, data: loaded.data, block, replacedData: null };
}

async function download(uri: string, fetch: GuardedFetch): Promise<{ data: Buffer; mime: string } | null> {
  const response = await fetch(uri, { signal: AbortSignal.timeout(DOWNLOAD_MS) });
  const { body, headers, url } = response;
  const mime = declaredType(headers.get('content-type'));
  // The guarded fetch follows no redirect and leaves `url` empty. An expired link often answers with a login page.
  const isUsable =
    response.ok &&
    (url === '' || isHttps(url)) &&
    mime !== 'text/html' &&
    !(Number(headers.get('content-length')) > ATTACHMENT_MAX);
  if (!body || !isUsable) {
    await body?.cancel();
    return null;
  }
  const chunks: Uint8Array[] = [];
  let bytes = 0;
  for await (const chunk of body) {
    bytes += chunk.length;
    // Leaving the loop cancels the body.
    if (bytes > ATTACHMENT_MAX) return null;
    chunks.push(chunk);
  }
  return { data: Buffer.concat(chunks), mime };
}

/** Whether the server has repeated the data of a replaced block in the structured form of its result. */
function repeatsData(structured: unknown, replaced: readonly FoundMedium[]): boolean {
  if (structured === undefined || replaced.length === 0) return false;
  const json = JSON.stringify(structured);
  return replaced.some(({ replacedData }) =>
    json.includes(JSON.stringify(replacedData?.slice(0, PROBE_LENGTH)).slice(1, -1)),
  );
}

function numberedName({ stem, stamp, number }: Naming, mime: string): string {
  return `${stem}-${stamp}-${number}${extensionFromMime(mime)}`;
}

/** The type without parameters; empty if there is none, or if it could not be sent as a header. */
function declaredType(value: unknown): string {
  const mime = typeof value === 'string' ? essence(value) : '';
  return /^[\w.+-]{1,100}\/[\w.+-]{1,100}$/.test(mime) ? mime : '';
}

function isHttps(address: string): boolean {
  return /^https:\/\//i.test(address);
}
