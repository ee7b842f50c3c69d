/*
 * Lets people see and change what may happen without asking them: their approval rules, the
 * permissions they have given for good, and the log of decisions. Grants are kept per agent and
 * can belong to different people, so their keys are tested with ownGrant before they are shown or
 * removed. Changes are written to the audit log after they have succeeded, so a failed one leaves
 * no entry.
 */
import { fields } from '@norv/shared/json';
import type { RuleOverview } from '@norv/shared/records/rules';
import { isOwner } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { grantOf, ownGrant, perUserGrant } from '#db/grant-keys.ts';
import type { Engine } from '#engine/index.ts';
import { readCeoApprovals } from '#services/approval/ceo/index.ts';
import { listConnectionTools } from '#services/apps/connections/records.ts';
import { approvalLog } from '../approval-log.ts';
import { picked, text } from '../body.ts';
import type { Route } from '../router.ts';

/** Approval rules, remembered permissions, and the log of past decisions. */
export function register(route: Route, engine: Engine): void {
  const { store, approvalRules: rules } = engine;

  route('GET', '/api/approvals/log', ({ query, user }) => approvalLog(store, user, query));

  route('GET', '/api/agents/:id/grants', ({ params, user }) =>
    store.grants(params.id).filter(({ key }) => ownGrant(key, user)),
  );

  route('DELETE', '/api/agents/:id/grants', ({ params, body, user }) => {
    const key = text(body, 'key');
    // The order matters: the removal runs only if the key belongs to the caller. A foreign key and
    // an unknown key get the same 404, so the answer doesn't tell whether somebody else has such a
    // grant.
    if (!ownGrant(key, user) || !store.removeGrant(params.id, key)) {
      throw new HttpError(404, 'Nicht gefunden');
    }
    store.audit(user, 'approval.always.removed', params.id, { key });
    return { ok: true };
  });

  route('GET', '/api/rules', ({ user }) => rules.list(user));

  route('GET', '/api/rules/overview', ({ user }) => ruleOverview(engine, user));

  route('POST', '/api/rules', ({ body, user }) => {
    const rule = rules.create(user, fields(body));
    const { action, target, effect } = rule;
    store.audit(user, 'rule.created', rule.id, { action, target, effect });
    return rule;
  });

  route('PATCH', '/api/rules/:id', ({ params, body, user }) => {
    // Just the action and the note are passed on. For another target or effect, a person has to
    // create a new rule.
    const rule = rules.update(user, params.id, picked(body, 'action', 'note'));
    store.audit(user, 'rule.changed', rule.id, { action: rule.action });
    return rule;
  });

  route('DELETE', '/api/rules/:id', ({ params, user }) => {
    rules.remove(user, params.id);
    store.audit(user, 'rule.removed', params.id, {});
    return { ok: true };
  });
}

/**
 * Gathers in one answer what a person has allowed. Grants come from the agents returned for this
 * user, each with the agent's id and name, and shared is true where the key is not a per-user one.
 * Tool rules are left empty for everybody but the owner, and tools still on 'default' are skipped
 * because nobody has decided on them. A tool without a title appears under its name.
 */
function ruleOverview({ store, apps }: Engine, user: string): RuleOverview {
  // Loaded once for all agents instead of once per agent; an agent without grants is missing from
  // the map and counts as an empty list.
  const grants = store.grantsPerAgent();
  const owner = isOwner(user);
  return {
    grants: store.agentsFor(user).flatMap(({ id, name }) =>
      (grants.get(id) ?? [])
        .filter(({ key }) => ownGrant(key, user))
        .map((grant) => ({
          agentId: id,
          agentName: name,
          ...grant,
          shared: !perUserGrant(grantOf(grant.key).key),
        })),
    ),
    toolRules: !owner
      ? []
      : apps.connections(user).flatMap((connection) =>
          listConnectionTools(apps, connection.id)
            .filter(({ rule }) => rule !== 'default')
            .map(({ title, name, rule }) => ({ connection: connection.name, tool: title || name, rule })),
        ),
    ceoEffects: readCeoApprovals(store, user).effects,
    owner,
  };
}
