/**
 * The data folder: agent definitions, shared instructions, memory files and work folders. The files are the source
 * of truth, and the database only indexes them.
 *
 * `init` prepares the folder at start-up, and `watch` picks up edits by other programs. A change writes the files,
 * updates the index, commits to git and emits events. These steps are synchronous, so changes cannot interleave.
 */

import { isAbsolute, join, resolve } from 'node:path';
import type { Agent, AgentFiles, HistoryEntry } from '@norv/shared/records/agent';
import type { Git } from '#base/git/index.ts';
import type { Engine } from '#engine/index.ts';
import type { AgentWithChat } from '#engine/types.ts';
import type { PromptContext } from '#prompts/context.ts';
import { AgentFolders } from './agent-folders.ts';
import type { VoiceConfig } from './agent-schema.ts';
import * as archive from './archive.ts';
import * as commits from './commits.ts';
import * as editing from './editing.ts';
import type { AgentChange } from './fields.ts';
import * as folders from './folders.ts';
import * as history from './history.ts';
import * as layout from './layout.ts';
import * as lifecycle from './lifecycle.ts';
import * as memory from './memory-files.ts';
import * as prompts from './prompt-context.ts';
import { init } from './start.ts';
import { sync } from './sync.ts';
import { Watcher } from './watch.ts';

/**
 * The data folder: agents as folders that people edit with anything, the memory files, and where all work lies.
 * Whoever changes something here reads, writes and commits it without waiting in between, so that no other change
 * comes in the middle. Authors are "human", "editor", "norv", "system" or an agent's name.
 */
export class Configuration {
  /** The data folder, absolute. */
  readonly root: string;
  readonly engine: Engine;
  /** The versions of the data folder; null while nothing is versioned. */
  git: Git | null = null;
  /** The agents' folders as they are on disk. */
  readonly folders: AgentFolders;
  /** The voice headers as they were last read, with the text that they were parsed from. */
  readonly voices = new Map<string, { raw: string; voice: VoiceConfig | null }>();
  readonly #watcher = new Watcher(this);

  constructor(engine: Engine) {
    const { dataDir } = engine.cfg;
    // A relative one would be wherever the process was started, with all that lies there.
    if (!isAbsolute(dataDir)) throw new Error(`Der Datenordner braucht einen absoluten Pfad: „${dataDir}“`);
    this.engine = engine;
    this.root = resolve(dataDir);
    this.folders = new AgentFolders(join(this.root, layout.AGENTS));
  }

  // Start and end

  /** Puts the data folder in order. `git` is false where it isn't installed. */
  init(): { migrated: number; git: boolean } {
    return init(this);
  }

  /** Brings the index in line with the files. `commitAs` is the author of what was changed outside; null commits nothing. */
  sync({ commitAs = 'editor' }: { commitAs?: string | null } = {}): { changed: string[] } {
    return sync(this, commitAs);
  }

  /** Follows changes that are made with other programs. */
  watch(intervalMs = 5_000): void {
    this.#watcher.start(intervalMs);
  }

  stop(): void {
    this.#watcher.stop();
  }

  // Where things lie

  agentFolder(agent: Pick<Agent, 'slug'>): string {
    return join(this.root, layout.AGENTS, agent.slug);
  }

  /** The owner's work folder of an agent. */
  workDir(agentId: string): string {
    return join(this.root, 'work', agentId);
  }

  /** The work folder of a computer key. */
  keyWorkDir(key: string): string {
    return layout.keyWorkDir(this.root, key);
  }

  /** What a run on this computer may read besides: the folder around it. */
  keyReadRoot(key: string): string {
    return layout.keyReadRoot(this.root, key);
  }

  /** The folders below which containers write. */
  workRoots(): string[] {
    return layout.workRoots(this.root);
  }

  /** The run folders of runs from outside. */
  outsideRoot(): string {
    return layout.outsideRoot(this.root);
  }

  /** The folder above a path from which links are looked for, with the agent whose work it holds. */
  workAnchor(path: string): { folder: string; agentId: string } | null {
    return layout.workAnchor(this.root, path);
  }

  trashDir(): string {
    return layout.trashDir(this.root);
  }

  /** A folder that only this key's computer mounts. */
  privateDir(key: string): string {
    return layout.privateDir(this.root, key);
  }

  // Agents

  /** Makes an agent and its folder. `userId` is the person who does; without one it is the daemon. */
  create(values: lifecycle.NewAgentFolder, createdBy = 'human', userId: string | null = null): AgentWithChat {
    return lifecycle.create(this, values, createdBy, userId);
  }

  /** Changes fields of an agent's file; the values come as they were sent. `commit` is null when nothing differs. */
  change(
    agentId: string,
    patch: AgentChange,
    author: string,
    message?: string,
    options: lifecycle.ChangeOptions = {},
  ): { agent: Agent; commit: string | null } {
    return lifecycle.change(this, agentId, patch, author, message, options);
  }

