/**
 * The one way out of a round, for people who leave it, are taken out of it, or leave the team.
 *
 * While several people remain, agents there use only the apps of the whole team, and everything goes on. With a single
 * person, agents use that person's own apps. Nothing that others have asked for may go on then, and nothing that starts
 * by itself. A person who has left the team gets nothing more done anywhere.
 */

import type { Artifact } from '@norv/shared/records/artifact';
import type { Chat } from '@norv/shared/records/chat';
import { isUnfinished } from '@norv/shared/tasks';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { attempt } from '#db/attempt.ts';
import { sentences } from '#prompts/text.ts';
import { tellPeople, tellPerson } from '#services/announce.ts';
import { expireRequests } from '#services/apps/requests/decide.ts';
import { reminderKey } from '#services/heartbeat/index.ts';
import { readLinks } from '#services/live/share/records.ts';
import { userName } from '#services/people/profile.ts';
import { emitChat, storeNote } from '#services/rounds/announce.ts';
import { mustGroup, mustRound, updateRound } from '#services/rounds/setup.ts';
import type { TaskFlags } from '#services/tasks/types.ts';
import { wakeFlags } from '#services/wake-ups.ts';
import {
  activeRules,
  type Ending,
  endingWithChats,
  endWork,
  isOrder,
  joined,
  lossesByPerson,
  NOTHING,
  type Parting,
  withoutSecrets,
} from '../chats/losses.ts';
import type { Engine } from '../index.ts';
import { promiseText } from '../wake/commitments.ts';

/** The most pages of a round whose files are moved out of the area of a person who leaves the team. */
const PAGES_MAX = 10_000;

const LEFT_BEHIND = 'Wer das bestellt hat, ist nicht mehr in der Runde.';

interface Options {
  /** The person who has clicked. They have read what ends in the question before the click. */
  by?: string;
  /** The person leaves the whole team, and not only this round. */
  leavesTeam?: boolean;
}

/** Takes a person out of a round on request, who then no longer sees it or its events. */
export function removePerson(engine: Engine, chatId: string, person: string, by = person): Chat {
  mustRound(engine, chatId, 'Eine Direktnachricht kann man noch nicht verlassen.');
  const { store } = engine;
  if (person === store.chatOwner(chatId)) {
    throw new HttpError(400, 'Wer die Runde angelegt hat, kann sie nicht verlassen — nur löschen.');
  }
  if (!store.roundPeople(chatId).has(person)) throw new HttpError(404, 'Kein Mensch dieser Runde');
  leaveRound(engine, chatId, person, { by });
  return mustGroup(engine, chatId);
}

/**
 * Takes a person out of a round. If it was theirs, somebody else in it becomes its owner. A round without others and a
 * direct message keep their owner, and nothing ends there.
 */
