/** The tool with which an agent shows files of its folders in the chat. */

import { sizeText } from '@norv/shared/format';
import { textOf } from '@norv/shared/json';
import { ATTACHMENT_MAX } from '@norv/shared/limits';
import { counted } from '@norv/shared/text';
import { schema, text } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { asText } from '#services/text.ts';
import type { MediaBatch } from './place.ts';
import { postBatch } from './post.ts';
import { readShownFile, type Unreadable } from './read.ts';
import { OUTSIDE, type PathBases, resolveMediaPath } from './resolve.ts';
import {
  type MediaEngine,
  type MediaLocation,
  mimeFromName,
  type NamedFile,
  SHOW_MAX_FILES,
} from './types.ts';

const SHOW_TOOL = 'show';

const EVERY_KIND =
  'Zeigt dem Nutzer Dateien jedes Typs direkt im Chat als Karte mit Vorschau — Bilder, Audio, Video, PDF, Word, Excel, CSV, Markdown, Code, ZIP.';

const IN_TASKS = [
  EVERY_KIND,
  'Nutze es für Dateien außerhalb von outputs/ (z. B. aus dem Projektordner oder früheren Aufträgen), die der Nutzer sehen soll — statt nur einen Pfad zu nennen.',
  'Was in outputs/ liegt, erscheint nach dem Lauf automatisch; Medien aus App-Werkzeugen (z. B. einem Bildgenerator) ebenso.',
].join(' ');

/** Files are collected at the end of a run only in tasks. */
const IN_CHATS = [
  EVERY_KIND,
  'Nutze es für jede Datei, die der Nutzer sehen soll — statt nur einen Pfad zu nennen.',
  'Medien aus App-Werkzeugen (z. B. einem Bildgenerator) erscheinen von selbst.',
].join(' ');

/**
 * Joins two roles in one object: where the cards appear and for whom, and from which folders paths
 * are read. `readEntry` hands it on whole for both.
 */
export interface ShowLocation extends MediaLocation, PathBases {
  /** Replaces the agent's work folder as the allowed root. An external task gets only its run folder. */
  workRoot?: string;
}

/**
 * `newBatch` is a function because every call of the tool needs its own empty batch; a shared one
 * would carry files over into the next call.
 */
export function showTool(
  engine: MediaEngine,
  location: ShowLocation,
  newBatch: () => MediaBatch,
): McpToolDef {
  // The description follows `folder`, as `notFound` does, so that the hint in a refusal matches
  // the path format that the agent was told.
  const files = {
    type: 'array',
    items: { type: 'string' },
    maxItems: SHOW_MAX_FILES,
    description: location.folder
      ? 'Pfade relativ zu deinem Arbeitsordner (oder absolut darin), z. B. „bilder/kokosnuss.png“.'
      : 'Dateien aus einem deiner Aufträge als „<task_id>/<path>“, z. B. „tsk_123/bild.png“, oder ein absoluter Pfad aus deinem Arbeitsordner.',
  };
  return {
    name: SHOW_TOOL,
    description: location.taskId ? IN_TASKS : IN_CHATS,
    inputSchema: schema({ files, text: text('Optional: ein kurzer Satz dazu (Bildunterschrift).') }, [
      'files',
    ]),
    handler: async (args) => show(engine, location, newBatch(), args),
  };
}

/** Shows the files. There is no `await` in here, so that two parallel calls cannot both pass the duplicate check. */
function show(
  engine: MediaEngine,
  location: ShowLocation,
  batch: MediaBatch,
  args: Record<string, unknown>,
): string {
  // Accepts a single string besides the list of the schema: `'a.png'` becomes `['a.png']`. Empty
  // entries are dropped before the count.
  const entries = [args.files].flat().map(asText).filter(Boolean);
  if (entries.length === 0) return 'Keine Datei angegeben.';
  // Checked again here, before any file is read, so the limit does not depend on the caller
  // keeping to `maxItems`.
  if (entries.length > SHOW_MAX_FILES) return `Höchstens ${SHOW_MAX_FILES} Dateien auf einmal.`;

  const errors: string[] = [];
  for (const entry of entries) {
    // A refused entry does not stop the others. With one bad name out of three, two files are
    // still shown and the third is named in the answer.
    const file = readEntry(engine, location, entry);
    if ('refusal' in file) errors.push(`„${entry}“ ${file.refusal}`);
    else batch.add({ name: file.name, data: file.data, mime: mimeFromName(file.name) });
  }
  // If every entry was refused, nothing is posted, and the caption is not posted either.
  if (errors.length === entries.length) return `Nichts gezeigt: ${errors.join('; ')}.`;

  const caption = textOf(args.text);
  const { attachments, seen, dropped } = postBatch(engine, location, batch, caption);
  // Files that could not be stored join the errors only after the check above, so they are named
  // in the last sentence of the answer.
  errors.push(...dropped.map(({ name }) => `„${name}“ ließ sich nicht ablegen`));
  const names = attachments.map(({ name }) => name).join(', ');
  // Sentences that do not apply are false or empty and are filtered out. Without attachments
  // `names` is empty, so the agent is not told that something is visible.
  return [
    names && `Der Nutzer sieht jetzt im Chat: ${names}. Beschreib sie nicht noch einmal ausführlich.`,
    seen.length > 0 &&
      `${counted(seen.length, 'Datei', 'Dateien')} hatte der Nutzer schon gesehen — nicht erneut gezeigt.`,
    errors.length > 0 && `Nicht gezeigt: ${errors.join('; ')}.`,
  ]
    .filter(Boolean)
    .join(' ');
}

/** Reads the file that an agent names, or says why it may not have it. */
export function readEntry(
  engine: MediaEngine,
  location: ShowLocation,
  entry: string,
): NamedFile | { refusal: string } {
  const { agentId, chatId, taskId, workRoot } = location;
  // `workRoot` wins where it is set. Otherwise the root is the work folder that belongs to this
  // agent, chat and task.
  const root = workRoot ?? engine.config.keyWorkDir(engine.workKey(agentId, chatId, taskId));
  const path = resolveMediaPath(entry, root, location);
  if (path === null) return { refusal: notFound(location) };
  if (path === OUTSIDE) {
    return { refusal: 'ist eine Verknüpfung nach außerhalb deiner Ordner — so etwas zeigt Norvd nicht' };
  }
  // Resolving only finds a path. The file may change afterwards, so `readShownFile` opens it and
  // checks place, size and content again on the open file.
  const file = readShownFile(engine, location, path);
  return 'problem' in file ? { refusal: problemText(file, location) } : file;
}

/**
 * The texts continue a sentence that callers begin with the quoted entry. There is no default
 * case, so the type checker can report a new problem that still has no text.
 */
function problemText(file: Unreadable, location: ShowLocation): string {
  switch (file.problem) {
    case 'foreign':
      // The same words as for a missing file, so the agent cannot tell that another person's file
      // exists there.
      return notFound(location);
    case 'no-anchor':
      return 'liegt nicht in einem Ordner, den du teilen darfst';
    case 'gone':
      return 'ist nicht mehr da oder eine Verknüpfung liegt im Weg';
    case 'empty':
      return 'ist leer';
    case 'too-large':
      return `ist zu groß (${sizeText(file.size)}, max. ${sizeText(ATTACHMENT_MAX)})`;
  }
}

function notFound({ folder }: ShowLocation): string {
  return `nicht gefunden (${folder ? 'Pfad relativ zum Arbeitsordner' : 'Format <task_id>/<path>'})`;
}
