export function b64(bytes: Uint8Array): string {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64');
}

/** Ignores all characters outside the standard alphabet, wherever they are. */
export function unb64(text: string): Buffer {
  return Buffer.from(isUsual(text) ? text : text.replace(/[^A-Za-z0-9+/]/g, ''), 'base64');
}

/**
 * Whether Buffer alone decodes the text correctly. Otherwise it would read "-" and "_" as digits and end at a "=". The
 * pattern above takes 150 ms for a large file, and these searches take 2.
 */
function isUsual(text: string): boolean {
  const padding = text.indexOf('=');
  return !text.includes('-') && !text.includes('_') && (padding === -1 || padding >= text.length - 2);
}
