/** The computer section: watching, taking over, handing back and stopping an agent. */

import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { CardOf } from '@norv/shared/records/cards';
import type { Page } from 'playwright-core';
import { expect, inject, onTestFinished, test } from 'vitest';
import { testAgent } from '../../server/src/db/store/testing.ts';
import { MockAdapter } from '../../server/src/runtime/mock/index.ts';
import { saveScreen } from '../../server/src/services/tasks/screen.ts';
import { FakeComputers } from '../fakes/computers.ts';
import { playDesktop } from '../fakes/daemon/desktop-bridge.ts';
import { startWithPeople } from '../fakes/people.ts';
import { startFakeVnc } from '../fakes/vnc.ts';
import { blankPage, openPage } from './support/page.ts';

/** Starts the daemon's routes and the interface in this process, with agents whose computers run. */
async function withComputers(...names: string[]) {
  const computers = new FakeComputers();
  // The screen server writes to the log of the fake computers, so a test finds the keys that
  // arrived, such as "up 62", in `computers.log`.
  const vnc = await startFakeVnc(computers.log);
  onTestFinished(() => vnc.stop());
  computers.port = vnc.port;
  const server = await startWithPeople({
    with: { computer: computers },
    // Answers stream so slowly that a chat keeps running until somebody stops it.
    runtime: new MockAdapter(600_000),
    server: { webDir: join(inject('installation'), 'web/dist') },
  });
  const { engine } = server;
  const { store } = engine;
  // Passes changes of the fake computers on as engine events. It is set before the loop below, so
  // that the first start of each computer is reported too.
  computers.onChange = (computer) => engine.emit({ type: 'computer.updated', computer });
  const agents: Agent[] = [];
  for (const name of names) {
    const { agent } = testAgent(store, { name });
    await computers.ensure(agent.id);
    agents.push(agent);
  }

  const chatOf = (agentId: string) => store.directChats(agentId)[0]?.id ?? '';

  /** A task of the owner on which the agent works. */
  function startTask(agentId: string) {
    const [workspace] = store.workspaces();
    const values = {
      workspaceId: workspace?.id ?? '',
      title: 'Post',
      description: '',
      agentId,
      chatId: chatOf(agentId),
    };
    const { id } = store.createTask(values);
    // The task is put into its running state directly, without a real run of the agent. The event
    // below tells pages that are already open about it.
    const task = store.updateTask(id, { status: 'running', step: 'liest die Post' });
    if (!task) throw new Error('The task is gone');
    engine.emit({ type: 'task.updated', task });
    return task;
  }

  // The cast lets a test pass only the two ids instead of a whole run. The picture is no real
  // JPEG, since the tests look only at titles and positions.
  const addScreen = (taskId: string, agentId: string, title: string) =>
    saveScreen(engine, { taskId, agentId } as Parameters<typeof saveScreen>[1], Buffer.from('jpeg'), title);
  return { ...server, computers, vnc, agents, agent: agents[0] as Agent, startTask, chatOf, addScreen };
}

const frame = (page: Page) => page.frameLocator('iframe[title="Bildschirm des Agenten"]');
/**
 * Waits until neither status text is visible inside the frame. Taking over and handing back
 * connect the screen anew, so the tests call this again after such a change.
 */
const isConnected = (page: Page) =>
  frame(page)
    .getByText(/Verbinde…|verbinde neu…/)
    .waitFor({ state: 'hidden' });

