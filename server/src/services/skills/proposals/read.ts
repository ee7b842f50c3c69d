/** The tool with which the CEO reads what skills there are. */

import { errorText } from '@norv/shared/errors';
import type { Chat } from '@norv/shared/records/chat';
import type { Skill } from '@norv/shared/records/skills';
import { cut } from '@norv/shared/text';
import { SKILLS_SH_NAME } from '@norv/shared/tools/skills-directory';
import { schema, text } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { shortInertLine } from '#prompts/result-block.ts';
import { asText } from '#services/text.ts';
import { assignAllowed } from '../assign.ts';
import { promptName } from '../format.ts';
import { skillLibrary } from '../library.ts';
import { skillCatalog } from '../sources/catalog.ts';
import { agentNames, type Host, type Scene, sceneOf, visibilityOf } from './people.ts';
import { SOURCE_TEXT, TRUST_TEXT, VISIBILITY_TEXT } from './texts.ts';

/**
 * Limits the description in both the installed and the catalogue lines, so one long text cannot
 * crowd out the rest of the list.
 */
const DESCRIPTION_MAX = 150;
const MAX_HITS = 10;
const ERROR_MAX = 120;
const QUERY_MAX = 200;

/**
 * Binds the tool to one chat. The scene and the library are worked out inside the handler, so a
 * later call in the same chat starts from a new reading instead of one kept from when the tool was
 * built.
 */
export function skillsTool(host: Host, chat: Chat): McpToolDef {
  return {
    name: 'skills',
    description: `Skills im Team: was installiert ist (privat oder für das Team, Herkunft, Inhalt, Agenten, denen sie zugeordnet sind), was der Katalog bietet und — mit query — passende öffentliche Skills auf ${SKILLS_SH_NAME}. Für Empfehlungen; einrichten per propose_skills, ändern per change_skills.`,
    inputSchema: schema(
      { query: text(`Optional: Suche auf ${SKILLS_SH_NAME}, z. B. „pdf“ oder „docx“`) },
      [],
    ),
    handler: async (args) => {
      const scene = sceneOf(host, chat);
      // Trimming comes before the cut, so leading blanks do not use up the 200 characters.
      const query = cut(asText(args.query).trim(), QUERY_MAX);
      const library = skillLibrary(host.skills, scene.person);
      // The blocks are joined by blank lines. The directory is searched only from two characters
      // on: `pdf` adds a block, while `p` or an empty query adds neither a block nor a remark.
      return [
        installedBlock(host, scene, library),
        catalogBlock(host, scene),
        ...(query.length >= 2 ? [await directoryBlock(host, query, library)] : []),
        nextStepsBlock(scene),
      ].join('\n\n');
    },
  };
}

/**
 * Gives one line for each skill in the library. Names and descriptions pass through `promptName`
 * and `shortInertLine`, because skill authors write them and the result is read by a model.
 */
function installedBlock({ skills }: Host, scene: Scene, library: readonly Skill[]): string {
  const lines = library.map((skill) => {
    const about = [
      VISIBILITY_TEXT[visibilityOf(skill)],
      TRUST_TEXT[skill.trust],
      SOURCE_TEXT[skill.sourceType],
    ];
    // Only agents of the scene are named. A skill whose agents all lie outside it therefore reads
    // `keinem Agenten`.
    const agents = agentNames(scene.agents.filter(({ id }) => skill.agents.includes(id)));
    // Asked without naming an agent, so this is about the skill as such. Any answer other than
    // `ok` adds the same remark about the owner.
    const mayAssign = assignAllowed(skills, skill.id, scene.person) === 'ok';
    return (
      `- installed:${skill.slug} „${promptName(skill.name)}“ (${about.join(', ')}) · bei ${agents || 'keinem Agenten'}` +
      `${mayAssign ? '' : ' · zuordnen nur durch den Besitzer'} — ${shortInertLine(skill.description, DESCRIPTION_MAX)}`
    );
  });
  return ['Installiert:', ...(lines.length > 0 ? lines : ['(noch keine)'])].join('\n');
}

/**
 * Leaves out entries that the catalogue marks as installed, since the first block covers those.
 */
function catalogBlock({ skills }: Host, { person }: Scene): string {
  const lines = skillCatalog(skills, person)
    .filter(({ installed }) => !installed)
    .map(
      ({ slug, name, description }) =>
        `- catalog:${slug} „${promptName(name)}“ — ${shortInertLine(description, DESCRIPTION_MAX)}`,
    );
  return [
    'Im Katalog (noch nicht installiert):',
    ...(lines.length > 0 ? lines : ['(alles installiert)']),
  ].join('\n');
}

/**
 * Turns a failed search into a line of text, so the installed and catalogue blocks still reach the
 * caller.
 */
async function directoryBlock({ skillsSh }: Host, query: string, library: Skill[]): Promise<string> {
  try {
    // The `await` must stay inside the `try`, or a rejected search would escape the `catch` and
    // fail the whole call.
    const hits = await skillsSh.search(query, library);
    const lines = hits
      .slice(0, MAX_HITS)
      .map(
        ({ id, name, installs, skillId }) =>
          `- ${id} „${promptName(name)}“ · ${installs} Installationen${skillId ? ' · schon in der Bibliothek' : ''}`,
      );
    return [`${SKILLS_SH_NAME} zu „${query}“:`, ...(lines.length > 0 ? lines : ['(keine Treffer)'])].join(
      '\n',
    );
  } catch (error) {
    return `${SKILLS_SH_NAME}: gerade nicht erreichbar (${cut(errorText(error), ERROR_MAX)})`;
  }
}

/**
 * Only the second line depends on the person: sharing with the team is offered to the owner alone.
 */
function nextStepsBlock({ isOwner }: Scene): string {
  return [
    `Vorschlagen mit propose_skills: ref = installed:<slug>, catalog:<slug> oder <owner/repo/skill> (${SKILLS_SH_NAME}), dazu die Agenten.`,
    isOwner
      ? 'Ändern mit change_skills: ref = installed:<slug> — für das Team freigeben oder privat stellen, Agenten zuordnen oder entziehen.'
      : 'Ändern mit change_skills: ref = installed:<slug> — deine privaten Skills Agenten zuordnen oder entziehen. Für das Team freigeben oder privat stellen kann nur der Besitzer.',
  ].join('\n');
}
