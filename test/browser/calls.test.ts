/** Voice calls in the page, against a real daemon whose speech services are stand-ins. */

import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Effect } from '@norv/shared/records/approval';
import type { Chat } from '@norv/shared/records/chat';
import type { PairingCode } from '@norv/shared/records/pairing';
import { CEO_ID } from '@norv/shared/team/people';
import type { Locator, Page } from 'playwright-core';
import { expect, inject, onTestFinished, test } from 'vitest';
import { ensureCeo } from '../../server/src/services/ceo/index.ts';
import { asBuffer, asSamples, resample } from '../../server/src/services/voice/audio/pcm.ts';
import { wavFrom } from '../../server/src/services/voice/audio/wav.ts';
import { type TestDaemon, WITH_COMMAND_LINE } from '../daemon/start.ts';
import { startWithPeople } from '../fakes/people.ts';
import { startExpo } from '../fakes/services/expo.ts';
import { type FakeSpeech, spoken, startSpeech, tone } from '../fakes/services/speech.ts';
import { ownToolStep, pauseAt, toolStep } from '../fakes/steps.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { launch } from './support/launch.ts';
import { startLine } from './support/line.ts';
import {
  type CallTraffic,
  countOpenAudio,
  giveMicrophone,
  giveVoice,
  playWav,
  speak,
  watchCalls,
} from './support/microphone.ts';
import { blankPage, type PageOptions, SIZES, skipTour, startWithPage } from './support/page.ts';

/**
 * Samples per second of the 16-bit mono sound that the tests build and measure. One second is 24
 * 000 samples or 48 000 bytes, so an offset in bytes is twice the offset in samples.
 */
const RATE = 24_000;
/**
 * Eight sentences of 40 characters, numbered so that a test can tell from a subtitle how far the
 * answer has come. Tests that need a shorter answer take the first few; noteLastSentence looks for
 * number 8.
 */
const LONG_ANSWER = Array.from({ length: 8 }, (_, i) => `Das ist der Satz Nummer ${i + 1} einer Antwort.`);

/**
 * What a test needs around its calls. The speech service stays adjustable while a call runs: tests
 * queue transcripts, change the sound of the voice or let requests fail. Spreading the setup with
 * another daemon sends the page to a different address.
 */
interface CallSetup {
  daemon: TestDaemon;
  speech: FakeSpeech;
  agent: Agent;
  chat: Chat;
}

/**
 * Starts a daemon with one agent to call. The agent's voice is a soft tone, so that the echo detection never confuses
 * it with the person's speech.
 */
async function startCallSetup(env: Record<string, string> = {}): Promise<CallSetup> {
  const speech = await startSpeech();
  onTestFinished(() => speech.close());
  // The length of the sound follows the length of the text: a sentence of 40 characters lasts 40 ×
  // 0.05 = 2 s. That leaves a test time to talk over the long answer.
  speech.sound = (text) => softTone(text.length * 0.05);
  // The variables of the test come last, so they win over the defaults. The extra local host is
  // the name under which one test opens the page over plain http.
  const daemon = await startWithPage({
    env: { ...WITH_COMMAND_LINE, NORV_OPENAI_URL: speech.url, NORV_LOCAL_HOSTS: 'norvd.test', ...env },
  });
  // Speech recognition needs a key. A later test sets it to null to see what the call says then.
  await daemon.api('PUT', '/api/speech/key', { key: `sk-${'test'.repeat(6)}` });
  const values = { name: 'Ada', role: 'Rechnet und plant' };
  const made = await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', values);
  return { daemon, speech, ...made.body };
}

/**
 * All options except these two go on to blankPage, such as the viewport or touch. The prepare
 * function runs before the page is loaded, so it can add init scripts of its own.
 */
interface CallOptions extends PageOptions {
  prepare?: (page: Page) => Promise<unknown>;
  /** Whether the speech detection model loads. Without it, the microphone only measures the level. */
  withModel?: boolean;
}

/** Opens the chat and calls its agent with the button, since browsers play no sound before a click. */
async function callAda(
  { daemon, chat }: CallSetup,
  { prepare, withModel = true, ...options }: CallOptions = {},
): Promise<{ page: Page; call: CallTraffic }> {
  // Everything up to the goto has to be in place before the page loads: init scripts act on later
  // navigations, and the request listener would miss what was fetched before it was added.
  const page = await blankPage(options);
  await giveMicrophone(page);
  // Turn off WebGL. Without a graphics card, drawing in 3D takes the processor time that the sound needs.
  await page.addInitScript(withoutWebGl);
  await page.addInitScript(noteRuntime);
  // Aborting the request for the model file makes the page fall back to the level, without any
  // switch in the page itself.
  if (!withModel) await page.route(/\.onnx$/, (route) => route.abort());
  await prepare?.(page);
  const call = watchCalls(page);
  const models: string[] = [];
  // Collects requests for the model and its runtime. The list must still be empty when the chat
  // and the call code have loaded, because a person who never calls should not download them. The
  // wait for the call code gives that check its meaning.
  page.on('request', (request) => {
    if (/\.(onnx|wasm)$/.test(request.url())) models.push(request.url());
  });
  await page.goto(`${daemon.url}/#/chats/${chat.id}`);
  // Wait until the code of the call view is loaded, which comes after the first view.
  await page.waitForFunction(() =>
    performance.getEntriesByType('resource').some(({ name }) => name.includes('call-view')),
  );
  expect(models, 'fetched without a call').toEqual([]);
  await page.getByRole('button', { name: 'Ada anrufen' }).click();
  await page.getByText('Hi, hier ist Ada.').waitFor();
  // Waits for the flag that noteRuntime sets. Without a model there may be nothing to instantiate,
  // so the wait is left out there.
  if (withModel) {
    // Wait while the model is opened. On a busy machine that blocks the page so long that it misses sound.
    await page.waitForFunction(() => 'hasRuntime' in window);
    await page.waitForTimeout(1000);
  }
  return { page, call };
}

