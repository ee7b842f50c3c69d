/**
 * Agents and people. This file creates and updates agents and derives their status; the files beside it archive
 * agents, choose their voices, and invite and remove people.
 *
 * A change to an agent is validated, written through the configuration service and then emitted. Archiving marks
 * the agent synchronously, so no new work can start while its computers are removed. Its chats, tasks and costs are
 * kept.
 */

import type { AgentChanges, AgentWithChat } from '@norv/shared/api/agents';
import { HARNESSES } from '@norv/shared/harness';
import { textOf } from '@norv/shared/json';
import {
  AGENT_VISIBILITIES,
  type Agent,
  type AgentProposal,
  type AgentVisibility,
  HARNESS_IDS,
  LEVELS,
} from '@norv/shared/records/agent';
import { isCeo, isOwner, OWNER_ID } from '@norv/shared/team/people';
import { joinNames } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import type { Unchecked } from '#base/unchecked.ts';
import { COMPUTER_USE_FIELDS, checkComputerUse } from '#services/config/agent-schema.ts';
import { type AgentChange, type AgentField, assertMayShare } from '#services/config/fields.ts';
import { readVoiceWish, wishFrom } from '#services/voice/wishes.ts';
import type { Engine } from '../index.ts';
import type { NewAgent } from '../types.ts';
import { newAgentHarness } from './new-harness.ts';
import { voiceForNew } from './voices.ts';

/** Takes unvalidated client input and validates it, as do `updateAgent` and `setAgentPrivacy`. */
export function createAgent(engine: Engine, values: NewAgent, userId: string = OWNER_ID): AgentWithChat {
  const { name, role, description, visibility } = values;
  const voiceWish = readVoiceWish(values.voiceWish) ?? undefined;
  const made = makeAgent(
    engine,
    {
      name,
      role,
      description: textOf(description),
      level: mustLevel(values.level ?? 'L1'),
      harness: HARNESS_IDS.find((id) => id === values.harness),
      visibility: wantedVisibility(visibility),
      incognito: values.incognito === true,
      voiceWish,
    },
    userId,
  );
  voiceForNew(engine, made.agent, voiceWish);
  return made;
}

/**
 * Creates an agent from a proposal and returns it with its chat with this person. Without a chosen visibility, the
 * owner's agents are visible to everybody, and a member's agents only to that member.
 */
export function makeAgent(
  engine: Pick<Engine, 'store' | 'daemonOptions' | 'config' | 'harnessOrder'>,
  proposal: Omit<AgentProposal, 'firstMessage' | 'monthlyBudgetEur' | 'leads'>,
  userId: string,
): AgentWithChat {
  const { id, name, role, description, level, incognito, department } = proposal;
  const visibility = proposal.visibility ?? (isOwner(userId) ? 'norv' : 'private');
  assertMayShare(userId, visibility, { level });
  const harness = proposal.harness ?? newAgentHarness(engine);
  const { agent, chat } = engine.config.create(
    {
      id,
      name,
      role,
      description,
      level,
      harness,
      model: harness === 'claude' ? engine.daemonOptions.defaultModel : HARNESSES[harness].defaultModel,
      voice: { wish: proposal.voiceWish ?? wishFrom(name, role) },
      departmentId: department,
      visibility,
      incognito,
    },
    'human',
    userId,
  );
  const { store } = engine;
  return { agent: store.agentFor(agent, userId), chat: store.chatForAgent(agent.id, userId) ?? chat };
}

/** The fields that people can change, besides `COMPUTER_USE_FIELDS`. Ignores others, which older clients still send. */
const FIELDS: readonly AgentField[] = [
  'name',
  'role',
  'description',
  'level',
  'model',
  'chatModel',
  'effort',
  'harness',
  'computer',
  'location',
  'connectors',
  'color',
  'mascot',
  'heartbeat',
  'artifactReview',
  'departmentId',
];

/**
 * Applies a person's changes, and returns the agent as this person sees it. Everything is checked before anything
 * changes, because one request can hold a new visibility and new fields.
 */
