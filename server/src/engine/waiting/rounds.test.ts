/*
 * Tests what happens to reminders, page orders and webhook calls for an agent in a group round
 * that is busy, paused or waiting for somebody. Entries stay in the store until the round is free,
 * and people are told about a wait once, with its reason. `busyRound` holds Emil's post open so
 * that Paula's work queues behind him, and `orderedRound` adds a live page with a first order.
 * Time passes only through the test clock and the heartbeat's ticks, and `noticed` collects what
 * would be pushed to people.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, it } from 'vitest';
import { pauseRound, resumeRound } from '#services/rounds/pass/controls.ts';
import { heldPosts, roundScene } from '#services/rounds/testing.ts';
import { PROBE } from '#services/routines/types.ts';
import { receiveRoutineCall } from '#services/routines/webhook.ts';
import { whenIdle } from '../chats/queue.ts';
import { Engine } from '../index.ts';
import { createCommitment } from '../wake/commitments.ts';
import { cancelCommitment } from '../wake/wake.ts';

const MINUTE = 60_000;

it('a reminder in a round that waits for somebody is announced once, also over restarts, and then comes', async () => {
  // Emil uses up these two posts in turn. After that, and for Paula from the start, the fallback
  // text is said.
  const byEmil = ['@Kurt, passt dir Montag?', 'Dann Montag.'];
  const scene = roundScene((name) => (name === 'Emil' && byEmil.shift()) || 'Denkt an die Frist.', {
    people: ['Kurt'],
  });
  const { store, chatId, agents, clock, write, said, at } = scene;
  let { engine } = scene;
  const chat = store.chat(chatId);
  if (!agents.Paula || !chat) throw new Error('unreachable');
  write(`${at('Emil')} frag Kurt`);
  await whenIdle(engine);
  expect(engine.groups.info(chatId)?.status).toBe('waiting');

  const when = new Date(clock.now.getTime() + MINUTE).toISOString();
  const promise = { what: 'an die Frist Weber erinnern', when };
  const id = createCommitment(engine, agents.Paula, chat, promise, 'agent').commitment?.id ?? '';
  const noticed: string[] = [];
  // Three engines follow each other on one store, each for three minutes. A single notice in nine
  // minutes means that the announcement is remembered in the store and not in the engine.
  for (let start = 0; start < 3; start++) {
    const { runtime, daemonOptions, workspaceId } = engine;
    engine = new Engine(store, runtime, daemonOptions, workspaceId, () => clock.now);
    // A new engine has its own `push`, so it must be replaced after each start.
    Object.assign(engine, { push: { notice: ({ text }: { text: string }) => noticed.push(text) } });
    for (let minute = 0; minute < 3; minute++) {
      clock.now = new Date(clock.now.getTime() + MINUTE);
      engine.heartbeat.tick();
      await whenIdle(engine);
    }
  }
  expect(noticed).toEqual(['Zusage wartet: „an die Frist Weber erinnern“ — die Runde wartet auf Kurt']);

  // Kurt's answer ends the wait. Emil then says his second post, and the tick after that lets
  // Paula's reminder through as the last one.
  engine.sendMessage(chatId, 'Ja', [], { userId: scene.people.Kurt ?? '' });
  await whenIdle(engine);
  engine.heartbeat.tick();
  await whenIdle(engine);
  expect(said().at(-1)).toBe('Paula: Denkt an die Frist.');
  // The hint about the wait has to be gone once the reminder was given.
  expect(store.commitment(id)).toMatchObject({ status: 'fulfilled', hint: null });
});

/** A round in which Emil is speaking and Paula has promised some reminders for the next minute. */
async function busyRound(...promises: string[]) {
  const posts = heldPosts();
  const scene = roundScene(posts.say);
  const { engine, store, chatId, agents, clock, write, at } = scene;
  const chat = store.chat(chatId);
  const { Paula } = agents;
  if (!Paula || !chat) throw new Error('unreachable');
  const noticed: string[] = [];
  Object.assign(engine, { push: { notice: ({ text }: { text: string }) => noticed.push(text) } });
  // Emil's post stays open until the test answers it. As long as it does, the round is busy and
  // nobody else gets a turn.
  write(`${at('Emil')} fass alles zusammen`);
  const post = await posts.next();
  const when = new Date(clock.now.getTime() + MINUTE).toISOString();
  // Without promises the list is empty, which `orderedRound` makes use of.
  const ids = promises.map(
    (what) => createCommitment(engine, Paula, chat, { what, when }, 'agent').commitment?.id ?? '',
  );
  // Moves minute by minute, because one jump would give only one tick. It does not wait for the
  // engine to be idle, which can't happen while a post is held.
  const pass = (minutes: number) => {
    for (let minute = 0; minute < minutes; minute++) {
      clock.now = new Date(clock.now.getTime() + MINUTE);
      engine.heartbeat.tick();
    }
  };
  return { ...scene, posts, post, noticed, ids, pass };
}

