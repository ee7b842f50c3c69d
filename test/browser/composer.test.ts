/*
 * Drives the message field of the chat page through Playwright against a running daemon and a fake
 * speech service. The usual path sets up people and a chat through `norvd`, opens the chat, types,
 * attaches or records, and then compares what the page shows with what `norvd.sent` returns. Held
 * requests and scripted pauses pin the moment between sending and acceptance, so the races under
 * test happen in a fixed order. The speech service and the daemon are shared by the tests, so a
 * test that records sets `speech.transcripts` before the memo is transcribed. Results that arrive
 * later are polled, while checks of what must not have changed read the value once.
 */
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import { type FakeSpeech, startSpeech } from '../fakes/services/speech.ts';
import { holdAnswer, holdRequest } from './support/held-requests.ts';
import { openPage } from './support/page.ts';
import { shareDaemon } from './support/shared-daemon.ts';

/**
 * Anchored at the end, so it matches the posting of a message but not a longer path below it.
 */
const SEND = /\/messages$/;
const UPLOAD = /\/attachments$/;
/**
 * The text is 20 bytes long, which is the "20 B" that `attach` looks for on the chip.
 */
const PNG = { mimeType: 'image/png', buffer: Buffer.from('not really a picture') };

let speech: FakeSpeech;
beforeAll(async () => {
  speech = await startSpeech();
  // Vitest runs a function returned from `beforeAll` as the teardown, after the tests of this
  // file.
  return () => speech.close();
});
/**
 * The settings come from a callback because `speech` is still unassigned while the module loads;
 * reading `speech.url` directly here would throw.
 */
const norvd = shareDaemon(() => ({ NORV_OPENAI_URL: speech.url, OPENAI_API_KEY: `sk-${'test'.repeat(6)}` }));

async function openChat({ id }: Chat): Promise<Page> {
  const page = await openPage(`${norvd.url}/#/chats/${id}`);
  await page.locator('textarea').waitFor();
  return page;
}

const field = (page: Page) => page.locator('textarea');
const chips = (page: Page) => page.getByRole('list', { name: 'Anhänge' }).getByRole('listitem');

/**
 * Selects the files in one go, then waits until each name has a chip showing its size. All files
 * share the content of `PNG`, so one size fits every name.
 */
async function attach(page: Page, ...names: string[]): Promise<void> {
  await page.locator('input[type=file]').setInputFiles(names.map((name) => ({ name, ...PNG })));
  for (const name of names) await chips(page).filter({ hasText: name }).getByText('20 B').waitFor();
}

/**
 * A message without attachments counts as an empty list, so the result can be spread or passed to
 * `flatMap`.
 */
const names = ({ attachments = [] }: Message) => attachments.map(({ name }) => name);

test('a message is sent only once, and text that is typed meanwhile stays in the field', async () => {
  const { chat } = await norvd.hire('Paula');
  const page = await openChat(chat);
  await attach(page, 'eins.png');
  await field(page).fill('Schau mal');
  // Must be in place before the first Enter, or the answer could slip through before the second
  // Enter and the typing that follows.
  const answer = await holdAnswer(page, SEND);
  await field(page).press('Enter');
  // Pressed while the first message is still unanswered. If it sent anything, the count of two
  // further down would not hold.
  await field(page).press('Enter');
  await answer.arrived;
  await field(page).pressSequentially('Und noch');
  await attach(page, 'zwei.png');
  answer.release();

  // The second message can be sent only after the first one has been accepted.
  await page.getByRole('button', { name: 'Senden', exact: true }).click();
  await expect.poll(async () => (await norvd.sent(chat)).length).toBe(2);
  // Pairs each text with its own attachment: a file added while the first message was under way
  // must go out with the second.
  expect((await norvd.sent(chat)).map((message) => [message.text, ...names(message)])).toEqual([
    ['Schau mal', 'eins.png'],
    ['Und noch', 'zwei.png'],
  ]);
  await expect.poll(() => field(page).inputValue()).toBe('');
  await expect.poll(() => chips(page).count()).toBe(0);
});

