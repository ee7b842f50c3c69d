/** The tool with which the CEO proposes changes to installed skills on a card. */

import { fields } from '@norv/shared/json';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import {
  SKILL_VISIBILITIES,
  type Skill,
  type SkillProposalItem,
  type SkillVisibility,
} from '@norv/shared/records/skills';
import { truncate } from '@norv/shared/text';
import { oneOf, schema, text } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { asText } from '#services/text.ts';
import { assignAllowed } from '../assign.ts';
import { promptName } from '../format.ts';
import { skillLibrary } from '../library.ts';
import {
  ITEM_DESCRIPTION_MAX,
  ITEM_NAME_MAX,
  itemsOf,
  MAX_ITEMS,
  postCard,
  Refusal,
  refusable,
} from './card.ts';
import {
  agentNames,
  givesShell,
  type Host,
  matchAgents,
  type Scene,
  sceneOf,
  teamShell,
  visibilityOf,
} from './people.ts';
import { deniedText } from './texts.ts';

const AGENT_LIST = { type: 'array', items: { type: 'string' } };

/** `wake` tells at each call whether the CEO runs without a person's request. It may throw, and then no card is made. */
export function changeSkillsTool(host: Host, ceo: Agent, chat: Chat, wake?: () => boolean): McpToolDef {
  return {
    name: 'change_skills',
    description:
      'Ändert installierte Skills als Karte „Skills ändern“: für das ganze Team freigeben oder wieder privat stellen (nur der Besitzer), Agenten zuordnen oder entziehen. Mehrere Skills in einem Vorschlag; wirksam erst mit dem Klick des Nutzers. Vorher mit `skills` nachsehen.',
    inputSchema: schema({
      items: {
        type: 'array',
        description: `Bis zu ${MAX_ITEMS} Skills`,
        items: schema(
          {
            ref: text('installed:<slug> aus `skills`'),
            visibility: oneOf(
              ['team', 'private'],
              'team = für das ganze Team freigeben, private = wieder nur für den Besitzer',
            ),
            add: { ...AGENT_LIST, description: 'Namen der Agenten, die ihn bekommen sollen' },
            remove: { ...AGENT_LIST, description: 'Namen der Agenten, denen er entzogen wird' },
          },
          ['ref'],
        ),
      },
      rationale: text('Warum (ein, zwei Sätze für den Nutzer)'),
    }),
    handler: async (args) => {
      // Runs outside `refusable`, so an error from `wake` rejects the whole call before an item is
      // read or a card is posted.
      const isUnasked = wake?.() ?? false;
      return refusable(async () => {
        const scene = sceneOf(host, chat);
        const library = skillLibrary(host.skills, scene.person);
        const unchanged: string[] = [];
        const items: SkillProposalItem[] = [];
        for (const raw of itemsOf(args.items)) {
          // A refusal for one item leaves the loop and ends the call, so the items read before it
          // get no card either. An item that is merely unchanged does not stop the others.
          const wish = readWish(scene, library, fields(raw), isUnasked);
          if (isChange(wish)) items.push(toItem(host, scene, wish));
          else unchanged.push(`„${promptName(wish.skill.name)}“`);
        }
        // One unchanged skill gives „Bericht“ ist schon so., two give „A“, „B“ sind schon so.
        const verb = unchanged.length === 1 ? 'ist' : 'sind';
        const unchangedText = unchanged.length > 0 ? `${unchanged.join(', ')} ${verb} schon so.` : '';
        // `itemsOf` refuses an empty list, so when no item is left here, at least one name is in
        // `unchanged` and the answer is not cut short after the colon.
        if (items.length === 0) return `Nichts zu ändern: ${unchangedText}`;
        postCard(host, ceo, chat, { items, rationale: args.rationale, change: true });
        return [
          'Vorschlag liegt dem Nutzer als Karte „Skills ändern“ vor — wirksam erst nach seinem Klick, ab dem nächsten Auftrag.',
          ...(unchangedText ? [`Nicht auf der Karte: ${unchangedText}`] : []),
          'Sag in einem Satz, was sich ändert.',
        ].join(' ');
      });
    },
  };
}

/** The proposed changes to one skill, without agents that need no change. */
interface SkillChange {
  skill: Skill;
  add: Agent[];
  remove: Agent[];
  visibility: { from: SkillVisibility; to: SkillVisibility } | null;
}

/**
 * Checks one raw item and reduces it to what would really change. It writes nothing. The rights to
 * assign are checked later in `toItem`, and only for changes that remain.
 */