export function leaveRound(
  engine: Engine,
  chatId: string,
  person: string,
  { by = person, leavesTeam = false }: Options = {},
): void {
  const { store, artifacts, groups, tasks } = engine;
  const stay = whoStays(engine, chatId, person);
  const [first] = stay;
  if (first === undefined || store.chatDeleted(chatId) || store.chat(chatId)?.purpose === 'dm') return;
  const owner = store.chatOwner(chatId);
  const heir = owner === person ? first : null;
  const isAlone = stay.length === 1;
  const name = nameOf(engine, person);
  const leaves = by === person ? 'hat die Runde verlassen' : 'ist nicht mehr in der Runde';
  const gone = `${name} ${leavesTeam ? 'ist nicht mehr im Team' : leaves}`;

  // End the work while the person is still there: a kill in between must not leave it to those who stay.
  const { ends, pauses } = partingFrom(engine, chatId, person, leavesTeam);
  const lost = { ...ends, answers: [] };
  // A work round has to pause before its tasks end, because the end of a task makes its lead go on.
  pause(engine, pauses);
  const wasAnswering = isAlone && groups.stop(chatId);
  endWork(engine, ends, `${gone}.`);
  engine.waiting.drop(ends.waiting);
  // As soon as the person who stays grants one of their own apps, the agent would go on with what others had asked for.
  if (isAlone) attempt('App-Anfragen schließen', () => expireRequests(engine, chatId, `${gone}.`));
  const own = ownWork(engine, chatId, person);
  const cards = store
    .openCards(person)
    .filter((message) => message.chatId === chatId && store.addressees(message).includes(person));
  if (heir) {
    // Files from before others joined the round lie in the person's own area, which is deleted next.
    for (const page of store.artifacts({ chatId }, PAGES_MAX)) {
      attempt('Seite einer Runde behalten', () => artifacts.moveToShared(page.id));
    }
  }

  const stopped = wasAnswering && 'Die laufende Antwort wurde angehalten.';
  const ended = sentences(stopped, endedText(engine, lost));
  const paused = sentences(
    pauses.routines.length + pauses.pageRules.length > 0 &&
      'Routinen und Trigger von Live-Seiten pausieren, bis du sie wieder einschaltest.',
    pauses.workRounds.length > 0 && 'Die Arbeitsrunde hält an, bis du sie neu startest.',
  );
  // Agents read this line too, and would otherwise go on sending things to a person who has left the team.
  const reminders = leavesTeam && remindersIn(own);
  const goesOn =
    reminders &&
    `Darum hat ${name} gebeten, und es geht weiter: ${reminders}. Schickt ${name} davon nichts mehr, und beendet, was sonst niemand braucht.`;
  const note = store.transaction(() => {
    if (heir) store.setRoundOwner(chatId, heir);
    store.setRoundPerson(chatId, person, false);
    for (const { id } of cards) store.deleteSetting(reminderKey(id));
    store.audit('human', 'group.person_removed', chatId, { user: person, ...(heir && { owner: heir }) });
    const more = sentences(
      heir && `Über diese Runde entscheidet jetzt ${nameOf(engine, heir)}.`,
      revokeLinks(engine, ends.links, person) > 0 && `Die Nur-lesen-Links von ${name} gelten nicht mehr.`,
      ended,
      // The stop also ends the answers that the remaining person was to get next.
      wasAnswering && 'Wenn dir etwas fehlt, frag noch einmal.',
      paused,
      goesOn,
    );
    const text = more ? `${gone}. ${more}` : gone;
    if (!(ended || paused || goesOn) || stay.every((other) => other === by)) {
      return storeNote(engine, chatId, { kind: 'people', text });
    }
    tellPeople(engine, chatId, text);
    return null;
  });
  tasks.roundPersonLeft(chatId);
  if (!leavesTeam) engine.emit({ type: 'chat.removed', chatId, replacement: null, userId: person });
  if (note) engine.emitMessage(note, heir !== null);
  emitChat(engine, chatId);
  // The person's cards are for somebody else now, whose inbox would not show them before its next start.
  for (const { id } of cards) {
    const message = store.message(id);
    if (message) engine.emit({ type: 'message.updated', message });
  }
  // The question before people leave a round lists what ends, but not what goes on without them.
  const news = sentences(
    by !== person && sentences(stopped, endedText(engine, withoutSecrets(engine, lost))),
    missedText(withoutSecrets(engine, own)),
  );
  if (leavesTeam || !news) return;
  const text = `Du bist nicht mehr in der Runde „${store.chat(chatId)?.title}“. ${news}`;
  attempt('Verlorenes melden', () => tellPerson(engine, person, text));
}

/**
 * Returns what the person has asked for in a round and would get only there: reminders, routines, and tasks whose
 * results they have not read.
 */
function ownWork({ store }: Engine, chatId: string, person: string): Ending {
  const isOwn = (one: { chatId: string; requestedBy?: string | null }) =>
    one.chatId === chatId && one.requestedBy === person;
  const unread = store
    .openCards(null, 'result')
    .filter((message) => message.chatId === chatId && !store.hasSeen(person, message))
    .flatMap(({ taskId }) => store.taskHead(taskId ?? '') ?? []);
  const ordered = [...store.unfinishedTaskHeads(), ...unread.filter((task) => !isUnfinished(task))].filter(
    (task) => task.chatId === chatId && store.taskRequester(task.id) === person,
  );
  return {
    ...NOTHING,
    promises: store.commitments({ status: 'open' }).filter((one) => isOwn(one) && one.taskId === null),
    routines: store.routines({ status: 'active' }).filter(isOwn),
    tasks: ordered,
  };
}

