export function b64(bytes: Uint8Array): string {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64');
}

/** Decodes base64 and ignores all characters outside the standard alphabet, wherever they are. */
export function unb64(text: string): Buffer {
  return Buffer.from(isUsual(text) ? text : text.replace(/[^A-Za-z0-9+/]/g, ''), 'base64');
}

/**
 * Whether `Buffer` decodes the text correctly without cleaning it first. It would read "-" and "_" as digits and stop
 * at a "=". Removing such characters from a large file takes 150 ms, and these searches take 2 ms.
 */
function isUsual(text: string): boolean {
  const padding = text.indexOf('=');
  return !text.includes('-') && !text.includes('_') && (padding === -1 || padding >= text.length - 2);
}
