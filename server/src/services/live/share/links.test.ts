/*
 * Checks share links end to end on a test engine: a scene saves a live page, creates links on it
 * and reads them as a visitor would, through the frame page with its ticket and through the data
 * document. Between two reads, the tests change the schema, the values, the chat or the clock, and
 * compare what the same token still yields. They also check what people and agents are told about
 * a link. The detection of datasets that a page reads and the cache of data documents are tested
 * on their own, without a link.
 */
import type { LiveSchema } from '@norv/shared/records/live';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { testAgent, testRound } from '#db/store/testing.ts';
import { testEngine } from '#engine/testing.ts';
import { userWrite, writeDataset } from '../datasets/write.ts';
import { passOn } from '../pass-on.ts';
import { refreshNorvSource } from '../sources/internal.ts';
import { saveLivePage } from '../testing.ts';
import { DataDocuments } from './documents.ts';
import {
  createLink,
  listLinks,
  newLinkDatasets,
  revokeAllLinks,
  revokeLink,
  shareDatasets,
} from './links.ts';
import { shownByPage } from './page-datasets.ts';
import type { ShareReply } from './types.ts';

/** A live page with its file and functions to create and open links. */
async function linkScene(datasets: LiveSchema['datasets']) {
  const scene = testEngine();
  const { engine, clock } = scene;
  const { live, share } = engine;
  const { id, chatId } = await saveLivePage(engine, { datasets });
  // Without `chosen`, the link takes the datasets that the page shows, as `createLink` does by
  // itself.
  const create = (person = OWNER_ID, chosen?: string[]) => {
    const linkId = createLink(share, id, '', person, chosen);
    // `createLink` returns only the id, so the token is taken from the listed address. With an
    // empty base this is `/share/<artifact id>/<token>`, and the last segment is the token.
    const token =
      listLinks(share, id, '')
        .find((link) => link.id === linkId)
        ?.url?.split('/')
        .at(-1) ?? '';
    return { linkId, token };
  };
  // A refused reply becomes its bare status. In `received`, a 404 for the data document is then
  // parsed as the number 404, whose `data` is undefined, so that a refusal shows up in the
  // comparison and does not throw here.
  const bodyOf = (reply: ShareReply) => (reply.status === 200 ? reply.body : reply.status);
  return {
    ...scene,
    ...{ live, share, store: engine.store, id, chatId, create },
    write: (name: string, value: unknown) =>
      writeDataset(live, id, name, 'set', value, { origin: 'agent', actor: null }),
    // The visitor is `v` unless a test names another one, which matters only where the limits for
    // each visitor are tested.
    frame: (token: string, visitor = 'v') => share.frame(id, token, visitor, 'norv.example', false),
    data: (token: string, etag: string | null = null) => share.data(id, token, 'v', etag),
    /** Returns the data that a visitor receives, first in the page itself and then in the data document. */
    received(token: string): unknown[] {
      // Follows the path of a browser: the frame page contains a ticket, the ticket opens the
      // artifact's page, and that page carries its first data as JSON in the element `norv-data`.
      // Two equal entries in the result show that the page and the data document apply the same
      // release.
      const frame = String(bodyOf(share.frame(id, token, 'v', 'norv.example', false)));
      const [, ticket = ''] = /\/share-page\/([\w-]+)/.exec(frame) ?? [];
      const page = String(bodyOf(share.page(ticket)));
      const [, boot = '{}'] = /id="norv-data">(.*?)<\/script>/.exec(page) ?? [];
      const document = JSON.parse(String(bodyOf(share.data(id, token, 'v', null))));
      return [JSON.parse(boot).data, document.data];
    },
    passSeconds(seconds: number) {
      // Sets a new date and does not change the old one, so dates that were handed out before keep
      // their time.
      clock.now = new Date(clock.now.getTime() + seconds * 1000);
    },
  };
}

