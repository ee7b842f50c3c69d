/*
 * Repeats a tool call in a chat and counts the approval cards, which shows whether the repetition
 * could use what was there or had to ask again. The calls go through the `check` of `workingChat`,
 * with `nextTurn` between them. The later two tests approve the first card, let the chat's queue
 * end and then expect a second card, with the first one marked as skipped.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { workingChat } from '#services/chat-tools/testing.ts';
import type { PlannedFile } from './policy/planned-files.ts';

test('only an announcement in the same words takes over an open card', async () => {
  // `findOpenCard` passes over a card while a call still waits for it, so the wait has to be short
  // enough that the earlier call has given up when the same words come again.
  const { check, cards, card, nextTurn } = workingChat({}, { daemonOptions: { waitMs: 1 } });
  const announce = async (price: string) => {
    nextTurn();
    await check('mcp__norv__announce', {
      effect: 'money',
      title: `Bestellung über ${price}`,
      wording: 'Stuhl',
    });
    return [cards('approval'), card('approval').card.title];
  };
  expect(await announce('49,90 €')).toEqual([1, 'Bestellung über 49,90 €']);
  expect(await announce('49,90 €')).toEqual([1, 'Bestellung über 49,90 €']);
  expect(await announce('499 €')).toEqual([2, 'Bestellung über 499 €']);
});

test('a payment asks anew if the machine has slept for a weekend in the turn that was told of the approval', async () => {
  const test = workingChat({}, { daemonOptions: { waitMs: 1 } });
  const { engine, agent, chat, clock, nextTurn, check, cards, card } = test;
  engine.store.updateAgent(agent.id, { connectors: ['Bank'] });
  const pay = () => check('mcp__claude_ai_Bank__transfer', { to: 'Maier', amount: '1.250,50' });
  await pay();
  // `isOlder` counts from the decision, so the clock may move only after the approval, in the turn
  // that it starts. The 62 hours are then past the 24 that `approvalMaxAgeMs` gives a payment.
  engine.runAgent = async () => {
    clock.now = new Date(clock.now.getTime() + 62 * 60 * 60_000);
    nextTurn();
    expect(await pay()).toMatchObject({ behavior: 'deny' });
  };
  const { id } = card('approval').message;
  engine.tasks.decideApproval(id, { decision: 'approve' }, { kind: 'human', userId: OWNER_ID });
  await engine.queues.ended(chat.id);
  expect(cards('approval')).toBe(2);
  // Otherwise people would read an hour later that the payment was not made, although they had approved the new card.
  expect(engine.store.message(id)?.card).toMatchObject({ outcome: 'skipped' });
  expect(engine.store.waitingTurns()).toEqual([]);
});

test('an approval does not cover a file that somebody has corrected since', async () => {
  const { engine, chat, check, cards, card, nextTurn } = workingChat({}, { daemonOptions: { waitMs: 1 } });
  const list = {
    ...{ path: '/Liste.xlsx', name: 'Liste.xlsx', mime: 'text/plain', size: 3, sha256: 'old' },
    ...{ field: 'attachments', value: 'Liste.xlsx', modified: '2026-01-07T10:00:00.000Z' },
  };
  const send = (file: PlannedFile) =>
    check(
      'mcp__apps__post__send_mail',
      { attachments: [file.value] },
      {
        preset: {
          classification: { effect: 'communicate', title: 'Mail', preview: { kind: 'fields', fields: [] } },
          rule: 'ask',
          files: [file],
        },
      },
    );
  await send(list);
  const { id } = card('approval').message;
  engine.tasks.decideApproval(id, { decision: 'approve' }, { kind: 'human', userId: OWNER_ID });
  await engine.queues.ended(chat.id);
  nextTurn();
  // The hash is still `old`, so `hasSameFiles` accepts the file. `isOutdated` rules the approval
  // out, because the call now names a newer version and the file bound to the approval has none.
  expect(
    await send({ ...list, newer: { by: 'Paula', created: list.modified, attachmentId: 'att_1' } }),
  ).toMatchObject({
    behavior: 'deny',
  });
  expect(cards('approval')).toBe(2);
  expect(card('approval').card.title).toBe('mit älterer Datei · Mail');
  expect(engine.store.message(id)?.card).toMatchObject({ outcome: 'skipped' });
});
