/** Creates rounds and direct messages, and changes a round's title, lead, limits and mode. */

import { isRecord, textsOf } from '@norv/shared/json';
import type { Chat } from '@norv/shared/records/chat';
import {
  GROUP_MAX_MEMBERS,
  GROUP_MIN_PARTICIPANTS,
  GROUP_WORK_HOURS,
  type GroupLimits,
  type GroupWork,
} from '@norv/shared/records/round';
import { isCeo } from '@norv/shared/team/people';
import { cut, singleLine, truncate } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { messageTimeText } from '#base/time/berlin-time.ts';
import { parseIsoTime } from '#base/time/iso-time.ts';
import { Attachments } from '#services/files/attachments/index.ts';
import { userLabel } from '#services/people/profile.ts';
import { limitedTitle } from '#services/text.ts';
import { emitChat } from './announce.ts';
import { summarizeConversation } from './conversation-summary.ts';
import { agentName, speakerName } from './people.ts';
import type { NewRound, RoundPatch, RoundsEngine } from './types.ts';

/** Longer texts from outside are cut to this length before any further processing. */
const READ_MAX = 10_000;
/**
 * Titles made from names are cut to this as well, so a round with many agents loses the end of its
 * list.
 */
const TITLE_MAX = 80;
const GOAL_MAX = 300;

/**
 * Exactly sixteen lower-case hex digits after the prefix; the anchors refuse longer ids that
 * merely contain such a part.
 */
const ROUND_ID = /^chat_[0-9a-f]{16}$/;

const CEO_REFUSED = 'Der CEO kann keiner Runde angehören.';
const UNKNOWN_AGENT = 'Unbekannter Agent in der Runde.';
const LEAD_NO_MEMBER = 'Die Leitung muss Mitglied der Runde sein.';
export const TOO_FEW = 'Eine Runde braucht mindestens drei Teilnehmer — dich eingerechnet.';
const STAYS_FOR_TWO = 'Eine Direktnachricht bleibt zu zweit — für mehr Leute leg eine Runde an.';

/** Returns the round or direct message with its state. Throws 404 if there is none. */
export function mustGroup({ store }: Pick<RoundsEngine, 'store'>, chatId: string): Chat {
  // A deleted round counts as missing, so callers get the same 404 for both.
  const chat = store.isRound(chatId) && !store.chatDeleted(chatId) ? store.chat(chatId) : null;
  if (!chat) throw new HttpError(404, 'Runde nicht gefunden');
  return chat;
}

/** Does the same for operations that direct messages of two people do not allow. Throws for those. */
export function mustRound(
  engine: Pick<RoundsEngine, 'store'>,
  chatId: string,
  refusal = STAYS_FOR_TWO,
): Chat {
  const chat = mustGroup(engine, chatId);
  if (chat.purpose === 'dm') throw new HttpError(400, refusal);
  return chat;
}

/**
 * Throws if an agent is private, because everybody in a round sees its agents. Call this only for agents that the
 * asking person sees, as the refusal names them.
 */
export function assertForWholeTeam({ store }: RoundsEngine, agentIds: readonly string[]): void {
  // Ids without an agent are passed over here, so callers have to check that the agents exist.
  // Only the first private agent is named.
  const hidden = agentIds.map((id) => store.agent(id)).find((agent) => agent?.visibility === 'private');
  if (!hidden) return;
  throw new HttpError(
    400,
    `${hidden.name} ist privat — in eine Runde mit anderen Menschen können nur Agenten des ganzen Teams.`,
  );
}

/** Throws if an agent cannot be in any round, or if there are too many agents. */
export function assertAgentsFit(agentIds: readonly string[]): void {
  if (agentIds.some(isCeo)) throw new HttpError(400, CEO_REFUSED);
  // People do not count towards this limit.
  if (agentIds.length > GROUP_MAX_MEMBERS) {
    throw new HttpError(400, `Höchstens ${GROUP_MAX_MEMBERS} Agenten pro Runde.`);
  }
}

/** Reads the id that the page has given to a new round. */
export function readRoundId(given: unknown): string | undefined {
  if (given === undefined || given === null) return undefined;
  if (typeof given === 'string' && ROUND_ID.test(given)) return given;
  // A malformed id is refused rather than replaced, as the page would otherwise wait for a round
  // under an id that does not exist.
  throw new HttpError(400, 'Ungültige Runden-ID');
}

