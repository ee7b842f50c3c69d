/**
 * Agents propose rounds, and people decide. The tool `propose_round` posts a card, which changes nothing. When a person
 * accepts the card, the round is created for the person in whose chat it stood, and the agent's topic opens it.
 */

import type { RoundDecision } from '@norv/shared/api/cards';
import { listOf } from '@norv/shared/json';
import type { Agent } from '@norv/shared/records/agent';
import type { RoundProposalCard } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { GROUP_MAX_MEMBERS } from '@norv/shared/records/round';
import { isCeo, OWNER_ID } from '@norv/shared/team/people';
import { cut, singleLine, truncate } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { schema, text } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { attempt } from '#db/attempt.ts';
import type { Engine } from '#engine/index.ts';
import { inertLine } from '#prompts/result-block.ts';
import { sentences } from '#prompts/text.ts';
import { changeCard, emitMessage } from '#services/announce.ts';
import { namedAgent, sameNameRefusal } from '#services/named-agent.ts';
import { sanitizeAll } from '#services/settings/sanitize.ts';
import { asText, normalizedName } from '#services/text.ts';

const TITLE_MAX = 80;
const REASON_MAX = 300;
const KICKOFF_MAX = 2000;
const PROJECT_MAX = 120;
/** The largest number of characters of unknown names that an answer repeats. */
const ECHO_MAX = 500;

const PROPOSED =
  'Vorschlag liegt dem Nutzer als Karte vor. Angelegt ist die Runde erst, wenn er auf [Anlegen] tippt — sag in einem Satz, wofür sie gut ist, und behaupte nicht, sie existiere schon.';

type ProposalsEngine = Pick<Engine, 'emit' | 'groups' | 'store'>;

/** An agent as the tool's description lists it. */
type Colleague = Pick<Agent, 'id' | 'name' | 'role'>;

export class RoundProposals {
  readonly #engine: ProposalsEngine;

  constructor(engine: ProposalsEngine) {
    this.#engine = engine;
  }

  /** The agents that can be proposed in this chat, including the one that proposes. */
  colleagues(chat: Chat): Agent[] {
    const { store } = this.#engine;
    return store.agentsFor(store.principalOf(chat.id)).filter(({ id }) => !isCeo(id));
  }