test('the text of a refused message returns to the field, in front of what was typed since', async () => {
  const { chat } = await norvd.hire('Berta');
  const page = await openChat(chat);
  await attach(page, 'eins.png');
  await field(page).fill('Erstens');
  // The promise executor runs at once, so `refuse` is the real resolver by the time it is called;
  // the empty function only satisfies the compiler.
  let refuse = () => {};
  const typed = new Promise<void>((resolve) => {
    refuse = resolve;
  });
  const refusal = { status: 409, json: { error: 'Gerade nicht' } };
  // The 409 is given only after `refuse()`, which leaves time to type the second text. With
  // `times: 1` just the first request is intercepted.
  await page.route(SEND, (route) => typed.then(() => route.fulfill(refusal)), { times: 1 });
  await field(page).press('Enter');
  await expect.poll(() => field(page).inputValue()).toBe('');
  await field(page).pressSequentially('Zweitens!');
  await attach(page, 'zwei.png');
  // Puts the caret between "Zweitens" and "!", a place that is neither the start nor the end of
  // the text.
  await field(page).press('ArrowLeft');
  refuse();
  await page.getByText('Gerade nicht').waitFor();
  // Goes through the keyboard and not through `field`, so that nothing focuses the field again.
  // The "x" lands before the "!" only if focus and caret survive the insertion: "Erstens", a line
  // break, then "Zweitensx!".
  await page.keyboard.type('x');
  expect(await field(page).inputValue()).toBe('Erstens\nZweitensx!');
  // The refused message gives back its attachment too, next to the one added since.
  await expect.poll(() => chips(page).count()).toBe(2);
});

/** Resolves when the recording has lasted a second and holds a sound; on a busy machine the first one may come late. */
async function heardBeep(page: Page): Promise<void> {
  // Matches 0:01 and later but not 0:00, so the recording has a measurable length before a test
  // goes on.
  await page.getByText(/^0:(0[1-9]|[1-9]\d)/).waitFor();
  // Looks for a level bar whose inline height is above 10. A height that does not parse gives NaN,
  // which compares as false, so such an element is passed over.
  await page.waitForFunction(() =>
    [...document.querySelectorAll<HTMLElement>('[aria-live] [style*=height]')].some(
      ({ style }) => Number.parseFloat(style.height) > 10,
    ),
  );
}

test('a voice memo is sent with the text that was in the field when the recording ended', async () => {
  const { chat } = await norvd.hire('Carla');
  const page = await openChat(chat);
  await field(page).fill('Dazu:');
  await page.getByRole('button', { name: 'Sprachmemo aufnehmen' }).click();
  await page.getByText('Wird abgeschrieben und an Carla').waitFor();
  await heardBeep(page);
  speech.transcripts = ['Ruf bitte Weber an'];
  // Holding the upload keeps the memo in its transcribing state long enough to change the field
  // underneath it.
  const upload = await holdRequest(page, UPLOAD);
  await page.getByRole('button', { name: 'Sprachmemo senden' }).click();
  await page.getByText('wird abgeschrieben…').waitFor();
  // Replaces "Dazu:" after the recording has ended. The memo must still carry the old text, and
  // the new one must stay in the field.
  await field(page).fill('Das bleibt');
  upload.release();

  await expect.poll(async () => (await norvd.sent(chat)).length).toBe(1);
  const [memo] = await norvd.sent(chat);
  expect(memo?.text).toBe('Dazu:');
  // The type has to be bare: "audio/webm" passes, while "audio/webm;codecs=opus" does not.
  expect(memo?.attachments?.[0]?.mime).toMatch(/^audio\/[a-z0-9]+$/);
  expect(memo?.attachments?.[0]?.durationMs).toBeGreaterThan(700);
  await page.getByText('Ruf bitte Weber an').first().waitFor();
  expect(await field(page).inputValue()).toBe('Das bleibt');
  await expect.poll(() => chips(page).count()).toBe(0);
});

test('a recording that reaches its limit waits as an attachment', async () => {
  const { chat } = await norvd.hire('Dora');
  speech.transcripts = ['Lang'];
  const page = await openPage('about:blank');
  // The clock is installed on a blank page, before the chat loads, so that the page's own timers
  // and dates run on it from the start.
  await page.clock.install();
  await page.goto(`${norvd.url}/#/chats/${chat.id}`);
  await page.getByRole('button', { name: 'Sprachmemo aufnehmen' }).click();
  await heardBeep(page);
  // The wall clock as after an hour of sleep.
  await page.evaluate(() => {
    // Keeps the earlier function, since the replacement would otherwise call itself without end.
    // The added 3,600,000 ms are one hour.
    const now = Date.now;
    Date.now = () => now() + 3_600_000;
  });
  await page.clock.fastForward('09:00');
  const limit = page.getByText('10 Minuten erreicht — was du danach gesagt hast, fehlt im Memo');
  // A second or so of recording plus nine minutes reads 9:0x. If the length were taken from the
  // wall clock, the extra hour would show here and the limit would already have been reached.
  await page.getByText(/^9:0/).waitFor();
  expect(await limit.count()).toBe(0);
  await page.clock.fastForward('01:00');
  await limit.waitFor();
  await chips(page).getByText('„Lang“').waitFor();
  // People who have spoken on with the phone in a pocket look at it later.
  await page.clock.runFor(60_000);
  expect(await limit.count()).toBe(1);
  expect(await norvd.sent(chat)).toEqual([]);
});

