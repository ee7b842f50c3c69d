/**
 * The tasks' part of sharing an agent's screen: a person's takeover and hand-back, and the pictures in a task's
 * timeline.
 */

import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { fields } from '@norv/shared/json';
import type { Computer } from '@norv/shared/records/computer';
import type { Screen } from '@norv/shared/records/task';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { attempt } from '#db/attempt.ts';
import { StorageError } from '#db/outage.ts';
import { QUESTION_SCREEN } from '#db/store/steps.ts';
import type { Engine } from '#engine/index.ts';
import {
  keepReturnedPages,
  showAskedPage,
  takeoverCards,
} from '#services/computers/browser-tools/obstacle.ts';
import type { Computers } from '#services/computers/index.ts';
import { keyAgent, keyRound, keyUser } from '#services/computers/keys.ts';
import { screenReturnedText } from './browser-answers.ts';
import { screenReturned } from './cards/decide.ts';
import { screenFreed } from './cards/kept-screen.ts';
import { isStranded } from './control.ts';
import { taskKey } from './folders.ts';
import type { RunContext, TasksEngine } from './state.ts';

/** How long a page may react to a browser action before its picture is taken. */
const SCREENSHOT_DELAY_MS = 1200;
/** The longest wait for the end of a browser call. A little longer than the browser's own limit for loading a page. */
const BROWSER_CALL_MAX_MS = 50_000;
const SCREENSHOTS_PER_TASK = 300;

/**
 * A person takes over the screen of an agent's computer, which starts in the background if it sleeps. Rejects with 409
 * if computers are off.
 */
export async function takeOverScreen(
  engine: TasksEngine,
  key: string,
  userId: string | null = null,
): Promise<Computer> {
  const computer = mustComputer(engine);
  engine.store.audit('human', 'computer.taken_over', keyAgent(key), userId ? { user: userId } : undefined);
  // The start comes first, because it decides on which machine the person has control. Its failure shows in the view.
  if (computer.info(key).status === 'off') void computer.ensure(key, { retry: true }).catch(() => {});
  // The agent has to stop at once, also if its browser hangs.
  const taken = computer.takeOver(key, userId);
  await showAskedPage(engine, key);
  return taken;
}

/**
 * Returns the screen from a person to the agent, closes their takeover cards with the note, and continues the tasks
 * that waited for it. If no card asked for the screen, the note becomes a message in the person's chat with the agent.
 * Must contain no `await`: between closing the cards and the restarts, a task could otherwise be started twice.
 */
export async function handBackScreen(
  engine: TasksEngine & Pick<Engine, 'sendMessage'>,
  key: string,
  rawNote: string,
): Promise<Computer> {
  const { store, webLogins } = engine;
  const computer = mustComputer(engine);
  const agentId = keyAgent(key);
  const userId = keyUser(key);
  const note = rawNote.trim();
  const isUnasked = personHasScreen(engine, key) && takeoverCards(engine, key).length === 0;
  const chat = note && isUnasked ? store.chatForAgent(agentId, userId) : null;
  // The note is sent first. If that fails, the person still has the screen and the note.
  if (chat) engine.sendMessage(chat.id, note, undefined, { userId });
  webLogins.handedBack(key);
  keepReturnedPages(engine, key);
  store.transaction(() => {
    screenReturned(engine, key, note);
    const data = { note: store.mask(note, userId), ...(!isOwner(userId) && { user: userId }) };
    store.audit('human', 'computer.handed_back', agentId, data);
  });
  const info = computer.handBack(key);
  restartWaitingTasks(engine, key, chat ? '' : note);
  return info;
}

/**
 * Runs a stop or a reset of a computer. If a person controlled its screen, that control ends without a hand-back, so
 * the tasks that waited for the hand-back are started here. Open takeover cards stay open, unless they only asked for
 * the hand-back.
 */
export async function endComputer(engine: TasksEngine, key: string, end: () => Promise<void>): Promise<void> {
  if (!personHasScreen(engine, key)) return end();
  suspendWaitingRuns(engine, key);
  try {
    await end();
  } finally {
    // A failed reset has ended the person's control as well.
    attempt('Bildschirm frei', () => screenFreed(engine, key));
    restartWaitingTasks(engine, key, '');
  }
}

/** Takes the picture that a question shows. Returns the screen's id, or null if there is no picture. */
export async function screenFor(
  engine: TasksEngine,
  run: RunContext,
  screen: unknown,
): Promise<string | null> {
  const { text } = fields(screen);
  const spot = typeof text === 'string' && text.trim() ? { text } : {};
  const jpeg = await engine.computer?.snapshot(run.computerKey, spot);
  const saved = jpeg && (await saveScreen(engine, run, jpeg, QUESTION_SCREEN));
  return saved ? saved.id : null;
}

/**
 * Adds a picture to the task's timeline. Null if the task's person has been removed meanwhile, or if others have joined
 * its round and the picture shows the creator's own browser: a picture can come a minute after a run was stopped.
 */
export async function saveScreen(
  engine: Pick<Engine, 'store' | 'daemonOptions' | 'emit'>,
  { taskId, agentId, computerKey: key }: RunContext,
  jpeg: Uint8Array,
  title: string,
): Promise<Screen | null> {
  const { store } = engine;
  const isOnlyForCreator = () => store.sharedRound(store.taskChat(taskId)) && keyRound(key) === null;
  const hasPerson = () => store.user(store.chatOwner(store.taskChat(taskId)) ?? OWNER_ID) !== null;
  const folder = join(screensDir(engine), taskId);
  if (!hasPerson() || isOnlyForCreator()) return null;
  let path: string | null = null;
  try {
    path = await writePicture(folder, jpeg);
    if (isOnlyForCreator()) {
      await removePicture(path);
      return null;
    }
    if (hasPerson()) {
      const screen = store.addScreen({ taskId, agentId, title, path });
      engine.emit({ type: 'screen.new', screen });
      return screen;
    }
  } catch (error) {
    if (path) await removePicture(path);
    // Otherwise, the folder was deleted meanwhile.
    if (hasPerson()) throw error;
  }
  await rm(folder, { recursive: true, force: true });
  return null;
}

