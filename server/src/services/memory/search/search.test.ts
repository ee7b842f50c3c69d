/*
 * Runs the memory search against small German archives and compares what comes back with what a
 * person would expect. Most tests write turns or facts into a fresh scene, ask a question and look
 * at the texts, their number or their order, while a few call `TermScores` or `chooseHits`
 * directly. Passing `embedder: null` takes vectors out of play, so that such a test is about words
 * and parts of words alone. Where vectors matter, a test first waits for `idle()` or `loaded()`,
 * as the search otherwise falls back to words. Tests that fake the date register its reset before
 * they change it.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, onTestFinished, test, vi } from 'vitest';
import { statement } from '#db/statements.ts';
import { testAgent } from '#db/store/testing.ts';
import { Memory } from '../index.ts';
import { memoryScene } from '../testing.ts';
import { formatDateDe, ftsQuery, ftsTerms, trigramQuery, trigramTerms } from '../text.ts';
import type { SearchOptions } from '../types.ts';
import type { Embedder } from '../vectors/embedder.ts';
import { HashEmbedder } from '../vectors/embedders/hash.ts';
import { chooseHits } from './choose.ts';
import { type RowScores, TermScores } from './term-scores.ts';

/**
 * The order matters: `manyFacts` picks from the front far more often than from the back, which
 * gives the terms clearly different frequencies.
 */
const NOUNS =
  'Rechnung Vertrag Druckerei Angebot Lieferung Bericht Termin Druckereirechnung Kunde Beleg'.split(' ');

/** Facts of different lengths, in which the first nouns are the most common. */
function manyFacts({ memory, store }: ReturnType<typeof memoryScene>, count: number, userId: string): void {
  // The fixed start value makes the facts the same in each run. It is also set anew by each call,
  // so two calls produce the same texts from the beginning on.
  let seed = 7;
  const noun = () => {
    // The product stays below 2^53, so the arithmetic is exact. The modulus is prime and the seed
    // is never 0, so the seed stays between 1 and the modulus minus 1.
    seed = (seed * 48_271) % 2_147_483_647;
    // Squaring a number between 0 and 1 pulls it towards 0: 0.5 becomes 0.25, which gives index 2,
    // "Druckerei". The first noun gets about 32 % of the draws and the last about 5 %. The
    // quotient stays below 1, so the index never reaches the length of the list.
    return NOUNS[Math.floor((seed / 2_147_483_647) ** 2 * NOUNS.length)];
  };
  store.transaction(() => {
    for (let i = 0; i < count; i++) {
      // Between 3 and 11 nouns, since the scores also depend on the length of a text. The number
      // at the end keeps the texts of one call different, as the search shows equal texts just
      // once.
      const text = `${Array.from({ length: 3 + (i % 9) }, noun).join(' ')} ${i}`;
      memory.createFact({ scope: 'norv', kind: 'fact', text, sourceType: 'pelko', userId });
    }
  });
}

// Compares the scores themselves and not only the order of the hits, because `fuse` works with the
// ratios between them.
test('scoring each term separately gives the same scores as one query', async () => {
  const scene = memoryScene();
  manyFacts(scene, 600, OWNER_ID);
  const { db } = scene.store;
  const terms = new TermScores(db);
  for (const question of [
    'Rechnung der Druckerei',
    'Bericht Kunde Beleg Termin',
    'Vertrag-Angebot',
    'Köln',
  ]) {
    // SQLite's `bm25` is lower for better matches, hence the minus sign. Table and rank have to be
    // put into the text, since SQL can't bind names as parameters. The order by rowid is the one
    // in which `separate` walks through its array.
    const whole = (table: string, rank: string, query: string | null) =>
      statement<{ rowid: number; score: number }>(
        db,
        `SELECT rowid, round(-${rank}, 6) AS score FROM ${table} WHERE ${table} MATCH ? ORDER BY rowid`,
      ).all(query);
    // The index in `bm25` is the rowid, and 0 stands for a row without a match, which the whole
    // query doesn't return either. Both sides are rounded to six digits, because adding up term by
    // term can change the last digits of a floating-point number.
    const separate = ({ bm25 }: RowScores) =>
      [...bm25].flatMap((score, rowid) => (score > 0 ? [{ rowid, score: Number(score.toFixed(6)) }] : []));
    const words = await terms.collect('words', ftsTerms(question));
    const parts = await terms.collect('substrings', trigramTerms(question));
    // The weights 0.4 and 1.0 of the two columns have to agree with those that `TermScores` uses
    // for words, or the scores differ.
    expect(separate(words)).toEqual(whole('chunks_fts', 'bm25(chunks_fts, 0.4, 1.0)', ftsQuery(question)));
    expect(separate(parts)).toEqual(whole('chunks_tri', 'bm25(chunks_tri)', trigramQuery(question)));
  }
});

