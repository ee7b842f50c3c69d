/*
 * Checks how chats are named, sorted and marked as working, waiting or unread, and whom a round
 * waits for. Each case builds records with the fakes and usually passes a person's id, because one
 * record can mean different things to different people. Times are often short strings such as "5",
 * which is enough where the rules compare times as text.
 */
import { noticeMarker, OTHERWISE, type SeenMarkers } from '@norv/shared/messages/seen';
import { expect, test } from 'vitest';
import type { CardOf } from '../../../../shared/src/records/cards.ts';
import type { Chat, ChatNotice } from '../../../../shared/src/records/chat.ts';
import type { GroupInfo } from '../../../../shared/src/records/round.ts';
import type { TaskWait } from '../../../../shared/src/records/task.ts';
import { aChat, aMessage, anAgent, aProject, aRound, aTask } from '../../../../test/fakes/records.ts';
import {
  activeProjectTask,
  addableAgents,
  agentActivities,
  ceoChats,
  chatActivity,
  chatDisplayName,
  chatTitle,
  chatTopic,
  chatUnread,
  runningChats,
  unreadNotices,
} from './chats.ts';
import { blockedTasks, roundsWaitingFor } from './needs-you.ts';
import { mentionedPeople, projectRoundAgents, roundWaitsForMe, waitingForText } from './rounds.ts';

const ME = 'usr_owner';
/**
 * The first person gets the id ME and the others get ids by position, so people('Anna', 'Ben')
 * makes Anna the viewer and Ben usr_1. Several cases below refer to usr_1 and usr_2 by this rule.
 */
const people = (...names: (string | null)[]): GroupInfo['people'] =>
  names.map((name, index) => ({ userId: index === 0 ? ME : `usr_${index}`, name, role: 'member' }));
/**
 * The message is by an agent unless a case overrides the author. That matters for unread chats,
 * where a person's own message never counts as new.
 */
const said = (created: string, fields: Partial<Chat['lastMessage']> = {}): Chat['lastMessage'] => ({
  text: 'Hallo',
  author: 'agent',
  created,
  ...fields,
});

test('the display name of each kind of chat', () => {
  // The title "A & B" must not appear in a result, since a direct message is named after the other
  // person.
  const dm = (name: string | null) =>
    aChat({ type: 'group', purpose: 'dm', title: 'A & B', group: aRound({ people: people('Anna', name) }) });
  // When only Anna is left, no partner is found, so the name kept under usr_1 in `former` is used,
  // and without one the general label for people who left. A topic of two blanks is trimmed to
  // nothing and gives way to the purpose. The date in a title comes from the chat's own creation,
  // not from its last message, and noon UTC keeps it on 5 March in nearly every time zone.
  const cases: [string, string][] = [
    [chatDisplayName(aChat({ type: 'norv', title: 'x' }), ME), 'Norvd'],
    [chatDisplayName(dm('Ben'), ME), 'Ben'],
    [chatDisplayName(dm(null), ME), 'Ohne Namen'],
    [chatDisplayName({ ...dm('Ben'), group: aRound({ people: people('Anna') }) }, ME), 'Ehemaliges Mitglied'],
    [
      chatDisplayName(
        { ...dm('Ben'), group: aRound({ people: people('Anna'), former: { usr_1: 'Ben (weg)' } }) },
        ME,
      ),
      'Ben (weg)',
    ],
    [chatDisplayName(aChat({ title: 'Marta' }), ME), 'Marta'],
    [chatTitle(aChat()), 'Neuer Chat'],
    [chatTitle(aChat({ created: '2026-03-05T12:00:00.000Z', lastMessage: said('x') })), 'Chat vom 5.3.'],
    [chatTopic(aChat({ topic: '  ', purpose: 'weekly' })), 'Wochencheck'],
    [chatTopic(aChat()), 'Neues Gespräch'],
    [chatTopic(aChat({ lastMessage: said('5', { author: 'system' }) })), 'Hinweise'],
  ];
  for (const [name, expected] of cases) expect(name).toBe(expected);
});

