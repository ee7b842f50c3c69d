import { isUtf8 } from 'node:buffer';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { CommitDiff } from '@norv/shared/api/agent-files';
import { errorText } from '@norv/shared/errors';
import type { Agent, HistoryEntry } from '@norv/shared/records/agent';
import type { Git } from '#base/git/index.ts';
import { COMMIT_HASH } from '#base/git/operations.ts';
import { HttpError } from '#base/http-error.ts';
import { readText, writeText } from '#db/text-files.ts';
import { withPeopleNames } from '#services/people/authors.ts';
import {
  type AgentHeaderOut,
  headerFrom,
  type ParsedAgentMd,
  parseAgentMd,
  patchHeader,
  serializeAgentMd,
} from './agent-file.ts';
import { agentIdOf } from './agent-folders.ts';
import { commitChange, EDITOR_MESSAGE_PREFIX, editorMessage } from './commits.ts';
import type { Configuration } from './index.ts';
import { AGENTS } from './layout.ts';
import { mustAgent } from './lifecycle.ts';
import { type MemoryPlace, readMemory, watchFacts } from './memory-files.ts';

/** The versioned files that all agents share. */
const SHARED = ['NORV.md', 'MEMORY.md'];

/** The number of entries that a page lists. */
const LISTED = 50;

/** The number of commits in an agent's history that can be shown with `commitDiff`. */
const MAX_DEPTH = 1_000;

/** Git's hash of an empty tree. A comparison with it shows every file as new. */
const EMPTY_TREE = '4b825dc642cb6eb9a060e54bf8d69288fbee4904';

/** An entry of an agent's history, with the folder that the agent had at that time. */
interface AgentEntry extends HistoryEntry {
  folder: string;
  /** Whether the agent came to the folder with this commit, or came back to it. Others may have had it before. */
  isArrival: boolean;
}

/**
 * Returns the newest commits of an agent's files, or of the shared files if there is no agent. The history goes on under
 * the names that the agent had before.
 */
export function configHistory(config: Configuration, agentId: string | null, n = LISTED): HistoryEntry[] {
  const agent = agentId === null ? null : mustAgent(config, agentId);
  if (!config.git) return [];
  const entries = agent ? ownHistory(config, config.git, agent, n) : config.git.log(SHARED, n);
  // The stored message of an editor's commit also names the folders of other people's private agents.
  const shown = entries.map(({ hash, author, human, userId, time, message, files }) => ({
    ...{ hash, author, human, time, files, ...(userId && { userId }) },
    message: message.startsWith(EDITOR_MESSAGE_PREFIX) ? editorMessage(files) : message,
  }));
  return withPeopleNames(config.engine.store, shown);
}

/** Returns the patch of a commit from the agent's history, or from that of the shared files. */
export function commitDiff(config: Configuration, agentId: string | null, hash: string): CommitDiff {
  const agent = agentId === null ? null : mustAgent(config, agentId);
  const git = mustGit(config);
  assertHash(hash);
  return orBadRequest(() => {
    const entries = entriesUntil(config, git, agent, hash);
    const at = entries.findIndex((candidate) => candidate.hash.startsWith(hash));
    const entry = entries[at];
    if (!entry) throw new Error('Ungültiger Commit');
    const patch = agent ? agentPatch(git, entry, entries[at + 1]) : git.show(hash, SHARED);
    const memory = memoryFileOf(entry);
    if (memory === null) return { diff: patch };
    const [earlier] = git.versions([{ hash: entry.hash, path: memory }]);
    const now = readMemory(config, placeOf(agent));
    return { diff: patch, memory: { earlier: countFacts(earlier ?? ''), now: countFacts(now) } };
  });
}