function remindersIn({ promises, routines }: Ending): string {
  return [...promises.map(promiseText), ...routines.map(({ title }) => `Routine „${title}“`)].join(', ');
}

function missedText(own: Ending): string {
  const { tasks } = own;
  const reminders = remindersIn(own);
  return sentences(
    reminders && `Diese Erinnerungen kommen nur noch dort: ${reminders}.`,
    tasks.length > 0 &&
      `Die Ergebnisse dieser Aufträge gibt es nur noch dort: ${tasks.map(({ title }) => `„${title}“`).join(', ')}.`,
  );
}

/** Takes people out of the rounds that older versions left with them after they had been removed. */
export function leaveOrphanedRounds(engine: Engine): void {
  const { store } = engine;
  for (const { id } of store.removedUsers()) {
    for (const chatId of store.ownRounds(id)) {
      attempt('Runde weitergeben', () => leaveRound(engine, chatId, id, { leavesTeam: true }));
    }
  }
}

/**
 * Ends what people who have left had ordered in rounds with a single person. Older versions let it go on. Call at
 * start-up, before tasks are resumed.
 */
export function endOrdersLeftBehind(engine: Engine): void {
  const { store } = engine;
  const open = [...store.unfinishedTaskHeads(), ...store.commitments({ status: 'open' })];
  const rounds = new Set(open.flatMap(({ chatId }) => (chatId && store.isRound(chatId) ? chatId : [])));
  for (const chatId of rounds) {
    if (store.sharedRound(chatId) || store.chatDeleted(chatId)) continue;
    const { ends } = partingFrom(engine, chatId, '');
    // Work from after a person's departure stays: it comes from a routine of theirs that was allowed to go on.
    const former = store.formerRoundPeople(chatId);
    const isLeftBehind = (person?: string | null, created = '') =>
      created <= (former.get(person ?? '') ?? '');
    const ending = {
      ...ends,
      waiting: [],
      answers: [],
      tasks: ends.tasks.filter(({ id }) => isLeftBehind(store.taskRequester(id), store.task(id)?.created)),
      promises: ends.promises.filter((one) => isLeftBehind(one.requestedBy, one.created)),
    };
    endWork(engine, ending, LEFT_BEHIND);
    const ended = endedText(engine, ending);
    if (ended) attempt('Verlorenes melden', () => tellPeople(engine, chatId, `${LEFT_BEHIND} ${ended}`));
  }
}

/** Returns what ends and what pauses in a round when this person leaves. */
export function partingFrom(engine: Engine, chatId: string, person: string, leavesTeam = false): Parting {
  const { store } = engine;
  const stay = whoStays(engine, chatId, person);
  const alone = stay.length === 1 ? stay[0] : null;
  const isOver = ({ requestedBy, bySeveral }: TaskFlags) =>
    alone ? bySeveral || requestedBy !== alone : leavesTeam && requestedBy === person;
  const all = endingWithChats(engine, [chatId]);
  // The creator of a round can write to the tasks that others have requested there.
  const hasWordsOfOthers = (taskId: string) =>
    store.messagesForTask(taskId).some(({ userId }) => userId && userId !== alone);
  const tasks = all.tasks.filter(
    ({ id }) => isOver(engine.tasks.flags(id)) || (alone && hasWordsOfOthers(id)),
  );
  const promises = all.promises.filter((promise) => {
    const { taskId } = promise;
    // A reminder belongs to all who remain in the round.
    const isForAll = taskId === null && !alone;
    return tasks.some(({ id }) => id === taskId) || (!isForAll && isOver(wakeFlags(store, promise.id)));
  });
  const routines = all.routines.filter(({ status }) => status === 'active');
  // People who have left may still know the webhook of a page, and may have ordered what its entries start.
  const pageRules = all.pages.flatMap(({ id }) => activeRules(engine, id, { withDataRules: true }));
  return {
    ends: {
      ...NOTHING,
      tasks,
      promises,
      links: all.pages.filter(({ id }) => hasLinkOf(engine, id, person)),
      // An agent would carry out these orders with the apps of the person who remains.
      waiting: alone ? all.waiting.filter(isOrder) : [],
      answers: alone ? all.answers : [],
    },
    pauses: alone ? { ...NOTHING, routines, workRounds: all.workRounds, pageRules } : NOTHING,
  };
}

