/** The entry of a preview child: reads one file and answers with its preview, or with the reason why there is none. */
import { closeSync, fstatSync } from 'node:fs';
import { errorText } from '@norv/shared/errors';
import { serveChild } from '#base/child-run/serve.ts';
import { openStored } from '#base/files/stored-file.ts';
import { readAll } from '#base/safe-fs/index.ts';
import { PREVIEW_DEPTH, type PreviewAnswer, type PreviewJob } from './job.ts';
import { renderPreview } from './render.ts';
import { ZipError } from './zip.ts';

// The preview is one level deeper inside the answer.
serveChild(answerJob, PREVIEW_DEPTH + 1);

async function answerJob(job: PreviewJob): Promise<PreviewAnswer> {
  const fd = openStored(job);
  if (fd === null) return { error: 'Anhang nicht gefunden', code: 'unavailable' };
  let bytes: Buffer;
  try {
    const { size } = fstatSync(fd);
    // The file may have grown since the daemon checked its size.
    if (size > job.max) return { error: 'Datei zu groß für eine Vorschau', code: 'too-large' };
    bytes = readAll(fd, size);
  } catch {
    return { error: 'Die Datei ist gerade nicht lesbar.', code: 'unavailable' };
  } finally {
    closeSync(fd);
  }

  try {
    return { preview: await renderPreview(job.name, bytes) };
  } catch (error) {
    return { error: errorText(error), code: error instanceof ZipError ? error.code : 'invalid' };
  }
}
