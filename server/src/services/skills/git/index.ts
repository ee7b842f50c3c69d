/**
 * Skills from git repositories: clone and list, import what a person picked, look for newer commits, update.
 *
 * For the owner git runs in the daemon's environment. For a member it reaches only public addresses, and each member
 * has a limited number of operations at a time. Every clone is removed after one import, and at once after a failure.
 */

import type { SkillUpdateCheck } from '@norv/shared/api/skills';
import type { FoundSkill, GitCheck, Skill, SkillTrust } from '@norv/shared/records/skills';
import { memberOf } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { memberSlots } from '#base/net-guard/index.ts';
import { now } from '#db/store/core.ts';
import { skillSlug } from '../format.ts';
import { mustGet, type SkillStore } from '../library.ts';
import type { SkillRow } from '../rows.ts';
import { type ImportSource, importAgain, importSkills } from '../sources/import.ts';
import { findSkills } from '../sources/search.ts';
import { type Clone, Clones, removeClone } from './clones.ts';
import { publicGitSource, type ResolveAll } from './remote.ts';
import { git, type MemberGit } from './run.ts';
import { checkGitUrl, type GitSource, gitLocation, gitSource, splitLocation } from './source.ts';

const MIB = 1024 * 1024;
/** The largest repository when checked out, and the largest single file that git may write. */
const CLONE_MAX_BYTES = 50 * MIB;
const LS_TREE_MAX_BUFFER = 64 * MIB;

const DIRECTORY_ID_PART = /^[\w.-]{1,100}$/;

const COMMIT = /^[0-9a-f]{40}$/;

/** A skill of the public directory, as its repository holds it now. */
export interface InspectedSkill {
  name: string;
  description: string;
  trust: SkillTrust;
  files: number;
  url: string;
  commit: string;
  /** How an import stores the skill's place. */
  location: string;
}

/** Refuses an import because the repository holds another commit than the one that was shown. */
export class RepositoryMoved extends HttpError {
  constructor() {
    super(409, 'Das Repository hat sich geändert — bitte noch einmal prüfen.');
  }
}

export class GitSkillImport {
  readonly #store: SkillStore;
  readonly #clones: Clones;
  readonly #resolveAll?: ResolveAll;

  constructor(store: SkillStore, { cloneRoot, resolveAll }: { cloneRoot?: string; resolveAll?: ResolveAll }) {
    this.#store = store;
    this.#clones = new Clones(cloneRoot);
    this.#resolveAll = resolveAll;
  }

  /** Clones a repository and lists its skills. The returned token identifies the clone. */
  check(input: string, ref: string | null, by: string | null): Promise<GitCheck> {
    return this.#check(gitSource(input, ref), memberOf(by));
  }

