/*
 * Pins down how conversations with the CEO are created, reused, renamed, archived and looked up.
 * Each test gets its own engine from one helper, which deletes the first conversation and empties
 * the recorded events, so that event counts start from zero. The tests check the returned chat
 * together with the store and the events, because a replacement chat shows up only in an event.
 */
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { statement } from '#db/statements.ts';
import { putMessage, testAgent } from '#db/store/testing.ts';
import { ensureCeo } from '#services/ceo/index.ts';
import { testEngine } from '../testing.ts';
import { newCeoChat, updateCeoChat, weeklyCeoChat } from './ceo-chats.ts';

function withCeo() {
  const test = testEngine();
  const { store } = test.engine;
  // Delete the first conversation, which `ensureCeo` creates, so that each test starts without one.
  ensureCeo(test.engine);
  store.deleteChat(store.norvChat(CEO_ID, OWNER_ID)!.id);
  test.events.length = 0;
  const audited = () =>
    statement<{ action: string }>(store.db, "SELECT action FROM audit WHERE actor = 'human' ORDER BY rowid")
      .all()
      .map(({ action }) => action);
  return { ...test, store, audited };
}

describe('a conversation with the CEO', () => {
  it('is reused while it is empty', () => {
    const { engine, store, eventsOf, audited } = withCeo();
    const first = newCeoChat(engine, OWNER_ID);
    expect(newCeoChat(engine, OWNER_ID).id).toBe(first.id);
    // The second request returned the empty chat without a new event or audit entry; a second
    // creation would make both counts 2.
    expect(eventsOf('chat.updated')).toHaveLength(1);
    expect(audited().filter((action) => action === 'ceo.chat')).toHaveLength(1);
    putMessage(store, first.id, { text: 'Hallo' });
    expect(newCeoChat(engine, OWNER_ID).id).not.toBe(first.id);

    store.archiveAgent(CEO_ID);
    expect(() => newCeoChat(engine, OWNER_ID)).toThrow(
      new HttpError(409, 'Der CEO ist archiviert — der Norvd-Chat läuft über den Empfang.'),
    );
  });

  it('begins with its first message, even if it was created long before', () => {
    const { engine, store } = withCeo();
    const { id } = newCeoChat(engine, OWNER_ID);
    const setCreated = (time: string) =>
      statement(store.db, 'UPDATE chats SET created = ? WHERE id = ?').run(time, id);
    // Backdates the still empty chat, so that its start can be near the message's time only if
    // sending the first message moves it.
    setCreated('2026-01-01T03:28:00.000Z');
    const message = engine.sendMessage(id, 'Hallo', [], {});
    const begun = store.chat(id)?.created ?? '';
    expect(Date.parse(message.created) - Date.parse(begun)).toBeLessThan(60_000);
    // The chat has a message by now, so this time must survive the next one.
    setCreated('2026-01-02T00:00:00.000Z');
    engine.sendMessage(id, 'Noch etwas', [], {});
    expect(store.chat(id)?.created).toBe('2026-01-02T00:00:00.000Z');
  });

  it('gets a name of one line, which no generated topic replaces', () => {
    const { engine, store } = withCeo();
    const { id } = newCeoChat(engine, OWNER_ID);
    // With the outer spaces trimmed and the line break turned into a space, `Plan für ` takes 9
    // characters, and 71 of the 90 `x` fill the name up to 80. The string in `archived` and the
    // new `title` have no effect.
    const change = { topic: `  Plan\nfür ${'x'.repeat(90)}`, pinned: true, archived: 'ja', title: 'Nein' };
    expect(updateCeoChat(engine, id, change)).toMatchObject({
      topic: `Plan für ${'x'.repeat(71)}`,
      pinned: true,
      archived: null,
      title: 'CEO',
    });
    expect(store.topicAi(id)).toBe(true);
    store.secretMask = (text) => text.replaceAll('Tresorwert93718264', '•••');
    // These 89 characters become 74 once the value is masked. Shortening to 80 first would leave
    // only 9 of its 18 characters, which the mask would no longer match, so masking has to come
    // first.
    const long = `${'x'.repeat(70)} Tresorwert93718264`;
    expect(updateCeoChat(engine, id, { topic: long }).topic).toBe(`${'x'.repeat(70)} •••`);
    expect(() => updateCeoChat(engine, id, { topic: ' \n' })).toThrow('Der Name darf nicht leer sein.');
  });

  it('is replaced by a new one if it was the last', () => {
    const { engine, store, eventsOf } = withCeo();
    const first = newCeoChat(engine, OWNER_ID);
    putMessage(store, first.id, { text: 'Hallo' });
    const second = newCeoChat(engine, OWNER_ID);
    putMessage(store, second.id, { text: 'Noch etwas' });

    updateCeoChat(engine, first.id, { archived: true });
    // `second` is still active, so archiving `first` creates no replacement.
    expect(store.norvChatCount(CEO_ID, OWNER_ID)).toBe(1);
    const archived = updateCeoChat(engine, second.id, { archived: true });
    expect(archived).toMatchObject({ id: second.id, archived: expect.any(String) });
    // The call returns the archived chat, so its replacement has to be read from the last event.
    const fresh = eventsOf('chat.updated').at(-1)?.chat;
    expect(fresh).toMatchObject({ archived: null, lastMessage: null });
    expect([first.id, second.id]).not.toContain(fresh?.id);
  });

  it('for the weekly check exists once and cannot be archived', () => {
    const { engine, eventsOf } = withCeo();
    const weekly = weeklyCeoChat(engine, CEO_ID);
    expect(weeklyCeoChat(engine, CEO_ID).id).toBe(weekly.id);
    expect(eventsOf('chat.updated')).toHaveLength(1);
    // The weekly chat is empty too, but must not be reused as an ordinary conversation.
    expect(newCeoChat(engine, OWNER_ID).id).not.toBe(weekly.id);

    expect(() => updateCeoChat(engine, weekly.id, { pinned: false, archived: true })).toThrow(
      'Den Wochencheck kann man lösen, aber nicht archivieren',
    );
    expect(updateCeoChat(engine, weekly.id, { pinned: false, archived: false }).pinned).toBe(false);
  });

  it('is not found if the chat is of another type or deleted', () => {
    const { engine, store } = withCeo();
    const { chat } = testAgent(store);
    const deleted = newCeoChat(engine, OWNER_ID);
    store.deleteChat(deleted.id);
    // The change is empty, so the error can only come from looking up the chat, and the three
    // cases give the same answer.
    for (const id of [chat.id, deleted.id, 'chat_none']) {
      expect(() => updateCeoChat(engine, id, {})).toThrow(new HttpError(404, 'Gespräch nicht gefunden'));
    }
  });
});
