/** The tools with which the CEO proposes new agents and departments, and changes of agents. Both post a card. */

import type { Agent, AgentProposal } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { schema } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { Store } from '#db/store/index.ts';
import type { Engine } from '#engine/index.ts';
import { AGENT_PROPOSAL_SCHEMA, CONCIERGE_SCHEMA } from '#prompts/reception-schema.ts';
import { sentences } from '#prompts/text.ts';
import { type CeoRunContext, unaskedNow } from '../index.ts';
import { CONCIERGE_SETTING_FIELDS, MAX_TEAM, parseConcierge } from '../proposals.ts';
import { findAgent, knownAgents, personOf, unknownAgent } from './known-agents.ts';

/**
 * Builds the tool that turns the model's arguments into one request for cards. The handler parses,
 * rejects conflicting leads, lowers what nobody asked for, and only then calls
 * `proposeAgentsCard`. Every refusal comes back as text that the CEO can act on.
 */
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
      // In a call this throws when the turn is unknown. It therefore comes before parsing, so that
      // even a call with invalid arguments fails instead of getting an ordinary answer.
      const unasked = unaskedNow(context);
      const { proposals, departments } = parseConcierge({
        agent_proposals: args.agents,
        departments: args.departments,
      });
      // New departments without agents are a valid proposal, so only a result with neither is
      // refused.
      if (proposals.length === 0 && departments.length === 0) {
        return 'Kein gültiger Vorschlag (jeder Agent braucht mindestens name und role).';
      }
      // Collects one department per proposed lead. Two leads for department `a` give `['a', 'a']`,
      // whose set has size 1, less than 2, so the proposal is refused before a card exists.
      const led = proposals.filter(({ leads }) => leads).map(({ department }) => department);
      if (new Set(led).size < led.length) {
        return 'Höchstens eine Leitung pro Abteilung (leads) — entscheide dich für einen.';
      }
      // One proposal beyond the limits is enough to send all of them through `limited`. That
      // leaves the others as they are, since it changes only levels above `L1` and first tasks.
      const isLimited = unasked && proposals.some(needsRequest);
      const shown = isLimited ? proposals.map(limited) : proposals;
      // A falsy result means that no card was posted, for example when the only proposed
      // department exists already. The CEO must not announce a card then.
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

/**
 * Returns a copy with the level capped and the first task removed. `L3` becomes `L1`, but `L0`
 * stays `L0`, so the limit never raises a level.
 */
function limited(proposal: AgentProposal): AgentProposal {
  return { ...proposal, level: proposal.level === 'L0' ? 'L0' : 'L1', firstMessage: '' };
}

/**
 * Serves as the whole answer when the level was the only change, and as an added note when other
 * fields are still proposed.
 */
const NO_LEVEL_UNASKED =
  'Die Vertrauensstufe schlägst du aus einem Weckruf oder einer Meldung von Norvd nicht vor — nur, wenn der Nutzer es sagt (im Chat oder im Anruf).';

/** `readDescriptions` has the agents whose job description the CEO has read in this run. It may replace only these. */
export function changeAgentTool(
  { store, settings }: Pick<Engine, 'store' | 'settings'>,
  chat: Chat,
  context: CeoRunContext,
  readDescriptions: ReadonlySet<string>,
): McpToolDef {
  // The fields take their schemas from the concierge's setting changes, so both describe a field
  // to the model in the same way.
  const { properties } = CONCIERGE_SCHEMA.properties.setting_changes.items;
  return {
    name: 'change_agent',
    description:
      'Schlägt eine Änderung an einem bestehenden Agenten vor, nur mit den Feldern, die sich ändern. Der Nutzer bekommt eine Karte; wirksam wird sie mit seinem Klick. instructions ist die KOMPLETTE neue Stellenbeschreibung und geht erst, nachdem du sie mit norv_status (agent=<Name>) gelesen hast.',
    inputSchema: schema(
      {
        agent: properties.agent,
        ...Object.fromEntries(CONCIERGE_SETTING_FIELDS.map((field) => [field, properties[field]])),
      },
      ['agent', 'rationale'],
    ),
    handler: async (args) => {
      const unasked = unaskedNow(context);
      const agents = knownAgents(store, chat);
      const agent = findAgent(agents, args.agent);
      if (!agent) return unknownAgent(args.agent, agents);
      // Drops fields that are missing or null, but keeps an empty string, which counts as a given
      // value.
      const given = CONCIERGE_SETTING_FIELDS.filter((field) => (args[field] ?? null) !== null);
      // The text replaces the whole job description, so a CEO that has not read the old one could
      // drop parts of it unnoticed. The set belongs to one list of tools and is shared with
      // `norv_status`.
      if (given.includes('instructions') && !readDescriptions.has(agent.id)) {
        return `Lies zuerst die Stellenbeschreibung mit norv_status (agent: „${agent.name}“) — dann den kompletten neuen Text.`;
      }
      // Applies only when nobody asked, so that repeated wake-ups do not pile up cards for one
      // agent. A person's own request may add a second card.
      if (unasked && hasOpenChange(store, personOf(chat), agent.id)) {
        return `Für ${agent.name} liegt schon eine offene Änderungskarte — erwähn sie im Text, statt eine neue vorzulegen.`;
      }
      const isLimited = unasked && given.includes('level');
      const fields = isLimited ? given.filter((field) => field !== 'level') : given;
      // The rationale explains a change but is none itself. Given `level` and `rationale`, only
      // `rationale` is left here, and a card would have nothing to change.
      if (isLimited && fields.every((field) => field === 'rationale')) return NO_LEVEL_UNASKED;
      const { message } = settings.proposeChange(
        agent,
        Object.fromEntries(fields.map((field) => [field, args[field]])),
        { chatId: chat.id, taskId: null },
        { norv: true },
      );
      return sentences(message, isLimited && NO_LEVEL_UNASKED);
    },
  };
}

/**
 * Looks through the person's open setting cards, not just those of one chat. The check of `kind`
 * leaves out setting cards that are no change of an existing agent.
 */
function hasOpenChange(store: Store, person: string, agentId: string): boolean {
  return store
    .openCards(person, 'setting')
    .some(({ card }) => card?.type === 'setting' && card.kind === 'change' && card.agentId === agentId);
}