/**
 * A dataset from an app. Its presence also keeps user-writable datasets of the same page out of
 * links, which the first two tests rely on.
 */
const MAILS = { source: { kind: 'app', tool: 'gmail__search', input: {} } } as const;

test('a link shows the released datasets, but never app data', async () => {
  // Only `a` can be shared here: `mails` comes from an app, and `notes` is writable by the user on
  // a page that has an app source.
  const scene = await linkScene({ a: {}, mails: MAILS, notes: { writable: 'user' } });
  const { live, share, id, create, write, received } = scene;
  const { token, linkId } = create();
  write('a', 1);
  userWrite(live, id, 'notes', 'privat', { origin: 'user' });
  writeDataset(live, id, 'mails', 'set', ['geheim'], { origin: 'app', actor: null });
  expect(received(token)).toEqual([{ a: 1 }, { a: 1 }]);
  expect(listLinks(share, id, '')).toMatchObject([{ name: 'Link 1', datasets: ['a'], unshared: [] }]);
  // Both names are in the schema, so the refusal comes from the second check in `assertShareable`
  // and not from the one for unknown names.
  for (const name of ['mails', 'notes']) {
    expect(() => shareDatasets(share, id, linkId, [name], OWNER_ID)).toThrow(
      'die teilt ein Nur-lesen-Link nie',
    );
  }

  // `a` keeps its name but gets another source than the one it was released with, and `later` is
  // new. The link therefore shows neither, and both are reported as unshared.
  live.enable(id, { datasets: { a: { source: { kind: 'norv', what: 'costs' } }, later: {} } });
  expect(received(token)).toEqual([{}, {}]);
  expect(listLinks(share, id, '')[0]?.unshared).toEqual(['a', 'later']);
  expect(live.unshared(id)).toEqual(['a', 'later']);
  // The name is given twice but released once. `later` has no value yet and appears as null, while
  // `a` stays hidden because nobody has released its new source.
  shareDatasets(share, id, linkId, ['later', 'later'], OWNER_ID);
  expect(received(token)).toEqual([{ later: null }, { later: null }]);
});

test('people and visitors read that a link no longer shows a list, after the page got app data', async () => {
  const { live, store, id, chatId, create, data, received } = await linkScene({
    orders: { writable: 'user' },
  });
  const { token } = create();
  userWrite(live, id, 'orders', ['Tisch'], { origin: 'user' });
  // Tells whether the data document says that something is missing from it. A refused request
  // counts as false.
  const isPartial = () => {
    const reply = data(token);
    return reply.status === 200 && JSON.parse(reply.body).partial;
  };
  expect([received(token), isPartial()]).toEqual([[{ orders: ['Tisch'] }, { orders: ['Tisch'] }], false]);
  // The second save changes nothing, so it must not announce the loss of `orders` again. The count
  // at the end of the test checks this.
  for (let saves = 0; saves < 2; saves++) {
    live.enable(id, { datasets: { orders: { writable: 'user' }, mails: MAILS } });
  }
  expect([received(token), isPartial()]).toEqual([[{}, {}], true]);
  // The message may arrive after the saves have returned, so the test polls for it before it
  // counts.
  await expect
    .poll(() => store.messages(chatId).map(({ text }) => text))
    .toContainEqual(expect.stringContaining('sieht „orders“ nicht mehr'));
  expect(store.messages(chatId).filter(({ text }) => text.includes('sieht „orders“'))).toHaveLength(1);
});

