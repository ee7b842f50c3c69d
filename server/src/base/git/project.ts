import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { HistoryEntry } from '@norv/shared/records/agent';
import { cut } from '@norv/shared/text';
import { identityOf } from './authors.ts';
import {
  excluded,
  existsIn,
  ignored,
  LITERAL,
  log,
  nestedRepositories,
  run,
  type Steps,
  show,
  splitNul,
} from './operations.ts';
import { PrivateCopy, queue, shortHash } from './private-copy.ts';
import { type GitCommand, GitFailed } from './run.ts';
import { type CommitBase, pause, type Tip } from './shared-repository.ts';
import { adoptStaged, restageOthers } from './staged.ts';
import { GitBusy, GitConfigRefused, GitRepositoryBroken, SUBMODULE_KEY } from './texts.ts';
import { REBASE } from './unfinished.ts';
import { assertNoPipes, copyWorkFiles, removeTree } from './work-files.ts';

interface Change {
  path: Buffer;
  /** `rules` are files that determine how git stores the other files. */
  kind: 'removed' | 'rules' | 'file';
}

const RULES = Buffer.from('.gitattributes');

const EVERYTHING: readonly string[] = ['.'];

/**
 * Versions a project whose folder and `.git` agents can write from their containers. Git works in a private copy of the
 * repository. The contents of files are read through open folder handles and never by path, because a container could
 * replace a folder by a link.
 */
export class ProjectRepository {
  readonly root: string;
  private readonly copy: PrivateCopy;
  /** Queues the commands that use the index. */
  private readonly inTurn = queue();
  /** The commit whose files were last searched for nested repositories. */
  private searched: string | null = null;
  private startedAnew = false;
  /** The files that were in conflict when the index was last read. */
  private conflicts: ReadonlySet<string> = new Set();

  /** `folder` is where the private copy lies. No container may mount it. */
  constructor(root: string, folder: string) {
    this.root = root;
    this.copy = new PrivateCopy(root, folder);
  }

  /** The uncommitted paths that are not ignored, in the whole project or below the given paths. */
  changed(paths = EVERYTHING): Promise<string[]> {
    return this.withIndex(async () => {
      const changes = await this.changes(paths);
      return [...new Set(changes.map(({ path }) => path.toString()))];
    }, paths);
  }

  /** The untracked paths below a folder that are ignored. A folder's path ends in "/". */
  ignored(path: string): Promise<string[]> {
    return this.withIndex(() => this.all(ignored(path)));
  }

  /** The paths among the given ones that are ignored. */
  async excluded(paths: readonly string[]): Promise<string[]> {
    return paths.length === 0 ? [] : this.withIndex(() => this.all(excluded(paths)));
  }

  /** The commits that touch the paths, newest first. */
  async log(paths: readonly string[], n = 50): Promise<HistoryEntry[]> {
    const tip = await this.readable();
    return tip?.commit ? this.all(log(paths, n, tip.commit)) : [];
  }

  /** The patch of one commit, limited to the paths. */
  async show(hash: string, paths: readonly string[]): Promise<string> {
    await assertNoPipes(this.root);
    await this.copy.prepared();
    return this.all(show(hash, paths));
  }

  async existsIn(hash: string, path: string): Promise<boolean> {
    return (await this.readable()) !== null && this.all(existsIn(hash, path));
  }

  /**
   * Commits like `git add -A` and `git commit`: files that an agent added with `-f` are included, and an unfinished
   * merge is concluded. With `paths`, only those are committed and everything else stays staged; like git, this is
   * refused during a merge. With `text`, the only changed file is committed with it, because others may have written the
   * file since. Returns null when there is nothing to commit. Throws `GitBusy` during a rebase, and while a conflict is
   * unsolved. Commits nothing if `isOutdated` returns true after the files were read.
   */
  async commit(
    author: string,
    message: string,
    paths = EVERYTHING,
    text?: string,
    isOutdated = () => false,
  ): Promise<string | null> {
    if (paths.length === 0) return null;
    const isPartial = !paths.includes('.');
    return this.withIndex(async (first) => {
      for (let base = first, attempt = 1; ; attempt++) {
        const changes = await this.changes(paths);
        if (changes.length === 0 && (isPartial || base.mergeHeads.length === 0)) return null;
        this.refuseWhileBusy(changes);
        if (isPartial) this.refuseDuringMerge(base);
        await this.stage(changes, text);
        if (isOutdated()) return null;
        const commit = await this.commitIndex(base, author, message);
        if (isPartial) await restageOthers(this.copy, await this.treeOf(base), paths);
        if (await this.copy.handBack(base, commit)) {
          // The new commit contains no nested repository, because `matchIndex` and `changes` refuse them.
          this.searched = commit ?? this.searched;
          return commit;
        }
        if (attempt === 20) throw new Error('Im Git-Repo des Projekts wird ständig gearbeitet');
        base = await this.matchIndex(paths);
      }
    }, paths);
  }

