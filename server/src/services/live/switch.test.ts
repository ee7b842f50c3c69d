/*
 * Tests what becomes of stored data, members, triggers and events when the schema of a live
 * artifact changes or live is switched off and on. Each test builds a scene around the artifact
 * `art_1`, calls `live.enable` with one schema after another and compares values, events and chat
 * messages. `pageWithApps` prepares a page with app data beside a person's list, and replaces
 * `syncSources` and `appAllConfirmed`, so its tests write app values themselves. Entries written
 * beside app data are held until a person decides about them, while entries from a page without
 * apps return on their own.
 */
import type { LiveSchema } from '@norv/shared/records/live';
import { expect, test, vi } from 'vitest';
import { triggerSlotKey } from '#db/store/live-artifact-keys.ts';
import { deleteChat } from '#engine/chats/delete-chat.ts';
import { datasetHistory } from './datasets/read.ts';
import { userWrite, writeDataset } from './datasets/write.ts';
import { decideKept, keptDatasets } from './held/kept.ts';
import type { LiveArtifacts } from './index.ts';
import { setMembers } from './members.ts';
import { normalizeSchema } from './schema.ts';
import { allSummaries, liveSummary } from './summary.ts';
import { setInstructions, setPinned } from './switch.ts';
import { liveScene } from './testing.ts';

test('data that people entered are kept but hidden while the schema does not contain their dataset', () => {
  const { live, store, write, eventsOf } = liveScene({
    datasets: { cards: { writable: 'user' }, total: {} },
  });
  // A person writes `cards`, while `total` comes from the scene's `write`. This difference decides
  // below which of the two values returns.
  userWrite(live, 'art_1', 'cards', ['Miete'], { origin: 'page' });
  write('total', 7);

  live.enable('art_1', normalizeSchema({ datasets: { other: {} } }));
  expect(eventsOf('artifact.data').slice(-2)).toMatchObject([
    { name: 'cards', dataset: null },
    { name: 'total', dataset: null },
  ]);
  // A second schema without `cards` shows that the hidden entries outlast more than one change.
  live.enable('art_1', normalizeSchema({ datasets: { third: {} } }));
  expect([live.values('art_1'), datasetHistory(live, 'art_1', 'cards')]).toEqual([{ third: null }, []]);
  expect(() => live.dataset('art_1', 'cards')).toThrow('gibt es nicht');
  expect(liveSummary(live, store.artifact('art_1')!)).toMatchObject({ freshness: 'empty', updated: null });

  live.enable('art_1', normalizeSchema({ datasets: { cards: {}, total: {} } }));
  // Only the person's entry is back. `total` is in the schema again, but its value is gone.
  expect(live.values('art_1')).toEqual({ cards: ['Miete'], total: null });
  expect(datasetHistory(live, 'art_1', 'cards')).toMatchObject([{ value: ['Miete'] }]);
  // The revision continues from the person's first write, 1, instead of starting again.
  expect(userWrite(live, 'art_1', 'cards', [], { origin: 'user' }).rev).toBe(2);
});

const mail = (tool: string): LiveSchema['datasets'][string] => ({ source: { kind: 'app', tool, input: {} } });

const undecided = (live: LiveArtifacts) => keptDatasets(live, live.artifact('art_1'), { undecided: true });

