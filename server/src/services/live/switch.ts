/** Makes an artifact live, replaces its schema, and switches live off and on again. */

import { parseJson } from '@norv/shared/json';
import { isUserRule, PUSH_RULE_PREFIX } from '@norv/shared/live/limits';
import { appBound, presentName } from '@norv/shared/live/rules';
import type { Artifact } from '@norv/shared/records/artifact';
import type { LiveDatasetSpec, LiveRuleWhen, LiveSchema } from '@norv/shared/records/live';
import { cut, joinNames } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { attempt } from '#db/attempt.ts';
import { StorageError } from '#db/outage.ts';
import { statement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { triggerSlotKey } from '#db/store/live-artifact-keys.ts';
import { evaluateCondition } from './conditions.ts';
import { announceRemoval, announceStored } from './datasets/announce.ts';
import { listedIn } from './datasets/lists.ts';
import { refill } from './datasets/refill.ts';
import { readRows } from './datasets/stored.ts';
import { removeDataset } from './datasets/write.ts';
import { heldText, hold } from './held/index.ts';
import { putInto } from './held/kept.ts';
import { checkLate } from './held/late.ts';
import { deleteData, HELD_PREFIX, heldNames, isHeld, moveData, storedNames } from './held/stored.ts';
import { NOTHING_UNSEEN, unseenData, unseenText } from './held/unseen.ts';
import type { LiveArtifact, LiveArtifacts } from './index.ts';
import { resetPush, tellEndedPush } from './rules/push.ts';
import { followRules } from './rules/triggers.ts';
import { appTools, ownEntry } from './schema.ts';
import { followData } from './share/hook-record.ts';
import { linkedDatasets, revokeAllLinks } from './share/links.ts';
import { renameInLinks } from './share/records.ts';
import { appSourcesChanged, postNote } from './sources/sync.ts';
import { jsonText, quoted } from './text.ts';
import { markObserversSchedules } from './triggers/approval.ts';
import { labelOf, type Rule, rulesOf, triggerRows, whenText } from './triggers/rules.ts';

const NO_ARTIFACT = 'Artefakt nicht gefunden';
const INSTRUCTIONS_MAX_CHARS = 4000;
/** The most renamed datasets that a schema remembers. Pages from before the earliest of them are no longer open. */
const RENAMES_MAX = 50;

/**
 * Members, data, sources and triggers are fitted to the schema in the transaction that stores it. Until the last event
 * was emitted, the artifact counts as being set up, so none of these changes wakes an agent.
 */
export function enable(
  live: LiveArtifacts,
  artifactId: string,
  given: LiveSchema,
  savedBy?: string,
): Artifact {
  const { store } = live.engine;
  const before = find(store, artifactId);
  if (before.kind !== 'html') throw new HttpError(400, 'Live geht nur bei HTML-Seiten.');

  const enabled = live.quietly(artifactId, () =>
    store.transaction(() => {
      live.closeFirings(artifactId);
      const stored = store.artifactStoredSchema(artifactId);
      const isStored = (name: string) => storedNames(store, artifactId).some((one) => one.name === name);
      const { schema, previous, renamed } = applyRenames(given, stored, before.version, isStored);
      const unseenBefore = previous ? unseenData(store, artifactId, previous) : NOTHING_UNSEEN;
      renameInLinks(store, artifactId, renamed);
      const unmoved = renamed.filter(
        ([from, into]) => !moveRenamed(store, artifactId, from, into, ownEntry(stored?.datasets, from)),
      );
      restoreWritable(store, artifactId, schema, previous);
      const linked = previous ? linkedDatasets(store, { ...before, schema: previous }) : [];
      store.setArtifactLive(artifactId, schema);
      const artifact = live.artifact(artifactId);
      inviteNamedAgents(live, artifact, previous);
      for (const [from, into] of renamed) followRules(live, artifact, from, into);
      for (const [from, into] of unmoved) addRenamed(live, artifact, from, into);
      const heldBefore = heldNames(store, artifactId, previous);
      fitData(live, artifactId, schema, previous);
      const held = heldNames(store, artifactId, schema).filter((name) => !heldBefore.includes(name));
      const newNames = new Map(renamed);
      keepPauses(store, artifactId, schema, previous, newNames);
      fitTriggers(store, artifactId, schema, previous);
      if (savedBy && store.agent(savedBy)?.level === 'L0') {
        markObserversSchedules(live.engine, artifactId, schema, previous);
      }
      const lost = savedBy ? lostTriggers(live, artifact, previous, newNames) : [];
      const nowApp = linked.filter((name) => appBound(schema, name));
      const changes = live.syncSources(artifactId, schema);
      rememberConditions(live, artifactId, schema);
      const unseen = unseenText(artifact.title, unseenBefore, unseenData(store, artifactId, schema));
      live.afterCommit(artifactId, () => {
        for (const [from, into] of renamed) {
          live.engine.emit({ type: 'artifact.data', artifactId, name: from, dataset: null });
          announceStored(live, artifact, into);
        }
        live.engine.emit({ type: 'artifact.updated', artifact });
        live.emitSummary(artifactId);
        live.emitTriggers(artifactId);
        appSourcesChanged(live, artifact, changes);
        if (held.length > 0) postNote(live, artifact, heldText(artifact.title, held));
        if (unseen) postNote(live, artifact, unseen, true);
        if (lost.length > 0) postNote(live, artifact, lostText(artifact.title, lost), true);
        if (nowApp.length > 0) postNote(live, artifact, unlinkedText(artifact.title, nowApp), true);
        attempt('Push-Regeln ohne Datensatz', () =>
          tellEndedPush(live.engine.rules, artifact, (name) => isLeftOut(name, schema, previous)),
        );
      });
      return artifact;
    }),
  );
  checkLate(live, artifactId);
  return enabled;
}

/** Tells people that visitors of a link no longer see data, because these count as app data from now on. */
function unlinkedText(title: string, datasets: readonly string[]): string {
  const names = quoted(datasets);
  return (
    `„${title}“: Wer die Seite über einen Nur-lesen-Link liest, sieht ${names} nicht mehr. Die Seite zeigt jetzt ` +
    'auch App-Daten, und die teilt ein Link nie. Lass sie stattdessen auf eine eigene Seite legen.'
  );
}

interface Renames {
  /** The new schema without `renamedFrom`, as it is stored. */
  schema: LiveSchema;
  /** The previous schema, with the new names of its datasets. */
  previous: LiveSchema | null;
  renamed: [from: string, into: string][];
}

/**
 * Reads which datasets an agent has renamed. From then on, they count as if they had always had their new names. A
 * former name that an agent gives again renames nothing, unless there are data under it again.
 */
function applyRenames(
  given: LiveSchema,
  previous: LiveSchema | null,
  version: number,
  isStored: (name: string) => boolean,
): Renames {
  const renamed: [from: string, into: string][] = [];
  const isDone = (from: string, into: string) =>
    previous !== null && presentName(previous, version, from) === into && !isStored(from);
  const datasets = Object.entries(given.datasets).map(([name, { renamedFrom, ...spec }]) => {
    if (renamedFrom !== undefined && !isDone(renamedFrom, name)) renamed.push([renamedFrom, name]);
    return [name, spec] as const;
  });
  const all = [...(previous?.renamed ?? []), ...renamed.map(([from, into]) => ({ from, into, version }))];
  const schema = {
    ...given,
    datasets: Object.fromEntries(datasets),
    ...(all.length > 0 && { renamed: all.slice(-RENAMES_MAX) }),
  };
  if (!previous || renamed.length === 0) return { schema, previous, renamed };
  const newNames = new Map(renamed.filter(([, into]) => !ownEntry(previous.datasets, into)));
  const earlier = Object.entries(previous.datasets).map(([name, spec]) => [newNames.get(name) ?? name, spec]);
  return { schema, previous: { ...previous, datasets: Object.fromEntries(earlier) }, renamed };
}

/** Stores renamed data under their new name. Returns false if the new name already has data. */
function moveRenamed(
  store: Store,
  artifactId: string,
  from: string,
  into: string,
  before: LiveDatasetSpec | undefined,
): boolean {
  followData(store, artifactId, from, into);
  // Data from an app or the daemon must not become data of the page.
  if (before?.source) deleteData(store, artifactId, from);
  const keys = storedNames(store, artifactId);
  if (keys.some(({ name }) => name === into)) return !keys.some(({ name }) => name === from);
  moveData(store, artifactId, from, into);
  moveData(store, artifactId, HELD_PREFIX + from, HELD_PREFIX + into);
  return true;
}

/**
 * Joins the data of a renamed dataset with those that its new name already has. If they don't fit together, the renamed
 * ones are kept (`held/kept.ts`).
 */
function addRenamed(live: LiveArtifacts, artifact: LiveArtifact, from: string, into: string): void {
  const { store } = live.engine;
  const row = storedNames(store, artifact.id).find(({ key }) => key === from);
  if (!row || row.app_bound === 1 || isHeld(store, artifact, into)) return;
  try {
    putInto(live, artifact, from, into);
  } catch (error) {
    if (!(error instanceof HttpError) || error instanceof StorageError) throw error;
  }
}

/**
 * Makes a dataset writable for people again if an earlier schema had left it out or had given it a source, so that the
 * previous schema no longer shows that people filled it.
 */
function restoreWritable(
  store: Store,
  artifactId: string,
  schema: LiveSchema,
  previous: LiveSchema | null,
): void {
  if (!previous) return;
  for (const { name, held, entered_by } of storedNames(store, artifactId)) {
    const dataset = ownEntry(schema.datasets, name);
    const before = ownEntry(previous.datasets, name);
    if (!dataset || entered_by !== 'people' || (before && !(held && before.source))) continue;
    if (!dataset.writable && !dataset.source) dataset.writable = 'user';
  }
}

/**
 * Adds the agents that the schema names for the first time as members. An agent that the previous schema named was
 * added then, and a person may have removed it since.
 */
function inviteNamedAgents(live: LiveArtifacts, artifact: Artifact, previous: LiveSchema | null): void {
  const { store } = live.engine;
  const earlier = namedAgents(previous);
  for (const agentId of namedAgents(artifact.schema)) {
    if (earlier.has(agentId) || live.isMember(artifact, agentId)) continue;
    store.addArtifactMember(artifact.id, agentId, live.maintainer(artifact));
  }
}

function namedAgents(schema: LiveSchema | null | undefined): Set<string> {
  const { datasets = {}, actions = {}, triggers = {} } = schema ?? {};
  return new Set(
    [
      ...Object.values(datasets).map(({ owner }) => owner),
      ...Object.values(actions).map(({ agent }) => agent),
      ...Object.values(triggers).map(({ agent }) => agent),
    ].filter((agentId) => agentId !== undefined),
  );
}

/**
 * Deletes the data that the schema no longer contains, if agents can make them again. Entries of people or a webhook
 * are kept (`held/kept.ts`), and so are the lists of agents, because an agent may have moved such entries there, for
 * example the orders that are done.
 *
 * All data that apps delivered are deleted when a tool is no longer used, because a value does not tell from which
 * connection it came. Other data that count as app data are held until a person decides about them. The dataset's
 * source tells them apart and not the last writer, because an agent may have added one entry to a person's many.
 */
function fitData(
  live: LiveArtifacts,
  artifactId: string,
  schema: LiveSchema,
  previous: LiveSchema | null,
): void {
  const { store } = live.engine;
  const tools = appTools(schema);
  const lostTool = [...appTools(previous)].some((tool) => !tools.has(tool));
  for (const { name, app_bound, held, entered_by } of storedNames(store, artifactId)) {
    if (held) continue;
    const before = ownEntry(previous?.datasets, name);
    const after = ownEntry(schema.datasets, name);
    const isListed = after !== undefined;
    if (entered_by && after?.source) {
      // The source would replace what was entered.
      hold(live, artifactId, name);
    } else if (app_bound === 1) {
      if (isListed && !lostTool && appBound(schema, name)) continue;
      // Entries of people can be under the name of an earlier source, because their dataset was renamed.
      if (before?.source?.kind === 'app' && !entered_by) removeDataset(live, artifactId, name);
      else hold(live, artifactId, name);
    } else if (!isListed && before) {
      const isKept = entered_by !== null || (!before.source && hasEntries(store, artifactId, name));
      if (isKept) announceRemoval(live, artifactId, name);
      else removeDataset(live, artifactId, name);
    }
  }
  for (const { name, app_bound, held } of storedNames(store, artifactId)) {
    const after = ownEntry(schema.datasets, name);
    // Entries from a time without app data need no decision once their dataset has no source any more.
    if (held && app_bound === 0 && after && !after.source) {
      putInto(live, live.artifact(artifactId), HELD_PREFIX + name, name);
    } else if (!held && after && !after.source) refill(live, live.artifact(artifactId), name);
  }
}

function hasEntries(store: Store, artifactId: string, name: string): boolean {
  return listedIn(parseJson(readRows(store, artifactId, [name])[0]?.value)).length > 0;
}

/**
 * Pauses new triggers that take the place of a paused one, because an agent may only have given it another name. They
 * have the same occasion. `renamed` has the new names of datasets.
 */
function keepPauses(
  store: Store,
  artifactId: string,
  { triggers = {} }: LiveSchema,
  previous: LiveSchema | null,
  renamed: ReadonlyMap<string, string>,
): void {
  const rows = triggerRows(store, artifactId);
  const earlier = previous?.triggers ?? {};
  for (const [former, { when }] of Object.entries(earlier)) {
    if (ownEntry(triggers, former) || rows.get(former)?.paused !== 1) continue;
    for (const name of triggersFor(when, triggers, renamed)) {
      if (ownEntry(earlier, name)) continue;
      const sql = `INSERT INTO artifact_triggers (artifact_id, name, paused) VALUES (?, ?, 1)
        ON CONFLICT (artifact_id, name) DO UPDATE SET paused = 1`;
      statement(store.db, sql).run(artifactId, name);
    }
  }
}

/**
 * Deletes the state of removed triggers, except that a person paused or removed one, which also holds if it comes back.
 * A trigger with a changed schedule starts again, because it would otherwise catch up times that were not in its
 * schedule.
 */
function fitTriggers(
  store: Store,
  artifactId: string,
  { triggers = {} }: LiveSchema,
  previous: LiveSchema | null,
): void {
  statement(
    store.db,
    `DELETE FROM artifact_triggers
     WHERE artifact_id = ? AND removed IS NULL AND paused = 0 AND substr(name, 1, 1) <> '~'
       AND name NOT IN (SELECT value FROM json_each(?))`,
  ).run(artifactId, JSON.stringify(Object.keys(triggers)));
  deleteSlots(store, artifactId, (name) => {
    const schedule = scheduleOf(triggers, name);
    return !name.startsWith('~') && (!schedule || schedule !== scheduleOf(previous?.triggers, name));
  });
}

/** Returns the names of the triggers for an occasion of an earlier schema. `renamed` has the new names of datasets. */
function triggersFor(
  when: LiveRuleWhen,
  triggers: NonNullable<LiveSchema['triggers']>,
  renamed: ReadonlyMap<string, string>,
): string[] {
  const present = 'dataset' in when ? { ...when, dataset: renamed.get(when.dataset) ?? when.dataset } : when;
  const occasion = jsonText(present);
  return Object.entries(triggers).flatMap(([name, one]) => (jsonText(one.when) === occasion ? [name] : []));
}

/** Whether a new schema no longer has the dataset. */
const isLeftOut = (name: string, schema: LiveSchema, previous: LiveSchema | null): boolean =>
  !ownEntry(schema.datasets, name) && ownEntry(previous?.datasets, name) !== undefined;

/**
 * Returns the triggers that an agent has left out, and people's own ones whose dataset it has left out, as people read
 * them. Leaves out paused ones, and those whose occasion now has a trigger with another name. `renamed` has the new
 * names of datasets.
 */
function lostTriggers(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  previous: LiveSchema | null,
  renamed: ReadonlyMap<string, string>,
): string[] {
  const { id, schema } = artifact;
  const { triggers = {} } = schema;
  const rows = triggerRows(live.engine.store, id);
  const textOf = (rule: Rule) => `„${labelOf(rule)}“ (${whenText(live, rule.spec.when)})`;
  const ofPeople = rulesOf(live, artifact).filter(({ name, spec: { when } }) => {
    const isWatching = isUserRule(name) && rows.get(name)?.paused !== 1;
    return isWatching && 'dataset' in when && isLeftOut(when.dataset, schema, previous);
  });
  const ofAgents = Object.entries(previous?.triggers ?? {}).flatMap(([name, spec]) => {
    const isLeft = ownEntry(triggers, name) || triggersFor(spec.when, triggers, renamed).length > 0;
    if (isLeft || rows.get(name)?.paused === 1) return [];
    return [textOf({ name, spec })];
  });
  return [...ofAgents, ...ofPeople.map(textOf)];
}

const lostText = (title: string, lost: readonly string[]): string =>
  `„${title}“: Die neue Fassung weckt niemanden mehr für ${joinNames(lost)}. Soll das weiterlaufen, sag es dem ` +
  'Agenten, oder leg unter „Live“ über der Seite selbst einen Trigger an.';

function scheduleOf(triggers: LiveSchema['triggers'], name: string): string | undefined {
  const when = ownEntry(triggers, name)?.when;
  return when && 'schedule' in when ? when.schedule : undefined;
}

/** Deletes the stored last times of the triggers that match. */
function deleteSlots(store: Store, artifactId: string, which: (name: string) => boolean): void {
  const prefix = triggerSlotKey(artifactId, '');
  for (const key of store.heartbeatKeys(prefix)) {
    if (which(key.slice(prefix.length))) store.deleteSetting(key);
  }
}

/**
 * Stores the current state of all conditions, so that a new trigger does not fire for a condition that is already true.
 */
function rememberConditions(live: LiveArtifacts, artifactId: string, { triggers = {} }: LiveSchema): void {
  const { store } = live.engine;
  const values = new Map<string, { value: unknown } | null>();
  const stored = (dataset: string) => {
    const known = values.get(dataset);
    if (known !== undefined) return known;
    // A late order has to fire the conditions that it fulfils.
    const sql = `SELECT coalesce(checked_value, value) AS value FROM artifact_data
      WHERE artifact_id = ? AND name = ?`;
    const row = statement<{ value: string }>(store.db, sql).get(artifactId, dataset);
    const value = row ? { value: parseJson(row.value) ?? null } : null;
    values.set(dataset, value);
    return value;
  };
  for (const [name, { when }] of Object.entries(triggers)) {
    if (!('op' in when)) continue;
    const current = stored(when.dataset);
    live.setRuleState(artifactId, name, current !== null && evaluateCondition(current.value, when));
  }
}

export function disable(live: LiveArtifacts, artifactId: string): Artifact {
  const { share, store } = live.engine;
  find(store, artifactId);
  return store.transaction(() => {
    deleteSlots(store, artifactId, (name) => !name.startsWith(PUSH_RULE_PREFIX));
    revokeAllLinks(share, artifactId);
    const artifact = store.setArtifactLive(artifactId, null) ?? find(store, artifactId);
    live.afterCommit(artifactId, () => live.engine.emit({ type: 'artifact.updated', artifact }));
    return artifact;
  });
}

export function setLive(live: LiveArtifacts, artifactId: string, on: boolean): Artifact {
  const { rules, store } = live.engine;
  const page = find(store, artifactId);
  if (on) {
    const schema = store.artifactStoredSchema(artifactId);
    if (!schema) {
      throw new HttpError(409, 'Dieses Artefakt war nie live — das Schema legt der Agent an.');
    }
    // A page whose chat was deleted moves to another chat, where its people can read its news. It is also handed on
    // from there when its person leaves the team.
    const worker = live.team(page).workerFor();
    if (store.chatDeleted(page.chatId) && worker.reason === null) {
      store.moveArtifact(artifactId, worker.openChat());
    }
    const artifact = enable(live, artifactId, schema);
    store.audit('human', 'artifact.live_on', artifactId, {});
    return artifact;
  }
  live.artifact(artifactId);
  const artifact = disable(live, artifactId);
  resetPush(rules, artifactId);
  store.audit('human', 'artifact.live_off', artifactId, {});
  return artifact;
}

export function setPinned(live: LiveArtifacts, artifactId: string, pinned: boolean): Artifact {
  const { store } = live.engine;
  live.artifact(artifactId);
  const artifact = store.setArtifactPinned(artifactId, pinned) ?? find(store, artifactId);
  store.audit('human', pinned ? 'artifact.pinned' : 'artifact.unpinned', artifactId, {});
  live.afterCommit(artifactId, () => live.engine.emit({ type: 'artifact.updated', artifact }));
  return artifact;
}

/** Stores a person's instructions for every run about this artifact. An empty text removes them. */
export function setInstructions(live: LiveArtifacts, artifactId: string, given: string): Artifact {
  const { store } = live.engine;
  live.artifact(artifactId);
  const text = cut(given.trim(), INSTRUCTIONS_MAX_CHARS);
  const artifact = store.setArtifactInstructions(artifactId, text) ?? find(store, artifactId);
  store.audit('human', 'artifact.instructions', artifactId, { chars: text.length });
  live.afterCommit(artifactId, () => live.engine.emit({ type: 'artifact.updated', artifact }));
  return artifact;
}

function find(store: Store, artifactId: string): Artifact {
  const artifact = store.artifact(artifactId);
  if (!artifact) throw new HttpError(404, NO_ARTIFACT);
  return artifact;
}
