/**
 * Remembers which runs still have files on a node, fetches these when the node is back, and tells people where a file
 * lies that both sides have changed, or that is too large to travel.
 *
 * A run's entry is stored before it starts, and goes once all its folders were synced back. So neither a closed lid nor
 * a restart of the daemon loses a file.
 */

import { errorText } from '@norv/shared/errors';
import { isRecord, listOf, parseJson, textOf, textsOf } from '@norv/shared/json';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { skipDuringOutage } from '#db/outage.ts';
import type { Store } from '#db/store/index.ts';
import type { Engine } from '#engine/index.ts';
import { inertLine } from '#prompts/result-block.ts';
import { tellPeople } from '#services/announce.ts';
import { TRANSFER_MAX_BYTES } from '../folders/index.ts';
import type { NodeConnection, RunFiles } from './connection.ts';
import { type Copy, syncFromNode } from './sync/index.ts';

/** Followed by the device id, a colon and the run's id. The value is the list of its folders. */
const LEFT = 'node:run:';
/** Followed by a chat's id. The value is the list of notes that its agent has to read. */
const NOTES = 'node:notes:';
const NOTES_MAX = 10;
/** Followed by the device id. The value is the list of the large files that people were told of, newest first. */
const LARGE = 'node:large:';
const LARGE_MAX = 1000;
const LARGE_MB = TRANSFER_MAX_BYTES / 1024 ** 2;
const NAMED_MAX = 20;
const GB = 1024 ** 3;
/** People are told why a run does not begin yet if more than this is copied first. */
const LONG_COPY_BYTES = GB / 2;
const CHECK_FIRST =
  'Das betrifft deine letzte Antwort: Sieh nach, ob die Dateien schon stimmen, bevor du sie benutzt oder verschickst.';

type ConflictEngine = Pick<Engine, 'emitMessage' | 'projects' | 'push' | 'store' | 'tasks'>;

/** The functions with which the connection to a machine stores and reports the files that runs leave there. */
export function runFilesOn(engine: ConflictEngine, deviceId: string): RunFiles {
  const { store } = engine;
  return {
    begins: (runId, folders) => skipDuringOutage(() => runBegins(store, deviceId, runId, folders)),
    returned: (runId) => skipDuringOutage(() => runReturned(store, deviceId, runId)),
    areLeft: (folder) => hasLeftFiles(store, deviceId, folder),
    inConflict: (conflict) => tellOfConflict(engine, deviceId, conflict),
    tooLarge: (files) => tellOfLargeFiles(engine, deviceId, files),
    sending: (runId, bytes) => tellOfLongCopy(engine, deviceId, runId, bytes),
  };
}

export function runBegins(store: Store, deviceId: string, runId: string, folders: readonly string[]): void {
  store.writeSetting(`${LEFT}${deviceId}:${runId}`, JSON.stringify(folders));
}

/** Call when all files of a run that has ended are here. */
export function runReturned(store: Store, deviceId: string, runId: string): void {
  store.deleteSetting(`${LEFT}${deviceId}:${runId}`);
}

/** Fetches what runs have written before the node was lost. What fails is tried again when it connects next. */
export async function fetchLeftFiles({ store }: Pick<Engine, 'store'>, node: NodeConnection): Promise<void> {
  const { deviceId } = node;
  const runs = leftRuns(store, deviceId);
  node.isFetching = true;
  for (const { runId, folders } of runs) {
    // The run brings its files back itself.
    if (node.hasRun(runId)) continue;
    try {
      for (const folder of folders) {
        const notice = (line: string) => console.warn(line);
        await syncFromNode(node, folder, { notice, ...node.reports({ folder, isEarlier: false }, runId) });
      }
      skipDuringOutage(() => runReturned(store, deviceId, runId));
    } catch (error) {
      if (node.closed) return;
      console.warn(`[norvd] Dateien von ${node.hello.name} nicht geholt: ${errorText(error)}`);
    }
  }
  node.isFetching = false;
}

/** Files of one folder that were changed on the node and on the hub. */
export interface Conflict {
  /** The run that has changed them on the node. For what was found before its start, that was rather an earlier one. */
  runId: string | undefined;
  isEarlier: boolean;
  folder: string;
  copies: readonly Copy[];
}

/**
 * Posts a line about such files in the chat whose run has changed them on the node. The chat's agent reads it with its
 * next prompt.
 */
