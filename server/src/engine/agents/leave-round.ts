/**
 * The one way out of a round, for people who leave it, are taken out of it, or leave the team.
 *
 * While several people remain, agents there use only the apps of the whole team, and everything goes on. With a single
 * person, agents use that person's own apps. Nothing that others have asked for may go on then, and nothing that starts by
 * itself. A person who has left the team gets nothing more done anywhere.
 */

import type { Chat } from '@norv/shared/records/chat';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { attempt } from '#db/attempt.ts';
import { sentences } from '#prompts/text.ts';
import { tellPeople } from '#services/announce.ts';
import { ownEntry } from '#services/live/schema.ts';
import { rulesOf } from '#services/live/triggers/rules.ts';
import { userName } from '#services/people/profile.ts';
import { emitChat, storeNote } from '#services/rounds/announce.ts';
import { mustGroup, mustRound } from '#services/rounds/setup.ts';
import { type Ending, endingWith, endWork, NOTHING, promiseText } from '../chats/losses.ts';
import type { Engine } from '../index.ts';

/** The number of a round's pages whose files are kept. */
const PAGES_MAX = 10_000;

const LEFT_BEHIND = 'Wer das bestellt hat, ist nicht mehr in der Runde.';

interface Options {
  /** The person who has asked for it. The question before has told them what ends. */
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
  const gone = `${name} ${leavesTeam ? 'ist nicht mehr im Team' : 'hat die Runde verlassen'}`;

  // End the work while the person is still there: a kill in between must not leave it to those who stay.
  const ending = endingWithPerson(engine, chatId, person, leavesTeam);
  const wasAnswering = isAlone && groups.stop(chatId);
  endWork(engine, { ...ending, routines: [] }, `${gone}.`);
  if (heir) {
    // The files of the time before others joined lie in the person's area, which is deleted next.
    for (const page of store.artifacts({ chatId }, PAGES_MAX)) {
      attempt('Seite einer Runde behalten', () => artifacts.moveToShared(page.id));
    }
  }

  const ended = sentences(wasAnswering && 'Die laufende Antwort wurde angehalten.', endedText(ending));
  const paused =
    isAlone && pauseClockwork(engine, chatId) > 0
      ? 'Routinen und Zeitpläne pausieren, bis du sie wieder einschaltest.'
      : '';
  const note = store.transaction(() => {
    if (heir) store.setRoundOwner(chatId, heir);
    store.setRoundPerson(chatId, person, false);
    store.audit('human', 'group.person_removed', chatId, { user: person, ...(heir && { owner: heir }) });
    const more = sentences(
      heir && `Über diese Runde entscheidet jetzt ${nameOf(engine, heir)}.`,
      revokeLinks(engine, chatId, person) > 0 && `Die Nur-lesen-Links von ${name} gelten nicht mehr.`,
      ended,
      paused,
    );
    const text = more ? `${gone}. ${more}` : gone;
    if (!(ended || paused) || stay.every((other) => other === by)) {
      return storeNote(engine, chatId, { kind: 'people', text });
    }
    tellPeople(engine, chatId, text);
    return null;
  });
  tasks.roundPersonLeft(chatId);
  if (!leavesTeam) engine.emit({ type: 'chat.removed', chatId, replacement: null, userId: person });
  if (note) engine.emitMessage(note, heir !== null);
  emitChat(engine, chatId);
  const place = leavesTeam || by === person || !ended ? null : store.norvChat(null, person);
  if (!place) return;
  const text = `Du bist nicht mehr in der Runde „${store.chat(chatId)?.title}“. ${ended}`;
  attempt('Verlorenes melden', () => tellPeople(engine, place.id, text));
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
    const { tasks, promises } = endingWithPerson(engine, chatId, '');
    const ending = {
      ...NOTHING,
      tasks,
      // The last person who has written may have left long before the promise.
      promises: promises.filter(({ messageId, created }) => {
        const left = store.leftRound(chatId, store.requesterAt(chatId, messageId));
        return left !== null && created < left;
      }),
    };
    endWork(engine, ending, LEFT_BEHIND);
    const ended = endedText(ending);
    if (ended) attempt('Verlorenes melden', () => tellPeople(engine, chatId, `${LEFT_BEHIND} ${ended}`));
  }
}

/** What ends or pauses in a round when this person leaves. */
export function endingWithPerson(
  engine: Pick<Engine, 'store' | 'waiting'>,
  chatId: string,
  person: string,
  leavesTeam = false,
): Ending {
  const { store } = engine;
  const stay = whoStays(engine, chatId, person);
  const alone = stay.length === 1 ? stay[0] : null;
  const isOver = (requester: string) => (alone ? requester !== alone : leavesTeam && requester === person);
  const all = endingWith(engine, { chatIds: [chatId] });
  const tasks = all.tasks.filter(({ id }) =>
    isOver(store.taskRequester(id) ?? store.chatOwner(chatId) ?? OWNER_ID),
  );
  const promises = all.promises.filter(({ taskId, messageId }) => {
    // A reminder belongs to all who remain in the round.
    const isForAll = taskId === null && !alone;
    return (
      tasks.some(({ id }) => id === taskId) || (!isForAll && isOver(store.requesterAt(chatId, messageId)))
    );
  });
  const routines = alone ? all.routines.filter(({ status }) => status === 'active') : [];
  return { ...NOTHING, tasks, promises, routines };
}

function endedText({ tasks, promises }: Ending): string {
  const cancelled = tasks.map(({ title }) => `„${title}“`);
  const lost = promises.map(promiseText);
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

/** Revokes the person's read-only links to the pages of a chat. Returns their number. */
function revokeLinks({ store, share }: Engine, chatId: string, person: string): number {
  const pages = store.liveArtifacts().filter((page) => page.chatId === chatId);
  return pages.reduce((count, { id }) => count + share.revokeLinksOf(id, person), 0);
}

/** Pauses the round's routines and the rules of its pages that fire by themselves. Returns how many were active. */
function pauseClockwork({ store, routines, live }: Engine, chatId: string): number {
  const active = store.routines({ status: 'active' }).filter((routine) => routine.chatId === chatId);
  for (const { id } of active) routines.change(id, { status: 'paused' });
  let paused = active.length;
  for (const { id, chatId: place } of store.liveArtifacts()) {
    const page = place === chatId ? live.findLive(id) : null;
    if (!page) continue;
    const isPaused = new Map(live.triggerStates(page).map((state) => [state.name, state.paused]));
    for (const { name, spec } of rulesOf(live, page)) {
      const { when } = spec;
      const isByPeople = 'dataset' in when && !ownEntry(page.schema.datasets, when.dataset)?.source;
      if (isByPeople || isPaused.get(name)) continue;
      live.setTriggerPaused(id, name, true);
      paused++;
    }
  }
  return paused;
}

function nameOf({ store }: Engine, person: string): string {
  const name = userName(store, person) ?? store.removedUser(person)?.name;
  return name ?? (isOwner(person) ? 'der Besitzer' : 'Ein Mensch');
}
