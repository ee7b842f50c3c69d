/*
 * Chooses a renderer by the name of a file and adds the kind to what it returns. Zip archives are
 * listed right here, while the other kinds go to renderers of their own. Those other kinds are
 * refused before that if their bytes begin with the compound file signature.
 */
import type { AttachmentPreview, ZipPreview } from '@norv/shared/records/files';
import { cutWithEllipsis } from '@norv/shared/text';
import { previewKind } from './job.ts';
import { renderPptx } from './pptx.ts';
import { renderXlsx } from './xlsx.ts';
import { readZipEntries, ZipError } from './zip.ts';

const PREVIEW_ENTRIES_MAX = 2000;
const PATH_MAX = 512;
/** The beginning of old Office files, and of new ones with a password. */
const COMPOUND_FILE = Buffer.from('d0cf11e0a1b11ae1', 'hex');

/** Builds the preview of a file, or returns undefined if its kind has none. Runs only in the child process. */
export async function renderPreview(name: string, bytes: Buffer): Promise<AttachmentPreview | undefined> {
  const kind = previewKind(name);
  if (kind && kind !== 'zip' && bytes.subarray(0, COMPOUND_FILE.length).equals(COMPOUND_FILE)) {
    throw new ZipError('invalid', 'Die Datei ist mit einem Passwort geschützt oder hat ein altes Format.');
  }
  switch (kind) {
    case undefined:
      return undefined;
    case 'zip':
      return { kind, ...listZip(bytes) };
    case 'docx': {
      // Loaded only when needed, as is the mail renderer, so that the other kinds do not wait for
      // it.
      const { renderDocx } = await import('./docx.ts');
      return { kind, ...(await renderDocx(bytes)) };
    }
    case 'xlsx':
      return { kind, ...renderXlsx(bytes) };
    case 'pptx':
      return { kind, ...renderPptx(bytes) };
    case 'mail': {
      const { renderMail } = await import('./mail.ts');
      return { kind, ...(await renderMail(bytes)) };
    }
  }
}

/**
 * Counts and sums over the whole archive, and caps only the list. With 2,500 files and 500
 * folders, 2,000 entries are listed, but `count` is 2,500.
 */
function listZip(bytes: Buffer): Omit<ZipPreview, 'kind'> {
  const entries = readZipEntries(bytes);
  const files = entries.filter(({ dir }) => !dir);
  return {
    entries: entries
      .slice(0, PREVIEW_ENTRIES_MAX)
      .map(({ path, size, dir }) => ({ path: cutWithEllipsis(path, PATH_MAX), size, dir })),
    count: files.length,
    totalSize: files.reduce((sum, { size }) => sum + size, 0),
    truncated: entries.length > PREVIEW_ENTRIES_MAX,
  };
}
