/** The warning below a field when somebody else has saved another value since the person began to edit. */
export const CHANGED_ELSEWHERE = 'Inzwischen anderswo geändert — Speichern ersetzt diese Änderung.';
