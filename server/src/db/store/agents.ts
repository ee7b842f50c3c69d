import { COMPUTER_USE_OFF, type ComputerUseSettings } from '@norv/shared/computer-use/settings';
import { parseTexts } from '@norv/shared/json';
import {
  type Agent,
  type AgentProposal,
  type AgentStatus,
  type AgentVisibility,
  type Harness,
  LEVELS,
} from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import { memberGrantsLike } from '../grant-keys.ts';
import type { Lookup } from '../lookup-cache.ts';
import { statement, valueStatement } from '../statements.ts';
import { tx } from '../tx.ts';
import { insertChat } from './chats.ts';
import { id, now, WAITS_FOR_PERSON } from './core.ts';
import { taskDecider } from './deciders.ts';
import type { Store } from './index.ts';

/** The colours that new agents get in turn when none is given. */
const COLORS = [
  '#7c5cff',
  '#16a34a',
  '#0ea5e9',
  '#f59e0b',
  '#ef4444',
  '#ec4899',
  '#14b8a6',
  '#8b5cf6',
] as const;

/** The values from which a new agent is created. */
export type AgentValues = Pick<
  AgentProposal,
  'name' | 'role' | 'description' | 'level' | 'monthlyBudgetEur' | 'harness' | 'visibility' | 'incognito'
> & {
  /** The id from an agent file that already has one. Missing: a new id. */
  id?: string;
  model?: string;
  slug?: string | null;
  color?: string;
  mascot?: string | null;
};

/** A task that waits for a person, and its chat. */
interface WaitingTask {
  id: string;
  chatId: string;
}

/** The present work of an agent. Not everybody may know for whom it waits. */
export interface AgentActivity {
  waiting: readonly WaitingTask[];
  busy: boolean;
}

type OptionalConfig = Pick<
  Agent,
  | 'location'
  | 'heartbeat'
  | 'heartbeatBudgetEur'
  | 'taskBudget'
  | 'artifactReview'
  | 'departmentId'
  | 'computerUse'
  | 'computerUseApps'
  | 'computerUseDirs'
  | 'computerUseAutonomy'
  | 'mascot'
>;

/** The fields that are taken from the agent file. */
export type AgentConfig = Pick<
  Agent,
  | 'slug'
  | 'name'
  | 'role'
  | 'description'
  | 'level'
  | 'monthlyBudgetEur'
  | 'harness'
  | 'model'
  | 'chatModel'
  | 'effort'
  | 'computer'
  | 'connectors'
  | 'color'
> &
  Partial<OptionalConfig> & { limitedUntil?: string | null };

export type AgentPatch = Partial<
  Pick<Agent, 'name' | 'role' | 'description' | 'level' | 'monthlyBudgetEur' | 'model' | 'connectors'>
>;

/**
 * The reasons that keep an agent from becoming private for `@person`, each with the query that detects it. A reason
 * continues the words "Dieser Agent".
 */
const PRIVATE_BLOCKERS: readonly { reason: string; exists: string }[] = [
  {
    reason: 'hat schon mit anderen Menschen geschrieben',
    exists: `SELECT 1 FROM chats c
      WHERE c.agent_id = @agent AND c.user_id <> @person AND c.deleted IS NULL AND c.type <> 'group'
        AND EXISTS (SELECT 1 FROM messages WHERE chat_id = c.id)`,
  },
  {
    reason: 'ist in einer Runde mit anderen Menschen',
    exists: `SELECT 1 FROM group_members m JOIN chats c ON c.id = m.chat_id
      WHERE m.agent_id = @agent AND m.removed IS NULL AND c.deleted IS NULL
        AND (c.user_id <> @person OR EXISTS (
          SELECT 1 FROM group_people WHERE chat_id = c.id AND removed IS NULL AND user_id <> @person
        ))`,
  },
  {
    reason: 'hat eine Rolle in einem Projekt',
    exists: 'SELECT 1 FROM project_agents WHERE agent_id = @agent',
  },
  {
    reason: 'arbeitet noch für andere Menschen (Aufträge, Routinen oder Vorhaben)',
    exists: `SELECT 1 FROM tasks t JOIN chats c ON c.id = t.chat_id
      WHERE t.agent_id = @agent AND t.status NOT IN ('done', 'cancelled') AND c.user_id <> @person
      UNION ALL
      SELECT 1 FROM routines r JOIN chats c ON c.id = r.chat_id
      WHERE r.agent_id = @agent AND r.status <> 'ended' AND c.user_id <> @person`,
  },
];