/** For tests in which speech is heard: it runs in real time, and a busy machine stretches it or loses a part. */
const HEARD = { retry: 2 };

/**
 * The screen of a call is a region labelled with the person called. Looking inside it keeps texts
 * elsewhere on the page, such as toasts, from matching.
 */
const screenOf = (page: Page) => page.getByRole('region', { name: /^Anruf mit / });

test(
  'a spoken question is heard whole, answered without gaps, and stands in the chat afterwards',
  HEARD,
  async () => {
    const setup = await startCallSetup();
    const { daemon, speech, chat } = setup;
    const { page, call } = await callAda(setup);
    // Lets the greeting end first. Words spoken during it would count as an interruption and not
    // as a question.
    await isSilent(page);
    // 9600 bytes are 4800 samples, or 0.2 s. In pieces of that size, a sentence of 2 s needs about
    // ten, which gives the check for gaps below enough joints to look at. It is set after the
    // greeting has been played.
    speech.pieceBytes = 9600;
    // A queued transcript holds the words that the recognition returns and, after the dashes, the
    // steps of the fake agent: #say is its answer, #tool a tool call. So the transcript decides
    // what the agent understands, and the words given to speak may differ from it.
    speech.transcripts.push(`Wie ist der Plan?\n---\n#say ${LONG_ANSWER.slice(0, 2).join(' ')}`);
    await speak(page, 'Wie ist der Plan?');

    // The subtitles show the words while they are spoken.
    await page.getByText(/^Das ist der Satz Nummer 1(?! einer Antwort\. Das)/).waitFor();
    await page.getByText(LONG_ANSWER.slice(0, 2).join(' '), { exact: true }).waitFor();
    const [utterance] = speech.utterances;
    if (!utterance) throw new Error('Nothing was recognised');
    // The recording begins with a little silence, so no part of the first sound is missing.
    expect(loudness(utterance.subarray(0, RATE / 10))).toBeLessThan(0.01);
    // The check above covers RATE / 10 = 2400 bytes, which are 1200 samples or 50 ms. This one
    // makes sure that the rest holds speech, since an entirely silent recording would pass the
    // first check too.
    expect(loudness(utterance)).toBeGreaterThan(0.03);
    // Leaves out the first sound, which belongs to the greeting. The others were scheduled on the
    // clock of the audio context, so each has an exact start and end.
    const [first, ...others] = (await page.evaluate(() => window.testAudio.sounds)).slice(1);
    let end = first?.end;
    for (const sound of others) {
      // The times must be equal, not just close: each piece is scheduled at the end of the one
      // before. With a first piece from 4.0 to 4.2, the second has to start at 4.2.
      expect(sound.start).toBe(end);
      end = sound.end;
    }
    // Without enough pieces, the loop above would pass while checking next to nothing.
    expect(others.length).toBeGreaterThan(5);

    // A page that the agent makes opens above the call, which goes on.
    await isSilent(page);
    const plan = JSON.stringify({ title: 'Wochenplan', content: '<!doctype html><p>Montag: rechnen</p>' });
    speech.transcripts.push(`Schreib ihn auf.\n---\n#tool mcp__norv__artifact ${plan}\n#say Da ist er.`);
    await speak(page, 'Schreib ihn auf.');
    await screenOf(page).getByRole('button', { name: 'Öffnen', exact: true }).click();
    const panel = page.getByRole('dialog');
    await panel.frameLocator('iframe').getByText('Montag: rechnen').waitFor();
    await page.keyboard.press('Escape');
    await panel.waitFor({ state: 'hidden' });
    // Escape closed the panel. It must not also have ended the call that lies below.
    expect(call.sent.filter(({ type }) => type === 'hang-up')).toEqual([]);

    await page.getByRole('button', { name: 'Auflegen' }).click();
    await page
      .locator('[data-card]')
      .getByText(/^Anruf · /)
      .waitFor();
    expect(page.url()).toContain(`#/chats/${chat.id}`);
    // After hanging up, the page must have let go of the microphone and closed its audio contexts,
    // or the browser would go on showing that it records.
    expect(await countOpenAudio(page)).toEqual({ tracks: 0, contexts: 0 });
    // Going forward in the history after a call must not start another one. The number of ready
    // messages is noted before and compared afterwards, which would also reveal a call that began
    // and ended quickly.
    const calls = call.received.filter(({ type }) => type === 'ready').length;
    await page.goForward();
    await page.getByRole('button', { name: 'Ada anrufen' }).waitFor();
    expect(await screenOf(page).count()).toBe(0);
    expect(call.received.filter(({ type }) => type === 'ready')).toHaveLength(calls);
    expect(daemon.complaints()).toBe('');
  },
);