/** Returns the round if the request repeats an earlier one. Throws 409 if the id belongs to anything else. */
export function repeatedRound(engine: RoundsEngine, id: string | undefined, userId: string): Chat | null {
  const chat = id === undefined ? null : engine.store.chat(id);
  if (!chat) return null;
  // The repeat has to come from the same person. A round that was deleted since then gives 404 and
  // is not created again.
  if (chat.type === 'group' && chat.userId === userId) return mustGroup(engine, chat.id);
  throw new HttpError(409, 'Diese Runden-ID ist schon vergeben.');
}

/**
 * Creates a round in three stages: it checks all values except the round's id, stores the round
 * with its work settings and audit entry in one transaction, and then announces it. A refusal in
 * the first two stages leaves nothing behind. The order of the checks decides which message a
 * request with several mistakes gets. `actor` is only used for the audit entry.
 */
export function createRound(engine: RoundsEngine, values: NewRound, userId: string, actor = 'human'): Chat {
  const { store } = engine;
  const memberIds = texts(values.memberIds);
  // An agent that the person cannot see gets the same answer as one that does not exist. This also
  // makes it right for `assertForWholeTeam` to name agents afterwards.
  const isUsable = (agentId: string) => store.seesAgent(agentId, userId) && !store.archived(agentId);
  if (!memberIds.every(isUsable)) throw new HttpError(400, UNKNOWN_AGENT);
  assertAgentsFit(memberIds);
  const leadId = idOrNull(values.leadId);
  if (leadId && !memberIds.includes(leadId)) throw new HttpError(400, LEAD_NO_MEMBER);
  // The creator is counted separately below, so naming oneself must not add a participant.
  const peopleIds = texts(values.peopleIds).filter((person) => person !== userId);
  if (!peopleIds.every((person) => store.user(person))) {
    throw new HttpError(400, 'Unbekannter Mensch in der Runde.');
  }
  // A creator without other people may use private agents.
  if (peopleIds.length > 0) assertForWholeTeam(engine, memberIds);
  // The 1 is the creator: with two agents and nobody else the sum is 1 + 2 + 0 = 3. One other
  // person without agents gets a hint at direct messages instead.
  if (1 + memberIds.length + peopleIds.length < GROUP_MIN_PARTICIPANTS) {
    const isPair = memberIds.length === 0 && peopleIds.length === 1;
    throw new HttpError(400, isPair ? 'Zu zweit ist das eine Direktnachricht, keine Runde.' : TOO_FEW);
  }
  const projectId = idOrNull(values.projectId);
  if (projectId && (store.projectArchived(projectId) || !store.seesProject(projectId, userId))) {
    throw new HttpError(404, 'Projekt nicht gefunden');
  }
  // For a talk round, goal and deadline are ignored. An unknown mode counts as work here, so that
  // `workPatch` refuses it.
  const isWork = values.mode !== undefined && values.mode !== 'talk';
  const work = isWork ? workPatch(engine, values, NO_WORK, leadId) : null;

  // Agents alone give the title if there are any; otherwise the people do, with the creator first,
  // such as "Olga, Mia, Tom".
  const names = memberIds.length
    ? memberIds.map((agentId) => agentName(engine, agentId))
    : [userId, ...peopleIds].map((person) => userLabel(store, person));
  const title = cut(titleText(store, values.title, userId) || names.join(', '), TITLE_MAX);
  // The id is read inside the transaction, so a malformed one throws before anything of the round
  // is kept.
  const round = store.transaction(() => {
    const { id } = store.createGroup(engine.workspaceId, {
      id: readRoundId(values.id),
      title,
      memberIds,
      leadId,
      userId,
      peopleIds,
      projectId,
    });
    if (work) store.setGroupWork(id, work);
    if (projectId) store.projectUsed(projectId);
    store.audit(actor, 'group.created', id, {
      title,
      members: memberIds,
      lead: leadId,
      people: peopleIds,
      project: projectId,
      mode: work?.mode ?? 'talk',
    });
    return mustGroup(engine, id);
  });
  // Reached only if the transaction did not throw, so nobody hears of a round that was not stored
  // and no work starts in it.
  store.afterCommit(() => {
    if (peopleIds.length > 0) emitChat(engine, round.id);
    else engine.emit({ type: 'chat.updated', chat: round });
    if (peopleIds.length > 0) engine.push?.added(round.id, peopleIds);
    if (work) engine.groups.startWork(round.id);
  });
  return round;
}

