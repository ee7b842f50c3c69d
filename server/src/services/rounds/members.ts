/** Agents and people who join or leave a round, and how replies find their threads. */

import type { Chat } from '@norv/shared/records/chat';
import { GROUP_MIN_PARTICIPANTS } from '@norv/shared/records/round';
import { OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { userLabel } from '#services/people/profile.ts';
import { SEE_WHAT_IS_DONE } from '#services/wake-ups.ts';
import { emitChat, postNote, storeNote } from './announce.ts';
import { revive } from './pass/controls.ts';
import type { Live, Plan } from './pass/state.ts';
import { planFirst } from './pass/turns.ts';
import { agentName } from './people.ts';
import { assertAgentsFit, assertForWholeTeam, mustGroup, mustRound, TOO_FEW } from './setup.ts';
import type { RoundsEngine } from './types.ts';

const CUT_OFF = 'Die laufende Antwort wurde angehalten. Wenn dir etwas fehlt, frag noch einmal.';
/** The reason in the prompt of an agent whose post was cut off. It may have created tasks before that. */
const SPEAK_AGAIN = `Deine Antwort brach ab, weil ein Mensch dazugekommen ist. ${SEE_WHAT_IS_DONE} Dann mach weiter.`;

export function addMember(engine: RoundsEngine, chatId: string, agentId: string): Chat {
  mustRound(engine, chatId);
  const { store } = engine;
  if (!store.seesAgent(agentId, store.chatOwner(chatId) ?? OWNER_ID) || store.archived(agentId)) {
    throw new HttpError(404, 'Agent nicht gefunden');
  }
  if (store.sharedRound(chatId)) assertForWholeTeam(engine, [agentId]);
  const members = store.groupMembers(chatId).map((member) => member.agentId);
  if (!members.includes(agentId)) {
    assertAgentsFit([...members, agentId]);
    store.transaction(() => {
      store.addGroupMember(chatId, agentId);
      store.audit('human', 'group.member_added', chatId, { agent: agentId });
    });
    postMembership(engine, chatId, `${agentName(engine, agentId)} ist dazugekommen`);
  }
  emitChat(engine, chatId);
  return mustGroup(engine, chatId);
}

/** Removes an agent from the round. If it is speaking now, it may finish its post. */
export function removeMember(engine: RoundsEngine, chatId: string, agentId: string): Chat {
  mustRound(engine, chatId);
  const { store } = engine;
  const members = store.groupMembers(chatId);
  if (!members.some((member) => member.agentId === agentId)) {
    throw new HttpError(404, 'Kein Mitglied dieser Runde');
  }
  if (members.length + store.roundPeople(chatId).size < GROUP_MIN_PARTICIPANTS) {
    throw new HttpError(400, TOO_FEW);
  }
  store.transaction(() => {
    store.removeGroupMember(chatId, agentId);
    store.audit('human', 'group.member_removed', chatId, { agent: agentId });
  });
  dropTurns(engine, chatId, agentId);
  postMembership(engine, chatId, `${agentName(engine, agentId)} hat die Runde verlassen`);
  emitChat(engine, chatId);
  return mustGroup(engine, chatId);
}

export function agentArchived(engine: RoundsEngine, agentId: string): void {
  const { store } = engine;
  for (const chatId of store.groupIdsForAgent(agentId)) {
    store.removeGroupMember(chatId, agentId);
    dropTurns(engine, chatId, agentId);
    emitChat(engine, chatId);
  }
}

/** Drops the planned turns and wake-ups of an agent that has left, including those of a paused pass. */
function dropTurns({ groups }: RoundsEngine, chatId: string, agentId: string): void {
  const { passes } = groups;
  for (const plan of [passes.live.get(chatId), passes.kept.get(chatId)]) {
    if (!plan) continue;
    plan.queue = plan.queue.filter((turn) => turn.agentId !== agentId);
    plan.moved = plan.moved.filter((turn) => turn.agentId !== agentId);
  }
  passes.dropWakes(chatId, (wake) => wake.agentId === agentId);
}

export function setMuted(engine: RoundsEngine, chatId: string, agentId: string, muted: boolean): Chat {
  mustRound(engine, chatId);
  engine.store.setGroupMuted(chatId, agentId, muted);
  emitChat(engine, chatId);
  return mustGroup(engine, chatId);
}

export function addPerson(engine: RoundsEngine, chatId: string, userId: string): Chat {
  mustRound(engine, chatId);
  const { store, groups, tasks } = engine;
  if (!store.user(userId)) throw new HttpError(404, 'Mensch nicht gefunden');
  const people = store.roundPeople(chatId);
  if (userId !== store.chatOwner(chatId) && !people.has(userId)) {
    assertNoPrivateAgents(engine, chatId);
    const isFirst = people.size === 0;
    const live = groups.passes.live.get(chatId);
    const working = live && !live.staysStopped && groups.workMode(chatId) ? live : null;
    // Stop the running post: its prompt has the owner's private context, which the new person must not see.
    const isCutOff = isFirst && engine.starting.has(chatId) && groups.stop(chatId);
    const joins = `${userLabel(store, userId)} ist dazugekommen und sieht den bisherigen Verlauf`;
    const text = isCutOff && !working ? `${joins}. ${CUT_OFF}` : joins;
    // The line is stored together with the membership, so that nobody can read along unseen.
    const note = store.transaction(() => {
      // The agents' sessions contain the owner's memory and tasks. In new sessions, they read the round's history
      // again.
      if (isFirst) {
        store.resetGroupSessions(chatId);
        store.resetTaskSessions(chatId);
      }
      store.setRoundPerson(chatId, userId, true);
      store.audit('human', 'group.person_added', chatId, { user: userId, freshSessions: isFirst });
      return storeNote(engine, chatId, { kind: 'people', text });
    });
    if (isFirst) {
      groups.passes.sessionsCleared.add(chatId);
      tasks.roundShared(chatId);
    }
    engine.emitMessage(note, false);
    engine.push?.added(chatId, [userId]);
    // The work of a work round goes on in new sessions, because nobody has asked for its end.
    if (isCutOff && working) revive(engine, chatId, working.cycleId, planAfterCut(working), false);
  }
  emitChat(engine, chatId);
  return mustGroup(engine, chatId);
}

/**
 * The plan of a pass after a post was cut off, which may belong to the pass before. Its agent speaks again, and then
 * those whom somebody has asked. Wake-ups come again by themselves.
 */
function planAfterCut({ speaker, queue, moved, undecided, flags, late }: Live): Plan {
  const agentId = speaker ?? late?.speaker;
  const turn = { reason: SPEAK_AGAIN, threadId: null, messageIds: [], again: true, flags };
  const again = agentId ? [{ ...turn, agentId, askedBy: 'agent' } as const] : [];
  const rest = [...(late?.queue ?? []), ...queue].filter(({ wakeId }) => wakeId === undefined);
  return { queue: planFirst(again, rest), moved, undecided, flags };
}

function assertNoPrivateAgents({ store }: RoundsEngine, chatId: string): void {
  const names = store.groupMembers(chatId).flatMap(({ agentId }) => {
    const agent = store.agent(agentId);
    return agent?.visibility === 'private' ? [agent.name] : [];
  });
  if (names.length === 0) return;
  const [verb, pronoun] = names.length === 1 ? ['ist', 'ihn'] : ['sind', 'sie'];
  throw new HttpError(
    409,
    `In dieser Runde ${verb} ${names.join(' und ')} privat — nimm ${pronoun} erst heraus, dann kann jemand dazukommen.`,
  );
}

function postMembership(engine: RoundsEngine, chatId: string, text: string): void {
  postNote(engine, chatId, { kind: 'rest', text });
}

/** Emits that a person is typing to the other people. Agents are not told. */
export function emitTyping(engine: RoundsEngine, chatId: string, userId: string, on: boolean): { ok: true } {
  const { store } = engine;
  if (!store.isRound(chatId) || store.chatDeleted(chatId)) mustGroup(engine, chatId);
  if (store.sharedRound(chatId)) engine.emit({ type: 'chat.typing', chatId, userId, on });
  return { ok: true };
}

export function threadFor(engine: RoundsEngine, chatId: string, parentId: unknown): string | null {
  if (parentId === undefined || parentId === null || parentId === '') return null;
  const parent = typeof parentId === 'string' ? engine.store.message(parentId) : null;
  if (parent?.chatId !== chatId) throw new HttpError(404, 'Nachricht für den Thread nicht gefunden');
  if (parent.threadId) return parent.threadId;
  const type = parent.card?.type;
  if (parent.author === 'system' || type === 'group-note' || type === 'group-paused') {
    throw new HttpError(400, 'Auf diese Zeile kann man nicht im Thread antworten.');
  }
  return parent.id;
}