test('the number of an invoice and a date find no texts that only have the same year', async () => {
  const { store, turn, find } = memoryScene();
  const { chat } = testAgent(store);
  // Taken from today's date, so the year in the texts is also the year in which the turns are
  // written.
  const year = formatDateDe(new Date().toISOString()).slice(-4);
  turn(chat, 'Hallo', 'Guten Morgen!');
  turn(chat, 'Schreib die Rechnung', `Rechnung RE-${year}-0416 ist fertig.`);
  // Prefix and year agree with the invoice in the archive, and just the last digit differs. That
  // must not be enough for a hit.
  expect(await find(`RE-${year}-0417`, OWNER_ID)).toEqual([]);
  // A year on its own is a question about that time, so it also finds the greeting, whose words
  // don't mention a year.
  expect(await find(year, OWNER_ID)).toHaveLength(2);

  turn(chat, 'Wie hoch war der Umsatz?', 'Der Umsatz 2024 war 80.000 €, die Frist endet am 3.2.');
  turn(chat, 'Und davor?', 'Der Umsatz 2023 war 70.000 €.');
  const found = async (question: string) => (await find(question, OWNER_ID)).map((text) => text.slice(-30));
  expect((await found('Umsatz 2024'))[0]).toContain('3.2.');
  expect((await found('Umsatz 2023'))[0]).toContain('70.000');
  // The text has neither the zeros nor a year, yet a full date has to find it.
  expect(await found('03.02.2031')).toEqual([expect.stringContaining('3.2.')]);
});

test('"wann" and "wurde" in a question find no texts that only share these words with it', async () => {
  const { store, turn, find } = memoryScene();
  const { chat } = testAgent(store);
  turn(chat, 'Wann kommt der Schmied?', 'Der Termin wurde auf Montag verlegt.');
  turn(chat, 'Luna lahmt', 'Ich habe den Tierarzt gerufen.');
  // The first turn shares both "wann" and "wurde" with the question, and would be a second hit if
  // these words counted.
  expect(await find('Wann wurde der Tierarzt gerufen?', OWNER_ID)).toEqual([expect.stringContaining('Luna')]);
});

test('without a model, a plural finds the words that have its singular in them, and no others', async () => {
  const { store, turn, find } = memoryScene({ daemonOptions: { memory: { embedder: null } } });
  const { chat } = testAgent(store);
  turn(chat, 'Frau Iwanowa isst keine Nüsse', 'Sie hat eine Nussallergie.');
  turn(chat, 'Wo steht die Miete?', 'Im Mietvertrag auf Seite 2.');
  const modes = { mode: 'hybrid' } as const;
  expect(await find('Allergien', OWNER_ID, modes)).toEqual([expect.stringContaining('Nussallergie')]);
  expect(await find('Verträge', OWNER_ID, modes)).toEqual([expect.stringContaining('Mietvertrag')]);
  // Adds a text with "schon", which is what remains of "schönen" without its umlaut and ending.
  // The next question must not find it.
  turn(chat, 'Ist die Reparatur schon bezahlt?', 'Ja, gestern.');
  expect(await find('Tür für die schönen Räume', OWNER_ID, modes)).toEqual([]);
});

test('without a model, a singular finds the plurals that have an umlaut', async () => {
  const { store, turn, find } = memoryScene({ daemonOptions: { memory: { embedder: null } } });
  const { chat } = testAgent(store);
  turn(chat, 'Was endet im Juni?', 'Zwei Mietverträge, und die Kaufhäuser zahlen ungefähr 412 €.');
  for (const question of ['Mietvertrag', 'Vertrag', 'Kaufhaus']) {
    expect(await find(question, OWNER_ID, { mode: 'hybrid' }), question).toHaveLength(1);
  }
  // "ungefähr" contains "gefähr", so ignoring umlauts everywhere would produce a false hit here.
  expect(await find('Gefahr', OWNER_ID, { mode: 'hybrid' })).toEqual([]);
});

