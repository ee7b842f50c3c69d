/*
 * Supplies the German phrases for a skill's trust, source and visibility, a rank for comparing
 * trust levels, and the reason shown when an assignment is refused. The tables are records over
 * whole unions, so a value added to a union fails the type check until it has an entry here.
 */
import type { SkillSource, SkillTrust, SkillVisibility } from '@norv/shared/records/skills';
import type { Permission } from '../assign.ts';

/** A higher rank is riskier. */
export const TRUST_RANK: Record<SkillTrust, number> = { markdown_only: 0, files: 1, scripts: 2 };

export const TRUST_TEXT: Record<SkillTrust, string> = {
  markdown_only: 'nur Text',
  files: 'mit Dateien',
  scripts: 'mit Skripten',
};

export const SOURCE_TEXT: Record<SkillSource, string> = {
  catalog: 'aus dem Katalog',
  claude_folder: 'aus dem Claude-Ordner',
  git: 'aus Git',
  custom: 'selbst geschrieben',
};

export const VISIBILITY_TEXT: Record<SkillVisibility, string> = { private: 'privat', team: 'für das Team' };

/** Why a person may not assign a skill to the agent. */
export function deniedText(permission: Exclude<Permission, 'ok'>, agentName: string): string {
  // Without a default, a new kind of refusal is a type error until it gets a text. Only the
  // `shell` and `private` texts name the agent.
  switch (permission) {
    case 'team':
      return 'teamweit — die Zuordnung macht der Besitzer';
    case 'shell':
      return `${agentName} bekäme damit erstmals eine Shell — das gibt vorerst nur der Besitzer frei`;
    case 'private':
      return `${agentName} bekäme damit erstmals eine Shell — das gibt nur der Besitzer frei, und private Agenten sieht er nicht. Dafür müsste im Profil „Privat“ aus sein, und das lässt sich nicht zurücknehmen`;
    case 'hidden':
      return 'nicht sichtbar';
  }
}
