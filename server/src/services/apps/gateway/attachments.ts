/**
 * Sends files as attachments of mails. Before the approval each path is bound to the file's content, and only this
 * content is sent.
 */

import type { Fields } from '@norv/shared/json';
import { sha256Hex } from '#base/sha256.ts';
import {
  ATTACHMENTS_FIELD,
  type MailAttachment,
  type PlannedFile,
} from '#services/approval/policy/planned-files.ts';
import { asText } from '#services/text.ts';
import { catalogApp } from '../catalog/index.ts';
import type { GatewayContext } from './types.ts';
import type { VisibleTool } from './visibility.ts';

/** The files that the call would attach, or why the call is refused. They are read before a card can appear. */
export function planAttachments(
  tool: VisibleTool,
  input: Fields,
  context: GatewayContext,
): { files: PlannedFile[] } | { error: string } {
  const read = readAttachments(tool, input, context);
  if ('error' in read) return read;
  const files = read.files.map((file, index): PlannedFile => {
    const value = read.paths[index] ?? '';
    const { bytes, sha256 } = contentOf(file);
    const { name, mime, source } = file;
    return { field: ATTACHMENTS_FIELD, value, path: value, name, mime, size: bytes, sha256, ...source };
  });
  return { files };
}

/** Reads the files that the input names. None if the tool or the call has no attachments. */
function readAttachments(
  tool: VisibleTool,
  { attachments }: Fields,
  context: GatewayContext,
): { paths: string[]; files: MailAttachment[] } | { error: string } {
  const isEmpty = (attachments ?? '') === '' || (Array.isArray(attachments) && attachments.length === 0);
  if (!takesPaths(tool) || isEmpty) return { paths: [], files: [] };
  if (!Array.isArray(attachments)) {
    return { error: 'attachments muss eine Liste von Pfaden sein, z. B. ["outputs/angebot.pdf"].' };
  }
  const paths = attachments.map(asText);
  const read = context.files?.(paths) ?? { error: 'Anhänge gehen nur in einem Auftrag.' };
  return 'error' in read ? read : { paths, files: read.files };
}

/**
 * Replaces the approved paths by the files' contents. Refuses a file that has changed since the approval was requested.
 * A path that a person has added on the card is not bound to a content.
 */
export function withAttachments(
  tool: VisibleTool,
  input: Fields,
  context: GatewayContext,
  bound: readonly PlannedFile[] | null | undefined,
): { input: Fields } | { error: string } {
  const read = readAttachments(tool, input, context);
  if ('error' in read) return read;
  const { paths } = read;
  if (paths.length === 0) return { input };
  const changed = read.files.findIndex((file, index) => {
    const approved = bound?.find(({ field, value }) => field === ATTACHMENTS_FIELD && value === paths[index]);
    return approved && approved.sha256 !== contentOf(file).sha256;
  });
  if (changed >= 0) {
    return {
      error: `Anhang ${paths[changed]}: Die Datei hat sich seit der Freigabe geändert — nichts gesendet. Ruf das Werkzeug noch einmal auf, dann kommt eine neue Karte.`,
    };
  }
  return {
    input: { ...input, attachments: read.files.map(({ name, mime, data }) => ({ name, mime, data })) },
  };
}

/** Only the built-in servers take attachments in this form. */
function takesPaths({ appId }: VisibleTool): boolean {
  return catalogApp(appId)?.transport.type === 'internal';
}

function contentOf({ data }: MailAttachment): { bytes: number; sha256: string } {
  const content = Buffer.from(data, 'base64');
  return { bytes: content.length, sha256: sha256Hex(content) };
}