test('a year beside other words finds the texts that name it, but not all texts of that year', async () => {
  const { store, turn, find } = memoryScene({ daemonOptions: { memory: { embedder: null } } });
  const { chat } = testAgent(store);
  const thisYear = formatDateDe(new Date().toISOString()).slice(-4);
  turn(chat, 'Hallo', 'Guten Morgen!');
  for (const year of ['2023', thisYear]) {
    // Both texts are written in the current year. The question with this year must therefore go by
    // the year in the text and leave out the one about 2023, as well as the greeting. "Bilanz"
    // occurs in none of them.
    turn(chat, 'Wo ist der Ordner?', `Jahresabschluss ${year} liegt bei Kern.`);
    const found = await find(`Bilanz ${year}`, OWNER_ID, { mode: 'hybrid' });
    expect(found).toEqual([expect.stringContaining(`Jahresabschluss ${year}`)]);
  }
});

test('the text that names the year of a question comes before those with other years', async () => {
  const { store, turn, find } = memoryScene({ daemonOptions: { memory: { embedder: null } } });
  const { chat } = testAgent(store);
  turn(chat, 'Wer machte es?', 'Die Steuer 2023 machte Herr Kunz.');
  turn(chat, 'Und wer davor?', 'Die Steuer 2022 machte Frau Abel.');
  // The wanted text is also the longest of the three, which counts against it in BM25. The year
  // has to outweigh that.
  turn(chat, 'Und wer hat sie noch früher gemacht?', 'Die Steuer 2021 machte Frau Zorn.');
  const [first] = await find('Steuer 2021', OWNER_ID, { mode: 'hybrid' });
  expect(first).toContain('Frau Zorn');
});

test('chunks of other people never displace those of the searcher, with and without an embedding model', async () => {
  // `undefined` leaves the scene its default embedder, while `null` turns embedding off.
  for (const embedder of [undefined, null]) {
    const scene = memoryScene({ daemonOptions: { memory: { embedder, backfillAfterMs: 0 } } });
    const { store, memory, find } = scene;
    const mia = store.addUser('Mia');
    // More facts than a ranking holds (400). If the rankings were cut before the filter, these
    // could fill them and leave no room for the five facts below, which have the same texts as the
    // first five here.
    manyFacts(scene, 1000, OWNER_ID);
    manyFacts(scene, 5, mia);
    const { agent, chat } = testAgent(store);
    scene.turn(chat, 'Wann kommt die Rechnung?', 'Die Rechnung kommt am Freitag mit der Post.');
    await memory.idle();
    expect(await find('Rechnung', mia)).toHaveLength(5);
    // The facts aren't tied to this agent, so just the one turn of its chat is left. The area in
    // the next check leaves out the facts in the same way.
    expect(await find('Rechnung', OWNER_ID, { agentId: agent.id })).toHaveLength(1);
    expect(await find('Rechnung', OWNER_ID, { area: 'chats' })).toHaveLength(1);
  }
});

test('an amount is found with and without the dots of its thousands', async () => {
  const { store, turn, find } = memoryScene({ daemonOptions: { memory: { embedder: null } } });
  const { chat } = testAgent(store);
  turn(chat, 'Was kostet der Saal?', 'Die Saalmiete beträgt 1.946,50 € im Quartal.');
  turn(chat, 'Was kostet der Flügel?', 'Der gebrauchte Flügel kostet 12500 Euro.');
  turn(chat, 'Was kostet das Notenpult?', 'Das Notenpult kostet 38,50 €.');
  // Banks export amounts with a point before the cents.
  for (const amount of ['1946', '1.946', '1946,50', '1.946,50 €', '1946.50', '38,50', '12.500', '12500 €']) {
    // Exactly one hit also means that "1946,50" doesn't find the other price that ends in ",50".
    // The amount stands on both sides so that a failure names it.
    expect([amount, (await find(amount, OWNER_ID)).length]).toEqual([amount, 1]);
  }
});