test('talking over an answer pauses it; a "Mhm" lets it go on, and other words end it', HEARD, async () => {
  const setup = await startCallSetup();
  const { page, call } = await callAda(setup);
  await isSilent(page);
  const answer = LONG_ANSWER.join(' ');
  // One transcript for each time the person speaks: the question, a sign of listening that has no
  // steps for the agent, and words that replace the answer.
  setup.speech.transcripts.push(
    `Erzähl.\n---\n#say ${answer}`,
    'Mhm.',
    'Nein, etwas anderes.\n---\n#say Gut.',
  );
  await speak(page, 'Erzähl mir etwas.');
  await page.getByText(/^Das ist der Satz Nummer 1 einer/).waitFor();

  // Begins to watch while the first sentence is spoken, before any pause. A check at the end would
  // miss a last sentence that flashed up and vanished again.
  await page.evaluate(noteLastSentence);
  // Use these words, because the model doesn't reliably recognise a synthetic "Mhm" as speech.
  await speak(page, 'Oh ja!');
  await expect.poll(() => call.received.some(({ type }) => type === 'continue')).toBe(true);
  const pauses = () => call.sent.filter((message) => message.type === 'paused');
  // The first interruption sends a single pause, which carries the part of the answer heard so
  // far. The third sentence can then appear only if the sound went on after it.
  expect(pauses()).toHaveLength(1);
  expect(isStartInWords(answer, pauses()[0]?.heard ?? '')).toBe(true);
  await page.getByText(/^Das ist .*Satz Nummer 3 einer/).waitFor();

  await speak(page, 'Nein, ich meine etwas ganz anderes.');
  await page.getByText('unterbrochen', { exact: true }).first().waitFor();
  expect(pauses()).toHaveLength(2);
  expect(isStartInWords(answer, pauses()[1]?.heard ?? '')).toBe(true);
  await page.getByText('Gut.', { exact: true }).waitFor();
  await isSilent(page);
  // The short answer was not interrupted, so the count stays at two. The flag shows that the
  // subtitles never ran ahead to the end of the long answer, which was cut off.
  expect(pauses()).toHaveLength(2);
  expect(await page.evaluate(() => 'hasLastSentence' in window), 'showed words that were not heard').toBe(
    false,
  );
});

test('a call changes to push-to-talk after echoes in three answers, and not after one soft interruption', async () => {
  const setup = await startCallSetup();
  const { page, call } = await callAda(setup, { withModel: false });
  // The answers are so loud that all speech during one is taken for its echo.
  setup.speech.sound = (text) => tone(text);
  // The page reports echoes with a single message, after the third answer. Each round therefore
  // checks before its interruption that the count is still 0: in round 3, two interrupted answers
  // have not been enough.
  const echoes = () => call.sent.filter(({ type }) => type === 'echo').length;
  for (const nr of [1, 2, 3]) {
    await isSilent(page);
    // Queues one transcript per round, for the question. The words spoken over the answer get
    // none, as they are meant to be taken for an echo. The number at the start of the answer tells
    // the rounds apart.
    setup.speech.transcripts.push(`Erzähl.\n---\n#say Antwort ${nr}. ${LONG_ANSWER.slice(0, 3).join(' ')}`);
    await speak(page, 'Erzähl mir etwas.');
    await page.getByText(new RegExp(`^Antwort ${nr}\\.`)).waitFor();
    expect(echoes()).toBe(0);
    await speak(page, 'Nein, ich meine etwas ganz anderes, und zwar das von gestern.');
  }
  await expect.poll(echoes).toBe(1);
  await page.getByRole('button', { name: 'Halten zum Sprechen' }).waitFor();
});

test('in push-to-talk mode, no sound is sent unless the key is held', async () => {
  const setup = await startCallSetup();
  const { page, call } = await callAda(setup);
  await isSilent(page);
  const sent = (type: string) => call.sent.filter((message) => message.type === type).length;

  // Change the mode in the middle of a sentence.
  await page.getByRole('button', { name: 'Details' }).click();
  // Not awaited, so that the mode can change while the sentence is still being spoken. The wait
  // for speech-start proves that the page had begun to send it.
  const saying = speak(page, 'Das ist ein langer Satz, in dessen Mitte sich alles ändert, was vorher galt.');
  await expect.poll(() => sent('speech-start')).toBe(1);
  await page.getByRole('radio', { name: 'Halten' }).click();
  // The change of mode has to close the open utterance at once. Whether it is finished or thrown
  // away depends on how much was heard, so both are accepted.
  await expect.poll(() => sent('speech-end') + sent('speech-discard')).toBe(1);
  // Counts the frames sent up to the change. The rest of the sentence still reaches the
  // microphone, but must add no frame.
  const before = call.sound.length;
  await saying;
  expect(call.sound.length).toBe(before);

  // The space bar works as the talk key right after that click. Its release is lost when another window takes the
  // focus.
  setup.speech.transcripts.push('Hallo\n---\n#say Ja bitte?');
  await page.keyboard.down('Space');
  await page.getByText('Sprich …').waitFor();
  await speak(page, 'Hallo!');
  await page.evaluate(() => window.dispatchEvent(new Event('blur')));
  // The manual flag marks an utterance that was ended by the talk key and not by a pause in
  // speech. Here the loss of focus has to act like letting go of the key.
  await expect.poll(() => call.sent.at(-1)).toMatchObject({ type: 'speech-end', manual: true });
  const afterBlur = call.sound.length;
  expect(afterBlur).toBeGreaterThan(before);
  // For the browser the space bar is still down at this point, as its release comes two lines
  // later. Even so, nothing more may be sent.
  await speak(page, 'Das hört niemand.');
  expect(call.sound.length).toBe(afterBlur);
  await page.keyboard.up('Space');

  // With a muted microphone, only silence is sent while the key is held, even for words that were said just before.
  await page.getByRole('button', { name: 'Mikro stumm' }).click();
  // The sentence starts half a second before the key is pressed. If the page put its most recent
  // sound in front of the utterance without regard to the muting, words from that half second
  // would be sent.
  const secret = speak(page, 'Das ist geheim und bleibt es auch.');
  await page.waitForTimeout(500);
  await page.keyboard.down('Space');
  await secret;
  await page.keyboard.up('Space');
  await expect.poll(() => sent('speech-end')).toBeGreaterThan(1);
  // Looks at the frames sent since the blur. There must be more than five, because a check of
  // every frame also passes on an empty list; then each byte has to be zero.
  const muted = call.sound.slice(afterBlur);
  expect(muted.length).toBeGreaterThan(5);
  expect(muted.every((frame) => frame.every((byte) => byte === 0))).toBe(true);
});

