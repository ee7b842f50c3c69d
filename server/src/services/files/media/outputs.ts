/** Posts the changed files of a run's output folder, and keeps the snapshot from before the run until they are posted. */

import { basename, dirname, extname, join, relative, sep } from 'node:path';
import { sizeText } from '@norv/shared/format';
import { isRecord, parseJson } from '@norv/shared/json';
import { ATTACHMENT_MAX } from '@norv/shared/limits';
import type { Attachment, Message } from '@norv/shared/records/message';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { goesOnByItself } from '@norv/shared/tasks';
import { truncate } from '@norv/shared/text';
import { Slices } from '#base/async/slices.ts';
import { readDirSafely, readInside, statInside } from '#base/safe-fs/index.ts';
import { retryUntilStored, skipDuringOutage } from '#db/outage.ts';
import { awaitsFiles } from '#services/node/hub/run-files.ts';
import { type ZipEntry, zipFilesAsync } from '#services/office/ooxml/zip.ts';
import { haveSameWords } from '../attachments/names.ts';
import { ATTACHMENTS } from '../attachments/write.ts';
import {
  changedOutputs,
  OUTPUTS_DIR,
  type OutputsChange,
  type OutputsSnapshot,
  snapshotOutputs,
} from './outputs-scan.ts';
import { isChatAlive, type MediaBatch } from './place.ts';
import { type MediaEngine, type MediaLocation, mimeFromName } from './types.ts';

/**
 * The largest total size of files for the archive. Packing needs all of them in memory, so larger amounts are not
 * read.
 */
const ARCHIVE_INPUT_MAX = 100 * 1024 * 1024;
const NOTE_MAX = 2000;

export interface OutputsJob {
  location: MediaLocation;
  /** The run's last message, if it has one. */
  messageId: string | null;
  dir: string;
  anchor: string;
  change: OutputsChange;
}

type ArchiveOutcome = 'attached' | 'too-large' | 'none';

interface Notes {
  text: string;
  /**
   * Whether the notes name files that are missing in the chat. These notes must be posted even if the run's message
   * has no room for them.
   */
  namesMissingFiles: boolean;
}

const SNAPSHOT_PREFIX = 'task:outputs-before:';
const snapshotKey = (taskId: string): string => SNAPSHOT_PREFIX + taskId;

/** Returns the snapshot for a run. A stored one is reused, because its run ended without posting its files. */
export async function outputsBefore(
  { store }: MediaEngine,
  taskId: string,
  dir: string,
  anchor: string,
): Promise<OutputsSnapshot> {
  const stored = parseJson(store.readSetting(snapshotKey(taskId))?.value);
  if (isRecord(stored)) return new Map(Object.entries(stored).map(([path, value]) => [path, String(value)]));
  const snapshot = await snapshotOutputs(dir, anchor);
  skipDuringOutage(() => storeSnapshot(store, taskId, snapshot));
  return snapshot;
}

function storeSnapshot(store: MediaEngine['store'], taskId: string, snapshot: OutputsSnapshot): void {
  store.writeSetting(snapshotKey(taskId), JSON.stringify(Object.fromEntries(snapshot)));
}

/** The tasks with a stored snapshot whose files are all here, and no running or queued run that would post them. */
export function tasksWithUnpostedOutputs({ store, tasks }: MediaEngine): string[] {
  const taskIds = store.heartbeatKeys(SNAPSHOT_PREFIX).map((key) => key.slice(SNAPSHOT_PREFIX.length));
  return taskIds.filter((taskId) => !tasks.busy(taskId) && !awaitsFiles(store, taskId));
}

/** Finds the change since a task's stored snapshot. Drops the snapshot and returns null if nothing can be shown. */
export async function unpostedOutputs(engine: MediaEngine, taskId: string): Promise<OutputsJob | null> {
  const { store, tasks } = engine;
  const { agentId, chatId } = store.task(taskId) ?? {};
  const dir = agentId && join(tasks.folder(agentId, taskId), OUTPUTS_DIR);
  const anchor = dir && tasks.mountRoot(agentId, dir);
  if (!anchor || !chatId) {
    store.deleteSetting(snapshotKey(taskId));
    return null;
  }
  const change = await changedOutputs(dir, anchor, await outputsBefore(engine, taskId, dir, anchor));
  return { location: { agentId, chatId, taskId }, messageId: null, dir, anchor, change };
}

export async function postOutputs(
  engine: MediaEngine,
  batch: MediaBatch,
  job: OutputsJob,
): Promise<Attachment[]> {
  const { store } = engine;
  const { chatId, taskId } = job.location;
  // The files of a task that was cut off and goes on by itself may be half finished. Its next run posts them.
  const task = taskId ? store.task(taskId) : null;
  if (task && goesOnByItself(task)) return [];
  // Files that are still on a closed laptop are posted once they have arrived.
  const next = taskId && awaitsFiles(store, taskId) ? await snapshotOutputs(job.dir, job.anchor) : null;
  const isCorrected = correctedSince(job, task?.created ?? '');
  const change = { ...job.change, files: job.change.files.filter((path) => !isCorrected(path)) };
  const notes = isChatAlive(engine, chatId) ? await placeChange(batch, { ...job, change }) : null;
  let attachments: Attachment[] = [];
  try {
    attachments = await retryUntilStored(() =>
      store.transaction(() => {
        if (taskId && next) storeSnapshot(store, taskId, next);
        else if (taskId) store.deleteSetting(snapshotKey(taskId));
        // The chat may have been deleted while the files were written.
        return notes && isChatAlive(engine, chatId) ? storeMessages(engine, batch, job, notes) : [];
      }),
    );
    return attachments;
  } finally {
    if (attachments.length === 0) batch.discard();
  }
}