test('without a model, words and numbers are found however people type them, and before similar ones', async () => {
  const { store, turn, find } = memoryScene({ daemonOptions: { memory: { embedder: null } } });
  const { chat } = testAgent(store);
  // Maps each archived text to the ways in which people may ask for it. The text has to be the
  // first hit for each of them.
  const typed: Record<string, string[]> = {
    'Die Saalmiete beträgt 7.310,15 € im Quartal.': ["7'310.15", '7 310,15', 'EUR 7,310.15'],
    'Den Schlosser erreichst du unter 0660 4711 88.': ['0660471188', '0660/47 11 88', '+49 660 471188'],
    'Die Rechnung RE-2031-0417 ist bezahlt.': ['RE20310417', 're 2031/0417'],
    'Wir brauchen den Toner TN2420XL.': ['TN-2420 XL', 'tn-2420'],
    'Der Transporter hat das Kennzeichen M-KX 4821.': ['MKX4821', 'M-KX4821'],
    'Die Abgabe ist am 15. Mai.': ['15.5.', '15.05.2031', '15 mai'],
    'Der Notar hat am 2031-09-03 Zeit.': ['3.9.', '3. Sept. 2031'],
    'Kern hat die Bücher geprüft.': ['prüfen', 'buecher'],
    'Der Schlüssel für den Keller ist weg.': ['Kellerschlüssel'],
    'Der Hund bewacht die Alarmanlage.': ['Hunde', 'Alarm-Anlage'],
    'Im Q3 war der Umsatz gut.': ['Q3 2031'],
  };
  for (const text of Object.keys(typed)) turn(chat, null, text);
  // One text full of near misses, such as "9:03" for the date "3.9." and "15. Juni" for "15.5.".
  // It may be found too, but not before the right text.
  turn(
    chat,
    null,
    '0660 4711 99, RE-2031-0418, TN2421, M-KX 4822, am 15. Juni um 9:03 Uhr, 1.731,01 €, Post',
  );
  for (const [text, questions] of Object.entries(typed)) {
    for (const question of questions) {
      const [first] = await find(question, OWNER_ID, { mode: 'hybrid' });
      expect([question, first]).toEqual([question, expect.stringContaining(text)]);
    }
  }
  // These resemble something in the archive and still must find nothing: "17,31 €" has the first
  // digits of "1.731,01 €", and "Posten" begins with "Post".
  for (const other of ['0660471189', 'TN-2422', 'Posten', '16.5.', '17,31 €']) {
    expect([other, await find(other, OWNER_ID, { mode: 'hybrid' })]).toEqual([other, []]);
  }
});

test('names and bank accounts are found as a bank statement writes them, and the other way round', async () => {
  const { store, turn, find } = memoryScene({ daemonOptions: { memory: { embedder: null } } });
  const { chat } = testAgent(store);
  turn(chat, 'Wer schuldet noch etwas?', 'Frau Müller-Weiß, Konto DE89 3704 0044 0532 0130 00.');
  turn(chat, 'Wer hat bezahlt?', 'Laut Auszug JOERG GROSSMANN.');
  turn(chat, 'Wann kommt der Ofen?', 'Er kommt für den Winter.');
  // Unicode has no decomposition for "ı" and "ł", so removing accents after normalizing doesn't
  // turn them into "i" and "l". The next turn has the opposite case, with plain letters in the
  // archive and special ones in the question.
  turn(chat, 'Wer hat abgesagt?', 'Herr Işık-Yıldırım (0171/2345678) und Frau Pawłowska.');
  turn(chat, 'Wer kommt stattdessen?', 'Laut Liste YILMAZ und LUKASZ.');
  turn(chat, 'Wer hat angerufen?', 'Das Sägewerk, 0171 555 2368 oder (08031) 23 45 67.');
  // Hides the imported `statement` within this test; here it is a list of spellings as a bank
  // prints them.
  const statement = ['Mueller', 'MUELLER-WEISS', 'Weiss', 'DE89370400440532013000', 'Jörg', 'Großmann'];
  turn(chat, 'Und heute?', 'Frau Seidl von 1&1, +49 (0)89 47 11 00, und der Maler, +49 8092 555123.');
  turn(chat, 'Pfarrer, Amt, Bischof?', '02541 / 8 15 33, (0 25 41) 9 24 07, 02 51 / 1 23 45 67');
  const callers = ['01712345678', '01715552368', '08031234567', '089471100', '+498092555123', '1&1'];
  // Numbers from the turn above, whose digits are grouped in pairs there, even within the area
  // code. The second is the first with +49 in place of the leading 0.
  const callersInPairs = ['0254181533', '+49254181533', '0254192407', '02511234567'];
  const others = ['Yildirim', 'isik', 'Pawlowska', 'Yılmaz', 'Łukasz'];
  for (const name of [...statement, ...callers, ...callersInPairs, ...others]) {
    expect([name, (await find(name, OWNER_ID)).length]).toEqual([name, 1]);
  }
  // "für" is "fuer" when written out, and must not pass for "Feuer".
  expect(await find('Feuer', OWNER_ID)).toEqual([]);
});