test('a link gives out what the page shows, or what the person chose, and says so only of new data', async () => {
  const { engine, live, share, id, create, write, received } = await linkScene({ a: {}, b: {}, intern: {} });
  // Passing the artifact id saves a new version of the same page, so links and values from before
  // still belong to it.
  const save = (content: string) =>
    saveLivePage(engine, { datasets: { a: {}, b: {}, intern: {}, neu: {} } }, { artifactId: id, content });
  // The script reads `b` by destructuring and `a` by subscribing. `intern` occurs only as a class
  // name, which does not count as showing the dataset.
  await save("<script>const { b } = norv.data(); norv.subscribe('a', draw)</script><p class='intern'>");
  for (const name of ['a', 'b', 'intern']) write(name, name);
  expect(newLinkDatasets(share, id)).toEqual([
    { name: 'a', onPage: true },
    { name: 'b', onPage: true },
    { name: 'intern', onPage: false },
    { name: 'neu', onPage: false },
  ]);
  expect(received(create().token)).toEqual([
    { a: 'a', b: 'b' },
    { a: 'a', b: 'b' },
  ]);
  // The page shows `a`, but this link leaves it out, so `a` is recorded as declined. That is why
  // `unshared` is empty for the second link although it does not show `a`.
  createLink(share, id, 'Lager', OWNER_ID, ['b', 'intern']);
  expect(listLinks(share, id, '')).toMatchObject([
    { datasets: ['a', 'b'], unshared: [] },
    { datasets: ['b', 'intern'], unshared: [] },
  ]);
  // `neu` was not on the page when the links were created, so it is neither released nor declined
  // and gets reported. `a` is not reported, because the first link shows it and the second has
  // declined it.
  await save("<script>norv.subscribe('a', draw); norv.subscribe('neu', draw)</script>");
  expect(live.unshared(id)).toEqual(['neu']);
});

test('a link follows renamed data, and never shows others under the name of released ones', async () => {
  const { live, id, create, write, received } = await linkScene({ a: {}, intern: {} });
  const { token } = create(OWNER_ID, ['a']);
  for (const name of ['a', 'intern']) write(name, name);
  // Two renames in one save: the released data move from `a` to `b`, and the unreleased `intern`
  // takes over the free name `a`. A release that went by name alone would now give out `intern`.
  live.enable(id, { datasets: { b: { renamedFrom: 'a' }, a: { renamedFrom: 'intern' } } });
  expect(live.values(id)).toEqual({ b: 'a', a: 'intern' });
  expect(received(token)).toEqual([{ b: 'a' }, { b: 'a' }]);
  // Now the released data move to the name that unreleased data hold, and the link shows nothing
  // under it.
  live.enable(id, { datasets: { a: { renamedFrom: 'b' } } });
  expect(received(token)).toEqual([{}, {}]);
});

test('a link goes on showing renamed data if the agent gives their former name again', async () => {
  const { live, id, create, write, received } = await linkScene({ a: {} });
  const { token } = create();
  write('a', 1);
  // In the second save there is no `a` left to rename. The repeated `renamedFrom` must neither
  // drop the release of `b` nor move it.
  for (let saves = 0; saves < 2; saves++) live.enable(id, { datasets: { b: { renamedFrom: 'a' } } });
  expect(received(token)).toEqual([{ b: 1 }, { b: 1 }]);
});

test('a link does not show a dataset that the person left out, also if released data join it while it is empty', async () => {
  const { engine, live, id, create, write, received } = await linkScene({ a: {}, intern: {} });
  // The page reads both datasets, so `intern` is offered for the link. Leaving it out below is
  // thus a decision against it.
  const content = '<script>draw(norv.data("a"), norv.data("intern"))</script>';
  await saveLivePage(engine, { datasets: { a: {}, intern: {} } }, { artifactId: id, content });
  const { token } = create(OWNER_ID, ['a']);
  write('a', ['Termin']);
  // `intern` is still empty when the released data of `a` move into it. What is written there
  // afterwards belongs to a dataset that the person left out, so the link must not show it.
  live.enable(id, { datasets: { intern: { renamedFrom: 'a' } } });
  write('intern', ['Maier zahlt nie']);
  expect(received(token)).toEqual([{}, {}]);
});

