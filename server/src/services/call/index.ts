/**
 * One voice call between a person and an agent, from the open socket to the message that the call leaves in its chat.
 *
 * The client sends utterances (`utterances.ts`). Each is transcribed, and `utterance-meaning.ts` tells what it means.
 * Words for the agent become a turn (`turns.ts`) in the agent's own session. The answer is cut into sentences, spoken
 * (`speech.ts`) and passes the gate (`gate.ts`), which keeps it back while the person may still go on. If they talk
 * over the agent, `barge-in.ts` ends its voice. Approval cards (`approvals.ts`) and reports (`wake-ups.ts`) wait until
 * the call is quiet.
 *
 * This class holds the state of the call and has no rules of its own. Decisions run one after another in a chain of
 * jobs. However a call ends, `hangUp` stores it and releases the chat. When the person ends it, only the voice ends,
 * and the agent carries out their last words (`last-words.ts`). If nobody hangs up, `quiet-end.ts` does.
 *
 * Keep in mind:
 * - The model starts as soon as a person pauses, but all output of its turn passes `gate.ts`, which keeps it back for
 *   the think pause: if the person goes on, the answer is dropped and the question asked again with the new words. So
 *   send nothing of a turn except through `sendWhenReady` and `textOut`.
 * - Synthesis is faster than playback: a turn is often marked `isOver` here while the client still plays it, and
 *   `call.playback` estimates how far it is.
 * - New words end only the voice of an answer. Its run goes on, and the next turn waits for it, unless the person says
 *   "Stopp" (`rules.ts`). `call.working` has the turns whose runs have not ended.
 * - An agent that is working has to read the person's new words before it starts a task, as in a chat
 *   (`approval/unread-words.ts`). So words that call something off need not be recognised as such.
 * - `turn.heard` tells whether the person got anything at all, which decides what the transcript, the next prompt and a
 *   commitment say of the turn.
 * - A client that has changed its network is gone without a word. `presence.ts` tells whether it has received what was
 *   said.
 * - `hangUp` stores the call without an `await`, because the shutdown exits right after it.
 * - A running call is also saved about every second (`draft.ts`), and the next start turns what a killed daemon left
 *   behind into the call's message.
 * - Tests open a call with `openCall` of `test/daemon/call.ts`, in this process through `callServer` of `testing.ts`.
 */

import type { CallServerMessage, CallState, CallVoice, SessionKind } from '@norv/shared/call/protocol';
import { errorText } from '@norv/shared/errors';
import type { ServerEvent } from '@norv/shared/events';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { RecalledMemory } from '@norv/shared/records/memory';
import type { Message } from '@norv/shared/records/message';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { OWNER_ID } from '@norv/shared/team/people';
import type { TranscriptLine } from '@norv/shared/team/voice';
import { theAgent } from '@norv/shared/text';
import { WebSocket } from 'ws';
import { attempt } from '#db/attempt.ts';
import { retryUntilStored, skipDuringOutage } from '#db/outage.ts';
import { now } from '#db/store/core.ts';
import { type Said, spokenToAgent } from '#db/store/words.ts';
import type { Engine } from '#engine/index.ts';
import type { CallEnd, CallEngine, CallTurn, CallWake, RunningCall } from '#engine/types.ts';
import { userName } from '#services/people/profile.ts';
import { tellPeople } from '../announce.ts';
import { Detection } from '../voice/detection.ts';
import type { ResolvedVoice } from '../voice/index.ts';
import {
  askNextCard,
  cardAskedAbout,
  decideCard,
  decidedOnCard,
  type OpenApproval,
  refusedCard,
  reportApproval,
  tellOpen,
} from './approvals.ts';
import { interrupt, type Pause, pausePlayback, stopPlayback } from './barge-in.ts';
import { CallDraft } from './draft.ts';
import { clearHold } from './gate.ts';
import { continueAnswer, endVoice, LastWords } from './last-words.ts';
import { readClientMessage } from './messages.ts';
import { Playback } from './playback.ts';
import { Presence } from './presence.ts';
import { QuietEnd } from './quiet-end.ts';
import { type CallRecord, recordOf, storeCall, storeTranscript } from './record.ts';
import { announce, sayNextNotice } from './speech.ts';
import { type Marker, reportWakeUp, settleWakeUp, type Turn, type WakeCall } from './turn.ts';
import {
  NO_SPEECH_KEY,
  type OpenUtterance,
  type PendingWords,
  speechDiscarded,
  speechEnded,
  speechStarted,
  stopWordsTimer,
  textTyped,
} from './utterances.ts';
import { queueWakeUp, startNextWakeUp, taskUpdated } from './wake-ups.ts';

