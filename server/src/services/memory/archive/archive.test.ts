/*
 * Drives the archive from stored messages, tasks and pages to search hits, and checks what a
 * person gets back after masking, hiding, deletion, restart and rebuild. The scene gives each test
 * its own store and helpers: `turn` and `save` put in a source, `find` returns hits as single
 * lines, and `rows` counts what is really in the table. Long writes and removals continue in the
 * background, so a test awaits `loaded` or `idle` before it relies on the table. A restart is
 * played by a second `Memory` on the same engine, which must cope with whatever the stopped one
 * left behind.
 */
import type { Card } from '@norv/shared/records/cards';
import { OWNER_ID } from '@norv/shared/team/people';
import { singleLine } from '@norv/shared/text';
import { afterEach, expect, test, vi } from 'vitest';
import { toStorageError } from '#db/outage.ts';
import { statement, valueStatement } from '#db/statements.ts';
import { putMessage, testAgent, testProject, testRound, testTask } from '#db/store/testing.ts';
import { setAgentPrivacy } from '#engine/agents/agents.ts';
import { sendMessage } from '#engine/chats/intake.ts';
import { markCopy } from '#services/approval/handed-over.ts';
import { upload } from '#services/files/attachments/testing.ts';
import { postLine } from '#services/tasks/status.ts';
import { Memory } from '../index.ts';
import { memoryScene } from '../testing.ts';
import { Backfill } from './backfill.ts';

/**
 * Shares no word with the searches below, so a hit comes from the word that a test has put in
 * itself. The first test masks "Donnerstag" in it.
 */
const BODY = 'Sie wird am Donnerstag geliefert, und die Rechnung kommt mit der Post.';

// Spies on `console`, `performance` or a prototype outlive the scene that made them, and would
// change the tests that follow.
afterEach(() => vi.restoreAllMocks());

/**
 * Counts rows in the table directly, because a search may already hide chunks that are not deleted
 * yet. The tests of interrupted work need both views.
 */
function withAda(person: string | null = null) {
  const scene = memoryScene();
  const { agent, chat } = testAgent(scene.store, {}, person);
  const rows = () => valueStatement<number>(scene.store.db, 'SELECT count(*) FROM chunks').get();
  return { ...scene, agent, chat, rows };
}

// The mask is a plain function on the store and is exchanged halfway. The turn is archived under
// the first one, which knows "geheim42", and is searched again under the second, which knows
// "Donnerstag".
test('a turn is found only by people who may see its chat, with names and masked vault values', async () => {
  const { store, chat, turn, find } = withAda();
  store.secretMask = (text) => text.replaceAll('geheim42', '•••');
  const mia = store.addUser('Mia');
  turn(chat, 'Wo bleibt die Druckerpatrone? Mein Kennwort ist geheim42', BODY);
  // The stored text has an empty line between question and answer. `find` turns it into one space,
  // so the expectation fits on one line.
  expect(await find('Druckerpatrone', OWNER_ID)).toEqual([
    `Nutzer: Wo bleibt die Druckerpatrone? Mein Kennwort ist ••• Ada: ${BODY}`,
  ]);
  // Somebody without access gets an empty list and no error, just as if the word did not exist.
  expect(await find('Druckerpatrone', mia)).toEqual([]);

  // A value may come into the vault only after it was archived.
  store.secretMask = (text) => text.replaceAll('Donnerstag', '•••');
  // Nothing is archived between the two searches, so a mask that worked only while writing would
  // still show the day here.
  expect(await find('Druckerpatrone', OWNER_ID)).toEqual([
    expect.stringContaining('Sie wird am ••• geliefert'),
  ]);
});

// "Mietvertrag" stands in the file name alone, not in the message, the file's content or the
// answer. The file must be bound before the message is read again for `indexPass`, or the archive
// would see a message without it.
test('a turn is found by the name of a file that the person has sent', async () => {
  const { engine, store, agent, chat, memory, find } = withAda();
  const file = await upload(engine, chat.id, 'Mietvertrag Müller.txt', 'Kaution');
  const { id } = store.addMessage({ chatId: chat.id, author: 'human', text: 'Heb das auf' });
  engine.attachments.bind([file], id);
  const answer = store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, text: BODY });
  memory.indexPass(chat, store.message(id), answer);
  expect(await find('Mietvertrag', OWNER_ID)).toEqual([expect.stringContaining('Heb das auf')]);
});

