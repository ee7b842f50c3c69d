/** The job queues of the chats, which run one turn per chat at a time. */

import { withTimeout } from '#base/async/with-timeout.ts';
import { skipDuringOutage } from '#db/outage.ts';
import type { Engine } from '../index.ts';

export function enqueue({ queues }: Pick<Engine, 'queues'>, key: string, job: () => unknown): void {
  queues.run(key, job).catch((error) => console.error('[norvd] Lauf fehlgeschlagen', error));
}

export function stop(
  { active, starting, waiting }: Pick<Engine, 'active' | 'starting' | 'waiting'>,
  chatId: string,
  begunBefore = Number.POSITIVE_INFINITY,
): boolean {
  // The harness may take seconds to end. If the daemon is stopped meanwhile, the next start must not repeat the turn.
  let hasEnded = false;
  skipDuringOutage(() => {
    hasEnded = waiting.stopped(chatId, begunBefore).length > 0;
  });
  const coming = starting.get(chatId);
  if (coming && coming.begun > begunBefore) return hasEnded;
  coming?.stop.abort();
  const running = active.get(chatId);
  running?.cancel();
  return hasEnded || Boolean(coming ?? running);
}

/** How long a stopped harness may take to report its costs. One that ignores the interrupt gets a signal after 3 s. */
const STOPPED_TURN_MS = 5000;

/**
 * Runs `step` once the stopped turns of these chats have ended, and at once if none is running. Use it to remove a
 * computer: that kills the harness inside, whose costs would otherwise never be reported.
 */
export function afterStoppedTurns<T>(
  { active, queues }: Pick<Engine, 'active' | 'queues'>,
  chatIds: Iterable<string>,
  step: () => Promise<T> | undefined,
): Promise<T | undefined> | undefined {
  const running = [...chatIds].filter((chatId) => active.has(chatId));
  if (running.length === 0) return step();
  return withTimeout(STOPPED_TURN_MS, Promise.all(running.map((chatId) => queues.ended(chatId)))).then(step);
}

/** Resolves when all chat queues are empty and no task, mission or other background work is running. */
export async function whenIdle(
  engine: Pick<Engine, 'queues' | 'topics' | 'lastWords' | 'tasks' | 'missions' | 'memory' | 'learning'>,
): Promise<void> {
  const { queues, topics, lastWords, tasks, missions, memory, learning } = engine;
  const quiet = () => queues.size === 0 && topics.size === 0 && lastWords.size === 0;
  for (;;) {
    while (!quiet()) await Promise.allSettled([queues.idle(), ...topics.values(), ...lastWords.values()]);
    await tasks.idle();
    // A mission may start new turns when one of its steps has ended.
    const planned = missions.busy();
    await missions.idle();
    await memory.idle();
    await learning.idle();
    if (quiet() && !planned) return;
  }
}