  /**
   * Imports skills from a clone, for a person or (null) for the team. The token is invalid afterwards, even if the
   * import fails.
   */
  async import(token: string, paths: string[], userId: string | null, by: string | null): Promise<Skill[]> {
    const clone = this.#clones.take(token, memberOf(by));
    try {
      return await importSkills(this.#store, sourceOf(clone), paths, userId);
    } finally {
      await removeClone(clone.folder);
    }
  }

  /**
   * Imports one skill of the public directory. With a `commit`, throws `RepositoryMoved` if the repository now has
   * another one.
   */
  async importFromDirectory(
    id: string,
    userId: string | null,
    by: string | null,
    commit: string | null,
  ): Promise<Skill[]> {
    checkDirectoryId(id);
    const found = await this.check(id, null, by);
    if (commit !== null && commit !== found.commit) {
      this.#clones.remove(found.token);
      throw new RepositoryMoved();
    }
    return this.import(found.token, found.preselection.slice(0, 1), userId, by);
  }

  /** Looks at one skill of the public directory without importing it. */
  async inspect(id: string, by: string | null): Promise<InspectedSkill> {
    checkDirectoryId(id);
    const { token, finds, preselection, url, commit } = await this.check(id, null, by);
    this.#clones.remove(token);
    const found = finds.find(({ path }) => path === preselection[0]) ?? finds[0];
    if (!found) throw new HttpError(404, `Den Skill „${id}“ gibt es nicht.`);
    if (found.error) throw new HttpError(422, `„${id}“ lässt sich nicht verwenden: ${found.error}`);
    const { name, description, trust, files, path } = found;
    return { name, description, trust, files, url, commit, location: gitLocation(url, path) };
  }

  /** Asks the repository for its newest commit and remembers it. */
  checkUpdate(skillId: string): Promise<SkillUpdateCheck> {
    const { rows } = this.#store;
    const { userId, sourceRef, sourceBranch, ...row } = mustGet(rows, skillId);
    const { url } = gitPlace(row);
    return memberSlots.run(memberOf(userId), async () => {
      const remote = await this.#remote(url, memberOf(userId));
      const latest = await latestCommit(remote, sourceBranch);
      const isCurrent = latest === sourceRef;
      rows.update(skillId, { updateChecked: now(), updateCommit: isCurrent ? null : latest });
      return { current: isCurrent, commit: sourceRef, new: isCurrent ? null : latest };
    });
  }

  /** Adds the newest files of the skill's repository as a new version. The skill keeps its owner. */
  async update(skillId: string): Promise<Skill> {
    const { rows } = this.#store;
    const row = mustGet(rows, skillId);
    const { url, path } = gitPlace(row);
    const by = memberOf(row.userId);
    const source: GitSource = { url, ref: row.sourceBranch, path: null, skill: null };
    const { token, finds } = await this.#check(source, by);
    const clone = this.#clones.take(token, by);
    try {
      const found = finds.find((find) => find.path === path);
      if (!found) throw new HttpError(404, `Den Skill „${path}“ gibt es im Repo nicht mehr.`);
      if (found.error) throw new HttpError(422, `„${path}“ lässt sich nicht aktualisieren: ${found.error}`);
      // Read the skill again, because it may have been deleted during the clone.
      return importAgain(this.#store, clone, `${clone.folder}/${path}`, mustGet(rows, skillId));
    } finally {
      await removeClone(clone.folder);
    }
  }

  #check(source: GitSource, by: string | null): Promise<GitCheck> {
    return memberSlots.run(by, async () => {
      const remote = await this.#remote(source.url, by);
      const folder = await this.#clones.newFolder();
      try {
        const { commit, branch } = await clone(remote, source.ref, folder);
        const made = { folder, url: remote.url, commit, branch, by };
        const finds = await findSkills(this.#store.rows, sourceOf(made));
        const preselection = preselect(finds, source);
        return { token: this.#clones.add(made), finds, url: remote.url, commit, branch, preselection };
      } catch (error) {
        await removeClone(folder);
        throw error;
      }
    });
  }

  async #remote(address: string, by: string | null): Promise<Remote> {
    const url = checkGitUrl(address);
    if (by === null) return { url, member: null };
    const pin = await publicGitSource(url, this.#resolveAll);
    return { url, member: { pin, home: this.#clones.memberHome } };
  }
}

interface Remote {
  url: string;
  member: MemberGit | null;
}

/** Clones one commit, and checks its size before the files are checked out. */
async function clone(
  { url, member }: Remote,
  ref: string | null,
  folder: string,
): Promise<{ commit: string; branch: string | null }> {
  const capped = { fileCap: CLONE_MAX_BYTES };
  const inClone = (args: string[], failure: string, limits = {}) =>
    git(['-C', folder, ...args], failure, member, limits);

  const cloneArgs = ['clone', '--depth', '1', '--no-checkout', '--quiet', ...(ref ? ['--branch', ref] : [])];
  await git([...cloneArgs, '--', url, folder], 'Klonen fehlgeschlagen', member, capped);

  const listing = await inClone(['ls-tree', '-r', '-l', '-z', 'HEAD'], 'Inhalt nicht lesbar', {
    maxOutputBytes: LS_TREE_MAX_BUFFER,
  }).catch((error: unknown) => {
    const isEmpty = /Not a valid object name|unknown revision|bad revision/i.test(String(error));
    if (!isEmpty) throw error;
    return '';
  });
  if (listing === '') throw new HttpError(422, 'Das Repository ist leer — es enthält keine Dateien.');
  if (treeBytes(listing) > CLONE_MAX_BYTES) {
    throw new HttpError(413, `Repo ist zu groß (ausgecheckt max. ${CLONE_MAX_BYTES / MIB} MB).`);
  }

  await inClone(['checkout', '--quiet', 'HEAD', '--', '.'], 'Auschecken fehlgeschlagen', capped);
  const commit = (await inClone(['rev-parse', 'HEAD'], 'Commit nicht lesbar')).trim();
  const head = (await inClone(['rev-parse', '--abbrev-ref', 'HEAD'], 'Branch nicht lesbar')).trim();
  return { commit, branch: ref ?? (head && head !== 'HEAD' ? head : null) };
}

/** The sum of the file sizes in the output of `git ls-tree -l -z`. Submodules have no size. */
function treeBytes(listing: string): number {
  let total = 0;
  for (const entry of listing.split('\0')) {
    const size = entry.split('\t', 1)[0]?.split(/\s+/)[3] ?? '';
    if (/^\d+$/.test(size)) total += Number(size);
  }
  return total;
}

/** The newest commit of a branch or tag; without one, that of the default branch. */
async function latestCommit({ url, member }: Remote, branch: string | null): Promise<string> {
  const refs = async (...patterns: string[]) => {
    const output = await git(['ls-remote', '--', url, ...patterns], 'Remote nicht erreichbar', member);
    return output
      .split('\n')
      .map((line) => line.split('\t'))
      .flatMap(([commit = '', name = '']) => (COMMIT.test(commit) ? { commit, name } : []));
  };
  const [head] = await refs(branch === null ? 'HEAD' : `refs/heads/${branch}`);
  if (head) return head.commit;
  if (branch !== null) {
    const tags = await refs(`refs/tags/${branch}`, `refs/tags/${branch}^{}`);
    // An annotated tag is an object of its own; the second line names its commit.
    const tag = tags.find(({ name }) => name.endsWith('^{}')) ?? tags[0];
    if (tag) return tag.commit;
  }
  throw new HttpError(404, `Branch „${branch ?? 'HEAD'}“ gibt es im Repo nicht mehr.`);
}

/** The paths that are chosen in advance. Throws if the source names a skill that cannot be imported. */
function preselect(finds: readonly FoundSkill[], { path, skill }: GitSource): string[] {
  const wanted = path ?? skill;
  const candidates = finds.filter((find) => {
    if (path !== null) return find.path === path || find.path.startsWith(`${path}/`);
    return skill === null || find.path.split('/').at(-1) === skill || find.slug === skillSlug(skill);
  });
  const bySlug = new Map<string, string>();
  for (const { slug, path: found, error } of candidates) {
    if (!error && !bySlug.has(slug)) bySlug.set(slug, found);
  }
  if (wanted !== null && bySlug.size === 0) {
    const error = candidates.find((find) => find.error)?.error;
    if (error) throw new HttpError(422, `„${wanted}“ lässt sich nicht importieren: ${error}`);
    throw new HttpError(404, `Im Repo gibt es keinen Skill „${wanted}“.`);
  }
  return [...bySlug.values()];
}

function sourceOf({ folder, url, commit, branch }: Omit<Clone, 'expires'>): ImportSource {
  return { base: folder, source: 'git', locationOf: (path) => gitLocation(url, path), commit, branch };
}

function gitPlace({ sourceType, sourceLocation }: Pick<SkillRow, 'sourceType' | 'sourceLocation'>): {
  url: string;
  path: string;
} {
  if (sourceType !== 'git' || !sourceLocation) {
    throw new HttpError(400, 'Nur Skills aus Git lassen sich aktualisieren.');
  }
  return splitLocation(sourceLocation);
}

function checkDirectoryId(id: string): void {
  const parts = id.split('/', 4);
  if (parts.length !== 3 || !parts.every((part) => DIRECTORY_ID_PART.test(part))) {
    throw new HttpError(400, 'Format: owner/repo/skill');
  }
}
