import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import { statement } from '../statements.ts';
import { testDb } from '../testing.ts';
import type { AgentValues } from './agents.ts';
import { id, now } from './core.ts';
import { Store } from './index.ts';
import type { ProjectEntry } from './projects.ts';

/** A store in memory in the state after start-up, with workspace, main chat and owner. */
export function testStore(): Store {
  const store = new Store(testDb());
  store.bootstrap();
  return store;
}

/** Creates an agent with its first chat. If the values make it private, it belongs to `person`. */
export function testAgent(
  store: Store,
  values: Partial<AgentValues> = {},
  person: string | null = null,
): { agent: Agent; chat: Chat } {
  return store.createAgent(
    store.bootstrap().workspace.id,
    { name: 'Ada', role: 'Rechnet', description: '', level: 'L1', monthlyBudgetEur: 0, ...values },
    'human',
    person,
  );
}

/** Inserts a message without masking and with any time. Use it for rows that the store itself would not write. */
export function putMessage(
  store: Store,
  chatId: string,
  values: Partial<Pick<Message, 'author' | 'text' | 'agentId' | 'taskId' | 'userId' | 'created'>> & {
    /** A text is stored unchanged, so it can be invalid JSON. */
    card?: object | string;
  } = {},
): string {
  const messageId = id('msg');
  const { card = null } = values;
  statement(
    store.db,
    `INSERT INTO messages (id, chat_id, author, text, agent_id, task_id, user_id, created, card)
     VALUES (@messageId, @chatId, @author, @text, @agentId, @taskId, @userId, @created, @card)`,
  ).run({
    messageId,
    chatId,
    author: values.author ?? 'human',
    text: values.text ?? '',
    agentId: values.agentId ?? null,
    taskId: values.taskId ?? null,
    userId: values.userId ?? null,
    created: values.created ?? now(),
    card: card === null || typeof card === 'string' ? card : JSON.stringify(card),
  });
  return messageId;
}

/** Creates a round with these agents, and with other people besides its owner. */
export function testRound(
  store: Store,
  owner: string,
  people: readonly string[] = [],
  agents: readonly string[] = [],
): string {
  return store.createGroup(store.bootstrap().workspace.id, {
    title: 'Runde',
    memberIds: agents,
    leadId: null,
    userId: owner,
    peopleIds: people,
  }).id;
}

/** Creates a project in the data folder. Its path is its id. */
export function testProject(store: Store, projectId: string, values: Partial<ProjectEntry> = {}): string {
  store.projectIndex({
    id: projectId,
    workspaceId: store.bootstrap().workspace.id,
    parentId: null,
    slug: projectId,
    name: 'Projekt',
    goal: '',
    path: projectId,
    status: 'active',
    inherits: true,
    lead: null,
    members: [],
    ...values,
  });
  return projectId;
}

/** Pairs a device. Revoke it with `engine.devices.revoked(deviceId)`. */
export function testDevice(
  store: Store,
  deviceId: string,
  { userId = OWNER_ID, platform = 'mac' }: { userId?: string; platform?: string } = {},
): string {
  statement(
    store.db,
    `INSERT INTO devices (id, workspace_id, name, platform, token_hash, created, user_id)
     SELECT ?, id, 'MacBook', ?, ?, ?, ? FROM workspaces`,
  ).run(deviceId, platform, deviceId, now(), userId);
  return deviceId;
}

export function testTask(
  store: Store,
  agentId: string | null,
  chatId: string | null,
  values: { status?: string; requestedBy?: string; delegatedBy?: string } = {},
): string {
  const taskId = id('tsk');
  statement(
    store.db,
    `INSERT INTO tasks (id, workspace_id, title, status, agent_id, chat_id, requested_by, delegated_by, created, updated)
     SELECT ?, id, 'Auftrag', ?, ?, ?, ?, ?, ?, ? FROM workspaces`,
  ).run(
    taskId,
    values.status ?? 'running',
    agentId,
    chatId,
    values.requestedBy ?? null,
    values.delegatedBy ?? null,
    now(),
    now(),
  );
  return taskId;
}

export function testMission(
  store: Store,
  chatId: string,
  requestedBy: string,
  missionId = id('msn'),
): string {
  statement(
    store.db,
    `INSERT INTO missions (id, workspace_id, chat_id, requested_by, goal, budget_eur, status, created, updated)
     SELECT ?, id, ?, ?, 'Sommerfest', 0, 'running', ?, ? FROM workspaces`,
  ).run(missionId, chatId, requestedBy, now(), now());
  return missionId;
}

/** Masks the secrets that are given by person; '' is the key of a secret of the whole workforce. */
export function testVault(store: Store, secrets: Record<string, string>): void {
  store.secretMask = (text, person) =>
    [secrets[''], secrets[person ?? '']].reduce<string>(
      (masked, secret) => (secret ? masked.replaceAll(secret, '•••') : masked),
      text,
    );
}