export function updateAgent(
  engine: Engine,
  agentId: string,
  patch: Record<string, unknown>,
  userId: string = OWNER_ID,
): Agent {
  const { config } = engine;
  const { visibility, incognito, ...rest } = patch;
  const hasPrivacy = visibility !== undefined || incognito !== undefined;
  const hasFields = Object.values(rest).some((value) => value !== undefined);
  if (hasPrivacy && !hasFields) {
    setAgentPrivacy(engine, agentId, { visibility, incognito }, userId);
    return seenBy(engine, agentId, userId);
  }

  if (rest.level !== undefined) mustLevel(rest.level);
  const change = pickFields(rest, FIELDS);
  const computerUse = pickFields(rest, COMPUTER_USE_FIELDS);
  // Each member decides what the agent may do on the member's own computer, so these fields are not in the agent's file.
  const byMember = !isOwner(userId);
  if (byMember) checkComputerUse(computerUse);
  const inFile = byMember ? change : { ...change, ...computerUse };
  if (hasPrivacy) {
    const privacy = checkPrivacy(engine, agentId, { visibility, incognito }, userId);
    config.checkChange(agentId, inFile, { person: userId, visibility: privacy.visibility });
    // New fields of an agent that becomes private are nobody else's business, and neither are old ones of an agent that
    // is opened.
    if (privacy.visibility === 'private') applyPrivacy(engine, privacy, userId);
    config.change(agentId, inFile, 'human', undefined, { person: userId, visibility: privacy.visibility });
    if (privacy.visibility !== 'private') applyPrivacy(engine, privacy, userId);
  } else {
    config.change(agentId, inFile, 'human', undefined, { person: userId });
  }
  if (change.location !== undefined) engine.tasks.resumeWaitingForMachines();
  if (byMember && Object.keys(computerUse).length > 0) {
    return engine.setComputerUse(agentId, userId, computerUse);
  }
  return seenBy(engine, agentId, userId);
}

function seenBy({ store }: Engine, agentId: string, userId: string): Agent {
  const agent = store.agent(agentId);
  if (!agent) throw new HttpError(404, 'Agent nicht gefunden');
  return store.agentFor(agent, userId);
}

/** Makes an agent private or shared, and turns its incognito mode on or off. */
export function setAgentPrivacy(
  engine: Engine,
  agentId: string,
  change: PrivacyChange,
  userId: string,
): void {
  const privacy = checkPrivacy(engine, agentId, change, userId);
  assertMayShare(userId, privacy.visibility, privacy.agent);
  applyPrivacy(engine, privacy, userId);
}

/** The values as the client sent them, unchecked. */
type PrivacyChange = Unchecked<Pick<AgentChanges, 'visibility' | 'incognito'>>;

/** An agent with the privacy that it gets. */
interface CheckedPrivacy {
  agent: Agent;
  visibility: AgentVisibility;
  incognito: boolean;
}

/** Throws if this person may not change the agent's privacy like this. */
function checkPrivacy(
  engine: Engine,
  agentId: string,
  { visibility, incognito }: PrivacyChange,
  userId: string,
): CheckedPrivacy {
  const { store } = engine;
  const agent = store.archived(agentId) ? null : store.agent(agentId);
  if (!agent || !store.seesAgent(agentId, userId)) throw new HttpError(404, 'Agent nicht gefunden');
  if (isCeo(agentId)) {
    throw new HttpError(
      400,
      'Der CEO ist immer für das ganze Team da — er lässt sich nicht privat oder inkognito schalten.',
    );
  }
  const wanted = AGENT_VISIBILITIES.find((known) => known === visibility);
  if (visibility !== undefined && !wanted) throw new HttpError(400, 'visibility ist norv oder private');
  if (incognito !== undefined && typeof incognito !== 'boolean') {
    throw new HttpError(400, 'incognito ist true oder false');
  }
  assertMayDecide(agent, userId);
  if (wanted === 'private' && agent.visibility !== 'private') assertCanBePrivate(engine, agent, userId);
  return { agent, visibility: wanted ?? agent.visibility, incognito: incognito ?? agent.incognito };
}

