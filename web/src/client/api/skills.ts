import type { AccessScope, AgentTools } from '@norv/shared/records/apps';
import type {
  CatalogSkill,
  FoundSkill,
  GitCheck,
  Skill,
  SkillsShHit,
  SkillVersion,
} from '@norv/shared/records/skills';
import { type Done, get, post, put, remove } from './untyped-requests.ts';

export const skills = {
  skills: () => get<{ library: Skill[]; catalog: CatalogSkill[] }>('/api/skills'),
  skill: (skillId: string) =>
    get<{ skill: Skill; current: SkillVersion | null; versions: Omit<SkillVersion, 'files'>[] }>(
      `/api/skills/${skillId}`,
    ),
  createSkill: (skillMd: string) => post<Skill>('/api/skills', { skillMd }),
  saveSkill: (skillId: string, skillMd: string, note?: string) =>
    put<Skill>(`/api/skills/${skillId}`, { skillMd, note }),
  restoreSkill: (skillId: string, versionId: string) =>
    post<Skill>(`/api/skills/${skillId}/restore`, { versionId }),
  deleteSkill: (skillId: string) => remove<Done>(`/api/skills/${skillId}`),
  setSkillShared: (skillId: string, shared: boolean) =>
    put<Skill>(`/api/skills/${skillId}/shared`, { shared }),
  installSkill: (slug: string) => post<Skill>(`/api/skills/catalog/${slug}`),
  checkSkillUpdate: (skillId: string) =>
    post<{ current: boolean; commit: string; new: string | null }>(`/api/skills/${skillId}/check-update`),
  updateSkill: (skillId: string) => post<Skill>(`/api/skills/${skillId}/update`),
  searchSkills: (text: string) => get<SkillsShHit[]>(`/api/skills/search?q=${encodeURIComponent(text)}`),
  claudeSkills: () => get<{ folder: string; finds: FoundSkill[] }>('/api/skills/import/claude'),
  claudeImport: (paths: string[]) => post<Skill[]>('/api/skills/import/claude', { paths }),
  checkGit: (url: string, ref?: string | null) =>
    post<GitCheck>('/api/skills/import/git/check', { url, ref }),
  gitImport: (token: string, paths: string[]) => post<Skill[]>('/api/skills/import/git', { token, paths }),
  skillsShImport: (id: string) => post<Skill[]>('/api/skills/import/skills-sh', { id }),
  agentTools: (agentId: string) => get<AgentTools>(`/api/agents/${agentId}/tools`),
  /** Sets the agent's access to an app; null removes it. */
  agentApp: (agentId: string, connectionId: string, scope: AccessScope | null) =>
    put<AgentTools>(`/api/agents/${agentId}/apps/${connectionId}`, { scope }),
  agentSkill: (agentId: string, skillId: string, active: boolean) =>
    put<AgentTools>(`/api/agents/${agentId}/skills/${skillId}`, { active }),
};
