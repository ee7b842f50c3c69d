import { fields } from '@norv/shared/json';
import { MESSAGE_MAX, NOTE_MAX } from '@norv/shared/limits';
import { isOwner } from '@norv/shared/people';
import { GRANT_SCOPES } from '@norv/shared/records/approval';
import { ACCESS_SCOPES } from '@norv/shared/records/apps';
import type { Message } from '@norv/shared/records/message';
import type { ProjectDecision } from '@norv/shared/records/project';
import type { RuleOverview } from '@norv/shared/records/rules';
import { HttpError } from '#base/http-error.ts';
import { grantOf, ownGrant, perUserGrant } from '#db/grant-keys.ts';
import type { Engine } from '#engine/index.ts';
import { readCeoApprovals } from '#services/approval/ceo/index.ts';
import { explainApproval } from '#services/approval/policy/explain.ts';
import { ownerOnly } from '../access.ts';
import { approvalLog } from '../approval-log.ts';
import {
  field,
  flag,
  isTrue,
  nullableText,
  optionalText,
  picked,
  SHORTENED,
  text,
  textList,
} from '../body.ts';
import { queryOf } from '../request.ts';
import { isSingleEmoji, type Route } from '../router.ts';

/** The maximum number of different emoji on one message. */
const REACTIONS_MAX = 20;

const PROPOSED_BRIEFING = { max: 6000, message: 'Briefing zu lang (max. 6000 Zeichen)' };
const KICKOFF = { cutTo: 2000 };
const ROUTINE_TEXT = { max: 2000, message: 'Text zu lang (max. 2000 Zeichen)' };

/** The cards with agents' questions and proposals, people's decisions on them, and their approval rules. */
export function register(route: Route, engine: Engine): void {
  registerDecisions(route, engine);
  registerProposals(route, engine);
  registerRules(route, engine);

  const { store } = engine;

  // In a round, a card may be for only some of the people.
  route('GET', '/api/needs-you', ({ user }) =>
    store.openCards(user).filter((message) => store.addressees(message).includes(user)),
  );

  route('POST', '/api/messages/:id/reactions', ({ params, body, user }) =>
    react(engine, params.id, user, text(body, 'emoji').trim()),
  );
}

/** Decisions that agents wait for. */
function registerDecisions(route: Route, engine: Engine): void {
  const { store, tasks, groups, requests } = engine;

  route('POST', '/api/messages/:id/approve', ({ params, body, user }) =>
    tasks.decideApproval(
      params.id,
      {
        decision: 'approve',
        input: field(body, 'input'),
        rationale: optionalText(body, 'rationale', NOTE_MAX),
        scope: oneOf(GRANT_SCOPES, field(body, 'scope')),
      },
      { kind: 'human', userId: user },
    ),
  );

  route('POST', '/api/messages/:id/reject', ({ params, body, user }) =>
    tasks.decideApproval(
      params.id,
      { decision: 'reject', rationale: text(body, 'rationale', NOTE_MAX) },
      { kind: 'human', userId: user },
    ),
  );

  route('POST', '/api/messages/:id/explain', async ({ params, user }) => ({
    message: await explainApproval(engine, params.id, user),
  }));

  route('POST', '/api/messages/:id/answer', ({ params, body }) =>
    tasks.answerQuestion(params.id, text(body, 'answer', MESSAGE_MAX)),
  );

  route('POST', '/api/messages/:id/seen', ({ params }) =>
    store.message(params.id)?.card?.type === 'round-result'
      ? groups.resultSeen(params.id)
      : tasks.resultSeen(params.id),
  );

  route('POST', '/api/messages/:id/app-request', ({ params, body, user }) =>
    requests.decide(
      params.id,
      {
        decision: rejects(body) ? 'reject' : 'grant',
        connectionId: optionalText(body, 'connectionId'),
        scope: oneOf(ACCESS_SCOPES, field(body, 'scope')),
        rationale: optionalText(body, 'rationale', SHORTENED),
      },
      user,
    ),
  );

  route('POST', '/api/messages/:id/sign-in/dismiss', ({ params }) => requests.dismissSignIn(params.id));
}

