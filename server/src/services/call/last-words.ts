/**
 * Carries out the person's last words after they have hung up: only the voice ends, and not the work.
 *
 * A running answer is written on in the chat, unless the last words are "Stopp". Words that the agent has not got yet
 * are recognised to their end and sent as one message of the person, unless they only thank or say goodbye.
 */

import { randomUUID } from 'node:crypto';
import { MESSAGE_MAX } from '@norv/shared/limits';
import { truncate } from '@norv/shared/text';
import { attempt } from '#db/attempt.ts';
import { retryUntilStored } from '#db/outage.ts';
import type { Engine } from '#engine/index.ts';
import { tellPeople } from '../announce.ts';
import { dropUnheard, heardSoFar, interrupt, removeLine, silence, stopTurn, stopWork } from './barge-in.ts';
import type { CallSession } from './index.ts';
import { isFarewell } from './rules.ts';
import type { Turn } from './turn.ts';

/** Lets the agent ask before it acts on half a sentence. */
const CUT_OFF = ' … [hier brach die Verbindung ab]';
/** The keys under which the chats of last words are stored until these are a message. */
const WAITING = 'last-words:';

const notUnderstood = (reason: string) => `Was du zuletzt gesagt hast, ließ sich nicht verstehen: ${reason}`;

/** The words of one call that no turn has taken. */
export class LastWords {
  readonly #call: CallSession;
  readonly #parts: string[] = [];
  /** Each yes or no to a card that the agent had asked about. */
  readonly #decisions: { text: string; decide: () => void }[] = [];
  readonly #key = `${WAITING}${randomUUID()}`;
  #failure: string | null = null;
  /** Whether words count that are still being recognised. */
  readonly takesSpeech: boolean;

  constructor(call: CallSession, takesSpeech: boolean) {
    this.#call = call;
    this.takesSpeech = takesSpeech;
    if (takesSpeech) this.#failure = [...call.notices.values()].find((reason) => reason !== null) ?? null;
    // The unanswered words become a message, so no agent has to read them a second time in the transcript.
    let { unheard } = call;
    for (const line of call.transcript.toReversed()) {
      if (line.role !== 'human' || !unheard.endsWith(line.text)) continue;
      line.settled = true;
      unheard = unheard.slice(0, -line.text.length).trimEnd();
    }
    this.add(call.unheard);
    this.add(call.pending?.text ?? '');
  }

  /** Lets the next start report the words as lost if the daemon ends before `forget` is called. */
  noteWaiting(): void {
    this.#call.engine.store.writeSetting(this.#key, this.#call.chat.id);
  }

  /** `isCutOff`: the line broke before the end of the utterance. */
  add(text: string, isCutOff = false): void {
    if (!text) return;
    this.#parts.push(isCutOff && !isFarewell(text, this.#call.agent.name) ? text + CUT_OFF : text);
  }