/** A page with one app per given dataset, and the list `cards` to which a person has added 41 cards. */
function pageWithApps(apps: Record<string, string>) {
  const scene = liveScene({ datasets: { cards: { writable: 'user' } } });
  const { live, store } = scene;
  const edit = (value: unknown) =>
    userWrite(live, 'art_1', 'cards', value, { origin: 'page', gesture: true });
  const tools = Object.entries(apps).map(([name, tool]) => [name, mail(tool)]);
  const schema: LiveSchema = { datasets: { ...Object.fromEntries(tools), cards: { writable: 'user' } } };
  // The replaced `syncSources` stores no source rows. The real `appAllConfirmed` would then find
  // no row for an app dataset and return false, so it is replaced too.
  vi.spyOn(live, 'syncSources').mockReturnValue({ added: [], changed: [], removed: [] });
  vi.spyOn(live, 'appAllConfirmed').mockReturnValue(true);
  // The first 40 cards are entered before the page has apps. The full list of 41 follows after the
  // app values are stored, so the latest edit was made beside app data.
  edit(CARDS.slice(0, 40));
  live.enable('art_1', schema);
  for (const name of Object.keys(apps)) {
    writeDataset(live, 'art_1', name, 'set', 'geheim', { origin: 'app', actor: null });
  }
  edit(CARDS);
  // Reads the table directly, so rows that the page doesn't show, such as `~held:cards`, appear as
  // well.
  const rows = () => store.db.prepare('SELECT name FROM artifact_data ORDER BY name').pluck().all();
  return { ...scene, schema, edit, rows };
}

/**
 * The ids run from 0 to 40. The constant may stand below `pageWithApps` because it is read only
 * when a test calls that function.
 */
const CARDS = Array.from({ length: 41 }, (_, id) => ({ id, title: `Karte ${id}` }));

test('app data are deleted when the schema no longer uses their tool', () => {
  const { live, schema, rows } = pageWithApps({ a: 'x', b: 'y' });
  // Enabling the same schema again must not delete or hold anything.
  live.enable('art_1', schema);
  expect(rows()).toEqual(['a', 'b', 'cards']);
  // Only `b` gets another tool, yet the value of `a` goes as well, and the person's list moves to
  // `~held:cards`.
  live.enable('art_1', { datasets: { ...schema.datasets, b: mail('z') } });
  expect(rows()).toEqual(['~held:cards']);
});

test.each([
  ['without the app', {}],
  ['with another tool', { mails: mail('other') }],
])('entries of a page %s are held until a person keeps them', async (_, apps) => {
  const { live, store, chat, ada, edit, write, eventsOf } = pageWithApps({ mails: 'x' });
  // The last writer does not make the entries its own.
  write('cards', [...CARDS, { id: 41, title: 'Karte von Ada' }]);
  live.enable('art_1', { datasets: { ...apps, cards: { writable: 'user' } } });

  const note = '„Brett“: Deine Einträge in „cards“ sind noch da. Öffne die Seite und übernimm sie.';
  // Exactly one message is expected, although two datasets lose their values.
  expect(store.messages(chat.id).map(({ text }) => text)).toEqual([note]);
  expect(live.heldText(store.artifact('art_1')!)).toBe(note);
  // To the page, the dataset looks as if it had never been written.
  expect(live.dataset('art_1', 'cards')).toMatchObject({ value: null, rev: 0 });
  const removed = eventsOf('artifact.data').filter(({ dataset }) => dataset === null);
  expect(removed.map(({ name }) => name).sort()).toEqual(['cards', 'mails']);
  // Joins what an agent can read with the list of datasets. No card title may appear in either
  // while the entries are held.
  const read = live.readText('art_1', ada) + live.entriesText('art_1', ada, 'cards', 1);
  expect(read + JSON.stringify(live.datasets('art_1'))).not.toContain('Karte');
  // As long as the decision is open, a new list, a reset to null and an append are refused.
  // Otherwise new data would stand beside entries that nobody has decided about.
  for (const value of [[{ id: 50 }], null]) expect(() => edit(value)).toThrow('noch nicht entschieden');
  expect(() => write('cards', { id: 50 }, 'append')).toThrow('noch nicht entschieden');

  const [held] = undecided(live);
  // The 41 cards of the person plus the one from Ada: her later write doesn't keep the list from
  // being held as a whole.
  expect(held?.value).toHaveLength(42);
  // The caller passes the `updated` time of the entries it has seen. A time that doesn't match is
  // refused, so nobody decides about a state that they haven't looked at.
  const decide = (updated: string) =>
    decideKept(live, 'art_1', 'cards', { into: 'cards', updated }, 'usr_owner');
  expect(() => decide('früher')).toThrow('inzwischen geändert');
  expect(decide(held!.updated)).toEqual([]);
  expect(live.values('art_1').cards).toHaveLength(42);
  expect(eventsOf('artifact.data').at(-1)?.dataset?.value).toHaveLength(42);
  const entries = store.db.prepare(`SELECT count(*) FROM artifact_data_history WHERE name = 'cards'`);
  // As many entries as there were writes to `cards`: 40 cards, 41 cards, then Ada's 42.
  expect(entries.pluck().get()).toBe(3);
  // The revision goes on from the earlier writes, although the dataset showed 0 while its entries
  // were held.
  expect(edit([]).rev).toBe(5);
  // A decision is final: the same call that succeeded above is now refused.
  expect(() => decide(held!.updated)).toThrow('schon entschieden');
});