test('noise starts no utterance; without the model, the level alone finds a question', HEARD, async () => {
  const setup = await startCallSetup();
  const { page, call } = await callAda(setup);
  await isSilent(page);
  // Five seconds of noise at up to half of the full range. It is loud enough to matter, so what is
  // tested is whether the model tells it from speech. No message of any type may have been sent by
  // the end.
  await playWav(page, wavFrom(noise(5)));
  expect(call.sent.map(({ type }) => type)).toEqual([]);

  const other = await callAda(setup, { withModel: false });
  await isSilent(other.page);
  setup.speech.transcripts.push('Bist du da?\n---\n#say Ja, ich höre dich.');
  await speak(other.page, 'Bist du da?');
  await other.page.getByText('Ja, ich höre dich.', { exact: true }).waitFor();
});

test('a call ends with a sentence when another window takes it over, and when the daemon is killed', async () => {
  const setup = await startCallSetup();
  const first = await callAda(setup, { withModel: false });
  // The second call is what ends the first, so the wait for the sentence on the first page runs
  // beside it. Started afterwards, it might come too late to see the sentence.
  const [second] = await Promise.all([
    callAda(setup, { withModel: false }),
    first.page.getByText('Anruf beendet, weil du woanders einen neuen begonnen hast.').waitFor(),
  ]);
  // SIGKILL leaves the daemon no chance to say goodbye, so the page has to notice the end of the
  // call from its broken connection.
  await setup.daemon.kill('SIGKILL');
  await second.page.getByText('Anruf nicht möglich — ist norvd erreichbar?').waitFor();
  // Both pages have to return to the chat and let go of their sound, whichever way their call
  // ended.
  for (const { page } of [first, second]) {
    await page.waitForURL(/#\/chats\//);
    await expect.poll(() => countOpenAudio(page)).toEqual({ tracks: 0, contexts: 0 });
  }
});

test('cards of a call with the CEO are decided there, also when the clock of the device is ahead', async () => {
  const speech = await startSpeech();
  onTestFinished(() => speech.close());
  speech.sound = (text) => softTone(text.length * 0.01);
  // Runs the engine within the test and not as a separate daemon, because the cards are put
  // straight into its store.
  const { engine, url } = await startWithPeople({
    server: { webDir: join(inject('installation'), 'web/dist') },
    daemonOptions: { callThinkPauseMs: 100, openAi: { url: speech.url, key: 'sk-test' } },
  });
  const { store } = engine;
  ensureCeo(engine);

  const page = await blankPage();
  await giveMicrophone(page);
  await page.addInitScript(withoutWebGl);
  // Puts the clock of the page two minutes ahead of the daemon. A card made during the call then
  // carries a time that looks earlier than the start of the call, and must be shown all the same.
  await page.addInitScript(() => {
    const { now } = Date;
    Date.now = () => now() + 120_000;
  });
  const call = watchCalls(page);
  await page.goto(`${url}/#/chats`);
  await page.getByRole('button', { name: 'CEO anrufen' }).click();
  const screen = page.getByRole('region', { name: 'Anruf mit dem CEO' });
  await expect.poll(() => call.received[0]?.type).toBe('ready');
  // The first message names the chat of the call. The cards have to be stored in that chat to
  // appear on the call's screen. The empty string just satisfies the types, since the poll above
  // has already seen the ready message.
  const [ready] = call.received;
  const chatId = ready?.type === 'ready' ? ready.chatId : '';
  await page.getByText(/hier ist der CEO/).waitFor();

  // Stores an approval with its card and returns a function that reads the card's current status.
  // The two refer to each other: the card needs the id of the approval, and the approval gets the
  // id of the message afterwards. The page is told last, when both links exist.
  const open = (title: string, effect: Effect) => {
    const from = { chatId, agentId: CEO_ID };
    const action = { tool: 'x', input: {}, effect };
    const approvalId = store.createApproval({ ...from, ...action, runId: null, taskId: null });
    const message = store.addMessage({
      ...from,
      author: 'agent',
      card: {
        ...{ type: 'approval', approvalId, taskId: null, title, ...action },
        ...{ preview: { kind: 'text', text: '' }, reason: '', status: 'open' },
      },
    });
    store.setApprovalMessage(approvalId, message.id);
    engine.emitMessage(message, false);
    return () => {
      const card = store.message(message.id)?.card;
      return card?.type === 'approval' && card.status;
    };
  };
  const byVoice = 'Oder sag einfach „ja“.';
  open('Notiz ändern', 'internal');
  await screen.getByText(byVoice).waitFor();
  open('Termin lesen', 'read');
  const mail = open('Mail senden', 'communicate');
  await screen.getByText('Wirkung nach außen — nur per Klick.').waitFor();
  // Three cards are open, but the hint about saying yes stands on one of them only. The mail has
  // the sentence about the click instead.
  expect(await screen.locator('[data-card]').count()).toBe(3);
  expect(await screen.getByText(byVoice).count()).toBe(1);

  // A new card moves the others, so a click at this moment could hit one that the person does not mean.
  const card = screen.locator('[data-card]').filter({ hasText: 'Mail senden' });
  const allow = card.getByRole('button', { name: 'Erlauben' }).first();
  // Puts the pointer on the button without pressing. The raw mouse events below then press at that
  // same spot, whereas a click of the locator would look for the button again and follow it.
  await allow.hover();
  const orders = ['Bank', 'Post', 'Laden'].map((name) => open(`Bestellung: ${name}`, 'money'));
  await screen.getByText('Bestellung: Laden').waitFor();
  await page.mouse.down();
  await page.mouse.up();
  // Six cards, the three from before and the three orders, show that the press during the move
  // decided nothing. The click after it aims at the button anew, and then the mail alone is
  // approved.
  expect(await screen.locator('[data-card]').count()).toBe(6);
  await allow.click();
  await expect.poll(mail).toBe('approved');
  expect(orders.map((status) => status())).toEqual(['open', 'open', 'open']);
  await page.getByRole('button', { name: 'Auflegen' }).click();
  await page.waitForURL(`**/#/chats/${chatId}`);
});

test(
  'a task can be approved by voice once the agent has asked, and the next call announces its result',
  HEARD,
  async () => {
    const expo = await startExpo();
    onTestFinished(() => expo.close());
    const home = scratchFolder('norv-call-');
    const setup = await startCallSetup({ FAKE_HOME: home, NORV_PUSH: '', NORV_PUSH_URL: expo.url });
    const { daemon, speech, agent } = setup;
    // At this level the agent has to ask before it writes a file, and that question is what the
    // person answers by voice.
    await daemon.api('PATCH', `/api/agents/${agent.id}`, { level: 'L0' });
    // Pairs a second device with a push token, so that the notifications about the approval and
    // the result have somewhere to go.
    const phone = await daemon.pair(
      (await daemon.api<PairingCode>('POST', '/api/devices/pairing-code')).body,
    );
    await phone.api('PUT', '/api/devices/me', { pushToken: 'ExponentPushToken[my-own-phone]' });
    // Holds the task at one step until release is called. That way its result cannot arrive before
    // the second call is running.
    const pause = pauseAt(join(home, 'hold'));

    const { page } = await callAda(setup, { viewport: SIZES.phone, withModel: false });
    await isSilent(page);
    // These are scripts within scripts. The order creates a task, whose description is the script
    // for its run: write the file, wait, report. The content of the report again ends in a #say,
    // which the agent carries out when it reads the result in the call.
    const description = [
      toolStep('Write', { file_path: 'plan.md', content: 'Montag: rechnen' }),
      pause.step,
      // The agent reads the result when it tells the person about it.
      ownToolStep('report_result', {
        title: 'Wochenplan',
        content: 'Der Plan steht.\n---\n#say Übrigens, dein Plan steht.',
      }),
    ].join('\n');
    const order = ownToolStep('create_task', { title: 'Plan schreiben', description });
    speech.transcripts.push(
      `Schreib den Plan.\n---\n${order}\n#say ${LONG_ANSWER.join(' ')}`,
      'Gut, leg los.\n---\n#say Bin dran.',
      'Ja!',
    );
    await speak(page, 'Schreib mir bitte den Wochenplan.');
    await page.getByText(/^Das ist der Satz Nummer 1 einer/).waitFor();
    // Cuts the long answer short. The agent's question about the file follows once this turn is
    // over, and the wait for silence keeps the yes from being taken for another interruption.
    await speak(page, 'Ja gut, das reicht mir schon, leg einfach los.');
    await page.getByText('unterbrochen', { exact: true }).first().waitFor();
    await page.getByText('Ich brauche kurz dein Okay: Datei schreiben: plan.md. Ja oder nein?').waitFor();
    await isSilent(page);
    // On the small screen of a phone, the hint could exist and yet be covered or lie outside the
    // view, so its position is checked too.
    await expect.poll(() => isInSight(page.getByText('Oder sag einfach „ja“.'))).toBe(true);
    await speak(page, 'Ja!');
    await page.getByText('Alles klar, mach ich.').waitFor();
    await page.getByRole('button', { name: 'Auflegen' }).click();

    await page.getByRole('button', { name: 'Ada anrufen' }).click();
    await page.getByText('Hi, hier ist Ada.').waitFor();
    await isSilent(page);
    // Lets the task finish while the second call is on. Its result is then told in that call,
    // although the task was ordered in the first.
    pause.release();
    await page.getByText('Übrigens, dein Plan steht.', { exact: true }).waitFor();
    await page.getByRole('button', { name: 'Auflegen' }).click();
    await page.locator('[data-card]').filter({ hasText: 'Ergebnis · Wochenplan' }).waitFor();
    const pushed = () => expo.notifications().map(({ body }) => body);
    await expect.poll(pushed).toContain('Freigabe: Datei schreiben: plan.md');
    await expect.poll(pushed).toContainEqual(expect.stringContaining('Wochenplan'));
    expect(daemon.complaints()).toBe('');
  },
);

test(
  'a call goes on beside a task and with another microphone, and its last order is carried out',
  HEARD,
  async () => {
    const home = scratchFolder('norv-call-');
    const setup = await startCallSetup({ FAKE_HOME: home });
    const pause = pauseAt(join(home, 'hold'));
    const { page, call } = await callAda(setup, { withModel: false });
    await isSilent(page);
    // The task does nothing but wait, so it is still running, and its button still on the screen,
    // while the call goes on.
    const order = ownToolStep('create_task', { title: 'Plan schreiben', description: pause.step });
    setup.speech.transcripts.push(
      `Schreib den Plan.\n---\n${order}\n#say Mach ich.`,
      'Hörst du mich noch?\n---\n#say Ja, klar und deutlich.',
      'Leg die Rechnung an, danke, tschüss!\n---\n#say Die Rechnung ist angelegt.',
    );
    await speak(page, 'Schreib mir bitte den Plan.');
    // Starts waiting before the click, because the new page may open before the click has
    // returned.
    const opened = page.context().waitForEvent('page');
    await screenOf(page)
      .getByRole('button', { name: /Plan schreiben/ })
      .click();
    const beside = await opened;
    await beside.getByRole('heading', { name: 'Plan schreiben' }).waitFor();
    await beside.close();

    await isSilent(page);
    // Fires the event that a track gets when its device is unplugged. The page should then open a
    // second track, which the next line waits for.
    const loseMicrophone = () =>
      page.evaluate(() => window.testAudio.tracks.at(-1)?.dispatchEvent(new Event('ended')));
    await loseMicrophone();
    await expect.poll(() => page.evaluate(() => window.testAudio.tracks.length)).toBe(2);
    // On a busy machine, the new microphone takes a while before its sound arrives.
    await page.waitForFunction(() => (window.testAudio.contexts.at(-1)?.currentTime ?? 0) > 1);
    await speak(page, 'Hörst du mich eigentlich noch?');
    await page.getByText('Ja, klar und deutlich.', { exact: true }).waitFor();
    await isSilent(page);

    await speak(page, 'Leg bitte die Rechnung an, danke, tschüss!');
    // The words contain a goodbye, but the page must not have hung up by itself. The person does
    // so right away, before the answer, and the order still has to be carried out and answered in
    // the chat.
    expect(call.sent.filter(({ type }) => type === 'hang-up')).toEqual([]);
    await page.getByRole('button', { name: 'Auflegen' }).click();
    await page.getByText('Die Rechnung ist angelegt.', { exact: true }).waitFor();
    pause.release();

    const other = await callAda(setup, { withModel: false });
    await isSilent(other.page);
    // Replaces getUserMedia before the track ends, so that the attempt to get another microphone
    // fails. The name of the error decides which reason the call shows.
    await other.page.evaluate(() => {
      navigator.mediaDevices.getUserMedia = () => Promise.reject(new DOMException('', 'NotFoundError'));
      window.testAudio.tracks.at(-1)?.dispatchEvent(new Event('ended'));
    });
    await other.page.getByText('hört dich nicht').waitFor();
    await other.page.getByText('Kein Zugriff aufs Mikrofon: es ist keins angeschlossen.').waitFor();
  },
);

test('a call is held on a phone by touch, and by keyboard alone', HEARD, async () => {
  const setup = await startCallSetup();
  const { page, call } = await callAda(setup, {
    viewport: SIZES.phone,
    hasTouch: true,
    colorScheme: 'dark',
    withModel: false,
    prepare: (page) =>
      page.addInitScript(() => {
        localStorage.setItem('norv.call.mode', 'hold');
        // Keeps the screen locks that are held at the moment. Each request adds one and its
        // release removes it, so the size must be 1 during the call and 0 after it.
        const held = new Set<object>();
        const request = async () => {
          const lock = { release: async () => void held.delete(lock) };
          return held.add(lock) && lock;
        };
        Object.assign(window, { screenLocks: held });
        // Defines the property on the object itself, because wakeLock is read-only and a plain
        // assignment would not replace it.
        Object.defineProperty(navigator, 'wakeLock', { value: { request } });
      }),
  });
  const screenLocks = () => page.evaluate(() => Reflect.get(window, 'screenLocks').size);
  expect(await screenLocks()).toBe(1);
  await isSilent(page);
  const talk = page.getByRole('button', { name: 'Halten zum Sprechen' });
  const box = await talk.boundingBox();
  if (!box) throw new Error('The button is not in sight');
  // Playwright's own touch input can only tap. Holding a finger down needs separate start and end
  // events, which the DevTools protocol offers.
  const finger = await page.context().newCDPSession(page);
  const touchPoints = [{ x: box.x + box.width / 2, y: box.y + box.height / 2 }];
  setup.speech.transcripts.push('Guten Tag\n---\n#say Guten Tag.', 'Und jetzt?\n---\n#say Bis bald.');
  await finger.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints });
  await page.getByText('Sprich …').waitFor();
  await speak(page, 'Guten Tag!');
  // The list names the touches that remain, so it is empty when the only finger is lifted.
  await finger.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  await page.getByText('Guten Tag.', { exact: true }).waitFor();
  await isSilent(page);

  // On a button that was reached by Tab, the space bar presses the button. Everywhere else it is the talk key.
  const utterances = () => call.sent.filter(({ type }) => type === 'speech-start').length;
  await page.getByRole('button', { name: 'Mikro stumm' }).focus();
  // Mutes and unmutes again. The number of utterances stays at 1, the one made by touch, so
  // neither press of the space bar was taken for talking.
  await page.keyboard.press('Space');
  await page.keyboard.press('Space');
  await page.getByRole('button', { name: 'Mikro stumm' }).waitFor();
  expect(utterances()).toBe(1);
  await page.keyboard.press('Tab');
  await page.keyboard.down('Space');
  await speak(page, 'Und jetzt?');
  await page.keyboard.up('Space');
  await page.getByText('Bis bald.', { exact: true }).waitFor();
  await page.getByRole('button', { name: 'Details' }).focus();
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Auflegen' }).focus();
  await page.keyboard.press('Enter');
  await page.waitForURL(/#\/chats\//);
  await expect.poll(screenLocks).toBe(0);
});

