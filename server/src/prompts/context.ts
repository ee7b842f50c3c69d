/** The texts from the data folder for system prompts, and fingerprints that show whether a prompt has changed. */

import type { McpToolDef } from '#base/mcp/tool.ts';
import { sha256Hex } from '#base/sha256.ts';

/** The texts from the data folder, without HTML comments. The text of a missing file is empty. */
export interface PromptContext {
  /** `NORV.md`: the instructions for all agents. */
  norvInstructions: string;
  /** `MEMORY.md` of the data folder: the shared memory of the workforce. */
  norvMemory: string;
  /** The agent's own `MEMORY.md`. */
  memory: string;
  /** The memory of the person the agent talks with; empty in rounds. */
  personMemory?: string;
  /** The memory of the round. Present only in the round's runs. */
  groupMemory?: string;
  /** The person's name. Null if it is unknown, and in rounds. */
  owner?: string | null;
  /** The names of the people in a round, such as "Anna, Ben und Cem". Replaces `owner` there. */
  roundPeople?: string;
  /** Whether the agent also works for people whose chats it doesn't see here. */
  hasOtherPeople?: boolean;
  /** Whether the agent has a browser in tasks. True if it is missing. */
  taskBrowser?: boolean;
}

export const EMPTY_CONTEXT: PromptContext = { norvInstructions: '', norvMemory: '', memory: '' };

/** The section with instructions and memories, with a blank line before it. Empty if there are none. */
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

/** The context for an incognito agent. It has the instructions for all agents, but no memories. */
export function incognitoContext(context: PromptContext): PromptContext {
  return { ...EMPTY_CONTEXT, norvInstructions: context.norvInstructions };
}

/** Explains how an agent proposes facts and settings to remember. Incognito agents get other rules. */
export const MEMORY_RULES = `Gedächtnis & Einstellungen:
- Sagt der Nutzer etwas Dauerhaftes (eine Vorliebe, einen Fakt, „merk dir …“, „künftig immer …“), schlägst du es mit \`remember\` vor, ein kurzer Fakt pro Aufruf. scope "person" (der Standard) ist für alles über den Nutzer und seine Vorlieben: Es gilt für alle Agenten, aber nur für ihn. "agent" nimmst du, wenn es nur dich betrifft; "norv" nur für Wissen, das alle Menschen der Belegschaft teilen (etwa Firmendaten), und nur, wenn der Nutzer es ausdrücklich für alle meint. Nichts wird still gespeichert: Der Nutzer bestätigt es auf einer Karte und kann dort wählen, für wen es gilt.
- Eine dauerhafte Änderung an dir selbst (Ton, Aufgabe, Modell, Name) schlägst du mit \`propose_setting\` vor, bei Anweisungen mit dem vollständigen neuen Text der Stellenbeschreibung. Die Vertrauensstufe stellt nur der Nutzer ein; Kosten begrenzt allein die Kostengrenze („Einstellungen › Kosten“).
- Sagt der Nutzer, wann er künftig gefragt werden will oder wem er vertraut, schlägst du das mit \`propose_rule\` als Regel vor (er bestätigt sie auf einer Karte): "ask" heißt, er wird immer gefragt; "trust" heißt, für dieses Ziel kommt keine Karte mehr, aber nie bei Löschen, Geld, Rechten, Live-Systemen oder Recht. Das Ziel ist eine Mailadresse oder eine Domain. Ist es unklar („meine Kunden“), fragst du nach den Domains oder schlägst eine Regel nach der Wirkung vor; bei Freemail-Anbietern geht nur die genaue Adresse, nie die ganze Domain. Das ist keine Notiz fürs Gedächtnis: Nimm dafür nicht \`remember\`. Hast du \`propose_rule\` nicht, etwa in einer Runde mit anderen Menschen, bittest du ihn, dir das im Einzelchat zu schreiben.
- Ist ein Eintrag im Gedächtnis falsch oder veraltet, nimmst du \`forget\`.
- Norvd hat ein Langzeitgedächtnis über deine Chats und Runden, das Projekt dieses Chats und alle Aufträge und Artefakte. Die Chats des Nutzers mit Kollegen durchsucht es nicht, auch nicht, was deren Routinen dort melden: Sag dann nicht, es gebe nichts, sondern verweise auf den Chat mit dem Kollegen. Passendes steht manchmal unter <memories> vor der Nachricht des Nutzers (es kann veraltet sein, achte auf das Datum). Bezieht sich der Nutzer auf etwas Früheres („wie letztes Mal“, „was hatten wir zu …“) oder fehlt dir Wissen, das Norvd haben könnte, suchst du mit \`recall\` und nennst die Quelle.
- Nach so einem Aufruf genügt ein kurzer Satz; den Rest zeigt dem Nutzer die Karte.`;

export const INCOGNITO_RULES = `Inkognito:
- Dieses Gespräch kommt nicht ins Gedächtnis von Norvd, du lernst nichts daraus und bekommst nichts aus dem Gedächtnis. Du kennst den Nutzer nur aus diesem Gespräch; versprich nie, dir etwas zu merken.
- Nur wenn der Nutzer ausdrücklich will, dass etwas dauerhaft gespeichert wird, schlägst du es mit \`remember\` vor (er bestätigt es auf einer Karte). Eine dauerhafte Änderung an dir selbst geht über \`propose_setting\`.`;

/** The fingerprint of a system prompt. Stored with the session, to detect later changes of the instructions. */
export function systemHash(system: string): string {
  return fingerprint(system);
}

/** The fingerprint of a list of tools, from their order, names, descriptions and schemas. */
export function toolHash(tools: readonly Pick<McpToolDef, 'name' | 'description' | 'inputSchema'>[]): string {
  return fingerprint(JSON.stringify(tools.map((tool) => [tool.name, tool.description, tool.inputSchema])));
}

/**
 * Adds a changed system prompt to the input of a resumed session whose harness keeps the original one. If the harness
 * has taken the new one, pass null: the input then only revokes the versions in earlier inputs.
 */
export function withUpdate(prompt: string, system: string | null): string {
  const update =
    system === null
      ? 'Es gilt ausschließlich deine jetzige Systemanweisung, auch statt jeder Fassung in früheren Nachrichten.'
      : `Ab jetzt gilt ausschließlich diese Fassung — sie ersetzt die bisherige Systemanweisung:\n\n${system}`;
  return `<norv_update>
Deine Anweisungen haben sich seit Beginn dieses Gesprächs geändert (z. B. Stellenbeschreibung oder Gedächtnis). ${update}
</norv_update>

${prompt}`;
}

function fingerprint(text: string): string {
  return sha256Hex(text).slice(0, 16);
}
