import type { IncomingMessage } from 'node:http';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { ComputerOverview } from '@norv/shared/records/computer';
import type { Project } from '@norv/shared/records/project';
import type { AppState, RuntimeStatus } from '@norv/shared/records/state';
import type { Task, TaskStatus } from '@norv/shared/records/task';
import { chatDepartmentId } from '@norv/shared/team/departments';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { machineName } from '#base/machine-name.ts';
import { INCOMPLETE } from '#base/request-body.ts';
import { readAhead } from '#db/store/read-ahead.ts';
import type { Engine } from '#engine/index.ts';
import { COMPUTERS_OFF } from '#engine/place/claude-location.ts';
import { tokenSet } from '#engine/place/login.ts';
import { readCeoApprovals } from '#services/approval/ceo/index.ts';
import { costsFor, readBudgetSettings } from '#services/budget/settings.ts';
import { readCeoReads } from '#services/ceo/reading/permission.ts';
import { memorySplitPending } from '#services/memory/split.ts';
import { readCardDisplay } from '#services/people/card-display.ts';
import { readUserProfile } from '#services/people/profile.ts';
import { listUsers } from '#services/people/users.ts';
import { readViewSettings } from '#services/people/view-settings.ts';
import { liveInfo } from '#services/rounds/announce.ts';
import { withLiveCost } from '#services/tasks/status.ts';
import { mustBePaired } from '../access/index.ts';
import type { HttpContext } from '../context.ts';
import { LargeJson, yieldToEventLoop } from '../large-json.ts';

/** How many of the latest tasks a phone gets, in addition to all unfinished ones. */
const COMPACT_TASKS = 30;

const ACTIVE: ReadonlySet<TaskStatus> = new Set<TaskStatus>([
  'new',
  'running',
  'waiting',
  'paused',
  'blocked',
]);

/**
 * Builds the snapshots of a server one after the other. Each reads and serialises its data in small steps with pauses
 * in between. Without the queue, fifty simultaneous page loads would run fifty steps per pass of the event loop.
 */
export class SnapshotQueue {
  readonly #http: HttpContext;
  #last: Promise<unknown> = Promise.resolve();

  constructor(http: HttpContext) {
    this.#http = http;
  }

  /** Queues a snapshot and resolves with it. Its data is read when its turn comes. */
  add(request: IncomingMessage, user: string, options: { compact: boolean }): Promise<LargeJson<AppState>> {
    const answer = this.#last.then(() => this.#build(request, user, options));
    this.#last = answer.then(yieldToEventLoop, yieldToEventLoop);
    return answer;
  }

  async #build(
    request: IncomingMessage,
    user: string,
    options: { compact: boolean },
  ): Promise<LargeJson<AppState>> {
    // Skip requests whose client has disconnected.
    if (!request.socket.writable) throw new HttpError(400, INCOMPLETE);
    for (const _step of readAhead(this.#http.engine.store, user)) await yieldToEventLoop();
    mustBePaired(this.#http, request);
    const state = snapshot(this.#http, user, options);
    await yieldToEventLoop();
    return LargeJson.from(state);
  }
}

/**
 * Everything that a client needs at its start, as this person may see it. Must remain synchronous: it combines memory
 * and database, and both must be from the same moment for the events that follow.
 */
function snapshot(
  { engine, options }: Pick<HttpContext, 'engine' | 'options'>,
  user: string,
  { compact = false } = {},
): AppState {
  const { store } = engine;
  const owner = isOwner(user);
  const agents = store.agentsSeenBy(user);
  const projects = store.projects();
  const tasks = store.tasks(user).map((task) => withLiveCost(engine, task));
  return {
    workspaces: store.workspaces(),
    projects,
    agents,
    chats: withDepartments(
      store.chats(user).map((chat) => withSpeakers(engine, chat)),
      agents,
      projects,
    ),
    seen: store.seenMarkers(user),
    departments: engine.departments.all(),
    cardDisplay: readCardDisplay(store, user),
    ceoReads: readCeoReads(store, user),
    ceoApprovals: readCeoApprovals(store, user),
    budgets: readBudgetSettings(store),
    ...(owner && macOffers(engine)),
    view: readViewSettings(store, user),
    owner: readUserProfile(store, user),
    ...(owner && memorySplitPending(engine) && { memorySplit: 'pending' }),
    me: { userId: user, role: owner ? 'owner' : 'member' },
    ...(owner && { users: listUsers(engine) }),
    tasks: compact ? compactTasks(tasks) : tasks,
    costs: costsFor(store, user),
    computer: computersOf(engine, user),
    runtime: runtimeNow(engine, options.runtimeStatus()),
    machine: machineName(),
    speech: engine.speech.status(),
  };
}

/** The state of the agent runtime: the result of the check at start-up, and its current location and login. */
export function runtimeNow(
  engine: Pick<Engine, 'claudeLocation' | 'claudeLoginMissing' | 'vault'>,
  { name, ready, hint }: RuntimeStatus,
): RuntimeStatus {
  const { location, reason, loginMissing = false } = engine.claudeLocation();
  return {
    name,
    ready,
    hint,
    location,
    locationHint: reason,
    containerLoginMissing: loginMissing,
    tokenSet: tokenSet(engine),
    claudeLoginMissing: engine.claudeLoginMissing(),
  };
}

/** Removes old finished tasks and keeps the order. */
export function compactTasks(tasks: readonly Task[]): Task[] {
  const newest = new Set(
    [...tasks]
      .sort((a, b) => (a.updated < b.updated ? 1 : a.updated > b.updated ? -1 : 0))
      .slice(0, COMPACT_TASKS),
  );
  return tasks.filter((task) => ACTIVE.has(task.status) || newest.has(task));
}

/** Adds to a running round who speaks and who is next, which is not stored. */
function withSpeakers(engine: Pick<Engine, 'groups'>, chat: Chat): Chat {
  return chat.group?.status === 'running' ? { ...chat, group: liveInfo(engine, chat) ?? chat.group } : chat;
}

/** Adds the department to each chat. Chats with the same agent or project share one look-up. */
function withDepartments(
  chats: readonly Chat[],
  agents: readonly Agent[],
  projects: readonly Project[],
): Chat[] {
  const known = new Map<string, string | null>();
  return chats.map((chat) => {
    const key = `${chat.type} ${chat.projectId ?? chat.group?.leadId ?? chat.agentId}`;
    if (!known.has(key)) known.set(key, chatDepartmentId(chat, agents, projects));
    return { ...chat, departmentId: known.get(key) };
  });
}

/** The folders that agents may read on the owner's Mac, if there are any. */
function macOffers(engine: Engine): Pick<AppState, 'macDownloads' | 'macFolders'> {
  const macDownloads = engine.macDownloadsNow();
  const macFolders = engine.macFoldersNow();
  return { ...(macDownloads.available && { macDownloads }), ...(macFolders.length > 0 && { macFolders }) };
}

/** The agents' computers that work for this person. */
function computersOf({ computer }: Pick<Engine, 'computer'>, user: string): ComputerOverview {
  if (!computer) return { available: false, hint: COMPUTERS_OFF, list: [] };
  const { available, hint, list } = computer.status();
  return { available, hint, list: list.filter(({ userId }) => (userId ?? OWNER_ID) === user) };
}