// Only reading counts. `norv.set` does not show a dataset, and neither does a name in plain text
// or as a key of a drawn object. Using the whole result of `norv.data()` without names counts as
// reading every dataset.
test.each([
  ['norv.data("preis")', ['preis']],
  ['const d = norv.data(); draw(d.preis, d?.lager)', ['preis', 'lager']],
  ['for (const name of [`preis`]) norv.subscribe(name, draw)', ['preis']],
  [
    'const all = { preis: {}, lager: {} }; for (const name in all) norv.subscribe(name, draw)',
    ['preis', 'lager'],
  ],
  ['const d = norv.data(); draw({ lager: d.preis })', ['preis']],
  ["norv.set('preis', 1); norv.subscribe('lager', draw)", ['lager']],
  ['Object.entries(norv.data()).forEach(draw)', ['preis', 'lager']],
  ['</script><p data-set="lager">preis</p><script>', ['lager']],
  ['draw(1)', []],
])('the page shows the datasets that %s reads', (script, expected) => {
  // The row is wrapped in a script element, so the row that starts with a closing tag tests markup
  // outside of scripts.
  expect(shownByPage(`<script>${script}</script>`, ['preis', 'lager'])).toEqual(expected);
});

test("a link shows only the tasks and routines of the artifact's own chat", async () => {
  const source = (what: 'tasks' | 'routines') => ({ source: { kind: 'norv', what } }) as const;
  const scene = await linkScene({ tasks: source('tasks'), routines: source('routines') });
  const { engine, live, store, id, chatId, create, received } = scene;
  const { agent, chat } = testAgent(store, { name: 'Eva' });
  for (const [title, place] of [
    ['Hier', chatId],
    ['Anderswo', chat.id],
  ] as const) {
    // Both entries have the same workspace and agent and differ only in title and chat, so only
    // the chat can decide what the link shows.
    const shared = { workspaceId: engine.workspaceId, agentId: agent.id, chatId: place, title };
    store.createTask({ ...shared, description: '' });
    const when = { schedule: 'täglich 08:00', alsoAtNight: false, messageId: null, trigger: 'time' } as const;
    store.createRoutine({ ...shared, ...when, kind: 'agent', text: '' });
  }
  // Each dataset is named after its kind, hence the same word twice.
  for (const kind of ['tasks', 'routines'] as const) refreshNorvSource(live, id, kind, kind);
  // The stored values contain the entries of both chats. Those of the other chat are thus left out
  // on the way to the visitor and not when the values are stored.
  expect(live.values(id)).toMatchObject({ tasks: [{}, {}], routines: [{}, {}] });
  const own = { tasks: [{ title: 'Hier' }], routines: [{ title: 'Hier' }] };
  const [page, document] = received(create().token);
  // `toMatchObject` also compares the lengths of arrays, so a second task or routine would fail
  // here.
  expect([page, document]).toMatchObject([own, own]);
  expect(JSON.stringify([page, document])).not.toContain('Anderswo');
});

test('a request for unchanged data reads no values, and writes to hidden datasets are no change', async () => {
  const { live, store, id, create, write, data } = await linkScene({ a: {}, b: {} });
  const { token } = create();
  // `hidden` is added after the link was created, so the link does not release it.
  live.enable(id, { datasets: { a: {}, b: {}, hidden: {} } });
  write('a', 'x'.repeat(1000));
  const first = data(token);
  const etag = first.status === 200 ? (first.etag ?? '') : '';
  write('hidden', 1);

  // The renamed column makes every attempt to read the values fail.
  store.db.exec('ALTER TABLE artifact_data RENAME COLUMN value TO away');
  // The answer is 304 although no value can be read, and although `hidden` was written in between.
  // The comparison of the etag thus needs neither the values nor the hidden dataset.
  expect(data(token, etag)).toEqual({ status: 304, etag });
  // Proves that the renamed column really breaks access to the values. Without this, the 304 above
  // would show nothing.
  expect(() => write('a', 2)).toThrow('value');
  store.db.exec('ALTER TABLE artifact_data RENAME COLUMN away TO value');
  write('a', 2);
  expect(data(token, etag)).toMatchObject({ status: 200, body: expect.stringContaining('"a":2') });
});

