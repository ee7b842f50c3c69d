/** The quick call and its settings, against a real daemon. Only the desktop app is played. */

import { spawnSync } from 'node:child_process';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { inflateSync } from 'node:zlib';
import type { QuickCallChanges, QuickCallSettings } from '@norv/shared/installation/desktop-bridge';
import type { Agent } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { enrolWakeWord } from '../../web/src/call/wake/enrolment.ts';
import { hire } from '../daemon/requests.ts';
import { type TestDaemon, WITH_COMMAND_LINE } from '../daemon/start.ts';
import { type PlayedDesktop, playDesktop } from '../fakes/daemon/desktop-bridge.ts';
import { type FakeSpeech, startSpeech } from '../fakes/services/speech.ts';
import { heardSpeech, spokenInOneGo } from '../fakes/voice.ts';
import { scratchFolder } from '../scratch-folder.ts';
import {
  type CallTraffic,
  countOpenAudio,
  giveMicrophone,
  playWav,
  watchCalls,
} from './support/microphone.ts';
import { blankPage, type PageOptions, SIZES, startWithPage } from './support/page.ts';
import { playRecogniser } from './support/recogniser.ts';
import { openSettings } from './support/settings.ts';

/** The size of the desktop app's panel. */
const PANEL = { width: 380, height: 620 };
/**
 * Has the form of a failed request: an object with an error where the model's bytes would be.
 */
const NO_MODEL = { error: 'Das Sprachmodell ist noch nicht freigegeben.' };

interface CallSetup {
  daemon: TestDaemon;
  speech: FakeSpeech;
  ada: Agent;
  ben: Agent;
}

/**
 * The speech service must run first, because the daemon learns its address only through the
 * environment at its start. Both agents are hired one after the other, and their order decides
 * nothing that the tests state explicitly.
 */
async function startCallSetup(): Promise<CallSetup> {
  const speech = await startSpeech();
  onTestFinished(() => speech.close());
  const daemon = await startWithPage({ env: { ...WITH_COMMAND_LINE, NORV_OPENAI_URL: speech.url } });
  await daemon.api('PUT', '/api/speech/key', { key: `sk-${'test'.repeat(6)}` });
  const { agent: ada } = await hire(daemon, 'Ada', { role: 'Rechnet und plant' });
  const { agent: ben } = await hire(daemon, 'Ben', { role: 'Schreibt' });
  return { daemon, speech, ada, ben };
}

/** Plays the settings that the desktop app stores. Both its windows share them. */
function storedSettings(wakeword: Partial<QuickCallSettings['wakeword']> = {}) {
  const settings: QuickCallSettings = {
    shortcut: 'Control+Alt+Space',
    agent: 'last',
    corner: 'right',
    // Long enough for a busy machine.
    followUpSeconds: 600,
    lastAgentId: null,
    platform: 'linux',
    shortcutActive: true,
    wakeword: { enabled: false, sensitivity: 'normal', templates: [], pauseOnBattery: true, ...wakeword },
    listenPaused: null,
  };
  // Hands out the object itself and not a copy, so a change made by one page is seen by another
  // page that was opened with the same store.
  return {
    current: settings,
    // The wake word's settings are merged separately, because Object.assign is shallow and would
    // replace the whole nested object. Changing only its sensitivity would then lose the
    // templates. An undefined wakeword is ignored.
    update({ wakeword, ...others }: QuickCallChanges): QuickCallSettings {
      Object.assign(settings, others);
      Object.assign(settings.wakeword, wakeword);
      return settings;
    },
  };
}

interface OpenedPage {
  page: Page;
  desktop: PlayedDesktop;
  call: CallTraffic;
  /** The lines that the page has written to the console. */
  log: string[];
}

interface OpenOptions extends PageOptions {
  /**
   * Passing the same store to two pages makes them windows of one desktop app. Without it, a page
   * gets its own default settings.
   */
  stored?: ReturnType<typeof storedSettings>;
  /** The text that the speech recogniser returns for every recording. Without it, there is no speech model. */
  recogniser?: string;
}