it('a reminder that stands behind a colleague when the round is paused says so', async () => {
  const { engine, chatId, post, noticed, pass } = await busyRound('Frist Weber');
  // Two minutes make the reminder due and put it behind Emil, but are too few for a line that he
  // is still working. The pause is therefore the first reason that people read.
  pass(2);
  pauseRound(engine, chatId, OWNER_ID);
  post.answer('Fertig');
  await whenIdle(engine);
  pass(3);
  expect(noticed).toEqual(['Zusage wartet: „Frist Weber“ — die Runde ist pausiert']);
});

it('a reminder whose agent says nothing for minutes stands below the line about the wait', async () => {
  const { engine, store, chatId, posts, post, noticed, pass } = await busyRound('Frist Weber');
  pass(1);
  post.answer('Fertig');
  // Paula's turn has begun but says nothing. Three more minutes of silence bring the line about
  // the wait.
  const reminder = await posts.next();
  pass(3);
  reminder.answer('Denkt an die Frist.');
  await whenIdle(engine);
  const wait = 'Zusage wartet: „Frist Weber“ — Paula arbeitet gerade';
  expect(noticed).toEqual([wait, 'Denkt an die Frist.']);
  // Messages without a text are dropped, because `flatMap` leaves nothing of an empty list.
  const texts = store.messages(chatId).flatMap(({ text }) => text || []);
  // Paula's answer was opened before the line about the wait was written. It has to be moved below
  // that line, or the chat would end with the news that she is still working.
  expect(texts.slice(-2)).toEqual(noticed);
});

it('a reminder comes after a pause with the time of then, unless it was called off', async () => {
  const { engine, store, chatId, posts, post, ids, pass, prompts } = await busyRound('Frist Weber', 'Anruf');
  const [kept = '', calledOff = ''] = ids;
  pass(1);
  pauseRound(engine, chatId, OWNER_ID);
  post.answer('Fertig');
  await whenIdle(engine);
  // The reminder is now about an hour and a half late, so its prompt has to tell Paula to say so.
  // Promises never grow too old, as their `maxAgeMs` is null.
  pass(90);
  cancelCommitment(engine, calledOff);
  resumeRound(engine, chatId, 'continue', OWNER_ID);
  (await posts.next()).answer('Denkt an die Frist.');
  await whenIdle(engine);
  // A single prompt shows that the cancelled promise got no turn, although it was already due
  // before the pause.
  expect(prompts('Paula')).toEqual([expect.stringContaining('Sag, dass du spät dran bist')]);
  expect([store.commitment(kept)?.status, store.commitment(calledOff)?.status]).toEqual([
    'fulfilled',
    'cancelled',
  ]);
  expect(store.waitingTurns()).toEqual([]);
});

it('a reminder that each new message puts off says so once', async () => {
  const { write, at, noticed, pass } = await busyRound('Frist Weber');
  // Every minute a new message for Emil keeps Paula's reminder waiting. The wait may be announced
  // once and not anew for each delay.
  for (let minute = 0; minute < 5; minute++) {
    pass(1);
    write(`${at('Emil')} und noch etwas`);
  }
  expect(noticed).toEqual(['Zusage wartet: „Frist Weber“ — Emil arbeitet gerade']);
});

/** A round in which Emil is speaking, and an order for Paula's live page stands behind him. */
async function orderedRound() {
  const scene = await busyRound();
  const { engine, store, chatId, agents } = scene;
  const place = { agentId: agents.Paula?.id ?? '', chatId };
  store.createArtifact({ ...place, id: 'art_1', title: 'Bestellungen', path: '/1', bytes: 1, kind: 'html' });
  engine.live.enable('art_1', { datasets: { orders: {} } });
  // Adds entries directly, without a click on the page. They have the same agent and page, so they
  // share a turn and a line.
  const order = (text: string) => engine.waiting.add({ ...place, cause: 'artifact', ref: 'art_1', text });
  order('Bestellung 1');
  return { ...scene, place, order };
}