test('entries are held when their dataset gets a source, and can be kept when it goes', () => {
  const { live, schema, edit } = pageWithApps({ mails: 'x' });
  live.enable('art_1', { datasets: { ...schema.datasets, cards: mail('x') } });
  writeDataset(live, 'art_1', 'cards', 'set', 'geheim', { origin: 'app', actor: null });
  // While the source fills `cards`, there is nothing for the person to decide.
  expect(undecided(live)).toEqual([]);
  live.enable('art_1', normalizeSchema({ datasets: { cards: {} } }));
  const [held] = undecided(live);
  // The person's list is offered, not the value that the app wrote into the same dataset.
  expect(held?.value).toEqual(CARDS);
  decideKept(live, 'art_1', 'cards', { into: 'cards', updated: held!.updated }, 'usr_owner');
  expect(edit([]).value).toEqual([]);
});

// `origin` serves both as the kind of the source and as the origin of the write that fills the
// dataset.
test.each([
  ['app', mail('x')],
  ['norv', { source: { kind: 'norv', what: 'tasks' } }],
] as const)('a list from a time without apps comes back when its %s source goes', (origin, dataset) => {
  const { live, store } = liveScene({ datasets: { cards: { writable: 'user' } } });
  vi.spyOn(live, 'syncSources').mockReturnValue({ added: [], changed: [], removed: [] });
  // No app was on the page when the person wrote this list. That is why it returns below without a
  // decision or a message, unlike the entries from `pageWithApps`.
  userWrite(live, 'art_1', 'cards', CARDS, { origin: 'user' });
  live.enable('art_1', { datasets: { cards: dataset } });
  writeDataset(live, 'art_1', 'cards', 'set', ['fremd'], { origin, actor: null });
  live.enable('art_1', normalizeSchema({ datasets: { cards: {} } }));
  // The source's own value, `fremd`, must not remain.
  expect(live.values('art_1').cards).toEqual(CARDS);
  expect([undecided(live), store.messages(live.artifact('art_1').chatId)]).toEqual([[], []]);
  expect(userWrite(live, 'art_1', 'cards', [], { origin: 'user' }).value).toEqual([]);
});

