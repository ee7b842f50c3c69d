import { useEffect, useEffectEvent, useLayoutEffect, useState } from 'react';
import { useAppStore } from '../../client/store.ts';
import { lazyView } from '../../shell/lazy-view.tsx';
import { OverlayBoundary } from '../../shell/view-boundary.tsx';
import { IconButton } from '../../ui/controls/button.tsx';
import { ArrowUpIcon, Trash2Icon } from '../../ui/icons.ts';
import { RecordingIndicator } from '../attachments/recording-indicator.tsx';
import type { ChatOrThread } from './outbox.ts';
import { useVoiceMemo } from './use-voice-memo.ts';

const SpeechKeyDialog = lazyView(async () => (await import('./speech-key-dialog.tsx')).SpeechKeyDialog);

export interface MemoRecorderProps {
  place: ChatOrThread;
  recipient: string;
  /** How often the person has asked for a recording. Each increase starts one. */
  requests: number;
  onRecording: (isRecording: boolean) => void;
  /** Sends a memo with the text and the other files in the composer. */
  onMemo: () => void;
}

/** Records the voice memos of a composer. Replaces the text field meanwhile, and shows nothing otherwise. */
export function MemoRecorder({ place, recipient, requests, onRecording, onMemo }: MemoRecorderProps) {
  const speechReady = useAppStore(({ app }) => app?.speech?.ready === true);
  const voice = useVoiceMemo(place, onMemo);
  const { active, ms, level } = voice.recorder;
  // The dialog is loaded when it first opens, and then stays mounted so that it can fade out.
  const [askedForKey, setAskedForKey] = useState(false);
  if (voice.askingForKey && !askedForKey) setAskedForKey(true);

  const record = useEffectEvent(() => void voice.record());
  useEffect(() => {
    if (requests > 0) record();
  }, [requests]);
  const tellComposer = useEffectEvent(onRecording);
  useLayoutEffect(() => tellComposer(active), [active]);

  return (
    <>
      {active && (
        <div className="flex items-center gap-2 p-2.5">
          <IconButton label="Aufnahme verwerfen" tooltip="Verwerfen" onClick={voice.discard}>
            <Trash2Icon aria-hidden />
          </IconButton>
          <div className="grid min-w-0 flex-1 gap-1">
            <RecordingIndicator ms={ms} level={level} />
            <p className="truncate text-label text-text-3">
              {speechReady
                ? `Wird abgeschrieben und an ${recipient} geschickt`
                : `Geht als Audio an ${recipient}`}
            </p>
          </div>
          <IconButton
            label="Sprachmemo senden"
            tooltip="Senden"
            variant="primary"
            autoFocus
            className="rounded-full"
            onClick={() => void voice.finish()}
          >
            <ArrowUpIcon aria-hidden />
          </IconButton>
        </div>
      )}
      {askedForKey && (
        <OverlayBoundary>
          <SpeechKeyDialog
            open={voice.askingForKey}
            setOpen={voice.setAskingForKey}
            onRecord={() => void voice.record(true)}
          />
        </OverlayBoundary>
      )}
    </>
  );
}
