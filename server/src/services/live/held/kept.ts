/**
 * Entries that the page does not show, and their way back. Each of them is in one of three states:
 * - Kept: no dataset of the page contains them any more, or a source fills their dataset. They stay stored until a
 *   schema lists their dataset again, an agent gives its new name (`renamedFrom`), or a person puts them into a dataset
 *   of the page or deletes them. A webhook whose dataset is missing adds what it receives to them.
 * - Undecided: they could contain app data, so a person has to read them first (`index.ts`).
 * - Older: their list is on the page, but has no room for them (`datasets/older.ts`). They come back by themselves.
 */

import { listOf, parseJson } from '@norv/shared/json';
import { appBound } from '@norv/shared/live/rules';
import type { LiveKeptDataset } from '@norv/shared/records/live';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import { counted } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { statement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { announceKept, announceState, announceStored } from '../datasets/announce.ts';
import { allEntries, appended, isSingle, latest, withoutCopied } from '../datasets/lists.ts';
import {
  addOlder,
  deleteAllOlder,
  olderCounts,
  olderSince,
  readOlder,
  refuseTooManyOlder,
} from '../datasets/older.ts';
import { isWithheld } from '../datasets/read.ts';
import { refill } from '../datasets/refill.ts';
import { type DataRow, readRows, storeValue } from '../datasets/stored.ts';
import type { WriteOp } from '../datasets/write.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { followRules } from '../rules/triggers.ts';
import { ownEntry } from '../schema.ts';
import { fillerOf, followData } from '../share/hook-record.ts';
import { joinInLinks, renameInLinks } from '../share/records.ts';
import { jsonText } from '../text.ts';
import { checkedText, checkLate, withoutOldest } from './late.ts';
import { deleteData, HELD_PREFIX, hasHeldData, isShown, placeOf, storedNames } from './stored.ts';

/** Identifies the older entries of a list for clients. */
const OLDER_PREFIX = '~older:';

interface Kept {
  /** The name under which the entries are stored. */
  key: string;
  name: string;
  dataset: string;
  place: LiveKeptDataset['place'];
}

function keptNames(store: Store, artifact: LiveArtifact): Kept[] {
  const kept = storedNames(store, artifact.id).flatMap((stored): Kept[] => {
    const { key, name, isEmpty } = stored;
    const place = placeOf(artifact.schema, stored);
    return place === 'page' || (place === 'kept' && isEmpty) ? [] : [{ key, name, dataset: name, place }];
  });
  const lists = [...olderCounts(store, artifact.id).keys()].filter((key) => isShown(store, artifact, key));
  const older = lists.map((key): Kept => {
    return { key, name: OLDER_PREFIX + key, dataset: key, place: 'older' };
  });
  return [...kept, ...older];
}

/**
 * Returns the entries that the page does not show, or only those that wait for a decision. Only people may read them.
 * Entries that could contain app data are shown only to the one who decides about them, because others may have joined
 * the round since.
 */
export function keptDatasets(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  { undecided = false, reader }: { undecided?: boolean; reader?: string } = {},
): LiveKeptDataset[] {
  const { store } = live.engine;
  const { id, chatId } = artifact;
  const decides = !reader || !store.isRound(chatId) || (store.chatOwner(chatId) || OWNER_ID) === reader;
  const names = keptNames(store, artifact).filter(({ place }) => !undecided || place === 'undecided');
  const keys = names.map(({ key }) => key);
  const rows = new Map(readRows(store, id, keys).map((row) => [row.name, row]));
  return names.flatMap(({ key, name, dataset, place }): LiveKeptDataset[] => {
    const row = rows.get(key);
    if (!row) return [];
    if (!decides && (place === 'older' ? isWithheld(live, artifact, key) : row.app_bound === 1)) {
      return place === 'undecided' ? [{ name, dataset, place, value: null, updated: row.updated }] : [];
    }
    const older = readOlder(store, id, key);
    const updated = place === 'older' ? olderSince(store, id, key) : row.updated;
    const value = place === 'older' ? older : wholeValue(older, parseJson(row.value) ?? null);
    return [{ name, dataset, place, value, updated: updated ?? row.updated }];
  });
}

/** Returns the whole content of a dataset: its older entries and its value. */
function wholeValue(older: readonly unknown[], value: unknown): unknown {
  return older.length === 0 ? value : [...older, ...allEntries(value)];
}

/**
 * Puts entries that the page does not show into one of its datasets, or deletes them with their history if `into` is
 * null. Undecided entries can only return to their own dataset. `updated` is the time of the entries that the person
 * has read, because newer ones must be neither deleted nor shown to others unseen. Returns what the page still does
 * not show.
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
  if (!kept || !row) throw new HttpError(409, `Über „${name}“ ist schon entschieden.`);
  const { key, dataset, place } = kept;
  const changed = place === 'older' ? olderSince(store, artifactId, key) : row.updated;
  if ((into === null || place === 'undecided') && changed !== updated) {
    throw new HttpError(409, `„${dataset}“ wurde inzwischen geändert — sieh es dir neu an.`);
  }
  const canTake =
    place === 'undecided' ? into === name : into !== key && isShown(store, artifact, into ?? '');
  if (into !== null && !canTake) {
    throw new HttpError(400, `In „${into}“ lassen sich keine Einträge übernehmen.`);
  }
  // The decision itself fires no triggers, because it changes no entries.
  live.quietly(artifactId, () =>
    store.transaction(() => {
      if (into !== null) {
        if (place === 'older') joinInLinks(store, artifactId, dataset, into);
        else if (into !== name) renameInLinks(store, artifactId, [[name, into]]);
        followData(store, artifactId, name, into);
        putInto(live, artifact, key, into, { onlyOlder: place === 'older' });
        followRules(live, artifact, name, into);
      } else if (place === 'older') deleteAllOlder(store, artifactId, key);
      else deleteData(store, artifactId, key);
      // A list whose older entries are gone is complete again.
      if (place === 'older') live.afterCommit(artifactId, () => announceState(live, artifact, key));
      store.audit('human', into === null ? 'artifact.entries_deleted' : 'artifact.entries_kept', artifactId, {
        dataset: name,
        ...(into !== null && { into }),
        ...(!isOwner(userId) && { user: userId }),
      });
      announceKept(live, artifact);
    }),
  );
  checkLate(live, artifactId);
  return keptDatasets(live, live.artifact(artifactId));
}

/** A stored dataset with all its entries. */
interface Whole {
  row: DataRow;
  older: unknown[];
}

/**
 * Puts stored data into a dataset of the page, in front of the entries that are there. With `onlyOlder`, moves only the
 * older entries of a list. Throws 409 if the data don't fit together, and 413 if there is no room for all entries. Call
 * it in a transaction, and while no agent is woken.
 */
export function putInto(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  key: string,
  into: string,
  { onlyOlder = false } = {},
): void {
  const { store, now } = live.engine;
  const { id, schema } = artifact;
  const rows = new Map(readRows(store, id, [key, into]).map((row) => [row.name, row]));
  const [source, current] = [rows.get(key), rows.get(into)];
  if (!source) return;
  const row = onlyOlder ? { ...source, value: '[]', checked_value: null } : source;
  const kept = { row, older: readOlder(store, id, key) };
  const isBound = appBound(schema, into);
  // The dataset may still contain the last value of a source that it no longer has.
  const isOfSource = current?.entered_by === null && (current.origin === 'app' || current.origin === 'norv');
  const { value, checked_value, older } =
    current && !isOfSource
      ? united(live, artifact, into, kept, { row: current, older: readOlder(store, id, into) })
      : { ...row, older: kept.older };
  // From here on nothing may fail, because a caller may go on without the joined data.
  refuseTooManyOlder(into, older.map(jsonText));
  if (isOfSource) deleteData(store, id, into);
  if (onlyOlder) deleteAllOlder(store, id, key);
  else {
    const history = `UPDATE artifact_data_history SET name = ?, app_bound = min(app_bound, ?)
      WHERE artifact_id = ? AND name = ?`;
    statement(store.db, history).run(into, Number(isBound), id, key);
    deleteData(store, id, key);
  }
  deleteAllOlder(store, id, into);
  addOlder(store, id, into, older, now().toISOString());
  storeValue(store, id, {
    ...row,
    ...{ name: into, value, checked_value, app_bound: Number(isBound) },
    // A page that still shows the dataset as it was before must not count as up to date.
    rev: Math.max(row.rev, current?.rev ?? 0) + 1,
    entered_by: current?.entered_by === 'people' ? 'people' : (row.entered_by ?? current?.entered_by ?? null),
  });
  refill(live, artifact, into);
  live.afterCommit(id, () => {
    const dataset = announceStored(live, artifact, into);
    // Nothing fires now, but the conditions that watch the dataset get their new state.
    const known = checked_value === null ? dataset.value : (parseJson(checked_value) ?? null);
    live.checkDatasetTriggers(artifact, into, known, { origin: 'user', actor: 'human' }, null);
  });
}

/**
 * Joins kept and current data in one list. An empty dataset gets the kept data as they are. A list that only agents
 * have filled may have copies of the other list's entries, which must not double. Equal entries of people or a webhook
 * are orders of their own.
 */
function united(
  { engine: { store } }: LiveArtifacts,
  { id }: LiveArtifact,
  into: string,
  kept: Whole,
  current: Whole,
): Pick<DataRow, 'value' | 'checked_value'> & Pick<Whole, 'older'> {
  const [before, now] = [kept, current].map(({ row, older }) =>
    wholeValue(older, parseJson(row.value) ?? null),
  );
  if (!isSingle(now) && listOf(now).length === 0) return { ...kept.row, older: kept.older };
  if (!Array.isArray(before) || !Array.isArray(now)) {
    throw new HttpError(409, `In „${into}“ steht schon etwas, das sich damit nicht zusammenfügen lässt.`);
  }
  const hasCopies = { now: current.row.entered_by === null, before: kept.row.entered_by === null };
  const ofKept = (list: unknown[]) => (hasCopies.now ? withoutCopied(list, now) : list);
  const ofNow = (list: unknown[]) =>
    hasCopies.before && !hasCopies.now ? withoutCopied(list, before) : list;
  const all = [...ofKept(before), ...ofNow(now)];
  const enteredBy = kept.row.entered_by ?? current.row.entered_by;
  const { text, removed } = latest(all, [], fillerOf(store, id, into, enteredBy));
  if (hasCopies.now && hasCopies.before && removed.length > 0) {
    // Agents' lists have no older entries: they lose their oldest ones when something is appended.
    throw new HttpError(
      409,
      `In „${into}“ ist dafür kein Platz: Zusammen wären es ${counted(all.length, 'Eintrag', 'Einträge')}.`,
    );
  }
  if (kept.row.checked_value === null && current.row.checked_value === null) {
    return { value: text, checked_value: null, older: removed };
  }
  const known = ({ row, older }: Whole) => [...older, ...listOf(parseJson(checkedText(row)))];
  const allKnown = jsonText([...ofKept(known(kept)), ...ofNow(known(current))]);
  return { value: text, checked_value: withoutOldest(allKnown, removed.length), older: removed };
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
  storeValue(store, id, stored, jsonText(value));
  addOlder(store, id, key, removed, stored.updated);
  announceKept(live, artifact);
}
