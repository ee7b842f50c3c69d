import { join, resolve } from 'node:path';
import type { Agent, AgentFiles, HistoryEntry } from '@norv/shared/records/agent';
import type { VoiceConfig } from './config/agent-schema.ts';
import * as layout from './config/layout.ts';
import type { AgentChange, ChangeOptions, NewAgentFolder } from './config/lifecycle.ts';
import type { MemoryFileScope, SharedContext } from './config/memory-files.ts';
import type { Engine } from './engine/index.ts';
import type { AgentWithChat } from './engine/types.ts';
import type { Git } from './git.ts';
import { missing } from './neighbours/missing.ts';
import { EMPTY_CONTEXT, type PromptContext } from './prompts/context.ts';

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

  constructor(engine: Engine) {
    this.engine = engine;
    this.root = resolve(engine.cfg.dataDir);
  }

  // Start and end

  /** Puts the data folder in order. `git` is false where it isn't installed. */
  init(): { migrated: number; git: boolean } {
    return { migrated: 0, git: true };
  }

  /** Brings the index in line with the files. `commitAs` is the author of what was changed outside; null commits nothing. */
  sync(_options: { commitAs?: string | null } = {}): { changed: string[] } {
    return { changed: [] };
  }

  /** Follows changes that are made with other programs. */
  watch(_intervalMs = 5_000): void {}

  stop(): void {}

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
  create(_values: NewAgentFolder, _createdBy = 'human', _userId: string | null = null): AgentWithChat {
    return missing('Agenten-Ordner');
  }

  /** Changes fields of an agent's file; the values come as they were sent. `commit` is null when nothing differs. */
  change(
    _agentId: string,
    _patch: AgentChange,
    _author: string,
    _message?: string,
    _options: ChangeOptions = {},
  ): { agent: Agent; commit: string | null } {
    return missing('Agenten-Ordner');
  }

  /**
   * Moves the agent's folder into the archive and returns the place. The caller marks the agent as archived in the
   * same step: a folder that is back counts as an agent that is back.
   */
  archiveFolder(_agent: Agent): string {
    return missing('Agenten-Ordner');
  }

  /** Moves its work to the same place, once its computers are gone. `agent` is the record from before. */
  archiveWork(_agent: Agent, _archive: string): void {}

  /** Removes a person's area, once their computers are gone. */
  removeUserFolders(_userId: string): void {}

  /** Removes what only the computers of a deleted round held, once they are gone. */
  removeRoundPrivate(_chatId: string): void {}

  // Whole files

  /** What the interface shows of an agent's files to this person. */
  files(_agentId: string, _userId: string): AgentFiles {
    return missing('Agenten-Ordner');
  }

  writeFile(
    _agentId: string,
    _file: 'AGENT.md' | 'MEMORY.md',
    _text: string,
    _author: string,
    _options: ChangeOptions = {},
  ): { agent: Agent; commit: string | null } {
    return missing('Agenten-Ordner');
  }

  /** Writes the instructions for all, or the shared memory. */
  writeNorvFile(_file: 'NORV.md' | 'MEMORY.md', _text: string, _author: string): string | null {
    return missing('Agenten-Ordner');
  }

  /** How the agent sounds in calls, as far as its file says. */
  voice(_agentId: string): VoiceConfig | null {
    return null;
  }

  /** Values that are null or empty go; those not given stay. */
  setVoice(
    _agentId: string,
    _patch: { [Key in keyof VoiceConfig]?: unknown },
    _author: string,
  ): { commit: string | null } {
    return missing('Agenten-Ordner');
  }

  // History; without an agent that of the shared files

  history(_agentId: string | null, _n = 50): HistoryEntry[] {
    return [];
  }

  diff(_agentId: string | null, _hash: string): string {
    return missing('Agenten-Ordner');
  }

  reset(_agentId: string | null, _hash: string, _author = 'human'): { commit: string | null } {
    return missing('Agenten-Ordner');
  }

  // Memory

  /** The text of a memory file. `agent` counts only for the scope `agent`, `userId` for a person or a round. */
  memory(_scope: MemoryFileScope, _agent: Agent | null, _userId?: string | null): string {
    return '';
  }

  /** Replaces the memory of a person, or of a round by its chat's id. */
  writePersonMemory(_userId: string, _text: string): void {}

  /** Adds a fact; `written` is false when it stood there already. */
  remember(
    _scope: MemoryFileScope,
    _agent: Agent | null,
    _fact: string,
    _author: string,
    _message: string,
    _userId?: string | null,
    _section?: string | null,
  ): { written: boolean; commit: string | null } {
    return missing('Agenten-Ordner');
  }

  /** Removes the one line that says this; not `ok` when none or several do. */
  forget(
    _scope: MemoryFileScope,
    _agent: Agent | null,
    _fact: string,
    _author: string,
    _message: string,
    _userId?: string | null,
  ): { ok: boolean; commit: string | null } {
    return missing('Agenten-Ordner');
  }

  /** What every run for this person or round is told. */
  norvContext(_principal: string): SharedContext {
    return { norvInstructions: '', norvMemory: '', personMemory: '', groupMemory: '' };
  }

  /** The same, with the agent's own memory. */
  promptContext(_agent: Agent, _principal: string): PromptContext {
    return EMPTY_CONTEXT;
  }

  /**
   * Ends every change: the index follows the files, everything is committed, noted and announced. Null without git
   * or when there was nothing to commit.
   */
  commit(_author: string, _message: string, _agentId: string | null = null): string | null {
    return null;
  }
}