export type CallServices = Pick<
  Engine,
  | 'bus'
  | 'callEngine'
  | 'callWakeCalls'
  | 'daemonOptions'
  | 'emitMessage'
  | 'lastWords'
  | 'memory'
  | 'now'
  | 'runningCalls'
  | 'sendMessage'
  | 'speech'
  | 'starting'
  | 'stop'
  | 'store'
  | 'tasks'
  | 'voices'
  | 'waiting'
>;

const THINK_PAUSE_MS = 1200;
/** How often the call is saved, and how often waiting cards and reports check whether it is quiet. */
const TICK_MS = 800;
/** How long the greeting waits to learn whether the agent's process runs already. */
const WARM_CHECK_MS = 50;
const STILL_BUSY_MS = 2500;
/** How often to check whether the title of a card has been played. */
const TITLE_CHECK_MS = 100;
/** The code of a socket that ended without the client's goodbye. */
const LOST = 1006;
const HOLD_TO_TALK =
  'Ich höre mich selbst über deine Lautsprecher. Halte ab jetzt den Knopf oder die Leertaste gedrückt, während du sprichst.';
const LINE_LOST =
  'Die Verbindung brach während des Anrufs ab. Falls du danach noch etwas gesagt oder getippt hast, kam es nicht an — sag oder schreib es bitte noch einmal.';
/**
 * The longest transcript, in characters. It is more than anybody says in a day. The call ends there, because the
 * transcript becomes one message.
 */
const TRANSCRIPT_MAX = 500_000;

export class CallSession implements RunningCall {
  readonly engine: CallServices;
  readonly agent: Agent;
  readonly chat: Chat;
  readonly kind: SessionKind;
  /** The id of the person who calls. Approvals are decided in their name. */
  readonly person: string;
  readonly thinkPauseMs: number;
  readonly callEngine: CallEngine;
  readonly detection: Detection;
  readonly playback = new Playback();
  readonly presence: Presence;

  transcript: TranscriptLine[] = [];
  interruptions = 0;
  sttMs = 0;
  /** Characters that were spoken, by a provider or by the client. */
  ttsChars = 0;
  /** All turns of the model. The costs of their runs are the costs of the call. */
  readonly engineTurns: CallTurn[] = [];
  readonly recalled = new Map<string, RecalledMemory>();

  /** The latest turn, which may be over. */
  turn: Turn | null = null;
  turnNr = 0;
  /** The turns that the agent still has to complete, in order. It works on the first one. */
  working: readonly Turn[] = [];
  /** A note for the next prompt about the last answer. */
  marker: Marker | null = null;
  /** The person's words whose answer was dropped before they heard it. */
  unheard = '';
  /** The typed ones of these words. */
  unheardTyped = '';
  /** The latest turn that the person heard; null while they have heard only the greeting. */
  lastHeard: Turn | null = null;

  /** The voice of the agent; null when the client speaks the sentences itself. */
  voice: ResolvedVoice | null = null;
  /** Resolves when a failed voice has been replaced. Never rejects. */
  voiceSearch: Promise<void> | null = null;
  hasTriedSubstitute = false;

  utterance: OpenUtterance | null = null;
  /** The number of utterances that have ended, but whose meaning is not decided yet. */
  openTranscripts = 0;
  pending: PendingWords | null = null;
  wordsTimer: NodeJS.Timeout | null = null;
  pause: Pause | null = null;

