/*
 * Checks how chats get generated names: what the model reads, how its answer is cleaned, and what
 * happens if the chat changes or no harness is free. Names arrive in two steps: `sendMessage` sets
 * a shortened first message at once, and the background run of `determineTopic` replaces it later.
 * Tests therefore await `whenIdle` or the run's promise before they expect the generated name.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, it } from 'vitest';
import { putMessage, testAgent, testProject } from '#db/store/testing.ts';
import { MockAdapter } from '#runtime/mock/index.ts';
import { testEngine } from '../testing.ts';
import { heldRuntime } from '../turn/testing.ts';
import { whenIdle } from './queue.ts';
import { backfillTopics, cleanTopic } from './topics.ts';

// The limit is 60 characters: 60 pass unchanged, while 58 plus ` yz` make 61 and are cut, which
// also drops the space before the ellipsis. Broken JSON falls back to the plain text. The mark ”
// is in neither list of characters to strip, so it stays.
it.each([
  ['{"thema": " Umzug\\n planen "}', 'Umzug planen'],
  ['{kaputt}', '{kaputt}'],
  ['Thema :  „Umzug planen“.', 'Umzug planen'],
  ['titel: »Umzug planen…«', 'Umzug planen'],
  ['Was kostet ein Umzug?', 'Was kostet ein Umzug?'],
  ['Umzug planen...', 'Umzug planen'],
  ['”Umzug”', '”Umzug”'],
  ['“.', ''],
  ['x'.repeat(60), 'x'.repeat(60)],
  [`${'x'.repeat(58)} yz`, `${'x'.repeat(58)}…`],
])('makes of %s the topic %s', (answer, topic) => {
  expect(cleanTopic(answer)).toBe(topic);
});

/** Creates a chat in a project, and the main chat with the same agent. */
function chatting(runtime = new MockAdapter(0)) {
  // `runAgent` does nothing here, so the runs that the runtime records are those for topics.
  const test = testEngine({ runtime, with: { runAgent: async () => {} } });
  const { store } = test.engine;
  const { agent, chat: main } = testAgent(store, { name: 'Mia' });
  return {
    ...test,
    store,
    runtime,
    main,
    chat: store.newChat(agent.id, testProject(store, 'prj_1'), OWNER_ID),
  };
}

it('names a project chat once, after its first messages', async () => {
  const { engine, store, runtime, main, chat, eventsOf } = chatting();
  store.addMessage({ chatId: chat.id, author: 'system', text: 'Mia ist jetzt hier.' });
  putMessage(store, chat.id, { text: 'Umzug nach Köln planen' });
  engine.sendMessage(chat.id, `Am\n  ${'x'.repeat(700)}`);
  engine.sendMessage(chat.id, 'Und was kostet das?');
  engine.sendMessage(main.id, 'Umzug nach Köln planen');
  expect(store.chat(chat.id)?.topic).toBe(`Am ${'x'.repeat(56)}…`);
  await whenIdle(engine);

  // The system message is left out, and so is the question about costs, which came after the
  // transcript was read. `Am ` and 597 letters make the 600 characters allowed per line. The main
  // chat causes no run.
  expect(runtime.runs.map(({ prompt }) => prompt)).toEqual([
    `Chat-Anfang:\nNutzer: Umzug nach Köln planen\nNutzer: Am ${'x'.repeat(597)}`,
  ]);
  expect(store.chat(chat.id)?.topic).toBe('Umzug nach Köln');
  expect(eventsOf('chat.updated').at(-1)?.chat).toMatchObject({ id: chat.id, topic: 'Umzug nach Köln' });
  engine.sendMessage(chat.id, 'Danke');
  await whenIdle(engine);
  expect(runtime.runs).toHaveLength(1);
});

it('masks vault values before it shortens the first message, and before the model reads it', async () => {
  const { engine, store, runtime, chat } = chatting();
  store.secretMask = (text) => text.replaceAll('Tresorwert93718264', '•••');
  // The sentence before the value has 54 characters. If it were shortened to 60 before masking,
  // the topic would keep the first letters of the value, which the mask no longer matches.
  engine.sendMessage(chat.id, `Der neue Zugang zum Shop für alle Bestellungen lautet Tresorwert93718264`);
  expect(store.chat(chat.id)?.topic).toBe('Der neue Zugang zum Shop für alle Bestellungen lautet •••');
  await whenIdle(engine);
  expect(runtime.runs.map(({ prompt }) => prompt)).toEqual([expect.stringMatching(/lautet •••$/)]);
});

it('keeps a name that a person has chosen meanwhile, and names no deleted chat', async () => {
  const held = heldRuntime();
  const { engine } = testEngine({ runtime: held.runtime });
  const { store } = engine;
  const { agent } = testAgent(store);
  const [named, deleted] = ['prj_1', 'prj_2'].map((id) =>
    store.newChat(agent.id, testProject(store, id), OWNER_ID),
  );
  for (const chat of [named, deleted]) putMessage(store, chat!.id, { text: 'Hallo' });
  const runs = [named, deleted].map((chat) => engine.determineTopic(chat!.id));
  // Both runs must have reached the model before the changes below, since a chat that is already
  // named would not start a run at all.
  const [first, second] = [await held.run(0), await held.run(1)];
  store.setTopicAi(named!.id, 'Von Hand');
  store.deleteChat(deleted!.id);
  first.answer('Vom Modell');
  second.answer('Vom Modell');
  await Promise.all(runs);
  expect([named, deleted].map((chat) => store.chat(chat!.id)?.topic)).toEqual(['Von Hand', null]);
});

it('names a chat later if no harness is available', async () => {
  const { engine, store, chat } = chatting();
  engine.harnessOrder.update({ disabled: ['codex', 'grok'] });
  engine.harnessOrder.markExhausted('claude', { resetAt: null, kind: 'five_hour' });
  putMessage(store, chat.id, { text: 'Umzug nach Köln planen' });
  await backfillTopics(engine);
  expect(store.topicAi(chat.id)).toBe(false);
  // The skipped run was handed to `harnessOrder.later`, so freeing a harness repeats it without
  // another call here.
  engine.harnessOrder.clear('claude');
  await whenIdle(engine);
  expect(store.chat(chat.id)?.topic).toBe('Umzug nach Köln');
});
