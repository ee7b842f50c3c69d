/**
 * Writes datasets. Every write checks the value, and stores it in one transaction with its history and with the
 * triggers that it fires. After the commit it informs the clients.
 *
 * Keep in mind:
 * - `live.enable` fits members, data, sources and triggers to a new schema in one transaction, during which
 *   `live.quietNow` holds.
 * - Use `live.afterCommit` for what follows a write, because it keeps the mark of `quietNow`.
 */

import { fields, isRecord, listOf, parseJson } from '@norv/shared/json';
import { LIVE_LIMITS } from '@norv/shared/live/limits';
import { appBound, hasAppSource } from '@norv/shared/live/rules';
import type { LiveDataset, LiveDatasetSpec } from '@norv/shared/records/live';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { HttpError } from '#base/http-error.ts';
import { deeperThan } from '#base/webhook-intake.ts';
import { attempt } from '#db/attempt.ts';
import { statement, valueStatement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { inertText } from '#prompts/result-block.ts';
import { deleteData, isHeld } from '../held/stored.ts';
import type { LiveArtifact, LiveArtifacts, LiveWriter, UserWriteOptions } from '../index.ts';
import { tellPagePeople } from '../news.ts';
import { ownEntry } from '../schema.ts';
import { fillerOf, hookAppendsTo } from '../share/hook-record.ts';
import { jsonText } from '../text.ts';
import { announce, announceKept, announceRemoval } from './announce.ts';
import {
  allEntries,
  appended,
  fillText,
  givenEntries,
  givenIds,
  isSingle,
  type LongerList,
  listedIn,
  missingEntries,
  withIds,
  withoutGiven,
  withoutIds,
} from './lists.ts';
import { type Merged, merged } from './merge.ts';
import { addOlder, hasOlder, olderWithIds, replaceOlder } from './older.ts';
import { partAt, splitName } from './part.ts';
import { datasetOf, isWithheld } from './read.ts';
import { refill } from './refill.ts';
import {
  bytesOfOthers,
  type DataRow,
  type EnteredBy,
  keepListOfCalls,
  readRows,
  storeValue,
} from './stored.ts';

export type WriteOp = 'set' | 'merge' | 'append' | 'remove';

/** A little less than requests may have, so that a page can send back every value that it received. */
const NESTING_MAX = 120;

/**
 * Writes a dataset, or a part of it such as "board.open" (`part.ts`). All writers use this function. Returns the dataset
 * with its whole value.
 */
export function writeDataset(
  live: LiveArtifacts,
  artifactId: string,
  partName: string,
  op: WriteOp,
  value: unknown,
  writer: LiveWriter,
): LiveDataset {
  const { store } = live.engine;
  const artifact = live.artifact(artifactId);
  const { dataset: name, path } = splitName(partName);
  const { datasets } = artifact.schema;
  const spec = ownEntry(datasets, name);
  if (!spec) {
    const names = Object.keys(datasets).join(', ');
    throw new HttpError(400, `Datensatz „${name}“ steht nicht im Schema (${names}).`);
  }
  // Requests and webhooks are already limited. Agents and apps also send JSON as text, which is not.
  const levels = NESTING_MAX - path.split('.').length + 1;
  if ((writer.origin === 'agent' || writer.origin === 'app') && deeperThan(value, levels)) {
    throw new HttpError(400, `Zu tief verschachtelt (höchstens ${NESTING_MAX} Ebenen).`);
  }
  if (isHeld(store, artifact, name)) {
    const message = `Über die Einträge in „${name}“ ist noch nicht entschieden („Übernehmen“ oder „Löschen“ über der Seite) — nichts gespeichert.`;
    throw new HttpError(409, message);
  }
  const [row] = readRows(store, artifactId, [name]);
  if (writer.rev !== undefined && writer.rev !== (row?.rev ?? 0)) {
    const message = `„${name}“ wurde inzwischen geändert — lade neu und versuch es noch einmal.`;
    throw new HttpError(409, message);
  }
  const previous = row ? (parseJson(row.value) ?? null) : null;
  if (op === 'set' && (value ?? null) !== null && previous !== null) {
    refuseOverwritingHidden(live, artifact, name, writer);
  }

  const { origin, actor } = writer;
  // A list with only the new entry would replace a board.
  if (op === 'append' && !path && origin === 'agent' && isSingle(previous)) refuseNoList(name);
  const enteredBy = nowEnteredBy(spec, writer, row?.entered_by ?? null);
  const filler = fillerOf(store, artifactId, name, enteredBy);
  const changesEntries = (op === 'merge' || op === 'remove') && !path && !isSingle(previous);
  const older = changesEntries ? olderWithIds(store, artifactId, name, givenIds(value)) : [];
  const whole = older.length > 0 ? [...older.map(({ entry }) => entry), ...listOf(previous)] : previous;
  let changed: LongerList;
  if (op === 'append' && !path) changed = appended(name, previous, value, filler);
  else {
    const part = partAt(whole, path);
    const next = changedPart(partName, op, part.value, value, enteredBy);
    const after = part.replacedBy(next.value);
    const changesPlace = op === 'merge' && part.isByPlace && !Array.isArray(part.value);
    writer.check?.({
      ...{ before: whole, value: after, needsRead: next.needsRead || changesPlace },
      mayLose: next.needsRead || op === 'remove',
    });
    changed = { value: after, text: jsonText(after), removed: [] };
  }
  const changedOlder = op === 'merge' ? listOf(changed.value).slice(0, older.length) : [];
  const next = changedOlder.length > 0 ? withoutFirst(changed, changedOlder.length) : changed;
  if (origin === 'agent' && !isSingle(previous)) refuseEndingList(store, artifactId, name, next.value);
  const bytes = Buffer.byteLength(next.text);
  refuseTooLarge(store, artifact, name, bytes);
  const time = live.engine.now().toISOString();
  // A full list of equal orders looks the same after one more order, which must still be stored.
  const isLonger = enteredBy !== null && next.removed.length > 0;
  const isSame = row?.value === next.text && !isLonger && older.length === 0;
  if (isSame) return keepValue(live, artifact, row, bytes, time);

  const hadOlder = hasOlder(store, artifactId, name);
  const isCleared = next.value === null && !hadOlder;
  const clears = (origin === 'user' || origin === 'page') && isCleared;
  const isAppData = !clears && (appBound(artifact.schema, name) || row?.app_bound === 1);
  const stored: DataRow = {
    ...{ name, value: next.text, origin, actor },
    rev: (row?.rev ?? 0) + 1,
    updated: time,
    app_bound: isAppData ? 1 : 0,
    entered_by: enteredBy,
    checked_value: null,
  };
  const known = row?.checked_value ? (parseJson(row.checked_value) ?? null) : previous;
  // To triggers, the entries that a full list loses must not look as if somebody had deleted them.
  const before = next.removed.length > 0 ? listOf(known).slice(next.removed.length) : known;
  store.transaction(() => {
    replaceOlder(store, older, changedOlder);
    if (next.removed.length > 0) {
      if (enteredBy !== null) {
        addOlder(store, artifactId, name, next.removed, time);
        announceKept(live, artifact);
      }
      live.changeFirings(artifactId, name, (base) => withoutGiven(base, next.removed));
    }
    // Keep no history of the daemon's own figures, because they change with every event.
    const entry = op === 'append' && origin === 'webhook' ? jsonText(value) : next.text;
    if (op !== 'append' && row?.origin === 'webhook') keepListOfCalls(store, artifactId, row);
    storeValue(store, artifactId, stored, origin === 'norv' ? undefined : entry);
    if (op !== 'append' && origin === 'agent' && row?.entered_by) {
      protectMoved(store, artifact, name, whole, changed.value);
    }
    if (clears && row?.app_bound === 1) {
      const sql = 'DELETE FROM artifact_data_history WHERE artifact_id = ? AND name = ? AND app_bound = 1';
      statement(store.db, sql).run(artifactId, name);
    }
    // Stored with the value, so that a restart loses no trigger. An error in one must not lose the value.
    attempt('Live-Artefakte: Trigger nicht geprüft', () =>
      live.checkDatasetTriggers(artifact, name, next.value, writer, before),
    );
    // Agents and sources can make the oldest entries of their own lists again. A list that already has older entries is
    // nearly full again and again, and people have read of it.
    const fill = filler && !hadOlder && fillText(next.value, bytes, filler);
    if (fill && !(row?.entered_by && fillText(previous, Buffer.byteLength(row.value), filler))) {
      tellNearlyFull(live, artifact, stored, fill);
    }
  });

  const dataset = datasetOf(live, artifact, stored);
  live.afterCommit(artifactId, () => announce(live, artifact, dataset, bytes, { by: writer.by }));
  if (next.removed.length === 0) refill(live, artifact, name);
  return dataset;
}

/** Returns a list without its first entries. */
function withoutFirst({ value, removed }: LongerList, count: number): LongerList {
  const left = listOf(value).slice(count);
  return { value: left, text: jsonText(left), removed };
}

/** Refuses a write while the stored value is hidden, because it would replace data that the writer has never seen. */
function refuseOverwritingHidden(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  name: string,
  { origin }: LiveWriter,
): void {
  if (origin !== 'user' && origin !== 'page' && origin !== 'agent') return;
  if (!isWithheld(live, artifact, name)) return;
  const message = `„${name}“ ist verborgen, bis alle Quellen der Seite bestätigt sind — nichts gespeichert.`;
  throw new HttpError(409, message);
}

/**
 * Refuses a value that is no list for a dataset to which the webhook appends. The next order would make it a list
 * again, and the page would show no orders any more.
 */
function refuseEndingList(store: Store, artifactId: string, name: string, next: unknown): void {
  if (!isSingle(next) || !hookAppendsTo(store, artifactId, name)) return;
  throw new HttpError(
    400,
    `An „${name}“ hängt der Webhook neue Einträge an, deshalb bleibt es eine Liste. Unterscheide die Einträge mit einem Feld, zum Beispiel status.`,
  );
}

function nowEnteredBy(
  { writable }: LiveDatasetSpec,
  { origin, movesEntered }: LiveWriter,
  before: EnteredBy | null,
): EnteredBy | null {
  if (writable === 'user' || origin === 'user' || origin === 'page') return 'people';
  return origin === 'webhook' || movesEntered ? (before ?? 'webhook') : before;
}

/**
 * Protects the lists to which an agent has moved entries of people or a webhook, such as orders that are done. Call it
 * when the agent takes entries out of the list `name`. Protected lists count as filled by a webhook, because people
 * cannot write to them.
 */
function protectMoved(
  { db }: Store,
  { id, schema }: LiveArtifact,
  name: string,
  before: unknown,
  after: unknown,
): void {
  // Two lists of numbers or texts can have equal entries by chance.
  const taken = missingEntries(before, after).filter(isRecord);
  if (taken.length === 0) return;
  const others = statement<{ name: string; value: string }>(
    db,
    `SELECT name, value FROM artifact_data
     WHERE artifact_id = ? AND name <> ? AND entered_by IS NULL AND origin = 'agent'
       AND name IN (SELECT value FROM json_each(?))`,
  ).all(id, name, JSON.stringify(Object.keys(schema.datasets)));
  const protect = `UPDATE artifact_data SET entered_by = 'webhook' WHERE artifact_id = ? AND name = ?`;
  for (const other of others) {
    const has = missingEntries(taken, parseJson(other.value)).length < taken.length;
    if (has) statement(db, protect).run(id, other.name);
  }
}

function tellNearlyFull(
  { engine }: LiveArtifacts,
  artifact: LiveArtifact,
  { name, entered_by }: DataRow,
  fill: string,
): void {
  const next =
    entered_by === 'people'
      ? 'Ist kein Platz mehr, nimmt die Seite dort keine Eingaben mehr an'
      : 'Danach zeigt und zählt die Seite nur noch die neuesten, und ältere stehen unter „Live“ bei „Aufbewahrt“';
  const text = `„${artifact.title}“: „${name}“ ist fast voll (${fill}). ${next}. Lass Erledigtes in eine andere Liste verschieben.`;
  tellPagePeople(engine, artifact, text);
}

/** Changes a dataset's value, or the part of it that `name` names. */
export function changedPart(
  name: string,
  op: WriteOp,
  previous: unknown,
  value: unknown,
  enteredBy: EnteredBy | null,
): Merged {
  if (op === 'set') return { value: value ?? null, needsRead: true };
  if (op === 'merge') {
    if (!Array.isArray(previous) && !isRecord(value)) {
      throw new HttpError(400, 'merge braucht ein Objekt als value. Neue Einträge hängst du mit append an.');
    }
    // An empty list of agents can still become an object, such as a board.
    const isUnused = enteredBy === null && allEntries(previous).length === 0 && givenIds(value).length === 0;
    return merged(name, isUnused ? null : previous, value);
  }
  if (isSingle(previous)) refuseNoList(name);
  const list = listOf(previous);
  if (op === 'append') {
    const added = allEntries(value);
    refuseKnown(name, [...new Set(givenIds(withIds(list, added.filter(isRecord))))]);
    return { value: [...list, ...added], needsRead: false };
  }
  // An agent that names a card in its column, as it does to change one, would lose the whole column.
  if (givenEntries(value).some((given) => listedIn(given).length > 0)) {
    const text = `remove nimmt ganze Einträge heraus, und dein Wert nennt auch welche in einer Liste darin. Soll nur dort etwas weg, dann nenn diese Liste als name, z. B. "${name}.17.posten", und als value nur die ids.`;
    throw new HttpError(400, text);
  }
  const left = withoutIds(list, value);
  if (left) return { value: left, needsRead: false };
  const hint = list.some((entry) => fields(entry).id === undefined)
    ? ' Einträge ohne id kopierst du mit append in eine andere Liste und nimmst sie dann mit set heraus.'
    : ' Steht er in einer anderen Liste, dann nenn sie als name.';
  throw new HttpError(400, `In „${name}“ fehlt ein Eintrag mit dieser id.${hint}`);
}

/** Refuses new entries with the ids `known`, which their list already has. */
export function refuseKnown(name: string, known: readonly string[]): void {
  if (known.length === 0) return;
  throw new HttpError(
    400,
    `In „${name}“ gibt es schon Einträge mit diesen ids: ${inertText(known.join(', '))}. Meinst du dieselben, dann ändere sie dort mit merge. Neue bekommen eine eigene id.`,
  );
}

function refuseNoList(name: string): never {
  const text = `„${name}“ ist keine Liste. Nenn auch die Liste darin, z. B. "${name}.karten". Felder änderst du mit merge, und was ganz wegsoll, lässt du mit set und rev weg.`;
  throw new HttpError(400, text);
}

function refuseTooLarge(store: Store, artifact: LiveArtifact, name: string, bytes: number): void {
  const megabytes = (limit: number) => limit / 1_000_000;
  if (bytes > LIVE_LIMITS.datasetBytes) {
    const max = megabytes(LIVE_LIMITS.datasetBytes);
    throw new HttpError(413, `Datensatz zu groß (${Math.round(bytes / 1000)} kB, max. ${max} MB).`);
  }
  if (bytes > LIVE_LIMITS.artifactBytes - bytesOfOthers(store, artifact, name)) {
    throw new HttpError(413, `Alle Datensätze zusammen über ${megabytes(LIVE_LIMITS.artifactBytes)} MB.`);
  }
}

/**
 * Handles a write of the unchanged value. If the dataset expects regular values, updates its time, so that it does not
 * become overdue. Otherwise does nothing.
 */
function keepValue(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  row: DataRow,
  bytes: number,
  time: Timestamp,
): LiveDataset {
  const { store } = live.engine;
  const spec = ownEntry(artifact.schema.datasets, row.name);
  if (!spec?.every || spec.source) return datasetOf(live, artifact, row);
  const sql = 'UPDATE artifact_data SET updated = ? WHERE artifact_id = ? AND name = ?';
  statement(store.db, sql).run(time, artifact.id, row.name);
  const dataset = datasetOf(live, artifact, { ...row, updated: time });
  live.afterCommit(artifact.id, () => announce(live, artifact, dataset, bytes, { same: true }));
  return dataset;
}

/** Writes a dataset for a person in the viewer or for the page's script. Only some datasets allow this. */
export function userWrite(
  live: LiveArtifacts,
  artifactId: string,
  name: string,
  value: unknown,
  { origin, by, rev, version, gesture }: UserWriteOptions,
): LiveDataset {
  const artifact = live.artifact(artifactId, version);
  const spec = ownEntry(artifact.schema.datasets, name);
  if (!spec) throw new HttpError(404, `Datensatz „${name}“ gibt es nicht.`);
  if (spec.writable !== 'user') {
    throw new HttpError(403, `„${name}“ pflegt der Agent — du kannst ihn nicht ändern.`);
  }
  if (origin === 'page' && !gesture && hasAppSource(artifact.schema)) {
    throw new HttpError(403, 'Eine Seite mit App-Quelle speichert nur nach einer Eingabe in der Seite.');
  }

  const { store } = live.engine;
  const sql = 'SELECT rev FROM artifact_data WHERE artifact_id = ? AND name = ?';
  const revBefore = valueStatement<number>(store.db, sql).get(artifactId, name) ?? 0;
  return store.transaction(() => {
    // A page that its person has not just touched may have written by itself.
    const actor = (origin === 'user' || gesture) && by ? by : 'human';
    const writer = { origin, actor, by, rev, gesture };
    const dataset = writeDataset(live, artifactId, name, 'set', value, writer);
    if (spec.wake && dataset.rev !== revBefore) live.scheduleWake(artifactId, name, origin);
    return dataset;
  });
}

/** Deletes a dataset's value and history. */
export function removeDataset(live: LiveArtifacts, artifactId: string, name: string): void {
  const { store } = live.engine;
  store.transaction(() => deleteData(store, artifactId, name));
  announceRemoval(live, artifactId, name);
}
