/*
 * Runs the memory against a fake embedding service and a clock that moves only on demand, and
 * checks how models take turns. A test changes the service or the choice of model, lets background
 * work settle with `idle`, and moves time on with `later`, so pauses and retries need no real
 * waiting. It then reads the outcome from the status, the tables, the requests the fake received
 * and the reasons of search hits, where `vector` shows that an embedding found the text.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, onTestFinished, test, vi } from 'vitest';
import { valueStatement } from '#db/statements.ts';
import { testAgent } from '#db/store/testing.ts';
import { MockAdapter } from '#runtime/mock/index.ts';
import { FakeEmbeddings } from '../../../../../test/fakes/services/embeddings.ts';
import { memoryStatus } from '../status.ts';
import { memoryScene } from '../testing.ts';

/**
 * A choice names provider and model only. The id of the stored row also carries the dimension, as
 * in `ollama:qwen3-embedding:0.6b@768`.
 */
const GEMMA = 'ollama:embeddinggemma';
const QWEN = 'ollama:qwen3-embedding:0.6b';

/** Creates a memory that behaves as with a real runtime, and a fake embedding service. */
async function withService(prepare: (fake: FakeEmbeddings) => void = () => {}, openAiKey?: string) {
  const fake = await new FakeEmbeddings().start();
  onTestFinished(() => fake.stop());
  // Runs before the memory exists, so that even its first look at the service meets the prepared
  // state.
  prepare(fake);
  // The adapter still does the work of the runtime, but under another name: `Models.load` goes by
  // the name `mock` when it decides whether to keep a model of the provider `test`.
  const runtime = Object.assign(new MockAdapter(0), { name: 'claude-cli' as const });
  const daemonOptions = {
    ollamaUrl: fake.url,
    openAi: { url: fake.openAiUrl, key: openAiKey },
    memory: { harvest: false, backfillAfterMs: 0 },
  };
  const scene = memoryScene({ runtime, daemonOptions });
  const { store, memory, clock } = scene;
  const { agent, chat } = testAgent(store);
  const facts = (texts: string[]) =>
    store.transaction(() => {
      for (const text of texts) memory.createFact({ scope: 'norv', kind: 'fact', text, sourceType: 'pelko' });
    });
  // One list of reasons per hit, in the order of the hits. An empty list is a text that was
  // returned as near but does not count as found.
  const reasons = async (question: string) =>
    (await memory.search(question, { userId: OWNER_ID })).map((hit) => hit.reasons);
  return {
    ...scene,
    fake,
    agent,
    chat,
    facts,
    reasons,
    /** Advances the clock, and lets the memory do the work that is due by then. */
    async later(seconds: number) {
      // The clock has to move before the tick, because pauses and due times are compared with the
      // current time.
      clock.now = new Date(clock.now.getTime() + seconds * 1000);
      memory.vectors.tick();
      await memory.idle();
    },
    models: () => memoryStatus(scene.engine, memory).models.map(({ name, status }) => `${name} ${status}`),
  };
}

test('jobs wait without failed attempts while the service is stopped, and continue when it is back', async () => {
  const { engine, memory, store, fake, facts, reasons, later } = await withService();
  facts(['Mia fährt einen blauen Wagen.']);
  await memory.idle();
  expect(await reasons('Welches Auto?')).toEqual([['vector']]);

  await fake.stop();
  facts(['Das Büro liegt in Köln am Rhein.']);
  await memory.idle();
  expect(await reasons('Wo liegt das Büro?')).toEqual([['keyword', 'substring']]);
  const { embedder, queue } = memoryStatus(engine, memory);
  expect(embedder).toEqual({ ok: false, hint: `Ollama nicht erreichbar (${fake.url})` });
  expect(queue).toMatchObject({ open: 1, dead: 0 });
  // An unreachable service pauses the model and leaves the job's count at 0. A counted attempt
  // would move the job to the failed ones, which are sent one at a time.
  expect(valueStatement(store.db, 'SELECT attempts FROM embedding_jobs').all()).toEqual([0]);

  // The place comes into the vault while its text waits.
  store.secretMask = (text) => text.replaceAll('Köln am Rhein', '•••');
  await fake.start();
  // One second more than the 30 seconds of `PAUSE_MS`, so the pause has run out.
  await later(31);
  expect(memoryStatus(engine, memory)).toMatchObject({
    embedder: { ok: true },
    queue: { open: 0 },
    vectors: 2,
  });
  // The text was stored and queued before the mask was set. That the place is in no request shows
  // that masking happens when a text is sent, not when it is queued.
  expect(JSON.stringify(fake.requests)).not.toContain('Köln');
  // The question shares no word with the stored text, so only its vector can lead there.
  expect((await reasons('Welches Arbeitszimmer?'))[0]).toEqual(['vector']);
});