/**
 * Prepares the microphone, recogniser, call recording, console log and desktop app before it loads
 * the address. The app may use them while it starts, so moving the navigation up would miss early
 * calls or log lines.
 */
async function openApp(address: string, options: OpenOptions = {}): Promise<OpenedPage> {
  const { stored = storedSettings(), recogniser, ...pageOptions } = options;
  const page = await blankPage(pageOptions);
  await giveMicrophone(page);
  if (recogniser) await playRecogniser(page, recogniser);
  // Turn off 3D. Without a graphics card, drawing the figure would make the page miss the first words.
  await page.addInitScript(() => {
    HTMLCanvasElement.prototype.getContext = () => null;
  });
  const call = watchCalls(page);
  const log: string[] = [];
  page.on('console', (line) => log.push(line.text()));
  const desktop = await playDesktop(page, {
    quickCall: {
      // A function, so each request gets the settings as they are at that moment.
      settings: () => stored.current,
      updateSettings: (changes: QuickCallChanges) => stored.update(changes),
      onOpen: () => {},
      onCloseRequest: () => {},
      onState: () => {},
      close: () => {},
      rememberAgent: (agentId: string) => void Object.assign(stored.current, { lastAgentId: agentId }),
      setInteractive: () => {},
      openInMain: () => {},
      holdListening: () => {},
      saveRecordings: () => null,
      // A single byte is enough, because the recogniser is played and does not read a real model.
      voskModel: () => (recogniser ? new Uint8Array([1]) : NO_MODEL),
      // A recognised wake word makes the desktop app open the panel, so the played one sends the
      // matching event back. The constant is used inside its own definition, which works because
      // this runs only after the assignment.
      wakeword: () => void desktop.emit('quickCall.onOpen', { agentId: null, via: 'wakeword' }),
    },
  });
  await page.goto(address);
  return { page, desktop, call, log };
}

/** Opens the panel's page, which is hidden until the desktop app opens it. */
async function openPanel({ daemon }: CallSetup, options: OpenOptions = {}): Promise<OpenedPage> {
  const opened = await openApp(`${daemon.url}/#/quick-call`, { viewport: PANEL, ...options });
  // Waits for the element to exist, not to be visible, since the panel stays hidden until an event
  // opens it.
  await opened.page.locator('.quick-call').waitFor({ state: 'attached' });
  return opened;
}

const pressShortcut = ({ desktop }: OpenedPage) =>
  desktop.emit('quickCall.onOpen', { agentId: null, via: 'shortcut' });
/**
 * Drops the name of each call and keeps its arguments, as in ["call", true]: who holds the
 * listening, and whether it begins or ends.
 */
const heldKeys = ({ desktop }: OpenedPage) =>
  desktop.calls.filter(([name]) => name === 'quickCall.holdListening').map((call) => call.slice(1));

/** Resolves when the microphone has been open for a moment, because the page first measures the background noise. */
const hasListened = (page: Page) =>
  page.waitForFunction(() => {
    const contexts = window.testAudio.contexts.filter(({ state }) => state !== 'closed');
    // The length must be checked too, because every() is true for an empty list and a page without
    // a microphone would count as listening.
    return contexts.length > 0 && contexts.every(({ currentTime }) => currentTime > 0.7);
  });

/** For tests in which speech is heard: it runs in real time, and a busy machine stretches it or loses a part. */
const HEARD = { retry: 2 };

