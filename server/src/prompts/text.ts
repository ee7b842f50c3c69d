/** Part of a text. Empty parts are left out together with their separator. */
type Piece = string | false | null | undefined;

export function sentences(...pieces: Piece[]): string {
  return pieces.filter(Boolean).join(' ');
}

export function lines(...pieces: Piece[]): string {
  return pieces.filter(Boolean).join('\n');
}

/** Joins the parts with a blank line between them. */
export function sections(...pieces: Piece[]): string {
  return pieces.filter(Boolean).join('\n\n');
}

/** The first sentence without its full stop, for a line that goes on or ends there. */
export function firstSentence(text: string): string {
  const [first = text] = text.split(/(?<=[.!?])\s+(?=\p{Lu})/u);
  return first.replace(/\.$/, '');
}
