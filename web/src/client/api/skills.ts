/*
 * Maps the calls about skills to their routes: editing and versions, sharing, the catalog, imports
 * from several sources, and what an agent may use. A skill's id fills the path, while its text,
 * flags and chosen paths go into the body.
 */
import type { AccessScope } from '@norv/shared/records/apps';
import { get, post, put, remove } from './requests.ts';

export const skills = {
  skills: () => get('/api/skills'),
  skill: (id: string) => get('/api/skills/:id', { id }),
  createSkill: (skillMd: string) => post('/api/skills', { skillMd }),
  /** Rejects with status 412 if the skill has a newer revision than the given one. */
  saveSkill: (id: string, skillMd: string, note: string | undefined, revision: number) =>
    put('/api/skills/:id', { id }, { skillMd, note, revision }),
  // The skill is named in the path, the version to return to in the body.
  restoreSkill: (id: string, versionId: string) => post('/api/skills/:id/restore', { id }, { versionId }),
  deleteSkill: (id: string) => remove('/api/skills/:id', { id }),
  setSkillShared: (id: string, shared: boolean) => put('/api/skills/:id/shared', { id }, { shared }),
  // `slug` names a catalog entry and fills the path. The calls for existing skills take an id
  // instead.
  installSkill: (slug: string) => post('/api/skills/catalog/:slug', { slug }),
  checkSkillUpdate: (id: string) => post('/api/skills/:id/check-update', { id }),
  updateSkill: (id: string) => post('/api/skills/:id/update', { id }),
  searchSkills: (q: string) => get('/api/skills/search', { q }),
  claudeSkills: () => get('/api/skills/import/claude'),
  claudeImport: (paths: string[]) => post('/api/skills/import/claude', { paths }),
  // `ref` may be left out. The import below takes a token and not this address.
  checkGit: (url: string, ref?: string) => post('/api/skills/import/git/check', { url, ref }),
  gitImport: (token: string, paths: string[]) => post('/api/skills/import/git', { token, paths }),
  skillsShImport: (id: string) => post('/api/skills/import/skills-sh', { id }),
  agentTools: (id: string) => get('/api/agents/:id/tools', { id }),
  /** Sets the agent's access to an app; null removes it. */
  agentApp: (id: string, vid: string, scope: AccessScope | null) =>
    put('/api/agents/:id/apps/:vid', { id, vid }, { scope }),
  // Turns a skill on and off for one agent with the same route, because the body carries the
  // wanted state and not a toggle.
  agentSkill: (id: string, sid: string, active: boolean) =>
    put('/api/agents/:id/skills/:sid', { id, sid }, { active }),
};
