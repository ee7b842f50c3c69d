/*
 * Checks what becomes of a dataset's entries when a new schema leaves the dataset out, renames it
 * or gives it a source. A test usually fills datasets through the webhook, an agent or a person,
 * saves another schema, reads what is kept aside, and then lets a person join the kept entries to
 * another list or delete them. The webhook's target, share links, triggers and people's rules are
 * observed along the way, because they refer to datasets by name. Steps within a test build on
 * each other, since they all act on the one artifact `art_1` of their scene.
 */
import type { LiveSchema } from '@norv/shared/records/live';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { userWrite, writeDataset } from '../datasets/write.ts';
import { createPush, pushStatesFor } from '../rules/push.ts';
import { createRule } from '../rules/triggers.ts';
import { carryWritable, normalizeSchema } from '../schema.ts';
import { configureHook, hookPath, hookStatus, receiveHookCall } from '../share/hook.ts';
import { createLink, listLinks } from '../share/links.ts';
import { wakeScene } from '../testing.ts';
import { decideKept, keptDatasets } from './kept.ts';

/** A shop's page, with a webhook that appends to `orders` and a list of notes. */
function shopScene() {
  // These three differ in who counts as having entered their data. `notes` is open to people,
  // `orders` becomes the webhook's with its first call, and `total` is written by agents alone, so
  // its figures may be lost with a new schema.
  const scene = wakeScene({ datasets: { orders: {}, notes: { writable: 'user' }, total: {} } });
  const { engine, live, store, chat } = scene;
  configureHook(engine.share, 'art_1', { dataset: 'orders', mode: 'append' }, OWNER_ID);
  const token = hookPath(engine.share, 'art_1')?.split('/').at(-1) ?? '';
  return {
    ...scene,
    // Sends one order through the real webhook path. The answer must be 202 even while the target
    // dataset is missing, because several tests send orders in that state. `body.length` counts
    // characters, which equals the bytes here because the body is plain ASCII.
    order(nr: number) {
      const body = JSON.stringify({ nr });
      const headers = { 'content-type': 'application/json' };
      const call = { headers, body, size: body.length };
      expect(receiveHookCall(engine.share, 'art_1', token, call).status).toBe(202);
    },
    /** Saves a new schema as agents do. */
    rebuild(datasets: Record<string, object>, more: Partial<LiveSchema> = {}) {
      const schema = normalizeSchema({ datasets, ...more });
      // Reads the stored schema, so it has to run before `live.enable` replaces that schema.
      carryWritable(schema, store.artifactStoredSchema('art_1'));
      live.enable('art_1', schema);
    },
    kept: () => keptDatasets(live, live.artifact('art_1')).map(({ name, value }) => [name, value]),
    decide(name: string, into: string | null) {
      // The decision carries the `updated` time of the kept value as it is now, read just before.
      // If nothing is kept under `name`, there is no such time to pass on.
      const updated = keptDatasets(live, live.artifact('art_1')).find((held) => held.name === name)?.updated;
      return decideKept(live, 'art_1', name, { into, updated: updated ?? '' }, OWNER_ID);
    },
    target: () => hookStatus(engine.share, 'art_1'),
    async lines() {
      // Lets one turn of the event loop go by, so that pending work can still post its message.
      // Without the wait, a test that expects no lines could pass before a late message arrives.
      await new Promise(setImmediate);
      return store.messages(chat.id).map(({ text }) => text);
    },
  };
}

/**
 * For direct calls of `writeDataset`, which can add hundreds of entries at once instead of one
 * request for each order. The origin makes `nowEnteredBy` count the list as the webhook's.
 */
const WEBHOOK = { origin: 'webhook', actor: 'webhook' } as const;
const nrs = (...numbers: number[]) => numbers.map((nr) => ({ nr }));

