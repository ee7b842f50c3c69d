/*
 * Exercises the path of a person's message: validation, storing, announcing, then one queued turn,
 * or a system reply if the text is a stop command. `chatting` builds an engine over a test store
 * and replaces `runAgent` with a recorder, so the tests compare stored messages, emitted events
 * and recorded turns. Sending returns synchronously while turns run later from the queue, so a
 * test that expects a turn awaits `whenIdle` first. Some tests also overwrite single service
 * methods on their own engine, to record calls or to make them fail.
 */
import type { Message } from '@norv/shared/records/message';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { testAgent, testRound } from '#db/store/testing.ts';
import type { Engine } from '../index.ts';
import { testEngine } from '../testing.ts';
import { stopChat } from './intake.ts';
import { whenIdle } from './queue.ts';

/** Creates an agent's chat in an engine whose turns only record their arguments. */
function chatting(fields: Partial<Engine> = {}) {
  const turns: { chatId: string; prompt: string }[] = [];
  const runAgent: Engine['runAgent'] = async (chat, prompt) => {
    turns.push({ chatId: chat.id, prompt });
  };
  // `fields` is spread last, so a test can replace either default. `determineTopic` has to return
  // a promise because `takeUp` calls `.catch` on its result, and since it does nothing here, a
  // topic seen in a test is the one `sendMessage` derived from the text.
  const test = testEngine({ with: { runAgent, determineTopic: async () => {}, ...fields } });
  return { ...test, turns, ...testAgent(test.engine.store) };
}

const TEXT_FILE = {
  name: 'a.txt',
  mime: 'text/plain',
  data: Buffer.from('a'),
  voice: false,
  durationMs: null,
};

const texts = (messages: Message[]) => messages.map(({ text }) => text);

