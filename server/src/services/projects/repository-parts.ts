/**
 * Finds the parts of a person's git repository that decide which programs git runs: its settings with the files that
 * they include, its hooks, and the same of its submodules and worktrees. Whoever can change one of them runs commands as
 * the person, because even `git status` obeys the settings, and editors call it all the time.
 */

import { lstatSync, readdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { mkdirSafely, realPath, statusOf } from '#base/safe-fs/index.ts';
import { names } from '#base/safe-fs/open.ts';
import { isWithin } from '#services/approval/policy/paths.ts';

/** Larger files are no settings of git. */
const SETTINGS_MAX_BYTES = 1024 * 1024;
const SETTINGS = ['config', 'config.worktree'];
/** Further included files are not read. An agent may have written the settings, also some that include each other. */
const INCLUDES_MAX = 2000;
/** Deeper and further folders below `.git/modules` are not searched. */
const MODULES_MAX = 2000;

interface Known {
  parts: string[];
  /** The folders in which git looks for hooks, each with its working folder. */
  hooks: Map<string, string>;
  /** The state of every file and folder on which the parts depend. */
  seen: Map<string, string>;
}

const knownParts = new Map<string, Known>();

/**
 * Returns the absolute paths of these parts below a folder, sorted and without the folder itself. They need not exist.
 * Reads the repository only after it has changed, because this runs before every turn.
 */
export function repositoryParts(folder: string): string[] {
  return read(folder).parts;
}

/**
 * Creates the missing ones of the folders in which git looks for hooks. Only an existing folder can be mounted
 * read-only, and an agent could otherwise create it. Git does not show empty folders.
 */
export function createHooksFolders(folder: string): void {
  for (const [hooks, worktree] of read(folder).hooks) {
    if (hooks === folder || !isWithin(folder, hooks) || statusOf(hooks)) continue;
    // An empty place of a submodule or a removed worktree stays as it is.
    if (statusOf(join(worktree, '.git'))) mkdirSafely(realPath(folder), names(relative(folder, hooks)));
  }
}

function read(folder: string): Known {
  const known = knownParts.get(folder);
  if (known && [...known.seen].every(([path, state]) => stateOf(path) === state)) return known;
  const repository = new RepositoryReader(folder);
  knownParts.set(folder, repository);
  return repository;
}

class RepositoryReader implements Known {
  readonly parts: string[];
  readonly hooks = new Map<string, string>();
  readonly seen = new Map<string, string>();
  readonly #found = new Set<string>();
  /** The included files that were read, each for a working folder. */
  readonly #included = new Set<string>();
  #modulesLeft = MODULES_MAX;

  constructor(folder: string) {
    this.#found.add(join(folder, '.git'));
    // The folder may be a part of a larger repository.
    let top = folder;
    while (this.#look(join(top, '.git')) === MISSING && top !== dirname(top)) top = dirname(top);
    this.#readRepository(top, join(top, '.git'));
    const below = [...this.#found, ...this.hooks.keys()].filter(
      (path) => path !== folder && isWithin(folder, path),
    );
    this.parts = below
      .filter((path) => !below.some((other) => other !== path && isWithin(other, path)))
      .sort();
  }

  /** Reads the repository of a working folder, whose entry `.git` is a folder or names one. */
  #readRepository(worktree: string, entry: string): void {
    const gitDir = this.#target(entry);
    if (gitDir === null) return;
    this.#found.add(gitDir);
    const shared = this.#lineOf(join(gitDir, 'commondir'));
    const common = shared === null ? gitDir : resolve(gitDir, shared);
    this.#found.add(common);
    const own = [...new Set([common, gitDir])].flatMap(settingsOf);
    this.#readSettings(worktree, own);

    this.#readModules(join(common, 'modules'));
    for (const name of this.#names(join(common, 'worktrees'))) {
      const linked = this.#lineOf(join(common, 'worktrees', name, 'gitdir'));
      if (linked === null) continue;
      const entryThere = resolve(common, 'worktrees', name, linked);
      this.#found.add(entryThere);
      this.#readSettings(dirname(entryThere), own);
    }
  }

  /** Adds the submodules below `.git/modules`. Their names can contain slashes, and they can have submodules too. */
  #readModules(folder: string): void {
    for (const name of this.#names(folder)) {
      if (this.#modulesLeft-- <= 0) return;
      const gitDir = join(folder, name);
      const config = join(gitDir, 'config');
      if (this.#look(config) === MISSING) {
        this.#readModules(gitDir);
        continue;
      }
      for (const setting of this.#settings(config, 'core', 'worktree')) {
        const worktree = resolve(gitDir, setting);
        this.#found.add(join(worktree, '.git'));
        this.#readSettings(worktree, settingsOf(gitDir));
      }
      this.#readModules(join(gitDir, 'modules'));
    }
  }

  /** Finds what the person's own settings and those of the repository name for a working folder. */
  #readSettings(worktree: string, own: string[]): void {
    const configHome = process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
    const personal = [join(homedir(), '.gitconfig'), join(configHome, 'git/config')];
    for (const file of [...personal, ...own]) this.#readSettingsFile(worktree, file);
  }

  #readSettingsFile(worktree: string, file: string): void {
    for (const hooks of this.#settings(file, 'core', 'hookspath').filter(Boolean)) {
      this.hooks.set(resolve(worktree, fromHome(hooks)), worktree);
    }
    for (const path of this.#settings(file, 'include', 'path').filter(Boolean)) {
      const included = resolve(dirname(file), fromHome(path));
      const reading = `${worktree}\n${included}`;
      if (this.#included.has(reading) || this.#included.size >= INCLUDES_MAX) continue;
      this.#included.add(reading);
      this.#found.add(included);
      this.#readSettingsFile(worktree, included);
    }
  }

  /** The folder of a repository: the entry itself, or the folder that the file names. */
  #target(entry: string): string | null {
    if (this.#look(entry) === MISSING) return null;
    const line = this.#lineOf(entry);
    if (line === null) return entry;
    const [, path] = /^gitdir: (.+)$/.exec(line) ?? [];
    return path === undefined ? null : resolve(dirname(entry), path);
  }

  #settings(file: string, section: string, key: string): string[] {
    this.#look(file);
    const text = textOf(file);
    return text === null ? [] : settingsIn(text, section, key);
  }

  #lineOf(file: string): string | null {
    this.#look(file);
    return textOf(file)?.trim() ?? null;
  }

  #names(folder: string): string[] {
    this.#look(folder);
    try {
      return readdirSync(folder);
    } catch {
      return [];
    }
  }

  #look(path: string): string {
    const state = stateOf(path);
    this.seen.set(path, state);
    return state;
  }
}