// A topic can be cut off in the middle of a value. "Tresorw…" is the beginning of
// "Tresorwert93718264", so replacing the whole value does not find it, and the rest of the heading
// must be handled too.
test('headings hold no part of a vault value, nor do those from before a release that masked them', async () => {
  const { engine, store, agent, chat, turn, memory } = withAda();
  const beginning = 'Der neue Zugang zum Shop lautet';
  const earlier = store.newChat(agent.id, testProject(store, 'prj_1'), OWNER_ID);
  store.setTopic(earlier.id, `${beginning} Tresorw…`);
  const named = store.newChat(agent.id, testProject(store, 'prj_2'), OWNER_ID);
  store.setTopicAi(named.id, 'Zugang Tresorwert93718264');
  const shortened = store.newChat(agent.id, testProject(store, 'prj_3'), OWNER_ID);
  store.setTopicAi(shortened.id, 'Zugang Tresorw…');
  const chats = [earlier, named, shortened];
  // The chats are read again here, so that the turns are archived with the topics that were set
  // above.
  for (const { id } of chats) turn(store.chat(id)!, `${beginning} Tresorwert93718264`, `${BODY} ${id}`);
  const taskId = testTask(store, agent.id, chat.id, { status: 'done' });
  const renamed = statement(store.db, 'UPDATE tasks SET title = ? WHERE id = ?');
  renamed.run(`${beginning} Tresorwert93718264`, taskId);
  const card = { type: 'result', taskId, title: 'Shop', content: BODY, files: [], links: [] };
  putMessage(store, chat.id, { author: 'agent', agentId: agent.id, card });
  memory.indexTask(taskId);
  const kept = turn(chat, 'Wo steht das Gartenhaus?', BODY);
  const chunks = () => statement(store.db, 'SELECT id, source_id, heading, text FROM chunks').all();
  const keptChunk = () => chunks().filter((chunk) => JSON.stringify(chunk).includes(kept.id));
  const before = keptChunk();
  // Shows that the value really is in the archive before the mask exists. Otherwise its absence
  // further down would prove nothing.
  expect(JSON.stringify(chunks())).toContain('Tresorw');

  // From here on the mask knows the value, while the headings in the table still hold it. The spy
  // below returns a promise that does not settle, so this search has to leave the value out of its
  // hits by itself.
  store.secretMask = (text) => text.replaceAll('Tresorwert93718264', '•••');
  // An answer does not wait until everything is masked.
  const masking = vi.spyOn(Backfill.prototype, 'maskHeadings').mockReturnValue(new Promise(() => {}));
  const hits = await new Memory(engine).search('Zugang Shop', { userId: OWNER_ID, mode: 'keyword' });
  expect(hits.map(({ sourceType }) => sourceType)).toContain('task');
  expect(JSON.stringify(hits)).not.toContain('Tresorw');
  // The spy sits on the prototype and would also stall the next instance, whose masking is meant
  // to finish.
  masking.mockRestore();

  const next = new Memory(engine);
  // Masking the stored headings belongs to loading: once this has resolved, the table itself must
  // be free of the value.
  await next.loaded();
  expect(JSON.stringify(chunks())).not.toContain('Tresorw');
  // Three turns in the chats with topics, one task and the turn about the garden house make five.
  // Masking rewrites chunks and neither drops nor doubles them.
  expect(chunks()).toHaveLength(5);
  // The whole row is compared, including its id, so a chunk without the value must stay as it was.
  expect(keptChunk()).toEqual(before);
  // A topic that holds the whole value keeps its words and gets the mask: "Zugang •••". A topic
  // that was cut inside the value can't be repaired like that. The third one therefore becomes the
  // masked beginning of the chat's question instead of "Zugang Tresorw…".
  expect(chats.map(({ id }) => store.chat(id)?.topic)).toEqual([
    `${beginning} •••`,
    'Zugang •••',
    `${beginning} •••`,
  ]);
  expect(await next.search('Tresorwert93718264', { userId: OWNER_ID, mode: 'keyword' })).toEqual([]);

  // Archiving the task once more builds its heading anew, which must not bring the value back.
  next.indexTask(taskId);
  expect(JSON.stringify(chunks())).not.toContain('Tresorw');
  next.stop();
});

// The password contains quotes on purpose. The answer holds it in its JSON form, where they are
// written as \", and this form has to be recognised as the same value.
test('a value is also masked in what was archived before it came into the vault', async () => {
  const { engine, store, agent, chat, turn, memory, rows } = withAda();
  const [mia, password] = [store.addUser('Mia'), 'Gurke "7" + Salz/Öl'];
  const mias = store.newChat(agent.id, null, mia);
  turn(chat, 'Wie heißt die Hauptstadt?', BODY);
  turn(chat, `Das WLAN hat das Kennwort ${password}`, `Notiert: ${JSON.stringify(password)}. ${BODY}`);
  turn(mias, `Mein Rezept: ${password}`, BODY);
  const kept = () => statement<{ text: string }>(store.db, 'SELECT text FROM chunks ORDER BY time').all();
  // The chunks are sorted by time, so the gap skips the second turn. That one is compared with its
  // masked text below, the other two with what they were before.
  const [capital, , recipe] = kept();
  memory.stop();

  // The new value is applied to older chunks when a `Memory` starts, so each call starts a fresh
  // one, waits for its work, and stops it before the next value is added.
  const keepInVault = async (owner: string) => {
    engine.vault.create({ key: 'WLAN', value: password, owner });
    const next = new Memory(engine);
    await next.loaded();
    await next.idle();
    next.stop();
  };
  await keepInVault(OWNER_ID);
  const masked = { text: `Nutzer: Das WLAN hat das Kennwort •••\n\nAda: Notiert: "•••". ${BODY}` };
  // Mia's text would otherwise reveal whether it holds somebody else's password.
  expect(kept()).toEqual(expect.arrayContaining([capital, masked, recipe]));
  // Now the same value also belongs to Mia, so her recipe is masked as well. The owner's chunk was
  // masked in the first round and stays as it is.
  await keepInVault(mia);
  expect(kept()).toEqual(
    expect.arrayContaining([capital, masked, { text: recipe?.text.replace(password, '•••') }]),
  );
  // Masking changes the chunks in place: three turns were archived, and three rows remain.
  expect(rows()).toBe(3);
});

