/** One turn at a time in each chat. */

import type { Engine } from '../index.ts';

/**
 * Jobs of one chat run one after another, those of different chats side by side. Other keys than a chat's id
 * make queues of their own.
 */
export function enqueue({ queues }: Pick<Engine, 'queues'>, key: string, job: () => unknown): void {
  const run = async () => {
    try {
      await job();
    } catch (error) {
      console.error('[norvd] Lauf fehlgeschlagen', error);
    }
    if (queues.get(key) === tail) queues.delete(key);
  };
  const tail: Promise<void> = (queues.get(key) ?? Promise.resolve()).then(run);
  queues.set(key, tail);
}

/** Reaches a turn whose computer is still starting, too: its mark keeps the harness from starting. */
export function stop({ active, starting }: Pick<Engine, 'active' | 'starting'>, chatId: string): boolean {
  const coming = starting.get(chatId);
  if (coming) coming.cancelled = true;
  const running = active.get(chatId);
  running?.cancel();
  return Boolean(coming ?? running);
}

/** Waits until no chat has anything to do, no task runs and nothing works in the background. */
export async function idle(
  engine: Pick<Engine, 'queues' | 'topics' | 'tasks' | 'missions' | 'memory' | 'learning'>,
): Promise<void> {
  const { queues, topics, tasks, missions, memory, learning } = engine;
  const quiet = () => queues.size === 0 && topics.size === 0;
  for (;;) {
    while (!quiet()) await Promise.allSettled([...queues.values(), ...topics.values()]);
    await tasks.idle();
    // Its next step may put new turns into the chats.
    const planned = missions.busy();
    await missions.idle();
    await memory.idle();
    await learning.idle();
    if (quiet() && !planned) return;
  }
}
