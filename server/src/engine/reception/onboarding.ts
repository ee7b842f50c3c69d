/**
 * Creates agents: the first one from a sentence of the owner, all others from proposals on cards that a person accepts.
 * Accepting a card runs without an `await` between reading and updating it, so no card can be accepted twice.
 *
 * The daemon may be killed at any moment. A card therefore stores the person's edits and the ids of its agents before
 * anything is created, and its final state together with the greetings and first messages. In between it stays open,
 * and a second click creates only what does not exist.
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
  LEVELS,
} from '@norv/shared/records/agent';
import type { Department } from '@norv/shared/records/project';
import { validParentId } from '@norv/shared/team/departments';
import { OWNER_ID } from '@norv/shared/team/people';
import { cut, truncate } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { DOCKER_NAME } from '#base/machine-name.ts';
import type { Unchecked } from '#base/unchecked.ts';
import { id as newId } from '#db/store/core.ts';
import { sentences } from '#prompts/text.ts';
import { changeCard } from '#services/announce.ts';
import { SIGN_IN_TO_CLAUDE } from '#services/budget/texts.ts';
import { readDepartmentList, readProposalList } from '#services/ceo/proposals.ts';
import { ATTACHMENTS_PER_MESSAGE } from '#services/files/attachments/index.ts';
import { recentFiles, requestFiles } from '#services/files/attachments/meant-files.ts';
import { assertNotOwner } from '#services/people/names.ts';
import { normalizedName } from '#services/text.ts';
import { readVoiceWish } from '#services/voice/wishes.ts';
import { makeAgent } from '../agents/agents.ts';
import { voiceForNew } from '../agents/voices.ts';
import type { Engine } from '../index.ts';

const ROLE_MAX = 80;
const REASON_MAX = 400;
const TEAM_FAILURE_MAX = 300;

// The first agent

/**
 * Creates the first agent from the owner's description. Resolves once the agent exists; its first turn then runs in the
 * background.
 */
