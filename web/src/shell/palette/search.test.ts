/*
 * Runs the palette's search over entries built from a fake app state and compares the labels it
 * returns under each heading. The fixtures describe a CEO, three more agents and their chats, and
 * `find` turns them into groups with `buildEntries` before passing these to `findEntries`. A test
 * that needs another state hands `find` the fields to replace, so the shared fixtures stay as they
 * are.
 */
import { expect, test } from 'vitest';
import { aChat, anAgent, anAppState } from '../../../../test/fakes/records.ts';
import { buildEntries } from './entries.tsx';
import { findEntries } from './search.ts';

const names = ['Paula', 'Emil', 'Ida'];
/**
 * The CEO comes first and has a fixed id that `talk` refers to. `slice(1)` below therefore gives
 * chats to the other three, and `agents[1]` is Paula in later tests.
 */
const agents = [anAgent({ id: 'agt_ceo', name: 'CEO' }), ...names.map((name) => anAgent({ name }))];
const chats = agents.slice(1).map(({ id, name }) => aChat({ title: name, agentId: id }));
const talk = aChat({ type: 'norv', agentId: 'agt_ceo', title: 'CEO', topic: 'Sommerfest' });

/**
 * `fields` is spread last, so a `chats` passed here replaces the whole default list instead of
 * adding to it. A group without matches has no key in the result, which is why tests expect
 * `undefined` for its heading.
 */
function find(search: string, fields: Parameters<typeof anAppState>[0] = {}) {
  const app = anAppState({ agents, chats: [...chats, talk], ...fields });
  const groups = buildEntries({
    app,
    myId: 'usr_owner',
    artifacts: [],
    isLive: () => false,
    projectId: null,
  });
  return Object.fromEntries(
    findEntries(groups, search).map(({ heading, entries }) => [heading, entries.map(({ label }) => label)]),
  );
}

test('entries named like the search come before entries that only mention it', () => {
  // `Object.entries` makes the order of the groups part of the check, since `toEqual` ignores the
  // order of an object's keys.
  expect(Object.entries(find('paula'))).toEqual([
    ['Chats', ['Paula']],
    ['Agenten', ['Paula — Profil', 'Paula anrufen', 'Paula — Computer']],
  ]);
});

test.each([
  ['umzug', 'Einstellungen', ['Verbindung & Daten']],
  ['telefon', 'Agenten', ['CEO anrufen', 'Paula anrufen', 'Emil anrufen', 'Ida anrufen']],
  ['dunkel', 'Darstellung', ['Dunkel']],
  ['tresor & sich', 'Einstellungen', ['Tresor & Sicherheit']],
  ['geräte', 'Einstellungen', ['Geräte & Handy verbinden']],
  ['neues gesprach', 'Agenten', ['Neues Gespräch mit dem CEO']],
])('"%s" is found under %s', (search, heading, labels) => {
  // Only the named heading is compared, so a search may also match entries in other groups.
  expect(find(search)[heading]).toEqual(labels);
});

test('scattered letters are no match, and umlauts match in any spelling', () => {
  // The letters of "mail" may occur scattered in an entry's keywords, but such a score must not
  // exceed `NOISE`.
  expect(find('mail').Darstellung).toBeUndefined();
  const lastMessage = { text: 'Ja', author: 'agent' as const, created: talk.created };
  const topic = 'Gespräch über Rücklagen';
  for (const search of ['gesprach uber rucklagen', 'gespraech ueber ruecklagen', 'über rück']) {
    expect(find(search, { chats: [{ ...talk, topic, lastMessage }] }).Chats).toEqual([topic]);
  }
});

test('a conversation is found only when it has messages', () => {
  expect(find('sommerfest').Chats).toBeUndefined();
  const lastMessage = { text: 'Ja', author: 'agent' as const, created: talk.created };
  expect(find('sommerfest', { chats: [{ ...talk, lastMessage }] }).Chats).toEqual(['Sommerfest']);
});

test('a chat with an agent is found by its topic', () => {
  // The label is the chat's title, so a match on "maier" has to come from the keywords.
  const chat = aChat({ title: 'Paula', agentId: agents[1]?.id ?? '', topic: 'Angebot für Maier' });
  expect(find('maier', { chats: [chat] }).Chats).toEqual(['Paula']);
});

test('an amount finds no chat or page by its id', () => {
  const id = 'chat_ee48c2f3921e4e85';
  expect(find('412', { chats: [aChat({ id, title: 'Paula', agentId: agents[1]?.id ?? '' })] })).toEqual({});
});

test('people without the tasks view find neither inbox nor tasks, and members find no invitations', () => {
  const all = find('');
  // An empty search returns at most five entries per group, so these checks concern only the start
  // of each list.
  expect(all.Bereiche).not.toContain('Braucht dich');
  expect(find('', { view: { tasks: true, costs: true } }).Bereiche).toContain('Braucht dich');
  expect(all.Einstellungen).toContain('Menschen einladen');
  // Leaving out `users` turns the state into a member's.
  const { users: _, ...member } = anAppState();
  const groups = buildEntries({
    app: member,
    myId: 'usr_2',
    artifacts: [],
    isLive: () => false,
    projectId: null,
  });
  // Looks in the full group, because in the result of `find('')` the entry could also be absent
  // for being sixth or later.
  const settings = groups.find(({ heading }) => heading === 'Einstellungen');
  expect(settings?.entries.map(({ label }) => label)).not.toContain('Menschen einladen');
});
