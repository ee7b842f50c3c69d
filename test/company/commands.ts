/** The commands of the players, which `README.md` describes. */

import { readFileSync } from 'node:fs';
import { basename } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { TaskDetails } from '@norv/shared/api/tasks';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { AppState } from '@norv/shared/records/state';
import { openCall, type TestCall } from '../daemon/call.ts';
import { stopDaemons } from '../daemon/start.ts';
import { visit } from './browser.ts';
import { longTime, setClock, shortTime } from './clock.ts';
import { answerTurn, openTurns, showTurn } from './model.ts';
import { ask, changeLaptop, headersOf, invite, startLaptop, startNorvd, stopNorvd, url } from './norvd.ts';
import { type AppTool, deeds, events, google, mails, openApp, receiveMail, speech } from './world.ts';

/** Carries out a command for a person; the owner's name is empty. Returns a text, a list of texts or other data. */
type Command = (person: string, args: string[], input: string) => unknown;

/** The variables that lead Norvd to the company's own Google and speech service. */
const SURROUNDINGS = {
  COMPANY_GOOGLE: google.url,
  NORV_GOOGLE_API_BASE: google.url,
  NORV_GOOGLE_OAUTH_CLIENT_ID: 'company',
  NORV_GOOGLE_OAUTH_SECRET: 'company',
  NORV_OPENAI_URL: speech.url,
  OPENAI_API_KEY: 'company',
};
/**
 * Counts the written line with its time and name, but not the chat's title, which `news` puts in
 * front after the cut.
 */
const NEWS_SHOWN = 900;

const stateFor = (person: string) => ask<AppState>(person, 'GET', '/api/state');
const messagesOf = (person: string, { id }: Chat, last: number) =>
  ask<Message[]>(person, 'GET', `/api/chats/${id}/messages?last=${last}`);

async function agentNamed(person: string, name: string): Promise<Agent> {
  const { agents } = await stateFor(person);
  // Takes an id or a name; where several agents match, the first in the state wins.
  const found = agents.find((agent) => [agent.id, agent.name].includes(name));
  if (!found) throw new Error(`Kein Agent ${name}. Es gibt: ${agents.map((agent) => agent.name).join(', ')}`);
  return found;
}

/** Finds a chat by its id, by its agent's name outside of projects, or by its title. */
async function chatNamed(person: string, name: string): Promise<Chat> {
  const { chats, agents } = await stateFor(person);
  // Stays undefined if no agent has this name. The search below tests for that, since a chat
  // without an `agentId` would otherwise match undefined with undefined.
  const agentId = agents.find((agent) => agent.name === name)?.id;
  // The order settles ties. If an agent and a group chat are both called "Mia", the agent's own
  // chat is found, and the group can then be reached by its id.
  const found =
    chats.find(({ id }) => id === name) ??
    chats.find((chat) => agentId && chat.type !== 'group' && chat.agentId === agentId && !chat.projectId) ??
    chats.find(({ title }) => title === name);
  if (!found) throw new Error(`Kein Chat ${name}. Es gibt: ${chats.map(({ title }) => title).join(', ')}`);
  return found;
}

/** Returns a function that writes a message in one line. */
async function writerFor(person: string): Promise<(message: Message) => string> {
  // The names are fetched once, here, so that the returned function can write many messages
  // without asking again.
  const { agents } = await stateFor(person);
  const people = await ask<{ id: string; name: string }[]>(person, 'GET', '/api/people');
  const names = new Map([...agents, ...people].map(({ id, name }) => [id, name]));
  return ({ id, created, author, agentId, userId, status, text, attachments = [], card }) => {
    const name = author === 'system' ? 'System' : names.get((author === 'agent' ? agentId : userId) ?? '');
    const files = attachments.map((file) => ` [Anhang ${file.name}]`).join('');
    const shownCard = card ? ` [Karte ${JSON.stringify(card)}]` : '';
    const state = status === 'done' ? '' : ` (${status})`;
    return `${shortTime(created)} ${name}${state}: ${text}${files}${shownCard} {${id}}`;
  };
}

/** All open cards that a person can see, in chats and in tasks. */
async function openCards(person: string): Promise<string[]> {
  const { chats, tasks } = await stateFor(person);
  const write = await writerFor(person);
  // Looks at the last 100 messages of each chat, so a card further back is not found. Messages of
  // tasks come with the details of the task.
  const messages = await Promise.all([
    ...chats.map((chat) => messagesOf(person, chat, 100)),
    ...tasks.map(async ({ id }) => (await ask<TaskDetails>(person, 'GET', `/api/tasks/${id}`)).messages),
  ]);
  // Not each kind of card has a status, hence the test with `in` before the comparison.
  const open = messages.flat().filter(({ card }) => card && 'status' in card && card.status === 'open');
  // A message may turn up both in a chat and in a task. The map by id lists it once, at the place
  // where it was first met.
  return [...new Map(open.map((message) => [message.id, write(message)])).values()];
}

