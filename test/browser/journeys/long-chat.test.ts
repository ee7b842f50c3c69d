import type { Locator, Page } from 'playwright-core';
import { expect } from 'vitest';
import { RECITING, writeLongChat } from '../../fakes/long-chat.ts';
import { scratchFolder } from '../../scratch-folder.ts';
import { journey } from './journey.ts';
import { scrollUpTo } from './scrolling.ts';
import type { TestPerson } from './test-person.ts';

/** The number of messages that one request returns. */
const PAGE = 500;
/**
 * The largest number of messages that may be on the page at once. Typing and streaming get slower with each of them.
 */
const MAX_RENDERED = 200;
const SENTENCE = 'Während du noch schreibst, tippe ich weiter: Größe, Maße & Preise für 12 Fenster, bitte!';

journey('a long chat', 'tablet-dark-touch', async (journey) => {
  const dataDir = scratchFolder('norv-test-');
  const { chatId, messageIds, askForEndlessAnswer } = writeLongChat(dataDir);
  const idAt = (index: number) => messageIds.at(index) ?? '';
  await journey.start({ dataDir, env: RECITING });
  const person = await journey.open('/api/health');
  const { page } = person;
  const list = page.getByRole('region', { name: 'Nachrichten' });
  const row = (index: number) => page.locator(`#m-${idAt(index)}`);

  // The first frame that shows any message already shows the end of the chat.
  await page.addInitScript(noteFirstFrame, `m-${idAt(-1)}`);
  const older = await holdOlderMessages(page);
  await page.goto(`${journey.daemon.url}/#/chats/${chatId}`);
  const firstFrame = await page.waitForFunction(() => Reflect.get(window, 'firstFrame'));
  expect(await firstFrame.jsonValue()).toEqual({ newestInSight: true, toEnd: 0 });
  await person.check('the end');

  // Turn off scroll anchoring, which browsers on iPhones don't have.
  await page.addStyleTag({ content: '* { overflow-anchor: none !important }' });
  const first = await scrollUpTo(list, idAt(-PAGE));
  await list.press('Home');
  await list.getByText('Ältere Nachrichten werden geladen').waitFor();
  await person.check('waiting for older messages');
  const place = await placeOf(row(-PAGE));
  journey.expectFailure(/status of 404 .*before=/);
  older.refuse();
  const again = list.getByRole('button', { name: 'Erneut versuchen' });
  await again.waitFor();
  await person.check('older messages failed');
  await person.press(again);
  await row(-PAGE - 1).waitFor({ state: 'attached' });
  expect(await placeOf(row(-PAGE))).toBeCloseTo(place, -0.3);

  const rest = await scrollUpTo(list, idAt(0));
  expect([...first.jumps, ...rest.jumps]).toEqual([]);
  expect([...new Set([...first.seen, ...rest.seen])].reverse()).toEqual(messageIds);
  // The page sets the scroll position only when the person reaches the top of the loaded messages.
  expect(first.stops + rest.stops).toBeLessThan(15);
  expect(Math.max(first.mostRendered, rest.mostRendered)).toBeLessThan(MAX_RENDERED);
  await person.check('the beginning');

  // Sending leads back to the end, where the answer grows under the person's typing.
  const field = page.locator('main textarea');
  await field.focus();
  await person.sendMessage(askForEndlessAnswer);
  const answer = list.locator('[data-scroller-item]').filter({ has: page.locator('[data-caret]') });
  await answer.getByRole('table').first().waitFor();
  await expect.poll(() => toEnd(list)).toBe(0);
  await person.write(field, '>');
  await expect.poll(() => row(0).count()).toBe(0);
  const changes = await answer.evaluateHandle(noteChanges);
  await page.keyboard.type(SENTENCE, { delay: 15 });
  await expect.poll(() => changes.evaluate(({ answer }) => answer)).toBeGreaterThan(20);
  expect(await field.inputValue()).toBe(`>${SENTENCE}`);
  expect(await changes.evaluate(({ others }) => others)).toEqual([]);
  expect(await list.locator('[data-scroller-item]').count()).toBeLessThan(MAX_RENDERED);
  await expect.poll(() => toEnd(list)).toBe(0);
  await person.check('typing under an answer');

  // When the person scrolls back to read, the answer doesn't move the list.
  await scrollUp(person, list);
  const back = page.getByRole('button', { name: 'Zum Ende springen' });
  await back.waitFor();
  const reading = await placeOf(answer);
  const below = await toEnd(list);
  await expect.poll(() => toEnd(list)).toBeGreaterThan(below + 100);
  expect(await placeOf(answer)).toBeCloseTo(reading, -0.3);
  await person.press(back);
  await expect.poll(() => toEnd(list)).toBe(0);
  await field.clear();
  await person.press(page.getByRole('button', { name: 'Stoppen' }));
  await list.getByText('abgebrochen').waitFor();
});