test('conversations with the CEO: only those with messages, pinned ones first, archived ones separately', () => {
  const talk = (fields: Partial<Chat>) => aChat({ type: 'norv', agentId: 'agt_ceo', ...fields });
  const old = talk({ lastMessage: said('2026-01-01') });
  const late = talk({ lastMessage: said('2026-02-01') });
  const pinned = talk({ lastMessage: said('2025-01-01'), pinned: true });
  const archived = talk({ lastMessage: said('2026-03-01'), archived: '2026-03-02' });
  // Two of these must drop out of both lists: the conversation without messages, and the chat from
  // April, which is the newest but not a conversation with the CEO.
  const all = [old, talk({}), late, aChat({ lastMessage: said('2026-04-01') }), pinned, archived];
  // The pinned conversation has the oldest message and still comes first, because the pin is
  // compared before the time.
  expect(ceoChats(all)).toEqual([pinned, late, old]);
  expect(ceoChats(all, true)).toEqual([archived]);
});

test('a chat shows whether somebody works in it or something waits for the person', () => {
  const [quiet, busy, runs] = [aChat(), aChat(), aChat({ running: true })];
  // The running task alone makes `busy` a working chat, as its `running` flag is not set. Its late
  // update also puts `busy` before `runs`, since a running task's time counts towards the latest
  // activity of its chat.
  const tasks = [
    aTask({ chatId: busy.id, status: 'running', updated: '2027-01-01', projectId: 'prj_1', agentId: 'a' }),
    aTask({ chatId: quiet.id, status: 'done' }),
  ];
  const items = [aMessage({ chatId: quiet.id })];
  expect(chatActivity(quiet, tasks, items)).toBe('waiting');
  // With the inbox ignored, only the finished task is left, and that is no activity.
  expect(chatActivity(quiet, tasks, items, true)).toBeUndefined();
  expect(chatActivity(busy, tasks, items)).toBe('working');
  expect(runningChats([quiet, runs, busy], tasks)).toEqual([busy, runs]);
  expect(runningChats([quiet, runs, busy], tasks, 1)).toEqual([busy]);
  const project = aProject({ id: 'prj_1' });
  expect(activeProjectTask('a', tasks, [project])).toEqual({ task: tasks[0], project });
  // A running task is not enough: without its project in the list there is no result.
  expect(activeProjectTask('a', tasks, [])).toBeUndefined();
  // A waiting task counts only if it waits for the person. With null it does, with "mac" it does
  // not.
  const waiting = (waitsFor: TaskWait | null) => [aTask({ chatId: quiet.id, status: 'waiting', waitsFor })];
  expect([null, 'mac' as const].map((wait) => chatActivity(quiet, waiting(wait), []))).toEqual([
    'waiting',
    undefined,
  ]);
});

test('an answer counts as waiting only if its own approval is open', () => {
  const chat = aChat({ running: true, lastMessage: said('5') });
  // The approval belongs to the answer itself because `taskId` is null. A card with a task would
  // not block the chat's answer.
  const card = { type: 'approval', taskId: null } as CardOf<'approval'>;
  const asked = (created: string) => [aMessage({ chatId: chat.id, card, created })];
  // The last message is from "5". A card from "6" belongs to the running answer and blocks it,
  // while one from "4" is left from an earlier answer, so the chat still works. In a round even
  // the newer card blocks nothing.
  expect(chatActivity(chat, [], asked('6'))).toBe('waiting');
  expect(chatActivity(chat, [], asked('4'))).toBe('working');
  expect(chatActivity({ ...chat, type: 'group' }, [], asked('6'))).toBe('working');
});

