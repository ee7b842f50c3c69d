/**
 * Creates agents: the first one from a sentence of the owner, all others from proposals on cards that a person accepts.
 * Accepting a card runs without an `await` between reading and updating it, so no card can be accepted twice.
 */

import type { AgentWithChat } from '@norv/shared/api/agents';
import type { AcceptedTeam } from '@norv/shared/api/cards';
import { errorText } from '@norv/shared/errors';
import {
  AGENT_VISIBILITIES,
  type Agent,
  type AgentProposal,
  type DepartmentProposal,
  HARNESS_IDS,
  type Harness,
  LEVELS,
} from '@norv/shared/records/agent';
import type { Department } from '@norv/shared/records/project';
import { validParentId } from '@norv/shared/team/departments';
import { OWNER_ID } from '@norv/shared/team/people';
import { cut, truncate } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { DOCKER_NAME } from '#base/machine-name.ts';
import { sentences } from '#prompts/text.ts';
import { changeCard } from '#services/announce.ts';
import { SIGN_IN_TO_CLAUDE } from '#services/budget/texts.ts';
import { readDepartmentList, readProposalList } from '#services/ceo/proposals.ts';
import { assertNotOwner } from '#services/people/names.ts';
import { normalizedName } from '#services/text.ts';
import { readVoiceWish } from '#services/voice/wishes.ts';
import { makeAgent } from '../agents/agents.ts';
import type { Engine } from '../index.ts';

const ROLE_MAX = 80;
const REASON_MAX = 400;
const TEAM_FAILURE_MAX = 300;

// The first agent

/** Creates the first agent. Resolves once the agent exists; its first turn then runs in the background. */
export async function onboarding(engine: Engine, text: string): Promise<AgentWithChat> {
  const task = text.trim();
  if (!task) throw new HttpError(400, 'Leere Eingabe');
  const { store, harnessOrder } = engine;
  const chat = store.norvChat(null, OWNER_ID);
  if (!chat) throw new Error('The main chat is missing');
  engine.emitMessage(store.addMessage({ chatId: chat.id, author: 'human', text: task }), true);

  let reason: string | null = null;
  const made = await engine.runConcierge(chat, task, {
    createAuto: true,
    onError: (message) => {
      reason = message;
    },
  });
  if (made) return made;
  const first = harnessOrder.first();
  const isRefused = reason === SIGN_IN_TO_CLAUDE;
  const loginMissing = isRefused || (engine.claudeLoginMissing() && (first === null || first === 'claude'));
  const why = isRefused ? null : reason;
  throw new HttpError(502, onboardingError(why, loginMissing, first === null || loginMissing));
}

/** The error message for the owner if no agent was created, with advice on what to do. */
export function onboardingError(reason: string | null, loginMissing: boolean, noHarness = false): string {
  const why = reason?.trim();
  return sentences(
    'Norvd konnte keinen Agenten anlegen.',
    loginMissing && SIGN_IN_TO_CLAUDE,
    noHarness &&
      `Oder ${DOCKER_NAME} starten und Codex oder Grok anmelden (Einstellungen › Modelle & Anmeldung) — die arbeiten auch ohne Claude-Konto.`,
    why && `Fehler: ${truncate(why, REASON_MAX)}`,
  );
}

/** The proposal to use if the model has proposed no agent for the task. */
export function fallbackProposal(task: string): AgentProposal {
  return {
    name: 'Ada',
    role: task.length > ROLE_MAX ? `${cut(task, ROLE_MAX - 3)}…` : task,
    description: `Du hilfst dem Nutzer bei: ${task}`,
    level: 'L1',
    monthlyBudgetEur: 0,
    firstMessage: task,
  };
}

// Cards

/** Creates the agent that a card proposes. `changes` are the person's edits, as unvalidated client input. */
export function acceptProposal(
  engine: Engine,
  messageId: string,
  changes: ProposalChanges = {},
  userId: string = OWNER_ID,
): AgentWithChat {
  const card = engine.store.message(messageId)?.card;
  if (card?.type !== 'agent-proposal') throw new HttpError(404, 'Kein Vorschlag gefunden');
  if (card.status !== 'open') throw new HttpError(409, 'Vorschlag wurde schon entschieden');
  const edited = withChanges(card.proposal, changes);
  const { department } = edited;
  const proposal = { ...edited, department: engine.departments.has(department) ? department : null };
  return createFromProposal(engine, proposal, userId, ({ id: agentId }) => {
    changeCard(engine, messageId, { ...card, proposal, status: 'accepted', agentId });
  });
}