// The same word stands in a private turn and in one of the round. The owner finds both, Mia finds
// the one of the round, and the round itself, which searches with its own id as `userId`, also
// gets just that one.
test('a round finds only its own turns, and its people find them only while they are members', async () => {
  const { store, agent, chat, turn, find } = withAda();
  const mia = store.addUser('Mia');
  const round = store.chat(testRound(store, OWNER_ID, [mia], [agent.id]))!;
  turn(chat, 'Steuerbescheid privat', BODY);
  turn(round, `@[Ada](${agent.id}) Steuerbescheid gemeinsam`, BODY, agent.id);
  const scope = { agentId: agent.id, projectIds: [], chatId: round.id, userId: round.id };
  expect(await find('Steuerbescheid', mia)).toHaveLength(1);
  expect(await find('Steuerbescheid', OWNER_ID)).toHaveLength(2);
  expect(await find('Steuerbescheid', round.id, { scope })).toEqual([
    expect.stringContaining('@Ada Steuerbescheid gemeinsam'),
  ]);
  // Nothing is archived again after Mia has left, so membership has to be checked when she
  // searches.
  store.setRoundPerson(round.id, mia, false);
  expect(await find('Steuerbescheid', mia)).toEqual([]);
});

// Words without an answer are collected until `indexPass` gets the next answer. Three things must
// not disturb this: words from the incognito time, a refused message, and an agent that merely
// passes.
test('the words of people that no agent has answered are archived with the next answer, once', async () => {
  const { engine, clock, store, agent, memory, find } = withAda();
  const mia = store.addUser('Mia');
  const round = store.chat(testRound(store, OWNER_ID, [mia], [agent.id]))!;
  const say = (text: string, userId = mia) =>
    store.addMessage({ chatId: round.id, author: 'human', userId, text });
  const answer = (text: string, card?: Card) =>
    store.addMessage({ chatId: round.id, author: 'agent', agentId: agent.id, text, card });
  setAgentPrivacy(engine, agent.id, { incognito: true }, OWNER_ID);
  say('Die Überraschung liegt im Keller');
  // Sets the end of the incognito time to the present, after the message above. The short pause
  // below then keeps the next messages out of the same millisecond, where they could still count
  // as incognito.
  clock.now = new Date();
  setAgentPrivacy(engine, agent.id, { incognito: false }, OWNER_ID);
  await new Promise((resolve) => setTimeout(resolve, 2));

  store.leaveOutRefused(round.id, [say('Der Schlüsseldienst, den der Anbieter abgelehnt hat').id]);
  say('Der Schlüssel liegt beim Nachbarn');
  // A pass is stored as a message of the agent, but it answers nothing. If it counted as an
  // answer, a rebuild would no longer join the neighbour's key to the question about Saturday.
  answer('', { type: 'group-note', kind: 'pass', agentId: agent.id, text: 'Ada passt' });
  // Two questions follow each other, so that the second answer could take the waiting words again.
  // The single hit below shows that the first one has used them up.
  for (const question of ['Wer hat Samstag Zeit?', 'Und Sonntag?']) {
    memory.indexPass(round, say(question, OWNER_ID), answer('Ich.'));
  }
  const found = ['Mia: Der Schlüssel liegt beim Nachbarn Nutzer: Wer hat Samstag Zeit? Ada: Ich.'];
  expect(await find('Schlüssel', OWNER_ID)).toEqual(found);
  // The rebuild has just the stored messages to go by and must arrive at the same grouping as the
  // live calls.
  await memory.rebuild();
  expect(await find('Schlüssel', OWNER_ID)).toEqual(found);
  expect(await find('Überraschung', OWNER_ID)).toEqual([]);
});

