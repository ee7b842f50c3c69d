import { parseJson } from '@norv/shared/json';
import type { Card } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import type { Project, ProjectStatus } from '@norv/shared/records/project';
import type { GroupRole } from '@norv/shared/records/round';
import type { Task } from '@norv/shared/records/task';
import type { Timestamp } from '@norv/shared/records/timestamp';
import type { Lookup } from '../lookup-cache.ts';
import { arrayStatement, statement, valueStatement } from '../statements.ts';
import { tx } from '../tx.ts';
import { CARD_TASK, cardField } from './card-sql.ts';
import { devicePath, monthOf, now } from './core.ts';
import type { Store } from './index.ts';
import { TASK_SEES } from './people.ts';
import { changeRow } from './rows.ts';
import { TASK_SELECT, type TaskRow, toTask } from './tasks.ts';

/** The content of a project file, and the place of its folder. */
export interface ProjectEntry
  extends Pick<
    Project,
    'id' | 'workspaceId' | 'parentId' | 'slug' | 'name' | 'goal' | 'path' | 'status' | 'inherits' | 'lead'
  > {
  members: readonly string[];
  /** Missing: the folder is in the data folder. */
  location?: Project['location'];
  /** The device on which the folder lies. Only used for a person's own folder. */
  deviceId?: string | null;
  departmentId?: string | null;
}

/** The fields of a project that say where its folder is. */
export type ProjectPlace = Pick<Project, 'id' | 'path' | 'location' | 'deviceId'>;

export type NamedPlace = ProjectPlace & Pick<Project, 'name'>;

/**
 * The places of all projects that are not archived, under the only key ''. Cached, because every turn and many tool
 * calls read them.
 */
export const PROJECT_PLACES: Lookup<readonly NamedPlace[]> = {
  name: 'project_places',
  table: 'projects',
  keyOf: () => "''",
  columns: ['name', 'path', 'location', 'device_id', 'archived'],
  read: (db) =>
    statement<Pick<ProjectRow, 'id' | 'name' | 'path' | 'location' | 'device_id'>>(
      db,
      'SELECT id, name, path, location, device_id FROM projects WHERE archived IS NULL ORDER BY path',
    )
      .all()
      .map((row) => ({
        id: row.id,
        name: row.name,
        path: devicePath(row),
        location: row.location,
        deviceId: row.device_id,
      })),
};

/** A message and the complete new card that replaces its old one. */
export interface CardChange {
  messageId: string;
  card: Card;
}

export interface ResultFiles {
  messageId: string;
  taskId: string;
  projectId: string;
  files: { name: string; path: string }[];
}

/**
 * The index of the project files, with the data that only the database has: pin, order, last use, counts and costs.
 * Paths are unique: if a project is archived or another one takes over its path, "#" and its id are appended to the
 * path.
 */
