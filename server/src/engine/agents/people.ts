/** Invites and renames people, and removes them together with their data. */

import type { OwnerProfile } from '@norv/shared/records/state';
import { isCeo, isOwner, OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { attempt } from '#db/attempt.ts';
import { tellPerson } from '#services/announce.ts';
import { computerKey } from '#services/computers/keys.ts';
import { hasLeftFiles } from '#services/node/hub/run-files.ts';
import { updateUserProfile } from '#services/people/profile.ts';
import { emitChat } from '#services/rounds/announce.ts';
import { removeOrphanedPictures } from '#services/tasks/screen.ts';
import { afterAll } from '../chats/delete-chat.ts';
import { endingWithChats, endWork } from '../chats/losses.ts';
import { afterStoppedTurns } from '../chats/queue.ts';
import type { Engine } from '../index.ts';
import { closeWarm } from '../warm/warm-close.ts';
import { archiveAgent, finishArchiving } from './archive-agent.ts';
import { chatsOnlyOf, leaveOrphanedRounds, leaveRound } from './leave-round.ts';
import { passOnPages } from './pass-on-pages.ts';

/** The key-value entries of people whose removal has begun, and of removed ones whose folders still exist. */
const KEY = 'person-removal:';

/** Creates the person, and a chat between them and every shared agent. Returns the person's id. */
export function inviteUser(engine: Engine, name: string | null): string {
  const { store } = engine;
  const userId = store.transaction(() => {
    const person = store.addUser(name);
    for (const { id, visibility } of store.agents()) {
      if (visibility === 'private') continue;
      if (isCeo(id)) store.newNorvChat(id, person);
      else store.newChat(id, null, person);
    }
    store.audit('human', 'user.invited', person, { name });
    return person;
  });
  engine.emit({ type: 'users.updated' });
  return userId;
}

/** Stores a person's profile, and shows their name at once to everybody who has a chat with them. */
export function updateUser(engine: Engine, userId: string, values: { name?: unknown }): OwnerProfile {
  const owner = updateUserProfile(engine.store, userId, values);
  engine.emit({ type: 'owner.updated', owner, userId });
  engine.emit({ type: 'users.updated' });
  for (const chatId of engine.store.sharedChatIds(userId)) emitChat(engine, chatId);
  return owner;
}

/**
 * Removes a person. On return they have no access any more and no new work can start for them. Their computers and
 * folders are removed in the background.
 */
export function removeUser(engine: Engine, userId: string): void {
  if (isOwner(userId)) throw new HttpError(400, 'Der Besitzer lässt sich nicht entfernen.');
  const { store, devices, live, webLogins, apps, attachments } = engine;
  if (!store.user(userId)) throw new HttpError(404, 'Mensch nicht gefunden');

  // From here on, the next start finishes what the end of the daemon interrupts.
  store.writeSetting(`${KEY}${userId}`);
  attempt('Kopplungen verwerfen', () => devices.forgetCodes(userId));
  attempt('Dateien auf Knoten', () => tellOwnerOfLostFiles(engine, userId));
  attempt('Geräte abmelden', () => devices.revokeAllOf(userId));
  const dms = store.sharedChatIds(userId).filter((chatId) => store.chat(chatId)?.purpose === 'dm');
  for (const chatId of [...store.ownRounds(userId), ...store.roundsOf(userId)]) {
    attempt('Runde verlassen', () => leaveRound(engine, chatId, userId, { by: OWNER_ID, leavesTeam: true }));
  }
  passOnPages(engine, userId);
  const closing = endChats(engine, userId);
  let allArchived = true;
  // `archiveAgent` marks each agent as archived before its first `await`.
  const archived = store.privateAgentsOf(userId).map(({ id, name }) =>
    archiveAgent(engine, id).catch((error) => {
      allArchived = false;
      console.error(`[norvd] Privaten Agenten ${name} archivieren`, error);
    }),
  );
  for (const { id, chatId } of store.liveArtifacts()) {
    if (store.chatOwner(chatId) === userId)
      attempt('Live-Artefakt abschalten', () => live.setLive(id, false));
  }
  // The person is still in direct messages, and in rounds that `leaveRound` has failed to take them out of.
  for (const chatId of store.roundsOf(userId)) store.setRoundPerson(chatId, userId, false);

  const removals = removeComputers(engine, userId);
  afterAll(
    [...closing, ...archived, ...removals, attachments.keepRoundFilesOf(userId)],
    () => {
      // If archiving an agent failed, its work exists only in these folders. If a later step failed, the person stays.
      if (allArchived && !store.user(userId)) removeFolders(engine, userId);
    },
    'Ordner des Menschen löschen',
  );
  store.forgetPersonalAccess(userId);
  // Delete the web logins before the connections, because that also deletes the person's secrets.
  attempt('Web-Logins löschen', () => webLogins.removeOwner(userId));
  apps.removeUserConnections(userId).catch((error) => {
    console.error('[norvd] Verbindungen abmelden', error);
  });
  store.removeUser(userId);
  afterAll([...closing, ...archived, ...removals], () => removePictures(engine), 'Bildschirmfotos löschen');
  store.audit('human', 'user.removed', userId, {});
  engine.emit({ type: 'users.updated' });
  for (const chatId of dms) emitChat(engine, chatId);
}

/**
 * Tells the owner which machines of a person who leaves may have the newest files of projects. The chats in which
 * agents wrote these files are told, too, but nobody reads them any more.
 */
function tellOwnerOfLostFiles(engine: Engine, userId: string): void {
  const { store, devices, projects } = engine;
  for (const { id } of devices.list(userId)) {
    if (!hasLeftFiles(store, id)) continue;
    const text = `${projects.deviceName(id)} gehört nicht mehr dazu. Was Agenten dort zuletzt in Projekten geschrieben haben, fehlt hier vielleicht. Es liegt dann noch auf diesem Rechner, in Norvds Ordner „mirror“. Wird er neu gekoppelt, kommt es zurück, sobald dort wieder ein Agent arbeitet.`;
    tellPerson(engine, OWNER_ID, text);
  }
}

/** Finishes the removals of agents and people that the end of the daemon interrupted. */
export async function finishRemovals(engine: Engine): Promise<void> {
  leaveOrphanedRounds(engine);
  // A person's folders can go only after the person's private agents.
  await finishArchiving(engine);
  await finishRemovingPeople(engine);
  removePictures(engine);
}

async function finishRemovingPeople(engine: Engine): Promise<void> {
  const { store, computer, devices } = engine;
  for (const key of store.heartbeatKeys(KEY)) {
    const userId = key.slice(KEY.length);
    if (store.user(userId) && devices.countsPerUser().has(userId)) {
      // A removal begins with the person's devices, so this one has failed, and the person was let in again.
      store.deleteSetting(key);
    } else if (store.user(userId)) {
      // The daemon ended in between. The person has already lost devices, rounds and agents.
      attempt('Entfernen abschließen', () => removeUser(engine, userId));
    } else if (store.privateAgentsOf(userId).length === 0) {
      await engine.attachments.keepRoundFilesOf(userId);
      await Promise.allSettled(store.agents().map(({ id }) => computer?.remove(computerKey(id, userId))));
      removeFolders(engine, userId);
    }
  }
}

/** Deletes the pictures of removed people's browsers. What fails is repeated at the next start. */
function removePictures(engine: Engine): void {
  removeOrphanedPictures(engine).catch((error) => console.warn('[norvd] Bildschirmfotos löschen', error));
}

function removeFolders({ store, config }: Engine, userId: string): void {
  config.removeUserFolders(userId);
  store.deleteSetting(`${KEY}${userId}`);
}

/** Ends the work in the person's chats. Returns the warm processes that are still closing. */
function endChats(engine: Engine, userId: string): Promise<void>[] {
  const { store, groups, tasks } = engine;
  const own = store.chats(userId).filter((chat) => chat.userId === userId);
  // If `leaveRound` has failed for a round with other people, its work is only stopped. The next start tries again.
  const ending = endingWithChats(engine, chatsOnlyOf(engine, userId));
  endWork(engine, ending, 'Mensch wurde aus dem Team entfernt.');
  return own.map(({ id, type }) => {
    attempt('Aufträge anhalten', () => tasks.stopChat(id));
    if (type === 'group') attempt('Runde anhalten', () => groups.stop(id));
    else engine.stop(id);
    return closeWarm(engine, id);
  });
}

function removeComputers(engine: Engine, userId: string): (Promise<void> | undefined)[] {
  const { store, computer, active } = engine;
  const stoppedChats = [...active.keys()].filter((chatId) => store.chatOwner(chatId) === userId);
  return store.agents().map(({ id }) =>
    afterStoppedTurns(engine, stoppedChats, () =>
      computer?.remove(computerKey(id, userId)).catch((error) => {
        console.warn('[norvd] Container entfernen', error);
      }),
    ),
  );
}
