/**
 * Decodes a text. Scripts and tables from Windows often have umlauts in that system's encoding, which is no valid
 * UTF-8. With `isCutOff`, leaves out a partial character at the end.
 */
export function decodeText(bytes: Uint8Array, isCutOff = false): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: isCutOff });
  } catch {
    // Without `stream`, Node uses a faster decoder that loses the euro sign.
    return new TextDecoder('windows-1252').decode(bytes, { stream: true });
  }
}
