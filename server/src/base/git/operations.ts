import type { HistoryEntry } from '@norv/shared/records/agent';
import { isHumanAddress, personAt } from './authors.ts';
import { type GitCommand, GitFailed } from './run.ts';

/**
 * Operations on a repository as generators. Each step yields a git command and continues with the command's output. The
 * same operations therefore run synchronously for the data folder and asynchronously for projects.
 */

export type Steps<T> = Generator<GitCommand, T, string>;

/** Runs the steps synchronously. */
export function runSync<T>(steps: Steps<T>, run: (command: GitCommand) => string): T {
  let step = steps.next();
  while (!step.done) {
    let output: string;
    try {
      output = run(step.value);
    } catch (error) {
      step = steps.throw(error);
      continue;
    }
    step = steps.next(output);
  }
  return step.value;
}

export async function run<T>(steps: Steps<T>, start: (command: GitCommand) => Promise<string>): Promise<T> {
  let step = steps.next();
  while (!step.done) {
    let output: string;
    try {
      output = await start(step.value);
    } catch (error) {
      step = steps.throw(error);
      continue;
    }
    step = steps.next(output);
  }
  return step.value;
}

/** Makes git treat paths as names and not as patterns: a file may be called `*` or begin with a colon. */
export const LITERAL = '--literal-pathspecs';

/**
 * The newest commits that touch the paths, going back from `start`. Empty if there is no history yet. With `--no-renames`
 * as a further option, a commit that renames a file lists both names.
 */
export function* log(
  paths: readonly string[],
  n: number,
  start = 'HEAD',
  options: readonly '--no-renames'[] = [],
): Steps<HistoryEntry[]> {
  let output: string;
  try {
    output = yield {
      args: [
        LITERAL,
        'log',
        `-n${n}`,
        '--format=%x1e%H%x1f%an%x1f%aI%x1f%ae%x1f%s%x1d%b%x1d',
        '--name-only',
        '--no-ext-diff',
        '--no-textconv',
        ...options,
        start,
        '--',
        ...paths,
      ],
    };
  } catch (error) {
    if (error instanceof GitFailed) return [];
    throw error;
  }
  return output.split('\x1e').flatMap(readEntry);
}

function readEntry(block: string): HistoryEntry[] {
  const [first = '', ...rest] = block.split('\x1d');
  const files = rest.pop() ?? '';
  // Older versions began the ids of tasks with `auf_`.
  const taskId = /^Auftrag ((?:tsk|auf)_\w+)$/m.exec(rest.join('\n'))?.[1];
  const requestedBy = /^Für (usr_\w+)$/m.exec(rest.join('\n'))?.[1];
  // An agent that commits in a container can write anything into these fields.
  const [hash = '', author = '', time = '', address = '', ...message] = first.split('\x1f');
  if (!/^[0-9a-f]{40,64}$/.test(hash)) return [];
  const userId = personAt(address);
  return [
    {
      hash,
      author,
      human: isHumanAddress(address),
      ...(userId && { userId }),
      ...(taskId && { taskId }),
      ...(requestedBy && { requestedBy }),
      time,
      message: message.join(' '),
      files: files
        .split('\n')
        .map((line) => line.trim())
        .filter((line) => line !== ''),
    },
  ];
}

/** The patch of one commit, limited to the paths. */
export function* show(hash: string, paths: readonly string[]): Steps<string> {
  const format = ['--format=', '--no-color', '--find-renames', '--no-ext-diff', '--no-textconv'];
  return yield { args: [LITERAL, 'show', ...format, checkedHash(hash), '--', ...paths] };
}

export function* existsIn(hash: string, path: string): Steps<boolean> {
  if (!COMMIT_HASH.test(hash)) return false;
  try {
    return (yield { args: [LITERAL, 'ls-tree', '--name-only', hash, '--', path] }) !== '';
  } catch (error) {
    if (error instanceof GitFailed) return false;
    throw error;
  }
}

/** A file as it was in a commit. */
export interface Version {
  hash: string;
  path: string;
}

/** The content of each version; null where the commit does not have the file. */
export function* versions(files: readonly Version[]): Steps<(string | null)[]> {
  // The input has one line per version, so a path can't contain a line break.
  if (files.length === 0 || files.some(({ path }) => path.includes('\n'))) return files.map(() => null);
  const input = files.map(({ hash, path }) => `${checkedHash(hash)}:${path}\n`).join('');
  const found = yield { args: ['cat-file', '--batch-check=%(objecttype) %(objectname)'], input };
  const ids = found.split('\n').map((line) => /^blob ([0-9a-f]+)$/.exec(line)?.[1]);
  // Most commits leave a file as it was, so each content is read only once.
  const contents = yield* blobs([...new Set(ids)].filter((id) => id !== undefined));
  return files.map((_, at) => contents.get(ids[at] ?? '') ?? null);
}

/** The contents of files, by their object ids. */
function* blobs(ids: readonly string[]): Steps<Map<string, string>> {
  const contents = new Map<string, string>();
  if (ids.length === 0) return contents;
  // Git reports sizes in bytes, so `latin1` keeps one character per byte.
  const input = ids.map((id) => `${id}\n`).join('');
  const output = yield { args: ['cat-file', '--batch'], input, encoding: 'latin1' };
  let from = 0;
  for (const id of ids) {
    const start = output.indexOf('\n', from) + 1;
    const [, size] = / blob (\d+)$/.exec(output.slice(from, start - 1)) ?? [];
    if (size === undefined) throw new Error(`Git liest ein Objekt nicht: ${id}`);
    const end = start + Number(size);
    contents.set(id, Buffer.from(output.slice(start, end), 'latin1').toString());
    from = end + 1;
  }
  return contents;
}

/** The untracked paths below a folder that are ignored. */
export function* ignored(path: string): Steps<string[]> {
  const what = ['--others', '--ignored', '--exclude-standard', '--directory'];
  return splitNul(yield { args: [LITERAL, 'ls-files', '-z', ...what, '--', path] });
}

/** The paths among the given ones that are ignored. */
export function* excluded(paths: readonly string[]): Steps<string[]> {
  if (paths.length === 0) return [];
  try {
    // This command doesn't support literal paths, and "./" keeps a leading colon from being special.
    const input = paths.map((path) => `./${path}\0`).join('');
    return splitNul(yield { args: ['check-ignore', '--stdin', '-z'], input }).map((path) => path.slice(2));
  } catch (error) {
    if (!(error instanceof GitFailed) || error.status !== 1) throw error;
    // Code 1 means that no path is ignored. On a Mac, it can also mean that git could not start. The next command then
    // fails, too.
    yield { args: ['rev-parse'] };
    return [];
  }
}

/** Splits an output at its NUL characters. */
export function splitNul(output: string): string[] {
  return output.split('\0').filter((field) => field !== '');
}

/** The paths of nested repositories among the entries that `ls-files --stage` lists. */
export function nestedRepositories(entries: readonly string[]): string[] {
  return entries
    .filter((entry) => entry.startsWith('160000 '))
    .map((entry) => entry.slice(entry.indexOf('\t') + 1));
}

/** The format of commit hashes that are accepted from outside. */
export const COMMIT_HASH = /^[0-9a-f]{7,40}$/;

function checkedHash(hash: string): string {
  if (!COMMIT_HASH.test(hash)) throw new Error('Ungültiger Commit');
  return hash;
}
