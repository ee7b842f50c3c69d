import { rmSync } from 'node:fs';
import { NOT_IMPORTABLE } from '@norv/server/cli/backup/refused-entries';
import { LOCAL_FILE_LIMITS, listTarGz } from '@norv/server/services/installation/package/index';
import { errorText } from '@norv/shared/errors';
import {
  analyzePackage,
  describeSkippedLinks,
  parseEntryName,
  type SkippedLink,
  type TarEntry,
} from '@norv/shared/installation/package-check';
import type { Shell } from '../shell.ts';
import { confirmNatively, lastLine } from './frame.ts';

const NEEDED = ['norv.db', 'master.key'];
const LINKS_SHOWN = 10;

/**
 * Throws if the export tool has warned that its package can't be imported, and removes the package. The tool's
 * warning names the entries that the person has to rename or delete, in contrast to the error of a later check.
 */
export function assertImportable(file: string, output: string): void {
  const warning = output.split('\n').find((line) => line.includes(NOT_IMPORTABLE));
  if (!warning) return;
  rmSync(file, { force: true });
  throw new Error(`Export fehlgeschlagen: ${lastLine(warning)}`);
}

/**
 * Reads a whole archive. Throws unless everything can be restored from it. Returns the links in the data folder that
 * would not be restored.
 */
export async function verifyArchive(file: string): Promise<{ skippedLinks: SkippedLink[] }> {
  const entries = await listEntries(file);
  const { error, skippedLinks } = analyzePackage(entries, Number.POSITIVE_INFINITY);
  if (error)
    throw new Error(
      `Das Archiv ließe sich nicht wieder einspielen (${error}) — es wird nichts gelöscht. Archiv: ${file}`,
    );
  const files = new Set(entries.filter(({ type }) => type === '-').map(({ name }) => parseEntryName(name)));
  const missing = NEEDED.filter((name) => !files.has(name));
  if (missing.length > 0)
    throw new Error(`Im Archiv fehlt ${missing.join(' und ')} — es wird nichts gelöscht. Archiv: ${file}`);
  return { skippedLinks };
}

async function listEntries(file: string): Promise<TarEntry[]> {
  try {
    return (await listTarGz(file, [], LOCAL_FILE_LIMITS)).entries;
  } catch (error) {
    throw new Error(`Archiv ${file} ist nicht lesbar (${errorText(error)}) — es wird nichts gelöscht.`);
  }
}

/** Asks whether to delete data whose archive lacks these links. Rejects unless the person agrees. */
export function confirmSkippedLinks(shell: Shell, links: readonly SkippedLink[]): Promise<void> {
  const count = links.length === 1 ? '1 Verknüpfung ließe sich' : `${links.length} Verknüpfungen ließen sich`;
  return confirmNatively(
    shell,
    `${count} nicht wiederherstellen`,
    `${describeSkippedLinks(links, LINKS_SHOWN)}\n\nAlles andere liegt vollständig im Archiv. Trotzdem löschen?`,
    'Trotzdem löschen',
  );
}
