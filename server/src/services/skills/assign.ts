/** Which agents load a skill, and who may decide that. */

import type { AgentTools } from '@norv/shared/records/apps';
import { isOwner } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { tx } from '#db/tx.ts';
import { HUMAN, mustGet, type SkillStore } from './library.ts';
import { isVisibleTo } from './rows.ts';

/**
 * Whether a person may assign a skill:
 * - `hidden`: the person does not see the skill.
 * - `team`: the skill is a team skill, which only the owner may assign.
 * - `shell`: it would be the agent's first skill for this person, which opens a shell in the agent's computer. Only
 *   the owner may allow that.
 * - `private`: like `shell`, but the owner doesn't see the agent, because it is private.
 */
export type Permission = 'ok' | 'hidden' | 'team' | 'shell' | 'private';

/**
 * Checks whether a person may assign or remove a skill. Omit the agent when removing, which needs no right to open a
 * shell.
 */
export function assignAllowed(
  { rows }: SkillStore,
  skillId: string,
  userId: string,
  agentId?: string,
): Permission {
  const skill = rows.get(skillId);
  if (!skill || !isVisibleTo(skill, userId)) return 'hidden';
  if (isOwner(userId)) return 'ok';
  if (skill.userId === null) return 'team';
  if (agentId === undefined || rows.loadedFor(agentId, userId).length > 0) return 'ok';
  return rows.isPrivateAgent(agentId) ? 'private' : 'shell';
}

/** Assigns the skill to the agent, pinned to a version if one is given, or removes the assignment. */
export function setAgentSkill(
  { rows, audit }: SkillStore,
  agentId: string,
  skillId: string,
  active: boolean,
  versionId: string | null = null,
): void {
  mustGet(rows, skillId);
  if (versionId !== null && !rows.hasVersion(skillId, versionId)) {
    throw new HttpError(404, 'Version nicht gefunden');
  }
  tx(rows.db, () => {
    if (active) rows.assign({ agentId, skillId, versionId });
    else rows.unassign(skillId, agentId);
    audit(HUMAN, 'skill.agent', skillId, { agentId, active, versionId });
  });
}

/** The skills of a person's library, each with its state at one agent. */
export function agentSkills({ rows }: SkillStore, agentId: string, userId: string): AgentTools['skills'] {
  const assigned = new Map(
    rows
      .assignments()
      .filter((assignment) => assignment.agentId === agentId)
      .map(({ skillId, versionId }) => [skillId, versionId]),
  );
  return rows.visibleTo(userId).map(({ id }) => ({
    skillId: id,
    active: assigned.has(id),
    versionId: assigned.get(id) ?? null,
  }));
}
