/**
 * Finds out whether a file that an agent is about to send has a newer version. Agents often have an older one at hand,
 * because a colleague or a person has corrected the file in another chat. The card then names the newer one.
 *
 * People rename what they correct, and files for different customers often share a name. What tells them apart is what
 * each was made for (`orderOf`). A newer file counts as a version of this one
 * - if its name may be that of a version (`versionTest`),
 * - if it is from a place that knows this one: the same chat, project or task, or a chat that has had this very file.
 *   Files that went to the recipient, or have a number or a name of their own, may be from any chat, because people
 *   ask for a correction where they are,
 * - if it was asked for when this one or its draft was there already (`isAskedLater`),
 * - and if nothing tells that it is for somebody else (`isForOthers`). In doubt, people see the card and decide.
 */

import { join, relative, sep } from 'node:path';
import { lazily } from '@norv/shared/lazily';
import type { NewerFile } from '@norv/shared/records/approval';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { readStored } from '#base/files/stored-file.ts';
import { sha256Hex } from '#base/sha256.ts';
import type { AskedFile } from '#db/store/approvals.ts';
import type { FilePlace, NamedFile, ProjectFile } from '#db/store/attachments.ts';
import type { Store } from '#db/store/index.ts';
import { agentLabel, userName } from '#db/store/user-names.ts';
import type { Engine } from '#engine/index.ts';
import { isHandOffCopy } from '#services/approval/handed-over.ts';
import { inputRecipients } from '#services/approval/policy/mail-recipients.ts';
import { approvalFilesKey, type PlannedFile } from '#services/approval/policy/planned-files.ts';
import { newerResults } from '#services/tasks/files.ts';
import { asText } from '#services/text.ts';
import { SEARCHED_MAX } from './limits.ts';
import { addedWords, haveSameWords, isNumbered, isSpecific, likeliestFirst, versionTest } from './names.ts';
import { customerIn, type Order, orderOf, originOf } from './origins.ts';
import { storedFile } from './read.ts';
import { ATTACHMENTS } from './write.ts';

type NewerFilesEngine = Pick<Engine, 'store' | 'config' | 'projects' | 'tasks' | 'memory'>;

/** The most characters of a person's words that the card shows beside a file. */
const WORDS_MAX = 60;
/** How long before a file people send the draft from which several agents make their versions. */
const DRAFT_MS = 24 * 60 * 60_000;
/** The most bytes that are read to compare files, because nothing else runs meanwhile. */
const READ_MAX = 50 * 1024 * 1024;

/**
 * Adds to each file of a call the newest other version of it that all readers of the chat may open. `input` is that of
 * the call: it tells to whom the files go.
 */
export function withNewer(
  engine: NewerFilesEngine,
  { chatId, taskId }: Pick<FilePlace, 'chatId' | 'taskId'>,
  files: readonly PlannedFile[],
  input: unknown,
): PlannedFile[] {
  if (files.length === 0) return [];
  const { store, memory } = engine;
  const projectId = (taskId ? store.task(taskId)?.projectId : store.chatProject(chatId)) ?? null;
  const place = { chatId, taskId, projectId };
  const tests = files.map(({ name }) => versionTest(name));
  const names = store.attachmentNames().filter((name) => tests.some((isVersion) => isVersion(name)));
  const named = store
    .filesNamed(names, store.principalOf(chatId), place, SEARCHED_MAX)
    // The search leaves out agents that are incognito now.
    .filter(
      ({ chatId: from, created }) =>
        from === chatId || !memory.wasIncognito(store.chat(from)?.agentId ?? null, created),
    );
  const askedFiles = lazily(() => store.askedFiles(approvalFilesKey('')));
  const projectFiles = lazily(() => store.projectFilesNamed(names, SEARCHED_MAX));
  const known = { askedFiles, projectFiles, hashes: new Map<string, string>() };
  const search: Search = { engine, place, sent: files, input, ...known, bytesRead: 0 };
  return files.map((file, nr) => {
    const versions = named.filter(({ name }) => tests[nr]?.(name));
    const newer = newerThan(search, file, versions);
    return newer ? { ...file, newer, newerPath: pathOf(engine, newer) } : file;
  });
}

