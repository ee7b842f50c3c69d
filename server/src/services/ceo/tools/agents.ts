/** The tool with which the CEO proposes new agents and departments on a card. */

import type { Agent, AgentProposal } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { schema } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { Engine } from '#engine/index.ts';
import { AGENT_PROPOSAL_SCHEMA, CONCIERGE_SCHEMA } from '#prompts/reception-schema.ts';
import { sentences } from '#prompts/text.ts';
import { type CeoRunContext, unaskedNow } from '../index.ts';
import { MAX_TEAM, parseConcierge } from '../proposals.ts';

export function proposeAgentsTool(
  engine: Pick<Engine, 'proposeAgentsCard'>,
  ceo: Agent,
  chat: Chat,
  context: CeoRunContext,
): McpToolDef {
  return {
    name: 'propose_agents',
    description: `Schlägt neue Agenten vor, einen oder ein ganzes Team (höchstens ${MAX_TEAM}), bei Bedarf mit neuen Abteilungen. Der Nutzer bekommt eine Karte; vor seinem Klick wird nichts angelegt.`,
    inputSchema: schema(
      {
        agents: { type: 'array', items: AGENT_PROPOSAL_SCHEMA, maxItems: MAX_TEAM },
        departments: CONCIERGE_SCHEMA.properties.departments,
      },
      ['agents'],
    ),
    handler: async (args) => {
      const unasked = unaskedNow(context);
      const { proposals, departments } = parseConcierge({
        agent_proposals: args.agents,
        departments: args.departments,
      });
      if (proposals.length === 0 && departments.length === 0) {
        return 'Kein gültiger Vorschlag (jeder Agent braucht mindestens name und role).';
      }
      const led = proposals.filter(({ leads }) => leads).map(({ department }) => department);
      if (new Set(led).size < led.length) {
        return 'Höchstens eine Leitung pro Abteilung (leads) — entscheide dich für einen.';
      }
      const isLimited = unasked && proposals.some(needsRequest);
      const shown = isLimited ? proposals.map(limited) : proposals;
      if (!engine.proposeAgentsCard(chat, ceo.id, shown, departments)) return 'Nichts vorgeschlagen.';
      return sentences(
        'Die Karte liegt dem Nutzer vor. Sag in einem Satz, was du vorschlägst — keine Aufzählung, die Karte zeigt alles.',
        isLimited &&
          'Aus einem Weckruf oder einer Meldung von Norvd schlägst du höchstens L1 und keinen ersten Auftrag vor — beides nur, wenn der Nutzer es sagt (im Chat oder im Anruf).',
      );
    },
  };
}

/** Whether the proposal has a level above `L1` or a first task. The CEO proposes these only at a person's request. */
function needsRequest({ level, firstMessage }: AgentProposal): boolean {
  return (level !== 'L0' && level !== 'L1') || firstMessage !== '';
}

function limited(proposal: AgentProposal): AgentProposal {
  return { ...proposal, level: proposal.level === 'L0' ? 'L0' : 'L1', firstMessage: '' };
}
