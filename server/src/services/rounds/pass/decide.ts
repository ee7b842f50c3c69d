/** Decides who answers the newest message of a pass if no turn is planned. */

import type { Message } from '@norv/shared/records/message';
import { inertLine } from '#prompts/result-block.ts';
import { userLabel } from '#services/people/profile.ts';
import { postNote } from '../announce.ts';
import { addressee, agentName, humanIds, humanNames } from '../people.ts';
import type { RoundsEngine } from '../types.ts';
import { driveRound } from '../work.ts';
import { budgetPause } from './limits.ts';
import { moderate } from './moderator.ts';
import { type Pause, pauseAt, rest } from './rest.ts';
import { isCurrent, type Live, type Turn } from './state.ts';
import { mentionTurns, planFirst } from './turns.ts';

/** The largest number of agents that one decision of the moderator plans. */
const MAX_PICKS = 2;

type Choice =
  | { kind: 'speakers'; turns: Turn[]; note: string }
  /** No agent has to answer, and `note` gives the reason. The lead of a work round gets a turn instead. */
  | { kind: 'nobody'; note: string | null }
  /** The last message asks a person. */
  | { kind: 'question'; message: Message; agentId: string }
  | { kind: 'pause'; pause: Pause };

const NOBODY = { kind: 'nobody', note: null } as const;

/**
 * Plans the next speakers. Returns false if the round rests, waits or pauses instead, or if the pass was replaced
 * meanwhile. Turns that were planned while the moderator was running stay planned, also those of a replaced pass.
 */
export async function decide(engine: RoundsEngine, chatId: string, live: Live): Promise<boolean> {
  const last = live.lastMessageId ? engine.store.message(live.lastMessageId) : null;
  const choice = last ? await choose(engine, chatId, live, last) : NOBODY;
  if (!isCurrent(engine, chatId, live)) return false;
  live.undecided = null;

  if (choice.kind === 'question') {
    const { message, agentId } = choice;
    const { mentions = [] } = message;
    if (humanIds(engine, chatId, mentions).length === 0) {
      engine.store.setMessageGroup(message.id, { mentions: [...mentions, addressee(engine, chatId)] });
    }
    waitForPeople(engine, chatId, live, agentId, message.id);
    return false;
  }
  const chosen = choice.kind === 'speakers' ? choice.turns : [];
  const requested = planFirst(chosen, live.moved);
  live.moved = [];
  live.queue = planFirst(requested, live.queue);
  const [first] = requested;
  if (first) {
    const text = choice.kind === 'speakers' ? choice.note : mentionNote(engine, first.agentId);
    postNote(engine, chatId, { kind: 'speaker', agentId: first.agentId, text, cycleId: live.cycleId });
  }
  if (live.queue.length > 0) return true;
  if (choice.kind === 'pause') {
    pauseAt(engine, chatId, live, choice.pause);
    return false;
  }
  if (choice.kind === 'nobody' && engine.groups.workMode(chatId)) return driveRound(engine, chatId, live);
  rest(engine, chatId, live, 'idle', choice.kind === 'nobody' ? choice.note : null);
  return false;
}

export function mentionNote(engine: RoundsEngine, agentId: string): string {
  const name = agentName(engine, agentId);
  return `@${name} erwähnt → ${name} ist dran`;
}

export function nobodyNote(reason: string): string {
  return `Moderator: keiner ist dran — ${reason}`;
}

