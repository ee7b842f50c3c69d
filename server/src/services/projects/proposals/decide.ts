/**
 * A person's decision on a proposed project. Nothing waits between the check that the card is open and the card's new
 * state, so that one proposal makes one project.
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
import { changeCard, emitMessage } from '#services/announce.ts';
import { roleCandidates } from '../lookup.ts';
import { cleanGoal } from '../project-file.ts';
import type { ProposalsEngine } from './index.ts';
import { BRIEFING_MAX, KICKOFF_MAX } from './propose.ts';

/** The parts of a proposal that a person can change. */
type Values = Pick<
  ProjectProposalCard,
  'name' | 'goal' | 'parentId' | 'lead' | 'members' | 'briefing' | 'kickoff'
> & { departmentId: string | null };

export function decide(engine: ProposalsEngine, messageId: string, decision: ProjectDecision): Message {
  const { store } = engine;
  const message = store.message(messageId);
  const card = message?.card;
  if (!message || card?.type !== 'project-proposal') {
    throw new HttpError(404, 'Kein Projekt-Vorschlag gefunden');
  }
  if (card.status !== 'open') throw new HttpError(409, 'Vorschlag wurde schon entschieden');
  if (decision.decision === 'reject') {
    const rejected = changeCard(engine, messageId, { ...card, status: 'rejected' });
    skipDuringOutage(() => store.audit('human', 'project.proposal.rejected', messageId, { name: card.name }));
    return rejected;
  }

  const proposed = possibleValues(engine, card);
  const values = decidedValues(engine, proposed, decision);
  const project = create(engine, card, values);
  const isChanged = JSON.stringify(values) !== JSON.stringify(proposed);
  const created: ProjectProposalCard = {
    ...card,
    ...values,
    status: 'created',
    projectId: project.id,
    ...(isChanged && { changed: true }),
  };
  const decided = changeCard(engine, messageId, created);
  skipDuringOutage(() =>
    store.audit('human', 'project.proposal.created', project.id, { messageId, agent: card.agentId }),
  );
  return openProjectChat(engine, decided, created, project.id);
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

function create({ projects }: ProposalsEngine, { macFolder }: ProjectProposalCard, values: Values): Project {
  const { kickoff: _kickoff, ...project } = values;
  const folder = macFolder && !values.parentId ? projects.createMacFolder(macFolder) : null;
  return projects.create({ ...project, macFolder: folder });
}

/**
 * Opens the chat in which the work continues. If that fails, the card names no chat, because the project exists
 * nevertheless.
 */
function openProjectChat(
  engine: ProposalsEngine,
  message: Message,
  card: ProjectProposalCard,
  projectId: string,
): Message {
  const { store } = engine;
  const agentId = card.lead ?? card.agentId;
  if (!store.agent(agentId) || store.archived(agentId)) return message;
  let decided = message;
  try {
    const person = store.chatOwner(message.chatId) ?? OWNER_ID;
    const chat = engine.newProjectChat(projectId, agentId, person);
    decided = changeCard(engine, message.id, { ...card, targetChatId: chat.id });
    if (card.kickoff && card.external) {
      // Post the proposed first message as a system message. An agent would treat a message in the person's name as the
      // person's own request.
      const text = `Vorgeschlagener Auftakt (aus einem Lauf von außen, nicht von dir) — schreib ihn selbst, wenn es so losgehen soll: „${card.kickoff}“`;
      emitMessage(engine, store.addMessage({ chatId: chat.id, author: 'system', text }), true);
    } else if (card.kickoff) {
      engine.sendMessage(chat.id, card.kickoff);
    }
  } catch (error) {
    console.warn('[norvd] Projekt angelegt, aber der Chat dazu ging nicht auf:', errorText(error));
  }
  return decided;
}