/** Returns the newer file's path for agents. Undefined if people sent it in a round, whose folder no agent reads. */
function pathOf({ store, projects, config }: NewerFilesEngine, newer: NewerFile): string | undefined {
  const { attachmentId, projectId, path = '' } = newer;
  const project = projectId ? store.project(projectId) : null;
  if (project) return join(projects.folder(project), path);
  const sent = store.attachmentPath(attachmentId ?? '');
  return sent && config.workAnchor(sent) ? sent : undefined;
}

interface Search {
  engine: NewerFilesEngine;
  place: FilePlace;
  /** All files that go out with the call. */
  sent: readonly PlannedFile[];
  /** The input of the call. */
  input: unknown;
  /** The files on all approval cards so far. */
  askedFiles: () => readonly AskedFile[];
  /** The files with these names that were sent in projects. */
  projectFiles: () => readonly ProjectFile[];
  /** The hashes of the attachments that were read, by id. */
  hashes: Map<string, string>;
  bytesRead: number;
}

type Content = Pick<PlannedFile, 'size' | 'sha256'> | Pick<NamedFile, 'id' | 'size'>;

/** The version that goes out. */
interface Older {
  file: PlannedFile;
  /** The time since which a correction can have been asked for: of this version, or of the draft that people have sent. */
  correctedSince: Timestamp;
  /** Whether the version is a copy that an agent got for a task or with a request. */
  isCopy: boolean;
  /** All sent files with its content, newest first. */
  copies: readonly NamedFile[];
  /** The file from which the others were copied. */
  source: NamedFile | undefined;
  /** The request that led to the version. Undefined if no message contains the file. */
  order: Order | undefined;
}

/** The newest other version of the file. `named` are all files that may be versions by their names, newest first. */
function newerThan(search: Search, file: PlannedFile, named: readonly NamedFile[]): NewerFile | null {
  const { engine, sent } = search;
  const { store } = engine;
  const copiesOf = (content: Content) => named.filter((one) => hasSameContent(search, one, content));
  const copies = copiesOf(file);
  const source = sourceOf(engine, copies);
  // Cards of earlier releases lack the time of the file's last change.
  const times = [file.modified, ...copies.map(({ created }) => created)].filter((time) => time !== undefined);
  const time = source?.author === 'human' ? source.created : times.sort()[0];
  if (!time) return null;
  // The result of a task that was given from here is also in the chat of the colleague who made it.
  const known = [...copies, ...named.filter(({ isHere }) => isHere).flatMap(copiesOf)];
  const knownIn = new Set(known.map(({ chatId }) => chatId));
  // A file that people sent long ago was for something else, and a "Vorlage Angebot" is for everybody.
  const firstDraft = new Date(Date.parse(time) - DRAFT_MS).toISOString();
  const drafts = known.filter(
    ({ name, author, created }) =>
      author === 'human' && created > firstDraft && haveSameWords(name, file.name),
  );
  const older: Older = {
    file,
    correctedSince: [time, ...drafts.map(({ created }) => created)].sort()[0] ?? time,
    isCopy: file.path.split(sep).includes(ATTACHMENTS),
    copies,
    source,
    order: source && orderOf(store, source),
  };
  const goesOut = (content: Content) => sent.some((one) => hasSameContent(search, one, content));

  const newest = likeliestFirst(file.name, named).find((other) => {
    if (other.created <= time || goesOut(other) || isMadeAgain(older, other)) return false;
    const others = copiesOf(other);
    if (other !== sourceOf(engine, others)) return false;
    // Agents call files after their customers, but what people send may be two scans with the same name.
    const hasOwnName = isSpecific(file.name) && [source, other].some((one) => one?.author !== 'human');
    // Two customers can have the same name.
    const isForSame =
      haveSameWords(other.name, file.name) &&
      (isNumbered(file.name) ||
        { recipient: true, others: false, nobody: hasOwnName }[wentTo(search, other)]);
    if (!isForSame && !others.some(({ isHere, chatId }) => isHere || knownIn.has(chatId))) return false;
    const order = orderOf(store, other);
    return isAskedLater(search, older, other, order) && !isForOthers(search, older, other, others, order);
  });
  const inProject = projectVersions(search, file, known, time);
  // Versions that were also shown in a chat have been judged above. Nothing tells what the others were made for: beside
  // "Angebot Ott", the same task may have just saved "Angebot Ott Kalkulation".
  const changed = likeliestFirst(file.name, inProject).find(
    (one) =>
      haveSameWords(one.name, file.name) &&
      !goesOut(one) &&
      copiesOf(one).length === 0 &&
      wentTo(search, one) !== 'others',
  );
  const found = [changed, newest].filter((one) => one !== undefined);
  found.sort((one, other) => (one.created < other.created ? 1 : -1));
  if (changed && likeliestFirst(file.name, found)[0] === changed) {
    const { name, created, place } = changed;
    return { name, created, origin: `im Projekt unter ${place.path}`, ...place };
  }
  if (!newest) return null;
  // Colleagues go on with the file in the project, and its agents can always read it there.
  const copy = inProject.find(
    (one) => one.place.projectId === search.place.projectId && hasSameContent(search, newest, one),
  );
  return { ...describe(store, newest), ...(copy ? copy.place : { attachmentId: newest.id }) };
}