test('when the voice fails in the middle of an answer, the browser speaks the rest', async () => {
  const setup = await startCallSetup();
  const { page } = await callAda(setup, { prepare: giveVoice, withModel: false });
  await isSilent(page);
  const answer = LONG_ANSWER.slice(0, 4);
  // Counts the requests made so far, so that the failure hits the answer and not the greeting. If
  // the greeting took one, the first sentence is request 2 and refusals begin with request 3.
  const requests = setup.speech.requests.filter(({ service }) => service === 'speech').length;
  setup.speech.refusesFrom = { speech: requests + 2 };
  setup.speech.transcripts.push(`Erzähl.\n---\n#say ${answer.join(' ')}`);
  await speak(page, 'Erzähl mir etwas.');
  // The third sentence shows while the fourth does not, so the subtitles also keep pace with the
  // voice of the browser.
  await page.getByText(/^Das ist .* Antwort\. Das ist der Satz Nummer 3(?!.*4 einer)/).waitFor();
  await page.getByText(answer.join(' '), { exact: true }).waitFor();
  // The browser speaks sentences 2 to 4, each once. The first was already spoken by the service
  // and must not be repeated.
  expect(await page.evaluate(() => window.testVoice.map(({ text }) => text))).toEqual(answer.slice(1));
});

