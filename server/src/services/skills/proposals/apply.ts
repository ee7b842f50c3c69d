/** Applies one item of a proposal. Each part is checked again, because much may have changed since the proposal. */

import { errorText } from '@norv/shared/errors';
import type { Skill, SkillProposalItem, SkillTrust } from '@norv/shared/records/skills';
import { isOwner } from '@norv/shared/team/people';
import { cut } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { assignAllowed, setAgentSkill } from '../assign.ts';
import { RepositoryMoved } from '../git/index.ts';
import { createSkill, readSkill, setSkillShared } from '../library.ts';
import { installSkill } from '../sources/catalog.ts';
import { type Host, visibilityOf } from './people.ts';
import { deniedText, TRUST_RANK, TRUST_TEXT, VISIBILITY_TEXT } from './texts.ts';

/** The card that is being applied, and for whom. */
export interface Application {
  messageId: string;
  person: string;
  /** New skills become team skills. */
  shared: boolean;
  /** Whether the card changes installed skills instead of proposing new ones. */
  change: boolean;
}

const ERROR_MAX = 160;

/** Thrown to skip an item. `stale` means that trying again cannot help. */
class Skip extends Error {
  readonly stale: boolean;

  constructor(hint: string, stale = false) {
    super(hint);
    this.stale = stale;
  }
}

/** Returns the item's new state, and whether it was skipped for good. Never throws. */
export async function applyItem(
  host: Host,
  application: Application,
  item: SkillProposalItem,
): Promise<{ item: SkillProposalItem; stale: boolean }> {
  const { hint: _, ...rest } = item;
  let { skillId } = item;
  try {
    skillId = await findOrMake(host, application, item);
    const { done, notes } = applyParts(host, application, item, skillId);
    const partCount = (item.visibility ? 1 : 0) + item.agentIds.length + (item.removeAgentIds?.length ?? 0);
    if (partCount > 0 && done === 0) {
      const hint = notes[0] ?? 'nicht übernommen';
      return { item: { ...rest, status: 'skipped', skillId, hint }, stale: false };
    }
    const hint = notes.length > 0 ? { hint: notes.join(' · ') } : {};
    return { item: { ...rest, status: 'applied', skillId, ...hint }, stale: false };
  } catch (error) {
    const stale = error instanceof Skip && error.stale;
    const hint = cut(errorText(error), ERROR_MAX);
    return { item: { ...rest, status: 'skipped', ...(skillId && { skillId }), hint }, stale };
  }
}

/** Finds the library skill for an item, or installs or creates it. Returns its id. */
async function findOrMake(host: Host, application: Application, item: SkillProposalItem): Promise<string> {
  switch (item.source) {
    case 'installed':
      return findInstalled(host, item);
    case 'draft':
      return makeDraft(host, application, item);
    case 'catalog':
      return installFromCatalog(host, application, item);
    case 'skills-sh':
      return installFromDirectory(host, application, item);
  }
}

function findInstalled({ skills }: Host, { ref, trust }: SkillProposalItem): string {
  if (skills.ownerOf(ref) === undefined) throw new Skip('gibt es nicht mehr', true);
  refuseRiskier(readSkill(skills, ref).trust, trust);
  return ref;
}

function makeDraft(
  { skills }: Host,
  { person }: Application,
  { skillId, skillMd }: SkillProposalItem,
): string {
  // An earlier click may have created the skill without being allowed to assign it.
  if (skillId !== undefined && skills.ownerOf(skillId) === person) return skillId;
  if (!skillMd) throw new Skip('Entwurf fehlt');
  return createSkill(skills, { skillMd }, person).id;
}

function installFromCatalog(
  { skills }: Host,
  { person, shared }: Application,
  { ref }: SkillProposalItem,
): string {
  let installed: Skill;
  try {
    installed = installSkill(skills, ref, person);
  } catch (error) {
    if (error instanceof HttpError && error.status === 404) throw new Skip('nicht mehr im Katalog', true);
    throw error;
  }
  if (shared && installed.userId) setSkillShared(skills, installed.id, true, person);
  return installed.id;
}