test('a typed question is answered as text only; the text goes along to the next agent and into the chat', async () => {
  const setup = await startCallSetup();
  const stored = storedSettings();
  const opened = await openPanel(setup, { stored });
  const { page, desktop, call } = opened;
  for (const colorScheme of ['light', 'dark'] as const) {
    await page.emulateMedia({ colorScheme });
    // Around the closed panel the desktop must show through, in both colour schemes. A background
    // colour on the page would appear as a box on the screen.
    expect(isTransparent(await page.screenshot({ omitBackground: true }))).toBe(true);
  }

  await pressShortcut(opened);
  const field = page.getByRole('textbox', { name: /^Nachricht an / });
  await expect.poll(() => field.evaluate((element) => element === document.activeElement)).toBe(true);
  await page.keyboard.type('@ada Wie ist der Plan?');
  await page.getByRole('textbox', { name: 'Nachricht an Ada' }).waitFor();
  // The mention chooses the agent and is then taken out of the text, so Ada does not receive it.
  expect(await field.inputValue()).toBe('Wie ist der Plan?');
  await page.keyboard.press('Enter');
  await page.getByText('Du schreibst „Wie ist der Plan?“.').waitFor();
  // A typed question gets no spoken answer, so no sentence may have come over the call.
  expect(call.received.filter(({ type }) => type === 'sentence')).toEqual([]);

  await page.keyboard.type('Und morgen?');
  // Tab moves on to the next agent and keeps the unsent text.
  await page.keyboard.press('Tab');
  await page.getByRole('textbox', { name: 'Nachricht an Ben' }).waitFor();
  expect(await field.inputValue()).toBe('Und morgen?');
  await expect.poll(() => call.received.filter(({ type }) => type === 'ready').length).toBeGreaterThan(2);
  const chats = await setup.daemon.api<{ chats: { id: string; agentId: string }[] }>('GET', '/api/state');
  const bensChat = chats.body.chats.find(({ agentId }) => agentId === setup.ben.id);
  // Opened in the same browser context, so both windows share their storage, as those of the
  // desktop app do.
  const main = await page.context().newPage();
  await main.goto(`${setup.daemon.url}/#/chats/${bensChat?.id}`);
  await main.locator('main textarea').waitFor();
  await page.keyboard.press('Control+Enter');
  await expect.poll(() => desktop.calls.at(-1)?.[0]).toBe('quickCall.openInMain');
  expect(desktop.calls.at(-1)?.[1]).toBe(`/chats/${bensChat?.id}`);
  // The main window shows this chat already, and gets the focus.
  await main.evaluate(() => window.dispatchEvent(new Event('focus')));
  await expect.poll(() => main.locator('main textarea').inputValue()).toBe('Und morgen?');
  await main.close();
  const closings = () => desktop.calls.filter(([name]) => name === 'quickCall.close').length;
  expect(closings()).toBe(1);
  // After closing, no microphone track and no audio context may remain open.
  await expect.poll(() => countOpenAudio(page)).toEqual({ tracks: 0, contexts: 0 });

  await pressShortcut(opened);
  await page.getByRole('textbox', { name: 'Nachricht an Ben' }).waitFor();
  // Pressing the shortcut again while the panel closes keeps it open, also when the desktop app answers late.
  const settings = () => new Promise((resolve) => setTimeout(resolve, 600, stored.current));
  desktop.answer({ quickCall: { settings } });
  await desktop.emit('quickCall.onCloseRequest', null);
  await pressShortcut(opened);
  await expect.poll(() => page.locator('.quick-call').getAttribute('data-open')).toBe('true');
  // Still one closing in total: the second press has cancelled the one that was under way.
  expect(closings()).toBe(1);
  // The panel closes when its agent is deleted.
  await setup.daemon.api('DELETE', `/api/agents/${setup.ben.id}`);
  await expect.poll(closings).toBe(2);
});

