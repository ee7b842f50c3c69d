/** Plans turns: for mentioned agents, and by merging new turns into a queue. */

import type { Message } from '@norv/shared/records/message';
import { inertLine } from '#prompts/result-block.ts';
import { joinFlags } from '#services/tasks/markers.ts';
import type { TaskFlags } from '#services/tasks/types.ts';
import { parseMentions } from '../mentions.ts';
import { humans, roundAgents, speakerName } from '../people.ts';
import type { RoundsEngine } from '../types.ts';
import type { Plan, Turn } from './state.ts';

/**
 * Returns one turn for each agent that the message mentions, in order. `hint` is added to the reason, and `flags` say
 * on whose word the agents act: if an agent wrote the message, pass those that `handedOn` returns.
 */
export function mentionTurns(
  engine: Pick<RoundsEngine, 'store'>,
  message: Message,
  { flags, hint }: { flags: TaskFlags; hint?: string },
): Turn[] {
  const { id, chatId, author, agentId, text, threadId = null } = message;
  const mentioned = parseMentions(text, roundAgents(engine, chatId), agentId, humans(engine, chatId));
  const reason = `${inertLine(speakerName(engine, message))} hat dich erwähnt.${hint ? ` ${hint}` : ''}`;
  return mentioned.map((agentId) => ({
    agentId,
    reason,
    threadId,
    messageIds: [id],
    askedBy: author === 'human' ? 'person' : 'agent',
    flags,
  }));
}

/**
 * Puts the turns before the queue. Queued turns of the same agents are merged into them, so that each agent has only
 * one.
 */
export function planFirst(turns: readonly Turn[], queue: readonly Turn[]): Turn[] {
  const isPlanned = ({ agentId }: Turn) => turns.some((turn) => turn.agentId === agentId);
  return [
    ...turns.map((turn) => queue.filter(({ agentId }) => agentId === turn.agentId).reduce(joined, turn)),
    ...queue.filter((turn) => !isPlanned(turn)),
  ];
}

/**
 * Merges two turns of one agent into one that answers the messages of both. A person's request from an earlier pass
 * stays the most important message.
 */
function joined(turn: Turn, queued: Turn): Turn {
  const isOlderRequest = queued.moved && queued.askedBy === 'person' && turn.askedBy !== 'person';
  const [first, second] = isOlderRequest ? [queued, turn] : [turn, queued];
  return {
    ...first,
    askedBy: first.askedBy ?? second.askedBy,
    messageIds: [...new Set([...first.messageIds, ...second.messageIds])],
    flags: joinFlags(first.flags, second.flags),
  };
}

/**
 * Returns the turns for which people or agents have asked and that have not begun, those of people first. A new pass
 * takes them over.
 */
export function requestedTurns(engine: Pick<RoundsEngine, 'store'>, plan: Plan): Turn[] {
  const undecided = plan.undecided ? engine.store.message(plan.undecided) : null;
  const mentioned = undecided ? mentionTurns(engine, undecided, plan) : [];
  const queued = plan.queue.filter(({ askedBy }) => askedBy);
  const turns = planFirst(planFirst(mentioned, queued), plan.moved).map((turn) => ({ ...turn, moved: true }));
  return [
    ...turns.filter(({ askedBy }) => askedBy === 'person'),
    ...turns.filter(({ askedBy }) => askedBy === 'agent'),
  ];
}
