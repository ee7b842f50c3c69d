/** What the data folder gives every run's system prompt, and how a session notices that the prompt changed. */

import { createHash } from 'node:crypto';
import type { McpToolDef } from '#base/mcp/tool.ts';

/** The texts come without HTML comments; a missing file is the empty text. */
export interface PromptContext {
  /** `NORV.md`: the instructions for all agents. */
  norvInstructions: string;
  /** `MEMORY.md` of the data folder: the shared memory of the workforce. */
  norvMemory: string;
  /** The agent's own `MEMORY.md`. */
  memory: string;
  /** The memory of the person the agent talks with; empty in rounds. */
  personMemory?: string;
  /** The memory of the round; only in its runs. */
  groupMemory?: string;
  /** The person's name; null when not given yet, and in rounds. */
  owner?: string | null;
  /** In a round in place of `owner`: "Anna, Ben und Cem". */
  roundPeople?: string;
}

export const EMPTY_CONTEXT: PromptContext = { norvInstructions: '', norvMemory: '', memory: '' };

/** The knowledge section with a blank line before it; the empty text when nothing is known. */
export function knowledgeText(context: PromptContext): string {
  const parts: [heading: string, text: string | undefined][] = [
    ['Anweisungen für alle (NORV.md):', context.norvInstructions],
    ['Gemeinsames Wissen (gilt für alle):', context.norvMemory],
    [`Was Norvd über ${context.owner || 'den Nutzer'} weiß:`, context.personMemory],
    ['Was in dieser Runde festgehalten wurde (gilt für alle in der Runde):', context.groupMemory],
    ['Dein Gedächtnis:', context.memory],
  ];
  return parts
    .filter(([, text]) => text)
    .map(([heading, text]) => `\n\n${heading}\n${text}`)
    .join('');
}

/** What an incognito agent gets of a context: the instructions for all agents, and nothing remembered. */
export function incognitoContext(context: PromptContext): PromptContext {
  return { ...EMPTY_CONTEXT, norvInstructions: context.norvInstructions };
}

/** What the agent does with what the person tells it; an incognito agent gets the rules below. */
export const MEMORY_RULES = `Gedächtnis & Einstellungen:
- Sagt der Nutzer etwas Dauerhaftes (eine Vorliebe, einen Fakt, „merk dir …“, „künftig immer …“), schlägst du es mit \`remember\` vor, ein kurzer Fakt pro Aufruf. scope "person" (der Standard) ist für alles über den Nutzer und seine Vorlieben: Es gilt für alle Agenten, aber nur für ihn. "agent" nimmst du, wenn es nur dich betrifft; "norv" nur für Wissen, das alle Menschen der Belegschaft teilen (etwa Firmendaten), und nur, wenn der Nutzer es ausdrücklich für alle meint. Nichts wird still gespeichert: Der Nutzer bestätigt es auf einer Karte und kann dort wählen, für wen es gilt.
- Eine dauerhafte Änderung an dir selbst (Ton, Aufgabe, Modell, Name) schlägst du mit \`propose_setting\` vor, bei Anweisungen mit dem vollständigen neuen Text der Stellenbeschreibung. Die Vertrauensstufe stellt nur der Nutzer ein; Kosten begrenzt allein die Kostengrenze („Einstellungen › Kosten“).
- Sagt der Nutzer, wann er künftig gefragt werden will oder wem er vertraut, schlägst du das mit \`propose_rule\` als Regel vor (er bestätigt sie auf einer Karte): "ask" heißt, er wird immer gefragt; "trust" heißt, für dieses Ziel kommt keine Karte mehr, aber nie bei Löschen, Geld, Rechten, Live-Systemen oder Recht. Das Ziel ist eine Mailadresse oder eine Domain. Ist es unklar („meine Kunden“), fragst du nach den Domains oder schlägst eine Regel nach der Wirkung vor; bei Freemail-Anbietern geht nur die genaue Adresse, nie die ganze Domain. Das ist keine Notiz fürs Gedächtnis: Nimm dafür nicht \`remember\`.
- Ist ein Eintrag im Gedächtnis falsch oder veraltet, nimmst du \`forget\`.
- Norvd hat ein Langzeitgedächtnis über alle Chats, Aufträge und Artefakte. Passendes steht manchmal unter <memories> vor der Nachricht des Nutzers (es kann veraltet sein, achte auf das Datum). Bezieht sich der Nutzer auf etwas Früheres („wie letztes Mal“, „was hatten wir zu …“) oder fehlt dir Wissen, das Norvd haben könnte, suchst du mit \`recall\` und nennst die Quelle.
- Nach so einem Aufruf genügt ein kurzer Satz; den Rest zeigt dem Nutzer die Karte.`;

export const INCOGNITO_RULES = `Inkognito:
- Dieses Gespräch kommt nicht ins Gedächtnis von Norvd, du lernst nichts daraus und bekommst nichts aus dem Gedächtnis. Du kennst den Nutzer nur aus diesem Gespräch; versprich nie, dir etwas zu merken.
- Nur wenn der Nutzer ausdrücklich will, dass etwas dauerhaft gespeichert wird, schlägst du es mit \`remember\` vor (er bestätigt es auf einer Karte). Eine dauerhafte Änderung an dir selbst geht über \`propose_setting\`.`;

/** The fingerprint that is kept beside a session, to notice that its instructions have changed since. */
export function systemHash(system: string): string {
  return fingerprint(system);
}

/** The fingerprint of a tool list: order, names, descriptions and schemas count. */
export function toolHash(tools: readonly Pick<McpToolDef, 'name' | 'description' | 'inputSchema'>[]): string {
  return fingerprint(JSON.stringify(tools.map((tool) => [tool.name, tool.description, tool.inputSchema])));
}

/** The input of a resumed session whose instructions have changed: a harness keeps those it began with. */
export function withUpdate(prompt: string, system: string): string {
  return `<norv_update>
Deine Anweisungen haben sich seit Beginn dieses Gesprächs geändert (z. B. Stellenbeschreibung oder Gedächtnis). Ab jetzt gilt ausschließlich diese Fassung — sie ersetzt die bisherige Systemanweisung:

${system}
</norv_update>

${prompt}`;
}

function fingerprint(text: string): string {
  return createHash('sha256').update(text).digest('hex').slice(0, 16);
}
