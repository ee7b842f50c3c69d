/*
 * Serves the long-term memory over HTTP: searching, single facts, a person's own memory text, the
 * import, the split of shared memory, and the settings. Handlers check access and turn the request
 * into typed options, while the work happens in `engine.memory` and the services. A null `userId`
 * means a fact is shared. Routes on a single fact pass through `ownFact` before they read or
 * change it, and actions on the memory as a whole start with `ownerOnly`. `oneOf` reads filters
 * with a fixed set of values and tells a missing value from an unknown one.
 */
import type { QueryName } from '@norv/shared/api/index';
import {
  ENTERED_BY_PERSON,
  MEMORY_AREAS,
  MEMORY_ENTRY_KINDS,
  MEMORY_ENTRY_SCOPES,
  type MemoryEntry,
  type MemoryEntryKind,
  type MemoryHit,
} from '@norv/shared/records/memory';
import { IMPORT_TEXT_MAX } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';
import { writePersonMemory } from '#services/config/memory-files.ts';
import { withFileState } from '#services/memory/facts/lines.ts';
import { listFacts } from '#services/memory/facts/rows.ts';
import { generateGoldset, measureMemory } from '#services/memory/goldset.ts';
import { learnedOverview } from '#services/memory/learning/overview.ts';
import { dayEnd, dayStart } from '#services/memory/search/dates.ts';
import { applyMemorySplit, assertSplitPending, memorySplitItems } from '#services/memory/split.ts';
import { memoryStatus } from '#services/memory/status.ts';
import type { NewFact } from '#services/memory/types.ts';
import { ownerOnly } from '../access/index.ts';
import {
  field,
  flag,
  isTrue,
  number,
  optionalText,
  picked,
  SHORTENED,
  text,
  textList,
  textOrNull,
} from '../body.ts';
import type { Query, Route } from '../router.ts';
import { assertUnchanged, givenText } from './agent-files.ts';

/**
 * Used when `k` is missing, zero or not a number.
 */
const HITS = 20;
/**
 * The importance of a new fact when none is given. Zero also ends up here, because the value is
 * combined with `||`.
 */
const IMPORTANCE = 3;
/** People check here what is known about them, so the list has no end that they would not see. */
const FACTS_MAX = 10_000;
const SPLIT_ITEMS_MAX = 10_000;

/**
 * The message spells the limit out as a number, so it has to be changed together with
 * IMPORT_TEXT_MAX.
 */
const IMPORTED_TEXT = {
  max: IMPORT_TEXT_MAX,
  status: 413,
  message: 'Zu lang — höchstens 60.000 Zeichen auf einmal',
};

/** The long-term memory: facts, the archive, people's own memory, and what agents have learned from tasks. */
export function register(route: Route, engine: Engine): void {
  registerService(route, engine);
  registerLessons(route, engine);
  registerPersonalMemory(route, engine);
  registerMemorySplit(route, engine);
  registerImport(route, engine);
  registerFacts(route, engine);

  const { memory } = engine;

  route('GET', '/api/memory/search', ({ query, user }) => search(engine, query, user));

  route('DELETE', '/api/memory/chunks/:id', ({ params, user }) => {
    // The answer decides between three paths: 'missing' ends with 404, 'shared' is left to the
    // owner, and with any other answer the person may delete the chunk.
    const access = memory.chunkAccess(params.id, user);
    if (access === 'missing') throw new HttpError(404, 'Nicht gefunden');
    if (access === 'shared') ownerOnly(user);
    return memory.forgetChunk(params.id);
  });
}

/** The settings of the memory and its index. */
function registerService(route: Route, engine: Engine): void {
  const { memory, learning } = engine;

  route('GET', '/api/memory/status', ({ user }) => memoryStatus(engine, memory, user));

  route('PUT', '/api/memory/settings', ({ body, user }) => {
    ownerOnly(user);
    // Stored before the memory sees its part and not rolled back. If `memory.configure` then
    // refuses the weights, the request fails, but `check` and `retro` keep their new values.
    learning.configure({ check: flag(body, 'check'), retro: flag(body, 'retro') });
    return memory.configure({
      model: optionalText(body, 'model'),
      harvest: flag(body, 'harvest'),
      // Null restores the default weights.
      ...picked(body, 'weights'),
    });
  });

  route('POST', '/api/memory/rebuild', ({ user }) => {
    ownerOnly(user);
    return memory.rebuild();
  });

  route('POST', '/api/memory/retry-dead', ({ user }) => {
    ownerOnly(user);
    return memory.retryDead();
  });

  route('POST', '/api/memory/measure', ({ user }) => {
    ownerOnly(user);
    return measureMemory(engine, memory);
  });

  route('POST', '/api/memory/goldset/generate', ({ body, user }) => {
    ownerOnly(user);
    return generateGoldset(engine, memory, isTrue(body, 'overwrite'));
  });
}

