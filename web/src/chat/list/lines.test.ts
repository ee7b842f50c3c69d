/*
 * Checks which lines the chat list and its search produce, and in what order. One set of chats,
 * agents and departments serves all tests, which override single fields by spreading. The outline
 * function turns the resulting lines into short strings, so that an expected list reads like the
 * list on the screen. Changing a shared record can therefore alter the expectations of several
 * tests.
 */
import type { Chat } from '@norv/shared/records/chat';
import { CEO_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { aChat, aDepartment, aMessage, anAgent, aProject, aRound } from '../../../../test/fakes/records.ts';
import type { DepartmentView } from '../../widgets/departments/departments.tsx';
import { chatLines, foundLines, type Line, type ListRecords } from './lines.ts';

/**
 * The hour is padded to two digits, so at(9) gives 09:00 and the times also sort correctly as
 * text.
 */
const at = (hour: number) => `2026-03-05T${String(hour).padStart(2, '0')}:00:00.000Z`;
/**
 * Sets both times to the same hour, so a chat's place in the expected order follows from one
 * number.
 */
const said = (hour: number) => ({
  updated: at(hour),
  lastMessage: { text: 'Fertig.', author: 'agent' as const, created: at(hour) },
});

const work = aDepartment({ id: 'arbeit', name: 'Arbeit' });
/**
 * The only nested department. It shows that chats of a department below count for its root.
 */
const books = aDepartment({ id: 'buecher', name: 'Bücher', parentId: 'arbeit' });
const home = aDepartment({ id: 'zuhause', name: 'Zuhause' });

const ceo = anAgent({ id: CEO_ID, name: 'CEO' });
const emil = anAgent({ id: 'agt_emil', name: 'Emil', departmentId: 'arbeit' });
const ida = anAgent({ id: 'agt_ida', name: 'Ida', departmentId: 'buecher' });
/**
 * No department has this id, so Jo's chat belongs to the chats without a department.
 */
const jo = anAgent({ id: 'agt_jo', name: 'Jo', departmentId: 'verkauft' });

const site = aProject({ id: 'prj_site', name: 'Website', lead: emil.id });

/**
 * Deliberately not in order of time: Ida at 11, Jo at 10 and Emil at 9 must come out sorted. The
 * chat without messages beside ceo_1 must not be counted among the CEO's conversations.
 */
const chats: Chat[] = [
  aChat({ id: 'emil', title: 'Emil', agentId: emil.id, ...said(9) }),
  aChat({ id: 'ida', title: 'Ida', agentId: ida.id, ...said(11) }),
  aChat({ id: 'jo', title: 'Jo', agentId: jo.id, ...said(10) }),
  aChat({ id: 'kasse', title: 'Emil', agentId: emil.id, projectId: site.id, topic: 'Kasse', ...said(8) }),
  aChat({ id: 'bilder', title: 'Ida', agentId: ida.id, projectId: site.id, ...said(12) }),
  aChat({
    id: 'plan',
    type: 'group',
    title: 'Wochenplanung',
    group: aRound({ leadId: ida.id }),
    ...said(7),
  }),
  aChat({
    id: 'ben',
    type: 'group',
    purpose: 'dm',
    title: 'Anna und Ben',
    group: aRound({
      people: [
        { userId: 'usr_owner', name: 'Anna', role: 'owner' },
        { userId: 'usr_ben', name: 'Ben', role: 'member' },
      ],
    }),
  }),
  aChat({ id: 'ceo_1', type: 'norv', title: 'CEO', agentId: ceo.id, ...said(6) }),
  aChat({ id: 'ceo_empty', type: 'norv', title: 'CEO', agentId: ceo.id }),
  aChat({ id: 'main', type: 'norv', title: 'Norvd' }),
];

/**
 * Three chats wait: a round led by Ida, Jo's chat and one with the CEO. Each reaches the counts of
 * the sections differently.
 */
const records: ListRecords = {
  chats,
  agents: [ceo, emil, ida, jo],
  projects: [site],
  departments: [],
  needsYou: [aMessage({ chatId: 'plan' }), aMessage({ chatId: 'jo' }), aMessage({ chatId: 'ceo_1' })],
  myId: 'usr_owner',
  hasPeople: false,
  isNew: () => false,
};
const withDepartments = { ...records, departments: [work, books, home] };
const nested: DepartmentView = { view: 'nested', filter: 'all', collapsed: {} };

/** Describes each line in a short text: a chat by its id, with the indentation and marks that are shown. */
function outline(lines: readonly Line[]): string[] {
  return lines.map((line) => {
    const indent = '  '.repeat(line.level ?? 0);
    switch (line.kind) {
      case 'ceo':
        return `CEO with ${line.talks.length}`;
      case 'chat':
        return `${indent}${line.chat.id}${line.tagged ? ' #' : ''}${line.menu ? ' …' : ''}`;
      case 'project':
        return `${indent}[${line.project.name}] ${line.chats.map(({ id }) => id).join(' ')}${line.tagged ? ' #' : ''}`;
      case 'section':
        // An open section starts with "v", a folded one with ">", and "-" stands for no
        // department. So "> - 1 !1" is the folded section without department, with a count of 1
        // and one waiting.
        return `${line.folded ? '>' : 'v'} ${line.department?.name ?? '-'} ${line.count} !${line.waiting}`;
      case 'heading':
        return `${indent}${line.label}:`;
      case 'nothing':
        return line.text;
      // Lines without content of their own, such as "rule" and "first-round", appear as their
      // kind.
      default:
        return line.kind;
    }
  });
}

const REST = ['Runden:', 'plan …', 'Direktnachrichten:', 'ben'];

test('without departments the list is flat, with the chats of projects at its end', () => {
  expect(outline(chatLines(records, nested))).toEqual([
    'CEO with 1',
    'rule',
    ...['ida', 'jo', 'emil'],
    ...REST,
    ...['In Projekten:', '[Website] bilder kasse'],
    ...['rule', 'main'],
  ]);
});

test("the CEO's row shows the latest conversation, not an older pinned one", () => {
  // Pinned, but from 5 o'clock, while ceo_1 is from 6 o'clock. If pinning decided, this one would
  // come first.
  const check = aChat({ id: 'check', type: 'norv', agentId: ceo.id, pinned: true, ...said(5) });
  const [row] = chatLines({ ...records, chats: [check, ...chats] }, nested);
  expect(row?.kind === 'ceo' && row.talks.map(({ id }) => id)).toEqual(['ceo_1', 'check']);
});

test('a round of an archived project stands among the rounds while it has news', () => {
  // Their project is not among the records. Both rounds are equal except for the news, so only
  // "umzug" may appear.
  const rounds = ['simulator', 'umzug'].map((id) =>
    aChat({ id, type: 'group', projectId: 'prj_archived', group: aRound(), ...said(5) }),
  );
  const isNew = ({ id }: Chat) => id === 'umzug';
  const lines = outline(chatLines({ ...records, chats: [...chats, ...rounds], isNew }, nested));
  // Skips the CEO, the rule and the three direct chats, which take the places 0 to 4.
  expect(lines.slice(5, 8)).toEqual(['Runden:', 'plan …', 'umzug …']);
});

test('a department section has its chats and counts the waiting ones, including rounds', () => {
  // The one waiting in Arbeit is the round: its lead Ida is in Bücher, which lies below Arbeit.
  // The other section counts Jo's chat, although it is folded. The CEO's waiting chat is in
  // neither number.
  expect(outline(chatLines(withDepartments, { ...nested, collapsed: { none: true } }))).toEqual([
    'CEO with 1',
    'rule',
    'v Arbeit 3 !1',
    ...['  emil …', '  In Projekten:', '  [Website] bilder kasse'],
    ...['  Bücher:', '    ida …'],
    '> - 1 !1',
    ...REST,
    ...['rule', 'main'],
  ]);
});

// Each case has the filter, the lines expected before the rounds, and the rounds. An unknown
// department gives the same lines as "all", so a stored filter can't empty the list after its
// department is gone.
test.each([
  ['all', ['ida # …', 'jo # …', 'emil # …', 'In Projekten:', '[Website] bilder kasse #'], ['plan # …']],
  ['arbeit', ['ida # …', 'emil # …', 'In Projekten:', '[Website] bilder kasse #'], ['plan # …']],
  ['none', ['jo # …'], []],
  ['zuhause', ['Keine Chats in dieser Abteilung.'], []],
  [
    'a department that is gone',
    ['ida # …', 'jo # …', 'emil # …', 'In Projekten:', '[Website] bilder kasse #'],
    ['plan # …'],
  ],
])('the flat list with the department filter "%s"', (filter, direct, rounds) => {
  // The CEO, the direct messages and the last chat stay under every filter, and the heading of the
  // rounds stays even if no round matches.
  expect(outline(chatLines(withDepartments, { view: 'tags', filter, collapsed: {} }))).toEqual([
    'CEO with 1',
    'rule',
    ...direct,
    'Runden:',
    ...rounds,
    ...['Direktnachrichten:', 'ben', 'rule', 'main'],
  ]);
});

test('without agents and chats, the list offers to start a round', () => {
  expect(outline(chatLines({ ...records, chats: [], agents: [] }, nested))).toEqual([
    'Runden:',
    'first-round',
  ]);
  const withBen = { ...records, chats: [], agents: [], hasPeople: true };
  // With other people, the heading for direct messages appears although there is no such
  // conversation yet.
  expect(outline(chatLines(withBen, nested))).toEqual(['Runden:', 'first-round', 'Direktnachrichten:']);
});

// The queries are in lower case, as ChatList passes them. A project's name finds all its chats,
// the latest first: "websi" gives the one from 12 o'clock before the one from 8 o'clock.
// Conversations with the CEO and the main chat are not found by their names.
test.each([
  ['emil', ['emil', 'kasse']],
  ['kasse', ['kasse']],
  ['websi', ['bilder', 'kasse']],
  ['woche', ['plan']],
  ['ben', ['ben']],
  ['ceo', ['Kein Chat heißt so. Was in Chats steht, findest du im Gedächtnis.']],
  ['norvd', ['Kein Chat heißt so. Was in Chats steht, findest du im Gedächtnis.']],
])('a search for "%s"', (query, hits) => {
  expect(outline(foundLines(records, query))).toEqual(hits);
});
