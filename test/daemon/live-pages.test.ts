/** Agents at work on a live page, on a running daemon. */

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import type { ServerEvent } from '@norv/shared/events';
import { fields, listOf } from '@norv/shared/json';
import type { Artifact } from '@norv/shared/records/artifact';
import type { Chat } from '@norv/shared/records/chat';
import type { LiveActivity, LiveDataset, LiveKeptDataset, LiveSchema } from '@norv/shared/records/live';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { AppState } from '@norv/shared/records/state';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { openDb } from '../../server/src/db/open.ts';
import { Store } from '../../server/src/db/store/index.ts';
import { testAgent } from '../../server/src/db/store/testing.ts';
import { ownToolStep } from '../fakes/steps.ts';
import { answered, Installation, messagesOf, script, WEDNESDAY_NOON } from './installation.ts';
import { PATIENCE } from './played-tasks.ts';
import { hire, ok } from './requests.ts';
import type { Caller } from './start.ts';

/** Creates a data folder with Ada's live page `art_1`, and returns the id of her chat with the owner. */
function withPage(installation: Installation, schema: LiveSchema): string {
  // Without `recursive` this throws if the folder exists, so the page has to be laid out before
  // the first daemon starts on the installation.
  mkdirSync(installation.dataDir);
  const store = new Store(openDb(installation.database));
  store.bootstrap();
  const { agent } = testAgent(store, { name: 'Ada' });
  const chatId = store.chatForAgent(agent.id, OWNER_ID)?.id ?? '';
  const values = { id: 'art_1', agentId: agent.id, chatId, title: 'Brett', path: '/1', bytes: 1 };
  store.createArtifact({ ...values, kind: 'html' });
  store.setArtifactLive('art_1', schema);
  // The daemon opens the same database file afterwards, so the test gives up its own connection
  // first.
  store.db.close();
  return chatId;
}

/**
 * Builds the script step with which the agent writes `value` into the dataset `name` of the page
 * `art_1`.
 */
const writeStep = (name: string, value: unknown) =>
  ownToolStep('artifact_data', { id: 'art_1', name, value });

test('the viewer shows what an agent does for an instruction, and when it has finished', async () => {
  const installation = new Installation();
  const chatId = withPage(installation, { datasets: { preise: {} } });
  const daemon = await installation.start();
  const socket = await daemon.socket();
  // Waits for an activity event with this state. The label is compared only if one is given, so
  // `idle` can be awaited without one.
  const activity = async (state: string, label?: string): Promise<LiveActivity> => {
    const event = await socket.next<ServerEvent>(
      (message) =>
        message.type === 'artifact.activity' &&
        message.activity.state === state &&
        (!label || message.activity.label === label),
    );
    // The filter above lets no other type through. The check is there to narrow the type for
    // TypeScript.
    if (event.type !== 'artifact.activity') throw new Error('unreachable');
    return event.activity;
  };
  const instruct = (...steps: string[]) => {
    const { text } = script('Neue Preise', ...steps);
    return ok(daemon, 'POST', '/api/artifacts/art_1/instruct', { text });
  };

  await instruct(writeStep('preise', [1, 2]), '#say Erledigt');
  await activity('working', 'liest das Artefakt');
  await activity('working', 'aktualisiert preise');
  expect(await activity('idle')).toMatchObject({ agentName: 'Ada', reply: 'Erledigt' });
  expect(await ok<LiveDataset>(daemon, 'GET', '/api/artifacts/art_1/data/preise')).toMatchObject({
    value: [1, 2],
    origin: 'agent',
  });

  // This turn does not finish by itself, so only the stop can end it. Waiting for `working` first
  // makes sure that the stop meets a running turn, and the null shows that the earlier reply
  // „Erledigt“ is not carried over.
  await instruct('#hang');
  await activity('working', 'liest das Artefakt');
  await ok(daemon, 'POST', `/api/chats/${chatId}/stop`);
  expect(await activity('idle')).toMatchObject({ reply: null });
  // A crash has to bring the page back to `idle` too, or the viewer would show an agent at work
  // for good.
  await instruct('#fail crash');
  await activity('working', 'liest das Artefakt');
  await activity('idle');
  expect(await ok(daemon, 'GET', '/api/artifacts/art_1/live')).toMatchObject({ activities: [] });
});

