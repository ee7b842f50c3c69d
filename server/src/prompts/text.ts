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