export const projects = {
  /** All projects, sorted so that a parent precedes its sub-projects. */
  projects(this: Store, { archived = false } = {}): Project[] {
    return select(this, archived ? 'true' : 'p.archived IS NULL', null);
  },

  /** The name of a project, even if it is archived. Null if the project does not exist. */
  projectName(this: Store, project: string): string | null {
    return valueStatement<string>(this.db, 'SELECT name FROM projects WHERE id = ?').get(project) ?? null;
  },

  /**
   * The places of all projects that are not archived, sorted by path. Much cheaper than `projects`, so every tool call
   * can use it.
   */
  projectPlaces(this: Store, location?: Project['location']): ProjectPlace[] {
    return this.projectPlaceRows
      .get('')
      .filter((place) => location === undefined || place.location === location)
      .map(({ name: _name, ...place }) => place);
  },

  /** The names of all projects in the data folder that are less than `depth` folders deep, sorted by path. */
  projectNames(this: Store, depth: number): string[] {
    return this.projectPlaceRows
      .get('')
      .filter(({ location, path }) => location === 'norv' && path.split('/').length < depth)
      .map(({ name }) => name);
  },

  /** Returns archived projects, too. */
  project(this: Store, project: string): Project | null {
    return select(this, 'p.id = @only', project)[0] ?? null;
  },

  /** Whether the project is archived. With `since`, only if that happened later. */
  projectArchived(this: Store, project: string, since: Timestamp = ''): boolean {
    const sql = 'SELECT archived >= ? FROM projects WHERE id = ?';
    return valueStatement<number>(this.db, sql).get(since, project) === 1;
  },

  /** The agents of a project, the lead first. An archived project has none. */
  projectAgentIds(this: Store, project: string): string[] {
    return valueStatement<string>(
      this.db,
      `SELECT a.agent_id FROM project_agents a JOIN projects p ON p.id = a.project_id
       WHERE p.id = ? AND p.archived IS NULL ORDER BY a.role = 'lead' DESC, a.rowid`,
    ).all(project);
  },

  /** Stores the content of a project file. If the project was archived, it is restored. */
  projectIndex(this: Store, entry: ProjectEntry): void {
    const { location = 'norv', lead } = entry;
    const deviceId = location === 'external' ? (entry.deviceId ?? null) : null;
    const path = deviceId ? `${deviceId}:${entry.path}` : entry.path;
    tx(this.db, () => {
      statement(this.db, "UPDATE projects SET path = path || '#' || id WHERE path = ? AND id <> ?").run(
        path,
        entry.id,
      );
      statement(
        this.db,
        `INSERT INTO projects (id, workspace_id, parent_id, slug, name, goal, path, location, device_id, status,
           inherits, department_id, created, updated)
         VALUES (@id, @workspaceId, @parentId, @slug, @name, @goal, @path, @location, @deviceId, @status,
           @inherits, @departmentId, @now, @now)
         ON CONFLICT (id) DO UPDATE SET parent_id = excluded.parent_id, slug = excluded.slug,
           name = excluded.name, goal = excluded.goal, path = excluded.path, location = excluded.location,
           device_id = excluded.device_id, status = excluded.status, inherits = excluded.inherits,
           department_id = excluded.department_id, config_error = NULL, folder_missing = 0, archived = NULL,
           updated = excluded.updated`,
      ).run({
        id: entry.id,
        workspaceId: entry.workspaceId,
        parentId: entry.parentId,
        slug: entry.slug,
        name: entry.name,
        goal: entry.goal,
        path,
        location,
        deviceId,
        status: entry.status,
        inherits: entry.inherits ? 1 : 0,
        departmentId: entry.departmentId ?? null,
        now: now(),
      });

      statement(this.db, 'DELETE FROM project_agents WHERE project_id = ?').run(entry.id);
      const add = statement(
        this.db,
        'INSERT INTO project_agents (project_id, agent_id, role) VALUES (?, ?, ?)',
      );
      for (const agent of new Set([...(lead ? [lead] : []), ...entry.members])) {
        add.run(entry.id, agent, agent === lead ? 'lead' : 'member');
      }
    });
  },

  /** Stores why the project file is unreadable; null after it was read. */
  projectError(this: Store, project: string, error: string | null, isFolderMissing = false): void {
    changeRow(this.db, 'projects', project, { config_error: error, folder_missing: isFolderMissing });
  },

  /** Updates the time of the last change, which makes open project pages reload. */
  touchProject(this: Store, project: string): void {
    changeRow(this.db, 'projects', project, { updated: now() });
  },

  /** Sets the warning for a root project and all its sub-projects. It is kept in memory until the next start. */
  setGitWarning(this: Store, rootSlug: string, warning: string | null): void {
    if (warning) this.gitWarnings.set(rootSlug, warning);
    else this.gitWarnings.delete(rootSlug);
  },

  /** Archives a project and frees its path for another one. */
  archiveProject(this: Store, project: string): void {
    statement(
      this.db,
      "UPDATE projects SET archived = ?, path = path || '#' || id WHERE id = ? AND archived IS NULL",
    ).run(now(), project);
  },

  /** Stores pin and order in the sidebar. */
  projectUi(this: Store, project: string, patch: { pinned?: boolean; sortOrder?: number }): void {
    changeRow(this.db, 'projects', project, { pinned: patch.pinned, sort_order: patch.sortOrder });
  },

  projectUsed(this: Store, project: string): void {
    changeRow(this.db, 'projects', project, { last_used: now() });
  },

  /** The chats in these projects that a person may see. Without a person, those of everybody. */
  chatsInProject(this: Store, projects: readonly string[], person: string | null): Chat[] {
    return projects.length === 0 ? [] : this.chats(person, projects);
  },

  /** The tasks in these projects that a person may see, newest change first. Without a person, those of everybody. */
  tasksInProject(this: Store, projects: readonly string[], person: string | null, limit = 200): Task[] {
    // The inner query sorts and limits first, so that costs are summed only for the remaining tasks.
    return statement<TaskRow>(
      this.db,
      `${TASK_SELECT} WHERE t.id IN (
         SELECT t.id FROM tasks t
         WHERE t.project_id IN (SELECT value FROM json_each(?)) ${person === null ? '' : `AND ${TASK_SEES}`}
         ORDER BY t.updated DESC, t.rowid DESC LIMIT ?
       ) ORDER BY t.updated DESC, t.rowid DESC`,
    )
      .all(JSON.stringify(projects), ...(person === null ? [] : [person, person]), limit)
      .map(toTask);
  },

  /** Returns which of the given tasks a person may see. */
  visibleTasks(this: Store, tasks: readonly string[], person: string): ReadonlySet<string> {
    const sql = `SELECT t.id FROM tasks t WHERE t.id IN (SELECT value FROM json_each(?)) AND ${TASK_SEES}`;
    return new Set(valueStatement<string>(this.db, sql).all(JSON.stringify(tasks), person, person));
  },

  /**
   * The number of tasks that a person may see in each project, without its sub-projects. Projects without tasks are not
   * in the map.
   */
  taskCountsByProject(this: Store, person: string): Map<string, number> {
    const rows = arrayStatement<[project: string, count: number]>(
      this.db,
      `SELECT t.project_id, count(*) FROM tasks t WHERE t.project_id IS NOT NULL AND ${TASK_SEES} GROUP BY t.project_id`,
    ).all(person, person);
    return new Map(rows);
  },

  /** The ids of all tasks in a project, of every person and status. */
  taskIdsInProject(this: Store, project: string): string[] {
    return valueStatement<string>(this.db, 'SELECT id FROM tasks WHERE project_id = ?').all(project);
  },

  /** The number of all tasks in these projects, of every person and status. */
  taskCount(this: Store, projects: readonly string[]): number {
    const sql = 'SELECT count(*) FROM tasks WHERE project_id IN (SELECT value FROM json_each(?))';
    return valueStatement<number>(this.db, sql).get(JSON.stringify(projects)) ?? 0;
  },

  /** The result cards in these projects with the files that they name. */
  resultCardsInProjects(this: Store, projects: readonly string[]): ResultFiles[] {
    // The unary plus is needed: compared with a bare column, which has text affinity, SQLite would not use the index on
    // the card's task.
    return statement<Omit<ResultFiles, 'files'> & { files: string | null }>(
      this.db,
      `SELECT m.id AS messageId, t.id AS taskId, t.project_id AS projectId, ${cardField('files')} AS files
       FROM tasks t CROSS JOIN messages m ON ${CARD_TASK} = +t.id
       WHERE t.project_id IN (SELECT value FROM json_each(?)) AND ${cardField('type')} = 'result'
       ORDER BY m.created, m.rowid`,
    )
      .all(JSON.stringify(projects))
      .map((row) => {
        const files = parseJson(row.files);
        return { ...row, files: Array.isArray(files) ? files : [] };
      });
  },

  /** Assigns the projects of a device to the id under which it was paired again. Returns the ids of active ones. */
  moveDeviceProjects(this: Store, from: string, to: string): string[] {
    const moved = this.projectPlaces('external').filter(({ deviceId }) => deviceId === from);
    statement(
      this.db,
      `UPDATE projects SET device_id = @to, path = @to || substr(path, length(@from) + 1) WHERE device_id = @from`,
    ).run({ from, to });
    return moved.map(({ id }) => id);
  },

  /** Moves a task with its costs, artifacts and search index entries to another project. Its chat stays. */
  moveTaskToProject(this: Store, task: string, project: string, cards: readonly CardChange[]): void {
    tx(this.db, () => {
      changeRow(this.db, 'tasks', task, { project_id: project, updated: now() });
      statement(
        this.db,
        'UPDATE costs SET project_id = ? WHERE run_id IN (SELECT id FROM runs WHERE task_id = ?)',
      ).run(project, task);
      statement(this.db, 'UPDATE artifacts SET project_id = ? WHERE task_id = ?').run(project, task);
      statement(
        this.db,
        `UPDATE chunks SET project_id = @project
         WHERE (source_type = 'task' AND source_id = @task)
           OR (source_type = 'artifact' AND source_id IN (SELECT id FROM artifacts WHERE task_id = @task))`,
      ).run({ project, task });
      writeCards(this, cards);
    });
  },

  /** Moves everything from one project to another. Returns the ids of the moved artifacts, including deleted ones. */
  mergeProjectInto(this: Store, from: string, to: string, cards: readonly CardChange[]): string[] {
    return tx(this.db, () => {
      const sql = 'SELECT id FROM artifacts WHERE project_id = ? ORDER BY rowid';
      const moved = valueStatement<string>(this.db, sql).all(from);
      const tasks = 'UPDATE tasks SET project_id = ?, updated = ? WHERE project_id = ?';
      statement(this.db, tasks).run(to, now(), from);
      for (const table of ['chats', 'costs', 'artifacts', 'memory_entries', 'chunks']) {
        statement(this.db, `UPDATE ${table} SET project_id = ? WHERE project_id = ?`).run(to, from);
      }
      writeCards(this, cards);
      return moved;
    });
  },
};

