/*
 * Checks that the second half of a double click does not trigger the button that has just replaced
 * the first one. `pressTwice` does this for most tests: it presses a point, lets the test's
 * `replace` find the new button, and presses the same point again. It relies on `open`, which
 * installs the clock that it pauses. The tests then count requests or buttons to see whether the
 * second press had an effect. Scripted answers are registered with the shared daemon before the
 * message that calls for them.
 */
import type { Chat } from '@norv/shared/records/chat';
import type { Locator, Page } from 'playwright-core';
import { beforeAll, expect, inject, test } from 'vitest';
import { startOnMac } from '../daemon/own-mac.ts';
import { hire, ok } from '../daemon/requests.ts';
import { toolStep } from '../fakes/steps.ts';
import { holdRequest, recordRequests } from './support/held-requests.ts';
import { blankPage, SIZES } from './support/page.ts';
import { shareDaemon } from './support/shared-daemon.ts';

type Hand = 'mouse' | 'touch';

/** Shows a whole card without scrolling, so that the next one takes exactly its place. */
const TALL_PHONE = { ...SIZES.phone, height: 1400 };

const norvd = shareDaemon();
// Only people who see tasks have an inbox.
beforeAll(() => norvd.ask('PUT', '/api/view-settings', { tasks: true }));
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

const mail = (subject: string) =>
  toolStep('mcp__claude_ai_Mail__send', { to: 'kunde@example.com', subject, body: 'Bis Montag.' });
/**
 * The "Mail" connector belongs to the tool that `mail` calls.
 */
const hireMailer = (name: string) => norvd.hire(name, { connectors: ['Mail'] });

async function open(path: string, hand: Hand, url = norvd.url): Promise<Page> {
  // Both kinds of page are 1400 pixels high. Touch also gets the phone's width and a mobile
  // browser.
  const page = await blankPage(
    hand === 'touch'
      ? { viewport: TALL_PHONE, hasTouch: true, isMobile: true }
      : { viewport: { ...SIZES.desktop, height: TALL_PHONE.height } },
  );
  // Install the clock before `goto`, so that the page's own code runs on it from the start.
  await page.clock.install();
  // The page must be connected before its clock stands still.
  const connected = page.waitForEvent('websocket').then((socket) => socket.waitForEvent('framereceived'));
  // The wait for the socket is set up before this line and awaited after it, so a fast connection
  // cannot be missed.
  await page.goto(url + path);
  await connected;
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
  // A guard left from an earlier click would swallow the first press, so wait until no element is
  // marked any more.
  await page.locator('[data-click-guarded]').first().waitFor({ state: 'detached' });
  const box = (await first.boundingBox())!;
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
  const press = () => (hand === 'touch' ? page.touchscreen.tap(x, y) : page.mouse.click(x, y));
  // `pauseAt` needs a moment that is still ahead on the page's clock, which is why the time is
  // read inside the page. The ten seconds leave room for the calls in between.
  await page.clock.pauseAt((await page.evaluate(() => Date.now())) + 10_000);
  await press();
  // However long this takes in real time, it uses up none of the gap, because the page's clock
  // stands still.
  const second = await replace();
  // Moves the page's clock on by exactly the gap, such as 120 ms.
  await page.clock.runFor(gapMs);
  const next = (await second.boundingBox())!;
  // Without this check the test could pass because the second press hit nothing. A first button at
  // x = 100 with a width of 80 is pressed at 140, so the second button must span 140 too, and
  // likewise for y.
  expect(x > next.x && x < next.x + next.width && y > next.y && y < next.y + next.height).toBe(true);
  await press();
  await page.clock.resume();
  // A trial click waits until the button could be clicked but does not press it. It shows that the
  // guard ends once time runs again.
  await second.click({ trial: true });
}

