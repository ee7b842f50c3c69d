/*
 * Answers the requests that open group chats and direct messages, change their members and
 * settings, and pause, resume or stop a round. A handler looks the chat up, builds a changed copy
 * and passes that to `daemon.emit` instead of writing to the chat list itself. New chats and
 * edited settings go out through `announce` as a whole chat, the other changes through `change` as
 * a group. Where a request is refused, the `Refusal` is thrown before anything is emitted.
 */
import type { Chat } from '../../shared/src/records/chat.ts';
import { GROUP_MAX_MEMBERS, GROUP_MIN_PARTICIPANTS, type GroupInfo } from '../../shared/src/records/round.ts';
import type { FakeDaemon, Handler } from './daemon.ts';
import { Refusal } from './daemon-answers.ts';
import { aChat, aRound } from './records.ts';

/** The routes with which people start rounds, change them and step in. Tests play the agents' part themselves. */
export const roundRoutes: Record<string, Handler> = {
  'POST /api/groups': ({ body }, daemon) => {
    // What is left over in `work` is the mode, goal and deadline, which `workOf` checks.
    const { title, memberIds = [], peopleIds = [], leadId = null, ...work } = body as NewRound;
    if (memberIds.length > GROUP_MAX_MEMBERS) {
      throw new Refusal(400, `Höchstens ${GROUP_MAX_MEMBERS} Agenten pro Runde.`);
    }
    // The 1 is the person who starts the round, so one agent and one invited person make 1 + 1 + 1
    // = 3 participants.
    if (memberIds.length + peopleIds.length + 1 < GROUP_MIN_PARTICIPANTS) {
      throw new Refusal(400, 'Eine Runde braucht mindestens drei Teilnehmer — dich eingerechnet.');
    }
    // The names serve as the title if none was given. The lookup also refuses unknown agents.
    const agents = memberIds.map((id) => nameOf(daemon, id));
    const round = aRound({ leadId, members: memberIds.map((id) => member(id, leadId)), ...workOf(work) });
    round.people.push(...peopleIds.map((id) => person(daemon, id)));
    return announce(daemon, aChat({ type: 'group', title: title || agents.join(', '), group: round }));
  },
  'POST /api/dms': ({ body }, daemon) => {
    const { userId } = body as { userId: string };
    const group = aRound();
    group.people.push(person(daemon, userId));
    return announce(daemon, aChat({ type: 'group', purpose: 'dm', title: nameOf(daemon, userId), group }));
  },
  'PATCH /api/groups/:id': ({ params, body }, daemon) => {
    const { title, limits, ...changes } = body as { title?: string } & Partial<GroupInfo> & Work;
    const chat = roundOf(daemon, params.id);
    // `workOf` sees only this request, so a switch to `work` must bring its goal along, even if
    // the round has one already.
    const group = { ...chat.group, ...changes, ...workOf(changes) };
    // Limits are merged one by one, so a request with a single limit keeps the others.
    group.limits = { ...group.limits, ...limits };
    // Roles follow from `leadId`, so they are worked out again: if the lead moves from `a` to `b`,
    // `a` becomes a member and `b` the lead. Only `muted` is carried over.
    group.members = group.members.map(({ agentId, muted }) => ({ ...member(agentId, group.leadId), muted }));
    return announce(daemon, { ...chat, ...(title && { title }), group });
  },
  'POST /api/groups/:id/members': ({ params, body }, daemon) =>
    change(daemon, params.id, ({ members, leadId }) => ({
      members: [...members, member((body as { agentId: string }).agentId, leadId)],
    })),
  'PATCH /api/groups/:id/members/:agentId': ({ params, body }, daemon) =>
    change(daemon, params.id, ({ members }) => ({
      members: members.map((one) =>
        one.agentId === params.agentId ? { ...one, ...(body as { muted: boolean }) } : one,
      ),
    })),
  'DELETE /api/groups/:id/members/:agentId': ({ params }, daemon) =>
    change(daemon, params.id, ({ members }) => ({
      members: members.filter(({ agentId }) => agentId !== params.agentId),
    })),
  'POST /api/groups/:id/people': ({ params, body }, daemon) =>
    change(daemon, params.id, ({ people }) => ({
      people: [...people, person(daemon, (body as { userId: string }).userId)],
    })),
  'DELETE /api/groups/:id/people/:userId': ({ params }, daemon) =>
    change(daemon, params.id, ({ people }) => ({
      people: people.filter(({ userId }) => userId !== params.userId),
    })),

  'POST /api/groups/:id/stop': ({ params }, daemon) => {
    // Read before the change, because the answer tells whether there was something to stop. A
    // round that isn't running emits nothing.
    const running = roundOf(daemon, params.id).group.status === 'running';
    if (running) change(daemon, params.id, () => ({ status: 'idle', speaker: null, next: [] }));
    return { stopped: running };
  },
  'POST /api/groups/:id/pause': ({ params }, daemon) =>
    change(daemon, params.id, () => ({ status: 'paused', speaker: null })),
  'POST /api/groups/:id/resume': ({ params, body }, daemon) => {
    const round = roundOf(daemon, params.id).group;
    if (round.status !== 'paused') throw new Refusal(409, 'Die Runde ist nicht pausiert.');
    const stop = (body as { action: string }).action === 'stop';
    // Going on sets `postBase` to the present number: with `posts` at 12 it becomes 12. Stopping
    // leaves it alone.
    return change(daemon, params.id, ({ posts }) =>
      stop ? { status: 'idle' } : { status: 'running', postBase: posts },
    );
  },
  'POST /api/groups/:id/continue-without-me': ({ params }, daemon) =>
    endWait(daemon, params.id, { status: 'running' }),
  'POST /api/groups/:id/dismiss': ({ params }, daemon) => endWait(daemon, params.id, { status: 'idle' }),
};

