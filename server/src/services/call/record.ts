/** The message, the record and the log entry that a call leaves behind. */

import { durationText } from '@norv/shared/format';
import type { RecalledMemory } from '@norv/shared/records/memory';
import type { Message } from '@norv/shared/records/message';
import type { Timestamp } from '@norv/shared/records/timestamp';
import type { TranscriptLine } from '@norv/shared/team/voice';
import type { Store } from '#db/store/index.ts';
import { bringBack } from '#services/news-place.ts';
import { userLabel } from '#services/people/profile.ts';
import type { CallSession } from './index.ts';
import { transcriptText } from './texts.ts';
import type { Turn } from './turn.ts';

/** Estimated, in US dollars. */
const STT_USD_PER_MIN = 0.006;

/** A call at its end. Plain data, which can be kept as JSON. */
export interface CallRecord {
  agentId: string;
  agentName: string;
  chatId: string;
  person: string;
  isQuickCall: boolean;
  start: Timestamp;
  end: Timestamp;
  durationMs: number;
  transcript: TranscriptLine[];
  interruptions: number;
  /** The last turn number that was given. */
  turnNr: number;
  runIds: string[];
  /** Provider and voice, joined by a slash. */
  voice: string | null;
  estimatedCostEur: number;
  recalled: RecalledMemory[];
}

/** The run of a turn that goes on in the chat (`continued`) belongs to its answer there, which shows its costs. */
export function recordOf(call: CallSession, continued: Turn | null = null): CallRecord {
  const { agent, chat, engine, transcript, interruptions, turnNr } = call;
  const voice = call.voiceName();
  return {
    agentId: agent.id,
    agentName: agent.name,
    chatId: chat.id,
    person: call.person,
    isQuickCall: call.kind === 'quick-call',
    ...call.times(),
    transcript,
    interruptions,
    turnNr,
    runIds: call.engineTurns.flatMap((turn) => (turn === continued?.callTurn ? [] : (turn.runId ?? []))),
    voice: voice && `${voice.provider}/${voice.voice}`,
    estimatedCostEur: speechUsd(call) * engine.daemonOptions.usdEur,
    recalled: [...call.recalled.values()],
  };
}

/**
 * Stores the call in one transaction and returns its message. Null if nothing was said, or if the chat was deleted
 * meanwhile. Stores nothing when it throws, so it can be called again.
 */
export function storeCall(store: Store, record: CallRecord): Message | null {
  const { agentId, isQuickCall, durationMs, turnNr: turns, interruptions } = record;
  return store.transaction(() => {
    const kind = isQuickCall ? 'quick-call' : 'call';
    store.audit(record.person, 'call.end', agentId, { kind, durationMs, turns, interruptions });
    return storeTranscript(store, record);
  });
}

/** Stores the message and the record of a call, without the log entry about its end. */
export function storeTranscript(store: Store, record: CallRecord): Message | null {
  const { agentId, agentName, chatId, person, isQuickCall, start, end } = record;
  const { durationMs, transcript, interruptions, voice, runIds, estimatedCostEur, recalled } = record;
  const turns = transcript.filter(({ role }) => role === 'human').length;
  return store.transaction(() => {
    const chat = store.chat(chatId);
    if (transcript.length === 0 || !chat || store.chatDeleted(chatId)) return null;
    // The record leads to what the agent has made in the call.
    bringBack(store, chat);

    const costEur = store.costsForRuns(runIds);
    const during = store.cardMessagesSince(chatId, start);
    const { id: messageId } = store.addMessage({
      chatId,
      author: 'agent',
      agentId,
      text: transcriptText(
        transcript,
        agentName,
        durationText(durationMs),
        isQuickCall ? 'Zuruf' : 'Anruf',
        userLabel(store, person),
      ),
      card: {
        type: 'call',
        durationMs,
        transcript,
        interruptions,
        costEur,
        estimatedCostEur,
        voice,
        ...(during.length > 0 && { during }),
        ...(isQuickCall && { quickCall: true }),
      },
    });
    store.saveCall({
      ...{ agentId, chatId, messageId, start, end, durationMs, turns, interruptions },
      ...{ costEur, estimatedCostEur, voice, runIds },
    });
    if (recalled.length > 0) store.updateMessage(messageId, { recalled });
    // Read the message again, because its costs come from the call record that was just stored.
    return store.message(messageId);
  });
}

function speechUsd({ sttMs, ttsChars, voice }: CallSession): number {
  return (sttMs / 60_000) * STT_USD_PER_MIN + (ttsChars / 1000) * (voice?.pricePer1kChars ?? 0);
}