function applyPrivacy(
  engine: Engine,
  { agent, visibility, incognito }: CheckedPrivacy,
  userId: string,
): void {
  const { store } = engine;
  if (visibility !== agent.visibility) setVisibility(engine, agent, visibility, userId);
  if (incognito !== agent.incognito) {
    store.setAgentIncognito(agent.id, incognito);
    if (incognito) engine.memory.forgetAgentChats(agent.id);
    else engine.memory.incognitoEnded(agent.id);
    store.audit('human', 'agent.incognito', agent.id, { incognito, person: userId });
  }
  const changed = store.agent(agent.id);
  if (changed) engine.emit({ type: 'agent.updated', agent: changed });
}

function assertMayDecide(agent: Agent, userId: string): void {
  if (agent.visibility === 'private') {
    if (agent.ownerUserId !== userId) throw new HttpError(403, 'Nur sein Mensch ändert das.');
  } else if (!isOwner(userId)) {
    throw new HttpError(403, 'Das ändert nur der Besitzer, denn der Agent gehört dem ganzen Team.');
  }
}

/** Throws if other people have ties to the agent. */
function assertCanBePrivate({ store, departments }: Engine, agent: Agent, userId: string): void {
  const blockers = store.privateBlockers(agent.id, userId);
  // The org chart shows every department's lead to everybody.
  const leads = departments.all().some(({ leadId }) => leadId === agent.id);
  if (leads) blockers.push('leitet eine Abteilung');
  if (blockers.length > 0) {
    throw new HttpError(409, `${agent.name} kann nicht privat werden. Dieser Agent ${joinNames(blockers)}.`);
  }
}

function setVisibility(engine: Engine, agent: Agent, visibility: AgentVisibility, userId: string): void {
  const { store, webLogins, memory } = engine;
  const toPrivate = visibility === 'private';
  const person = toPrivate ? userId : null;
  store.transaction(() => {
    if (!toPrivate) memory.keepFormerFacts(agent);
    store.setAgentVisibility(agent.id, visibility, person);
    // Other people than before may read the agent's facts now.
    memory.changed({ facts: true });
  });
  if (toPrivate) webLogins.forgetAgent(agent.id, userId);
  store.audit('human', 'agent.visibility', agent.id, { visibility, person: userId });
  if (toPrivate) engine.emit({ type: 'agent.removed', agentId: agent.id, chatId: null, hidden: true });
  else for (const chat of store.directChats(agent.id)) engine.emit({ type: 'chat.updated', chat });
}

export function updateAgentStatus(engine: Engine, agentId: string): void {
  const { store, starting, active, tasks } = engine;
  // The turn of a call has no `agentId`, so take the agent from the chat.
  const inChat = [...starting, ...active].some(
    ([chatId, turn]) => (turn.agentId ?? store.chat(chatId)?.agentId) === agentId,
  );
  const waiting = store.waitingTasksOf(agentId);
  const busy = inChat || store.latestTasks(agentId).some(({ id }) => tasks.running(id));
  const changed = store.setAgentActivity(agentId, waiting, busy);
  engine.setAgentStatus(agentId, waiting.length ? 'waiting' : busy ? 'working' : 'sleeping', changed);
}

function mustLevel(value: unknown): Agent['level'] {
  const level = LEVELS.find((known) => known === value);
  if (!level) throw new HttpError(400, 'Ungültige Stufe');
  return level;
}

/** Reads the visibility from client input. Any value other than `private` makes the agent visible to everybody. */
function wantedVisibility(value: unknown): AgentVisibility | undefined {
  if (value === undefined || value === null) return undefined;
  return value === 'private' ? 'private' : 'norv';
}

/** Returns those of the listed fields that the patch sets. */
function pickFields(patch: Record<string, unknown>, fields: readonly AgentField[]): AgentChange {
  return Object.fromEntries(
    fields.map((field) => [field, patch[field]]).filter(([, value]) => value !== undefined),
  );
}
