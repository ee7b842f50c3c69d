/** The readers that the daemon shares with the desktop shell, with their refusals as `HttpError`. */
import { McpConfigError, parseJsonLoose, words } from '@norv/shared/tools/mcp-config';
import { HttpError } from '#base/http-error.ts';

const MAX_TEXT = 100_000;

/** Trims a configuration text. Throws 413 when it is too long. */
export function boundedText(text: string | null | undefined): string {
  const trimmed = (text ?? '').trim();
  if (trimmed.length > MAX_TEXT) throw new HttpError(413, 'Zu lang.');
  return trimmed;
}

export function readJson(text: string): unknown {
  return asBadRequest(() => parseJsonLoose(text));
}

export function readWords(text: string): string[] {
  return asBadRequest(() => words(text));
}

function asBadRequest<T>(read: () => T): T {
  try {
    return read();
  } catch (error) {
    throw error instanceof McpConfigError ? new HttpError(400, error.message) : error;
  }
}