function registerLessons(route: Route, engine: Engine): void {
  const { store } = engine;

  route('GET', '/api/agents/:id/learned', ({ params, user }) => {
    if (!store.agent(params.id)) throw new HttpError(404, 'Agent nicht gefunden');
    return learnedOverview(engine, params.id, user);
  });
}

/** The memory about the person who asks. */
function registerPersonalMemory(route: Route, engine: Engine): void {
  const { config } = engine;
  // Reads the text anew on each call, so the answer to PUT shows what is stored after the write,
  // not what was sent.
  const ownMemory = (user: string) => ({ text: config.memory('person', null, user) });

  route('GET', '/api/me/memory', ({ user }) => ownMemory(user));

  route('PUT', '/api/me/memory', ({ body, user }) => {
    // Compares with the text as it is now, so it has to run before the write replaces that text.
    // Otherwise a change saved meanwhile on another device could be overwritten unnoticed.
    assertUnchanged(body, config.memory('person', null, user));
    writePersonMemory(config, user, givenText(body, 'MEMORY.md'));
    return ownMemory(user);
  });

  // Lessons are shown with the agent that learned them.
  route('GET', '/api/me/facts', ({ user }) =>
    listFacts(engine, { owner: user, limit: FACTS_MAX }).filter(({ kind }) => kind !== 'lesson'),
  );
}

/** Lets the owner choose which parts of the shared memory also apply to other people. */
function registerMemorySplit(route: Route, engine: Engine): void {
  route('GET', '/api/memory/split', ({ user }) => {
    ownerOnly(user);
    return memorySplitItems(engine);
  });

  route('POST', '/api/memory/split', ({ body, user }) => {
    ownerOnly(user);
    // Its result is not used: it can only stop the request by throwing, and must do so before
    // anything is applied.
    assertSplitPending(engine);
    // A body without `shared` counts as an empty choice, so none of the items is passed on as
    // shared.
    return applyMemorySplit(engine, textList(body, 'shared', SPLIT_ITEMS_MAX) ?? []);
  });
}

/** Facts that a person brings along from another assistant. */
function registerImport(route: Route, engine: Engine): void {
  const { memory } = engine;

  route('POST', '/api/memory/import/extract', ({ body, user }) =>
    memory.imports.extract(optionalText(body, 'text', IMPORTED_TEXT), user),
  );

  route('POST', '/api/memory/import/apply', ({ body, user }) =>
    memory.imports.apply(field(body, 'facts'), user),
  );
}

/**
 * Handlers that change a fact call `ownFact` with `change` and ignore what it returns; there it
 * serves purely as a barrier in front of the memory.
 */
function registerFacts(route: Route, engine: Engine): void {
  const { memory } = engine;

  route('GET', '/api/memory/facts', ({ query, user }) => {
    const [kind, scope] = [
      oneOf(MEMORY_ENTRY_KINDS, query, 'kind'),
      oneOf(MEMORY_ENTRY_SCOPES, query, 'scope'),
    ];
    // Null means the value was given but is unknown, so `?kind=rumour` yields an empty list.
    // Without this line the filter would have to carry null, which is neither a kind nor the
    // absence of a filter. Undefined passes and leaves the filter off.
    if (kind === null || scope === null) return [];
    // `|| undefined` treats a missing and an empty parameter alike, so `?agent=` does not filter
    // by an agent with an empty id.
    return listFacts(engine, {
      userId: user,
      agentId: query.get('agent') || undefined,
      projectId: query.get('project') || undefined,
      kind,
      scope,
      withOld: query.get('old') === '1',
    }).map((fact) => withFileState(engine, fact));
  });

  route('POST', '/api/memory/facts', ({ body, user }) => memory.createFact(newFact(body, user)));

  // The properties are evaluated in order, so `ownFact` throws for a fact the person may not see
  // before the chain is read.
  route('GET', '/api/memory/facts/:id', ({ params, user }) => ({
    fact: withFileState(engine, ownFact(engine, params.id, user)),
    chain: memory.chain(params.id, user),
  }));

  route('POST', '/api/memory/facts/:id/mark-wrong', ({ params, body, user }) => {
    ownFact(engine, params.id, user, { change: true });
    return memory.markWrong(params.id, optionalText(body, 'text', SHORTENED));
  });

  route('POST', '/api/memory/facts/:id/memory', ({ params, user }) => {
    ownFact(engine, params.id, user, { change: true });
    return memory.inMemory(params.id);
  });

  route('DELETE', '/api/memory/facts/:id', ({ params, user }) => {
    ownFact(engine, params.id, user, { change: true });
    return memory.forget(params.id);
  });
}

