/**
 * The data folder: agent definitions, shared instructions, memory files and work folders. The files are the source
 * of truth, and the database only indexes them.
 *
 * `init` prepares the folder at start-up, and `watch` picks up edits by other programs. A change writes the files,
 * updates the index, commits to git and emits events. These steps are synchronous, so changes cannot interleave.
 */

import { isAbsolute, join, resolve } from 'node:path';
import type { AgentWithChat } from '@norv/shared/api/agents';
import type { Agent } from '@norv/shared/records/agent';
import type { Git } from '#base/git/index.ts';
import type { Engine } from '#engine/index.ts';
import type { PromptContext } from '#prompts/context.ts';
import { AgentFolders } from './agent-folders.ts';
import type { VoiceConfig } from './agent-schema.ts';
import * as archive from './archive.ts';
import * as commits from './commits.ts';
import * as editing from './editing.ts';
import type { AgentChange } from './fields.ts';
import * as folders from './folders.ts';
import * as layout from './layout.ts';
import * as lifecycle from './lifecycle.ts';
import * as memory from './memory-files.ts';
import * as prompts from './prompt-context.ts';
import { init } from './start.ts';
import { sync } from './sync.ts';
import { Watcher } from './watch.ts';

type ConfigEngine = Pick<
  Engine,
  'daemonOptions' | 'departments' | 'emit' | 'now' | 'projects' | 'store' | 'workspaceId'
>;

/**
 * The operations on the data folder. Each one reads, writes and commits without an `await` in between, so that
 * changes cannot interleave. Authors are "human", "editor", "norv", "system" or an agent's name.
 */
export class Configuration {
  /** The data folder, absolute. */
  readonly root: string;
  readonly engine: ConfigEngine;
  /** A cached reader of the agents' folders. */
  readonly folders: AgentFolders;
  /** The parsed voice settings by agent id, each with the file text from which they were read. */
  readonly voices = new Map<string, { raw: string; voice: VoiceConfig | null }>();
  /** The time and size of each memory file at the last look for edits, by path, and how many looks have confirmed them. */
  readonly memoryVersions = new Map<string, { version: string; looks: number }>();
  /**
   * Gets the facts that have left a memory file. Set by the long-term memory, which then ends them as well. Other
   * memory files lose the same sentence only if a person has taken it back.
   */
  onFactsRemoved: (
    place: memory.MemoryPlace,
    facts: readonly string[],
    options: { isTakenBack: boolean },
  ) => void = () => {};
  /** Gets the edits of other programs. Set by the long-term memory, whose facts then follow the file. */
  onMemoryEdited: (place: memory.MemoryPlace, edit: memory.MemoryEdit) => void = () => {};
  readonly #watcher = new Watcher(this);
  #git: Git | null | undefined;

  constructor(engine: ConfigEngine) {
    const { dataDir } = engine.daemonOptions;
    // A relative path would depend on the folder in which the process was started.
    if (!isAbsolute(dataDir)) throw new Error(`Der Datenordner braucht einen absoluten Pfad: „${dataDir}“`);
    this.engine = engine;
    this.root = resolve(dataDir);
    this.folders = new AgentFolders(join(this.root, layout.AGENTS));
  }

  // Start and end

  /**
   * Prepares the data folder at every start. Returns the number of agents that got a folder. Throws only if the folders
   * themselves cannot be created.
   */
  init(): number {
    return init(this);
  }

