/*
 * Receives people's decisions on the cards that agents post, and their reactions to messages. Each
 * handler turns an unchecked body into a typed decision, makes the checks that need the person or
 * the current state, and leaves the actual effect to a service. For decisions that agents wait
 * for, the work must still be waiting at the moment of the decision, so that check comes directly
 * before the service call. For proposals, edits are optional and missing fields leave the choice
 * to the service. Most bodies without a decision count as acceptance, so a client has to state a
 * rejection explicitly.
 */
import type { ProjectDecision, SettingDecision } from '@norv/shared/api/cards';
import { fields } from '@norv/shared/json';
import { INSTRUCTIONS_MAX, MESSAGE_MAX, NOTE_MAX } from '@norv/shared/limits';
import { GRANT_SCOPES } from '@norv/shared/records/approval';
import { ACCESS_SCOPES } from '@norv/shared/records/apps';
import type { Message } from '@norv/shared/records/message';
import { isSingleEmoji } from '@norv/shared/text';
import { HEADER_MAX } from '#base/files/front-matter.ts';
import { HttpError } from '#base/http-error.ts';
import type { Store } from '#db/store/index.ts';
import { applyVoices } from '#engine/agents/voices.ts';
import type { Engine } from '#engine/index.ts';
import { dismissProposal } from '#engine/reception/agent-proposals.ts';
import { acceptProposal, acceptTeam } from '#engine/reception/onboarding.ts';
import { withLoginChanges } from '#services/announce.ts';
import { explainApproval } from '#services/approval/policy/explain.ts';
import { decideAppRequest } from '#services/apps/requests/decide.ts';
import { dismissSignIn } from '#services/apps/requests/sign-in.ts';
import { mustBeLast } from '#services/last-wish.ts';
import { undoLesson } from '#services/memory/learning/lessons.ts';
import { decideCheck, decidePlan } from '#services/missions/decide.ts';
import { decideProjectProposal } from '#services/projects/proposals/decide.ts';
import { roundResultSeen } from '#services/rounds/work.ts';
import { decideRoutine } from '#services/routines/decide.ts';
import { decideSettingCard } from '#services/settings/decide.ts';
import { answerQuestion, taskResultSeen } from '#services/tasks/cards/decide.ts';
import { ownerOnly } from '../access/index.ts';
import {
  assertTextFits,
  CHECKED_LATER,
  choice,
  field,
  flag,
  isTrue,
  list,
  nullableText,
  optionalText,
  SHORTENED,
  text,
  textList,
} from '../body.ts';
import type { Route } from '../router.ts';
import { assertInTime } from '../wishes.ts';

/** The maximum number of different emoji on one message. */
const REACTIONS_MAX = 20;

const PROPOSED_BRIEFING = { max: 6000, message: 'Briefing zu lang (max. 6000 Zeichen)' };
/**
 * Longer texts are refused with this message, not cut: 2001 characters give a 400 and leave the
 * card open.
 */
const KICKOFF = { max: 2000, message: 'Auftakt zu lang (max. 2000 Zeichen)' };
/**
 * The values that a person may choose as the reach of a changed setting.
 */
const SETTING_SCOPES = ['person', 'norv', 'agent'] as const;
const ROUTINE_TEXT = { max: 2000, message: 'Text zu lang (max. 2000 Zeichen)' };

/** The cards with agents' questions and proposals, and people's decisions on them. */
export function register(route: Route, engine: Engine): void {
  registerDecisions(route, engine);
  registerProposals(route, engine);
  registerAgentProposals(route, engine);

  const { store } = engine;

  // In a round, a card may be for only some of the people.
  route('GET', '/api/needs-you', ({ user }) =>
    store
      .openCards(user)
      .map((message) => store.withAddressees(message))
      .filter(({ to }) => to?.includes(user) ?? true),
  );

  // Trimmed here, so ' 👍 ' and '👍' are the same reaction and can't be stored as two.
  route('POST', '/api/messages/:id/reactions', ({ params, body, user }) =>
    react(engine, params.id, user, text(body, 'emoji').trim()),
  );
}