  /**
   * The tool `propose_round` for one agent in one chat. `external` marks a run that was triggered from outside, and
   * `team` are the agents that the chat's people see.
   */
  tool(agent: Agent, chat: Chat, options: { external: boolean; team: readonly Colleague[] }): McpToolDef {
    const { external, team } = options;
    const { store } = this.#engine;
    const projectId = activeProject(this.#engine, chat.projectId);
    const membersHint = isCeo(agent.id) ? '(mindestens zwei)' : '(ohne dich — du bist ohnehin dabei)';
    return {
      name: 'propose_round',
      description: describe(agent, team, projectId && store.projectName(projectId)),
      inputSchema: schema(
        {
          title: text('Kurzer Titel, max. 80 Zeichen, z. B. „Relaunch Startseite“'),
          members: {
            type: 'array',
            items: { type: 'string' },
            description: `Namen der Agenten, die dabei sein sollen ${membersHint}; höchstens ${GROUP_MAX_MEMBERS} in Summe`,
          },
          lead: text('Optional: Name der Leitung (muss Mitglied sein)'),
          reason: text('Warum eine Runde, ein Satz'),
          kickoff: text(
            'Erster Beitrag in der Runde: Thema, Ziel, wer was beitragen soll — 1–3 Sätze. Leer = die Runde wartet, bis der Nutzer schreibt.',
          ),
          project: text(
            projectId
              ? 'Optional: anderes Projekt (Name); ohne Angabe das dieses Chats'
              : 'Optional: Name eines bestehenden Projekts, zu dem die Runde gehört',
          ),
        },
        ['title', 'members', 'reason'],
      ),
      handler: async (args) => this.#propose(agent.id, chat, external, sanitizeAll(args)),
    };
  }

  /**
   * Creates the proposed round or rejects the proposal. The caller checks that the person may see the card's chat. If
   * the round cannot be created, the card stays open. There is no `await` between reading and storing the card, so
   * that a double click creates only one round.
   */
  decide(messageId: string, decision: RoundDecision): Message {
    const { store } = this.#engine;
    const message = store.message(messageId);
    const card = message?.card;
    if (!message || card?.type !== 'round-proposal') {
      throw new HttpError(404, 'Kein Runden-Vorschlag gefunden');
    }
    if (card.status !== 'open') throw new HttpError(409, 'Vorschlag wurde schon entschieden');
    if (decision.decision === 'reject') {
      store.audit('human', 'round.proposal.rejected', messageId, { title: card.title });
      return changeCard(this.#engine, messageId, { ...card, status: 'rejected' });
    }
    return this.#create(message, card, decision);
  }

  #propose(agentId: string, chat: Chat, external: boolean, args: Record<string, unknown>): string {
    const { store } = this.#engine;
    const card = proposedCard(this.#engine, agentId, chat, this.colleagues(chat), args);
    if (typeof card === 'string') return card;
    const message = store.transaction(() => {
      const stored = store.addMessage({
        chatId: chat.id,
        author: 'agent',
        agentId,
        card: { ...card, ...(external && { external }) },
      });
      const { title, members, projectId } = card;
      store.audit(agentId, 'round.proposed', stored.id, { title, members, project: projectId });
      return stored;
    });
    emitMessage(this.#engine, message, true);
    return PROPOSED;
  }

  #create(message: Message, card: RoundProposalCard, decision: RoundDecision): Message {
    const { store, groups } = this.#engine;
    const isThere = (agentId: string) => store.agent(agentId) !== null && !store.archived(agentId);
    const members = [...new Set(decision.members ?? card.members)].filter((id) => isThere(id) && !isCeo(id));
    const leadId = decision.leadId === undefined ? card.leadId : decision.leadId;
    const values = {
      title: cut(singleLine(decision.title ?? ''), TITLE_MAX) || card.title,
      members,
      leadId: leadId && members.includes(leadId) ? leadId : null,
      kickoff: cut((decision.kickoff ?? card.kickoff).trim(), KICKOFF_MAX),
    };
    const { title, members: proposed, leadId: proposedLead, kickoff } = card;
    const before = { title, members: proposed, leadId: proposedLead, kickoff };
    const isChanged = JSON.stringify(values) !== JSON.stringify(before);

    // Store round and card in one transaction. If the card stayed open, it could create a second round.
    const round = store.transaction(() => {
      const created = groups.create(
        {
          title: values.title,
          memberIds: members,
          leadId: values.leadId,
          projectId: activeProject(this.#engine, card.projectId),
        },
        store.chatOwner(message.chatId) ?? OWNER_ID,
      );
      store.audit('human', 'round.proposal.created', created.id, {
        messageId: message.id,
        agent: card.agentId,
      });
      store.updateMessage(message.id, {
        card: {
          ...card,
          ...values,
          status: 'created',
          targetChatId: created.id,
          ...(isChanged && { changed: true }),
        },
      });
      return created;
    });
    const decided = store.message(message.id);
    if (!decided) throw new Error('The message of the card is missing');
    this.#engine.emit({ type: 'message.updated', message: decided });

    // The round exists even if this fails, and the card still has the text.
    if (values.kickoff && isThere(card.agentId)) {
      attempt('Auftakt der Runde', () =>
        groups.kickoff(round, values.kickoff, card.agentId, { external: card.external === true }),
      );
    }
    return decided;
  }
}

/** Returns the project's id, or null if the project is missing or archived. */
function activeProject(
  { store }: Pick<Engine, 'store'>,
  projectId: string | null | undefined,
): string | null {
  const isActive = projectId && store.projectName(projectId) !== null && !store.projectArchived(projectId);
  return isActive ? projectId : null;
}

/**
 * Builds the tool's description. The agents come last, because a harness cuts long descriptions, and a few missing
 * names do the least harm.
 */
function describe(agent: Agent, team: readonly Colleague[], projectName: string | null): string {
  const colleagues = team.filter(({ id }) => !isCeo(id));
  const list = colleagues.map(({ name, role }) => inertLine(`${name} (${role})`)).join(', ');
  return sentences(
    'Schlägt dem Nutzer eine Runde vor — einen Gruppenchat mit ihm und mehreren Agenten, in dem ein Thema aus mehreren Rollen besprochen oder gemeinsam bearbeitet wird.',
    'Sinnvoll, wenn eine Frage mehrere Fachgebiete braucht oder Kollegen aufeinander aufbauen sollen — nicht für eine einzelne Frage an einen einzelnen Kollegen.',
    'Der Nutzer legt sie per Karte an (Anlegen/Ändern/Nein) — vorher existiert nichts.',
    isCeo(agent.id)
      ? 'Du selbst bist kein Mitglied; dein kickoff ist der erste Beitrag.'
      : 'Du bist automatisch Mitglied; dein kickoff ist der erste Beitrag in der Runde.',
    projectName &&
      `Dieser Chat läuft im Projekt „${inertLine(projectName)}“ — die Runde gehört dann auch dazu (Aufträge im Projektordner).`,
    colleagues.some(({ id }) => id !== agent.id)
      ? `Agenten: ${list}.`
      : 'Es gibt noch keine weiteren Agenten — dann schlag keine Runde vor.',
  );
}

/** Returns the card for a proposal, or a German sentence with the reason why it is refused. */
function proposedCard(
  engine: ProposalsEngine,
  agentId: string,
  chat: Chat,
  colleagues: readonly Agent[],
  args: Record<string, unknown>,
): RoundProposalCard | string {
  const { store } = engine;
  if (!store.agent(agentId) || store.archived(agentId)) return 'Agent nicht gefunden.';
  const title = cut(singleLine(asText(args.title)), TITLE_MAX);
  if (!title) return 'title fehlt — ein kurzer Titel für die Runde.';
  const reason = cut(singleLine(asText(args.reason)), REASON_MAX);
  if (!reason) return 'reason fehlt — ein Satz, warum eine Runde.';

  const kickoff = asText(args.kickoff).trim();
  if (kickoff.length > KICKOFF_MAX) return `kickoff ist zu lang (max. ${KICKOFF_MAX} Zeichen).`;

  const members = proposedMembers(agentId, colleagues, args.members);
  if (typeof members === 'string') return members;
  const wantedLead = asText(args.lead).trim();
  const lead = namedAgent(members, wantedLead);
  if (wantedLead && !lead) {
    const sameName = sameNameRefusal(members, wantedLead);
    return sameName ?? `Die Leitung muss Mitglied der Runde sein: ${namesOf(members)}.`;
  }

  const person = store.chatOwner(chat.id) ?? OWNER_ID;
  const wantedProject = cut(singleLine(asText(args.project)), PROJECT_MAX);
  const projects = wantedProject ? store.projects().filter(({ id }) => store.seesProject(id, person)) : [];
  const project = projects.find(({ id, name }) =>
    [id, name].some((key) => normalizedName(key) === normalizedName(wantedProject)),
  );
  if (wantedProject && !project) {
    return `Projekt „${wantedProject}“ gibt es nicht. Projekte: ${namesOf(projects)}.`;
  }
  const isPending = store.openCards(person, 'round-proposal').some(({ card }) => {
    return (
      card?.type === 'round-proposal' &&
      card.status === 'open' &&
      normalizedName(card.title) === normalizedName(title)
    );
  });
  if (isPending) return 'Liegt dem Nutzer schon als Vorschlag vor.';
  return {
    type: 'round-proposal',
    agentId,
    title,
    members: members.map(({ id }) => id),
    leadId: lead?.id ?? null,
    reason,
    kickoff,
    projectId: project?.id ?? activeProject(engine, chat.projectId),
    status: 'open',
  };
}

/**
 * Returns the agents of the proposed round, the proposing one first, or a German sentence with the reason why it is
 * refused.
 */
function proposedMembers(
  agentId: string,
  colleagues: readonly Agent[],
  references: unknown,
): Agent[] | string {
  const wanted = listOf(references).map((reference) => {
    const given = asText(reference);
    return { given, agent: namedAgent(colleagues, given) };
  });
  const sameName = wanted.map(({ given }) => sameNameRefusal(colleagues, given)).find(Boolean);
  if (sameName) return sameName;
  const unknown = wanted.filter(({ agent }) => !agent).map(({ given }) => truncate(given, ECHO_MAX));
  if (unknown.length > 0) {
    return `Nicht gefunden: ${truncate(unknown.join(', '), ECHO_MAX)}. Agenten: ${namesOf(colleagues)}.`;
  }
  // The CEO is not in `colleagues`, so it never becomes a member.
  const proposer = colleagues.filter(({ id }) => id === agentId);
  const members = [...new Set([...proposer, ...wanted.flatMap(({ agent }) => agent ?? [])])];
  if (members.length < 2) {
    return isCeo(agentId)
      ? 'Eine Runde braucht mindestens zwei Agenten (ohne dich).'
      : 'Eine Runde braucht mindestens einen Kollegen neben dir.';
  }
  return members.length > GROUP_MAX_MEMBERS ? `Höchstens ${GROUP_MAX_MEMBERS} Agenten pro Runde.` : members;
}

function namesOf(named: readonly { name: string }[]): string {
  return named.map(({ name }) => name).join(', ') || 'keine';
}
