import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { Attachment, Message } from '../../shared/src/records/message.ts';
import { emil, paula, paulaChat, roundChat, workforce } from '../../web/gallery/samples/workforce.ts';
import { type FakeDaemon, type FakeOptions, Refusal } from '../fakes/daemon.ts';
import { aMessage, anAttachment } from '../fakes/records.ts';
import { openPage, startFakeWithPage } from './page.ts';

const SEND = 'POST /api/chats/:id/messages';
const UPLOAD = 'POST /api/chats/:id/attachments';
const PNG = { mimeType: 'image/png', buffer: Buffer.from('not really a picture') };

const withChats = (app: FakeOptions['app'] = {}) =>
  startFakeWithPage({ app: { ...structuredClone(workforce), ...app } });

async function openChat(daemon: FakeDaemon, chatId = paulaChat.id): Promise<Page> {
  const page = await openPage(`${daemon.url}/#/chats/${chatId}`);
  await page.locator('textarea').waitFor();
  return page;
}

const field = (page: Page) => page.locator('textarea');
const chips = (page: Page) => page.getByRole('list', { name: 'Anhänge' }).getByRole('listitem');

async function attach(page: Page, name: string): Promise<void> {
  await page.locator('input[type=file]').setInputFiles({ name, ...PNG });
  await chips(page).filter({ hasText: name }).getByText('20 B').waitFor();
}

const sent = (daemon: FakeDaemon, chatId = paulaChat.id): Message[] =>
  (daemon.state.messages[chatId] ?? []).filter(({ author }) => author === 'human');
const names = ({ attachments = [] }: Message) => attachments.map(({ name }) => name);

test('a message is sent only once, and text that is typed meanwhile stays in the field', async () => {
  const daemon = await withChats();
  const page = await openChat(daemon);
  await attach(page, 'eins.png');
  await field(page).fill('Schau mal');
  const answer = daemon.hold(SEND);
  await field(page).press('Enter');
  await field(page).press('Enter');
  await answer.arrived;
  await field(page).pressSequentially('Und noch');
  await attach(page, 'zwei.png');
  answer.release();

  // The second message can be sent only after the first one has been accepted.
  await page.getByRole('button', { name: 'Senden', exact: true }).click();
  await expect.poll(() => sent(daemon).length).toBe(2);
  expect(sent(daemon).map((message) => [message.text, ...names(message)])).toEqual([
    ['Schau mal', 'eins.png'],
    ['Und noch', 'zwei.png'],
  ]);
  await expect.poll(() => field(page).inputValue()).toBe('');
  expect(await chips(page).count()).toBe(0);
});

test('the text of a refused message returns to the field, in front of what was typed since', async () => {
  const daemon = await withChats();
  const page = await openChat(daemon);
  await attach(page, 'eins.png');
  await field(page).fill('Erstens');
  let refuse = () => {};
  const decided = new Promise<void>((resolve) => {
    refuse = resolve;
  });
  daemon.on(SEND, async () => {
    await decided;
    throw new Refusal(400, 'Höchstens 10 Anhänge pro Nachricht.');
  });
  await field(page).press('Enter');
  await expect.poll(() => field(page).inputValue()).toBe('');
  await field(page).pressSequentially('Zweitens!');
  await attach(page, 'zwei.png');
  await field(page).press('ArrowLeft');
  refuse();
  await page.getByText('Höchstens 10 Anhänge pro Nachricht.').waitFor();
  await page.keyboard.type('x');
  expect(await field(page).inputValue()).toBe('Erstens\nZweitensx!');
  await expect.poll(() => chips(page).count()).toBe(2);
});

/** Makes the fake daemon transcribe a voice memo when the returned function is called. */
function transcribing(daemon: FakeDaemon): (transcript: string) => void {
  let done: (transcript: string) => void = () => {};
  const transcribed = new Promise<string>((resolve) => {
    done = resolve;
  });
  daemon.on(UPLOAD, async ({ headers, body }): Promise<Attachment> => {
    const attachment = anAttachment({
      name: 'sprachmemo.webm',
      kind: 'voice',
      mime: headers['content-type'] ?? '',
      durationMs: Number(headers['x-duration-ms']),
      transcript: await transcribed,
      transcriptStatus: 'ok',
    });
    daemon.state.files[attachment.id] = { attachment, bytes: body as Uint8Array };
    return attachment;
  });
  return done;
}

