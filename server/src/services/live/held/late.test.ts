/*
 * Drives a shop page through saves that hide and restore its `orders` list while webhook orders
 * keep arriving, and checks which order ids its agents read about. Each case gets a fresh scene,
 * runs its steps and then compares the complete, ordered list of ids, so a lost order and one
 * reported twice both fail. The steps share the page `art_1` and its webhook, and their order
 * matters: whether an order is late depends on what the page shows and whether the agent is busy
 * when it comes.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { writeDataset } from '../datasets/write.ts';
import { createRule } from '../rules/triggers.ts';
import { normalizeSchema } from '../schema.ts';
import { configureHook, hookPath, receiveHookCall, removeHook } from '../share/hook.ts';
import { wakeScene } from '../testing.ts';
import { decideKept, keptDatasets } from './kept.ts';

const WATCHED = { when: { dataset: 'orders', changed: true }, instruction: 'Schreib dem Kunden.' };
const APP = { source: { kind: 'app', tool: 'lager__list', input: {} } };

/** A shop's page whose webhook appends to `orders`. Its agent is woken for each new order. */
function shopScene() {
  const scene = wakeScene({ datasets: { orders: {} } });
  const { engine, live, woken, pass } = scene;
  configureHook(engine.share, 'art_1', { dataset: 'orders', mode: 'append' }, OWNER_ID);
  const token = hookPath(engine.share, 'art_1')?.split('/').at(-1) ?? '';
  // Replaces the whole schema, so a dataset or trigger that is left out of a call is gone from the
  // page.
  const save = (datasets: object, triggers: object = {}) =>
    live.enable('art_1', normalizeSchema({ datasets, triggers }));
  save({ orders: {} }, { neu: WATCHED });
  return {
    ...scene,
    save,
    // Sends all ids in one webhook call. The call must be accepted even while the page has no
    // `orders`.
    order(...ids: number[]) {
      const body = JSON.stringify(ids.map((id) => ({ id })));
      const call = { headers: { 'content-type': 'application/json' }, body, size: body.length };
      expect(receiveHookCall(engine.share, 'art_1', token, call).status).toBe(202);
    },
    /** Returns the ids of the orders that the agents have read about, in the order of reading. */
    told() {
      // Lets the pending wakes happen first. An id that two wakes mention is returned twice.
      pass(600);
      return woken.flatMap(({ text }) => [...text.matchAll(/\+ id (\d+) neu/g)].map(([, id]) => Number(id)));
    },
    keep(name: string, into: string | null) {
      // `decideKept` refuses to delete entries if this time is outdated, so it is read right
      // before the decision.
      const updated = keptDatasets(live, live.artifact('art_1')).find((kept) => kept.name === name)?.updated;
      decideKept(live, 'art_1', name, { into, updated: updated ?? '' }, OWNER_ID);
    },
  };
}

type Shop = ReturnType<typeof shopScene>;
const numbers = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, n) => from + n);

const CASES: [name: string, told: number[], steps: (shop: Shop) => void][] = [
  [
    'the kept list was full',
    [499, 500, 501, 502, 503],
    ({ live, order, save }) => {
      const rest = numbers(1, 498).map((id) => ({ id }));
      // Written quietly, so that these 498 entries wake nobody and count as known. When later
      // orders push out the oldest ones, the known value loses as many, and the agent reads only
      // about 499 to 503.
      live.quietly('art_1', () =>
        writeDataset(live, 'art_1', 'orders', 'set', rest, { origin: 'webhook', actor: null }),
      );
      save({ other: {} });
      for (const id of numbers(499, 503)) order(id);
      save({ orders: {} }, { neu: WATCHED });
    },
  ],
  [
    'its trigger now watches another dataset',
    [1, 2],
    ({ ada, busy, order, pass, save }) => {
      // While the agent is busy, order 1 arrives but stays unreported until the list is gone from
      // the page.
      busy.add(ada);
      order(1);
      save({ sales: {} }, { neu: { ...WATCHED, when: { dataset: 'sales', changed: true } } });
      busy.clear();
      pass(60);
      order(2);
      save({ orders: {} }, { neu: WATCHED });
    },
  ],
  [
    "a person's rule watched it",
    [1, 2],
    ({ ada, busy, engine, order, pass, save }) => {
      save({ orders: {} });
      createRule(engine.rules, 'art_1', WATCHED, OWNER_ID);
      busy.add(ada);
      order(1);
      save({ other: {} });
      busy.clear();
      pass(60);
      order(2);
      save({ orders: {} });
    },
  ],
  [
    'a condition waited for it',
    [],
    ({ order, pass, save, woken }) => {
      const trigger = { ...WATCHED, when: { dataset: 'orders', op: 'notEmpty' } };
      save({ orders: {} }, { neu: trigger });
      save({ other: {} });
      order(1);
      save({ orders: {} }, { neu: trigger });
      pass(600);
      // A condition's wake names no new ids, so `told` stays empty and the wakes are counted
      // instead.
      expect(woken).toHaveLength(1);
    },
  ],
  [
    'it joined newer orders, and the list was left out again at once',
    [1, 2],
    ({ live, order, save, keep, ada }) => {
      save({ sales: {} });
      order(1, 2);
      writeDataset(live, 'art_1', 'sales', 'set', [{ id: 3 }], { origin: 'agent', actor: ada });
      save({ sales: {} }, { neu: { ...WATCHED, when: { dataset: 'sales', changed: true } } });
      // The joined list is 1, 2, 3, but its known value is only 3, which makes 1 and 2 the late
      // ones.
      keep('orders', 'sales');
      save({ other: {} });
      // The trigger has a new name, so the orders must not depend on the one that was removed
      // before its agent was woken.
      save({ sales: {} }, { eingang: { ...WATCHED, when: { dataset: 'sales', changed: true } } });
    },
  ],
  [
    'the webhook was removed meanwhile',
    [1],
    ({ engine, order, save }) => {
      save({ other: {} });
      order(1);
      removeHook(engine.share, 'art_1', OWNER_ID);
      save({ orders: {} }, { neu: WATCHED });
    },
  ],
  [
    'a person had to decide about the list',
    [1, 2],
    ({ ada, busy, live, order, pass, save }) => {
      save({ orders: { writable: 'user' }, lager: APP }, { neu: WATCHED });
      busy.add(ada);
      order(1);
      save({ orders: { writable: 'user' } }, { neu: WATCHED });
      busy.clear();
      pass(60);
      order(2);
      // Read after order 2, because undecided entries are refused with a 409 if they changed since
      // this time.
      const updated = keptDatasets(live, live.artifact('art_1'), { undecided: true })[0]?.updated ?? '';
      decideKept(live, 'art_1', 'orders', { into: 'orders', updated }, OWNER_ID);
    },
  ],
  [
    'a person has deleted the kept list',
    [2],
    ({ order, save, keep }) => {
      save({ other: {} });
      order(1);
      // Deletes the known value together with order 1, so only order 2 counts as new later.
      keep('orders', null);
      order(2);
      save({ orders: {} }, { neu: WATCHED });
    },
  ],
  [
    'another trigger has already fired for it',
    [1],
    ({ order, pass, save }) => {
      order(1);
      // The agent reads about order 1 here, so the renamed trigger must not report it again.
      pass(600);
      save({ orders: {} }, { eingang: WATCHED });
    },
  ],
];

test.each(CASES)('a late order reaches its agent once although %s', (_name, told, steps) => {
  const shop = shopScene();
  steps(shop);
  expect(shop.told()).toEqual(told);
});
