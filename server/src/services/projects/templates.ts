/** The initial texts of a new project's files. Their comments are hints for people, and never appear in prompts. */

import { comment } from '#services/config/templates.ts';

/** The `.gitignore` of a root project in the data folder. */
export const PROJECT_GITIGNORE = `# Von Norvd verwaltet (17 §3): Laufordner und CLI-Konfiguration gehören nicht in den Verlauf.
.norv/
.claude/
.agents/
.grok/
.browser/
.DS_Store
`;

/**
 * The `.gitignore` in the `.norv` folder of a person's own folder. What agents note about customers must not get into a
 * customer's repository with `git add -A`, and `git stash -u` must not take the rules away.
 */
export const EXTERNAL_GITIGNORE = `# Von Norvd verwaltet: Git lässt diesen Ordner in Ruhe. Willst du ihn versionieren: git add -f .norv
*
`;

/** The text of `EXTERNAL_GITIGNORE` in earlier releases. */
export const EXTERNAL_GITIGNORE_EARLIER = `# Von Norvd verwaltet: Laufordner der Aufträge nicht versionieren (PROJECT.md/MEMORY.md darfst du committen)
tasks/
`;

/** The briefing of a new project in the data folder. */
export function briefingTemplate(goal?: string | null): string {
  return `${comment(
    'Briefing: was in diesem Projekt zu tun ist. Jeder Agent liest es vor jedem Lauf hier.',
    'Unterprojekte erben es (außer „inherits: false“). Frei formulieren: Ziel, Regeln, Ausgabeformat, Quellen.',
  )}
## Ziel
${goal || '…'}

## Regeln
-

## Ergebnis
- Arbeitsdateien in \`files/\`, fertige Ergebnisse in \`results/\`.`;
}

/** The briefing of a new project on a person's own folder, on this machine or on a device. */
export function briefingTemplateExternal(goal?: string | null): string {
  return `${comment(
    'Briefing: was in diesem Ordner zu tun ist. Jeder Agent liest es vor jedem Lauf.',
    'Norvd committet hier nichts — dein Git gehört dir. Liegt die Datei im Ordner selbst, nimmt Git sie nur mit „git add -f“ auf.',
  )}
## Ziel
${goal || '…'}

## Regeln
- Bestehende Struktur und Konventionen des Ordners beibehalten.
-`;
}

export function memoryTemplate(projectName: string): string {
  // A name that contains "-->" would end the comment, and the rest of the hint would go into prompts.
  const name = projectName.replaceAll('-->', '-- >');
  return comment(
    `Gedächtnis des Projekts „${name}“: eine Zeile = eine Erkenntnis (z. B. „Seite X blockt nach 20 Anfragen“).`,
  );
}