export async function onboarding(engine: Engine, text: string): Promise<AgentWithChat> {
  const task = text.trim();
  if (!task) throw new HttpError(400, 'Leere Eingabe');
  const { store, harnessOrder } = engine;
  const chat = store.norvChat(null, OWNER_ID);
  if (!chat) throw new Error('The main chat is missing');
  engine.emitMessage(store.addMessage({ chatId: chat.id, author: 'human', text: task }), true);

  let reason: string | null = null;
  let isRefused = false;
  const made = await engine.runConcierge(chat, task, {
    createAuto: true,
    onError: (message, fault) => {
      reason = message;
      isRefused = fault === 'login';
    },
  });
  if (made) return made;
  const first = harnessOrder.first();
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

/**
 * Creates the agent that a card proposes. `changes` are the person's edits, as unvalidated client input. If the daemon
 * was stopped during an earlier call, this one only does what is missing.
 */
export function acceptProposal(
  engine: Engine,
  messageId: string,
  changes: ProposalChanges = {},
  userId: string = OWNER_ID,
): AgentWithChat {
  const { store, departments } = engine;
  const message = store.message(messageId);
  const card = message?.card;
  if (!message || card?.type !== 'agent-proposal') throw new HttpError(404, 'Kein Vorschlag gefunden');
  if (card.status !== 'open') throw new HttpError(409, 'Vorschlag wurde schon entschieden');
  const edited = withChanges(card.proposal, changes);
  const { department } = edited;
  const wanted = { ...edited, department: departments.has(department) ? department : null };
  const proposal = withAgentId(engine, wanted, card.proposal);
  store.transaction(() => {
    store.updateMessage(messageId, { card: { ...card, proposal } });
    engine.missions.assignProposedAgents(message.chatId, byNameOnCard([card.proposal], [proposal]));
  });

  const made = agentOf(engine, proposal, userId);
  makeLead(engine, made.agent, proposal);
  const files = filesFor(engine, messageId, made, proposal);
  store.transaction(() => {
    changeCard(engine, messageId, { ...card, proposal, status: 'accepted', agentId: made.agent.id });
    welcome(engine, made, proposal, files);
  });
  voiceForNew(engine, made.agent, proposal.voiceWish);
  return acceptedAgent(engine, messageId, userId);
}

/** Returns the agent of an accepted card and its chat with this person. */
export function acceptedAgent({ store }: Engine, messageId: string, userId: string): AgentWithChat {
  const card = store.message(messageId)?.card;
  const agent = card?.type === 'agent-proposal' && card.agentId ? store.agent(card.agentId) : null;
  const chat = agent && store.chatForAgent(agent.id, userId);
  if (!chat) throw new HttpError(404, 'Agent nicht gefunden');
  return { agent: store.agentFor(agent, userId), chat };
}

type ProposalChanges = Unchecked<AgentProposal>;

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

/**
 * Creates the agents and departments that the person has kept on the card. All names are checked first. If the daemon
 * was stopped during an earlier call, this one only does what is missing.
 */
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
  const listed = team.proposals === undefined ? card.proposals : readProposalList(team.proposals);
  const wanted = withAgentIds(engine, listed, card.proposals);
  const added = team.departments === undefined ? card.departments : readDepartmentList(team.departments);
  if (wanted.length === 0 && added.length === 0) throw new HttpError(400, 'Nichts ausgewählt');
  checkNames(engine, wanted);
  const noted = noteExisting(engine, added, card.departments);
  store.transaction(() => {
    store.updateMessage(messageId, { card: { ...card, proposals: wanted, departments: noted } });
    engine.missions.assignProposedAgents(message.chatId, byNameOnCard(card.proposals, wanted));
  });

  const departments = makeDepartments(engine, noted);
  const { made, missing, failure } = makeTeam(engine, wanted, departments.entries, userId);
  const agentIds = made.map(({ agent }) => agent.id);
  const files = new Map(made.map((one) => [one, filesFor(engine, messageId, one, one.proposal)]));
  store.transaction(() => {
    changeCard(engine, messageId, {
      ...card,
      proposals: made.map(({ proposal }) => proposal),
      departments: departments.entries,
      status: 'accepted',
      agentIds,
    });
    for (const [one, ids] of files) welcome(engine, one, one.proposal, ids);
    if (failure === null) return;
    const text = `Nicht alle angelegt — es fehlen: ${missing.join(', ')}. Grund: ${truncate(failure, TEAM_FAILURE_MAX)}`;
    const note = store.addMessage({ chatId: message.chatId, author: 'system', text });
    store.afterCommit(() => engine.emitMessage(note, false));
  });
  for (const { agent, proposal } of made) voiceForNew(engine, agent, proposal.voiceWish);
  return acceptedTeam(engine, messageId);
}

/** Returns the agents and departments that were created for an accepted card. */
export function acceptedTeam({ store, departments }: Engine, messageId: string): AcceptedTeam {
  const card = store.message(messageId)?.card;
  if (card?.type !== 'team-proposal') throw new HttpError(404, 'Kein Team-Vorschlag gefunden');
  const agents = (card.agentIds ?? []).map((id) => (store.archived(id) ? null : store.agent(id)));
  const created = card.departments.filter(({ existing }) => !existing).map(({ id }) => id);
  return {
    agents: agents.filter((agent) => agent !== null),
    departments: departments.all().filter(({ id }) => created.includes(id)),
  };
}

/**
 * The proposal with the id of its agent. If an interrupted call has already created the agent, it stays as it is, and
 * only its first message is still open.
 */
function withAgentId(
  { store }: Engine,
  wanted: AgentProposal,
  known: AgentProposal | undefined,
): AgentProposal & { id: string } {
  const id = known?.id ?? newId('agt');
  const made = store.agent(id);
  return known && made
    ? { ...known, id, name: made.name, firstMessage: wanted.firstMessage }
    : { ...wanted, id };
}

/**
 * Gives each agent of the list the id that the card has stored for it. A list from before that has no ids, and is
 * matched by the names. Adds the agents that exist although the person has taken them out since.
 */