/** The changes of the agent's own files. Content that another agent had in the folder before is never shown. */
function agentPatch(
  git: Git,
  { hash, folder, isArrival }: AgentEntry,
  before: AgentEntry | undefined,
): string {
  if (!isArrival) return git.show(hash, [folder]);
  // An agent whose folder was deleted by hand has no files before it comes back.
  const hasEarlier = before !== undefined && git.existsIn(before.hash, before.folder);
  const earlier = hasEarlier ? `${before.hash}:${before.folder}` : EMPTY_TREE;
  return git.run(['diff', '--no-color', '--no-ext-diff', '--no-textconv', earlier, `${hash}:${folder}`]);
}

/**
 * Goes back to an entry of the history, as a new commit. An entry that changed only the memory brings the memory back.
 * Every other one brings back the texts: role and job description, or the shared instructions. Nothing else changes, above
 * all no right.
 */
export function resetToCommit(
  config: Configuration,
  agentId: string | null,
  hash: string,
  author = 'human',
): { commit: string | null } {
  // Commit edits by other programs first. Going back would otherwise overwrite them for good.
  config.sync();
  const agent = agentId === null ? null : mustAgent(config, agentId);
  const git = mustGit(config);
  assertHash(hash);
  const entries = entriesUntil(config, git, agent, hash);
  const entry = entries.find((candidate) => candidate.hash.startsWith(hash));
  if (!entry) {
    const isForeign = agent !== null && git.existsIn(hash, folderOf(agent));
    throw new HttpError(
      409,
      isForeign ? 'Dieser Stand gehört zu einem anderen Agenten.' : 'Diesen Stand gibt es im Verlauf nicht.',
    );
  }
  const memory = memoryFileOf(entry);
  const source = memory ?? (agent ? `${entry.folder}/AGENT.md` : 'NORV.md');
  const [then = null] = git.versions([{ hash: entry.hash, path: source }]);
  if (then === null) {
    throw new HttpError(409, `Zu diesem Stand gibt es noch keine ${source.split('/').at(-1)}.`);
  }
  const target = memory ? memoryTarget(agent) : agent ? `${folderOf(agent)}/AGENT.md` : 'NORV.md';
  const path = join(config.root, target);
  // A file in another encoding counts as broken, because writing it back would destroy its umlauts.
  const current = existsSync(path) && isUtf8(readFileSync(path)) ? readText(path) : null;
  const lastVoice = () => lastValidFile(git, entriesOf(config, git, agent, MAX_DEPTH))?.header.voice;
  const next = agent && !memory ? withTexts(agent, then, current, lastVoice) : then;
  if (next === current) throw new HttpError(409, 'Die Texte sind schon auf diesem Stand.');
  assertVersioned(git, target);

  const reportChanges = memory ? watchFacts(config, placeOf(agent)) : () => {};
  writeText(path, next);
  const name = agent?.name ?? 'Norvd';
  const commit = commitChange(config, author, `${name}: zurück auf Stand ${entry.hash.slice(0, 7)}`, agentId);
  reportChanges();
  return { commit };
}

/**
 * The agent's current file with the role and the job description of an earlier one. If the current file is broken, its
 * settings come from the agent's record, and the voice, which the record lacks, from the last valid version.
 */
function withTexts(
  agent: Agent,
  earlier: string,
  current: string | null,
  lastVoice: () => AgentHeaderOut['voice'],
): string {
  const then = parseAgentMd(earlier);
  if (!then.ok) {
    throw new HttpError(409, 'In diesem Stand ist die AGENT.md fehlerhaft. Wähl einen anderen.');
  }
  const now = current === null ? null : parseAgentMd(current);
  if (now?.ok) {
    const isSame = now.header.role === then.header.role && now.body === then.body;
    return isSame ? now.raw : patchHeader(now.raw, { role: then.header.role }, then.body);
  }
  return serializeAgentMd({ ...headerFrom(agent), role: then.header.role, voice: lastVoice() }, then.body);
}

function lastValidFile(git: Git, entries: readonly AgentEntry[]): (ParsedAgentMd & { ok: true }) | null {
  for (const { hash, folder } of entries) {
    const [text] = git.versions([{ hash, path: `${folder}/AGENT.md` }]);
    const file = typeof text === 'string' ? parseAgentMd(text) : null;
    if (file?.ok) return file;
  }
  return null;
}