test('orders stay when an agent leaves out their dataset, and those that come meanwhile join them', async () => {
  const { live, store, ada, write, order, rebuild, kept, decide, target, lines } = shopScene();
  for (const nr of [1, 2]) order(nr);
  // The orders still count as those of the webhook after an agent has changed them.
  write('orders', [{ nr: 1, done: true }, { nr: 2 }]);
  // An agent's figure with no list in it. It is not kept, so only `orders` appears below.
  write('total', { today: { count: 2 } });
  rebuild({ bestellungen: {}, notes: {} });
  order(3);
  expect([live.values('art_1'), kept()]).toEqual([
    { bestellungen: null, notes: null },
    [['orders', [{ nr: 1, done: true }, ...nrs(2, 3)]]],
  ]);
  expect(target()).toMatchObject({ dataset: 'orders', isMissing: true });
  expect(await lines()).toEqual([
    '„Brett“: Was in „orders“ stand, zeigt die neue Fassung nicht mehr. Es ist aufbewahrt, und was der Webhook schickt, kommt dazu. Unter „Live“ über der Seite holst du es zurück.',
  ]);
  expect(live.contextText('art_1')).toContain('"renamedFrom":"orders"');
  expect(live.entriesText('art_1', ada, 'orders', 2)).toContain('Einträge 2 bis 3 von 3');

  // A person puts them into the new dataset, and the webhook follows.
  write('bestellungen', nrs(4), 'append');
  expect(() => decide('orders', 'weg')).toThrow('In „weg“ lassen sich keine Einträge übernehmen.');
  expect(decide('orders', 'bestellungen')).toEqual([]);
  order(5);
  // Kept entries go in front of those that the dataset already has. So 4, which was appended
  // before the decision, follows 1 to 3, and 5 comes last because the webhook now points to this
  // dataset.
  expect(live.values('art_1').bestellungen).toEqual([{ nr: 1, done: true }, ...nrs(2, 3, 4, 5)]);
  expect(target()).toMatchObject({ dataset: 'bestellungen', isMissing: false });
  expect(live.unseenHint(store.artifact('art_1')!)).toBe('');

  rebuild({ notes: {} });
  expect([decide('bestellungen', null), kept()]).toEqual([[], []]);
});

test('done orders that an agent has moved to a list of its own stay when the next version leaves that out', async () => {
  const { live, write, order, rebuild, kept, decide, lines } = shopScene();
  const rest = { orders: {}, notes: {} };
  rebuild({ ...rest, done: {}, total: {} });
  order(1);
  // The copy has to come before the removal. When the next write takes `{ nr: 1 }` out of
  // `orders`, `protectMoved` looks for it in the agent's other lists, finds it in `done` and marks
  // that list as the webhook's. The other way round, it would find nothing to mark.
  write('done', nrs(1), 'append');
  write('orders', []);
  write('total', 1);
  rebuild(rest);
  // The number in `total` is gone, because an agent can compute it anew.
  expect(kept()).toEqual([['done', nrs(1)]]);
  expect(await lines()).toEqual([
    expect.stringContaining('Was in „done“ stand, zeigt die neue Fassung nicht'),
  ]);
  order(2);
  decide('done', 'orders');
  expect(live.values('art_1').orders).toEqual(nrs(1, 2));
  // The orders that a person has brought back still count as the webhook's.
  rebuild({ notes: {} });
  expect(kept()).toEqual([['orders', nrs(1, 2)]]);
});