/** Returns the direct message of two people and creates it if necessary. Both people share one. */
export function openDm(engine: RoundsEngine, userId: string, otherId: unknown): Chat {
  const { store } = engine;
  const other = idOrNull(otherId);
  // Missing ids, empty ones and values that are not text have become null, and get the same answer
  // as one's own id.
  if (!other || other === userId) {
    throw new HttpError(400, 'Mit wem? Wähle einen anderen Menschen im Team.');
  }
  if (!store.user(other)) throw new HttpError(404, 'Mensch nicht gefunden');
  // The pair is found whichever of the two asks. An existing chat is returned without an audit
  // entry or event.
  const existing = store.findDm(userId, other);
  if (existing) return mustGroup(engine, existing);
  // The title is stored once, with the person who opened the chat first. It keeps that order when
  // the other one opens it.
  const title = cut(`${userLabel(store, userId)} & ${userLabel(store, other)}`, TITLE_MAX);
  const chat = store.transaction(() => {
    const created = store.createGroup(engine.workspaceId, {
      title,
      memberIds: [],
      leadId: null,
      userId,
      purpose: 'dm',
      peopleIds: [other],
    });
    store.audit('human', 'dm.created', created.id, { with: other });
    return created;
  });
  emitChat(engine, chat.id);
  return chat;
}

/**
 * Creates a round from a direct chat and a second agent. The round opens with a summary, and the direct chat is not
 * changed.
 */
export async function roundFromDirect(
  engine: RoundsEngine,
  chatId: string,
  otherId: unknown,
  userId: string,
): Promise<Chat> {
  const { store } = engine;
  const direct = store.chatDeleted(chatId) ? null : store.chat(chatId);
  // Somebody else's chat answers like a missing one, so the reply does not reveal that it exists.
  if (!direct || store.chatOwner(chatId) !== userId) throw new HttpError(404, 'Chat nicht gefunden');
  const { agentId } = direct;
  if (direct.type !== 'direct' || !agentId) {
    throw new HttpError(400, 'Dazuholen geht nur im Chat mit einem Agenten.');
  }
  const agent = store.archived(agentId) ? null : store.agent(agentId);
  if (!agent) throw new HttpError(400, 'Den Agenten dieses Chats gibt es nicht mehr.');
  const other = idOrNull(otherId) ?? '';
  if (isCeo(other)) throw new HttpError(400, 'Der CEO kommt nicht in Runden — er startet sie nur.');
  // Without this check, `createRound` would merge the two equal ids and complain about too few
  // participants.
  if (other === agentId) {
    throw new HttpError(400, `${agent.name} ist schon dabei — wähle einen anderen Agenten.`);
  }
  // An archived project is dropped, because `createRound` would refuse the whole round for it.
  const projectId = direct.projectId && !store.projectArchived(direct.projectId) ? direct.projectId : null;
  // The topic says what the person has told an incognito agent.
  const title = projectId && !agent.incognito ? direct.topic : null;
  // The round is stored and announced before the summary is requested, so the person need not wait
  // for the model to see it. Without a title it is named after both agents.
  const { id } = createRound(engine, { title, memberIds: [agentId, other], projectId }, userId, 'human');

  // For an incognito agent `openingOf` is not even called, so nothing of the chat gets into a
  // summary prompt.
  const opening = agent.incognito ? null : await openingOf(engine, direct, agent.name, id);
  const text = agent.incognito
    ? `${agent.name} ist inkognito — der bisherige Chat geht nicht in die Runde. Erzähl kurz, worum es geht.`
    : opening?.text;
  // The person may have deleted the round meanwhile, or invited others, who must not read a summary that was not there
  // at that time.
  if (text && !store.chatDeleted(id) && !store.sharedRound(id)) {
    engine.emitMessage(store.addMessage({ chatId: id, author: 'system', text }), false);
  }
  store.audit('human', 'group.from_direct', id, {
    from: chatId,
    agent: other,
    summary: opening?.isSummary ?? false,
    ...(agent.incognito && { incognito: true }),
  });
  // Read again, since the round may have changed while the summary was being written.
  const round = store.chat(id);
  if (!round) throw new Error('The new round is missing');
  return round;
}

