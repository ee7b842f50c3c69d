/*
 * Runs a short trial of the wake word on the microphone and turns the hits into one line of text.
 * A start first obtains the speech recogniser, then sets up a listener from the stored templates.
 * Each hit is added to a list at once and, if there is a recogniser, marked as confirmed or
 * rejected later. The timer, a listener error, another start and unmounting all end a run through
 * the same function, which is kept in `stop`.
 */
import type { WakewordSettings } from '@norv/shared/installation/desktop-bridge';
import { useEffect, useRef, useState } from 'react';
import { quickCallBridge } from '../../call/quick/settings.ts';
import { loadSpeechModel, type SpeechConfirmer, WAKE_CONFIRM_LEAD_MS } from '../../call/wake/confirmer.ts';
import { WakeWordListener } from '../../call/wake/listener.ts';
import { relaxedWakeThreshold, wakeTemplatesFromJson, wakeWordThreshold } from '../../call/wake/match.ts';
import { describeError } from '../../client/desktop.ts';

const TEST_MS = 10_000;

interface TestHit {
  score: number;
  /** Whether the speech recogniser has confirmed the hit. Null while it is checking. */
  ok: boolean | null;
}

/**
 * Stays `idle` until a test needs the recogniser, so also when the settings have switched its
 * confirmation off.
 */
export interface RecogniserState {
  state: 'idle' | 'loading' | 'ready' | 'error';
  reason?: string;
}

export interface WakeWordTest {
  isRunning: boolean;
  /** The text that was recognised so far. */
  text: string;
  recogniser: RecogniserState;
  start: () => Promise<void>;
}

export interface WakeWordTestOptions {
  wakeword: WakewordSettings;
  hold: () => () => void;
  onError: (text: string) => void;
}

/** Listens for ten seconds and shows whether the wake word is recognised. Stops when the component unmounts. */
export function useWakeWordTest({ wakeword, hold, onError }: WakeWordTestOptions): WakeWordTest {
  const [isRunning, setRunning] = useState(false);
  const [hits, setHits] = useState<readonly TestHit[]>([]);
  const [outcome, setOutcome] = useState<{ best: number; threshold: number } | null>(null);
  const [recogniser, setRecogniser] = useState<RecogniserState>({ state: 'idle' });
  const loading = useRef<Promise<SpeechConfirmer | null>>(undefined);
  const stop = useRef(() => {});
  const isGone = useRef(false);

  useEffect(() => {
    // React's strict mode runs this effect, its cleanup and the effect again in development.
    // Without the reset, `start` would then give up every time.
    isGone.current = false;
    return () => {
      isGone.current = true;
      stop.current();
      // Waits for the promise, so a recogniser that is still loading is released as soon as it
      // arrives.
      void loading.current?.then((confirmer) => confirmer?.dispose());
      loading.current = undefined;
    };
  }, []);

  /** Loads the speech recogniser, at most once while the component is mounted. */
  async function loadRecogniser(): Promise<SpeechConfirmer | null> {
    if (wakeword.confirm === false) return null;
    if (!loading.current) {
      setRecogniser({ state: 'loading' });
      let reason: string | undefined;
      loading.current = loadSpeechModel(quickCallBridge().voskModel, (text) => {
        reason = text;
      });
      const loaded = await loading.current;
      setRecogniser(loaded ? { state: 'ready' } : { state: 'error', ...(reason && { reason }) });
    }
    // Unmounting during the load clears the ref, which gives null here.
    return loading.current ?? null;
  }

  async function start(): Promise<void> {
    stop.current();
    const confirmer = await loadRecogniser();
    // The component may have gone while the model was loading. Nothing could stop a listener
    // created now.
    if (isGone.current) return;
    const templates = wakeTemplatesFromJson(wakeword.templates);
    const { threshold } = wakeWordThreshold(templates, wakeword.sensitivity);
    // With a recogniser, the listener gets the relaxed threshold, as each hit is checked again.
    // The outcome still reports the plain one.
    const listener = new WakeWordListener({
      templates,
      threshold: confirmer ? relaxedWakeThreshold(threshold) : threshold,
      onHit: async ({ score, endedAt }) => {
        const hit: TestHit = { score, ok: confirmer ? null : true };
        setHits((before) => [...before, hit]);
        if (!confirmer) return;
        const ok = await confirmer.confirm(listener.take(endedAt - WAKE_CONFIRM_LEAD_MS)).catch(() => false);
        // Finds the hit by identity. If a new run has emptied the list, a late answer changes
        // nothing.
        setHits((before) => before.map((one) => (one === hit ? { score, ok } : one)));
      },
      onError: (error) => {
        onError(describeError(error));
        stop.current();
      },
    });
    const release = hold();
    const timer = setTimeout(() => {
      setOutcome({ best: listener.bestScore, threshold });
      stop.current();
    }, TEST_MS);
    stop.current = () => {
      // Replaced first, so a run is stopped and its hold released only once. Clearing the timer
      // keeps it from ending a later run.
      stop.current = () => {};
      clearTimeout(timer);
      listener.stop();
      release();
      setRunning(false);
    };
    setHits([]);
    setOutcome(null);
    setRunning(true);
    await listener.start();
  }

  return {
    isRunning,
    text: testResultText(hits, isRunning, outcome, recogniser.state === 'ready'),
    recogniser,
    start,
  };
}

/**
 * Hits take precedence and stay visible after the run. A confirmed 0.2134 and an unchecked 0.3
 * give `0.213 ✓ · 0.300 …`.
 */
function testResultText(
  hits: readonly TestHit[],
  isRunning: boolean,
  outcome: { best: number; threshold: number } | null,
  isChecked: boolean,
): string {
  if (hits.length > 0) {
    const marks = hits.map(({ score, ok }) => `${score.toFixed(3)} ${ok === null ? '…' : ok ? '✓' : '✗'}`);
    return marks.join(' · ') + (isChecked ? ' (Spracherkennung: ✓ bestätigt, ✗ abgelehnt)' : '');
  }
  if (isRunning) return 'lauscht … sag „Hey Norv“';
  if (!outcome) return '';
  const { best, threshold } = outcome;
  const distance = `bester Abstand ${best.toFixed(3)}, Schwelle ${threshold.toFixed(3)}`;
  // A value that isn't finite can't be shown as a distance.
  return Number.isFinite(best) ? `nichts erkannt — ${distance}` : 'nichts erkannt';
}
