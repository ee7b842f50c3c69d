/** Posts and dismisses the cards on which the CEO or the reception proposes new agents. */

import { errorText } from '@norv/shared/errors';
import type { AgentProposal, DepartmentProposal } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { HttpError } from '#base/http-error.ts';
import { attempt } from '#db/attempt.ts';
import { valueStatement } from '#db/statements.ts';
import { normalizeTeam, proposalCard } from '#services/ceo/proposals.ts';
import { archiveAgent } from '../agents/archive-agent.ts';
import { withNewHarness } from '../agents/new-harness.ts';
import type { Engine } from '../index.ts';
import { departmentNamed } from './onboarding.ts';

/**
 * The traces of people's work with an agent. The entries that its creation and an interrupted dismissal leave in the audit
 * log don't count.
 */
const USES = [
  'SELECT 1 FROM chats c JOIN messages m ON m.chat_id = c.id WHERE c.agent_id = @id',
  ...['tasks', 'routines', 'group_members', 'project_agents', 'web_login_agents'].map(
    (table) => `SELECT 1 FROM ${table} WHERE agent_id = @id`,
  ),
  `SELECT 1 FROM audit WHERE (object = @id OR instr(data, @id)) AND action NOT IN ('agent.created', 'agent.restored')
   AND NOT (action = 'config.changed' AND json_extract(data, '$.message') LIKE '% angelegt')`,
];

/** People's changes of a department. Their entries contain its name in quotation marks. */
const DEPARTMENT_CHANGES = `SELECT 1 FROM audit WHERE action = 'departments.changed' AND (actor = 'human' OR actor GLOB 'usr_*')
  AND time > @posted AND instr(json_extract(data, '$.message'), '„' || @name || '“')`;

export function proposeAgentsCard(
  engine: Pick<Engine, 'store' | 'departments' | 'emitMessage' | 'harnessOrder'>,
  chat: Chat,
  agentId: string | null,
  proposals: AgentProposal[],
  departments: DepartmentProposal[],
): Message | null {
  const team = normalizeTeam(proposals, departments, engine.departments.all());
  const shown = team.proposals.map((proposal) => withNewHarness(engine, proposal));
  const card = proposalCard({ ...team, proposals: shown });
  if (!card) return null;
  const message = engine.store.addMessage({
    chatId: chat.id,
    author: agentId ? 'agent' : 'system',
    agentId,
    card,
  });
  engine.emitMessage(message, true);
  return message;
}

/**
 * Closes the card without creating anything. If the end of the daemon has interrupted its acceptance, what exists
 * already goes too, unless somebody has used or changed it since.
 */
export function dismissProposal(engine: Engine, messageId: string): Message {
  const posted = engine.store.message(messageId);
  const card = posted?.card;
  if (!posted || (card?.type !== 'agent-proposal' && card?.type !== 'team-proposal')) {
    throw new HttpError(404, 'Kein Vorschlag gefunden');
  }
  if (card.status !== 'open') throw new HttpError(409, 'Vorschlag wurde schon entschieden');
  if (card.type === 'agent-proposal') removeUnusedAgents(engine, [card.proposal]);
  else {
    removeUnusedAgents(engine, card.proposals);
    removeEmptyDepartments(engine, card.departments, posted.created);
  }
  const message = engine.store.updateMessage(messageId, { card: { ...card, status: 'dismissed' } });
  if (!message) throw new HttpError(404, 'Kein Vorschlag gefunden');
  engine.emit({ type: 'message.updated', message });
  return message;
}

function removeUnusedAgents(engine: Engine, proposals: readonly AgentProposal[]): void {
  const { store } = engine;
  const isUsed = valueStatement<number>(
    store.db,
    `SELECT ${USES.map((use) => `EXISTS (${use})`).join(' OR ')}`,
  );
  for (const { id, name } of proposals) {
    if (!id || !store.agent(id) || store.archived(id) || isUsed.get({ id }) === 1) continue;
    // The agent is marked as archived before the first `await`.
    archiveAgent(engine, id).catch((error) => {
      console.error(`[norvd] Verworfenen Agenten ${name} archivieren`, errorText(error));
    });
  }
}

/** Keeps a department that a person has created or changed since the card was posted. */
function removeEmptyDepartments(
  { store, departments }: Engine,
  proposed: readonly DepartmentProposal[],
  posted: Timestamp,
): void {
  const isTouched = valueStatement<number>(store.db, `SELECT EXISTS (${DEPARTMENT_CHANGES})`);
  for (const { name, existing } of proposed) {
    // Only an acceptance has noted that the department did not exist.
    const department = existing === false ? departmentNamed(departments.all(), name) : undefined;
    if (!department || isTouched.get({ posted, name: department.name }) === 1) continue;
    const isInside = ({ departmentId }: { departmentId?: string | null }) => departmentId === department.id;
    const isParent = departments.all().some(({ parentId }) => parentId === department.id);
    if (isParent || store.agents().some(isInside) || store.projects().some(isInside)) continue;
    attempt('Verworfene Abteilung löschen', () => departments.remove(department.id));
  }
}