/** The opening line of a round made from a direct chat: a summary of that chat, or else its last messages. */
async function openingOf(
  engine: RoundsEngine,
  direct: Chat,
  name: string,
  roundId: string,
): Promise<{ text: string | null; isSummary: boolean }> {
  // Cards, unfinished posts and empty texts are dropped before the last 40 are taken, so they use
  // up no places. If 50 of 120 messages drop out, the summary gets the last 40 of the other 70.
  const lines = engine.store
    .messages(direct.id, 120, true)
    .filter(({ card, status }) => !card && status !== 'streaming')
    .map((message) => ({ message, text: Attachments.shortText(message) }))
    .filter(({ text }) => text !== '')
    .slice(-40)
    .map(({ message, text }) => {
      const time = messageTimeText(new Date(message.created));
      return `[${time}] ${speakerName(engine, message)}: ${truncate(text, 600)}`;
    });
  const summary = await summarizeConversation(engine, {
    chatId: roundId,
    title: `Chat mit ${name}`,
    lines,
  });
  // The excerpt stands in when no summary came back, for example when `norvRemaining` is 0. The
  // heading tells readers which of the two they see.
  const text = summary ?? engine.chatExcerpt(direct.id, 12);
  const heading = `Auftakt aus dem Chat mit ${name}${summary ? '' : ' (letzte Nachrichten)'}:`;
  // A chat without any usable text gives null, so that no heading is posted with nothing below it.
  return { text: text ? `${heading}\n\n${text}` : null, isSummary: summary !== null };
}

/** Changes the fields that the patch has. If one is refused, nothing changes. */
export function updateRound(engine: RoundsEngine, chatId: string, patch: RoundPatch): Chat {
  const { store } = engine;
  const round = mustRound(engine, chatId);
  const memberIds = store.groupMembers(chatId).map(({ agentId }) => agentId);
  const currentLead = round.group?.leadId ?? null;
  // A missing field keeps the lead, while null or an empty text removes it.
  const leadId = patch.leadId === undefined ? currentLead : idOrNull(patch.leadId);
  // The new lead is passed, not the stored one, so one patch can name a lead and switch to work.
  // Whether that lead is a member is checked below, still before anything is written.
  const work = workPatch(engine, patch, store.groupWork(chatId), leadId);
  const title =
    typeof patch.title === 'string' ? titleText(store, patch.title, store.chatOwner(chatId)) : null;
  // Null means that the patch has no title, and an empty text that nothing was left of the given
  // one.
  if (title === '') throw new HttpError(400, 'Titel fehlt.');
  if (patch.leadId !== undefined && leadId && !memberIds.includes(leadId)) {
    throw new HttpError(400, LEAD_NO_MEMBER);
  }
  const limits = isRecord(patch.limits) ? limitsFrom(patch.limits, store.groupLimits(chatId)) : null;
  // All refusals lie above this line; from here on there are only writes, which succeed or fail
  // together.
  store.transaction(() => {
    if (title) store.setChatTitle(chatId, title);
    if (patch.leadId !== undefined) store.setGroupLead(chatId, leadId);
    if (limits) store.setGroupLimits(chatId, limits);
    if (work) store.setGroupWork(chatId, work);
    store.audit('human', 'group.changed', chatId, {
      ...(title && { title }),
      ...(patch.leadId !== undefined && { leadId }),
      ...(limits && { limits }),
      ...work,
    });
  });
  emitChat(engine, chatId);
  // `workStartedAt` is set only by the switch from talk to work, so a new goal or deadline in a
  // running work round does not start it again.
  if (work?.workStartedAt) engine.groups.startWork(chatId);
  return mustGroup(engine, chatId);
}

/**
 * Merges limits from a client into the current ones. The cost limit is taken over unchanged, so a
 * patch cannot raise it.
 */
function limitsFrom(values: Record<string, unknown>, current: GroupLimits): GroupLimits {
  const limit = (value: unknown, max: number, before: number): number => {
    // Missing values, blank texts and booleans keep the limit from before. Without this test
    // `Number` would turn a blank text into 0, and so into the lowest limit. Null is let through
    // on purpose of the condition and does end as 1.
    const isNumeric =
      value === null || typeof value === 'number' || (typeof value === 'string' && value.trim() !== '');
    const number = isNumeric ? Number(value) : Number.NaN;
    // Clamped first and rounded then: for posts, 0 gives 1, 2.5 gives 3 and 99 gives 50. Text that
    // is no number keeps the old limit.
    return Number.isNaN(number) ? before : Math.round(Math.min(Math.max(number, 1), max));
  };
  return {
    maxPosts: limit(values.maxPosts, 50, current.maxPosts),
    maxPingPong: limit(values.maxPingPong, 20, current.maxPingPong),
    maxCostEur: current.maxCostEur,
  };
}

