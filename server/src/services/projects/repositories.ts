/**
 * The git repositories of the root projects in the data folder. Sub-projects live in their root's repository.
 *
 * All work on one repository runs in that root's queue, in the order in which it was asked for; only commits of single
 * files go before a full commit. A failed commit is logged and never fails the change that it was to record. Agents can
 * write a repository's settings: while git refuses them, the root and its sub-projects carry a warning.
 */

import { join, posix } from 'node:path';
import { errorText } from '@norv/shared/errors';
import type { HistoryEntry } from '@norv/shared/records/agent';
import { whoActs } from '#base/acting-person.ts';
import { KeyedQueue } from '#base/async/keyed-queue.ts';
import { Slots } from '#base/child-run/slots.ts';
import {
  FolderMissing,
  Git,
  GitBusy,
  GitConfigRefused,
  gitConfigWarning,
  maskedGitKey,
  type ProjectRepository,
  SUBMODULE_KEY,
} from '#base/git/index.ts';
import { realPath, statusOf } from '#base/safe-fs/index.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { EDITOR_MESSAGE_PREFIX } from '#services/config/commits.ts';
import { isBackupRunning } from '#services/installation/backups.ts';
import type { Projects } from './index.ts';
import { readMeta } from './meta-files.ts';
import { isInTree, META_FILES, repositoryPlace } from './paths.ts';
import { PROJECT_GITIGNORE } from './templates.ts';

/** The folder in the data folder that holds the private copy of each repository. */
const PRIVATE_COPIES = 'project-git';

/**
 * How many background commits run at the same time. Each starts a dozen processes, which blocks the event loop for some
 * milliseconds each time.
 */
const BACKGROUND_COMMITS_MAX = 2;
/** The pause after a failed attempt to pack a repository's objects. */
const PACK_PAUSE_MS = 6 * 3_600_000;
/** How often to try again while a rebase or a conflict holds commits up. */
const BUSY_RETRY_MS = 60_000;
/** The most commits that are repeated one by one. The last one contains the changes of all earlier ones. */
const MISSED_MAX = 100;

const COMMIT_FAILED = '[norvd] Projekt-Commit fehlgeschlagen';

export interface CommitOptions {
  /** Whether to wait while some other background commits are running. For changes to many projects at once. */
  inBackground?: boolean;
  /** The new text of the only file. Somebody else may have changed the file before the commit's turn comes. */
  text?: string;
  /** The person who asked the agent for the changes, if that is known. The history names them. */
  requestedBy?: string | null;
}

interface Commit {
  author: string;
  message: string;
  paths?: readonly string[];
  text?: string;
  /** The hash if the files were committed before their turn. */
  hash?: string | null;
}

export class Repositories {
  readonly #projects: Projects;
  /** All git work, by root folder. */
  readonly #queues = new KeyedQueue();
  readonly #backgroundSlots = new Slots(BACKGROUND_COMMITS_MAX);
  /** The daemon's own commits whose turn has not come yet, by root folder. Without empty entries. */
  readonly #waitingCommits = new Map<string, Set<Commit>>();
  /** The last refusal of each root's git settings. */
  readonly #gitRefusals = new Map<string, GitConfigRefused>();
  /** The roots that still have to be checked for external edits, in order, each with the author of the commit. */
  #editBacklog = new Map<string, string>();
  #backlogWorker: Promise<void> | null = null;
  /** The roots whose objects are to be packed. */
  readonly #packing = new Set<string>();
  /** The commits of each root that failed because its folder was missing. The next commit repeats them first. */
  readonly #missed = new Map<string, Commit[]>();

  /** The roots whose commits wait for the end of a rebase or a conflict. */
  readonly #busy = new Set<string>();

  constructor(projects: Projects) {
    this.#projects = projects;
  }