  /**
   * Ends the agent's work because the person has said "Stopp". Earlier words that the agent has not got yet are
   * dropped. The "Stopp" itself is sent, so that the agent can confirm it.
   */
  callOff(text: string): void {
    const { turn, continued } = this.#call;
    for (const stopped of new Set([turn, continued])) {
      if (stopped) stopWork(this.#call, stopped);
    }
    this.#parts.splice(0, Infinity, text);
  }

  /** Adds a yes or no to a card. `decide` is called once the call is stored. */
  addDecision(text: string, decide: () => void): void {
    this.#decisions.push({ text, decide });
  }

  /** Notes that an utterance was not understood, with the recogniser's reason. */
  fail(reason: string): void {
    this.#failure = reason;
  }

  /** Whether there are words already. */
  get hasWords(): boolean {
    return this.#parts.length > 0;
  }

  /** The words that the agent will get as a message. */
  get #unanswered(): readonly string[] {
    return isFarewell(this.#parts.join(' '), this.#call.agent.name) ? [] : this.#parts;
  }

  /** The words that need no answer: decisions about cards, and a farewell. */
  get settled(): string {
    const last = this.#unanswered.length > 0 ? [] : this.#parts;
    return [...this.#decisions.map((decision) => decision.text), ...last].join(' ');
  }

  /**
   * Decides the cards, and sends the other words as a message of the person, unless they need no answer. Does nothing
   * if the chat or its agent was deleted meanwhile.
   */
  async send(): Promise<void> {
    const { engine, agent, chat, person: userId } = this.#call;
    const { store } = engine;
    if (store.chatDeleted(chat.id) || store.archived(agent.id)) return;
    for (const { decide } of this.#decisions) decide();
    const text = this.#unanswered.join(' ');
    if (text) {
      const message = truncate(text, MESSAGE_MAX);
      // The last words decide no cards from before the call, because the person may not have seen them.
      const options = { userId, cardsSince: this.#call.times().start };
      await retryUntilStored(() => engine.sendMessage(chat.id, message, undefined, options));
    }
    if (this.#failure !== null) {
      const text = notUnderstood(this.#failure);
      await retryUntilStored(() => tellPeople(engine, chat.id, text));
    }
  }

  /** Call when nothing is left to do for these words. */
  forget(): void {
    this.#call.engine.store.deleteSetting(this.#key);
  }
}

/**
 * Says in the chats that last words were lost because the daemon ended before they were recognised. Call at start-up.
 */
export function reportLostWords(engine: Pick<Engine, 'store' | 'emitMessage' | 'push'>): void {
  const { store } = engine;
  for (const key of store.heartbeatKeys(WAITING)) {
    attempt('Verlorene letzte Worte', () =>
      store.transaction(() => {
        const chatId = store.readSetting(key)?.value ?? '';
        store.deleteSetting(key);
        const text = notUnderstood(
          'Norvd wurde gleich danach beendet. Sag oder schreib es bitte noch einmal.',
        );
        tellPeople(engine, chatId, text);
      }),
    );
  }
}

/**
 * Ends the agent's voice. Returns the turn with which it goes on in the chat, if there is one. Without `takesSpeech`,
 * only typed words are left for the agent of those that it has not begun to answer.
 */
export function endVoice(call: CallSession, takesSpeech: boolean): Turn | null {
  const { turn } = call;
  if (turn && turn.kind !== 'answer') interrupt(call);
  let continued: Turn | null = null;
  for (const working of call.working) {
    const isAnswer = working.kind === 'answer';
    if (!isAnswer || (working.tools.length === 0 && isFarewell(working.question, call.agent.name))) {
      const text = heardSoFar(call, working);
      stopTurn(call, working);
      if (text) working.line ??= call.addLine({ role: 'agent', text, interrupted: true });
    } else if (working.callTurn?.continueInChat) {
      silence(working);
      // The chat shows the whole answer, so the transcript needs no line for it.
      removeLine(call, working);
      continued = working;
    }
    // The turn still waits for its start, so its question becomes a message.
    else dropUnheard(call, working);
  }
  if (!takesSpeech) {
    call.unheard = call.unheardTyped;
    call.pending = null;
  }
  // The answer is complete, and the transcript has it.
  if (turn && !turn.isOver) silence(turn);
  return continued;
}

/**
 * Writes an answer on in the chat, below the call. Call in the transaction that stores the call. If the call could not
 * be stored before the answer was complete, adds the whole answer.
 */
export function continueAnswer({ engine, agent, chat }: CallSession, { callTurn, finalText }: Turn): void {
  if (callTurn?.continueInChat) {
    callTurn.continueInChat();
    return;
  }
  if (!finalText) return;
  const { store } = engine;
  const { id: chatId } = chat;
  const runId = callTurn?.runId ?? null;
  const message = store.addMessage({ chatId, author: 'agent', agentId: agent.id, text: finalText, runId });
  store.afterCommit(() => engine.emitMessage(message, true));
}