test('a ticket opens the page only once, within a minute and in its own version', async () => {
  const scene = await linkScene({ a: {} });
  const { engine, share, id, create, frame, passSeconds } = scene;
  const { token } = create();
  const ticket = () => {
    const reply = frame(token);
    // Returns an empty string if the frame was refused or contains no ticket.
    return (reply.status === 200 && /\/share-page\/([\w-]+)/.exec(reply.body)?.[1]) || '';
  };
  const used = ticket();
  expect([share.page(used).status, share.page(used).status]).toEqual([200, 404]);
  const late = ticket();
  // A ticket is already too old after exactly 60 seconds.
  passSeconds(60);
  expect(share.page(late).status).toBe(404);
  const old = ticket();
  // The ticket was given out for the former version of the page, so saving a new one ends it,
  // although it is unused and fresh.
  await saveLivePage(engine, { datasets: { a: {} } }, { artifactId: id, content: '<p>Neu</p>' });
  expect(share.page(old).status).toBe(404);
  // Revoking a link also ends the tickets that were given out before.
  const revoked = ticket();
  revokeLink(share, id, listLinks(share, id, '')[0]?.id ?? '', OWNER_ID);
  expect(share.page(revoked).status).toBe(404);
});

test('a link ends when it is revoked, when live is switched off, or when its creator loses access', async () => {
  const { engine, live, store, share, id, create, data } = await linkScene({ a: {} });
  const [first, second] = [create(), create()];
  revokeLink(share, id, first.linkId, OWNER_ID);
  expect([data(first.token).status, data(second.token).status]).toEqual([404, 200]);
  // Switching live off deletes the links, so switching it on again brings back neither the token
  // nor the list entry.
  live.setLive(id, false);
  live.setLive(id, true);
  expect([data(second.token).status, listLinks(share, id, '')]).toEqual([404, []]);
  // The list is empty at this point, so ten links fit and the eleventh is refused.
  for (let count = 0; count < 10; count++) create();
  expect(create).toThrow('Höchstens 10 Links pro Artefakt');

  const mia = store.addUser('Mia');
  const round = testRound(store, OWNER_ID, [mia], []);
  store.db.prepare('UPDATE artifacts SET chat_id = ?').run(round);
  // Makes room below the limit of ten, so that Mia can create a link.
  revokeAllLinks(share, id);
  const { token } = create(mia);
  expect(data(token).status).toBe(200);
  // Mia's link stays in the list, but it stops working as soon as she is no longer in the round.
  // Its record alone does not make a link valid.
  store.setRoundPerson(round, mia, false);
  expect(data(token).status).toBe(404);
  expect(listLinks(engine.share, id, '')).toHaveLength(1);
});

test('everybody who writes on a page learns that strangers read it', async () => {
  const { live, share, store, id, chatId, create } = await linkScene({ a: {}, b: {}, intern: {} });
  const { linkId } = create(OWNER_ID, ['a']);
  // Both texts must carry the warning, the one about the page and the one for the whole prompt.
  for (const text of [live.contextText(id), live.promptText(live.artifact(id).agentId, OWNER_ID)]) {
    expect(text).toMatch(/\ba \([^)]*auch Fremde lesen hier mit.* den festen Text der Seite/);
  }
  // `b` and `intern` are not released, so their lines must not mention strangers.
  expect(live.contextText(id)).not.toMatch(/- (b|intern) \([^)]*Fremde/);

  const round = testRound(store, OWNER_ID, [store.addUser('Mia')], []);
  // Moves the page from a chat with one person to a round. The link above was created before that,
  // so the old chat has received no message.
  store.db.prepare('UPDATE artifacts SET chat_id = ?').run(round);
  create(OWNER_ID, ['a', 'b']);
  // The second message names only `intern`, the dataset that was added, and not the whole release
  // of the link.
  shareDatasets(share, id, linkId, ['intern'], OWNER_ID);
  const told = (chat: string) => store.messages(chat).flatMap(({ text }) => text || []);
  expect(told(chatId)).toEqual([]);
  expect(told(round)).toEqual([
    expect.stringContaining('liest ohne Anmeldung alles in „a“ und „b“, auch was noch dazukommt.'),
    expect.stringContaining('alles in „intern“'),
  ]);
});