// A message with `null` as its question is archived alone. When an agent answers it later, the
// chunk with question and answer takes the place of the one that held the question alone.
test('what people write to each other in a round is found at once, and only once after an answer', async () => {
  const { engine, store, agent, find, memory } = withAda();
  store.secretMask = (text) => text.replaceAll('geheim42', '•••');
  const mia = store.addUser('Mia');
  const round = store.chat(testRound(store, OWNER_ID, [mia], [agent.id]))!;
  const say = (text: string) => {
    const message = store.addMessage({ chatId: round.id, author: 'human', userId: mia, text });
    memory.indexPass(round, null, message);
    return message;
  };
  say('Der Dachdecker kommt Dienstag, Code geheim42');
  const alone = 'Mia: Der Dachdecker kommt Dienstag, Code •••';
  expect(await find('Dachdecker', OWNER_ID)).toEqual([alone]);
  const question = say('Ada, wann kommt der Dachdecker?');
  const answer = store.addMessage({ chatId: round.id, author: 'agent', agentId: agent.id, text: BODY });
  memory.indexPass(round, question, answer);
  // The first message stays a chunk of its own, because the answer belongs to the second. The list
  // is already in alphabetical order, since the hits are sorted before they are compared.
  const found = [`Mia: Ada, wann kommt der Dachdecker? Ada: ${BODY}`, alone];
  expect((await find('Dachdecker', OWNER_ID)).sort()).toEqual(found);
  await memory.rebuild();
  expect((await find('Dachdecker', OWNER_ID)).sort()).toEqual(found);

  // "Dienstag" occurs in the first message only, so the hit is its chunk. The rebuild still finds
  // the message in the chat and has to respect the deletion.
  const [hit] = await memory.search('Dienstag', { userId: OWNER_ID, mode: 'keyword' });
  memory.forgetChunk(hit?.chunkId ?? '');
  await memory.rebuild();
  expect(await find('Dienstag', OWNER_ID)).toEqual([]);

  // A notice of the system takes the same way as a message between people, with "Norvd" as its
  // speaker.
  const notice = { chatId: round.id, author: 'system', text: 'Mias Laptop ist offline.' } as const;
  memory.indexPass(round, null, store.addMessage(notice));
  expect(await find('Laptop', OWNER_ID)).toEqual([`Norvd: ${notice.text}`]);

  // One incognito agent in the round is enough: what people write there is not archived either,
  // although no agent takes part in this message.
  setAgentPrivacy(engine, agent.id, { incognito: true }, OWNER_ID);
  say('Die Überraschung liegt im Keller');
  expect(await find('Überraschung', OWNER_ID)).toEqual([]);
});

// No agent is in this conversation, so `sendMessage` itself has to bring the text into the
// archive. The owner of the installation does not find it, and neither does an agent that searches
// on behalf of Tom.
test('only the two people of a conversation without agents find what they write there', async () => {
  const { engine, store, agent, find } = withAda();
  const [mia, tom] = [store.addUser('Mia'), store.addUser('Tom')];
  sendMessage(engine, testRound(store, mia, [tom]), 'Der Kuchen steht im Schrank', [], { userId: mia });
  expect(await find('Kuchen', tom)).toEqual(['Mia: Der Kuchen steht im Schrank']);
  expect(await find('Kuchen', OWNER_ID)).toEqual([]);
  const scope = { agentId: agent.id, projectIds: [], chatId: null, userId: tom };
  expect(await find('Kuchen', tom, { scope })).toEqual([]);
});

// The earlier message got no answer on its day and joins the next turn. It carries its own time
// there, in local form: 15:00 UTC is 16:00 in January.
test('a message that is answered on a later day has its own time in the archive', async () => {
  const { store, chat, turn, find } = withAda();
  putMessage(store, chat.id, { text: 'Das Klavier kommt morgen', created: '2026-01-16T15:00:00.000Z' });
  turn(chat, 'Trag das bitte ein', BODY);
  expect(await find('Klavier', OWNER_ID)).toEqual([
    `[Fr., 16.01.26, 16:00] Nutzer: Das Klavier kommt morgen Nutzer: Trag das bitte ein Ada: ${BODY}`,
  ]);
});

// 30 turns, one turn of Ben and one fact make 32 rows. After the deletion two of them may be
// found, long before the other 30 have left the table.
test('turns of deleted chats and incognito agents are removed, even after an interrupted removal', async () => {
  const { engine, store, agent, chat, turn, find, memory, rows } = withAda();
  const other = testAgent(store, { name: 'Ben' });
  for (let number = 0; number < 30; number++) turn(chat, `Angebot ${number}`, BODY);
  turn(other.chat, 'Angebot von Ben', BODY);
  memory.createFact({
    scope: 'norv',
    kind: 'fact',
    text: 'Das Angebot gilt.',
    sourceType: 'pelko',
    userId: OWNER_ID,
  });
  // Loading ends under the real clock, before the faked one below makes each slice of work tiny.
  await memory.loaded();

  // With this clock, each slice deletes one row, so the removal is still running when the service stops.
  let time = 0;
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (time += 1000));
  store.deleteChat(chat.id);
  // The number covers the whole chat at once, while the rows themselves go later in slices.
  expect(memory.forgetChat(chat.id)).toBe(30);
  expect(await find('Angebot', OWNER_ID)).toHaveLength(2);
  // A call that ended after the deletion of its chat is not archived.
  turn(chat, 'Angebot danach', BODY);
  expect(await find('Angebot', OWNER_ID)).toHaveLength(2);

  memory.stop();
  clock.mockRestore();
  const next = new Memory(engine);
  // More than two rows prove that the removal was really interrupted. The new instance must hide
  // the rest from its first search on and then finish the deletion.
  expect(rows()).toBeGreaterThan(2);
  expect(await next.search('Angebot', { userId: OWNER_ID, mode: 'keyword' })).toHaveLength(2);
  await next.idle();
  expect(rows()).toBe(2);

  // Sets the flag in the store first and then tells the archive. Ben's turn disappears, and the
  // fact stays because it belongs to no chat.
  store.setAgentIncognito(other.agent.id, true);
  next.forgetAgentChats(other.agent.id);
  expect(await next.search('Angebot', { userId: OWNER_ID, mode: 'keyword' })).toMatchObject([
    { sourceType: 'memory_entry' },
  ]);
  next.stop();
  expect(agent.incognito).toBe(false);
});

