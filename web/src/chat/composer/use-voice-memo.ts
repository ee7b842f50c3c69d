import { useState } from 'react';
import { useAppStore } from '../../client/store.ts';
import { randomId } from '../../client/wishes/kept.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { attachmentQueue } from '../attachments/queue.ts';
import {
  canRecordAudio,
  RECORDING_MAX_MS,
  useVoiceRecorder,
  type VoiceRecorder,
  type VoiceRecording,
} from '../attachments/use-voice-recorder.ts';
import type { ChatOrThread } from './outbox.ts';

/** Shorter recordings are discarded as accidental presses. */
const SHORTEST_MS = 700;

export interface VoiceMemo {
  recorder: VoiceRecorder;
  /** Starts recording. Asks for the transcription key first when there is none, unless `withoutKey` is set. */
  record: (withoutKey?: boolean) => Promise<void>;
  /** Ends the recording and sends it. */
  finish: () => Promise<void>;
  discard: () => void;
  askingForKey: boolean;
  setAskingForKey: (open: boolean) => void;
}

/** Voice memos of the composer. `onMemo` gets the key of its file and sends it, together with what stands in the field at that moment. */
export function useVoiceMemo(place: ChatOrThread, onMemo: (memoKey: string) => void): VoiceMemo {
  const needsKey = useAppStore(({ app }) => !app?.speech?.ready);
  const [askingForKey, setAskingForKey] = useState(false);
  const recorder = useVoiceRecorder((take) => {
    if (take.durationMs < SHORTEST_MS) return;
    upload(take);
    toast(
      take.durationMs >= RECORDING_MAX_MS
        ? '10 Minuten erreicht — das Memo liegt als Anhang bereit'
        : 'Aufnahme beendet — das Memo liegt als Anhang bereit',
    );
  });

  /** Returns the key of the file. */
  function upload({ blob, durationMs }: VoiceRecording): string {
    const key = randomId();
    const { add } = attachmentQueue(place.chatId, place.threadId);
    void add(blob, { key, name: '', voice: true, durationMs });
    return key;
  }

  async function record(withoutKey = false): Promise<void> {
    if (!canRecordAudio()) {
      toast.error('Dieser Browser kann nicht aufnehmen (Mikrofon braucht HTTPS oder localhost).');
      return;
    }
    if (needsKey && !withoutKey) {
      setAskingForKey(true);
      return;
    }
    try {
      await recorder.start();
    } catch (error) {
      const { name, message } = error instanceof Error ? error : new Error(String(error));
      toast.error(
        name === 'NotAllowedError'
          ? 'Kein Zugriff aufs Mikrofon — im Browser erlauben.'
          : `Aufnahme geht nicht: ${message}`,
      );
    }
  }

  async function finish(): Promise<void> {
    const take = await recorder.end();
    if (!take) return;
    if (take.durationMs < SHORTEST_MS) toast('Zu kurz — halt die Aufnahme etwas länger.');
    else onMemo(upload(take));
  }

  const discard = () => void recorder.end(true);
  return { recorder, record, finish, discard, askingForKey, setAskingForKey };
}