  /**
   * The git repository of the data folder; null if it is not versioned. It is opened at the first use, because the
   * daemon's start would have to wait for git.
   */
  get git(): Git | null {
    if (this.#git === undefined) this.#git = commits.openRepository(this.root);
    return this.#git;
  }

  set git(git: Git | null) {
    this.#git = git;
  }

  /**
   * Updates the database from the files, and returns the ids of the agents whose records changed. `commitAs` is the
   * author for the commit of outside edits; null commits nothing.
   */
  sync({ commitAs = 'editor' }: { commitAs?: string | null } = {}): { changed: string[] } {
    return sync(this, commitAs);
  }

  /** Watches for edits by other programs. */
  watch(intervalMs = 5_000): void {
    this.#watcher.start(intervalMs);
  }

  stop(): void {
    this.#watcher.stop();
  }

  // Paths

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

  /**
   * The folder that a computer may read: its own work and that of the other agents for the same person or round. An
   * outside computer reads only its own.
   */
  keyReadRoot(key: string): string {
    return layout.keyReadRoot(this.root, key);
  }

  /**
   * The folder above a path that no container can replace, with the agent whose work it holds; null outside of work
   * folders. Access everything below this folder through `base/safe-fs/`.
   */
  workAnchor(path: string): { folder: string; agentId: string } | null {
    return layout.workAnchor(this.root, path);
  }

  trashDir(): string {
    return layout.trashDir(this.root);
  }

  // Agents

  /**
   * Creates an agent with its folder and chats. After an error, nothing of it remains. `userId` is the person who
   * creates it, or null for the daemon.
   */
  create(values: lifecycle.NewAgentFolder, createdBy = 'human', userId: string | null = null): AgentWithChat {
    return lifecycle.create(this, values, createdBy, userId);
  }

  /**
   * Changes fields of an agent's file and leaves the rest of it as it is. `patch` has the unchecked values of the
   * client. `commit` is null if nothing differs.
   */
  change(
    agentId: string,
    patch: AgentChange,
    author: string,
    message?: string,
    options: lifecycle.ChangeOptions = {},
  ): { agent: Agent; commit: string | null } {
    return lifecycle.change(this, agentId, patch, author, message, options);
  }

  /** Throws what `change` would throw, and changes nothing. */
  checkChange(agentId: string, patch: AgentChange, options: lifecycle.ChangeOptions = {}): void {
    lifecycle.checkChange(this, agentId, patch, options);
  }

  /** A free path in the archive for an agent that is being deleted. */
  archivePlace(agent: Agent): string {
    return archive.freePlace(this, agent.slug);
  }

  /**
   * Moves the folder of an agent that was just archived into the archive, and returns its path there. Call this right
   * after archiving the record: an agent whose folder is in `agents/` counts as restored. `agent` is the record from
   * before.
   */
  archiveFolder(agent: Agent, place = this.archivePlace(agent)): string {
    archive.archiveFolder(this, agent, place);
    return place;
  }

  /**
   * Moves the agent's work to the same archive folder. Call this once its containers are gone. `agent` is the record
   * from before.
   */
  archiveWork(agent: Agent, place: string): void {
    archive.archiveWork(this, agent, place);
  }

  /** Removes a deleted person's area and the folders of their computers. Call this once the containers are gone. */
  removeUserFolders(userId: string): void {
    folders.removeUserFolders(this, userId);
  }

  /**
   * Removes the private folders of a deleted round's computers. Call this once their containers are gone. The round's
   * work folders stay, like the files of any deleted chat.
   */
  removeRoundPrivate(chatId: string): void {
    folders.removeRoundPrivate(this, chatId);
  }

  // Whole files

  writeFile(
    agentId: string,
    file: 'AGENT.md' | 'MEMORY.md',
    text: string,
    author: string,
    options: lifecycle.ChangeOptions = {},
  ): { agent: Agent; commit: string | null } {
    return editing.writeAgentFile(this, agentId, file, text, author, options);
  }

  /**
   * Replaces the instructions or the memory that all agents share. With `keepsFacts`, the long-term memory keeps the
   * facts of removed lines, because these have moved to another file.
   */
  writeNorvFile(
    file: 'NORV.md' | 'MEMORY.md',
    text: string,
    author: string,
    options: { keepsFacts?: boolean } = {},
  ): string | null {
    return editing.writeNorvFile(this, file, text, author, options);
  }

  /** The agent's voice settings; null if its file has none or is broken. */
  voice(agentId: string): VoiceConfig | null {
    return editing.readAgentVoice(this, agentId);
  }

  /** Changes the given voice settings. A value that is null or empty removes the setting. */
  setVoice(agentId: string, patch: editing.VoicePatch, author: string): { commit: string | null } {
    return editing.setAgentVoice(this, agentId, patch, author);
  }

  /** Changes the voices of several agents with one commit. */
  setVoices(
    patches: ReadonlyMap<string, editing.VoicePatch>,
    author: string,
  ): Promise<{ commit: string | null }> {
    return editing.setVoices(this, patches, author);
  }

  // Memory

  /** The text of a memory file. `agent` counts only for the scope `agent`, `userId` for a person or a round. */
  memory(scope: memory.MemoryFileScope, agent: Agent | null, userId?: string | null): string {
    return memory.readMemory(this, { scope, agent, userId });
  }

  /** Throws `HttpError` 409 if the memory file is not valid UTF-8 and therefore must not be rewritten. */
  assertMemoryEditable(place: memory.MemoryPlace): void {
    memory.assertMemoryEditable(this, place);
  }

  /** Replaces the whole memory of a person, or of a round by its chat's id. These files are not versioned. */
  writePersonMemory(userId: string, text: string): void {
    memory.writePersonMemory(this, userId, text);
  }

  /** Adds a fact. `written` is false if the memory already has it. */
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

  /** Removes the line that says the same as the fact, but no longer one. `ok` is false if there is none. */
  forget(
    scope: memory.MemoryFileScope,
    agent: Agent | null,
    fact: string,
    author: string,
    message: string,
    userId?: string | null,
  ): { ok: boolean; commit: string | null } {
    return memory.replaceFact(this, { scope, agent, userId }, fact, null, { author, message });
  }

  /** Replaces the line that says the same as the fact, or removes it if `next` is null. */
  replaceFact(place: memory.MemoryPlace, fact: string, next: string | null, message: string): boolean {
    return memory.replaceFact(this, place, fact, next, { author: 'human', message }).ok;
  }

  /**
   * The instructions and memory that every run for this person or round gets. A person's own memory is included only in
   * runs for that person, and never in a round.
   */
  norvContext(principal: string): prompts.SharedContext {
    return prompts.norvContext(this, principal);
  }

  /** The same, together with the agent's own memory. */
  promptContext(agent: Agent, principal: string): PromptContext {
    return prompts.promptContext(this, agent, principal);
  }

  /** Commits one file of the data folder and nothing else. A failure is logged and returns null. */
  commitFile(file: string, author: string, message: string): string | null {
    return commits.commitAll(this, author, message, [file]);
  }
}