test('orders that an agent has already copied into the new list do not double', () => {
  const { live, write, order, rebuild, kept, decide } = shopScene();
  for (const nr of [1, 1, 2]) order(nr);
  rebuild({ sales: {}, notes: {} });
  write('sales', [{ nr: 1 }, { nr: 2, done: true }]);
  order(3);
  rebuild({ sales: { renamedFrom: 'orders' }, notes: {} });
  // Copies are matched one for one. The kept orders 1, 1, 2, 3 meet the agent's 1 and 2: one of
  // the two 1s and the 2 are already there, so the other 1 and the 3 go in front. The second 1 is
  // an order of its own and must survive, and the agent's version of 2 with `done` wins over the
  // plain one.
  const all = [{ nr: 1 }, { nr: 3 }, { nr: 1 }, { nr: 2, done: true }];
  expect([live.values('art_1').sales, kept()]).toEqual([all, []]);

  // The same holds if a person takes over the agent's copies.
  rebuild({ done: {}, notes: {} });
  write('done', [{ nr: 3, done: true }]);
  rebuild({ sales: {}, notes: {} });
  decide('done', 'sales');
  // Here the changed copy is in the kept list and the plain one in the target, the reverse of the
  // case above. The version with `done` wins again: the plain 3 goes, and its replacement stands
  // first as an entry that was brought in. Both 1s stay.
  const marked = [{ nr: 3, done: true }, ...all.filter(({ nr }) => nr !== 3)];
  expect(live.values('art_1').sales).toEqual(marked);

  // Customers may send the same order again.
  rebuild({ other: {}, notes: { writable: 'user' } });
  userWrite(live, 'art_1', 'notes', nrs(1), { origin: 'user' });
  decide('sales', 'notes');
  // The 1 in `notes` was entered by a person and is no agent's copy, so it is not matched with the
  // kept ones. The list ends with three entries of number 1.
  expect(live.values('art_1').notes).toEqual([...marked, { nr: 1 }]);
});

test('a list to which an agent moves orders is protected like theirs', async () => {
  const { live, ada, chat, write, order, rebuild, kept } = shopScene();
  const tool = live.tool(ada, chat.id);
  const { signal } = new AbortController();
  // Writes as the agent through its tool, which can refuse a write and ask for `rev`. The tests
  // below depend on that answer.
  const save = (args: object) => tool.handler({ id: 'art_1', ...args }, { signal });
  rebuild({ orders: {}, done: {}, board: {}, stock: {}, notes: {} });
  for (const nr of [1, 2, 3]) order(nr);
  write('stock', [{ article: 'Tisch' }]);
  await save({ name: 'done', op: 'append', value: { nr: 1, done: true } });
  write('board', { open: [{ nr: 2 }], chart: [1, 2] });
  expect(await save({ name: 'done', value: [{ nr: 1, done: true }] })).toContain('aktualisiert');
  // This write is what protects the other lists. Until now the tool let the agent replace `done`
  // without `rev`. Now 1 and 2 leave `orders`, and `protectMoved` finds 1 in `done`, although it
  // has a further field there, and 2 inside the `open` column of `board`. `stock` shares no entry
  // with them and stays unprotected.
  write('orders', nrs(3));
  for (const name of ['done', 'board']) {
    expect(await save({ name, value: [] })).toContain('gib rev an');
  }
  expect(await save({ name: 'stock', value: [{ article: 'Stuhl' }] })).toContain('aktualisiert');
  rebuild({ orders: {}, notes: {} });
  expect(kept().map(([name]) => name)).toEqual(['board', 'done', 'stock']);
});

test('the orders for which a list has no more room go wherever it goes', () => {
  const { live, store, rebuild, kept, decide } = shopScene();
  const send = (from: number) => {
    const orders = nrs(...Array.from({ length: 300 }, (_, place) => from + place));
    writeDataset(live, 'art_1', 'orders', 'append', orders, WEBHOOK);
    return orders;
  };
  // The second call brings the list to 600 entries, of which it holds the newest 500. The first
  // 100 go to the older entries, which `kept` shows under a name of their own while the dataset is
  // in the schema.
  const all = [...send(0), ...send(300)];
  const older = () => kept().filter(([name]) => String(name).startsWith('~older:'));
  rebuild({ notes: {} });
  expect(kept()).toEqual([['orders', all]]);
  rebuild({ orders: { source: { kind: 'norv', what: 'tasks' } } });
  expect(kept()).toEqual([['orders', all]]);
  rebuild({ orders: {} });
  // While the dataset was away, its 600 entries were kept as one list. On its return they are
  // split again at the same place, 500 in the dataset and 100 older ones.
  expect([live.values('art_1').orders, older()]).toEqual([
    all.slice(100),
    [['~older:orders', all.slice(0, 100)]],
  ]);
  rebuild({ sales: { renamedFrom: 'orders' }, done: {} });
  expect(older()).toEqual([['~older:sales', all.slice(0, 100)]]);

  // A person may put only the older entries into another list to make room, and join both lists again later.
  decide('~older:sales', 'done');
  expect([live.values('art_1'), kept()]).toEqual([{ sales: all.slice(100), done: all.slice(0, 100) }, []]);
  rebuild({ sales: {} });
  decide('done', 'sales');
  expect([live.values('art_1').sales, older()]).toEqual([
    all.slice(100),
    [['~older:sales', all.slice(0, 100)]],
  ]);
  // A list that an earlier version of Norvd stored can have room for its older entries.
  store.db.exec("UPDATE artifact_data SET value = '[]', bytes = 2 WHERE name = 'sales'");
  // The SQL above empties the list without `writeDataset`, which would have refilled it at once.
  // So it is `resume` that has to move the 100 older entries back into the free room.
  live.resume();
  expect([live.values('art_1').sales, older()]).toEqual([all.slice(0, 100), []]);
  writeDataset(live, 'art_1', 'sales', 'append', all.slice(100), WEBHOOK);
  rebuild({ notes: {} });
  decide('sales', null);
  // Counts the rows in the table itself, because older entries left behind without their dataset
  // might not show up in `kept`.
  expect(store.db.prepare('SELECT count(*) FROM artifact_older_entries').pluck().get()).toBe(0);
});