/** The index of the agents' folders, with the state that only the database has. */
export const agents = {
  /** All agents that are not archived, regardless of who may see them. Use `agentsFor` for what a person may see. */
  agents(this: Store): Agent[] {
    const logins = this.ownLogins.get('');
    return this.activeAgentRows.get('').map((row) => toAgent(row, logins.get(row.id)));
  },

  /** The ids of all agents and rounds that have ever had a computer, including deleted ones. */
  computerOwners(this: Store): { agentIds: string[]; roundIds: string[] } {
    return {
      agentIds: valueStatement<string>(this.db, 'SELECT id FROM agents').all(),
      roundIds: valueStatement<string>(this.db, "SELECT id FROM chats WHERE type = 'group'").all(),
    };
  },

  /** Returns archived agents, too. */
  agent(this: Store, agent: string): Agent | null {
    const row = this.agentRows.get(agent);
    return row && toAgent(row, this.ownLogins.get('').get(agent));
  },

  archived(this: Store, agent: string): Timestamp | null {
    return this.agentRows.get(agent)?.archived ?? null;
  },

  /**
   * Creates an agent with a direct chat for everybody who may see it. Returns the chat of the owner, or for a private
   * agent the chat of its person. `creator` is "human", "norv", or "editor" for an agent whose folder was found on the
   * disk.
   */
  createAgent(
    this: Store,
    workspace: string,
    values: AgentValues,
    creator = 'human',
    person: string | null = null,
  ): { agent: Agent; chat: Chat } {
    return tx(this.db, () => {
      const count = valueStatement<number>(this.db, 'SELECT count(*) FROM agents').get() ?? 0;
      const agentId = values.id ?? id('agt');
      const privateTo = values.visibility === 'private' ? person : null;
      statement(
        this.db,
        `INSERT INTO agents (id, workspace_id, name, role, description, level, monthly_budget_eur, harness, model,
           color, status, created, created_by, slug, mascot, visibility, owner_user_id, incognito)
         VALUES (@id, @workspace, @name, @role, @description, @level, @budget, @harness, @model,
           @color, 'sleeping', @now, @creator, @slug, @mascot, @visibility, @privateTo, @incognito)`,
      ).run({
        id: agentId,
        workspace,
        name: values.name,
        role: values.role,
        description: values.description,
        level: values.level,
        budget: values.monthlyBudgetEur,
        harness: values.harness ?? 'claude',
        model: values.model ?? 'sonnet',
        color: values.color ?? COLORS[count % COLORS.length] ?? COLORS[0],
        now: now(),
        creator,
        slug: values.slug ?? null,
        mascot: values.mascot ?? null,
        visibility: privateTo ? 'private' : 'norv',
        privateTo,
        incognito: values.incognito ? 1 : 0,
      });

      const first = privateTo ?? OWNER_ID;
      const others = privateTo ? [] : this.users().filter((user) => user.id !== first);
      const direct = { workspaceId: workspace, type: 'direct', title: values.name, agentId } as const;
      const chat = insertChat(this, { ...direct, userId: first });
      for (const user of others) insertChat(this, { ...direct, userId: user.id });

      this.audit(creator, 'agent.created', agentId, values);
      const agent = this.agent(agentId);
      if (!agent) throw new Error('The new agent is missing');
      return { agent, chat };
    });
  },

  /** Archives the agent and frees its folder name for another one. Its chats, tasks and costs stay. */
  archiveAgent(this: Store, agent: string): void {
    statement(this.db, "UPDATE agents SET archived = ?, slug = NULL, status = 'sleeping' WHERE id = ?").run(
      now(),
      agent,
    );
  },

  /** Restores an archived agent whose folder exists again. */
  reactivateAgent(this: Store, agent: string, slug: string): void {
    statement(this.db, 'UPDATE agents SET archived = NULL, slug = ? WHERE id = ?').run(slug, agent);
  },

  /**
   * Returns the reasons, in German, why the agent can't become private for the person. An empty list means that it can.
   */
  privateBlockers(this: Store, agent: string, person: string): string[] {
    return PRIVATE_BLOCKERS.filter(
      ({ exists }) =>
        valueStatement<number>(this.db, `SELECT EXISTS (${exists})`).get({ agent, person }) === 1,
    ).map(({ reason }) => reason);
  },

  /**
   * Makes an agent private or shared. Becoming private deletes other people's empty chats with the agent; becoming
   * shared creates a chat for everybody who has none.
   */
  setAgentVisibility(this: Store, agent: string, visibility: AgentVisibility, person: string | null): void {
    tx(this.db, () => {
      const privateTo = visibility === 'private' ? person : null;
      statement(this.db, 'UPDATE agents SET visibility = ?, owner_user_id = ? WHERE id = ?').run(
        visibility,
        privateTo,
        agent,
      );
      if (visibility === 'private') {
        statement(
          this.db,
          `UPDATE chats SET deleted = ?
           WHERE agent_id = ? AND type = 'direct' AND user_id <> ? AND deleted IS NULL
             AND NOT EXISTS (SELECT 1 FROM messages WHERE chat_id = chats.id)`,
        ).run(now(), agent, privateTo);
        return;
      }
      const shared = this.agent(agent);
      if (!shared) return;
      for (const user of this.users()) {
        if (this.chatForAgent(agent, user.id)) continue;
        insertChat(this, {
          workspaceId: shared.workspaceId,
          type: 'direct',
          title: shared.name,
          agentId: agent,
          userId: user.id,
        });
      }
    });
  },

  setAgentIncognito(this: Store, agent: string, on: boolean): void {
    statement(this.db, 'UPDATE agents SET incognito = ? WHERE id = ?').run(on ? 1 : 0, agent);
  },

  privateAgentsOf(this: Store, person: string): Agent[] {
    return this.agents().filter((agent) => agent.visibility === 'private' && agent.ownerUserId === person);
  },

  /**
   * Stores the content of the agent file. The caller writes the audit entry, because only it knows the author of the
   * change.
   */
  setAgentConfig(this: Store, agent: string, config: AgentConfig): void {
    tx(this.db, () => {
      statement(
        this.db,
        `UPDATE agents SET slug = @slug, name = @name, role = @role, description = @description, level = @level,
           monthly_budget_eur = @monthlyBudgetEur, harness = @harness, model = @model, chat_model = @chatModel,
           effort = @effort, computer = @computer, connectors = @connectors, color = @color,
           limited_until = @limitedUntil, heartbeat = @heartbeat, heartbeat_budget_eur = @heartbeatBudgetEur,
           task_budget = @taskBudget, artifact_review = @artifactReview, location = @location,
           department_id = @departmentId, computer_use = @computerUse, computer_use_apps = @computerUseApps,
           computer_use_dirs = @computerUseDirs, computer_use_autonomy = @computerUseAutonomy, mascot = @mascot,
           config_error = NULL
         WHERE id = @agent`,
      ).run({
        agent,
        slug: config.slug,
        name: config.name,
        role: config.role,
        description: config.description,
        level: config.level,
        monthlyBudgetEur: config.monthlyBudgetEur,
        harness: config.harness,
        model: config.model,
        chatModel: config.chatModel,
        effort: config.effort,
        computer: config.computer,
        connectors: JSON.stringify(config.connectors),
        color: config.color,
        limitedUntil: config.limitedUntil ?? null,
        heartbeat: config.heartbeat ?? null,
        heartbeatBudgetEur: config.heartbeatBudgetEur ?? 0.25,
        taskBudget: config.taskBudget === false ? 0 : 1,
        artifactReview: config.artifactReview === false ? 0 : 1,
        location: config.location ?? 'server',
        departmentId: config.departmentId ?? null,
        computerUse: config.computerUse ?? 'off',
        computerUseApps: JSON.stringify(config.computerUseApps ?? []),
        computerUseDirs: JSON.stringify(config.computerUseDirs ?? []),
        computerUseAutonomy: config.computerUseAutonomy ?? 'careful',
        mascot: config.mascot ?? null,
      });
      statement(this.db, "UPDATE chats SET title = ? WHERE agent_id = ? AND type IN ('direct', 'norv')").run(
        config.name,
        agent,
      );
    });
  },

  /** While an error is set, the agent starts no runs. */
  setConfigError(this: Store, agent: string, error: string | null): void {
    statement(this.db, 'UPDATE agents SET config_error = ? WHERE id = ?').run(error, agent);
  },

  setSlug(this: Store, agent: string, slug: string): void {
    statement(this.db, 'UPDATE agents SET slug = ? WHERE id = ?').run(slug, agent);
  },

  /** Clears the folder names of these agents, so that they can be assigned anew without conflicts. */
  clearSlugs(this: Store, agents: readonly string[]): void {
    const clear = statement(this.db, 'UPDATE agents SET slug = NULL WHERE id = ?');
    for (const agent of agents) clear.run(agent);
  },

  /** Makes the agent's next runs start fresh sessions. */
  resetSessions(this: Store, agent: string): void {
    tx(this.db, () => {
      statement(this.db, 'UPDATE chats SET session_ref = NULL WHERE agent_id = ?').run(agent);
      statement(this.db, 'UPDATE tasks SET session_ref = NULL WHERE agent_id = ?').run(agent);
    });
  },

  /** Changes an agent in the index without its file. Missing fields keep their values. */
  updateAgent(this: Store, agent: string, patch: AgentPatch): Agent | null {
    const { name, role, description, level, monthlyBudgetEur, model, connectors } = patch;
    if (level !== undefined && !LEVELS.includes(level)) throw new Error('Ungültige Stufe');
    if (connectors !== undefined && !isTextList(connectors)) {
      throw new Error('connectors muss eine Liste von Namen sein');
    }
    const given = [name, role, description, level, monthlyBudgetEur, model, connectors];
    const before = this.agent(agent);
    if (!before || given.every((value) => value === undefined)) return before;

    return tx(this.db, () => {
      statement(
        this.db,
        `UPDATE agents SET name = coalesce(@name, name), role = coalesce(@role, role),
           description = coalesce(@description, description), level = coalesce(@level, level),
           monthly_budget_eur = coalesce(@monthlyBudgetEur, monthly_budget_eur),
           model = coalesce(@model, model), connectors = coalesce(@connectors, connectors)
         WHERE id = @agent`,
      ).run({
        agent,
        name: name ?? null,
        role: role ?? null,
        description: description ?? null,
        level: level ?? null,
        monthlyBudgetEur: monthlyBudgetEur ?? null,
        model: model ?? null,
        connectors: connectors
          ? JSON.stringify(connectors.map((connector) => connector.trim()).filter(Boolean))
          : null,
      });
      if (name) {
        const sql = "UPDATE chats SET title = ? WHERE agent_id = ? AND type = 'direct'";
        statement(this.db, sql).run(name, agent);
      }
      this.audit('human', 'agent.changed', agent, patch);
      return this.agent(agent);
    });
  },

  setAgentStatus(this: Store, agent: string, status: AgentStatus): void {
    statement(this.db, 'UPDATE agents SET status = ? WHERE id = ?').run(status, agent);
  },

  /** The tasks of the agent that wait for a person. */
  waitingTasksOf(this: Store, agent: string): WaitingTask[] {
    return statement<WaitingTask>(
      this.db,
      `SELECT id, chat_id AS chatId FROM tasks WHERE agent_id = ? AND ${WAITS_FOR_PERSON} ORDER BY id`,
    ).all(agent);
  },

  /**
   * Stores the agent's tasks that wait, and whether the agent also works. Returns whether this changed anything: then
   * some people may see another status, even if the agent's stored one is the same.
   */
  setAgentActivity(this: Store, agent: string, waiting: readonly WaitingTask[], busy: boolean): boolean {
    const before = this.agentActivity.get(agent);
    this.agentActivity.set(agent, { waiting, busy });
    const idsOf = (tasks: readonly WaitingTask[]) => tasks.map(({ id }) => id).join();
    return !before || before.busy !== busy || idsOf(before.waiting) !== idsOf(waiting);
  },

  /**
   * Returns the agent as one person sees it. The status `waiting` is shown only to people who can decide what the agent
   * waits for.
   */
  agentFor(
    this: Store,
    agent: Agent,
    person: string,
    own: ComputerUseSettings = this.computerUseFor(agent, person),
  ): Agent {
    const seen: Agent = { ...agent, monthlyBudgetEur: 0, taskBudget: false };
    if (!isOwner(person)) {
      seen.computerUse = own.level;
      seen.computerUseApps = own.apps;
      seen.computerUseDirs = own.dirs;
      seen.computerUseAutonomy = own.autonomy;
    }
    if (agent.status !== 'waiting') return seen;

    const activity = this.agentActivity.get(agent.id) ?? activityAfterStart(this, agent.id);
    if (!activity.waiting.some((task) => waitsFor(this, task, person))) {
      seen.status = activity.busy ? 'working' : 'sleeping';
    }
    return seen;
  },

  /** All agents that the person may see, each as `agentFor` shows it. */
  agentsSeenBy(this: Store, person: string): Agent[] {
    const agents = this.agentsFor(person);
    if (isOwner(person)) return agents.map((agent) => this.agentFor(agent, person));
    const own = this.computerUseByAgent(person);
    return agents.map((agent) =>
      this.agentFor(agent, person, own.get(agent.id) ?? structuredClone(COMPUTER_USE_OFF)),
    );
  },

  /** Whether there is any agent that is not archived. With `besides`, agents on that harness don't count. */
  hasAgents(this: Store, besides: Harness | null = null): boolean {
    const sql = 'SELECT EXISTS (SELECT 1 FROM agents WHERE archived IS NULL AND harness IS NOT ?)';
    return valueStatement<number>(this.db, sql).get(besides) === 1;
  },

  /** Deletes the permissions that a removed person gave agents for their computer and apps. */
  forgetPersonalAccess(this: Store, person: string): void {
    tx(this.db, () => {
      statement(this.db, 'DELETE FROM agent_computer_use WHERE user_id = ?').run(person);
      statement(this.db, "DELETE FROM agent_grants WHERE key LIKE ? ESCAPE '\\'").run(
        memberGrantsLike(person),
      );
    });
  },
};

