/**
 * The end of the harness processes that chats keep between their turns. Such a process owns the chat's session:
 * whoever wants to go on with it waits here until the process is really gone.
 */

import type { Engine } from '../index.ts';
import type { ChatWarm } from '../types.ts';

const CLOSE_TIMEOUT_MS = 5000;

type WarmProcesses = Pick<Engine, 'warmChats' | 'closingWarm'>;

/** Several callers wait for the same end. Never fails, and never waits longer than five seconds. */
export function closeWarm({ warmChats, closingWarm }: WarmProcesses, chatId: string): Promise<void> {
  const warm = warmChats.get(chatId);
  if (!warm) return closingWarm.get(chatId) ?? Promise.resolve();
  // First of all, so that no turn takes it any more.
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

export async function closeWarmForAgent(engine: WarmProcesses, agentId: string): Promise<void> {
  const chats = [...engine.warmChats]
    .filter(([, warm]) => warm.agentId === agentId)
    .map(([chatId]) => chatId);
  await Promise.all(chats.map((chatId) => closeWarm(engine, chatId)));
}

/** For the end of the daemon, which waits for none of them. */
export function closeAllWarm(engine: WarmProcesses): void {
  for (const chatId of [...engine.warmChats.keys()]) void closeWarm(engine, chatId);
}
