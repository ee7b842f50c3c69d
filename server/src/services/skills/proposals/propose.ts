/** The tool with which the CEO proposes skills for agents on a card. */

import { errorText } from '@norv/shared/errors';
import { fields } from '@norv/shared/json';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Skill, SkillProposalItem } from '@norv/shared/records/skills';
import { cut, truncate } from '@norv/shared/text';
import { SKILLS_SH_NAME } from '@norv/shared/tools/skills-directory';
import { schema, text } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { shortInertLine } from '#prompts/result-block.ts';
import { asText } from '#services/text.ts';
import { skillLibrary } from '../library.ts';
import { catalogInfo } from '../sources/catalog.ts';
import { directoryLink } from '../sources/directory.ts';
import {
  ITEM_DESCRIPTION_MAX,
  ITEM_NAME_MAX,
  itemsOf,
  MAX_ITEMS,
  postCard,
  Refusal,
  refusable,
} from './card.ts';
import { agentNames, givesShell, type Host, matchAgents, type Scene, sceneOf, teamShell } from './people.ts';

/** The most skills of the public directory in one call. Each is cloned and inspected while the CEO waits. */
const MAX_SKILLS_SH = 4;
const ERROR_MAX = 200;

/** The fields that a proposal adds to an item after its skill is known. */
type SkillPart = Omit<SkillProposalItem, 'agentIds' | 'givesShell' | 'status' | 'teamShell'> & {
  /** Whether the skill is, or can become, the team's. */
  forTeam: boolean;
};

/**
 * Builds the tool for one chat. The person, the agents and the library are read inside the
 * handler, so each call sees the present state.
 */
export function proposeSkillsTool(host: Host, ceo: Agent, chat: Chat): McpToolDef {
  return {
    name: 'propose_skills',
    description:
      'Schlägt dem Nutzer Skills für bestimmte Agenten vor (installieren und zuordnen) — als Karte „Skills einrichten“; wirksam erst mit seinem Klick. Vorher mit `skills` nachsehen, was es gibt.',
    inputSchema: schema({
      items: {
        type: 'array',
        description: `Bis zu ${MAX_ITEMS} Skills (höchstens ${MAX_SKILLS_SH} von ${SKILLS_SH_NAME})`,
        items: schema({
          ref: text(`installed:<slug>, catalog:<slug> oder <owner/repo/skill> von ${SKILLS_SH_NAME}`),
          agents: {
            type: 'array',
            items: { type: 'string' },
            description: 'Namen der Agenten, die ihn bekommen sollen',
          },
        }),
      },
      rationale: text('Warum diese Skills (ein, zwei Sätze für den Nutzer)'),
    }),
    handler: (args) =>
      refusable(async () => {
        const scene = sceneOf(host, chat);
        const library = skillLibrary(host.skills, scene.person);
        // An object and not a number, so that `skillOf` can count down across all items of this
        // call. The next call starts at four again.
        const directory = { left: MAX_SKILLS_SH };
        const items: SkillProposalItem[] = [];
        // The items are worked off one after another, which keeps the card in the order given and
        // stops at the first refusal before later repositories are inspected. The card is posted
        // only when all items passed.
        for (const raw of itemsOf(args.items)) items.push(await toItem(host, scene, library, directory, raw));
        postCard(host, ceo, chat, { items, rationale: args.rationale });
        return 'Vorschlag liegt dem Nutzer als Karte „Skills einrichten“ vor — installiert ist erst nach seinem Klick. Sag in einem Satz, wofür die Skills gut sind.';
      }),
  };
}