test('a link does not show the figures of the person who gets the page from a colleague', async () => {
  const { live, store, id, create, write, received } = await linkScene({
    a: {},
    team: { source: { kind: 'norv', what: 'agents' } },
  });
  const { token } = create(OWNER_ID, ['a', 'team']);
  write('a', 1);
  // `Ada` is an agent of the owner, so the link shows the owner's figures as long as the page is
  // theirs.
  expect(JSON.stringify(received(token))).toContain('Ada');

  const mia = store.addUser('Mia');
  const { chat } = testAgent(store, { name: 'Steuern', visibility: 'private' }, mia);
  // The schema still names the same source afterwards, but the values now describe the agents of
  // Mia, one of them private. The release given by the owner must not cover them, while `a` stays
  // visible.
  passOn(live, live.artifact(id), { chatId: chat.id, from: OWNER_ID, to: mia });
  expect(JSON.stringify(live.values(id))).toContain('Steuern');
  expect(received(token)).toEqual([{ a: 1 }, { a: 1 }]);
  expect(live.unshared(id)).toEqual(['team']);
});

test('visitors and links have separate limits, and refused requests do not count', async () => {
  const { share, id, create, frame, passSeconds } = await linkScene({ a: {} });
  const { token } = create();
  // Counts only the successful requests, so 40 attempts can yield fewer.
  const opened = (visitor: string, times: number) =>
    Array.from({ length: times }, () => frame(token, visitor)).filter(({ status }) => status === 200).length;
  // Each visitor gets 30 pages a minute and the link 120, so the fifth visitor is refused at once.
  // If refused requests counted too, the first three visitors would use up 3 × 40 = 120, and the
  // fourth would get nothing.
  expect([opened('a', 40), opened('b', 40), opened('c', 40), opened('d', 40), opened('e', 1)]).toEqual([
    30, 30, 30, 30, 0,
  ]);
  // The 120 opened pages raise `opens` only by one. Opening the link again after 61 seconds raises
  // it to 2.
  expect(listLinks(share, id, '')[0]?.opens).toBe(1);
  passSeconds(61);
  expect([opened('a', 40), listLinks(share, id, '')[0]?.opens]).toEqual([30, 2]);
});

test('the cached data documents stay within their size limit, and the least recently used are removed first', () => {
  const documents = new DataDocuments(100);
  const made: string[] = [];
  // The callback runs only if the cache has no matching document, so `made` lists the misses in
  // their order.
  const get = (artifactId: string, fingerprint = '1', bytes = 40) =>
    documents.get(artifactId, ['a'], fingerprint, () => {
      made.push(artifactId);
      return { body: artifactId, etag: '', bytes };
    });
  // Two documents of 40 bytes fit into 100. Reading `x` again makes `y` the oldest, so `z` pushes
  // out `y`. After the next read of `x`, the new `y` pushes out `z`.
  for (const artifactId of ['x', 'y', 'x', 'z', 'x', 'y']) get(artifactId);
  expect(made).toEqual(['x', 'y', 'z', 'y']);
  get('x', '2');
  // A document of 101 bytes exceeds the whole limit, so it is made on each request and never kept.
  // It does not push out `x` either, whose last request needs no new document.
  get('large', '1', 101);
  get('large', '1', 101);
  get('x', '2');
  expect(made.slice(4)).toEqual(['x', 'large', 'large']);
  documents.forget('x');
  get('x', '2');
  expect(made.at(-1)).toBe('x');
});