/**
 * The state that a new round starts from. Its mode 'talk' makes `workPatch` treat a new work round
 * as a start, with start time and deadline.
 */
const NO_WORK: GroupWork = { mode: 'talk', goal: null, budgetEur: null, deadline: null, workStartedAt: null };

/**
 * Returns the changes of a round's work settings; null if there are none. Throws if a work round would lack a goal or
 * a lead.
 */
function workPatch(
  { now }: Pick<RoundsEngine, 'now'>,
  { mode: wantedMode, goal: wantedGoal, deadline: wantedDeadline }: RoundPatch,
  current: GroupWork,
  leadId: string | null,
): Partial<GroupWork> | null {
  if (wantedMode === undefined && wantedGoal === undefined && wantedDeadline === undefined) return null;
  const patch: Partial<GroupWork> = {};
  if (wantedGoal !== undefined) {
    // Anything but text clears the goal, and so does text that is blank once it is on one line.
    patch.goal = typeof wantedGoal === 'string' ? cut(oneLine(wantedGoal), GOAL_MAX) || null : null;
  }
  if (wantedDeadline !== undefined) patch.deadline = deadlineFrom(wantedDeadline);
  // A patch without a mode is checked against the current one, so a work round cannot lose its
  // goal or lead through a patch that changes only its goal or deadline.
  const mode = wantedMode ?? current.mode;
  if (mode !== 'talk' && mode !== 'work') {
    throw new HttpError(400, 'Modus: „talk“ (Gespräch) oder „work“ (Arbeitsrunde).');
  }
  patch.mode = mode;
  if (mode === 'talk') {
    // Goal and deadline stay stored when work ends; only the start time is cleared.
    if (current.mode === 'work') patch.workStartedAt = null;
    return patch;
  }
  if (!leadId) throw new HttpError(400, 'Eine Arbeitsrunde braucht eine Leitung.');
  // Undefined falls back to the stored goal, whereas null means that the patch clears it, which a
  // work round refuses.
  const goal = patch.goal === undefined ? current.goal : patch.goal;
  if (!goal) throw new HttpError(400, 'Eine Arbeitsrunde braucht ein Ziel.');
  if (current.mode !== 'work') {
    // The clock is read once, so start and default deadline are exactly `GROUP_WORK_HOURS` apart.
    const started = now().getTime();
    patch.workStartedAt = new Date(started).toISOString();
    // Only a deadline from this patch counts, and only if it lies ahead. One from 2020 is
    // replaced, as is a missing one.
    if (!patch.deadline || Date.parse(patch.deadline) <= started) {
      patch.deadline = new Date(started + GROUP_WORK_HOURS * 3_600_000).toISOString();
    }
  }
  return patch;
}

/**
 * Null removes the deadline. Valid times are stored in UTC, in the form that `Date.parse` reads
 * above.
 */
function deadlineFrom(value: unknown): string | null {
  if (value === null) return null;
  const time = typeof value === 'string' ? parseIsoTime(value) : null;
  if (!time) throw new HttpError(400, 'Die Zeitgrenze ist kein gültiger Zeitpunkt.');
  return time.toISOString();
}

/**
 * Gives an empty text for anything that is not text. `createRound` then falls back to names, and
 * `updateRound` refuses.
 */
function titleText(store: RoundsEngine['store'], value: unknown, writer: string | null): string {
  return limitedTitle(store, typeof value === 'string' ? oneLine(value) : '', TITLE_MAX, writer);
}

function oneLine(value: string): string {
  // Cutting comes first, so that `singleLine` never has to work through an arbitrarily long text.
  return singleLine(cut(value, READ_MAX));
}

function idOrNull(value: unknown): string | null {
  return typeof value === 'string' && value !== '' ? value : null;
}

/** Returns the distinct texts of a list that a client sent. */
function texts(value: unknown): string[] {
  // Order of first appearance is kept: a, b, a becomes a, b. The participant count relies on there
  // being no duplicates.
  return [...new Set(textsOf(value))];
}
