/** Reads HTTP bodies within a size limit. However reading ends, the rest of the body is cancelled. */
import { parseJson } from '@norv/shared/json';
import { byteChunks } from '#base/http-client/response-body.ts';
import { McpError, tooLargeError } from './errors.ts';

/** The body as text. Throws as soon as more than `maxBytes` have arrived. */
export async function limitedText(response: Response, maxBytes: number): Promise<string> {
  let text = '';
  for await (const piece of textPieces(response, maxBytes)) text += piece;
  return text;
}

/** Parses a JSON body. The parser's own message is never passed on, because it quotes the body. */
export function parseBody(text: string): unknown {
  const value = parseJson(text);
  if (value === undefined) throw new McpError('Antwort ist kein gültiges JSON');
  return value;
}

/** Yields the decoded body as it arrives. Throws as soon as more than `maxBytes` have arrived. */
export async function* textPieces(response: Response, maxBytes: number): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  let bytes = 0;
  for await (const chunk of byteChunks(response)) {
    bytes += chunk.byteLength;
    if (bytes > maxBytes) throw tooLargeError(maxBytes);
    yield decoder.decode(chunk, { stream: true });
  }
  yield decoder.decode();
}