  /**
   * Sentences that the agent says once the call is quiet. The value is the reason why words of the person were lost,
   * which they read in the chat if the call ends before; null if none were.
   */
  readonly notices = new Map<string, string | null>();
  /** Open approval cards by message id, in the order in which the call reported them. */
  openApprovals: Map<string, OpenApproval> = new Map();
  /** Cards that the agent has yet to ask about, or whose title the person has not heard. */
  unasked: string[] = [];
  readonly wakeUps: WakeCall[] = [];
  /** When the tasks that the agent has reported were finished, by task id. */
  readonly reportedTasks = new Map<string, Timestamp>();
  /** The start of the call on the clock of the store, for comparisons with stored times. */
  readonly startTime = now();
  ended = false;
  /** Set once the call has ended, unless the daemon has ended it. */
  lastWords: LastWords | null = null;
  /** The turn that goes on in the chat after the call. */
  continued: Turn | null = null;

  readonly #socket: WebSocket;
  readonly #startedAt: Date;
  readonly #startedMs = performance.now();
  readonly #draft = new CallDraft(this);
  readonly #quietEnd = new QuietEnd(this);
  readonly #wake: CallWake = (text, done, onRead) => queueWakeUp(this, { text, done, onRead });
  #jobs = 0;
  #chain: Promise<void>;
  #startChain: () => void = () => {};
  #isReady = false;
  #ticks: NodeJS.Timeout | undefined;
  #unsubscribe: () => void = () => {};
  #askedTimer: NodeJS.Timeout | undefined;
  #shownAsked: string | null = null;
  #shownPartial = '';
  #transcriptChars = 0;
  readonly #isRevoked: () => boolean;