/**
 * The history at least as far as the entry before this commit. Reads no more than a page lists if possible, because the
 * daemon waits for git.
 */
function entriesUntil(config: Configuration, git: Git, agent: Agent | null, hash: string): AgentEntry[] {
  const recent = entriesOf(config, git, agent, LISTED + 1);
  const at = recent.findIndex((entry) => entry.hash.startsWith(hash));
  const isEnough = at >= 0 && at < LISTED && recent.length > LISTED;
  return isEnough ? recent : entriesOf(config, git, agent, MAX_DEPTH);
}

function entriesOf(config: Configuration, git: Git, agent: Agent | null, n: number): AgentEntry[] {
  return agent
    ? ownHistory(config, git, agent, n)
    : git.log(SHARED, n).map((entry) => ({ ...entry, folder: '', isArrival: false }));
}

/** The memory file, if an entry changed nothing else. */
function memoryFileOf({ folder, files }: AgentEntry): string | null {
  const memory = folder ? `${folder}/MEMORY.md` : 'MEMORY.md';
  return files.length > 0 && files.every((file) => file === memory) ? memory : null;
}

function memoryTarget(agent: Agent | null): string {
  return agent ? `${folderOf(agent)}/MEMORY.md` : 'MEMORY.md';
}

function placeOf(agent: Agent | null): MemoryPlace {
  return { scope: agent ? 'agent' : 'norv', agent };
}

/** The number of facts, as the page lists them. */
function countFacts(text: string): number {
  return text.match(/^[ \t]*[-*][ \t]+\S/gm)?.length ?? 0;
}

/** Refuses to overwrite a file whose changes are in no version. There are some if commits fail, for example. */
function assertVersioned(git: Git, file: string): void {
  let unversioned: string[];
  try {
    unversioned = git.changed([file]);
  } catch (error) {
    console.warn(`[norvd] Versionen des Datenordners nicht lesbar: ${errorText(error)}`);
    throw new HttpError(
      409,
      'Nicht zurückgesetzt: Es lässt sich nicht prüfen, ob alle Änderungen gesichert sind. Der Grund steht im Log.',
    );
  }
  if (unversioned.length === 0) return;
  throw new HttpError(
    409,
    `Nicht zurückgesetzt: „${unversioned[0]}“ hat Änderungen, die in keiner Version gesichert sind. Der Grund steht im Log.`,
  );
}

/**
 * Returns the agent's history, newest first. Folder names are reused, so each folder counts only for the time when it
 * belonged to this agent: the next agent's person must not read what a former agent stored there.
 */
function ownHistory(config: Configuration, git: Git, agent: Agent, n: number): AgentEntry[] {
  const current = folderOf(agent);
  const recent = entriesIn(git, agent, [current], n);
  const arrival = recent.findIndex(({ isArrival }) => isArrival);
  // If the agent came back to this folder, the changes from its time in others lie between those listed here.
  if (recent.length >= n && arrival === recent.length - 1) return recent;
  const former = formerFolders(config, git, agent, recent[arrival]?.hash ?? '');
  // The whole process waits for git, so all folders are read at once.
  return former.length === 0 ? recent : entriesIn(git, agent, [current, ...former], MAX_DEPTH).slice(0, n);
}