test('text that a busy agent did not receive returns to the field, and the panel stays open', async () => {
  const setup = await startCallSetup();
  const stored = storedSettings();
  stored.update({ agent: setup.ada.id });
  // A call in the full window makes Ada busy, so the daemon will turn the panel's call away.
  const full = await openApp(`${setup.daemon.url}/#/call/${setup.ada.id}`);
  await expect.poll(() => full.call.received.some(({ type }) => type === 'ready')).toBe(true);
  expect(heldKeys(full)).toEqual([['call', true]]);

  const panel = await openPanel(setup, { stored });
  // The page's timers follow the test from here on, so half a minute of waiting costs no real
  // time.
  await panel.page.clock.install();
  // Delay the daemon's answer until the text has been sent.
  let answer = () => {};
  const isTyped = new Promise<void>((resolve) => {
    answer = resolve;
  });
  await panel.page.routeWebSocket(/\/call\?mode=quick-call$/, (socket) => {
    const server = socket.connectToServer();
    // Handling the close event stops Playwright from passing it on by itself. The page learns of
    // the refusal only after answer() has run, when one text is sent and another half typed.
    server.onClose(
      (code, reason) => void isTyped.then(() => socket.close({ code: code ?? 1000, reason: reason ?? '' })),
    );
  });
  await pressShortcut(panel);
  const field = panel.page.getByRole('textbox');
  await field.fill('Erster Satz.');
  await field.press('Enter');
  await field.fill('Zweiter');
  answer();
  await panel.page.getByText('Du bist gerade in einem Anruf — ruf danach noch mal.').waitFor();
  // The undelivered text goes in front of what has been typed since, joined by a space, so nothing
  // is lost and the order stays.
  expect(await field.inputValue()).toBe('Erster Satz. Zweiter');
  await field.press('Enter');
  await panel.page.getByText('Nicht verbunden — dein Text bleibt stehen. Ruf gleich noch mal.').waitFor();
  // As long as text stands in the field, the panel must not close by itself, even after half a
  // minute.
  await panel.page.clock.runFor(30_000);
  expect(await field.inputValue()).toBe('Erster Satz. Zweiter');
  // With an empty field nothing is left to protect, and the panel closes within the next ten
  // seconds.
  await field.fill('');
  await panel.page.clock.runFor(10_000);
  await expect.poll(() => panel.desktop.calls.at(-1)?.[0]).toBe('quickCall.close');
});

test('a text that was sent before the daemon was ready is carried out, although Esc has closed the panel', async () => {
  const setup = await startCallSetup();
  const stored = storedSettings();
  stored.update({ agent: setup.ada.id });
  const panel = await openPanel(setup, { stored });
  // The call never connects.
  await panel.page.routeWebSocket(/\/call\?mode=quick-call$/, () => {});
  await pressShortcut(panel);
  const field = panel.page.getByRole('textbox');
  await field.fill('Bestell zehn Stühle');
  await field.press('Enter');
  // Escape comes while the text still waits for a connection that will not be made, so it has to
  // reach the chat in another way.
  await field.press('Escape');
  const { body } = await setup.daemon.api<{ chats: { id: string; agentId: string }[] }>('GET', '/api/state');
  const chat = body.chats.find(({ agentId }) => agentId === setup.ada.id);
  // Counts the matching messages instead of looking for one, so a text that was delivered twice is
  // not mistaken for success.
  const sent = async () => {
    const messages = await setup.daemon.api<Message[]>('GET', `/api/chats/${chat?.id}/messages`);
    return messages.body.filter(({ text }) => text === 'Bestell zehn Stühle').length;
  };
  await expect.poll(sent).toBe(1);

  // The main window has the text if the daemon refuses it.
  await panel.page.route(/\/messages$/, (route) => route.fulfill({ status: 400, json: { error: 'Voll' } }));
  await pressShortcut(panel);
  await field.fill('Und einen Tisch');
  await field.press('Enter');
  await field.press('Escape');
  const main = await panel.page.context().newPage();
  await main.goto(`${setup.daemon.url}/#/chats/${chat?.id}`);
  const composer = main.locator('main textarea');
  const refused = async () => {
    // Gives the window the focus at every attempt, because the refused text may be stored only
    // after the first one.
    await main.evaluate(() => window.dispatchEvent(new Event('focus')));
    return composer.inputValue();
  };
  await expect.poll(refused).toBe('Und einen Tisch');
});

