/**
 * A microphone and a voice for pages in headless Chromium, which has neither. Call `giveMicrophone` before the page is
 * opened, and `speak` to say something.
 */

import type { CallClientMessage, CallServerMessage } from '@norv/shared/call/protocol';
import type { Page } from 'playwright-core';
import { spoken } from '../../fakes/services/speech.ts';

declare global {
  interface Window {
    testAudio: TestAudio;
    testVoice: { text: string; atMs: number }[];
  }
}

interface TestAudio {
  play: (wav: string) => Promise<void>;
  /** Every microphone track that was handed out. */
  tracks: MediaStreamTrack[];
  /** Every audio context that the page has made. */
  contexts: AudioContext[];
  /** When each piece of the agent's sound starts and ends, in seconds on the clock of its context. */
  sounds: { start: number; end: number }[];
}

export async function giveMicrophone(page: Page): Promise<void> {
  await page.addInitScript(installAudio);
}

/** Speaks the text into the microphone, and resolves when it has ended. */
export async function speak(page: Page, text: string): Promise<void> {
  await playWav(page, spoken(text));
}

export async function playWav(page: Page, wav: Buffer): Promise<void> {
  await page.evaluate((data) => window.testAudio.play(data), wav.toString('base64'));
}

/** Installs a stand-in for the browser's own speech output. `window.testVoice` lists what it has spoken, and when. */
export async function giveVoice(page: Page): Promise<void> {
  await page.addInitScript(installVoice);
}

/** Returns how many microphone tracks and audio contexts of the page are still in use. */
export function countOpenAudio(page: Page): Promise<{ tracks: number; contexts: number }> {
  return page.evaluate(() => ({
    tracks: window.testAudio.tracks.filter(({ readyState }) => readyState === 'live').length,
    contexts: window.testAudio.contexts.filter(({ state }) => state !== 'closed').length,
  }));
}

/** Runs in the page before its own scripts. Each word takes 60 ms. */
function installVoice(): void {
  interface Utterance {
    text: string;
    onstart?: () => void;
    onboundary?: (event: { charIndex: number }) => void;
    onend?: () => void;
  }
  const spoken: Window['testVoice'] = [];
  const queue: Utterance[] = [];
  let isPaused = false;
  async function speak(utterance: Utterance) {
    if (queue.push(utterance) > 1) return;
    for (let next = queue[0]; next; next = queue[0]) {
      spoken.push({ text: next.text, atMs: performance.now() });
      next.onstart?.();
      for (const { index } of next.text.matchAll(/\S+/g)) {
        do await new Promise((resolve) => setTimeout(resolve, 60));
        while (isPaused);
        if (queue[0] !== next) break;
        next.onboundary?.({ charIndex: index });
      }
      if (queue[0] === next) queue.shift();
      next.onend?.();
    }
  }
  const synthesis = {
    speak,
    cancel: () => queue.splice(0),
    pause: () => (isPaused = true),
    resume: () => (isPaused = false),
    getVoices: () => [{ lang: 'de-DE' }],
    addEventListener() {},
    removeEventListener() {},
    get speaking() {
      return queue.length > 0;
    },
  };
  window.testVoice = spoken;
  Object.defineProperty(window, 'speechSynthesis', { value: synthesis });
  Object.defineProperty(window, 'SpeechSynthesisUtterance', {
    value: class {
      text: string;
      constructor(text: string) {
        this.text = text;
      }
    },
  });
}

/** Runs in the page before its own scripts. */
function installAudio(): void {
  const OwnContext = AudioContext;
  const audio: TestAudio = { play, tracks: [], contexts: [], sounds: [] };
  window.testAudio = audio;
  window.AudioContext = class extends OwnContext {
    constructor(options?: AudioContextOptions) {
      super(options);
      audio.contexts.push(this);
    }
  };
  const { start } = AudioBufferSourceNode.prototype;
  AudioBufferSourceNode.prototype.start = function (this: AudioBufferSourceNode, when = 0, ...rest) {
    if (this.context !== source?.context) {
      audio.sounds.push({ start: when, end: when + (this.buffer?.duration ?? 0) });
    }
    start.call(this, when, ...rest);
  };

  let source: { context: AudioContext; output: MediaStreamAudioDestinationNode } | undefined;
  function open() {
    if (!source) {
      const context = new OwnContext();
      source = { context, output: context.createMediaStreamDestination() };
    }
    return source;
  }
  async function play(wav: string): Promise<void> {
    const { context, output } = open();
    await context.resume();
    const bytes = Uint8Array.from(atob(wav), (character) => character.charCodeAt(0));
    const node = context.createBufferSource();
    node.buffer = await context.decodeAudioData(bytes.buffer);
    node.connect(output);
    node.start();
    await new Promise((resolve) => {
      node.onended = resolve;
    });
  }
  // Pages that were not loaded over https or from localhost have no microphone, and get none here.
  if (!navigator.mediaDevices) return;
  navigator.mediaDevices.getUserMedia = async () => {
    const stream = open().output.stream.clone();
    audio.tracks.push(...stream.getTracks());
    return stream;
  };
}

/** The traffic of all calls of a page, in order. */
export interface CallTraffic {
  sent: CallClientMessage[];
  received: CallServerMessage[];
  /** The person's sound, frame by frame. */
  sound: Buffer[];
}

/** Records the traffic of the page's calls. Call this function before the first call starts. */
export function watchCalls(page: Page): CallTraffic {
  const traffic: CallTraffic = { sent: [], received: [], sound: [] };
  page.on('websocket', (socket) => {
    if (!new URL(socket.url()).pathname.endsWith('/call')) return;
    socket.on('framesent', ({ payload }) => {
      if (typeof payload !== 'string') {
        traffic.sound.push(payload);
        return;
      }
      const message: CallClientMessage = JSON.parse(payload);
      // The page sends these all the time.
      if (message.type !== 'ping') traffic.sent.push(message);
    });
    socket.on('framereceived', ({ payload }) => {
      if (typeof payload === 'string') traffic.received.push(JSON.parse(payload));
    });
  });
  return traffic;
}