/** The newest commits of the folders, from the times when these belonged to the agent. */
function entriesIn(git: Git, agent: Agent, folders: readonly string[], n: number): AgentEntry[] {
  const commits = git.log(folders, n);
  const changes = commits.flatMap(({ files, ...commit }) =>
    [...new Set(files.map(agentFolder))].map((folder) => {
      return { ...commit, folder, files: files.filter((file) => agentFolder(file) === folder) };
    }),
  );
  const texts = git.versions(changes.map(({ hash, folder }) => ({ hash, path: `${folder}/AGENT.md` })));
  // The same text comes up often, because most commits change another file.
  const ids = new Map(
    [...new Set(texts)].map((text) => [text, text === null ? null : agentIdOf(parseAgentMd(text))]),
  );
  const owned = changes.map((change, at) => ({ ...change, owner: ids.get(texts[at] ?? null) ?? null }));
  const entries = new Map<string, AgentEntry>();
  for (const folder of folders) {
    const inFolder = owned.filter((change) => change.folder === folder);
    for (const entry of ownEntries(agent, inFolder)) {
      // The commit of a new name touches both folders. The new one has the state after it.
      if (!entries.has(entry.hash) || entry.isArrival) entries.set(entry.hash, entry);
    }
  }
  return commits.flatMap(({ hash }) => entries.get(hash) ?? []);
}

/** A change of one folder, with the id in its `AGENT.md` after it. */
interface OwnedChange extends Omit<AgentEntry, 'isArrival'> {
  owner: string | null;
}

/** The agent's own changes among those of one folder, which are listed newest first. */
function ownEntries(agent: Agent, changes: readonly OwnedChange[]): AgentEntry[] {
  const owners = changes.map(({ owner }) => owner);
  const isOwn = changes.map(({ owner, folder }, at) => {
    if (owner !== null) return owner === agent.id;
    // A file that is missing or has no readable id belongs to the agent that had the folder before and after it.
    const isCurrent = folder === folderOf(agent);
    const after = owners.slice(0, at).findLast((other) => other !== null) ?? (isCurrent ? agent.id : null);
    return after === agent.id && owners.slice(at).find((other) => other !== null) === agent.id;
  });
  return changes.flatMap(({ owner, ...change }, at) => {
    // The commit with which an agent leaves a folder is its own, too, and leaves no `AGENT.md` there.
    const isReturn = owner !== null && owners[at + 1] === null;
    return isOwn[at] ? [{ ...change, isArrival: isReturn || isOwn[at + 1] !== true }] : [];
  });
}

/** The agent's folder in which a file lies. Git puts a name with special characters in quotes. */
function agentFolder(file: string): string {
  return file.replace(/^"/, '').split('/', 2).join('/');
}

/** The former folders of each agent, by the commit with which it came to its current one. */
const formerByArrival = new WeakMap<Configuration, Map<string, string[]>>();

/** The folders in which the agent's `AGENT.md` lay before it came to its current one. */
function formerFolders(config: Configuration, git: Git, agent: Agent, arrival: string): string[] {
  // Without any commit, git reports an error instead of an empty list.
  if (!arrival && git.log(['.'], 1).length === 0) return [];
  const known = formerByArrival.get(config) ?? new Map<string, string[]>();
  formerByArrival.set(config, known);
  const key = `${agent.id} ${arrival}`;
  let folders = known.get(key);
  if (!folders) {
    // Git finds the commits that add or remove the id in one of these files, which takes some 0.1 s in an old data folder.
    const files = `:(glob)${AGENTS}/*/AGENT.md`;
    const output = git.run(['log', '--format=', '--name-only', '--no-renames', `-S${agent.id}`, '--', files]);
    const slugs = output
      .split('\n')
      .flatMap((file) => /^agents\/([^/]+)\/AGENT\.md$/.exec(file)?.[1] ?? [])
      .filter((slug) => slug !== agent.slug);
    folders = [...new Set(slugs)].map((slug) => folderOf({ slug }));
    known.set(key, folders);
  }
  return folders;
}

function folderOf({ slug }: Pick<Agent, 'slug'>): string {
  return `${AGENTS}/${slug}`;
}

function mustGit({ git }: Configuration): Git {
  if (!git) throw new HttpError(409, 'Versionierung aus (git nicht gefunden)');
  return git;
}

function assertHash(hash: string): void {
  if (!COMMIT_HASH.test(hash)) throw new HttpError(400, 'Ungültiger Commit');
}

function orBadRequest<T>(ask: () => T): T {
  try {
    return ask();
  } catch (error) {
    throw new HttpError(400, errorText(error));
  }
}