/** A row of the table `agents`. Only columns without a default can be NULL. */
export interface AgentRow
  extends Pick<Agent, 'id' | 'name' | 'role' | 'description' | 'level' | 'model' | 'color'> {
  workspace_id: string;
  status: AgentStatus;
  slug: string | null;
  monthly_budget_eur: number;
  harness: Agent['harness'];
  chat_model: string | null;
  effort: Agent['effort'];
  computer: Agent['computer'];
  location: Agent['location'];
  connectors: string;
  config_error: string | null;
  heartbeat: string | null;
  heartbeat_budget_eur: number;
  task_budget: number;
  artifact_review: number;
  department_id: string | null;
  computer_use: Agent['computerUse'];
  computer_use_apps: string;
  computer_use_dirs: string;
  computer_use_autonomy: Agent['computerUseAutonomy'];
  mascot: string | null;
  created: Timestamp;
  created_by: string;
  visibility: AgentVisibility;
  owner_user_id: string | null;
  incognito: number;
  archived: Timestamp | null;
}

/** Cached, because every turn reads its agent in many places, and every event checks who may see its agent. */
export const AGENT_ROW: Lookup<AgentRow | null> = {
  name: 'agent',
  table: 'agents',
  keyOf: (row) => `${row}.id`,
  read: (db, id) => statement<AgentRow>(db, 'SELECT * FROM agents WHERE id = ?').get(id) ?? null,
};

