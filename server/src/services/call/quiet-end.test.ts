/*
 * Drives a whole call through a test server and checks when silence ends it, then checks the
 * phrase rules behind that decision directly. The call tests share one helper that fakes the
 * clock, so minutes of silence pass quickly. Each test first speaks or stays silent, then lets
 * time pass, and then reads the client's messages, the wake-up outcomes or the stored chat.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, it, onTestFinished, vi } from 'vitest';
import { endsConversation } from './rules.ts';
import { callServer } from './testing.ts';

const ASKS = 'Ich höre nichts mehr von dir und lege gleich auf.';

/** Starts a call whose time passes in steps of two seconds, and returns a function that lets some of it pass. */
async function calling() {
  // `setTimeout` stays real. Otherwise the `sleep` in `pass` would never return, and pending
  // promises and messages would get no time between the steps.
  vi.useFakeTimers({ toFake: ['setInterval', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const server = await callServer();
  const phone = server.call();
  await phone.next('turn-end');
  const pass = async (seconds: number) => {
    for (let passed = 0; passed < seconds; passed += 2) {
      vi.advanceTimersByTime(2000);
      await sleep(5);
    }
  };
  const ask = async (text: string, nr: number) => {
    // The answer needs no time to pass if there is no think pause.
    phone.say(text, { manual: true });
    await phone.next('turn-end', ({ turn }) => turn === nr);
  };
  const isOpen = () => server.engine.runningCalls.size > 0;
  return { ...server, phone, pass, ask, isOpen };
}

it('ends soon after a goodbye, unless the person says something else', async () => {
  const { phone, pass, ask, isOpen, engine, chat } = await calling();
  await ask('Schick die Rechnung raus, danke, tschüss!', 1);
  await pass(20);
  // These words take back the goodbye, so the 60 seconds that follow exceed the 30-second limit
  // without ending the call.
  await ask('Und noch etwas.', 2);
  await pass(60);
  expect(isOpen()).toBe(true);
  await ask('Tschüss!', 3);
  const outcomes: unknown[] = [];
  engine.callWakeCalls.get(chat.id)?.('Die Rechnung ist da.', (outcome) => outcomes.push(outcome));
  await pass(40);
  expect(await phone.closed).toBe(1000);
  expect(outcomes).toEqual([{ kind: 'returned' }]);
});

it("ends after a goodbye although noises go on, and the agent's reminder comes in the chat", async () => {
  const { phone, pass, ask, isOpen, engine, chat } = await calling();
  await ask('Tschüss!', 1);
  const outcomes: unknown[] = [];
  engine.callWakeCalls.get(chat.id)?.('Ruf Müller an.', (outcome) => outcomes.push(outcome));
  // Each round takes 10 seconds. If a noise restarted the 30-second wait, the call would still be
  // open after all 8 rounds.
  for (let noises = 0; noises < 8 && isOpen(); noises++) {
    phone.begin();
    await pass(2);
    phone.end('', { durationMs: 900 });
    await pass(8);
  }
  expect(isOpen()).toBe(false);
  expect(outcomes).toEqual([{ kind: 'returned' }]);
});

it('ends after a long silence, which the agent first says', async () => {
  const { phone, pass, isOpen } = await calling();
  // 580 seconds stay below the limit of 600, and the next 30 pass it. The announcement restarts
  // the wait, so the call needs another 30 quiet seconds to end.
  await pass(580);
  expect([isOpen(), phone.all('text').some(({ text }) => text === ASKS)]).toEqual([true, false]);
  await pass(30);
  await phone.next('text', ({ text }) => text === ASKS);
  expect(isOpen()).toBe(true);
  await pass(40);
  expect(await phone.closed).toBe(1000);
});

it('repeats in the chat what it has reported after the last words of a person who never hung up', async () => {
  const { phone, pass, ask, engine, chat } = await calling();
  await ask('Erinner mich nachher an Müller.', 1);
  await pass(120);
  engine.callWakeCalls.get(chat.id)?.('Ruf Müller an.', () => {});
  await phone.next('turn-end', ({ turn }) => turn === 2);
  // Covers 600 seconds without words, 30 more after the announcement, and a reserve for the time
  // that speaking takes.
  await pass(660);
  await phone.closed;
  const told = () => engine.store.messages(chat.id).findLast(({ author }) => author === 'system')?.text;
  await expect.poll(told).toMatch(/^Als von dir nichts mehr zu hören war, hat Ada .*Ruf Müller an/);
});

it('tells the end of a conversation from orders that only sound like it', () => {
  const ends = ['Tschüss!', 'Alles klar, bis später!', 'Schick sie raus, Ada, tschüss, schönen Abend noch!'];
  const others = [
    'Danke.',
    'Danke, dir auch!',
    'Leg sie an bis später.',
    'Schreib: Einen schönen Abend.',
    'Okay.',
  ];
  const isEnd = (text: string) => endsConversation(text, 'Ada', false);
  expect([...ends, ...others].filter(isEnd)).toEqual(ends);
  // After a goodbye, thanks or an acknowledgement keeps the end expected. "Leg sie an bis später."
  // leaves "leg sie an" once the wish is removed, so it counts as an order.
  const goesOn = (text: string) => endsConversation(text, 'Ada', true);
  expect(others.filter(goesOn)).toEqual(['Danke.', 'Danke, dir auch!', 'Okay.']);
});