/** Delays the first request for older messages until `refuse` makes it fail. All later ones pass. */
async function holdOlderMessages(page: Page): Promise<{ refuse: () => void }> {
  let refuse = () => {};
  const refused = new Promise<void>((resolve) => {
    refuse = resolve;
  });
  await page.route(/before=/, (route) => refused.then(() => route.fulfill({ status: 404 })), { times: 1 });
  return { refuse };
}

/** Scrolls up by some hundred pixels, with the keyboard, the mouse or a finger as the page setup says. */
async function scrollUp({ page, setup }: TestPerson, list: Locator): Promise<void> {
  if (setup.inputDevice === 'keyboard') return list.press('PageUp');
  const { x = 0, y = 0, width = 0 } = (await list.boundingBox()) ?? {};
  const at = (way: number) => ({ x: x + width / 2, y: y + 100 + way });
  if (setup.inputDevice === 'mouse') {
    await page.mouse.move(at(0).x, at(0).y);
    return page.mouse.wheel(0, -400);
  }
  const session = await page.context().newCDPSession(page);
  await session.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [at(0)] });
  for (let way = 50; way <= 400; way += 50) {
    await session.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: [at(way)] });
  }
  // Cancel the touch, because a normal end would let the list keep scrolling.
  await session.send('Input.dispatchTouchEvent', { type: 'touchCancel', touchPoints: [] });
}

/** Returns the position of an element on the screen, once it has not moved for some frames. */
function placeOf(element: Locator): Promise<number> {
  return element.evaluate(async (row) => {
    let place = Number.NaN;
    for (let still = 0; still < 5; ) {
      await new Promise(requestAnimationFrame);
      const { top } = row.getBoundingClientRect();
      still = top === place ? still + 1 : 0;
      place = top;
    }
    return place;
  });
}

function toEnd(list: Locator): Promise<number> {
  return list.evaluate((view) =>
    Math.max(0, Math.floor(view.scrollHeight - view.scrollTop - view.clientHeight)),
  );
}

/** Runs in the page. Records what the first frame with a message shows. */
function noteFirstFrame(newestId: string): void {
  const check = () => {
    const view = document.querySelector('[data-scroller-item]')?.closest('section');
    if (!view?.checkVisibility()) {
      requestAnimationFrame(check);
      return;
    }
    // A `ResizeObserver` runs right before the frame is painted.
    const observer = new ResizeObserver(() => {
      observer.disconnect();
      const { top = -1, bottom = -1 } = document.getElementById(newestId)?.getBoundingClientRect() ?? {};
      Reflect.set(window, 'firstFrame', {
        newestInSight: bottom > 0 && top < view.getBoundingClientRect().bottom,
        toEnd: Math.floor(view.scrollHeight - view.scrollTop - view.clientHeight),
      });
    });
    observer.observe(view);
  };
  check();
}

/** Runs in the page: counts the changes of an answer from now on, and lists those in other messages and the sidebar. */
function noteChanges(answer: Element) {
  const changes = { answer: 0, others: [] as string[] };
  new MutationObserver((records) => {
    for (const { target, attributeName } of records) {
      // The agent's figure listens while the person types, and stops when a busy machine makes them pause.
      if (attributeName === 'data-mood') continue;
      const element = target instanceof Element ? target : target.parentElement;
      if (answer.contains(target)) changes.answer++;
      else if (element?.closest('[data-scroller-item], nav'))
        changes.others.push(element.outerHTML.slice(0, 200));
    }
  }).observe(document.body, { subtree: true, childList: true, characterData: true, attributes: true });
  return changes;
}