interface Work {
  mode?: 'talk' | 'work';
  goal?: string | null;
  deadline?: string | null;
}

interface NewRound extends Work {
  title?: string;
  memberIds?: string[];
  peopleIds?: string[];
  leadId?: string | null;
}

/**
 * Without a mode nothing changes, and `talk` sets just the mode. `work` needs a goal and starts
 * with a fresh `work` record: no budget, no start time, no costs.
 */
function workOf({ mode, goal, deadline = null }: Work): Partial<GroupInfo> {
  if (mode !== 'work') return mode ? { mode } : {};
  if (!goal) throw new Refusal(400, 'Eine Arbeitsrunde braucht ein Ziel.');
  return { mode, goal, work: { budgetEur: null, deadline, startedAt: null, costEur: 0 } };
}

/**
 * Both ways out of a wait come through here and differ only in the status that follows. The list
 * of awaited people is emptied in either case.
 */
function endWait(daemon: FakeDaemon, id: string | undefined, next: Partial<GroupInfo>): Chat {
  if (roundOf(daemon, id).group.status !== 'waiting') {
    throw new Refusal(409, 'Die Runde wartet gerade auf niemanden.');
  }
  return change(daemon, id, () => ({ ...next, waitingFor: [] }));
}

/** Sends pages only the round's changes, as the daemon does while agents talk. */
function change(
  daemon: FakeDaemon,
  id: string | undefined,
  how: (round: GroupInfo) => Partial<GroupInfo>,
): Chat {
  // The result of `how` replaces whole fields of the group, so a callback must return the complete
  // `members` or `people` list, not just the new entry.
  const chat = roundOf(daemon, id);
  const group = { ...chat.group, ...how(chat.group) };
  daemon.emit({ type: 'group.state', chatId: chat.id, group });
  return { ...chat, group };
}

function announce(daemon: FakeDaemon, chat: Chat): Chat {
  daemon.emit({ type: 'chat.updated', chat });
  return chat;
}

/**
 * A chat without a group is refused like an unknown one, so callers can use `group` without a
 * check. The outer object is a copy, but `group` is still the stored one.
 */
function roundOf({ state }: FakeDaemon, id: string | undefined): Chat & { group: GroupInfo } {
  const chat = state.app.chats.find((one) => one.id === id);
  if (!chat?.group) throw new Refusal(404, 'Runde nicht gefunden');
  return { ...chat, group: chat.group };
}

/**
 * With `leadId` null nobody matches, and everyone is a plain member.
 */
function member(agentId: string, leadId: string | null) {
  return { agentId, role: agentId === leadId ? ('lead' as const) : ('member' as const), muted: false };
}

function person(daemon: FakeDaemon, userId: string) {
  return { userId, name: nameOf(daemon, userId), role: 'member' as const };
}

/**
 * Agents and people are searched together, agents first, so one lookup serves both kinds of id.
 */
function nameOf({ state: { app } }: FakeDaemon, id: string): string {
  const found = [...app.agents, ...(app.users ?? [])].find((one) => one.id === id);
  if (!found) throw new Refusal(404, 'Mensch nicht gefunden');
  return found.name ?? '';
}
