/** Finds the skills in a folder: the machine's Claude skills, or a cloned repository. */

import type { Dirent } from 'node:fs';
import { readdir, readFile, stat } from 'node:fs/promises';
import { join, posix } from 'node:path';
import { errorText } from '@norv/shared/errors';
import type { FoundSkill, SkillSource } from '@norv/shared/records/skills';
import { Slices } from '#base/async/slices.ts';
import { displayName, SKILL_MD, skillFrontmatter, skillSlug, trustOf } from '../format.ts';
import type { SkillRows } from '../rows.ts';
import { decodeText, SKIPPED, scanFolder } from './read-folder.ts';

const MAX_DEPTH = 4;
/** The search stops once it has found more skills than this. */
const MAX_FOUND = 200;

export interface SkillPlace {
  /** The folder to which paths of skills are relative. */
  base: string;
  source: Extract<SkillSource, 'claude_folder' | 'git'>;
  /** The stored location of a skill, given its path relative to the base. */
  locationOf(path: string): string;
}

/**
 * Lists the skills by name. The copies of one skill stay in the order of the search, which takes visible folders before
 * hidden ones. Only names, sizes, modes and each `SKILL.md` are read.
 */
export async function findSkills(rows: SkillRows, place: SkillPlace): Promise<FoundSkill[]> {
  const existing = rows.locations(place.source);
  const slices = new Slices();
  const found: FoundSkill[] = [];

  const search = async (path: string, depth: number): Promise<void> => {
    if (depth > MAX_DEPTH || found.length > MAX_FOUND) return;
    await slices.pause();
    const folder = join(place.base, path);
    const entries = await readdir(folder, { withFileTypes: true }).catch((): Dirent[] => []);
    if (entries.some((entry) => entry.name === SKILL_MD && entry.isFile())) {
      found.push(await describe(folder, path || '.', (location) => existing.has(location), place));
      return;
    }
    for (const name of await subfolders(folder, entries, place.source)) {
      await search(posix.join(path, name), depth + 1);
    }
  };
  await search('', 0);
  return found.sort((a, b) => a.name.localeCompare(b.name));
}

/**
 * The folders to search below this one. In a clone, that includes hidden folders but no links; in the Claude skills
 * folder, links but no hidden folders.
 */
async function subfolders(
  folder: string,
  entries: Dirent[],
  source: SkillPlace['source'],
): Promise<string[]> {
  const names: string[] = [];
  for (const entry of entries) {
    const { name } = entry;
    if (SKIPPED.has(name) || (source !== 'git' && name.startsWith('.'))) continue;
    if (entry.isDirectory()) names.push(name);
    else if (source !== 'git' && entry.isSymbolicLink() && (await isFolder(join(folder, name))))
      names.push(name);
  }
  const order = (name: string) => `${name.startsWith('.') ? 1 : 0}${name}`;
  return names.sort((a, b) => (order(a) < order(b) ? -1 : 1));
}

async function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    (status) => status.isDirectory(),
    () => false,
  );
}

async function describe(
  folder: string,
  path: string,
  exists: (location: string) => boolean,
  { locationOf }: SkillPlace,
): Promise<FoundSkill> {
  const unread = { path, slug: skillSlug(path), name: path, description: '' };
  try {
    const files = scanFolder(folder);
    const text = decodeText(await readFile(join(folder, SKILL_MD)));
    const result = text === null ? { ok: false as const, error: 'SKILL.md fehlt.' } : skillFrontmatter(text);
    return {
      ...unread,
      ...(result.ok && {
        slug: skillSlug(result.header.name),
        name: displayName(result.header),
        description: result.header.description,
      }),
      files: files.length,
      trust: trustOf(files),
      exists: exists(locationOf(path)),
      error: result.ok ? null : result.error,
    };
  } catch (error) {
    return { ...unread, files: 0, trust: 'markdown_only', exists: false, error: errorText(error) };
  }
}
