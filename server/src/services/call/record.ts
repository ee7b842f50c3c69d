/** What a call leaves behind: a message with transcript and card, a record that links the runs, and an entry in the log. */

import { durationText } from '@norv/shared/format';
import type { Message } from '@norv/shared/records/message';
import { userLabel } from '#services/people/profile.ts';
import type { CallSession } from './index.ts';
import { transcriptText } from './texts.ts';

/** Estimated, in US dollars. */
const STT_USD_PER_MIN = 0.006;

export interface CallTimes {
  start: Date;
  end: Date;
  durationMs: number;
}

/**
 * Stores the call in one transaction and returns its message. Null if the person never spoke, or if the chat was deleted
 * meanwhile. Fit to be repeated when it fails.
 */
export function storeCall(call: CallSession, times: CallTimes): Message | null {
  const { engine, chat, agent, kind, transcript, interruptions } = call;
  const { store } = engine;
  const turns = transcript.filter(({ role }) => role === 'human').length;
  return store.transaction(() => {
    const { durationMs } = times;
    const data = { kind, durationMs, turns: call.turnNr, interruptions };
    store.audit('human', 'call.end', agent.id, data);
    if (turns === 0 || !store.chat(chat.id) || store.chatDeleted(chat.id)) return null;

    const isQuickCall = kind === 'quick-call';
    const runIds = call.engineTurns.flatMap(({ runId }) => runId ?? []);
    const costEur = store.costsForRuns(runIds);
    const estimatedCostEur = speechUsd(call) * engine.cfg.usdEur;
    const used = call.voiceName();
    const voice = used && `${used.provider}/${used.voice}`;
    const during = store.cardMessagesSince(chat.id, times.start.toISOString());
    const { id: messageId } = store.addMessage({
      chatId: chat.id,
      author: 'agent',
      agentId: agent.id,
      text: transcriptText(
        transcript,
        agent.name,
        durationText(durationMs),
        isQuickCall ? 'Zuruf' : 'Anruf',
        userLabel(store, call.person),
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
      agentId: agent.id,
      chatId: chat.id,
      messageId,
      start: times.start.toISOString(),
      end: times.end.toISOString(),
      durationMs,
      turns,
      interruptions,
      costEur,
      estimatedCostEur,
      voice,
      runIds,
    });
    if (call.recalled.size > 0) store.updateMessage(messageId, { recalled: [...call.recalled.values()] });
    // Read again, because the call record gives the message its costs.
    return store.message(messageId);
  });
}

function speechUsd({ sttMs, ttsChars, voice }: CallSession): number {
  return (sttMs / 60_000) * STT_USD_PER_MIN + (ttsChars / 1000) * (voice?.pricePer1kChars ?? 0);
}
