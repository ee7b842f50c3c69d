/*
 * Builds complete records for tests: each builder fills in defaults and spreads the caller's
 * fields over them last, so a given field wins. Ids and times draw on one counter in this module,
 * which makes them depend on the order of calls within a process. The merge is shallow, so a
 * nested object or list that is passed replaces the default whole.
 */
import type { Agent } from '../../shared/src/records/agent.ts';
import type { Chat } from '../../shared/src/records/chat.ts';
import type { Attachment, Message } from '../../shared/src/records/message.ts';
import type { Department, Project } from '../../shared/src/records/project.ts';
import { GROUP_LIMITS, type GroupInfo } from '../../shared/src/records/round.ts';
import type { AppState } from '../../shared/src/records/state.ts';
import type { Step, Task } from '../../shared/src/records/task.ts';
import { OWNER_ID } from '../../shared/src/team/people.ts';

// Whole records from the few fields that matter to a test. Times go up by a second from record to record.

let made = 0;
/**
 * No generated time equals this moment, because the counter has risen to at least 1 before it is
 * added.
 */
const START = Date.parse('2026-03-02T09:00:00.000Z');

/**
 * The counter is shared by all prefixes, so numbers don't run on within one kind. Padding keeps
 * ids of one prefix sortable as text up to 999999; beyond that they grow longer.
 */
export function newId(prefix: string): string {
  made += 1;
  return `${prefix}_${String(made).padStart(6, '0')}`;
}

/**
 * Takes a number from the same counter as the ids. A first chat takes its time before its id, so
 * it gets 09:00:01 and `cht_000002`, and the next one 09:00:03 and `cht_000004`.
 */
function nextTime(): string {
  made += 1;
  return new Date(START + made * 1000).toISOString();
}

export function anAgent(fields: Partial<Agent> = {}): Agent {
  // The id is settled before the record is built because the slug repeats it. Passing only `id:
  // 'agt_x'` therefore also gives the slug `agt_x`.
  const id = fields.id ?? newId('agt');
  return {
    id,
    workspaceId: 'wsp_1',
    slug: id,
    name: 'Marta',
    role: 'Recherchiert und fasst zusammen',
    description: '',
    level: 'L1',
    monthlyBudgetEur: 0,
    harness: 'claude',
    model: 'sonnet',
    chatModel: null,
    effort: 'medium',
    computer: 'linux',
    location: 'auto',
    color: '#92C5EE',
    status: 'sleeping',
    connectors: [],
    loginsOf: [],
    configError: null,
    heartbeat: null,
    heartbeatBudgetEur: 0,
    taskBudget: false,
    artifactReview: false,
    departmentId: null,
    computerUse: 'off',
    computerUseApps: [],
    computerUseDirs: [],
    computerUseAutonomy: 'careful',
    mascot: null,
    created: nextTime(),
    createdBy: 'human',
    visibility: 'norv',
    ownerUserId: null,
    incognito: false,
    ...fields,
  };
}

/**
 * The default id is generated even when `fields` brings its own, so the counter moves on either
 * way.
 */
export function aChat(fields: Partial<Chat> = {}): Chat {
  // Resolved first so that `updated` equals a `created` that the caller passes. To make a chat
  // that changed later, pass `updated` as well.
  const created = fields.created ?? nextTime();
  return {
    id: newId('cht'),
    workspaceId: 'wsp_1',
    type: 'direct',
    title: 'Marta',
    agentId: null,
    projectId: null,
    topic: null,
    running: false,
    userId: OWNER_ID,
    created,
    updated: created,
    lastMessage: null,
    ...fields,
  };
}

/**
 * Takes nothing from the counter, as it has neither id nor time. The limits are copied, so a test
 * that changes one of them leaves the shared `GROUP_LIMITS` alone.
 */
export function aRound(fields: Partial<GroupInfo> = {}): GroupInfo {
  return {
    leadId: null,
    members: [],
    people: [{ userId: OWNER_ID, name: 'Anna', role: 'owner' }],
    limits: { ...GROUP_LIMITS },
    status: 'idle',
    posts: 0,
    costEur: 0,
    ...fields,
  };
}

/**
 * The default chat is the fixed `cht_1`, the same as in `aMessage`. Generated ids are padded and
 * never match it, so pass `chatId` to tie the record to a chat from `aChat`.
 */