test('a person takes over, types at once, keeps the session whatever happens, and hands back with a note', async () => {
  const { engine, url, agent, computers, vnc, startTask, machine, chatOf, addScreen } =
    await withComputers('Ada');
  const { store } = engine;
  const page = await openPage(`${url}/#/computer/${agent.id}`);
  await isConnected(page);
  await page.getByRole('button', { name: 'Übernehmen' }).click();
  await page.getByText('Du steuerst — der Agent wartet.').waitFor();
  // The screen connects anew, and keys that are pressed before have no effect.
  const logAfterTyping = async () => {
    // The poll below calls this repeatedly, so the keys are typed again until the release of "b"
    // (hexadecimal 62), the last of them, is in the log.
    await page.keyboard.type('ab');
    return computers.log;
  };
  await expect.poll(logAfterTyping).toContain('up 62');

  // The number of connections so far. The task, the screenshot and the card that follow must not
  // raise it, because a new connection would interrupt the person's typing.
  const sockets = vnc.requests.length;
  const { id: taskId } = startTask(agent.id);
  await addScreen(taskId, agent.id, 'Öffnet die Post');
  const chatId = chatOf(agent.id);
  const card: CardOf<'takeover'> = {
    type: 'takeover',
    status: 'open',
    taskId: null,
    agentId: agent.id,
    reason: 'Den Code eintippen',
  };
  const message = store.addMessage({ chatId, author: 'agent', agentId: agent.id, card });
  engine.emit({ type: 'message.new', message });
  await page.getByText('Ada braucht dich: Den Code eintippen').waitFor();
  await page.getByRole('button', { name: /Öffnet die Post/ }).waitFor();
  // Typed once and without a click: the key arrives only if the new content on the page has not
  // taken the focus away from the screen.
  await page.keyboard.type('c');
  await expect.poll(() => computers.log).toContain('up 63');
  expect(vnc.requests).toHaveLength(sockets);
  const chatPage = await openPage(`${url}/#/chats/${chatId}`);
  await chatPage.getByRole('button', { name: 'Bildschirm öffnen' }).waitFor();

  const note = page.getByLabel('Notiz für den Agenten');
  await note.fill('Angemeldet');
  const refused = { status: 409, json: { error: 'Kein Computer verfügbar' } };
  // Only the first attempt is answered here. The second Enter reaches the daemon, so the test
  // covers both the error and the recovery from it.
  await page.route('**/hand-back', (route) => route.fulfill(refused), { times: 1 });
  await note.press('Enter');
  await page.getByRole('alert').getByText('Kein Computer verfügbar').waitFor();
  // A refused attempt must keep the note, or the person would have to type it again.
  expect(await note.inputValue()).toBe('Angemeldet');
  await note.press('Enter');
  await page.getByRole('button', { name: 'Übernehmen' }).waitFor();
  expect(await page.getByRole('alert').count()).toBe(0);
  // Handing back also completes the open takeover card in the chat and stores the note there,
  // though the person never touched the card itself.
  expect(store.message(message.id)?.card).toMatchObject({ status: 'done', note: 'Angemeldet' });
  await isConnected(page);
  await page.locator('iframe').focus();
  await page.keyboard.type('d');
  // A missing key can't be polled for, because it is missing from the beginning. This request puts
  // a round trip to the daemon between the key press and the check.
  await machine.api('GET', '/api/state');
  expect(computers.log).not.toContain('down 64');
});

test('"Stopp" pauses the tasks of an agent and ends its answers, and one failure holds back nothing', async () => {
  const { engine, url, agent, agents, machine, startTask, chatOf } = await withComputers('Ada', 'Ben');
  // Two tasks of the same agent show that a failure with the first doesn't keep the second from
  // being paused. The task of the other agent must stay untouched.
  const tasks = [startTask(agent.id), startTask(agent.id)];
  const other = startTask(agents[1]?.id ?? '');
  const chatId = chatOf(agent.id);
  await machine.api('POST', `/api/chats/${chatId}/messages`, { text: 'Hallo' });
  const isAnswering = () => engine.store.messages(chatId).some(({ status }) => status === 'streaming');
  await expect.poll(isAnswering).toBe(true);

  const page = await openPage(`${url}/#/computer/${agent.id}`);
  const refusal = { status: 409, json: { error: 'Gerade nicht' } };
  // Refuses the pause of the first task once. The first click therefore leaves it running, and the
  // second click pauses it.
  await page.route(`**/tasks/${tasks[0]?.id}/pause`, (route) => route.fulfill(refusal), { times: 1 });
  const stop = page.getByRole('button', { name: 'Stopp' });
  await stop.click();
  await page.getByRole('alert').getByText('Gerade nicht').waitFor();
  // The mock would stream for much longer than the test runs, so an answer that ends here was
  // ended by the click.
  await expect.poll(isAnswering).toBe(false);
  const statusOf = (task?: { id: string }) => engine.store.task(task?.id ?? '')?.status;
  expect(tasks.map(statusOf)).toEqual(['running', 'paused']);
  await stop.click();
  await stop.waitFor({ state: 'detached' });
  expect([...tasks, other].map(statusOf)).toEqual(['paused', 'paused', 'running']);
  expect(await page.getByRole('alert').count()).toBe(0);
});