/**
 * Returns what ends and what pauses when a person is removed from the team. The work of their private agents is part of
 * it, because these agents work only in the person's own chats.
 */
export function partingFromTeam(engine: Engine, person: string): Parting {
  const { store } = engine;
  const shared = [...store.ownRounds(person), ...store.roundsOf(person)].filter((id) =>
    store.sharedRound(id),
  );
  const rounds = shared.map((chatId) => partingFrom(engine, chatId, person, true));
  const own = endingWithChats(engine, chatsOnlyOf(engine, person));
  const passedOn = projectPagesOf(engine, person);
  const pages = own.pages.filter((page) => passedOn.every(({ id }) => id !== page.id));
  const pageRules = passedOn.flatMap(({ id }) => activeRules(engine, id, { withDataRules: true }));
  const folders = store
    .projects()
    .filter(({ deviceId }) => deviceId && store.deviceUser(deviceId) === person);
  return {
    ends: joined([...rounds.map(({ ends }) => ends), { ...own, pages }]),
    pauses: joined([...rounds.map(({ pauses }) => pauses), { ...NOTHING, pageRules, folders }]),
  };
}

/**
 * The live pages of projects in the person's own chats, also of archived projects. The owner gets them when the person
 * leaves the team.
 */
export function projectPagesOf(engine: Pick<Engine, 'store'>, person: string): Artifact[] {
  const chats = new Set(chatsOnlyOf(engine, person));
  return engine.store.liveArtifacts().filter(({ chatId, projectId }) => projectId && chats.has(chatId));
}

/** The chats of a person that nobody else is in, also those with a deleted agent whose live pages go on. */
export function chatsOnlyOf({ store }: Pick<Engine, 'store'>, person: string): string[] {
  const listed = store.chats(person).map(({ id }) => id);
  const ofPages = store.liveArtifacts().map(({ chatId }) => chatId);
  const own = [...new Set([...listed, ...ofPages])].filter((id) => store.chatOwner(id) === person);
  return own.filter((id) => !store.sharedRound(id));
}

function endedText(engine: Engine, ending: Ending): string {
  const cancelled = ending.tasks.map(({ title }) => `„${title}“`);
  // Only answers and approvals are for one person, and `ending` has none. All people of the round have lost the rest.
  const [lost = []] = lossesByPerson(engine, ending).values();
  return sentences(
    cancelled.length > 0 && `Abgebrochen: ${cancelled.join(', ')}.`,
    lost.length > 0 && `Das kommt nicht mehr: ${lost.join(', ')}.`,
  );
}

/** The people of a round without this one, beginning with who decides about it then. */
function whoStays({ store }: Pick<Engine, 'store'>, chatId: string, person: string): string[] {
  const owner = store.chatOwner(chatId) ?? OWNER_ID;
  const others = [...store.roundPeople(chatId)];
  const first = owner === person && others.includes(OWNER_ID) ? OWNER_ID : owner;
  return [...new Set([first, ...others])].filter((other) => other !== person && store.user(other) !== null);
}

function hasLinkOf({ store }: Pick<Engine, 'store'>, artifactId: string, person: string): boolean {
  return readLinks(store, artifactId).some(({ by }) => by === person);
}

/** Revokes the person's read-only links to these pages. Returns their number. */
function revokeLinks({ share }: Engine, pages: readonly Artifact[], person: string): number {
  return pages.reduce((count, { id }) => count + share.revokeLinksOf(id, person), 0);
}

function pause(engine: Engine, pauses: Ending): void {
  const { routines, live } = engine;
  for (const { id } of pauses.routines) {
    attempt('Routine pausieren', () => routines.change(id, { status: 'paused' }));
  }
  for (const { id } of pauses.workRounds) {
    attempt('Arbeitsrunde anhalten', () => updateRound(engine, id, { mode: 'talk' }));
  }
  for (const { artifactId, name } of pauses.pageRules) {
    attempt('Trigger pausieren', () => live.setTriggerPaused(artifactId, name, true));
  }
}

function nameOf({ store }: Engine, person: string): string {
  const name = userName(store, person) ?? store.removedUser(person)?.name;
  return name ?? (isOwner(person) ? 'der Besitzer' : 'Ein Mensch');
}