test('a list that a webhook replaces gets back no entries from before', () => {
  const { engine, live, write } = wakeScene({ datasets: { stock: {} } });
  configureHook(engine.share, 'art_1', { dataset: 'stock', mode: 'set' }, OWNER_ID);
  const all = nrs(...Array.from({ length: 600 }, (_, nr) => nr));
  // Only an append to a whole dataset drops entries from a full list. A `set` stores what it is
  // given, so all 600 stay and nothing counts as filling up.
  const stock = writeDataset(live, 'art_1', 'stock', 'set', all, WEBHOOK);
  expect(stock.filling).toBeUndefined();
  const long = (nr: number) => ({ nr, text: 'x'.repeat(450_000) });
  writeDataset(live, 'art_1', 'stock', 'set', [long(0), long(1)], WEBHOOK);
  // The agent's append makes the list too large by size rather than by number. Since the list
  // still counts as the webhook's, `long(0)` and `long(1)` become older entries instead of being
  // lost.
  write('stock', long(2), 'append');
  writeDataset(live, 'art_1', 'stock', 'set', nrs(7), WEBHOOK);
  // There is plenty of room beside the single entry 7, yet nothing may be refilled: the webhook
  // sends the whole stock each time, and older entries would mix outdated ones into it. They stay
  // available to a person.
  live.resume();
  expect(live.values('art_1').stock).toEqual(nrs(7));
  expect(keptDatasets(live, live.artifact('art_1'))).toMatchObject([{ value: [long(0), long(1)] }]);
});

test('a webhook that replaces a list does not follow its entries into a list of orders', () => {
  const { engine, live, order, rebuild, decide, target } = shopScene();
  order(1);
  const all = { orders: {}, notes: {} };
  rebuild({ ...all, stock: {} });
  configureHook(engine.share, 'art_1', { dataset: 'stock', mode: 'set' }, OWNER_ID);
  writeDataset(live, 'art_1', 'stock', 'set', nrs(2), WEBHOOK);
  rebuild(all);
  decide('stock', 'orders');
  // A webhook that appends follows its entries to their new list. This one replaces, so if it
  // followed them to `orders`, the next call would leave only its own entry there. It keeps its
  // missing target instead.
  expect(target()).toMatchObject({ dataset: 'stock', isMissing: true });
  order(3);
  expect(live.values('art_1').orders).toContainEqual({ nr: 1 });

  // An agent that gives the list the name of the orders causes the same.
  rebuild({ ...all, stock: {} });
  rebuild({ orders: { renamedFrom: 'stock' }, notes: {} });
  order(4);
  expect(live.values('art_1').orders).toContainEqual({ nr: 1 });
});