  /**
   * Packs the single objects once there are many. Call it after commits. Removes none while `isRead` returns true, because
   * another program is reading the project's folder. Returns whether there is enough left for another pack.
   */
  pack(isRead: () => boolean): Promise<boolean> {
    return this.inTurn(() => this.copy.pack(isRead));
  }

  private refuseWhileBusy(changes: readonly Change[]): void {
    const isUnsolved = ({ path }: Change) =>
      this.conflicts.has(path.toString('latin1')) && this.copy.shared.hasConflictMarkers(path);
    if (REBASE.some((name) => this.copy.shared.has(['.git', name])) || changes.some(isUnsolved)) {
      throw new GitBusy();
    }
  }

  private refuseDuringMerge({ mergeHeads }: CommitBase): void {
    if (mergeHeads.length === 0 && !this.copy.shared.has(['.git', 'CHERRY_PICK_HEAD'])) return;
    throw new Error(
      'Im Git-Repo des Projekts ist ein Merge oder Cherry-Pick offen — die Änderung kommt in den nächsten vollständigen Commit.',
    );
  }

  /** Creates a commit from the index without moving a branch to it. Null if there is nothing to commit. */
  private async commitIndex(base: CommitBase, author: string, message: string): Promise<string | null> {
    const tree = await this.line({ args: ['write-tree'] });
    if (base.mergeHeads.length === 0 && tree === (await this.treeOf(base))) return null;
    const parents = (await this.parents(base)).flatMap((parent) => ['-p', parent]);
    return this.line({
      args: ['commit-tree', ...parents, '-F', '-', tree],
      author: identityOf(author),
      input: `${message.trim()}\n`,
    });
  }

  /**
   * The parents of the next commit. Like git, leaves out a parent that is an ancestor of another one, unless the merge
   * was begun with `--no-ff`.
   */
  private async parents({ commit, mergeHeads }: CommitBase): Promise<string[]> {
    const parents = [commit ?? [], mergeHeads.map((head) => `${head}^{commit}`)].flat();
    if (parents.length < 2 || this.copy.shared.read(['MERGE_MODE'], 4096) === 'no-ff') return parents;
    return (await this.line({ args: ['merge-base', '--independent', ...parents] })).split('\n');
  }

  /** The tree of the newest commit, or the empty tree before the first one. */
  private treeOf({ commit }: Tip): Promise<string> {
    return this.line({ args: commit ? ['rev-parse', `${commit}^{tree}`] : ['mktree'] });
  }

  /**
   * The newest commit, or null if the agents left no readable repository. Throws for refused settings, so that people
   * are told about them.
   */
  private async readable(): Promise<Tip | null> {
    try {
      return await this.copy.prepared();
    } catch (error) {
      if (error instanceof GitConfigRefused) throw error;
      return null;
    }
  }

  /**
   * Runs `work` with an index that contains the newest commit and the changes that agents have staged below `paths`.
   */
  private withIndex<T>(work: (base: CommitBase) => Promise<T>, paths = EVERYTHING): Promise<T> {
    return this.inTurn(async () => {
      try {
        const result = await work(await this.matchIndex(paths));
        this.startedAnew = false;
        return result;
      } catch (error) {
        // The private copy contains nothing that the project's repository lacks, so if it is damaged, create it anew.
        const failure = error instanceof GitRepositoryBroken ? error.cause : error;
        if (!(failure instanceof GitFailed) || failure.status === null || this.startedAnew) throw error;
        this.startedAnew = true;
        await this.copy.forget();
        return work(await this.matchIndex(paths));
      }
    });
  }

