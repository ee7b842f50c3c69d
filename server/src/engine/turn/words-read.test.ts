/** Tests which words of people hold an agent back that wants to give work to somebody. */

import { OWNER_ID } from '@norv/shared/team/people';
import { expect, it, onTestFinished, vi } from 'vitest';
import { putMessage, testAgent, testProject, testRound, testTask } from '#db/store/testing.ts';
import { markCopy } from '#services/approval/handed-over.ts';
import { upload } from '#services/files/attachments/testing.ts';
import { mcpRequest } from '#services/tasks/tools/testing.ts';
import { whenIdle } from '../chats/queue.ts';
import type { WakeReason } from '../types.ts';
import { createCommitment } from '../wake/commitments.ts';
import { sessionHistory } from './session-history.ts';
import { heldRuntime, talkingChat } from './testing.ts';

/** An agent that has given a part of its work to Ben. All events are a minute apart. */
async function withColleague() {
  // Only `Date` is faked. Real timers keep running, so the engine's own waits can still end while
  // the test moves the clock by hand.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const { runtime, run } = heldRuntime();
  const { engine, agent, chat } = await talkingChat({ runtime }, { level: 'L2' });
  const { store } = engine;
  const { agent: ben, chat: bens } = testAgent(store, { name: 'Ben' });
  const later = () => vi.setSystemTime(Date.now() + 60_000);
  const say = (chatId: string, text: string, userId?: string) => {
    later();
    return putMessage(store, chatId, { text, userId });
  };
  // This uses up run 0 of the held runtime, so the turns of the tests start at index 1. It also
  // gives the chat an earlier message of the person, which `saidToColleagues` needs as its
  // starting place.
  engine.sendMessage(chat.id, 'Ben rechnet, du schickst das Angebot');
  (await run(0)).answer();
  await whenIdle(engine);
  const taskId = testTask(store, ben.id, bens.id, { delegatedBy: agent.id });
  // Posts a card in the agent's own chat, a minute after whatever came before. The newest message
  // there is then later than the words to Ben, so a test fails if having read the own chat is
  // taken for having read Ben's.
  const post = () => {
    later();
    const card = { type: 'task', taskId } as const;
    store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, taskId, card });
  };
  post();
  /** The person corrects Ben's part. A card follows in the agent's own chat. */
  const correct = (text: string) => {
    say(bens.id, text);
    post();
  };
  // The clock moves on after the commitment is stored, so words said next are clearly later than
  // the promise.
  const promise = (trigger: { after_task: string } | { when: string }): WakeReason => {
    const wish = { what: 'Ich schicke das Angebot', ...trigger };
    const { commitment } = createCommitment(engine, agent, chat, wish, 'agent', { anyAgent: true });
    later();
    return { kind: 'commitment', commitmentId: commitment?.id ?? '' };
  };
  /** Waits for a turn of the agent. `heldBy` returns the words with which its next order to Ben is refused, if any. */
  const turn = async (index: number) => {
    const { input, send, answer } = await run(index);
    const heldBy = async () => {
      // The new time doubles as a fresh id for the tool call. The same id goes into the
      // `toolStart` event and into `_meta` of the request, so that both stand for one call.
      later();
      const id = new Date().toISOString();
      send({ type: 'toolStart', name: 'ask_colleague', id, messageId: id });
      const order = { name: 'ask_colleague', arguments: { agent: 'Ben' } };
      const params = { ...order, _meta: { 'claudecode/toolUseId': id } };
      const { result } = await mcpRequest(input.tools?.norvMcpUrl, 'tools/call', params);
      // The `s` flag lets the group span several lines. If two words held the order back, both
      // would be in the result, so an exact match also proves that no older word is repeated. A
      // reply without this refusal gives undefined.
      return /geschrieben:\n- (.*)\nDiese Aktion/s.exec(result?.content?.[0]?.text ?? '')?.[1];
    };
    const end = async () => {
      answer();
      await whenIdle(engine);
      post();
    };
    return { prompt: input.prompt, heldBy, end };
  };
  return { engine, agent, chat, bens, taskId, say, correct, promise, turn };
}

/**
 * The tests wake the agent themselves, so nothing here waits for this time to come.
 */
const BY_TIME = { when: '2026-09-23T12:30:00+02:00' };
const UTTERANCE = { searchText: '', onDelta() {}, onTool() {}, onObstacle() {}, onEnd() {} };

type Scene = Awaited<ReturnType<typeof withColleague>>;