/**
 * All agents that are not archived, under the only key ''. Cached, because start-up and each sync of the agent files
 * read them several times.
 */
export const ACTIVE_AGENT_ROWS: Lookup<readonly AgentRow[]> = {
  name: 'active_agents',
  table: 'agents',
  keyOf: () => "''",
  read: (db) =>
    statement<AgentRow>(db, 'SELECT * FROM agents WHERE archived IS NULL ORDER BY created, rowid').all(),
};

function toAgent(row: AgentRow, loginsOf: readonly string[] = []): Agent {
  const privateTo = row.visibility === 'private' ? row.owner_user_id : null;
  return {
    id: row.id,
    workspaceId: row.workspace_id,
    slug: row.slug ?? row.id,
    name: row.name,
    role: row.role,
    description: row.description,
    level: row.level,
    monthlyBudgetEur: row.monthly_budget_eur,
    harness: row.harness,
    model: row.model,
    chatModel: row.chat_model,
    effort: row.effort,
    computer: row.computer,
    location: row.location,
    color: row.color,
    status: row.status,
    connectors: parseTexts(row.connectors),
    loginsOf: [...loginsOf],
    configError: row.config_error,
    heartbeat: row.heartbeat,
    heartbeatBudgetEur: row.heartbeat_budget_eur,
    taskBudget: row.task_budget !== 0,
    artifactReview: row.artifact_review !== 0,
    departmentId: row.department_id,
    computerUse: row.computer_use,
    computerUseApps: parseTexts(row.computer_use_apps),
    computerUseDirs: parseTexts(row.computer_use_dirs),
    computerUseAutonomy: row.computer_use_autonomy,
    mascot: row.mascot,
    created: row.created,
    createdBy: row.created_by,
    visibility: privateTo ? 'private' : 'norv',
    ownerUserId: privateTo,
    incognito: row.incognito === 1,
  };
}

/** Derives the activity after a restart from the agent's waiting tasks, until the engine reports it again. */
function activityAfterStart(store: Store, agent: string): AgentActivity {
  const activity = { waiting: store.waitingTasksOf(agent), busy: false };
  store.agentActivity.set(agent, activity);
  return activity;
}

/** Whether the person can decide what the task waits for. In a round, everybody sees it, but only one can. */
function waitsFor(store: Store, { id, chatId }: WaitingTask, person: string): boolean {
  return (
    store.canSee(chatId, person) && (!store.isRound(chatId) || taskDecider(store, chatId, id) === person)
  );
}

function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((item) => typeof item === 'string');
}
