/**
 * The git settings and branches of each device project, in `git.json` of its data home, and the lock for all git work in
 * a project.
 */

import { randomBytes } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fields, parseJson } from '@norv/shared/json';
import type { NorvBranch } from '@norv/shared/records/project';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { KeyedQueue } from '#base/async/keyed-queue.ts';
import { replaceFile } from '#base/files/durable-file.ts';
import { removeTree } from '#base/git/work-files.ts';
import { guardFileWrite } from '#db/outage.ts';
import type { Engine } from '#engine/index.ts';
import type { AccessKind } from './runner.ts';

export interface GitConfig {
  /** Null until the owner or a check has set it. Without credentials. */
  remote: string | null;
  /** The base branch that the owner set. */
  branch: string | null;
  /** Whether tasks continue in a git clone while the device is off. */
  offlineGit: boolean;
  prefer: 'auto' | 'deploy-key';
  deployKeyPublic: string | null;
  /** The time and the result of the last access check. A null error means success. */
  checkedAt: Timestamp | null;
  checkError: string | null;
  checkedWith: AccessKind | null;
  checkedRemote: string | null;
  /** The connection that the last check chose among several. */
  githubConnectionId: string | null;
  /** Oldest first. Branches that are done stay in the list, so that their names are not used again. */
  branches: NorvBranch[];
}

const FILE = 'git.json';
/** Folders for the time of one operation: a clone in preparation, and the copy of a task's clone. */
const WORK_FOLDERS = { prepare: '.prep-', snapshot: '.snap-' } as const;

export class GitSettings {
  readonly #engine: Pick<Engine, 'emit' | 'projects'>;
  /** The operations, by project id. */
  readonly #queues = new KeyedQueue();

  constructor(engine: Pick<Engine, 'emit' | 'projects'>) {
    this.#engine = engine;
  }

  /**
   * Runs an operation after the project's earlier ones. Use it for everything that changes the settings or uses the
   * private clone. An operation must not wait for another one of the same project, because neither would ever end.
   */
  exclusive<T>(projectId: string, operation: () => T | Promise<T>): Promise<T> {
    return this.#queues.run(projectId, async () => {
      await this.#removeLeftovers(projectId);
      return operation();
    });
  }

  /** The settings as last saved. A missing or broken file reads as the defaults. */
  load(projectId: string): GitConfig {
    const stored = fields(parseJson(this.#text(projectId)));
    const config: GitConfig = { ...defaults(), ...stored };
    return Array.isArray(config.branches) ? config : { ...config, branches: [] };
  }

  save(projectId: string, config: GitConfig): void {
    const home = this.#home(projectId);
    const path = join(home, FILE);
    guardFileWrite(() => {
      mkdirSync(home, { recursive: true });
      // An incomplete file would lose all branches.
      replaceFile(path, `${path}.part`, JSON.stringify(config, null, 2));
    });
    this.#engine.emit({ type: 'project.git', projectId });
  }

  /** Reads, changes and saves the settings in one step. */
  mutate(projectId: string, change: (config: GitConfig) => void): GitConfig {
    const config = this.load(projectId);
    change(config);
    this.save(projectId, config);
    return config;
  }

  /** Changes the record of one branch. */
  mutateBranch(projectId: string, name: string, change: Partial<NorvBranch>): void {
    this.mutate(projectId, ({ branches }) => {
      const record = branches.find((branch) => branch.name === name);
      if (record) Object.assign(record, change);
    });
  }

  /** The path of a new folder for one operation, which removes it. */
  workFolder(projectId: string, use: keyof typeof WORK_FOLDERS): string {
    return join(this.#home(projectId), WORK_FOLDERS[use] + randomBytes(4).toString('hex'));
  }

  #home(projectId: string): string {
    return join(this.#engine.projects.deviceRoot, projectId);
  }

  #text(projectId: string): string | null {
    try {
      return readFileSync(join(this.#home(projectId), FILE), 'utf8');
    } catch {
      return null;
    }
  }

  /** Removes the folders of operations that were interrupted when the daemon ended. */
  async #removeLeftovers(projectId: string): Promise<void> {
    const home = this.#home(projectId);
    let names: string[];
    try {
      names = readdirSync(home);
    } catch {
      return;
    }
    for (const name of names) {
      if (!Object.values(WORK_FOLDERS).some((prefix) => name.startsWith(prefix))) continue;
      await removeTree(join(home, name)).catch((error) => console.warn('[norvd] Git-Reste', error));
    }
  }
}

function defaults(): GitConfig {
  return {
    remote: null,
    branch: null,
    offlineGit: false,
    prefer: 'auto',
    deployKeyPublic: null,
    checkedAt: null,
    checkError: null,
    checkedWith: null,
    checkedRemote: null,
    githubConnectionId: null,
    branches: [],
  };
}
