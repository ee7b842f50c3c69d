/** Keeps a running call in the database, so that a daemon that is killed loses no conversation. */

import { randomUUID } from 'node:crypto';
import { isRecord, parseJson } from '@norv/shared/json';
import type { TranscriptLine } from '@norv/shared/team/voice';
import { attempt } from '#db/attempt.ts';
import { skipDuringOutage } from '#db/outage.ts';
import type { Engine } from '#engine/index.ts';
import { tellPeople } from '../announce.ts';
import { heardSoFar } from './barge-in.ts';
import type { CallSession } from './index.ts';
import { reportLostWords } from './last-words.ts';
import { type CallRecord, recordOf, storeCall } from './record.ts';

const PREFIX = 'running-call:';

const CUT_OFF =
  'Norvd wurde während des Anrufs beendet. Was du zuletzt gesagt hast, ist vielleicht nicht erledigt — frag bitte nach, oder sag es noch einmal.';

/** The stored draft of one call. `save` writes only if the transcript has changed since the last time. */
export class CallDraft {
  readonly #call: CallSession;
  readonly #key = `${PREFIX}${randomUUID()}`;
  #savedChars = 0;

  constructor(call: CallSession) {
    this.#call = call;
  }

  save(): void {
    const { engine, chat, transcript } = this.#call;
    const running = runningLine(this.#call);
    const lines = running ? [...transcript, running] : transcript;
    if (lines.length === 0) return;
    // Adding, extending or shortening a line changes this number, so it shows whether the transcript has changed.
    const chars = lines.reduce((sum, { text, unheard }) => sum + text.length + (unheard?.length ?? 0) + 1, 0);
    if (chars === this.#savedChars) return;
    skipDuringOutage(() => {
      const record: CallRecord = { ...recordOf(this.#call), transcript: lines };
      const json = engine.store.maskedJson(record, engine.store.maskUser({ chatId: chat.id }));
      engine.store.writeSetting(this.#key, json);
      this.#savedChars = chars;
    });
  }

  /** Call in the transaction that stores the call. */
  remove(): void {
    this.#call.engine.store.deleteSetting(this.#key);
  }
}

/** Stores the calls that were interrupted by the end of the last process. Call at start-up. */
export function restoreCalls(engine: Pick<Engine, 'store' | 'memory' | 'emitMessage' | 'push'>): void {
  const { store, memory } = engine;
  for (const key of store.heartbeatKeys(PREFIX)) {
    attempt('Abgebrochenen Anruf speichern', () => {
      const message = store.transaction(() => {
        const record = parseJson(store.readSetting(key)?.value);
        store.deleteSetting(key);
        if (!isRecord(record)) return null;
        const call = record as unknown as CallRecord;
        const stored = storeCall(store, call);
        if (stored && endsWithOrder(call)) tellPeople(engine, call.chatId, CUT_OFF);
        return stored;
      });
      const chat = message && store.chat(message.chatId);
      if (chat) memory.indexPass(chat, null, message);
    });
  }
  reportLostWords(engine);
}

/** Whether the agent had not answered the person's last words to the end. */
function endsWithOrder({ transcript }: CallRecord): boolean {
  const last = transcript.findLast(({ settled }) => !settled);
  return last?.role === 'human' || last?.interrupted === true;
}

/** The answer that is being spoken, as far as it was heard. */
function runningLine(call: CallSession): TranscriptLine | null {
  const { turn } = call;
  if (!turn || turn.isOver || turn.line || turn.kind === 'announcement') return null;
  const text = heardSoFar(call, turn);
  return text ? { role: 'agent', text, interrupted: true, time: call.engine.now().toISOString() } : null;
}