test('the nearest texts do not count as found if they have nothing to do with the question', async () => {
  const { memory, agent, chat, facts, reasons } = await withService();
  facts(['Mia fährt einen blauen Wagen.', 'Das Büro liegt in Köln am Rhein.']);
  await memory.idle();
  expect(await reasons('Welches Auto?')).toEqual([['vector'], []]);
  expect(await reasons('Zahnarzttermin')).toEqual([[], []]);
  const recall = (question: string) =>
    memory.tool(agent, { chat }).handler({ question }, { signal: new AbortController().signal });
  expect(await recall('Welches Auto?')).toMatch(/^1\. .*\nMia fährt/);
  expect(await recall('Zahnarzttermin')).toMatch(/^Nichts dazu im Gedächtnis gefunden\..*\n\nAm ähnlichsten/);
});

test('a refused text neither makes others fail nor prevents the switch to a new model', async () => {
  const { engine, memory, fake, facts, reasons, later, models, chat, turn } = await withService();
  facts(Array.from({ length: 999 }, (_, i) => `Der Vorgang ${i} betrifft einen Wagen der Firma.`));
  facts(['Dieser Text ist für den Dienst unlesbar.']);
  await memory.idle();
  // Set only now, so the first model already has vectors for all 1000 texts and just the new one
  // meets the refusal.
  fake.refuses = (text) => text.includes('unlesbar');
  memory.configure({ model: GEMMA });
  await memory.idle();
  // The refused job is still open and its vector is lacking, so `checkBuild` returns early and the
  // first model goes on serving searches.
  expect(models()).toEqual(['qwen3-embedding:0.6b active', 'embeddinggemma building']);
  expect((await reasons('Welches Auto?')).flat()).toContain('vector');
  // The waits grow so that the refused job falls due again each time, until it is given up. Then
  // no job is open and 1 of 1000 vectors is lacking, within the limit of max(1, 1000 × 0.01) = 10,
  // and the switch goes through.
  for (const seconds of [21, 41, 81, 161, 321]) await later(seconds);
  expect(models()).toEqual(['qwen3-embedding:0.6b old', 'embeddinggemma active']);
  expect(memoryStatus(engine, memory)).toMatchObject({ vectors: 999, queue: { open: 0, dead: 1 } });
  expect((await reasons('Welches Auto?')).flat()).toContain('vector');

  fake.requests.length = 0;
  memory.configure({ model: QWEN });
  await memory.idle();
  // A request with several texts would mean that chunks are embedded anew instead of having their
  // stored vectors loaded from the table.
  expect(fake.requests.filter(({ texts }) => texts.length > 1)).toEqual([]);
  turn(chat, 'Wie weit ist der Bericht für die Geschäftsführung?', 'Er ist am Freitag fertig.');
  await memory.idle();
  expect(models()).toEqual(['qwen3-embedding:0.6b active', 'embeddinggemma old']);
  // The 1000 facts, including the one that the other model was refused, and the new turn.
  expect(memoryStatus(engine, memory).vectors).toBe(1001);
});

test('texts wait for a new key while OpenAI refuses the old one, and the status says what searches miss', async () => {
  const { engine, memory, fake, facts, reasons, later } = await withService((service) => {
    service.models = [];
  }, 'sk-0123456789abcdefghij');
  await memory.idle();
  fake.status = 401;
  facts(['Mia fährt einen blauen Wagen.']);
  await memory.idle();
  // One wait more than was enough to give up a refused text in the test above. Here the job must
  // survive, since a rejected key holds back the whole model and says nothing about the text.
  for (const seconds of [21, 41, 81, 161, 321, 641]) await later(seconds);
  expect(memoryStatus(engine, memory)).toMatchObject({
    hint: 'Die Suche findet nur, was wörtlich so dasteht. OpenAI 401: Der API-Key gilt nicht (Einstellungen › Sprachmemos)',
    queue: { open: 1, dead: 0 },
  });
  fake.status = null;
  // The last try with the old key began another pause of 30 seconds, which has to pass first.
  await later(31);
  expect(await reasons('Welches Auto?')).toEqual([['vector']]);
  expect(memoryStatus(engine, memory).hint).toBeNull();
});