// The four runs share one daemon and one inbox. The agents' names therefore contain the kind of
// press and the gap, as in "Paula mouse 120", and a run must leave no card behind for the next.
test.each([
  ['mouse', 120],
  ['mouse', 250],
  ['touch', 120],
  ['touch', 250],
] as const)('two presses by %s, %i ms apart, approve one card of the inbox', async (hand, gapMs) => {
  norvd.answer('Schick die Mail', mail('Lieferung'));
  const mailers = await Promise.all(
    ['Paula', 'Berta', 'Carla'].map((name) => hireMailer(`${name} ${hand} ${gapMs}`)),
  );
  for (const { chat } of mailers) await norvd.say(chat, 'Schick die Mail');
  // All three cards must be open before the page loads, since the counts below start from three.
  for (const { chat } of mailers) await norvd.openCard(chat);
  const page = await open('/#/needs-you', hand);
  const approvals = recordRequests(page, /\/approve$/);
  const approve = button(page, 'Erlauben');
  await pressTwice(approve.first(), hand, gapMs, async () => {
    // Three cards become two once the first is approved, and the next card has then moved up to
    // the pressed point.
    await expect.poll(() => approve.count()).toBe(2);
    return approve.first();
  });
  expect(approvals).toHaveLength(1);

  // A later click works again, and a key works even while clicks are ignored.
  await page.clock.pauseAt((await page.evaluate(() => Date.now())) + 10_000);
  // The jump in time has ended the earlier guard, so this click counts. The clock then stays
  // paused, so the guard that this click starts cannot run out before Enter is pressed.
  await approve.first().click();
  await expect.poll(() => approve.count()).toBe(1);
  await approve.press('Enter');
  // One approval from the double press, one from the click and one from Enter. This also clears
  // the three cards.
  await expect.poll(() => approvals.length).toBe(3);
  await norvd.atRest();
});

test('a double click in a chat does not approve the card that follows', async () => {
  norvd.answer('Schick beide Mails', mail('Lieferung'), mail('Rechnung'));
  const { chat } = await hireMailer('Dora');
  await norvd.say(chat, 'Schick beide Mails');
  await norvd.openCard(chat);
  const page = await open(`/#/chats/${chat.id}`, 'mouse');
  const approvals = recordRequests(page, /\/approve$/);
  await pressTwice(button(page, 'Erlauben'), 'mouse', 120, async () => {
    // Wait for the first card to be marked as approved. Otherwise its own "Erlauben" could be
    // mistaken for the button of the second card.
    await page.getByText('freigegeben', { exact: true }).waitFor();
    await button(page, 'Erlauben').waitFor();
    return button(page, 'Erlauben');
  });
  expect(approvals).toHaveLength(1);
});

test('a double click that takes a payment out of a list does not put it back', async () => {
  const payments = Array.from({ length: 8 }, (_, nr) => ({ payee: `Huth ${nr}`, amount: '95.00' }));
  norvd.answer('Bezahl alle', toolStep('mcp__claude_ai_Bank__create_payments', { payments }));
  const { chat } = await norvd.hire('Dana', { connectors: ['Bank'] });
  await norvd.say(chat, 'Bezahl alle');
  await norvd.openCard(chat);
  const page = await open(`/#/chats/${chat.id}`, 'touch');
  await button(page, 'Ändern').click();
  const putBack = page.getByRole('button', { name: /^Wieder aufnehmen: 2/ });
  await pressTwice(page.getByRole('button', { name: /^Herausnehmen: 2/ }), 'touch', 120, async () => {
    await putBack.waitFor();
    return putBack;
  });
  // Taking out and putting back share one place. Had the second press counted, this button would
  // have changed back and the count would be 0.
  expect(await putBack.count()).toBe(1);
});

test('on a slow line, a double click on a suggestion sends it once, and another suggestion follows', async () => {
  const page = await open('/', 'mouse');
  const sent = recordRequests(page, /\/messages$/);
  const message = await holdRequest(page, /\/messages$/);
  const suggestions = page.getByRole('group', { name: 'Vorschläge' }).getByRole('button');
  // Read the texts before anything is clicked. `Promise.all` keeps their order, which is also the
  // order of the clicks below.
  const texts = await Promise.all([0, 1].map((nr) => suggestions.nth(nr).getAttribute('title')));
  await suggestions.nth(0).dblclick();
  await message.arrived;
  await suggestions.nth(1).click();
  message.release();
  // Requests without a text add nothing to the list. A suggestion sent twice would appear twice
  // and break the comparison with `texts`.
  const posted = () => sent.flatMap((request) => request.postDataJSON()?.text ?? []);
  await expect.poll(posted).toEqual(texts);
});