/** Resolves when the recording has lasted a second and holds a sound; on a busy machine the first one may come late. */
async function heardBeep(page: Page): Promise<void> {
  await page.getByText(/^0:(0[1-9]|[1-9]\d)/).waitFor();
  await page.waitForFunction(() =>
    [...document.querySelectorAll<HTMLElement>('[aria-live] [style*=height]')].some(
      ({ style }) => Number.parseFloat(style.height) > 10,
    ),
  );
}

const SPEECH = { ready: true, source: 'env', model: 'gpt-4o-transcribe' } as const;

test('a voice memo is sent with the text that was in the field when the recording ended', async () => {
  const daemon = await withChats({ speech: SPEECH });
  const transcribe = transcribing(daemon);
  const page = await openChat(daemon);
  await field(page).fill('Dazu:');
  await page.getByRole('button', { name: 'Sprachnachricht aufnehmen' }).click();
  await page.getByText('Wird abgeschrieben und an Paula').waitFor();
  await heardBeep(page);
  await page.getByRole('button', { name: 'Sprachmemo senden' }).click();
  await page.getByText('wird abgeschrieben…').waitFor();
  await field(page).fill('Das bleibt');
  transcribe('Ruf bitte Weber an');

  await expect.poll(() => sent(daemon).length).toBe(1);
  const [memo] = sent(daemon);
  expect(memo?.text).toBe('Dazu:');
  expect(memo?.attachments?.[0]?.mime).toMatch(/^audio\/[a-z0-9]+$/);
  expect(memo?.attachments?.[0]?.durationMs).toBeGreaterThan(700);
  await page.getByText('Ruf bitte Weber an').waitFor();
  expect(await field(page).inputValue()).toBe('Das bleibt');
  expect(await chips(page).count()).toBe(0);
});

test('a recording that reaches its limit waits as an attachment', async () => {
  const daemon = await withChats({ speech: SPEECH });
  transcribing(daemon)('Lang');
  const page = await openPage('about:blank');
  await page.clock.install();
  await page.goto(`${daemon.url}/#/chats/${paulaChat.id}`);
  await page.getByRole('button', { name: 'Sprachnachricht aufnehmen' }).click();
  await heardBeep(page);
  await page.clock.fastForward('10:00');
  await page.getByText('10 Minuten erreicht — das Memo liegt als Anhang bereit').waitFor();
  await chips(page).getByText('„Lang“').waitFor();
  expect(sent(daemon)).toEqual([]);
});

test('when the person leaves the chat, the recording ends and waits there as an attachment', async () => {
  const daemon = await withChats({ speech: SPEECH });
  transcribing(daemon)('Später');
  const page = await openChat(daemon);
  await page.getByRole('button', { name: 'Sprachnachricht aufnehmen' }).click();
  await heardBeep(page);
  await page.getByRole('link', { name: roundChat.title }).click();
  await page.getByText('Aufnahme beendet — das Memo liegt als Anhang bereit').waitFor();
  expect(await chips(page).count()).toBe(0);
  await page.goBack();
  await chips(page).getByText('„Später“').waitFor();
});

test('pasted pictures go out under names of their own; a refused file stays with its reason', async () => {
  const daemon = await withChats();
  const page = await openChat(daemon);
  await page.evaluate(() => {
    const paste = new DataTransfer();
    for (const text of ['a', 'b']) paste.items.add(new File([text], 'image.png', { type: 'image/png' }));
    const event = new ClipboardEvent('paste', { clipboardData: paste, bubbles: true, cancelable: true });
    document.querySelector('textarea')?.dispatchEvent(event);
    const drop = new DataTransfer();
    drop.items.add(new File([new Uint8Array(26 * 1024 * 1024)], 'Film.mov', { type: 'video/quicktime' }));
    document
      .querySelector('[aria-label=Chat]')
      ?.dispatchEvent(new DragEvent('drop', { dataTransfer: drop, bubbles: true, cancelable: true }));
  });
  const refused = chips(page).filter({ hasText: 'Film.mov' });
  await refused.getByText('Zu groß').waitFor();
  await expect.poll(() => chips(page).getByText('1 B').count()).toBe(2);
  await field(page).press('Enter');
  await expect.poll(() => sent(daemon).length).toBe(1);
  const [first, second] = sent(daemon).flatMap(names);
  expect(first).toMatch(/^eingefuegt-\d{6}\.png$/);
  expect(second).toBe(first?.replace('.png', '-2.png'));
  await expect.poll(() => chips(page).count()).toBe(1);
  await refused.getByText('Zu groß').waitFor();
});