test('held entries wait while the schema leaves their dataset out, and can be deleted', () => {
  const { live, store, ada, rows } = pageWithApps({ mails: 'x' });
  live.enable('art_1', { datasets: { other: {} } });
  // The agent gets this notice instead of the entries, even though the schema no longer contains
  // `cards`.
  expect(live.entriesText('art_1', ada, 'cards', 1)).toBe(
    '„cards“ liest nur der Nutzer, unter „Live“ über der Seite.',
  );
  // The person isn't asked yet, because the schema has no dataset `cards` that could take the
  // entries.
  expect([undecided(live), store.messages(live.artifact('art_1').chatId)]).toEqual([[], []]);
  live.enable('art_1', { datasets: { cards: { source: { kind: 'norv', what: 'tasks' } } } });
  writeDataset(live, 'art_1', 'cards', 'set', [], { origin: 'norv', actor: null });
  live.enable('art_1', normalizeSchema({ datasets: { cards: {} } }));
  // The message comes only now that `cards` is back without a source, and only once over the three
  // schema changes.
  expect(store.messages(live.artifact('art_1').chatId)).toHaveLength(1);
  const [{ updated = '' } = {}] = undecided(live);
  // With `into: null` the entries are discarded instead of being moved into a dataset. The row
  // `~held:cards` is gone afterwards.
  decideKept(live, 'art_1', 'cards', { into: null, updated }, 'usr_owner');
  expect(rows()).toEqual(['cards']);
});

test('a schema adds the agents that it names for the first time, but not those that a person has removed', () => {
  const { live, store, ada, addAgent } = liveScene();
  const [bo, cem] = [addAgent('Bo'), addAgent('Cem')];
  const members = () => live.members(store.artifact('art_1')!).map(({ agentId }) => agentId);
  live.enable('art_1', { datasets: { a: { owner: bo } } });
  expect(members()).toEqual([ada, bo]);
  setMembers(live, 'art_1', { add: [], remove: ['@bo'] }, 'human');
  // Names Bo again, whom a person has just removed, and Cem for the first time, as the agent of an
  // action.
  live.enable('art_1', {
    datasets: { a: { owner: bo } },
    actions: { go: { instruction: 'Los', agent: cem } },
  });
  expect(members()).toEqual([ada, cem]);
  // Bo is still named as owner but is no longer a member, so the work goes to Ada.
  expect(live.team(live.artifact('art_1')).workerFor(bo).agentId).toBe(ada);
});

test('new triggers start with the current state, and a new schedule does not catch up earlier times', () => {
  const { live, store, write } = liveScene({ datasets: { n: {} } });
  // Written before the triggers exist. 12 is above 10, so `high` starts as true, and `none` starts
  // as false because the number has no `a`.
  write('n', 12);
  const schema = (at: string): LiveSchema => ({
    datasets: { n: {} },
    triggers: {
      high: { when: { dataset: 'n', op: '>', value: 10 }, instruction: 'x' },
      none: { when: { dataset: 'n', path: 'a', op: 'notEmpty' }, instruction: 'x' },
      same: { when: { schedule: 'täglich 06:00' }, instruction: 'x' },
      moved: { when: { schedule: at }, instruction: 'x' },
    },
  });
  live.enable('art_1', schema('täglich 07:00'));
  expect([live.ruleState('art_1', 'high'), live.ruleState('art_1', 'none')]).toEqual([true, false]);
  // Only `same` and `moved` are in the schema, and only the time of `moved` changes. `gone` stands
  // for a trigger that the schema has dropped, and the names with `~` are not from the schema at
  // all.
  const names = ['same', 'moved', 'gone', '~u:mine', '~push:mine'];
  for (const name of names) store.writeSetting(triggerSlotKey('art_1', name));
  // Ids contain "_", which must not work as a wildcard.
  store.writeSetting(triggerSlotKey('artX1', 'same'));
  live.setRuleState('art_1', 'gone', true);
  live.setRuleState('art_1', '~u:mine', true);
  const slots = () => store.heartbeatKeys('trigger:').map((key) => key.slice('trigger:'.length));

  live.enable('art_1', schema('täglich 08:00'));
  // The slot of `moved` is gone because its time went from 07:00 to 08:00, while `same` keeps its
  // slot. The similar id `artX1` must stay untouched.
  expect(slots()).toEqual(['artX1:same', 'art_1:same', 'art_1:~push:mine', 'art_1:~u:mine']);
  expect([live.ruleState('art_1', 'gone'), live.ruleState('art_1', '~u:mine')]).toEqual([null, true]);
  live.disable('art_1');
  // `disable` removes the slots of `same` and `~u:mine` but leaves `~push:mine`.
  expect(slots()).toEqual(['artX1:same', 'art_1:~push:mine']);
  // The counts of notifications are reset only when a person switches live off.
  live.setLive('art_1', true);
  live.setLive('art_1', false);
  expect(slots()).toEqual(['artX1:same']);
});