test("an edit wakes the agent, which answers in the page's data, and the page's rate limit survives a kill", async () => {
  const installation = new Installation();
  // The steps become the trigger's instruction, so the agent plays them when the trigger fires.
  // The 42 is fixed in the script and not calculated from 20 and 22: what is tested is the way
  // from the edit through the trigger to the written dataset.
  const { text: instruction } = script('Rechne', writeStep('summe', 42), '#say Die Summe ist neu');
  const chatId = withPage(installation, {
    datasets: { zahlen: { writable: 'user' }, summe: {} },
    actions: { los: { instruction: 'Nichts' } },
    triggers: { summe: { when: { dataset: 'zahlen', changed: true }, instruction } },
  });
  const daemon = await installation.start();
  await ok(daemon, 'PUT', '/api/artifacts/art_1/data/zahlen', { value: [20, 22] });
  await answered(daemon, chatId, 'Die Summe ist neu');
  expect(await ok(daemon, 'GET', '/api/artifacts/art_1/data/summe')).toMatchObject({ value: 42 });

  const start = (caller: typeof daemon) => caller.api('POST', '/api/artifacts/art_1/actions/los');
  // Six starts pass and the seventh, sent to the restarted daemon, gets 429. A count held only in
  // memory would begin again at zero and let it through.
  for (let count = 0; count < 6; count++) expect((await start(daemon)).status).toBe(200);
  await daemon.kill('SIGKILL');
  expect(await start(await installation.start())).toMatchObject({
    status: 429,
    body: { error: 'Zu viele Anstöße in kurzer Zeit — warte eine Minute.' },
  });
});

test('orders outlive a kill in their first second, and people read that they wait while the page is off', async () => {
  const installation = new Installation();
  const { text: instruction } = script('Bestätige', '#say Bestätigt');
  const chatId = withPage(installation, {
    datasets: { orders: {} },
    triggers: { neu: { when: { dataset: 'orders', changed: true }, instruction } },
  });
  // Both daemons get the same log file, so the prompts counted at the end cover the time before
  // and after the kill.
  const log = join(installation.root, 'starts');
  const options = { env: { FAKE_LOG: log } };
  const target = { dataset: 'orders', mode: 'append' };
  const first = await installation.start(options);
  const { url } = await ok<{ url: string }>(first, 'PUT', '/api/artifacts/art_1/hook', target);
  for (const nr of [1, 2]) {
    expect((await fetch(url, { method: 'POST', body: JSON.stringify({ nr }) })).status).toBe(202);
  }
  // The page goes off while the orders still wait, so the next daemon finds them in the database
  // and may not start an agent for them yet.
  await ok(first, 'PUT', '/api/artifacts/art_1/live', { live: false });
  await first.kill('SIGKILL');

  const next = await installation.start(options);
  // Keeps just the notices about waiting, cut at the end of their first line. A message that does
  // not match adds nothing to the list.
  const lines = async () =>
    (await messagesOf(next, chatId)).flatMap(({ text }) => text.match(/^„Brett“ wartet.*/) ?? []);
  // The exact list demands a single notice, and the two orders count as one „Anstoß“ in it.
  await expect.poll(lines, PATIENCE).toEqual(['„Brett“ wartet (1 Anstoß) — die Seite ist abgeschaltet']);
  await ok(next, 'PUT', '/api/artifacts/art_1/live', { live: true });
  await answered(next, chatId, 'Bestätigt');
  const prompts = readFileSync(log, 'utf8')
    .split('\n')
    .filter((line) => line.includes('hat ausgelöst'));
  // Exactly one prompt may have been sent, which holds both orders in the sequence of their
  // arrival: `nr` 1 before `nr` 2.
  expect(prompts).toEqual([expect.stringMatching(/null → .*nr.*1.*nr.*2/)]);
  expect(installation.column('SELECT text FROM waiting_turns')).toEqual([]);
});

