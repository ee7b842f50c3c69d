/*
 * Lets the CEO open a round between other agents. The checks run from the CEO's own rights through
 * the members' names and levels to the opening message, and the first that fails returns a refusal
 * before anything is created. Then the group is created, started with the message and announced in
 * the chat the request came from. The CEO's current level is read once and also sets the ceiling
 * for the members.
 */
import { listOf } from '@norv/shared/json';
import { MESSAGE_MAX } from '@norv/shared/limits';
import { type Agent, LEVELS } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { isCeo, OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { levelForTask } from '#services/approval/policy/decide.ts';
import { type CeoRunContext, unaskedNow } from '#services/ceo/index.ts';
import { levelNow } from '#services/ceo/tools/known-agents.ts';
import { namedAgent, sameNameRefusal } from '#services/named-agent.ts';
import { asText } from '#services/text.ts';
import type { Engine } from '../index.ts';
import type { ToolAnswer } from '../types.ts';
import { agentsIn, namesOf, refused } from './delegation.ts';

export function startRound(
  engine: Engine,
  ceo: Agent,
  args: Record<string, unknown>,
  context: CeoRunContext,
): ToolAnswer & { chat?: Chat } {
  // A routine counts as asked for, so it may start rounds although no person is speaking at that
  // moment.
  const unasked = unaskedNow(context) && !context.routine;
  const { store, groups } = engine;
  const { source } = context;
  const level = levelNow(store, ceo);
  if (level === 'L0') {
    return refused(
      'Als Beobachter (L0) startest du keine Runden selbst — schlag sie dem Nutzer mit propose_round vor.',
    );
  }
  if (unasked) {
    return refused(
      'Aus einem Weckruf heraus startest du keine Runden — schlag sie dem Nutzer mit propose_round vor.',
    );
  }

  // The choice is limited to agents that may be named in the source chat, so a refusal can't
  // reveal others.
  const agents = agentsIn(engine, source?.id ?? null);
  const wanted = textList(args.members).map((name) => ({ name, agent: namedAgent(agents, name) }));
  const unknown = wanted.filter(({ agent }) => !agent).map(({ name }) => name);
  // A name that several agents share must come out of namedAgent as not found to get here. It is
  // checked before the general refusal, which would wrongly say that no such agent exists.
  const sameName = unknown.map((name) => sameNameRefusal(agents, name)).find((refusal) => refusal !== null);
  if (sameName) return refused(sameName);
  if (unknown.length > 0) {
    const others = agents.filter(({ id }) => !isCeo(id));
    return refused(`Nicht gefunden: ${unknown.join(', ')}. Agenten: ${namesOf(others)}`);
  }
  // The CEO is dropped and duplicates are merged, so naming Ben twice leaves one member and is
  // refused below. The Set compares objects, which works as long as namedAgent returns the same
  // object for the same agent.
  const members = [...new Set(wanted.flatMap(({ agent }) => (agent && !isCeo(agent.id) ? [agent] : [])))];
  const tooHigh = aboveCeiling(engine, members, level, context);
  if (tooHigh) return refused(tooHigh);
  if (members.length < 2) {
    return refused('Eine Runde braucht mindestens zwei Agenten (ohne dich — du stellst nur das Thema).');
  }
  const message = asText(args.message).trim();
  if (!message) return refused('message fehlt — womit soll die Runde starten?');
  if (message.length > MESSAGE_MAX) return refused(`message ist zu lang (max. ${MESSAGE_MAX} Zeichen).`);

  let round: Chat;
  // Only the creation is covered: its HttpError becomes a refusal the agent can read, while other
  // errors, and those of the kickoff, go up to the caller.
  try {
    const values = {
      title: args.title,
      memberIds: members.map(({ id }) => id),
      leadId: namedAgent(members, args.lead)?.id ?? null,
    };
    round = groups.create(values, store.chatOwner(source?.id ?? null) ?? OWNER_ID, ceo.id);
  } catch (error) {
    if (error instanceof HttpError) return refused(error.message);
    throw error;
  }
  groups.kickoff(round, message, ceo.id);
  if (source) {
    const text = `Runde „${round.title}“ gestartet mit ${namesOf(members)} — läuft unter „Runden“.`;
    engine.emitMessage(store.addMessage({ chatId: source.id, author: 'system', text }), true);
  }
  return {
    ok: true,
    message: `Runde „${round.title}“ gestartet (${members.length} Mitglieder). Der Nutzer findet sie unter „Runden“. Sag ihm in einem Satz, worum es geht.`,
    chat: round,
  };
}

/**
 * Why these members may not form the round; null if they may. Members create tasks at their own level, so none may be
 * above the level of a task that the CEO would give now. A call, in which the person may have been misunderstood, and the
 * agents that handed the request on lower it.
 */
function aboveCeiling(
  { store }: Pick<Engine, 'store'>,
  members: readonly Agent[],
  level: Agent['level'],
  { call = false, chain }: CeoRunContext,
): string | null {
  // An agent that no longer exists stays in the list as null, so that levelForTask still sees that
  // somebody passed the request on.
  const delegators = chain.map((id) => store.agent(id)?.level ?? null);
  const ceiling = levelForTask(level, { call, delegators }).level;
  // Relies on LEVELS being sorted from lowest to highest.
  const above = members.filter((member) => LEVELS.indexOf(member.level) > LEVELS.indexOf(ceiling));
  if (above.length === 0) return null;
  const who = above.map((member) => `${member.name} (${member.level})`).join(', ');
  const stand = above.length === 1 ? 'steht' : 'stehen';
  // An unchanged ceiling means that the CEO's own level is the limit. Otherwise the text names
  // what lowered it, and a handed-on request takes precedence over a call.
  if (ceiling === level) {
    return `${who} ${stand} höher als du (${level}) — solche Runden startet der Nutzer selbst. Schlag sie ihm vor oder nimm Agenten bis ${level}.`;
  }
  const reason = delegators.length > 0 ? 'mit einer weitergereichten Bitte' : 'aus dem Anruf';
  return `${who} ${stand} über ${ceiling} — ${reason} startest du Runden nur mit Agenten bis ${ceiling}. Schlag die Runde dem Nutzer mit propose_round vor oder nimm Agenten bis ${ceiling}.`;
}

function textList(value: unknown): string[] {
  // Lowercased names make the comparison independent of spelling in capitals; blank entries are
  // dropped and don't count as unknown agents.
  const items = listOf(value);
  return items.map((item) => asText(item).trim().toLowerCase()).filter((text) => text !== '');
}