test(
  'the wake word opens the panel, and the question after it is heard from its first syllable',
  HEARD,
  async () => {
    const setup = await startCallSetup();
    // Five variants of the wake word, numbered by index, from which the templates are made.
    const takes = Array.from({ length: 5 }, (_, index) => heardSpeech('Hey Norv', index));
    const { templates } = enrolWakeWord(takes);
    const wakeword = { enabled: true, templates };
    const question = 'wie spät ist es denn jetzt?';
    // Wake word and question are one recording without a pause. The question's beginning is
    // therefore spoken before the panel can have opened a call.
    const phrase = spokenInOneGo(['Hey Norv', question], 7);

    // A recogniser that hears something else refuses the hit.
    const refusing = await openPanel(setup, { stored: storedSettings(wakeword), recogniser: '[unk]' });
    // The joined log must show the recogniser ready before listening begins, otherwise the
    // recording could be judged without it.
    await expect.poll(() => refusing.log.join()).toMatch(/Spracherkennung bereit.*Rufwort: hört zu/);
    await hasListened(refusing.page);
    await playWav(refusing.page, phrase);
    await expect.poll(() => refusing.log.join()).toContain('Spracherkennung lehnt ab');
    expect(refusing.desktop.calls.some(([name]) => name === 'quickCall.wakeword')).toBe(false);
    // Ends the first page completely, so that it does not go on listening beside the second.
    await refusing.page.context().close();

    const panel = await openPanel(setup, { stored: storedSettings(wakeword) });
    const { page, desktop } = panel;
    let calls = 0;
    // The daemon is ready six seconds after the panel has opened.
    await page.routeWebSocket(/\/call\?mode=quick-call$/, (socket) => {
      calls++;
      const server = socket.connectToServer();
      const isReady = new Promise((resolve) => setTimeout(resolve, 6000));
      // Delays only what the daemon sends, counted from the connection, while the page's own
      // messages pass at once. The page must keep the sound until it hears that the call is ready.
      server.onMessage((message) => void isReady.then(() => socket.send(message)));
    });
    await expect.poll(() => countOpenAudio(page)).toEqual({ tracks: 1, contexts: 1 });
    // While listening is paused, the microphone is closed.
    await desktop.emit('quickCall.onState', {
      ...storedSettings(wakeword).current,
      listenPaused: 'auf Akku',
    });
    await expect.poll(() => countOpenAudio(page)).toEqual({ tracks: 0, contexts: 0 });
    await desktop.emit('quickCall.onState', storedSettings(wakeword).current);
    await expect.poll(() => countOpenAudio(page)).toEqual({ tracks: 1, contexts: 1 });
    // A headset is unplugged, and the panel goes on with another microphone.
    await hasListened(page);
    const opened = await page.evaluate(() => window.testAudio.tracks.length);
    // Dispatched by hand, since the browser's test microphone cannot be unplugged.
    await page.evaluate(() => window.testAudio.tracks.at(-1)?.dispatchEvent(new Event('ended')));
    // The list of tracks also keeps the ended ones, so a longer list means that another microphone
    // was opened.
    await page.waitForFunction((count) => window.testAudio.tracks.length > count, opened);
    await expect.poll(() => countOpenAudio(page)).toEqual({ tracks: 1, contexts: 1 });
    // Listening for the wake word, pausing and changing the microphone must all work without
    // starting a call.
    expect(calls).toBe(0);

    await hasListened(page);
    // Queued before the sound is played, so that it is ready when the speech service is asked. The
    // part after the dashes is Ada's or Ben's scripted reply.
    setup.speech.transcripts.push('Wie spät ist es denn jetzt?\n---\n#say Gleich Mittag.');
    await playWav(page, phrase);
    await page.getByText('Gleich Mittag.', { exact: true }).waitFor();
    const [utterance] = setup.speech.utterances;
    if (!utterance) throw new Error('Nothing was recognised');
    expect(calls).toBe(1);
    // Compares the sound that reached the speech service with the start of the question. Had the
    // first syllable been cut off, no part of the recording would match it well enough.
    expect(likeness(utterance, spokenInOneGo([question], 7))).toBeGreaterThan(0.8);
  },
);

