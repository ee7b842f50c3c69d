/**
 * Live pages of projects outlive the person who had them made, because colleagues and customers work with them. When
 * that person leaves the team, the owner gets the pages.
 */

import type { Artifact } from '@norv/shared/records/artifact';
import { isCeo, OWNER_ID } from '@norv/shared/team/people';
import { joinNames, singleLine, truncate } from '@norv/shared/text';
import { attempt } from '#db/attempt.ts';
import { sentences } from '#prompts/text.ts';
import { tellPeople } from '#services/announce.ts';
import { outsideAccess, passOn } from '#services/live/pass-on.ts';
import { userName } from '#services/people/profile.ts';
import { activeRules } from '../chats/losses.ts';
import { projectChat } from '../chats/project-chats.ts';
import type { Engine } from '../index.ts';
import { projectPagesOf } from './leave-round.ts';

/** Call before the work in the person's chats ends and before their folders are deleted. */
export function passOnPages(engine: Engine, person: string): void {
  for (const { id } of projectPagesOf(engine, person)) {
    attempt('Live-Seite weitergeben', () => passOnPage(engine, id, person));
  }
}

function passOnPage(engine: Engine, artifactId: string, person: string): void {
  const { store, live, artifacts, memory } = engine;
  const page = live.artifact(artifactId);
  const chatId = ownersChat(engine, page);
  if (chatId === null) return;
  // The page's files lie in the person's own area, which is deleted later.
  artifacts.moveToShared(page.id);
  store.transaction(() => {
    const triggers = activeRules(engine, page.id, { withDataRules: true });
    const lost = passOn(live, page, { chatId, from: person, to: OWNER_ID });
    store.audit('human', 'artifact.passed_on', page.id, { from: person, to: OWNER_ID });
    const name = userName(store, person);
    const access = outsideAccess(store, page);
    const text = sentences(
      `Die Live-Seite „${page.title}“${name ? ` von ${name}` : ''} gehört jetzt dir.`,
      access.length > 0 &&
        `Sie behält ${joinNames(access)}. ${name ?? 'Wer gegangen ist,'} kann die Adressen noch kennen: Neue legst du auf der Seite unter „Live“ an.`,
      lost.length > 0 &&
        `Aus einer App, die du nicht hast, kam bisher: ${joinNames(lost.map((dataset) => `„${dataset}“`))}. Das bleibt jetzt leer.`,
      triggers.length > 0 &&
        'Ihre Trigger pausieren, bis du sie dort einschaltest: Die Agenten arbeiten dann mit deinen Apps. Was vorher kommt, steht nur auf der Seite.',
      page.instructions &&
        `Ihre dauerhaften Anweisungen gelten jetzt als deine: „${truncate(singleLine(page.instructions), 300)}“`,
    );
    tellPeople(engine, chatId, text);
  });
  attempt('Live-Seite ins Gedächtnis aufnehmen', () => memory.indexArtifact(page.id));
}

/**
 * The owner's chat about the project with an agent of the page. If there can be none, for example because the project
 * is archived, it is their conversation with the CEO.
 */
function ownersChat(engine: Engine, page: Artifact): string | null {
  const { store, live } = engine;
  const agent = live
    .members(page)
    .find(({ agentId }) => !isCeo(agentId) && store.agent(agentId)?.visibility !== 'private');
  return agent && page.projectId && !live.isResting(page)
    ? projectChat(engine, page.projectId, agent.agentId, OWNER_ID).id
    : (store.norvChat(null, OWNER_ID)?.id ?? null);
}