test('two lists of agents that are too long for one stay apart, because agents keep no older entries', () => {
  const { live, write, rebuild, kept, decide } = shopScene();
  const numbers = (from: number) => Array.from({ length: 300 }, (_, place) => from + place);
  rebuild({ done: {}, notes: {} });
  write('done', numbers(0));
  rebuild({ sales: {}, notes: {} });
  write('sales', numbers(300));
  // Together they would have 600 entries. In a webhook's list the first 100 would become older
  // entries, but `writeDataset` stores those only if `enteredBy` is set, which it is not for an
  // agent's list. The refusal leaves both lists as they were.
  expect(() => decide('done', 'sales')).toThrow('kein Platz');
  write('sales', 600, 'append');
  expect([live.values('art_1').sales, kept()]).toEqual([[...numbers(300), 600], [['done', numbers(0)]]]);
});

test('links show the entries that a person brings back only if they showed them before', () => {
  const { engine, live, order, rebuild, decide } = shopScene();
  const shown = () => listLinks(engine.share, 'art_1', '').map(({ datasets }) => datasets);
  for (const count of [300, 300])
    writeDataset(live, 'art_1', 'orders', 'append', Array(count).fill({}), WEBHOOK);
  userWrite(live, 'art_1', 'notes', ['Maier zahlt nie'], { origin: 'user' });
  createLink(engine.share, 'art_1', 'Lager', OWNER_ID, ['orders']);
  const token = listLinks(engine.share, 'art_1', '')[0]?.url?.split('/').at(-1) ?? '';
  // Visitors read that a list is not complete.
  const data = () => engine.share.data('art_1', token, '', null);
  expect(data()).toMatchObject({ body: expect.stringContaining('"partial":true') });
  // Emptying the list makes room, so `refill` brings the 100 older entries back and the list is
  // complete again. The next 500 then make 600, which pushes 100 out once more.
  writeDataset(live, 'art_1', 'orders', 'set', [], { origin: 'agent', actor: 'agt_1' });
  expect(data()).toMatchObject({ body: expect.stringContaining('"partial":false') });
  writeDataset(live, 'art_1', 'orders', 'append', Array(500).fill({}), WEBHOOK);
  expect(data()).toMatchObject({ body: expect.stringContaining('"partial":true') });
  decide('~older:orders', null);
  expect(data()).toMatchObject({ body: expect.stringContaining('"partial":false') });
  expect(shown()).toEqual([['orders']]);
  rebuild({ sales: {}, total: {} });
  decide('orders', 'sales');
  expect(shown()).toEqual([['sales']]);
  order(1);
  decide('notes', 'sales');
  // The link never showed `notes`, so it must not reveal them as part of `sales`. It therefore
  // stops showing `sales` altogether.
  expect(shown()).toEqual([[]]);
});

test('links go on showing a list to which a person moves older entries that they show, too', () => {
  const { engine, live, rebuild, decide } = shopScene();
  rebuild({ orders: {}, done: {}, notes: {} });
  for (const _ of [1, 2]) writeDataset(live, 'art_1', 'orders', 'append', Array(300).fill({}), WEBHOOK);
  createLink(engine.share, 'art_1', 'Lager', OWNER_ID, ['orders', 'done']);
  createLink(engine.share, 'art_1', 'Kunden', OWNER_ID, ['done']);
  decide('~older:orders', 'done');
  const shown = listLinks(engine.share, 'art_1', '').map(({ datasets }) => datasets);
  // The first link showed `orders` as well as `done`, so the moved entries are nothing new to its
  // visitors. The second showed only `done` and would disclose orders, so it loses that list.
  expect(shown).toEqual([['orders', 'done'], []]);
});

