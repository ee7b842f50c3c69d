import { closeSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { replaceFile } from '../files/durable-file.ts';
import { sha256Hex } from '../sha256.ts';
import { splitNul } from './operations.ts';
import { packObjects } from './packing.ts';
import { type GitCommand, GitFailed, git, type Repository } from './run.ts';
import {
  type CommitBase,
  HASH,
  NEW_INDEX,
  pause,
  SharedRepository,
  type Tip,
  writeCopy,
} from './shared-repository.ts';
import { GitConfigRefused, GitRepositoryBroken, SUBMODULE_KEY } from './texts.ts';
import { removeTree } from './work-files.ts';

/** The settings that `git init` writes. They only describe the repository's format and can't start a program. */
const LOCAL_CONFIG_ALLOWED = new Set([
  'core.repositoryformatversion',
  'core.filemode',
  'core.bare',
  'core.logallrefupdates',
  'core.ignorecase',
  'core.precomposeunicode',
  'core.symlinks',
  'extensions.objectformat',
  'extensions.refstorage',
]);

/** Other files in `.git` that affect how git reads the repository. */
const SMALL_FILES = [['info', 'exclude'], ['info', 'attributes'], ['shallow']];

/** Up to this many new objects are copied back as single files, and more of them as one pack. */
const MAX_LOOSE = 500;
const HASH_LENGTH = 40;

/** The copy of the project's own index. An index above the limit counts as damaged. */
const SHARED_INDEX = 'shared-index';
const MAX_INDEX_BYTES = 256 * 1024 * 1024;

/**
 * The daemon's private copy of a project's repository, in which git works. No container can reach it, and its settings
 * have been checked. Before a command, commits made in containers are copied from the project's own `.git`. Afterwards,
 * new commits are copied back, so that the daemon and the agents share one history.
 */
export class PrivateCopy {
  readonly shared: SharedRepository;
  private readonly repository: Required<Pick<Repository, 'folder' | 'gitDir'>>;
  private readonly preparing = queue();
  /** The result of the last check of the project's settings. */
  private checked: { text: string; listed: string; refused: string[] } | null = null;
  /** The newest commit whose objects have all been copied here. */
  private known: string | null = null;

  constructor(root: string, folder: string) {
    this.shared = new SharedRepository(root);
    this.repository = { folder: root, gitDir: folder };
  }

  /** Runs git with the project's work files, or with those of another folder. */
  git(command: GitCommand, workTree?: string): Promise<string> {
    return git({ ...this.repository, ...(workTree && { folder: workTree }) }, command);
  }

  /** The path of a file in the private copy. */
  at(...names: string[]): string {
    return join(this.repository.gitDir, ...names);
  }

  /**
   * Updates the private copy, and returns the project's branch and commit. Throws for settings that could start
   * programs.
   */
  prepared(): Promise<Tip> {
    return this.preparing(async () => {
      if (!this.shared.has(['.git', 'HEAD'])) await this.create();
      for (const folder of ['objects/pack', 'refs', 'info']) mkdirSync(this.at(folder), { recursive: true });
      if (!existsSync(this.at('HEAD'))) this.setHead(null);
      await this.checkSettings().catch(rethrowAsBroken);
      for (const path of SMALL_FILES) this.put(path, this.shared.read(path));
      const tip = this.shared.tip();
      // After a restart, HEAD contains the last commit that was copied.
      this.known ??= HASH.exec(readFileSync(this.at('HEAD'), 'utf8').trim())?.[0] ?? null;
      if (tip.commit !== null && tip.commit !== this.known) {
        await this.takeOver([tip.commit]).catch(rethrowAsBroken);
        this.known = tip.commit;
      }
      return tip;
    });
  }

  /** Like `prepared`, and also copies the project's index and the commits of an unfinished merge. */
  async preparedForCommit(): Promise<CommitBase> {
    const base = this.shared.commitBase(await this.prepared());
    if (base.mergeHeads.length > 0)
      await this.preparing(() => this.takeOver(base.mergeHeads)).catch(rethrowAsBroken);
    rmSync(this.at(SHARED_INDEX), { force: true });
    const index = this.shared.open(['index']);
    if (index && index.size > MAX_INDEX_BYTES) closeSync(index.handle);
    else if (index) await writeCopy(index, this.at(SHARED_INDEX));
    return base;
  }

  /** The path of the index that `preparedForCommit` copied; null if the project has none. */
  sharedIndexCopy(): string | null {
    return existsSync(this.at(SHARED_INDEX)) ? this.at(SHARED_INDEX) : null;
  }

  /**
   * Copies the index and the new commit, if there is one, to the project's own repository. Returns false if agents have
   * used git since `from`.
   */
  async handBack(from: CommitBase, commit: string | null): Promise<boolean> {
    if (commit !== null) await this.handBackObjects(from, commit);
    await this.shared.add([NEW_INDEX], this.at('index'), true);
    for (let attempt = 0; attempt < 100; attempt++) {
      const outcome = this.shared.publish(from, commit);
      if (outcome === 'done') this.known = commit ?? this.known;
      if (outcome !== 'locked') return outcome === 'done';
      await wait(100);
    }
    throw new Error('Das Git-Repo des Projekts ist gesperrt');
  }

  /**
   * Packs the single objects once there are many. Returns whether there is enough left for another pack. No other command
   * may be using the index.
   */
  pack(isRead: () => boolean): Promise<boolean> {
    return this.preparing(async () => this.known !== null && packObjects(this, this.known, isRead));
  }

  /** Copies a pack to the project's own repository. */
  async handBackPack(name: string): Promise<void> {
    // Copy the index file last, because git ignores a pack without it.
    for (const ending of ['pack', 'idx']) {
      const path = ['objects', 'pack', `pack-${name}.${ending}`];
      await this.shared.add(path, this.at(...path));
    }
  }

  /** Deletes the private copy. Everything in it also exists in the project's own repository. */
  forget(): Promise<void> {
    return this.preparing(() => this.empty());
  }

  /** Sets the commit with which git compares the index. The private copy has no branches. */
  setHead(commit: string | null): void {
    this.put(['HEAD'], `${commit ?? 'ref: refs/heads/main'}\n`);
  }

  private async handBackObjects(from: CommitBase, commit: string): Promise<void> {
    const since = [from.commit ?? [], from.mergeHeads].flat().map((parent) => `^${parent}`);
    const list = await this.git({
      args: ['rev-list', '--objects', '--no-object-names', commit, ...since],
      bulk: true,
    });
    const objects = list.length < MAX_LOOSE * HASH_LENGTH ? list.trim().split('\n') : [];
    const loose = objects.map((hash) => ['objects', hash.slice(0, 2), hash.slice(2)]);
    if (loose.length > 0 && loose.every((path) => existsSync(this.at(...path)))) {
      for (const path of loose) await this.shared.add(path, this.at(...path));
    } else {
      const args = ['pack-objects', '-q', this.at('objects', 'pack', 'pack')];
      await this.handBackPack((await this.git({ args, input: list, bulk: true })).trim());
      await this.git({ args: ['prune-packed', '-q'], bulk: true });
    }
  }

  /** Creates the project's own repository. HEAD is written last, because it makes the repository valid. */
  private async create(): Promise<void> {
    await this.empty();
    const made = this.at('new');
    await git({ folder: this.at() }, { args: ['init', '-q', '-b', 'main', '--template=', made] });
    for (const path of ['objects/info', 'objects/pack', 'refs/heads', 'refs/tags', 'info']) {
      this.shared.makeFolder(path.split('/'));
    }
    for (const name of ['config', 'HEAD']) await this.shared.add([name], join(made, '.git', name), true);
    await removeTree(made);
  }

  private async empty(): Promise<void> {
    await removeTree(this.at());
    mkdirSync(this.at(), { recursive: true });
    this.checked = null;
    this.known = null;
  }

  /**
   * Checks a copy of the project's settings and then uses exactly this copy, so that agents can't change them in
   * between.
   */
  private async checkSettings(): Promise<void> {
    const text = this.shared.read(['config']);
    if (text === null) throw new GitRepositoryBroken();
    if (text !== this.checked?.text) {
      this.put(['settings'], text);
      const listed = await this.git({ args: ['config', '--file', this.at('settings'), '--null', '--list'] });
      const entries = splitNul(listed).map((entry) => entry.split('\n'));
      const keys = new Set(entries.map(([key = '']) => key.toLowerCase()));
      this.checked = { text, listed, refused: [...keys].filter((key) => !LOCAL_CONFIG_ALLOWED.has(key)) };
      if (this.checked.refused.length === 0) this.put(['config'], text);
    }
    const { listed, refused } = this.checked;
    const all = this.shared.has(['.gitmodules']) ? [...refused, `${SUBMODULE_KEY} .gitmodules`] : refused;
    if (all.length > 0) throw new GitConfigRefused(all, shortHash(listed + all.join('\0')));
  }

  /** Copies the objects that containers have added to the project's repository. */
  async takeOver(commits: readonly string[]): Promise<void> {
    // Copy single objects first. If git packs one of them meanwhile, it is in a pack that is listed afterwards.
    for (const hash of await this.newObjects()) {
      await this.take(['objects', hash.slice(0, 2), hash.slice(2)]);
      await pause();
    }
    for (const name of this.shared.names(['objects', 'pack'])) {
      const pack = /^(pack-[0-9a-f]{40,64})\.pack$/.exec(name)?.[1];
      if (pack === undefined || existsSync(this.at('objects', 'pack', `${pack}.idx`))) continue;
      await this.take(['objects', 'pack', name]);
      // Create the pack's index anew, which also verifies every object.
      await this.git({ args: ['index-pack', this.at('objects', 'pack', name)], bulk: true });
      await this.git({ args: ['prune-packed', '-q'], bulk: true });
    }
    const before = this.known === null ? [] : [`^${this.known}`];
    await this.git({ args: ['rev-list', '--objects', '--quiet', ...commits, ...before], bulk: true });
  }

  /** The single objects of the project's repository that the private copy has neither as such nor in a pack. */
  private async newObjects(): Promise<string[]> {
    const hashes: string[] = [];
    for (const hash of await this.shared.looseObjects()) {
      if (!existsSync(this.at('objects', hash.slice(0, 2), hash.slice(2)))) hashes.push(hash);
      await pause();
    }
    const hasPacks = readdirSync(this.at('objects', 'pack')).some((name) => name.endsWith('.idx'));
    if (hashes.length === 0 || !hasPacks) return hashes;
    const args = ['cat-file', '--batch-check=%(objectname)'];
    const found = await this.git({ args, input: hashes.map((hash) => `${hash}\n`).join(''), bulk: true });
    return found.split('\n').flatMap((line) => (line.endsWith(' missing') ? (line.split(' ')[0] ?? []) : []));
  }

  private async take(path: string[]): Promise<void> {
    const file = this.shared.open(path);
    if (!file) return;
    const part = this.at('part');
    rmSync(part, { force: true });
    await writeCopy(file, part);
    mkdirSync(this.at(...path.slice(0, -1)), { recursive: true });
    renameSync(part, this.at(...path));
  }

  /** Writes or deletes a small file. The file is replaced atomically, because git may be reading it. */
  private put(path: readonly string[], text: string | null): void {
    const target = this.at(...path);
    if (text === null) {
      rmSync(target, { force: true });
    } else if (!existsSync(target) || readFileSync(target, 'utf8') !== text) {
      replaceFile(target, `${target}.part`, text, { flush: false });
    }
  }
}

/**
 * Reports that the project's repository is damaged, if git refused its data. A git command that was stopped or could
 * not start says nothing about the repository.
 */
function rethrowAsBroken(error: unknown): never {
  throw error instanceof GitFailed && error.status !== null ? new GitRepositoryBroken(error) : error;
}

/** A short hash that identifies a state, so that people are told about it only once. */
export function shortHash(text: string): string {
  return sha256Hex(text).slice(0, 16);
}

/** Creates a queue that runs asynchronous functions one after another. */
export function queue(): <T>(work: () => Promise<T>) => Promise<T> {
  let last: Promise<unknown> = Promise.resolve();
  return (work) => {
    const next = last.then(work);
    last = next.catch(() => {});
    return next;
  };
}
