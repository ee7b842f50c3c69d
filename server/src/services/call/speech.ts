/** Speaks the sentences of a turn: with the agent's voice, with a substitute, or with the client's own voice. */

import { AUDIO_HEADER_BYTES, type CallLatency } from '@norv/shared/call/protocol';
import { errorText } from '@norv/shared/errors';
import { truncate } from '@norv/shared/text';
import { RATE } from '../voice/audio/pcm.ts';
import type { ResolvedVoice } from '../voice/index.ts';
import { sendWhenReady, textOut } from './gate.ts';
import type { CallSession } from './index.ts';
import { newTurn, settleWakeUp, speakingMs, type Turn } from './turn.ts';

/** A provider whose first sound takes longer is replaced. */
const FIRST_AUDIO_MS = 1500;
const SAMPLE_BYTES = 2;
const REASON_MAX = 80;

/**
 * Opens the turn's session with the voice provider. No session is opened if the client speaks the sentences with its
 * own voice. While a failed voice is being replaced, the turn's sentences wait, and the session is opened afterwards.
 */
export function openSpeech(call: CallSession, turn: Turn): void {
  if (turn.textOnly) return;
  if (call.voiceSearch) {
    turn.awaitsVoice = true;
    void call.voiceSearch.then(() => speakOn(call, turn));
    return;
  }
  turn.voice = call.voice;
  if (!call.voice) return;
  const { provider, voice, model, language, tempo } = call.voice;
  const session = provider.session({ voice, model, language, tempo }, turn.lastSentence);
  turn.tts = session;
  const isCurrent = () => turn.tts === session;
  session.on('audio', (sentence, pcm) => {
    if (isCurrent()) sendSound(call, turn, sentence, pcm);
  });
  session.on('sentence-end', (nr) => {
    if (!isCurrent()) return;
    const sentence = turn.sentences.find((other) => other.nr === nr);
    if (sentence) sentence.done = true;
    sendWhenReady(call, turn, () => call.send({ type: 'sentence-end', turn: turn.nr, sentence: nr }));
  });
  session.on('failed', (error) => {
    if (isCurrent()) void switchVoice(call, turn, errorText(error));
  });
  session.on('end', () => {
    if (isCurrent()) endTurn(call, turn);
  });
}

export function say(call: CallSession, turn: Turn, text: string): void {
  if (turn.textOnly) {
    turn.sentences.push({ nr: ++turn.lastSentence, text, done: true, soundMs: 0 });
    return;
  }
  call.ttsChars += text.length;
  if (turn.awaitsVoice) {
    turn.sentences.push({ nr: 0, text, done: false, soundMs: 0 });
    return;
  }
  if (!turn.tts) {
    const nr = ++turn.lastSentence;
    const sentence = { nr, text, done: true, soundMs: 0 };
    turn.sentences.push(sentence);
    sendWhenReady(call, turn, () => {
      markHeard(call, turn);
      sentence.soundMs = speakingMs(text);
      call.playback.add(sentence.soundMs);
      call.send({ type: 'sentence', turn: turn.nr, sentence: nr, text, browser: true });
    });
    return;
  }
  const nr = turn.tts.send(text);
  turn.lastSentence = nr;
  turn.sentences.push({ nr, text, done: false, soundMs: 0 });
  textOut(call, turn, { type: 'sentence', turn: turn.nr, sentence: nr, text });
  if (!turn.audioArrived) {
    turn.audioTimer ??= setTimeout(() => {
      turn.audioTimer = null;
      if (!turn.audioArrived) void switchVoice(call, turn, 'kein Ton nach 1,5 s');
    }, FIRST_AUDIO_MS);
  }
}

/** Speaks a fixed sentence without the model. `askedCard` is the approval card that it asks about. */
export function announce(
  call: CallSession,
  text: string,
  { nr = ++call.turnNr, askedCard = null }: { nr?: number; askedCard?: string | null } = {},
): void {
  const turn = newTurn({ nr, kind: 'announcement', askedCard });
  call.turn = turn;
  openSpeech(call, turn);
  call.send({ type: 'text', role: 'agent', turn: nr, text, final: true });
  say(call, turn, text);
  closeTurn(call, turn);
}

export function sayNextNotice(call: CallSession): void {
  const [text] = call.notices.keys();
  if (text === undefined || !call.isQuiet()) return;
  call.notices.delete(text);
  announce(call, text);
}

/** Call after the last sentence. The turn ends when all its output has been sent. */
export function closeTurn(call: CallSession, turn: Turn): void {
  turn.closed = true;
  if (turn.awaitsVoice) return;
  if (turn.tts) turn.tts.close();
  else endTurn(call, turn);
}

