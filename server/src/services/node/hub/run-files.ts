/**
 * Remembers which runs still have files on a node, fetches these when the node is back, and tells people where a file
 * lies that both sides have changed.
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
import type { NodeConnection } from './connection.ts';
import { type Copy, syncFromNode } from './sync/index.ts';

/** Followed by the device id, a colon and the run's id. The value is the list of its folders. */
const LEFT = 'node:run:';
/** Followed by a chat's id. The value is the list of notes that its agent has to read. */
const NOTES = 'node:notes:';
const NOTES_MAX = 10;
const NAMED_MAX = 20;

type ConflictEngine = Pick<Engine, 'emitMessage' | 'projects' | 'push' | 'store' | 'tasks'>;

export function runBegins(store: Store, deviceId: string, runId: string, folders: readonly string[]): void {
  store.writeSetting(`${LEFT}${deviceId}:${runId}`, JSON.stringify(folders));
}

export function runReturned(store: Store, deviceId: string, runId: string): void {
  store.deleteSetting(`${LEFT}${deviceId}:${runId}`);
}

/** Fetches what runs have written before the node was lost. What fails is tried again when it connects next. */
export async function fetchLeftFiles(engine: ConflictEngine, node: NodeConnection): Promise<void> {
  const { store } = engine;
  const { deviceId } = node;
  const runs = leftRuns(store, deviceId);
  node.isFetching = true;
  for (const { runId, folders } of runs) {
    // The run brings its files back itself.
    if (node.hasRun(runId)) continue;
    try {
      for (const folder of folders) {
        const onConflict = (copies: readonly Copy[]) =>
          tellOfConflict(engine, deviceId, { runId, isEarlier: false, folder, copies });
        await syncFromNode(node, folder, { notice: (line) => console.warn(line), onConflict });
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
export function tellOfConflict(engine: ConflictEngine, deviceId: string, conflict: Conflict): void {
  const { store } = engine;
  const { runId, isEarlier, folder, copies } = conflict;
  const earlier = isEarlier
    ? leftRuns(store, deviceId).findLast((run) => run.runId !== runId && run.folders.includes(folder))
    : null;
  const place = store.runPlace(earlier?.runId ?? runId ?? '');
  if (!place?.chatId || store.chatDeleted(place.chatId)) return;
  const { chatId, taskId } = place;
  const text = conflictText(engine.projects.deviceName(deviceId), copies);
  skipDuringOutage(() => {
    store.transaction(() => {
      if (taskId) engine.tasks.noteForNextRun(taskId, inertLine(text));
      noteForAgent(store, chatId, text);
      tellPeople(engine, chatId, text, { taskId });
    });
  });
}

/** Whether runs may have written something on the machine that has not come back yet. */
export function hasLeftFiles(store: Store, deviceId: string): boolean {
  return leftRuns(store, deviceId).length > 0;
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
  const named = copies
    .slice(0, NAMED_MAX)
    .map(({ copy }) => `„${copy.replace(/^(?:chat|tasks\/[^/]+)\//, '')}“`)
    .join(', ');
  const rest = copies.length > NAMED_MAX ? ` und ${copies.length - NAMED_MAX} weitere` : '';
  const [subject, others] =
    copies.length === 1
      ? ['Eine Datei wurde', 'Es gilt die Fassung von hier, die andere liegt']
      : [`${copies.length} Dateien wurden`, 'Es gelten die Fassungen von hier, die anderen liegen'];
  return `${subject} auf ${machine} und hier geändert. ${others} daneben: ${named}${rest}.`;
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