function tellOfConflict(engine: ConflictEngine, deviceId: string, conflict: Conflict): void {
  const { store } = engine;
  const { runId, isEarlier, folder, copies } = conflict;
  const earlier = isEarlier
    ? leftRuns(store, deviceId).findLast((run) => run.runId !== runId && run.folders.includes(folder))
    : null;
  const place = store.runPlace(earlier?.runId ?? runId ?? '');
  if (!place?.chatId || store.chatDeleted(place.chatId)) return;
  const { chatId, taskId } = place;
  const text = conflictText(engine.projects.deviceName(deviceId), copies);
  skipDuringOutage(() => store.transaction(() => tellChat(engine, { chatId, taskId }, text)));
}

/** Files of one folder that are too large to travel to the other side. */
export interface LargeFiles {
  runId: string | undefined;
  folder: string;
  names: readonly string[];
  /** The side that has them. */
  side: 'hub' | 'node';
}

/** Posts a line about such files in the chat of the run that has met them, once for each file. */
function tellOfLargeFiles(engine: ConflictEngine, deviceId: string, files: LargeFiles): void {
  const { store } = engine;
  const { runId, folder, side } = files;
  const { chatId, taskId } = store.runPlace(runId ?? '') ?? {};
  if (!chatId || store.chatDeleted(chatId)) return;
  const told = textsOf(parseJson(store.readSetting(LARGE + deviceId)?.value));
  const pathOf = (name: string) => `${folder}/${name}`;
  const names = files.names.filter((name) => !told.includes(pathOf(name)));
  if (names.length === 0) return;
  const machine = engine.projects.deviceName(deviceId);
  const text =
    side === 'node'
      ? `Über ${LARGE_MB} MB groß und deshalb nicht von ${machine} hierher kopiert: ${listed(names)}. Dort liegt es in Norvds Ordner „mirror“.`
      : `Über ${LARGE_MB} MB groß und deshalb nicht auf ${machine} kopiert: ${listed(names)}. Agenten kommen dort nicht daran.`;
  skipDuringOutage(() =>
    store.transaction(() => {
      const known = [...names.map(pathOf), ...told].slice(0, LARGE_MAX);
      store.writeSetting(LARGE + deviceId, JSON.stringify(known));
      tellChat(engine, { chatId, taskId }, text);
    }),
  );
}

/** Posts a line in the run's chat that says why its agent does not begin yet. */
function tellOfLongCopy(
  engine: ConflictEngine,
  deviceId: string,
  runId: string | undefined,
  bytes: number,
): void {
  const { chatId, taskId } = engine.store.runPlace(runId ?? '') ?? {};
  if (!chatId || bytes < LONG_COPY_BYTES) return;
  const size = `${(bytes / GB).toFixed(1).replace('.', ',')} GB`;
  const text = `Zuerst werden ${size} auf ${engine.projects.deviceName(deviceId)} kopiert. Je nach Verbindung dauert das lange. Willst du nicht warten, halte den Agenten an und wähle in seinem Profil den Arbeitsort „Server“.`;
  skipDuringOutage(() => tellPeople(engine, chatId, text, { taskId, isAnswer: true }));
}

/** Tells the chat's people now, and its agent with the next prompt. Call it in a transaction. */
function tellChat(
  engine: ConflictEngine,
  { chatId, taskId }: { chatId: string; taskId: string | null | undefined },
  text: string,
): void {
  if (taskId) engine.tasks.noteForNextRun(taskId, inertLine(text));
  noteForAgent(engine.store, chatId, text);
  tellPeople(engine, chatId, text, { taskId });
}

/**
 * Call when an answer is complete, but its machine was lost. The agent may have said that something is written whose
 * files have not arrived here, and the next answer may come from the server, with their older versions.
 */
export function tellOfMissingFiles(
  engine: ConflictEngine,
  { deviceId, runId, chatId }: { deviceId: string; runId: string; chatId: string },
): void {
  const { store } = engine;
  if (store.readSetting(`${LEFT}${deviceId}:${runId}`) === null) return;
  const machine = engine.projects.deviceName(deviceId);
  const text = `Die Verbindung zu ${machine} brach ab, bevor alle Dateien hier waren. Was der Agent dort zuletzt geschrieben hat, fehlt hier vielleicht, bis ${machine} wieder verbunden ist.`;
  store.transaction(() => {
    noteForAgent(store, chatId, `${text} ${CHECK_FIRST}`);
    tellPeople(engine, chatId, text);
  });
}

/** Whether runs may have changed something on the machine, or in one of its folders, that has not come back yet. */
export function hasLeftFiles(store: Store, deviceId: string, folder?: string): boolean {
  return leftRuns(store, deviceId).some(({ folders }) => folder === undefined || folders.includes(folder));
}

/** Whether runs of the task may have written files on a machine that have not come back yet. */
export function awaitsFiles(store: Store, taskId: string): boolean {
  const runIds = store.heartbeatKeys(LEFT).map((key) => key.slice(key.lastIndexOf(':') + 1));
  return runIds.some((runId) => store.runPlace(runId)?.taskId === taskId);
}

