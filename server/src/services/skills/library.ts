/** The library: skills with their versions. A change adds a version, and no version ever changes. */

import type { SkillChanges, SkillDetails } from '@norv/shared/api/skills';
import type { Skill, SkillFile, SkillSource, SkillVersion } from '@norv/shared/records/skills';
import { cut } from '@norv/shared/text';
import { firstFree } from '#base/files/free-names.ts';
import { HttpError } from '#base/http-error.ts';
import type { Unchecked } from '#base/unchecked.ts';
import { now } from '#db/store/core.ts';
import { tx } from '#db/tx.ts';
import {
  checkFiles,
  displayName,
  hashOf,
  MAX_BYTES,
  mustReadFrontmatter,
  SKILL_MD,
  skillMdOf,
  skillSlug,
  tooLarge,
  trustOf,
} from './format.ts';
import { sourceLink } from './git/source.ts';
import { isVisibleTo, type SkillRow, type SkillRows, type VersionInfo } from './rows.ts';

/** Writes an entry of the audit log. */
export type Audit = (actor: string, action: string, object: string | null, data?: unknown) => void;

/** The database access that the files of this folder share. */
export interface SkillStore {
  rows: SkillRows;
  audit: Audit;
}

/** The author of versions that people make, of those from the catalogue, and of those from a repository. */
export const HUMAN = 'human';
export const CATALOG = 'catalog';
export const GIT = 'git';

const NO_SKILL = 'Skill nicht gefunden';

const NOTE_MAX = 500;

export interface NewSkill {
  files: unknown;
  /** The preferred folder name; by default it is derived from the skill's name. */
  slug?: unknown;
  sourceType: SkillSource;
  sourceLocation?: string | null;
  sourceRef?: string | null;
  catalogHash?: string | null;
  author: string;
  note: string;
  /** Null for a team skill. */
  userId: string | null;
}

/** The skills that a person sees: their own and the team's, by name. */
export function skillLibrary({ rows }: SkillStore, userId: string): Skill[] {
  const agents = new Map<string, string[]>();
  for (const { skillId, agentId } of rows.assignments()) {
    const ids = agents.get(skillId);
    if (ids) ids.push(agentId);
    else agents.set(skillId, [agentId]);
  }
  return rows.visibleTo(userId).map((row) => toSkill(rows, row, agents.get(row.id) ?? []));
}

export function readSkill({ rows }: SkillStore, skillId: string): Skill {
  return toSkill(rows, mustGet(rows, skillId), rows.agentsOf(skillId));
}

/** The skill with the files of its current version, and the list of its versions. */
export function skillDetails(store: SkillStore, skillId: string): SkillDetails {
  const { rows } = store;
  const { currentVersionId } = mustGet(rows, skillId);
  const current = rows.version(currentVersionId);
  return {
    skill: readSkill(store, skillId),
    current: current ? withFiles(rows, current) : null,
    versions: rows.versions(skillId).map(({ fileCount: _, ...version }) => version),
  };
}

export function skillVersion({ rows }: SkillStore, skillId: string, versionId: string): SkillVersion {
  const found = rows.hasVersion(skillId, versionId) ? rows.version(versionId) : undefined;
  if (!found) throw new HttpError(404, 'Version nicht gefunden');
  return withFiles(rows, found);
}

/** Creates a private skill from the text of a `SKILL.md`. */
export function createSkill(
  store: SkillStore,
  { skillMd, slug }: { skillMd: string; slug?: unknown },
  userId: string,
): Skill {
  const created = insert(store, {
    files: [{ path: SKILL_MD, content: skillMd, encoding: 'utf8' }],
    slug,
    sourceType: 'custom',
    author: HUMAN,
    note: 'Angelegt',
    userId,
  });
  store.audit(HUMAN, 'skill.created', created.id);
  return created;
}

/** With `files`, `skillMd` is ignored. */
export type SkillContent = Unchecked<SkillChanges>;

/** Adds a version, unless the files are the same as before. Throws 412 if the change is based on an older one. */
export function saveSkill(store: SkillStore, skillId: string, content: SkillContent, author = HUMAN): Skill {
  const { rows } = store;
  if (typeof content.revision === 'number' && readSkill(store, skillId).revision > content.revision) {
    throw new HttpError(412, 'Der Skill wurde inzwischen anderswo geändert.');
  }
  const previous = rows.files(mustGet(rows, skillId).currentVersionId);
  const files = newFiles(previous, content);
  if (hashOf(files) === hashOf(previous)) return readSkill(store, skillId);
  const note = typeof content.note === 'string' ? cut(content.note.trim(), NOTE_MAX) : '';
  addRevision(store, skillId, { files, author, note: note || 'Bearbeitet' });
  store.audit(author, 'skill.saved', skillId);
  return readSkill(store, skillId);
}

