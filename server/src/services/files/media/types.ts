/** The records and limits of media, and media types by file extension. */

import { extname } from 'node:path';
import type { Engine } from '#engine/index.ts';

export type MediaEngine = Pick<
  Engine,
  | 'store'
  | 'config'
  | 'tasks'
  | 'projects'
  | 'attachments'
  | 'memory'
  | 'previews'
  | 'push'
  | 'now'
  | 'emit'
  | 'emitMessage'
  | 'workKey'
  | 'workPrincipal'
>;

/** The chat in which media appear, and the agent and task that they come from. */
export interface MediaLocation {
  agentId: string;
  chatId: string;
  taskId: string | null;
}

/** The run that gets copies of an app's media, in `attachments/` below `dir`. */
export interface MediaRun {
  dir: string;
  /** The agent is told absolute paths instead of paths relative to `dir`. */
  absolute: boolean;
}

export interface NamedFile {
  name: string;
  data: Buffer;
}

export interface Medium extends NamedFile {
  mime: string;
}

/** The most files of one `show` call, and the most that are attached to one result. */
export const SHOW_MAX_FILES = 10;

/** The largest file that is passed to an app's tool as a `data:` URL. */
export const DATA_URL_MAX = 10 * 1024 * 1024;

/** The most `data:` URLs of one call of an app's tool, and the most bytes of their files together. */
export const DATA_URL_FILES = 4;
export const DATA_URL_TOTAL_MAX = 25 * 1024 * 1024;

export function mimeFromName(name: string): string {
  return MIME_BY_EXTENSION.get(extname(name).toLowerCase()) ?? 'application/octet-stream';
}

/** Whether people look at or listen to files of this type directly in the chat. */
export function isMedium(mime: string): boolean {
  return /^(image|audio|video)\//.test(mime) || mime === 'application/pdf';
}

/** Whether browsers show this type as a picture. SVG can hold scripts, so it stays a file. */
export function isPicture(mime: string): boolean {
  return ['image/png', 'image/jpeg', 'image/gif', 'image/webp', 'image/avif'].includes(mime);
}

/** The extension with its dot for a medium's type, or an empty text. */
export function extensionFromMime(mime: string): string {
  if (!isMedium(mime)) return '';
  return EXTENSION_BY_ALIAS.get(mime) ?? [...MIME_BY_EXTENSION].find(([, type]) => type === mime)?.[0] ?? '';
}

const EXTENSION_BY_ALIAS = new Map([
  ['audio/mp3', '.mp3'],
  ['audio/x-wav', '.wav'],
  ['audio/webm', '.webm'],
]);

/** The types by extension. If several extensions have the same type, the usual one comes first. */
const MIME_BY_EXTENSION = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
  ['.svg', 'image/svg+xml'],
  ['.avif', 'image/avif'],
  ['.mp3', 'audio/mpeg'],
  ['.wav', 'audio/wav'],
  ['.ogg', 'audio/ogg'],
  ['.m4a', 'audio/mp4'],
  ['.aac', 'audio/aac'],
  ['.flac', 'audio/flac'],
  ['.opus', 'audio/ogg'],
  ['.webm', 'video/webm'],
  ['.mp4', 'video/mp4'],
  ['.mov', 'video/quicktime'],
  ['.m4v', 'video/mp4'],
  ['.pdf', 'application/pdf'],
  ['.html', 'text/html'],
  ['.htm', 'text/html'],
  ['.md', 'text/markdown'],
  ['.txt', 'text/plain'],
  ['.csv', 'text/csv'],
  ['.json', 'application/json'],
  ['.zip', 'application/zip'],
  ['.docx', 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'],
  ['.xlsx', 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'],
  ['.pptx', 'application/vnd.openxmlformats-officedocument.presentationml.presentation'],
]);