/** Decisions that agents wait for. */
function registerDecisions(route: Route, engine: Engine): void {
  const { store, tasks, mirror } = engine;

  route('POST', '/api/messages/:id/approve', async ({ params, body, user }) => {
    const card = store.message(params.id)?.card;
    // Files matter only while the approval is still open. For any other card the steps before the
    // decision are skipped, and the decision itself has to deal with it.
    const isOpen = card?.type === 'approval' && card.status === 'open';
    const files = isOpen ? tasks.approvalFiles(card.approvalId) : null;
    // Fetching the files can take a while, and the person may have given up by then. The time is
    // therefore checked after the wait, and an attempt that comes too late decides nothing.
    // Without files there is no wait and no such check.
    if (files) {
      await mirror.beforeSending(files.map(({ path }) => path));
      assertInTime(body);
    }
    // Has to come after the wait above, during which the work could have been stopped. Nothing is
    // awaited between this line and the decision, so no other request can get in between.
    mustStillWait(store, params.id);
    return tasks.decideApproval(
      params.id,
      {
        decision: 'approve',
        input: field(body, 'input'),
        rationale: optionalText(body, 'rationale', NOTE_MAX),
        scope: choice(body, 'scope', GRANT_SCOPES),
      },
      { kind: 'human', userId: user },
    );
  });

  // Needs no files and no time check, because a rejection sends nothing.
  route('POST', '/api/messages/:id/reject', ({ params, body, user }) => {
    mustStillWait(store, params.id);
    return tasks.decideApproval(
      params.id,
      { decision: 'reject', rationale: text(body, 'rationale', NOTE_MAX) },
      { kind: 'human', userId: user },
    );
  });

  route('POST', '/api/messages/:id/explain', async ({ params, user }) => ({
    message: await explainApproval(engine, params.id, user),
  }));

  route('POST', '/api/messages/:id/answer', ({ params, body }) => {
    mustStillWait(store, params.id);
    return answerQuestion(engine, params.id, text(body, 'answer', MESSAGE_MAX));
  });

  // An unknown message has no card type and so goes to taskResultSeen as well.
  route('POST', '/api/messages/:id/seen', ({ params }) =>
    store.message(params.id)?.card?.type === 'round-result'
      ? roundResultSeen(engine, params.id)
      : taskResultSeen(engine, params.id),
  );

  route('POST', '/api/messages/:id/app-request', ({ params, body, user }) => {
    mustStillWait(store, params.id);
    // Everything but an explicit 'reject' grants the request. The connection and the scope are
    // optional, so the person can grant something else than the agent asked for.
    return withLoginChanges(engine, () =>
      decideAppRequest(
        engine,
        params.id,
        {
          decision: isRejection(body) ? 'reject' : 'grant',
          connectionId: optionalText(body, 'connectionId'),
          scope: choice(body, 'scope', ACCESS_SCOPES),
          rationale: optionalText(body, 'rationale', SHORTENED),
        },
        user,
      ),
    );
  });

  route('POST', '/api/messages/:id/sign-in/dismiss', ({ params }) => dismissSignIn(engine, params.id));
}

/** Refuses a decision if the work that it would continue was stopped after the person had decided. */
function mustStillWait(store: Store, messageId: string): void {
  // An unknown message passes here without an error, which leaves the answer to the service that
  // is called next.
  const message = store.message(messageId);
  const card = message?.card;
  // Not every type of card has a taskId, and those that do may hold null. Work outside a task is
  // identified by its chat: a card with taskId null in chat A is checked against A.
  const taskId = card && 'taskId' in card ? card.taskId : null;
  if (message) mustBeLast(store, taskId ?? message.chatId);
}

