/** Measures how long the CEO's tools block the event loop in a large workforce. The engine runs in this process. */

import { OWNER_ID } from '@norv/shared/team/people';
import { ensureCeo } from '../server/src/services/ceo/index.ts';
import { statusTool } from '../server/src/services/ceo/tools/status.ts';
import type { Benchmark } from './benchmark.ts';
import { closeEngine, openEngine } from './engine.ts';
import { longestBlocks } from './files.ts';
import { filledFolder } from './filled.ts';

export const ceo: Benchmark = {
  name: 'ceo',
  async measure() {
    const { dataDir, members } = await filledFolder();
    const engine = openEngine(dataDir);
    const { id } = ensureCeo(engine);
    const readings = [];
    for (const [who, person] of [
      ['the owner', OWNER_ID],
      ['a member', members[0] ?? ''],
    ] as const) {
      // Engine, agent and options are the same for both readings. Only the person of the chat
      // differs.
      const chat = engine.store.newNorvChat(id, person).chat;
      const { handler } = statusTool(engine, chat, { readDescriptions: new Set(), canReadChats: true });
      // The async wrapper guarantees a promise, because `longestBlocks` calls `finally` on what
      // the work returns.
      const status = async () => handler({}, { signal: new AbortController().signal });
      // Gives one value per run of the tool, under the default limit of 25 ms.
      readings.push(await longestBlocks(`norv_status for ${who}`, status));
    }
    // Close only after the last reading, since the handlers work on this engine and its open
    // database.
    closeEngine(engine);
    return readings;
  },
};
