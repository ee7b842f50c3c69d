/** Writes the records that no request can create directly into the database. */
import type { AgentProposal } from '@norv/shared/records/agent';
import type { Card } from '@norv/shared/records/cards';
import type { LiveSchema } from '@norv/shared/records/live';
import { grantKeyFor } from '../../../../server/src/db/grant-keys.ts';
import type { Store } from '../../../../server/src/db/store/index.ts';
import { saveToolRow, type ToolRow } from '../../../../server/src/services/apps/tools/rows.ts';
import { missionView } from '../../../../server/src/services/missions/cards.ts';
import {
  insertMission,
  insertSteps,
  readMission,
  setMission,
} from '../../../../server/src/services/missions/rows.ts';
import { skillMd } from '../../../fakes/services/skill-repositories.ts';
import type { Person, RecordIds } from './setup.ts';

const TOOL: Omit<ToolRow, 'id' | 'connectionId'> = {
  ...{
    name: 'send',
    title: null,
    description: 'Sendet',
    inputSchema: '{"type":"object"}',
    annotations: '{}',
  },
  ...{ risk: 'write', effect: 'communicate', effectManual: 0, rule: 'default', status: 'active' },
  ...{ quarantineReason: null, schemaHash: '', firstSeen: '2026-01-01', lastSeen: '2026-01-01' },
  destructiveLock: 0,
};

const LIVE: LiveSchema = {
  datasets: { notiz: { writable: 'user' }, kosten: { source: { kind: 'norv', what: 'costs' }, every: 60 } },
  actions: { notiz: { label: 'Zählen', instruction: 'Zähl die Notizen' } },
  triggers: { notiz: { when: { schedule: 'sonntags 03:00' }, instruction: 'Räum auf' } },
};

/** The number of cards of each kind. Some are still open after the first ones were decided. */
const CARDS_EACH = 3;

/** Writes every kind of record into a chat that an agent can create there. */
export function writeRecords(
  store: Store,
  { id: userId, secret }: Person,
  recordIds: RecordIds,
  agentId: string,
  chatId: string,
) {
  const workspaceId = store.bootstrap().workspace.id;
  const place = { workspaceId, agentId, chatId };
  const note = (id: string, ...kinds: string[]) => {
    for (const kind of kinds) recordIds[kind] = [...(recordIds[kind] ?? []), id];
    return id;
  };
  const card = (card: Card, ...decisions: string[]) => {
    const kinds = decisions.map((decision) => `messages/${decision}`);
    return note(store.addMessage({ ...place, author: 'agent', text: secret, card }).id, 'messages', ...kinds);
  };

  note(store.addMessage({ chatId, author: 'human', text: secret, userId }).id, 'messages');
  const taskId = note(store.createTask({ ...place, title: secret, description: secret }).id, 'tasks');
  // The task is paused. Otherwise the daemon would start it, and its run would change the chat.
  store.updateTask(taskId, { status: 'paused' });
  note(store.addScreen({ taskId, agentId, title: secret, path: '' }).id, 'screens');
  const due = '2099-01-01T00:00:00.000Z';
  note(store.createCommitment({ ...place, text: secret, trigger: 'time', due }).id, 'commitments');
  const routine = { title: secret, text: secret, schedule: '', alsoAtNight: false, messageId: null };
  note(store.createRoutine({ ...place, ...routine, kind: 'agent', trigger: 'webhook' }).id, 'routines');
  const artifact = { id: `art_${taskId}`, title: secret, path: '', bytes: 0 };
  note(store.createArtifact({ ...place, ...artifact, kind: 'html' }).id, 'artifacts');
  const round = { title: secret, memberIds: [agentId], leadId: null, userId };
  note(store.createGroup(workspaceId, round).id, 'groups');
  // Somebody can join a round only when no private agent takes part in it.
  note(store.createGroup(workspaceId, { ...round, memberIds: [] }).id, 'groups', 'chats');
  store.setArtifactLive(artifact.id, LIVE);
  const grant = grantKeyFor(userId, 'mcp__apps__send');
  store.addGrant(agentId, grant, 'Senden');
  note(grant, 'grants');
  const tool = {
    ...TOOL,
    ...{ id: `tool_${taskId}`, name: `send_${taskId}`, connectionId: recordIds.connections?.[0] ?? '' },
  };
  saveToolRow(store.db, tool);
  note(tool.id, 'tools');

  for (let i = 0; i < CARDS_EACH; i++) {
    const open = { status: 'open', agentId, taskId: null } as const;
    const call = {
      tool: 'Write',
      input: { file_path: 'a.txt', content: secret },
      effect: 'internal',
    } as const;
    const approvalId = store.createApproval({ ...call, ...open, chatId, runId: null });
    const asked = { title: secret, reason: secret, preview: { kind: 'text', text: secret } } as const;
    const approval = card(
      { type: 'approval', ...open, ...call, ...asked, approvalId },
      'approve',
      'reject',
      'explain',
    );
    store.setApprovalMessage(approvalId, approval);

    const proposal: AgentProposal = {
      name: `Neu ${approvalId}`,
      role: 'Rechnet',
      description: '',
      level: 'L1',
      monthlyBudgetEur: 0,
      firstMessage: '',
    };
    card({ type: 'agent-proposal', status: 'open', proposal }, 'accept', 'dismiss');
    card({ type: 'team-proposal', status: 'open', proposals: [proposal], departments: [] }, 'accept-team');
    card(
      { type: 'trust-suggestion', ...open, effect: 'communicate', target: 'a.example', text: secret },
      'trust',
    );
    const name = `skill-${approvalId}`;
    const draft = { source: 'draft', ref: name, name, description: '', skillMd: skillMd(name) } as const;
    const items = [{ ...draft, agentIds: [agentId] }];
    card({ type: 'skill-proposal', status: 'open', agentId, items, rationale: secret }, 'skills');
    const setting = { type: 'setting', ...open, scope: 'agent', title: 'Ändern', rationale: secret } as const;
    card({ ...setting, kind: 'remember', fact: 'Mag Tee' }, 'setting');
    card(
      { ...setting, kind: 'change', changes: [{ field: 'level', label: 'Stufe', old: 'L1', new: 'L2' }] },
      'setting',
    );
    writeServiceCards(store, place, { secret, userId }, card, note);
  }
}