test('an agent waits as soon as one of its chats waits for the person, but not because of a round', () => {
  const agentId = 'agt_1';
  const works = aChat({ agentId, running: true });
  const asks = aChat({ agentId, projectId: 'prj_1', running: true });
  const round = aChat({ agentId, type: 'group', running: true });
  const card = { type: 'approval', taskId: null } as CardOf<'approval'>;
  // These chats have no last message, so a card of any time counts as belonging to the current
  // answer.
  const needsYou = [asks, round].map(({ id }) => aMessage({ chatId: id, card, created: '6' }));
  const activity = (...chats: Chat[]) => agentActivities(chats, [], needsYou).get(agentId);
  // Both orders are checked because a later chat that is merely working must not overwrite
  // "waiting".
  expect(activity(asks, works)).toBe('waiting');
  expect(activity(works, asks)).toBe('waiting');
  expect(activity(works, round)).toBe('working');
  expect(activity(round)).toBeUndefined();
});

test('a chat is unread if its last message is newer than the seen marker and by somebody else', () => {
  const chat = (fields: Partial<Chat['lastMessage']> = {}) =>
    aChat({ id: 'c', lastMessage: said('5', fields) });
  // The chat's own marker "4" takes precedence over the general one, which would hide the message
  // from "5".
  expect(chatUnread(chat(), { c: '4', [OTHERWISE]: '9' }, ME)).toBe(true);
  expect(chatUnread(chat(), { c: '5' }, ME)).toBe(false);
  // Without a marker of its own, the chat falls back to the general one. An equal time counts as
  // seen.
  expect(chatUnread(chat(), { [OTHERWISE]: '5' }, ME)).toBe(false);
  expect(chatUnread(chat(), {}, ME)).toBe(true);
  expect(chatUnread(chat({ author: 'human', userId: ME }), {}, ME)).toBe(false);
  expect(chatUnread(chat({ author: 'human', userId: 'usr_2' }), {}, ME)).toBe(true);
  expect(chatUnread(chat({ author: 'system' }), {}, ME)).toBe(true);
  // An answer may follow a notice, which stays unread until the chat is opened.
  const [notice, older] = ['3', '1'].map((created) => ({ id: created, text: 'Fehlgeschlagen', created }));
  const notices = [notice, older] as ChatNotice[];
  const withNotices = { ...chat(), notices };
  expect(unreadNotices(withNotices, {}, ME)).toEqual(notices);
  // The marker "2" lies between the two notices, so only the one from "3" is left.
  expect(unreadNotices(withNotices, { c: '2' }, ME)).toEqual([notice]);
  expect(unreadNotices(withNotices, { c: '3' }, ME)).toEqual([]);
  // A human message without a `userId` counts as the person's own. Only the unseen notice from "3"
  // can therefore make this chat unread.
  const own = chat({ author: 'human', created: '4' });
  expect([own, { ...own, notices }].map((one) => chatUnread(one, { c: '2' }, ME))).toEqual([false, true]);
  // A notice can be read while an answer is being written, which is still new afterwards.
  const busy = { ...chat({ author: 'system', created: '3' }), notices, running: true };
  // The chat is seen until "2", its notices until "3". While the answer runs, the notice marker
  // covers the last system message from "3". Once it has ended, that message is compared with "2"
  // and is new again.
  const read = { c: '2', [noticeMarker('c')]: '3' };
  expect([unreadNotices(busy, read, ME), chatUnread(busy, read, ME)]).toEqual([[], false]);
  expect(chatUnread({ ...busy, running: false }, read, ME)).toBe(true);
});

test('a round is new to a person who was added until they open it, also if nobody has written', () => {
  // Days need two digits here, because the times are compared as text.
  const on = (day: number) => `2026-03-${day}T08:00:00.000Z`;
  const group = aRound({ people: [{ userId: 'usr_2', name: 'Jan', role: 'member', joined: on(15) }] });
  const round = aChat({ id: 'c', type: 'group', group });
  const isNew = (seen: SeenMarkers, chat = round, person = 'usr_2') => chatUnread(chat, seen, person);
  // The person joined on the 15th. No marker, or one from the 14th, is earlier than that, so the
  // round is new. A marker from the 15th itself settles it.
  expect([isNew({}), isNew({ c: on(14) }), isNew({ c: on(15) })]).toEqual([true, true, false]);
  // ME has no joining time in this round, and direct messages ignore it, so neither is new.
  expect([isNew({}, round, ME), isNew({}, { ...round, purpose: 'dm' })]).toEqual([false, false]);
  // Only the notice from the 16th is later than the joining on the 15th. Without a joining time,
  // both notices count.
  const notices = [16, 14].map((day) => ({ id: `${day}`, text: 'Fehlgeschlagen', created: on(day) }));
  const readBy = (person: string) => unreadNotices({ ...round, notices }, {}, person).length;
  expect([readBy('usr_2'), readBy(ME)]).toEqual([1, 2]);
});