/** Proposals of agents. People can change them before they accept. */
function registerProposals(route: Route, engine: Engine): void {
  const { store, skillProposals, roundProposals } = engine;

  route('POST', '/api/messages/:id/skills', ({ params, body, user }) =>
    skillProposals.decide(
      params.id,
      { decision: isRejection(body) ? 'reject' : 'apply', shared: isTrue(body, 'shared') },
      user,
    ),
  );

  route('POST', '/api/messages/:id/plan', ({ params, body, user }) => {
    // A body without a decision applies the plan. The text goes along with each decision, not only
    // with 'change'.
    const decision = choice(body, 'decision', ['reject', 'change']) ?? 'apply';
    return decidePlan(engine, params.id, { decision, text: optionalText(body, 'text', MESSAGE_MAX) }, user);
  });

  route('POST', '/api/messages/:id/mission', ({ params, body, user }) => {
    // Here a missing decision lets the mission continue.
    const decision = choice(body, 'decision', ['change', 'retry', 'stop']) ?? 'continue';
    return decideCheck(engine, params.id, { decision, text: optionalText(body, 'text', MESSAGE_MAX) }, user);
  });

  route('POST', '/api/messages/:id/round', ({ params, body }) =>
    roundProposals.decide(params.id, {
      decision: isRejection(body) ? 'reject' : 'create',
      title: optionalText(body, 'title', SHORTENED),
      members: textList(body, 'members'),
      leadId: nullableText(body, 'leadId'),
      kickoff: optionalText(body, 'kickoff', KICKOFF),
    }),
  );

  route('POST', '/api/messages/:id/project', ({ params, body, user }) => {
    // Built before the check of the person, because whether the folder is used depends on the
    // edited parent and not on the card alone.
    const decision: ProjectDecision = {
      decision: isRejection(body) ? 'reject' : 'create',
      name: optionalText(body, 'name', SHORTENED),
      goal: optionalText(body, 'goal', SHORTENED),
      briefing: optionalText(body, 'briefing', PROPOSED_BRIEFING),
      kickoff: optionalText(body, 'kickoff', KICKOFF),
      parentId: nullableText(body, 'parentId'),
      lead: nullableText(body, 'lead'),
      departmentId: nullableText(body, 'departmentId'),
      members: textList(body, 'members'),
    };
    // The folder is stored only on the card, never taken from the body, so the message has to be
    // read again. This must come before the decision, which gets no person and can't check it.
    if (opensMacFolder(store.message(params.id), decision)) ownerOnly(user);
    return decideProjectProposal(engine, params.id, decision);
  });

  route('POST', '/api/messages/:id/routine', ({ params, body }) => {
    // An edit that is missing in the body stays undefined, which differs from an emptied text.
    return decideRoutine(engine, params.id, {
      decision: isRejection(body) ? 'reject' : 'create',
      title: optionalText(body, 'title', SHORTENED),
      schedule: optionalText(body, 'schedule'),
      text: optionalText(body, 'text', ROUTINE_TEXT),
      alsoAtNight: flag(body, 'alsoAtNight'),
    });
  });
}

/** Proposals of new agents, and of changes to agents and settings. */
function registerAgentProposals(route: Route, engine: Engine): void {
  route('POST', '/api/messages/:id/accept', ({ params, body, user }) => {
    const changes = fields(field(body, 'changes'));
    // Throws before acceptProposal starts, which is what keeps the card open for a shorter
    // version.
    assertProposalFits(changes);
    return acceptProposal(engine, params.id, changes, user);
  });

  route('POST', '/api/messages/:id/accept-team', ({ params, body, user }) => {
    const { proposals, departments } = fields(body);
    // Checks every proposal before the first agent is created. One text that is too long refuses
    // the whole team, so no half of a team is left behind.
    list(body, 'proposals')?.forEach(assertProposalFits);
    return acceptTeam(engine, params.id, { proposals, departments }, user);
  });

  route('POST', '/api/messages/:id/dismiss', ({ params }) => dismissProposal(engine, params.id));

  route('POST', '/api/messages/:id/setting', ({ params, body, user }) =>
    decideSettingCard(engine, params.id, settingDecision(body), user),
  );

  // Here only an explicit 'accept' grants trust and a missing decision dismisses the card, the
  // opposite of the default for the other proposals.
  route('POST', '/api/messages/:id/trust', ({ params, body, user }) =>
    engine.trust.decide(params.id, choice(body, 'decision', ['accept']) ?? 'dismiss', user),
  );

  route('POST', '/api/messages/:id/voices', ({ params, body }) =>
    applyVoices(engine, params.id, {
      agentIds: textList(body, 'agentIds'),
      dismiss: Boolean(field(body, 'dismiss')),
    }),
  );

  route('POST', '/api/messages/:id/lesson/undo', ({ params }) => undoLesson(engine, params.id));
}