/** Returns a fact that the person may see. With `change`, throws if it is shared and the person is not the owner. */
function ownFact({ memory }: Engine, factId: string, user: string, { change = false } = {}): MemoryEntry {
  const fact = memory.fact(factId);
  // Null stands for a shared fact and also for one that was not found, so the next line has to
  // test `fact` itself as well.
  const owner = fact?.userId ?? null;
  // A fact of somebody else gets the same answer as a missing one, so the response does not reveal
  // that it exists.
  if (!fact || !memory.factVisible(owner, user)) throw new HttpError(404, 'Fakt nicht gefunden');
  // A fact that belongs to a person needs no further check, because its visibility has already
  // been decided above.
  if (change && owner === null) ownerOnly(user);
  return fact;
}

/**
 * Sharing is checked before the other fields, so a member who tries it gets 403 even if the rest
 * of the body is faulty. An unknown scope silently becomes 'norv', whereas an unknown kind is
 * refused.
 */
function newFact(body: unknown, user: string): NewFact {
  const shared = isTrue(body, 'shared');
  if (shared) ownerOnly(user);
  const agentId = textOrNull(body, 'agentId');
  return {
    userId: shared ? null : user,
    scope: MEMORY_ENTRY_SCOPES.find((known) => known === field(body, 'scope')) ?? 'norv',
    agentId,
    projectId: textOrNull(body, 'projectId'),
    kind: newKind(field(body, 'kind'), agentId),
    text: text(body, 'text', SHORTENED),
    importance: number(body, 'importance') || IMPORTANCE,
    sourceType: ENTERED_BY_PERSON,
    viewer: user,
  };
}

/** The kind of a new fact. A lesson must belong to an agent. */
function newKind(given: unknown, agentId: string | null): MemoryEntryKind {
  // A missing kind or null counts as 'fact', while an unknown one such as 'rumour' finds nothing
  // and ends with 400.
  const kind = MEMORY_ENTRY_KINDS.find((known) => known === (given ?? 'fact'));
  if (!kind) throw new HttpError(400, 'Unbekannte Art');
  // A lesson without an agent is stored as a plain fact instead of being refused.
  return kind === 'lesson' && !agentId ? 'fact' : kind;
}

/**
 * Reads the parameters, asks the memory, and adds the file state to the hits that are facts.
 */
async function search(
  engine: Engine,
  query: Query<QueryName<'GET /api/memory/search'>>,
  user: string,
): Promise<MemoryHit[]> {
  const { store, memory } = engine;
  const wanted = query.get('q')?.trim();
  const agentId = query.get('agent') || undefined;
  const kind = oneOf(MEMORY_ENTRY_KINDS, query, 'kind');
  // Answers with an empty list instead of an error, and without asking the memory, if the text is
  // blank after trimming, the kind is unknown, or the person may not see the agent.
  if (!wanted || kind === null || (agentId && !store.seesAgent(agentId, user))) return [];
  // An unknown area widens the search to 'all', unlike an unknown kind, which ends it. `dayStart`
  // and `dayEnd` make a bare date cover the whole day, so equal dates in `from` and `until` search
  // that one day.
  const hits = await memory.search(wanted, {
    area: oneOf(MEMORY_AREAS, query, 'area') ?? 'all',
    agentId,
    projectId: query.get('project') || undefined,
    kind,
    from: dayStart(query.get('from')),
    until: dayEnd(query.get('until')),
    withOld: query.get('old') === '1',
    k: Number(query.get('k')) || HITS,
    userId: user,
  });
  // Hits without a `memoryEntry` are returned as they came.
  return hits.map((hit) =>
    hit.memoryEntry ? { ...hit, memoryEntry: withFileState(engine, hit.memoryEntry) } : hit,
  );
}

/** The value of a query parameter; undefined if it is missing, and null if it is not one of the known values. */
function oneOf<const T extends string, Name extends string>(
  known: readonly T[],
  query: Query<Name>,
  name: Name,
): T | undefined | null {
  // An empty value counts as missing: for the kind, `?kind=` gives undefined, `?kind=lesson` gives
  // 'lesson', and `?kind=rumour` gives null.
  const value = query.get(name);
  return value ? (known.find((one) => one === value) ?? null) : undefined;
}
