import { mkdirSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Harness } from '@norv/shared/records/agent';
import { OWNER_ID } from '@norv/shared/team/people';
import { beforeEach, expect, it, vi } from 'vitest';
import { rootPath } from '#base/root.ts';
import { testAgent, testRound } from '#db/store/testing.ts';
import { CodexCliAdapter } from '#runtime/codex/cli.ts';
import { GrokCliAdapter } from '#runtime/grok/cli.ts';
import { hostPlace } from '#runtime/host-place.ts';
import { PriceList } from '#runtime/prices.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { whenIdle } from '../chats/queue.ts';
import { closeWarm } from '../warm/warm-close.ts';
import { standInClaude, talkingChat } from './testing.ts';

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

/** Creates a chat whose agent has a computer with fake Codex and Grok command lines. */
async function chatWith(harness: Harness) {
  const { runtime, starts } = standInClaude();
  const prices = new PriceList();
  const computer = new FakeComputers();
  const moreRuntimes = { codex: new CodexCliAdapter({ prices }), grok: new GrokCliAdapter({ prices }) };
  const test = await talkingChat({ runtime, with: { computer, moreRuntimes } }, { harness });
  const { dataDir } = test.engine.daemonOptions;
  const bin = join(dataDir, 'bin');
  mkdirSync(bin);
  for (const name of ['codex', 'grok'])
    symlinkSync(rootPath('test', 'fakes', `${name}.mjs`), join(bin, name));
  const env = { ...process.env, PATH: `${bin}:${dirname(process.execPath)}:/usr/bin:/bin` };
  // Commands run directly on the host but are reported as running in a container. This can only be
  // set after `talkingChat`, because the data folder is not known earlier.
  computer.execution = () => ({ ...hostPlace({ env, mountRoots: [dataDir] }), location: 'container' });
  return { ...test, starts };
}

it.each<Harness>(['codex', 'grok'])(
  'answers through %s in one process, and in one bubble when the session was lost',
  async (harness) => {
    const { engine, chat, ask, starts } = await chatWith(harness);
    const { id } = engine.store.addMessage({ chatId: chat.id, author: 'human', text: 'Ich heiße Mia' });
    // With the earlier message marked as answered and a session reference that leads nowhere, the
    // name Mia can reach the model only through the chat's history.
    engine.store.writeSetting(`answered:${chat.id}`, id);
    engine.store.setSessionRef(chat.id, `${harness}:weg`);
    expect(await ask('Hallo')).toMatchObject({
      text: expect.stringMatching(/^Du schreibst „Hallo“, davor „\[.*\] Nutzer: Ich heiße Mia“\.$/),
      status: 'done',
    });
    expect(await ask('Und?')).toMatchObject({ text: 'Du schreibst „Und?“, davor „Hallo“.' });
    // Each question gets exactly one agent message. A second bubble for the retry after the lost
    // session would add an entry to the first row.
    expect(engine.store.messages(chat.id).map(({ author }) => author)).toEqual([
      ...['human', 'human', 'agent'],
      ...['human', 'agent'],
    ]);
    expect(starts()).toHaveLength(1);
    // The lookahead rejects the old reference, for example `codex:weg`, so a new session must have
    // been stored.
    expect(engine.store.sessionRef(chat.id)).toMatch(new RegExp(`^${harness}:(?!weg)`));
  },
);

it('leaves the process that still has the account from before', async () => {
  const { engine, ask, starts } = await chatWith('codex');
  await ask('Hallo');
  await ask('Und?');
  expect(starts()).toHaveLength(1);
  await engine.harness.signOut('codex');
  // Signing out also starts the command lines to ask for their state.
  const before = starts().length;
  expect(await ask('Noch da?')).toMatchObject({ status: 'done' });
  // Exactly one more start proves that the turn did not reuse the process from before the
  // sign-out.
  expect(starts()).toHaveLength(before + 1);
});

it('answers through the next harness in the same bubble if a quota is exhausted', async () => {
  const { engine, chat, ask } = await chatWith('claude');
  // Each `#fail` line names the harness that it stops, so the same text fails on Claude, then on
  // Codex, and is answered by Grok.
  const answer = await ask('Hallo\n---\n#fail quota claude\n#fail quota codex\n#say Ich bin da.');
  expect(answer).toMatchObject({ text: 'Ich bin da.', status: 'done' });
  expect(engine.store.messages(chat.id).filter(({ author }) => author === 'agent')).toHaveLength(1);
  expect(engine.store.sessionRef(chat.id)).toMatch(/^grok:/);
});