test(
  "the browser's own microphone is heard, and over plain http a sentence says why there is none",
  HEARD,
  async () => {
    const setup = await startCallSetup();
    const file = join(scratchFolder('norv-call-'), 'question.wav');
    // Cuts off the 44 bytes of the WAV header, since raw samples are needed to join the question
    // to the silence. That silence has 2 × 24 000 × 10 = 480 000 bytes, or 10 s.
    const question = asBuffer(resample(asSamples(spoken('Hörst du mich?').subarray(44)), 22_050));
    // Put silence before the question. Chromium plays the file again and again, and on a busy machine it skips parts,
    // so that a later repetition may be the one that is heard.
    await writeFile(file, wavFrom(Buffer.concat([Buffer.alloc(2 * RATE * 10), question])));
    // Needs a browser of its own, because the sound file is given to it at launch. The page is
    // also set up by hand here, without giveMicrophone, which would replace the microphone under
    // test.
    const browser = await launch([`--use-file-for-fake-audio-capture=${file}`]);
    onTestFinished(() => browser.close());
    const page = await browser.newPage({ locale: 'de-DE' });
    page.setDefaultTimeout(120_000);
    await page.addInitScript(skipTour);
    await page.addInitScript(withoutWebGl);
    // The file is played in a loop, so the question may be recognised many times. Each time gets
    // the same answer, and the first one to appear is enough.
    setup.speech.transcripts.push(...Array(50).fill('Hörst du mich?\n---\n#say Ja, gut sogar.'));
    await page.goto(`${setup.daemon.url}/#/chats/${setup.chat.id}`);
    await page.getByRole('button', { name: 'Ada anrufen' }).waitFor();
    await page.keyboard.press('Control+Shift+A');
    await page.getByText('Ja, gut sogar.', { exact: true }).first().waitFor();
    // Under this name the page is neither on localhost nor on https. Browsers offer no access to
    // the microphone there.
    await page.goto(`${setup.daemon.url.replace('127.0.0.1', 'norvd.test')}/#/call/${setup.agent.id}`);
    // A toast outside the call's screen says the same for a while.
    await screenOf(page)
      .getByText('Kein Zugriff aufs Mikrofon: der Browser erlaubt es nur über https oder localhost')
      .waitFor();
  },
);

