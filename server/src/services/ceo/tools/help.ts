/** The tool with which the CEO answers questions about Norvd itself. */

import { schema, text } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { norvHelp } from '#neighbours/help.ts';
import { asText } from '#services/text.ts';

/** Empty while there is no search. */
export function helpTool(): McpToolDef[] {
  const search = norvHelp;
  if (!search) return [];
  return [
    {
      name: 'norv_help',
      description:
        'Durchsucht die Norvd-Doku (Konzepte wie Agenten, Vertrauensstufen, Aufträge, Vorhaben, Runden, Zusagen, Herzschlag, Routinen, Artefakte, Projekte, Abteilungen und Skills; Einrichtung, Geräte, Sicherungen, Updates, Fehlercodes von `norvd doctor`, die Kommandozeile) und liefert die besten Abschnitte mit ihrer Quelle.',
      inputSchema: schema({ question: text('Die Frage des Nutzers oder Stichworte.') }),
      handler: async (args) => search(asText(args.question)),
    },
  ];
}
