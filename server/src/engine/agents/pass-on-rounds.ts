/** Gives the rounds of a removed person a new owner, so that the others in them can go on. */

import { isUnfinished } from '@norv/shared/tasks';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import { attempt } from '#db/attempt.ts';
import { ownEntry } from '#services/live/schema.ts';
import { rulesOf } from '#services/live/triggers/rules.ts';
import { userName } from '#services/people/profile.ts';
import { emitChat, storeNote } from '#services/rounds/announce.ts';
import type { Engine } from '../index.ts';
import { endCommitment } from '../wake/commitments.ts';

interface Leaving {
  id: string;
  name: string | null;
}

/** The number of a round's pages whose files are kept. */
const PAGES_MAX = 10_000;

/**
 * Gives each round of a person that others are in to one of these, and takes the person out. Rounds without others and
 * direct messages keep their owner. Call while the person's work still exists, and before their chats are ended.
 */
export function passOnRounds(engine: Engine, leaving: Leaving): void {
  const { store } = engine;
  for (const chatId of store.ownRounds(leaving.id)) {
    attempt('Runde weitergeben', () => passOn(engine, chatId, leaving));
  }
}

/** Gives the rounds a new owner that older versions left with a person who had been removed. */
export function passOnOrphanedRounds(engine: Engine): void {
  for (const { id, name } of engine.store.removedUsers()) {
    passOnRounds(engine, { id, name });
  }
}

function passOn(engine: Engine, chatId: string, leaving: Leaving): void {
  const { store, tasks } = engine;
  const { id, name } = leaving;
  const gone = `${name ?? 'Ein Mensch'} ist nicht mehr im Team.`;
  const people = [...store.roundPeople(chatId)].filter((person) => store.user(person));
  const heir = people.includes(OWNER_ID) ? OWNER_ID : people[0];
  if (heir === undefined) return;
  const isAlone = people.length === 1;
  if (isAlone) endAnswers(engine, chatId, id, gone);
  endOwnWork(engine, chatId, id, gone);
  // The files of the time before others joined lie in the person's area, which is deleted next.
  for (const page of store.artifacts({ chatId }, PAGES_MAX)) {
    attempt('Seite einer Runde behalten', () => engine.artifacts.moveToShared(page.id));
  }

  const message = store.transaction(() => {
    store.setRoundOwner(chatId, heir);
    store.setRoundPerson(chatId, id, false);
    store.audit('human', 'group.owner_changed', chatId, { from: id, to: heir });
    const lines = [
      `${gone} Über diese Runde entscheidet jetzt ${nameOf(engine, heir)}.`,
      revokeLinks(engine, chatId, id) > 0 &&
        `${name === null ? 'Seine Nur-lesen-Links' : `Die Nur-lesen-Links von ${name}`} gelten nicht mehr.`,
      // Agents work with the apps of a person who is alone with them, and nobody has agreed to that yet.
      isAlone &&
        pauseClockwork(engine, chatId) > 0 &&
        'Routinen und Zeitpläne pausieren, bis du sie wieder einschaltest.',
    ];
    return storeNote(engine, chatId, { kind: 'people', text: lines.filter(Boolean).join(' ') });
  });
  tasks.roundPersonLeft(chatId);
  emitChat(engine, chatId);
  engine.emitMessage(message, true);
}

/**
 * Ends what agents still do for the person's words, when somebody is left alone with them: it would go on with that person's
 * own apps. A work round stops as well, because its lead continues without anybody's words.
 */
function endAnswers(engine: Engine, chatId: string, person: string, reason: string): void {
  const { store, groups } = engine;
  if (groups.workMode(chatId) || store.requesterAt(chatId, null) === person) groups.stop(chatId);
  for (const { id, chatId: place, messageId } of store.commitments({ status: 'open' })) {
    if (place !== chatId || store.requesterAt(chatId, messageId) !== person) continue;
    attempt('Zusage absagen', () => endCommitment(engine, id, reason));
  }
}

/** Ends what the person has requested in the round. The work of others goes on. */
function endOwnWork(engine: Engine, chatId: string, person: string, reason: string): void {
  const { store, missions, tasks } = engine;
  // End the missions and the promises first: they would react to the end of a task with new work.
  attempt('Vorhaben beenden', () => missions.stopInChat(chatId, reason, person));
  const own = store
    .tasksForChat(chatId)
    .filter((task) => isUnfinished(task) && (task.requestedBy ?? person) === person);
  for (const { id: taskId } of own) {
    for (const { id } of store.commitments({ taskId, status: 'open' })) {
      attempt('Zusage absagen', () => endCommitment(engine, id, reason));
    }
    attempt('Auftrag abbrechen', () => tasks.cancel(taskId, reason));
  }
}

/** Revokes the person's read-only links to the pages of a chat. Returns their number. */
export function revokeLinks({ store, share }: Engine, chatId: string, person: string): number {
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
  return userName(store, person) ?? (isOwner(person) ? 'der Besitzer' : 'ein anderer Mensch');
}
