import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { approvals } from '../../web/gallery/samples/approvals.ts';
import { paula, paulaChat, workforce } from '../../web/gallery/samples/workforce.ts';
import type { FakeDaemon } from '../fakes/daemon.ts';
import { aMessage } from '../fakes/records.ts';
import { blankPage, SIZES, startFakeWithPage } from './page.ts';

type Hand = 'mouse' | 'touch';

/** Shows a whole card without scrolling, so that the next one takes exactly its place. */
const TALL_PHONE = { ...SIZES.phone, height: 1400 };

const mail = (id: string) => ({ ...structuredClone(approvals[0]!.message), id });
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const calls = (daemon: FakeDaemon, action: string) =>
  daemon.requests.filter(({ path }) => path.endsWith(`/${action}`)).length;

function startWithMails(...ids: string[]): Promise<FakeDaemon> {
  const mails = ids.map(mail);
  return startFakeWithPage({
    app: structuredClone(workforce),
    needsYou: mails,
    messages: { [paulaChat.id]: [...mails] },
  });
}

async function open(url: string, hand: Hand): Promise<Page> {
  const page = await blankPage(
    hand === 'touch'
      ? { viewport: TALL_PHONE, hasTouch: true, isMobile: true }
      : { viewport: { ...SIZES.desktop, height: TALL_PHONE.height } },
  );
  await page.clock.install();
  await page.goto(url);
  return page;
}

/**
 * Presses one point twice. `replace` waits until another button is there. The page's clock is paused meanwhile, so the
 * gap between the two clicks is exact on a busy machine too.
 */
async function pressTwice(
  first: Locator,
  hand: Hand,
  gapMs: number,
  replace: () => Promise<Locator>,
): Promise<void> {
  const page = first.page();
  await first.waitFor();
  await page.locator('[data-click-guarded]').first().waitFor({ state: 'detached' });
  const box = (await first.boundingBox())!;
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
  const press = () => (hand === 'touch' ? page.touchscreen.tap(x, y) : page.mouse.click(x, y));
  await page.clock.pauseAt((await page.evaluate(() => Date.now())) + 10_000);
  await press();
  const second = await replace();
  await page.clock.runFor(gapMs);
  const next = (await second.boundingBox())!;
  expect(x > next.x && x < next.x + next.width && y > next.y && y < next.y + next.height).toBe(true);
  await press();
  await page.clock.resume();
  await second.click({ trial: true });
}

test.each([
  ['mouse', 120],
  ['mouse', 250],
  ['touch', 120],
  ['touch', 250],
] as const)('two presses by %s, %i ms apart, approve one card of the inbox', async (hand, gapMs) => {
  const daemon = await startWithMails('msg_one', 'msg_two', 'msg_three');
  const page = await open(`${daemon.url}/#/needs-you`, hand);
  await daemon.connected();
  const approve = button(page, 'Erlauben');
  await pressTwice(approve.first(), hand, gapMs, async () => {
    await expect.poll(() => approve.count()).toBe(2);
    return approve.first();
  });
  expect(calls(daemon, 'approve')).toBe(1);

  // A later click works again, and a key works even while clicks are ignored.
  await page.clock.pauseAt((await page.evaluate(() => Date.now())) + 10_000);
  await approve.first().click();
  await expect.poll(() => approve.count()).toBe(1);
  await approve.press('Enter');
  await expect.poll(() => calls(daemon, 'approve')).toBe(3);
});

test('a double click in a chat does not approve the card that follows', async () => {
  const daemon = await startWithMails('msg_one');
  const page = await open(`${daemon.url}/#/chats/${paulaChat.id}`, 'mouse');
  await daemon.connected();
  await pressTwice(button(page, 'Erlauben'), 'mouse', 120, async () => {
    await button(page, 'Erlauben').waitFor({ state: 'detached' });
    daemon.emit({ type: 'message.new', message: mail('msg_two') });
    await button(page, 'Erlauben').waitFor();
    return button(page, 'Erlauben');
  });
  expect(calls(daemon, 'approve')).toBe(1);
});

test('a double click on "Senden" does not stop the answer', async () => {
  const daemon = await startWithMails();
  const page = await open(`${daemon.url}/#/chats/${paulaChat.id}`, 'mouse');
  await daemon.connected();
  await page.locator('textarea').fill('Hallo');
  await pressTwice(button(page, 'Senden'), 'mouse', 120, async () => {
    const message = aMessage({ chatId: paulaChat.id, agentId: paula.id, text: '', status: 'streaming' });
    daemon.emit({ type: 'message.new', message });
    await button(page, 'Stoppen').waitFor();
    return button(page, 'Stoppen');
  });
  expect(calls(daemon, 'stop')).toBe(0);
});