/** Writes one open card of each service that people decide on. */
function writeServiceCards(
  store: Store,
  { agentId, chatId, workspaceId }: { agentId: string; chatId: string; workspaceId: string },
  { secret, userId }: { secret: string; userId: string },
  card: (card: Card, ...decisions: string[]) => string,
  note: (id: string, ...kinds: string[]) => string,
): void {
  const base = { agentId, status: 'open', rationale: secret } as const;
  card(
    { type: 'question', taskId: null, question: secret, options: [], freeText: true, status: 'open' },
    'answer',
  );
  card(
    {
      ...{ type: 'app-request', agentId, taskId: null, service: 'Post', reason: secret, scope: 'read' },
      ...{ match: { kind: 'search', search: 'Post' }, status: 'open' },
    },
    'app-request',
  );
  card(
    { type: 'round-proposal', agentId, title: secret, members: [agentId], leadId: null, ...asked(secret) },
    'round',
  );
  card(
    {
      ...{ type: 'project-proposal', ...base, name: 'Umbau', goal: 'Fertig', parentId: null, lead: null },
      ...{ members: [], briefing: '', kickoff: '' },
    },
    'project',
  );
  card(
    {
      ...{ type: 'routine', ...base, title: secret, kind: 'message', trigger: 'time', text: secret },
      ...{ schedule: 'täglich 9:00', scheduleText: 'täglich um 9:00', alsoAtNight: false },
      ...{ budgetEur: 0, runsPerDay: 1, replaces: null },
    },
    'routine',
  );
  for (const status of ['proposed', 'waiting'] as const) {
    const missionId = insertMission(store, {
      ...{ workspaceId, chatId, requestedBy: userId, goal: secret, criteria: [secret] },
      ...{ assumptions: [], rationale: null, deadline: null },
    });
    note(missionId, 'missions');
    const step = { key: 'a', title: secret, brief: secret, agentId, agentName: 'Niemand', after: [] };
    insertSteps(store, missionId, [{ ...step, checkpoint: true }]);
    const mission = readMission(store, missionId);
    if (!mission) throw new Error('unreachable');
    const view = missionView(mission);
    if (status === 'proposed') {
      const message_id = card({ type: 'mission', missionId, agentId, mission: view, status: 'open' }, 'plan');
      setMission(store, missionId, { message_id });
      continue;
    }
    setMission(store, missionId, { status });
    const question = { kind: 'deadline', stepId: null, goal: secret, title: secret, text: secret } as const;
    card({ type: 'mission-check', missionId, ...question, status: 'open' }, 'mission');
  }
}

const asked = (secret: string) => ({ reason: secret, kickoff: '', projectId: null, status: 'open' }) as const;