test('a choice right after the start is applied once the models are loaded', async () => {
  const { memory, models } = await withService();
  // Comes before any `idle`, while the stored models may still be loading. The result must be the
  // chosen model alone, with no default model deployed beside it.
  memory.configure({ model: GEMMA });
  memory.vectors.tick();
  await memory.idle();
  expect(models()).toEqual(['embeddinggemma active']);
});

test('a missing model is downloaded, and the next choice clears an old error', async () => {
  const { engine, memory, fake, models } = await withService();
  await memory.idle();
  await fake.stop();
  memory.configure({ model: 'ollama:neu' });
  await memory.idle();
  expect(memoryStatus(engine, memory).loading).toEqual({
    model: 'neu',
    percent: null,
    error: `Ollama läuft nicht (${fake.url})`,
  });

  await fake.start();
  // Two downloads of three steps each: the first ends in the error, the second succeeds. Each step
  // waits until the status shows its percentage and then drops it, so an empty list at the end
  // proves that all six were visible.
  const percents = [0, 10, 50, 0, 10, 50];
  fake.pullStep = () =>
    vi
      .waitFor(() => expect(memoryStatus(engine, memory).loading?.percent).toBe(percents[0]))
      .then(() => percents.shift());
  fake.pullError = 'disk full';
  memory.configure({ model: 'ollama:neu' });
  // Checked without waiting in between: the old error has to vanish with the choice itself, not
  // with the result of the download.
  expect(memoryStatus(engine, memory).loading).toBeNull();
  await memory.idle();
  expect(memoryStatus(engine, memory).loading?.error).toBe('disk full');
  fake.pullError = null;
  memory.configure({ model: 'ollama:neu' });
  await memory.idle();
  expect(percents).toEqual([]);
  expect(memoryStatus(engine, memory).loading).toBeNull();
  expect(models()).toContain('neu building');
  memory.configure({ model: 'auto' });
  await memory.idle();
  // The unfinished model is missing rather than `old`, because `dismissBuild` gives it the
  // `DISCARDED` time and `list` leaves such models out.
  expect(models()).toEqual(['qwen3-embedding:0.6b active']);
});

test('once a local model is chosen, OpenAI gets no more texts, even if the local one is not ready', async () => {
  const noModels = (service: FakeEmbeddings) => {
    service.models = [];
    service.pullError = 'disk full';
  };
  const { memory, fake, facts, reasons, later, models } = await withService(
    noModels,
    'sk-0123456789abcdefghij',
  );
  facts(['Mia fährt einen blauen Wagen.']);
  await memory.idle();
  expect(await reasons('Welches Auto?')).toEqual([['vector']]);
  expect(fake.requests.map(({ service }) => service)).toContain('openai');

  fake.requests.length = 0;
  memory.configure({ model: GEMMA });
  facts(['Die Praxis wird verkauft.']);
  await later(61);
  expect((await reasons('Wird die Praxis verkauft?'))[0]).not.toContain('vector');
  // The fake stands in for both services, so this also rules out that the question was sent to
  // OpenAI.
  expect(fake.requests).toEqual([]);
  fake.models.push('embeddinggemma:latest');
  await later(61);
  // The new model is active without a `building` phase, since the previous one had been retired
  // and `deploy` found no active model.
  expect(models()).toEqual(['text-embedding-3-small old', 'embeddinggemma active']);
  expect((await reasons('Welches Auto?'))[0]).toEqual(['vector']);
  expect(fake.requests.map(({ service }) => service)).not.toContain('openai');
});

test('with a real runtime, searches and new texts ignore the model of the mock runtime', async () => {
  const { store, memory, models, later, fake, facts, reasons } = await withService((service) => {
    service.models = [];
  });
  store.db.exec(`INSERT INTO embedding_models (id, provider, name, dim, status, created)
    VALUES ('test:hash@768', 'test', 'hash', 768, 'active', '2026-01-01')`);
  await memory.idle();
  facts(['Mia fährt einen blauen Wagen.', 'Das Büro liegt in Köln am Rhein.']);
  await memory.idle();
  expect(models()).toEqual([]);
  expect(await reasons('Wann fährt Mia ins Büro?')).not.toContain('vector');
  expect(valueStatement(store.db, 'SELECT model_id FROM chunk_vectors').all()).toEqual([]);
  fake.models.push('qwen3-embedding:0.6b');
  await later(61);
  expect(models()).toEqual(['qwen3-embedding:0.6b active']);
  // The row of the mock model is deleted, not just hidden. Its `DISCARDED` time lies far beyond
  // the week that `cleanUp` grants to old models.
  expect(valueStatement(store.db, 'SELECT id FROM embedding_models').all()).toEqual([
    'ollama:qwen3-embedding:0.6b@768',
  ]);
});