test('whoever speaks on after the microphone was disconnected reads that the rest is missing', async () => {
  const { chat } = await norvd.hire('Doro');
  speech.transcripts = ['Anfang'];
  const page = await openPage('about:blank');
  await page.clock.install();
  await page.goto(`${norvd.url}/#/chats/${chat.id}`);
  // The handle refers to the live array in the page, so a stream opened later by the record button
  // can be reached through it. The wrapper has to be installed before that button is clicked.
  const microphone = await page.evaluateHandle(() => {
    const streams: MediaStream[] = [];
    const { mediaDevices } = navigator;
    // Without `bind` the browser rejects the call, because `getUserMedia` needs `mediaDevices` as
    // its `this`.
    const open = mediaDevices.getUserMedia.bind(mediaDevices);
    mediaDevices.getUserMedia = async (wanted) => {
      const stream = await open(wanted);
      streams.push(stream);
      return stream;
    };
    return streams;
  });
  await page.getByRole('button', { name: 'Sprachmemo aufnehmen' }).click();
  await heardBeep(page);
  // A track stopped by script fires no `ended` event of its own, so the page has to notice the
  // loss in another way.
  await microphone.evaluate(([stream]) => stream?.getTracks().forEach((track) => void track.stop()));
  const notice = page.getByText('Das Mikrofon war weg — was du danach gesagt hast, fehlt im Memo');
  await notice.waitFor();
  await page.clock.runFor(60_000);
  expect(await notice.count()).toBe(1);
  await chips(page).getByText('„Anfang“').waitFor();
});

test('when the person leaves the chat, the recording ends and waits there as an attachment', async () => {
  const { chat } = await norvd.hire('Elsa');
  await norvd.hire('Frieda');
  speech.transcripts = ['Später'];
  const page = await openChat(chat);
  await page.getByRole('button', { name: 'Sprachmemo aufnehmen' }).click();
  await heardBeep(page);
  await page.getByRole('navigation', { name: 'Norvd' }).getByRole('link', { name: 'Frieda' }).click();
  await page.getByText('Aufnahme beendet — das Memo liegt als Anhang bereit').waitFor();
  // The notice appears in Frieda's chat, but the memo must not: it belongs to Elsa's chat and
  // shows up after going back.
  expect(await chips(page).count()).toBe(0);
  await page.goBack();
  await chips(page).getByText('„Später“').waitFor();
});

test('pasted pictures go out under names of their own; a refused file stays with its reason', async () => {
  const { chat } = await norvd.hire('Gerda');
  const page = await openChat(chat);
  await page.evaluate(() => {
    const paste = new DataTransfer();
    // Both files have the same name and one byte each, which gives two chips reading "1 B" and
    // forces the page to tell the names apart.
    for (const text of ['a', 'b']) paste.items.add(new File([text], 'image.png', { type: 'image/png' }));
    const event = new ClipboardEvent('paste', { clipboardData: paste, bubbles: true, cancelable: true });
    document.querySelector('textarea')?.dispatchEvent(event);
    const drop = new DataTransfer();
    // 26 MiB of zeros, enough to be refused for its size.
    drop.items.add(new File([new Uint8Array(26 * 1024 * 1024)], 'Film.mov', { type: 'video/quicktime' }));
    document
      .querySelector('[aria-label=Chat]')
      ?.dispatchEvent(new DragEvent('drop', { dataTransfer: drop, bubbles: true, cancelable: true }));
  });
  const refused = chips(page).filter({ hasText: 'Film.mov' });
  await refused.getByText('Zu groß').waitFor();
  await expect.poll(() => chips(page).getByText('1 B').count()).toBe(2);
  await field(page).press('Enter');
  await expect.poll(async () => (await norvd.sent(chat)).length).toBe(1);
  const [first, second] = (await norvd.sent(chat)).flatMap(names);
  expect(first).toMatch(/^eingefuegt-\d{6}\.png$/);
  // The second name is the first with a counter: eingefuegt-101530.png is followed by
  // eingefuegt-101530-2.png.
  expect(second).toBe(first?.replace('.png', '-2.png'));
  // Sending takes along only the two accepted files; the refused one neither blocks the message
  // nor disappears with it.
  await expect.poll(() => chips(page).count()).toBe(1);
  await refused.getByText('Zu groß').waitFor();
});