interface ProjectRow {
  id: string;
  workspace_id: string;
  parent_id: string | null;
  slug: string;
  name: string;
  goal: string;
  path: string;
  location: Project['location'];
  device_id: string | null;
  status: ProjectStatus;
  pinned: number;
  sort_order: number;
  inherits: number;
  department_id: string | null;
  config_error: string | null;
  folder_missing: number;
  created: Timestamp;
  updated: Timestamp;
  last_used: Timestamp | null;
  running: number | null;
  waiting: number | null;
  eur: number | null;
}

/** Reads the projects that match the condition. If the condition selects a single project, pass its id as `only`. */
function select(store: Store, condition: string, only: string | null): Project[] {
  const wanted = only === null ? '' : 'AND project_id = @only';
  const agents = new Map<string, { lead: string | null; members: string[] }>();
  const roles = statement<{ project: string; agent: string; role: GroupRole }>(
    store.db,
    `SELECT project_id AS project, agent_id AS agent, role FROM project_agents WHERE true ${wanted} ORDER BY rowid`,
  );
  for (const { project, agent, role } of roles.all({ only })) {
    const team = agents.get(project) ?? { lead: null, members: [] };
    if (role === 'lead') team.lead = agent;
    else team.members.push(agent);
    agents.set(project, team);
  }

  // One query sums the month's costs of all projects. A subquery per project would read the costs again for each.
  return statement<ProjectRow>(
    store.db,
    `SELECT p.id, p.workspace_id, p.parent_id, p.slug, p.name, p.goal, p.path, p.location, p.device_id, p.status,
       p.pinned, p.sort_order, p.inherits, p.department_id, p.config_error, p.folder_missing, p.created, p.updated, p.last_used,
       t.running, t.waiting, k.eur
     FROM projects p
     LEFT JOIN (
       SELECT project_id, sum(status IN ('new', 'running')) AS running,
         sum(status IN ('waiting', 'blocked')) AS waiting
       FROM tasks WHERE status IN ('new', 'running', 'waiting', 'blocked') ${wanted} GROUP BY project_id
     ) t ON t.project_id = p.id
     LEFT JOIN (
       SELECT project_id, sum(eur) AS eur FROM costs WHERE created >= @since AND created < @until ${wanted} GROUP BY project_id
     ) k ON k.project_id = p.id
     WHERE ${condition} ORDER BY p.path`,
  )
    .all({ only, ...monthOf() })
    .map((row) => toProject(store, row, agents.get(row.id)));
}

