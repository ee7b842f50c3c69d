/** Adapts the tasks of a round when people besides its creator join or leave. */

import { attempt } from '#db/attempt.ts';
import type { Engine } from '#engine/index.ts';
import { startUnlessStopped } from './cards/decide.ts';
import { removeRoundPictures } from './screen.ts';

const PAUSE = { hint: 'Beginnt neu, weil ein Mensch zur Runde gekommen ist.' };
const RESTART_PROMPT =
  'Zu der Runde ist ein weiterer Mensch gekommen. Dein Lauf hat deshalb neu begonnen: im Arbeitsordner der Runde, ohne die eigenen Apps und den Rechner dessen, der die Runde angelegt hat. Mach mit dem Auftrag weiter. Fehlt dir dafür jetzt etwas, sag es.';

/**
 * The old runs have the apps, the device and the folders of the round's creator, and other people can see their steps
 * from now on. Their pictures show the creator's own browser.
 */
export function restartForRound(
  engine: Pick<Engine, 'store' | 'tasks' | 'daemonOptions'>,
  chatId: string,
): void {
  const { tasks } = engine;
  removeRoundPictures(engine, chatId).catch((error) =>
    console.warn('[norvd] Bildschirmfotos löschen', error),
  );
  dropRoundGrants(engine, chatId);
  for (const [taskId, run] of [...tasks.state.runs]) {
    if (run.chatId === chatId) tasks.restart(taskId, PAUSE, RESTART_PROMPT);
  }
  attempt('Übernahmen in Runden', () => endRoundTakeovers(engine));
}

/**
 * Closes the takeover cards from before others joined their round, and continues the tasks: they now use the round's
 * computer, whose screen nobody can take over. Also call it at each start, because the daemon can be killed between the
 * joining and this step.
 */
export function endRoundTakeovers(engine: Pick<Engine, 'store' | 'tasks'>): void {
  const { store, tasks } = engine;
  for (const message of store.openCards(null, 'takeover')) {
    const { id, chatId, taskId } = message;
    if (!taskId || !store.sharedRound(chatId)) continue;
    tasks.expired(message);
    if (!tasks.busy(taskId)) startUnlessStopped(engine, taskId, RESTART_PROMPT, id);
  }
}

/** Permissions for single tasks were given for the apps and the computer of the people who took part then. */
export function dropRoundGrants({ store, tasks }: Pick<Engine, 'store' | 'tasks'>, chatId: string): void {
  const { taskGrants, taskAccess } = tasks.state;
  for (const taskId of new Set([...taskGrants.keys(), ...taskAccess.keys()])) {
    if (store.taskChat(taskId) === chatId) tasks.state.dropTaskGrants(taskId);
  }
}
