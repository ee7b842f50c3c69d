/** Whole tasks with the real browser and its real tool server: takeovers, pictures and the proxy for Codex. */

import type { CardOf, CardType } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { Screen, Task } from '@norv/shared/records/task';
import { describe, expect, inject, onTestFailed, onTestFinished, test, vi } from 'vitest';
import { openPage } from '../browser/support/page.ts';
import { hire } from '../daemon/requests.ts';
import { delegateStep, ownToolStep, toolStep } from '../fakes/steps.ts';
import { hasContainers, startWithComputers, withoutDesktop } from './containers.ts';
import { startSite } from './site.ts';

/**
 * Spread into polls that wait for a container, a browser or a run of the agent: they look ten
 * times a second for up to two minutes. Polls without it keep the test runner's own limits, and
 * suit what should follow almost at once.
 */
const PATIENCE = { timeout: 120_000, interval: 100 };
/**
 * A path inside the container. ENV hands it to the agent's side, which adds one line of JSON for
 * each tool call, and `answers` reads the file back through `sh`.
 */
const TOOL_LOG = '/home/norv/Downloads/tools.log';
/** 60 ms, so that every wait has ended before the test decides. */
const SHORT_WAIT = { NORV_WAIT_MIN: '0.001' };

/**
 * Completes the short name of a tool: `browser('click')` gives a step for
 * `mcp__browser__browser_click`.
 */
const browser = (tool: string, input = {}) => toolStep(`mcp__browser__browser_${tool}`, input);
/**
 * The target finds the button on the page, while `element` is only its description for people.
 * That description reappears in the title of the approval card in the Codex test.
 */
const CLICK = browser('click', { element: 'Jetzt bestellen', target: '#order' });
const TAKEOVER = ownToolStep('request_takeover', { reason: 'Bitte den Code eintippen' });
const RESULT = ownToolStep('report_result', { title: 'Fertig', content: 'Erledigt.' });

/**
 * Ben takes part only through his chat, where he delegates, so no test needs a desktop of his.
 */
const ENV = {
  NORV_CONTAINER_ENV: 'FAKE_TOOL_LOG',
  FAKE_TOOL_LOG: TOOL_LOG,
  NORV_WARM_CHAT_MIN: '0',
  NORV_COMPUTER_DOCKER_ARGS: withoutDesktop('Ben').join(' '),
};

/** Starts a daemon with the agent Ben, who gives others their tasks. */
async function startOffice(more: Record<string, string> = {}) {
  // `more` comes last and so wins over ENV. The finished set is returned too, because a restart
  // has to give the new daemon exactly the same settings.
  const env = { ...ENV, NORV_ROOT: inject('installation'), ...more };
  const daemon = await startWithComputers({ env });
  return { env, daemon, ben: await hire(daemon, 'Ben') };
}

