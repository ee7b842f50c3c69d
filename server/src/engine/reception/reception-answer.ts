/** Turns the reception's answer into a reply: its text, the cards for the person to decide, and possibly a hand-off. */

import type { AgentProposalCard, TeamProposalCard } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import { truncate } from '@norv/shared/text';
import {
  type ConciergeAnswer,
  normalizeTeam,
  proposalCard,
  teamSummary,
  withExistingDepartment,
} from '#services/ceo/proposals.ts';
import { namedAgent, sameNameRefusal } from '#services/named-agent.ts';
import { withNewHarness } from '../agents/new-harness.ts';
import { handOff } from '../chats/hand-off.ts';
import type { Engine } from '../index.ts';
import { fallbackProposal } from './onboarding.ts';

/** The request that the reception has answered. */
export interface Occasion {
  chat: Chat;
  request: string;
  /** For `one-agent`, the reply must propose exactly one agent. */
  kind: 'typed' | 'one-agent';
  /** The person's message with the request. */
  messageId?: string | undefined;
  /** The ids of the agents whose whole job description the reception has read. */
  focus: readonly string[];
}

export interface Reply {
  text: string;
  card: AgentProposalCard | TeamProposalCard | null;
}

export function replyTo(engine: Engine, occasion: Occasion, answer: ConciergeAnswer): Reply {
  const { response } = answer;
  if (occasion.kind === 'one-agent') {
    const card = oneAgent(engine, occasion.request, answer);
    return { text: response || aboutCard(card), card };
  }

  const { posted, notes } = postCards(engine, occasion, answer);
  const passedOn = posted ? null : passOn(engine, occasion, answer);
  if (passedOn) return { text: passedOn, card: null };

  const team = normalizeTeam(answer.proposals, answer.departments, engine.departments.all());
  const proposals = team.proposals.map((proposal) => withNewHarness(engine, proposal));
  const card = proposalCard({ ...team, proposals });
  const ownWords = posted ? 'Schau drüber — übernommen wird erst mit deinem Klick.' : aboutCard(card);
  const refused = notes.length > 0 ? `\n\n_Nicht vorgeschlagen: ${notes.join(' · ')}_` : '';
  return { text: (response || ownWords) + refused, card };
}

function oneAgent(engine: Engine, request: string, answer: ConciergeAnswer): AgentProposalCard {
  const existing = engine.departments.all();
  const [first] = normalizeTeam(answer.proposals, answer.departments, existing).proposals;
  const task = request.split('\n').findLast((line) => line.trim()) ?? '';
  const proposal = withExistingDepartment(first ?? fallbackProposal(task.trim()), existing);
  return { type: 'agent-proposal', proposal: withNewHarness(engine, proposal), status: 'open' };
}

function aboutCard(card: Reply['card']): string {
  switch (card?.type) {
    case 'agent-proposal':
      return `Vorschlag: ${card.proposal.name} — ${card.proposal.role}`;
    case 'team-proposal':
      return `Vorschlag: ${teamSummary(card.proposals.length, card.departments.length)} — schau drüber und leg an, was passt.`;
    default:
      return 'Okay.';
  }
}

/** Posts a card for each proposed change of an agent and each fact to remember. `notes` lists what was refused. */
function postCards(
  { store, settings }: Engine,
  { chat, focus }: Occasion,
  { settingChanges, remember }: ConciergeAnswer,
): { posted: boolean; notes: string[] } {
  const notes: string[] = [];
  let posted = false;
  const note = (about: string, { ok, message }: { ok: boolean; message: string }) => {
    if (ok) posted = true;
    else notes.push(`${about}: ${message}`);
  };

  // Load the agents again, because they may have been created or renamed during the run.
  const agents = store.agentsFor(store.principalOf(chat.id));
  for (const { agent: name, fields } of settingChanges) {
    const agent = namedAgent(agents, name);
    if (!agent) {
      const found = sameNameRefusal(agents, name) ? 'mehrere' : 'keinen';
      notes.push(`${name}: ${found} Agenten mit dem Namen gefunden`);
      continue;
    }
    const { instructions, ...others } = fields;
    // Without having read the current job description, the model can only replace it by an invented one.
    const isInvented = instructions !== undefined && !focus.includes(agent.id);
    if (isInvented) {
      notes.push(`${agent.name}: Stellenbeschreibung nur, wenn du ${agent.name} beim Namen nennst`);
      if (Object.keys(others).every((field) => field === 'rationale')) continue;
    }
    const change = isInvented ? others : fields;
    note(
      agent.name,
      settings.proposeChange(agent, change, { chatId: chat.id, taskId: null }, { norv: true }),
    );
  }
  for (const { fact, rationale } of remember) {
    note(`Merken „${truncate(fact, 60)}“`, settings.proposeNorvRemember(chat.id, fact, rationale));
  }
  return { posted, notes };
}

/**
 * Hands the request over to an agent if the answer names one. Returns the reply, or null if there is no such agent.
 */
function passOn(
  engine: Engine,
  { chat, request, messageId }: Occasion,
  answer: ConciergeAnswer,
): string | null {
  const { response, forwardTo, proposals, departments } = answer;
  if (!forwardTo || proposals.length > 0 || departments.length > 0) return null;
  const result = handOff(engine, { chat, agent: null }, forwardTo, { reason: '' }, request, [], {
    fromMessage: messageId,
  });
  if (result.ok) return response || `Das übernimmt ${result.name}.`;
  const agents = engine.store.agentsFor(engine.store.principalOf(chat.id));
  return sameNameRefusal(agents, forwardTo)
    ? `Es gibt mehrere Agenten mit dem Namen „${forwardTo}“ — schreib dem richtigen bitte direkt.`
    : null;
}