test('a dataset that the agent has renamed keeps its data, its webhook and its people', async () => {
  const { live, edit, write, order, rebuild, kept, target, lines } = shopScene();
  order(1);
  edit('notes', ['Milch']);
  write('total', 7);
  rebuild({
    bestellungen: { renamedFrom: 'orders' },
    notizen: { renamedFrom: 'notes' },
    summe: { renamedFrom: 'total' },
  });
  order(2);
  expect(live.values('art_1')).toEqual({ bestellungen: nrs(1, 2), notizen: ['Milch'], summe: 7 });
  expect(userWrite(live, 'art_1', 'notizen', [], { origin: 'page' }).value).toEqual([]);
  expect([kept(), target()?.isMissing, await lines()]).toEqual([[], false, []]);
  // The stored schema does not contain the earlier name, which would rename another dataset later.
  expect(JSON.stringify(live.artifact('art_1').schema)).not.toContain('renamedFrom');

  // An agent may give the earlier name only after the new dataset has filled.
  rebuild({ orders: {} });
  write('orders', nrs(4));
  rebuild({ orders: { renamedFrom: 'bestellungen' } });
  expect([live.values('art_1').orders, target()?.dataset]).toEqual([nrs(1, 2, 4), 'orders']);
  // The new name may have belonged to a dataset with the daemon's own figures.
  rebuild({ orders: {}, offen: { source: { kind: 'norv', what: 'tasks' } } });
  rebuild({ offen: { renamedFrom: 'orders' } });
  expect(live.values('art_1')).toEqual({ offen: nrs(1, 2, 4) });
  // If the new schema has an app source, a person decides about the renamed entries first.
  const source = { kind: 'app', tool: 'lager__list', input: {} };
  rebuild({ offen: { writable: 'user' }, lager: { source } });
  // This order arrives while the page has an app source. Once that source is gone, the whole list,
  // with the entries from before, waits under its new name for a person's decision.
  order(5);
  rebuild({ lager: { renamedFrom: 'offen' } });
  expect(keptDatasets(live, live.artifact('art_1'), { undecided: true })).toMatchObject([
    { name: 'lager', value: nrs(1, 2, 4, 5) },
  ]);

  // Returns a function, because `toThrow` has to make the call itself. An earlier name must have
  // left the schema and may be used once, since its entries can move to one dataset only.
  const refused = (datasets: object) => () => normalizeSchema({ datasets });
  expect(refused({ a: { renamedFrom: 'b' }, b: {} })).toThrow('„b“ steht noch im schema');
  expect(refused({ a: { renamedFrom: 'c' }, b: { renamedFrom: 'c' } })).toThrow('nur in einen Datensatz');
});

test('an order that came while its dataset was missing fires its trigger later', () => {
  const { order, rebuild, pass, woken } = shopScene();
  const triggers = {
    neu: { when: { dataset: 'orders', changed: true as const }, instruction: 'Schreib dem Kunden.' },
  };
  rebuild({ orders: {} }, { triggers });
  order(1);
  pass(10);
  rebuild({ other: {} });
  for (const nr of [2, 3]) order(nr);
  pass(600);
  rebuild({ orders: {} }, { triggers });
  pass(600);
  expect(woken).toHaveLength(2);
  // The change starts from `[{"nr":1}]`, the value that the trigger last saw, and not from an
  // empty list. So the two orders that it missed arrive in one firing, and order 1 is not reported
  // again.
  expect(woken[1]?.text).toContain('[{"nr":1}] → [{"nr":1},{"nr":2},{"nr":3}]');
  rebuild({ orders: {} }, { triggers });
  pass(600);
  expect(woken).toHaveLength(2);
});

test('an order that came while the agent rebuilt the page reaches it under the new names', () => {
  const { ada, busy, order, rebuild, pass, woken } = shopScene();
  const on = (name: string, dataset: string) => ({
    triggers: { [name]: { when: { dataset, changed: true as const }, instruction: 'Schreib dem Kunden.' } },
  });
  rebuild({ orders: {} }, on('neu', 'orders'));
  busy.add(ada);
  order(1);
  pass(10);
  // The dataset and its trigger both change their names while the firing for order 1 waits for the
  // busy agent. It must still arrive, and only once.
  rebuild({ bestellungen: { renamedFrom: 'orders' } }, on('eingang', 'bestellungen'));
  busy.clear();
  pass(600);
  expect(woken.map(({ text }) => text)).toEqual([expect.stringContaining('{"nr":1}')]);

  busy.add(ada);
  order(2);
  pass(10);
  rebuild({ other: {} });
  order(3);
  busy.clear();
  pass(600);
  rebuild({ bestellungen: {} }, on('eingang', 'bestellungen'));
  pass(600);
  // Order 2 had fired before its dataset went, and order 3 came while it was missing, so they make
  // two firings. Each starts where the one before ended, which means that no order is lost or told
  // twice.
  expect(woken.slice(1).map(({ text }) => text)).toEqual([
    expect.stringContaining('[{"nr":1}] → [{"nr":1},{"nr":2}]'),
    expect.stringContaining('[{"nr":1},{"nr":2}] → [{"nr":1},{"nr":2},{"nr":3}]'),
  ]);
});

