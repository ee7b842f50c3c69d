import type { BrowserContext, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { CardOf } from '../../shared/src/records/cards.ts';
import type { Chat } from '../../shared/src/records/chat.ts';
import type { Message } from '../../shared/src/records/message.ts';
import type { AppState } from '../../shared/src/records/state.ts';
import { approvals } from '../../web/gallery/samples/approvals.ts';
import { emil, ida, paulaChat, roundChat, workforce } from '../../web/gallery/samples/workforce.ts';
import { WITH_COMMAND_LINE } from '../daemon/start.ts';
import { type FakeDaemon, FakeFile } from '../fakes/daemon.ts';
import { aChat, aMessage, aProject, aTask } from '../fakes/records.ts';
import { openPage, SIZES, startFakeWithPage, startWithPage } from './page.ts';
import { heldAnswer } from './road/held-answer.ts';

const emilChat = aChat({ id: 'cht_emil', title: 'Emil', agentId: emil.id });
const idaChat = aChat({ id: 'cht_ida', title: 'Ida', agentId: ida.id });

function startWith(messages: Record<string, Message[]> = {}): Promise<FakeDaemon> {
  const app = structuredClone(workforce);
  app.chats.push({ ...emilChat }, { ...idaChat });
  return startFakeWithPage({ app, messages });
}

const openChat = (daemon: FakeDaemon, { id }: Chat, options = {}) =>
  openPage(`${daemon.url}/#/chats/${id}`, options);

/** Adds a new message of the chat's agent. */
function say(daemon: FakeDaemon, chat: Chat, text: string): Message {
  const created = new Date().toISOString();
  const message = aMessage({ chatId: chat.id, agentId: chat.agentId, text, created });
  daemon.emit({ type: 'message.new', message });
  const known = daemon.state.app.chats.find(({ id }) => id === chat.id);
  if (known) daemon.emit({ type: 'chat.updated', chat: known });
  return message;
}

/** Finds the entry of a chat in the sidebar that is marked as having unread messages. */
const news = (page: Page, name: string) =>
  page
    .getByRole('navigation', { name: 'Norvd' })
    .getByRole('link', { name: new RegExp(`^${name}\\s?, neue Nachricht`) });

const title = (page: Page, name: string) => page.getByRole('heading', { name, level: 1 });

/** Sets whether the person looks at a page. Chromium treats every page of a test as the one in front. */
async function look(page: Page, looking: boolean): Promise<void> {
  await page.evaluate((on) => {
    document.hasFocus = () => on;
    Object.defineProperty(document, 'visibilityState', {
      get: () => (on ? 'visible' : 'hidden'),
      configurable: true,
    });
    document.dispatchEvent(new Event('visibilitychange'));
    if (on) window.dispatchEvent(new Event('focus'));
  }, looking);
}

test('nothing jumps on the way through a long chat, also while an answer grows at its end', async () => {
  const words = 'Bis Freitag liegen alle Belege vor und die drei offenen Posten sind geklärt'.split(' ');
  const long = Array.from({ length: 620 }, (_, index) =>
    aMessage({
      id: `msg_${index}`,
      chatId: paulaChat.id,
      author: index % 3 ? 'agent' : 'human',
      text: words
        .concat(words, words, words, words)
        .slice(0, 1 + ((index * 37) % 60))
        .join(' '),
    }),
  );
  const answer = aMessage({ id: 'msg_new', chatId: paulaChat.id, text: 'Ich', status: 'streaming' });
  const daemon = await startWith({ [paulaChat.id]: [...long, answer] });
  const page = await openChat(daemon, paulaChat);
  await page.locator('#m-msg_new').getByText('Ich').waitFor();
  const list = page.getByRole('region', { name: 'Nachrichten' });
  await list.hover();

  /** Scrolls by `way`, and returns how far the text in the middle has moved beyond that. */
  const jumpAfter = async (way: number) => {
    const before = await list.evaluateHandle((view) => {
      const rows = [...view.querySelectorAll('[data-scroller-item] > *')];
      const row = rows.find((one) => {
        const { top } = one.getBoundingClientRect();
        return top > 200 && top < 700;
      });
      if (!row) throw new Error('Nothing is drawn in the middle of the view');
      return { row, top: row.getBoundingClientRect().top };
    });
    await page.mouse.wheel(0, -way);
    return before.evaluate(async ({ row, top }, moved) => {
      const place = () => row.getBoundingClientRect().top;
      for (let still = 0, last = place(); still < 4; ) {
        await new Promise(requestAnimationFrame);
        const now = place();
        still = now === last && now !== top ? still + 1 : 0;
        last = now;
      }
      return Math.round(place() - top - moved);
    }, way);
  };
  const jumps: number[] = [];
  for (let step = 0; step < 16; step++) {
    daemon.emit({
      type: 'message.delta',
      chatId: paulaChat.id,
      messageId: answer.id,
      delta: ' schreibe und schreibe',
    });
    jumps.push(await jumpAfter(450));
  }
  expect(jumps.filter((jump) => Math.abs(jump) > 1)).toEqual([]);

  while ((await page.locator('#m-msg_0').count()) === 0) await list.evaluate((view) => view.scrollTo(0, 0));

  await page.getByRole('button', { name: 'Zum Ende springen' }).click();
  const left = () => list.evaluate((view) => view.scrollHeight - view.scrollTop - view.clientHeight);
  await expect.poll(left).toBeLessThan(2);
});

test('a chat opened without a daemon says so, and shows its messages as soon as there is one', async () => {
  const daemon = await startWith({
    [paulaChat.id]: [aMessage({ chatId: paulaChat.id, text: 'Da bin ich.' })],
  });
  const page = await openChat(daemon, emilChat);
  await title(page, 'Emil').waitFor();
  await page.waitForLoadState('networkidle');
  await daemon.stop();
  await page.getByRole('navigation', { name: 'Norvd' }).getByRole('link', { name: 'Paula' }).click();
  const note = page.getByRole('alert').filter({ hasText: 'Die Nachrichten ließen sich nicht laden' });
  await note.getByRole('button', { name: 'Erneut versuchen' }).click();
  await note.waitFor();
  await daemon.start();
  await page.getByText('Da bin ich.').waitFor();
  expect(await note.count()).toBe(0);
});

test('a message that arrives while nobody looks stays unread until somebody looks, and is then read in every tab', async () => {
  const daemon = await startWith();
  const reading = await openChat(daemon, paulaChat);
  const other = await secondTab(reading.context(), `${daemon.url}/#/chats/${idaChat.id}`);
  await daemon.connected(2);
  // Wait for the heading of an empty chat. It appears once the chat is known to be empty.
  await reading.getByRole('heading', { name: 'Paula', level: 2 }).waitFor();
  await look(reading, false);

  say(daemon, paulaChat, 'Die Belege sind da.');
  await reading.getByText('Die Belege sind da.').waitFor();
  await news(other, 'Paula').waitFor();
  // An answer that is still being written isn't read either, however long somebody looks at it.
  const chat = daemon.state.app.chats.find(({ id }) => id === paulaChat.id) as Chat;
  daemon.emit({ type: 'chat.updated', chat: { ...chat, running: true } });
  say(daemon, emilChat, 'Fertig.');
  // Events come in order: by now the tab knows that the answer isn't finished.
  await news(reading, 'Emil').waitFor();
  await look(reading, true);
  await news(other, 'Emil').waitFor();
  expect(await news(other, 'Paula').count()).toBe(1);
  daemon.emit({ type: 'chat.updated', chat: { ...chat, running: false } });
  await news(other, 'Paula').waitFor({ state: 'detached' });
  expect(await reading.getByText('Neu', { exact: true }).count()).toBe(0);

  await other.goto(`${daemon.url}/#/chats/${emilChat.id}`);
  await other.getByLabel('Ab hier neu').waitFor();
});

test('two chats read in two tabs at the same moment both stay read', async () => {
  const daemon = await startWith();
  const first = await openChat(daemon, idaChat);
  const second = await secondTab(first.context(), `${daemon.url}/#/chats/${idaChat.id}`);
  await daemon.connected(2);
  say(daemon, paulaChat, 'Die Belege sind da.');
  say(daemon, emilChat, 'Die Seite ist schneller.');
  for (const page of [first, second]) {
    for (const name of ['Paula', 'Emil']) await news(page, name).waitFor();
  }
  await Promise.all([
    first.evaluate((id) => location.assign(`#/chats/${id}`), paulaChat.id),
    second.evaluate((id) => location.assign(`#/chats/${id}`), emilChat.id),
  ]);
  for (const page of [first, second]) {
    for (const name of ['Paula', 'Emil']) await news(page, name).waitFor({ state: 'detached' });
    await page.goto(`${daemon.url}/#/chats/${idaChat.id}`);
  }
  for (const page of [first, second]) {
    await page.reload();
    await title(page, 'Ida').waitFor();
    for (const name of ['Paula', 'Emil']) expect(await news(page, name).count()).toBe(0);
  }
});

test.each(['phone', 'tablet'] as const)('on a %s a round is managed from its title', async (size) => {
  const daemon = await startWith();
  const page = await openChat(daemon, roundChat, { viewport: SIZES[size], hasTouch: true });
  const way = title(page, 'Wochenplanung').getByRole('button');
  await way.click();
  const panel = page.getByRole('complementary', { name: 'Mitglieder & Grenzen' });
  await panel.getByRole('button', { name: 'Emil: Optionen' }).click();
  await page.getByRole('menuitem', { name: 'Stumm — nur bei @' }).click();
  await panel.getByRole('img', { name: 'Stumm' }).waitFor();
  const muted = daemon.state.app.chats.find(({ id }) => id === roundChat.id)?.group?.members;
  expect(muted?.map((member) => member.muted)).toEqual([false, true, false]);

  await page.keyboard.press('Escape');
  await panel.waitFor({ state: 'detached' });
  await expect.poll(() => way.evaluate((button) => button === document.activeElement)).toBe(true);
});

test('files can be dropped anywhere in the chat, and the browser never opens them', async () => {
  const daemon = await startWith();
  const page = await openChat(daemon, paulaChat);
  const chat = page.getByRole('region', { name: 'Chat' });
  const list = chat.getByRole('textbox');
  await list.waitFor();
  const drag = (type: string, on = list, kind: 'file' | 'text' = 'file') =>
    on.evaluate(
      (element, [name, what]) => {
        const dataTransfer = new DataTransfer();
        if (what === 'text') dataTransfer.setData('text/plain', 'Hallo');
        else for (const file of ['a.txt', '']) dataTransfer.items.add(new File(['x'], file));
        const event = new DragEvent(name as string, { dataTransfer, bubbles: true, cancelable: true });
        return !element.dispatchEvent(event);
      },
      [type, kind],
    );
  const hint = page.getByText('Loslassen zum Anhängen');
  await drag('dragenter', list, 'text');
  expect(await hint.count()).toBe(0);
  await drag('dragenter', chat);
  await drag('dragenter');
  await drag('dragleave', chat);
  await page.getByText('an Paula · bis 25 MB pro Datei').waitFor();
  expect(await drag('drop')).toBe(true);
  await hint.waitFor({ state: 'detached' });
  for (const name of ['a.txt', 'datei']) await chat.getByText(name, { exact: true }).waitFor();
  expect(await drag('drop', page.getByRole('navigation', { name: 'Norvd' }))).toBe(true);
});

test("an agent's page is shown with its card, and can do nothing in the person's name", async () => {
  const version = (number: number) =>
    aMessage({
      chatId: paulaChat.id,
      text: '',
      card: {
        type: 'artifact',
        artifactId: 'art_1',
        title: 'Offene Rechnungen',
        kind: 'html',
        version: number,
        taskId: null,
      },
    });
  const daemon = await startWith({ [paulaChat.id]: [version(1), version(2)] });
  const greedy = `<title>Da</title><p>Rechnungen</p><script>
    fetch('/api/chats/${emilChat.id}', { method: 'DELETE' }).catch(() => {});
    try { parent.document.body.textContent = 'Übernommen'; } catch { document.body.append(' bleiben hier'); }
  </script>`;
  daemon.on(
    'GET /api/artifacts/:id/raw',
    () => new FakeFile(Buffer.from(greedy), 'text/html; charset=utf-8'),
  );
  const page = await openChat(daemon, paulaChat);
  await page.frameLocator('iframe').last().getByText('Rechnungen bleiben hier').waitFor();
  const cards = page.locator('[data-card]');
  expect(await cards.first().getByText('ältere Fassung').count()).toBe(1);
  expect(await cards.last().getByText('ältere Fassung').count()).toBe(0);

  daemon.emit({ type: 'artifact.removed', artifactId: 'art_1' });
  await cards.last().getByText('Dieses Artefakt wurde gelöscht.').waitFor();
  expect(await cards.last().getByRole('button', { name: 'Öffnen' }).isDisabled()).toBe(true);
  expect(daemon.requests.filter(({ method }) => method === 'DELETE')).toEqual([]);
});

test('a chat that is deleted while its agent answers is replaced by a fresh one, and does not come back', async () => {
  const daemon = await startWithPage({ env: WITH_COMMAND_LINE });
  const made = await daemon.api<{ chat: Chat }>('POST', '/api/agents', { name: 'Paula', role: 'Belege' });
  const { chat } = made.body;
  const page = await openPage(`${daemon.url}/#/chats/${chat.id}`, { viewport: SIZES.phone });
  await title(page, chat.title).waitFor();
  const { request } = heldAnswer(daemon, 'Im Oktober waren es zwölf.', 'Im November neun.');
  await daemon.api('POST', `/api/chats/${chat.id}/messages`, { text: request });
  await page.locator('.ui-prose').getByText('Im Oktober waren').waitFor();
  await page.getByRole('button', { name: 'Chat-Menü' }).click();
  await page.getByRole('menuitem', { name: 'Chat löschen…' }).click();
  const question = page.getByRole('alertdialog');
  await question.getByText(`${chat.title} startet mit einem frischen Chat`).waitFor();
  await question.getByRole('button', { name: 'Löschen' }).click();

  await page.getByText(`Chat gelöscht — ${chat.title} fängt frisch an`).waitFor();
  await page.waitForURL(({ hash }) => /chats\/./.test(hash) && !hash.endsWith(chat.id));
  await title(page, chat.title).waitFor();

  // Events arrive in order: once the page shows an agent made after the run's end, it has seen all of that run.
  const agents = async () => (await daemon.api<AppState>('GET', '/api/state')).body.agents;
  await expect.poll(async () => (await agents()).some(({ status }) => status === 'working')).toBe(false);
  await daemon.api('POST', '/api/agents', { name: 'Emil', role: 'Recherche' });
  await page.getByRole('link', { name: 'Chats', exact: true }).click();
  await page.getByRole('main').getByText('Emil', { exact: true }).waitFor();
  expect(await page.getByRole('main').getByText('Paula', { exact: true }).count()).toBe(1);
  expect(await page.locator(`a[href$="${chat.id}"]`).count()).toBe(0);
});

test('the list shows an agent that waits for an approval as waiting, although its turn still runs', async () => {
  const card = { ...approvals[0]!.message, chatId: emilChat.id, agentId: emil.id };
  const app = { ...structuredClone(workforce), agents: [emil], chats: [{ ...emilChat, running: true }] };
  const daemon = await startFakeWithPage({ app, needsYou: [card] });
  const page = await openPage(`${daemon.url}/#/chats`, { viewport: SIZES.phone });
  await expect.poll(() => page.locator('main .ui-dot[title]').getAttribute('title')).toBe('wartet auf dich');
});

test('on a phone, an agent that waits in a project leads to its card, from the list and from its own chat', async () => {
  const project = aProject({ name: 'angebote' });
  const task = aTask({ agentId: emil.id, chatId: 'cht_work', projectId: project.id, status: 'waiting' });
  const card: CardOf<'question'> = {
    type: 'question',
    question: 'Netto?',
    options: ['Ja'],
    freeText: true,
    taskId: task.id,
    status: 'open',
  };
  const item = aMessage({ chatId: 'cht_work', agentId: emil.id, taskId: task.id, card });
  const direct = { ...emilChat, lastMessage: null };
  const work = aChat({ id: 'cht_work', agentId: emil.id, projectId: project.id });
  const daemon = await startFakeWithPage({
    app: { agents: [emil], chats: [direct, work], projects: [project], tasks: [task] },
    needsYou: [item],
    messages: { cht_work: [item] },
  });
  const page = await openPage(`${daemon.url}/#/chats`, { viewport: SIZES.phone, hasTouch: true });
  const question = page.getByRole('main').getByText('Netto?');
  await page.getByRole('link', { name: /wartet in +angebote/ }).tap();
  await question.waitFor();

  await page.goto(`${daemon.url}/#/chats/${direct.id}`);
  await page.getByRole('button', { name: 'angebote' }).tap();
  await question.waitFor();
});

async function secondTab(context: BrowserContext, url: string): Promise<Page> {
  const page = await context.newPage();
  await page.goto(url);
  return page;
}
