/**
 * Access to the server that publishes releases: `<channel>/latest` contains the newest version of a channel, and the
 * folder `<version>` its packages with their checksums. The daemon looks there for newer versions, and `norvd update`
 * downloads them.
 */
import { RELEASES_URL } from '@norv/shared/installation/publisher';
import { trimTrailing } from '@norv/shared/text';
import { discardBody, headText } from '#base/http-client/response-body.ts';
import type { EnvEntries } from './env-file.ts';

const ANSWER_MAX_BYTES = 200;

/** The server's address without a trailing slash. */
export function releaseServer(env: EnvEntries): string {
  return trimTrailing(env.NORV_RELEASES || RELEASES_URL, '/');
}

/**
 * Whether the text is a version: three numbers, and a suffix for a pre-release. Versions become parts of paths, so
 * nothing else is accepted.
 */
export function isVersion(text: string): boolean {
  return /^\d+\.\d+\.\d+(-[\w.]+)?$/.test(text);
}

/**
 * Asks the server for the newest version of a channel, and returns its trimmed answer, which may be any text. Null if
 * it does not answer.
 */
export async function askNewestVersion(
  server: string,
  channel: string,
  timeoutMs: number,
): Promise<string | null> {
  const path = channel === 'beta' ? 'beta' : 'stable';
  try {
    const answer = await fetch(`${server}/${path}/latest`, { signal: AbortSignal.timeout(timeoutMs) });
    if (answer.ok) return (await headText(answer, ANSWER_MAX_BYTES)).trim();
    discardBody(answer);
  } catch {
    // No connection, or no answer in time.
  }
  return null;
}