/** Adds a version with the files of an earlier one. */
export function restoreSkill(store: SkillStore, skillId: string, versionId: string): Skill {
  mustGet(store.rows, skillId);
  const { files, revision } = skillVersion(store, skillId, versionId);
  addRevision(store, skillId, { files, author: HUMAN, note: `Zurück auf Revision ${revision}` });
  return readSkill(store, skillId);
}

/** Takes the skill from all agents and hides it. Its versions stay in the database. */
export function deleteSkill({ rows, audit }: SkillStore, skillId: string): void {
  const { slug } = mustGet(rows, skillId);
  const time = now();
  tx(rows.db, () => {
    rows.unassign(skillId);
    rows.update(skillId, { deleted: time, updated: time });
    audit(HUMAN, 'skill.deleted', skillId, { slug });
  });
}

/** Makes a skill the team's, or the person's own. */
export function setSkillShared(store: SkillStore, skillId: string, shared: boolean, userId: string): Skill {
  mustGet(store.rows, skillId);
  store.rows.update(skillId, { userId: shared ? null : userId, updated: now() });
  store.audit(HUMAN, shared ? 'skill.shared' : 'skill.private', skillId);
  return readSkill(store, skillId);
}

/** Adds a skill with its first version. Throws `HttpError` and stores nothing if the files are invalid. */
export function insert(store: SkillStore, values: NewSkill): Skill {
  const { rows } = store;
  const {
    author,
    note,
    userId,
    sourceType,
    sourceLocation = null,
    sourceRef = null,
    catalogHash = null,
  } = values;
  const files = checkFiles(values.files);
  const header = mustReadFrontmatter(skillMdOf(files));
  const wish = typeof values.slug === 'string' && values.slug !== '' ? values.slug : header.name;
  const skillId = tx(rows.db, () => {
    const slug = firstFree(skillSlug(wish), (slug) => rows.slugTaken(slug));
    const added = rows.add({ slug, name: displayName(header), sourceType, sourceLocation, userId });
    rows.update(added, { sourceRef, catalogHash });
    addRevision(store, added, { files, author, note });
    return added;
  });
  return readSkill(store, skillId);
}

/** Adds a version and makes it current. The files have passed `checkFiles`. */
export function addRevision(
  { rows }: SkillStore,
  skillId: string,
  version: { files: SkillFile[]; author: string; note: string },
): void {
  const { files } = version;
  const header = mustReadFrontmatter(skillMdOf(files));
  tx(rows.db, () => {
    rows.update(skillId, {
      currentVersionId: rows.addVersion(skillId, version),
      name: displayName(header),
      description: header.description,
      // If the new version has no category, the skill keeps its present one.
      ...(header.category !== undefined && { category: header.category }),
      trust: trustOf(files),
      updated: now(),
    });
  });
}

export function mustGet(rows: SkillRows, skillId: string): SkillRow {
  const row = rows.get(skillId);
  if (!row) throw new HttpError(404, NO_SKILL);
  return row;
}

/** The catalogue skill that the person already has, as a copy of their own or as a team skill. */
export function installedFor(rows: SkillRows, slug: string, userId: string): SkillRow | undefined {
  return rows.from('catalog', slug).find((row) => !row.deleted && isVisibleTo(row, userId));
}

function newFiles(previous: readonly SkillFile[], { skillMd, files }: SkillContent): SkillFile[] {
  if (files !== undefined && files !== null) return checkFiles(files);
  if (typeof skillMd !== 'string') throw new HttpError(400, 'Nichts zu speichern');
  if (skillMd.length > MAX_BYTES) throw tooLarge();
  const others = previous.filter(({ path }) => path !== SKILL_MD);
  return checkFiles([{ path: SKILL_MD, content: skillMd, encoding: 'utf8' }, ...others]);
}

function withFiles(rows: SkillRows, { fileCount: _, ...version }: VersionInfo): SkillVersion {
  return { ...version, files: rows.files(version.id) };
}

function toSkill(rows: SkillRows, row: SkillRow, agents: string[]): Skill {
  const current = rows.version(row.currentVersionId);
  const isGit = row.sourceType === 'git';
  const sourceAuthor = isGit ? GIT : row.sourceType === 'catalog' ? CATALOG : null;
  return {
    id: row.id,
    userId: row.userId,
    slug: row.slug,
    name: row.name,
    description: row.description,
    category: row.category,
    sourceType: row.sourceType,
    sourceLocation: row.sourceLocation,
    trust: row.trust,
    revision: current?.revision ?? 0,
    files: current?.fileCount ?? 0,
    agents,
    locallyModified: current !== undefined && sourceAuthor !== null && current.author !== sourceAuthor,
    created: row.created,
    updated: row.updated,
    sourceRef: isGit ? row.sourceRef : null,
    sourceBranch: row.sourceBranch,
    sourceLink: sourceLink(row),
    updateCommit: row.updateCommit,
    updateChecked: row.updateChecked,
  };
}