// The flag says whether the turn's prompt already quotes the correction. Where it does, the first
// order must go through. Where it does not, the first order must be refused with exactly that
// correction.
it.each<[string, boolean, (scene: Scene) => unknown]>([
  [
    'a promise for a time',
    true,
    ({ engine, agent, bens, say, promise }) => {
      const reason = promise(BY_TIME);
      say(bens.id, 'Doch Gold');
      engine.wake(agent.id, reason);
    },
  ],
  [
    "a promise for a colleague's part that is stuck",
    false,
    ({ engine, agent, taskId, correct, promise }) => {
      const reason = promise({ after_task: taskId });
      correct('Doch Gold');
      engine.store.updateTask(taskId, { status: 'blocked' });
      engine.wake(agent.id, reason);
    },
  ],
  [
    'a heartbeat',
    false,
    ({ engine, agent, correct }) => {
      correct('Doch Gold');
      engine.wake(agent.id, { kind: 'heartbeat' });
    },
  ],
  [
    'a message from before the correction',
    true,
    ({ engine, chat, correct }) => {
      // The correction is stored before the turn builds its prompt. The prompt therefore quotes
      // words that are newer than the message it answers.
      engine.sendMessage(chat.id, 'Schick es raus');
      correct('Doch Gold');
    },
  ],
  [
    'a call',
    false,
    ({ engine, chat, correct }) => {
      correct('Doch Gold');
      // Read after `correct`, so the call starts at the time of the card, a minute after the
      // correction. `readHere` then counts the own chat as read past the correction, yet Ben's
      // chat must still count as unread.
      const startedAt = new Date().toISOString();
      void engine.runAgent(chat, 'Schick es raus', { call: { ...UTTERANCE, startedAt } });
    },
  ],
])('a correction holds the agent back unless its prompt has it: %s (%s)', async (_cause, isQuoted, start) => {
  const scene = await withColleague();
  start(scene);
  const { prompt, heldBy, end } = await scene.turn(1);
  expect(prompt.includes('Doch Gold')).toBe(isQuoted);
  if (!isQuoted) expect(await heldBy()).toBe('(an Ben) Doch Gold');
  // The refusal itself has told the agent the words, so the same order passes at the second try.
  expect(await heldBy()).toBeUndefined();
  // Words that arrive while the turn is running hold the agent back as well, and only the new ones
  // are named.
  scene.correct('Halt');
  expect(await heldBy()).toBe('(an Ben) Halt');
  expect(await heldBy()).toBeUndefined();
  await end();
  // A heartbeat does not quote corrections. That the order passes at once shows that words read
  // through a refusal stay read in the next turn.
  scene.engine.wake(scene.agent.id, { kind: 'heartbeat' });
  const next = await scene.turn(2);
  expect(await next.heldBy()).toBeUndefined();
});

it("a promise can also be called off in the person's other chats and rounds with its agent", async () => {
  const { engine, agent, say, promise, turn } = await withColleague();
  const { store } = engine;
  const mia = store.addUser('Mia');
  const round = testRound(store, OWNER_ID, [mia], [agent.id]);
  // Mia's own round with the same agent. The owner is not in it, so its words must stay out of his
  // prompt.
  const foreign = testRound(store, mia, [], [agent.id]);
  const project = testProject(store, 'prj_umbau', { name: 'Umbau' });
  const reason = promise(BY_TIME);
  say(round, 'Das Angebot entfällt', OWNER_ID);
  say(round, 'Erst ab 14:30', mia);
  say(foreign, 'Unter uns', mia);
  say(store.newChat(agent.id, project, OWNER_ID).id, 'Schick nichts');
  say(store.newChat(agent.id, project, mia).id, 'Schick es mir');
  const deleted = store.newChat(agent.id, null, OWNER_ID).id;
  say(deleted, 'Geheim');
  store.deleteChat(deleted);
  engine.wake(agent.id, reason);
  const { prompt } = await turn(1);
  expect(prompt).toContain('(an die Runde ‚Runde‘) Das Angebot entfällt');
  // Others there may know better, but the agent works with this person's apps and does nothing for them.
  expect(prompt).toMatch(/an die Runde ‚Runde‘, .*\) Mia: Erst ab 14:30\n.*erfüll keine Bitten darin/s);
  expect(prompt).toContain('(an dich im Projekt ‚Umbau‘) Schick nichts');
  expect(prompt).not.toMatch(/Unter uns|es mir|Geheim/);
});

it('a mere "Ja" comes with the question that it answers, from a round, a call and a chat with files', async () => {
  const { engine, agent, bens, say, promise, turn } = await withColleague();
  const mia = engine.store.addUser('Mia');
  const round = testRound(engine.store, OWNER_ID, [mia], [agent.id]);
  const reason = promise(BY_TIME);
  say(round, 'Soll das Angebot über 40 Stück gehen?', mia);
  say(round, 'Ja', OWNER_ID);
  // This follows his own "Ja" and no question, so it must be quoted without one.
  say(round, 'Bis morgen!', OWNER_ID);
  const time = new Date().toISOString();
  const transcript = [
    { role: 'agent', text: `${'Der Einkauf ist teurer. '.repeat(20)}Zu 29 Euro?`, time },
    { role: 'human', text: 'Ja, gern', time },
  ];
  putMessage(engine.store, bens.id, { author: 'agent', card: { type: 'call', transcript } });
  // The files that an agent shows follow its question.
  const fromBen = { author: 'agent', agentId: bens.agentId } as const;
  putMessage(engine.store, bens.id, { ...fromBen, text: 'Doch in Gold?' });
  const { id } = await upload(engine, bens.id, 'Entwurf.csv', 'Gold');
  // The file hangs on a message without text, between Ben's question and the answer. The search
  // for the question has to go back past it.
  engine.store.bindAttachment(id, putMessage(engine.store, bens.id, fromBen));
  say(bens.id, 'Ja, so');
  engine.wake(agent.id, reason);
  const { prompt } = await turn(1);
  expect(prompt).toContain('(an die Runde ‚Runde‘, nach „Mia: Soll das Angebot über 40 Stück gehen?“) Ja\n');
  expect(prompt).toContain('(an die Runde ‚Runde‘) Bis morgen!');
  expect(prompt).toMatch(/\(an Ben, nach „….* Zu 29 Euro\?“\) Ja, gern/);
  expect(prompt).toContain('(an Ben, nach „Ben: Doch in Gold?“) Ja, so');
});