/**
 * Deletes all pictures from the chats of removed people. Nobody could open them any more, and so nobody could delete them.
 */
export async function removeOrphanedPictures(engine: Pick<Engine, 'store' | 'daemonOptions'>): Promise<void> {
  for (const taskId of engine.store.orphanedScreenTasks()) {
    await rm(join(screensDir(engine), taskId), { recursive: true, force: true });
    engine.store.deleteScreensOf(taskId);
  }
}

/**
 * Deletes the pictures of a round's tasks. Call it when others join, who must not see the browser of the round's creator.
 * The rows are gone at once, and the files soon.
 */
export async function removeRoundPictures(
  engine: Pick<Engine, 'store' | 'daemonOptions'>,
  chatId: string,
): Promise<void> {
  const taskIds = engine.store.screenTasksIn(chatId);
  for (const taskId of taskIds) engine.store.deleteScreensOf(taskId);
  for (const taskId of taskIds) await rm(join(screensDir(engine), taskId), { recursive: true, force: true });
}

/**
 * Adds a picture of the browser to the task's timeline shortly after a browser action, and only once `ended` has
 * resolved, because a slow page would be blank before. Never fails: if the run is over by then or nothing can be
 * stored, the picture is missing.
 */
export function screenshotLater(
  engine: TasksEngine,
  run: RunContext,
  title: string,
  ended?: Promise<void>,
): void {
  if (!engine.computer) return;
  const pause = (ms: number) => new Promise<void>((resolve) => void setTimeout(resolve, ms).unref());
  Promise.all([pause(SCREENSHOT_DELAY_MS), ended && Promise.race([ended, pause(BROWSER_CALL_MAX_MS)])])
    .then(() => addScreenshot(engine, run, title))
    .catch((error) => {
      if (error instanceof StorageError) return;
      console.warn(`[norvd] Bildschirmfoto nicht gespeichert: ${errorText(error)}`);
    });
}

function mustComputer({ computer }: Pick<Engine, 'computer'>): Computers {
  if (!computer) throw new HttpError(409, 'Kein Computer verfügbar');
  return computer;
}

function personHasScreen({ computer }: Pick<Engine, 'computer'>, key: string): boolean {
  return computer?.info(key).control === 'human';
}

/** Starts this computer's waiting tasks that have no open card, because their wait for the screen had timed out. */
function restartWaitingTasks(engine: TasksEngine, key: string, note: string): void {
  const { store, tasks } = engine;
  const restartIfStranded = (taskId: string) =>
    attempt('Auftrag fortsetzen', () => {
      const task = store.task(taskId);
      if (!task || tasks.busy(taskId) || !isStranded(engine, task) || personHasScreen(engine, key)) return;
      tasks.start(taskId, `${screenReturnedText(note)} Mach weiter.`);
    });
  const agentId = keyAgent(key);
  for (const taskId of store.unfinishedTasks(agentId)) {
    if (taskKey(engine, agentId, taskId) !== key || tasks.liveRun(taskId)) continue;
    // A run that was told `PAUSE` may still be ending, so check its task when its queue is empty.
    const { queues } = tasks.state;
    if (queues.has(taskId)) void queues.ended(taskId).then(() => restartIfStranded(taskId));
    else restartIfStranded(taskId);
  }
}

/**
 * Ends the waiting runs whose harness is in the container, so that their tasks keep waiting. Otherwise the end of the
 * container would kill the harness and block the task with an error.
 */
function suspendWaitingRuns({ store, tasks }: TasksEngine, key: string): void {
  for (const [taskId, run] of tasks.state.active) {
    const { context } = run;
    if (context.computerKey !== key || !context.inContainer) continue;
    if (store.task(taskId)?.status !== 'waiting' || tasks.state.runs.get(taskId)?.stop.signal.aborted)
      continue;
    context.paused = true;
    context.pauseEnforced = true;
    run.cancel();
  }
}

async function addScreenshot(engine: TasksEngine, run: RunContext, title: string): Promise<void> {
  const { store, computer } = engine;
  // Try twice, because a busy machine sometimes exceeds the browser's time limit.
  const jpeg = (await computer?.screenshot(run.computerKey)) ?? (await computer?.screenshot(run.computerKey));
  if (!jpeg) return;
  await saveScreen(engine, run, jpeg, title);
  for (const { id, path } of store.oldScreens(run.taskId, SCREENSHOTS_PER_TASK)) {
    await removePicture(path);
    store.deleteScreen(id);
  }
}

/** Creates `<ms>.jpg` in the folder, with "-2", "-3" and so on if that name is taken. Returns the path. */
async function writePicture(folder: string, jpeg: Uint8Array): Promise<string> {
  const time = Date.now();
  await mkdir(folder, { recursive: true });
  for (let number = 1; ; number++) {
    const path = join(folder, number === 1 ? `${time}.jpg` : `${time}-${number}.jpg`);
    try {
      await writeFile(path, jpeg, { flag: 'wx' });
      return path;
    } catch (error) {
      if (fields(error).code === 'EEXIST') continue;
      await removePicture(path);
      throw error;
    }
  }
}

function screensDir({ daemonOptions }: Pick<Engine, 'daemonOptions'>): string {
  return join(daemonOptions.dataDir, 'screens');
}

function removePicture(path: string): Promise<void> {
  return rm(path, { force: true }).catch(() => {});
}