/** Hires an agent with a running computer. The stand-ins play her tasks. */
async function withAgent(office: ReturnType<typeof startOffice>, name: string, settings: object = {}) {
  // The office arrives as a promise, so several tests can share one start. Awaiting it twice gives
  // the same daemon. Only `daemon` is a `let`, since `restart` replaces it.
  const { env, ben } = await office;
  let { daemon } = await office;
  const { instance, dataDir } = daemon;
  // `get` and `post` look up `daemon` at each call, so they reach the new process after a restart.
  // They drop the HTTP status: a refused request shows only in a body that doesn't match.
  const get = async <T>(path: string) => (await daemon.api<T>('GET', path)).body;
  const post = async <T>(path: string, body = {}) => (await daemon.api<T>('POST', path, body)).body;
  const { agent, chat } = await hire(daemon, name);
  await daemon.api('PATCH', `/api/agents/${agent.id}`, settings);
  const computer = (what: string, body = {}) => post(`/api/computer/${agent.id}/${what}`, body);
  const sh = (script: string) => instance.sh(agent.id, script);
  // On a busy machine the first start can run into its time limit.
  await expect.poll(() => computer('start'), PATIENCE).toMatchObject({ status: 'running' });
  // Desktops are heavy, so none keeps running during the next test.
  onTestFinished(async () => void (await computer('stop')));

  /** An agent in a chat with tools creates no task for itself, so a colleague asks for it. */
  async function startTask(...steps: string[]) {
    // A shared office may still hold tasks of an earlier test. The new task is therefore the first
    // one whose id was not there before the order went out, so nothing else may create a task
    // between these two looks.
    const known = (await get<Task[]>('/api/tasks')).map(({ id }) => id);
    // The steps become the text of the task, one per line. A `#next` among them ends the part for
    // one run, and what follows it is kept for the run after.
    const order = delegateStep(name, 'Einkauf', steps.join('\n'));
    await post(`/api/chats/${ben.chat.id}/messages`, { text: order });
    const created = async () => (await get<Task[]>('/api/tasks')).find(({ id }) => !known.includes(id));
    const { id } = await vi.waitUntil(created, PATIENCE);
    const details = () => get<{ task: Task; messages: Message[] }>(`/api/tasks/${id}`);
    const until = (state: Partial<Task>) =>
      expect.poll(async () => (await details()).task, PATIENCE).toMatchObject(state);
    // Finds the first message whose card has this type and is still open. A card that is no longer
    // open is passed over, so a second call can wait for the next card of the same type. The check
    // with `in` is needed because not every card has a status.
    const card = async <T extends CardType>(type: T) => {
      const isOpen = ({ card }: Message) => card?.type === type && 'status' in card && card.status === 'open';
      const message = await vi.waitUntil(async () => (await details()).messages.find(isOpen), PATIENCE);
      return message as Message & { card: CardOf<T> };
    };
    return { id, until, card };
  }

  return {
    // A function, because a test that took the daemon itself would still hold the killed one after
    // a restart.
    daemon: () => daemon,
    agent,
    chat,
    get,
    post,
    computer,
    sh,
    startTask,
    // SIGKILL leaves the daemon no time to tidy up. The next one gets the same data folder and the
    // same containers, so whatever a test finds afterwards must have been on disk or in a
    // container already.
    async restart() {
      await daemon.kill('SIGKILL');
      daemon = await startWithComputers({ env, dataDir, instance });
    },
    /** The answers that the agent's calls of a tool got. */
    async answers(tool: string): Promise<string[]> {
      // Every line has to be JSON, so an empty log throws here. Call it only after the agent has
      // used a tool. The answers keep the order of the calls, and the end of a tool's name is
      // enough to choose it.
      const lines = (await sh(`cat ${TOOL_LOG}`)).split('\n').map((line) => JSON.parse(line));
      return lines.filter(({ name }) => name.endsWith(tool)).map(({ output }) => output);
    },
    /** The prompts that the agent's Claude sessions got. */
    async prompts(): Promise<string[]> {
      // The `echo` puts a line break after each file, so that each line holds one session. The
      // prompts of all sessions end up in one list, in the order of the file names and not of
      // time.
      const sessions = await sh('for file in ~/.claude/sessions/*.json; do cat "$file"; echo; done');
      return sessions.split('\n').flatMap((line) => JSON.parse(line).prompts);
    },
    // The brackets keep the pattern from matching the shell that carries it in its own command
    // line. `pgrep` fails when it finds nothing, and `true` turns that into an empty answer.
    toolServers: () => sh('pgrep -af "[p]laywright-mcp"; true'),
  };
}

