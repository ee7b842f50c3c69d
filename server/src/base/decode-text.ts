/**
 * Decodes a text in one of the encodings of `charsetOf`. With `isCutOff`, leaves out a partial character at the end.
 */
export function decodeText(bytes: Uint8Array, isCutOff = false): string {
  const charset = charsetOf(bytes, isCutOff);
  // Node's faster decoder for windows-1252, which it uses if `stream` is missing, loses the euro sign.
  return new TextDecoder(charset).decode(bytes, { stream: isCutOff || charset !== 'utf-8' });
}

/**
 * The encoding of a text. Scripts and tables from Windows often have umlauts in that system's encoding, which is no
 * valid UTF-8.
 */
export function charsetOf(bytes: Uint8Array, isCutOff = false): 'utf-8' | 'windows-1252' {
  try {
    new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: isCutOff });
    return 'utf-8';
  } catch {
    return 'windows-1252';
  }
}