test(
  'five recordings teach the wake word, the test hears it, and a recogniser that never hears it is not used',
  HEARD,
  async () => {
    const setup = await startCallSetup();
    const stored = storedSettings();
    const opened = await openApp(setup.daemon.url, { stored, recogniser: 'hallo', viewport: SIZES.desktop });
    const { page } = opened;
    const dialog = await openSettings(page, 'Zuruf');
    const speakTake = async (take: number) => {
      // The counter must show this take before anything is played, or the sound would fall between
      // two recordings.
      await dialog.getByText(`Sag „Hey Norv“ (${take}/5)`).waitFor();
      await hasListened(page);
      await playWav(page, spokenInOneGo(['Hey Norv'], take));
    };

    // Close the settings in the middle of a recording.
    await dialog.getByRole('button', { name: 'Einsprechen' }).click();
    // Stops while the third of five recordings is awaited, which is the state that Escape has to
    // clean up.
    for (const take of [1, 2]) await speakTake(take);
    await dialog.getByText('Sag „Hey Norv“ (3/5)').waitFor();
    await page.keyboard.press('Escape');
    await dialog.waitFor({ state: 'hidden' });
    await expect.poll(() => countOpenAudio(page)).toEqual({ tracks: 0, contexts: 0 });
    expect(heldKeys(opened).at(-1)).toEqual(['settings', false]);
    // Two finished takes are not a usable set, so nothing of them may be stored.
    expect(stored.current.wakeword.templates).toEqual([]);

    await openSettings(page, 'Zuruf');
    // Escape ends the capture of a shortcut, and not the settings.
    await dialog.getByRole('button', { name: 'Ändern' }).click();
    await page.keyboard.press('Escape');
    await dialog.getByRole('button', { name: 'Ändern' }).click();
    await page.keyboard.press('Control+Shift+K');
    await dialog.getByText('Strg+Umschalt+K').first().waitFor();

    await dialog.getByRole('button', { name: 'Einsprechen' }).click();
    for (const take of [1, 2, 3, 4, 5]) await speakTake(take);
    await dialog.getByText(/^Streuung 0\.\d{3} · Schwelle 0\.\d{3}$/).waitFor();
    expect(await dialog.getByRole('switch', { name: 'Zuruf per Stimme' }).isChecked()).toBe(true);
    await dialog.getByText(/^Das Sprachmodell erkennt „Hey Norv“ bei dir nicht/).waitFor();
    // The played recogniser returns "hallo" for each recording and so never confirms the wake
    // word. Storing confirm: false lets the templates decide alone, while the wake word stays
    // enabled.
    expect(stored.current.wakeword).toMatchObject({ enabled: true, confirm: false });

    await dialog.getByRole('button', { name: '10 s testen' }).click();
    await dialog.getByText('lauscht … sag „Hey Norv“').waitFor();
    await hasListened(page);
    await playWav(page, spokenInOneGo(['Hey Norv'], 8));
    // A distance below 0.1 with a tick means that the spoken words matched the new templates.
    await dialog.getByText(/^0\.0\d\d ✓$/).waitFor();
    await expect.poll(() => heldKeys(opened).at(-1)).toEqual(['settings', false]);
    await page.context().close();

    // The same store carries the learned templates and the switched-off confirmation over to the
    // panel. If it still asked the recogniser, "hallo" would refuse each hit.
    const panel = await openPanel(setup, { stored, recogniser: 'hallo' });
    await expect.poll(() => countOpenAudio(panel.page)).toEqual({ tracks: 1, contexts: 1 });
    await hasListened(panel.page);
    // Repeat the words, as a person would. On a busy machine the browser's sound has gaps.
    const field = panel.page.getByRole('textbox');
    const call = async () => {
      await playWav(panel.page, spokenInOneGo(['Hey Norv'], 9));
      // A missed attempt is no failure yet: the timeout is swallowed, and the poll plays the words
      // again.
      await field.waitFor({ timeout: 5000 }).catch(() => {});
      return field.isVisible();
    };
    await expect.poll(call).toBe(true);
  },
);