/** Marks that the client got the first output of this turn: sound, a sentence to speak itself, or an answer to read. */
export function markHeard(call: CallSession, turn: Turn): void {
  if (turn.heard) return;
  turn.heard = true;
  // The greeting asks about no card, so it must not change which card a plain yes decides.
  if (turn.nr > 0) call.lastHeard = turn;
  call.updateAsked();
}

function endTurn(call: CallSession, turn: Turn): void {
  sendWhenReady(call, turn, () => {
    turn.isOver = true;
    if (turn.audioTimer) clearTimeout(turn.audioTimer);
    // A report that has only unspeakable text, such as code, was shown and counts as heard.
    if (turn.isSaid) markHeard(call, turn);
    if (turn.isSaid) settleWakeUp(call, turn, { kind: 'said' });
    call.send({ type: 'turn-end', turn: turn.nr });
    if (call.turn === turn) call.showIdleState();
  });
}

function sendSound(call: CallSession, turn: Turn, sentence: number, pcm: Buffer): void {
  if (turn.isOver) return;
  if (!turn.audioArrived) {
    turn.audioArrived = true;
    turn.audioMs ??= Math.round(performance.now() - turn.startedAt);
    if (turn.audioTimer) clearTimeout(turn.audioTimer);
    turn.audioTimer = null;
  }
  const frame = Buffer.allocUnsafe(AUDIO_HEADER_BYTES + pcm.length);
  frame.writeUInt32LE(turn.nr, 0);
  frame.writeUInt32LE(sentence, 4);
  pcm.copy(frame, AUDIO_HEADER_BYTES);
  sendWhenReady(call, turn, () => {
    if (!turn.sent) {
      turn.sent = true;
      markHeard(call, turn);
      call.setState('speaking');
      if (turn.kind !== 'announcement') {
        sendLatency(call, turn, { stt: null, token: turn.tokenMs, firstAudio: turn.audioMs });
      }
    }
    const ms = (pcm.length / SAMPLE_BYTES / RATE) * 1000;
    const spoken = turn.sentences.find(({ nr }) => nr === sentence);
    if (spoken) spoken.soundMs += ms;
    call.playback.add(ms);
    call.sendSound(frame);
  });
}

export function sendLatency(call: CallSession, turn: Turn, latency: CallLatency): void {
  call.send({ type: 'latency', turn: turn.nr, latency });
}

/** Replaces a voice that fails: the first time in a call by a substitute, and later by the client's own voice. */
async function switchVoice(call: CallSession, turn: Turn, reason: string): Promise<void> {
  const { tts, voice } = turn;
  if (call.ended || turn.isOver || !tts) return;
  // Detach the session before cancelling it: its end would otherwise count as the end of the turn.
  turn.tts = null;
  turn.awaitsVoice = true;
  // The next voice needs its own timeout for the first sound.
  turn.audioArrived = false;
  if (turn.audioTimer) clearTimeout(turn.audioTimer);
  turn.audioTimer = null;
  tts.cancel();
  // Another turn may already have replaced the same voice, or be replacing it now.
  if (call.voice === voice && !call.voiceSearch) {
    call.voiceSearch = replaceVoice(call, voice, reason).finally(() => {
      call.voiceSearch = null;
    });
  }
  await call.voiceSearch;
  speakOn(call, turn);
}

async function replaceVoice(call: CallSession, failed: ResolvedVoice | null, reason: string): Promise<void> {
  let substitute: ResolvedVoice | null = null;
  if (failed && !call.hasTriedSubstitute) {
    call.hasTriedSubstitute = true;
    substitute = await call.engine.voices.fallbackFor(call.agent, failed).catch(() => null);
  }
  if (call.ended) return;
  call.voice = substitute;
  call.send({ type: 'voice', voice: call.voiceName() });
  const next = substitute ? `nutze Ersatz (${substitute.providerId})` : 'es spricht die Browserstimme';
  const message = `Stimme von ${failed?.providerId ?? 'Anbieter'} nicht erreichbar (${truncate(reason, REASON_MAX)}) — ${next}.`;
  call.send({ type: 'hint', message });
}

/**
 * Continues a turn with the new voice: first the sentences that the failed one did not finish, then those that came
 * meanwhile.
 */
function speakOn(call: CallSession, turn: Turn): void {
  if (turn.isOver || call.ended || !turn.awaitsVoice) return;
  turn.awaitsVoice = false;
  const missing = turn.sentences.filter(({ done }) => !done);
  turn.sentences.splice(0, Infinity, ...turn.sentences.filter(({ done }) => done));
  openSpeech(call, turn);
  for (const { text } of missing) {
    call.ttsChars -= text.length;
    say(call, turn, text);
  }
  if (turn.closed) closeTurn(call, turn);
}