test('a reminder of every day is found with its newest day, and hides nothing else about its subject', async () => {
  onTestFinished(() => void vi.useRealTimers());
  for (const embedder of [undefined, null]) {
    const { store, memory, turn } = memoryScene({ daemonOptions: { memory: { embedder } } });
    const { chat } = testAgent(store);
    // Fakes nothing but `Date`, so timers and promises inside the search keep working.
    vi.useFakeTimers({ toFake: ['Date'], now: new Date('2031-01-01T16:00:00Z') });
    turn(
      chat,
      'Der Leimtopf steht übrigens im Schrank bei der Hobelbank, den Schlüssel hat Jonte',
      'Gemerkt.',
    );
    // With 8 hits, the search reads texts in batches of 40. The 70 equal reminders can fill the
    // whole first batch, so it has to go on to the second to reach the text about the cupboard.
    for (let day = 0; day < 70; day++) {
      vi.setSystemTime(Date.now() + 86_400_000);
      turn(chat, null, 'Leimtopf ausschalten!');
    }
    // The faked date stands still between the steps, so this is exactly the time of the last
    // reminder. It has to be read before the real clock returns.
    const newest = new Date().toISOString();
    vi.useRealTimers();
    const hits = await memory.search('Leimtopf', { userId: OWNER_ID });
    expect(hits).toHaveLength(2);
    expect(hits.find(({ text }) => text.includes('ausschalten'))?.time).toBe(newest);
  }
});

test('after months of daily reports, a search finds the newest ones, and first what matches best', async () => {
  onTestFinished(() => void vi.useRealTimers());
  const { store, memory, turn, clock } = memoryScene({ daemonOptions: { memory: { embedder: null } } });
  const { chat } = testAgent(store);
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2031-01-01T16:00:00Z') });
  turn(chat, 'Wie hoch war die Rechnung von Laukhuff?', 'Die Rechnung von Laukhuff war 3.214,80 €.');
  // Forty filler words make the third report of each day long, which lowers its BM25 score against
  // the short ones.
  const others = Array.from({ length: 40 }, (_, item) => `Punkt${item}`).join(' ');
  for (let day = 1; day <= 250; day++) {
    vi.setSystemTime(Date.now() + 86_400_000);
    turn(chat, `Schreib Rechnung ${day}`, `Die Rechnung ${day} ist fertig.`);
    turn(chat, null, `In der Kasse sind ${day},50 €.`);
    turn(chat, null, `${others} ${day === 200 ? 'Keine Rechnung über 50 € aus der Kasse zahlen!' : day}`);
  }
  // Sets the scene's clock to the end of the reports, so that the ages of the chunks are counted
  // from there and not from the real date.
  clock.now = new Date();
  turn(chat, null, 'In der Kasse sind 1.204,50 €, das ist viel.');
  vi.useRealTimers();
  const texts = async (question: string) =>
    (await memory.search(question, { userId: OWNER_ID })).map(({ text }) => text);
  expect((await texts('Wie viel ist in der Kasse?')).join()).toContain('1.204,50 €');
  // This invoice is the oldest text, 250 days old. Halving every 90 days would leave it a factor
  // of about 0.15, but the lower limit keeps it at 0.4, and the rare name in the question does the
  // rest.
  expect((await texts('Rechnung Laukhuff'))[0]).toContain('3.214,80 €');
  // A long text with both words, of which the short ones have one each.
  expect((await texts('Rechnung Kasse')).join()).toContain('über 50 €');
});

test('a chunk written during a search does not inherit the scores of its reused row', async () => {
  const { store, memory, turn, find } = memoryScene({ daemonOptions: { memory: { embedder: null } } });
  const { chat } = testAgent(store);
  await memory.loaded();
  const old = turn(chat, 'Wo ist der Schlüssel zum Keller?', 'Der Schlüssel hängt am Brett.');
  // Not awaited on purpose, since the archive has to change while the search is under way.
  const search = find('Schlüssel Keller', OWNER_ID);
  await Promise.resolve();
  memory.removeSource('message', old.id);
  turn(chat, 'Wie war der Urlaub auf der Insel?', 'Sonnig und ruhig, mit gutem Essen.');
  // The new text shares no word with the question, so a hit could only come from scores that
  // belonged to the deleted chunk.
  expect(await search).toEqual([]);
});