/**
 * Returns the file from which a version comes. Agents copy old files and show them once more, which does not make them
 * newer, but a person who sends one again wants this one. `copies` are all files with its content, newest first.
 */
function sourceOf(engine: NewerFilesEngine, copies: readonly NamedFile[]): NamedFile | undefined {
  const originals = copies.filter(({ messageId }) => !isHandOffCopy(engine, messageId));
  return originals.find(({ author }) => author === 'human') ?? originals.at(-1);
}

/**
 * Whether the agent that has made the other version has made this one once more since, because the person wanted it back.
 * A task may send its file before any chat shows it, so the time of the file counts, too.
 */
function isMadeAgain({ file, isCopy, copies }: Older, other: NamedFile): boolean {
  const { agentId, chatId, created } = other;
  const own = copies.filter(
    (copy) => copy.author === 'agent' && copy.agentId === agentId && copy.chatId === chatId,
  );
  const isRewritten = own.length > 0 && !isCopy && (file.modified ?? '') > created;
  return other.author === 'agent' && (isRewritten || own.some((copy) => copy.created > created));
}

/** Says by whom and for what a file was made, and when. */
function describe(store: Store, file: NamedFile): NewerFile {
  const { name, author, agentId, userId, created } = file;
  const isSent = author === 'human';
  const by = isSent ? userName(store, userId) : agentLabel(store, agentId);
  const origin = originOf(store, file, WORDS_MAX);
  return { name, created, ...(by && { by }), ...(isSent && { userId }), ...(origin && { origin }) };
}

/** Whether the other file can have been meant as a correction, because this one or its draft was there already. */
function isAskedLater(
  { place }: Search,
  { correctedSince, order: own }: Older,
  other: NamedFile,
  { id, created }: Order,
): boolean {
  const isCorrection = other.author === 'human' || id === own?.id || id === place.taskId;
  return isCorrection || !created || created >= correctedSince;
}

/** Whether something tells that the other file, with all its copies, is for somebody else. */
function isForOthers(
  search: Search,
  older: Older,
  other: NamedFile,
  others: readonly NamedFile[],
  order: Order,
): boolean {
  const { store } = search.engine;
  const { isCopy, copies, source, order: own } = older;
  // Phones give all photos one name.
  if (source && (source.messageId === other.messageId || (isPhoto(source) && isPhoto(other)))) return true;
  // The agent would have replaced this file. Only a copy that somebody has got without the other one stays as it was.
  if (own?.id === order.id && order.created && !isRenamedCorrection(store, older, other, order))
    return !isCopy || others.some(({ messageId }) => copies.some((one) => one.messageId === messageId));
  if (other.isHere && wentTo(search, other) === 'others') return true;
  return (
    isForOneOfMany(search, older, other.name) ||
    !isAbout(search, older, customerIn(store, order.text, other.name))
  );
}