/**
 * Returns a test for files of which a person has given the task a corrected version since the agent wrote them. Below
 * the correction, the old version would count as the newest. A file older than its task was copied with its time.
 */
function correctedSince({ dir, anchor }: OutputsJob, taskCreated: Timestamp): (path: string) => boolean {
  const folder = relative(anchor, join(dirname(dir), ATTACHMENTS)).split(sep);
  const sent = (readDirSafely(anchor, folder) ?? []).filter((entry) => entry.kind === 'file');
  return (path) => {
    const written = statInside(path, dir, anchor)?.mtimeMs ?? 0;
    const newer = sent.filter(({ name, mtimeMs }) => mtimeMs > written && extname(name) === extname(path));
    return written > Date.parse(taskCreated) && newer.some(({ name }) => haveSameWords(name, basename(path)));
  };
}

/** Writes the single files one after another, and then the archive. */
async function placeChange(batch: MediaBatch, job: OutputsJob): Promise<Notes> {
  const { dir, anchor, change } = job;
  const slices = new Slices();
  for (const path of change.files) {
    const data = readInside(path, dir, anchor, ATTACHMENT_MAX);
    await slices.pause();
    if (data) batch.add({ name: basename(path), mime: mimeFromName(path), data });
    await slices.pause();
  }
  const archive = await placeArchive(batch, job, slices);

  const tooLarge = change.tooLarge.map((path) => relative(dir, path)).join(', ');
  const notFiled = batch.dropped.map(({ name }) => name).join(', ');
  const notes = [
    archive === 'attached' && `+${change.rest.length} weitere als ZIP`,
    archive === 'too-large' && `+${change.rest.length} weitere, zu groß für den Chat — im Bereich Dateien`,
    tooLarge && `zu groß für den Chat (max. ${sizeText(ATTACHMENT_MAX)}): ${truncate(tooLarge, NOTE_MAX)}`,
    notFiled && `ließ sich nicht ablegen: ${truncate(notFiled, NOTE_MAX)}`,
  ];
  return {
    text: notes.filter(Boolean).join(' · '),
    namesMissingFiles: archive === 'too-large' || tooLarge !== '' || notFiled !== '',
  };
}

async function placeArchive(
  batch: MediaBatch,
  { dir, anchor, change }: OutputsJob,
  slices: Slices,
): Promise<ArchiveOutcome> {
  let expectedBytes = 0;
  for (const path of change.rest) {
    expectedBytes += statInside(path, dir, anchor)?.size ?? 0;
    if (expectedBytes > ARCHIVE_INPUT_MAX) return 'too-large';
    await slices.pause();
  }

  const entries: ZipEntry[] = [];
  let readBytes = 0;
  for (const path of change.rest) {
    const data = readInside(path, dir, anchor, ATTACHMENT_MAX);
    // Replace backslashes: unpacked on Windows, a name such as `..\..\x` would lead out of the target folder.
    if (data?.length) entries.push({ name: relative(dir, path).replaceAll('\\', '-'), data });
    // Count the bytes that were really read, because a process of the run may still be writing.
    readBytes += data?.length ?? 0;
    if (readBytes > ARCHIVE_INPUT_MAX) return 'too-large';
    await slices.pause();
  }
  if (entries.length === 0) return 'none';

  const data = await zipFilesAsync(entries);
  if (data.length > ATTACHMENT_MAX) return 'too-large';
  const name = `outputs-${entries.length}-weitere.zip`;
  return batch.attach({ name, mime: 'application/zip', data }) ? 'attached' : 'none';
}

/**
 * Stores notes and records. Call inside a transaction. Create a new message only here, because messages cannot be
 * deleted again.
 */
function storeMessages(
  engine: MediaEngine,
  batch: MediaBatch,
  { location, messageId, change }: OutputsJob,
  notes: Notes,
): Attachment[] {
  if (batch.isEmpty && !notes.text) return [];
  const { store } = engine;
  const { agentId, chatId, taskId } = location;
  const addMessage = (): Message => {
    const message = store.addMessage({ chatId, author: 'agent', agentId, taskId, text: notes.text });
    store.afterCommit(() => engine.emitMessage(store.message(message.id) ?? message, true));
    return message;
  };

  const existing = messageId ? store.message(messageId) : null;
  const attachments = batch.bind((existing ?? addMessage()).id);
  if (existing) {
    const takesNotes = !existing.text && !existing.card;
    if (takesNotes) store.updateMessage(existing.id, { text: notes.text });
    if (takesNotes || attachments.length > 0)
      store.afterCommit(() => emitUpdate(engine, existing.id, attachments));
    if (!takesNotes && notes.namesMissingFiles) addMessage();
  }
  store.audit(agentId, 'outputs.shown', taskId ?? chatId, {
    count: attachments.length,
    rest: change.rest.length,
    tooLarge: change.tooLarge.length,
  });
  return attachments;
}

function emitUpdate(engine: MediaEngine, messageId: string, attachments: Attachment[]): void {
  const message = engine.store.message(messageId);
  if (!message) return;
  engine.emit({ type: 'message.updated', message });
  engine.push?.files(message, attachments);
}