test('in a round, blocked tasks and questions stand only with the people who can settle them', () => {
  const round = aChat({
    type: 'group',
    userId: ME,
    group: aRound({ status: 'waiting', waitingFor: ['usr_1'], people: people('Olga', 'Mia', 'Tom') }),
  });
  // This task's chat is not among the rounds, so it is listed for each of the three people.
  const own = aTask({ status: 'blocked', chatId: 'chat_own' });
  const mias = aTask({ status: 'blocked', chatId: round.id, requestedBy: 'usr_1' });
  const lists = [ME, 'usr_1', 'usr_2'].map((person) => [
    blockedTasks([own, mias], [round], person),
    roundsWaitingFor([round], person),
  ]);
  // One row per person: the round's owner, Mia and Tom. Mia's task stands with her and the owner
  // but not with Tom, and the round itself only with Mia, whom it waits for.
  expect(lists).toEqual([
    [[own, mias], []],
    [[own, mias], [round]],
    [[own], []],
  ]);
});

test('the people whom a round waits for', () => {
  const round = (fields: Partial<GroupInfo>) =>
    aChat({
      type: 'group',
      userId: ME,
      group: aRound({ status: 'waiting', people: people('Anna', 'Ben', null), ...fields }),
    });
  // The agent drops out, and "human" and the owner's id together yield ME just once.
  const asks = aMessage({ mentions: ['human', 'agt_1', 'usr_1', 'usr_owner'] });
  expect(mentionedPeople(asks, round({}))).toEqual([ME, 'usr_1']);
  // Somebody without a name becomes "jemanden". Without `waitingFor`, the text stays general and
  // the round waits for the viewer too, and a viewer who is alone in it is addressed directly. An
  // idle round waits for nobody, even if the list still names the viewer.
  const cases: [Chat, string, boolean][] = [
    [round({ waitingFor: ['usr_1', 'usr_2'] }), 'Ben und jemanden', false],
    [round({ waitingFor: [ME] }), 'dich', true],
    [round({}), 'Antwort', true],
    [round({ people: people('Anna') }), 'dich', true],
    [round({ status: 'idle', waitingFor: [ME] }), 'dich', false],
  ];
  for (const [chat, text, mine] of cases) {
    expect([waitingForText(chat, ME), roundWaitsForMe(chat, ME)]).toEqual([text, mine]);
  }
  // Older daemons don't send `waitingFor`. The people whom an agent last mentioned then count.
  const messages = [aMessage({ mentions: ['usr_1'] }), aMessage({ text: 'ja', author: 'human' })];
  expect(waitingForText(round({}), ME, messages)).toBe('Ben');
});

test('the agents that can be added to a round or chat', () => {
  const agents = [anAgent({ id: 'agt_ceo' }), ...Array.from({ length: 9 }, () => anAgent())];
  const ids = agents.map(({ id }) => id);
  // The lead is the CEO, and "agt_gone" has no agent record. Of the nine other members, the first
  // six are expected.
  const project = aProject({ lead: 'agt_ceo', members: [...ids.slice(1), 'agt_gone'] });
  expect(projectRoundAgents(project, agents)).toEqual(agents.slice(1, 7));
  // The CEO at index 0 and the chat's own agent at index 1 are left out, so the rest starts at
  // index 2.
  expect(addableAgents(aChat({ agentId: ids[1] ?? null }), agents)).toEqual(agents.slice(2));
  expect(addableAgents(aChat({ type: 'group' }), agents)).toEqual([]);
});