test("people's rules follow a renamed dataset, with their approval", () => {
  const { engine, live, addAgent, write, rebuild, pass, woken } = shopScene();
  const bo = addAgent('Bo');
  const when = { dataset: 'total', changed: true };
  createRule(engine.rules, 'art_1', { when, agent: bo, instruction: 'Sieh nach' }, OWNER_ID);
  createPush(engine.rules, 'art_1', { when: { dataset: 'total', op: '>', value: 3 } }, OWNER_ID);
  write('total', 1);
  rebuild({ summe: { renamedFrom: 'total' } });
  // The step from 1 to 4 passes the limit of the push and is also a change for the rule. Both were
  // made for `total` and must now watch `summe`.
  write('summe', 4);
  pass(600);
  expect(woken).toMatchObject([{ agentId: bo, text: expect.stringContaining('summe hat sich geändert') }]);
  expect(live.triggerStates(live.artifact('art_1'))).toMatchObject([{ needsApproval: false }]);
  expect(pushStatesFor(engine.rules, 'art_1', OWNER_ID)).toMatchObject([{ firedCount: 1 }]);
});

test('people read which of their own rules end because a new version leaves out the dataset', async () => {
  const { engine, live, store, ada, lines } = shopScene();
  const when = { dataset: 'total', op: '<', value: 5 };
  createRule(engine.rules, 'art_1', { label: 'Nachbestellen', when, instruction: 'Bestell' }, OWNER_ID);
  createPush(engine.rules, 'art_1', { label: 'Tee knapp', when }, OWNER_ID);
  const save = (datasets: LiveSchema['datasets']) => live.enable('art_1', { datasets }, ada);
  save({ orders: {}, notes: {}, summe: { renamedFrom: 'total' } });
  expect(await lines()).toEqual([]);
  // Both versions leave out `summe`. The second one shows that people are told of the ended rule
  // only once.
  for (const name of ['stock', 'shelf']) save({ orders: {}, notes: {}, [name]: {} });
  expect(await lines()).toEqual([
    expect.stringContaining('weckt niemanden mehr für „Nachbestellen“ (wenn summe < 5)'),
  ]);
  // The push is one person's own, so its end is reported in that person's chat with Norv and not
  // in the page's chat, which `lines` reads.
  const own = store.messages(store.norvChat(null, OWNER_ID)?.id ?? '').map(({ text }) => text);
  expect(own).toEqual([expect.stringContaining('„Tee knapp“ meldet sich nicht mehr')]);
});

test('a source does not replace orders, which come back after it', () => {
  const { live, order, rebuild, kept } = shopScene();
  order(1);
  rebuild({ notes: {} });
  rebuild({ orders: { source: { kind: 'norv', what: 'tasks' } } });
  order(2);
  // The dataset shows the source's tasks, of which this scene has none. Order 2 joins the kept
  // list instead of being written over by the source.
  expect([live.values('art_1').orders, kept()]).toEqual([[], [['orders', nrs(1, 2)]]]);
  rebuild({ orders: {} });
  expect([live.values('art_1').orders, kept()]).toEqual([nrs(1, 2), []]);
  // The dataset `orders` was closed to people before it had a source, and stays so.
  expect(() => userWrite(live, 'art_1', 'orders', [], { origin: 'page' })).toThrow('pflegt der Agent');
});