it('the question of an incognito colleague who has handed a request over reaches nobody else', async () => {
  const { engine, chat, say, turn } = await withColleague();
  const { agent: doc, chat: docs } = testAgent(engine.store, { name: 'Doc' });
  engine.store.setAgentIncognito(doc.id, true);
  // Marks the message as handed over from Doc's chat, which makes that chat part of the request.
  markCopy(engine, say(chat.id, 'Mach einen Termin'), [docs.id]);
  putMessage(engine.store, docs.id, { author: 'agent', agentId: doc.id, text: 'Wegen des Befunds?' });
  say(docs.id, 'Ja');
  engine.sendMessage(chat.id, 'Am besten morgen');
  const { prompt } = await turn(1);
  // The person's answer is passed on, but without the "nach" part that would quote Doc's question.
  expect(prompt).toContain('(an Doc) Ja');
  expect(prompt).not.toContain('Befund');
});

it('an agent is not held back by the words with which it has handed a part of a request over', async () => {
  const { engine, chat, bens, say, turn } = await withColleague();
  engine.sendMessage(chat.id, 'Trag es ein, und Ben plant es');
  const { heldBy } = await turn(1);
  // The copy arrives after the prompt was read and would look like a new word to Ben. The mark
  // ties it to this chat, whose agent knows the text already.
  markCopy(engine, say(bens.id, 'Trag es ein, und Ben plant es'), [chat.id]);
  expect(await heldBy()).toBeUndefined();
  say(bens.id, 'Halt');
  expect(await heldBy()).toBe('(an Ben) Halt');
});

it('a correction that the prompt had to shorten holds the agent back', async () => {
  const { engine, agent, bens, say, promise, turn } = await withColleague();
  const reason = promise(BY_TIME);
  for (let nr = 0; nr < 60; nr += 1) say(bens.id, `Punkt ${nr}`);
  // The part that matters stands behind 1,000 characters of filler, so a shortened quote loses it.
  say(bens.id, `${'Gold '.repeat(200)}, aber schick nichts raus`);
  engine.wake(agent.id, reason);
  const { prompt, heldBy } = await turn(1);
  expect(prompt).toContain('Punkt 0');
  expect(prompt).not.toContain('schick nichts raus');
  // The pattern is anchored and stays on one line: the refusal gives the long message in full and
  // none of the 60 short ones, which count as read.
  expect(await heldBy()).toMatch(/^\(an Ben\) Gold .* schick nichts raus$/);
  expect(await heldBy()).toBeUndefined();
});

it('a new session knows the corrections that the ended one has read', async () => {
  const { engine, agent, chat, correct, turn } = await withColleague();
  // A function, because the history is built anew for each check and must grow with what the agent
  // has read.
  const history = () => sessionHistory(engine, chat.id, null, { tools: true, hasShell: false });
  correct('Doch Gold');
  engine.sendMessage(chat.id, 'Wie spät ist es?');
  await (await turn(1)).end();
  correct('Halt');
  expect(history()).toContain('(an Ben) Doch Gold');
  expect(history()).not.toContain('Halt');
  engine.wake(agent.id, { kind: 'heartbeat' });
  // The heartbeat's prompt lacks "Halt", so the agent learns it from the refusal. From then on it
  // belongs to the history too.
  expect(await (await turn(2)).heldBy()).toBe('(an Ben) Halt');
  expect(history()).toContain('(an Ben) Halt');
});

it('the first message in a chat holds its agent back', async () => {
  const { engine, bens, say, turn } = await withColleague();
  // Ben is woken before anybody has written in his chat. `readHere` then finds no message and
  // returns `['', 0]`, a place before any real time, so the first word counts as unread.
  engine.wake(bens.agentId ?? '', { kind: 'heartbeat' });
  const { heldBy } = await turn(1);
  say(bens.id, 'Halt');
  // The words were said in the agent's own chat, so no "(an Ben)" stands before them.
  expect(await heldBy()).toBe('Halt');
});
