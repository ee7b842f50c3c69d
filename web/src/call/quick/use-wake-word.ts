import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { Recording } from '../pipeline/microphone.ts';
import { loadSpeechModel, type SpeechConfirmer, WAKE_CONFIRM_LEAD_MS } from '../wake/confirmer.ts';
import type { WakeHit } from '../wake/detector.ts';
import { WAKE_SAMPLE_RATE } from '../wake/features.ts';
import { WakeWordListener } from '../wake/listener.ts';
import { relaxedWakeThreshold, wakeTemplatesFromJson, wakeWordThreshold } from '../wake/match.ts';
import { type PanelSettings, quickCallBridge } from './settings.ts';

/** How long a detected wake word is kept while the panel opens. */
const WAKE_EXPIRY_MS = 3000;
/** After a detection the listener keeps recording for this long, until the call's own microphone runs. */
const LISTENER_STOP_DELAY_MS = 5000;

interface PendingWake {
  listener: WakeWordListener;
  /** The time at which the wake word ended. */
  from: number;
}

export interface WakeWord {
  /** Returns the sound recorded between the wake word and `until`, a time on the page's clock (`performance.now`). */
  takePreroll: (until: number) => Promise<Recording | undefined>;
  /** Discards a detected wake word, because the panel was opened by other means. */
  forget: () => void;
}

/** Listens for the wake word while no quick call is open, and then asks the desktop app to show the panel. */
export function useWakeWord({ wakeword, listenPaused }: PanelSettings, isCallOpen: boolean): WakeWord {
  const { templates, sensitivity } = wakeword;
  const isEnabled = wakeword.enabled && templates.length > 0 && Boolean(quickCallBridge().wakeword);
  const isListening = isEnabled && !listenPaused && !isCallOpen;
  const confirmer = useConfirmer(isEnabled && wakeword.confirm !== false);
  const pending = useRef<PendingWake | null>(null);

  const openPanel = useEffectEvent((wake: PendingWake) => {
    if (!isListening) return;
    pending.current = wake;
    quickCallBridge().wakeword?.();
    setTimeout(() => expire(wake), WAKE_EXPIRY_MS);
  });
  const expire = useEffectEvent((wake: PendingWake) => {
    if (!isCallOpen && pending.current === wake) pending.current = null;
  });

  useEffect(() => {
    if (!isListening) return;
    const { threshold } = wakeWordThreshold(wakeTemplatesFromJson(templates), sensitivity);
    let hasFailed = false;
    const listener = new WakeWordListener({
      templates: wakeTemplatesFromJson(templates),
      threshold: confirmer ? relaxedWakeThreshold(threshold) : threshold,
      onHit: async (hit) => {
        if (await isConfirmed(hit, listener, confirmer)) openPanel({ listener, from: hit.endedAt });
      },
      onError: (error) => {
        hasFailed = true;
        console.warn('[zuruf] Rufwort: kein Mikro', error);
      },
    });
    const start = async () => {
      hasFailed = false;
      if (await listener.start()) {
        console.info(`[zuruf] Rufwort: hört zu, Schwelle ${threshold.toFixed(3)}`);
      }
    };
    void start();
    // Try again when a microphone is connected later.
    const retry = () => hasFailed && void start();
    navigator.mediaDevices?.addEventListener('devicechange', retry);
    return () => {
      navigator.mediaDevices?.removeEventListener('devicechange', retry);
      if (pending.current?.listener === listener) setTimeout(() => listener.stop(), LISTENER_STOP_DELAY_MS);
      else listener.stop();
    };
  }, [isListening, templates, sensitivity, confirmer]);

  return {
    async takePreroll(until) {
      const wake = pending.current;
      pending.current = null;
      if (!wake) return undefined;
      const samples = await wake.listener.takeAll(wake.from, until);
      wake.listener.stop();
      return { samples, rate: WAKE_SAMPLE_RATE };
    },
    forget() {
      pending.current = null;
    },
  };
}

/** Asks the speech recogniser to confirm a hit. Without a recogniser every hit counts. */
async function isConfirmed(
  { score, endedAt }: WakeHit,
  listener: WakeWordListener,
  confirmer: SpeechConfirmer | null,
): Promise<boolean> {
  console.info(
    `[zuruf] Rufwort: Abstand ${score.toFixed(3)}${confirmer ? ', die Spracherkennung prüft' : ''}`,
  );
  if (!confirmer) return true;
  const isHeard = await confirmer.confirm(listener.take(endedAt - WAKE_CONFIRM_LEAD_MS)).catch(() => false);
  console.info(`[zuruf] Rufwort: Spracherkennung ${isHeard ? 'bestätigt' : 'lehnt ab'}`);
  return isHeard;
}

/** Loads the speech recogniser while it is wanted. Null until it has loaded, and when it is not available. */
function useConfirmer(isWanted: boolean): SpeechConfirmer | null {
  const [confirmer, setConfirmer] = useState<SpeechConfirmer | null>(null);
  useEffect(() => {
    if (!isWanted) return;
    let isOver = false;
    const loading = loadSpeechModel(quickCallBridge().voskModel);
    void loading.then((loaded) => {
      if (!isOver) setConfirmer(loaded);
    });
    return () => {
      isOver = true;
      setConfirmer(null);
      void loading.then((loaded) => loaded?.dispose());
    };
  }, [isWanted]);
  return confirmer;
}
