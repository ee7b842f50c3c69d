/** The tool with which the CEO sets who leads a department. */

import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { schema, text } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { Engine } from '#engine/index.ts';
import { inertLine } from '#prompts/result-block.ts';
import { asText, normalizedName } from '#services/text.ts';
import { type CeoRunContext, FROM_NORVD, unaskedNow } from '../index.ts';
import { findAgent, knownAgents, levelNow, unknownAgent } from './known-agents.ts';

/**
 * Builds a tool that acts at once, without a card for the person to confirm. The handler therefore
 * checks the turn, the CEO's level, the department and the agent, in this order, and writes only
 * at the end.
 */
export function departmentLeadTool(
  { store, departments }: Pick<Engine, 'store' | 'departments'>,
  ceo: Agent,
  chat: Chat,
  context: CeoRunContext,
): McpToolDef {
  return {
    name: 'set_department_lead',
    description:
      'Setzt, wer eine Abteilung leitet. Im Organigramm steht die Leitung über den anderen Agenten der Abteilung, die Leitung einer Unterabteilung unter der ihrer Oberabteilung. Wirkt sofort, ist nur Darstellung und gibt keine Rechte. Ein leerer agent heißt: keine Leitung.',
    inputSchema: schema(
      {
        department: text('id oder Name der Abteilung.'),
        agent: text('Name des Agenten, der in dieser Abteilung sein muss. Leer entfernt die Leitung.'),
      },
      ['department'],
    ),
    handler: async (args) => {
      if (unaskedNow(context)) return FROM_NORVD;
      // Reads the level from the store, because the list of tools may be older than a change of
      // the level. `isOffered` has judged only the level at the time the list was built.
      if (levelNow(store, ceo) === 'L0') {
        return 'Als Beobachter (L0) setzt du keine Leitung selbst — schlag sie dem Nutzer vor.';
      }
      const all = departments.all();
      const wanted = normalizedName(asText(args.department));
      // Searches all ids before any name, so an id wins over another department that has the same
      // text as its name. Names are normalized on both sides, so `büro` finds `Büro`.
      const department =
        all.find(({ id }) => id === wanted) ?? all.find(({ name }) => normalizedName(name) === wanted);
      if (!department) {
        const names = all.map(({ name }) => name).join(', ') || '(noch keine)';
        return `Keine Abteilung „${inertLine(asText(args.department))}“. Abteilungen: ${names}`;
      }

      // Only agents that the person may see are searched and listed, so a refusal does not reveal
      // another person's private agents.
      const agents = knownAgents(store, chat);
      // Keeps two cases apart: `undefined` means that no name was given and the lead is removed,
      // while `null` means that the name matched nobody. Treating both alike would let a misspelt
      // name remove the current lead.
      const lead = asText(args.agent).trim() ? findAgent(agents, args.agent) : undefined;
      if (lead === null) return unknownAgent(args.agent, agents);
      // Compares with this exact department, so an agent of a subdepartment is refused too.
      // Without a lead there is nothing to compare, and the removal goes ahead.
      if (lead && lead.departmentId !== department.id) {
        return `${lead.name} ist nicht in „${department.name}“ — erst die Abteilung ändern (change_agent mit department), dann die Leitung setzen.`;
      }
      // The author in the file's history is the CEO's current name.
      departments.update(department.id, { leadId: lead?.id ?? null }, store.agent(ceo.id)?.name ?? ceo.name);
      return lead
        ? `${lead.name} leitet jetzt „${department.name}“ — im Organigramm stehen die anderen dort darunter.`
        : `„${department.name}“ hat keine Leitung mehr.`;
    },
  };
}