test('"Stopp" asks first while a person works on the open page', async () => {
  const { engine, url, agent, startTask } = await withComputers('Ada');
  const { id } = startTask(agent.id);
  const page = await openPage(`${url}/#/computer/${agent.id}`);
  await page.getByRole('button', { name: 'Übernehmen' }).click();
  await page.getByRole('button', { name: 'Zurückgeben' }).waitFor();
  await page.getByRole('button', { name: 'Stopp' }).click();
  const question = page.getByRole('alertdialog');
  await question.getByText('kann dabei verloren gehen').waitFor();
  // The first click only opens the question. The task must still be running until the person
  // confirms.
  expect(engine.store.task(id)?.status).toBe('running');
  await question.getByRole('button', { name: 'Anhalten' }).click();
  await expect.poll(() => engine.store.task(id)?.status).toBe('paused');
});

test('the profile offers no shutdown while the agent works, and says that a reset can cut its work off', async () => {
  const { url, agent, startTask } = await withComputers('Ada');
  const page = await openPage(`${url}/#/agents/${agent.id}`);
  const shutdown = page.getByRole('button', { name: 'Herunterfahren' });
  await shutdown.waitFor();
  // The task starts while the profile is open, so the button has to disappear through the event
  // and not through a new load of the page.
  startTask(agent.id);
  await shutdown.waitFor({ state: 'detached' });
  await page.getByRole('button', { name: 'Dateien leeren' }).click();
  await page.getByRole('alertdialog').getByText('Woran Ada gerade arbeitet').waitFor();
});

test('only visible tiles are connected, and a failed start shows its reason until the next start', async () => {
  const names = Array.from({ length: 30 }, (_, index) => `Agent ${index + 1}`);
  const { url, computers, vnc, agents, engine } = await withComputers(...names);
  // The window is much too small for 30 tiles, so most of them are out of view at first.
  const page = await openPage(`${url}/#/computer`, { viewport: { width: 1000, height: 500 } });
  const frames = page.locator('iframe');
  await expect.poll(() => vnc.requests.length).toBeGreaterThan(2);
  const first = await frames.count();
  expect(first).toBeLessThan(10);
  await page.getByRole('button', { name: 'Agent 30', exact: true }).scrollIntoViewIfNeeded();
  // Looks for the agent's id in the frame addresses, which shows that the tile scrolled into view
  // got a frame of its own. The count below shows that others were given up in return.
  await expect
    .poll(() => page.frames().filter((one) => one.url().includes(agents[29]?.id ?? '')).length)
    .toBe(1);
  expect(await frames.count()).toBeLessThan(10);

  const setVisibility = (state: string) =>
    page.evaluate((value) => {
      // The property on the document hides the browser's own value. It must be configurable, or
      // the second call could not change "hidden" back to "visible".
      Object.defineProperty(document, 'visibilityState', { configurable: true, value });
      document.dispatchEvent(new Event('visibilitychange'));
    }, state);
  await setVisibility('hidden');
  await expect.poll(() => frames.count()).toBe(0);
  await setVisibility('visible');
  await expect.poll(() => frames.count()).toBeGreaterThan(0);

  // Agent 30 is still in view after the scrolling, and its computer is the only one that is
  // stopped, so the page has just one start button.
  await computers.stop(agents[29]?.id ?? '');
  computers.refuse('Docker antwortet nicht.');
  const start = page.getByRole('button', { name: 'Starten' });
  await start.click();
  await page.getByRole('alert').getByText('Docker antwortet nicht.').waitFor();
  // The next start succeeds, and the reason of the failed one must then be gone.
  computers.failure = null;
  await start.click();
  await start.waitFor({ state: 'detached' });
  expect(await page.getByRole('alert').count()).toBe(0);
  expect(engine.computer).toBe(computers);
});