/** The decision on a setting card, with the person's edits. */
function settingDecision(body: unknown): SettingDecision {
  // All edits are optional. The new values are filtered, not validated: whether a name fits the
  // setting is up to the service.
  return {
    decision: isRejection(body) ? 'reject' : 'apply',
    fact: optionalText(body, 'fact', CHECKED_LATER),
    new: onlyTexts(field(body, 'new')),
    scope: choice(body, 'scope', SETTING_SCOPES),
    section: optionalText(body, 'section'),
  };
}

/** Keeps only the texts among the values. */
function onlyTexts(values: unknown): Record<string, string> {
  // Other values are dropped without an error: { a: 'x', b: 1 } becomes { a: 'x' }. A body without
  // an object for these values leaves an empty record.
  return Object.fromEntries(
    Object.entries(fields(values)).flatMap(([name, value]) =>
      typeof value === 'string' ? [[name, value]] : [],
    ),
  );
}

/** Checks the lengths before any agent is created, so that a refused card stays open and changes nothing. */
function assertProposalFits(proposal: unknown): void {
  // Both become part of the header of the agent's file.
  for (const name of ['name', 'role']) assertTextFits(proposal, name, HEADER_MAX);
  // These limits are those of the places where the texts end up: the instructions of the agent,
  // and a message.
  assertTextFits(proposal, 'description', INSTRUCTIONS_MAX);
  assertTextFits(proposal, 'firstMessage', MESSAGE_MAX);
}

/** Adds the person's reaction, or removes it if they have already reacted with this emoji. */
function react(engine: Engine, messageId: string, user: string, emoji: string): Message {
  const { store } = engine;
  // Comes before the lookup, so a text such as 'ab' gives 400 even if the message doesn't exist.
  if (!isSingleEmoji(emoji)) throw new HttpError(400, 'Nur ein Emoji');
  // A message without reactions has no such field, so it counts as an empty object here.
  const { status, reactions = {} } = store.message(messageId) ?? noMessage();
  // The event would contain the stored text, which is older than the text that clients have received.
  if (status === 'streaming') throw new HttpError(409, 'Die Antwort läuft noch — reagier gleich');
  // The limit applies only to a new kind of emoji. With 20 kinds on the message, people can still
  // join one of them or take their own back.
  if (!Object.hasOwn(reactions, emoji) && Object.keys(reactions).length >= REACTIONS_MAX) {
    throw new HttpError(400, 'Höchstens 20 verschiedene Reaktionen');
  }
  // Adding and removing are the same call, so the same request sent twice leaves the message as it
  // was.
  const message = store.toggleReaction(messageId, user, emoji) ?? noMessage();
  // Tells the open pages of everybody, while the returned message answers only the person who
  // reacted.
  engine.emit({ type: 'message.updated', message });
  return message;
}

/**
 * The return type never lets callers write ?? noMessage() and go on with a value that can't be
 * null.
 */
function noMessage(): never {
  throw new HttpError(404, 'Nachricht nicht gefunden');
}

/** Whether the decision makes a folder of the daemon's own Mac a project. Below a parent, the folder is not used. */
function opensMacFolder(message: Message | null, { decision, parentId }: ProjectDecision): boolean {
  // Other cards, proposals without a folder and rejections need no owner, so they end here.
  const card = message?.card;
  if (card?.type !== 'project-proposal' || !card.macFolder || decision === 'reject') return false;
  // Undefined means that the person left the parent alone, so the card's parent counts. Null or an
  // empty text means that they removed it. For a card with parent prj_0, undefined gives false,
  // while null gives true and so requires the owner.
  return !(parentId === undefined ? card.parentId : parentId);
}

/**
 * Only the exact text 'reject' counts. A missing or misspelled decision is therefore an acceptance
 * wherever this is used.
 */
function isRejection(body: unknown): boolean {
  return field(body, 'decision') === 'reject';
}
