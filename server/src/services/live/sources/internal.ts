/**
 * Provides the daemon's own figures as data for live pages: agents, open tasks, costs and routines of the person or
 * round to which the page belongs. They are calculated again shortly after each event that may change them.
 */

import { errorText } from '@norv/shared/errors';
import type { ServerEvent, ServerEventType } from '@norv/shared/events';
import { fields, parseJson } from '@norv/shared/json';
import { LIVE_TIMING } from '@norv/shared/live/limits';
import type { Agent, AgentStatus } from '@norv/shared/records/agent';
import { NORV_KINDS, type NorvSourceKind } from '@norv/shared/records/live';
import { isUserId, type Principal } from '@norv/shared/team/people';
import { cut } from '@norv/shared/text';
import { StorageError } from '#db/outage.ts';
import { statement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { readBudgetSettings } from '#services/budget/settings.ts';
import { writeDataset } from '../datasets/write.ts';
import type { LiveArtifacts } from '../index.ts';
import { STORE_RETRY_MS, startTimer } from '../timer.ts';
import { sourceRows } from './state.ts';

/** The figures that each event may change. */
const NORV_TRIGGERS: Partial<Record<ServerEventType, readonly NorvSourceKind[]>> = {
  'agent.updated': ['agents', 'tasks'],
  'agent.removed': ['agents', 'tasks', 'costs'],
  'task.updated': ['tasks'],
  'costs.updated': ['costs'],
  'routine.updated': ['routines'],
};

const TASKS_MAX = 100;
const ERROR_MAX_CHARS = 300;

type Compute = (kind: NorvSourceKind, principal: Principal) => unknown;

export class InternalSources {
  readonly #live: LiveArtifacts;
  readonly #waiting = new Set<NorvSourceKind>();
  #isWindowOpen = false;

  constructor(live: LiveArtifacts) {
    this.#live = live;
  }

  /**
   * Handles every event, including each streamed word. The first relevant event starts a timer, and later ones are
   * handled together with it.
   */
  onEvent({ type }: Pick<ServerEvent, 'type'>): void {
    const kinds = NORV_TRIGGERS[type];
    if (kinds) this.#computeIn(LIVE_TIMING.norvDebounceMs, kinds);
  }

  #computeIn(ms: number, kinds: Iterable<NorvSourceKind>): void {
    for (const kind of kinds) this.#waiting.add(kind);
    if (this.#isWindowOpen) return;
    this.#isWindowOpen = true;
    startTimer(this.#live.engine.store, 'Live-Artefakte: Norvd-Quellen nicht aktualisiert', ms, () => {
      this.#isWindowOpen = false;
      const due = new Set(this.#waiting);
      this.#waiting.clear();
      try {
        this.#compute(due);
      } catch (error) {
        // Try again later, because there may be no further event that would update the figures.
        if (error instanceof StorageError) this.#computeIn(STORE_RETRY_MS, due);
        throw error;
      }
    });
  }

  #compute(kinds: ReadonlySet<NorvSourceKind>): void {
    const live = this.#live;
    const values = new Map<string, unknown>();
    /** Returns a figure, which all pages of the same person or round share. */
    const compute: Compute = (kind, principal) => {
      const key = `${kind} ${principal}`;
      if (!values.has(key)) values.set(key, norvValue(live.engine.store, kind, principal));
      return values.get(key);
    };
    for (const { artifactId, name, config } of liveSources(live.engine.store)) {
      const { what } = fields(parseJson(config));
      const kind = NORV_KINDS.find((candidate) => candidate === what);
      if (kind && kinds.has(kind)) refreshNorvSource(live, artifactId, name, kind, compute);
    }
  }
}

function liveSources(store: Store) {
  return statement<{ artifactId: string; name: string; config: string }>(
    store.db,
    `SELECT s.artifact_id AS artifactId, s.dataset AS name, s.config
     FROM artifact_sources s JOIN artifacts a ON a.id = s.artifact_id
     WHERE s.kind = 'norv' AND a.live = 1 AND a.deleted IS NULL`,
  ).all();
}