test('a speech model that cannot be loaded leaves no worker, and replaces the stored one; the panel listens without it', async () => {
  const folder = scratchFolder('norv-model-');
  await mkdir(join(folder, 'model'));
  // A valid archive with nothing but an empty folder. It can be unpacked, yet yields no model that
  // could be loaded.
  const archive = new Uint8Array(spawnSync('tar', ['-cz', '-C', folder, 'model']).stdout);

  const setup = await startCallSetup();
  // Templates are needed although the model is broken, because the panel is expected to listen
  // with them alone.
  const { templates } = enrolWakeWord([1, 2, 3].map((index) => heardSpeech('Hey Norv', index)));
  const { page, desktop, log } = await openPanel(setup, {
    stored: storedSettings({ enabled: true, templates }),
  });
  const failures = () => log.filter((line) => line.startsWith('[zuruf] Sprachmodell nicht verfügbar')).length;
  // The first failure comes from the refused download. The archive is offered only afterwards, so
  // both kinds of failure are covered.
  await expect.poll(failures).toBe(1);
  desktop.answer({ quickCall: { voskModel: () => archive } });
  // The log belongs to the test and survives the reloads, so the number of failures adds up to two
  // and then three.
  for (const expected of [2, 3]) {
    await page.reload();
    await expect.poll(failures).toBe(expected);
    await expect.poll(() => page.workers().length).toBe(0);
    const models = await page.evaluate(listStoredModels);
    expect(models.length).toBeLessThanOrEqual(1);
    // The helper stores an entry named "old" after reading the list. The first round cannot find
    // it, so only the second shows that a new attempt clears away what was stored before.
    expect(models).not.toContain('old');
  }
  // One line for each of the two reloads: a broken archive is tried three times, the refused
  // download is not.
  expect(log.filter((line) => line.includes('Versuch 3')).length).toBe(2);
  expect(await countOpenAudio(page)).toEqual({ tracks: 1, contexts: 1 });
});

/** Runs in the page. Returns the models that the recogniser's library has stored, and then adds another. */
async function listStoredModels(): Promise<string[]> {
  // Defined inside because the function's source is sent to the browser, where nothing else from
  // here exists.
  const settled = <T>(request: IDBRequest<T>) =>
    new Promise<T>((resolve, reject) => {
      request.onsuccess = () => resolve(request.result);
      request.onerror = () => reject(request.error);
    });
  const opening = indexedDB.open('/vosk', 21);
  // Runs if the database does not exist yet or has a lower version. Then the store must be made
  // here, or the transaction below would fail.
  opening.onupgradeneeded = () => {
    opening.result.createObjectStore('FILE_DATA').createIndex('timestamp', 'timestamp');
  };
  const database = await settled(opening);
  const store = database.transaction('FILE_DATA', 'readwrite').objectStore('FILE_DATA');
  // The keys are read before the extra entry is written, so the result shows what the library
  // itself has left.
  const paths = await settled(store.getAllKeys());
  await settled(store.put({ timestamp: new Date(), mode: 0o40755 }, '/vosk/old'));
  database.close();
  // A path such as /vosk/old/file splits into an empty part, "vosk", "old" and "file", so index 2
  // is the model's name. The set reduces the many files of a model to one entry.
  return [...new Set(paths.map((path) => `${path}`.split('/')[2] ?? ''))];
}

/** Returns whether a PNG has no visible pixel. */
function isTransparent(png: Buffer): boolean {
  const data: Buffer[] = [];
  // Starts behind the eight bytes of the PNG signature. The loop itself sets no step, because
  // chunks differ in length.
  for (let offset = 8; offset < png.length; ) {
    const length = png.readUInt32BE(offset);
    if (png.toString('latin1', offset + 4, offset + 8) === 'IDAT') {
      data.push(png.subarray(offset + 8, offset + 8 + length));
    }
    // A chunk has four bytes each for length, type and checksum besides its data, which makes 12
    // plus the length to the next one.
    offset += 12 + length;
  }
  // Skip the first byte of each row, which is the number of the PNG filter.
  const rowSize = 1 + 4 * png.readUInt32BE(16);
  // The image data may be split over several chunks but is one compressed stream, so it is joined
  // before unpacking. A panel 380 pixels wide has rows of 1 + 4 × 380 = 1521 bytes, and bytes 0,
  // 1521, 3042 and so on are skipped.
  return inflateSync(Buffer.concat(data)).every((byte, index) => byte === 0 || index % rowSize === 0);
}

