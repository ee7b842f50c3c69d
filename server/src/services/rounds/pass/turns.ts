/** Planning turns: who was mentioned, and how new turns and a queue become one plan. */

import type { Message } from '@norv/shared/records/message';
import { inertLine } from '#prompts/result-block.ts';
import { parseMentions } from '../mentions.ts';
import { humans, roundAgents, speakerName } from '../people.ts';
import type { RoundsEngine } from '../types.ts';
import type { Plan, Turn } from './state.ts';

/** One turn for each agent that the message mentions, in order. `hint` follows the reason. */
export function mentionTurns(engine: Pick<RoundsEngine, 'store'>, message: Message, hint?: string): Turn[] {
  const { id, chatId, author, agentId, text, threadId = null } = message;
  const mentioned = parseMentions(text, roundAgents(engine, chatId), agentId, humans(engine, chatId));
  const reason = `${inertLine(speakerName(engine, message))} hat dich erwähnt.${hint ? ` ${hint}` : ''}`;
  return mentioned.map((agentId) => ({
    agentId,
    reason,
    threadId,
    messageIds: [id],
    askedByPerson: author === 'human',
  }));
}

/** The turns, followed by the queue without their agents: each of them gets one turn for all reasons. */
export function planFirst(turns: readonly Turn[], queue: readonly Turn[]): Turn[] {
  const isPlanned = ({ agentId }: Turn) => turns.some((turn) => turn.agentId === agentId);
  return [
    ...turns.map((turn) => queue.filter(({ agentId }) => agentId === turn.agentId).reduce(joined, turn)),
    ...queue.filter((turn) => !isPlanned(turn)),
  ];
}

/** One turn that answers the messages of both. A person's request of an earlier pass stays the deciding one. */
function joined(turn: Turn, queued: Turn): Turn {
  const [first, second] = queued.moved && !turn.askedByPerson ? [queued, turn] : [turn, queued];
  return { ...first, messageIds: [...new Set([...first.messageIds, ...second.messageIds])] };
}

/** The turns of agents that people asked by name and that have not begun. A new pass takes them over. */
export function requestedTurns(engine: Pick<RoundsEngine, 'store'>, plan: Plan): Turn[] {
  const undecided = plan.undecided ? engine.store.message(plan.undecided) : null;
  const mentioned = undecided ? mentionTurns(engine, undecided) : [];
  const queued = plan.queue.filter(({ askedByPerson }) => askedByPerson);
  return planFirst(planFirst(mentioned, queued), plan.moved).map((turn) => ({ ...turn, moved: true }));
}
