/** The version of daemon and clients. It is equal to the tag of the release. */
export const VERSION = '0.41.0';

/**
 * The version of the JSON interface. Raise it for a change that older clients can't handle: a client and a daemon with
 * different values refuse to work together.
 */
export const API_VERSION = 3;

/**
 * Compares two versions: -1 if `a` is lower, 0 if they are equal and 1 if it is higher. A leading "v" is ignored,
 * missing parts count as 0, and a release is higher than its pre-releases.
 */
export function compareVersions(a: string, b: string): -1 | 0 | 1 {
  const left = parse(a);
  const right = parse(b);
  for (let i = 0; i < 3; i++) {
    const difference = (left.numbers[i] ?? 0) - (right.numbers[i] ?? 0);
    if (difference !== 0) return difference < 0 ? -1 : 1;
  }
  if (left.preRelease === right.preRelease) return 0;
  if (left.preRelease === undefined) return 1;
  if (right.preRelease === undefined) return -1;
  return left.preRelease < right.preRelease ? -1 : 1;
}

/**
 * Whether two versions are compatible: their major versions are equal, and their minor versions differ by at most 1.
 */
export function versionsCompatible(a: string, b: string): boolean {
  const [major, minor] = majorAndMinor(a);
  const [otherMajor, otherMinor] = majorAndMinor(b);
  return major === otherMajor && Math.abs(minor - otherMinor) <= 1;
}

/** Returns NaN for a missing part, which is then compatible with nothing. */
function majorAndMinor(version: string): [number, number] {
  const [major, minor] = version.replace(/^v/, '').split(/[.-]/);
  return [Number(major || Number.NaN), Number(minor || Number.NaN)];
}

/** The version of one side, as returned by `GET /api/version`. Very old daemons send no `api`. */
export interface VersionInfo {
  version?: string | null;
  api?: number | null;
}

export interface VersionGap {
  /** "api" means that client and server can't work together, and "minor" that an update is recommended. */
  kind: 'api' | 'minor';
  /** Whether the client needs the update and not the server. */
  clientOlder: boolean;
}

/** Returns the difference between a client and its server that requires an update, or null if they are compatible. */
export function versionGap(client: VersionInfo, server: VersionInfo): VersionGap | null {
  const [clientApi, serverApi] = [client.api ?? null, server.api ?? null];
  if (clientApi !== null && serverApi !== null && clientApi !== serverApi) {
    return { kind: 'api', clientOlder: clientApi < serverApi };
  }
  if (!client.version || !server.version || versionsCompatible(client.version, server.version)) return null;
  return { kind: 'minor', clientOlder: compareVersions(client.version, server.version) < 0 };
}

function parse(version: string): { numbers: number[]; preRelease: string | undefined } {
  const [core = '', preRelease] = version.replace(/^v/, '').split('-');
  return { numbers: core.split('.').map((part) => Number(part) || 0), preRelease };
}
