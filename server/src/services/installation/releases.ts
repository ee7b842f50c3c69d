/**
 * The server that publishes releases: `<channel>/latest` holds the newest version of a channel, and the folder
 * `<version>` its packages with their checksums. The daemon looks there for newer versions, and `norvd update` loads them.
 */
import { RELEASES_URL } from '@norv/shared/makers';
import { trimTrailing } from '@norv/shared/text';
import type { EnvEntries } from './env-file.ts';

/** Answers to the question for a version are cut here. */
const ANSWER_MAX = 200;

/** The server's address without a trailing slash. */
export function releaseServer(env: EnvEntries): string {
  return trimTrailing(env.NORV_RELEASES || RELEASES_URL, '/');
}

/** Three numbers, and a suffix for a pre-release. Versions become parts of paths, so nothing else may pass. */
export function isVersion(text: string): boolean {
  return /^\d+\.\d+\.\d+(-[\w.]+)?$/.test(text);
}

/** The server's answer about the newest version, trimmed; null when it cannot be asked. It may be any text. */
export async function askNewestVersion(
  server: string,
  channel: string,
  timeoutMs: number,
): Promise<string | null> {
  const path = channel === 'beta' ? 'beta' : 'stable';
  try {
    const answer = await fetch(`${server}/${path}/latest`, { signal: AbortSignal.timeout(timeoutMs) });
    if (answer.ok) return await beginning(answer);
    await answer.body?.cancel();
  } catch {
    // No connection, or no answer in time.
  }
  return null;
}

async function beginning(answer: Response): Promise<string> {
  let text = '';
  const decoder = new TextDecoder();
  for await (const piece of answer.body ?? []) {
    text += decoder.decode(piece, { stream: true });
    if (text.length > ANSWER_MAX) break;
  }
  return text.slice(0, ANSWER_MAX).trim();
}