describe.runIf(hasContainers())('a task with a browser', () => {
  let shared: ReturnType<typeof startOffice> | undefined;
  // The first caller starts the office, and later ones get the same promise. Tests that restart
  // the daemon start an office of their own, so that they never pull it away from under another
  // test.
  const office = () => {
    shared ??= startOffice();
    // A second attempt would hire a second agent of the same name there, and no colleague could tell them apart.
    onTestFailed(() => {
      shared = undefined;
    });
    return shared;
  };

  test('asks for a takeover, gets the note, and leaves pictures', async () => {
    const { daemon, get, post, sh, startTask, answers, toolServers } = await withAgent(office(), 'Paula');
    const site = await startSite();
    const question = ownToolStep('ask_question', {
      question: 'Dieses Konto?',
      screen: { text: 'Geschäftskonto' },
    });
    const task = await startTask(
      browser('navigate', { url: site.url }),
      TAKEOVER,
      browser('snapshot'),
      question,
      RESULT,
    );
    await task.until({ status: 'waiting', step: 'braucht dich am Bildschirm: Bitte den Code eintippen' });
    // The joined text shows in a failure's message what the browser has answered instead.
    expect((await answers('browser_navigate')).join('\n')).toContain('Bestellung');

    // Click into the text field, as an agent does before it asks for a takeover. At first, the browser's address bar
    // has the focus.
    const clickField = async () => {
      // The pointer stops 10 pixels above its goal first. So each attempt really moves it, even
      // when the one before has left it at 400, 400.
      await sh('DISPLAY=:1 xdotool mousemove 400 390 mousemove 400 400 click 1');
      return site.state.fieldClicked;
    };
    await expect.poll(clickField, { ...PATIENCE, interval: 1000 }).toBe('yes');

    // Open the screen from the card in the chat. The first key already reaches it.
    const { chatId } = await task.card('takeover');
    // The page needs both permissions, because the test reads and writes the clipboard on the
    // person's side from a script, without a dialog.
    const page = await openPage(`${daemon().url}/#/chats/${chatId}`, {
      permissions: ['clipboard-read', 'clipboard-write'],
    });
    await page.getByRole('button', { name: 'Bildschirm übernehmen' }).click();
    await page.getByText('Du steuerst — der Agent wartet.').waitFor();
    const view = page.frameLocator('iframe');
    await view.locator('#status').waitFor({ state: 'hidden' });
    const keyboard = await page.context().newCDPSession(page);
    // Seven characters, each pressed and released once. The field must contain exactly these, so a
    // first key that got lost while the screen was connecting would fail the test.
    for (const key of 'Grüße €') {
      // `type` would insert letters without a key on a US keyboard, and press nothing.
      await keyboard.send('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key });
      await keyboard.send('Input.dispatchKeyEvent', { type: 'keyUp', key });
    }
    await expect.poll(() => site.state.text, PATIENCE).toBe('Grüße €');
    // Selects the whole field for the copy. The selection also makes the later paste replace the
    // old text: the field then holds `Code 4711` and not both texts.
    await page.keyboard.press('Control+a');
    // A slow computer needs a while for a copy, and each further press would begin it anew.
    let pressedAt = 0;
    // Runs at every look of the poll, but presses the keys only when 20 seconds have passed. As
    // `pressedAt` starts at 0, the first look presses at once, and two minutes leave room for
    // about six attempts.
    const copy = async () => {
      if (Date.now() - pressedAt > 20_000) {
        pressedAt = Date.now();
        await page.keyboard.press('Control+c');
      }
      return page.evaluate(() => navigator.clipboard.readText());
    };
    await expect.poll(copy, PATIENCE).toBe('Grüße €');
    await page.evaluate(() => navigator.clipboard.writeText('Code 4711'));
    await page.keyboard.press('Control+v');
    await expect.poll(() => site.state.text, PATIENCE).toBe('Code 4711');
    // Builds the drop inside the frame, with a file of three bytes, since no real file can be
    // dragged from outside the browser here.
    await view.locator('body').evaluate(() => {
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File(['abc'], 'Ausweis.txt'));
      window.dispatchEvent(new DragEvent('drop', { dataTransfer, cancelable: true }));
    });
    await view.getByText('„Ausweis.txt“ liegt in Downloads › Eingefügt').waitFor();
    // Leaves something in the container's clipboard that has to be gone after the hand-back.
    // `xclip` stays in the background to serve its text, and would keep the command's output open
    // without the redirection.
    await sh('echo geheim | DISPLAY=:1 xclip -selection clipboard -i >/dev/null 2>&1');
    await page.getByLabel('Notiz für den Agenten').fill('Ist drin');
    await page.getByRole('button', { name: 'Zurückgeben' }).click();
    // The frame changes to watching only once the screen is given back. Looking at the clipboard
    // before that could still find the text.
    await page.locator('iframe[src$="view_only=1"]').waitFor();
    expect(await sh('DISPLAY=:1 xclip -selection clipboard -o 2>/dev/null; true')).toBe('');

    const { id, card } = await task.card('question');
    // Lists with a single entry also show that the agent called each tool just once. The snapshot
    // comes after the takeover in the script, so it must see what the person has pasted.
    expect(await answers('request_takeover')).toEqual([expect.stringContaining('Notiz: Ist drin')]);
    expect(await answers('browser_snapshot')).toEqual([expect.stringContaining('Code 4711')]);
    await post(`/api/messages/${id}/answer`, { answer: 'Ja' });
    await task.until({ status: 'done' });

    const screens = () => get<Screen[]>(`/api/tasks/${task.id}/screens`);
    await expect.poll(screens).toContainEqual(expect.objectContaining({ title: 'Liest die Seite' }));
    const picture = await fetch(`${daemon().url}/api/screens/${card.screenId}`);
    expect(picture.headers.get('content-type')).toBe('image/jpeg');
    // The tool server belongs to the task and may need a moment to end after it, hence the poll.
    await expect.poll(toolServers).toBe('');
    expect(daemon().complaints()).toBe('');
  });

  test('gets exactly one new run for a late hand-back, also after a restart, and so does a chat', async () => {
    const { chat, get, post, computer, startTask, restart, prompts } = await withAgent(
      startOffice(SHORT_WAIT),
      'Paula',
    );
    // Three runs: the first asks for a takeover, the hand-back `spät` starts the second, which
    // asks again, and `nach Neustart` starts the third, which reports the result.
    const task = await startTask(TAKEOVER, '#next', TAKEOVER, '#next', RESULT);
    for (const note of ['spät', 'nach Neustart']) {
      await task.card('takeover');
      await task.until({ step: 'wartet auf dich' });
      await computer('takeover');
      // Restarts between takeover and hand-back, so the new daemon must still know who has the
      // screen and which task waits for it.
      if (note === 'nach Neustart') await restart();
      await computer('hand-back', { note });
    }
    await task.until({ status: 'done' });

    const messages = async () => JSON.stringify(await get(`/api/chats/${chat.id}/messages`));
    await post(`/api/chats/${chat.id}/messages`, { text: `Los\n---\n${TAKEOVER}\n#say Ich warte.` });
    // This reply comes after the takeover call in the script. Once it is there, the short wait is
    // over and the hand-back is a late one for the chat too.
    await expect.poll(messages, PATIENCE).toContain('"text":"Ich warte."');
    await computer('hand-back', { note: 'im Chat' });
    // Cuts the note out of a prompt: `zurückgegeben. Notiz: spät. Prüfe` gives `spät`. Prompts
    // without a note give nothing. A second run for the same hand-back would put its note into the
    // list twice.
    const notes = async () =>
      (await prompts()).flatMap((text) => /zurückgegeben\. Notiz: (.*?)\.? Prüfe/.exec(text)?.[1] ?? []);
    await expect
      .poll(async () => (await notes()).sort(), PATIENCE)
      .toEqual(['im Chat', 'nach Neustart', 'spät']);
  });

  test('waits with its click while the person has the screen, also after a restart, until they stop the computer', async () => {
    const petra = await withAgent(startOffice(), 'Petra', { level: 'L3' });
    const { daemon, computer, startTask, prompts, restart } = petra;
    const site = await startSite();
    const open = browser('navigate', { url: site.url });
    await (await startTask(open, RESULT)).until({ status: 'done' });
    await computer('takeover');
    // The first two runs only try the click. The third opens the page again before its click,
    // because the browser has been stopped by then.
    const task = await startTask(CLICK, '#next', CLICK, '#next', open, CLICK, RESULT);
    const waiting = { status: 'waiting', step: 'wartet: du steuerst gerade den Bildschirm' } as const;
    await task.until(waiting);
    await restart();
    // One prompt of the first task and two of this one: its first run, and the run after the
    // restart. The run after the stop makes it four.
    await expect.poll(prompts, PATIENCE).toHaveLength(3);
    await task.until(waiting);
    expect(site.state.clicked).toBeUndefined();
    await computer('stop');
    await task.until({ status: 'done' });
    expect(site.state.clicked).toBe('yes');
    expect(await prompts()).toHaveLength(4);
    expect(daemon().complaints()).toBe('');
  });

  test('keeps its form while others use the browser, and sends it once, also after a restart', async () => {
    const nora = await withAgent(startOffice(), 'Nora');
    const { chat, get, post, startTask, answers, restart } = nora;
    const [form, other, third] = [await startSite(), await startSite(), await startSite()];
    const type = (text: string) => browser('type', { element: 'Text', target: 'textarea', text });
    const openTab = browser('tabs', { action: 'new' });
    const order = ownToolStep('announce', { effect: 'money', title: 'Bestellen', wording: '49,90 €' });
    // The tabs have no fixed order, and a click on another task's page is refused.
    const search = [0, 1, 2].flatMap((index) => [browser('tabs', { action: 'select', index }), CLICK]);
    const ordering = [browser('navigate', { url: form.url }), type('Anna'), order];
    // The first call of the next run only tells what was written in the chat meanwhile.
    const list = browser('tabs', { action: 'list' });
    const task = await startTask(...ordering, '#next', order, order, CLICK, list, ...search, RESULT);
    const { id } = await task.card('approval');

    // The question stays unanswered to the end, so this task is still unfinished while the first
    // one sends its form.
    const open = browser('navigate', { url: other.url });
    const question = ownToolStep('ask_question', { question: 'Welche Farbe?' });
    const second = await startTask(open, openTab, open, type('Ben'), question);
    await second.card('question');
    await restart();
    const openThird = browser('navigate', { url: third.url });
    const text = [openThird, openTab, openThird, type('Chat'), '#say Steht drin.'].join('\n');
    await post(`/api/chats/${chat.id}/messages`, { text });
    const messages = async () => JSON.stringify(await get(`/api/chats/${chat.id}/messages`));
    await expect.poll(messages, PATIENCE).toContain('"text":"Steht drin."');
    expect([form, other, third].map(({ state }) => state.text)).toEqual(['Anna', 'Ben', 'Chat']);

    await post(`/api/messages/${id}/approve`);
    await task.until({ status: 'done' });
    // Only the answer to a click that was carried out contains the code of the click. Refused ones
    // are answered too, and must not count.
    const clicks = (await answers('browser_click')).filter((answer) => answer.includes('.click()'));
    expect(clicks).toHaveLength(1);
    expect([form.state, other.state.clicked]).toEqual([
      { loaded: 'yes', text: 'Anna', clicked: 'yes' },
      undefined,
    ]);
  });

  test('on Codex gets a card for its click, and leaves no tool server behind', async () => {
    const lena = await withAgent(office(), 'Lena', { harness: 'codex', level: 'L0' });
    const { post, startTask, answers, toolServers } = lena;
    const login = await lena
      .daemon()
      .api('PUT', '/api/harness/codex/api-key', { key: `sk-${'test'.repeat(12)}` });
    expect(login.status).toBe(200);
    const site = await startSite();
    // Tries the same click by way of free code, which would need no approval card. The tool has to
    // be unknown to the agent.
    const unsafe = browser('run_code_unsafe', { code: 'async (page) => page.click("#order")' });
    const task = await startTask(
      browser('navigate', { url: site.url }),
      unsafe,
      CLICK,
      browser('snapshot'),
      RESULT,
    );
    const { id, card } = await task.card('approval');
    expect(card.title).toContain('Jetzt bestellen');
    // Shows that the search finds a running tool server. Without this, the empty answers further
    // down would prove nothing.
    expect(await toolServers()).not.toBe('');
    await post(`/api/messages/${id}/reject`);
    await task.until({ status: 'done' });
    expect(await answers('browser_click')).toEqual([expect.stringMatching(/^Der Nutzer hat abgelehnt/)]);
    expect(await answers('run_code_unsafe')).toEqual([expect.stringMatching(/Unbekanntes/)]);
    expect(await answers('browser_snapshot')).toEqual([expect.stringContaining('Ihre Bestellung')]);
    expect(site.state).toEqual({ loaded: 'yes' });
    await expect.poll(toolServers).toBe('');

    // The script has no result and ends in a wait of ten minutes, so only the cancelling can end
    // this task while its tool server is in use.
    const cancelled = await startTask(CLICK, browser('wait_for', { time: 30 }), '#wait 600000');
    await post(`/api/messages/${(await cancelled.card('approval')).id}/approve`);
    await expect.poll(() => site.state.clicked).toBe('yes');
    // The rejected click of the first task and the approved one of this task.
    await expect.poll(() => answers('browser_click')).toHaveLength(2);
    await post(`/api/tasks/${cancelled.id}/cancel`);
    await expect.poll(toolServers).toBe('');
    expect(lena.daemon().complaints()).toBe('');
  });
});
