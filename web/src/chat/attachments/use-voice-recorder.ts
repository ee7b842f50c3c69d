import { useEffect, useRef, useState } from 'react';
import { recording as isRecording } from '../../client/recording.ts';
import { randomId } from '../../client/wishes/kept.ts';
import { dropFile } from './kept-files.ts';
import { claimRecording, keepPiece } from './kept-recordings.ts';

/** The longest recording. */
export const RECORDING_MAX_MS = 600_000;

const TICK_MS = 100;
/** A recording that ends with its page loses its last piece. One that is too short to be sent ends before its first. */
const PIECE_MS = 1000;
const BITS_PER_SECOND = 48_000;
/** Number of audio levels that are kept, the newest last. */
export const LEVELS = 48;
/** The analyser's window covers nearly the whole time between two measurements, so that short sounds are not missed. */
const SAMPLES = 4096;

/** A finished recording. */
export interface VoiceRecording {
  /** The key under which the browser has stored its pieces. Its file needs the same one. */
  key: string;
  file: Blob;
  durationMs: number;
}

export interface VoiceRecorder {
  active: boolean;
  /** The duration of the recording so far. */
  ms: number;
  /** The latest audio levels, each from 0 to 1. */
  level: readonly number[];
  /** Starts recording. Rejects with the browser's error when the microphone is not available. */
  start: () => Promise<void>;
  /** Stops recording. Resolves to undefined when it is discarded or empty. */
  end: (discard?: boolean) => Promise<VoiceRecording | undefined>;
}

/** Whether this browser can record. Without HTTPS most browsers offer no microphone. */
export function canRecordAudio(): boolean {
  // Both can be missing at run time, although the DOM types declare them.
  return 'mediaDevices' in navigator && 'getUserMedia' in navigator.mediaDevices && 'MediaRecorder' in window;
}

const FORMATS = ['audio/webm;codecs=opus', 'audio/mp4', 'audio/ogg;codecs=opus', 'audio/webm'];

function pickRecorderFormat(): string | undefined {
  if (!('MediaRecorder' in globalThis)) return undefined;
  return FORMATS.find((format) => MediaRecorder.isTypeSupported(format));
}

interface Recording {
  recorder: MediaRecorder;
  /** Resolves the promise that `end` has returned. Missing while `end` was not called. */
  resolveEnd?: (result: VoiceRecording | undefined) => void;
  discard: boolean;
  /** The key under which the browser stores the pieces of the recording. */
  key: string;
}

const SILENT = { ms: 0, level: [] as readonly number[] };

/**
 * Records a voice memo. `onInterrupted` gets recordings that end without a call of `end`: at the time limit, when the
 * microphone is disconnected, or when the component unmounts. `isLeft` is true in the last case. Those that end with
 * their page stay in the browser's storage, where `keptRecordingKeys` finds them by their owner.
 */