/** Proposals of agents. People can change them before they accept. */
function registerProposals(route: Route, engine: Engine): void {
  const { store, missions, skillProposals, roundProposals, projectProposals, routines } = engine;

  route('POST', '/api/messages/:id/skills', ({ params, body, user }) =>
    skillProposals.decide(
      params.id,
      { decision: rejects(body) ? 'reject' : 'apply', shared: isTrue(body, 'shared') },
      user,
    ),
  );

  route('POST', '/api/messages/:id/plan', ({ params, body, user }) => {
    const decision = oneOf(['reject', 'change'], field(body, 'decision')) ?? 'apply';
    return missions.decidePlan(params.id, { decision, text: optionalText(body, 'text', MESSAGE_MAX) }, user);
  });

  route('POST', '/api/messages/:id/mission', ({ params, body, user }) => {
    const decision = oneOf(['change', 'retry', 'stop'], field(body, 'decision')) ?? 'continue';
    return missions.decideCheck(params.id, { decision, text: optionalText(body, 'text', MESSAGE_MAX) }, user);
  });

  route('POST', '/api/messages/:id/round', ({ params, body }) =>
    roundProposals.decide(params.id, {
      decision: rejects(body) ? 'reject' : 'create',
      title: optionalText(body, 'title', SHORTENED),
      members: textList(body, 'members'),
      leadId: nullableText(body, 'leadId'),
      kickoff: optionalText(body, 'kickoff', KICKOFF),
    }),
  );

  route('POST', '/api/messages/:id/project', ({ params, body, user }) => {
    const decision: ProjectDecision = {
      decision: rejects(body) ? 'reject' : 'create',
      name: optionalText(body, 'name', SHORTENED),
      goal: optionalText(body, 'goal', SHORTENED),
      briefing: optionalText(body, 'briefing', PROPOSED_BRIEFING),
      kickoff: optionalText(body, 'kickoff', KICKOFF),
      parentId: nullableText(body, 'parentId'),
      lead: nullableText(body, 'lead'),
      departmentId: nullableText(body, 'departmentId'),
      members: textList(body, 'members'),
    };
    if (opensMacFolder(store.message(params.id), decision)) ownerOnly(user);
    return projectProposals.decide(params.id, decision);
  });

  route('POST', '/api/messages/:id/routine', ({ params, body }) => {
    return routines.decide(params.id, {
      decision: rejects(body) ? 'reject' : 'create',
      title: optionalText(body, 'title', SHORTENED),
      schedule: optionalText(body, 'schedule'),
      text: optionalText(body, 'text', ROUTINE_TEXT),
      alsoAtNight: flag(body, 'alsoAtNight'),
    });
  });
}

/** Approval rules, remembered permissions, and the log of past decisions. */
function registerRules(route: Route, engine: Engine): void {
  const { store, approvalRules: rules } = engine;

  route('GET', '/api/approvals/log', ({ req, user }) => approvalLog(store, user, queryOf(req)));

  route('GET', '/api/agents/:id/grants', ({ params, user }) =>
    store.grants(params.id).filter(({ key }) => ownGrant(key, user)),
  );

  route('DELETE', '/api/agents/:id/grants', ({ params, body, user }) => {
    const key = text(body, 'key');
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

function ruleOverview({ store, apps }: Engine, user: string): RuleOverview {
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
          apps
            .tools(connection.id)
            .filter(({ rule }) => rule !== 'default')
            .map(({ title, name, rule }) => ({ connection: connection.name, tool: title || name, rule })),
        ),
    ceoEffects: readCeoApprovals(store, user).effects,
    owner,
  };
}

/** Adds the person's reaction, or removes it if they have already reacted with this emoji. */
function react(engine: Engine, messageId: string, user: string, emoji: string): Message {
  const { store } = engine;
  if (!isSingleEmoji(emoji)) throw new HttpError(400, 'Nur ein Emoji');
  const { status, reactions = {} } = store.message(messageId) ?? noMessage();
  // The event would contain the stored text, which is older than the text that clients have received.
  if (status === 'streaming') throw new HttpError(409, 'Die Antwort läuft noch — reagier gleich');
  if (!Object.hasOwn(reactions, emoji) && Object.keys(reactions).length >= REACTIONS_MAX) {
    throw new HttpError(400, 'Höchstens 20 verschiedene Reaktionen');
  }
  const message = store.toggleReaction(messageId, user, emoji) ?? noMessage();
  engine.emit({ type: 'message.updated', message });
  return message;
}

function noMessage(): never {
  throw new HttpError(404, 'Nachricht nicht gefunden');
}

/** Whether the decision makes a folder of the daemon's own Mac a project. Below a parent, the folder is not used. */
function opensMacFolder(message: Message | null, { decision, parentId }: ProjectDecision): boolean {
  const card = message?.card;
  if (card?.type !== 'project-proposal' || !card.macFolder || decision === 'reject') return false;
  return !(parentId === undefined ? card.parentId : parentId);
}

function rejects(body: unknown): boolean {
  return field(body, 'decision') === 'reject';
}

/** Returns the value if it is one of the known ones. */
function oneOf<const T>(known: readonly T[], value: unknown): T | undefined {
  return known.find((one) => one === value);
}
