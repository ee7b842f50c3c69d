/** The tool with which the CEO answers questions about Norvd itself. */

import { schema, text } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { norvHelp } from '#services/help/index.ts';
import { asText } from '#services/text.ts';

/**
 * Takes neither an engine nor a conversation, because the answer depends only on the question. It
 * does not ask who started the turn either: it changes nothing, and even external runs and
 * wake-ups are offered it.
 */
export function helpTool(): McpToolDef {
  return {
    name: 'norv_help',
    description:
      'Durchsucht die Norvd-Doku (Konzepte wie Agenten, Vertrauensstufen, Aufträge, Vorhaben, Runden, Zusagen, Herzschlag, Routinen, Artefakte, Projekte, Abteilungen und Skills; Einrichtung, Geräte, Sicherungen, Updates, Fehlercodes von `norvd doctor`, die Kommandozeile) und liefert die besten Abschnitte mit ihrer Quelle.',
    inputSchema: schema({
      question: text('Die Frage des Nutzers oder Stichworte, z. B. „Backup wiederherstellen“'),
    }),
    handler: (args) => norvHelp(asText(args.question)),
  };
}
