/*
 * Follows read markers from the HTTP request through the store to the sockets. One test reports
 * markers directly, the other has them set as a side effect of sending a message.
 */
import type { ServerEvent } from '@norv/shared/events';
import { noticeMarker } from '@norv/shared/messages/seen';
import type { Message } from '@norv/shared/records/message';
import type { AppState } from '@norv/shared/records/state';
import { expect, test } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import { heldRuntime } from '#engine/turn/testing.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';

/**
 * The hour needs two digits, because markers must match the full timestamp format.
 */
const at = (hour: number) => `2026-03-05T${hour}:00:00.000Z`;
const MINUTE = 60_000;

test('markers reach all devices of their person and nobody else, and only move forward', async () => {
  const { engine, owner, mia, machine } = await startWithPeople();
  const { chat } = testAgent(engine.store);
  // The sockets are opened before the reports, so that they can receive the events.
  const pages = [await machine.socket(), await mia.socket()];
  const report = (seen: object) => owner.api('POST', '/api/seen', { seen });
  const seenBy = async ({ api }: typeof mia) => (await api<AppState>('GET', '/api/state')).body.seen;

  await report({ [chat.id]: at(12), [noticeMarker(chat.id)]: at(13), chat_gone: at(12) });
  // Neither marker moves: one time is earlier than the stored one, and "morgen" is no timestamp.
  // So this report must not cause an event.
  await report({ [chat.id]: at(11), [noticeMarker(chat.id)]: 'morgen' });
  const markers = { [chat.id]: at(12), [noticeMarker(chat.id)]: at(13) };
  expect([await seenBy(owner), await seenBy(mia)]).toEqual([markers, {}]);
  // This event goes to both people and serves as an end mark: once it arrives, earlier events have
  // arrived too, and Mia's empty list is meaningful.
  engine.emit({ type: 'memory.updated' });
  const told = pages.map(async (page) => {
    await page.next<ServerEvent>(({ type }) => type === 'memory.updated');
    return (page.messages as ServerEvent[]).flatMap((event) =>
      event.type === 'seen.updated' ? [event.seen] : [],
    );
  });
  expect(await Promise.all(told)).toEqual([[markers], []]);
});

test('a late message marks the notices as read that the chat had when it was written', async () => {
  const { engine, owner } = await startWithPeople({ runtime: heldRuntime().runtime });
  const { store } = engine;
  const { chat } = testAgent(store);
  const wish = { id: 'wish_1', until: Date.now() + MINUTE, age: 10 * MINUTE };
  const { body } = await owner.api<Message>('POST', `/api/chats/${chat.id}/messages`, {
    text: 'Danke',
    wish,
  });
  // The marker is the creation time minus the message's age: a message stored at 12:00 marks
  // notices up to 11:50.
  const written = new Date(Date.parse(body.created) - 10 * MINUTE).toISOString();
  expect(store.seenMarkers(owner.id)).toEqual({ [noticeMarker(chat.id)]: written });
});