// The incognito post is handed over as the question of Ada's answer. It must drop out of the chunk
// while the answer stays, and the pair must not reach `harvest` either.
test('the post of an incognito agent is not archived as the question of the next agent', async () => {
  const { engine, store, agent, memory, find } = withAda();
  const secret = testAgent(store, { name: 'Ida' }).agent;
  const round = store.chat(testRound(store, OWNER_ID, [], [agent.id, secret.id]))!;
  setAgentPrivacy(engine, secret.id, { incognito: true }, OWNER_ID);
  const harvested = vi.spyOn(memory.harvest, 'pass');
  const post = (agentId: string, text: string) =>
    store.addMessage({ chatId: round.id, author: 'agent', agentId, text });
  memory.indexPass(round, post(secret.id, 'Quittenernte geheim'), post(agent.id, `Quittenernte. ${BODY}`));
  expect(await find('Quittenernte', OWNER_ID)).toEqual([`Ada: Quittenernte. ${BODY}`]);
  expect(harvested).not.toHaveBeenCalled();
});

// Each case leaves the archive by another way: existing chunks are removed, new ones are refused,
// or a restart catches up on a removal that did not happen.
test.each(['before', 'after', 'before a kill while'])(
  'the archive lacks the task that an agent gave to a colleague %s it became incognito',
  async (when) => {
    const { engine, store, agent, chat, memory } = withAda();
    const secret = testAgent(store, { name: 'Ida' }).agent;
    // Leaves two traces of a task: its result, archived as a task, and a line in the chat. Both
    // have to disappear if the agent that delegated it is incognito, although the agent that did
    // the work is not.
    const taskOf = (delegatedBy: string | null, content: string) => {
      const taskId = testTask(store, agent.id, chat.id, { status: 'done' });
      statement(store.db, 'UPDATE tasks SET delegated_by = ? WHERE id = ?').run(delegatedBy, taskId);
      const card = { type: 'result', taskId, title: 'Obst', content, files: [], links: [] };
      putMessage(store, chat.id, { author: 'agent', agentId: agent.id, card });
      memory.indexTask(taskId);
      const text = `Mispel am Ende ${content}`;
      postLine(engine, { taskId, chatId: chat.id, agentId: agent.id }, { author: 'agent', text });
    };
    const hide = () => setAgentPrivacy(engine, secret.id, { incognito: true }, OWNER_ID);
    if (when === 'after') hide();
    taskOf(secret.id, `Mispel heimlich. ${BODY}`);
    taskOf(null, `Mispel offen. ${BODY}`);
    if (when === 'before') hide();
    const isKilled = when === 'before a kill while';
    // Sets just the flag, without the cleaning up that `setAgentPrivacy` brings with it. This is
    // the state after a kill between the two, and the new `Memory` has to notice it.
    if (isKilled) store.setAgentIncognito(secret.id, true);
    const current = isKilled ? new Memory(engine) : memory;
    await current.idle();
    const found = async () => {
      const hits = await current.search('Mispel', { userId: OWNER_ID, mode: 'keyword' });
      return hits.map(({ text }) => singleLine(text)).sort();
    };
    const open = [expect.stringContaining('am Ende Mispel offen'), expect.stringContaining('Auftrag')];
    expect(await found()).toEqual(open);
    // The hidden task and its line are still in the store, so a rebuild could bring them back.
    await current.rebuild();
    expect(await found()).toEqual(open);
    current.stop();
  },
);

