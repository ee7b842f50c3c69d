/**
 * Keeps the agents of a project when they are renamed. A project file names them by folder name or by name, so the sync
 * would no longer find a renamed agent. Each former name is stored until the next sync of the projects has replaced it,
 * because an agent's folder can also be renamed while the daemon is stopped.
 */

import type { Agent } from '@norv/shared/records/agent';
import type { Store } from '#db/store/index.ts';
import { normalizedName } from '#services/text.ts';
import type { Projects } from './index.ts';
import { metaFile, parseContent, readContent, tryWriteMeta } from './meta-files.ts';
import { PROJECT_MD } from './paths.ts';
import { type HeaderPatch, patchHeader } from './project-file.ts';

const KEY = 'agent-was:';

/** Stores the names under which an agent was known. Call it in the transaction that stores the new ones. */
export function noteFormerNames(store: Store, { id, slug, name }: Pick<Agent, 'id' | 'slug' | 'name'>): void {
  for (const former of [slug, name]) store.writeSetting(`${KEY}${normalizedName(former)}`, id);
}

/** Replaces the former names of agents in the files of their projects. Call it before a sync reads these files. */
export function replaceFormerNames(projects: Projects): void {
  const { store } = projects.engine;
  const keys = store.heartbeatKeys(KEY);
  if (keys.length === 0) return;
  const renamed = new Map(
    keys.map((key) => [key.slice(KEY.length), store.agent(store.readSetting(key)?.value ?? '')]),
  );
  for (const project of store.projects()) {
    const team = new Set([project.lead, ...project.members]);
    // Another agent may have the former name by now, so only the project's own agents are replaced.
    const current = (reference: string) => {
      const agent = renamed.get(normalizedName(reference));
      return agent && team.has(agent.id) ? agent.slug : reference;
    };
    if (![...renamed.values()].some((agent) => agent && team.has(agent.id))) continue;

    const file = metaFile(projects, project, PROJECT_MD);
    const content = readContent(file);
    const parsed = content.state === 'read' ? parseContent(content) : null;
    if (!parsed?.ok) {
      console.warn(`[norvd] ${file.path}: umbenannte Agenten nicht eingetragen`);
      continue;
    }
    const { lead, members } = parsed.header;
    const patch: HeaderPatch = {};
    if (lead && current(lead) !== lead) patch.lead = current(lead);
    if (members.some((member) => current(member) !== member)) patch.members = members.map(current);
    if (Object.keys(patch).length === 0) continue;
    if (tryWriteMeta(file, patchHeader(parsed.raw, patch))) {
      const message = `${project.name}: umbenannte Agenten eingetragen`;
      void projects.commit(project.id, 'norv', message, [PROJECT_MD], { inBackground: true });
    }
  }
  for (const key of keys) store.deleteSetting(key);
}
