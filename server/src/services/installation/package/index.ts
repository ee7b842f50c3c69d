/**
 * Reads data packages: the gzip tar files that `norvd backup` and `norvd export` write. One parser lists and unpacks
 * them, so that only entries are unpacked that the rules in `@norv/shared/installation/package-check` have checked. An
 * archive with anything unexpected is refused as a whole.
 *
 * The daemon, the command line and the desktop shell load this folder. Nothing in it may import the database.
 *
 * Keep in mind:
 * - Everything that creates tar files uses `tarCreateFlags`, and a backup leaves out what the rules refuse
 *   (`cli/backup/refused-entries.ts`).
 * - A package gets its name only when it is complete.
 * - In tests, `testing.ts` writes archives block by block.
 */

export { extractTarGz } from './extract.ts';
export { inspectPackage, type PackageInfo } from './inspect.ts';
export { listTarGz } from './read.ts';

export { DEFAULT_TAR_LIMITS, type TarLimits } from './tar-parser.ts';

import { DEFAULT_TAR_LIMITS, type TarLimits } from './tar-parser.ts';

/** The limits for a file that the administrator names. Only the free space limits its content. */
export const LOCAL_FILE_LIMITS: TarLimits = {
  ...DEFAULT_TAR_LIMITS,
  maxEntries: Number.POSITIVE_INFINITY,
  maxUnpackedBytes: Number.POSITIVE_INFINITY,
};