// In each row, `first` holds the steps that the agent plays before it pauses, and `line` the text
// that people must read in the end. An empty `first` means that the agent has said nothing when it
// is deleted.
test.each([
  ['before its first word, and the next agent gets it', [], 'Bestätigt'],
  [
    'after its first word, and people read that it was cut off',
    ['#say Moment'],
    '„Brett“ wurde bei einem Anstoß gestoppt',
  ],
])('an agent is deleted while it works on an order, %s', async (_, first, line) => {
  const installation = new Installation();
  const pause = installation.pause('order');
  const { text: instruction } = script('Bestätige', ...first, pause.step, '#say Bestätigt');
  withPage(installation, {
    datasets: { orders: {} },
    triggers: { neu: { when: { dataset: 'orders', changed: true }, instruction } },
  });
  const log = join(installation.root, 'starts');
  // `hasBegun` may read the log before an agent has written to it, and reading a missing file
  // would throw.
  writeFileSync(log, '');
  const daemon = await installation.start({ env: { FAKE_LOG: log } });
  const { chat } = await hire(daemon, 'Bea');
  // Bea has to be a member of the page before Ada goes, so that somebody is left who can take over
  // the order.
  await ok(daemon, 'PUT', '/api/artifacts/art_1/members', { add: ['Bea'] });
  const target = { dataset: 'orders', mode: 'append' };
  const { url } = await ok<{ url: string }>(daemon, 'PUT', '/api/artifacts/art_1/hook', target);
  expect((await fetch(url, { method: 'POST', body: '{"nr":1}' })).status).toBe(202);
  // The sign of a started turn differs. Without a first word, the prompt in the log has to do;
  // with one, the test waits until the waiting turn is marked as begun in the database. Deleting
  // earlier would test the other row's case.
  const hasBegun = () =>
    first.length === 0
      ? readFileSync(log, 'utf8').includes('hat ausgelöst')
      : installation.column('SELECT nr FROM waiting_turns WHERE begun IS NOT NULL').length > 0;
  await expect.poll(hasBegun, PATIENCE).toBe(true);

  const { agents, chats } = await ok<AppState>(daemon, 'GET', '/api/state');
  await ok(daemon, 'DELETE', `/api/agents/${agents.find(({ name }) => name === 'Ada')?.id}`);
  pause.release();
  // An order that is passed on is answered in Bea's chat. A turn that was cut off is reported in
  // the owner's chat with the agent `CEO_ID`.
  const place = first.length === 0 ? chat.id : (chats.find(({ agentId }) => agentId === CEO_ID)?.id ?? '');
  const texts = async () => (await messagesOf(daemon, place)).map(({ text }) => text).join('\n');
  await expect.poll(texts, PATIENCE).toContain(line);
  // Whether the order was passed on or cut off, it may not stay in the queue, where it could be
  // started again.
  expect(installation.column('SELECT text FROM waiting_turns')).toEqual([]);
});

/** A round of three people and two agents, with the live page "Laden" and a shop that sends orders to it. */
async function withShop(installation: Installation) {
  const clock = installation.clock(new Date(WEDNESDAY_NOON));
  const daemon = await installation.start(clock.options);
  const [paula, emil] = [await hire(daemon, 'Paula'), await hire(daemon, 'Emil')];
  // Hides the imported `join` within this function. It invites a person, pairs a device with the
  // code and returns the caller together with the person's id.
  const join = async (name: string) => {
    const invitation = await ok<{ user: { id: string }; code: PairingCode }>(daemon, 'POST', '/api/users', {
      name,
    });
    return { id: invitation.user.id, ...(await daemon.pair({ secret: invitation.code.secret })) };
  };
  const people = [await join('Mia'), await join('Tom')] as const;
  const { id: round } = await ok<Chat>(daemon, 'POST', '/api/groups', {
    memberIds: [paula.agent.id, emil.agent.id],
    peopleIds: people.map(({ id }) => id),
  });
  // The installation has a single page, so the first entry is the right one. Before the first save
  // there is none, and the result is undefined.
  const artifact = async () => (await ok<Artifact[]>(daemon, 'GET', '/api/artifacts'))[0];
  let saves = 0;
  const save = async (agent: string, values: object) => {
    saves++;
    // Read afresh for each save, because `base_version` has to name the version that the page has
    // now.
    const { id, version } = (await artifact()) ?? {};
    const content = `<title>Laden</title><h1>${saves}</h1><script>norv.subscribe('*', console.log)</script>`;
    // The first save has no id and creates a live page; later ones change that page. `values` is
    // spread last in the step, so a caller can override any of it, as `live: false` does.
    const more = id ? { id, base_version: version } : { live: true };
    const step = ownToolStep('artifact', { title: 'Laden', kind: 'html', content, ...more, ...values });
    const text = `@${agent} los\n---\n${step}\n#say Fassung ${saves} steht`;
    await ok(daemon, 'POST', `/api/chats/${round}/messages`, { text });
    // The agent says this line after the tool step even if the save was refused, so waiting for it
    // does not prove success. It does keep the saves in sequence.
    await answered(daemon, round, `Fassung ${saves} steht`);
  };
  await save('Paula', { schema: { datasets: { orders: {}, notizen: { writable: 'user' } } } });
  const path = `/api/artifacts/${(await artifact())?.id}`;
  await ok(daemon, 'PUT', `${path}/members`, { add: ['Emil'] });
  const target = { dataset: 'orders', mode: 'append' };
  const { url } = await ok<{ url: string }>(daemon, 'PUT', `${path}/hook`, target);

  /** Sends an order as shops do, which try again later when there were too many in a minute. */
  async function order(nr: number): Promise<void> {
    const { status } = await fetch(url, { method: 'POST', body: JSON.stringify({ nr }) });
    if (status === 202) return;
    expect(status).toBe(429);
    // Moves the daemon's clock 61 seconds on, past the minute of the limit, and sends the same
    // number again. A refused order may not have been stored, or its number would appear twice at
    // the end.
    clock.set(installation.now(61_000));
    await order(nr);
  }
  return { daemon, people, path, save, order, artifact };
}