/** Calculates one source and writes its value. A failure turns the source red. Throws only if nothing can be stored. */
export function refreshNorvSource(
  live: LiveArtifacts,
  artifactId: string,
  name: string,
  kind: NorvSourceKind,
  compute: Compute = (...wanted) => norvValue(live.engine.store, ...wanted),
): void {
  const { store, now } = live.engine;
  const before = sourceRows(store, artifactId, name).get(name)?.status;
  const mark = (status: 'ok' | 'error', error: string | null) =>
    statement(
      store.db,
      `UPDATE artifact_sources SET status = @status, last_error = @error, last_run = @time,
         failures = CASE @status WHEN 'ok' THEN 0 ELSE failures + 1 END
       WHERE artifact_id = @artifactId AND dataset = @name`,
    ).run({ status, error, time: now().toISOString(), artifactId, name });

  let status: 'ok' | 'error' = 'ok';
  try {
    const value = compute(kind, live.artifactPrincipal(live.artifact(artifactId)));
    store.transaction(() => {
      // Update the source's state before writing the value, because the event of that write contains the state.
      mark('ok', null);
      writeDataset(live, artifactId, name, 'set', value, { origin: 'norv', actor: null });
    });
  } catch (error) {
    if (error instanceof StorageError) throw error;
    status = 'error';
    mark('error', cut(errorText(error), ERROR_MAX_CHARS));
  }
  if (status !== before) live.afterCommit(artifactId, () => live.emitSummary(artifactId));
}

/** Returns a figure as this person or round may see it. Contains no text that an agent wrote during its work. */
export function norvValue(store: Store, kind: NorvSourceKind, principal: Principal): unknown {
  switch (kind) {
    case 'agents':
      return store.agentsFor(principal).map((agent) => {
        const { id, name, role, color } = agent;
        return { id, name, role, status: statusFor(store, agent, principal), color };
      });
    case 'tasks':
      return openTasks(store, principal);
    case 'costs':
      return costs(store, principal);
    case 'routines': {
      const nameOf = agentNames(store, principal);
      return store
        .routines()
        .filter(({ chatId }) => store.inContext(chatId, principal))
        .map(({ id, title, status, agentId, lastRun, runCount }) => ({
          ...{ id, title, status, agent: nameOf(agentId) },
          ...{ lastRun, runCount },
        }));
    }
  }
}

/**
 * Returns an agent's status. That it is waiting is shown only to people who can see the chat in which it waits. In a
 * round, all of its people must be able to see it.
 */
function statusFor(store: Store, agent: Agent, principal: Principal): AgentStatus {
  const people = isUserId(principal)
    ? [principal]
    : [store.chatOwner(principal) ?? '', ...store.roundPeople(principal)];
  const seen = people.map((person) => store.agentFor(agent, person).status);
  return seen.find((status) => status !== 'waiting') ?? agent.status;
}

function openTasks(store: Store, principal: Principal): unknown {
  const nameOf = agentNames(store, principal);
  const tasks = isUserId(principal) ? store.tasks(principal) : store.tasksForChat(principal);
  return tasks
    .filter(({ status }) => status !== 'done' && status !== 'cancelled')
    .slice(0, TASKS_MAX)
    .map(({ id, title, status, agentId, costEur, updated }) => ({
      ...{ id, title, status, agentId, agent: nameOf(agentId) },
      ...{ costEur, updated },
    }));
}

/** Returns the costs without the total of the whole workforce. */
function costs(store: Store, principal: Principal): unknown {
  const { monthEur, perAgent } = store.costs(principal);
  const { enabled, monthlyEur } = readBudgetSettings(store);
  return {
    monthEur,
    perAgent: store
      .agentsFor(principal)
      .map(({ id, name }) => ({ id, name, eur: perAgent[id] ?? 0, budgetEur: null })),
    limitEur: monthlyEur,
    limitOn: enabled,
  };
}

/**
 * Returns a function for the names of agents. It returns null for agents that the principal cannot see, and includes
 * archived ones.
 */
function agentNames(store: Store, principal: Principal): (agentId: string | null) => string | null {
  const names = new Map<string | null, string | null>(
    store.agentsFor(principal).map(({ id, name }) => [id, name]),
  );
  return (agentId) => {
    const known = names.get(agentId);
    if (known !== undefined || agentId === null) return known ?? null;
    const name = store.seesAgent(agentId, principal) ? (store.agent(agentId)?.name ?? null) : null;
    names.set(agentId, name);
    return name;
  };
}