it('orders that stand behind a colleague when the round is paused say so once', async () => {
  const { engine, chatId, post, noticed, pass, order } = await orderedRound();
  pauseRound(engine, chatId, OWNER_ID);
  post.answer('Fertig');
  await whenIdle(engine);
  // This order arrives during the pause and still counts in the one line: "2 Anstöße" stands for
  // both orders, and the four ticks after it add no second line.
  order('Bestellung 2');
  pass(4);
  expect(noticed).toEqual(['„Bestellungen“ wartet (2 Anstöße) — die Runde ist pausiert']);
});

it('orders and calls in a paused round outlive a page that is off and a routine that rests', async () => {
  const { engine, store, chatId, posts, post, pass, place, prompts } = await orderedRound();
  const { id } = store.createRoutine({
    ...{ ...place, workspaceId: engine.workspaceId, title: 'Anfragen', text: 'Sieh nach' },
    ...{ kind: 'agent', trigger: 'webhook', schedule: '', alsoAtNight: false, messageId: null },
  });
  const call = { method: 'POST', headers: {}, body: 'Anfrage 1', size: 9 };
  // The call is accepted while the round is still busy. Its sender will not repeat it, so it must
  // not get lost afterwards.
  expect(receiveRoutineCall(engine.routines, id, PROBE, call).status).toBe(202);
  pauseRound(engine, chatId, OWNER_ID);
  post.answer('Fertig');
  await whenIdle(engine);
  // Both sources are switched off while their entries wait. Resuming the round then starts neither
  // of them, but the entries have to stay for the time when the sources are back.
  store.updateRoutine(id, { status: 'paused' });
  engine.live.disable('art_1');
  resumeRound(engine, chatId, 'continue', OWNER_ID);
  await whenIdle(engine);
  expect(store.waitingTurns().map(({ cause }) => cause)).toEqual(['artifact', 'webhook']);

  store.updateRoutine(id, { status: 'active' });
  engine.live.enable('art_1', { datasets: { orders: {} } });
  pass(1);
  // The order and the call have different turn keys, one from the page and one from the routine,
  // so they need two turns.
  for (let nr = 0; nr < 2; nr++) (await posts.next()).answer('Erledigt');
  await whenIdle(engine);
  expect(prompts('Paula').map((prompt) => prompt.match(/Bestellung 1|Anfrage 1/g))).toEqual([
    ['Bestellung 1'],
    ['Anfrage 1'],
  ]);
  expect(store.waitingTurns()).toEqual([]);
});

it('orders that reach an agent in one turn may each cause a task', async () => {
  const answers: string[] = [];
  const { engine, store, chatId, agents } = roundScene(async (_, prompt, use) => {
    // Only the turn that the orders cause should create tasks. In any other turn the agent stays
    // silent.
    if (!prompt.includes('<wake_up')) return 'STILL';
    // The agent creates a task for each order in its prompt and then tries one more. Two orders
    // allow two tasks, and the third is refused.
    for (const [title] of prompt.matchAll(/Bestellung \d/g))
      answers.push(await use('create_task', { title, description: 'Packen' }));
    answers.push(await use('create_task', { title: 'Noch etwas', description: 'Packen' }));
    return 'STILL';
  });
  const place = { agentId: agents.Paula?.id ?? '', chatId };
  store.createArtifact({ ...place, id: 'art_1', title: 'Bestellungen', path: '/1', bytes: 1, kind: 'html' });
  engine.live.enable('art_1', { datasets: { orders: {} } });
  // One transaction stores both orders before a turn can take them. Added separately, the first
  // might start alone, and the limit for a shared turn would not be tested.
  store.transaction(() => {
    for (const text of ['Bestellung 1', 'Bestellung 2'])
      engine.waiting.add({ ...place, cause: 'artifact', ref: 'art_1', text });
  });
  await whenIdle(engine);
  expect(answers.map((text) => /^(?:Auftrag „.*?“|Kein Auftrag) angelegt/.exec(text)?.[0])).toEqual([
    'Auftrag „Bestellung 1“ angelegt',
    'Auftrag „Bestellung 2“ angelegt',
    'Kein Auftrag angelegt',
  ]);
});
