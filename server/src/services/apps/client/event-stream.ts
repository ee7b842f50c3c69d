import { type Fields, parseJson } from '@norv/shared/json';
import { textPieces } from './body.ts';
import { McpError } from './errors.ts';
import { isResponse } from './messages.ts';

const MIB = 1024 * 1024;

/** The most characters that one event may have. A media file of 25 MiB in base64 fits. */
export const SSE_EVENT_MAX = 40 * MIB;

/** A blank line. A CR in front of it stays with the event as JSON white space; matching it would slow the search. */
const EVENT_END = /\n\r?\n/g;
/** The longest beginning of an event end that can be left at the end of a chunk. */
const OVERLAP = 2;

/**
 * Reads an event stream until the JSON-RPC response with this `id`, and ignores all other messages. Only new text
 * is searched for event ends, so the time is linear in the size of the stream.
 */
export async function sseResponse(
  response: Response,
  id: number,
  maxBytes = Number.POSITIVE_INFINITY,
): Promise<Fields> {
  // The unfinished event is `searched` followed by `overlap`, which is searched again with the next chunk.
  let searched = '';
  let overlap = '';
  for await (const piece of textPieces(response, maxBytes)) {
    const text = overlap + piece;
    let start = 0;
    for (const end of text.matchAll(EVENT_END)) {
      const found = findResponse(searched + text.slice(start, end.index), id);
      if (found) return found;
      searched = '';
      start = end.index + end[0].length;
    }
    const overlapStart = Math.max(start, text.length - OVERLAP);
    searched += text.slice(start, overlapStart);
    overlap = text.slice(overlapStart);
    if (searched.length + overlap.length > SSE_EVENT_MAX) {
      throw new McpError(`SSE-Ereignis zu groß (über ${SSE_EVENT_MAX / MIB} MiB ohne Ende)`);
    }
  }
  throw new McpError('Server hat die Antwort nicht geliefert (SSE-Stream beendet)');
}

function findResponse(event: string, id: number): Fields | undefined {
  const data = event
    .split(/\r?\n/)
    .filter((line) => line.startsWith('data:'))
    .map((line) => line.slice(line.startsWith('data: ') ? 6 : 5))
    .join('\n');
  return [parseJson(data)]
    .flat()
    .filter(isResponse)
    .find((message) => message.id === id);
}
