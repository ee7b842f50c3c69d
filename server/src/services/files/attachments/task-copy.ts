import { closeSync, futimesSync, unlinkSync } from 'node:fs';
import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { sizeText } from '@norv/shared/format';
import type { Attachment } from '@norv/shared/records/message';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { uniqueName } from '#base/files/free-names.ts';
import { openStored, readStored, type StoredFile } from '#base/files/stored-file.ts';
import { removeInside, statusOf } from '#base/safe-fs/index.ts';
import type { Engine } from '#engine/index.ts';
import { storedExtract } from './extract.ts';
import { FILES_MAX } from './meant-files.ts';
import { stemOf } from './names.ts';
import { aboutFile } from './origins.ts';
import { storedFile } from './read.ts';
import { ATTACHMENTS, writeAttachment } from './write.ts';

/*
 * Copies attachments into the folder of a task. A task's folder may move and its agent may change the files in it,
 * while the originals stay as the person sent them.
 */

type TaskCopyEngine = Pick<Engine, 'store' | 'config' | 'tasks'>;

/**
 * Copies attachments into the folder of a task. Returns the note that tells its agent where the copies are, and which
 * files are missing.
 */
export function copyForAgent(
  engine: TaskCopyEngine & Pick<Engine, 'projects'>,
  taskFolder: string,
  attachments: readonly Attachment[],
): string {
  if (attachments.length === 0) return '';
  const target = targetIn(engine, taskFolder);
  if (!target) return NOT_COPIED;
  let copied = 0;
  const files = attachments.slice(-FILES_MAX).sort((a, b) => Date.parse(a.created) - Date.parse(b.created));
  const lines = files.map((attachment, index) => {
    const { name } = attachment;
    // The newest version keeps the name, because the brief calls it that. A request that is handed over brings them all.
    const isReplaced = files.slice(index + 1).some((file) => file.name === name);
    if (isReplaced) target.names.add(name);
    else target.names.delete(name);
    const copy = copyOne(engine, target, attachment, `Anhang ${name}`);
    if (!copy) return `- ${attachment.name} fehlt, denn die Datei ließ sich nicht kopieren`;
    copied += 1;
    const transcript = attachment.transcript && writeBeside(target, stemOf(copy.name), attachment.transcript);
    const extract = storedExtract(engine, attachment.id);
    const text = extract && writeBeside(target, copy.name, extract.text);
    const more = transcript
      ? ` — Abschrift in ${ATTACHMENTS}/${transcript}`
      : text
        ? ` — Inhalt als Text in ${ATTACHMENTS}/${text}`
        : '';
    const about = [attachment.mime, sizeText(copy.size), aboutFile(engine, attachment)]
      .filter(Boolean)
      .join(', ');
    return `- ${ATTACHMENTS}/${copy.name} (${about})${more}`;
  });
  if (copied === 0) return NOT_COPIED;
  if (attachments.length > FILES_MAX) lines.push(TOO_MANY);
  // A corrected file often has the name of the one before it, whose copy is then called "Angebot-2.xlsx".
  const order = files.length > 1 ? ', die neueste zuletzt' : '';
  const heading = `Der Nutzer hat Dateien mitgeschickt, sie liegen in deinem Arbeitsordner${order}:`;
  return [heading, ...lines].join('\n');
}

/** Copies these attachments into the folder of a task. Returns the path of each copy. */
export function copyToTask(
  engine: TaskCopyEngine,
  taskFolder: string,
  attachments: readonly Attachment[],
): Map<Attachment, string> {
  const copies = new Map<Attachment, string>();
  const target = attachments.length > 0 && targetIn(engine, taskFolder);
  if (!target) return copies;
  for (const attachment of attachments) {
    const copy = copyOne(engine, target, attachment, attachment.name);
    if (copy) copies.set(attachment, join(target.folder, copy.name));
  }
  return copies;
}

const TOO_MANY = `Das sind nur die neuesten ${FILES_MAX} Dateien, die älteren fehlen. Sag das dem Nutzer.`;
const NOT_COPIED =
  'Der Nutzer hat Dateien mitgeschickt, die sich nicht in deinen Arbeitsordner kopieren ließen. Brauchst du sie, bitte ihn, sie noch einmal zu schicken.';

interface Target {
  folder: string;
  /** The deepest folder above the task's folder that no container can replace; null if no container writes there. */
  anchor: string | null;
  /** The names that this call has used so far. */
  names: Set<string>;
}

/**
 * Returns the task's folder for attachments, after removing a link in its place. Null if the link cannot be removed.
 */
function targetIn({ tasks, config }: TaskCopyEngine, taskFolder: string): Target | null {
  const folder = join(taskFolder, ATTACHMENTS);
  const anchor = tasks.mountRoot(null, taskFolder);
  try {
    if (statusOf(folder)?.isSymbolicLink()) {
      if (anchor === null) unlinkSync(folder);
      else removeInside(folder, anchor, config.trashDir());
    }
    return { folder, anchor, names: new Set() };
  } catch (error) {
    console.warn(`[norvd] Verknüpfung ${folder} nicht entfernt`, error);
    return null;
  }
}

function copyOne(
  engine: TaskCopyEngine,
  { folder, anchor, names }: Target,
  { id, name: wanted, created }: Attachment,
  what: string,
): { name: string; size: number } | null {
  const file = storedFile(engine, id);
  const data = file && readStored(file);
  if (!data) return null;
  const name = uniqueName(wanted, (free) => names.has(free) || statusOf(join(folder, free)) !== undefined);
  names.add(name);
  try {
    writeAttachment(anchor, join(folder, name), data, { exclusive: true });
    // Cards that list the file show when the person has sent it.
    setModified({ path: join(folder, name), anchor }, created);
    return { name, size: data.length };
  } catch (error) {
    console.warn(`[norvd] ${what} nicht in den Auftragsordner kopiert`, errorText(error));
    return null;
  }
}

function setModified(file: StoredFile, time: Timestamp): void {
  const fd = openStored(file);
  if (fd === null) return;
  try {
    futimesSync(fd, new Date(time), new Date(time));
  } finally {
    closeSync(fd);
  }
}

/**
 * Writes a memo's transcript or a file's extracted text beside the copy. Returns the file's name, or null if that name
 * is taken.
 */
function writeBeside({ folder, anchor }: Target, copy: string, text: string): string | null {
  const name = `${copy}.txt`;
  try {
    writeAttachment(anchor, join(folder, name), `${text}\n`, { exclusive: true });
    return name;
  } catch {
    return null;
  }
}