  /**
   * Moves the folder of an agent that was just marked as archived into the archive, and returns the place. Both are one
   * step: a folder among the others counts as an agent that is back. `agent` is the record from before.
   */
  archiveFolder(agent: Agent): string {
    return archive.archiveFolder(this, agent);
  }

  /** Moves its work to the same place, once its computers are gone. `agent` is the record from before. */
  archiveWork(agent: Agent, place: string): void {
    archive.archiveWork(this, agent, place);
  }

  /** Removes a person's area, once their computers are gone. */
  removeUserFolders(userId: string): void {
    folders.removeUserFolders(this, userId);
  }

  /** Removes what only the computers of a deleted round held, once they are gone. */
  removeRoundPrivate(chatId: string): void {
    folders.removeRoundPrivate(this, chatId);
  }

  // Whole files

  /** What the interface shows of an agent's files to this person. */
  files(agentId: string, userId: string): AgentFiles {
    return editing.files(this, agentId, userId);
  }

  writeFile(
    agentId: string,
    file: 'AGENT.md' | 'MEMORY.md',
    text: string,
    author: string,
    options: lifecycle.ChangeOptions = {},
  ): { agent: Agent; commit: string | null } {
    return editing.writeFile(this, agentId, file, text, author, options);
  }

  /** Writes the instructions for all, or the shared memory. */
  writeNorvFile(file: 'NORV.md' | 'MEMORY.md', text: string, author: string): string | null {
    return editing.writeNorvFile(this, file, text, author);
  }

  /** How the agent sounds in calls, as far as its file says. */
  voice(agentId: string): VoiceConfig | null {
    return editing.voice(this, agentId);
  }

  /** Values that are null or empty go; those not given stay. */
  setVoice(agentId: string, patch: editing.VoicePatch, author: string): { commit: string | null } {
    return editing.setVoice(this, agentId, patch, author);
  }

  /** The same for several agents, in slices and with one commit. */
  setVoices(
    patches: ReadonlyMap<string, editing.VoicePatch>,
    author: string,
  ): Promise<{ commit: string | null }> {
    return editing.setVoices(this, patches, author);
  }

  // History; without an agent that of the shared files

  history(agentId: string | null, n = 50): HistoryEntry[] {
    return history.history(this, agentId, n);
  }

  diff(agentId: string | null, hash: string): string {
    return history.diff(this, agentId, hash);
  }

  reset(agentId: string | null, hash: string, author = 'human'): { commit: string | null } {
    return history.reset(this, agentId, hash, author);
  }

  // Memory

  /** The text of a memory file. `agent` counts only for the scope `agent`, `userId` for a person or a round. */
  memory(scope: memory.MemoryFileScope, agent: Agent | null, userId?: string | null): string {
    return memory.readMemory(this, { scope, agent, userId });
  }

  /** Throws `HttpError` 409 if the agent's memory file is not valid UTF-8 and therefore must not be rewritten. */
  assertMemoryEditable(agent: Agent): void {
    memory.assertMemoryEditable(this, { scope: 'agent', agent });
  }

  /** Replaces the memory of a person, or of a round by its chat's id. */
  writePersonMemory(userId: string, text: string): void {
    memory.writePersonMemory(this, userId, text);
  }

  /** Adds a fact; `written` is false when it stood there already. */
  remember(
    scope: memory.MemoryFileScope,
    agent: Agent | null,
    fact: string,
    author: string,
    message: string,
    userId?: string | null,
    section?: string | null,
  ): { written: boolean; commit: string | null } {
    return memory.remember(this, { scope, agent, userId }, fact, { author, message }, section);
  }

  /** Removes the one line that says this; not `ok` when none or several do. */
  forget(
    scope: memory.MemoryFileScope,
    agent: Agent | null,
    fact: string,
    author: string,
    message: string,
    userId?: string | null,
  ): { ok: boolean; commit: string | null } {
    return memory.forget(this, { scope, agent, userId }, fact, { author, message });
  }

  /** What every run for this person or round is told. */
  norvContext(principal: string): prompts.SharedContext {
    return prompts.norvContext(this, principal);
  }

  /** The same, with the agent's own memory. */
  promptContext(agent: Agent, principal: string): PromptContext {
    return prompts.promptContext(this, agent, principal);
  }

  /**
   * Ends every change: the index follows the files, everything is committed, noted and announced. Null without git
   * or when there was nothing to commit.
   */
  commit(author: string, message: string, agentId: string | null = null): string | null {
    return commits.commit(this, author, message, agentId);
  }

  /** Commits one file of the data folder and nothing else. A failure is logged and gives null. */
  commitFile(file: string, author: string, message: string): string | null {
    return commits.commitAll(this, author, message, [file]);
  }
}
