/** The messages about syncs in a run's error output. */

const LISTED = 10;

export const notSent = (names: readonly string[]) =>
  `[norv] Zum Mac nicht abgeglichen (zu groß, Verknüpfung im Weg oder keine normale Datei): ${short(names)}`;
export const notFetched = (names: readonly string[]) =>
  `[norv] Vom Mac nicht übernommen (zu groß, Verknüpfung im Weg oder keine normale Datei): ${short(names)}`;
export const notDeleted = (names: readonly string[]) =>
  `[norv] Am Mac gelöscht, hier nicht gelöscht (Verknüpfung im Weg): ${short(names)}`;
/**
 * The names are not shortened here as in the other messages, so the line names each file that got
 * a second version.
 */
export const inConflict = (names: readonly string[]) =>
  `[norv] Konflikt beim Abgleich (Fassung vom Mac als .conflict-mac): ${names.join(', ')}`;
export const syncFailed = (message: string) => `[norv] Abgleich vom Mac fehlgeschlagen: ${message}`;

/**
 * Lists the first 10 names and counts the rest: 12 names end with "… (+2)". With 10 or fewer,
 * `more` is not positive and nothing is added.
 */
function short(names: readonly string[]): string {
  const more = names.length - LISTED;
  return names.slice(0, LISTED).join(', ') + (more > 0 ? ` … (+${more})` : '');
}
