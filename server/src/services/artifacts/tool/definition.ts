/**
 * The description of the tool `artifact` for agents. The texts are identical in every turn, because a change would
 * make the agent's prompt cache useless.
 */

import type { McpToolDef } from '#base/mcp/tool.ts';
import { LIVE_SUMMARY } from '#services/live/bridge/guide.ts';

/**
 * The folder to which the parameter `file` refers: the work folder of the run's task, or those of all the agent's
 * tasks. Null if the run has no such parameter.
 */
export type FileSource = 'work-folder' | 'tasks' | null;

/** Harnesses cut a description after 2,048 characters. */
const DESCRIPTION = [
  'Legt ein Artefakt an: eine eigenständige, gestaltete HTML-Seite, die der Nutzer gleich im Chat sieht und im Browser öffnen kann. Für Berichte, Konzepte, Pläne und Vergleiche genauso wie für Dashboards, Visualisierungen, Mockups und kleine Werkzeuge.',
  LIVE_SUMMARY,
  'Gestaltung: Entscheide zuerst die Seitenart, dann eine eigene Handschrift (Farben, Schriften, Layoutidee). Alles Bedienbare kommt aus dem Norvd-Artefakt-Kit. Ruf vor jeder neuen Seite `artifact_kit` mit topic "start" und der Seitenart (kind) auf.',
  'Mit derselben id (oder demselben Titel) überarbeitest du ein Artefakt: Es entsteht eine neue Version, die alten bleiben.',
].join(' ');

/**
 * The Record type leaves out null, so a new value of `FileSource` does not compile until it has a
 * text here. The wording has to match how `fileContent` resolves the path. For 'work-folder' it
 * tries the work folder first and then the run folder. For 'tasks' it splits at the first slash
 * after any leading ones: "tsk_ab12/bericht.html" becomes task "tsk_ab12" and path "bericht.html".
 * The file is read only when `content` is empty, so a call that gives both uses `content`.
 */
const FILE_TEXTS: Record<Exclude<FileSource, null>, string> = {
  'work-folder':
    'Statt content: Pfad einer .html-Datei in deinem Arbeitsordner, für große Seiten, die du mit den Datei-Werkzeugen schreibst',
  tasks:
    'Statt content: eine Datei aus einem deiner Aufträge als "<task_id>/<pfad>", z. B. "tsk_ab12/bericht.html", so wie Neuigkeiten und Weckrufe sie nennen',
};

/**
 * This text is all that the model learns about the structure of a schema, because the parameter
 * itself is declared as a bare object without properties. `givenSchema` passes what arrives
 * through `normalizeSchema` and `checkAppSources`, so a change to the accepted fields must be
 * repeated here by hand. The line breaks keep each part of the structure on its own line.
 */
const SCHEMA_TEXT = [
  'Nur mit live und nur für den Pfleger. Beim Überarbeiten weggelassen bleibt es, wie es ist. Aufbau:',
  'datasets: {name: {description, writable: "user" oder "agent" (weggelassen: wie bisher), wake: true, every: Sekunden, owner: Agentenname, source, renamedFrom: früherer Name, wenn du einen Datensatz umbenennst}}.',
  'source ist {kind: "norv", what: "agents" | "tasks" | "costs" | "routines"} oder {kind: "app", tool: Name des App-Werkzeugs ohne mcp__apps__, input, pick: Pfad im Ergebnis (optional)}.',
  'actions (optional): {name: {label, instruction, agent?, confirm?}}.',
  'triggers (optional): {name: {label?, when, agent?, instruction}}; when ist {dataset, changed: true}, {dataset, path?, op: ">" | ">=" | "<" | "<=" | "==" | "!=" | "contains" | "empty" | "notEmpty", value?} oder {schedule: z. B. "täglich 08:00"}.',
  'Daten aus einer verbundenen App des Nutzers: source mit kind "app", einem lesenden Werkzeug, festem input und every ab 300. Norvd ruft sie selbst ab (Knopf im Viewer und Takt), ohne Lauf von dir. Der Nutzer bestätigt sie für jede Seitenfassung, und die Seite lädt dann nichts mehr von außen.',
].join('\n');

/**
 * `artifactTool` spreads the result into its definition and adds the handler. `fileSource` is the
 * only input, and it is settled once when the tool is built, so the text stays the same for as
 * long as a process keeps the tool. Passing anything that varies by turn would break that.
 */
export function artifactToolText(fileSource: FileSource): Omit<McpToolDef, 'handler'> {
  // There is no `required` list, since what a call needs depends on its purpose: reading takes an
  // id, while saving takes content or a file. `readInput` and `givenContent` deal with gaps and
  // answer in German. The property names must equal the keys that `readInput` looks up, such as
  // `base_version`; a renamed one would be dropped silently. With a null `fileSource` the spread
  // adds nothing, so `file` does not appear.
  return {
    name: 'artifact',
    description: DESCRIPTION,
    inputSchema: {
      type: 'object',
      properties: {
        title: text('Kurzer Titel, z. B. "Angebotsvergleich Drucker". Beim Anlegen nötig'),
        kind: {
          type: 'string',
          enum: ['html', 'markdown'],
          description:
            'Standard html. markdown nur, wenn der Nutzer ausdrücklich eine Markdown-Datei zum Weiterverwenden will (etwa eine README); sonst wird Markdown von selbst zu einer schlichten Seite',
        },
        content: text(
          'Das vollständige HTML-Dokument von <!doctype html> bis </html>, beim Überarbeiten immer die ganze neue Fassung',
        ),
        ...(fileSource && { file: text(FILE_TEXTS[fileSource]) }),
        id: text('Zum Überarbeiten: id eines bestehenden Artefakts (steht in der Antwort beim Anlegen)'),
        read: {
          type: 'boolean',
          description:
            'true mit id: gibt die aktuelle Fassung zurück (HTML und Version), bei Live-Artefakten dazu Schema, Team und aktuelle Werte. Nimm es, bevor du umbaust oder Daten schreibst. Speichert nichts',
        },
        dataset: text(
          'Mit read: nur die Einträge dieses Datensatzes, dafür alle: auch ältere, für die auf der Seite kein Platz mehr ist, und aufbewahrte',
        ),
        from: {
          type: 'number',
          description: 'Mit dataset: ab welchem Eintrag oder welcher Änderung, ab 1 gezählt',
        },
        changes: {
          type: 'boolean',
          description:
            'true mit dataset: statt der Einträge, wer daran zuletzt was geändert hat, mit gelöschten Einträgen zum Zurückholen',
        },
        base_version: {
          type: 'number',
          description:
            'Beim Überarbeiten: die Version, auf der du aufbaust. Gibt es inzwischen eine neuere, wird abgelehnt statt überschrieben',
        },
        change: text('Beim Überarbeiten: was sich geändert hat, ein kurzer Satz'),
        live: {
          type: 'boolean',
          description:
            'true: Live-Artefakt, die Daten kommen aus den Datensätzen im schema, nicht aus dem HTML. false: wieder eine gewöhnliche Seite',
        },
        schema: { type: 'object', description: SCHEMA_TEXT },
      },
    },
  };
}

/**
 * The schema cannot express that blank text counts as missing; `readInput` and `givenContent`
 * enforce that.
 */
function text(description: string) {
  return { type: 'string', description };
}