  private async matchIndex(paths: readonly string[]): Promise<CommitBase> {
    await assertNoPipes(this.root);
    const base = await this.copy.preparedForCommit();
    const { commit } = base;
    this.copy.setHead(commit);
    await this.copy.git({
      args: commit ? ['reset', '-q', '--mixed', commit] : ['read-tree', '--empty'],
      bulk: true,
    });
    const staged = await adoptStaged(this.copy, commit ?? (await this.treeOf(base)), paths);
    const { hasStaged } = staged;
    this.conflicts = staged.conflicts;
    if (hasStaged || commit !== this.searched) {
      const entries = await this.copy.git({ args: ['ls-files', '--stage', '-z'], bulk: true });
      refuseNested(nestedRepositories(splitNul(entries)));
      if (!hasStaged) this.searched = commit;
    }
    return base;
  }

  /** The paths whose index entry differs from the newest commit or from the work file. */
  private async changes(paths: readonly string[]): Promise<Change[]> {
    const output = await this.copy.git({
      args: [LITERAL, 'status', '--porcelain', '-z', '--no-renames', '--untracked-files=all', '--', ...paths],
      encoding: 'latin1',
      bulk: true,
    });
    const changes: Change[] = [];
    const nested: string[] = [];
    for (let at = 0; at < output.length; ) {
      const end = output.indexOf('\0', at);
      const path = Buffer.from(output.slice(at + 3, end), 'latin1');
      // For a nested repository, git reports only its folder.
      if (output[end - 1] === '/') nested.push(path.subarray(0, -1).toString());
      const isRules = path.subarray(path.lastIndexOf('/') + 1).equals(RULES);
      // After `git rm --cached`, a file that is not ignored is listed a second time, as new.
      const isRemoved = output.slice(at, at + 2).includes('D');
      changes.push({ path, kind: isRemoved ? 'removed' : isRules ? 'rules' : 'file' });
      at = end + 1;
      await pause();
    }
    refuseNested(nested);
    return changes;
  }

  /** Adds the changes to the index. With `text`, this is the content of the changed file. */
  private async stage(changes: readonly Change[], text?: string): Promise<void> {
    const of = (kind: Change['kind']) =>
      changes.filter((change) => change.kind === kind).map(({ path }) => path);
    const removed = of('removed');
    if (removed.length > 0) {
      const input = removed.map((path) => `${path.toString('latin1')}\0`).join('');
      await this.copy.git({
        args: ['update-index', '--force-remove', '-z', '--stdin'],
        input,
        encoding: 'latin1',
      });
    }
    const paths = [...of('rules'), ...of('file')];
    const folder = this.copy.at('files');
    for (let next = 0; next < paths.length; ) {
      if (existsSync(folder)) await removeTree(folder);
      mkdirSync(folder);
      next = await copyWorkFiles(this.copy.shared, paths, next, folder);
      const [path] = paths;
      if (text !== undefined && path) {
        const copy = join(folder, path.toString());
        // A container may have put a link in the file's place.
        rmSync(copy, { force: true });
        writeFileSync(copy, text, { flag: 'wx' });
      }
      // `-f` is needed because ignored files were already left out, and the ignore rules must not apply again.
      await this.copy.git({ args: ['add', '-f', '--ignore-removal', '.'], bulk: true }, folder);
    }
    if (existsSync(folder)) await removeTree(folder);
    await this.refresh();
  }

  /**
   * Stores the files' current sizes and times in the index, so that later commands need not compare the contents again.
   */
  private async refresh(): Promise<void> {
    try {
      await this.copy.git({ args: ['update-index', '-q', '--refresh'], bulk: true });
    } catch (error) {
      // Exit code 1 means that a file has changed again.
      if (!(error instanceof GitFailed) || error.status !== 1) throw error;
    }
  }

  private async line(command: GitCommand): Promise<string> {
    return (await this.copy.git(command)).trim();
  }

  private all<T>(steps: Steps<T>): Promise<T> {
    return run(steps, (command) => this.copy.git(command));
  }
}

function refuseNested(folders: readonly string[]): void {
  if (folders.length === 0) return;
  const keys = folders.slice(0, 20).map((folder) => `${SUBMODULE_KEY} ${cut(folder, 200)}`);
  throw new GitConfigRefused(keys, shortHash(keys.join('\0')));
}