const MISSING = '';

function settingsOf(gitDir: string): string[] {
  return SETTINGS.map((name) => join(gitDir, name));
}

function fromHome(path: string): string {
  return path.replace(/^~(?=\/|$)/, homedir());
}

/**
 * A text that changes whenever the file or the list of the folder's entries does. Of the folder `.git`, in which every
 * command of git creates files, only the identity counts.
 */
function stateOf(path: string): string {
  try {
    const status = lstatSync(path, { throwIfNoEntry: false });
    if (!status) return MISSING;
    const isRepository = status.isDirectory() && basename(path) === '.git';
    return [status.ino, ...(isRepository ? [] : [status.size, status.mtimeMs])].join();
  } catch {
    return MISSING;
  }
}

function textOf(file: string): string | null {
  try {
    const status = lstatSync(file);
    // Files of the kernel have no size, and reading one can block forever.
    const isReadable = status.isFile() && status.size > 0 && status.size <= SETTINGS_MAX_BYTES;
    return isReadable ? readFileSync(file, 'utf8') : null;
  } catch {
    return null;
  }
}

/**
 * All values of a setting in the text of a git configuration. Section and key are in lower case. Includes count whatever
 * their condition is.
 */
export function settingsIn(text: string, section: string, key: string): string[] {
  const values: string[] = [];
  let current = '';
  for (const line of text.replace(/\\\r?\n/g, '').split(/\r?\n/)) {
    const [, header, rest = line] = /^\s*\[\s*([^\]]*)\](.*)$/.exec(line) ?? [];
    if (header !== undefined)
      current = header
        .trim()
        .toLowerCase()
        .replace(/^includeif\s.*/, 'include');
    const [, name, value = ''] = /^\s*([a-z][a-z\d-]*)\s*=\s*(.*)$/i.exec(rest) ?? [];
    if (current === section && name?.toLowerCase() === key) values.push(plainValue(value));
  }
  return values;
}

const ESCAPES: Readonly<Record<string, string>> = { n: '\n', t: '\t', b: '\b' };

/** Removes quotes, escapes and a comment, as git does. */
function plainValue(raw: string): string {
  let value = '';
  let isQuoted = false;
  for (let at = 0; at < raw.length; at++) {
    const char = raw[at] ?? '';
    if (char === '\\') {
      const next = raw[++at] ?? '';
      value += ESCAPES[next] ?? next;
    } else if (char === '"') isQuoted = !isQuoted;
    else if (!isQuoted && (char === '#' || char === ';')) break;
    else value += char;
  }
  return value.trim();
}