function withAgentIds(
  engine: Engine,
  listed: readonly AgentProposal[],
  onCard: readonly AgentProposal[],
): (AgentProposal & { id: string })[] {
  const left = onCard.filter(({ id }) => id !== undefined);
  const take = (isMeant: (known: AgentProposal) => boolean) => {
    const index = left.findIndex(isMeant);
    return index < 0 ? undefined : left.splice(index, 1)[0];
  };
  const byId = listed.map(({ id }) => take((known) => known.id === id));
  const wanted = listed.map((proposal, index) => {
    const isSameName = ({ name }: AgentProposal) => normalizedName(name) === normalizedName(proposal.name);
    return withAgentId(engine, proposal, byId[index] ?? take(isSameName));
  });
  const removed = left.filter(({ id }) => id && engine.store.agent(id));
  return [...wanted, ...removed.map((known) => withAgentId(engine, { ...known, firstMessage: '' }, known))];
}

/**
 * The agents by the names that they had on the card, in lower case. Renamed ones can only be told by their order, so
 * they stand under their new names if the person has also taken agents out.
 */
function byNameOnCard<T extends AgentProposal>(
  onCard: readonly AgentProposal[],
  wanted: readonly T[],
): Map<string, T> {
  const keys = (list: readonly AgentProposal[]) => list.map(({ name }) => normalizedName(name));
  const [before, after] = [keys(onCard), keys(wanted)];
  const isRenamed = (index: number) =>
    before.length === after.length &&
    !after.includes(before[index] ?? '') &&
    !before.includes(after[index] ?? '');
  return new Map(wanted.map((agent, index) => [(isRenamed(index) ? before : after)[index] ?? '', agent]));
}

/**
 * Throws if a name is missing or taken. Counts all agents, including those that the person can't see, but not those of
 * this card.
 */
