/**
 * Lists the texts in cards that are never masked: ids, enumerated values and keys that the daemon sets and later acts
 * on. Masking one of them would yield a tool, an agent or a status that does not exist. Every other text is masked.
 */

import type { CardOf, CardType } from '@norv/shared/records/cards';

/**
 * Whether a card's text at `path` is never masked. `path` holds the field names that lead to the text, as `mapTexts`
 * reports them.
 */
export function isUnmaskedField(type: CardType, path: readonly string[]): boolean {
  const joined = path.join('.');
  // A stored card may have a type of another release.
  const own: readonly string[] = Object.hasOwn(UNMASKED_FIELDS, type) ? UNMASKED_FIELDS[type] : [];
  return joined === 'type' || joined === 'status' || own.includes(joined);
}

/** The dotted paths of all texts in a record. Lists add nothing to a path, and `unknown` values have none. */
type TextPath<Value> = Value extends readonly (infer Item)[]
  ? TextPath<Item>
  : Value extends object
    ? {
        [Name in keyof Value & string]-?: NonNullable<Value[Name]> extends string | readonly string[]
          ? Name
          : `${Name}.${TextPath<NonNullable<Value[Name]>>}`;
      }[keyof Value & string]
    : never;

const PROPOSAL = [
  'id',
  'level',
  'harness',
  'department',
  'visibility',
  'voiceWish.gender',
  'voiceWish.age',
  'voiceWish.character',
] as const;

/** The unmasked paths by card type. `type` and `status` are unmasked in every card and not listed here. */
const UNMASKED_FIELDS: { readonly [Type in CardType]: readonly TextPath<CardOf<Type>>[] } = {
  'agent-proposal': ['agentId', ...PROPOSAL.map((path) => `proposal.${path}` as const)],
  'team-proposal': [
    'agentIds',
    ...PROPOSAL.map((path) => `proposals.${path}` as const),
    'departments.key',
    'departments.id',
    'departments.parentId',
  ],
  'agent-created': ['agentId', 'chatId'],
  task: ['taskId'],
  approval: [
    'approvalId',
    'taskId',
    'effect',
    'tool',
    'app.account',
    'preview.kind',
    'preview.files.newer.userId',
    'preview.files.newer.attachmentId',
    'preview.files.newer.projectId',
    'grant.key',
    'grant.scopes',
    'scope',
    'decidedBy.kind',
    'decidedBy.agentId',
    'decidedBy.userId',
    'outcome',
  ],
  question: ['taskId', 'screenId'],
  result: ['taskId'],
  setting: [
    'agentId',
    'taskId',
    'projectId',
    'kind',
    'scope',
    'commit',
    'move.taskId',
    'move.toProjectId',
    'merge.toProjectId',
    'merge.members',
    'merge.memory',
    'merge.check',
    'rule.action',
    'rule.effect',
    'rule.target',
    'rule.agentId',
    'replaces.id',
    'changes.field',
    'lesson.taskId',
    'lesson.replaces',
    'lesson.entryId',
  ],
  lesson: ['agentId', 'taskId', 'entryId'],
  'task-news': ['forTask', 'event', 'refMessageId'],
  'trust-suggestion': ['effect', 'target', 'agentId'],
  handoff: ['direction', 'fromAgentId', 'toAgentId', 'chatId'],
  artifact: ['artifactId', 'kind', 'taskId'],
  commitment: ['commitmentId', 'agentId', 'trigger', 'taskId', 'due'],
  'app-request': [
    'agentId',
    'taskId',
    'scope',
    'connectionId',
    'match.kind',
    'match.connectionId',
    'match.accounts.connectionId',
    'match.appId',
    'match.auth',
  ],
  'sign-in': ['connectionId', 'agents'],
  routine: ['agentId', 'kind', 'trigger', 'requestedBy', 'replaces', 'routineId'],
  'skill-proposal': [
    'agentId',
    'items.source',
    'items.ref',
    'items.fromTasks',
    'items.trust',
    'items.commit',
    'items.agentIds',
    'items.removeAgentIds',
    'items.visibility.from',
    'items.visibility.to',
    'items.teamShell',
    'items.status',
    'items.skillId',
  ],
  mission: [
    'missionId',
    'agentId',
    'mission.id',
    'mission.chatId',
    'mission.messageId',
    'mission.requestedBy',
    'mission.status',
    'mission.deadline',
    'mission.created',
    'mission.updated',
    'mission.finished',
    'mission.steps.id',
    'mission.steps.agentId',
    'mission.steps.dependsOn',
    'mission.steps.status',
    'mission.steps.taskId',
    'running.messageId',
  ],
  'mission-check': ['missionId', 'kind', 'stepId', 'answered'],
  'project-proposal': ['agentId', 'parentId', 'lead', 'members', 'departmentId', 'projectId', 'targetChatId'],
  'voices-proposal': [
    'applied',
    'entries.agentId',
    'entries.provider',
    'entries.voice',
    'entries.wish.gender',
    'entries.wish.age',
    'entries.wish.character',
  ],
  call: ['voice', 'during', 'transcript.role', 'transcript.time'],
  takeover: ['taskId', 'agentId'],
  'group-paused': ['cycleId', 'reason', 'agentId'],
  'group-note': ['kind', 'agentId'],
  'group-summary': ['untilId'],
  'round-result': ['cycleId', 'agentId'],
  'round-proposal': ['agentId', 'members', 'leadId', 'projectId', 'targetChatId'],
};
