import { type Manifest, packSafely, repositoryOf } from '../../folders/index.ts';
import type { BothSides } from './index.ts';
import { readArchive } from './read-archive.ts';

/** The files of a git folder that contain the ids of commits. */
const WITH_COMMITS = /\/(?:HEAD|packed-refs|(?:logs\/)?refs\/.*)$/;
const COMMIT_ID = /\b[0-9a-f]{40,64}\b/g;
const LOG = /\/logs\/(?:HEAD$|refs\/)/;
const BRANCH_OR_STASH = /refs\/(?:heads\/|stash$)/;

interface Commits {
  /** All that the git folder names, also in its logs. */
  readonly all: Set<string>;
  /** The current commit, the newest stash and the newest commit of each branch. */
  readonly newest: Set<string>;
  /** The commits that the clone's origin has, or had. */
  readonly published: Set<string>;
}

/**
 * Whether the hub's git folder of a repository must not replace the node's, because the node has commits or stashes that
 * the hub does not know. Published ones may go as soon as the hub has newer commits of its own.
 */
export async function hasOwnCommits(
  { link, folder, stagingRoot, hub, node }: BothSides,
  repository: string,
): Promise<boolean> {
  const namesIn = (files: Manifest) =>
    Object.keys(files).filter((name) => repositoryOf(name) === repository && WITH_COMMITS.test(name));
  const [hubNames, nodeNames] = [namesIn(hub), namesIn(node)];
  const { archive } = await packSafely(folder, hubNames, stagingRoot);
  const { bytes } = await link.request({ t: 'pack', folder, files: nodeNames });
  const onHub = commitsIn(await readArchive(archive, hubNames, stagingRoot));
  const onNode = commitsIn(await readArchive(bytes, nodeNames, stagingRoot));
  const own = [...onNode.newest].filter((id) => !onHub.all.has(id));
  if (own.some((id) => !onNode.published.has(id))) return true;
  return own.length > 0 && [...onHub.newest].every((id) => onNode.all.has(id));
}

function commitsIn(files: ReadonlyMap<string, Buffer>): Commits {
  const commits: Commits = { all: new Set(), newest: new Set(), published: new Set() };
  for (const [name, content] of files) {
    for (const line of content.toString().split('\n')) {
      // Each line of "packed-refs" ends with the name of a ref.
      const ref = name.endsWith('/packed-refs') ? line : name;
      const isNewest = !LOG.test(ref) && (BRANCH_OR_STASH.test(ref) || ref.endsWith('/HEAD'));
      for (const [id] of line.matchAll(COMMIT_ID)) {
        commits.all.add(id);
        if (ref.includes('refs/remotes/')) commits.published.add(id);
        else if (isNewest) commits.newest.add(id);
      }
    }
  }
  return commits;
}