test('the call says for as long as it lasts that the agent hears nothing, and why', async () => {
  const setup = await startCallSetup();
  // Rejects as a browser does when the person has denied the microphone. The call must still start
  // and give this reason, which differs from the one for a missing device.
  const refuse = (page: Page) =>
    page.addInitScript(() => {
      const refusal = () => Promise.reject(new DOMException('Permission denied', 'NotAllowedError'));
      navigator.mediaDevices.getUserMedia = refusal;
    });
  const { page } = await callAda(setup, { withModel: false, viewport: SIZES.phone, prepare: refuse });
  await screenOf(page).getByText('hört dich nicht').waitFor();
  await screenOf(page).getByText('Kein Zugriff aufs Mikrofon: der Browser erlaubt es nicht.').waitFor();
  await page.getByRole('button', { name: 'Auflegen' }).click();

  // Now the microphone works, but without the key nothing can turn speech into text. The same
  // notice has to appear with another reason.
  await setup.daemon.api('PUT', '/api/speech/key', { key: null });
  const other = await callAda(setup, { withModel: false });
  await screenOf(other.page).getByText('hört dich nicht').waitFor();
  await screenOf(other.page).getByText('Für die Spracherkennung fehlt ein OpenAI-Key.').waitFor();
});

test('the call says that the line has gone silent', async () => {
  const setup = await startCallSetup();
  const line = await startLine(setup.daemon.url);
  // Leads the page through the line, which can be cut while the daemon keeps running. The wait
  // below for the listening state shows that the call worked before that.
  const daemon = { ...setup.daemon, url: line.url };
  const { page } = await callAda({ ...setup, daemon }, { withModel: false });
  await screenOf(page).getByText('hört zu').waitFor();
  line.set('lost');
  // The page now asks whether its connection is still alive.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await screenOf(page).getByText('hört dich nicht').waitFor();
  await screenOf(page).getByText('Was du jetzt sagst, kommt vielleicht nicht an.').waitFor();
});

