import { fields, parseJson } from '@norv/shared/json';
import { useState } from 'react';
import { NO_ANSWER } from '../../client/http.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';

/** A file's text, as far as the page reads it. */
export interface FileText {
  text: string;
  /** The file is longer than `MAX_TEXT_BYTES`, and the text ends early. */
  isCut: boolean;
}

export const MAX_TEXT_BYTES = 20_000_000;

/** Maximum size of all cached texts together, in characters. */
const MAX_CACHED_LENGTH = 20_000_000;

interface CachedText {
  answer: Promise<FileText>;
  /** 0 while the text is loading. */
  length: number;
}

/** Texts by URL, the least recently used first. */
const cache = new Map<string, CachedText>();

/**
 * Whether an address always answers with the same bytes. Attachments and numbered artifact versions do. Files in
 * work folders and projects are rewritten by agents under the same name.
 */
function isImmutableUrl(url: string): boolean {
  return /^\/api\/attachments\/[^/?]+(\?|$)/.test(url) || /^\/api\/artifacts\/[^/?]+\/raw\?v=\d/.test(url);
}

/**
 * The text behind an address of the daemon, at most its first 20 MB. Rejects with "HTTP " and the status when the
 * daemon refuses. Only immutable addresses are answered from the cache.
 */
export function fetchFileText(url: string): Promise<FileText> {
  if (!isImmutableUrl(url)) return readText(url);
  const cached = cache.get(url) ?? addToCache(url);
  cache.delete(url);
  cache.set(url, cached);
  return cached.answer;
}

function addToCache(url: string): CachedText {
  const cached: CachedText = { answer: readText(url), length: 0 };
  cached.answer.then(
    ({ text }) => {
      cached.length = text.length;
      trimCache();
    },
    () => cache.delete(url),
  );
  return cached;
}

function trimCache(): void {
  let total = 0;
  for (const { length } of cache.values()) total += length;
  for (const [url, { length }] of cache) {
    if (total <= MAX_CACHED_LENGTH) return;
    if (length === 0) continue;
    total -= length;
    cache.delete(url);
  }
}

export interface LoadedFileText {
  /** Null while loading. */
  text: string | null;
  isCut: boolean;
  error: string | null;
  reload(): void;
}

/** Loads a file's text each time a component with this address appears. */
export function useFileText(url: string): LoadedFileText {
  const { data, error, reload } = useLoaded(url, () => fetchFileText(url));
  return { text: data?.text ?? null, isCut: data?.isCut ?? false, error: data ? null : error, reload };
}

/**
 * The address with a query that differs at each opening, for pictures and PDFs: browsers reuse what a page has
 * loaded from the same address before, although the file has changed since.
 */
export function useFreshUrl(url: string): string {
  const [openedAt] = useState(Date.now);
  return isImmutableUrl(url) ? url : `${url}${url.includes('?') ? '&' : '?'}opened=${openedAt}`;
}

async function readText(url: string): Promise<FileText> {
  const response = await fetch(url, { cache: 'no-store' }).catch((cause) => {
    throw new Error(NO_ANSWER, { cause });
  });
  if (!response.ok) {
    const answer = fields(parseJson(await response.text().catch(() => '')));
    throw new Error(typeof answer.error === 'string' ? answer.error : `HTTP ${response.status}`);
  }
  const { bytes, isCut } = await readStart(response);
  return { text: decodeText(bytes, isCut), isCut };
}

/** Reads the first `MAX_TEXT_BYTES` and then ends the request. */
async function readStart(response: Response): Promise<{ bytes: Uint8Array; isCut: boolean }> {
  const reader = response.body?.getReader();
  const parts: Uint8Array[] = [];
  let length = 0;
  let isCut = false;
  while (reader && !isCut) {
    const { done, value } = await reader.read().catch((cause) => {
      throw new Error(NO_ANSWER, { cause });
    });
    if (done) break;
    const part = value.subarray(0, MAX_TEXT_BYTES - length);
    isCut = part.length < value.length;
    parts.push(part);
    length += part.length;
  }
  if (isCut) await reader?.cancel();
  const bytes = new Uint8Array(length);
  let offset = 0;
  for (const part of parts) {
    bytes.set(part, offset);
    offset += part.length;
  }
  return { bytes, isCut };
}

/**
 * Decodes UTF-8, UTF-16 with the byte order mark FF FE, and everything else as Windows-1252, in which Excel saves
 * CSV. With `isCut`, half a character at the end is dropped.
 */
export function decodeText(bytes: Uint8Array, isCut = false): string {
  const options = { stream: isCut };
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder('utf-16le').decode(bytes, options);
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, options);
  } catch {
    return new TextDecoder('windows-1252').decode(bytes, options);
  }
}