async function toItem(
  host: Host,
  scene: Scene,
  library: readonly Skill[],
  directory: { left: number },
  raw: unknown,
): Promise<SkillProposalItem> {
  const { ref: rawRef, agents: names } = fields(raw);
  const ref = asText(rawRef).trim();
  // Names come before the skill, so a wrong name is answered without the wait for a clone.
  const { found, unknown } = matchAgents(scene, names);
  // An item needs at least one known agent and no unknown one. For Ada and Zoe the answer names
  // Zoe; for an empty list it says „(keine angegeben)“.
  if (found.length === 0 || unknown.length > 0) {
    const missing = unknown.join(', ') || '(keine angegeben)';
    throw new Refusal(`Unbekannte Agenten bei „${ref}“: ${missing}. Agenten: ${agentNames(scene.agents)}`);
  }
  const agentIds = found.map(({ id }) => id);
  // `forTeam` is split off here because it only steers the next step and must not end up on the
  // card.
  const { forTeam, ...part } = await skillOf(host, scene, library, directory, ref);
  // Only the owner can share a skill with the team, so a member's card carries no such warning,
  // even for a new skill.
  const shellInTeam = scene.isOwner && forTeam ? teamShell(host, agentIds) : [];
  return {
    ...part,
    agentIds,
    givesShell: givesShell(host, scene, agentIds),
    ...(shellInTeam.length > 0 && { teamShell: shellInTeam }),
    status: 'open',
  };
}

/**
 * Resolves a ref by its prefix; one without a known prefix goes to the public directory. A skill
 * that is already in the library comes back as an installed item, whichever way it was named.
 */
async function skillOf(
  { skills }: Host,
  { person }: Scene,
  library: readonly Skill[],
  directory: { left: number },
  ref: string,
): Promise<SkillPart> {
  if (ref.startsWith('installed:')) {
    const slug = ref.slice('installed:'.length).trim();
    const skill = library.find((known) => known.slug === slug);
    if (!skill)
      throw new Refusal(`Keinen installierten Skill „${slug}“ gefunden — sieh mit \`skills\` nach.`);
    return installedPart(skill);
  }

  if (ref.startsWith('catalog:')) {
    const slug = ref.slice('catalog:'.length).trim();
    // With the catalog skill already in the library, the item refers to it by its id and not by
    // the slug, so the card assigns it instead of installing it again.
    const installed = library.find(
      ({ sourceType, sourceLocation }) => sourceType === 'catalog' && sourceLocation === slug,
    );
    if (installed) return installedPart(installed);
    const info = catalogInfo(skills, slug);
    if (!info) throw new Refusal(`„${slug}“ gibt es im Katalog nicht — sieh mit \`skills\` nach.`);
    // A skill that is not installed yet counts as `forTeam`, since the owner may share it with the
    // click.
    return { source: 'catalog', ref: slug, ...described(info), forTeam: true };
  }

  // The value is compared before it is lowered: 4, 3, 2 and 1 pass, and the fifth ref meets 0 and
  // is refused. The place is taken before the inspection, so a skill that turns out to be
  // installed uses one up too. Refs with a prefix return earlier and do not count.
  if (directory.left-- === 0) {
    throw new Refusal(`Höchstens ${MAX_SKILLS_SH} Skills von ${SKILLS_SH_NAME} pro Vorschlag.`);
  }
  // A failed inspection is turned into a refusal, so the CEO reads the reason instead of the call
  // breaking off. The ref and the error are both shortened, as either can be long.
  const inspected = await skills.inspectSkillsSh(ref, person).catch((error: unknown) => {
    throw new Refusal(
      `„${shortInertLine(ref, ERROR_MAX)}“ ließ sich nicht prüfen: ${cut(errorText(error), ERROR_MAX)}`,
    );
  });
  // The location is known only after the inspection, so this comparison cannot come earlier and
  // save the clone.
  const installed = library.find(
    ({ sourceType, sourceLocation }) => sourceType === 'git' && sourceLocation === inspected.location,
  );
  if (installed) return installedPart(installed);
  // The card keeps the commit that was inspected. If the repository moves on before the click, the
  // difference can be noticed and the item skipped.
  return {
    source: 'skills-sh',
    ref,
    ...described(inspected),
    link: directoryLink(ref),
    commit: inspected.commit,
    forTeam: true,
  };
}

function installedPart(skill: Skill): SkillPart {
  // A skill with a `userId` is private, so `forTeam` is false and no team shell is worked out for
  // it.
  return { source: 'installed', ref: skill.id, ...described(skill), forTeam: !skill.userId };
}

/**
 * Shared by installed, catalog and directory skills, so that all three meet the same length limits
 * on the card.
 */
function described({ name, description, trust }: Pick<Skill, 'name' | 'description' | 'trust'>) {
  return {
    name: truncate(name, ITEM_NAME_MAX),
    description: truncate(description, ITEM_DESCRIPTION_MAX),
    trust,
  };
}
