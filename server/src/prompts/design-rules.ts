/** Rules for proposing new agents and departments. The reception and the CEO share them. */

import {
  type AgentRef,
  type DepartmentRef,
  departmentLead,
  departmentTree,
} from '@norv/shared/team/departments';
import { inertLine } from './result-block.ts';
import { lines } from './text.ts';

/**
 * The line breaks and the list are part of the prompt. The descriptions of `name`, `level` and
 * `first_message` in `AGENT_PROPOSAL_SCHEMA` state the same rules in short form, so a change here
 * has to be made there too, or the model gets two different instructions.
 */
export const AGENT_DESIGN_RULES = `So schreibst du einen Agenten aus — das Wichtigste überhaupt, denn ein Agent arbeitet genau so gut wie seine Stellenbeschreibung:
- Name: Steht im gemeinsamen Wissen ein Namensschema des Nutzers, folgst du ihm genau. Sonst ein kurzer deutscher Vorname, eindeutig im Vorschlag und unter den bestehenden Agenten.
- Rolle: ein konkreter Satz, was der Agent für den Nutzer tut („Schreibt die LinkedIn-Beiträge der Tischlerei Brandt“), kein allgemeiner Titel wie „Marketing-Assistent“.
- Stellenbeschreibung: so, wie der beste Profi des Fachs seine eigene Arbeitsanweisung schreiben würde. Mit dem Fachwissen eines Profis: die maßgeblichen Standards, Normen und Gesetze (etwa DSGVO, GoBD, UWG, HOAI oder DIN, aber nur, wo sie für die Rolle gelten), Begriffe, bewährte Methoden und Frameworks, typische Fehler und wie man sie vermeidet, Qualitätskriterien und Kennzahlen. Konkret für genau diesen Betrieb: Firma, Produkte, Kunden, Ansprechpartner, Werkzeuge, Kanäle, Fristen und Zahlen aus Gespräch und Datei. Fehlt etwas Wichtiges, setzt du eine sinnvolle Arbeitsannahme („Wenn nicht anders gesagt: …“). Keine Floskeln.
- Vertrauensstufe: passend zum Risiko. L0 bei Geld, Recht und Kommunikation mit Kunden, sonst L1; höher nur, wenn der Nutzer es will.
- Erster Auftrag: nur, wenn der Nutzer für jetzt etwas Konkretes genannt hat.`;

/**
 * The field names in this text are those of the answer schema. A new department has no id yet, so
 * agents refer to it by its key: an entry in `departments` with the key `marketing` is matched by
 * an agent with `department: "marketing"`. For existing departments, the model needs the ids that
 * `departmentsBlock` prints.
 */
export const DEPARTMENT_RULES = `Abteilungen:
- Ordne jeden vorgeschlagenen Agenten einer passenden bestehenden Abteilung zu (department = ihre id). Passt keine, lässt du department weg.
- Will der Nutzer Abteilungen, oder zerfällt ein Team aus mehreren Agenten klar in Bereiche, für die es noch keine gibt, schlägst du sie in departments vor (key und name, bei Bedarf parent = id einer bestehenden Abteilung der obersten Ebene) und verweist bei den Agenten mit department auf den key.
- Erfinde nie eine neue Abteilung für einen einzelnen Agenten, außer der Nutzer will es.`;

/**
 * The reference is enough to find a department's lead; the name is needed to print it.
 */
export type NamedAgent = AgentRef & { name: string };

/** Lists the departments with their ids. A department's lead is named if it is among `agents`. */
export function departmentsBlock(
  departments: readonly DepartmentRef[],
  agents: readonly NamedAgent[] = [],
): string {
  // Builds one line in the form `- id: name (unter parent) (Leitung: lead)`, without the brackets
  // that don't apply. Only the names go through `inertLine`. The id is printed unchanged, because
  // the model has to repeat it exactly in its answer.
  const entry = (department: DepartmentRef, parent?: DepartmentRef) => {
    const lead = departmentLead(department, agents);
    const under = parent ? ` (unter ${inertLine(parent.name)})` : '';
    const ledBy = lead ? ` (Leitung: ${inertLine(lead.name)})` : '';
    return `- ${department.id}: ${inertLine(department.name)}${under}${ledBy}`;
  };
  // Each root is followed directly by its children, which are indented by two spaces and also name
  // the root, so the relation doesn't depend on the indentation alone. If there are departments,
  // the last argument is `false`, and `lines` has to drop it: the prompt tests reject the word
  // "false" in the text.
  return lines(
    'Abteilungen (id: Name):',
    ...departmentTree(departments).flatMap(({ root, children }) => [
      entry(root),
      ...children.map((child) => `  ${entry(child, root)}`),
    ]),
    departments.length === 0 && '(noch keine)',
  );
}