test('setting up an artifact fires no triggers until its last event, and changes nothing if it fails', () => {
  const { live, store, engine } = liveScene({ datasets: { a: {} } });
  const quiet: [string, boolean][] = [];
  // Records at the moment of each event whether triggers are held back, since the state after
  // `enable` would not show it.
  engine.bus.on('event', ({ type }) => quiet.push([type, live.quietNow('art_1')]));
  // Writes a value in the middle of `enable`, as a source would, so that an `artifact.data` event
  // falls into the setup.
  const sync = vi.spyOn(live, 'syncSources').mockImplementation(() => {
    writeDataset(live, 'art_1', 'b', 'set', 1, { origin: 'norv', actor: null });
    return { added: [], changed: [], removed: [] };
  });
  live.enable('art_1', { datasets: { b: {} } });
  expect(quiet).toEqual([
    ['artifact.data', true],
    ['artifact.updated', true],
    ['artifact.summary', true],
    ['artifact.trigger', true],
  ]);
  expect([live.quietNow('art_1'), datasetHistory(live, 'art_1', 'b')]).toEqual([false, []]);

  sync.mockImplementation(() => {
    throw new Error('kaputt');
  });
  expect(() => live.enable('art_1', { datasets: { c: {} } })).toThrow('kaputt');
  // The schema and value from the first call are still there, so the failed call left nothing half
  // done.
  expect([Object.keys(store.artifact('art_1')?.schema?.datasets ?? {}), live.values('art_1')]).toEqual([
    ['b'],
    { b: 1 },
  ]);
  // The failed call sent no events, the count is still 4, and the quiet phase has ended despite
  // the error.
  expect([quiet.length, live.quietNow('art_1')]).toEqual([4, false]);
});

test('a person can switch live off and on, pin the page and store instructions', () => {
  const { engine, live, store, chat, ada } = liveScene();
  expect(() => live.setLive('art_1', true)).toThrow('war nie live');
  expect(() => setPinned(live, 'art_1', true)).toThrow('„Brett“ ist kein Live-Artefakt.');
  live.enable('art_1', { datasets: { a: { writable: 'user' } } });
  userWrite(live, 'art_1', 'a', 1, { origin: 'user' });
  expect(setPinned(live, 'art_1', true).pinned).toBe(true);
  // The input has 5001 characters with the leading space. Longer instructions are cut to 4000 and
  // not refused.
  expect(setInstructions(live, 'art_1', ` ${'x'.repeat(5000)}`).instructions).toHaveLength(4000);
  expect(live.setLive('art_1', false)).toMatchObject({ liveOff: true });
  // Switched off, the page has neither datasets nor a summary, but its value is still stored and
  // returns below.
  expect([live.datasets('art_1'), allSummaries(live)]).toEqual([[], []]);
  expect(() => live.setLive('art_1', false)).toThrow('kein Live-Artefakt');
  live.setLive('art_1', true);
  expect(live.values('art_1')).toEqual({ a: 1 });
  const { replacement } = deleteChat(engine, chat.id);
  live.setLive('art_1', true);
  // After its chat was deleted, the page can be live again and belongs to the replacement chat.
  expect(live.artifact('art_1').chatId).toBe(replacement?.id);

  const note = { id: 'art_2', agentId: ada, chatId: chat.id, title: 'Notiz', path: '/2', bytes: 1 };
  store.createArtifact({ ...note, kind: 'markdown' });
  expect(() => live.enable('art_2', { datasets: { a: {} } })).toThrow('Live geht nur bei HTML-Seiten.');
});