// `markCopy` records from which chat a request was handed over. The first request comes from the
// incognito agent's chat, the second from another one. The second shows that being a copy alone
// does not keep a request out.
test('a request that an incognito agent has handed over is not archived, nor what a colleague does with it', async () => {
  const { engine, store, agent, chat, memory, find } = withAda();
  const secret = testAgent(store, { name: 'Ida' });
  const request = (from: string) => {
    const { id } = store.addMessage({ chatId: chat.id, author: 'human', text: `Mispel ${from}` });
    markCopy(engine, id, [from]);
    const answer = store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, text: BODY });
    memory.indexPass(chat, store.message(id), answer);
    const taskId = testTask(store, agent.id, chat.id, { status: 'done' });
    // Ties the task to the request. Without this link nothing would tell that the colleague's work
    // goes back to the incognito agent.
    statement(store.db, 'UPDATE tasks SET created_from_message = ? WHERE id = ?').run(id, taskId);
    const card = { type: 'result', taskId, title: `Mispel ${from}`, content: BODY, files: [], links: [] };
    putMessage(store, chat.id, { author: 'agent', agentId: agent.id, card });
    memory.indexTask(taskId);
  };
  setAgentPrivacy(engine, secret.agent.id, { incognito: true }, OWNER_ID);
  request(secret.chat.id);
  request('chat_open');
  const open = [expect.stringMatching(/^Auftrag: .*chat_open/), expect.stringContaining('Mispel chat_open')];
  expect((await find('Mispel', OWNER_ID)).sort()).toEqual(open);
  await memory.rebuild();
  expect((await find('Mispel', OWNER_ID)).sort()).toEqual(open);
});

// The amount stands in the question card and not in the result, and "Efeu" only in a person's
// message that carries the task's id. `indexTask` reads what is stored at that moment, so it comes
// last.
test('a finished task is found by what its agent has asked, and by what people wrote in it', async () => {
  const { store, agent, chat, memory, find } = withAda();
  const taskId = testTask(store, agent.id, chat.id, { status: 'done' });
  const cards = [
    {
      type: 'question',
      taskId,
      question: 'Der Kranz kostet 118 €. Passt das?',
      status: 'answered',
      answer: 'Ja',
    },
    { type: 'result', taskId, title: 'Kranz', content: 'Bestellt.', files: [], links: [] },
  ];
  for (const card of cards) putMessage(store, chat.id, { author: 'agent', agentId: agent.id, card });
  store.addMessage({ chatId: chat.id, taskId, author: 'human', text: 'Bitte mit Efeu' });
  memory.indexTask(taskId);
  expect(await find('118', OWNER_ID)).toEqual([expect.stringContaining('Passt das? Antwort: Ja')]);
  expect(await find('Efeu', OWNER_ID)).toEqual([expect.stringContaining('Nutzer: Bitte mit Efeu')]);
});

// Mails leave two kinds of traces. One was approved on a card; another, allowed for the whole
// task, has just a step of a run. The expired card means that its mail was not sent, so the search
// must not mention it.
test('a search tells which mails of a cancelled task went out', async () => {
  const { store, agent, chat, memory, find } = withAda();
  const taskId = testTask(store, agent.id, chat.id, { status: 'cancelled' });
  const card = { type: 'approval', taskId, tool: 'mail_send', input: {}, effect: 'communicate' };
  const [sent, open] = ['Mail an Moorhof', 'Mail an Seeblick'];
  const by = { author: 'agent', agentId: agent.id, taskId } as const;
  putMessage(store, chat.id, { ...by, card: { ...card, title: sent, status: 'approved' } });
  putMessage(store, chat.id, { ...by, card: { ...card, title: open, status: 'expired' } });
  const runId = store.startRun({ agentId: agent.id, chatId: null, kind: 'work', runtime: 'mock', taskId });
  const step = { runId, taskId, tool: 'mail_send', effect: 'communicate', decision: 'approved' } as const;
  store.addStep({ ...step, summary: 'Mail an Talhaus (für diesen Auftrag erlaubt)' });
  memory.indexTask(taskId);
  expect(await find('Moorhof', OWNER_ID)).toEqual([expect.stringContaining(`Freigegeben: ${sent}.`)]);
  expect(await find('Talhaus', OWNER_ID)).toHaveLength(1);
  expect(await find('Seeblick', OWNER_ID)).toEqual([]);
});

test('what is kept of a live page says that its entries are missing', async () => {
  const { chat, memory, save, find } = withAda();
  save(chat, '<h1>Buchungen</h1><p>Noch keine Buchungen</p>', { kind: 'html', live: true });
  await memory.idle();
  expect(await find('Buchungen', OWNER_ID)).toEqual([expect.stringContaining('ohne ihre Einträge')]);
});

test('a newer version or a restart replaces a long source that is only partly written', async () => {
  const { engine, store, chat, memory, save, find, rows } = withAda();
  // The words have five letters each, so pages with different words have equal length and split
  // into the same number of chunks. This lets `whole` be compared across versions.
  const page = (word: string) =>
    Array.from({ length: 400 }, (_, part) => `${word} Absatz ${part}. ${BODY} `.repeat(5)).join('\n\n');
  save(chat, page('Alpha'));
  // Nothing is in the table right after saving, because a long source is written in the
  // background. The next save therefore meets unfinished work.
  expect(rows()).toBe(0);
  save(chat, page('Omega'));
  await memory.idle();
  expect(await find('Alpha', OWNER_ID)).toEqual([]);
  expect((await find('Omega', OWNER_ID)).length).toBe(20);
  const whole = rows();

  save(chat, page('Sigma'));
  // Stops before "Sigma" is written completely. The new instance must finish it and clear away
  // "Omega", and no mark of unfinished work may remain.
  memory.stop();
  const next = new Memory(engine);
  await next.idle();
  expect(rows()).toBe(whole);
  expect(await next.search('Omega', { userId: OWNER_ID, mode: 'keyword' })).toEqual([]);
  expect(store.heartbeatKeys('memory:unfinished:')).toEqual([]);
  // As with a deleted chat, the number is known at once and the rows are gone after `idle`.
  expect(next.removeSource('artifact', 'art_1')).toBe(whole);
  await next.idle();
  expect(rows()).toBe(0);
  next.stop();
});