type ProposalChanges = { [Field in keyof AgentProposal]?: unknown };

/** Applies the person's edits to the proposal. Values of the wrong type are ignored. */
function withChanges(proposal: AgentProposal, changes: ProposalChanges): AgentProposal {
  const text = (field: 'name' | 'role' | 'description' | 'firstMessage') => {
    const value = changes[field];
    return typeof value === 'string' ? value : proposal[field];
  };
  const merged = { ...proposal, ...changes };
  return {
    ...proposal,
    name: text('name'),
    role: text('role'),
    description: text('description'),
    firstMessage: text('firstMessage'),
    level: LEVELS.find((known) => known === changes.level) ?? proposal.level,
    harness: HARNESS_IDS.find((known) => known === merged.harness),
    visibility: AGENT_VISIBILITIES.find((known) => known === merged.visibility),
    voiceWish: readVoiceWish(changes.voiceWish) ?? proposal.voiceWish,
    department: typeof merged.department === 'string' ? merged.department : null,
    leads: merged.leads === true,
    incognito: merged.incognito === true,
  };
}

/** Creates the agents and departments that the person has kept on the card. All names are checked first. */
export function acceptTeam(
  engine: Engine,
  messageId: string,
  team: { proposals?: unknown; departments?: unknown },
  userId: string = OWNER_ID,
): AcceptedTeam {
  const { store } = engine;
  const message = store.message(messageId);
  const card = message?.card;
  if (!message || card?.type !== 'team-proposal') throw new HttpError(404, 'Kein Team-Vorschlag gefunden');
  if (card.status !== 'open') throw new HttpError(409, 'Vorschlag wurde schon entschieden');
  const wanted = team.proposals === undefined ? card.proposals : readProposalList(team.proposals);
  const added = team.departments === undefined ? card.departments : readDepartmentList(team.departments);
  if (wanted.length === 0 && added.length === 0) throw new HttpError(400, 'Nichts ausgewählt');
  checkNames(engine, wanted);

  const departments = makeDepartments(engine, added);
  const { proposals, agentIds, failure } = makeTeam(engine, wanted, departments.entries, userId);
  changeCard(engine, messageId, {
    ...card,
    proposals,
    departments: departments.entries,
    status: 'accepted',
    agentIds,
  });
  if (failure) {
    const missing = wanted.slice(proposals.length).map(({ name }) => name);
    const text = `Nicht alle angelegt — es fehlen: ${missing.join(', ')}. Grund: ${truncate(failure, TEAM_FAILURE_MAX)}`;
    engine.emitMessage(store.addMessage({ chatId: message.chatId, author: 'system', text }), false);
  }
  const agents = agentIds.map((id) => store.agent(id)).filter((agent) => agent !== null);
  return { agents, departments: departments.created };
}

/** Throws if a name is missing or taken. Counts all agents, including those that the person can't see. */
function checkNames({ store }: Engine, proposals: readonly AgentProposal[]): void {
  const taken = new Set(store.agents().map(({ name }) => normalizedName(name)));
  const names = proposals.map(({ name }) => normalizedName(name));
  for (const { name, role } of proposals) {
    const key = normalizedName(name);
    if (!key || !role.trim()) throw new HttpError(400, 'Jeder Agent braucht Name und Rolle');
    assertNotOwner(store, name);
    if (taken.has(key)) {
      throw new HttpError(400, `So heißt schon ein Agent — benenn „${name}“ um`);
    }
    if (names.indexOf(key) !== names.lastIndexOf(key)) {
      throw new HttpError(400, `Zwei Agenten heißen „${name}“ — benenn einen um`);
    }
  }
}

