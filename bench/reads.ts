/** Measures the requests of a page: the state that it loads first, and its lists. */

import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { openDb } from '../server/src/db/open.ts';
import { Store } from '../server/src/db/store/index.ts';
import { FROM_OUTSIDE } from '../test/daemon/start.ts';
import { alternate, type Benchmark, type Reading } from './benchmark.ts';
import { deviceOf, startBaseline, startBuilt } from './daemons.ts';
import { filledFolder } from './filled.ts';
import { createRequester } from './requester.ts';

/** The first answer after the start counts like all others: somebody waits for that one, too. */
export const state: Benchmark = {
  name: 'state',
  async measure() {
    const { daemon, baseline, members } = await startBoth();
    const member = members[0] ?? '';
    const { token } = await deviceOf(daemon, member);
    const people = [
      { who: 'owner', id: OWNER_ID, headers: {} },
      { who: 'member', id: member, headers: { ...FROM_OUTSIDE, authorization: `Bearer ${token}` } },
    ];
    const readings: Reading[] = [];
    for (const { who, id, headers } of people) {
      const askDaemon = createRequester(`${daemon.url}/api/state`, headers);
      const askBaseline = createRequester(`${baseline.url}/state?user=${id}`);
      const blocks = await alternate(
        100,
        await longestBlock(daemon.url, askDaemon),
        await longestBlock(baseline.url, askBaseline),
      );
      const times = await alternate(100, askDaemon, askBaseline);
      readings.push(
        { name: `GET /api/state, ${who}`, unit: 'ms', ...times, under: { median: 40 } },
        { name: `GET /api/state, ${who}: event loop blocked`, unit: 'ms', ...blocks, under: { max: 25 } },
      );
    }
    return readings;
  },
};

/** Measures the page load of an owner with ten times the chats of the busy year. */
export const manyChats: Benchmark = {
  name: 'many chats',
  async measure() {
    const { dataDir, sharedChats } = await filledFolder();
    const store = new Store(openDb(join(dataDir, 'norv.db')));
    const agentIds = (sharedChats[OWNER_ID] ?? []).flatMap((chatId) => store.chat(chatId)?.agentId ?? []);
    const missing = 9 * store.chats(OWNER_ID).length;
    store.transaction(() => {
      for (let i = 0; i < missing; i++) {
        const agentId = agentIds[i % agentIds.length] ?? '';
        const { id: chatId } = store.newChat(agentId, null, OWNER_ID);
        store.addMessage({
          chatId,
          author: 'agent',
          agentId,
          text: `Der Beleg ${i} ist geprüft und abgelegt.`,
        });
      }
    });
    store.db.close();
    const daemon = await startBuilt({ dataDir });
    const ask = createRequester(`${daemon.url}/api/state`);
    const values: number[] = [];
    for (let time = 0; time < 50; time++) values.push(await ask());
    return [
      { name: 'GET /api/state, owner, ten times the chats', unit: 'ms', values, under: { median: 150 } },
    ];
  },
};

export const lists: Benchmark = {
  name: 'lists',
  async measure() {
    const { daemon, baseline, longChat, dataDir } = await startBoth();
    const both = (path: string, baselinePath: string) =>
      alternate(500, createRequester(daemon.url + path), createRequester(baseline.url + baselinePath));
    const messages = await both(`/api/chats/${longChat}/messages?last=100`, `/messages?chat=${longChat}`);
    const inbox = await both('/api/needs-you', `/inbox?user=${OWNER_ID}`);

    // The chat list has no route of its own: it comes with the state, and this is its share of that.
    const store = new Store(openDb(join(dataDir, 'norv.db')));
    const chats = await alternate(
      500,
      () => {
        const begun = performance.now();
        store.chats(OWNER_ID);
        return performance.now() - begun;
      },
      async () => (await baseline.api<number>('GET', `/chats/timed?user=${OWNER_ID}`)).body,
    );
    const listed = store.chats(OWNER_ID).length;
    store.db.close();

    const under = { median: 3 };
    return [
      { name: 'newest 100 messages of a chat', unit: 'ms', ...messages, under },
      { name: 'inbox', unit: 'ms', ...inbox, under },
      { name: `chat list (${listed} chats, read from the store)`, unit: 'ms', ...chats, under },
    ];
  },
};

async function startBoth() {
  const filled = await filledFolder({ archive: true });
  const { dataDir } = filled;
  return { ...filled, daemon: await startBuilt({ dataDir }), baseline: await startBaseline({ dataDir }) };
}

/**
 * Returns a function that measures how long `ask` blocks other requests. It sends health checks one after the other
 * meanwhile, and returns the time of the slowest.
 */
async function longestBlock(url: string, ask: () => Promise<number>): Promise<() => Promise<number>> {
  const health = createRequester(`${url}/api/health`);
  await health();
  return async () => {
    let answered = false;
    const asking = ask().finally(() => {
      answered = true;
    });
    const others = async () => {
      let longest = 0;
      while (!answered) longest = Math.max(longest, await health());
      return longest;
    };
    return (await Promise.all([others(), asking]))[0];
  };
}