/** Whether a person has written to the task between the two files, after which its agent has chosen another name. */
function isRenamedCorrection(
  store: Store,
  { file, source }: Older,
  other: NamedFile,
  { id: taskId }: Order,
): boolean {
  if (!source || other.name === file.name) return false;
  const { created: since } = source;
  return store
    .messagesForTask(taskId)
    .some(({ author, created }) => author === 'human' && created > since && created < other.created);
}

/**
 * Whether this file goes to everybody, such as a price list, and the other one is called after somebody else: "Preisliste"
 * and "Preisliste Ott".
 */
function isForOneOfMany(search: Search, older: Older, otherName: string): boolean {
  const { file } = older;
  return !isAbout(search, older, addedWords(otherName, file.name)) && wentTo(search, file) === 'others';
}

/** Whether the call or the order for its file has one of these words. True without any words. */
function isAbout({ input }: Search, { order }: Older, words: readonly string[]): boolean {
  const text = `${asText(input)}\n${order?.text ?? ''}`.toLowerCase();
  return words.length === 0 || words.some((word) => text.includes(word.toLowerCase()));
}

/** Whether a card has asked to send the file to a recipient of this call, only to others, or to nobody. */
function wentTo(search: Search, file: Content): 'recipient' | 'others' | 'nobody' {
  const { engine, input, askedFiles } = search;
  const recipients = inputRecipients(input);
  if (recipients.length === 0) return 'nobody';
  const cards = askedFiles().filter((asked) => hasSameContent(search, asked, file));
  const asked = cards.flatMap(({ approvalId }) => {
    const approval = engine.store.approval(approvalId);
    return inputRecipients(approval?.inputChanged ?? approval?.input);
  });
  if (asked.length === 0) return 'nobody';
  return asked.some((one) => recipients.includes(one)) ? 'recipient' : 'others';
}

interface ProjectVersion extends Pick<PlannedFile, 'name' | 'size' | 'sha256'> {
  created: Timestamp;
  place: { projectId: string; path: string };
}

/**
 * The versions among the results of the projects to which the file belongs that were changed after `time`, newest first. A
 * file from a project's chat is often sent from another one, and people change it on their own computer. `known` are all
 * copies of it, and of its other versions that its chat has had. An agent may also have copied it from the project.
 */
function projectVersions(
  search: Search,
  file: PlannedFile,
  known: readonly NamedFile[],
  time: Timestamp,
): ProjectVersion[] {
  const { engine, place, projectFiles } = search;
  const from = projectFiles().filter((one) =>
    [file, ...known].some((version) => hasSameContent(search, version, one)),
  );
  const ids = new Set([place.projectId, ...from.map(({ projectId }) => projectId)]);
  const versions = [...ids].flatMap((id) => {
    const project = id && engine.store.project(id);
    const folder = project && engine.projects.folder(project);
    if (!folder) return [];
    return newerResults(engine, project, file.name, new Date(time)).map(({ name, data, modified, path }) => ({
      ...{ name, size: data.length, sha256: sha256Hex(data), created: modified.toISOString() },
      place: { projectId: project.id, path: relative(folder, path) },
    }));
  });
  return versions.sort((a, b) => (a.created < b.created ? 1 : -1));
}

function isPhoto({ author, kind }: NamedFile): boolean {
  return author === 'human' && kind === 'image';
}

/** Reads files only if their sizes are equal. Once many were read, equal sizes are enough. */
function hasSameContent(search: Search, one: Content, other: Content): boolean {
  if (one.size !== other.size) return false;
  return search.bytesRead > READ_MAX || hashOf(search, one) === hashOf(search, other);
}

function hashOf(search: Search, content: Content): string {
  if ('sha256' in content) return content.sha256;
  const { engine, hashes } = search;
  const { id, size } = content;
  const known = hashes.get(id);
  if (known !== undefined) return known;
  search.bytesRead += size;
  const file = storedFile(engine, id);
  const data = file && readStored(file);
  // A file that is gone has no content in common with another one.
  const hash = data ? sha256Hex(data) : id;
  hashes.set(id, hash);
  return hash;
}
