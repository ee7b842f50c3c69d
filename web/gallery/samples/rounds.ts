/*
 * Builds the samples for a group round: its cards, the states of its status line, its panel and
 * the rows that lead to a thread. The cards come from `cardSamples` and are moved into the round
 * by `inRound`. The states and panels come from `aRoundChat`, which lays a few changed values over
 * the one shared `roundChat`, so they all show the same chat in different conditions. Messages in
 * the round are made by `writing` and `reply`, which fix the chat and leave the rest to each
 * sample.
 */
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { GroupInfo } from '@norv/shared/records/round';
import { aMessage, aRound } from '../../../test/fakes/records.ts';
import { type CardSample, cardSamples, ida, lukas, researcher, roundChat } from './workforce.ts';

/**
 * `cardSamples` puts its cards into Lukas's chat unless told otherwise; passed as its third
 * argument, this replaces that `chatId`.
 */
const inRound = { chatId: roundChat.id };

/**
 * `text` is a finished sentence and is not computed from the other fields: "Acht Beiträge" has to
 * match `posts: 8` by hand. That is why the samples with another `reason` also bring their own
 * `text`.
 */
const paused = cardSamples(
  'group-paused',
  {
    cycleId: 'cyc_1',
    reason: 'posts',
    text: 'Acht Beiträge sind geschrieben, und beim Standort seid ihr euch noch nicht einig.',
    posts: 8,
    costEur: 0.42,
    status: 'open',
  },
  inRound,
);

/**
 * The card names the researcher, while the message around it keeps Lukas as `agentId`, the default
 * from `cardSamples`. The sample "Gesehen" empties `goal` and `results` to show the card without
 * them.
 */
const result = cardSamples(
  'round-result',
  {
    cycleId: 'cyc_2',
    agentId: researcher.id,
    goal: 'Moodboard für die Startseite steht',
    summary: 'Wir haben uns auf **zwei Richtungen** geeinigt: ruhig mit viel Weiß, oder warm mit Fotos.',
    results: ['Moodboard mit 24 Bildern', 'Farben und Schriften je Richtung', 'Offen: wer die Fotos macht'],
    posts: 17,
    costEur: 1.2,
    status: 'open',
  },
  inRound,
);

const summary = cardSamples(
  'group-summary',
  {
    text: 'Lukas prüft die Anzahlung, der **Recherche-Agent** baut die Landingpage bis Freitag.',
    untilId: null,
    posts: 12,
  },
  inRound,
);

const note = cardSamples(
  'group-note',
  { kind: 'speaker', agentId: lukas.id, text: 'Lukas ist dran: er kennt die Zahlen' },
  inRound,
);

/**
 * One function yields several cards here: the first call of `paused` and of `result` shows the
 * card as defined above, and later calls replace single fields. "Weitergelaufen" changes only
 * `status`, so it keeps the reason and the eight posts.
 */
export const roundCards: CardSample[] = [
  paused('Grenze erreicht'),
  paused('Kommt nicht weiter', { reason: 'stuck', text: 'Ohne die Zugangsdaten geht es nicht weiter.' }),
  paused('Alte Frage', { reason: 'question', text: 'Nehmen wir Halle 4 oder Halle 7?', posts: 1 }),
  paused('Weitergelaufen', { status: 'continued' }),
  result('Arbeitsrunde fertig'),
  result('Gesehen', { status: 'seen', goal: '', results: [] }),
  summary('Zusammenfassung'),
  note('Zeile des Moderators'),
];

/**
 * The fallback makes sure that `aRoundChat` has a full round to spread, since `group` may be
 * absent on a chat.
 */
const group = roundChat.group ?? aRound();

/** The sample round with other values. */
function aRoundChat(round: Partial<GroupInfo>): Chat {
  // Both spreads are shallow and make new objects, so `roundChat` stays unchanged. Values in
  // `round` win, and a nested one such as `summary` or `people` is replaced whole, not merged. The
  // two paused states differ only in `posts`, 50 against 2.
  return { ...roundChat, group: { ...group, ...round } };
}

/**
 * `fields` comes last, so a sample can give text or just an `activity`. The two thread samples use
 * the same message in `msg_1`; only the second also passes `threadId`, which is how one post is
 * seen from the chat and from inside the thread.
 */
const writing = (fields: Partial<Message>) =>
  aMessage({ ...inRound, agentId: lukas.id, status: 'streaming', text: '', ...fields });

