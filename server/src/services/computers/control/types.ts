/** The data that travels between a person's device and a computer during a takeover. */

export type PasteKind = 'text' | 'image' | 'file';

export interface Pasted {
  windowClass: string;
  /** The stored file, or null if the content only went into the clipboard. */
  path: string | null;
}

export type ClipboardContent =
  | { kind: 'text'; text: string }
  | { kind: 'image'; type: 'image/png'; b64: string }
  | { kind: 'too-big' }
  | { kind: 'empty' };

/** The largest paste or dropped file: 50 MiB. */
export const PASTE_MAX = 52_428_800;
