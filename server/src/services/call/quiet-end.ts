import { theAgent } from '@norv/shared/text';
import { retryUntilStored } from '#db/outage.ts';
import { tellPeople } from '../announce.ts';
import type { CallSession } from './index.ts';
import { endsConversation } from './rules.ts';
import { announce } from './speech.ts';
import { tasksOfCall } from './started-work.ts';

const AFTER_GOODBYE_MS = 30_000;
const WITHOUT_WORDS_MS = 10 * 60_000;

/**
 * Ends a call that nobody hangs up, because it would go on listening to the room: soon after a goodbye, and otherwise
 * after a long time without words, which the agent first says. Noises do not prolong a call: in a car or a workshop
 * they never stop, and the agent's reminders would wait until then.
 */
export class QuietEnd {
  /**
   * Whether the person or the agent has said goodbye. The agent then says nothing by itself any more, so its reports
   * come in the chat.
   */
  isExpected = false;
  readonly #call: CallSession;
  /** The time of the last words of the person or the agent. */
  #quietSince = performance.now();
  /** The agent's words since the person last spoke, if it has reported something by itself. Empty otherwise. */
  #unanswered = '';

  constructor(call: CallSession) {
    this.#call = call;
  }

  /** Call with all words of the person that are more than an acknowledgement. */
  noteWords(text: string): void {
    this.isExpected = endsConversation(text, this.#call.agent.name, this.isExpected);
    this.#quietSince = performance.now();
    this.#unanswered = '';
  }

  /** Call regularly. */
  check(): void {
    const call = this.#call;
    const now = performance.now();
    if (call.playback.remainingMs() > 0) this.#quietSince = now;
    // The person may be saying something that is not recognised yet.
    if (call.isHeard() || call.openTranscripts > 0) return;
    const quietMs = now - this.#quietSince;
    if (this.isExpected) {
      if (quietMs < AFTER_GOODBYE_MS) return;
      call.send({ type: 'hint', message: 'Anruf beendet, weil nichts mehr zu hören war.' });
      call.hangUp('hung-up');
      this.#repeatUnanswered();
    } else if (quietMs >= WITHOUT_WORDS_MS) {
      this.#quietSince = now;
      // The person may be waiting for the result.
      if (call.working.length > 0 || tasksOfCall(call).some(({ status }) => status === 'running')) return;
      this.isExpected = true;
      const { lastHeard, transcript } = call;
      const lines = transcript.slice(transcript.findLastIndex(({ role }) => role === 'human') + 1);
      if (lastHeard?.kind === 'wake-up') this.#unanswered = lines.map(({ text }) => text).join(' ');
      announce(call, 'Ich höre nichts mehr von dir und lege gleich auf.');
    }
  }

  /** Writes reports into the chat that nobody may have heard, because people leave the room without hanging up. */
  #repeatUnanswered(): void {
    const { engine, chat, agent } = this.#call;
    if (!this.#unanswered) return;
    const text = `Als von dir nichts mehr zu hören war, hat ${theAgent(agent.name)} im Anruf noch gesagt: „${this.#unanswered}“`;
    this.#call.enqueue(() => retryUntilStored(() => tellPeople(engine, chat.id, text)));
  }
}
