/*
 * Checks what deleteChat ends or removes along with a chat, which chat takes its place, and in
 * which order this happens. Where only the order matters, a test replaces a method of the engine
 * and looks at the store at the moment of the call, because the final state would look the same
 * either way. Runtime and computers are held back by the tests, so that work is still under way
 * when the chat goes.
 */
import type { Chat } from '@norv/shared/records/chat';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { expect, it, vi } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { statement } from '#db/statements.ts';
import { putMessage, testAgent, testProject, testRound, testTask } from '#db/store/testing.ts';
import type { Computers } from '#services/computers/index.ts';
import { createLink, listLinks } from '#services/live/share/links.ts';
import { saveLivePage } from '#services/live/testing.ts';
import type { Engine } from '../index.ts';
import { testEngine } from '../testing.ts';
import { heldRuntime } from '../turn/testing.ts';
import { createCommitment } from '../wake/commitments.ts';
import { deleteChat } from './delete-chat.ts';
import { whenIdle } from './queue.ts';

it('ends running and queued turns of the chat without further messages', async () => {
  const held = heldRuntime();
  const { engine, events } = testEngine({ runtime: held.runtime });
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  // An open approval, which must no longer wait for the person once its chat is gone.
  putMessage(store, chat.id, {
    author: 'agent',
    agentId: agent.id,
    card: { type: 'approval', status: 'open' },
  });
  engine.sendMessage(chat.id, 'Hallo');
  // The first turn is held in the runtime, so this message stays in the queue.
  engine.sendMessage(chat.id, 'Noch etwas');
  await held.run(0);
  expect(store.openCards(OWNER_ID)).toHaveLength(1);
  // Counts rows over all chats: deleting must neither add any, such as a notice about the stopped
  // turn, nor remove the stored messages.
  const rows = () =>
    ['runs', 'costs', 'messages'].map((table) => {
      return statement(store.db, `SELECT count(*) AS rows FROM ${table}`).get();
    });
  const before = rows();
  // Empties the array in place, because the engine keeps adding to this same one.
  events.length = 0;

  const { replacement } = deleteChat(engine, chat.id);
  // The new chat is announced first, so its id is already known when the removal refers to it.
  expect(events.slice(-2)).toMatchObject([
    { type: 'chat.updated', chat: { id: replacement?.id, agentId: agent.id } },
    { type: 'chat.removed', chatId: chat.id, replacement: replacement?.id },
  ]);
  // Only once the stopped turn has settled would late messages or a start of the queued turn show
  // up.
  await whenIdle(engine);
  expect(held.runs).toHaveLength(1);
  expect(rows()).toEqual(before);
  expect(store.openCards(null)).toEqual([]);
  expect(store.messages(chat.id).at(-1)).toMatchObject({ status: 'cancelled' });
  expect(() => deleteChat(engine, chat.id)).toThrow(new HttpError(404, 'Chat nicht gefunden'));
});

it('ends commitments before the tasks that they wait for', () => {
  const ended: string[] = [];
  const { engine } = testEngine();
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  // The same agent works on this task for another chat, so it has to go on running.
  const other = testTask(store, agent.id, testAgent(store).chat.id);
  const tasks = ['running', 'paused', 'done'].map((status) => testTask(store, agent.id, chat.id, { status }));
  createCommitment(engine, agent, chat, { what: 'Ich melde mich', after_task: tasks[0] }, 'agent');
  // Notes how many commitments are open at each cancellation. If tasks were cancelled first, an
  // entry would end in 1 instead of 0.
  const cancel = (id: string) => {
    const promises = store.commitments({ status: 'open' }).length;
    ended.push(`${id} ${promises}`);
    return store.updateTask(id, { status: 'cancelled' })!;
  };
  Object.assign(engine.tasks, { cancel });
  deleteChat(engine, chat.id);
  // Sorted, since the order among the tasks does not matter. The finished task is missing, because
  // there is nothing left to cancel.
  expect(ended.sort()).toEqual([`${tasks[0]} 0`, `${tasks[1]} 0`].sort());
  expect(store.task(other)?.status).toBe('running');
});

