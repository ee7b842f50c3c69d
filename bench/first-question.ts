import type { ServerEvent } from '@norv/shared/events';
import { OWNER_ID } from '@norv/shared/team/people';
import type { Benchmark } from './benchmark.ts';
import { startBuilt } from './daemons.ts';
import { filledFolder } from './filled.ts';

const TIMES = 7;

/**
 * Measures the time from a message to the first word of its answer, right after a start. The question is searched for in
 * the long-term memory, which is still being loaded.
 */
export const firstQuestion: Benchmark = {
  name: 'first question',
  async measure() {
    const { dataDir, sharedChats } = await filledFolder({ archive: true });
    const chatId = sharedChats[OWNER_ID]?.[0] ?? '';
    const ask = async () => {
      const daemon = await startBuilt({ dataDir, pollMs: 1 });
      const socket = await daemon.socket();
      const begun = performance.now();
      await daemon.api('POST', `/api/chats/${chatId}/messages`, { text: 'Wie steht es um die Belege?' });
      await socket.next<ServerEvent>((event) => event.type === 'message.delta' && event.chatId === chatId);
      const time = performance.now() - begun;
      await daemon.kill();
      return time;
    };
    // The very first start also does work that is done once.
    await ask();
    const values: number[] = [];
    for (let time = 0; time < TIMES; time++) values.push(await ask());
    return [
      { name: 'first question after a start to its first word', unit: 'ms', values, under: { median: 1000 } },
    ];
  },
};