/** Installs exactly the commit that was shown on the card. */
async function installFromDirectory(
  { skills }: Host,
  { person, shared }: Application,
  { ref, commit, trust }: SkillProposalItem,
): Promise<string> {
  let shownCommit = commit;
  if (!shownCommit) {
    const inspected = await skills.inspectSkillsSh(ref, person);
    refuseRiskier(inspected.trust, trust);
    shownCommit = inspected.commit;
  }
  try {
    const [installed] = await skills.skillsShImport(ref, shared ? null : person, person, shownCommit);
    if (!installed) throw new Skip('nicht gefunden');
    return installed.id;
  } catch (error) {
    if (!(error instanceof RepositoryMoved)) throw error;
    throw new Skip(
      'hat sich seit dem Vorschlag geändert (neuer Stand) — bitte neu vorschlagen lassen oder selbst prüfen',
      true,
    );
  }
}

function refuseRiskier(now: SkillTrust, shown: SkillTrust | undefined): void {
  if (shown === undefined || TRUST_RANK[now] <= TRUST_RANK[shown]) return;
  throw new Skip(
    `hat sich seit dem Vorschlag geändert (jetzt ${TRUST_TEXT[now]}) — bitte selbst prüfen`,
    true,
  );
}

/**
 * Applies visibility and assignments as far as they are allowed. `done` is the number of parts that are now as
 * requested.
 */
function applyParts(
  { store, skills }: Host,
  { messageId, person, change }: Application,
  { visibility, agentIds, removeAgentIds = [] }: SkillProposalItem,
  skillId: string,
): { done: number; notes: string[] } {
  const notes: string[] = [];
  let done = 0;
  let newVisibility: string | undefined;
  const added: string[] = [];
  const removed: string[] = [];

  if (visibility) {
    const owner = skills.ownerOf(skillId);
    const isNow = visibilityOf({ userId: owner });
    if (!isOwner(person) || (owner !== null && owner !== person)) {
      notes.push('für das Team freigeben oder privat stellen kann nur der Besitzer');
    } else {
      done++;
      if (isNow === visibility.to) {
        notes.push(`war schon ${VISIBILITY_TEXT[visibility.to]}`);
      } else {
        setSkillShared(skills, skillId, visibility.to === 'team', person);
        newVisibility = visibility.to;
      }
    }
  }

  const assigned = new Set(readSkill(skills, skillId).agents);
  for (const agentId of agentIds) {
    const agent = store.agent(agentId);
    if (!agent || store.archived(agentId)) {
      notes.push('einen der Agenten gibt es nicht mehr');
      continue;
    }
    const allowed = assignAllowed(skills, skillId, person, agentId);
    if (allowed !== 'ok') {
      notes.push(deniedText(allowed, agent.name));
      continue;
    }
    done++;
    // Assigning again would drop a pinned version.
    if (assigned.has(agentId)) continue;
    setAgentSkill(skills, agentId, skillId, true);
    added.push(agentId);
  }
  for (const agentId of removeAgentIds) {
    const allowed = assignAllowed(skills, skillId, person);
    if (allowed !== 'ok') {
      notes.push(deniedText(allowed, store.agent(agentId)?.name ?? 'der Agent'));
      continue;
    }
    done++;
    if (!assigned.has(agentId)) continue;
    setAgentSkill(skills, agentId, skillId, false);
    removed.push(agentId);
  }

  if (change && (newVisibility || added.length > 0 || removed.length > 0)) {
    store.audit(person, 'skills.changed', skillId, {
      card: messageId,
      via: 'ceo',
      ...(newVisibility && { visibility: newVisibility }),
      added,
      removed,
    });
  }
  return { done, notes };
}