test('"@" tells two colleagues of one name apart', async () => {
  const twin = { userId: 'usr_emil', name: 'Emil', role: 'member' as const };
  const group = roundChat.group && { ...roundChat.group, people: [...roundChat.group.people, twin] };
  const daemon = await withChats({ chats: [{ ...roundChat, group }] });
  const page = await openChat(daemon, roundChat.id);
  const options = page.getByRole('listbox').getByRole('option');

  await field(page).pressSequentially('Frag @e');
  await expect.poll(() => options.allTextContents()).toEqual([`Emil${emil.role}`, 'EEmilMensch']);
  await field(page).press('Escape');
  await expect.poll(() => options.count()).toBe(0);
  await field(page).pressSequentially('m');
  await field(page).press('ArrowDown');
  await field(page).press('Enter');
  await field(page).pressSequentially('und @pau');
  await field(page).press('Tab');
  await field(page).pressSequentially('`@alle`');
  await expect.poll(() => page.locator('mark').allTextContents()).toContain('@[Emil](usr_emil)');
  await field(page).press('Enter');
  await expect.poll(() => sent(daemon, roundChat.id).length).toBe(1);
  expect(sent(daemon, roundChat.id)[0]?.text).toBe('Frag @[Emil](usr_emil) und @Paula `@alle`');
  const message = page.getByRole('article').last();
  await expect
    .poll(() => message.getByRole('button', { name: /^@/ }).allTextContents())
    .toEqual(['@Emil', '@Paula']);
});

test('an answer grows, can be stopped, and can then be copied', async () => {
  const daemon = await withChats();
  const page = await openChat(daemon);
  await field(page).fill('Hallo');
  await field(page).press('Enter');
  await expect.poll(() => sent(daemon).length).toBe(1);
  const answer = aMessage({
    chatId: paulaChat.id,
    author: 'agent',
    agentId: paula.id,
    text: '',
    status: 'streaming',
  });
  daemon.emit({ type: 'message.new', message: answer });
  await page.getByText('Paula denkt nach…').waitFor();
  daemon.emit({ type: 'message.delta', chatId: paulaChat.id, messageId: answer.id, delta: 'Guten **Tag**' });
  await page.locator('strong', { hasText: 'Tag' }).waitFor();
  daemon.on('POST /api/chats/:id/stop', () => {
    daemon.emit({
      type: 'message.updated',
      message: { ...answer, text: 'Guten **Tag**', status: 'cancelled' },
    });
    return { stopped: true };
  });
  await page.getByRole('button', { name: 'Stoppen' }).click();
  await page.getByText('abgebrochen').waitFor();
  await page.getByText('Tag', { exact: true }).hover();
  await page.getByRole('button', { name: 'Antwort kopieren' }).click();
  await page.getByRole('status').getByText('Antwort kopiert').waitFor({ state: 'attached' });
  await page.getByRole('button', { name: 'Senden', exact: true }).waitFor();
});

test('a message stands in the list before the daemon has it, and only once when it does', async () => {
  const daemon = await withChats();
  daemon.emit({
    type: 'message.new',
    message: aMessage({ chatId: roundChat.id, agentId: paula.id, text: 'Ja?' }),
  });
  const page = await openChat(daemon, roundChat.id);
  const rows = page.locator('[data-scroller-item]').filter({ hasText: 'Hallo Paula' });
  let answer = () => {};
  const thinking = new Promise<void>((resolve) => {
    answer = resolve;
  });
  daemon.on(SEND, async ({ body }) => {
    await thinking;
    const { text } = body as { text: string };
    const message = aMessage({ id: 'msg_stored', chatId: roundChat.id, author: 'human', text });
    daemon.emit({ type: 'message.new', message });
    return message;
  });
  await field(page).fill('Hallo Paula');
  await field(page).press('Enter');
  await rows.waitFor();
  expect(sent(daemon, roundChat.id)).toEqual([]);
  // Another person's message arrives first.
  const other = { chatId: roundChat.id, author: 'human', userId: 'usr_jonas', text: 'Moin' } as const;
  daemon.emit({ type: 'message.new', message: aMessage(other) });
  await page.getByText('Moin', { exact: true }).last().waitFor();
  expect(await rows.count()).toBe(1);
  answer();
  await expect.poll(() => rows.evaluateAll((all) => all.map(({ id }) => id))).toEqual(['m-msg_stored']);
});
