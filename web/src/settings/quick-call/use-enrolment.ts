import type { WakewordSettings } from '@norv/shared/installation/desktop-bridge';
import { useEffect, useRef, useState } from 'react';
import { quickCallBridge } from '../../call/quick/settings.ts';
import { loadSpeechModel } from '../../call/wake/confirmer.ts';
import {
  encodeWav,
  enrolWakeWord,
  recordUtterance,
  WAKE_ENROL_TAKES,
  WAKE_TOO_LOUD_TEXT,
} from '../../call/wake/enrolment.ts';
import { describeError } from '../../client/desktop.ts';
import { toast } from '../../ui/layers/toast.tsx';
import type { QuickCallSettingsState } from './use-settings.ts';

const PAUSE_MS = 350;

export interface Enrolment {
  /** The number of the current recording, starting at 1. */
  take: number | null;
  /** The microphone's level, 0 to 1. */
  level: number;
  start: () => Promise<void>;
  cancel: () => void;
}

export interface EnrolmentOptions extends Pick<QuickCallSettingsState, 'update'> {
  sensitivity: WakewordSettings['sensitivity'];
  hold: () => () => void;
  /** Gets the result as text. `isError` is true when nothing was stored. */
  onResult: (text: string, isError: boolean) => void;
}

/** Records the wake word five times and stores its templates. Stops when the component unmounts. */
export function useEnrolment({ sensitivity, hold, update, onResult }: EnrolmentOptions): Enrolment {
  const [take, setTake] = useState<number | null>(null);
  const [level, setLevel] = useState(0);
  const running = useRef<AbortController | null>(null);
  useEffect(() => () => running.current?.abort(), []);

  async function start(): Promise<void> {
    const session = new AbortController();
    running.current = session;
    const release = hold();
    try {
      const takes = await recordTakes(session.signal, setTake, setLevel);
      const { templates, threshold, spread } = enrolWakeWord(takes, sensitivity);
      if (!(await update({ wakeword: { templates, enabled: true, confirm: true } }))) return;
      onResult(`Streuung ${spread.toFixed(3)} · Schwelle ${threshold.toFixed(3)}`, false);
      toast.success('„Hey Norv“ gespeichert — Zuruf per Stimme ist an.');
      void checkRecogniser(takes, update);
    } catch (error) {
      onResult(describeError(error), true);
    } finally {
      setTake(null);
      setLevel(0);
      release();
    }
  }

  return { take, level, start, cancel: () => running.current?.abort() };
}

/** Makes the recordings. Failed ones are skipped, unless the background is too loud for all of them. */
async function recordTakes(
  signal: AbortSignal,
  onTake: (take: number) => void,
  onLevel: (level: number) => void,
): Promise<Float32Array[]> {
  const takes: Float32Array[] = [];
  for (let take = 1; take <= WAKE_ENROL_TAKES; take++) {
    onTake(take);
    try {
      takes.push(await recordUtterance({ signal, onLevel }));
    } catch (error) {
      if (signal.aborted || describeError(error) === WAKE_TOO_LOUD_TEXT) throw error;
    }
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
  }
  if (signal.aborted) throw new Error('Abgebrochen.');
  void saveForDevelopers(takes);
  return takes;
}

/** Saves the recordings as files. Only development builds of the desktop app support this. */
async function saveForDevelopers(takes: readonly Float32Array[]): Promise<void> {
  const folder = await quickCallBridge()
    .saveRecordings?.(takes.map(encodeWav))
    .catch(() => null);
  if (folder) console.info('[zuruf] Aufnahmen gespeichert in', folder);
}

let checks = 0;

/**
 * Checks whether the speech recogniser understands the recordings. If it understands none, it would reject every
 * detection, so its confirmation is switched off. This continues after the settings are closed, because the model may
 * have to be downloaded first.
 */
async function checkRecogniser(
  takes: readonly Float32Array[],
  update: QuickCallSettingsState['update'],
): Promise<void> {
  checks++;
  const check = checks;
  const confirmer = await loadSpeechModel(quickCallBridge().voskModel);
  if (!confirmer) return;
  try {
    for (const take of takes) {
      if (await confirmer.confirm(take)) return;
    }
    // Ignore the result if newer recordings are being checked.
    if (check === checks) await update({ wakeword: { confirm: false } });
  } finally {
    confirmer.dispose();
  }
}
