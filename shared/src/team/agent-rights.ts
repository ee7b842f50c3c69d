import type { Agent, SettingChange } from '../records/agent.ts';
import { agentOwner } from './agent-owner.ts';
import { isCeo, isOwner } from './people.ts';

/**
 * An agent's instructions, and how and when it uses people's logins. Only the owner changes them for the CEO and for
 * agents that work with the own logins of other people: such an agent could otherwise be told to pass on their mail.
 */
const INSTRUCTING_FIELDS: readonly string[] = [
  'name',
  'role',
  'description',
  'level',
  'heartbeat',
  'harness',
  'model',
  'chatModel',
  'location',
];

/**
 * Why a person may not change a setting of an agent, or null if they may. The daemon, the agent's profile and the cards
 * with proposals all ask here.
 *
 * `field` is a field of the agent, or "memory" for its memory file. Pass the new `value` where it matters: nobody but the
 * owner gives a shared agent the level L3.
 */
export function settingLock(
  agent: Pick<Agent, 'id' | 'level' | 'visibility' | 'ownerUserId' | 'loginsOf'>,
  field: string,
  person: string,
  value?: unknown,
): string | null {
  // Access to a computer is set per person, so every person decides their own.
  if (isOwner(person) || agentOwner(agent) === person || field.startsWith('computerUse')) return null;
  if (isCeo(agent.id) && INSTRUCTING_FIELDS.includes(field)) return 'Beim CEO ändert das nur der Besitzer.';
  if (field === 'connectors') {
    return 'Das ändert nur der Besitzer, denn die Konnektoren gehören zu seinem Konto.';
  }
  // A check-in runs in the owner's chat although nobody asks for it, and can use apps that only the owner's chats have.
  if (field === 'heartbeat') {
    return 'Das ändert nur der Besitzer, denn beim Herzschlag arbeitet der Agent mit seinen Zugängen.';
  }
  if (field === 'memory') return 'Das Gedächtnis eines Agenten für alle ändert nur der Besitzer.';
  // A shared agent at L3 acts for everybody without asking, with the logins of whoever talks to it.
  if (agent.level === 'L3' || (field === 'level' && value === 'L3')) {
    return 'Agenten für alle auf Stufe L3 ändert nur der Besitzer.';
  }
  if (INSTRUCTING_FIELDS.includes(field) && agent.loginsOf.some((other) => other !== person)) {
    return 'Das ändert nur der Besitzer, denn dieser Agent arbeitet mit privaten Zugängen anderer Menschen.';
  }
  return null;
}

/** Why a person may not delete an agent, or null if they may. Nobody else sees the private agent of a member. */
export function deletionLock(
  agent: Pick<Agent, 'visibility' | 'ownerUserId'>,
  person: string,
): string | null {
  return isOwner(person) || agentOwner(agent) === person ? null : 'Agenten für alle löscht nur der Besitzer.';
}

/** Why a person may not accept the changes that a card proposes, or null if they may. */
export function proposalLock(
  agent: Parameters<typeof settingLock>[0],
  changes: readonly Pick<SettingChange, 'field' | 'new'>[],
  person: string,
): string | null {
  for (const { field, new: value } of changes) {
    const lock = settingLock(agent, field === 'instructions' ? 'description' : field, person, value);
    if (lock) return lock;
  }
  return null;
}