  /**
   * Queues a commit in the repository that holds the project folder at `path`: of all its changes, or only of `files`,
   * which are relative to that folder. Resolves to the hash, or to null if nothing was committed. Never rejects.
   */
  commit(
    path: string,
    author: string,
    message: string,
    files?: readonly string[],
    { inBackground = false, text, requestedBy }: CommitOptions = {},
  ): Promise<string | null> {
    if (files?.length === 0) return Promise.resolve(null);
    const { rootSlug, subPath } = repositoryPlace(path);
    const paths = files?.map((file) => posix.join(subPath, file));
    // The request of the person who did it may be answered before the commit's turn comes. Git takes no NUL, and the
    // author's name and the message may hold an agent's words.
    const [name = '', subject = ''] = [whoActs(author), message].map((words) => words.replaceAll('\0', ' '));
    const note = requestedBy ? `\n\nFür ${requestedBy}` : '';
    const commit: Commit = { author: name, message: `${subject}${note}`, paths, text };
    const waiting = this.#waitingCommits.get(rootSlug) ?? new Set();
    this.#waitingCommits.set(rootSlug, waiting.add(commit));
    return this.#queues
      .run(rootSlug, async () => {
        const slots = inBackground ? this.#backgroundSlots : null;
        if (slots?.tryTake() === false) await slots.wait();
        try {
          waiting.delete(commit);
          if (waiting.size === 0) this.#waitingCommits.delete(rootSlug);
          const hash = await this.#run(rootSlug, (git) => this.#commitWithMissed(git, rootSlug, commit));
          if (hash !== null) this.#packSoon(rootSlug);
          return hash;
        } finally {
          slots?.release();
        }
      })
      .catch((error) => logFailure(COMMIT_FAILED, path, error));
  }

