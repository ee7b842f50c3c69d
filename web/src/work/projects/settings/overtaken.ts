/** Stands below a text that somebody else has saved in another form since the person began to edit it. */
export const OVERTAKEN = 'Inzwischen anderswo geändert — Speichern ersetzt diese Änderung.';