async function choose(engine: RoundsEngine, chatId: string, live: Live, last: Message): Promise<Choice> {
  const { store } = engine;
  const byPerson = last.author === 'human';
  const isShared = store.sharedRound(chatId);
  if (byPerson) {
    const mentioned = mentionTurns(engine, last, live);
    const open = mentioned.filter(({ agentId }) => !live.skipped.has(agentId));
    const [first] = open;
    if (first && live.spoken.length === 0) {
      return { kind: 'speakers', turns: open, note: mentionNote(engine, first.agentId) };
    }
  }
  // Only the moderator could tell whether the message is for an agent, so people read why none answers.
  if (engine.norvRemaining() <= 0) return { kind: 'pause', pause: budgetPause(engine, chatId) };

  const isNeeded = () => isCurrent(engine, chatId, live);
  const { next, reason, askOwner, failed } =
    live.moderation ?? (await moderate(engine, chatId, last, isNeeded, live.external !== null));
  live.moderation = null;
  if (askOwner && last.author === 'agent' && last.agentId && !live.askWaived) {
    return { kind: 'question', message: last, agentId: last.agentId };
  }
  const picks = next
    .filter((agentId) => agentId !== live.spoken.at(-1) && !live.skipped.has(agentId))
    .slice(0, MAX_PICKS);
  const answer = { agentIds: picks, why: reason };
  if (picks.length === 0 && byPerson && (failed || !isShared || live.isAnswer)) {
    // A person's message needs an answer. With several people in the round, the moderator may decide that it needs
    // none, unless the round has waited for it: "ja" looks like mere consent, but an agent has asked for it.
    const agentId = (live.isAnswer && askerIn(engine, last)) || leadOrFallback(engine, chatId);
    if (agentId && !live.skipped.has(agentId)) {
      const isLead = store.groupMembers(chatId).some((one) => one.agentId === agentId && one.role === 'lead');
      answer.agentIds = [agentId];
      answer.why = isLead ? 'Leitung antwortet' : 'zuletzt aktiv';
    }
  }
  const [first] = answer.agentIds;
  if (!first) {
    if (failed) return { ...NOBODY, note: 'Moderator nicht erreichbar — die Runde ruht.' };
    return { ...NOBODY, note: reason ? nobodyNote(reason) : null };
  }
  const source = byPerson ? 'keine Erwähnung' : 'Moderator';
  const why = answer.why && ` — ${answer.why}`;
  return {
    kind: 'speakers',
    turns: answer.agentIds.map((agentId) => ({
      agentId,
      reason: inertLine(answer.why) || 'Der Moderator hat dich drangenommen.',
      threadId: last.threadId ?? null,
      messageIds: [last.id],
      flags: live.flags,
    })),
    note: `${source} · ${agentName(engine, first)} ist dran${why}`,
  };
}

/**
 * Lets the round wait for the people whom the message asks. They get a push notice but no card, because the message
 * itself is marked as a question.
 */
export function waitForPeople(
  engine: RoundsEngine,
  chatId: string,
  live: Live,
  agentId: string,
  messageId: string,
): void {
  const { store } = engine;
  const message = store.message(messageId);
  const asked = humanIds(engine, chatId, message?.mentions ?? []);
  const people = asked.map((person) => userLabel(store, person)).join(' und ');
  const text = `${agentName(engine, agentId)} fragt ${people || humanNames(engine, chatId)} → Runde wartet`;
  postNote(engine, chatId, { kind: 'rest', agentId, text, cycleId: live.cycleId });
  rest(engine, chatId, live, 'waiting');
  if (!message) return;
  engine.emit({ type: 'message.updated', message });
  engine.push?.notice(message);
}

/** The agent that has asked the message's author, or else the one with the last question, unless it has left. */
function askerIn({ store }: RoundsEngine, message: Message): string | undefined {
  const { chatId } = message;
  const asker = store.askerBefore(message) ?? store.lastQuestion(chatId)?.agentId;
  return store.groupMembers(chatId).find(({ agentId }) => agentId === asker)?.agentId;
}

/**
 * Returns the lead, or else the agent that spoke last, or else the first agent that is not muted, or else the first.
 */
export function leadOrFallback(
  { store }: Pick<RoundsEngine, 'store'>,
  chatId: string,
  excludedId: string | null = null,
): string | null {
  const members = store.groupMembers(chatId).filter(({ agentId }) => agentId !== excludedId);
  const lead = members.find(({ role }) => role === 'lead');
  if (lead) return lead.agentId;
  const lastSpeaker = store
    .recentAgentIds(chatId)
    .find((speaker) => members.some(({ agentId }) => agentId === speaker));
  return lastSpeaker ?? (members.find(({ muted }) => !muted) ?? members[0])?.agentId ?? null;
}