/**
 * The creation time of the newest message that `news` has passed, over all the owner's chats.
 * Times are compared as text, which needs them all in one format that sorts by time.
 */
let seenUntil = '';
/** Returns the messages of agents and of Norvd in the owner's chats since the last call. */
async function news(): Promise<string[]> {
  const { chats } = await stateFor('');
  const write = await writerFor('');
  // Keeps the mark of the last call for the whole round, because `seenUntil` rises on the way.
  // With 10:00 as the mark, a message of 10:05 in the first chat would otherwise hide one of 10:03
  // in the second.
  const since = seenUntil;
  const fresh: string[] = [];
  for (const chat of chats) {
    for (const message of await messagesOf('', chat, 20)) {
      if (message.created <= since || message.status === 'streaming') continue;
      // Messages written by people move the mark too, though they are not listed.
      if (message.created > seenUntil) seenUntil = message.created;
      if (message.author !== 'human') fresh.push(`„${chat.title}“ ${write(message).slice(0, NEWS_SHOWN)}`);
    }
  }
  return fresh;
}

/**
 * Uploads the files first, since the message names them by the ids that the uploads return. If one
 * upload fails, this throws and no message is sent.
 */
async function sendMessage(person: string, [chat = '', ...files]: string[], text: string): Promise<string> {
  const { id } = await chatNamed(person, chat);
  const attachments: string[] = [];
  for (const file of files) {
    // The file goes as raw bytes, with its name in a header. Headers can't carry every character,
    // so the name is percent-encoded: "Maß 1.pdf" becomes "Ma%C3%9F%201.pdf". A relative path is
    // read from the working directory of the company's process.
    const response = await fetch(`${url}/api/chats/${id}/attachments`, {
      method: 'POST',
      headers: {
        ...headersOf(person),
        'x-filename': encodeURIComponent(basename(file)),
        'content-type': 'application/octet-stream',
      },
      body: readFileSync(file),
    });
    if (!response.ok) throw new Error(await response.text());
    attachments.push(((await response.json()) as { id: string }).id);
  }
  const sent = await ask<Message>(person, 'POST', `/api/chats/${id}/messages`, { text, attachments });
  return `Gesendet: ${sent.id}`;
}

/** Connects an app, signs in as a person would if it needs that, and checks it. */
async function connect(person: string, app: object, signsIn: boolean): Promise<string> {
  const { id } = await ask<{ id: string }>(person, 'POST', '/api/apps/connections', app);
  const path = `/api/apps/connections/${id}`;
  if (signsIn) {
    // Nobody opens the sign-in page. Its address already holds `redirect_uri` and `state`, so the
    // steps below call the redirect address directly, as a browser would after consent. The
    // `state` has to go back unchanged, because it ties the answer to this start.
    const start = await ask<{ url: string }>(person, 'POST', `${path}/oauth/start`, { base: url });
    const asked = new URL(start.url).searchParams;
    const back = new URL(asked.get('redirect_uri') ?? '');
    const values = { code: 'code', state: asked.get('state') ?? '', iss: 'https://accounts.google.com' };
    back.search = String(new URLSearchParams(values));
    await fetch(back, { headers: headersOf(person) });
  }
  const { connection } = await ask<{ connection: { name: string; health: string } }>(
    person,
    'POST',
    `${path}/check`,
  );
  return `${connection.name}: ${id} (${connection.health})`;
}

/**
 * Open calls by person and agent, such as "Mia/Ben". An entry stays after the first command so
 * that later ones reach the same call, until "end" removes it.
 */
const calls = new Map<string, TestCall>();

/** The sentences of a call, and what is shown to the person beside them. */
const heard = ({ received }: TestCall) =>
  received.flatMap((message) => {
    // An empty list makes `flatMap` drop the message, so unfinished texts don't appear.
    if (message.type === 'text') return message.final ? `${message.role}: ${message.text}` : [];
    return ['hint', 'error'].includes(message.type) ? JSON.stringify(message) : [];
  });

async function talk(person: string, [agent = '', what = 'start']: string[], input: string): Promise<unknown> {
  const key = `${person}/${agent}`;
  const call = calls.get(key);
  // Without an open call, any word opens one, even "say", and the input is then not spoken.
  if (!call || what === 'start') {
    const { id } = await agentNamed(person, agent);
    calls.set(key, openCall(url, id, speech, { headers: headersOf(person) }));
    return 'Es klingelt.';
  }
  if (what === 'say') call.say(input);
  // Any word but "end" returns what `heard` makes of the whole call so far, not just what is new.
  if (what !== 'end') return heard(call);
  call.closeTab();
  calls.delete(key);
  return 'Aufgelegt.';
}