test('a double click on "Senden" does not stop the answer', async () => {
  // The answer hangs at this step until `release`, so "Stoppen" stays on the page throughout the
  // double press.
  const writing = norvd.pause();
  norvd.answer('Wie geht es?', writing.step, '#say Gut.');
  const { chat } = await norvd.hire('Elsa');
  const page = await open(`/#/chats/${chat.id}`, 'mouse');
  const stops = recordRequests(page, /\/stop$/);
  await page.locator('textarea').fill('Wie geht es?');
  await pressTwice(button(page, 'Senden'), 'mouse', 120, async () => {
    await button(page, 'Stoppen').waitFor();
    return button(page, 'Stoppen');
  });
  expect(stops).toEqual([]);
  writing.release();
  await page.getByText('Gut.', { exact: true }).waitFor();
});

test('a double click that pauses a round does not continue it', async () => {
  const writing = norvd.pause();
  norvd.answer('Macht den Standplan', writing.step, '#say Fertig.');
  const agents = [await norvd.hire('Edda'), await norvd.hire('Emma')];
  const memberIds = agents.map(({ agent }) => agent.id);
  const round = await norvd.ask<Chat>('POST', '/api/groups', { title: 'Markt', memberIds });
  await norvd.say(round, '@Edda Macht den Standplan');
  const page = await open(`/#/chats/${round.id}`, 'touch');
  // The pattern covers both directions, so a count of one means that the round was paused and not
  // resumed.
  const requests = recordRequests(page, /\/(pause|resume)$/);
  await pressTwice(button(page, 'Runde pausieren'), 'touch', 120, async () => {
    await button(page, 'Runde fortsetzen').waitFor();
    return button(page, 'Runde fortsetzen');
  });
  expect(requests).toHaveLength(1);
  writing.release();
});

test('a double click on the emergency stop does not let the agents go on', async () => {
  // This test needs a daemon of its own, because it plays the helper: it reads the controls that
  // arrive and sets the state that the page shows.
  const { daemon, helper } = await startOnMac({ NORV_ROOT: inject('installation') });
  const { agent, chat } = await hire(daemon, 'Ada');
  await ok(daemon, 'PATCH', `/api/agents/${agent.id}`, { computerUse: 'operate' });
  helper.state({ activity: { agent: 'Ada', app: 'Mail' } });
  const page = await open(`/#/chats/${chat.id}`, 'mouse', daemon.url);
  await pressTwice(button(page, 'Stopp'), 'mouse', 120, async () => {
    // The stop has to reach the helper first. Only then does the test report the pause that brings
    // up "Weiter".
    await expect.poll(() => helper.controls).toEqual(['stop']);
    helper.state({ activity: undefined, paused: true });
    await button(page, 'Weiter').waitFor();
    return button(page, 'Weiter');
  });
  expect(helper.controls).toEqual(['stop']);
});

test('a double click that sends a voice memo does not stop the answer', async () => {
  const writing = norvd.pause();
  norvd.answer('Schreib das Angebot', writing.step, '#say Gut.');
  const { chat } = await norvd.hire('Emmi');
  await norvd.say(chat, 'Schreib das Angebot');
  const page = await open(`/#/chats/${chat.id}`, 'touch');
  const stops = recordRequests(page, /\/stop$/);
  await button(page, 'Stoppen').waitFor();
  await button(page, 'Sprachmemo aufnehmen').click();
  await button(page, 'Ohne Abschrift aufnehmen').click();
  // Lets the recording run until its timer shows between 0:02 and 0:09, so there is something to
  // send.
  await page.getByText(/^0:0[2-9]/).waitFor();
  await pressTwice(button(page, 'Sprachmemo senden'), 'touch', 120, async () => {
    await button(page, 'Stoppen').waitFor();
    return button(page, 'Stoppen');
  });
  expect(stops).toEqual([]);
  writing.release();
});

test('a double click on the cross of a file removes only that file', async () => {
  const { chat } = await norvd.hire('Erna');
  const page = await open(`/#/chats/${chat.id}`, 'mouse');
  const photo = { name: 'image.jpg', mimeType: 'image/jpeg', buffer: Buffer.from('x') };
  // The four files are identical, each a single byte, hence "1 B" four times. Only the number left
  // over can show how many were removed.
  await page.locator('input[type=file]').setInputFiles([photo, photo, photo, photo]);
  await expect.poll(() => page.getByText('1 B', { exact: true }).count()).toBe(4);
  const remove = button(page, 'Entfernen');
  await pressTwice(remove.first(), 'mouse', 120, async () => {
    await expect.poll(() => remove.count()).toBe(3);
    return remove.first();
  });
  expect(await remove.count()).toBe(3);
});