function toProject(
  store: Store,
  row: ProjectRow,
  { lead, members }: { lead: string | null; members: string[] } = { lead: null, members: [] },
): Project {
  const path = devicePath(row);
  const inDataFolder = row.location === 'norv';
  const [root = '', ...below] = path.split('/');
  return {
    id: row.id,
    workspaceId: row.workspace_id,
    parentId: row.parent_id,
    slug: row.slug,
    name: row.name,
    goal: row.goal,
    path,
    location: row.location,
    deviceId: row.device_id,
    status: row.status,
    pinned: row.pinned === 1,
    sortOrder: row.sort_order,
    inherits: row.inherits === 1,
    lead,
    members,
    departmentId: row.department_id,
    configError: row.config_error,
    folderMissing: row.folder_missing === 1,
    gitWarning: inDataFolder ? (store.gitWarnings.get(root) ?? null) : null,
    created: row.created,
    updated: row.updated,
    lastUsed: row.last_used,
    depth: inDataFolder ? below.length : 0,
    running: row.running ?? 0,
    waiting: row.waiting ?? 0,
    monthlyCostEur: row.eur ?? 0,
  };
}

/** Writes the cards without masking, because their content comes from the store. */
function writeCards(store: Store, cards: readonly CardChange[]): void {
  const write = statement(store.db, 'UPDATE messages SET card = ? WHERE id = ?');
  for (const { messageId, card } of cards) write.run(JSON.stringify(card), messageId);
}
