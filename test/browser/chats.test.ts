/*
 * Checks how chats behave in the browser: scrolling, loading over a cut connection, unread marks
 * across tabs and devices, rounds, dropped files, artifacts, deletion, and the ways into a chat on
 * a phone. Agents follow scripts that are registered for a text before it is sent; `ask` runs such
 * a turn to its end, while a pause step keeps one unfinished until it is released. Several tests
 * prove that something did not happen by first waiting for a later event, because events reach a
 * page in order, and only then counting.
 */
import type { Chat } from '@norv/shared/records/chat';
import type { Project } from '@norv/shared/records/project';
import type { AppState } from '@norv/shared/records/state';
import type { BrowserContext, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { delegateStep, ownToolStep, toolStep } from '../fakes/steps.ts';
import { openPage, type PageOptions, SIZES } from './support/page.ts';
import { startRecordingProxy } from './support/recording-proxy.ts';
import { shareDaemon } from './support/shared-daemon.ts';

const norvd = shareDaemon();

/**
 * Adds no wait of its own for messages, so each test waits for the sign it needs.
 */
const openChat = ({ id }: Chat, options: PageOptions = {}) => openPage(`${norvd.url}/#/chats/${id}`, options);

/** Asks an agent, and resolves when it has answered. */
async function ask(chat: Chat, question: string, answer: string): Promise<void> {
  // The script has to be registered before the question is sent, because sending it starts the
  // turn.
  norvd.answer(question, `#say ${answer}`);
  await norvd.say(chat, question);
  // The newest message must be the answer itself and be finished; a question or a half-written
  // answer in that place keeps the poll going.
  await expect
    .poll(async () => (await norvd.messages(chat)).at(-1))
    .toMatchObject({
      text: answer,
      status: 'done',
    });
  // A finished message doesn't yet mean a finished run, so the run is awaited separately. Falsy
  // instead of false also accepts a chat whose state has no `running` at all.
  await expect.poll(async () => (await stateOf(chat))?.running).toBeFalsy();
}

const chats = async () => (await norvd.ask<AppState>('GET', '/api/state')).chats;
const stateOf = async ({ id }: Chat) => (await chats()).find((chat) => chat.id === id);

/** Finds the entry of a chat in the sidebar that is marked as having unread messages. */
const news = (page: Page, name: string) =>
  page
    .getByRole('navigation', { name: 'Norvd' })
    .getByRole('link', { name: new RegExp(`^${name}\\s?, neue Nachricht`) });

/**
 * An empty chat shows the agent's name a second time, as a heading of level 2. The level keeps the
 * two apart.
 */
const title = (page: Page, name: string) => page.getByRole('heading', { name, level: 1 });

/** Sets whether the person looks at a page. Chromium treats every page of a test as the one in front. */
async function look(page: Page, looking: boolean): Promise<void> {
  await page.evaluate((on) => {
    document.hasFocus = () => on;
    // Without `configurable` the second call on the same page would throw, because the property
    // could not be defined again.
    Object.defineProperty(document, 'visibilityState', {
      get: () => (on ? 'visible' : 'hidden'),
      configurable: true,
    });
    // Replacing the values triggers nothing in the browser, so the events that normally come with
    // such a change are sent by hand. The focus event belongs only to the return.
    document.dispatchEvent(new Event('visibilitychange'));
    if (on) window.dispatchEvent(new Event('focus'));
  }, looking);
}

test('nothing jumps on the way through a long chat, also while an answer grows at its end', async () => {
  const { agent, chat } = await norvd.hire('Paula');
  const words = 'Bis Freitag liegen alle Belege vor und die drei offenen Posten sind geklärt'.split(' ');
  // Writing 620 messages straight into the store spares as many turns. The id of the first one is
  // kept, to recognise the very top of the chat later.
  const first = norvd.write((store) => {
    const ids = Array.from({ length: 620 }, (_, index) => {
      // Mixes the lengths without chance: 1, 38 and 15 words for the first three messages. As 37
      // and 60 have no common divisor, any 60 messages in a row have every length from 1 to 60.
      // The 13 words taken five times make 65, enough for the longest.
      const text = words
        .concat(words, words, words, words)
        .slice(0, 1 + ((index * 37) % 60))
        .join(' ');
      // Each third message, beginning with the first, is from the person and therefore carries no
      // agent id.
      const author = index % 3 ? 'agent' : 'human';
      return store.addMessage({ chatId: chat.id, author, agentId: index % 3 ? agent.id : null, text }).id;
    });
    return ids[0];
  });
  // Each pause holds back one more piece of the answer. Releasing them one at a time lets the
  // answer grow by a step between two scrolls, and the separate last pause keeps it unfinished
  // until the end of the test.
  const pauses = Array.from({ length: 16 }, () => norvd.pause());
  const more = pauses.flatMap(({ step }) => [step, '#say schreibe und schreibe']);
  const end = norvd.pause();
  norvd.answer('Was machst du', '#say Ich', ...more, end.step);
  await norvd.say(chat, 'Was machst du');
  const page = await openChat(chat);
  const list = page.getByRole('region', { name: 'Nachrichten' });
  await list.getByText('Ich', { exact: true }).waitFor();
  // The mouse wheel acts on what lies under the pointer, so the pointer has to be over the list
  // first.
  await list.hover();

  /** Scrolls by `way`, and returns how far the text in the middle has moved beyond that. */
  const jumpAfter = async (way: number) => {
    // A handle keeps hold of the element itself, so that the same row is measured before and after
    // the scroll, whatever its text.
    const before = await list.evaluateHandle((view) => {
      const rows = [...view.querySelectorAll('[data-scroller-item] > *')];
      const row = rows.find((one) => {
        const { top } = one.getBoundingClientRect();
        return top > 200 && top < 700;
      });
      if (!row) throw new Error('Nothing is drawn in the middle of the view');
      return { row, top: row.getBoundingClientRect().top };
    });
    // The wheel turns upwards, so the text moves down by `way`. A row at 300 should come to rest
    // at 750 after 450 pixels; if it rests at 790, the result is 40.
    await page.mouse.wheel(0, -way);
    return before.evaluate(async ({ row, top }, moved) => {
      const place = () => row.getBoundingClientRect().top;
      // Waits until the row has kept its place for four frames in a row. Frames in which it is
      // still at its starting point don't count, or the loop could end before the scrolling has
      // begun.
      for (let still = 0, last = place(); still < 4; ) {
        await new Promise(requestAnimationFrame);
        const now = place();
        still = now === last && now !== top ? still + 1 : 0;
        last = now;
      }
      return Math.round(place() - top - moved);
    }, way);
  };
  // The view follows what the agent writes while it is at the end. So the first step leaves the end.
  const jumps = [await jumpAfter(450)];
  // The answer grows at the end while the person is already scrolling higher up, which is when a
  // wrong correction of the position would show.
  for (const pause of pauses) {
    pause.release();
    jumps.push(await jumpAfter(450));
  }
  // One pixel is allowed for rounding. Comparing the filtered list with an empty one makes a
  // failure print the jumps themselves.
  expect(jumps.filter((jump) => Math.abs(jump) > 1)).toEqual([]);

  // Goes to the top again and again until the first message is in the document, since one jump
  // need not bring it there.
  while ((await page.locator(`#m-${first}`).count()) === 0) {
    await list.evaluate((view) => view.scrollTo(0, 0));
  }

  await page.getByRole('button', { name: 'Zum Ende springen' }).click();
  // The distance still to scroll. Scroll positions can be fractions, so anything below 2 counts as
  // the end.
  const left = () => list.evaluate((view) => view.scrollHeight - view.scrollTop - view.clientHeight);
  await expect.poll(left).toBeLessThan(2);
  // Lets the scripted turn finish, so that it isn't left hanging in the shared daemon.
  end.release();
});

test('a chat opened without a daemon says so, and shows its messages as soon as there is one', async () => {
  const [berta, carla] = [await norvd.hire('Berta'), await norvd.hire('Carla')];
  await ask(berta.chat, 'Bist du da?', 'Da bin ich.');
  // The page talks to the daemon through a proxy, so the connection can be cut while the daemon
  // keeps running.
  const proxy = await startRecordingProxy(norvd.url);
  const page = await openPage(`${proxy.url}/#/chats/${carla.chat.id}`);
  // This heading appears once the chat is known to be empty.
  await page.getByRole('heading', { name: 'Carla', level: 2 }).waitFor();
  // Cut only after Carla's chat is complete and before Berta's has been opened, so that the page
  // has no messages of Berta's to show.
  await proxy.disconnect();
  await page.getByRole('navigation', { name: 'Norvd' }).getByRole('link', { name: 'Berta' }).click();
  const note = page.getByRole('alert').filter({ hasText: 'Die Nachrichten ließen sich nicht laden' });
  // Trying again while still disconnected must lead back to the same note, not to an empty chat.
  await note.getByRole('button', { name: 'Erneut versuchen' }).click();
  await note.waitFor();
  await proxy.reconnect();
  // Nobody presses the button after the reconnection: the messages have to come by themselves, and
  // the note has to go with them.
  await page.getByRole('region', { name: 'Nachrichten' }).getByText('Da bin ich.').waitFor();
  expect(await note.count()).toBe(0);
});

test('a chat whose messages could not be loaded shows them later, also if the event socket was never cut', async () => {
  const [carina, carola] = [await norvd.hire('Carina'), await norvd.hire('Carola')];
  await ask(carola.chat, 'Wer hat Wache?', 'Fiete hat Wache.');
  const page = await openChat(carina.chat);
  // The first connection of the event socket reloads everything that is being loaded.
  await page.waitForLoadState('networkidle');
  const requests = new RegExp(`${carola.chat.id}/messages`);
  // Only the requests for Carola's messages fail. The event socket stays open, so no reconnection
  // can set off another load.
  await page.route(requests, (route) => route.abort());
  await page.getByRole('navigation', { name: 'Norvd' }).getByRole('link', { name: 'Carola' }).click();
  await page.getByText('Die Nachrichten ließen sich nicht laden').waitFor();
  await page.unroute(requests);
  // As nothing is clicked after the block is lifted, the page has to have tried again on its own.
  await page.getByRole('region', { name: 'Nachrichten' }).getByText('Fiete hat Wache.').waitFor();
});

test('people see what they write in a chat whose messages have not come yet', async () => {
  const [cosima, corinna] = [await norvd.hire('Cosima'), await norvd.hire('Corinna')];
  await ask(corinna.chat, 'Wer hat Urlaub?', 'Hauke hat Urlaub.');
  const page = await openChat(cosima.chat);
  const requests = new RegExp(`${corinna.chat.id}/messages`);
  let arrives = false;
  // While `arrives` is false, nothing gets through. Afterwards the written message may pass, but
  // loading still fails, so the page has to deal with an answer in a chat whose history it doesn't
  // know.
  await page.route(requests, (route) =>
    arrives && route.request().method() === 'POST' ? route.continue() : route.abort(),
  );
  await page.getByRole('navigation', { name: 'Norvd' }).getByRole('link', { name: 'Corinna' }).click();
  await title(page, 'Corinna').waitFor();
  await page.locator('main textarea').fill('Bestell 40 Gläser');
  await page.locator('main textarea').press('Enter');
  const list = page.getByRole('region', { name: 'Nachrichten' });
  const written = list.getByText('Bestell 40 Gläser', { exact: true });
  // Seen while every request still fails, so this is the page's own copy of the message.
  await written.waitFor();
  arrives = true;
  // The reply quotes what was written, which shows that the message reached the daemon without
  // being sent again by hand.
  await list.getByText(/^Du schreibst „Bestell 40 Gläser“/).waitFor();
  // The page's copy and the stored message have to become one entry. The match is exact, so the
  // quote in the reply isn't counted.
  expect(await written.count()).toBe(1);
  await page.unroute(requests);
  await list.getByText('Hauke hat Urlaub.').waitFor();
  // Counted once more, because the history that has just been loaded contains the same message.
  expect(await written.count()).toBe(1);
  await list.getByRole('separator', { name: 'Ab hier neu' }).waitFor();
});

test('a message that arrives while nobody looks stays unread until somebody looks, and is then read in every tab', async () => {
  const [dora, emil, ida] = [await norvd.hire('Dora'), await norvd.hire('Emil'), await norvd.hire('Ida')];
  const reading = await openChat(dora.chat);
  // The second tab shares the first one's browser context and stands on a different chat, so it
  // can show Dora's unread mark in its sidebar.
  const other = await secondTab(reading.context(), `${norvd.url}/#/chats/${ida.chat.id}`);
  // This heading appears once the chat is known to be empty.
  await reading.getByRole('heading', { name: 'Dora', level: 2 }).waitFor();
  await other.getByRole('heading', { name: 'Ida', level: 2 }).waitFor();
  // From here on the chat is open but nobody looks at it. The second tab keeps its normal state.
  await look(reading, false);

  await ask(dora.chat, 'Was ist mit den Belegen?', 'Die Belege sind da.');
  await reading.getByText('Die Belege sind da.').first().waitFor();
  await news(other, 'Dora').waitFor();
  // An answer that is still being written isn't read either, however long somebody looks at it.
  const writing = norvd.pause();
  norvd.answer('Fehlt noch einer?', '#say Ich sehe nach.', writing.step);
  await norvd.say(dora.chat, 'Fehlt noch einer?');
  await reading.getByText('Ich sehe nach.').first().waitFor();
  await ask(emil.chat, 'Bist du fertig?', 'Fertig.');
  // Events come in order: by now the tab knows that the answer isn't finished.
  await news(reading, 'Emil').waitFor();
  await look(reading, true);
  await news(other, 'Emil').waitFor();
  // Looking has not cleared the mark, because the answer is still held by the pause. After the
  // release it has to go without anybody looking anew.
  expect(await news(other, 'Dora').count()).toBe(1);
  writing.release();
  await news(other, 'Dora').waitFor({ state: 'detached' });
  expect(await reading.getByText('Neu', { exact: true }).count()).toBe(0);

  // Emil's answer came while his chat was not open, so opening it has to show where the new part
  // begins.
  await other.goto(`${norvd.url}/#/chats/${emil.chat.id}`);
  await other.getByLabel('Ab hier neu').waitFor();
});

test('chats read on two devices are read on both, and stay so', async () => {
  const [frieda, gerda, hanna] = [
    await norvd.hire('Frieda'),
    await norvd.hire('Gerda'),
    await norvd.hire('Hanna'),
  ];
  const names = ['Frieda', 'Gerda'];
  const first = await openChat(hanna.chat);
  const second = await openChat(hanna.chat);
  await ask(frieda.chat, 'Und die Belege?', 'Die Belege sind da.');
  await ask(gerda.chat, 'Und die Seite?', 'Die Seite ist schneller.');
  for (const page of [first, second]) {
    for (const name of names) await news(page, name).waitFor();
  }
  // Both pages leave at the same moment for different chats. Each one reads a single chat itself
  // and has to learn from the other that the second is read too.
  await Promise.all([
    first.evaluate((id) => location.assign(`#/chats/${id}`), frieda.chat.id),
    second.evaluate((id) => location.assign(`#/chats/${id}`), gerda.chat.id),
  ]);
  // A page marks its chat as read once it has loaded the messages, so neither may leave until both have done that.
  for (const page of [first, second]) {
    for (const name of names) await news(page, name).waitFor({ state: 'detached' });
  }
  for (const page of [first, second]) {
    await page.goto(`${norvd.url}/#/chats/${hanna.chat.id}`);
  }
  // After a reload the pages start from what was kept, so an old unread mark would come back here.
  for (const page of [first, second]) {
    await page.reload();
    await title(page, 'Hanna').waitFor();
    for (const name of names) expect(await news(page, name).count()).toBe(0);
  }
});

test('a page that was loaded again while nobody was there leaves everything new on the other devices', async () => {
  const [hedwig, irma, jule] = [
    await norvd.hire('Hedwig'),
    await norvd.hire('Irma'),
    await norvd.hire('Jule'),
  ];
  const [left, phone] = [await openChat(hedwig.chat), await openChat(jule.chat, { viewport: SIZES.tablet })];
  // After the reload nobody has touched the page: no key, no pointer. An answer drawn in it must
  // then not count as read.
  await left.reload();
  await title(left, 'Hedwig').waitFor();
  await ask(hedwig.chat, 'Ist das Paket da?', 'Das Paket ist weg.');
  await left.getByText('Das Paket ist weg.').first().waitFor();
  await ask(irma.chat, 'Und der Brief?', 'Der Brief ist da.');
  // Events come in order: by now, a marker for the first answer would have arrived.
  await news(phone, 'Irma').waitFor();
  // The left page has shown the answer already, and still the other device keeps its mark.
  expect(await news(phone, 'Hedwig').count()).toBe(1);
  // The first movement of the mouse is the sign that somebody is there. It alone has to clear the
  // mark on the other device.
  await left.mouse.move(9, 9);
  await news(phone, 'Hedwig').waitFor({ state: 'detached' });
});

test.each(['phone', 'tablet'] as const)('on a %s a round is managed from its title', async (size) => {
  // The test runs once for each size against the same daemon, so the size in the name keeps the
  // agents of both runs apart.
  const names = ['Jana', 'Klara', 'Lena'].map((name) => `${name} (${size})`);
  // The agents are hired at the same time, but Promise.all returns them in the order of the names.
  // The check of the muted members depends on this order.
  const members = await Promise.all(names.map((name) => norvd.hire(name)));
  const memberIds = members.map(({ agent }) => agent.id);
  const round = await norvd.ask<Chat>('POST', '/api/groups', { title: 'Wochenplanung', memberIds });
  const page = await openChat(round, { viewport: SIZES[size], hasTouch: true });
  const way = title(page, 'Wochenplanung').getByRole('button');
  await way.click();
  const panel = page.getByRole('complementary', { name: 'Mitglieder & Grenzen' });
  await panel.getByRole('button', { name: `${names[1]}: Optionen` }).click();
  await page.getByRole('menuitem', { name: 'Stumm — nur bei @' }).click();
  await panel.getByRole('img', { name: 'Stumm' }).waitFor();
  const muted = (await stateOf(round))?.group?.members;
  // Klara is the second of three, so only the middle value is true.
  expect(muted?.map((member) => member.muted)).toEqual([false, true, false]);

  await page.keyboard.press('Escape');
  await panel.waitFor({ state: 'detached' });
  // Closing the panel has to hand the focus back to the button that opened it, or keyboard users
  // would lose their place.
  await expect.poll(() => way.evaluate((button) => button === document.activeElement)).toBe(true);
});

test('files can be dropped anywhere in the chat, and the browser never opens them', async () => {
  const { chat: ulla } = await norvd.hire('Ulla');
  const page = await openChat(ulla);
  const chat = page.getByRole('region', { name: 'Chat' });
  const list = chat.getByRole('textbox');
  await list.waitFor();
  const drag = (type: string, on = list, kind: 'file' | 'text' = 'file') =>
    on.evaluate(
      (element, [name, what]) => {
        // A DataTransfer with files has to be built inside the page, so the whole event is created
        // there and sent to the element.
        const dataTransfer = new DataTransfer();
        if (what === 'text') dataTransfer.setData('text/plain', 'Hallo');
        else for (const file of ['a.txt', '']) dataTransfer.items.add(new File(['x'], file));
        const event = new DragEvent(name as string, { dataTransfer, bubbles: true, cancelable: true });
        // `dispatchEvent` returns false when a listener has prevented the default. Turned round,
        // true means that the page has kept the browser from handling the drag itself.
        return !element.dispatchEvent(event);
      },
      [type, kind],
    );
  const hint = page.getByText('Loslassen zum Anhängen');
  // Dragged text is not a file, so the hint must not appear for it.
  await drag('dragenter', list, 'text');
  expect(await hint.count()).toBe(0);
  // Moving from the region onto the field inside it enters the field before it leaves the region.
  // The hint has to survive that leave, as the pointer is still within the chat.
  await drag('dragenter', chat);
  await drag('dragenter');
  await drag('dragleave', chat);
  await page.getByText('an Ulla · bis 25 MB pro Datei').waitFor();
  expect(await drag('drop')).toBe(true);
  await hint.waitFor({ state: 'detached' });
  for (const name of ['a.txt', 'datei']) await chat.getByText(name, { exact: true }).waitFor();
  // A drop outside the chat attaches nothing, but its default has to be prevented too, otherwise
  // the browser would open the file in place of the app.
  expect(await drag('drop', page.getByRole('navigation', { name: 'Norvd' }))).toBe(true);
});

test("an agent's page is shown with its card, and can do nothing in the person's name", async () => {
  const [mara, nora] = [await norvd.hire('Mara'), await norvd.hire('Nora')];
  // The script in the artifact tries to delete Nora's chat and to overwrite the surrounding page.
  // Only when access to the parent throws does it add " bleiben hier", so that text in the frame
  // proves the second attempt was refused.
  const greedy = `<!doctype html><html lang="de"><title>Da</title><p>Rechnungen</p><script>
    fetch('/api/chats/${nora.chat.id}', { method: 'DELETE' }).catch(() => {});
    try { parent.document.body.textContent = 'Übernommen'; } catch { document.body.append(' bleiben hier'); }
  </script></html>`;
  const save = ownToolStep('artifact', { title: 'Offene Rechnungen', content: greedy });
  // The second step saves a changed text under the same title, which makes the first card the
  // older version.
  norvd.answer(
    'Zeig mir die Rechnungen',
    save,
    save.replace('Rechnungen</p>', 'Alle Rechnungen</p>'),
    '#say Da.',
  );
  await norvd.say(mara.chat, 'Zeig mir die Rechnungen');
  const page = await openChat(mara.chat);
  await page.frameLocator('iframe').last().getByText('Rechnungen bleiben hier').waitFor();
  const cards = page.locator('[data-card]');
  await expect.poll(() => cards.count()).toBe(2);
  expect(await cards.first().getByText('ältere Fassung').count()).toBe(1);
  expect(await cards.last().getByText('ältere Fassung').count()).toBe(0);

  const [artifact] = await norvd.ask<{ id: string }[]>('GET', '/api/artifacts');
  // The artifact is deleted while its cards remain in the chat, so the card has to say so and its
  // button must no longer open anything.
  await norvd.ask('DELETE', `/api/artifacts/${artifact?.id}`);
  await cards.last().getByText('Dieses Artefakt wurde gelöscht.').waitFor();
  expect(await cards.last().getByRole('button', { name: 'Öffnen' }).isDisabled()).toBe(true);
  // Checks the first attempt of the script: Nora's chat is still in the state.
  expect(await stateOf(nora.chat)).toBeDefined();
});

test('a chat that is deleted while its agent answers is replaced by a fresh one, and does not come back', async () => {
  const { agent, chat } = await norvd.hire('Olga');
  const page = await openChat(chat, { viewport: SIZES.phone });
  await title(page, chat.title).waitFor();
  // This pause is not released, so the chat is deleted in the middle of a turn, with one more
  // sentence outstanding.
  const writing = norvd.pause();
  norvd.answer(
    'Wie viele waren es?',
    '#say Im Oktober waren es zwölf.',
    writing.step,
    '#say Im November neun.',
  );
  await norvd.say(chat, 'Wie viele waren es?');
  await page.locator('.ui-prose').getByText('Im Oktober waren').waitFor();
  await page.getByRole('button', { name: 'Chat-Menü' }).click();
  await page.getByRole('menuitem', { name: 'Chat löschen…' }).click();
  const question = page.getByRole('alertdialog');
  await question.getByText(`${chat.title} startet mit einem frischen Chat`).waitFor();
  await question.getByText('Fertige Aufträge und Artefakte daraus bleiben').waitFor();
  await question.getByRole('button', { name: 'Löschen' }).click();

  await page.getByText(`Chat gelöscht — ${chat.title} fängt frisch an`).waitFor();
  // The address must name some chat again, but not the deleted one; an address without an id
  // doesn't pass.
  await page.waitForURL(({ hash }) => /chats\/./.test(hash) && !hash.endsWith(chat.id));
  await title(page, chat.title).waitFor();

  // Events arrive in order: once the page shows an agent made after the run's end, it has seen all of that run.
  const agents = async () => (await norvd.ask<AppState>('GET', '/api/state')).agents;
  const isWorking = async () =>
    (await agents()).some(({ id, status }) => id === agent.id && status === 'working');
  // The run has to be over before Petra is hired. Otherwise late events of that run could still
  // come after hers.
  await expect.poll(isWorking).toBe(false);
  await norvd.hire('Petra');
  await page.getByRole('link', { name: 'Chats', exact: true }).click();
  await page.getByRole('main').getByText('Petra', { exact: true }).waitFor();
  // One entry for Olga means the fresh chat alone. The next check makes sure that nothing links to
  // the deleted id any more.
  expect(await page.getByRole('main').getByText('Olga', { exact: true }).count()).toBe(1);
  expect(await page.locator(`a[href$="${chat.id}"]`).count()).toBe(0);
});

test('an agent that waits for an approval is shown as waiting everywhere, although its turn still runs', async () => {
  const { agent, chat } = await norvd.hire('Rosa', { connectors: ['Mail'] });
  // Nobody decides on this mail, so the agent keeps waiting through all the views that follow.
  norvd.answer(
    'Schreib dem Kunden',
    toolStep('mcp__claude_ai_Mail__send', { to: 'a@example.org', body: 'Hallo' }),
  );
  await norvd.say(chat, 'Schreib dem Kunden');
  const page = await openPage(`${norvd.url}/#/chats`, { viewport: SIZES.phone });
  const entry = page.getByRole('main').getByRole('link', { name: /^Rosa/ });
  await expect.poll(() => entry.locator('.ui-dot[title]').getAttribute('title')).toBe('wartet auf dich');
  // The turn counts as running while the list says that the agent waits. Both hold at once, and
  // waiting has to win in what is shown.
  expect((await stateOf(chat))?.running).toBe(true);
  await page.goto(`${norvd.url}/#/agents`);
  const card = page.locator(`a[href$="/agents/${agent.id}"]`);
  await card.getByText('wartet auf dich', { exact: true }).waitFor();
  await card.click();
  // The status appears in more than one place, so the paragraph is picked by the agent's folder,
  // which contains its slug.
  const identity = page.locator('p').filter({ hasText: `agents/${agent.slug}/` });
  await identity.getByText('wartet auf dich', { exact: true }).waitFor();
});

test('on a phone, an agent that waits in a project leads to its card, from the list and from its own chat', async () => {
  const { chat } = await norvd.hire('Silke');
  const { agent } = await norvd.hire('Tina');
  const project = await norvd.ask<Project>('POST', '/api/projects', { name: 'angebote-herbstmesse' });
  const values = { agentId: agent.id };
  const work = await norvd.ask<Chat>('POST', `/api/projects/${project.id}/chats`, values);
  // Silke's brief is itself a scripted step, so the question comes from her, inside the project
  // chat that belongs to Tina.
  const brief = ownToolStep('ask_question', { question: 'Netto?', options: ['Ja'] });
  norvd.answer('Vergleich sie', delegateStep('Silke', 'Preise', brief), '#say Silke macht das.');
  await norvd.say(work, 'Vergleich sie');
  const page = await openPage(`${norvd.url}/#/chats`, { viewport: SIZES.phone, hasTouch: true });
  const question = page.getByRole('main').getByText('Netto?');
  await page.getByRole('link', { name: /wartet in +angebote/ }).tap();
  // The question is looked for in the main area: the entry in the list has to lead to the chat
  // that holds the card, not to Silke's own.
  await question.waitFor();

  await page.goto(`${norvd.url}/#/chats/${chat.id}`);
  // In Silke's own chat the question isn't shown; there a pill with the name of the task leads to
  // the project.
  const pill = page.getByTitle('Preise — im Projekt öffnen');
  await pill.waitFor();
  // The name of the project leaves room for the agent's.
  const name = await page.getByRole('heading', { name: 'Silke' }).first().boundingBox();
  // A long project name beside it could squeeze the heading to almost nothing, so its drawn width
  // is measured in pixels.
  expect(name?.width).toBeGreaterThan(40);
  await pill.tap();
  await question.waitFor();
});

test('on a phone, a project leads to its chat with news, although another one is newer', async () => {
  const project = await norvd.ask<Project>('POST', '/api/projects', { name: 'Ladenumbau' });
  const chatWith = async (name: string) => {
    const { agent } = await norvd.hire(name);
    return norvd.ask<Chat>('POST', `/api/projects/${project.id}/chats`, { agentId: agent.id });
  };
  // The awaits in the array run one after the other, so Ulla's chat is created before Vera's.
  const [older, newer] = [await chatWith('Ulla'), await chatWith('Vera')];
  for (const chat of [older, newer]) {
    norvd.answer(`Gruß an ${chat.title}`, '#say Denk an den Fliesenleger.');
    await norvd.say(chat, `Gruß an ${chat.title}`);
    const answer = { text: 'Denk an den Fliesenleger.', status: 'done' };
    // Waiting for each answer before the next greeting makes sure that Vera's chat also has the
    // later message.
    await expect.poll(() => norvd.messages(chat)).toContainEqual(expect.objectContaining(answer));
  }
  // Marks the newer chat as seen up to now. So the older one is the only chat of the project with
  // news, and the entry has to lead there.
  await norvd.ask('POST', '/api/seen', { seen: { [newer.id]: new Date().toISOString() } });
  const page = await openPage(`${norvd.url}/#/chats`, { viewport: SIZES.phone, hasTouch: true });
  const entry = page.getByRole('main').getByRole('link', { name: /^Ladenumbau/ });
  // Projects come last, and a long list renders its end only when somebody scrolls there.
  await page.getByRole('main').hover();
  // Scrolls a further 2000 pixels with each attempt until the entry has been drawn.
  await expect.poll(() => page.mouse.wheel(0, 2000).then(() => entry.count())).toBe(1);
  await entry.tap();
  await page.waitForURL(`**/#/chats/${older.id}`);
});

test('on a phone, the search for a chat also leads to what agents have said in chats', async () => {
  const { chat } = await norvd.hire('Wanda');
  // The name occurs only in the agent's answer, not in the question or the name of the chat, so a
  // search through chat names alone can't find it.
  await ask(chat, 'Was schuldet der Gasthof?', 'Familie Oelschläger schuldet 619,04 €.');
  const page = await openPage(`${norvd.url}/#/chats`, { viewport: SIZES.phone, hasTouch: true });
  await page.getByRole('textbox', { name: 'Alle Chats durchsuchen' }).fill('Oelschläger');
  await page.getByRole('button', { name: 'Im Gedächtnis suchen' }).tap();
  await page.getByText('619,04 €').first().waitFor();
});

test('a chat that its person leaves before it has shown anything stays unread', async () => {
  const [{ chat: slow }, { chat }] = [await norvd.hire('Xenia'), await norvd.hire('Yara')];
  for (const one of [slow, chat]) await ask(one, 'Wie hoch ist die Miete?', '900 Euro');
  const page = await openPage(`${norvd.url}/#/agents`);
  const address = new RegExp(`${slow.id}/messages`);
  // No request is answered, so the chat shows nothing, even if the page asks more than once.
  await page.route(address, () => {});
  // The wait is set up before the click, because a request sent in between would be missed.
  const loading = page.waitForRequest(address);
  await news(page, 'Xenia').click();
  // Leaving only after the request has gone out makes sure that the chat was really opened, and
  // not just passed over.
  await loading;
  await news(page, 'Yara').click();
  await page.getByText('900 Euro').waitFor();
  // Yara's mark has to go first. This shows that reading does clear marks here, so the mark left
  // on Xenia's chat means something.
  await expect.poll(() => news(page, 'Yara').count()).toBe(0);
  expect(await news(page, 'Xenia').count()).toBe(1);
});

/**
 * Opens the page in the given context, so both tabs share their storage and cookies as two tabs of
 * one browser do.
 */
async function secondTab(context: BrowserContext, url: string): Promise<Page> {
  const page = await context.newPage();
  await page.goto(url);
  return page;
}
