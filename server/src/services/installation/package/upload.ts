import { childEntry, plainObject, runChild, stopChildren } from '#base/child-run/index.ts';
import { HttpError } from '#base/http-error.ts';
import type { PackageInfo } from './inspect.ts';

export const PACKAGE_ENTRY = childEntry(import.meta.url, 'package-worker.ts', 'package-worker.cjs');

const START_MS = 30_000;
/** The time limit of a check, which is enough for the largest upload on a slow server. */
const CHECK_SECONDS = 20 * 60;
/** The memory limit of the child. Two million entries need about half of this. */
const HEAP_MB = 3072;

/**
 * Checks an uploaded package in a child process, because judging some hundred thousand entries would block the event loop
 * for seconds. Throws `HttpError` 400 for everything that an import would refuse.
 */
export async function inspectUpload(file: string): Promise<Omit<PackageInfo, 'skippedLinks' | 'stamp'>> {
  const end = await runChild({
    entry: PACKAGE_ENTRY,
    input: { file },
    heapMb: HEAP_MB,
    startMs: START_MS,
    timeoutMs: CHECK_SECONDS * 1000,
    cpuSeconds: CHECK_SECONDS,
    label: 'Datenpaket',
  }).done;
  const answer = end.kind === 'answer' && plainObject(end.message) ? end.message : {};
  const { version, withKey, unpackedBytes, neededBytes, error } = answer;
  if (typeof error === 'string') throw new HttpError(400, error);
  const hasSizes = typeof unpackedBytes === 'number' && typeof neededBytes === 'number';
  if (typeof version === 'string' && typeof withKey === 'boolean' && hasSizes) {
    return { version, withKey, unpackedBytes, neededBytes };
  }
  throw new HttpError(500, 'Das Paket ließ sich nicht prüfen. Bitte noch einmal versuchen.');
}

/** Ends all running checks. Call at shutdown. */
export function stopPackageChecks(): void {
  stopChildren('Datenpaket');
}
