/**
 * Closes warm processes. Such a process owns the chat's session, so wait for its end before continuing the session in
 * another process.
 */

import type { Engine } from '../index.ts';
import type { ChatWarm } from '../types.ts';

const CLOSE_TIMEOUT_MS = 5000;

type WarmProcesses = Pick<Engine, 'warmChats' | 'closingWarm'>;

/**
 * Closes the chat's warm process. Resolves once it has exited, after five seconds at the latest. Simultaneous calls
 * share one promise.
 */
export function closeWarm({ warmChats, closingWarm }: WarmProcesses, chatId: string): Promise<void> {
  const warm = warmChats.get(chatId);
  if (!warm) return closingWarm.get(chatId) ?? Promise.resolve();
  // Remove the process first, so that no new turn can use it.
  warmChats.delete(chatId);
  if (warm.timer) clearTimeout(warm.timer);

  const closing = close(warm).finally(() => {
    if (closingWarm.get(chatId) === closing) closingWarm.delete(chatId);
  });
  closingWarm.set(chatId, closing);
  return closing;
}

async function close({ session, release }: ChatWarm): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, CLOSE_TIMEOUT_MS).unref();
  });
  try {
    try {
      await Promise.race([session.close(), timeout]);
    } finally {
      clearTimeout(timer);
      release();
    }
  } catch (error) {
    console.error('[norvd] Warmer Chat-Prozess nicht sauber beendet', error);
  }
}

export async function closeWarmForAgent(
  engine: WarmProcesses,
  agentId: string,
  { onlyIdle = false } = {},
): Promise<void> {
  const chats = [...engine.warmChats]
    .filter(([, warm]) => warm.agentId === agentId && !(onlyIdle && warm.busy))
    .map(([chatId]) => chatId);
  await Promise.all(chats.map((chatId) => closeWarm(engine, chatId)));
}

/** Closes all warm processes at shutdown, without waiting for them. */
export function closeAllWarm(engine: WarmProcesses): void {
  for (const chatId of [...engine.warmChats.keys()]) void closeWarm(engine, chatId);
}
