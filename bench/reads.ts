/** Measures the requests of a page: the state that it loads first, and its lists. */

import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { openDb } from '../server/src/db/open.ts';
import { Store } from '../server/src/db/store/index.ts';
import { FROM_OUTSIDE } from '../test/daemon/start.ts';
import { asker } from './ask.ts';
import { deviceOf, startBare, startBuilt } from './daemons.ts';
import { type Figure, inTurns, type Reading } from './figure.ts';
import { filledFolder } from './filled.ts';

/** The first answer after the start counts like all others: somebody waits for that one, too. */
export const state: Figure = {
  name: 'state',
  async measure() {
    const { daemon, bare, members } = await startBoth();
    const member = members[0] ?? '';
    const { token } = await deviceOf(daemon, member);
    const people = [
      { who: 'owner', id: OWNER_ID, headers: {} },
      { who: 'member', id: member, headers: { ...FROM_OUTSIDE, authorization: `Bearer ${token}` } },
    ];
    const readings: Reading[] = [];
    for (const { who, id, headers } of people) {
      const own = asker(`${daemon.url}/api/state`, headers);
      const floor = asker(`${bare.url}/state?user=${id}`);
      const blocks = await inTurns(
        100,
        await longestBlock(daemon.url, own),
        await longestBlock(bare.url, floor),
      );
      const times = await inTurns(100, own, floor);
      readings.push(
        { name: `GET /api/state, ${who}`, unit: 'ms', ...times, under: { median: 40 } },
        { name: `GET /api/state, ${who}: event loop blocked`, unit: 'ms', ...blocks, under: { max: 25 } },
      );
    }
    return readings;
  },
};

export const lists: Figure = {
  name: 'lists',
  async measure() {
    const { daemon, bare, longChat, dataDir } = await startBoth();
    const both = (own: string, floor: string) =>
      inTurns(500, asker(daemon.url + own), asker(bare.url + floor));
    const messages = await both(`/api/chats/${longChat}/messages?last=100`, `/messages?chat=${longChat}`);
    const inbox = await both('/api/needs-you', `/inbox?user=${OWNER_ID}`);

    // The chat list has no route of its own: it comes with the state, and this is its share of that.
    const store = new Store(openDb(join(dataDir, 'norv.db')));
    const chats = await inTurns(
      500,
      () => {
        const begun = performance.now();
        store.chats(OWNER_ID);
        return performance.now() - begun;
      },
      async () => (await bare.api<number>('GET', `/chats/timed?user=${OWNER_ID}`)).body,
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
  return { ...filled, daemon: await startBuilt({ dataDir }), bare: await startBare({ dataDir }) };
}

/**
 * Returns a function that measures how long `ask` blocks other requests. It sends health checks one after the other
 * meanwhile, and returns the time of the slowest.
 */
async function longestBlock(url: string, ask: () => Promise<number>): Promise<() => Promise<number>> {
  const health = asker(`${url}/api/health`);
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
