/**
 * Kept data: entries of people or a webhook, and lists of agents, that no dataset of the page contains any more. They
 * stay stored until a schema lists their dataset again, an agent gives its new name (`renamedFrom`), or a person puts
 * them into a dataset of the page or deletes them. A webhook whose dataset is missing adds what it receives to the kept
 * data.
 *
 * Data about which a person has to decide first, because they could contain app data, are in `index.ts`.
 */

import { listOf, parseJson } from '@norv/shared/json';
import { appBound } from '@norv/shared/live/rules';
import type { LiveKeptDataset } from '@norv/shared/records/live';
import { isOwner } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { statement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { appended, withoutCopied } from '../datasets/lists.ts';
import { type DataRow, readRows, storeValue } from '../datasets/stored.ts';
import { announceState, announceStored, type WriteOp } from '../datasets/write.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { followRules } from '../rules/triggers.ts';
import { ownEntry } from '../schema.ts';
import { followData } from '../share/hook-record.ts';
import { renameInLinks } from '../share/records.ts';
import { jsonText } from '../text.ts';
import { checkedText, checkLate, withoutOldest } from './late.ts';
import { keepOlder, listsWithOlder } from './older.ts';
import {
  deleteData,
  HELD_PREFIX,
  hasHeldData,
  isHeld,
  isShown,
  OLDER_PREFIX,
  storedNames,
} from './stored.ts';

/** Returns the names of the kept data that are not empty, and the keys under which they are stored. */
function keptNames(store: Store, artifact: LiveArtifact): { key: string; name: string; label: string }[] {
  const kept = storedNames(store, artifact.id).filter(
    ({ name, held, isEmpty }) =>
      !isEmpty && (held ? !isHeld(store, artifact, name) : !ownEntry(artifact.schema.datasets, name)),
  );
  return [
    ...kept.map(({ key, name }) => ({ key, name, label: name })),
    ...listsWithOlder(store, artifact.id).map((list) => {
      const key = OLDER_PREFIX + list;
      return { key, name: key, label: `${list}, ältere` };
    }),
  ];
}

/** Returns the kept data with their values, except empty ones. Only people may read them. */
export function keptDatasets(
  { engine: { store } }: LiveArtifacts,
  artifact: LiveArtifact,
): LiveKeptDataset[] {
  const names = keptNames(store, artifact);
  const keys = names.map(({ key }) => key);
  const rows = new Map(readRows(store, artifact.id, keys).map((row) => [row.name, row]));
  return names.flatMap(({ key, name, label }) => {
    const row = rows.get(key);
    return row ? [{ name, label, value: parseJson(row.value) ?? null, updated: row.updated }] : [];
  });
}

/**
 * Puts kept data into a dataset of the page, or deletes them if `into` is null. `updated` is the time of the value that
 * the person has read, because newer entries must not be deleted unseen. Returns the data that are still kept.
 */
export function decideKept(
  live: LiveArtifacts,
  artifactId: string,
  name: string,
  { into, updated }: { into: string | null; updated: string },
  userId: string,
): LiveKeptDataset[] {
  const { store } = live.engine;
  const artifact = live.artifact(artifactId);
  const kept = keptNames(store, artifact).find((one) => one.name === name);
  const [row] = kept ? readRows(store, artifactId, [kept.key]) : [];
  if (!kept || !row) throw new HttpError(409, 'Diese Einträge sind nicht mehr aufbewahrt.');
  const { key, label } = kept;
  if (into === null && row.updated !== updated) {
    throw new HttpError(409, `In „${label}“ ist inzwischen etwas dazugekommen — sieh es dir neu an.`);
  }
  if (into !== null && !isShown(store, artifact, into)) {
    throw new HttpError(400, `In „${into}“ lassen sich keine Einträge übernehmen.`);
  }
  live.quietly(artifactId, () =>
    store.transaction(() => {
      if (into === null) deleteData(store, artifactId, key);
      else {
        // A link that shows a list may also show its older entries.
        const from = key === OLDER_PREFIX + into ? into : name;
        renameInLinks(store, artifactId, [[from, into]]);
        putInto(live, artifact, key, into);
        followData(store, artifactId, name, into);
        followRules(live, artifact, name, into);
      }
      // A list whose older entries are gone is complete again.
      const list = key.replace(OLDER_PREFIX, '');
      if (isShown(store, artifact, list)) {
        live.afterCommit(artifactId, () => announceState(live, artifact, list));
      }
      store.audit('human', into === null ? 'artifact.entries_deleted' : 'artifact.entries_kept', artifactId, {
        dataset: name,
        ...(into !== null && { into }),
        ...(!isOwner(userId) && { user: userId }),
      });
      live.afterCommit(artifactId, () => live.engine.emit({ type: 'artifact.updated', artifact }));
    }),
  );
  checkLate(live, artifactId);
  return keptDatasets(live, live.artifact(artifactId));
}

/**
 * Puts stored data into a dataset of the page, in front of the entries that are there. Throws 409 if they don't fit
 * together. Call it in a transaction, and while no agent is woken.
 */
export function putInto(live: LiveArtifacts, artifact: LiveArtifact, key: string, into: string): void {
  const { store } = live.engine;
  const { id, schema } = artifact;
  const rows = new Map(readRows(store, id, [key, into]).map((row) => [row.name, row]));
  const [kept, current] = [rows.get(key), rows.get(into)];
  if (!kept) return;
  const isBound = appBound(schema, into);
  // The dataset may still contain the last value of a source that it no longer has.
  const isOfSource = current?.entered_by === null && (current.origin === 'app' || current.origin === 'norv');
  if (isOfSource) deleteData(store, id, into);
  const { value, checked_value } = current && !isOfSource ? united(into, kept, current) : kept;
  const history = `UPDATE artifact_data_history SET name = ?, app_bound = min(app_bound, ?)
    WHERE artifact_id = ? AND name = ?`;
  statement(store.db, history).run(into, Number(isBound), id, key);
  deleteData(store, id, key);
  storeValue(store, id, {
    ...kept,
    ...{ name: into, value, checked_value, app_bound: Number(isBound) },
    // A page that still shows the dataset as it was before must not count as up to date.
    rev: Math.max(kept.rev, current?.rev ?? 0) + 1,
    entered_by:
      current?.entered_by === 'people' ? 'people' : (kept.entered_by ?? current?.entered_by ?? null),
  });
  live.afterCommit(id, () => {
    announceStored(live, artifact, into);
    // Nothing fires now, but the conditions that watch the dataset get their new state.
    const known = parseJson(checked_value ?? value) ?? null;
    live.checkDatasetTriggers(artifact, into, known, { origin: 'user', actor: 'human' }, null);
  });
}

/**
 * Joins the kept and the current value in one list. An empty dataset gets the kept value as it is. A list that only
 * agents have filled may have copies of the other list's entries, which must not double. Equal entries of people or a
 * webhook are orders of their own.
 */
function united(into: string, kept: DataRow, current: DataRow): Pick<DataRow, 'value' | 'checked_value'> {
  const [before, now] = [parseJson(kept.value) ?? null, parseJson(current.value) ?? null];
  if (now === null || (Array.isArray(now) && now.length === 0)) return kept;
  if (!Array.isArray(before) || !Array.isArray(now)) {
    throw new HttpError(409, `In „${into}“ steht schon etwas, das sich damit nicht zusammenfügen lässt.`);
  }
  const hasCopies = { now: current.entered_by === null, before: kept.entered_by === null };
  const ofKept = (list: unknown[]) => (hasCopies.now ? withoutCopied(list, now) : list);
  const ofNow = (list: unknown[]) =>
    hasCopies.before && !hasCopies.now ? withoutCopied(list, before) : list;
  const [first, last] = [ofKept(before), ofNow(now)];
  const { text, removed } = appended(into, first, last, 'people');
  if (removed.length > 0) {
    const count = first.length + last.length;
    throw new HttpError(409, `In „${into}“ ist dafür kein Platz: Zusammen wären es ${count} Einträge.`);
  }
  if (kept.checked_value === null && current.checked_value === null)
    return { value: text, checked_value: null };
  const known = (row: DataRow) => listOf(parseJson(checkedText(row)));
  return { value: text, checked_value: jsonText([...ofKept(known(kept)), ...ofNow(known(current))]) };
}

/**
 * Keeps what a webhook sends while its dataset is missing. Call it in a transaction. Throws 413 if there is no more
 * room.
 */
export function keepCall(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  dataset: string,
  op: Extract<WriteOp, 'set' | 'append'>,
  value: unknown,
): void {
  const { store, now } = live.engine;
  const { id, schema } = artifact;
  const isElsewhere = ownEntry(schema.datasets, dataset) !== undefined || hasHeldData(store, id, dataset);
  const key = isElsewhere ? HELD_PREFIX + dataset : dataset;
  const [row] = readRows(store, id, [key]);
  const before = row ? (parseJson(row.value) ?? null) : null;
  const { text, removed } =
    op === 'append' ? appended(dataset, before, value, 'webhook') : { text: jsonText(value), removed: [] };
  const stored: DataRow = {
    ...{ name: key, value: text, rev: (row?.rev ?? 0) + 1, updated: now().toISOString() },
    ...{ origin: 'webhook', actor: 'webhook', app_bound: row?.app_bound ?? 0 },
    entered_by: row?.entered_by ?? 'webhook',
    checked_value: withoutOldest(row ? checkedText(row) : 'null', removed.length),
  };
  keepOlder(store, id, { ...stored, name: dataset }, removed);
  storeValue(store, id, stored, jsonText(value));
  live.afterCommit(id, () => live.engine.emit({ type: 'artifact.updated', artifact }));
}