export function useVoiceRecorder(
  owner: string,
  onInterrupted: (result: VoiceRecording, isLeft: boolean) => void,
): VoiceRecorder {
  const [active, setActive] = useState(false);
  const [sound, setSound] = useState(SILENT);
  const recording = useRef<Recording>(null);
  const starting = useRef(false);
  const isMounted = useRef(true);
  const interruptedCallback = useRef(onInterrupted);
  interruptedCallback.current = onInterrupted;

  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
      stop(recording.current);
    };
  }, []);

  async function start(): Promise<void> {
    if (recording.current || starting.current) return;
    starting.current = true;
    try {
      const stream = await navigator.mediaDevices.getUserMedia({
        audio: { echoCancellation: true, noiseSuppression: true },
      });
      try {
        // The component may have unmounted while the browser asked for permission.
        if (isMounted.current) record(stream);
      } finally {
        if (!recording.current) release(stream);
      }
    } finally {
      starting.current = false;
    }
  }

  function record(stream: MediaStream): void {
    const format = pickRecorderFormat();
    const recorder = new MediaRecorder(
      stream,
      format ? { mimeType: format, audioBitsPerSecond: BITS_PER_SECOND } : {},
    );
    const key = randomId();
    const now: Recording = { recorder, discard: false, key };
    const meter = openMeter(stream);
    const claimed = claimRecording(key);
    const pieces: Blob[] = [];
    let isKept = true;
    // Nothing is recorded while the computer sleeps, but the wall clock goes on.
    const started = performance.now();
    const ticking = setInterval(() => {
      const ms = performance.now() - started;
      setSound(({ level }) => ({ ms, level: meter ? [...level, meter.read()].slice(-LEVELS) : level }));
      if (ms >= RECORDING_MAX_MS) stop(now);
    }, TICK_MS);

    const withType = (parts: Blob[]) => {
      const [type] = (recorder.mimeType || format || 'audio/webm').split(';');
      return new Blob(parts, { type });
    };
    const keep = async (data: Blob, index: number) => {
      const piece = { key, owner, durationMs: performance.now() - started, file: withType([data]) };
      const isClaimed = await claimed;
      if (now.discard) return;
      if (!isClaimed || !(await keepPiece(piece, index))) isKept = false;
    };
    /** Makes the browser ask before it leaves or reloads the page, if it couldn't store the recording. */
    const askToStay = (event: BeforeUnloadEvent) => {
      if (!isKept) event.preventDefault();
    };

    recorder.ondataavailable = ({ data }) => {
      if (data.size === 0) return;
      // The last piece comes after the end, and is stored with the whole file.
      if (isKept && recorder.state !== 'inactive') void keep(data, pieces.length);
      pieces.push(data);
    };
    recorder.onstop = () => {
      const durationMs = performance.now() - started;
      clearInterval(ticking);
      window.removeEventListener('beforeunload', askToStay);
      release(stream);
      meter?.close();
      recording.current = null;
      setActive(false);
      setSound(SILENT);
      const result =
        now.discard || pieces.length === 0 ? undefined : { key, file: withType(pieces), durationMs };
      if (now.resolveEnd) now.resolveEnd(result);
      else if (result) interruptedCallback.current(result, !isMounted.current);
      isRecording.set(false);
    };
    recorder.start(PIECE_MS);
    window.addEventListener('beforeunload', askToStay);
    recording.current = now;
    isRecording.set(true);
    setActive(true);
  }

  function end(discard = false): Promise<VoiceRecording | undefined> {
    const now = recording.current;
    if (!now || now.recorder.state === 'inactive') return Promise.resolve(undefined);
    now.discard = discard;
    // Delete the stored pieces at once, because the page may end before the recorder does.
    if (discard) dropFile(now.key);
    return new Promise((resolve) => {
      now.resolveEnd = resolve;
      stop(now);
    });
  }

  return { active, ...sound, start, end };
}

function stop(recording: Recording | null): void {
  if (recording && recording.recorder.state !== 'inactive') recording.recorder.stop();
}

function release(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
}

interface Meter {
  read: () => number;
  close: () => void;
}

/** Opens an analyser for the audio level. Returns undefined where that fails; recording works without it. */
function openMeter(stream: MediaStream): Meter | undefined {
  try {
    const context = new AudioContext();
    if (context.state === 'suspended') void context.resume();
    const analyser = context.createAnalyser();
    analyser.fftSize = SAMPLES;
    context.createMediaStreamSource(stream).connect(analyser);
    const samples = new Uint8Array(SAMPLES);
    return {
      read() {
        analyser.getByteTimeDomainData(samples);
        const squares = samples.reduce((sum, sample) => sum + ((sample - 128) / 128) ** 2, 0);
        return Math.min(1, Math.sqrt(squares / SAMPLES) * 4);
      },
      close: () => void context.close(),
    };
  } catch {
    return undefined;
  }
}
