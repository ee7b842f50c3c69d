/** Reads the bodies of outside services' answers. However reading ends, the rest of the body is cancelled. */

/** The first `maxBytes` of the body as text. */
export async function headText(response: Response, maxBytes: number): Promise<string> {
  const chunks: Uint8Array[] = [];
  let bytes = 0;
  for await (const chunk of byteChunks(response)) {
    chunks.push(chunk);
    bytes += chunk.byteLength;
    if (bytes >= maxBytes) break;
  }
  return Buffer.concat(chunks, Math.min(bytes, maxBytes)).toString();
}

export function discardBody(response: Response): void {
  response.body?.cancel().catch(() => {});
}

/** Yields the body as it arrives. The rest is cancelled when the loop ends early. */
export async function* byteChunks(response: Response): AsyncGenerator<Uint8Array> {
  const reader = response.body?.getReader();
  if (!reader) return;
  try {
    for (let next = await reader.read(); !next.done; next = await reader.read()) yield next.value;
  } finally {
    reader.cancel().catch(() => {});
  }
}