test('in the desktop app, shortcuts and the clipboard reach the agent’s computer while the person controls it', async () => {
  const { url, agent, computers } = await withComputers('Ada');
  const page = await blankPage();
  // The bridge is set up on the blank page before the interface is opened there, so the interface
  // finds it when it loads.
  const desktop = await playDesktop(page, {
    keyboardCapture: () => true,
    onCapturedKey: true,
    clipboardWrite: () => true,
    clipboardWriteImage: () => true,
  });
  // Each recorded call is a name with its argument. This keeps the arguments in order, so the last
  // one tells whether the keyboard is captured now.
  const captures = () => desktop.calls.flatMap(([name, on]) => (name === 'keyboardCapture' ? [on] : []));
  const copies = () => desktop.calls.flatMap(([name, text]) => (name === 'clipboardWrite' ? [text] : []));
  await page.goto(`${url}/#/computer/${agent.id}`);
  await isConnected(page);
  // Merely watching must not capture the keyboard, or the person would lose the shortcuts of their
  // own system.
  expect(captures()).toEqual([]);
  await page.getByRole('button', { name: 'Übernehmen' }).click();
  await expect.poll(() => captures().at(-1)).toBe(true);
  await isConnected(page);

  const modifiers = { shiftKey: false, altKey: false, ctrlKey: true, metaKey: false };
  // The view takes keys only once it knows that the person controls.
  const pressClose = async () => {
    // Sends the key as the desktop app would, past the keyboard of the page. "up 77" below is the
    // release of "w" in hexadecimal.
    await desktop.emit('onCapturedKey', { key: 'w', code: 'KeyW', ...modifiers });
    return computers.log;
  };
  await expect.poll(pressClose, { interval: 500 }).toContain('up 77');

  // Shortcuts must not reach another frame of the same origin, such as a page that an agent has made.
  await page.evaluate(async () => {
    const other = document.body.appendChild(document.createElement('iframe'));
    const script = other.contentDocument?.createElement('script');
    if (!script) throw new Error('No document');
    // Imitates the clipboard message of the screen's frame. Only its sender differs, so the page
    // has to check where a message comes from and not just what it contains.
    script.textContent = `parent.postMessage({ norv: 'clipboard', id: 1, text: 'fremd' }, '*')`;
    other.contentDocument?.body.append(script);
  });
  // This copy starts after the forged message was posted. Once it has arrived, the check below can
  // tell that the other text was ignored. The euro sign also covers a character outside Latin-1.
  computers.copy(agent.id, 'von drüben €');
  await expect.poll(copies).toContain('von drüben €');
  expect(copies()).not.toContain('fremd');

  // The capture follows the focus: it ends in the note field, comes back with the screen, and ends
  // again when the person leaves the page.
  await page.getByLabel('Notiz für den Agenten').focus();
  await expect.poll(() => captures().at(-1)).toBe(false);
  await page.locator('iframe').first().focus();
  await expect.poll(() => captures().at(-1)).toBe(true);
  await page.getByRole('button', { name: 'Zurück', exact: true }).click();
  await expect.poll(() => captures().at(-1)).toBe(false);
});

test('the strip follows new screenshots, but stays in place while a person looks at an older one, even when it is full', async () => {
  const { url, agent, startTask, addScreen } = await withComputers('Ada');
  const { id: taskId } = startTask(agent.id);
  const add = (index: number) => addScreen(taskId, agent.id, `Schritt ${index}`);
  const page = await openPage(`${url}/#/computer/${agent.id}`);
  // The end of the pattern matters: without it, "Schritt 10" would also match "Schritt 100", and
  // the locator would no longer stand for a single picture.
  const picture = (index: number) => page.getByRole('button', { name: new RegExp(`Schritt ${index}$`) });
  const left = (index: number) => picture(index).evaluate((element) => element.getBoundingClientRect().left);
  await add(0);
  await picture(0).waitFor();
  // Fill the strip with as many screenshots as a page keeps. Each new one then replaces the oldest.
  for (let index = 1; index < 300; index++) await add(index);
  await picture(299).waitFor();
  // The strip is full and scrolled to its end. If it follows, number 300 must take exactly the
  // place that number 299 has now.
  const end = await left(299);
  await add(300);
  await picture(300).waitFor();
  expect(await left(300)).toBe(end);

  await picture(100).evaluate((element) => {
    const strip = element.parentElement;
    if (strip) strip.scrollLeft = (element as HTMLElement).offsetLeft;
  });
  // Gives the page time to notice the scrolling before the place is measured.
  await page.waitForTimeout(200);
  const place = await left(100);
  await add(301);
  await picture(301).waitFor({ state: 'attached' });
  // Number 1 has just dropped out on the left, which would shift the rest by one picture. The
  // strip has to make up for that in its scroll position.
  expect(await left(100)).toBe(place);

  await picture(100).click();
  const viewer = page.getByRole('dialog', { name: 'Schritt 100' });
  // The strip now holds the numbers 2 to 301, so number 100 is the 99th. After the next screenshot
  // it holds 3 to 302, and the same picture is the 98th.
  await viewer.getByText('99 / 300').waitFor();
  await add(302);
  await viewer.getByText('98 / 300').waitFor();
  // The viewer must go on from the picture it shows and not from its old position. From number
  // 100, the next one is 101.
  await page.keyboard.press('ArrowRight');
  await page.getByRole('dialog', { name: 'Schritt 101' }).waitFor();
});
