/**
 * A person's decision on a proposed project. Nothing waits between the check that the card is open and the card's new
 * state, so that one proposal makes one project.
 *
 * The daemon may be killed in between. The card therefore stores the decided values and the project's id before the
 * project is created, and its final state together with the new chat and its first message. Until then it stays open,
 * and a second click does only what is missing. A rejection archives the project if nobody has used it since.
 */

import type { ProjectDecision } from '@norv/shared/api/cards';
import { errorText } from '@norv/shared/errors';
import type { ProjectProposalCard } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { Project } from '@norv/shared/records/project';
import { OWNER_ID } from '@norv/shared/team/people';
import { cut, singleLine } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { valueStatement } from '#db/statements.ts';
import { id as newId } from '#db/store/core.ts';
import { changeCard, emitMessage } from '#services/announce.ts';
import { createMacFolder } from '../create/folder-checks.ts';
import { newProjectFile } from '../create/new-file.ts';
import { roleCandidates } from '../lookup.ts';
import { metaFile, readMeta } from '../meta-files.ts';
import { hasFiles } from '../page.ts';
import { MEMORY_MD, PROJECT_MD } from '../paths.ts';
import { cleanGoal } from '../project-file.ts';
import { briefingTemplate, memoryTemplate } from '../templates.ts';
import type { ProposalsEngine } from './index.ts';
import { BRIEFING_MAX, KICKOFF_MAX } from './propose.ts';

/** The parts of a proposal that a person can change. */
type Values = Pick<
  ProjectProposalCard,
  'name' | 'goal' | 'parentId' | 'lead' | 'members' | 'briefing' | 'kickoff'
> & { departmentId: string | null };

/**
 * Creates the proposed project or rejects the proposal. The caller checks that the person may decide cards in that chat.
 * If the project cannot be created, the card stays open.
 */
export function decideProjectProposal(
  engine: ProposalsEngine,
  messageId: string,
  decision: ProjectDecision,
): Message {
  const { store } = engine;
  const message = store.message(messageId);
  const card = message?.card;
  if (!message || card?.type !== 'project-proposal') {
    throw new HttpError(404, 'Kein Projekt-Vorschlag gefunden');
  }
  if (card.status !== 'open') throw new HttpError(409, 'Vorschlag wurde schon entschieden');
  if (decision.decision === 'reject') {
    archiveUnused(engine, card);
    const rejected = changeCard(engine, messageId, { ...card, status: 'rejected' });
    skipDuringOutage(() => store.audit('human', 'project.proposal.rejected', messageId, { name: card.name }));
    return rejected;
  }

  const proposed = possibleValues(engine, card);
  const decided = decidedValues(engine, proposed, decision);
  const projectId = card.projectId ?? newId('prj');
  const made = store.project(projectId);
  // A project that an interrupted decision has created stays as it is. Only its first message is still open.
  const values = made ? { ...proposed, name: made.name, kickoff: decided.kickoff } : decided;
  const isChanged = card.changed === true || JSON.stringify(values) !== JSON.stringify(proposed);
  const noted: ProjectProposalCard = { ...card, ...values, projectId, ...(isChanged && { changed: true }) };
  if (!made) create(engine, messageId, card, noted, values);
  return finish(engine, message, { ...noted, status: 'created' });
}

function archiveUnused(engine: ProposalsEngine, card: ProjectProposalCard): void {
  const { store, projects } = engine;
  const project = card.projectId ? store.project(card.projectId) : null;
  if (!project || store.projectArchived(project.id) || !isAsCreated(engine, project, card)) return;
  projects.archive(project.id).catch((error) => {
    console.warn('[norvd] Abgelehntes Projekt archivieren:', errorText(error));
  });
}

/** Whether nobody has worked in the project, or changed its texts, since the card created it. */
function isAsCreated(engine: ProposalsEngine, project: Project, card: ProjectProposalCard): boolean {
  const { store, projects } = engine;
  const { id, name, location } = project;
  const isUsed = valueStatement<number>(
    store.db,
    `SELECT EXISTS (SELECT 1 FROM chats WHERE project_id = @id) OR EXISTS (SELECT 1 FROM tasks WHERE project_id = @id)
       OR EXISTS (SELECT 1 FROM projects WHERE parent_id = @id)`,
  );
  if (isUsed.get({ id }) === 1) return false;
  // Archiving leaves a person's own folder as it is.
  if (location === 'external') return true;
  const { kickoff: _kickoff, ...values } = possibleValues(engine, card);
  const { text } = newProjectFile(projects, id, card.name, values, briefingTemplate);
  return (
    readMeta(metaFile(projects, project, PROJECT_MD)) === text &&
    readMeta(metaFile(projects, project, MEMORY_MD)) === memoryTemplate(name) &&
    !hasFiles(projects, id)
  );
}

