import { INSTRUCTIONS_MAX } from '@norv/shared/limits';
import {
  type Agent,
  SETTING_FIELDS,
  type SettingChange,
  type SettingField,
} from '@norv/shared/records/agent';
import { agentOwner } from '@norv/shared/team/agent-owner';
import { OWNER_ID } from '@norv/shared/team/people';
import { HEADER_MAX } from '#base/files/front-matter.ts';
import { isComputerUse, mayAcceptSetting, peopleOf } from '#db/store/deciders.ts';
import type { ToolAnswer } from '#engine/types.ts';
import { userName } from '#services/people/profile.ts';
import { agentSetting } from './fields.ts';
import type { SettingCardsEngine } from './index.ts';
import { addCard, type SettingLocation } from './post.ts';
import { sanitize } from './sanitize.ts';

/**
 * Settings with a text of their own, and therefore a higher length limit. All others are fields in the header of the
 * agent's file.
 */
const TEXT_FILES: readonly SettingField[] = ['instructions', 'memory'];

const OWN_COMPUTER =
  'Was du auf einem Rechner darfst, ändert jeder für sich: im eigenen Chat mit dir oder in deinem Profil. Sag das kurz.';

export interface ChangeOptions {
  /** The reception or the CEO proposes the change because the person asked for it. */
  norv?: boolean;
}

export function proposeChange(
  engine: SettingCardsEngine,
  agent: Agent,
  fields: Record<string, unknown>,
  location: SettingLocation,
  { norv = false }: ChangeOptions,
): ToolAnswer {
  const { store, departments } = engine;
  const seen = store.agentFor(agent, store.chatOwner(location.chatId) ?? OWNER_ID);
  const changes: SettingChange[] = [];
  for (const field of SETTING_FIELDS) {
    const setting = agentSetting(field);
    const given =
      setting && (norv || !setting.needsPersonsRequest) ? sanitize(fields[setting.argument]) : null;
    if (!setting || !given) continue;
    // The card would show the folders and apps of one person to the others.
    if (isComputerUse(field) && store.sharedRound(location.chatId)) return refused(OWN_COMPUTER);
    // A longer text would be refused when the person accepts it, and reading the open cards would become slow.
    const maxLength = TEXT_FILES.includes(field) ? INSTRUCTIONS_MAX : HEADER_MAX;
    if (given.length > maxLength) return refused(`${setting.label}: höchstens ${maxLength} Zeichen.`);
    const value = setting.normalize ? setting.normalize(given, engine) : given;
    if (value === null) {
      const existing = departments.all().map(({ name }) => name);
      return refused(`Abteilung „${given}“ gibt es nicht — bestehende: ${existing.join(', ') || 'keine'}.`);
    }
    const old = setting.current(seen, engine);
    if (value && value !== old.trim()) changes.push({ field, label: setting.label, old, new: value });
  }

  for (const change of changes) {
    const refusal = agentSetting(change.field)?.refusal?.(change.new, agent);
    if (refusal) return refused(refusal);
  }
  if (changes.length === 0) return refused('Das ist schon so eingestellt — kein Vorschlag nötig.');
  const proposal = { kind: 'change', scope: 'agent', changes } as const;
  const people = peopleOf(store, location.chatId);
  if (!people.some((person) => mayAcceptSetting(proposal, agent, person))) {
    const owner = userName(store, agentOwner(agent)) ?? 'der Besitzer';
    return refused(`Das ändert nur ${owner}, und hier kann es niemand annehmen. Sag das kurz.`);
  }

  addCard(engine, { author: norv ? 'system' : 'agent', agentId: agent.id }, location, {
    ...proposal,
    title: `${agent.name}: ${changes.map(({ label }) => label).join(', ')} ändern`,
    rationale: sanitize(fields.rationale) ?? '',
  });
  return {
    ok: true,
    message: 'Vorschlag liegt dem Nutzer als Karte vor. Sag in einem Satz, was du vorschlägst.',
  };
}

/**
 * The tool `propose_setting`. Level, app access and budget cannot be proposed, and the answer tells the agent who can
 * change them.
 */
export function proposeSettingTool(
  engine: SettingCardsEngine,
  agent: Agent,
  location: SettingLocation,
  args: Record<string, unknown>,
): string {
  if ('level' in args || 'connectors' in args) {
    return 'Vertrauensstufe und Zugänge kann nur der Nutzer im Profil ändern — sag ihm das kurz.';
  }
  if ('budget' in args || 'monthly_budget_eur' in args) {
    return 'Budgets pro Agent gibt es nicht — Kosten begrenzt nur die Kostengrenze, die der Besitzer unter Einstellungen › Kosten einstellt. Sag das dem Nutzer kurz.';
  }
  return proposeChange(engine, agent, args, location, {}).message;
}

function refused(message: string): ToolAnswer {
  return { ok: false, message };
}
