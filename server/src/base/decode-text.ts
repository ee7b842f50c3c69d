type Charset = 'utf-8' | 'windows-1252';

/**
 * Decodes a text in one of the encodings of `charsetOf`. With `isCutOff`, leaves out a partial character at the end.
 */
export function decodeText(bytes: Uint8Array, isCutOff = false): string {
  return decode(bytes, isCutOff).text;
}

/**
 * The encoding of a text. Scripts and tables from Windows often have umlauts in that system's encoding, which is no
 * valid UTF-8.
 */
export function charsetOf(bytes: Uint8Array, isCutOff = false): Charset {
  return decode(bytes, isCutOff).charset;
}

/** Decodes like `decodeText`, and says from which encoding. */
export function decode(bytes: Uint8Array, isCutOff: boolean): { charset: Charset; text: string } {
  try {
    const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: isCutOff });
    return { charset: 'utf-8', text };
  } catch {
    // Without `stream`, Node uses a faster decoder that loses the euro sign.
    const text = new TextDecoder('windows-1252').decode(bytes, { stream: true });
    return { charset: 'windows-1252', text };
  }
}