  async #commitWithMissed(git: ProjectRepository, rootSlug: string, commit: Commit): Promise<string | null> {
    const commits = [...(this.#missed.get(rootSlug) ?? []), commit];
    this.#missed.delete(rootSlug);
    let hash: string | null = null;
    for (const [done, next] of commits.entries()) {
      const later = () => [...commits.slice(done + 1), ...(this.#waitingCommits.get(rootSlug) ?? [])];
      try {
        hash = next.hash ?? (await commitAfterFiles(git, next, later));
      } catch (error) {
        if (error instanceof FolderMissing) this.#missed.set(rootSlug, commits.slice(done));
        if (error instanceof GitBusy) this.#waitForGit(rootSlug, commits.slice(done), error);
        throw error;
      }
    }
    if (this.#busy.delete(rootSlug)) this.#setWarning(rootSlug, null);
    return hash;
  }

  /** Repeats commits once a rebase or a conflict in the project is solved, and says on its page that they wait. */
  #waitForGit(rootSlug: string, commits: Commit[], { message }: GitBusy): void {
    this.#missed.set(rootSlug, commits.slice(-MISSED_MAX));
    if (this.#busy.has(rootSlug)) return;
    this.#busy.add(rootSlug);
    this.#setWarning(rootSlug, message);
    const timer = setInterval(() => {
      const missed = [...(this.#missed.get(rootSlug) ?? [])];
      const last = missed.pop();
      if (!last || !this.#busy.has(rootSlug)) return clearInterval(timer);
      this.#missed.set(rootSlug, missed);
      this.#queues
        .run(rootSlug, () => this.#run(rootSlug, (git) => this.#commitWithMissed(git, rootSlug, last)))
        .catch((error) => error instanceof GitBusy || logFailure(COMMIT_FAILED, rootSlug, error));
    }, BUSY_RETRY_MS).unref();
  }

  #setWarning(rootSlug: string, warning: string | null): void {
    this.#projects.engine.store.setGitWarning(rootSlug, warning);
    this.#emitRepo(rootSlug);
  }

  /** Packs the repository's objects, if there are many, after the work that is queued. */
  #packSoon(rootSlug: string): void {
    if (this.#packing.has(rootSlug)) return;
    this.#packing.add(rootSlug);
    this.#queues
      .run(rootSlug, async () => {
        this.#packing.delete(rootSlug);
        // The archiver could list the packs before the new one is there, and the single objects after they are gone.
        const isRead = () => isBackupRunning(this.#projects.dataDir);
        if (isRead()) return;
        const hasMore = await this.#run(rootSlug, (git) => git.pack(isRead));
        if (hasMore) this.#packSoon(rootSlug);
      })
      .catch((error) => {
        logFailure('[norvd] Git-Verlauf des Projekts nicht gepackt', rootSlug, error);
        // Each attempt takes a while, so don't repeat it after every commit.
        this.#packing.add(rootSlug);
        setTimeout(() => this.#packing.delete(rootSlug), PACK_PAUSE_MS).unref();
      });
  }

  /**
   * Commits the meta files that were edited outside the daemon, one root after another. These roots come before those
   * of earlier requests.
   */
  commitEdits(rootSlugs: readonly string[], author: string): void {
    this.#editBacklog = new Map([...rootSlugs.map((slug) => [slug, author] as const), ...this.#editBacklog]);
    if (this.#editBacklog.size > 0) this.#backlogWorker ??= this.#workOffBacklog();
  }

  /**
   * The newest commits that touch a project folder, after its root's queued commits, with the files' paths in that
   * folder. Empty while git is refused.
   */
  async log(path: string, n: number): Promise<HistoryEntry[]> {
    const { rootSlug, subPath } = repositoryPlace(path);
    try {
      const entries = (await this.use(rootSlug, (git) => git.log(subPath ? [subPath] : [], n))) ?? [];
      if (!subPath) return entries;
      return entries.map((entry) => ({
        ...entry,
        files: entry.files.map((file) => posix.relative(subPath, file)),
      }));
    } catch (error) {
      if (error instanceof GitConfigRefused) return [];
      throw error;
    }
  }

  /**
   * Runs git commands after the root's queued commits. Resolves to null when there is no folder or no git. Sets or
   * clears the root's warning, and passes on every error including `GitConfigRefused`.
   */
  use<T>(rootSlug: string, work: (git: ProjectRepository) => Promise<T>): Promise<T | null> {
    void this.#startEditCommit(rootSlug);
    return this.#queues.run(rootSlug, () => this.#run(rootSlug, work));
  }

  /** Runs a synchronous step when no git command is running in the root and no commit is waiting. */
  async afterCommits<T>(rootSlug: string, step: () => T): Promise<T> {
    for (;;) {
      await this.#startEditCommit(rootSlug);
      const done = await this.#queues.run(rootSlug, () =>
        this.#waitingCommits.has(rootSlug) ? null : { result: step() },
      );
      if (done) return done.result;
    }
  }

  /** Drops the warning and the private copy of a root project that has left its folder. */
  forget(rootSlug: string): void {
    this.#gitRefusals.delete(rootSlug);
    this.#projects.engine.store.setGitWarning(rootSlug, null);
    this.#editBacklog.delete(rootSlug);
    this.#missed.delete(rootSlug);
    this.#queues
      .run(rootSlug, () => Git.forget(this.#privateCopy(rootSlug)))
      .catch((error) => logFailure('[norvd] Git-Kopie des Projekts nicht entfernt', rootSlug, error));
  }

  /** Resolves when no git work is running or waiting. */
  async idle(): Promise<void> {
    while (this.#backlogWorker || this.#queues.size > 0) {
      await Promise.all([this.#backlogWorker, this.#queues.idle()]);
    }
  }

  /**
   * Drops the commits of external edits that have not begun. The first one after the next start includes their changes.
   */
  stop(): void {
    this.#editBacklog.clear();
  }

  async #workOffBacklog(): Promise<void> {
    for (let [next] = this.#editBacklog.keys(); next !== undefined; [next] = this.#editBacklog.keys()) {
      await this.#startEditCommit(next);
    }
    this.#backlogWorker = null;
  }

  /** Immediately commits external edits in the root, if that is still to be done. Never rejects. */
  async #startEditCommit(rootSlug: string): Promise<void> {
    const author = this.#editBacklog.get(rootSlug);
    if (author === undefined) return;
    this.#editBacklog.delete(rootSlug);
    await this.#queues
      .run(rootSlug, () => this.#run(rootSlug, (git) => this.#commitEditedFiles(git, rootSlug, author)))
      .catch((error) => logFailure('[norvd] Projekt-Commit (Editor) fehlgeschlagen', rootSlug, error));
  }

  async #commitEditedFiles(git: ProjectRepository, rootSlug: string, author: string): Promise<void> {
    const changed = await git.changed();
    const edited = changed.filter((path) => META_FILES.some((name) => posix.basename(path) === name));
    if (edited.length === 0) return;
    // The daemon has changed a file meanwhile. Its own commit has to go first, so that the change keeps its author.
    if (this.#waitingCommits.has(rootSlug)) return this.commitEdits([rootSlug], author);

    // The `.gitignore` that a sync gave a hand-made project would otherwise land in somebody's next commit.
    const { root } = this.#projects;
    const hasNewGitignore =
      changed.includes('.gitignore') &&
      readMeta({ path: join(root, rootSlug, '.gitignore'), anchor: root }) === PROJECT_GITIGNORE;
    const message = `${EDITOR_MESSAGE_PREFIX}${edited.slice(0, 3).join(', ')}${edited.length > 3 ? ' …' : ''}`;
    await git.commit(author, message, hasNewGitignore ? [...edited, '.gitignore'] : edited);
  }

  async #run<T>(rootSlug: string, work: (git: ProjectRepository) => Promise<T>): Promise<T | null> {
    const git = this.#gitFor(rootSlug);
    if (!git) return null;
    try {
      const result = await work(git);
      await this.#gitAccepted(rootSlug, git);
      return result;
    } catch (error) {
      this.#gitRefused(rootSlug, error);
      throw error;
    }
  }

  /**
   * Returns the root's repository. Null when git is not installed, or when the root's folder no longer exists, because
   * git would create it again.
   */
  #gitFor(rootSlug: string): ProjectRepository | null {
    const { root } = this.#projects;
    if (!statusOf(join(root, rootSlug))?.isDirectory()) return null;
    return Git.open(join(realPath(root), rootSlug), {
      strictConfig: true,
      gitFolder: this.#privateCopy(rootSlug),
    });
  }

  /** Records a refusal of the git settings, and reports each state of the settings once. Ignores other errors. */
  #gitRefused(rootSlug: string, error: unknown): void {
    if (!(error instanceof GitConfigRefused) || this.#gitRefusals.get(rootSlug)?.hash === error.hash) return;
    this.#gitRefusals.set(rootSlug, error);
    const { store } = this.#projects.engine;
    const rootId = store.projectPlaces('norv').find(({ path }) => path === rootSlug)?.id ?? null;
    const data = { root: rootSlug, keys: error.keys.slice(0, 20).map(maskedGitKey), config: error.hash };
    skipDuringOutage(() => store.audit('norv', 'project.git_config_refused', rootId, data));
    const warning = gitConfigWarning(error.keys);
    console.warn(`[norvd] Projekt ${rootSlug}: ${warning}`);
    this.#setWarning(rootSlug, warning);
  }

  /** Clears the root's warning after git ran without a refusal. */
  async #gitAccepted(rootSlug: string, git: ProjectRepository): Promise<void> {
    const refusal = this.#gitRefusals.get(rootSlug);
    if (!refusal) return;
    // Reading the history and committing single files succeed while a nested repository still stops full commits.
    if (refusal.keys.some((key) => key.startsWith(SUBMODULE_KEY))) {
      try {
        await git.changed();
      } catch (error) {
        return this.#gitRefused(rootSlug, error);
      }
    }
    this.#gitRefusals.delete(rootSlug);
    this.#setWarning(rootSlug, null);
  }

  #emitRepo(rootSlug: string): void {
    const { engine } = this.#projects;
    for (const { id, path } of engine.store.projectPlaces('norv')) {
      if (isInTree(rootSlug, path)) engine.emitProject(id);
    }
  }

  #privateCopy(rootSlug: string): string {
    return join(this.#projects.dataDir, PRIVATE_COPIES, rootSlug);
  }
}

/**
 * Makes a commit. Before a commit of all changes, those of the `later` commits that name their files are made, because
 * the history would otherwise name the wrong author for them. If another one comes while git works, the commit begins
 * anew, but only once, because a large commit takes long. Files that can't be committed are tried again when their own
 * turn comes.
 */
async function commitAfterFiles(
  git: ProjectRepository,
  { author, message, paths, text }: Commit,
  later: () => Commit[],
): Promise<string | null> {
  if (paths) return git.commit(author, message, paths, text);
  const tried = new Set<Commit>();
  const nextFiles = () => later().find((saved) => saved.paths && !saved.hash && !tried.has(saved));
  for (let isLast = false; ; isLast = true) {
    for (let saved = nextFiles(); saved; saved = nextFiles()) {
      tried.add(saved);
      saved.hash = await git.commit(saved.author, saved.message, saved.paths, saved.text).catch(() => null);
    }
    const hash = await git.commit(author, message, paths, text, () => !isLast && nextFiles() !== undefined);
    if (hash !== null || isLast || !nextFiles()) return hash;
  }
}

/** Logs a failed commit. Refused git settings have already been reported with their own warning. */
function logFailure(line: string, path: string, error: unknown): null {
  if (!(error instanceof GitConfigRefused)) console.warn(line, path, errorText(error));
  return null;
}
