import { expect, test } from 'vitest';
import { workingChat } from '#services/chat-tools/testing.ts';

test('only an announcement in the same words takes over an open card', async () => {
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
