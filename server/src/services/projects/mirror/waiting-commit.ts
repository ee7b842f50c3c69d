/**
 * Commits the agents' changes that wait for a device in the mirror's repository, because a later agent's `git checkout`,
 * `reset`, `stash` or `clean` would otherwise discard them. The commit stays in the mirror: a hook refuses to push it, and
 * the device's repository replaces the mirror's at the next connection. The files then count as changed again.
 */

import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { splitNul } from '#base/git/operations.ts';
import { type GitCommand, git } from '#base/git/run.ts';
import { HASH, NEW_INDEX, SharedRepository, writeCopy } from '#base/git/shared-repository.ts';
import { isGitBusy } from '#base/git/unfinished.ts';
import { copyWorkFiles, removeTree } from '#base/git/work-files.ts';
import { statusOf, writeAtAnchor } from '#base/safe-fs/index.ts';
import { isCheckedOut, keepCommit } from './agent-refs.ts';
import type { FileList } from './decide.ts';
import type { MirrorState } from './state.ts';
import { blobIds, isGone } from './transfer.ts';

const MESSAGE = 'Wartet auf das Gerät';

/**
 * The hook that refuses a push with waiting changes, which other agents may have made. It finds their commit by the
 * message, which a rebase or a cherry-pick keeps. The next update of the repository removes the hook.
 */
const PRE_PUSH = `#!/bin/sh
while read -r _ commit _; do
  if [ -n "$(git rev-list -1 --grep='${MESSAGE}' "$commit" --not --remotes 2>/dev/null)" ]; then
    echo 'Nicht gepusht, denn der Commit „${MESSAGE}“ ginge mit, auch mit Entwürfen anderer. Push nur deinen eigenen Commit: git worktree add --detach /tmp/push origin/BRANCH && cd /tmp/push && git cherry-pick COMMIT && git push origin HEAD:refs/heads/BRANCH' >&2
    exit 1
  fi
done
`;

/** Compressing larger files, such as photos and videos, would hold up each run while the device is away. */
const FILE_MAX_BYTES = 16 * 1024 * 1024;
/** Each run compares these files again, and the server's disk holds them twice. */
const ALL_MAX_BYTES = 512 * 1024 * 1024;

interface Places {
  mirror: string;
  staging: string;
}

/**
 * Commits `changed`, the files that differ from the device's, on top of what agents have committed. `head` is the
 * device's commit. What the person has not committed stays uncommitted. Returns the newest commit with waiting changes,
 * or null if there is none or it is not possible now.
 */
export async function commitWaiting(
  { mirror, staging }: Places,
  head: string | null,
  files: FileList,
  changed: readonly string[],
): Promise<string | null> {
  const shared = new SharedRepository(mirror);
  const changedMs = (name: string) => {
    const status = statusOf(join(mirror, '.git', name));
    return status ? Number(status.mtimeMs) : null;
  };
  // Objects of other repositories on this machine must not get into the mirror.
  const isReadable = shared.has(['.git', 'HEAD']) && !shared.has(['.git', 'objects', 'info', 'alternates']);
  if (!head || !HASH.test(head) || !isReadable || isGitBusy(changedMs)) return null;
  const from = shared.commitBase(shared.tip());
  if (from.commit === null || (changed.length === 0 && from.commit === head)) return null;

  mkdirSync(staging, { recursive: true, mode: 0o700 });
  const gitDir = await mkdtemp(join(staging, 'w-'));
  const at = (...names: string[]) => join(gitDir, ...names);
  const folder = at('files');
  const run = async (command: GitCommand) =>
    (await git({ folder, gitDir }, { encoding: 'latin1', bulk: true, ...command })).trim();
  try {
    for (const name of ['files', 'refs', 'objects/info']) mkdirSync(at(name), { recursive: true });
    writeFileSync(at('objects/info/alternates'), `${join(mirror, '.git/objects')}\n`);
    writeFileSync(at('HEAD'), `${from.commit}\n`);

    await run({ args: ['read-tree', head] });
    const gone = changed.filter((path) => isGone(mirror, path)).map((path) => `${path}\0`);
    if (gone.length > 0) {
      const args = ['update-index', '--force-remove', '-z', '--stdin'];
      await run({ args, input: gone.join(''), encoding: 'utf8' });
    }
    const written = smallFiles(files, changed);
    for (let next = 0; next < written.length; ) {
      next = await copyWorkFiles(shared, written, next, folder);
      await run({ args: ['add', '-f', '--ignore-removal', '.'] });
      await removeTree(folder);
      mkdirSync(folder);
    }
    const tree = await run({ args: ['write-tree'] });
    if (tree === (await run({ args: ['rev-parse', `${from.commit}^{tree}`] }))) return from.commit;
    const commit = await run({ args: ['commit-tree', tree, '-p', from.commit, '-m', MESSAGE] });

    // The agents' index also has what the person has staged, so only the committed files change there.
    const index = shared.open(['index']);
    if (!index) return null;
    await writeCopy(index, at('shared-index'));
    const changes = changesIn(await run({ args: ['diff-tree', ...RAW, from.commit, commit] }));
    const lines = changes.map(({ path, mode, id }) => `${mode} ${id} 0\t${path}\0`);
    const args = ['update-index', '-z', '--index-info'];
    await run({ args, input: lines.join(''), index: at('shared-index') });

    for (const start of readdirSync(at('objects')).filter((name) => name.length === 2)) {
      for (const name of readdirSync(at('objects', start)))
        await shared.add(['objects', start, name], at('objects', start, name));
    }
    await shared.add([NEW_INDEX], at('shared-index'), true);
    const hook = ['.git', 'hooks', 'pre-push'];
    if (!shared.has(hook)) {
      await useOwnHooks(shared, mirror, at('shared-config'), run);
      writeAtAnchor(join(mirror, ...hook), mirror, PRE_PUSH, 0o755);
    }
    return shared.publish(from, commit) === 'done' ? commit : null;
  } finally {
    await removeTree(gitDir);
  }
}