/** Creates the proposed departments. One with the same name that exists by now is used instead of a second one. */
function makeDepartments(
  { departments }: Engine,
  proposed: readonly DepartmentProposal[],
): { entries: DepartmentProposal[]; created: Department[] } {
  const created: Department[] = [];
  const entries = proposed.map((entry): DepartmentProposal => {
    const all = departments.all();
    const same = all.find(({ name }) => normalizedName(name) === normalizedName(entry.name));
    if (same) return { ...entry, id: same.id, existing: true };
    const parentId = validParentId(entry.parentId, all);
    const department = departments.create({ name: entry.name, parentId });
    created.push(department);
    return { ...entry, parentId: department.parentId, id: department.id };
  });
  return { entries, created };
}

/** Creates the agents one after another and stops at the first failure. */
function makeTeam(
  engine: Engine,
  wanted: readonly AgentProposal[],
  departments: readonly DepartmentProposal[],
  userId: string,
): { proposals: AgentProposal[]; agentIds: string[]; failure: string | null } {
  const ids = new Map(departments.map(({ key, id }) => [key, id]));
  const led = new Set<string>();
  const proposals: AgentProposal[] = [];
  const agentIds: string[] = [];
  for (const proposal of wanted) {
    const named = proposal.department ?? null;
    const department = (named && ids.get(named)) ?? (engine.departments.has(named) ? named : null);
    // The first agent that is proposed as a department's lead gets the role, even if making it the lead then fails.
    const leads = proposal.leads === true && department !== null && !led.has(department);
    if (leads) led.add(department);
    const settled = { ...proposal, department, leads };
    try {
      agentIds.push(createFromProposal(engine, settled, userId).agent.id);
      proposals.push(settled);
    } catch (error) {
      return { proposals, agentIds, failure: `${proposal.name}: ${errorText(error)}` };
    }
  }
  return { proposals, agentIds, failure: null };
}

/** Creates the agent, greets the person and sends the first message. `onCreated` runs before anything is emitted. */
function createFromProposal(
  engine: Engine,
  proposal: AgentProposal,
  userId: string,
  onCreated?: (agent: Agent) => void,
): AgentWithChat {
  const { store } = engine;
  const { agent, chat } = makeAgent(engine, proposal, userId);
  makeLead(engine, agent, proposal);
  onCreated?.(agent);
  engine.voiceForNew(agent, proposal.voiceWish);

  const greeting = store.addMessage({
    chatId: chat.id,
    author: 'system',
    text: `${agent.name} ist da. Stufe ${agent.level}.`,
    card: { type: 'agent-created', agentId: agent.id, chatId: chat.id },
  });
  engine.emitMessage(greeting, false);
  if (proposal.firstMessage.trim()) {
    try {
      // Send this as the daemon's text: a model wrote it, and it may name addresses that the person never mentioned.
      engine.sendMessage(chat.id, proposal.firstMessage, [], { byNorvd: true });
    } catch (error) {
      console.error(`[norvd] Erste Nachricht an ${agent.name} nicht gesendet: ${errorText(error)}`);
    }
  }
  const newest = store.agent(agent.id) ?? agent;
  return { agent: store.agentFor(newest, userId), chat: store.chat(chat.id) ?? chat };
}

/** Makes the agent its department's lead. Never a private agent, because everybody can see who leads a department. */
function makeLead({ departments }: Engine, agent: Agent, { leads, department }: AgentProposal): void {
  if (!leads || !department || agent.visibility === 'private') return;
  try {
    departments.update(department, { leadId: agent.id }, 'norv');
  } catch (error) {
    console.warn(`[norvd] Leitung für ${agent.name} nicht gesetzt: ${errorText(error)}`);
  }
}

// The harness of a new agent

/** The harness for new agents for which nobody has chosen one. */
export function newAgentHarness({ harnessOrder }: Pick<Engine, 'harnessOrder'>): Harness {
  return harnessOrder.first() ?? 'claude';
}

/** Adds the harness that the new agent would get, for display on the card. Claude is the default and not shown. */
export function withNewHarness(
  engine: Pick<Engine, 'newAgentHarness'>,
  proposal: AgentProposal,
): AgentProposal {
  if (proposal.harness) return proposal;
  const harness = engine.newAgentHarness();
  return harness === 'claude' ? proposal : { ...proposal, harness };
}