test('after a start, searches go by words until all vectors are loaded', async () => {
  const config = { embedder: new HashEmbedder(), backfillAfterMs: 0 };
  const scene = memoryScene({ daemonOptions: { memory: config } });
  manyFacts(scene, 600, OWNER_ID);
  await scene.memory.idle();
  // A second `Memory` on the same engine acts like a restart: the vectors are stored, but not yet
  // loaded.
  const restarted = new Memory(scene.engine, config);
  const rankings = async (memory: Memory, options: SearchOptions = {}) => {
    const hits = await memory.search('Rechnung', { userId: OWNER_ID, ...options });
    return new Set(hits.flatMap(({ reasons }) => reasons));
  };
  // Both rankings by words appear, so the default weights don't keep the search by parts as a mere
  // fallback. With that setting, the hits by whole words would have made it unnecessary.
  expect(await rankings(restarted)).toEqual(new Set(['keyword', 'substring']));
  await restarted.loaded();
  expect(await rankings(restarted)).toContain('vector');

  // Without a hit by words, the search waits for the vectors.
  const another = new Memory(scene.engine, config);
  // This mode skips the search by words, so the first pass finds nothing and `find` runs a second
  // one after loading. It needs its own `Memory`, as the vectors of `restarted` are already
  // loaded.
  expect(await rankings(another, { mode: 'vector' })).toEqual(new Set(['vector']));
});

test('a question is embedded without the vault values of the person who asks', async () => {
  const embedder: Embedder = new HashEmbedder();
  const embed = vi.spyOn(embedder, 'embed');
  const scene = memoryScene({ daemonOptions: { memory: { embedder, backfillAfterMs: 0 } } });
  const { store, engine, memory } = scene;
  const { agent, chat } = testAgent(store);
  const mia = store.addUser('Mia');
  engine.vault.create({ key: 'TOR', value: 'sesam-öffne-dich', owner: OWNER_ID });
  engine.vault.create({ key: 'SAFE', value: 'mias-geheimnis', owner: mia });
  await memory.loaded();
  const question = 'Ist es sesam-öffne-dich oder mias-geheimnis?';
  await memory.block(question, memory.scopeFor(agent.id, chat));
  // 331 times 6 characters put 1986 characters before the vault value. The embedded text is
  // expected to end with "Frage ", so not even the beginning of the value may be left at its end.
  await memory.block(`${'Frage '.repeat(331)}sesam-öffne-dich`, memory.scopeFor(agent.id, chat));
  await memory.search(question, { userId: mia });
  // The archive's texts go through the same method, so the calls are narrowed down to questions.
  const asked = embed.mock.calls.flatMap(([texts, kind]) => (kind === 'query' ? texts : []));
  expect(asked).toEqual([
    'Ist es ••• oder mias-geheimnis?',
    expect.stringMatching(/Frage $/),
    'Ist es sesam-öffne-dich oder •••?',
  ]);
});

test('the hits have different texts and fit into the budget', () => {
  // Makes a text of exactly four characters per token, the measure by which the budgets below are
  // meant.
  const text = (word: string, tokens: number) => `${word} `.repeat(tokens * 4).slice(0, tokens * 4);
  // Returns the positions of the chosen texts. The scores fall by 0.01 from one to the next, so
  // the order of the list is the ranking.
  const choose = (texts: string[], k = 8, budget = 1500) =>
    chooseHits(
      texts.map((content, i) => ({ text: content, score: 1 - i / 100 })),
      k,
      budget,
    ).map((hit) => texts.indexOf(hit.text));
  // The best hit is kept whole even though it exceeds the budget of 1500 alone. Nothing else fits
  // after it, however short.
  expect(choose([text('groß', 2000), text('klein', 10)])).toEqual([0]);
  // 900 + 900 is too much, so the second is skipped, but the choice goes on: 900 + 500 = 1400
  // fits.
  expect(choose([text('eins', 900), text('zwei', 900), text('drei', 500)])).toEqual([0, 2]);
  // The same words in another order count as the same text.
  expect(choose(['Miete Köln', 'Köln Miete', 'Strom'])).toEqual([0, 2]);
  const invoice = `Rechnung der Hausverwaltung ${Array.from({ length: 40 }, (_, i) => `Posten${i}`).join(' ')}`;
  // Almost all words agree here, but the amounts differ, and two invoices must not be merged into
  // one.
  expect(choose([`${invoice} 1.200 €`, `${invoice} 1.350 €`])).toEqual([0, 1]);
  expect(choose(['eins', 'zwei', 'drei'], 2)).toEqual([0, 1]);
});