/**
 * Lets git look for hooks in the mirror's `.git`, if the folder that the person has set for them exists only on the
 * device, because git ignores it. `copy` is where the configuration is changed.
 */
async function useOwnHooks(
  shared: SharedRepository,
  mirror: string,
  copy: string,
  run: (command: GitCommand) => Promise<string>,
): Promise<void> {
  const config = shared.open(['config']);
  if (!config) return;
  await writeCopy(config, copy);
  const inCopy = (...args: string[]) => run({ args: ['config', '--file', copy, ...args], encoding: 'utf8' });
  const hooks = await inCopy('--get', 'core.hooksPath').catch(() => '');
  if (!hooks || statusOf(resolve(mirror, hooks))) return;
  await inCopy('--unset-all', 'core.hooksPath');
  await shared.add(['config'], copy, true);
}

/** Returns those of the changed files that can be committed quickly, smallest first. */
function smallFiles(files: FileList, changed: readonly string[]): Buffer[] {
  const sized = changed.map((path) => ({ path, size: files.get(path)?.[0] ?? FILE_MAX_BYTES + 1 }));
  sized.sort((a, b) => a.size - b.size);
  const small: Buffer[] = [];
  let bytes = 0;
  for (const { path, size } of sized) {
    bytes += size;
    if (size > FILE_MAX_BYTES || bytes > ALL_MAX_BYTES) break;
    small.push(Buffer.from(path));
  }
  return small;
}

/**
 * Keeps the last commit of `commitWaiting` if an agent has put its changes aside, and returns its ref. After an amended
 * commit or a `git reset` without `--hard`, the files still have the changes, which therefore arrive.
 */
export async function keepPutAside(
  mirror: string,
  { git: state, waitingCommit: commit }: Pick<MirrorState, 'git' | 'waitingCommit'>,
): Promise<string | null> {
  if (!commit || !state?.head || !HASH.test(state.head) || (await isCheckedOut(mirror, commit))) return null;
  const args = ['diff-tree', ...RAW, state.head, commit];
  const repository = { folder: mirror, gitDir: join(mirror, '.git') };
  const listed = await git(repository, { args, bulk: true }).catch(() => null);
  // The mirror lacks the device's newest commit if the device came back while an agent was at work.
  if (listed === null) return keepCommit(mirror, commit, 'wartend');
  const changes = changesIn(listed);
  const ids = await blobIds(
    mirror,
    changes.map(({ path }) => path),
  );
  const isThere = changes.every(({ path, id }) =>
    /[^0]/.test(id) ? ids.get(path) === id : isGone(mirror, path),
  );
  return isThere ? null : keepCommit(mirror, commit, 'wartend');
}

/** The options for an output that `changesIn` reads. */
const RAW = ['-r', '-z', '--no-renames'];

function changesIn(output: string): { path: string; mode: string; id: string }[] {
  return splitNul(output).flatMap((line, i, all) => {
    const [, mode = '', , id = ''] = line.split(' ');
    return i % 2 === 0 ? { path: all[i + 1] ?? '', mode, id } : [];
  });
}
