/** The answer of routes that return nothing but their success. */
export interface Done {
  ok: true;
}
