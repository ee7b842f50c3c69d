/**
 * Archives an agent: stops its work at once and moves its folders to the archive. Chats, tasks and costs are kept, and so
 * are the files that it has delivered to other people.
 */

import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import { isCeo, isOwner, OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { attempt } from '#db/attempt.ts';
import { changeCard } from '#services/announce.ts';
import { computerKey, roundComputerKey } from '#services/computers/keys.ts';
import {
  type Ending,
  endingWithAgent,
  endWork,
  lossesByPerson,
  NOTHING,
  tasksByPerson,
  tellOfLosses,
  unreadByPerson,
  withoutSecrets,
} from '../chats/losses.ts';
import { afterStoppedTurns } from '../chats/queue.ts';
import type { Engine } from '../index.ts';
import { closeWarmForAgent } from '../warm/warm-close.ts';

/** The key-value entries of agents whose work is not archived yet. */
const KEY = 'agent-archiving:';

interface Archiving {
  slug: string;
  archive: string;
}

/**
 * Archives an agent. `archive` in the result is the new location of its folder.
 *
 * Everything up to marking the agent as archived runs synchronously, so no new work can start for it. Its work folder
 * is archived after its computers have been removed, because they write to that folder until then. People other than
 * `by`, who has asked for it, read in their conversation with the CEO what they lose.
 */
export async function archiveAgent(
  engine: Engine,
  agentId: string,
  by = OWNER_ID,
): Promise<{ ok: true; archive: string }> {
  const { store } = engine;
  const agent = store.archived(agentId) ? null : store.agent(agentId);
  if (!agent) throw new HttpError(404, 'Agent nicht gefunden');
  if (isCeo(agentId)) {
    const message = `${agent.name} ist der CEO und lässt sich nicht löschen — umbenennen und einstellen geht.`;
    throw new HttpError(409, message);
  }
  const chatId = store.chatForAgent(agentId, OWNER_ID)?.id ?? null;

  const ending = endingWithAgent(engine, agentId);
  const named = withoutSecrets(engine, ending);
  const lost = lossesByPerson(engine, named);
  const unread = unreadByPerson(engine, store.chatIdsForAgent(agentId));
  // The agent's promises end before its turns are stopped. Otherwise people would read that they have stopped the
  // reminder that the agent is just writing.
  endWork(engine, { ...NOTHING, promises: ending.promises }, goneText(agent));
  engine.waiting.release(agentId);
  const stoppedChats = stopTurns(engine, agentId);
  const tasks = tasksByPerson(engine, named);
  const ended = endAgent(engine, agent, ending);
  const archive = moveAway(engine, agent);
  store.audit('human', 'agent.archived', agentId, { name: agent.name, archive });
  engine.emit({ type: 'agent.removed', agentId, chatId });
  if (agent.visibility !== 'private') {
    const more = (person: string) => filesStay(engine, agent, person);
    attempt('Verlorenes melden', () =>
      tellOfLosses(engine, goneText(agent), by, { lost, tasks, unread, more }),
    );
  }
  attempt('Aus Projekten nehmen', () => engine.projects.sync({ commitAs: null }));
  for (const taskId of ended) attempt('Auftragsende melden', () => engine.taskEnded(taskId));
  attempt('Web-Logins entziehen', () => engine.webLogins.forgetAgent(agentId));
  attempt('Öffentliche Links löschen', () => {
    engine.publicLinks.forgetTasks((taskId) => store.task(taskId)?.agentId === agentId);
  });

  await Promise.all([
    closeWarmForAgent(engine, agentId),
    afterStoppedTurns(engine, stoppedChats, () => removeComputers(engine, agentId)),
  ]);
  await archiveWork(engine, agent, archive);
  return { ok: true, archive };
}

function goneText({ name }: Agent): string {
  return `${name} wurde gelöscht.`;
}

function filesStay({ config }: Engine, { id, name }: Agent, person: string): string {
  const folder = config.keyWorkDir(computerKey(id, person));
  return !isOwner(person) && existsSync(folder) && holdsFile(folder)
    ? `Deine Dateien von ${name} liegen weiter unter „Dateien“.`
    : '';
}

/** Looks for a first file. An agent that has only talked to somebody has empty folders. */
function holdsFile(folder: string): boolean {
  return readdirSync(folder, { withFileTypes: true }).some(
    (entry) => !entry.isDirectory() || holdsFile(join(folder, entry.name)),
  );
}

/** Archives the work of agents that were being deleted when the daemon ended. */
export async function finishArchiving(engine: Engine): Promise<void> {
  const { store } = engine;
  for (const key of store.heartbeatKeys(KEY)) {
    const agent = store.agent(key.slice(KEY.length));
    // Somebody may have restored the agent since then.
    if (!agent || !store.archived(agent.id)) {
      store.deleteSetting(key);
      continue;
    }
    const { slug, archive }: Archiving = JSON.parse(store.readSetting(key)?.value ?? '');
    await removeComputers(engine, agent.id);
    await archiveWork(engine, { ...agent, slug }, archive);
  }
}

async function archiveWork(
  { store, config, attachments }: Engine,
  agent: Agent,
  archive: string,
): Promise<void> {
  await attachments.keepRoundFiles(agent.id);
  config.archiveWork(agent, archive);
  store.deleteSetting(`${KEY}${agent.id}`);
}

/**
 * Marks the agent as archived and then moves its folder. If the daemon is killed between the two, its next start finds
 * the folder in its old place and restores the whole agent. In the opposite order, the next start would create an
 * empty folder for the agent.
 */
function moveAway({ store, config }: Engine, agent: Agent): string {
  const key = `${KEY}${agent.id}`;
  const archive = config.archivePlace(agent);
  const archiving: Archiving = { slug: agent.slug, archive };
  store.transaction(() => {
    store.archiveAgent(agent.id);
    store.writeSetting(key, JSON.stringify(archiving));
  });
  try {
    return config.archiveFolder(agent, archive);
  } catch (error) {
    store.reactivateAgent(agent.id, agent.slug);
    store.deleteSetting(key);
    throw error;
  }
}

/** Stops the agent's turns, also one in a round. Returns the chats in which it may have been speaking. */
function stopTurns(engine: Engine, agentId: string): Set<string> {
  const { store, active, starting } = engine;
  const speaking = [...active, ...starting].flatMap(([chatId, turn]) =>
    turn.agentId === agentId ? [chatId] : [],
  );
  const chatIds = new Set([...store.chatIdsForAgent(agentId), ...speaking]);
  for (const chatId of chatIds) engine.stop(chatId);
  return chatIds;
}

/** Ends the agent's tasks, commitments and routines. Returns the tasks that no run is left to report as ended. */
function endAgent(engine: Engine, agent: Agent, ending: Ending): string[] {
  const { store, groups, tasks, live, artifacts } = engine;
  const { id } = agent;
  const reason = goneText(agent);
  attempt('Runden verlassen', () => groups.agentArchived(id));

  const unfinished = ending.tasks.map((task) => task.id);
  const ended = unfinished.filter((taskId) => !tasks.running(taskId));
  attempt('Aufträge anhalten', () => tasks.stopAgent(id));
  endWork(engine, { ...ending, tasks: [] }, reason);
  for (const message of store.openCards(null)) {
    if (message.agentId === id) attempt('Karte schließen', () => closeCard(engine, message, reason));
  }
  for (const taskId of unfinished) {
    attempt('Auftrag abbrechen', () => {
      tasks.setStatus(taskId, 'cancelled', { hint: reason, step: null });
    });
  }
  attempt('Artefakte übergeben', () => {
    live.agentArchived(id, (artifactId) => artifacts.moveToShared(artifactId));
  });
  return ended;
}

/**
 * Closes a card with which the agent waits for a person or proposes a routine for itself. Other cards, such as results
 * and proposals of a project, are still useful without the agent.
 */
function closeCard(engine: Engine, message: Message, hint: string): void {
  const { card } = message;
  if (card?.type === 'routine') changeCard(engine, message.id, { ...card, status: 'outdated', hint });
  else engine.tasks.expired(message);
}

/** Removes the agent's computers of all people, including former members, and of all its rounds. */
async function removeComputers({ store, computer }: Engine, agentId: string): Promise<void> {
  if (!computer) return;
  const keys = [
    ...store.everyUserId().map((userId) => computerKey(agentId, userId)),
    ...store.agentRoundIds(agentId).map((chatId) => roundComputerKey(agentId, chatId)),
  ];
  for (const key of keys) {
    await computer.remove(key).catch((error) => console.warn('[norvd] Container entfernen', error));
  }
}
