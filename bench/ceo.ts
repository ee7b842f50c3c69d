/** Measures how long the CEO's tools block the event loop in a large workforce. The engine runs in this process. */

import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/people';
import { openDb } from '../server/src/db/open.ts';
import { Store } from '../server/src/db/store/index.ts';
import { Engine } from '../server/src/engine/index.ts';
import { MockAdapter } from '../server/src/runtime/mock.ts';
import { ensureCeo } from '../server/src/services/ceo/index.ts';
import { statusTool } from '../server/src/services/ceo/tools/status.ts';
import type { Figure } from './figure.ts';
import { longestHolds } from './files.ts';
import { filledFolder } from './filled.ts';

export const ceo: Figure = {
  name: 'ceo',
  async measure() {
    const { dataDir, members } = await filledFolder();
    const store = new Store(openDb(join(dataDir, 'norv.db')));
    const config = { dataDir, usdEur: 1, conciergeModel: '', defaultModel: 'sonnet', selfUrl: '', waitMs: 0 };
    const engine = new Engine(store, new MockAdapter(0), config, store.bootstrap().workspace.id);
    const { id } = ensureCeo(engine);
    const readings = [];
    for (const [who, person] of [
      ['the owner', OWNER_ID],
      ['a member', members[0] ?? ''],
    ] as const) {
      const chat = store.newNorvChat(id, person).chat;
      const { handler } = statusTool(engine, chat, { readDescriptions: new Set(), canReadChats: true });
      const status = async () => handler({}, { signal: new AbortController().signal });
      readings.push(await longestHolds(`norv_status for ${who}`, status));
    }
    store.db.close();
    return readings;
  },
};
