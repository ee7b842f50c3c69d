import { basename, dirname } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { ATTACHMENT_MAX } from '@norv/shared/limits';
import type { Attachment } from '@norv/shared/records/message';
import { cut } from '@norv/shared/text';
import { readStored, type StoredFile } from '#base/files/stored-file.ts';
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';
import { previewKind, TEXT_TIMEOUT_MS } from '#services/preview/job.ts';
import { previewText } from '#services/preview/text.ts';
import { isText } from './names.ts';
import { readText, storedFile } from './read.ts';
import { writeAttachment } from './write.ts';

const EXTRACT_MAX = 2_000_000;

/** The text of a file for an agent whose tools can't read that file. */
export type Extract =
  /** `path` holds the whole text. Null if it could not be written. */
  | { text: string; path: string | null }
  /** Why there is no text. */
  | { reason: string };

const UNKNOWN_FORMAT = { reason: 'Dieses Format kann Norvd nicht lesen.' };

/**
 * Extracts the texts of those files that the agent can't read: saved mails, texts in other encodings than UTF-8, and
 * without a shell also others, such as Word and Excel files. Each text is also stored beside its file. Returns them by
 * the ids of the attachments.
 */
export async function extractTexts(
  engine: Pick<Engine, 'config' | 'previews' | 'store'>,
  attachments: readonly Attachment[],
  hasShell: boolean,
): Promise<ReadonlyMap<string, Extract>> {
  const files = attachments.filter((file) => needsExtract(engine, file, hasShell));
  return new Map(
    await Promise.all(files.map(async (file) => [file.id, await extract(engine, file)] as const)),
  );
}

/**
 * Returns the texts that `extractTexts` has stored in earlier turns, by the ids of the attachments. Leaves out files
 * that have no such text yet, unless no text can be extracted from their format.
 */
export function storedExtracts(
  engine: Pick<Engine, 'config' | 'store'>,
  attachments: readonly Attachment[],
  hasShell: boolean,
): ReadonlyMap<string, Extract> {
  const extracts = new Map<string, Extract>();
  for (const { id, name, mime } of attachments.filter((file) => needsExtract(engine, file, hasShell))) {
    const extract =
      storedExtract(engine, id) ?? (previewKind(name) || isText(name, mime) ? null : UNKNOWN_FORMAT);
    if (extract) extracts.set(id, extract);
  }
  return extracts;
}

/** The stored text of a file, and its place. Null if no agent has needed it yet. */
export function storedExtract(
  engine: Pick<Engine, 'config' | 'store'>,
  attachmentId: string,
): { text: string; path: string } | null {
  const file = extractFile(engine, attachmentId);
  const text = file && readStored(file);
  return text && { text: text.toString(), path: file.path };
}

function needsExtract(
  engine: Pick<Engine, 'config' | 'store'>,
  { id, name, mime, kind }: Attachment,
  hasShell: boolean,
): boolean {
  if (kind !== 'file' || mime === 'application/pdf') return false;
  if (isText(name, mime)) {
    // Excel saves tables in the encoding of Windows, in which the agent's search for "Müller" finds nothing.
    const file = storedFile(engine, id);
    return file !== null && readText(file, EXTRACT_MAX)?.isUtf8 === false;
  }
  // A shell shows a mail as encoded as it is stored.
  return !hasShell || previewKind(name) === 'mail';
}

/** The path of a file's extracted text, which exists once an agent has got it. */
export function extractPath(path: string): string {
  return `${path}.txt`;
}

async function extract(
  engine: Pick<Engine, 'config' | 'previews' | 'store'>,
  attachment: Attachment,
): Promise<Extract> {
  const { id, name } = attachment;
  let text: string;
  try {
    text = await readWhole(engine, attachment);
  } catch (error) {
    if (!(error instanceof HttpError))
      console.warn(`[norvd] Text von ${name} nicht gelesen`, errorText(error));
    if (!(error instanceof HttpError)) return { reason: 'Die Datei ist gerade nicht lesbar.' };
    return error.status === 415 ? UNKNOWN_FORMAT : { reason: error.message };
  }
  const file = extractFile(engine, id);
  if (!file) return { text, path: null };
  try {
    writeAttachment(file.anchor, file.path, text);
    return { text, path: file.path };
  } catch {
    // The text itself is in the prompt.
    return { text, path: null };
  }
}

async function readWhole(
  engine: Pick<Engine, 'config' | 'previews' | 'store'>,
  { id, name, mime }: Attachment,
): Promise<string> {
  const file = isText(name, mime) ? storedFile(engine, id) : null;
  const read = file && readText(file, ATTACHMENT_MAX);
  return read ? read.text : cut(previewText(await engine.previews.get(id, TEXT_TIMEOUT_MS)), EXTRACT_MAX);
}

/** The place of a file's extracted text. */
function extractFile(engine: Pick<Engine, 'config' | 'store'>, attachmentId: string): StoredFile | null {
  const file = storedFile(engine, attachmentId);
  // Earlier releases stored several attachments in one folder, where the text could replace one of them.
  const hasOwnFolder = file && basename(dirname(file.path)) === attachmentId;
  return hasOwnFolder ? { ...file, path: extractPath(file.path) } : null;
}
