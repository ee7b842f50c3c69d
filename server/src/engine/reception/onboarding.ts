/**
 * How agents come into being: the first one out of a sentence of the owner, all others out of cards that a person
 * accepts. Nothing here waits once a card is read: only so is it accepted once.
 */

import { validParentId } from '@norv/shared/departments';
import { errorText } from '@norv/shared/errors';
import { OWNER_ID } from '@norv/shared/people';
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
import { cut, truncate } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { DOCKER_NAME } from '#base/machine-name.ts';
import { sentences } from '#prompts/text.ts';
import { changeCard } from '#services/announce.ts';
import { readDepartmentList, readProposalList } from '#services/ceo/proposals.ts';
import { assertNotOwner } from '#services/people/profile.ts';
import { loose } from '#services/text.ts';
import { readVoiceWish } from '#services/voice/wishes.ts';
import { makeAgent } from '../agents/agents.ts';
import type { Engine } from '../index.ts';
import type { AgentWithChat } from '../types.ts';

const ROLE_MAX = 80;
const REASON_MAX = 400;
const TEAM_FAILURE_MAX = 300;

// The first agent

/** Waits until the agent exists. Its chat goes on by itself. */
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
  const loginMissing = engine.claudeLoginMissing() && (first === null || first === 'claude');
  throw new HttpError(502, onboardingError(reason, loginMissing, first === null || loginMissing));
}

/** What the owner reads when no agent came of it, with what helps. */
export function onboardingError(reason: string | null, loginMissing: boolean, noHarness = false): string {
  const why = reason?.trim();
  return sentences(
    'Norvd konnte keinen Agenten anlegen.',
    loginMissing &&
      'Claude ist nicht angemeldet: Einstellungen › Modelle & Anmeldung › Claude, dort das Token aus `claude setup-token` hinterlegen (Hilfe: D301).',
    noHarness &&
      `Oder ${DOCKER_NAME} starten und Codex oder Grok anmelden (Einstellungen › Modelle & Anmeldung) — die arbeiten auch ohne Claude-Konto.`,
    why && `Fehler: ${truncate(why, REASON_MAX)}`,
  );
}

/** An agent for a task for which the model had no proposal. */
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

/** The changes are what the person edited on the card, as it was sent. */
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

/** A value that no field of this kind can hold counts as not given. */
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

/** Makes the agents and departments that the person left on the card, which was checked as a whole before. */
export function acceptTeam(
  engine: Engine,
  messageId: string,
  team: { proposals?: unknown; departments?: unknown },
  userId: string = OWNER_ID,
): { agents: Agent[]; departments: Department[] } {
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

/** The names count in the whole workforce, also those of agents that the person doesn't see. */
function checkNames({ store }: Engine, proposals: readonly AgentProposal[]): void {
  const taken = new Set(store.agents().map(({ name }) => loose(name)));
  const names = proposals.map(({ name }) => loose(name));
  for (const { name, role } of proposals) {
    const key = loose(name);
    if (!key || !role.trim()) throw new HttpError(400, 'Jeder Agent braucht Name und Rolle');
    assertNotOwner(store, name);
    if (taken.has(key)) {
      throw new HttpError(400, `„${name}“ gibt es schon unter deinen Norvds — benenn den Vorschlag um`);
    }
    if (names.indexOf(key) !== names.lastIndexOf(key)) {
      throw new HttpError(400, `Zwei Agenten heißen „${name}“ — benenn einen um`);
    }
  }
}

/** One that came into being since the proposal is taken and not made twice. */
function makeDepartments(
  { departments }: Engine,
  proposed: readonly DepartmentProposal[],
): { entries: DepartmentProposal[]; created: Department[] } {
  const created: Department[] = [];
  const entries = proposed.map((entry): DepartmentProposal => {
    const all = departments.all();
    const same = all.find(({ name }) => loose(name) === loose(entry.name));
    if (same) return { ...entry, id: same.id, existing: true };
    const parentId = validParentId(entry.parentId, all);
    const department = departments.create({ name: entry.name, parentId });
    created.push(department);
    return { ...entry, parentId: department.parentId, id: department.id };
  });
  return { entries, created };
}

/** Ends with the first agent that can't be made. */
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
    // Who asks first leads, also when that comes to nothing.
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

/** Makes the agent, tells the person, and gives it its first task. `onCreated` runs before anybody hears of it. */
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
      // A model wrote it, and may have read an address somewhere that the person never named.
      engine.sendMessage(chat.id, proposal.firstMessage, [], { byNorvd: true });
    } catch (error) {
      console.error(`[norvd] Erste Nachricht an ${agent.name} nicht gesendet: ${errorText(error)}`);
    }
  }
  return { agent: store.agent(agent.id) ?? agent, chat: store.chat(chat.id) ?? chat };
}

/** Everybody sees who leads a department, so that a private agent never does. */
function makeLead({ departments }: Engine, agent: Agent, { leads, department }: AgentProposal): void {
  if (!leads || !department || agent.visibility === 'private') return;
  try {
    departments.update(department, { leadId: agent.id }, 'norv');
  } catch (error) {
    console.warn(`[norvd] Leitung für ${agent.name} nicht gesetzt: ${errorText(error)}`);
  }
}

// What a new agent runs on

/** The harness of an agent for which nobody chose one. */
export function newAgentHarness({ harnessOrder }: Pick<Engine, 'harnessOrder'>): Harness {
  return harnessOrder.first() ?? 'claude';
}

/** The proposal as its card shows it. Claude is what everybody expects, and not worth a word. */
export function withNewHarness(
  engine: Pick<Engine, 'newAgentHarness'>,
  proposal: AgentProposal,
): AgentProposal {
  if (proposal.harness) return proposal;
  const harness = engine.newAgentHarness();
  return harness === 'claude' ? proposal : { ...proposal, harness };
}
