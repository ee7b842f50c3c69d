/** A piece that doesn't apply is left out with its separator. */
type Piece = string | false | null | undefined;

export function sentences(...pieces: Piece[]): string {
  return pieces.filter(Boolean).join(' ');
}

export function lines(...pieces: Piece[]): string {
  return pieces.filter(Boolean).join('\n');
}

/** With a blank line between them. */
export function sections(...pieces: Piece[]): string {
  return pieces.filter(Boolean).join('\n\n');
}