test('text from an office program is pasted as text, and not as the picture that comes with it', async () => {
  const { chat } = await norvd.hire('Hanna');
  const page = await openChat(chat);
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await page.evaluate(async () => {
    const canvas = document.createElement('canvas');
    const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve));
    // One clipboard item offers the same cell as text, as HTML and as a picture, so the page has
    // to choose between them.
    const types = { 'text/plain': '1.250,50', 'text/html': '<td>1.250,50</td>', 'image/png': picture ?? '' };
    await navigator.clipboard.write([new ClipboardItem(types)]);
  });
  await field(page).press('Control+v');
  await expect.poll(() => field(page).inputValue()).toBe('1.250,50');
  expect(await chips(page).count()).toBe(0);
});

test('"@" tells two colleagues of one name apart', async () => {
  const emma = await norvd.hire('Emma', { role: 'Website und Technik' });
  const hanna = await norvd.hire('Hanna');
  const [first, second] = [(await norvd.invite('Emil')).user, (await norvd.invite('Emil')).user];
  const round = await norvd.ask<Chat>('POST', '/api/groups', {
    title: 'Wochenplanung',
    memberIds: [hanna.agent.id, emma.agent.id],
    peopleIds: [first.id, second.id],
  });
  const page = await openChat(round);
  const options = page.getByRole('listbox').getByRole('option');

  await field(page).pressSequentially('Frag @e');
  await expect
    .poll(() => options.allTextContents())
    .toEqual(['EmmaWebsite und Technik', 'EEmilMensch', 'EEmilMensch']);
  await field(page).press('Escape');
  await expect.poll(() => options.count()).toBe(0);
  await field(page).pressSequentially('mi');
  await field(page).press('ArrowDown');
  await field(page).press('Enter');
  // No space is typed before "und": choosing a name adds one, as the stored text below shows.
  await field(page).pressSequentially('und @han');
  await field(page).press('Tab');
  await field(page).pressSequentially('`@alle`');
  await expect.poll(() => page.locator('mark').allTextContents()).toContain(`@[Emil](${second.id})`);
  await field(page).press('Enter');
  await expect.poll(async () => (await norvd.sent(round)).length).toBe(1);
  const [question] = await norvd.sent(round);
  expect(question?.text).toBe(`Frag @[Emil](${second.id}) und @[Hanna](${hanna.agent.id}) \`@alle\``);
  const message = page.locator(`#m-${question?.id}`);
  await expect
    .poll(() => message.getByRole('button', { name: /^@/ }).allTextContents())
    .toEqual(['@Emil', '@Hanna']);
});

test('an answer grows, can be stopped, and can then be copied', async () => {
  const { chat } = await norvd.hire('Ina');
  // `thinking` holds the answer before its first word, `writing` after its last. The second is
  // never released, so the answer is still running when it is stopped.
  const [thinking, writing] = [norvd.pause(), norvd.pause()];
  const lines = ['#say Guten **Tag**', '#say 1. [Plan](https://example.org/)', '#say 2. Ende'];
  norvd.answer('Wie grüßt man?', thinking.step, ...lines, writing.step);
  const page = await openChat(chat);
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await field(page).fill('Wie grüßt man?');
  await field(page).press('Enter');
  await page.getByText('Ina denkt nach…').waitFor();
  thinking.release();
  await page.locator('li', { hasText: 'Ende' }).waitFor();
  await page.getByRole('button', { name: 'Stoppen' }).click();
  await page.getByText('abgebrochen').waitFor();
  await page.getByText('Tag', { exact: true }).hover();
  await page.getByRole('button', { name: 'Antwort kopieren' }).click();
  await page.getByRole('status').getByText('Antwort kopiert').waitFor({ state: 'attached' });
  const copied = await page.evaluate(async () => {
    const [item] = await navigator.clipboard.read();
    // Reads both forms of the same copy: the plain text drops the bold marks and writes the link
    // address in parentheses, while the HTML keeps the formatting.
    return Promise.all(['text/plain', 'text/html'].map(async (type) => (await item?.getType(type))?.text()));
  });
  expect(copied).toEqual([
    'Guten Tag\n\n1. Plan (https://example.org/)\n2. Ende',
    expect.stringMatching(/<p\b.*>Guten <strong\b.*>Tag<\/strong>/),
  ]);
  await page.getByRole('button', { name: 'Senden', exact: true }).waitFor();
});