function checkNames({ store }: Engine, proposals: readonly (AgentProposal & { id: string })[]): void {
  const own = new Set(proposals.map(({ id }) => id));
  const others = store.agents().filter(({ id }) => !own.has(id));
  const taken = new Set(others.map(({ name }) => normalizedName(name)));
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

/** Notes on each department whether it exists already, unless an earlier call has noted it. */
function noteExisting(
  { departments }: Engine,
  added: readonly DepartmentProposal[],
  onCard: readonly DepartmentProposal[],
): DepartmentProposal[] {
  return added.map((entry) => ({
    ...entry,
    existing:
      onCard.find(({ key }) => key === entry.key)?.existing ??
      departmentNamed(departments.all(), entry.name) !== undefined,
  }));
}

/** Creates the proposed departments. One with the same name that exists by now is used instead of a second one. */
function makeDepartments(
  { departments }: Engine,
  proposed: readonly DepartmentProposal[],
): { entries: DepartmentProposal[]; created: Department[] } {
  const created: Department[] = [];
  const entries = proposed.map(({ existing, ...entry }): DepartmentProposal => {
    const all = departments.all();
    const same = departmentNamed(all, entry.name);
    if (same && (existing || created.some(({ id }) => id === same.id))) {
      return { ...entry, id: same.id, existing: true };
    }
    // An interrupted call for this card may have created it. Its author tells a dismissal that no person did.
    const values = { name: entry.name, parentId: validParentId(entry.parentId, all) };
    const department = same ?? departments.create(values, 'norv');
    created.push(department);
    return { ...entry, parentId: department.parentId, id: department.id };
  });
  return { entries, created };
}

export function departmentNamed(departments: readonly Department[], name: string): Department | undefined {
  return departments.find((department) => normalizedName(department.name) === normalizedName(name));
}

interface MadeAgent extends AgentWithChat {
  /** The proposal with the department and the lead that the agent got. */
  proposal: AgentProposal;
}

/** Creates the agents one after another, and none after the first failure. `missing` has the names of the others. */
function makeTeam(
  engine: Engine,
  wanted: readonly (AgentProposal & { id: string })[],
  departments: readonly DepartmentProposal[],
  userId: string,
): { made: MadeAgent[]; missing: string[]; failure: string | null } {
  const ids = new Map(departments.map(({ key, id }) => [key, id]));
  const led = new Set<string>();
  const made: MadeAgent[] = [];
  const missing: string[] = [];
  let failure: string | null = null;
  for (const proposal of wanted) {
    const known = engine.store.agent(proposal.id);
    const named = proposal.department ?? null;
    const department = known
      ? known.departmentId
      : ((named && ids.get(named)) ?? (engine.departments.has(named) ? named : null));
    // The first agent that is proposed as a department's lead gets the role, even if making it the lead then fails.
    const leads = proposal.leads === true && department !== null && !led.has(department);
    if (leads) led.add(department);
    const settled = { ...proposal, department, leads };
    if (failure !== null && !known) {
      missing.push(proposal.name);
      continue;
    }
    try {
      const agent = agentOf(engine, settled, userId);
      makeLead(engine, agent.agent, settled);
      made.push({ ...agent, proposal: settled });
    } catch (error) {
      failure ??= `${proposal.name}: ${errorText(error)}`;
      missing.push(proposal.name);
    }
  }
  return { made, missing, failure };
}

/** Returns the agent with the proposal's id and its chat with this person. Creates it if it does not exist. */
function agentOf(engine: Engine, proposal: AgentProposal & { id: string }, userId: string): AgentWithChat {
  const { store } = engine;
  const agent = store.agent(proposal.id);
  if (!agent) return makeAgent(engine, proposal, userId);
  const chat = store.chatForAgent(agent.id, userId) ?? store.newChat(agent.id, null, userId);
  return { agent: store.agentFor(agent, userId), chat };
}

/** A file that the person had sent longer than this before the card belongs to another request. */
const REQUEST_MS = 12 * 3_600_000;

/**
 * Copies the newest files that the person has sent before the card into the agent's chat, for its first message.
 * Returns the ids of the copies, which stay drafts until then. Voice memos from before the request stay out, because
 * their words would be orders to the new agent.
 */
function filesFor(
  engine: Engine,
  cardId: string,
  { agent, chat }: AgentWithChat,
  { firstMessage }: AgentProposal,
): string[] {
  const { store, attachments } = engine;
  const card = store.message(cardId);
  if (!card || !firstMessage.trim() || store.archived(agent.id)) return [];
  const requested = requestFiles(engine, card.chatId, cardId).map(({ id }) => id);
  const oldest = Date.parse(card.created) - REQUEST_MS;
  const files = recentFiles(engine, card.chatId, cardId)
    .filter(({ id, kind }) => kind !== 'voice' || requested.includes(id))
    .filter(({ created }) => Date.parse(created) > oldest)
    .slice(-ATTACHMENTS_PER_MESSAGE);
  return attachments.copyToChat(chat, files).map(({ id }) => id);
}

/**
 * Greets the person in the agent's chat, and sends the first message with its files. Call it in the transaction that
 * closes the card, so that both happen exactly once. An agent that somebody has archived meanwhile stays as it is.
 */
function welcome(
  engine: Engine,
  { agent, chat }: AgentWithChat,
  { firstMessage }: AgentProposal,
  files: readonly string[],
): void {
  const { store } = engine;
  if (store.archived(agent.id)) return;
  const greeting = store.addMessage({
    chatId: chat.id,
    author: 'system',
    text: `${agent.name} ist da. Stufe ${agent.level}.`,
    card: { type: 'agent-created', agentId: agent.id, chatId: chat.id },
  });
  store.afterCommit(() => engine.emitMessage(greeting, false));
  if (!firstMessage.trim()) return;
  try {
    // Send this as the daemon's text: a model wrote it, and it may name addresses that the person never mentioned.
    engine.sendMessage(chat.id, firstMessage, files, { byNorvd: true });
  } catch (error) {
    // A refused message has changed nothing. After any other error, the transaction must not be committed.
    if (!(error instanceof HttpError)) throw error;
    console.error(`[norvd] Erste Nachricht an ${agent.name} nicht gesendet: ${errorText(error)}`);
  }
}

/** Makes the agent its department's lead. Never a private agent, because everybody can see who leads a department. */
function makeLead({ store, departments }: Engine, agent: Agent, { leads, department }: AgentProposal): void {
  if (!leads || !department || agent.visibility === 'private' || store.archived(agent.id)) return;
  try {
    departments.update(department, { leadId: agent.id }, 'norv');
  } catch (error) {
    console.warn(`[norvd] Leitung für ${agent.name} nicht gesetzt: ${errorText(error)}`);
  }
}