// Most messages here are put into the store without telling the archive, so the rebuild has to
// discover them. The turn about the chestnut tree is the exception: its chunk must keep its id.
test('a rebuild adds missing sources, keeps unchanged chunks, and removes chunks without a source', async () => {
  const { engine, store, agent, chat, turn, memory, find, rows } = withAda();
  const ceo = testAgent(store, { name: 'Chef' }).agent;
  const main = store.newNorvChat(ceo.id, OWNER_ID).chat;
  const message = (chatId: string, text: string, more: object = {}) =>
    putMessage(store, chatId, { author: 'agent', agentId: agent.id, text, ...more });
  const kept = turn(chat, 'Bleibt der Kastanienbaum?', BODY);
  const keptChunk = [...memory.chunks.all()].find(({ sourceId }) => sourceId === kept.id)!.id;
  message(main.id, `Mit dem Chef: Flieder. ${BODY}`, { agentId: ceo.id });
  message(chat.id, 'Nutzer: Holunder am Telefon?\nAda: Ja.', { card: { type: 'call', transcript: [] } });
  message(chat.id, 'Eine Frage zu Brombeeren', { card: { type: 'question' } });
  store.transaction(() => {
    // Puts thousands of messages between the others, so the rebuild has to read far into a long
    // chat before it comes to "Ginster".
    for (let number = 0; number < 5000; number++)
      message(chat.id, `${number}`, { author: 'system', agentId: null });
  });
  message(chat.id, `Weit hinten: Ginster. ${BODY}`);
  const taskId = testTask(store, agent.id, chat.id, { status: 'done' });
  const result = {
    type: 'result',
    taskId,
    title: 'Fertig',
    content: BODY,
    files: [{ name: 'x', path: 'Wacholder.pdf' }],
    links: [],
  };
  message(chat.id, '', { card: result });
  statement(
    store.db,
    "INSERT INTO chunks (id, workspace_id, source_type, source_id, heading, text, hash, time) VALUES ('chk_old', ?, 'task', 'tsk_gone', '', 'Efeu', 'x', '2026')",
  ).run(engine.workspaceId);
  await memory.loaded();

  // Two rebuilds at the same time must not archive a source twice. Each word is expected exactly
  // once below.
  const [first, second] = [memory.rebuild(), memory.rebuild()];
  await Promise.all([first, second]);
  for (const word of ['Flieder', 'Holunder', 'Ginster', 'Wacholder', 'Kastanienbaum'])
    expect([word, (await find(word, OWNER_ID)).length]).toEqual([word, 1]);
  expect(await find('Brombeeren Efeu', OWNER_ID)).toEqual([]);
  expect(memory.chunks.get(keptChunk)).toBeDefined();
  const before = rows();
  await memory.rebuild();
  expect(rows()).toBe(before);
});

// Each fruit has about 1,600 characters ("Pflaume ist reif. " has 18, times 90), so the result
// falls into several chunks. Deleting the plum must leave the cherry.
test('a rebuild does not restore chunks that a person has deleted', async () => {
  const { store, agent, chat, turn, memory, find } = withAda();
  turn(chat, 'Zu welchem Arzt gehe ich?', `Zu Doktor Pflaume. ${BODY}`);
  const taskId = testTask(store, agent.id, chat.id, { status: 'done' });
  const content = ['Pflaume', 'Quitte', 'Kirsche'].map(
    (word) => `# ${word}\n\n${`${word} ist reif. `.repeat(90)}`,
  );
  const card = { type: 'result', taskId, title: 'Obst', content: content.join('\n\n'), files: [], links: [] };
  putMessage(store, chat.id, { author: 'agent', agentId: agent.id, text: '', card });
  memory.indexTask(taskId);
  const hits = await memory.search('Pflaume', { userId: OWNER_ID, mode: 'keyword' });
  expect(new Set(hits.map(({ sourceType }) => sourceType))).toEqual(new Set(['message', 'task']));
  for (const { chunkId } of hits) memory.forgetChunk(chunkId);

  // The agent's new name and the mask both change the texts that a rebuild produces. A deletion
  // that was remembered by the exact text alone would no longer match.
  statement(store.db, "UPDATE agents SET name = 'Ida' WHERE id = ?").run(agent.id);
  // Masked, a deleted part is another text.
  store.secretMask = (text) => text.replaceAll('ist reif', '•••');
  await memory.rebuild();
  expect(await find('Pflaume', OWNER_ID)).toEqual([]);
  expect(await find('Kirsche', OWNER_ID)).not.toEqual([]);
});