/** Returns how similar the first syllable of a WAV file is to the best matching part of 24 kHz PCM, from 0 to 1. */
function likeness(pcm: Buffer, wav: Buffer): number {
  // Compare only low frequencies, which is enough and takes far less time.
  const coarse = (data: Buffer, rate: number) =>
    Array.from({ length: Math.floor((data.length / 2 / rate) * 2000) - 1 }, (_, index) => {
      // Averages the samples that fall into each step of 1/2000 second: 12 at 24 kHz, and 11 or 12
      // at 22.05 kHz. Afterwards both recordings have the same rate and can be compared sample by
      // sample.
      const start = Math.floor((index * rate) / 2000);
      const end = Math.floor(((index + 1) * rate) / 2000);
      let sum = 0;
      for (let i = start; i < end; i++) sum += data.readInt16LE(2 * i);
      return sum / (end - start);
    });
  const heard = coarse(pcm, 24_000);
  // The first 44 bytes are the header of the WAV file and not sound.
  const beginning = coarse(wav.subarray(44), 22_050);
  // Leading silence is skipped, because it would match any quiet place in the recording.
  const start = beginning.findIndex((value) => Math.abs(value) > 500);
  // 500 samples at 2 kHz are a quarter of a second.
  const wanted = beginning.slice(start, start + 500);
  const power = (values: number[]) => values.reduce((sum, value) => sum + value * value, 0);
  let best = 0;
  for (let offset = 0; offset + wanted.length <= heard.length; offset++) {
    // The first part is compared at exactly this offset, without a shift, since the loop tries
    // each offset anyway.
    let found = findNear(heard, wanted.slice(0, PART), offset, 0);
    // Most offsets do not match at all. Leaving them here saves the search for the remaining
    // parts.
    if (found.likeness < 0.6) continue;
    // Parts are weighted by their energy, so a loud part counts more than a nearly silent one.
    let sum = found.likeness * power(wanted.slice(0, PART));
    for (let done = PART; done < wanted.length; done += PART) {
      const part = wanted.slice(done, done + PART);
      // Each part is expected right behind the place where the one before was found, so a gap in
      // the sound moves all later parts along.
      found = findNear(heard, part, found.at + PART, MOST_SHIFT);
      sum += found.likeness * power(part);
    }
    // Dividing by the energy of the whole syllable brings the weighted sum back to the range from
    // 0 to 1.
    best = Math.max(best, sum / power(wanted));
  }
  return best;
}

/**
 * On a busy machine, the browser's sound loses or repeats some milliseconds. So each 62 ms of the syllable are searched
 * near the end of the ones before, up to 20 ms away. Both numbers count samples of 2 kHz.
 */
const PART = 125;
/**
 * 40 samples at 2 kHz are the 20 ms mentioned above.
 */
const MOST_SHIFT = 40;

/**
 * Returns the place near the expected one where the two pieces of sound have the most similar
 * shape. If nothing correlates positively, the expected place comes back with a likeness of 0.
 */
function findNear(heard: number[], part: number[], expected: number, shift: number) {
  let best = { at: expected, likeness: 0 };
  for (let at = Math.max(0, expected - shift); at <= expected + shift; at++) {
    const piece = heard.slice(at, at + part.length);
    const product = piece.reduce((sum, value, index) => sum + value * (part[index] ?? 0), 0);
    // The product is divided by both lengths, so loudness does not matter and only the shape
    // counts. The added 1 avoids a division by zero when a piece is silent or lies beyond the end.
    const likeness = product / (Math.hypot(...piece) * Math.hypot(...part) + 1);
    if (likeness > best.likeness) best = { at, likeness };
  }
  return best;
}