/** Runs in the page before its own scripts. */
function withoutWebGl(): void {
  // The browser gets this function as source text, so it cannot use constants or functions of the
  // test file. The same holds for noteRuntime and noteLastSentence.
  const { getContext } = HTMLCanvasElement.prototype;
  HTMLCanvasElement.prototype.getContext = function (
    this: HTMLCanvasElement,
    type: string,
    options?: unknown,
  ) {
    // Covers both webgl and webgl2. Null is what browsers return for a kind of context they lack,
    // so the page can handle it. Other kinds go to the original, which needs the canvas as its
    // this.
    return type.startsWith('webgl') ? null : Reflect.apply(getContext, this, [type, options]);
  } as typeof getContext;
}

/** Runs in the page before its own scripts, and notes when the runtime of the speech detection is ready. */
function noteRuntime(): void {
  const { instantiate, instantiateStreaming } = WebAssembly;
  // Sets the flag when the promise succeeds and hands the same promise back, so the caller notices
  // no difference. If the runtime fails to start, the flag stays unset and callAda runs into its
  // timeout.
  const note = <T>(result: Promise<T>) => {
    void result.then(() => Object.assign(window, { hasRuntime: true }));
    return result;
  };
  WebAssembly.instantiate = ((...args: Parameters<typeof instantiate>) =>
    note(instantiate(...args))) as typeof instantiate;
  WebAssembly.instantiateStreaming = (...args) => note(instantiateStreaming(...args));
}

/**
 * Runs in the page. Records whether a subtitle of the agent has shown the end of the long answer, even if only for a
 * moment.
 */
function noteLastSentence(): void {
  const subtitles = document.querySelector('[aria-label^="Anruf mit"] [aria-live]');
  if (!subtitles) throw new Error('No subtitles');
  // Reads all lines after each change, whether a line was added or its text was changed in place.
  // The pattern starts with the name Ada, so words of the person cannot match.
  new MutationObserver(() => {
    const lines = [...subtitles.querySelectorAll('p')].map(({ textContent }) => textContent);
    if (lines.some((line) => /^Ada.*Nummer 8/.test(line))) Object.assign(window, { hasLastSentence: true });
  }).observe(subtitles, { subtree: true, childList: true, characterData: true });
}

/** Whether nothing lies over the element, and no scrolling is needed to read it. */
function isInSight(element: Locator): Promise<boolean> {
  // Tests two points, 20 pixels from the left edge and 2 pixels inside the top and bottom. For an
  // element from 100 to 140 these are at 102 and 138. Outside the view elementFromPoint returns
  // null, which no node contains, so the answer is false.
  return element.evaluate((node) => {
    const { left, top, bottom } = node.getBoundingClientRect();
    return [top + 2, bottom - 2].every((y) => node.contains(document.elementFromPoint(left + 20, y)));
  });
}

/** Waits until the agent has finished speaking. */
async function isSilent(page: Page): Promise<void> {
  // Compares the end of the last scheduled sound with the clock of a running audio context. With
  // an end at 3.0 s, it waits until the clock has passed 3.2 s, so a sound that follows closely is
  // waited for too. While no sound has been scheduled, the end is infinite and the wait goes on.
  await page.waitForFunction(() => {
    const { contexts, sounds } = window.testAudio;
    const end = sounds.at(-1)?.end ?? Number.POSITIVE_INFINITY;
    return contexts.some(({ state, currentTime }) => state === 'running' && currentTime > end + 0.2);
  });
}

/** Whether the text was cut between two words. */
function isStartInWords(text: string, start: string): boolean {
  // The added spaces make the cut fall on the end of a word: for "Das ist der Satz", the start
  // "Das ist" passes and "Das is" does not. The complete text passes as well, but an empty start
  // does not.
  return start.length > 0 && `${text} `.startsWith(`${start} `);
}

/**
 * The root mean square of 16-bit little-endian samples, scaled so that 1 is the full range. A soft
 * tone with its peak at 1500 gives 1500 / 32 768 / √2, about 0.032. An empty buffer gives NaN,
 * which fails any comparison.
 */
function loudness(pcm: Buffer): number {
  let sum = 0;
  for (let i = 0; i + 1 < pcm.length; i += 2) sum += (pcm.readInt16LE(i) / 32_768) ** 2;
  return Math.sqrt(sum / (pcm.length / 2));
}

/**
 * A tone of 440 Hz that peaks at 1500 of 32 767, under 5 % of the full range.
 */
function softTone(seconds: number): Buffer {
  return samples(seconds, (i) => 1500 * Math.sin((i * 440 * 2 * Math.PI) / RATE));
}

/**
 * Random samples spread evenly between -16 000 and 16 000, with no pitch or rhythm of speech.
 */
function noise(seconds: number): Buffer {
  return samples(seconds, () => 16_000 * (2 * Math.random() - 1));
}

/**
 * Calls the function once per sample and drops the fraction of each value, which has to fit into
 * 16 bits. For 0.2 s it makes 4800 samples, so 9600 bytes. The buffer shares the memory of the
 * array instead of copying it.
 */
function samples(seconds: number, value: (index: number) => number): Buffer {
  const pcm = Int16Array.from({ length: Math.round(seconds * RATE) }, (_, index) => value(index));
  return Buffer.from(pcm.buffer);
}
