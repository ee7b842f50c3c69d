import { errorText } from '@norv/shared/errors';
import { analyzePackage, type SkippedLink, summarizeEntries } from '@norv/shared/installation/package-check';
import { fields, textOf } from '@norv/shared/json';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { HttpError } from '#base/http-error.ts';
import { listTarGz, type TarListing } from './read.ts';
import { DEFAULT_TAR_LIMITS, type TarLimits } from './tar-parser.ts';

export interface PackageInfo {
  /** The version of Norvd that wrote the package. */
  version: string;
  /** The time at which the package was written. Null in packages that were made by hand. */
  stamp: Timestamp | null;
  /** Whether the vault's master key is in the package. */
  withKey: boolean;
  unpackedBytes: number;
  /** The space that the unpacked files take, which is less than their size if they have parts with only zeros. */
  neededBytes: number;
  /** The symbolic links that an import will not create. */
  skippedLinks: SkippedLink[];
}

const METADATA = 'BACKUP.json';

/** Checks a package without unpacking it. Throws `HttpError` 400 for everything that an import would refuse. */
export async function inspectPackage(
  file: string,
  limits: TarLimits = DEFAULT_TAR_LIMITS,
): Promise<PackageInfo> {
  const { entries, captured, neededBytes } = await listing(file, limits);
  const { error, skippedLinks } = analyzePackage(entries, limits.maxUnpackedBytes);
  if (error) throw new HttpError(400, error);
  const { unpackedBytes, withKey } = summarizeEntries(entries);
  const { version, stamp } = metadataOf(captured.get(METADATA));
  return { version, stamp, withKey, unpackedBytes, neededBytes, skippedLinks };
}

async function listing(file: string, limits: TarLimits): Promise<TarListing> {
  try {
    return await listTarGz(file, [METADATA], limits);
  } catch (error) {
    limits.signal?.throwIfAborted();
    throw new HttpError(400, `Paket ist kein gültiges tar.gz (${errorText(error)}).`);
  }
}

function metadataOf(metadata: Buffer | undefined): Pick<PackageInfo, 'version' | 'stamp'> {
  if (!metadata) {
    throw new HttpError(400, 'Das Paket hat keine BACKUP.json — ist es mit norvd export erzeugt?');
  }
  let value: unknown;
  try {
    value = JSON.parse(metadata.toString());
  } catch (error) {
    throw new HttpError(400, `BACKUP.json im Paket ist kaputt (${errorText(error)}).`);
  }
  const { version, stamp } = fields(value);
  if (typeof version !== 'string' || !/^\d+\.\d+\.\d+/.test(version)) {
    throw new HttpError(400, 'BACKUP.json im Paket nennt keine gültige Version.');
  }
  return { version, stamp: Number.isNaN(Date.parse(textOf(stamp))) ? null : textOf(stamp) };
}
