/** The entry of a preview child: reads one file and answers with its preview, or with the reason why there is none. */
import { closeSync, fstatSync } from 'node:fs';
import { errorText } from '@norv/shared/errors';
import { ATTACHMENT_MAX } from '@norv/shared/limits';
import { serveChild } from '#base/child-run/serve.ts';
import { openStored, type StoredFile } from '#base/files/stored-file.ts';
import { readAll } from '#base/safe-fs/index.ts';
import { PREVIEW_DEPTH, type PreviewAnswer, type PreviewJob } from './job.ts';
import { renderPreview } from './render.ts';
import { ZipError } from './zip.ts';

// The preview is one level deeper inside the answer.
serveChild(answerJob, PREVIEW_DEPTH + 1);

async function answerJob({ name, source }: PreviewJob): Promise<PreviewAnswer> {
  const bytes = source instanceof Uint8Array ? Buffer.from(source) : readAttachment(source);
  if ('error' in bytes) return bytes;
  try {
    return { preview: await renderPreview(name, bytes) };
  } catch (error) {
    return { error: errorText(error), code: error instanceof ZipError ? error.code : 'invalid' };
  }
}

function readAttachment(file: StoredFile): Buffer | Extract<PreviewAnswer, { error: string }> {
  const fd = openStored(file);
  if (fd === null) return { error: 'Anhang nicht gefunden', code: 'unavailable' };
  try {
    const { size } = fstatSync(fd);
    // The file may have grown since the daemon checked its size.
    if (size > ATTACHMENT_MAX) return { error: 'Datei zu groß für eine Vorschau', code: 'too-large' };
    return readAll(fd, size);
  } catch {
    return { error: 'Die Datei ist gerade nicht lesbar.', code: 'unavailable' };
  } finally {
    closeSync(fd);
  }
}