// Each row makes a chat and says whether a new one must follow. That is so only where the person
// would otherwise be left without a main chat or any CEO conversation.
it.each<[string, (engine: Engine, agentId: string) => Chat, 'a new chat' | null]>([
  ['the main chat with an agent', ({ store }, id) => store.chatForAgent(id, OWNER_ID)!, 'a new chat'],
  ['a second chat', ({ store }, id) => store.newChat(id, null, OWNER_ID), null],
  ['a project chat', ({ store }, id) => store.newChat(id, testProject(store, 'prj_1'), OWNER_ID), null],
  [
    'the only conversation with the CEO',
    ({ store }) => store.newNorvChat(CEO_ID, OWNER_ID).chat,
    'a new chat',
  ],
  [
    'one of two conversations with the CEO',
    ({ store }) => {
      // A conversation that is still empty would be returned again, so without this message both
      // calls would give the same chat.
      putMessage(store, store.newNorvChat(CEO_ID, OWNER_ID).chat.id);
      return store.newNorvChat(CEO_ID, OWNER_ID).chat;
    },
    null,
  ],
])('%s is followed by what belongs there', (_what, make, follows) => {
  const { engine } = testEngine();
  const { store } = engine;
  testAgent(store, { id: CEO_ID, name: 'Chef' });
  // Goes through the store, because deleteChat refuses the chat of the reception.
  store.deleteChat(store.norvChat(null, OWNER_ID)!.id);
  const chat = make(engine, testAgent(store).agent.id);
  const { replacement } = deleteChat(engine, chat.id);
  expect(replacement && 'a new chat').toBe(follows);
  if (replacement)
    expect(replacement).toMatchObject({ agentId: chat.agentId, type: chat.type, userId: OWNER_ID });
});

it('stores the new chat before it forgets the old one, which can take long', () => {
  const { engine } = testEngine();
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  // Looks for the main chat while the old one is being forgotten, when its successor must already
  // be stored.
  const forget = vi.spyOn(engine.memory, 'forgetChat').mockImplementation(() => {
    expect(store.chatForAgent(agent.id, OWNER_ID)).not.toBeNull();
    return 0;
  });
  deleteChat(engine, chat.id);
  // Also fails if forgetChat was never called, or if the check inside it threw and the error was
  // swallowed.
  expect(forget).toHaveReturnedWith(0);
});

it('refuses to delete the chat of the reception', () => {
  const { engine } = testEngine();
  // This chat has the same type as a conversation with the CEO but no agent, and that is what sets
  // it apart.
  const chat = engine.store.norvChat(null, OWNER_ID)!;
  const message = 'Den Norvd-Chat kann man nicht löschen.';
  expect(() => deleteChat(engine, chat.id)).toThrow(new HttpError(400, message));
});

it("removes a round's private folders once all its computers are gone", async () => {
  // Holds the key of each computer with the function that completes its removal, so the test
  // decides when each one is gone.
  const going: [string, () => void][] = [];
  const computer: Partial<Computers> = {
    remove: (key) => new Promise((resolve) => void going.push([key, resolve])),
  };
  const { engine } = testEngine({ with: { computer: computer as Computers } });
  const { store, config } = engine;
  const [mia, ben] = ['Mia', 'Ben'].map((name) => testAgent(store, { name }).agent.id);
  const round = testRound(store, OWNER_ID, [store.addUser('Jon')], [mia!, ben!]);
  const removed = new Promise<string>((resolve) => {
    vi.spyOn(config, 'removeRoundPrivate').mockImplementation(resolve);
  });
  // Returns while both removals are still pending, and a round gets no replacement.
  expect(deleteChat(engine, round).replacement).toBeNull();
  expect(new Set(going.map(([key]) => key))).toEqual(
    new Set([`${mia}.round:${round}`, `${ben}.round:${round}`]),
  );
  going[0]?.[1]();
  // Lets waiting promise callbacks run, so a folder removed after only the first of the two
  // computers would be noticed.
  await new Promise(setImmediate);
  expect(config.removeRoundPrivate).not.toHaveBeenCalled();
  going[1]?.[1]();
  expect(await removed).toBe(round);
});

it('switches the live pages of the chat off, and they can be switched on again', async () => {
  const { engine } = testEngine();
  const { id, chatId } = await saveLivePage(engine, { datasets: { n: {} } });
  createLink(engine.share, id, '', OWNER_ID);
  deleteChat(engine, chatId);
  expect(engine.store.liveArtifacts()).toEqual([]);
  engine.live.setLive(id, true);
  // Switching the page on again does not bring back the link made before; it has to be shared
  // anew.
  expect(listLinks(engine.share, id, '')).toEqual([]);
});
