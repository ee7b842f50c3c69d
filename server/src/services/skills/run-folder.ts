/**
 * Writes an agent's skills into the folder of a task's run, after removing everything there that a harness would read
 * as configuration.
 *
 * The agent's container can replace any folder below its mount point with a link at any moment, and the skills may be
 * another person's. Every removal and write therefore goes through `base/safe-fs`, anchored at the mount point.
 */

import { join, relative, resolve } from 'node:path';
import { errorText } from '@norv/shared/errors';
import type { Harness } from '@norv/shared/records/agent';
import type { SkillFile } from '@norv/shared/records/skills';
import { foldName, readInside, removeInside, statusOf, writeAtAnchor } from '#base/safe-fs/index.ts';
import { liesInside } from '#base/safe-fs/open.ts';
import { SKILLS_PLUGIN_DIR } from '#runtime/adapter.ts';
import { MAX_BYTES, promptName, SKILL_MD } from './format.ts';
import type { SkillStore } from './library.ts';
import { safeSkillMd } from './safe-md.ts';

export interface Placement {
  /** The mount point above the run folder, which the container cannot replace. */
  anchor: string;
  /** The daemon's trash folder, outside every container. */
  trash: string;
  /** Shows a text in the task's timeline. */
  notice(text: string): void;
}

const SKILL_FOLDERS: Record<Harness, string> = {
  claude: join(SKILLS_PLUGIN_DIR, 'skills'),
  codex: join('.agents', 'skills'),
  grok: join('.grok', 'skills'),
};

/** Entries that are removed only if they are links. */
const LINKS = ['.agents', '.grok'];
const MANAGED = [
  '.claude',
  SKILLS_PLUGIN_DIR,
  SKILL_FOLDERS.codex,
  SKILL_FOLDERS.grok,
  'CLAUDE.md',
  '.mcp.json',
];

const PLUGIN = JSON.stringify({ name: 'norv', version: '1.0.0', description: 'Skills des Agenten' });

export function materialize(
  store: SkillStore,
  agentId: string,
  runDir: string,
  harness: Harness,
  principal: string,
  placement: Placement,
): string[] {
  const { anchor } = placement;
  const tell = (text: string): void => {
    console.warn(`[norvd] ${text}`);
    placement.notice(text);
  };
  const failure = cleanRunDir(store, agentId, runDir, placement);
  if (failure) {
    tell(`Skills nicht verfügbar${failure} — dieser Lauf ohne Skills.`);
    return [];
  }

  const written: string[] = [];
  for (const { slug, name, versionId } of store.rows.loadedFor(agentId, principal)) {
    const files = store.rows.files(versionId);
    if (files.length === 0) continue;
    const target = join(runDir, SKILL_FOLDERS[harness], slug);
    const isComplete =
      harness === 'claude' ? writeForClaude(files, target, anchor) : writeFiles(files, target, anchor);
    if (isComplete) written.push(nameWithFolder(name, slug));
    else
      tell(`Skill ${promptName(name)} nicht verfügbar (Verknüpfung im Laufordner) — dieser Lauf ohne ihn.`);
  }

  const plugin = join(runDir, SKILLS_PLUGIN_DIR, '.claude-plugin', 'plugin.json');
  if (harness === 'claude' && written.length > 0 && !writeAtAnchor(plugin, anchor, PLUGIN)) {
    tell(
      'Skills nicht verfügbar: plugin.json ließ sich nicht schreiben (Verknüpfung im Laufordner) — dieser Lauf ohne Skills.',
    );
    return [];
  }
  return written;
}

/** Codex and Grok open a skill by its folder, which seldom has the skill's name. */
function nameWithFolder(name: string, slug: string): string {
  return name === slug ? name : `${promptName(name)} (Ordner \`${slug}\`)`;
}

export function pluginCalls({ rows }: SkillStore, agentId: string, principal: string): string[] {
  return rows
    .loadedFor(agentId, principal)
    .map(({ name, slug }) => `${promptName(name)} (Aufruf \`norv:${slug}\`)`);
}

/** Removes the managed entries. Returns why that failed, for the middle of a sentence, or null. */
function cleanRunDir(
  { audit }: SkillStore,
  agentId: string,
  runDir: string,
  { anchor, trash }: Placement,
): string | null {
  let isClean = true;
  let isOtherDrive = false;
  const remove = (path: string): void => {
    const result = removeInside(path, anchor, trash);
    if (result.status === 'removed' || result.status === 'missing') return;
    isClean = false;
    if (result.status === 'refused' && result.reason === 'device') isOtherDrive = true;
    if (result.status === 'kept')
      audit('system', 'skills.cleanup_swapped', agentId, { path, kept: result.kept });
  };
  try {
    for (const path of LINKS.map((name) => join(runDir, name))) {
      if (statusOf(path)?.isSymbolicLink()) remove(path);
    }
    for (const name of MANAGED) remove(join(runDir, name));
  } catch (error) {
    return `: Aufräumen im Laufordner gescheitert (${errorText(error)})`;
  }
  if (isClean) return null;
  return isOtherDrive
    ? ' (anderes Laufwerk): Der Laufordner liegt nicht auf dem Laufwerk von Norvd und lässt sich nicht sicher aufräumen'
    : ': Im Laufordner liegt eine Verknüpfung, die Norvd nicht sicher aufräumen kann';
}

/**
 * The Claude command line grants what a skill's front matter asks for, so `SKILL.md` is written only in its filtered
 * form, after all other files. A file that reads back differently was replaced by the container.
 */
function writeForClaude(files: readonly SkillFile[], target: string, anchor: string): boolean {
  // On file systems that ignore case, `skill.md` would replace the filtered file.
  const others = files.filter(({ path }) => foldName(path) !== foldName(SKILL_MD));
  const instructions = files.find(({ path }) => path === SKILL_MD);
  if (!instructions || !writeFiles(others, target, anchor)) return false;
  const content = safeSkillMd(instructions.content);
  return (
    writeFiles([{ ...instructions, content }], target, anchor) &&
    readInside(join(target, SKILL_MD), target, anchor, MAX_BYTES)?.toString('utf8') === content
  );
}

/** Tries every file, and returns whether all were written. */
function writeFiles(files: readonly SkillFile[], target: string, anchor: string): boolean {
  let isComplete = true;
  for (const { path, content, encoding, executable } of files) {
    const place = resolve(target, path);
    if (!liesInside(relative(target, place))) continue;
    const data = encoding === 'base64' ? Buffer.from(content, 'base64') : content;
    if (!writeAtAnchor(place, anchor, data, executable ? 0o755 : undefined)) isComplete = false;
  }
  return isComplete;
}