/** Returns the proposal without agents and departments that no longer exist. */
function possibleValues({ projects, departments }: ProposalsEngine, card: ProjectProposalCard): Values {
  const { name, goal, parentId, lead, members, briefing, kickoff, departmentId = null } = card;
  const candidates = new Set(roleCandidates(projects).map(({ id }) => id));
  return {
    name,
    goal,
    parentId,
    lead: lead && candidates.has(lead) ? lead : null,
    members: members.filter((member) => candidates.has(member)),
    briefing,
    kickoff,
    departmentId: departments.has(departmentId) ? departmentId : null,
  };
}

function decidedValues(
  { departments }: ProposalsEngine,
  proposed: Values,
  decision: ProjectDecision,
): Values {
  const { parentId = proposed.parentId, lead = proposed.lead, members = proposed.members } = decision;
  const { departmentId = proposed.departmentId } = decision;
  const briefing = (decision.briefing ?? proposed.briefing).trim();
  if (briefing.length > BRIEFING_MAX) {
    throw new HttpError(400, `Briefing zu lang (max. ${BRIEFING_MAX} Zeichen)`);
  }
  return {
    name: singleLine(decision.name ?? proposed.name),
    goal: cleanGoal(decision.goal ?? proposed.goal),
    parentId: parentId || null,
    lead: lead || null,
    members: members.filter((member) => member !== lead),
    briefing,
    kickoff: cut((decision.kickoff ?? proposed.kickoff).trim(), KICKOFF_MAX),
    departmentId: departments.has(departmentId) ? departmentId : null,
  };
}

/** Creates the project. If that is refused, the card is as before. */
function create(
  { projects, store }: ProposalsEngine,
  messageId: string,
  card: ProjectProposalCard,
  noted: ProjectProposalCard,
  values: Values,
): void {
  const { kickoff: _kickoff, ...project } = values;
  store.updateMessage(messageId, { card: noted });
  try {
    const folder = card.macFolder && !values.parentId ? createMacFolder(projects, card.macFolder) : null;
    const { id } = projects.create({ ...project, id: noted.projectId, macFolder: folder });
    // A folder that was a project before keeps its id.
    noted.projectId = id;
  } catch (error) {
    skipDuringOutage(() => store.updateMessage(messageId, { card }));
    throw error;
  }
}

/**
 * Closes the card, and opens the chat in which the work continues. If that fails, the card names no chat, because the
 * project exists nevertheless.
 */
function finish(engine: ProposalsEngine, { id, chatId }: Message, card: ProjectProposalCard): Message {
  const { store } = engine;
  const close = (openChat: () => string | null) =>
    store.transaction(() => {
      const targetChatId = openChat();
      const data = { messageId: id, agent: card.agentId };
      store.audit('human', 'project.proposal.created', card.projectId ?? null, data);
      return changeCard(engine, id, { ...card, ...(targetChatId && { targetChatId }) });
    });
  try {
    return close(() => openProjectChat(engine, card, store.chatOwner(chatId) ?? OWNER_ID));
  } catch (error) {
    console.warn('[norvd] Projekt angelegt, aber der Chat dazu ging nicht auf:', errorText(error));
    return close(() => null);
  }
}

/** Returns the id of the new chat; null if the agent is archived. */
function openProjectChat(
  engine: ProposalsEngine,
  { projectId, lead, agentId, kickoff, external }: ProjectProposalCard,
  person: string,
): string | null {
  const { store } = engine;
  const partner = lead ?? agentId;
  if (!projectId || !store.agent(partner) || store.archived(partner)) return null;
  const { id: chatId } = engine.newProjectChat(projectId, partner, person);
  if (kickoff && external) {
    // Post the proposed first message as a system message. An agent would treat a message in the person's name as the
    // person's own request.
    const text = `Vorgeschlagener Auftakt (aus einem Lauf von außen, nicht von dir) — schreib ihn selbst, wenn es so losgehen soll: „${kickoff}“`;
    const message = store.addMessage({ chatId, author: 'system', text });
    store.afterCommit(() => emitMessage(engine, message, true));
  } else if (kickoff) {
    engine.sendMessage(chatId, kickoff);
  }
  return chatId;
}