/**
 * `company.ts` picks the command by the first argument and passes on the rest. It prints a string
 * as it is, a list of strings as lines and other data as JSON; an error thrown here reaches the
 * player as a "Fehler" text.
 */
export const COMMANDS: Record<string, Command> = {
  // Splits at the first "=" only: "A=b=c" gives "A", "b=c" and an empty rest, which `fromEntries`
  // ignores.
  start: (_, args) => startNorvd(SURROUNDINGS, Object.fromEntries(args.map((arg) => arg.split(/=(.*)/s)))),
  stop: (_, [signal = 'SIGTERM']) => stopNorvd(signal as NodeJS.Signals),
  clock(_, [to]) {
    if (to) setClock(to);
    return longTime();
  },
  async hire(person, [name, role = 'Büro']) {
    const hired = await ask<{ agent: Agent; chat: Chat }>(person, 'POST', '/api/agents', { name, role });
    return `${name} (${hired.agent.id}), Chat ${hired.chat.id}`;
  },
  invite: (_, [name = '']) => invite(name),
  say: sendMessage,
  async read(person, [chat = '', last = '15']) {
    const write = await writerFor(person);
    return (await messagesOf(person, await chatNamed(person, chat), Number(last))).map(write);
  },
  async chats(person) {
    const { chats } = await stateFor(person);
    return chats.map(
      ({ id, type, title, running }) => `${id} ${type} „${title}“${running ? ' arbeitet' : ''}`,
    );
  },
  cards: openCards,
  // The input, if there is one, must be JSON and becomes the body of the approval; `refuse` takes
  // its input as plain text.
  allow: (person, [card], input) =>
    ask(person, 'POST', `/api/messages/${card}/approve`, input ? JSON.parse(input) : {}).then(
      () => 'Erlaubt.',
    ),
  refuse: (person, [card], rationale) =>
    ask(person, 'POST', `/api/messages/${card}/reject`, { rationale }).then(() => 'Abgelehnt.'),
  api: (person, [method = 'GET', path = ''], input) =>
    ask(person, method, path, input ? JSON.parse(input) : undefined),
  web: (person, [path = '/'], script) => visit(person, path, script),

  // Returns as soon as there is an open turn or news, and otherwise after the limit with just the
  // time. An open turn is listed again on each call until it is answered or ends, while news
  // appears once. The limit follows the real clock, so `setClock` doesn't shorten it.
  async wait(_, [seconds = '25']) {
    const limit = Date.now() + Number(seconds) * 1000;
    for (;;) {
      const lines = [...openTurns(), ...(await news())];
      if (lines.length > 0 || Date.now() > limit) return [longTime(), ...lines];
      await wait(300);
    }
  },
  turn: (_, [turn = '', part]) => showTurn(turn, part),
  answer: (_, [turn = ''], input) => answerTurn(turn, input),

  // "mail" takes a mail as JSON, "connect" connects both Google apps for the person, and any other
  // word, or none, shows all mails and events.
  google(person, [what], input) {
    if (what === 'mail') return receiveMail(JSON.parse(input));
    if (what !== 'connect') return { mails, events };
    return Promise.all(['gmail', 'google-calendar'].map((appId) => connect(person, { appId }, true)));
  },
  // Without input, lists the deeds of one app, or of all if no name is given. With input, a JSON
  // list of tools, it connects the app if `openApp` returns an address.
  async app(person, [name = ''], input) {
    if (!input) return deeds.filter(({ app }) => !name || app === name);
    const address = await openApp(name, JSON.parse(input) as AppTool[]);
    return address ? connect(person, { name, url: address }, false) : 'Geändert.';
  },
  // `connection` is the id that `connect` prints after the app's name.
  async give(person, [agent = '', connection, scope = 'all']) {
    const { id } = await agentNamed(person, agent);
    await ask(person, 'PUT', `/api/agents/${id}/apps/${connection}`, { scope });
    return `${agent} darf damit arbeiten.`;
  },
  laptop: (person, [name = '', what = 'on']) =>
    what === 'on' ? startLaptop(person, name) : changeLaptop(name, what),
  call: talk,

  // The exit waits a moment, because `company.ts` sends the returned text after this function is
  // done; ending the process at once would cut off that answer.
  async end() {
    await stopDaemons();
    setTimeout(() => process.exit(), 100);
    return 'Die Firma ist zu.';
  },
};
