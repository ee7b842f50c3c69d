import { errorText } from '@norv/shared/errors';
import type { Agent, HistoryEntry } from '@norv/shared/records/agent';
import type { Git } from '#base/git/index.ts';
import { COMMIT_HASH } from '#base/git/operations.ts';
import { HttpError } from '#base/http-error.ts';
import { parseAgentMd } from './agent-file.ts';
import { agentIdOf } from './agent-folders.ts';
import { EDITOR_MESSAGE_PREFIX, editorMessage } from './commits.ts';
import type { Configuration } from './index.ts';
import { AGENTS } from './layout.ts';
import { mustAgent } from './lifecycle.ts';

/** The versioned files that all agents share. */
const SHARED = ['NORV.md', 'MEMORY.md'];

/** The number of commits in an agent's history that can be shown with `diff`. */
const MAX_DEPTH = 1_000;

/** Git's hash of an empty tree. A comparison with it shows every file as new. */
const EMPTY_TREE = '4b825dc642cb6eb9a060e54bf8d69288fbee4904';

/** Returns the newest commits of an agent's folder, or of the shared files if there is no agent. */
export function history(config: Configuration, agentId: string | null, n: number): HistoryEntry[] {
  const agent = agentId === null ? null : mustAgent(config, agentId);
  if (!config.git) return [];
  const entries = agent ? ownHistory(config.git, agent, n) : config.git.log(SHARED, n);
  // The stored message of an editor's commit also names the folders of other people's private agents.
  return entries.map((entry) =>
    entry.message.startsWith(EDITOR_MESSAGE_PREFIX)
      ? { ...entry, message: editorMessage(entry.files) }
      : entry,
  );
}

/** Returns the patch of a commit from the agent's history, or from that of the shared files. */
export function diff(config: Configuration, agentId: string | null, hash: string): string {
  const agent = agentId === null ? null : mustAgent(config, agentId);
  const git = mustGit(config);
  assertHash(hash);
  return orBadRequest(() => {
    if (!agent) return git.show(hash, SHARED);
    const entries = ownHistory(git, agent, MAX_DEPTH);
    const entry = entries.find((candidate) => candidate.hash.startsWith(hash));
    if (!entry) throw new Error('Ungültiger Commit');
    if (entry !== entries.at(-1)) return git.show(entry.hash, [folderOf(agent)]);
    // The agent's first commit may also remove another agent from this folder, so show only the new content.
    const options = ['-p', '--no-color', '--no-ext-diff', '--no-textconv'];
    return git.run([
      '--literal-pathspecs',
      'diff-tree',
      ...options,
      EMPTY_TREE,
      entry.hash,
      '--',
      folderOf(agent),
    ]);
  });
}

/** Restores an earlier version of an agent's folder or of the shared files, as a new commit. */
export function reset(
  config: Configuration,
  agentId: string | null,
  hash: string,
  author: string,
): { commit: string | null } {
  // Commit edits by other programs first. The reset would otherwise overwrite them for good.
  config.sync();
  const agent = agentId === null ? null : mustAgent(config, agentId);
  const git = mustGit(config);
  assertHash(hash);
  const paths = (agent ? [folderOf(agent)] : SHARED).filter((path) => git.existsIn(hash, path));
  if (paths.length === 0) {
    throw new HttpError(409, 'Zu diesem Stand gibt es den Ordner unter diesem Namen noch nicht.');
  }
  if (agent) {
    const [text] = git.versions([hash], `${folderOf(agent)}/AGENT.md`);
    // Without an `AGENT.md`, the commit does not show whose memory the folder held.
    if (typeof text !== 'string')
      throw new HttpError(409, 'Zu diesem Stand fehlt in dem Ordner die AGENT.md.');
    const owner = agentIdOf(parseAgentMd(text));
    // A broken file may have no readable id. The commit must then be in the agent's own history.
    const isOwn =
      owner === null
        ? ownHistory(git, agent, MAX_DEPTH).some((entry) => entry.hash.startsWith(hash))
        : owner === agent.id;
    if (!isOwn) throw new HttpError(409, 'Dieser Stand gehört zu einem anderen Agenten.');
  }
  assertAllVersioned(git, hash, paths);
  orBadRequest(() => {
    for (const path of paths) git.restore(hash, path);
  });
  config.sync({ commitAs: null });
  const name = agent ? (config.engine.store.agent(agent.id)?.name ?? 'Agent') : 'Norvd';
  return { commit: config.commit(author, `${name}: zurück auf Stand ${hash.slice(0, 7)}`, agentId) };
}

/** Refuses a reset that would overwrite uncommitted changes. There are some if commits fail, for example. */
function assertAllVersioned(git: Git, hash: string, paths: readonly string[]): void {
  let unversioned: string[];
  try {
    unversioned = [...git.changed(paths), ...git.nestedOverwrittenBy(hash, paths)];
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
    `Nicht zurückgesetzt: „${unversioned[0]}“ hat Änderungen, die in keiner Version gesichert sind. Liegt dort ein eigenes Git-Repo, entferne dessen Ordner .git; sonst steht der Grund im Log.`,
  );
}

/**
 * Returns the folder's history from the time when it belonged to this agent. Folder names are reused, and the next
 * agent's person must not read what a former agent stored there.
 */
function ownHistory(git: Git, agent: Agent, n: number): HistoryEntry[] {
  const entries = git.log([folderOf(agent)], n);
  const texts = git.versions(
    entries.map(({ hash }) => hash),
    `${folderOf(agent)}/AGENT.md`,
  );
  const known = new Map<string | null, string | null>([[null, null]]);
  const ids = texts.map((text) => {
    if (text !== null && !known.has(text)) known.set(text, agentIdOf(parseAgentMd(text)));
    return known.get(text) ?? null;
  });
  const foreign = ids.findIndex((id) => id !== null && id !== agent.id);
  // A commit without the file shows what was removed from the folder, so the list ends with the agent's own oldest
  // commit.
  return entries.slice(0, ids.slice(0, foreign < 0 ? undefined : foreign).lastIndexOf(agent.id) + 1);
}

function folderOf({ slug }: Agent): string {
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