describe('a message', () => {
  it('is stored, shown with its chat, names the chat and gets one turn', async () => {
    const { engine, chat, events, turns, agent } = chatting();
    // Starts at '2' so that the reset shows: sending writes '0' only if another value is stored.
    engine.store.writeSetting(`unanswered:${agent.id}`, '2');
    // The outer spaces are trimmed but the line break inside stays, in the stored text and in the
    // prompt. Only the topic is put on one line.
    const sent = engine.sendMessage(chat.id, '  Guten\n Morgen ');

    expect(sent).toMatchObject({ author: 'human', text: 'Guten\n Morgen', userId: 'usr_owner' });
    // `toMatchObject` also compares the length of an array, so these two events in this order are
    // all that sending emits.
    expect(events).toMatchObject([
      { type: 'message.new', message: { id: sent.id } },
      { type: 'chat.updated', chat: { id: chat.id, topic: 'Guten Morgen' } },
    ]);
    expect(engine.store.readSetting(`unanswered:${agent.id}`)?.value).toBe('0');
    await whenIdle(engine);
    expect(turns).toEqual([{ chatId: chat.id, prompt: 'Guten\n Morgen' }]);
  });

  it('leaves no trace in the chat when it is refused', () => {
    const { engine, agent, events } = chatting();
    const conversation = engine.store.newNorvChat(agent.id, 'usr_owner').chat;
    // An accepted message would bring an archived conversation back and set its topic, so a
    // refused one that wrote too early would show up in the comparison with `before`.
    engine.store.updateNorvChat(conversation.id, { archived: true });
    const before = engine.store.chat(conversation.id);

    expect(() => engine.sendMessage(conversation.id, 'Hallo', ['att_unknown'])).toThrow('Unbekannter Anhang');
    expect(() => engine.sendMessage(conversation.id, ' ')).toThrow('Leere Nachricht');
    expect(engine.store.chat(conversation.id)).toEqual(before);
    expect(events).toEqual([]);

    // The same chat now takes a valid message, which proves that both fields really change once
    // nothing is refused.
    engine.sendMessage(conversation.id, 'Hallo');
    expect(engine.store.chat(conversation.id)).toMatchObject({ archived: null, topic: 'Hallo' });
  });

  it('with an id of its own is stored and answered once, however often it is sent', async () => {
    const { engine, chat, events, turns } = chatting();
    const { id: other } = testAgent(engine.store).chat;
    const file = await engine.attachments.upload(chat.id, TEXT_FILE);
    const messageId = 'msg_0123456789abcdef';
    // Each call passes the same file id. The first send binds the file to its message, so a repeat
    // succeeds only because the lookup by message id comes before the check of attachments.
    const send = (chatId: string, options = {}) =>
      engine.sendMessage(chatId, 'Bestell zehn Stühle', [file.id], { messageId, ...options });
    const sent = send(chat.id);
    expect(sent).toMatchObject({ id: messageId, attachments: [{ name: 'a.txt' }] });
    // A repeat returns the stored message early, before anything is written, emitted or queued, so
    // the number of events must stay the same.
    const count = events.length;
    expect(send(chat.id)).toEqual(sent);
    expect(events).toHaveLength(count);
    await whenIdle(engine);
    expect(turns).toHaveLength(1);

    const refusal = 'Diese Nachrichten-ID ist schon vergeben.';
    // The id is looked up across chats. Here the sender matches but the chat doesn't, and in the
    // next line it is the other way round.
    expect(() => send(other)).toThrow(refusal);
    expect(() => send(chat.id, { userId: 'usr_other' })).toThrow(refusal);
    const reply = engine.store.addMessage({ chatId: chat.id, author: 'agent', text: 'Gern' });
    // The id of an agent's message is never a repeat: only human messages of the same sender and
    // system replies to a stop command count.
    expect(() => send(chat.id, { messageId: reply.id })).toThrow(refusal);
    // Fails the pattern of `msg_` and 16 hex digits, so it is refused before the store is asked.
    expect(() => send(chat.id, { messageId: '../x' })).toThrow('Ungültige Nachrichten-ID');
  });

  it('reaches neither unknown nor deleted chats, nor archived agents', () => {
    const { engine, agent, chat } = chatting();
    const sending = (chatId: string) => () => engine.sendMessage(chatId, 'Hallo');
    expect(sending('chat_none')).toThrow(new HttpError(404, 'Chat nicht gefunden'));
    engine.store.deleteChat(chat.id);
    expect(sending(chat.id)).toThrow(new HttpError(410, 'Dieser Chat wurde gelöscht.'));
    // The chat is now deleted and its agent archived as well. The agent's refusal takes
    // precedence.
    engine.store.archiveAgent(agent.id);
    expect(sending(chat.id)).toThrow(new HttpError(410, 'Dieser Agent wurde gelöscht.'));
  });

  it("closes waiting cards only when it is the person's own", async () => {
    const released: string[] = [];
    const { engine, chat } = chatting();
    engine.tasks.releaseChatCards = (_chat, text) => released.push(text);
    // With `byNorvd` the cards stay open, so this text must be missing from `released` at the end.
    engine.sendMessage(chat.id, 'Von der Seite', [], { byNorvd: true });
    const own = engine.sendMessage(chat.id, 'Lieber anders');
    expect(engine.tasks.isWrittenByNorvd(own.id)).toBe(false);
    const { id } = await engine.attachments.upload(chat.id, TEXT_FILE);
    // A message may have no text if it has a file. The cards then get the short form with the file
    // name.
    engine.sendMessage(chat.id, '', [id]);
    expect(released).toEqual(['Lieber anders', '[Anhang: a.txt]']);
  });

  it('gets its turn once it is stored, even if other services fail', async () => {
    const { engine, chat, turns } = chatting();
    const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
    onTestFinished(() => logged.mockRestore());
    const fails = () => {
      throw new Error('kaputt');
    };
    // Both run after the commit, each inside its own `attempt`, so the first failure doesn't keep
    // the second service from being called. That gives the two logged errors below.
    engine.learning.humanMessage = fails;
    engine.tasks.releaseChatCards = fails;
    expect(engine.sendMessage(chat.id, 'Hallo').text).toBe('Hallo');
    await whenIdle(engine);
    expect(turns).toHaveLength(1);
    expect(logged).toHaveBeenCalledTimes(2);
  });

  it('in a round is passed to the rounds service and not queued', () => {
    const heard: string[] = [];
    const { engine, turns, agent } = chatting();
    engine.groups.humanMessage = (_chat, { text }) => void heard.push(text);
    const round = testRound(engine.store, 'usr_owner', [], [agent.id]);
    // In a round without agents, the command is an ordinary message.
    engine.store.removeGroupMember(round, agent.id);
    engine.sendMessage(round, '/stopp');
    expect(heard).toEqual(['/stopp']);
    // The thread is looked up before the transaction begins, so this refusal stores nothing and
    // the round still has one message.
    expect(() => engine.sendMessage(round, 'Dazu', [], { threadId: 'msg_none' })).toThrow(
      'Nachricht für den Thread nicht gefunden',
    );
    expect(engine.store.messages(round)).toHaveLength(1);
    expect(turns).toEqual([]);
  });
});