function readWish(
  scene: Scene,
  library: readonly Skill[],
  { ref, visibility, add, remove }: Record<string, unknown>,
  isUnasked: boolean,
): SkillChange {
  // Comes before the skill is looked up, so an unasked call is refused for 'team' even if the
  // skill is unknown or already the team's.
  if (isUnasked && visibility === 'team') {
    throw new Refusal(
      'Für das ganze Team freigeben schlägst du aus einem Weckruf oder einer Meldung von Norvd nicht vor — nur, wenn der Nutzer es sagt (im Chat oder im Anruf). Zuordnen und Privatstellen gehen.',
    );
  }
  // The prefix is optional: „installed:bericht“ and „bericht“ both give the slug „bericht“.
  const slug = asText(ref)
    .trim()
    .replace(/^installed:/, '');
  const skill = library.find((known) => known.slug === slug);
  if (!skill) {
    throw new Refusal(
      `Keinen installierten Skill „${slug}“ gefunden — sieh mit \`skills\` nach. Neue Skills schlägst du mit propose_skills vor.`,
    );
  }
  // A missing or unknown value gives `undefined`, which counts as no wish about visibility and not
  // as an error.
  const to = SKILL_VISIBILITIES.find((known) => known === visibility);
  // A member is refused for naming a visibility at all, even the one that the skill already has.
  if (to && !scene.isOwner) {
    throw new Refusal(
      'Für das Team freigeben oder privat stellen kann nur der Besitzer — sag das dem Nutzer, eine Karte gibt es dafür nicht.',
    );
  }
  // A list that is left out reads as empty, so an item may carry only a visibility. A name that
  // several agents share throws here already.
  const added = matchAgents(scene, add);
  const removed = matchAgents(scene, remove);
  // Both lists are joined first, so that one answer names the unknown agents of `add` and `remove`
  // together.
  const unknown = [...added.unknown, ...removed.unknown];
  if (unknown.length > 0) {
    throw new Refusal(
      `Unbekannte Agenten bei „${slug}“: ${unknown.join(', ')}. Agenten: ${agentNames(scene.agents)}`,
    );
  }
  const from = visibilityOf(skill);
  // Drops what is already so. With Ada assigned, adding Ada and Bo leaves only Bo, and removing Bo
  // leaves nothing. An agent named in both lists stays in just one of them: in `remove` if the
  // skill is assigned to it, otherwise in `add`. The two lists of a change therefore never
  // overlap.
  return {
    skill,
    add: added.found.filter(({ id }) => !skill.agents.includes(id)),
    remove: removed.found.filter(({ id }) => skill.agents.includes(id)),
    visibility: to && to !== from ? { from, to } : null,
  };
}

function isChange({ add, remove, visibility }: SkillChange): boolean {
  return add.length > 0 || remove.length > 0 || visibility !== null;
}

/**
 * Checks the rights for a real change and builds its card item. Call it only after `isChange`,
 * since it would also make an item for an empty change.
 */
function toItem(
  host: Host,
  scene: Scene,
  { skill, add, remove, visibility }: SkillChange,
): SkillProposalItem {
  const name = promptName(skill.name);
  // The right to assign is asked for each agent separately, because the answer can depend on the
  // agent. The first denial ends the call.
  for (const agent of add) {
    const allowed = assignAllowed(host.skills, skill.id, scene.person, agent.id);
    if (allowed !== 'ok')
      throw new Refusal(`„${name}“ an ${agent.name}: ${deniedText(allowed, agent.name)}.`);
  }
  // Removing is asked once and without an agent, so the refusal speaks of „der Agent“ instead of a
  // name.
  if (remove.length > 0) {
    const allowed = assignAllowed(host.skills, skill.id, scene.person);
    if (allowed !== 'ok') throw new Refusal(`„${name}“ entziehen: ${deniedText(allowed, 'der Agent')}.`);
  }
  const agentIds = add.map(({ id }) => id);
  const removeAgentIds = remove.map(({ id }) => id);
  const shellInTeam = teamShell(host, agentsInTeam(skill, { agentIds, removeAgentIds, visibility }));
  // The optional fields are spread in only when they hold something, so a card item has no empty
  // `removeAgentIds` or `teamShell` and no `visibility` of null.
  return {
    source: 'installed',
    ref: skill.id,
    name: truncate(skill.name, ITEM_NAME_MAX),
    description: truncate(skill.description, ITEM_DESCRIPTION_MAX),
    trust: skill.trust,
    agentIds,
    ...(removeAgentIds.length > 0 && { removeAgentIds }),
    ...(visibility && { visibility }),
    givesShell: givesShell(host, scene, agentIds),
    ...(shellInTeam.length > 0 && { teamShell: shellInTeam }),
    status: 'open',
  };
}

/** The agents that will load the skill for everybody because of this change. */
function agentsInTeam(
  skill: Skill,
  {
    agentIds,
    removeAgentIds,
    visibility,
  }: { agentIds: string[]; removeAgentIds: string[]; visibility: SkillChange['visibility'] },
): string[] {
  // The visibility after the change counts, not the present one: a skill that turns private gives
  // an empty list, even if agents are added in the same item.
  if ((visibility?.to ?? visibilityOf(skill)) === 'private') return [];
  // The skill is already the team's and stays so. Its present agents load it for everybody now,
  // and only the added ones are new.
  if (!visibility) return agentIds;
  // The skill turns from private to team, so the agents that keep it count as well. With Ada
  // assigned and Bo added the result is Ada and Bo; if Ada is removed in the same item, it is Bo
  // alone.
  return [...skill.agents.filter((id) => !removeAgentIds.includes(id)), ...agentIds];
}
