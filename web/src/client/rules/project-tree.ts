import type { Chat } from '@norv/shared/records/chat';
import { PROJECT_DEPTH_MAX, type Project } from '@norv/shared/records/project';
import type { Task } from '@norv/shared/records/task';
import { waitsForPerson } from '@norv/shared/tasks';
import { byId, memoizePerList, newestFirst } from '../lookup.ts';

const MAX_ANCESTORS = 6;

/** Returns a project and its ancestors, the topmost first. */
export function projectAncestors(
  projects: readonly Project[],
  projectId: string | null | undefined,
): Project[] {
  const chain: Project[] = [];
  for (
    let next = byId(projects, projectId);
    next && !chain.includes(next) && chain.length < MAX_ANCESTORS;
    next = byId(projects, next.parentId)
  ) {
    chain.unshift(next);
  }
  return chain;
}

/** Returns the direct sub-projects of a project or, without an id, the top-level projects. */
export function childProjects(projects: readonly Project[], parentId?: string | null): Project[] {
  return projects.filter((project) => (project.parentId ?? null) === (parentId ?? null));
}

/** Returns a project and all projects below it. A project in a person's own folder has no sub-projects. */
export function projectSubtree(projects: readonly Project[], projectId: string): Project[] {
  const top = byId(projects, projectId);
  if (!top) return [];
  return projects.filter(
    (project) => project === top || (isInDataFolder(project) && project.path.startsWith(`${top.path}/`)),
  );
}

function isInDataFolder({ location }: Project): boolean {
  return location !== 'external';
}

/** Figures of a project together with everything below it. */
export interface SubtreeSums {
  /** The number of projects below it, at any level. */
  below: number;
  /** The number of running tasks. `waiting` is the number of tasks that wait for a person. */
  running: number;
  waiting: number;
  monthlyCostEur: number;
}

/** Calculates the sums of all projects of a list in one pass. */
const subtreeSums = memoizePerList((projects: readonly Project[]) => {
  const sums = new Map<string, SubtreeSums>();
  const byPath = new Map<string, SubtreeSums>();
  for (const project of projects) {
    const own = { below: 0, running: 0, waiting: 0, monthlyCostEur: 0 };
    sums.set(project.id, own);
    if (isInDataFolder(project)) byPath.set(project.path, own);
  }
  for (const project of projects) {
    const own = sums.get(project.id);
    for (const sum of own ? [own, ...parentSums(project, byPath)] : []) {
      if (sum !== own) sum.below += 1;
      sum.running += project.running;
      sum.waiting += project.waiting;
      sum.monthlyCostEur += project.monthlyCostEur;
    }
  }
  return sums as ReadonlyMap<string, Readonly<SubtreeSums>>;
});

function parentSums(project: Project, byPath: ReadonlyMap<string, SubtreeSums>): SubtreeSums[] {
  if (!isInDataFolder(project)) return [];
  const found: SubtreeSums[] = [];
  const { path } = project;
  for (let end = path.lastIndexOf('/'); end > 0; end = path.lastIndexOf('/', end - 1)) {
    const sum = byPath.get(path.slice(0, end));
    if (sum) found.push(sum);
  }
  return found;
}

const NOTHING: SubtreeSums = { below: 0, running: 0, waiting: 0, monthlyCostEur: 0 };

/** Returns the sums of a project and all projects below it. */
export function projectSums(projects: readonly Project[], projectId: string): SubtreeSums {
  return subtreeSums(projects).get(projectId) ?? NOTHING;
}

/** Whether another sub-project can be created below a project. */
export function canHaveSubproject({ location, depth }: Project): boolean {
  return location !== 'external' && depth + 1 < PROJECT_DEPTH_MAX;
}

/** Sorts projects: pinned ones first, then the most recently used. */
export function sortProjects(projects: readonly Project[]): Project[] {
  return [...projects].sort(
    (a, b) =>
      Number(b.pinned) - Number(a.pinned) ||
      newestFirst(a.lastUsed ?? a.created, b.lastUsed ?? b.created) ||
      a.name.localeCompare(b.name, 'de'),
  );
}

const projectChats = memoizePerList((chats: readonly Chat[]) => chats.filter(({ projectId }) => projectId));

const heldTasks = memoizePerList((tasks: readonly Task[]) =>
  tasks.filter((task) => waitsForPerson(task) || task.status === 'blocked'),
);

/** Everything in projects that a person can see. */
export interface ProjectActivity {
  projects: readonly Project[];
  /** Only tasks that the person can see may wait for them. */
  tasks: readonly Task[];
  chats: readonly Chat[];
  /** The name of the other person on whom a waiting task waits; undefined if it waits for this one. */
  otherDecider(task: Task): string | undefined;
  /** Whether a card or a round of the chat waits for the person. */
  waitsIn(chat: Chat): boolean;
  isUnread(chat: Chat): boolean;
}

export type ProjectState =
  | { kind: 'error' | 'waiting' | 'blocked' | 'working' | 'news' }
  /** Somebody else has to decide. */
  | { kind: 'others'; name: string };

/** Returns the state of a project and all projects below it. */
export function projectSubtreeState(activity: ProjectActivity, project: Project): ProjectState | undefined {
  const { projects, tasks, otherDecider } = activity;
  if (project.configError) return { kind: 'error' };
  const isInside = ({ projectId }: Pick<Task | Chat, 'projectId'>) =>
    projectAncestors(projects, projectId).some(({ id }) => id === project.id);
  const chats = projectChats(activity.chats);
  const held = heldTasks(tasks).filter(isInside);
  const waiting = held.filter(({ status }) => status === 'waiting');
  const others = waiting.map(otherDecider);
  if (others.includes(undefined) || chats.some((chat) => activity.waitsIn(chat) && isInside(chat)))
    return { kind: 'waiting' };
  if (held.length > waiting.length) return { kind: 'blocked' };
  if (others[0]) return { kind: 'others', name: others[0] };
  if (projectSums(projects, project.id).running > 0) return { kind: 'working' };
  return chats.some((chat) => activity.isUnread(chat) && isInside(chat)) ? { kind: 'news' } : undefined;
}
