/*
 * Defines the agents, chats, project and people that the samples share, and the function that
 * turns one complete card into many named samples. Agents come first because the chats take their
 * ids, and `workforce` then gathers everything into one app state for the store. Cards refer to
 * agents and chats by id, so an agent used on a card should also be listed in `workforce`.
 */
import type { CardOf, CardType } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import {
  aChat,
  aDepartment,
  aMessage,
  anAgent,
  anAppState,
  aProject,
  aRound,
} from '../../../test/fakes/records.ts';

// The agents, chats and people of all sample cards. The gallery and tests use them.

export const lukas = anAgent({
  id: 'agt_lukas',
  name: 'Lukas',
  role: 'Buchhaltung',
  color: '#92C5EE',
  status: 'waiting',
});
export const researcher = anAgent({
  id: 'agt_research',
  name: 'Recherche-Agent für Hosting',
  role: 'Website und Hosting',
  color: '#FA891B',
  status: 'working',
});
export const ida = anAgent({ id: 'agt_ida', name: 'Ida', role: 'Termine und Reisen', color: '#8CD0B1' });
export const ceo = anAgent({ id: 'agt_ceo', name: 'CEO', role: 'Koordiniert alle', color: '#D1A4E0' });

export const lukasChat = aChat({ id: 'cht_lukas', title: 'Lukas', agentId: lukas.id });
/**
 * `as const` keeps the role a literal type inside the callback, where it would otherwise widen to
 * string.
 */
export const roundChat = aChat({
  id: 'cht_round',
  type: 'group',
  title: 'Wochenplanung',
  group: aRound({
    members: [lukas.id, researcher.id, ida.id].map((agentId) => ({
      agentId,
      role: 'member' as const,
      muted: false,
    })),
    people: [
      { userId: 'usr_owner', name: 'Ada Berger', role: 'owner' },
      { userId: 'usr_jonas', name: 'Jonas Weber', role: 'member' },
    ],
  }),
});

export const website = aProject({ id: 'prj_website', name: 'Website-Relaunch', slug: 'website-relaunch' });

/**
 * Two levels: "Büro" names "Arbeit" as its parent.
 */
const departments = [
  aDepartment({ id: 'dep_work', name: 'Arbeit', symbol: 'briefcase' }),
  aDepartment({ id: 'dep_office', name: 'Büro', symbol: 'building-2', parentId: 'dep_work' }),
  aDepartment({ id: 'dep_home', name: 'Privat', symbol: 'house' }),
];

/**
 * Tasks are left out and added by `showWorkforce`, since the file with the tasks imports this one.
 * The user ids match the people in `roundChat`.
 */
export const workforce = anAppState({
  agents: [lukas, researcher, ida, ceo],
  chats: [lukasChat, roundChat],
  projects: [website],
  departments,
  owner: { name: 'Ada Berger' },
  view: { tasks: true, costs: true },
  users: [
    { id: 'usr_owner', name: 'Ada Berger', role: 'owner', created: '2026-01-05T08:00:00.000Z', devices: 2 },
    { id: 'usr_jonas', name: 'Jonas Weber', role: 'member', created: '2026-02-02T08:00:00.000Z', devices: 1 },
  ],
});

/** A message with a card. The name says what the sample shows. */
export interface CardSample {
  name: string;
  message: Message;
}

/**
 * Without `type`, because `cardSamples` sets it from its own argument.
 */
export type CardFields<T extends CardType> = Omit<CardOf<T>, 'type'>;

/** Creates the samples of one card type. Each is the first card with some fields replaced. */
export function cardSamples<T extends CardType>(
  type: T,
  first: CardFields<T>,
  message: Partial<Message> = {},
) {
  // Later spreads win: `own` over `message` over the defaults, and `fields` over `first`. The card
  // comes last, so message fields cannot replace it. The id is built from type and name: "Gelernt,
  // rückgängig gemacht" becomes `msg_lesson_gelernt_rückgängig_gemacht`, with comma and space as
  // one underscore. Names that differ only in case or punctuation thus get the same id, which
  // `Cards` uses as key. The cast is needed because the compiler cannot prove that the merged
  // generic parts form a full card.
  return (name: string, fields: Partial<CardFields<T>> = {}, own: Partial<Message> = {}): CardSample => ({
    name,
    message: aMessage({
      id: `msg_${type}_${name.toLowerCase().replace(/[^a-zäöüß0-9]+/g, '_')}`,
      chatId: lukasChat.id,
      agentId: lukas.id,
      text: '',
      ...message,
      ...own,
      card: { ...first, ...fields, type } as unknown as CardOf<T>,
    }),
  });
}
