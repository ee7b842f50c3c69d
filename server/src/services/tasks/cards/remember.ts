/** Stores permissions that go beyond the approved call: for the rest of the task, or for always. */

import type { GrantScope } from '@norv/shared/records/approval';
import { OWNER_ID } from '@norv/shared/team/people';
import { grantKeyFor } from '#db/grant-keys.ts';
import { COMPUTER_USE_PREFIX } from '#services/approval/policy/computer-use.ts';
import { applyAccess, isAccessKey } from '../check/access.ts';
import type { TasksEngine } from '../state.ts';
import type { OpenApproval } from './approval.ts';

/** The key of a grant that offers to trust one website. The host follows it. */
const TRUST_KEY = 'trust|';
const SHELL_KEY = `${COMPUTER_USE_PREFIX}shell|`;

/** Applies an approval that changes what the agent may do on a person's computer. Call outside any transaction. */
export function changeComputerUse(
  engine: TasksEngine,
  { card, approval }: OpenApproval,
  scope: GrantScope,
): void {
  const { store } = engine;
  const key = card.grant?.key;
  const agent = approval.agentId ? store.agent(approval.agentId) : null;
  if (!key || !agent) return;
  if (isAccessKey(key)) {
    applyAccess(engine, agent, approval.taskId, key, scope === 'always' ? 'always' : 'task');
    return;
  }
  if (scope !== 'always' || !key.startsWith(SHELL_KEY)) return;
  const person = store.taskOwner(approval.taskId);
  if (store.computerUseFor(agent, person).autonomy !== 'careful') return;
  const note = `${agent.name}: entscheidet auf dem Rechner künftig selbst (Freigabe-Karte)`;
  engine.setComputerUse(agent.id, person, { computerUseAutonomy: 'independent' }, note);
}

/** Stores the card's grant for the chosen scope. Call in the decision's transaction. */
export function rememberGrant(
  engine: TasksEngine,
  { message, card: { grant }, approval: { taskId, agentId } }: OpenApproval,
  scope: GrantScope,
  actor: string,
): void {
  const { store, tasks } = engine;
  if (!grant || isAccessKey(grant.key)) return;
  const { key, label } = grant;
  if (scope === 'task' && taskId) {
    const { taskGrants } = tasks.state;
    store.afterCommit(() => taskGrants.set(taskId, new Set(taskGrants.get(taskId)).add(key)));
  }
  if (scope !== 'always' || !agentId) return;

  const chatPerson = store.chatOwner(message.chatId) ?? OWNER_ID;
  if (key.startsWith(TRUST_KEY)) {
    if (actor === chatPerson) trustHost(engine, chatPerson, agentId, key.slice(TRUST_KEY.length));
  } else if (!key.startsWith(SHELL_KEY)) {
    store.addGrant(agentId, taskId ? tasks.grantKey(taskId, key) : grantKeyFor(chatPerson, key), label);
  }
  store.audit(actor, 'approval.always', agentId, { key, label });
}

/** Creates a trust rule for the host. A failure is only logged, because the approval itself remains valid. */
function trustHost(
  { approvalRules, store }: TasksEngine,
  person: string,
  agentId: string,
  host: string,
): void {
  try {
    const note = `${host} vertraut (Karte)`;
    const rule = approvalRules.create(person, { action: 'trust', target: host, agentId, note });
    const { action, target, effect } = rule;
    store.audit(person, 'rule.created', rule.id, { action, target, effect });
  } catch (error) {
    console.warn('[norvd] Vertrauensregel aus Karte', error);
  }
}