  /**
   * Occupies the chat's turn queue, so call `start` at once. Ends an earlier call of the same chat. `isRevoked` tells
   * whether the caller's device has lost its access.
   */
  constructor(
    socket: WebSocket,
    engine: CallServices,
    agent: Agent,
    chat: Chat,
    { kind, isRevoked }: { kind: SessionKind; isRevoked: () => boolean },
  ) {
    for (const earlier of [...engine.runningCalls]) {
      if (earlier.chat.id === chat.id) earlier.hangUp('lost');
    }
    this.#isRevoked = isRevoked;
    this.#socket = socket;
    this.presence = new Presence(socket);
    this.engine = engine;
    this.agent = agent;
    this.chat = chat;
    this.kind = kind;
    this.person = engine.store.chatOwner(chat.id) ?? OWNER_ID;
    this.thinkPauseMs = engine.daemonOptions.callThinkPauseMs ?? THINK_PAUSE_MS;
    this.#startedAt = engine.now();
    this.detection = new Detection(engine.speech, (text) => this.showPartial(text), {
      language: () => this.#language(),
    });
    // Jobs for words that arrive before the greeting wait until `#startChain` is called.
    this.#chain = new Promise((resolve) => {
      this.#startChain = resolve;
    });
    this.callEngine = engine.callEngine(chat.id);
    engine.runningCalls.add(this);
  }

  /** Greets the person. If that fails, the call is over and the chat is free again. */
  async start(): Promise<void> {
    try {
      await this.#start();
    } catch (error) {
      this.#socket.close(1011, 'Fehler');
      this.hangUp();
      throw error;
    }
  }

  /**
   * Ends the call and stores it before returning, so that a shutdown loses no conversation. If storing fails, it is
   * retried in the background. Further calls do nothing. Unless the person has hung up, reports that the client has not
   * confirmed come again in the chat.
   */
  hangUp(end: CallEnd = 'stopped'): void {
    if (this.ended) return;
    this.ended = true;
    const { engine, chat } = this;
    const isThere = end === 'hung-up' || end === 'taken-back';
    const hasWaitingWords = this.#jobs > 0 || this.utterance !== null;
    clearInterval(this.#ticks);
    engine.runningCalls.delete(this);
    // The person may have taken the call over on another device, which has its own entry by now.
    if (engine.callWakeCalls.get(chat.id) === this.#wake) engine.callWakeCalls.delete(chat.id);
    this.#unsubscribe();
    clearTimeout(this.#askedTimer);
    const refused = refusedCard(this);
    attempt('Anruf beenden', () => this.#stop(end));
    const { continued, lastWords } = this;
    const waitingWords = hasWaitingWords || lastWords?.hasWords ? lastWords : null;
    this.presence.end(isThere);
    // Lets waiting jobs run. They see that the call has ended, and leave their words to `lastWords`.
    this.#startChain();
    this.callEngine.end({ lastTurnGoesOn: continued !== null });

    const record = recordOf(this, continued);
    const store = () => {
      const message = engine.store.transaction(() => {
        this.#draft.remove();
        const stored = storeCall(engine.store, record);
        if (stored) engine.store.afterCommit(() => this.#announce(stored));
        // The answer comes after the call, and so stands below it.
        if (continued) continueAnswer(this, continued);
        waitingWords?.noteWaiting();
        if (refused) tellOpen(this, refused.messageId, refused.reason);
        return stored;
      });
      this.#close(message?.id ?? null);
    };
    const stored = retryUntilStored(store, () => this.#close(null)).catch((error: unknown) => {
      console.error('[norvd] Anruf nicht gespeichert', error);
      this.#close(null);
    });
    this.enqueue(async () => {
      // Closed earlier, it would send the waiting utterances once more.
      this.detection.close();
      await stored;
      await this.#settleWords(record);
      waitingWords?.forget();
    });
    if (waitingWords) this.#holdPlace();
  }

  send(message: CallServerMessage): void {
    if (this.#socket.readyState === WebSocket.OPEN) this.#socket.send(JSON.stringify(message));
  }

  sendSound(frame: Buffer): void {
    if (this.#socket.readyState === WebSocket.OPEN) this.#socket.send(frame);
  }

  setState(state: CallState, detail?: string): void {
    if (!this.ended || state === 'interrupted') {
      this.send({ type: 'state', state, ...(detail !== undefined && { detail }) });
    }
  }

  /** Shows the client that the agent says nothing more. */
  showIdleState(): void {
    if (this.working.length > 0) this.setState('working');
    else this.setState(this.openApprovals.size > 0 ? 'waiting' : 'idle');
  }

  /** Runs a job after all earlier ones. Its failure is shown to the person. */
  enqueue(job: () => unknown): void {
    this.#jobs++;
    this.#chain = this.#chain.then(async () => {
      try {
        await job();
      } catch (error) {
        console.error('[norvd] Anruf', error);
        this.send({ type: 'error', message: errorText(error) });
      } finally {
        this.#jobs--;
      }
    });
  }

  isTurnRunning(): boolean {
    return this.turn !== null && !this.turn.isOver;
  }

  /** Whether a turn is running or the client is still playing one. */
  isSpeaking(): boolean {
    return this.isTurnRunning() || this.playback.remainingMs() > 0;
  }

  /** Whether the person or the agent can be heard, or words are waiting for an answer. */
  isHeard(): boolean {
    const hasWords = this.utterance !== null || this.pending !== null || this.wordsTimer !== null;
    return hasWords || this.pause !== null || this.playback.remainingMs() > 0;
  }

  /** Whether the person or the agent is talking or about to talk. */
  isBusy(): boolean {
    return this.isHeard() || this.isTurnRunning();
  }

  /**
   * Whether the agent may say something by itself: nothing is happening, nobody has said goodbye, and the person has
   * had time to answer the last thing they heard.
   */
  isQuiet(): boolean {
    if (!this.#isReady || this.ended || this.#jobs > 0 || this.isBusy() || this.#quietEnd.isExpected)
      return false;
    return this.playback.silentMs() >= this.thinkPauseMs;
  }

  /**
   * Tells the client which card a plain yes or no would decide now, if that has changed. Call when something was heard
   * or decided. While the agent asks about a card, this repeats itself until the card's title has been played.
   */
  updateAsked(): void {
    clearTimeout(this.#askedTimer);
    const messageId = cardAskedAbout(this);
    if (messageId !== null) this.unasked = this.unasked.filter((other) => other !== messageId);
    else if (this.lastHeard?.askedCard && this.isSpeaking() && !this.ended) {
      this.#askedTimer = setTimeout(() => this.updateAsked(), TITLE_CHECK_MS);
    }
    if (messageId === this.#shownAsked) return;
    this.#shownAsked = messageId;
    this.send({ type: 'asked', messageId });
  }

  /** Shows words of the person that belong to no turn yet. An empty text removes them. */
  showPartial(text: string): void {
    if (text === this.#shownPartial) return;
    this.#shownPartial = text;
    this.send({ type: 'partial', text });
  }

  said(): Said[] {
    const { pending } = this;
    const unfinished = pending ? [{ id: null, text: pending.text, created: pending.time }] : [];
    return [...spokenToAgent(this.transcript), ...unfinished];
  }

  isListening(): boolean {
    return this.utterance !== null || this.openTranscripts > 0;
  }

  /**
   * Adds the person's words to the transcript, and returns the number of the turn that they begin. `settled` words need
   * no turn.
   */
  recordWords(text: string, settled?: 'settled'): number {
    this.turnNr++;
    this.#quietEnd.noteWords(text);
    // The client puts this text in the place of the partial one.
    this.#shownPartial = '';
    this.send({ type: 'text', role: 'human', turn: this.turnNr, text, final: true });
    this.addLine({ role: 'human', text, ...(settled && { settled: true }) });
    return this.turnNr;
  }

  /** Adds a line with the time of the store's clock, because words are compared with stored times. */
  addLine(line: Omit<TranscriptLine, 'time'>): TranscriptLine {
    const added = { ...line, time: now() };
    this.transcript.push(added);
    this.#addChars(line.text.length);
    return added;
  }

  /** Sets what the agent has said in this line after its voice had ended. */
  setUnheard(line: TranscriptLine, text: string): void {
    this.#addChars(text.length - (line.unheard?.length ?? 0));
    line.unheard = text;
  }

  /** From the start of the call until now. */
  times(): { start: Timestamp; end: Timestamp; durationMs: number } {
    return {
      start: this.#startedAt.toISOString(),
      end: this.engine.now().toISOString(),
      durationMs: Math.round(performance.now() - this.#startedMs),
    };
  }

  voiceName(): CallVoice | null {
    return this.voice && { provider: this.voice.providerId, voice: this.voice.voice };
  }

  /** Adds an entry to the audit log, unless nothing can be stored at the moment. */
  audit(...entry: Parameters<Engine['store']['audit']>): void {
    skipDuringOutage(() => this.engine.store.audit(...entry));
  }

  #addChars(count: number): void {
    this.#transcriptChars += count;
    if (this.#transcriptChars > TRANSCRIPT_MAX) queueMicrotask(() => this.hangUp());
  }

  async #start(): Promise<void> {
    const { engine, agent, chat, kind } = this;
    const socket = this.#socket;
    socket.on('message', (data: Buffer, isBinary) => this.#receive(data, isBinary));
    socket.on('close', (code) => {
      if (this.#isRevoked()) this.hangUp();
      else if (code === LOST) this.#loseLine();
      else this.hangUp('hung-up');
    });
    engine.callWakeCalls.set(chat.id, this.#wake);
    this.#unsubscribe = engine.bus.on('event', (event) => this.#onEvent(event));

    let voiceError: string | null = null;
    try {
      this.voice = await engine.voices.forAgent(agent);
    } catch (error) {
      voiceError = `Stimme nicht ladbar: ${errorText(error)}`;
    }
    if (this.ended) return;
    const warm = await Promise.race([this.callEngine.ready, later(WARM_CHECK_MS)]);
    if (this.ended) return;

    const greeting = kind === 'call' ? this.#greeting() : '';
    this.send({
      type: 'ready',
      agentId: agent.id,
      chatId: chat.id,
      voice: this.voiceName(),
      language: this.#language(),
      warm,
      hint: this.#hint(voiceError),
      greeting,
      kind,
    });
    this.audit(this.person, 'call.start', agent.id, { kind });
    if (greeting) announce(this, greeting, { nr: 0 });
    for (const message of engine.store.openCards(null, 'approval')) {
      if (message.chatId === chat.id) reportApproval(this, message, false);
    }
    this.updateAsked();
    this.#isReady = true;
    this.#startChain();
    this.#ticks = setInterval(() => this.#tick(), TICK_MS);
    setTimeout(() => {
      if (this.ended || this.callEngine.inUse()) return;
      const message = `${theAgent(agent.name, 'start')} arbeitet im Chat noch etwas zu Ende — gleich bin ich ganz da.`;
      this.send({ type: 'hint', message });
    }, STILL_BUSY_MS).unref();
  }

  #tick(): void {
    attempt('Anruf zwischenspeichern', () => this.#draft.save());
    // The chat's last turn may wait on a card, and the person's words would wait for its end.
    const hasWords = this.working.some(({ kind }) => kind === 'answer');
    if (hasWords && !this.callEngine.inUse()) this.engine.tasks.endChatWaits(this.chat.id);
    sayNextNotice(this);
    // Cards come first, because they wait for a decision of the person.
    askNextCard(this);
    startNextWakeUp(this);
    this.#quietEnd.check();
  }

  #greeting(): string {
    const firstName = userName(this.engine.store, this.person)?.split(/\s/, 1)[0];
    return `Hi${firstName ? ` ${firstName}` : ''}, hier ist ${theAgent(this.agent.name)}.`;
  }

  #hint(voiceError: string | null): string | null {
    const hints: string[] = [];
    if (voiceError) hints.push(voiceError);
    else if (!this.voice) {
      hints.push('Kein Stimmen-Anbieter verbunden — es spricht die Browserstimme. Einstellungen › Stimmen.');
    }
    if (!this.engine.speech.status().ready) {
      hints.push(NO_SPEECH_KEY);
    }
    return hints.join(' ') || null;
  }

  #language(): string {
    return this.voice?.language ?? this.engine.voices.language();
  }

  #receive(data: Buffer, isBinary: boolean): void {
    // A revoked device may go on sending until its socket has closed.
    if (this.ended || this.#socket.readyState !== WebSocket.OPEN) return;
    if (isBinary) {
      this.utterance?.sound.append(data);
      return;
    }
    const message = readClientMessage(data.toString());
    switch (message?.type) {
      case 'speech-start':
        speechStarted(this);
        break;
      case 'speech-end':
        speechEnded(this, message.durationMs, message.manual === true);
        break;
      case 'speech-discard':
        speechDiscarded(this);
        break;
      case 'paused':
        pausePlayback(this, message.heard);
        break;
      case 'interrupt':
        stopPlayback(this, message.heard);
        break;
      case 'echo':
        this.notices.set(HOLD_TO_TALK, null);
        break;
      case 'approval':
        this.enqueue(() => decideCard(this, message.messageId, message.approve, 'click'));
        break;
      case 'input':
        if (this.kind === 'quick-call' && message.text) textTyped(this, message.text);
        break;
      case 'hang-up':
        this.hangUp(message.takeBack ? 'taken-back' : 'hung-up');
    }
  }

  /** Called for every event of the daemon, so check type and chat before anything else. */
  #onEvent(event: ServerEvent): void {
    if (event.type === 'task.updated') {
      taskUpdated(this, event);
      return;
    }
    const loss = lossOfCall(this, event);
    if (loss) {
      this.send({ type: 'hint', message: `Anruf beendet — ${loss}` });
      this.hangUp();
      return;
    }
    if (event.type !== 'message.new' && event.type !== 'message.updated') return;
    const { message } = event;
    if (message.chatId !== this.chat.id || message.card?.type !== 'approval') return;
    if (message.card.status === 'open') {
      reportApproval(this, message, true);
      this.updateAsked();
      askNextCard(this);
    } else decidedOnCard(this, message);
  }

  /** Ends the call, and says that later words did not arrive. After half a sentence, the agent itself asks. */
  #loseLine(): void {
    const mayMissWords = !this.ended && !this.utterance;
    this.hangUp('lost');
    if (mayMissWords)
      this.enqueue(() => retryUntilStored(() => tellPeople(this.engine, this.chat.id, LINE_LOST)));
  }

  /** Ends the voice and returns waiting reports to the engine, so that the transcript is complete. */
  #stop(end: CallEnd): void {
    const isByPerson = end !== 'stopped';
    const takesSpeech = isByPerson && end !== 'taken-back';
    if (takesSpeech && this.utterance) {
      const durationMs = performance.now() - this.utterance.startedAt;
      speechEnded(this, durationMs, true, end === 'lost');
    }
    this.utterance?.sound.discard();
    this.utterance = null;
    for (const wakeUp of this.wakeUps.splice(0)) reportWakeUp(wakeUp, { kind: 'returned' });
    // The client may still be playing a report. The daemon may end right after this, so the outcome is stored now.
    if (this.turn?.isOver && this.turn.isSaid) settleWakeUp(this, this.turn, { kind: 'said' });
    stopWordsTimer(this);
    clearTimeout(this.pause?.timer);
    this.pause = null;
    if (isByPerson) this.continued = endVoice(this, takesSpeech);
    else {
      interrupt(this);
      for (const turn of this.working) turn.cancelRun();
    }
    if (this.turn) clearHold(this.turn);
    if (isByPerson) this.lastWords = new LastWords(this, takesSpeech);
  }

  #announce(message: Message): void {
    attempt('Nach einem Anruf', () => {
      this.engine.emitMessage(message, true);
      this.engine.memory.indexPass(this.chat, null, message);
    });
  }

  /**
   * Carries out the person's last words. If nothing else was said, the call is stored with those that need no answer.
   */
  async #settleWords(record: CallRecord): Promise<void> {
    const { engine, lastWords } = this;
    const text = lastWords?.settled;
    if (text && record.transcript.length === 0) {
      const line = { role: 'human', text, settled: true, time: record.end } as const;
      const store = () => storeTranscript(engine.store, { ...record, transcript: [line] });
      const message = await retryUntilStored(store);
      if (message) this.#announce(message);
    }
    await lastWords?.send();
  }

  /** Lets the next call of the chat wait until the last words of this one are a message. */
  #holdPlace(): void {
    const { lastWords } = this.engine;
    const { id } = this.chat;
    const done = this.#chain.then(() => {
      if (lastWords.get(id) === done) lastWords.delete(id);
    });
    lastWords.set(id, done);
  }

  #close(messageId: string | null): void {
    if (this.#socket.readyState !== WebSocket.OPEN) return;
    this.send({ type: 'end', messageId });
    this.#socket.close(1000, 'aufgelegt');
  }
}

/**
 * Returns why the call has to end after this event: the person no longer has the agent or the chat. Null if it can go
 * on.
 */
function lossOfCall({ engine, agent, chat, person }: CallSession, event: ServerEvent): string | null {
  if (event.type === 'chat.removed' && event.chatId === chat.id) return 'der Chat wurde gelöscht.';
  if (event.type !== 'agent.removed' || event.agentId !== agent.id) return null;
  // When an agent becomes private, its owner still sees it.
  return event.hidden && engine.store.seesAgent(agent.id, person) ? null : `${agent.name} ist nicht mehr da.`;
}

function later(ms: number): Promise<false> {
  return new Promise((resolve) => {
    setTimeout(resolve, ms, false);
  });
}
