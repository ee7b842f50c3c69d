import { useEffect, useState } from 'react';
import { queueKey } from '../../client/draft.ts';
import { useAppStore } from '../../client/store.ts';
import { personAndServer } from '../../client/wishes/kept.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { keptRecording } from '../attachments/kept-files.ts';
import { claimRecording, keptRecordingKeys } from '../attachments/kept-recordings.ts';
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

/**
 * Voice memos of the composer. `onMemo` is called when a memo is among the composer's files, and sends everything that
 * stands there at that moment.
 */
export function useVoiceMemo({ chatId, threadId }: ChatOrThread, onMemo: () => void): VoiceMemo {
  const needsKey = useAppStore(({ app }) => !app?.speech?.ready);
  const [askingForKey, setAskingForKey] = useState(false);
  const recorder = useVoiceRecorder(ownerOf({ chatId, threadId }), (take, isLeft) => {
    if (take.durationMs >= SHORTEST_MS) attach({ chatId, threadId }, take, isLeft);
  });
  useEffect(() => void attachInterrupted({ chatId, threadId }), [chatId, threadId]);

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
    if (take.durationMs < SHORTEST_MS) {
      toast('Zu kurz — halt die Aufnahme etwas länger.');
      return;
    }
    upload({ chatId, threadId }, take);
    onMemo();
  }

  const discard = () => void recorder.end(true);
  return { recorder, record, finish, discard, askingForKey, setAskingForKey };
}

function upload({ chatId, threadId }: ChatOrThread, { key, file, durationMs }: VoiceRecording): void {
  void attachmentQueue(chatId, threadId).add(file, { key, name: '', voice: true, durationMs });
}

/** Attaches a recording that its person has not ended, and says so. `isLeft`: the person has left the composer. */
function attach(place: ChatOrThread, take: VoiceRecording, isLeft: boolean): void {
  upload(place, take);
  const isFull = take.durationMs >= RECORDING_MAX_MS;
  if (isLeft && !isFull) {
    toast('Aufnahme beendet — das Memo liegt als Anhang bereit');
    return;
  }
  const reason = isFull ? '10 Minuten erreicht' : 'Das Mikrofon war weg';
  // People speak on without looking at the screen, so the message stays until they have read it.
  const duration = Number.POSITIVE_INFINITY;
  toast(`${reason} — was du danach gesagt hast, fehlt im Memo`, { duration });
}

/** Attaches the recordings of this composer whose pages have ended, for example because they were loaded again. */
async function attachInterrupted(place: ChatOrThread): Promise<void> {
  const { listRef } = attachmentQueue(place.chatId, place.threadId);
  for (const key of await keptRecordingKeys(ownerOf(place))) {
    const take = (await claimRecording(key)) && (await keptRecording(key));
    // The page may have ended right after the recording. Then its file is already here.
    if (take && !listRef.current.some((item) => item.key === key)) attach(place, take, true);
  }
}

/** The person and the composer to which a recording belongs. */
function ownerOf({ chatId, threadId }: ChatOrThread): string {
  return `${personAndServer()} ${queueKey(chatId, threadId)}`;
}