/** Tells the chats whose runs have left files on a machine that was revoked. These never arrive. */
export function tellOfLostFiles(engine: ConflictEngine, deviceId: string): void {
  const { store } = engine;
  const told = new Set<string>();
  for (const { runId } of leftRuns(store, deviceId)) {
    const { chatId, taskId } = store.runPlace(runId) ?? {};
    runReturned(store, deviceId, runId);
    if (!chatId || told.has(chatId) || store.chatDeleted(chatId)) continue;
    told.add(chatId);
    const text = `${engine.projects.deviceName(deviceId)} gehört nicht mehr dazu. Was der Agent dort zuletzt geschrieben hat, fehlt hier vielleicht. Es liegt dann noch auf diesem Rechner, in Norvds Ordner „mirror“. Wird er neu gekoppelt, kommt es zurück, sobald der Agent dort wieder arbeitet.`;
    tellPeople(engine, chatId, text, { taskId });
  }
}

/** A machine was paired again. What its runs have left there belongs to its new device id. */
export function moveLeftRuns(store: Store, formerId: string, deviceId: string): void {
  for (const { runId, folders } of leftRuns(store, formerId)) {
    runBegins(store, deviceId, runId, folders);
    runReturned(store, formerId, runId);
  }
}

/**
 * The notes that were written since an agent's last turn in the chat. With `leavesForAnswer`, those for answers stay
 * unread.
 */
export function unreadNotes(
  store: Store,
  chatId: string,
  since: Timestamp | null,
  { leavesForAnswer = false } = {},
): string[] {
  const notes = readNotes(store, chatId);
  const unread = notes.filter(({ time }) => since === null || time > since);
  const isLeft = (note: Note) => leavesForAnswer && note.isForAnswer && unread.includes(note);
  if (unread.some(isLeft)) {
    // A turn reads the notes since the last turn. The notes that are left get a new time, so that the next turn finds
    // them.
    const time = new Date().toISOString();
    const kept = notes.map((note) => (isLeft(note) ? { ...note, time } : note));
    skipDuringOutage(() => store.writeSetting(NOTES + chatId, JSON.stringify(kept)));
  }
  return unread.filter((note) => !isLeft(note)).map(({ text }) => inertLine(text));
}

function conflictText(machine: string, copies: readonly Copy[]): string {
  const [subject, others] =
    copies.length === 1
      ? ['Eine Datei wurde', 'Es gilt die Fassung von hier, die andere liegt']
      : [`${copies.length} Dateien wurden`, 'Es gelten die Fassungen von hier, die anderen liegen'];
  return `${subject} auf ${machine} und hier geändert. ${others} daneben: ${listed(copies.map(({ copy }) => copy))}.`;
}

/** The names of files in a run's folders, as people know them. */
function listed(names: readonly string[]): string {
  const named = names
    .slice(0, NAMED_MAX)
    .map((name) => `„${name.replace(/^(?:chat|tasks\/[^/]+)\//, '')}“`)
    .join(', ');
  return names.length > NAMED_MAX ? `${named} und ${names.length - NAMED_MAX} weitere` : named;
}

/** The runs that have files on the node, oldest first. */
function leftRuns(store: Store, deviceId: string): { runId: string; folders: string[] }[] {
  const prefix = `${LEFT}${deviceId}:`;
  return store
    .heartbeatKeys(prefix)
    .map((key) => ({ runId: key.slice(prefix.length), entry: store.readSetting(key) }))
    .sort((a, b) => (a.entry?.time ?? '').localeCompare(b.entry?.time ?? ''))
    .map(({ runId, entry }) => ({ runId, folders: textsOf(parseJson(entry?.value)) }));
}

interface Note {
  time: Timestamp;
  text: string;
  isForAnswer: boolean;
}

/**
 * Leaves a note that the chat's agent reads with its next prompt; with `isForAnswer`, only when it answers a person.
 */
export function noteForAgent(store: Store, chatId: string, text: string, { isForAnswer = false } = {}): void {
  const notes = [...readNotes(store, chatId), { time: new Date().toISOString(), text, isForAnswer }];
  store.writeSetting(NOTES + chatId, JSON.stringify(notes.slice(-NOTES_MAX)));
}

function readNotes(store: Store, chatId: string): Note[] {
  return listOf(parseJson(store.readSetting(NOTES + chatId)?.value))
    .filter(isRecord)
    .map(({ time, text, isForAnswer }) => ({
      time: textOf(time),
      text: textOf(text),
      isForAnswer: isForAnswer === true,
    }));
}