// The turn before the incognito time does not come back either: switching it on removed that turn,
// and the rebuild respects this. Only what was said afterwards is found.
test('a rebuild leaves out the work of an agent from the time when it was incognito', async () => {
  const { engine, clock, agent, chat, turn, memory, find } = withAda();
  const set = (incognito: boolean) => setAgentPrivacy(engine, agent.id, { incognito }, OWNER_ID);
  turn(chat, 'Birnbaum vorher', BODY);
  set(true);
  turn(chat, 'Birnbaum dabei', BODY);
  clock.now = new Date();
  set(false);
  await new Promise((resolve) => setTimeout(resolve, 2));
  turn(chat, 'Birnbaum danach', BODY);
  await memory.rebuild();
  expect(await find('Birnbaum', OWNER_ID)).toEqual([expect.stringContaining('danach')]);
});

test('a rebuild skips a source that cannot be read', async () => {
  const { engine, store, agent, chat, memory, find } = withAda();
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  for (const id of ['art_a', 'art_b']) {
    statement(
      store.db,
      "INSERT INTO artifacts (id, agent_id, chat_id, title, kind, version, created, updated) VALUES (?, ?, ?, 'Seite', 'markdown', 1, '2026', '2026-01-01T00:00:00Z')",
    ).run(id, agent.id, chat.id);
  }
  // One page fails and the other can be read, so the rebuild has to go on after the error and
  // report the source by its id.
  engine.artifacts.read = (id) => {
    if (id === 'art_a') throw new Error('weg');
    return { artifact: store.artifact(id)!, version: 1, path: '', content: `Magnolie. ${BODY}` };
  };
  await memory.rebuild();
  expect(await find('Magnolie', OWNER_ID)).toHaveLength(1);
  expect(warn).toHaveBeenCalledWith('[norvd] Gedächtnis: art_a nicht übernommen', 'weg');
});

// Archiving the same task twice leaves one row. A move changes where the archive looks for it: the
// old project finds nothing, the new one finds the task.
test('a finished task is archived once, and found in its new project after a move', async () => {
  const { store, agent, chat, memory, find, rows } = withAda();
  const [from, to] = [
    testProject(store, 'prj_a', { name: 'Alt' }),
    testProject(store, 'prj_b', { name: 'Neu' }),
  ];
  const taskId = testTask(store, agent.id, chat.id, { status: 'done' });
  store.moveTaskToProject(taskId, from, []);
  const result = {
    type: 'result',
    taskId,
    title: 'Fertig',
    content: `Quittenernte. ${BODY}`,
    files: [],
    links: [],
  };
  putMessage(store, chat.id, { author: 'agent', agentId: agent.id, card: result });
  memory.indexTask(taskId);
  memory.indexTask(taskId);
  expect(rows()).toBe(1);
  store.moveTaskToProject(taskId, to, []);
  memory.moveTask(taskId, to);
  expect([
    (await find('Quittenernte', OWNER_ID, { projectId: from })).length,
    (await find('Quittenernte', OWNER_ID, { projectId: to })).length,
  ]).toEqual([0, 1]);
  // Moves everything in the archive from the first project to the second, so the task is back
  // where it began.
  memory.moveProject(to, from);
  expect(await find('Quittenernte', OWNER_ID, { area: 'project', projectId: from })).toHaveLength(1);
});

test('a turn that could not be stored on a full disk is archived as soon as there is space', async () => {
  const { store, chat, turn, memory, find } = withAda();
  vi.spyOn(console, 'error').mockReturnValue();
  // Fails once, with the error that a full disk gives. Later calls reach the real method, as if
  // there were space again, and the archive has to try again by itself.
  const write = vi.spyOn(store, 'transaction').mockImplementationOnce(() => {
    throw toStorageError(Object.assign(new Error('voll'), { code: 'SQLITE_FULL' }));
  });
  turn(chat, 'Wann blüht die Forsythie?', BODY);
  expect(write).toHaveBeenCalled();
  await memory.idle();
  expect(await find('Forsythie', OWNER_ID)).toHaveLength(1);
});

// Enough rows that loading is still under way when `stop` is called. Loading must then end by
// itself: a further read would meet the closed database and log a warning, and a promise left open
// would block the last await.
test('loading a large archive ends when the memory is stopped, before the database is closed', async () => {
  const { engine, store } = memoryScene();
  const insert = statement(
    store.db,
    `INSERT INTO chunks (id, workspace_id, source_type, source_id, heading, text, hash, time)
     VALUES (?, ?, 'task', 'tsk_1', '', '', ?, '')`,
  );
  for (let i = 0; i < 2000; i++) insert.run(`chk_${i}`, engine.workspaceId, String(i));
  const warn = vi.spyOn(console, 'warn');
  const memory = new Memory(engine);
  const loaded = memory.loaded();
  memory.stop();
  store.db.close();
  await loaded;
  expect(warn).not.toHaveBeenCalled();
});