it('goes on in a new Codex thread after a broken image, and knows what was said before', async () => {
  const { engine, chat, ask } = await chatWith('codex');
  await ask('Ich heiße Mia');
  const brokenThread = engine.store.sessionRef(chat.id);
  expect(await ask('Schau\n#fail image')).toMatchObject({
    text: 'Ein Bild ließ sich nicht lesen, weil es beschädigt oder zu groß war. Schreib einfach weiter, oder schick es noch einmal als JPG oder PNG.',
    status: 'error',
  });
  const excerpt = vi.spyOn(engine, 'chatExcerpt');
  // Earlier releases kept the broken thread, so it is also replaced within a turn.
  for (const thread of [engine.store.sessionRef(chat.id), brokenThread]) {
    engine.store.setSessionRef(chat.id, thread);
    // A warm process would continue its own session and never look at the stored reference, so it
    // has to be closed first.
    await closeWarm(engine, chat.id);
    expect(await ask('Wie spät ist es?')).toMatchObject({ status: 'done' });
    expect(excerpt.mock.results.map(({ value }) => value).join()).toContain('Ich heiße Mia');
    expect(engine.store.sessionRef(chat.id)).toMatch(/^codex:/);
    expect(engine.store.sessionRef(chat.id)).not.toBe(brokenThread);
  }
});

it('goes on after a message that the vendor forbids, without repeating it', async () => {
  const { engine, chat, ask } = await chatWith('codex');
  await ask('Ich heiße Mia');
  expect(await ask('Verboten')).toMatchObject({
    text: expect.stringContaining('Formulier sie anders, oder schreib einfach weiter.'),
    status: 'error',
  });
  const excerpt = vi.spyOn(engine, 'chatExcerpt');
  expect(await ask('Wie spät ist es?')).toMatchObject({ status: 'done' });
  expect(excerpt.mock.results.map(({ value }) => value).join()).toContain('Ich heiße Mia');
  expect(await ask('Danke')).toMatchObject({ status: 'done' });
  // Four questions with one answer each make 8 messages. A repeated attempt that left its own
  // message would raise the count.
  expect(engine.store.messages(chat.id)).toHaveLength(8);
});

it('goes on in a round after a message that the vendor forbids', async () => {
  const { engine, agent } = await chatWith('codex');
  const round = testRound(engine.store, OWNER_ID, [], [agent.id]);
  const ask = async (...texts: string[]) => {
    // All texts are sent before waiting, so the second is already there while the first is being
    // handled.
    for (const text of texts) engine.sendMessage(round, text);
    await whenIdle(engine);
    const messages = engine.store.messages(round, 50, true);
    // Requiring a `runId` skips agent messages that no run produced.
    return messages.findLast(({ author, runId }) => author === 'agent' && runId);
  };
  expect(await ask('Verboten', 'Und?')).toMatchObject({ status: 'error' });
  expect(await ask('Ich heiße Mia')).toMatchObject({ status: 'done' });
  expect(await ask('Verboten', 'Und?')).toMatchObject({ status: 'error' });
  const excerpt = vi.spyOn(engine, 'chatExcerpt');
  expect(await ask('Wie spät ist es?')).toMatchObject({ status: 'done' });
  expect(excerpt.mock.results.map(({ value }) => value).join()).toContain('Ich heiße Mia');
});

it('asks only one agent of a round about a message that the vendor forbids', async () => {
  const { engine, agent } = await chatWith('codex');
  const { store } = engine;
  const others = ['Bo', 'Ida'].map((name) => testAgent(store, { name, harness: 'codex' }).agent);
  const all = [agent, ...others];
  const round = testRound(
    store,
    OWNER_ID,
    [],
    all.map(({ id }) => id),
  );
  engine.sendMessage(round, `${all.map(({ name }) => `@${name}`).join(' ')} Verboten`);
  await whenIdle(engine);
  const answers = store.messages(round, 50, true).filter(({ author, runId }) => author === 'agent' && runId);
  // One refusal is enough: the first agent ends with an error, and the other two finish normally
  // instead of failing on the same words.
  expect(answers.map(({ status }) => status)).toEqual(['error', 'done', 'done']);
  expect(answers[1]?.text).toContain('bitte um andere Worte');
});

it.each<Harness>(['claude', 'codex'])('stores only the second try of an answer by %s', async (harness) => {
  const { ask } = await chatWith(harness);
  // The first try breaks off after `Es sind 50`. Joining both tries would give `Es sind 50Es sind
  // 500.`, so the exact match shows that the partial text was dropped.
  expect((await ask('Preis?\n#half Es sind 50\n#say Es sind 500.')).text).toBe('Es sind 500.');
});

it('starts a new Codex process for each turn while an API key is stored', async () => {
  const { engine, ask, starts } = await chatWith('codex');
  await ask('Eins');
  expect(engine.warmChats.size).toBe(1);
  engine.harness.setApiKey('codex', `sk-${'a'.repeat(40)}`);
  // The second process still knows `Eins`, so a new process per turn does not cost the
  // conversation its memory.
  expect((await ask('Zwei')).text).toBe('Du schreibst „Zwei“, davor „Eins“.');
  expect(engine.warmChats.size).toBe(0);
  expect(starts()).toHaveLength(2);
});