/** Samples for the status line above the composer of a round. */
export const roundStates: { name: string; chat: Chat; messages?: Message[]; threadId?: string }[] = [
  { name: 'Moderator wählt', chat: aRoundChat({ status: 'running', next: [] }) },
  {
    name: 'Jemand schreibt, andere sind geplant',
    chat: aRoundChat({ status: 'running', speaker: lukas.id, next: [researcher.id, ida.id] }),
    messages: [writing({ text: 'Die Anzahlung' })],
  },
  {
    name: 'In einem Thread, im Chat gesehen',
    chat: aRoundChat({ status: 'running' }),
    messages: [writing({ activity: 'liest die Angebote', threadId: 'msg_1' })],
  },
  {
    name: 'Derselbe Beitrag, im Thread gesehen',
    chat: aRoundChat({ status: 'running', next: [researcher.id] }),
    messages: [writing({ activity: 'liest die Angebote', threadId: 'msg_1' })],
    threadId: 'msg_1',
  },
  { name: 'Wartet auf mich', chat: aRoundChat({ status: 'waiting', waitingFor: ['usr_owner'] }) },
  { name: 'Wartet auf jemand anders', chat: aRoundChat({ status: 'waiting', waitingFor: ['usr_jonas'] }) },
  { name: 'An der Grenze pausiert', chat: aRoundChat({ status: 'paused', posts: 50 }) },
  { name: 'Von Hand pausiert', chat: aRoundChat({ status: 'paused', posts: 2 }) },
];

/**
 * The base for all three panels. `members` is derived from the agents, so the role `lead` falls on
 * the same agent as `leadId`, and Ida alone is muted. `memberCosts` has no entry for Ida. Panels
 * without a summary must set it to null, or this one would come along. The invited panel swaps the
 * roles, with Jonas as owner and Ada as member, and sets `userId` outside `aRoundChat` because it
 * belongs to the chat and not to the round.
 */
const talk: Partial<GroupInfo> = {
  status: 'running',
  leadId: lukas.id,
  speaker: lukas.id,
  next: [researcher.id],
  members: [lukas, researcher, ida].map(({ id }) => ({
    agentId: id,
    role: id === lukas.id ? 'lead' : 'member',
    muted: id === ida.id,
  })),
  posts: 11,
  postBase: 6,
  costEur: 0.84,
  costBase: 0.3,
  memberCosts: { [lukas.id]: 0.4, [researcher.id]: 0.31 },
  summary: {
    text: '**Stand:** Die Messe in Hannover steht, der Stand ist gebucht.\n\n- Lukas prüft die Anzahlung\n- Der Recherche-Agent baut die Landingpage bis Freitag\n- Ida hält die Hotels zurück, bis klar ist, wer fährt\n\nOffen ist, ob wir Muster mitnehmen, und wer den Transport bezahlt. Jonas klärt das mit der Spedition und meldet sich.',
    created: '2026-03-02T10:15:00.000Z',
    messageId: 'msg_summary',
  },
};

/** Samples for the panel of a round: a conversation, a work round, and the view of an invited person. */
export const roundPanels: { name: string; chat: Chat }[] = [
  { name: 'Gespräch, selbst angelegt', chat: aRoundChat(talk) },
  {
    name: 'Arbeitsrunde',
    chat: aRoundChat({
      ...talk,
      mode: 'work',
      goal: 'Moodboard für die Startseite steht',
      work: { budgetEur: null, deadline: '2026-03-02T12:00:00.000Z', startedAt: null, costEur: 0.66 },
      summary: null,
    }),
  },
  {
    name: 'Eingeladen',
    chat: {
      ...aRoundChat({
        ...talk,
        summary: null,
        people: [
          { userId: 'usr_jonas', name: 'Jonas Weber', role: 'owner' },
          { userId: 'usr_owner', name: 'Ada Berger', role: 'member' },
        ],
      }),
      userId: 'usr_jonas',
    },
  },
];

const reply = (fields: Partial<Message>) => aMessage({ ...inRound, threadId: 'msg_1', ...fields });
/**
 * Six replies from five authors, because Lukas writes twice; this tells a count of replies from a
 * count of authors. The second row copies the list before it adds a streaming reply, so the first
 * row keeps six.
 */
const replies = [
  reply({ author: 'human', userId: 'usr_jonas' }),
  reply({ agentId: lukas.id }),
  reply({ agentId: lukas.id }),
  reply({ agentId: researcher.id }),
  reply({ agentId: ida.id }),
  reply({ author: 'human', userId: 'usr_owner' }),
];

/** The row under a message that leads to its thread. */
export const threadRows: { name: string; replies: Message[]; active?: boolean; align?: 'start' | 'end' }[] = [
  { name: 'Antworten im Thread', replies },
  { name: 'Offen, jemand schreibt', replies: [...replies, reply({ status: 'streaming' })], active: true },
  { name: 'Noch keine, unter einer eigenen Nachricht', replies: [], align: 'end' },
];
