/**
 * Tells for whom a file was made or sent, and where its project has a newer one. Two files of one name are often for
 * different customers, or one is a correction of the other.
 */

import type { Attachment } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { readStored } from '#base/files/stored-file.ts';
import { statusOf } from '#base/safe-fs/index.ts';
import type { Store } from '#db/store/index.ts';
import type { Engine } from '#engine/index.ts';
import { inertLine, shortInertLine } from '#prompts/result-block.ts';
import { chatsBefore, isHandOffCopy } from '#services/approval/handed-over.ts';
import { newerResults } from '#services/tasks/files.ts';
import { SEARCHED_MAX } from './limits.ts';
import { haveSameWords } from './names.ts';
import { storedFile } from './read.ts';

type AboutEngine = Pick<Engine, 'store' | 'config' | 'projects' | 'tasks'>;

/** The most characters of a person's words that agents read beside a file. */
const WORDS_MAX = 150;

/** Describes a file for agents: where it comes from, and where its project has a newer one of that name. */
export function aboutFile(engine: AboutEngine, file: Attachment): string {
  return [originOf(engine.store, file), newerPlace(engine, file)].filter(Boolean).join(', ');
}

/** Names the newer version of a file in its project. Colleagues correct it there, while chats keep the old one. */
function newerPlace(engine: AboutEngine, { id, chatId, name }: Attachment): string {
  const project = engine.store.project(engine.store.chatProject(chatId) ?? '');
  const file = project && storedFile(engine, id);
  const time = file && statusOf(file.path)?.mtime;
  const results = time ? newerResults(engine, project, name, time) : [];
  // "Angebot" and "Angebot Ott" may be for different customers, and no person sees here which one the agent takes.
  const newer = results.find((result) => haveSameWords(result.name, name));
  return newer && file && !readStored(file)?.equals(newer.data)
    ? `im Projekt liegt inzwischen eine neuere Datei: ${newer.path}`
    : '';
}

/** Names the task that has made the file, or the person's words. Empty if unknown. */
export function originOf(store: Store, file: Attachment, wordsMax = WORDS_MAX): string {
  const task = madeIn(store, file);
  if (task) return `aus dem Auftrag „${inertLine(task.title)}“`;
  const message = store.wordsBehind(file.messageId ?? '');
  if (!message) return '';
  const isSent = message.id === file.messageId;
  if (isSent && isHandOffCopy({ store }, message.id)) {
    const original = originalOf(store, file, message.id);
    return original ? originOf(store, original, wordsMax) : '';
  }
  const words = shortInertLine(message.text, wordsMax);
  return words && `${isSent ? 'geschickt mit den Worten' : 'erstellt auf die Worte'} „${words}“`;
}

/** The newest files that people have sent in a chat, and that agents have made there or in tasks given from it. */
export function filesIn(store: Store, chatId: string): Attachment[] {
  return [...store.filesSentBefore(chatId, null, SEARCHED_MAX), ...store.filesMadeFor(chatId, SEARCHED_MAX)];
}

/** The request that led to a file: a task, or a person's words. */
export interface Order {
  /** Files with the same id were asked for together. Each file that people send has its own. */
  id: string;
  /** The time of the request. Empty if unknown. */
  created: Timestamp;
  /** The title and details of the task, or the person's words. */
  text: string;
}

/** Returns the order that led to a file. */
export function orderOf(store: Store, file: Attachment): Order {
  const task = madeIn(store, file);
  if (task) return { id: task.id, created: task.created, text: `${task.title}\n${task.description}` };
  const words = store.wordsBehind(file.messageId ?? '');
  if (!words) return { id: file.chatId, created: '', text: '' };
  const { id, created, text } = words;
  return { id: id === file.messageId ? file.id : id, created, text };
}

/**
 * Returns the name of the customer for whom an order wants the file, in single words: "Ott" in "Jetzt noch ein Angebot für
 * Frau Ott". Empty if the order names nobody in this way, or a colleague who is to go on with the file.
 */
export function customerIn(store: Store, order: string, fileName: string): string[] {
  const people = [...store.agents(), ...store.users()].flatMap(({ name }) => name?.split(' ') ?? []);
  for (const [, what = '', name = ''] of order.replace(ACADEMIC_TITLE, '').matchAll(FOR_WHOM)) {
    const isFile = A_NEW_ONE.test(what) || fileName.toLowerCase().includes(what.toLowerCase());
    const words = name.split(' ').filter((word) => !NO_NAME.test(word) && !people.includes(word));
    // People also say "für Otts".
    if (isFile) return words.map((word) => word.replace(/s$/, ''));
  }
  return [];
}

const ACADEMIC_TITLE = /\b(?:Dr|Prof)\. /g;
/** The pattern begins only at the start of a word, which keeps the search linear in pasted texts without spaces. */
const FOR_WHOM = /(?<!\p{L})(\p{L}+) für (?:d(?:en|ie|as) )?(\p{Lu}[\p{L}-]*(?: \p{Lu}[\p{L}-]*)*)/gu;
const A_NEW_ONE = /^eine?[ns]?$/;
/** Words beside a name, days, and where files are kept: "das Angebot für Montag" is for the same customer. */
const NO_NAME =
  /^(?:Herrn?|Frau|Familie|Firma|Kunden|Kundin|GmbH|AG|KG|Ablage|Akten?|Buchhaltung|Steuer|Unterlagen|(?:Mon|Diens|Donners|Frei|Sams|Sonn)tag|Mittwoch)$/;

/** The task in which an agent has made the file. */
export function madeIn(store: Store, { messageId }: Attachment): Task | null {
  const message = store.message(messageId ?? '');
  return message?.author === 'agent' && message.taskId ? store.task(message.taskId) : null;
}

/** The file of which one in a request that was handed over is a copy. Undefined if several could be it. */
function originalOf(
  store: Store,
  { name, size, created }: Attachment,
  copyId: string,
): Attachment | undefined {
  const files = chatsBefore({ store }, copyId).flatMap((chatId) => filesIn(store, chatId));
  const alike = files.filter(
    (file) =>
      file.name === name &&
      file.size === size &&
      file.created <= created &&
      !isHandOffCopy({ store }, file.messageId ?? ''),
  );
  return alike.every(({ id }) => id === alike[0]?.id) ? alike[0] : undefined;
}