test('agents rebuild a page ten times while a shop and three people fill it, and two leave: nothing is lost', async () => {
  const { daemon, people, path, save, order, artifact } = await withShop(new Installation());
  const [mia, tom] = people;
  async function sendOrders(): Promise<void> {
    // One order at a time, so the numbers have to be stored in rising sequence. With 20 ms after
    // each, the 200 orders take at least four seconds and spread over several saves.
    for (let nr = 1; nr <= 200; nr++) {
      await order(nr);
      await setTimeout(20);
    }
  }
  // Holds only notes whose write the daemon confirmed, so each of them has to be found again at
  // the end.
  const typed: string[] = [];
  /** Adds ten notes to the page's list. Tries again while the page does not have the list. */
  async function type(name: string, { api }: Caller): Promise<void> {
    // The pause stands in the loop's update part, so it also runs after `continue`. `nr` rises
    // only after a confirmed write, so a failed attempt repeats the same note.
    for (let nr = 1; nr <= 10; await setTimeout(100)) {
      const { status, body } = await api<LiveDataset>('GET', `${path}/data/notizen`);
      if (status !== 200) continue;
      const value = [...listOf(body.value), `${name} ${nr}`];
      // Three people extend the same list. The write names the revision that it was based on, and
      // after a refusal the loop reads the list again, so nobody's note is overwritten with an
      // older list.
      const write = { value, rev: body.rev, origin: 'page' };
      if ((await api('PUT', `${path}/data/notizen`, write)).status !== 200) continue;
      typed.push(`${name} ${nr}`);
      nr++;
    }
  }
  // Not awaited yet: orders and notes have to arrive while the agents save below.
  const filling = Promise.all([sendOrders(), type('Olga', daemon), type('Mia', mia), type('Tom', tom)]);

  const notizen = { writable: 'user' };
  // Drops `orders`, the target of the webhook. Orders keep coming, and `order` accepts no status
  // but 202 and 429, so the webhook has to go on taking them.
  await save('Paula', { schema: { datasets: { bestellungen: {}, notizen } } });
  await save('Emil', {});
  await save('Paula', { schema: { datasets: { orders: {} } } });
  // This is the save that gets refused, and the page has to stay live with the datasets it had.
  await save('Paula', { live: false });
  await save('Paula', { schema: { datasets: { verkauf: { renamedFrom: 'orders' }, notizen } } });
  // May only be awaited once `notizen` is back in the schema. Between the third rebuild and this
  // point the page lacks the list, and `type` would try again without end.
  await filling;
  await ok(daemon, 'DELETE', `/api/users/${mia.id}`);
  await ok(daemon, 'PUT', `${path}/maintainer`, { agentId: 'Emil' });
  const source = { kind: 'norv', what: 'tasks' };
  // `verkauf` now gets its content from a source, so order 201 arrives at a dataset that no longer
  // belongs to the webhook alone. The orders collected so far have to survive this as well.
  await save('Emil', { schema: { datasets: { verkauf: { source }, zettel: { renamedFrom: 'notizen' } } } });
  await order(201);
  await save('Paula', {});
  await ok(daemon, 'DELETE', `/api/users/${tom.id}`);
  await save('Emil', { schema: { datasets: { zettel: {} } } });
  await order(202);
  // Neither old dataset is in this schema, so the orders and notes have to turn up among the kept
  // ones.
  await save('Emil', { schema: { datasets: { neu: {} } } });
  await save('Paula', {});

  // One of the eleven saves was refused, because it would have ended the page's live state and its webhook.
  expect(await artifact()).toMatchObject({ live: true, version: 10 });
  const { datasets } = await ok<{ datasets: LiveDataset[] }>(daemon, 'GET', `${path}/live`);
  const kept = await ok<LiveKeptDataset[]>(daemon, 'GET', `${path}/kept`);
  // Puts together what the page shows and what was kept from dropped datasets, as an entry may be
  // in either place.
  const entries = [...datasets, ...kept].flatMap(({ value }) => listOf(value));
  const numbers = entries.flatMap((entry) => fields(entry).nr ?? []);
  // The numbers are deliberately not sorted: a lost order, a doubled one or a swapped pair would
  // each break the row from 1 to 202.
  expect(numbers).toEqual(Array.from({ length: 202 }, (_, index) => index + 1));
  // Three people typed at the same time, so the sequence of the notes is open and both sides are
  // sorted.
  expect(entries.filter((entry) => typeof entry === 'string').sort()).toEqual(typed.sort());
  expect(typed).toHaveLength(30);
});