export function anAttachment(fields: Partial<Attachment> = {}): Attachment {
  return {
    id: newId('att'),
    chatId: 'cht_1',
    messageId: null,
    name: 'Angebot.pdf',
    mime: 'application/pdf',
    size: 48_000,
    kind: 'file',
    durationMs: null,
    transcript: null,
    transcriptStatus: null,
    transcriptHint: null,
    created: nextTime(),
    ...fields,
  };
}

/**
 * The author is an agent, yet `agentId` is null until a test names one.
 */
export function aMessage(fields: Partial<Message> = {}): Message {
  return {
    id: newId('msg'),
    chatId: 'cht_1',
    author: 'agent',
    agentId: null,
    taskId: null,
    text: 'Alles erledigt.',
    card: null,
    status: 'done',
    runId: null,
    costEur: null,
    tokens: null,
    created: nextTime(),
    ...fields,
  };
}

/**
 * Fields don't adjust each other: a task given another `status` still has `finished: null` and no
 * steps in its plan unless these are passed too.
 */
export function aTask(fields: Partial<Task> = {}): Task {
  const created = fields.created ?? nextTime();
  return {
    id: newId('tsk'),
    workspaceId: 'wsp_1',
    title: 'Angebote vergleichen',
    description: '',
    status: 'running',
    agentId: null,
    chatId: null,
    projectId: null,
    plan: [],
    step: null,
    hint: null,
    budgetEur: null,
    costEur: 0,
    tokens: 0,
    createdFromMessage: null,
    created,
    updated: created,
    finished: null,
    ...fields,
  };
}

export function aStep(fields: Partial<Step> = {}): Step {
  return {
    id: newId('stp'),
    runId: 'run_1',
    taskId: null,
    tool: 'Read',
    effect: 'read',
    summary: 'Liest den Kalender',
    decision: 'auto',
    created: nextTime(),
    ...fields,
  };
}

/**
 * Without fields the counter is used three times, in the order time, slug, id: a first project has
 * `projekt_000002` as its slug and `prj_000003` as its id.
 */
export function aProject(fields: Partial<Project> = {}): Project {
  const created = fields.created ?? nextTime();
  // Needed ahead of the record because `path` defaults to it: the slug `umzug` gives the path
  // `umzug`, unless a path is passed.
  const slug = fields.slug ?? newId('projekt');
  return {
    id: newId('prj'),
    workspaceId: 'wsp_1',
    parentId: null,
    slug,
    name: 'Umzug',
    goal: '',
    path: slug,
    location: 'norv',
    deviceId: null,
    status: 'active',
    pinned: false,
    sortOrder: 0,
    inherits: true,
    lead: null,
    members: [],
    departmentId: null,
    configError: null,
    created,
    updated: created,
    lastUsed: null,
    depth: 0,
    running: 0,
    waiting: 0,
    monthlyCostEur: 0,
    ...fields,
  };
}

export function aDepartment(fields: Partial<Department> = {}): Department {
  return { id: newId('abteilung'), name: 'Arbeit', symbol: 'briefcase', parentId: null, ...fields };
}

/**
 * The lists start empty except for one workspace, whose id is the default `workspaceId` of the
 * other builders, and one user. `me` and `users` both name the owner, so a test that acts as
 * somebody else has to pass both to keep them in step. The user's time is the fixed start, so
 * building a state doesn't move the counter.
 */
export function anAppState(fields: Partial<AppState> = {}): AppState {
  return {
    workspaces: [{ id: 'wsp_1', name: 'Norvd' }],
    projects: [],
    agents: [],
    chats: [],
    seen: {},
    tasks: [],
    costs: { monthEur: 0, perAgent: {}, norvMonthEur: 0 },
    runtime: { name: 'mock', ready: true, location: 'host', locationHint: null, claudeLoginMissing: false },
    computer: { available: false, hint: null, list: [] },
    speech: { ready: false, source: null, model: 'gpt-4o-transcribe' },
    departments: [],
    cardDisplay: { default: 'compact', agents: {} },
    ceoReads: [],
    ceoApprovals: { effects: [], grants: [] },
    budgets: { enabled: false, monthlyEur: 0 },
    view: { tasks: false, costs: true },
    owner: { name: 'Anna Berg' },
    me: { userId: OWNER_ID, role: 'owner' },
    users: [
      { id: OWNER_ID, name: 'Anna Berg', role: 'owner', created: new Date(START).toISOString(), devices: 1 },
    ],
    ...fields,
  };
}