describe('the stop command', () => {
  // The second column is what the reply adds for unread words. From '/stop jetzt bitte' the
  // command and the space after it are removed, which leaves 'jetzt bitte'. From '/stopp!' only
  // punctuation remains, so nothing is added.
  it.each([
    ['/stopp', ''],
    ['/STOP', ''],
    ['/stop jetzt bitte', ' Nicht gelesen: „jetzt bitte“.'],
    ['/stopp!', ''],
  ])('%s stops and is not stored', async (command, unread) => {
    const { engine, chat, turns } = chatting();
    engine.sendMessage(chat.id, command);
    expect(texts(engine.store.messages(chat.id))).toEqual([`Es läuft gerade nichts.${unread}`]);
    // The command is handled before the topic is set, so it can't become the chat's name.
    expect(engine.store.chat(chat.id)?.topic).toBeNull();
    await whenIdle(engine);
    expect(turns).toEqual([]);
  });

  // The pattern needs a word boundary after the command. In '/stopper' a letter follows, and '_'
  // counts as a word character, too. The last text doesn't begin with the command.
  it.each(['/stopper', '/stop_alles', 'bitte /stopp'])('%s is an ordinary message', (text) => {
    const { engine, chat } = chatting();
    expect(engine.sendMessage(chat.id, text)).toMatchObject({ author: 'human', text });
  });

  it('with a file is an ordinary message', async () => {
    const { engine, chat } = chatting();
    const { id } = await engine.attachments.upload(chat.id, TEXT_FILE);
    expect(engine.sendMessage(chat.id, '/stopp', [id])).toMatchObject({
      author: 'human',
      attachments: [{ id }],
    });
  });

  it('reaches a turn whose computer is still starting', () => {
    const { engine, chat, agent } = chatting();
    const turn = { agentId: agent.id, begun: 0, stop: new AbortController() };
    engine.starting.set(chat.id, turn);
    expect(engine.sendMessage(chat.id, '/stopp').text).toBe('Gestoppt.');
    expect(turn.stop.signal.aborted).toBe(true);
  });

  it('names the tasks that go on: those of colleagues, and those in a round', () => {
    const { engine, chat, agent } = chatting();
    const { store } = engine;
    const emil = testAgent(store, { name: 'Emil' });
    const round = testRound(store, 'usr_owner', [], [agent.id, emil.agent.id]);
    const task = {
      workspaceId: agent.workspaceId,
      title: 'Angebot',
      description: '',
      createdFromMessage: null,
    };
    // Emil gets the same task twice, once in his own chat and once in the round, both given by the
    // agent.
    for (const chatId of [emil.chat.id, round]) {
      store.createTask({ ...task, agentId: emil.agent.id, chatId, delegatedBy: agent.id });
    }
    // A step that the agent does itself in this chat. It is an open delegation, too, but is left
    // out because its chat is the one being stopped.
    store.createTask({ ...task, title: 'Plan', agentId: agent.id, chatId: chat.id, delegatedBy: agent.id });
    const goesOn = '„Angebot“ bei Emil';
    const how = 'Das geht nur im Auftrag selbst.';
    // The round names its own unfinished task, and the chat names both delegations, hence the
    // repeated title. Nothing was running, but the idle sentence is dropped when work goes on.
    expect(engine.sendMessage(round, '/stopp').text).toBe(`Nicht gestoppt: ${goesOn}. ${how}`);
    expect(engine.sendMessage(chat.id, '/stopp').text).toBe(`Nicht gestoppt: ${goesOn}, ${goesOn}. ${how}`);
    // With a running turn the stop succeeds, so „Gestoppt.“ comes before the same list.
    engine.active.set(chat.id, { runId: 'run_1', cancel() {} });
    expect(stopChat(engine, chat.id)).toBe(true);
    expect(store.messages(chat.id).at(-1)?.text).toBe(
      `Gestoppt. Nicht gestoppt: ${goesOn}, ${goesOn}. ${how}`,
    );
  });

  it('names the tasks of the chat that it has paused, also after a click', () => {
    const { engine, chat, agent } = chatting();
    const task = { workspaceId: agent.workspaceId, description: '', createdFromMessage: null };
    const wait = (title: string) => {
      const { id } = engine.store.createTask({ ...task, title, agentId: agent.id, chatId: chat.id });
      engine.tasks.setStatus(id, 'waiting', { waitsFor: 'mac' });
    };
    const text = (title: string) =>
      `Gestoppt. Angehalten: „${title}“. Weiter geht es im Auftrag mit „Fortsetzen“.`;
    wait('Angebot');
    expect(engine.sendMessage(chat.id, '/stopp').text).toBe(text('Angebot'));
    // A second task is needed because the first is already paused. The click must name just the
    // new one.
    wait('Umzug');
    expect(stopChat(engine, chat.id)).toBe(true);
    expect(engine.store.messages(chat.id).at(-1)?.text).toBe(text('Umzug'));
  });

  it('does not cancel queued turns', async () => {
    const { engine, chat, turns } = chatting();
    let end = () => {};
    engine.enqueue(chat.id, () => new Promise<void>((resolve) => (end = resolve)));
    // `end` is replaced only when the blocking job starts, so `cancel` has to read it at the time
    // of the call.
    engine.active.set(chat.id, { runId: 'run_1', cancel: () => end() });
    engine.sendMessage(chat.id, 'eins');
    engine.sendMessage(chat.id, 'zwei');
    // A job starts in the next microtask.
    await Promise.resolve();
    expect(engine.sendMessage(chat.id, '/stopp').text).toBe('Gestoppt. Jetzt dran: „eins“.');
    await whenIdle(engine);
    // The stop ended the blocking job alone, and both messages get their turns in the order they
    // were sent.
    expect(turns.map(({ prompt }) => prompt)).toEqual(['eins', 'zwei']);
  });
});
