/** The version of daemon and clients; equals the release's tag. */
export const VERSION = '0.39.0';

/** Raised when clients must adapt. A difference is a hard cut: the two sides no longer talk to each other. */
export const API_VERSION = 3;

/**
 * Orders two versions: -1 when `a` is the lower one, 0 when they are equal, 1 when it is the higher one.
 * A leading "v" doesn't count, missing parts count as 0, and a release is above its pre-releases.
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

/** Whether both work together: the same major version, and minor ones that are neighbours. */
export function versionsCompatible(a: string, b: string): boolean {
  const [major, minor] = majorAndMinor(a);
  const [otherMajor, otherMinor] = majorAndMinor(b);
  return major === otherMajor && Math.abs(minor - otherMinor) <= 1;
}

/** Not a number where a part is missing: that fits nothing. */
function majorAndMinor(version: string): [number, number] {
  const [major, minor] = version.replace(/^v/, '').split(/[.-]/);
  return [Number(major || Number.NaN), Number(minor || Number.NaN)];
}

/** One side as `GET /api/version` tells it. Very old daemons send no `api`. */
export interface VersionInfo {
  version?: string | null;
  api?: number | null;
}

export interface VersionGap {
  /** "api": the two no longer talk to each other. "minor": an update is recommended. */
  kind: 'api' | 'minor';
  /** Which side needs the update. */
  clientOlder: boolean;
}

/** What stands between a client and its server; null when they fit. */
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