test('a message can be sent while its picture is uploading, and waits for it', async () => {
  const { chat } = await norvd.hire('Iris');
  const page = await openChat(chat);
  const upload = await holdRequest(page, UPLOAD);
  await page.locator('input[type=file]').setInputFiles({ name: 'foto.png', ...PNG });
  await upload.arrived;
  await field(page).fill('Das ist der Zählerstand');
  await field(page).press('Enter');
  // The field empties although the message has not gone out yet, as the notice about the open page
  // confirms.
  await expect.poll(() => field(page).inputValue()).toBe('');
  await page.getByText('sobald alles hochgeladen ist. Lass die Seite so lange offen.').waitFor();
  upload.release();
  await expect.poll(async () => (await norvd.sent(chat)).flatMap(names)).toEqual(['foto.png']);
  expect(await norvd.sent(chat)).toMatchObject([{ text: 'Das ist der Zählerstand' }]);
});

test('an answer can be stopped while a picture is being sent', async () => {
  const { chat } = await norvd.hire('Ilse');
  // The pause is never released, so only the stop button can end this answer.
  norvd.answer('Denk nach', norvd.pause().step);
  const page = await openChat(chat);
  await field(page).fill('Denk nach');
  await field(page).press('Enter');
  await page.getByText('Ilse denkt nach…').waitFor();
  await attach(page, 'eins.png');
  // The page repeats the request, and none arrives.
  await page.route(SEND, () => {});
  await field(page).press('Enter');
  await page.getByRole('button', { name: 'Stoppen' }).click();
  await page.getByText('abgebrochen').waitFor();
});

test('a message stands in the list before the daemon has it, and only once when it does', async () => {
  const jonas = await norvd.invite('Jonas');
  const chat = await norvd.ask<Chat>('POST', '/api/dms', { userId: jonas.user.id });
  // Posts as Jonas through the API, past the browser page, so his messages can arrive while the
  // page's own request is held.
  const say = (text: string) => jonas.phone.api('POST', `/api/chats/${chat.id}/messages`, { text });
  await say('Ja?');
  const page = await openChat(chat);
  const rows = page.locator('[data-scroller-item]').filter({ hasText: 'Hallo Jonas' });
  const request = await holdRequest(page, SEND);
  await field(page).fill('Hallo Jonas');
  await field(page).press('Enter');
  await rows.waitFor();
  await request.arrived;
  // The row is already visible although the daemon knows only the first message, so the page must
  // have drawn it by itself.
  expect((await norvd.sent(chat)).map(({ text }) => text)).toEqual(['Ja?']);
  // Another person's message arrives first.
  await say('Moin');
  // `last()` picks one element, since Playwright refuses to wait on a locator that matches
  // several, and the text may stand in more than one place.
  await page.getByText('Moin', { exact: true }).last().waitFor();
  expect(await rows.count()).toBe(1);
  request.release();
  await expect.poll(async () => (await norvd.sent(chat)).length).toBe(3);
  const stored = (await norvd.sent(chat)).find(({ text }) => text === 'Hallo Jonas');
  // Exactly one row may remain, and it must carry the id of the stored message: the provisional
  // row is taken over, not joined by a second one.
  await expect.poll(() => rows.evaluateAll((all) => all.map(({ id }) => id))).toEqual([`m-${stored?.id}`]);
});

test('a chosen name is followed by what is typed at once, can be undone, and is offered again', async () => {
  const members = [await norvd.hire('Wanda'), await norvd.hire('Xaver')];
  const memberIds = members.map(({ agent }) => agent.id);
  const page = await openChat(await norvd.ask<Chat>('POST', '/api/groups', { memberIds }));
  const choose = async () => {
    await page.keyboard.type('@Wan');
    await page.getByRole('option', { name: 'Wanda' }).click();
  };
  // The second round shows that the same name is still offered after it has been chosen once.
  for (const _message of ['first', 'second']) {
    await field(page).fill('');
    await choose();
    // Typed straight after the click, without waiting or focusing the field, so the name, its
    // space and the focus must be in place at once.
    await page.keyboard.type('hat');
    expect(await field(page).inputValue()).toBe('@Wanda hat');
  }
  // The two spaces leave a gap for the name. Six steps left, one for each character of " Zeit?",
  // put the caret between them.
  await field(page).fill('Hat  Zeit?');
  for (const _ of ' Zeit?') await field(page).press('ArrowLeft');
  await choose();
  await page.keyboard.press('ControlOrMeta+z');
  expect(await field(page).inputValue()).toBe('Hat @Wan Zeit?');
});
