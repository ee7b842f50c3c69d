import { basename, dirname } from 'node:path';
import { errorText } from '@norv/shared/errors';
import type { Attachment } from '@norv/shared/records/message';
import { cut } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';
import { previewText } from '#services/preview/text.ts';
import { isText } from './names.ts';
import { storedFile } from './read.ts';
import { writeAttachment } from './write.ts';

const EXTRACT_MAX = 2_000_000;
/** Longer than for a preview, because without the text the agent can't do its work. */
const TIMEOUT_MS = 60_000;

/** The text of a file for an agent without a shell, whose tools can't read that file. */
export type Extract =
  /** `path` holds the whole text. Null if it could not be written. */
  | { text: string; path: string | null }
  /** Why there is no text. */
  | { reason: string };

/**
 * Extracts the texts of those files that an agent without a shell can't read, such as Word and Excel files. Each text is
 * also stored beside its file. Returns them by the ids of the attachments.
 */
export async function extractTexts(
  engine: Pick<Engine, 'config' | 'previews' | 'store'>,
  attachments: readonly Attachment[],
): Promise<ReadonlyMap<string, Extract>> {
  const unreadable = attachments.filter(
    ({ name, mime, kind }) => kind === 'file' && mime !== 'application/pdf' && !isText(name, mime),
  );
  return new Map(
    await Promise.all(unreadable.map(async (file) => [file.id, await extract(engine, file)] as const)),
  );
}

/** The path of a file's extracted text, which exists once an agent has got it. */
export function extractPath(path: string): string {
  return `${path}.txt`;
}

async function extract(
  engine: Pick<Engine, 'config' | 'previews' | 'store'>,
  { id, name }: Attachment,
): Promise<Extract> {
  let text: string;
  try {
    text = cut(previewText(await engine.previews.get(id, TIMEOUT_MS)), EXTRACT_MAX);
  } catch (error) {
    if (!(error instanceof HttpError))
      console.warn(`[norvd] Text von ${name} nicht gelesen`, errorText(error));
    if (!(error instanceof HttpError)) return { reason: 'Die Datei ist gerade nicht lesbar.' };
    return { reason: error.status === 415 ? 'Dieses Format kann Norvd nicht lesen.' : error.message };
  }
  const file = storedFile(engine, id);
  // Earlier releases stored several attachments in one folder, where the text could replace one of them.
  if (!file || basename(dirname(file.path)) !== id) return { text, path: null };
  const path = extractPath(file.path);
  try {
    writeAttachment(file.anchor, path, text);
    return { text, path };
  } catch {
    // The text itself is in the prompt.
    return { text, path: null };
  }
}
